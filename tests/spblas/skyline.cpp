/*
 * Checks the skyline kernels for triangular, skew and symmetric products and for solves against a
 * dense copy of the same random triangle. One reference routine serves them all: it weighs the
 * strict lower triangle, its transpose and the diagonal separately, and a kernel's flags turn into
 * those three weights. Products add to C, which is therefore reset before each call. Solves are
 * checked backwards, by multiplying the solution and comparing with the right-hand side.
 */
#include "qor_spblas_skyline.h"
#include "support/values.h"

namespace qor {
namespace {

using namespace test;

// B has one row of padding and C has two, so a swapped leading dimension shows.
constexpr int64_t m = 41, n = 3, ldb = m + 1, ldc = m + 2;

// A row is stored without gaps from its first kept column to the diagonal, which comes last.
template<class T, class Int> struct skyline {
  std::vector<T> values;
  // Positions count from one: row i takes values[begin[i] - 1] up to values[begin[i + 1] - 2].
  std::vector<Int> begin{1};
  std::vector<wider<T>> dense;                // the lower triangle, row-major

  explicit skyline(inputs& in) : dense(m * m) {
    for (int64_t i = 0; i < m; ++i) {
      // Every third row is just its diagonal. Others reach back a random distance, cut off at
      // column 0: row 40 with a reach of 10 stores columns 30 to 40.
      for (int64_t j = i - std::min<int64_t>(i, i % 3 == 0 ? 0 : in.integer(1, m)); j <= i; ++j) {
        // A diagonal around 2 and small values beside it keep the solves accurate enough for the
        // tolerance.
        values.push_back(j == i ? T{2} + in.next<T>() * real_of<T>(.5) : in.next<T>() * real_of<T>(.1));
        dense[i * m + j] = widen(values.back());
      }
      begin.push_back(values.size() + 1);
    }
  }
};

// What (rows L + columns L^T + diagonal D) x gives in row r, with L strict.
template<class T>
wider<T> product(
    const std::vector<wider<T>>& l, int64_t r, const T* x, wider<T> rows, wider<T> columns, wider<T> diagonal) {
  wider<T> sum = diagonal * l[r * m + r] * widen(x[r]);
  // Right of the diagonal the mirrored element is read, as the upper half of `l` is never filled.
  for (int64_t c = 0; c < m; ++c)
    if (c != r) sum += (c < r ? rows * l[r * m + c] : columns * l[c * m + r]) * widen(x[c]);
  return sum;
}

template<class T, class Int, class Triangle, class Skew, class Symmetric, class Solve>
void check(const Triangle& triangle, const Skew& skew, const Symmetric& symmetric, const Solve& solve) {
  inputs in(3);
  const skyline<T, Int> a(in);
  const auto b = in.vector<T>(ldb * n), old = in.vector<T>(ldc * n);
  const T alpha = in.next<T>();
  const Int order = m, columns = n, ld_b = ldb, ld_c = ldc;
  const wider<T> one{1}, none{};
  for (int flags = 0; flags < 8; ++flags) {
    SCOPED_TRACE(flags);
    // Flags count as set when they are nonzero, whatever the value: -3, 2 and 4 all stand for yes.
    const Int notrans = flags & 1 ? -3 : 0, lower = flags & 2, nonunit = flags & 4;
    // The stored rows of L are also the columns of an upper triangle, so transposing an upper one
    // gives L again. Flags 0 and 3 thus mean L, and 1 and 2 its transpose.
    const bool by_rows = (notrans != 0) == (lower != 0);
    const wider<T> diagonal{nonunit ? real_of<wider<T>>(1) : 0};
    // Covers the padding too, where nothing may be added. Element 100 is row 14 of column 2, whose
    // operand starts at b[84].
    const auto expect = [&](const std::vector<T>& c, wider<T> rows, wider<T> columns, wider<T> diagonal) {
      for (int64_t i = 0; i < ldc * n; ++i) {
        const int64_t r = i % ldc;
        const wider<T> sum = r < m ? product(a.dense, r, b.data() + i / ldc * ldb, rows, columns, diagonal) : none;
        ASSERT_TRUE(near(c[i], widen(old[i]) + widen(alpha) * sum, 100 * epsilon<T>)) << "element " << i;
      }
    };
    auto c = old;
    triangle(&notrans, nullptr, &order, &columns, &lower, &nonunit, &alpha, a.values.data(), a.begin.data(), b.data(),
        &ld_b, c.data(), &ld_c);
    expect(c, by_rows ? one : none, by_rows ? none : one, diagonal);
    c = old;
    skew(&notrans, nullptr, &order, &columns, &lower, &alpha, a.values.data(), a.begin.data(), b.data(), &ld_b,
        c.data(), &ld_c);
    // The two halves have opposite signs and the diagonal is left out.
    expect(c, by_rows ? one : -one, by_rows ? -one : one, none);
    c = old;
    symmetric(
        nullptr, &order, &columns, &nonunit, &alpha, a.values.data(), a.begin.data(), b.data(), &ld_b, c.data(), &ld_c);
    expect(c, one, one, diagonal);

    std::vector<T> x(b.begin(), b.begin() + m);
    solve(&notrans, nullptr, &lower, &nonunit, &order, a.values.data(), a.begin.data(), x.data());
    for (int64_t r = 0; r < m; ++r) {
      const wider<T> back = product(a.dense, r, x.data(), by_rows ? one : none, by_rows ? none : one, diagonal);
      // Without `nonunit` the product leaves the diagonal out, but a solve takes it as ones, so x
      // itself is added back.
      ASSERT_TRUE(near(b[r], nonunit ? back : back + widen(x[r]), 100 * epsilon<T>)) << "row " << r;
    }
  }
}

TEST(SparseSkyline, ProductsAndSolves) {
#define RUN(p, T)                                                                                          \
  check<T, int64_t>(qor_spblas_ry4_##p##skymmgk, qor_spblas_ry4_##p##skymmkk, qor_spblas_ry4_##p##skymmsk, \
      qor_spblas_ry4_##p##skysvk);                                                                         \
  check<T, int32_t>(qor_spblas_lp64_ry4_##p##skymmgk, qor_spblas_lp64_ry4_##p##skymmkk,                    \
      qor_spblas_lp64_ry4_##p##skymmsk, qor_spblas_lp64_ry4_##p##skysvk);
  QOR_FOR_ALL(RUN);
}

// The first row of a skew matrix has no entries: C isn't touched there, not even a negative zero.
TEST(SparseSkyline, SkewRowsWithoutEntries) {
  // Both rows store a diagonal and nothing else, and a skew product skips it. Adding an empty sum
  // would turn -0 + 0 into 0.
  const int64_t yes = 1, two = 2, begin[] = {0, 1, 2};
  const double alpha = 1, values[] = {3, 3}, b[] = {5, 5};
  std::vector<double> c{-0., -0.};
  const auto old = c;
  qor_spblas_ry4_dskymmkk(&yes, nullptr, &two, &yes, &yes, &alpha, values, begin, b, &two, c.data(), &two);
  EXPECT_TRUE(same(c, old));
}

}  // namespace
}  // namespace qor
