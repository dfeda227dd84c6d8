// Products with matrices in coordinates, found by their names, against the dense matrix that the letters describe.
#include "core/test_control.h"
#include "qor_spblas_coo.h"
#include "sample.h"
#include "support/guarded_array.h"

namespace qor {
namespace {

using namespace test;

// General matrices are 33 by 21 and the others square, so a kernel that mixes up rows and columns
// is noticed.
constexpr int64_t order = 33, wide_columns = 21;

// Entries in any order.
template<class T, class Int> struct entries {
  // Its row_of counts from zero while its column already has the base; row is the copy with the
  // base that kernels get.
  sample<T, Int> a;
  std::vector<Int> row;
  Int size;
  entries(inputs& in, int64_t columns, int base) : a(in, order, columns, base, false), size(a.values.size()) {
    for (int64_t i = size - 1; i > 0; --i) {
      const int64_t j = in.integer(0, i);
      std::swap(a.values[i], a.values[j]), std::swap(a.column[i], a.column[j]), std::swap(a.row_of[i], a.row_of[j]);
    }
    // Filled only after the shuffle, or the rows would no longer belong to their values.
    for (const int64_t r : a.row_of) row.push_back(r + base);
  }
};

// Expects y = alpha * op * x + old in each row. call hides the kernel's signature and also gets a
// random cut, from 1 to the number of entries, at which it may split the work.
template<class T, class Int, class Call> void check_vector(const char* name, const Call& call) {
  const kernel k = parse<Int>(name);
  inputs in(int(k.kind));
  const int64_t columns = k.kind == kind::general ? wide_columns : order;
  const entries<T, Int> e(in, columns, k.base);
  const auto op = e.a.meant(k);
  const auto x = in.vector<T>(columns), old = in.vector<T>(order);
  auto y = old;
  const T alpha = in.next<T>();
  call(e, in.integer(1, e.size), k, columns, alpha, x.data(), y.data());
  for (int64_t i = 0; i < order; ++i)
    ASSERT_TRUE(close(y[i], op, i, columns, alpha, x.data(), 1, T{1}, old[i])) << name << " row " << i;
}

template<class T, class Int> void check_piece(const char* name, void (*run)(QOR_COO_VECTOR_PIECE(T, Int))) {
  check_vector<T, Int>(
      name, [&](const entries<T, Int>& e, Int cut, const kernel& k, Int columns, T alpha, const T* x, T* y) {
        // These kernels are run on two ranges of entries. The others get the full range, 1 to
        // size, in a single call.
        const bool pieces = !k.unit && (k.mirrors() || (k.kind == kind::general && k.base == 1));
        const Int one = 1, m = order, next = cut + 1;
        // Ranges count from one and include both ends. The second call adds to the y that the
        // first one left, so together they must equal one full product. If cut equals size, the
        // second range is empty.
        run(&one, pieces ? &cut : &e.size, &m, &columns, &alpha, e.a.values.data(), e.row.data(), e.a.column.data(),
            &e.size, x, y);
        if (pieces)
          run(&next, &e.size, &m, &columns, &alpha, e.a.values.data(), e.row.data(), e.a.column.data(), &e.size, x, y);
      });
}
template<class T, class Int> void check_whole(const char* name, void (*run)(QOR_COO_VECTOR(T, Int))) {
  check_vector<T, Int>(name, [&](const entries<T, Int>& e, Int, const kernel&, Int columns, T alpha, const T* x, T* y) {
    const Int m = order;
    run(&m, &columns, &alpha, e.a.values.data(), e.row.data(), e.a.column.data(), &e.size, x, y);
  });
}

template<class T, class Int> void check_dense(const char* name, void (*run)(QOR_COO_DENSE_PIECE(T, Int))) {
  const kernel k = parse<Int>(name);
  inputs in(int(k.kind));
  // cut lies between 1 and 18, so neither piece of the 19 columns is empty.
  const Int columns = k.kind == kind::general ? wide_columns : order, n = 19, m = order, one = 1,
            cut = in.integer(1, n - 1), next = cut + 1;
  const entries<T, Int> e(in, columns, k.base);
  const auto op = e.a.meant(k);
  // Both leading dimensions are larger than needed, by one for B and by two for C, so a kernel
  // that ignores them or confuses them reaches the wrong elements.
  const Int ldb = k.row_major ? n + 1 : columns + 1, ldc = k.row_major ? n + 2 : order + 2;
  const auto at = [&](int64_t i, int64_t j, int64_t ld) { return k.row_major ? i * ld + j : i + j * ld; };
  const T alpha = in.next<T>();
  for (const T beta : {T{}, in.next<T>()}) {
    const auto b = in.vector<T>(ldb * (k.row_major ? columns : n));
    // A zero beta has to overwrite C, not scale it: NaN times zero is NaN, so any use of the old
    // values would show.
    const auto old = is_zero(beta) ? std::vector<T>(ldc * (k.row_major ? order : n), not_a_number<T>())
                                   : in.vector<T>(ldc * (k.row_major ? order : n));
    const auto product = [&](bool refused) {               // is memory?
      auto c = old;
      for (const auto& [first, last] : {std::pair(one, cut), std::pair(next, n)}) {
        // Set again for each piece, so that both meet the failure: true becomes 1, the first
        // allocation, and false becomes 0, none.
        core::qor_test_fail_allocation(refused);
        run(&first, &last, &m, &columns, &alpha, e.a.values.data(), e.row.data(), e.a.column.data(), &e.size, b.data(),
            &ldb, c.data(), &ldc, &beta);
      }
      core::qor_test_fail_allocation(0);
      return c;
    };
    // Without memory the result has to be the same, not merely close, and the comparison covers
    // the padding too.
    const auto c = product(false), without_memory = product(true);
    ASSERT_TRUE(std::equal(c.begin(), c.end(), without_memory.begin(), [](T x, T y) { return same(x, y); })) << name;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < order; ++i)
        ASSERT_TRUE(close(c[at(i, j, ldc)], op, i, columns, alpha, b.data() + at(0, j, ldb),
            k.row_major ? int64_t(ldb) : 1, beta, old[at(i, j, ldc)]))
            << name << " element " << i << ", " << j;
  }
}

// The result comes back by columns, max(m, k) rows high.
template<class T, class Int> void check_packed(const char* name, void (*run)(QOR_COO_PACKED_PIECE(T, Int))) {
  inputs in(3);
  for (const Int n : {1, 9, 13}) {
    const Int columns = wide_columns, m = order, one = 1, ldb = order + 1;
    const entries<T, Int> e(in, columns, 1);
    const auto op = e.a.meant(parse<Int>(name));
    const T alpha = in.next<T>();
    const auto b = in.vector<T>(ldb * n), old = in.vector<T>(order * n);
    // sum holds the earlier values by rows, while work receives the total by columns: for n = 9,
    // row 2 and column 1 are old[19] and work[35]. sum is a copy, so old is still intact for the
    // comparison.
    std::vector<T> work(order * n), sum = old;
    run(&one, &n, &m, &columns, &alpha, e.a.values.data(), e.row.data(), e.a.column.data(), &e.size, b.data(), &ldb,
        nullptr, nullptr, work.data(), sum.data());
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < order; ++i)
        ASSERT_TRUE(close(work[i + j * order], op, i, columns, alpha, b.data() + j * ldb, 1, T{1}, old[i * n + j]))
            << name << " element " << i << ", " << j;
  }
}

TEST(SparseCoordinates, TimesVector) {
#define RUN(T, name) BOTH_WIDTHS(check_piece, T, name)
  QOR_COO_VECTOR_PIECES(RUN);
#undef RUN
#define RUN(T, name) BOTH_WIDTHS(check_whole, T, name)
  QOR_COO_VECTOR_WHOLE(RUN);
#undef RUN
}
TEST(SparseCoordinates, TimesDenseColumns) {
#define RUN(T, name) BOTH_WIDTHS(check_dense, T, name)
  QOR_COO_DENSE_PIECES(RUN);
#undef RUN
#define RUN(T, name) BOTH_WIDTHS(check_packed, T, name)
  QOR_COO_PACKED_PIECES(RUN);
#undef RUN
}

// A triangle that stores its diagonal doesn't tell how many rows it has: k counts those that beta scales. B ends with
// the last column.
template<class T, class Int> void check_unscaled(const char* name, void (*run)(QOR_COO_DENSE_PIECE(T, Int))) {
  const kernel k = parse<Int>(name);
  if (k.kind != kind::triangular || k.unit) return;
  inputs in(5);
  // beta applies to 33 / 3 = 11 rows, though the matrix has 33. The blocks have no padding, so B
  // can end right at its guard.
  const Int one = 1, n = 12, scaled = order / 3, columns = wide_columns, ldb = k.row_major ? n : columns,
            ldc = k.row_major ? n : order;
  const entries<T, Int> e(in, columns, k.base);
  const auto op = e.a.meant(k);
  const T alpha = in.next<T>(), beta{};
  const guarded_array<T> b(in.vector<T>(columns * n), edge::last);
  // Numbers instead of NaNs even though beta is zero, because the rows from 11 on keep their old
  // values and add to them.
  const auto old = in.vector<T>(order * n);
  auto c = old;
  // The null pointer stands where the other checks pass the row count, so the kernel is told only
  // the 11.
  run(&one, &n, nullptr, &scaled, &alpha, e.a.values.data(), e.row.data(), e.a.column.data(), &e.size, b.data(), &ldb,
      c.data(), &ldc, &beta);
  for (int64_t i = 0; i < order * n; ++i) {
    // Without padding the index alone gives the place: i = 30 is row 2, column 6 by rows, and i =
    // 70 is row 4, column 2 by columns.
    const int64_t row = k.row_major ? i / n : i % order, column = k.row_major ? i % n : i / order;
    ASSERT_TRUE(close(c[i], op, row, columns, alpha, b.data() + (k.row_major ? column : column * columns),
        int64_t(k.row_major ? n : 1), row < scaled ? beta : T{1}, old[i]))
        << name << " element " << i;
  }
}
TEST(SparseCoordinates, RowsThatBetaLeavesAlone) {
#define RUN(T, name) BOTH_WIDTHS(check_unscaled, T, name)
  QOR_COO_DENSE_PIECES(RUN);
#undef RUN
}

// With more than two entries a row, neighbouring entries of one row join it together.
template<class T, class Int> void check_pairs(const char* name, void (*run)(QOR_COO_DENSE_PIECE(T, Int))) {
  inputs in(4);
  // One row with three entries: the first two form the pair, and the third is added last whatever
  // the width or type.
  const Int one = 1, n = 3, k = 3, size = 3, rows[] = {1, 1, 1}, columns[] = {1, 2, 3};
  const auto v = in.vector<T>(size), b = in.vector<T>(k * n), old = in.vector<T>(n);
  auto c = old;
  const T alpha = in.next<T>(), beta{1};
  run(&one, &n, &one, &k, &alpha, v.data(), rows, columns, &size, b.data(), &k, c.data(), &one, &beta);
  for (int64_t j = 0; j < n; ++j) {
    const T* x = b.data() + j * k;
    const T kept = beta * old[j], p1 = (alpha * v[0]) * x[0], p2 = (alpha * v[1]) * x[1], p3 = (alpha * v[2]) * x[2];
    // Matters only to 32-bit real kernels, which in the middle one of the three columns add the
    // pair first and multiply by alpha afterwards. 64-bit kernels add p2 to the old value and then
    // p1, in every column.
    const bool late = !is_complex<T> && j == 1;
    const T want = sizeof(Int) == 8 ? (kept + p2) + p1
                   : late           ? (v[0] * x[0] + v[1] * x[1]) * alpha + kept
                                    : (p1 + p2) + kept;
    // The comparison is exact, since the groupings differ only in rounding and a tolerance would
    // accept any of them.
    EXPECT_TRUE(same(c[j], want + p3)) << name << " column " << j;
  }
}
TEST(SparseCoordinates, NeighboursInARowAreJoined) {
#define RUN(p, T) BOTH_WIDTHS(check_pairs, T, p##coo1ng__f__mmout_par)
  QOR_FOR_ALL(RUN);
#undef RUN
}

}  // namespace
}  // namespace qor
