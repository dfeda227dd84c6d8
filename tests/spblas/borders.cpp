// What sparse products may not touch: counts that a kernel has no use for, what lies beyond its operands, and what
// entries name that don't count. Each result must have the bits that the same call gives where all of that is there.
#include "core/test_control.h"
#include "qor_spblas_coo.h"
#include "sample.h"
#include "support/guarded_array.h"

namespace qor {
namespace {

using namespace test;

constexpr int64_t order = 13, columns = 6, far = 40;

// A square matrix, also with an entry in each row that lies far outside, on the
// side of the triangle that doesn't count.
template<class T, class Int> struct two_matrices {
  // with_others holds the entries of given in the same order, with NaN entries among them. rows[0]
  // and rows[1] name the row of each entry, for kernels that work on coordinates.
  sample<T, Int> given, with_others;
  std::vector<Int> rows[2];

  two_matrices(inputs& in, const kernel& k) : given(in, order, order, k.base, true), with_others(in, 0, 0, 0, true) {
    for (int64_t r = 0; r < order; ++r) {
      with_others.begin.push_back(with_others.values.size() + 7);
      const auto add = [&](T v, int64_t column) {
        with_others.values.push_back(v), with_others.column.push_back(Int(column));
        rows[1].push_back(Int(r + k.base));
      };
      // Rows 1, 5 and 9 get no such entry. With base 1 the column is 1 - 40 = -39 for an upper
      // triangle and 1 + 13 + 40 = 54 otherwise: using the value spreads NaN, and looking up x
      // there reads far outside.
      if (r % 4 != 1) add(not_a_number<T>(), k.base + (k.triangle == half::upper ? -far : order + far));
      // rows[0] is filled row by row, so it matches the values of given only while the sample
      // stores its entries in that order.
      for (std::size_t i = 0; i < given.values.size(); ++i)
        if (given.row_of[i] == r) add(given.values[i], given.column[i]), rows[0].push_back(Int(r + k.base));
      with_others.end.push_back(with_others.values.size() + 7);
    }
  }
};

// call(matrix, its rows, is every count given?, x, y)
template<class T, class Int, class Call>
void check(const char* name, const kernel& k, bool others_may_lie_outside, int64_t size, const Call& call) {
  inputs in(int(k.kind));
  const two_matrices<T, Int> a(in, k);
  const auto x = in.vector<T>(size), old = in.vector<T>(size);
  auto want = old;
  // The reference run uses plain vectors, gets each count and sees no foreign entries. The guarded
  // runs are compared with it without any tolerance, so they must do the same arithmetic in the
  // same order.
  call(a.given, a.rows[0], true, x.data(), want.data());
  for (const edge guarded : {edge::first, edge::last}) {
    const guarded_array<T> b(x, guarded), c(old, guarded);
    // The flag doubles as an index: true picks with_others together with its own list of rows.
    call(others_may_lie_outside ? a.with_others : a.given, a.rows[others_may_lie_outside], false, b.data(), c.data());
    ASSERT_TRUE(same(c.values(), want)) << name;
  }
}

template<class T, class Int> void check_rows(const char* name, void (*run)(QOR_CSR_VECTOR_PIECE(T, Int))) {
  const kernel k = parse<Int>(name);
  // Transposed and mirroring kernels write y where their columns point, so they still get the
  // second count. The first one is withheld from every kernel here.
  const bool reaches_others = k.transposed || k.mirrors();
  check<T, Int>(name, k, false, order, [&](const auto& a, const auto&, bool all, const T* x, T* y) {
    const Int one = 1, m = order;
    const T alpha{real_of<T>(1.5)}, beta{real_of<T>(.5)};
    run(&one, &m, all ? &m : nullptr, all || reaches_others ? &m : nullptr, &alpha, a.values.data(), a.column.data(),
        a.begin.data(), a.end.data(), x, y, &beta);
  });
}
template<class T, class Int> void check_rows_times_dense(const char* name, void (*run)(QOR_CSR_DENSE_PIECE(T, Int))) {
  const kernel k = parse<Int>(name);
  // The piece of such a kernel is a range of rows of A, so it can do without m but needs n. For
  // the others the piece runs from 1 to n, and it is the other way round.
  const bool by_rows = k.kind == kind::general && !k.transposed && k.row_major;
  const bool only_triangle = k.kind == kind::symmetric || k.kind == kind::hermitian;
  check<T, Int>(name, k, only_triangle, order * columns, [&](const auto& a, const auto&, bool all, const T* b, T* c) {
    const Int one = 1, m = order, n = columns, ld = k.row_major ? n : m;
    const T alpha{real_of<T>(1.5)}, beta{real_of<T>(.5)};
    run(&one, by_rows ? &m : &n, all || !by_rows ? &m : nullptr, all || by_rows ? &n : nullptr,
        all || k.transposed ? &m : nullptr, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), b,
        &ld, c, &ld, &beta);
  });
}

template<class T, class Int> void check_coordinates(const char* name, void (*run)(QOR_COO_VECTOR_PIECE(T, Int))) {
  const kernel k = parse<Int>(name);
  // These kernels get a range of entries, 1 to size, and no total behind the arrays; the others
  // get the total and no range. The first count of rows is left only to kernels with a unit
  // diagonal.
  const bool piece = k.mirrors() || (k.kind == kind::general && k.base == 1);
  check<T, Int>(
      name, k, k.kind != kind::general, order, [&](const auto& a, const auto& rows, bool all, const T* x, T* y) {
        const Int one = 1, m = order, size = Int(rows.size());
        const T alpha{real_of<T>(1.5)};
        run(all || piece ? &one : nullptr, all || piece ? &size : nullptr, all || k.unit ? &m : nullptr,
            all ? &m : nullptr, &alpha, a.values.data(), rows.data(), a.column.data(), all || !piece ? &size : nullptr,
            x, y);
      });
}
template<class T, class Int> void check_diagonal(const char* name, void (*run)(QOR_COO_VECTOR(T, Int))) {
  const kernel k = parse<Int>(name);
  check<T, Int>(name, k, true, order, [&](const auto& a, const auto& rows, bool all, const T* x, T* y) {
    const Int m = order, size = Int(rows.size());
    const T alpha{real_of<T>(1.5)};
    // A unit diagonal needs the count of rows and no entries, so its arrays may be null. Any other
    // diagonal needs the entries and no count of rows.
    const bool entries = all || !k.unit;
    run(all || k.unit ? &m : nullptr, all ? &m : nullptr, &alpha, entries ? a.values.data() : nullptr,
        entries ? rows.data() : nullptr, entries ? a.column.data() : nullptr, entries ? &size : nullptr, x, y);
  });
}
template<class T, class Int>
void check_coordinates_times_dense(const char* name, void (*run)(QOR_COO_DENSE_PIECE(T, Int))) {
  const kernel k = parse<Int>(name);
  const bool triangular = k.kind == kind::triangular, ones = k.kind == kind::diagonal && k.unit;
  check<T, Int>(name, k, k.kind != kind::general, order * columns,
      [&](const auto& a, const auto& rows, bool all, const T* b, T* c) {
        const Int one = 1, m = order, n = columns, ld = k.row_major ? n : m, size = Int(rows.size());
        const T alpha{real_of<T>(1.5)}, beta{real_of<T>(.5)};
        const bool entries = all || !ones;
        // Triangular kernels without a unit diagonal go by the second count alone, those with one
        // get both, and the other kinds go by the first.
        run(&one, &n, all || !triangular || k.unit ? &m : nullptr, all || triangular ? &m : nullptr, &alpha,
            entries ? a.values.data() : nullptr, entries ? rows.data() : nullptr, entries ? a.column.data() : nullptr,
            entries ? &size : nullptr, b, &ld, c, &ld, &beta);
      });
}

TEST(SparseBorders, CompressedRows) {
#define RUN(T, name) BOTH_WIDTHS(check_rows, T, name)
  QOR_CSR_VECTOR_PIECES(RUN);
#undef RUN
#define RUN(T, name) BOTH_WIDTHS(check_rows_times_dense, T, name)
  QOR_CSR_DENSE_PIECES(RUN);
#undef RUN
}

TEST(SparseBorders, Coordinates) {
#define RUN(T, name) BOTH_WIDTHS(check_coordinates, T, name)
  QOR_COO_VECTOR_PIECES(RUN);
#undef RUN
#define RUN(T, name) BOTH_WIDTHS(check_diagonal, T, name)
  QOR_COO_VECTOR_WHOLE(RUN);
#undef RUN
#define RUN(T, name) BOTH_WIDTHS(check_coordinates_times_dense, T, name)
  QOR_COO_DENSE_PIECES(RUN);
#undef RUN
}

// Time and memory follow the entries, however tall B is.
TEST(SparseBorders, FewEntriesCopyNothing) {
  const auto check = []<class T>(void (*run)(QOR_CSR_DENSE_PIECE(T, int32_t)), T) {
    constexpr int32_t one = 1, m = 4, n = 9, k = 200'000;
    // Each row of A holds a single 2 and B is all 3, so C must be all 6. Columns 0 and 199999
    // reach both ends of B, whose 1.8 million elements can't be copied to new memory without the
    // counter moving.
    const std::vector<int32_t> column{7, k - 1, 0, 90'000}, begin{0, 1, 2, 3, 4};
    const std::vector<T> values(m, T{2}), b(int64_t(k) * n, T{3});
    std::vector<T> c(m * n);
    const T alpha{1}, beta{};
    // The counter is read after all vectors are made, so that it covers the call alone.
    const int64_t before = core::qor_test_allocations();
    run(&one, &n, &m, &n, &k, &alpha, values.data(), column.data(), begin.data(), begin.data() + 1, b.data(), &k,
        c.data(), &m, &beta);
    EXPECT_EQ(core::qor_test_allocations(), before);
    EXPECT_TRUE(same(c, std::vector<T>(m * n, T{6})));
  };
#define CHECK(p, T) check(qor_spblas_lp64_ry4_##p##csr0ng__f__mmout_par, T{});
  QOR_FOR_ALL(CHECK);
}

}  // namespace
}  // namespace qor
