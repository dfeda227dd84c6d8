// QR factors to the last bit against the plain loops of the method; singular values by what they must satisfy.
#include "qor_lapack_qr_svd.h"

#include "matrix.h"
#include "support/naive_sum.h"

namespace qor::test {
namespace {

// A reflector for the rows from i on of column i, and its application: real and
// complex numbers have loops of their own.
template<class R> R length_of(const std::vector<R>& x, bool square_first) {
  // Keeps scale as the largest size so far and scale^2 * squares as the sum of the squares, so
  // nothing overflows or vanishes on the way. Zeros are skipped, which avoids 0 / 0; an empty or
  // all-zero x gives 0. square_first only changes the rounding.
  R scale = 0, squares = 1;
  for (const R each : x)
    if (each != 0) {
      const R size = std::abs(each), t = size > scale ? scale / size : size / scale;
      if (size > scale) squares = 1 + (square_first ? squares * (t * t) : squares * t * t), scale = size;
      else squares = squares + t * t;
    }
  return scale * std::sqrt(squares);
}
// Leaves R on and above the diagonal and the tails of the reflectors below it, their leading 1 not
// stored. For a column (3, 4), beta is -5, tau is (-5 - 3) / -5 = 1.6 and the tail 4 / (3 + 5) =
// 0.5.
template<class T> void factorize(matrix<T>& a, std::vector<T>& tau) {
  using R = real_of<T>;
  constexpr bool is_z = std::is_same_v<T, cdouble>;
  const R least = std::numeric_limits<R>::min() / (std::numeric_limits<R>::epsilon() / 2);
  for (int64_t i = 0; i < std::min(a.m, a.n); ++i) {
    R beta, size;
    // Sets size, the length below the diagonal, and beta from what column i holds now, so it can
    // run again after scaling. In an all-zero complex column 0 / 0 makes beta a NaN, but then the
    // branch that uses it isn't entered.
    const auto measure = [&] {
      std::vector<R> parts;
      for (int64_t r = i + 1; r < a.m; ++r) {
        parts.push_back(real(a(r, i)));
        if (is_complex<T>) parts.push_back(imag(a(r, i)));
      }
      size = length_of(parts, is_z);
      const R x = std::abs(real(a(i, i))), y = std::abs(imag(a(i, i)));
      const R most = std::max({x, y, size}), least_part = std::min(x, size);
      const R length =
          is_complex<T> ? most * std::sqrt(x / most * (x / most) + y / most * (y / most) + size / most * (size / most))
          : least_part == 0 ? most
                            : most * std::sqrt(1 + least_part / most * (least_part / most));
      // The sign opposite to the diagonal element's keeps alpha - beta from cancelling.
      beta = real(a(i, i)) >= 0 ? -length : length;
    };
    measure();
    tau[i] = T{};
    // A complex diagonal element with an imaginary part needs a reflector even above zeros,
    // because beta is real.
    if (size != 0 || imag(a(i, i)) != 0) {
      const bool tiny = std::abs(beta) < least;
      if (tiny) {
        // One scaling is enough: the smallest float, 2^-149, becomes 2^-47, well above the limit
        // 2^-102. tau and the tail are ratios and need no scaling back; only beta does.
        for (int64_t r = i; r < a.m; ++r) a(r, i) = a(r, i) * (1 / least);
        measure();
      }
      const T alpha = a(i, i);
      if constexpr (is_complex<T>) {
        tau[i] = {(beta - alpha.re) / beta, -alpha.im / beta};
        const R c = alpha.re - beta, d = alpha.im;
        // Inverts alpha - beta = c + di by dividing by its larger part first, which avoids
        // squaring c and d. The tail is then multiplied by the inverse, whereas real types divide
        // each element; the two round differently.
        const bool wide = std::abs(c) >= std::abs(d);
        const R e = wide ? d / c : c / d, f = wide ? c + d * e : d + c * e;
        const T by = wide ? T{1 / f, -e / f} : T{e / f, -1 / f};
        for (int64_t r = i + 1; r < a.m; ++r) a(r, i) = a(r, i) * by;
      } else {
        tau[i] = (beta - alpha) / beta;
        for (int64_t r = i + 1; r < a.m; ++r) a(r, i) = a(r, i) / (alpha - beta);
      }
      a(i, i) = T{tiny ? beta * least : beta};
    }
    // The diagonal already holds beta, so the 1 has to be supplied here.
    const auto v = [&](int64_t r) { return r == i ? T{1} : a(r, i); };
    for (int64_t j = i + 1; j < a.n; ++j) {
      T w{};
      if constexpr (is_complex<T>)
        for (int64_t r = i; r < a.m; ++r) {
          const T x = a(r, j), y = v(r);
          // Adds conj(x) * y in two steps for each part, since adding the finished product would
          // round differently. The conjugate of w is taken when s is formed.
          w = {(w.re + x.re * y.re) + x.im * y.im, (w.im + x.re * y.im) - x.im * y.re};
        }
      else {
        const sum_order order = sizeof(T) == 8 ? sum_order{2, 4, 8} : sum_order{};
        w = naive_sum(order, a.m - i, [&](int64_t r) { return a(i + r, j) * v(i + r); }, w);
      }
      const T s = conj(w) * -conj(tau[i]);
      for (int64_t r = i; r < a.m; ++r) a(r, j) = a(r, j) + v(r) * s;
    }
  }
}

// Tests ordinary numbers and ones near the smallest normal, which take the scaling branch. tau and
// work have one element more than needed, and its 7 must stay.
template<class T, class Routine> void check_qr(const Routine& routine) {
  inputs in(1);
  for (const auto& [m, n] : std::initializer_list<std::pair<int64_t, int64_t>>{
           {1, 1}, {2, 2}, {3, 3}, {5, 5}, {6, 6}, {7, 3}, {3, 7}, {12, 9}, {17, 17}, {1, 4}, {4, 1}, {0, 3}, {3, 0}})
    for (const real_of<T> size : {real_of<T>(1), std::numeric_limits<real_of<T>>::min() * 8}) {
      matrix<T> a(in, m, n);
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < m; ++i) a(i, j) = a(i, j) * size;
      if (m > 2 && n > 2)
        for (int64_t i = 1; i < m; ++i) a(i, 0) = T{};       // nothing to reflect if the first element is real
      auto want = a;
      std::vector<T> tau(std::min(m, n) + 1, T{7}), work(std::max<int64_t>(n, 1) + 1, T{7}), expected = tau;
      factorize(want, expected);
      int64_t info = 5, lwork = -1;
      // With lwork = -1 this only asks for the size of work. Were a changed here, the comparison
      // after the real call would fail.
      routine(&m, &n, a.data(), &a.lda, tau.data(), work.data(), &lwork, &info);
      EXPECT_EQ(real(work[0]), std::max<int64_t>(1, n));
      // Even an lwork of 0 is expected to factorize and succeed.
      lwork = 0, work[0] = T{};
      routine(&m, &n, a.data(), &a.lda, tau.data(), work.data(), &lwork, &info);
      EXPECT_TRUE(same(a, want)) << m << ' ' << n;
      EXPECT_TRUE(same(tau, expected)) << m << ' ' << n;
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(same(work[0], T{real_of<T>(std::max<int64_t>(1, n))}));
      EXPECT_TRUE(same(work.back(), T{7}));
    }
  const int64_t none = 0, lda = 1, lwork = 1;
  int64_t info = 5;
  T work{7};
  // With both sizes 0 the null arrays mustn't be touched, and work keeps its 7.
  routine(&none, &none, nullptr, &lda, nullptr, &work, &lwork, &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(same(work, T{7}));
}
TEST(Qr, EveryBit) {
  check_qr<float>(qor_lapack_ps_ry4_sgeqrf_small);
  check_qr<double>(qor_lapack_ps_ry4_dgeqrf_small);
  check_qr<cfloat>(qor_lapack_ps_ry4_cgeqrf_small);
  check_qr<cdouble>(qor_lapack_ps_ry4_zgeqrf_small);
}

// Overloads give the typed tests one name for four routines. The work arguments are null, and the
// sizes for u and vt come from the matrices themselves.
void svd(const char* ju, const char* jv, int64_t m, int64_t n, matrix<float>& a, float* s, matrix<float>& u,
    matrix<float>& vt, int64_t* info) {
  qor_lapack_ps_ry4_sgesvd_square_small(
      ju, jv, &m, &n, a.data(), &a.lda, s, &u.n, u.data(), &u.lda, &vt.m, vt.data(), &vt.lda, nullptr, nullptr, info);
}
void svd(const char* ju, const char* jv, int64_t m, int64_t n, matrix<double>& a, double* s, matrix<double>& u,
    matrix<double>& vt, int64_t* info) {
  qor_lapack_ps_ry4_dgesvd_square_small(
      ju, jv, &m, &n, a.data(), &a.lda, s, &u.n, u.data(), &u.lda, &vt.m, vt.data(), &vt.lda, nullptr, nullptr, info);
}
// The complex routines take one more null argument than the real ones.
void svd(const char* ju, const char* jv, int64_t m, int64_t n, matrix<cfloat>& a, float* s, matrix<cfloat>& u,
    matrix<cfloat>& vt, int64_t* info) {
  qor_lapack_ps_ry4_cgesvd_square_small(ju, jv, &m, &n, a.data(), &a.lda, s, &u.n, u.data(), &u.lda, &vt.m, vt.data(),
      &vt.lda, nullptr, nullptr, nullptr, info);
}
void svd(const char* ju, const char* jv, int64_t m, int64_t n, matrix<cdouble>& a, double* s, matrix<cdouble>& u,
    matrix<cdouble>& vt, int64_t* info) {
  qor_lapack_ps_ry4_zgesvd_square_small(ju, jv, &m, &n, a.data(), &a.lda, s, &u.n, u.data(), &u.lda, &vt.m, vt.data(),
      &vt.lda, nullptr, nullptr, nullptr, info);
}

template<class T> struct SquareSvd : ::testing::Test {
  using R = real_of<T>;
  // U diag(s) VT, where U has rows of its own and VT columns: against what the square held.
  static void expect_product(
      const matrix<T>& want, int64_t k, const matrix<T>& u, const std::vector<R>& s, const matrix<T>& vt) {
    // The error of the product is measured against the largest singular value, that of the vectors
    // against 1.
    double size = 0;
    for (int64_t i = 0; i < k; ++i) size = std::max(size, double(s[i]));
    for (int64_t i = 0; i < k; ++i)
      for (int64_t j = 0; j < k; ++j) {
        // Sums in the wider type keep the check's own rounding out of the result. uu and vv must
        // come out as the identity, which shows that the columns of u and the rows of vt are
        // orthonormal.
        wider<T> sum{}, uu{}, vv{};
        for (int64_t l = 0; l < k; ++l) {
          sum = sum + widen(u(i, l)) * widen(s[l]) * widen(vt(l, j));
          uu = uu + conj(widen(u(l, i))) * widen(u(l, j)), vv = vv + widen(vt(i, l)) * conj(widen(vt(j, l)));
        }
        EXPECT_TRUE(near(want(i, j), sum, 40 * k * epsilon<T> * size)) << i << ' ' << j << " of " << k;
        EXPECT_TRUE(near(T{real_of<T>(i == j)}, uu, 40 * k * epsilon<T>));
        EXPECT_TRUE(near(T{real_of<T>(i == j)}, vv, 40 * k * epsilon<T>));
      }
  }
};
using all = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(SquareSvd, all);

TYPED_TEST(SquareSvd, TheInputComesBack) {
  using T = TypeParam;
  using R = real_of<T>;
  inputs in(2);
  for (const auto& [m, n] : std::initializer_list<std::pair<int64_t, int64_t>>{
           {1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}, {8, 8}, {13, 13}, {7, 5}, {3, 5}})
    // Full, a zero column, diagonal, rank one, a column with hardly a digit, and rank one again where its remainders
    // have none.
    for (int kind = 0; kind < 6; ++kind) {
      const int64_t k = std::min(m, n);
      // u and vt start as NaN, so a routine that multiplies into them instead of setting them
      // fails.
      matrix<T> a(in, m, n), u(m, m), vt(n, n);
      for (int64_t i = 0; i < k; ++i)
        for (int64_t j = 0; j < k; ++j)
          if ((kind == 1 && j == 0) || (kind == 2 && i != j)) a(i, j) = T{};
          else if (kind == 3 || kind == 5) a(i, j) = j == 0 ? a(i, 0) : a(i, 0) * R(j);
          else if (kind == 4 && j == 0 && k > 1) a(i, j) = a(i, j) * (4 * std::numeric_limits<R>::denorm_min());
      // Scaled only after all columns were derived from the first. The elements get so small that
      // the product of two falls below the smallest normal number.
      if (kind == 5)
        for (int64_t j = 0; j < k; ++j)
          for (int64_t i = 0; i < k; ++i) a(i, j) = a(i, j) * R(std::sqrt(std::numeric_limits<R>::min()) / 1000);
      const auto given = a;
      std::vector<R> s(k + 1, R(-7));
      int64_t info = 9;
      svd("Y", "Y", m, n, a, s.data(), u, vt, &info);
      EXPECT_EQ(info, 0);
      this->expect_product(given, k, u, s, vt);
      // Values must descend, and the last is compared with 0, so none is negative.
      for (int64_t i = 0; i < k; ++i) EXPECT_GE(s[i], i + 1 < k ? s[i + 1] : 0);
      EXPECT_EQ(s[k], -7);
      // Only the leading k x k square is worked on: for 7 x 5, rows 5 and 6 must stay as given.
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < m; ++i)
          if (i >= k || j >= k) { EXPECT_TRUE(same(a(i, j), given(i, j))); }

      // Without the vectors the values are the same; with another letter, the caller's matrices are multiplied.
      auto b = given;
      matrix<T> none(0, 0);
      std::vector<R> alone(k);
      svd("N", "N", m, n, b, alone.data(), none, none, &info);
      EXPECT_TRUE(same(alone.data(), s.data(), k));
      b = given;
      matrix<T> twice(m, m), v(n, n);
      // Starting from twice the identity must give twice the vectors. Doubling is exact, so the
      // bits can be compared.
      for (int64_t j = 0; j < m; ++j)
        for (int64_t i = 0; i < m; ++i) twice(i, j) = T{R(i == j ? 2 : 0)};
      svd("y", "Y", m, n, b, alone.data(), twice, v, &info);
      for (int64_t i = 0; i < k; ++i) EXPECT_TRUE(same(twice(i, 0), u(i, 0) * R(2)));
    }
  // Sizes below 1
  const int64_t none = 0;
  matrix<T> a(1, 1), u(1, 1), vt(1, 1);
  R s = 3;
  int64_t info = 5;
  svd("Y", "Y", none, none, a, &s, u, vt, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(s, 3);
}

TYPED_TEST(SquareSvd, TinyMatricesAreFinished) {
  using T = TypeParam;
  using R = real_of<T>;
  inputs in(3);
  // Many draws near the smallest normal number, checked only for reaching an end with info 0.
  for (int turn = 0; turn < 100; ++turn) {
    const int64_t n = 12;
    matrix<T> a(in, n, n), u(n, n), vt(n, n);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) a(i, j) = a(i, j) * (500 * std::numeric_limits<R>::min());
    std::vector<R> s(n);
    int64_t info = 9;
    svd("Y", "Y", n, n, a, s.data(), u, vt, &info);
    ASSERT_EQ(info, 0) << turn;
  }
}

// Rotations don't finish this matrix: that isn't passed over.
TEST(SquareSvdLimit, IsReported) {
  const double rows[4][4] = {{0, 0, -1, 1}, {0, 0, -1, -2}, {1, 1, 0, 0}, {-1, 2, 0, 0}};
  matrix<double> a(4, 4), u(4, 4), vt(4, 4);
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 4; ++j) a(i, j) = rows[i][j];
  double s[4];
  int64_t info = 0;
  svd("Y", "Y", 4, 4, a, s, u, vt, &info);
  EXPECT_EQ(info, 1);
  // Only returning is checked here; neither info nor the values are looked at.
  a(2, 2) = NAN, a(0, 1) = INFINITY;  // ends all the same
  svd("Y", "Y", 4, 4, a, s, u, vt, &info);
}

}  // namespace
}  // namespace qor::test
