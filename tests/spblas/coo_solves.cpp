/*
 * Runs triangular and diagonal solves on matrices stored as coordinate entries and compares the
 * results with values worked out here. A solver takes base, layout and kind from a kernel's name,
 * holds either a vector or a dense kernel, and puts one call in front of both signatures.
 * check_solution multiplies the solution back, also while allocations are made to fail, and
 * check_order demands the exact result of one order of summation. The cases at the end settle
 * divisors and incomplete matrices with numbers that can be followed by hand.
 */
#include "qor_spblas_coo_solves.h"

#include <optional>

#include "core/test_control.h"
#include "sample.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

template<class T, class Int> using vector_kernel = void(QOR_COO_VECTOR_SOLVE(T, Int));
template<class T, class Int> using dense_kernel = void(QOR_COO_DENSE_SOLVE(T, Int));

// Three parallel arrays in storage order. add takes positions from zero and stores them with the
// base; it checks nothing, so repeated entries and ones outside the matrix can be stored too.
template<class T, class Int> struct coordinates {
  int64_t order;
  int base;
  std::vector<T> values;
  std::vector<Int> rows, columns;

  void add(int64_t r, int64_t c, T v) {
    values.push_back(v), rows.push_back(Int(r + base)), columns.push_back(Int(c + base));
  }
  // The same exchange goes through the three arrays, so a value keeps its row and column.
  void shuffle(inputs& in) {
    for (int64_t i = std::ssize(values) - 1; i > 0; --i) {
      const int64_t j = in.integer(0, i);
      std::swap(values[i], values[j]), std::swap(rows[i], rows[j]), std::swap(columns[i], columns[j]);
    }
  }
};

// A kernel and the block it solves, which for a vector has one column. Diagonal kernels get no order.
template<class T, class Int> struct solver {
  const char* name;
  vector_kernel<T, Int>* vector = nullptr;
  dense_kernel<T, Int>* dense = nullptr;
  kernel k = parse<Int>(name);
  // Thirteen columns are three fours and one left over, so a kernel that works in fours meets both
  // cases.
  int64_t sides = dense ? 13 : 1;

  // Two more than a line of the block needs, which leaves padding: for order 61 it is 15 by rows
  // and 63 by columns.
  int64_t ld(int64_t order) const { return !dense ? order : (k.row_major ? sides : order) + 2; }
  int64_t size(int64_t order) const { return !dense ? order : ld(order) * (k.row_major ? order : sides); }
  int64_t place(int64_t order, int64_t r, int64_t j) const {
    return dense && k.row_major ? r * ld(order) + j : r + j * ld(order);
  }

  // The kernel overwrites c, a copy, so the caller keeps its right-hand sides for comparison.
  // first and last count columns from one and include both ends; a vector kernel doesn't get them.
  std::vector<T> operator()(const coordinates<T, Int>& a, std::vector<T> c, Int first, Int last) const {
    const Int order = Int(a.order), size = Int(a.values.size()), ldc = Int(ld(order)),
              *m = k.kind == kind::diagonal ? nullptr : &order;
    if (vector) vector(m, nullptr, nullptr, a.values.data(), a.rows.data(), a.columns.data(), &size, nullptr, c.data());
    else
      dense(
          &first, &last, m, nullptr, nullptr, a.values.data(), a.rows.data(), a.columns.data(), &size, c.data(), &ldc);
    return c;
  }
  std::vector<T> operator()(const coordinates<T, Int>& a, const std::vector<T>& c) const {
    return (*this)(a, c, 1, Int(sides));
  }
};

// op(A) times the solution is the right-hand side again, with and without memory to sort the entries.
template<class T, class Int> void check_solution(const solver<T, Int>& solve) {
  constexpr int64_t order = 61;
  const kernel& k = solve.k;
  inputs in(5);
  sample<T, Int> a(in, order, k.base);
  for (int i = 0; i < 20; ++i) {                            // repeated places
    const int64_t r = in.integer(1, order - 1), c = in.integer(0, r - 1);
    for (const bool upper : {false, true})
      a.values.push_back(real_of<T>(.1) * in.next<T>()), a.row_of.push_back(upper ? c : r),
          a.column.push_back(Int((upper ? r : c) + k.base));
  }
  coordinates<T, Int> entries{order, k.base};
  for (std::size_t i = 0; i < a.values.size(); ++i) entries.add(a.row_of[i], a.column[i] - k.base, a.values[i]);
  entries.shuffle(in);
  if (k.kind == kind::triangular) {  // places that do not count, and diagonals that are replaced
    coordinates<T, Int> more{order, k.base};
    // These are stored ahead of the real diagonals, and a later diagonal entry replaces an earlier
    // one, so the NaNs have to vanish. Shuffling must stay before this step, or a NaN could come
    // last and spoil the solution.
    for (int64_t r = 0; r < order; r += 3) more.add(r, r, not_a_number<T>());
    for (std::size_t i = 0; i < entries.values.size(); ++i) {
      const int64_t r = entries.rows[i], c = entries.columns[i];
      const bool counts = (r == c && !k.unit) || (k.triangle == half::lower ? r > c : r < c);
      more.add(r - k.base, c - k.base, counts ? entries.values[i] : not_a_number<T>());
    }
    entries = more;
  }

  // Taken from a, which has the repeated places but none of the NaNs.
  const auto op = a.meant(k);
  const auto b = in.vector<T>(solve.size(order));
  const auto expect_solution = [&](const std::vector<T>& x, const char* how) {
    for (int64_t j = 0; j < solve.sides; ++j)
      for (int64_t r = 0; r < order; ++r) {
        wider<T> sum{};
        for (int64_t c = 0; c < order; ++c) sum += op[r * order + c] * widen(x[solve.place(order, c, j)]);
        ASSERT_TRUE(near(T{}, sum - widen(b[solve.place(order, r, j)]), 200 * epsilon<T>))
            << solve.name << how << ", row " << r << " column " << j;
      }
  };
  const auto x = solve(entries, b);
  expect_solution(x, "");
  if (solve.dense) {
    const auto part = solve(entries, b, 5, 12);  // a piece is solved alike, and nothing beside it is touched
    std::vector<T> want = b;
    // Columns 5 to 12 counted from one are j = 4 to 11. The rest of want is still b, padding
    // included.
    for (int64_t j = 4; j < 12; ++j)
      for (int64_t r = 0; r < order; ++r) want[solve.place(order, r, j)] = x[solve.place(order, r, j)];
    EXPECT_TRUE(same(part, want)) << solve.name;
    EXPECT_TRUE(same(solve(entries, b, 5, 4), b)) << solve.name;
  }
  const auto in_use = core::qor_test_blocks_in_use();
  // Each round refuses another allocation, the first, second or third. Diagonal kernels get no
  // round, and a unit diagonal means one fewer.
  for (int nth = 1; nth <= (k.kind == kind::diagonal ? 0 : k.unit ? 2 : 3); ++nth) {
    core::qor_test_fail_allocation(nth);
    const auto scanned = solve(entries, b);
    // Zero ends the refusal before the checks run. The block count must then be what it was before
    // the loop, so a solve that ran out of memory may not leave a block behind.
    core::qor_test_fail_allocation(0);
    expect_solution(scanned, " without memory");
    EXPECT_EQ(core::qor_test_blocks_in_use(), in_use);
  }
  EXPECT_TRUE(same(solve(coordinates<T, Int>{order, k.base}, b), b)) << solve.name << " without entries";
}

// How a row is added up, lower ones in storage order and upper ones from their last entry back. Not every kernel cares.
std::optional<sum_order> promised_order(const kernel& k, bool dense) {
  // An empty result means that check_order skips the kernel. A wide kernel always has an order, a
  // narrow one only with type c and base 0.
  constexpr sum_order four_in_turn{1, 4, 4, join::in_order}, two{2, 1, 8};
  if (k.wide) return k.type == 'c' && (k.base == 1 || !dense) ? two : four_in_turn;
  if (k.type != 'c' || k.base == 1) return {};
  if (k.triangle == half::lower) return sum_order{2, 2, 8, join::pairs, join::halves, leftover::second_round};
  return k.plain() ? two : sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round};
}

// One row depends on others, which are solved already.
template<class T, class Int> void check_order(const solver<T, Int>& solve) {
  const kernel& k = solve.k;
  const auto how = promised_order(k, solve.dense);
  if (k.kind == kind::diagonal || !how) return;
  inputs in(7);
  for (const int64_t size : {1, 3, 4, 7, 8, 11, 14, 15, 16, 37}) {
    // The row under test is the last of a lower triangle or the first of an upper one, so it is
    // solved after the others. Those hold just a one on the diagonal, so their solution is b
    // itself, and the sum below can read b instead of x.
    const int64_t order = size + 1, at = k.triangle == half::lower ? size : 0;
    coordinates<T, Int> a{order, k.base};
    for (int64_t c = 0; c < order; ++c)
      if (c != at) a.add(c, c, T{1}), a.add(at, c, in.next<T>());
    const T d = in.next<T>();
    a.add(at, at, d);
    a.shuffle(in);
    std::vector<std::size_t> row;
    // Collected after the shuffle because the sum follows storage order. The diagonal entry is
    // left out, as it divides.
    for (std::size_t i = 0; i < a.values.size(); ++i)
      if (a.rows[i] == at + k.base && a.columns[i] != a.rows[i]) row.push_back(i);
    if (k.triangle == half::upper) std::reverse(row.begin(), row.end());
    const auto op = [&](T v) { return k.conjugated ? conj(v) : v; };
    const auto b = in.vector<T>(solve.size(order));
    const auto x = solve(a, b);
    for (int64_t j = 0; j < solve.sides; ++j) {
      const T sum = naive_sum<T>(*how, size,
          [&](int64_t i) { return op(a.values[row[i]]) * b[solve.place(order, a.columns[row[i]] - k.base, j)]; });
      T want = b[solve.place(order, at, j)] - sum;
      // The comparison is exact, so the division has to round as the kernel's does, and type z
      // gets its own way of dividing.
      if (!k.unit) want = k.type == 'z' ? quotient<quotient_by::one_reciprocal>(want, op(d)) : quotient(want, op(d));
      ASSERT_TRUE(same(x[solve.place(order, at, j)], want))
          << solve.name << (k.wide ? "" : " (32-bit)") << ", " << size << " entries, column " << j;
    }
  }
}

template<class T, class Int> void check(const solver<T, Int>& solve) {
  check_solution(solve);
  check_order(solve);
}

TEST(SparseCoordinateSolves, OneVector) {
#define RUN(T, name) \
  check<T, int64_t>({#name, qor_spblas_ry4_##name}), check<T, int32_t>({#name, qor_spblas_lp64_ry4_##name});
  QOR_COO_VECTOR_SOLVES(RUN);
#undef RUN
}

TEST(SparseCoordinateSolves, ManyColumns) {
#define RUN(T, name)                                          \
  check<T, int64_t>({#name, nullptr, qor_spblas_ry4_##name}), \
      check<T, int32_t>({#name, nullptr, qor_spblas_lp64_ry4_##name});
  QOR_COO_DENSE_SOLVES(RUN);
#undef RUN
}

TEST(SparseCoordinateSolves, EveryDiagonalEntryDivides) {
  coordinates<double, int64_t> a{3, 1};
  // Row 1 gives 24 / 2 / 4 = 3. The NaN off the diagonal is ignored, and rows 0 and 2, which have
  // no diagonal, keep 5 and 7.
  a.add(1, 1, 2), a.add(0, 1, not_a_number<double>()), a.add(1, 1, 4);
  const solver<double, int64_t> solve{"dcoo1nd_nf__svout_seq", qor_spblas_ry4_dcoo1nd_nf__svout_seq};
  EXPECT_TRUE(same(solve(a, {5, 24, 7}), {5, 3, 7}));
}

// Fours of single columns are multiplied by an estimated reciprocal, the last ones are divided.
TEST(SparseCoordinateSolves, DiagonalsOfSingleValues) {
  coordinates<float, int64_t> a{1, 1};
  a.add(0, 0, 49);
  const solver<float, int64_t> solve{"scoo1nd_nf__smout_par", nullptr, qor_spblas_ry4_scoo1nd_nf__smout_par};
  // One Newton step, 2e - d * e * e, refines the estimate e of 1/49. The estimate is read from the
  // processor because its bits differ between models.
  const float d = 49, estimate = _mm_cvtss_f32(_mm_rcp_ss(_mm_set_ss(d))), r = 2 * estimate - d * estimate * estimate;
  const auto x = solve(a, std::vector<float>(solve.size(1), 7.f));
  for (int64_t j = 0; j < solve.sides; ++j) EXPECT_EQ(x[solve.place(1, 0, j)], j < 12 ? 7 * r : 7.f / 49) << j;
  // The reciprocal of 2^127 is subnormal and that of 2^-128 overflows a float, yet far / far must
  // come out as exactly 1.
  for (const float far : {0x1p126f, 0x1p127f, 0x1p-128f}) {  // beyond the range of estimates
    a.values[0] = far;
    EXPECT_EQ(solve(a, std::vector<float>(solve.size(1), far))[0], 1) << far;
  }
}

// The squares of such divisors leave the range of their type.
TEST(SparseCoordinateSolves, LargeComplexDivisors) {
  coordinates<cdouble, int32_t> a{1, 0};
  // 2^600 squared is 2^1200, while a double ends below 2^1024, so a division through the squared
  // modulus would overflow.
  a.add(0, 0, {0x1p600, 0});
  const solver<cdouble, int32_t> solve{"zcoo0ntlnc__svout_seq", qor_spblas_lp64_ry4_zcoo0ntlnc__svout_seq};
  EXPECT_TRUE(same(solve(a, {{0x1p600, 0}}), {{1, 0}}));
}

// A row without a diagonal counts as if it held a one, and entries outside the matrix are not followed.
TEST(SparseCoordinateSolves, IncompleteMatrices) {
  coordinates<double, int64_t> a{2, 0};
  // Row 0 gives 2, then row 1 gives 10 - 3 * 2 = 4. The entry at (1, -1) is in a valid row, but
  // its column lies before the vector.
  a.add(1, 0, 3), a.add(1, -1, 9), a.add(2, 0, 9), a.add(2, 2, 9), a.add(-1, -1, 9);
  const solver<double, int64_t> solve{"dcoo0ntlnc__svout_seq", qor_spblas_ry4_dcoo0ntlnc__svout_seq};
  EXPECT_TRUE(same(solve(a, {2, 10}), {2, 4}));
}

}  // namespace
}  // namespace qor
