// Factors and inverses of groups: every matrix against plain loops over it alone, bit for bit, wherever it lies.
#include "qor_lapack_compact.h"

#include <cfenv>

#include "core/test_control.h"
#include "support/compact_group.h"

namespace qor::test {
namespace {

// Factors and inverts many small matrices stored interleaved in packs, and holds the result for
// each against a scalar algorithm run on that matrix alone. check() fills a group, copies every
// matrix out, runs the matching scalar routine, writes the wanted values back into a second group
// and compares the storage whole. The scalar routines take a flag for refined estimates, since the
// arithmetic depends on format and processor. Known small results, floating-point exceptions and
// work sizes are tested separately.
template<class T> struct compact_routines;
// Binds an element type to its four entry points, whose names differ in the letter p, so that the
// typed tests can reach them through T.
#define ROUTINES(p, T, R)                                                     \
  template<> struct compact_routines<T> {                                     \
    static constexpr auto qr = qor_lapack_ps_ry4_##p##geqrf_compact_ps;       \
    static constexpr auto lu = qor_lapack_ps_ry4_##p##getrfnp_compact_ps;     \
    static constexpr auto invert = qor_lapack_ps_ry4_##p##getrinp_compact_ps; \
    static constexpr auto cholesky = qor_lapack_ps_ry4_##p##potrf_compact_ps; \
  };
QOR_FOR_ALL_COMPACT(ROUTINES)

// Quotients and roots of single numbers. Single precision refines its estimates where `refined`.
template<class R> R reciprocal(R x, bool refined) {
  const R e = 1 / x;
  // One Newton step, e * (2 - x * e). It also changes the outcome for zero: e is infinite, 0 * e
  // is NaN, and so is the result, where the plain quotient stays infinite.
  return refined && sizeof(R) == 4 ? (e + e) - ((x * e) * e) : e;
}
template<class R> R root(R x, bool refined) {
  if (!refined || sizeof(R) == 8) return std::sqrt(x);
  // Below the smallest normal float the estimate is set to 0, so zero gives 0 instead of the NaN
  // from 0 * infinity. For x = 4, e is 0.5 and t is 2, and the next line gives 2 * (1 - 3) * -0.5
  // = 2.
  const R e = std::abs(x) >= R(0x1p-126) ? 1 / std::sqrt(x) : 0, t = x * e;
  return (t * (e * t - 3)) * R(-0.5);
}
template<class R> complex_value<R> reciprocal(complex_value<R> x, bool) {
  // Dividing by the larger part avoids squaring either one, which could overflow. For 3 + 4i, t is
  // 0.75 and d is 6.25, which gives 0.12 - 0.16i. Zero ends in NaN through 0 / 0.
  if (std::abs(x.re) >= std::abs(x.im)) {
    const R t = x.im / x.re, d = x.re + x.im * t;
    return {1 / d, -t / d};
  }
  const R t = x.re / x.im, d = x.im + x.re * t;
  return {t / d, -1 / d};
}

template<class T> struct matrix {                                         // by columns
  int64_t m, n;
  // Sized from m and n, which therefore have to be declared before it.
  std::vector<T> x = std::vector<T>(m * n);
  T& operator()(int64_t i, int64_t j) { return x[j * m + i]; }
};

template<class T> void lu(matrix<T>& a, bool refined) {
  // No rows are exchanged, so a zero pivot spreads infinities or NaNs through its own matrix
  // instead of being reported.
  for (int64_t k = 0; k < std::min(a.m, a.n); ++k) {
    const T p = reciprocal(a(k, k), refined);
    for (int64_t i = k + 1; i < a.m; ++i) {
      // The multiplier has to be stored before the inner loop, which uses it for the rest of the
      // row.
      a(i, k) = a(i, k) * p;
      for (int64_t j = k + 1; j < a.n; ++j) a(i, j) = a(i, j) - a(i, k) * a(k, j);
    }
  }
}

template<class T> void invert(matrix<T>& a, bool refined) {
  const int64_t n = a.n;
  // Inverts the upper factor in place, column by column: the inverse already standing to the left
  // is applied to column j, which is then scaled by the negated new diagonal element.
  for (int64_t j = 0; j < n; ++j) {
    a(j, j) = reciprocal(a(j, j), refined);
    for (int64_t k = 0; k < j; ++k) {
      // t is saved before its place is overwritten. The inner loop changes rows above k only, so
      // later values of t are still the original ones.
      const T t = a(k, j);
      for (int64_t i = 0; i < k; ++i) a(i, j) = a(i, j) + a(i, k) * t;
      a(k, j) = a(k, k) * t;
    }
    for (int64_t i = 0; i < j; ++i) a(i, j) = a(i, j) * -a(j, j);
  }
  // Multiplies by the inverse of the unit lower factor from the right. Going backwards means that
  // the columns behind j are already final when they are subtracted.
  for (int64_t j = n - 2; j >= 0; --j) {
    std::vector<T> w(n);
    // The multipliers share their places with the result, so they are moved to w and cleared
    // first.
    for (int64_t i = j + 1; i < n; ++i) w[i] = a(i, j), a(i, j) = T{};
    for (int64_t k = j + 1; k < n; ++k)
      for (int64_t i = 0; i < n; ++i) a(i, j) = a(i, j) + a(i, k) * -w[k];
  }
}

// The lower triangle of a, which for the upper one is the transposed matrix.
template<class T> void cholesky(matrix<T>& a, bool refined) {
  // For complex numbers this is t - conj(x) * y with the products subtracted one at a time, a
  // grouping the last bit depends on.
  const auto less = [](T t, T x, T y) {
    if constexpr (is_complex<T>) return T{(t.re - x.re * y.re) - x.im * y.im, (t.im - x.re * y.im) + x.im * y.re};
    else return t - x * y;
  };
  for (int64_t j = 0; j < a.n; ++j) {
    T& d = a(j, j);
    for (int64_t k = 0; k < j; ++k) {
      const T x = a(j, k), before = d;
      d = less(d, x, x);
      if constexpr (is_complex<T>)
        if (refined) d.im = (-x.re + x.re) * x.im + before.im;
    }
    // The root is taken of the real part alone; the imaginary part stays in place and enters the
    // reciprocal below.
    if constexpr (is_complex<T>) d.re = root(d.re, refined);
    else d = root(d, refined);
    const T r = reciprocal(d, refined);
    for (int64_t i = j + 1; i < a.n; ++i) {
      for (int64_t k = 0; k < j; ++k) a(i, j) = less(a(i, j), a(j, k), a(i, k));
      a(i, j) = a(i, j) * r;
    }
  }
}

// One reflector: beta and tau from alpha and what lies below, which becomes v.
template<class R> std::pair<R, R> reflector(R alpha, R norm, R* v, int64_t n, bool refined) {
  constexpr bool single = sizeof(R) == 4;
  const R most = std::max(std::abs(alpha), norm), least = std::min(std::abs(alpha), norm);
  const R q = single ? least * reciprocal(most, true) : least / most;
  // Scaling by the larger number keeps the squares from overflowing. beta takes the sign opposite
  // to alpha, so alpha - beta doesn't cancel. For alpha 3 and norm 4, q is 0.75, h is 5 and beta
  // is -5; a 4 below becomes 0.5, and tau is 1.6.
  const R h = least == 0 ? most : most * root(q * q + 1, true), beta = alpha >= 0 ? -h : h;
  for (int64_t i = 0; i < n; ++i)
    v[i] = single && refined ? v[i] * reciprocal(alpha - beta, true) : v[i] / (alpha - beta);
  return {beta, single ? reciprocal(beta, true) * (beta - alpha) : (beta - alpha) / beta};
}
template<class R>
std::pair<complex_value<R>, complex_value<R>> reflector(
    complex_value<R> alpha, R norm, complex_value<R>* v, int64_t n, bool) {
  constexpr bool single = sizeof(R) == 4;
  // Scales by the largest of the three magnitudes. The caller makes sure that one of them isn't
  // zero.
  const R w = std::max({std::abs(alpha.re), std::abs(alpha.im), norm}), r = reciprocal(w, true);
  const auto part = [&](R x) { return single ? x * r : x / w; };
  const R a = part(std::abs(alpha.re)), b = part(std::abs(alpha.im)), c = part(norm);
  // beta is real even for a complex alpha, so the diagonal of the triangular factor becomes real.
  const R h = w * root((a * a + b * b) + c * c, true), beta = alpha.re >= 0 ? -h : h, by = reciprocal(beta, true);
  const auto s = reciprocal(complex_value<R>{alpha.re - beta, alpha.im}, true);
  for (int64_t i = 0; i < n; ++i) v[i] = s * v[i];
  if (single) return {{beta, 0}, {(beta - alpha.re) * by, -alpha.im * by}};
  return {{beta, 0}, {(beta - alpha.re) / beta, -alpha.im / beta}};
}

template<class T> std::vector<T> qr(matrix<T>& a, bool refined) {
  using R = real_of<T>;
  std::vector<T> tau(std::min(a.m, a.n));
  for (int64_t j = 0; j < int64_t(tau.size()); ++j) {
    R squares = 0;
    for (int64_t i = j + 1; i < a.m; ++i)
      if constexpr (is_complex<T>) squares += a(i, j).re * a(i, j).re + a(i, j).im * a(i, j).im;
      else squares += a(i, j) * a(i, j);
    const R norm = root(squares, true);
    T beta = a(j, j);
    // With nothing below and a real diagonal, tau keeps its initial 0, which stands for no
    // reflection, and the diagonal keeps its sign. A complex diagonal with an imaginary part still
    // needs a reflector to become real.
    if (norm != 0 || imag(beta) != 0)
      std::tie(beta, tau[j]) = reflector(beta, norm, &a(j, j) + 1, a.m - j - 1, refined);
    // The leading 1 of the reflector is put in place for the loops below, and beta comes back once
    // they are done.
    a(j, j) = T{1};
    for (int64_t c = j + 1; c < a.n; ++c) {
      T w{};
      for (int64_t i = j; i < a.m; ++i) w = w + a(i, j) * conj(a(i, c));
      // w is the conjugate of v^H times the column, so t applies I - conj(tau) * v * v^H. With v =
      // (1, 0.5), tau 1.6 and column (1, 2), w is 2, t is -3.2 and the first element becomes -2.2.
      const T t = -conj(tau[j]) * conj(w);
      for (int64_t i = j; i < a.m; ++i) a(i, c) = a(i, j) * t + a(i, c);
    }
    a(j, j) = beta;
  }
  return tau;
}

// check() compares these by order: the first two write the full matrix, and those before qr get a
// strengthened diagonal. New entries have to respect that.
enum class operation { lu, inverse, cholesky_lower, cholesky_upper, qr };

// The same matrices in every place of every format, one of them spoilt by a zero in its corner.
template<class T> void check(operation op, int32_t layout, int32_t format, int32_t processor, int64_t m, int64_t n) {
  using r = compact_routines<T>;
  using R = real_of<T>;
  core::qor_test_set_processor_family(processor);
  // The estimates stay unrefined for one combination only, format 181 on processor family 3.
  const bool refined = format != 181 || processor != 3, upper = op == operation::cholesky_upper;
  // 19 is odd, so a pack of 2, 4 or 8 places is left partly filled at the end.
  const int64_t nm = 19, elsewhere = 0, least = std::min(m, n);
  inputs in;
  compact_group<T> a(in, layout, m, n, format, nm), tau(102, least, 1, format, nm, 0);
  a.each([&](int64_t t, int64_t i, int64_t j) {
    // Raising the diagonal by n + 1 and making it real suits the routines that don't pivot, while
    // qr keeps the random one. Matrix 5 gets its zero for every operation and must not disturb its
    // neighbours in the pack.
    if (i == j)
      a.set(t, i, i, t == 5 && i == 0 ? T{} : op < operation::qr ? T{R(n + 1 + real(a(t, i, i)))} : a(t, i, i));
  });
  auto want = a;
  auto want_tau = tau;
  for (int64_t t = 0; t < nm; ++t) {
    matrix<T> one{m, n};
    for (int64_t i = 0; i < m; ++i)
      for (int64_t j = 0; j < n; ++j) one(i, j) = upper ? a(t, j, i) : a(t, i, j);
    if (op == operation::lu) lu(one, refined);
    else if (op == operation::inverse) invert(one, refined);
    else if (op != operation::qr) cholesky(one, refined);
    else {
      const auto factors = qr(one, refined);
      for (int64_t j = 0; j < least; ++j) want_tau.set(t, j, 0, factors[j]);
    }
    // Cholesky results are written back for one triangle only; the other keeps its input in want,
    // so a routine that touches it fails the comparison.
    for (int64_t i = 0; i < m; ++i)
      for (int64_t j = 0; j < n; ++j)
        if (op < operation::cholesky_lower || op == operation::qr || i >= j)
          want.set(t, upper ? j : i, upper ? i : j, one(i, j));
  }
  // Filled with NaN so that reading the work space before writing it spoils the result.
  std::vector<R> work(std::max<int64_t>(1, n * a.width * 2), not_a_number<R>());
  int64_t info = 7;
  if (op == operation::lu) r::lu(&layout, &m, &n, a.data(), &a.ld, &info, &format, &nm);
  else if (op == operation::inverse)
    r::invert(&layout, &n, a.data(), &a.ld, work.data(), &elsewhere, &info, &format, &nm);
  else if (op == operation::qr)
    r::qr(&layout, &m, &n, a.data(), &a.ld, tau.data(), work.data(), &elsewhere, &info, &format, &nm);
  else {
    // 121 selects the upper triangle, and 85 is expected to give the lower one.
    const int32_t uplo = upper ? 121 : 85;
    r::cholesky(&layout, &uplo, &n, a.data(), &a.ld, &info, &format, &nm);
  }
  EXPECT_EQ(info, 0);
  // With four places in a pack, 19 matrices take five packs and leave one place, whose computed
  // contents are replaced by NaN before the comparison.
  for (auto* group : {&a, &tau})  // nobody asks for the places that were left
    for (int64_t t = nm; t < group->packs() * group->width; ++t)
      for (int64_t i = 0; i < group->m; ++i)
        for (int64_t j = 0; j < group->n; ++j) group->set(t, i, j, not_a_number<T>());
  EXPECT_TRUE(same(a.storage, want.storage))
      << int(op) << ", " << layout << ", format " << format << ", " << m << " x " << n;
  EXPECT_TRUE(same(tau.storage, want_tau.storage))
      << "tau, " << layout << ", format " << format << ", " << m << " x " << n;
  // The processor family outlasts this call, so it is set to 3 for the tests that follow.
  core::qor_test_set_processor_family(3);
}

template<class T> class CompactLapack : public testing::Test {};
using precisions = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(CompactLapack, precisions);

TYPED_TEST(CompactLapack, FactorsEachMatrixAsIfItWereAlone) {
  for (const int32_t layout : {101, 102})
    for (const auto& [format, processor] : {std::pair{181, 3}, {181, 6}, {182, 3}, {183, 3}}) {
      // Square, tall, wide and empty shapes, so that the number of reflectors or pivots is limited
      // once by the rows and once by the columns.
      for (const auto& [m, n] : {std::pair{1, 1}, {4, 4}, {5, 2}, {3, 7}, {9, 9}, {0, 2}, {1, 3}, {3, 1}})
        for (const auto op : {operation::lu, operation::qr}) check<TypeParam>(op, layout, format, processor, m, n);
      for (const int64_t n : {1, 2, 5, 9, 0})
        for (const auto op : {operation::inverse, operation::cholesky_lower, operation::cholesky_upper})
          check<TypeParam>(op, layout, format, processor, n, n);
    }
}

// Small cases whose results are known.
TEST(CompactLapackCases, GivesKnownFactors) {
  const int32_t by_columns = 102, upper = 121, format = 181;
  const int64_t n = 2, one = 1, none = 0;
  int64_t info;
  // Each element takes two neighbouring places, one for each matrix of the pack, and both hold the
  // same matrix here. Its multiplier is 6 / 4 = 1.5, and 3 - 1.5 * 3 leaves -1.5.
  double lu[] = {4, 4, 6, 6, 3, 3, 3, 3}, work[4];
  qor_lapack_ps_ry4_dgetrfnp_compact_ps(&by_columns, &n, &n, lu, &n, &info, &format, &one);
  EXPECT_TRUE(same(lu, std::data({4., 4., 1.5, 1.5, 3., 3., -1.5, -1.5}), 8));
  double factors[] = {2, 0, .5, .5, 1, 1, 4, 4};  // the neighbour has a zero pivot
  qor_lapack_ps_ry4_dgetrinp_compact_ps(&by_columns, &n, factors, &n, work, &none, &info, &format, &one);
  constexpr double infinity = std::numeric_limits<double>::infinity();
  // The upper factor inverts to 0.5, -0.125 and 0.25; removing the multiplier 0.5 gives 0.5 +
  // 0.125 * 0.5 = 0.5625 and 0.25 * -0.5 = -0.125. The neighbour's infinities stay in its own
  // places.
  EXPECT_TRUE(same(factors, std::data({.5625, infinity, -.125, -.125, -.125, -infinity, .25, .25}), 8));
  EXPECT_EQ(work[0], 4);
  double hermitian[] = {4, 4, 0, 0, 9, 9, 9, 9, 2, 2, -2, -2, 6, 6, 0, 0};  // (9, 9) isn't read
  qor_lapack_ps_ry4_zpotrf_compact_ps(&by_columns, &upper, &n, hermitian, &n, &info, &format, &one);
  // Two real parts precede two imaginary ones. The root of 4 is 2, (2 - 2i) / 2 is 1 - i, and 6 -
  // 2 leaves 4, whose root is 2.
  EXPECT_TRUE(same(hermitian, std::data({2., 2., 0., 0., 9., 9., 9., 9., 1., 1., -1., -1., 2., 2., 0., 0.}), 16));
  double columns[] = {3, 0, 4, 0, 1, 0, 2, 0}, tau[4];
  qor_lapack_ps_ry4_dgeqrf_compact_ps(&by_columns, &n, &n, columns, &n, tau, work, &none, &info, &format, &one);
  EXPECT_TRUE(same(columns, std::data({-5., 0., .5, 0., -2.2, 0., 0.3999999999999999, 0.}), 8));
  // The second tau is 0 because the last column has nothing below its diagonal, and the neighbour
  // of zeros gets none either.
  EXPECT_TRUE(same(tau, std::data({1.6, 0., 0., 0.}), 4));
  EXPECT_EQ(work[0], 2);
}

// The last column of a square matrix has nothing below it, and a column of zeros nothing at all: no reason for a trap.
TYPED_TEST(CompactLapack, ReflectsNothingWithoutAnException) {
  using T = TypeParam;
  inputs in;
  for (const int32_t format : {181, 182}) {
    const int32_t layout = 102;
    const int64_t n = 3, nm = 8, lwork = 0;
    compact_group<T> a(in, layout, n, n, format, nm), tau(layout, n, 1, format, nm, 0);
    // One matrix gets a column of zeros while the others in its pack still need a reflector, so
    // both cases meet in the same vector operations.
    for (int64_t i = 0; i < n; ++i) a.set(3, i, 0, T{});
    std::vector<real_of<T>> work(n * a.width * 2);
    int64_t info;
    // Flags are sticky, so those raised while filling the matrices have to be cleared first.
    // Inexact results are expected and aren't tested.
    std::feclearexcept(FE_ALL_EXCEPT);
    compact_routines<T>::qr(&layout, &n, &n, a.data(), &a.ld, tau.data(), work.data(), &lwork, &info, &format, &nm);
    EXPECT_FALSE(std::fetestexcept(FE_DIVBYZERO | FE_INVALID));
  }
}

TEST(CompactLapackCases, TellsItsWorkSizeOnly) {
  const int32_t layout = 102;
  const int64_t query = -1, nm = 1;
  // A work length of -1 asks for the size alone, which comes back in the first work element, here
  // real. The matrix can be null because it isn't touched.
  const auto size = [&](const auto& invert, auto real, int32_t format, int64_t n) {
    int64_t info = 7;
    invert(&layout, &n, nullptr, &n, &real, &query, &info, &format, &nm);
    EXPECT_EQ(info, 0);
    return real;
  };
  EXPECT_EQ(size(qor_lapack_ps_ry4_dgetrinp_compact_ps, 0., 182, 5), 20);
  EXPECT_EQ(size(qor_lapack_ps_ry4_zgetrinp_compact_ps, 0., 182, 5), 40);
  EXPECT_EQ(size(qor_lapack_ps_ry4_cgetrinp_compact_ps, 0.f, 182, 5), 80);
  // The exact size, (2^24 + 1) * 4 = 2^26 + 4, lies halfway between two floats. It has to be
  // rounded up, or a caller would allocate too little.
  EXPECT_EQ(size(qor_lapack_ps_ry4_sgetrinp_compact_ps, 0.f, 181, (1 << 24) + 1), (1 << 26) + 8);
  // An unknown format counts as a width of -1, which gives -3 for order 3 and, doubled for complex
  // numbers, the -6 below.
  EXPECT_EQ(size(qor_lapack_ps_ry4_dgetrinp_compact_ps, 0., 180, 3), -3);

  const int64_t n = 3, work_is_enough = 100;  // an unknown format touches nothing else
  const int32_t unknown = 180;
  float work[2];
  int64_t info;
  qor_lapack_ps_ry4_cgeqrf_compact_ps(
      &layout, &n, &n, nullptr, &n, nullptr, work, &work_is_enough, &info, &unknown, &nm);
  EXPECT_EQ(work[0], -6);
}

}  // namespace
}  // namespace qor::test
