/*
 * Solves triangular and diagonal systems with the CSR kernels and judges them in two ways. Random
 * systems are checked by their residual: the dense op(A) times the solution must give the
 * right-hand side again. Where rounding itself matters, results are compared bit for bit with a
 * plain back substitution, or with small systems whose outcome reveals the order of operations or
 * the sign of a zero. The kernels overwrite their right-hand side, so a copy is kept for
 * comparison. The column search and a few product kernels with signatures of their own are tested
 * here too.
 */
#include "qor_spblas_csr.h"
#include "sample.h"
#include "spblas/column_search.h"
#include "spblas/summation_order.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

constexpr int64_t order = 71, sides = 13;

// op(A) times the solution is the right-hand side again.
template<class T>
::testing::AssertionResult solves(
    const std::vector<wider<T>>& op, const T* x, int64_t step, const T* b, T alpha, bool diagonal) {
  for (int64_t r = 0; r < order; ++r) {
    wider<T> sum{};
    for (int64_t c = 0; c < order; ++c) sum += op[r * order + c] * widen(x[c * step]);
    // Alpha scales the right-hand side of diagonal kernels alone; the others are handed one too,
    // but must give a solution without it.
    const wider<T> want = diagonal ? widen(alpha) * widen(b[r * step]) : widen(b[r * step]);
    if (const auto good = near(T{}, sum - want, 200 * epsilon<T>); !good)
      return ::testing::AssertionFailure() << "row " << r << ": " << good.message();
  }
  return ::testing::AssertionSuccess();
}

template<class T, class Int, class Solve> void check_vector(const char* name, const Solve& solve) {
  const kernel k = parse<Int>(name);
  inputs in(5);
  const sample<T, Int> a(in, order, k.base);
  const auto b = in.vector<T>(order);
  auto x = b;
  const T alpha = in.next<T>();
  // x goes on to the real solve, so a write by this empty call would spoil the result.
  solve(0, alpha, {in, 0, k.base}, x.data());  // no rows, no arrays
  solve(Int(order), alpha, a, x.data());
  EXPECT_TRUE(solves(a.meant(k), x.data(), 1, b.data(), alpha, k.kind == kind::diagonal)) << name;
}

template<class T, class Int, class Solve> void check_dense(const char* name, const Solve& solve) {
  const kernel k = parse<Int>(name);
  inputs in(6);
  const sample<T, Int> a(in, order, k.base);
  const bool rows = k.row_major;
  // Row-major storage gives ld = 15 and a step of 15 down a column; column-major gives 73 and 1.
  const Int ld = (rows ? sides : order) + 2, step = rows ? ld : 1;
  const auto b = in.vector<T>(ld * (rows ? order : sides));
  auto x = b;
  const T alpha = in.next<T>();
  solve(1, 0, Int(order), 0, alpha, {in, 0, k.base}, x.data(), ld, Int(0));  // no columns, no arrays
  // Columns 1-4 and 5-13 are solved in separate calls. The ranges mustn't overlap, because a
  // column solved twice in place would be wrong.
  for (const Int first : {1, 5})
    solve(first, Int(first == 1 ? 4 : sides), Int(order), Int(sides), alpha, a, x.data(), ld, Int(0));
  const auto op = a.meant(k);
  for (int64_t j = 0; j < sides; ++j)
    ASSERT_TRUE(solves(op, x.data() + (rows ? j : j * ld), int64_t(step), b.data() + (rows ? j : j * ld), alpha,
        k.kind == kind::diagonal))
        << name << " column " << j;

  auto shifted = b;                                       // the other base, read with a shift
  auto c = a;
  // Moves the column indices to the other base and leaves values and positions alone, so the
  // solution stays the same as long as the kernel applies the shift.
  for (Int& column : c.column) column += k.base == 0 ? 1 : -1;
  // Takes all 13 columns in one call, unlike the split above, and is compared within a tolerance.
  solve(1, Int(sides), Int(order), Int(sides), alpha, c, shifted.data(), ld, Int(1));
  for (int64_t i = 0; i < std::ssize(b); ++i)
    if (i % ld >= (rows ? sides : order)) ASSERT_TRUE(same(shifted[i], b[i]));
    else ASSERT_TRUE(near(shifted[i], widen(x[i]), 20 * epsilon<T>)) << name;
}

// Relies on a sample called `a` in the lambda that uses it.
#define MATRIX a.values.data(), a.column.data(), a.begin.data(), a.end.data()

TEST(SparseSolves, OneVector) {
#define CALL(T, Int, kernel) [](Int m, T alpha, const sample<T, Int>& a, T* y) { kernel(&m, &alpha, MATRIX, y); }
#define RUN(T, name) IN_BOTH_WIDTHS(check_vector, T, name, CALL)
  QOR_CSR_VECTOR_SOLVES(RUN);
#undef CALL
#undef RUN
}

TEST(SparseSolves, ManyColumns) {
#define CALL(T, Int, kernel)                                                                          \
  [](Int first, Int last, Int m, Int n, T alpha, const sample<T, Int>& a, T* c, Int ldc, Int shift) { \
    kernel(&first, &last, &m, &n, &alpha, MATRIX, c, &ldc, &shift);                                   \
  }
#define RUN(T, name) IN_BOTH_WIDTHS(check_dense, T, name, CALL)
  QOR_CSR_DENSE_SOLVES(RUN);
#undef CALL
#undef RUN
}

// Upper triangles with rows of many lengths, few and many of them: bit for bit, also where a diagonal is missing.
template<class T, class Int, class Solve> void check_irregular(const char* name, const Solve& solve) {
  const kernel k = parse<Int>(name);
  // The reference below is a back substitution for real upper triangles that aren't transposed;
  // other kernels in the list return here.
  if (k.is_complex() || k.transposed || k.triangle != half::upper) return;
  for (const int64_t rows : {300, 17'000}) {
    inputs in(9);
    sample<T, Int> a(in, 0, 0, 0, false);
    std::vector<T> x = in.vector<T>(rows), want = x;
    for (int64_t r = 0; r < rows; ++r) {
      a.begin.push_back(Int(a.values.size()));
      // Rows also get entries left of the diagonal, which the solve must skip. Columns ascend, and
      // the search below depends on that.
      const int64_t left = in.integer(0, r % 40 == 7 ? 30 : 9), right = in.integer(0, r % 30 == 5 ? 40 : 5);
      // The diagonal is missing in every eleventh row, from row 0 on.
      for (int64_t c = std::max<int64_t>(0, r - left); c <= std::min(rows - 1, r + right); ++c)
        if (c != r || r % 11)
          a.values.push_back(c == r ? T{2} : in.next<T>() * T{real_of<T>(.1)}), a.column.push_back(Int(c + k.base));
    }
    a.begin.push_back(Int(a.values.size()));
    a.values.shrink_to_fit(), a.column.shrink_to_fit();
    // Runs from the last row up, since a row needs the solutions of the rows below it.
    for (int64_t r = rows - 1; r >= 0; --r) {
      int64_t p = a.begin[r];
      const int64_t end = a.begin[r + 1];
      while (p < end && a.column[p] - k.base < r) ++p;
      // The divisor is whatever stands where the diagonal should be. If row 11 holds columns 9,
      // 10, 12 and 13, the value at 12 divides and the sum starts at 13. With nothing left in the
      // row, the divisor is one.
      const T diagonal = p < end && !k.unit ? a.values[p] : T{1};
      // A unit kernel skips an entry only if it really is the diagonal; other kernels always step
      // on. At the end of a row this puts p one past `end`, which is why the count below is held
      // at zero or more.
      if (!k.unit || (p < end && a.column[p] - k.base == r)) ++p;
      const auto term = [&](int64_t i) { return a.values[p + i] * want[a.column[p + i] - k.base]; };
      // Adds the terms in the order that order_of gives for this kernel; another order could round
      // differently and fail the bitwise comparison.
      want[r] = quotient(
          want[r] - naive_sum<T>(order_of(k, spblas::step::solve), std::max<int64_t>(0, end - p), term), diagonal);
    }
    solve(Int(rows), T{1}, a, x.data());
    EXPECT_EQ(0, std::memcmp(x.data(), want.data(), rows * sizeof(T))) << name << ", " << rows << " rows";
  }
}
TEST(SparseSolves, RowsOfManyLengths) {
#define CALL(T, Int, kernel)                                                                     \
  [](Int m, T alpha, const sample<T, Int>& a, T* y) {                                            \
    kernel(&m, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.begin.data() + 1, y); \
  }
#define RUN(T, name) IN_BOTH_WIDTHS(check_irregular, T, name, CALL)
  QOR_CSR_VECTOR_SOLVES(RUN);
#undef CALL
#undef RUN
}

// A search that finds no diagonal stays inside its row, and the row counts as if it held a one.
TEST(SparseSolves, RowsWithoutDiagonal) {
  // Row 0 is empty and row 1 holds a 3 in column 0, so neither has a diagonal.
  const int64_t m = 2, begin[] = {0, 0}, end[] = {0, 1}, column[] = {0};
  const double value[] = {3}, alpha = 1;
  double y[] = {2, 10};
  qor_spblas_ry4_dcsr0ntlnc__svout_seq(&m, &alpha, value, column, begin, end, y);
  EXPECT_EQ(y[0], 2);
  // 10 - 3 * 2 = 4, divided by the implied one.
  EXPECT_EQ(y[1], 4);
  double z[] = {2, 10};
  // The 3 lies below the diagonal, outside the upper triangle, so both values stay.
  qor_spblas_ry4_dcsr0ttunc__svout_seq(&m, &alpha, value, column, begin, end, z);
  EXPECT_EQ(z[0], 2);
  EXPECT_EQ(z[1], 10);
}

// A transposed solve applies a row from the diagonal down, but for one kernel: seen where a column comes twice.
template<class T, class Solve> T twice_in_a_row(const Solve& solve) {
  // Row 1 holds column 0 twice, then its diagonal. It is solved first and gives y[1] = 1, after
  // which y[0] = 1 takes in both 1 and 2 / epsilon.
  const int64_t m = 2, begin[] = {0, 1}, end[] = {1, 4}, column[] = {0, 0, 0, 1};
  const T value[] = {1, -1, -2 / epsilon<T>, 1}, alpha = 1;
  T y[] = {1, 1};
  solve(&m, &alpha, value, column, begin, end, y);
  // Added to 2 / epsilon, a 1 is rounded away but a 2 is not. From the diagonal down, the large
  // term comes first and both ones are lost, which leaves 0; from the row's start, 1 + 1 = 2
  // survives.
  return y[0] - 2 / epsilon<T>;
}
TEST(SparseSolves, ColumnsThatComeTwice) {
  EXPECT_EQ(twice_in_a_row<double>(qor_spblas_ry4_dcsr0ttlnc__svout_seq), 0);
  EXPECT_EQ(twice_in_a_row<float>(qor_spblas_ry4_scsr0ttlnc__svout_seq), 0);
  EXPECT_EQ(twice_in_a_row<float>(qor_spblas_ry4_scsr0ttluc__svout_seq), 2);
  // Fits a kernel for dense operands into the vector signature. The inner lambda names the
  // arguments of the pack, so that y can be followed by a leading dimension of one and a shift of
  // zero.
  EXPECT_EQ(twice_in_a_row<double>([](const int64_t* m, auto... rest) {
    const int64_t one = 1, none = 0;
    const auto run = [&](auto* alpha, auto* value, auto* column, auto* begin, auto* end, auto* y) {
      qor_spblas_ry4_dcsr0ttlnc__smout_par(&one, &one, m, &one, alpha, value, column, begin, end, y, &one, &none);
    };
    run(rest...);
  }),
      0);
}

// What a solved row takes out of others is subtracted in some families and added as its negative in the rest.
template<class T, class Int>
bool keeps_negative_zero(void solve(const Int*, const T*, const T*, const Int*, const Int*, const Int*, T*)) {
  // Row 1 takes (1, 0) * (0, 1) = (0, 1) out of y[0] = (-0, 0). The imaginary part becomes -1
  // either way, but the real part stays -0 only if the 0 is really subtracted: -0 - 0 = -0, while
  // -0 + 0 = 0.
  const Int m = 2, begin[] = {0, 0}, end[] = {0, 1}, column[] = {0};
  const T value[] = {{1, 0}};
  T y[] = {{-0., 0}, {0, 1}};
  solve(&m, nullptr, value, column, begin, end, y);
  EXPECT_EQ(y[0].im, -1);
  return std::signbit(y[0].re);
}
TEST(SparseSolves, SignsOfZerosBelowTransposedRows) {
  EXPECT_TRUE((keeps_negative_zero<cfloat, int64_t>(qor_spblas_ry4_ccsr0ttluc__svout_seq)));
  EXPECT_FALSE((keeps_negative_zero<cfloat, int32_t>(qor_spblas_lp64_ry4_ccsr0ttluc__svout_seq)));
  EXPECT_FALSE((keeps_negative_zero<cdouble, int64_t>(qor_spblas_ry4_zcsr0ttluc__svout_seq)));
  EXPECT_FALSE((keeps_negative_zero<cdouble, int32_t>(qor_spblas_lp64_ry4_zcsr0ttluc__svout_seq)));
  const auto column = [](const int32_t* m, const cfloat*, const cfloat* values, const int32_t* columns,
                          const int32_t* begin, const int32_t* end, cfloat* y) {
    const int32_t one = 1;  // also what zero-based columns lack here
    // Here y is one column, with m as its leading dimension.
    qor_spblas_lp64_ry4_ccsr1ttluf__smout_par(&one, &one, m, &one, nullptr, values, columns, begin, end, y, m, &one);
  };
  EXPECT_TRUE((keeps_negative_zero<cfloat, int32_t>(column)));
}

// Searches in registers stop where a plain loop does, in sorted rows and in others.
template<class Int> void check_searches() {
  inputs in(8);
  for (int64_t n = 0; n <= 40; ++n)
    for (const bool sorted : {true, false}) {
      std::vector<Int> columns(n);
      for (Int& column : columns) column = Int(20 + 20 * in.next<double>());
      if (sorted) std::sort(columns.begin(), columns.end());
      // Goes from -1 to 41 so that columns before and behind the entries are sought too.
      for (int64_t column = -1; column <= 41; ++column) {
        // `left` is the first place whose column isn't smaller and `right` the last whose column
        // isn't larger. Without one they are n and -1. In unsorted rows the first stop counts, so
        // halving the range wouldn't do.
        int64_t left = 0, right = n - 1;
        while (left < n && columns[left] < column) ++left;
        while (right >= 0 && columns[right] > column) --right;
        ASSERT_EQ(spblas::search(columns.data(), n, column), left) << n << " columns, " << column;
        ASSERT_EQ(spblas::search<true>(columns.data(), n, column), right) << n << " columns, " << column;
      }
    }
}
TEST(SparseSolves, DiagonalsAreFoundFromBothEnds) {
  check_searches<int32_t>();
  check_searches<int64_t>();
}

TEST(SparseProducts, OutsideTheFamily) {
  // With x = 1, 2, 3 the rows give 2 * 1 = 2, 1 * 1 + 3 * 2 = 7 and 4 * 2 + 5 * 3 = 23. The ends
  // are null, so a row ends where the next begins.
  const double value[] = {2, 1, 3, 4, 5}, x[] = {1, 2, 3};
  const int64_t first = 1, last = 3, columns[] = {1, 1, 2, 2, 3},
                begin[] = {1, 2, 4, 6};     // lower triangle: 2 / 1 3 / . 4 5
  double y[3];
  qor_spblas_ry4_dcsr1ng__f__gemvout_par(
      &first, &last, nullptr, nullptr, nullptr, value, columns, begin, nullptr, x, y);
  EXPECT_TRUE(same(std::vector<double>(y, y + 3), {2, 7, 23}));
  // The first four terms give 2^53, and the last two make 2 before they are added. One by one,
  // each 1 would be rounded away.
  const double big = 0x1p53, six[] = {big, 0, 0, 0, 1, 1}, one = 1;  // fours of terms are added by themselves
  const int64_t ones[] = {1, 1, 1, 1, 1, 1}, bounds[] = {0, 6};
  qor_spblas_ry4_dcsr1ng__f__gemvout_par(
      &first, &first, nullptr, nullptr, nullptr, six, ones, bounds, nullptr, &one, y);
  EXPECT_EQ(y[0], big + 2);
  const int32_t lower = 1, m = 3, base = 1, column32[] = {1, 1, 2, 2, 3}, begin32[] = {0, 1, 3, 5};
  // The kernel adds to what is there and mirrors the triangle: 100 + 2 * 1 + 1 * 2 = 104, 1 + 6 +
  // 12 = 19 and 8 + 15 = 23.
  double s[3] = {100, 0, 0};
  qor_spblas_lp64_ry4_dcsrsymmvs(&lower, &m, value, column32, begin32, x, s, nullptr, &base);
  EXPECT_TRUE(same(std::vector<double>(s, s + 3), {104, 19, 23}));
  // Even and odd places have sums of their own in whole groups of eight.
  const double row[] = {big, 1, -big, 1, 0, 0, 0, 0, 1}, tens[10] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
  const int64_t upper = 0, order = 10, zero = 0, place[] = {1, 2, 3, 4, 5, 6, 7, 8, 9},
                from[] = {0, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9};
  double sums[10] = {};
  qor_spblas_ry4_dcsrsymmvs(&upper, &order, row, place, from, tens, sums, nullptr, &zero);
  // Even places cancel to 0, odd ones give 1 + 1 = 2, and the ninth term adds 1. Summed from left
  // to right, the first 1 would vanish in 2^53 and leave 2.
  EXPECT_EQ(sums[0], 3);
}

}  // namespace
}  // namespace qor
