// The inner loops themselves, with everything that they may be asked to do differently.
#include "blas/level2/columns.h"
#include "blas/level2/passes.h"
#include "oracle.h"

namespace qor {
using namespace blas;

namespace {
using namespace test;

// Operands for one number of rows. x and y are twice as long as the columns so that one case
// serves step 1 and step 2; t holds a factor for each column, s the value that each column's sum
// starts from.
template<class T> struct pass_case {
  int64_t rows;
  matrix<T> a;
  std::vector<T> x, y, t, s;
  pass_case(inputs& in, int64_t rows)
      : rows(rows),
        a(in, rows, 4),
        x(in.vector<T>(2 * rows)),
        y(in.vector<T>(2 * rows)),
        t(in.vector<T>(4)),
        s(in.vector<T>(4)) {}
  // The expected sum of column c, starting from s[c] and added in the given order. The conjugate
  // is taken of the matrix element, not of x, and minus negates each product before it is added,
  // so the start keeps its sign.
  T column_sum(int c, const sum_order& order, bool minus, bool conjugate, int64_t step) const {
    const auto term = [&](int64_t i) {
      const T p = (conjugate ? conj(a(i, c)) : a(i, c)) * x[i * step];
      return minus ? -p : p;
    };
    return naive_sum<T>(order, rows, term, s[c]);
  }
};

template<class T> class Passes : public ::testing::Test {};
using precisions = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Passes, precisions);

TYPED_TEST(Passes, UpdateRowsInEveryManner) {
  using T = TypeParam;
  inputs in;
  for (int64_t rows = 1; rows <= 19; ++rows) {
    const pass_case<T> with(in, rows);
    const T *a = with.a.element.data(), *b = a + rows, *far = a + rows - 1;
    for (const int64_t step : {1, 2}) {
      const auto check = [&](const char* name, const auto& run, const auto& want) {
        // Both copies take in the whole of y. With step 2 the elements between the rows are
        // compared as well, so a write to one of them fails the check.
        std::vector<T> got = with.y, y = with.y;
        if (step == 1) run(contiguous<T>{got.data()});
        else run(strided<T>{got.data(), step});
        for (int64_t i = 0; i < rows; ++i) y[i * step] = want(i, y[i * step]);
        EXPECT_TRUE(same(got, y)) << name << ", " << rows << " rows, step " << step;
      };
      const auto product = [&](int64_t i, int c) { return with.a(i, c) * with.t[c]; };
      const T t[] = {with.t[0], with.t[1]};
      check(
          "plus", [&](auto y) { update(rows, {a, b}, t, y); },
          [&](int64_t i, T y) { return (y + product(i, 0)) + product(i, 1); });
      check(
          "minus", [&](auto y) { update<manner{.minus = true}>(rows, {a, b}, t, y); },
          [&](int64_t i, T y) { return (y - product(i, 0)) - product(i, 1); });
      // Only the brackets differ from the plain update: the two products meet each other before
      // they meet y, which can round differently.
      check(
          "terms first", [&](auto y) { update<manner{.terms_first = true}>(rows, {a, b}, t, y); },
          [&](int64_t i, T y) { return y + (product(i, 0) + product(i, 1)); });
      // Reads the first column backwards: far is its last element and the step is -1, so with 5
      // rows, row 0 takes a(4, 0) and row 4 takes a(0, 0).
      check(
          "from the far end", [&](auto y) { update(rows, {strided<const T>{far, -1}}, {t[0]}, y); },
          [&](int64_t i, T y) { return y + product(rows - 1 - i, 0); });
    }
  }
}

TYPED_TEST(Passes, SumsKeepTheOrderOfEveryColumn) {
  using T = TypeParam;
  inputs in;
  for (int64_t rows = 0; rows <= 35; ++rows) {
    const pass_case<T> with(in, rows);
    const T *a = with.a.element.data(), *b = a + rows;
    const auto check = [&](const char* name, std::vector<T> got, std::vector<T> want) {
      EXPECT_TRUE(same(got, want)) << name << ", " << rows << " rows";
    };
    const contiguous<const T> x{with.x.data()};
    const strided<const T> x2{with.x.data(), 2};

    T pair[] = {with.s[0], with.s[1]};
    sums<leading<T>, trailing<T>>(rows, {a, b}, x, pair);
    check("pair", {pair[0], pair[1]},
        {with.column_sum(0, first_of_pair.of<T>(), false, false, 1),
            with.column_sum(1, second_of_pair.of<T>(), false, false, 1)});

    // x moved on by one element. The last row then reads x[rows], which exists because x has 2 *
    // rows elements; with no rows the pointer stays at the start.
    const contiguous<const T> behind{with.x.data() + (rows > 0)};
    // Both sums use the same column and the same start, so only their x tells them apart, and
    // adding them abreast must give what each gives by itself.
    T abreast[] = {with.s[0], with.s[0]}, first[] = {with.s[0]}, second[] = {with.s[0]};
    sums<alone<T>>(rows, {a, a}, std::array{x, behind}, abreast);
    sums<alone<T>>(rows, {a}, x, first), sums<alone<T>>(rows, {a}, behind, second);
    check("each with its x", {abreast[0], abreast[1]}, {first[0], second[0]});

    T solve[] = {with.s[0], with.s[1]};
    sums<manner{.minus = true, .conjugate = true}, of_four<T>>(rows, {a, b}, x2, solve);
    check("solve", {solve[0], solve[1]},
        {with.column_sum(0, among_four.of<T>(), true, true, 2), with.column_sum(1, among_four.of<T>(), true, true, 2)});

    T lone[] = {with.s[0]};
    sums<alone<T>>(rows, {a}, x, lone);
    check("alone", {lone[0]}, {with.column_sum(0, by_itself.of<T>(), false, false, 1)});

    T both[] = {with.s[0], with.s[1]};
    std::vector<T> y = with.y, want = with.y;
    constexpr sum_order even_and_odd{1, 2, 2};
    // The conjugate goes into the sums but not into the update: the rows are expected to take a(i,
    // c) * t[c] as it stands, the sums conj(a(i, c)) * x.
    update_and_sum<manner{.conjugate = true}, even_and_odd>(
        rows, {a, b}, {with.t[0], with.t[1]}, strided<T>{y.data(), 2}, x2, both);
    for (int64_t i = 0; i < rows; ++i)
      want[2 * i] = (want[2 * i] + with.a(i, 0) * with.t[0]) + with.a(i, 1) * with.t[1];
    check("both, sums", {both[0], both[1]},
        {with.column_sum(0, even_and_odd, false, true, 2), with.column_sum(1, even_and_odd, false, true, 2)});
    check("both, rows", y, want);
  }
}

TEST(Columns, FindEveryStoredElement) {
  const int64_t n = 7, lda = 9, k = 2;
  const auto check = [&](const char* name, const storage& where, const auto& column) {
    const double* start = column.a;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) {
        // Rows run from first(j) up to but not including end(j). In the upper band with k = 2,
        // column 4 holds rows 2, 3 and 4, so first is 2 and end is 5.
        EXPECT_EQ(where.holds(i, j), i >= column.first(j) && i < column.end(j)) << name << ' ' << i << ", " << j;
        EXPECT_TRUE(!where.holds(i, j) || &column(j)[i] - start == where.offset(i, j)) << name << ' ' << i << ", " << j;
      }
  };
  std::vector<double> a(lda * n);
  for (const triangle t : {triangle::upper, triangle::lower}) {
    const bool upper = t == triangle::upper;
    check("full", storage::full(t, n, lda), full_columns<double>{a.data(), lda, n, t});
    check("packed", storage::packed(t, n), packed_columns<double>{a.data(), n, t});
    check("band", storage::band(n, upper ? 0 : k, upper ? k : 0, lda), triangular_band(a.data(), lda, n, k, t));
  }
}

}  // namespace
}  // namespace qor
