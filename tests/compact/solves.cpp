// Triangular solves of groups, each matrix against plain loops with the promised order and divisions.
#include <cfenv>

#include "routines.h"

namespace qor::test {
namespace {

// Solves groups of triangular systems and compares them bit for bit with solve_by_columns, which
// works on one matrix at a time. check turns row-major problems into column-major ones, so that a
// single set of loops covers both layouts, and puts NaN wherever the solve must not read. The
// quotient helpers repeat the two ways of dividing, since a true division and a refined reciprocal
// can differ in the last bit. Two more tests cover extreme divisors and floating-point exceptions.
template<class T> struct solve_case {
  int32_t layout, side, uplo, transa, diag, format;
  int64_t m, n, nm;
  T alpha;
};

// A matrix by columns, as a solve sees it.
template<class T> struct matrix {
  int64_t m, n;
  std::vector<T> x;
  T& operator()(int64_t i, int64_t j) { return x[j * m + i]; }
};

// One step of refinement on the quotient, in the registers' arithmetic.
float refined(float x) {
  const float e = 1 / x;
  // The brackets keep everything in range. For x = 2^127, e is 2^-127, x * e is 1 and the result
  // 2^-126 - 2^-127 = 2^-127. With e * e taken first, that product would underflow to 0 and the
  // result be twice too large.
  return (e + e) - ((x * e) * e);
}
// Only single precision in packs multiplies by the refined reciprocal; doubles, and matrices
// alone, divide. Complex quotients go through b * conj(a) over the squared size of a: 5 / (1 + 2i)
// becomes (5 - 10i) / 5 = 1 - 2i.
template<class T> T divided_on_the_left(T b, T a, bool alone) {
  using R = real_of<T>;
  constexpr bool single = std::is_same_v<R, float>;
  if constexpr (!is_complex<T>) return single && !alone ? b * R(refined(a)) : b / a;
  else {
    const T n = b * conj(a);
    const R d = a.re * a.re + a.im * a.im;
    return single && !alone ? T{n.re * R(refined(d)), n.im * R(refined(d))} : T{n.re / d, n.im / d};
  }
}
// Right-hand solves round the reciprocal first and multiply a whole column by it, so even doubles
// can differ from a direct division.
template<class T> T reciprocal_on_the_right(T a, bool alone) {
  using R = real_of<T>;
  constexpr bool single = std::is_same_v<R, float>;
  if constexpr (!is_complex<T>) return single && !alone ? R(refined(a)) : 1 / a;
  else {
    const R d = a.re * a.re + a.im * a.im;
    return single && !alone ? T{a.re * R(refined(d)), -a.im * R(refined(d))} : T{a.re / d, -a.im / d};
  }
}

// Column-major problems, as the cases are stated: left ones subtract each solved row from all that are open; right ones
// gather (plain A) or sweep (transposed).
template<class T>
void solve_by_columns(bool left, bool lower, int32_t transa, bool unit, bool alone, matrix<T>& a, matrix<T>& b) {
  const auto at = [&](int64_t i, int64_t j) { return transa == 113 ? conj(a(i, j)) : a(i, j); };
  const int64_t order = a.m;
  if (left) {
    // Plain lower and transposed upper triangles start at the first row, the other two at the
    // last, so that each row is solved before it is subtracted from the open ones.
    const bool forward = lower == (transa == 111);
    for (int64_t j = 0; j < b.n; ++j)
      for (int64_t step = 0; step < order; ++step) {
        const int64_t k = forward ? step : order - 1 - step;
        if (!unit) b(k, j) = divided_on_the_left(b(k, j), at(k, k), alone);
        for (int64_t i = forward ? k + 1 : 0; i < (forward ? order : k); ++i)
          b(i, j) = b(i, j) - b(k, j) * (transa == 111 ? at(i, k) : at(k, i));
      }
    return;
  }
  const bool forward = lower != (transa == 111);
  for (int64_t step = 0; step < order; ++step) {
    const int64_t j = forward ? step : order - 1 - step;
    // A unit diagonal returns before at(j, j) is read; check stores NaN there.
    const auto scale = [&] {
      if (unit) return;
      const T r = reciprocal_on_the_right(at(j, j), alone);
      for (int64_t i = 0; i < b.m; ++i) b(i, j) = b(i, j) * r;
    };
    if (transa != 111) scale();
    // k covers the stored part of column j either way. For plain A those columns are solved
    // already and are gathered into j, which is scaled afterwards; transposed, they are still
    // open, so j must be scaled before it is swept into them.
    for (int64_t k = lower ? j + 1 : 0; k < (lower ? order : j); ++k)
      for (int64_t i = 0; i < b.m; ++i)
        if (transa == 111) b(i, j) = b(i, j) - b(i, k) * at(k, j);
        else b(i, k) = b(i, k) - b(i, j) * at(k, j);
    if (transa == 111) scale();
  }
}

template<class T> void check(const solve_case<T>& p) {
  inputs in;
  const bool left = p.side == 141, upper = p.uplo == 121, by_rows = p.layout == 101;
  const int64_t order = left ? p.m : p.n;
  compact_group<T> a(in, p.layout, order, order, p.format, p.nm), b(in, p.layout, p.m, p.n, p.format, p.nm, 2);
  a.each([&](int64_t t, int64_t i, int64_t j) {
    // The triangle that is not named, and a unit diagonal, hold NaN, so reading them spoils the
    // result.
    if (i == j) a.set(t, i, i, p.diag == 132 ? not_a_number<T>() : a(t, i, i) + T{2});
    else if ((i < j) != upper) a.set(t, i, j, not_a_number<T>());
  });
  auto want = b;
  for (int64_t t = 0; t < p.nm / b.width * b.width; ++t) {
    // By rows, A X = B is solved as its transpose: the sides swap, upper becomes lower, and transa
    // stays as it is.
    const int64_t m = by_rows ? p.n : p.m, n = by_rows ? p.m : p.n;
    matrix<T> one{order, order, std::vector<T>(order * order)}, right{m, n, std::vector<T>(m * n)};
    for (int64_t i = 0; i < order; ++i)
      for (int64_t j = 0; j < order; ++j) one(i, j) = by_rows ? a(t, j, i) : a(t, i, j);
    for (int64_t i = 0; i < m; ++i)
      for (int64_t j = 0; j < n; ++j) {
        const T x = by_rows ? b(t, j, i) : b(t, i, j);
        right(i, j) = is_zero(p.alpha) ? T{} : is_one(p.alpha) ? x : p.alpha * x;
      }
    // For transa 114 or diag 133 the expected result is b times alpha, without a solve. A zero
    // alpha gives plain zeros.
    if (!is_zero(p.alpha) && p.transa <= 113 && p.diag <= 132)
      solve_by_columns(left != by_rows, upper == by_rows, p.transa, p.diag == 132, a.width == 1, one, right);
    for (int64_t i = 0; i < m; ++i)
      for (int64_t j = 0; j < n; ++j) want.set(t, by_rows ? j : i, by_rows ? i : j, right(i, j));
  }
  compact_routines<T>::solve(p.layout, p.side, p.uplo, p.transa, p.diag, p.m, p.n, as_scalar(p.alpha), a.data(), a.ld,
      b.data(), b.ld, p.format, p.nm);
  EXPECT_TRUE(same(b.storage, want.storage)) << p.layout << ' ' << p.side << ' ' << p.uplo << ' ' << p.transa << ' '
                                             << p.diag << ", format " << p.format << ", " << p.m << " x " << p.n;
}

TYPED_TEST(Compact, SolvesEveryTriangleInItsOrder) {
  using T = TypeParam;
  inputs in(5);
  // Four sizes times four formats make 16 cases, no multiple of 3, so every size and format meets
  // all three scalars.
  const T scalars[] = {{1}, in.next<T>(), {-0.}};
  int turn = 0;
  for (const int32_t layout : {101, 102})
    for (const int32_t side : {141, 142})
      for (const int32_t uplo : {121, 122})
        for (const int32_t transa : {111, 112, 113, 114})
          for (const int32_t diag : {131, 132, 133})
            for (const int32_t format : {181, 182, 183, 0})
              for (const auto& [m, n] : {std::pair{1, 1}, {3, 2}, {4, 7}, {9, 4}})
                check<T>({layout, side, uplo, transa, diag, format, m, n, 19, scalars[turn++ % 3]});
}

// The refined forms hold for all normal numbers.
TEST(CompactSolves, SurviveDivisorsOfAnySize) {
  for (const float a : {0x1p127f, 0x1p-126f})
    for (const int32_t side : {141, 142}) {
      // Four floats fill one pack, so the refined path is taken; a / a must be exactly 1 although
      // the reciprocal of 2^127 is below the normal range.
      const std::vector<float> divisors(4, a);
      std::vector<float> x(4, a);
      qor_blas_ry4_xstrsm_compact(102, side, 121, 111, 131, 1, 1, 1, divisors.data(), 1, x.data(), 1, 181, 4);
      EXPECT_TRUE(same(x, std::vector<float>(4, 1)));
    }
}

// Programs that trap invalid operations can solve with ones on a diagonal that holds nothing.
TYPED_TEST(Compact, UnitDiagonalsDivideNothing) {
  using T = TypeParam;
  const std::vector<real_of<T>> zeros(64);
  for (const int32_t side : {141, 142}) {
    std::vector<real_of<T>> x(64, 1);
    // Flags stay set until cleared, so this must come right before the call. A 1 / 0 whose result
    // is thrown away would still raise one.
    std::feclearexcept(FE_ALL_EXCEPT);
    compact_routines<T>::solve(
        102, side, 121, 111, 132, 2, 2, as_scalar(T{1}), zeros.data(), 2, x.data(), 2, 181, 16 / sizeof(real_of<T>));
    EXPECT_FALSE(std::fetestexcept(FE_DIVBYZERO | FE_INVALID));
    // Zeros off the diagonal leave nothing to subtract.
    EXPECT_EQ(x, std::vector<real_of<T>>(64, 1));
  }
}

}  // namespace
}  // namespace qor::test
