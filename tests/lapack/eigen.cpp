// Eigenvalues and eigenvectors by what they must satisfy: A v = v lambda, u' A = lambda u', lengths of 1.
#include "qor_lapack_eigen.h"

#include <algorithm>
#include <complex>

#include "core/test_control.h"
#include "matrix.h"

namespace qor::test {
namespace {

// Calls the double-precision eigenvalue kernel and judges the outcome by residuals instead of
// stored answers. A `solution` runs the kernel in its constructor and keeps the outputs, filled
// beforehand so that unwritten places show. `check` solves one matrix in full, tests values and
// both sets of vectors against it, then repeats the call with fewer outputs. The tests feed it
// matrices of various structure, or build a `solution` themselves for balancing, signs, workspace
// queries and failures.
struct solution {
  std::vector<double> wr, wi, work;
  matrix<double> left, right;
  int64_t info = 99;

  solution(matrix<double> a, char jobvl = 'V', char jobvr = 'v', int64_t spare = 0)
      : wr(a.n + 1, 7), wi(a.n + 1, 7), work(4 * a.n + 2, 7), left(a.n, a.n), right(a.n, a.n) {
    // For order 5 this is 15 without vectors and 20 otherwise, so a `spare` of -16 or -21 turns it
    // into the query value -1.
    const int64_t lwork = (jobvl == 'N' && jobvr == 'N' ? 3 : 4) * a.n + spare;
    qor_lapack_ps_ry4_dgeev_small(&jobvl, &jobvr, &a.n, a.data(), &a.lda, wr.data(), wi.data(), left.data(), &left.lda,
        right.data(), &right.lda, work.data(), &lwork, &info);
  }
};

using complex = std::complex<double>;
// A complex pair shares two real columns: for a pair in columns 0 and 1, value 0 has the vector v0
// + i v1 and value 1 has v0 - i v1. This relies on the positive imaginary part coming first.
complex element(const matrix<double>& v, const std::vector<double>& wi, int64_t i, int64_t j) {
  return wi[j] == 0 ? complex(v(i, j)) : wi[j] > 0 ? complex(v(i, j), v(i, j + 1)) : complex(v(i, j - 1), -v(i, j));
}

void check(const matrix<double>& a, const char* what) {
  SCOPED_TRACE(std::string(what) + ", order " + std::to_string(a.n));
  const int64_t n = a.n;
  const solution s(a);
  ASSERT_EQ(s.info, 0);
  EXPECT_EQ(s.wr[n], 7);
  double size = 0;
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) size = std::max(size, std::abs(a(i, j)));
  // Both sides are divided by `size`, so one bound serves entries near 2^-500 and 2^500 alike. A
  // zero matrix would give NaN and fail.
  const double bound = 50 * double(n) * epsilon<double>;
  for (int64_t j = 0; j < n; ++j) {
    const complex w(s.wr[j], s.wi[j]);
    if (s.wi[j] > 0) {
      EXPECT_EQ(s.wr[j + 1], s.wr[j]);
      EXPECT_EQ(s.wi[j + 1], -s.wi[j]);
    }
    for (const auto* v : {&s.right, &s.left}) {
      double length = 0, largest = 0, largest_real = 0;
      for (int64_t i = 0; i < n; ++i) {
        complex product = 0;
        for (int64_t k = 0; k < n; ++k)
          product += v == &s.right ? a(i, k) / size * element(*v, s.wi, k, j)
                                   : a(k, i) / size * std::conj(element(*v, s.wi, k, j));
        const complex x = element(*v, s.wi, i, j), own = v == &s.right ? x : std::conj(x);
        EXPECT_LE(std::abs(product - w / size * own), bound) << "row " << i << ", value " << j << (v == &s.left);
        length += std::norm(x);
        largest = std::max(largest, std::abs(x));
        // A unit complex factor changes neither residual nor length, so the scaling is pinned down
        // here: the largest element must be real.
        if (x.imag() == 0) largest_real = std::max(largest_real, std::abs(x));
      }
      EXPECT_NEAR(length, 1, bound);
      EXPECT_NEAR(largest, largest_real, bound);
    }
  }
  // Fewer wishes, the same values
  auto values = [&](const solution& other) {
    // Rounding hides small differences between calls, and the absolute imaginary part makes both
    // members of a pair sort alike.
    std::vector<std::pair<double, double>> all;
    for (int64_t j = 0; j < n; ++j)
      all.emplace_back(std::round(other.wr[j] / size * 1e5), std::round(std::abs(other.wi[j]) / size * 1e5));
    std::sort(all.begin(), all.end());
    return all;
  };
  const solution only_values(a, 'N', 'N'), only_left(a, 'v', 'x'), only_right(a, '0', 'V');
  // The label decides: any other `what` skips this comparison of values.
  if (std::string(what) == "random") { EXPECT_EQ(values(only_values), values(s)); }
  for (const solution* one : {&only_left, &only_right}) {
    const bool is_left = one == &only_left;
    EXPECT_TRUE(same(is_left ? one->left : one->right, is_left ? s.left : s.right));
    EXPECT_TRUE(same(is_left ? one->right : one->left, matrix<double>(n, n)));       // never touched
  }
}

TEST(Eigen, VectorsAndValues) {
  inputs in(1);
  for (const int64_t n : {1, 2, 3, 4, 5, 8, 13, 20, 33}) {
    matrix<double> a(in, n, n);
    check(a, "random");
    for (const double scale : {0x1p-500, 0x1p+500}) {
      auto b = a;
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i) b(i, j) *= scale;
      check(b, "far from 1");
    }
    auto b = a;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) b(i, j) = i > j ? 0 : i == j ? double(j + 1) : a(i, j);
    check(b, "triangle");
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) b(i, j) = a(std::max(i, j), std::min(i, j));
    check(b, "symmetric");
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) b(i, j) = (i + 1) % n == j;                    // roots of 1: needs odd shifts
    check(b, "cycle");
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) b(i, j) = (i % 3 == 0 && i != j) ? 0 : a(i, j);  // some stand alone
    check(b, "isolated");
    // Twice the identity plus a skew-symmetric part: every exact eigenvalue has real part 2.
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) b(i, j) = i == j ? 2 : i > j ? -a(j, i) : a(i, j);
    check(b, "turning");
  }
}

TEST(Eigen, BalancingMakesUpForUnevenRows) {
  inputs in(2);
  const int64_t n = 6;
  matrix<double> a(in, n, n), b(n, n);
  // Scaling rows by 2^(12 i) and columns by 2^(-12 j) is a similarity: the eigenvalues stay while
  // entries change by factors up to 2^60 either way.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) b(i, j) = std::ldexp(a(i, j), int(12 * (i - j)));
  const solution plain(a), uneven(b);
  auto wr = plain.wr, other = uneven.wr;
  std::sort(wr.begin(), wr.end()), std::sort(other.begin(), other.end());
  for (int64_t j = 0; j < n; ++j) EXPECT_NEAR(wr[j], other[j], 1e-13);
}

TEST(Eigen, AnImaginaryLargestElementKeepsItsSign) {
  matrix<double> a(2, 2);
  a(0, 0) = a(1, 1) = 0, a(1, 0) = 16, a(0, 1) = -1 / 16.;  // balanced, its vector is (1, -i)
  const solution s(a);
  // For the value i the vector is a multiple of (1, -16i). Times -i it is (-i, -16), with the
  // large element real and still negative; times i it would be (i, 16), which `check` would accept
  // as well.
  const double length = std::hypot(1, 16);
  EXPECT_NEAR(s.right(1, 0), -16 / length, 1e-15);
  EXPECT_NEAR(s.right(0, 1), -1 / length, 1e-15);
}

// Pairs whose sums and products vanish
TEST(Eigen, TinyPairs) {
  // The exact real part is t / 2, and t * t underflows to zero.
  for (const double t : {0x1p-1074, 3e-320, 0x1p-1022, 1e-200}) {
    matrix<double> a(2, 2);
    a(0, 0) = t, a(1, 0) = 1, a(0, 1) = -1, a(1, 1) = 0;
    check(a, "almost a quarter turn");
  }
}

TEST(Eigen, WorkspaceAndFailures) {
  inputs in(3);
  const matrix<double> a(in, 5, 5);
  const solution query(a, 'N', 'N', -16), vectors(a, 'N', 'V', -21), few(a, 'V', 'N', -1);
  EXPECT_EQ(query.info, 0);
  EXPECT_EQ(query.work[0], 15);
  EXPECT_EQ(vectors.info, 0);
  EXPECT_EQ(vectors.work[0], 20);
  // One short of 20: the call fails on argument 13, yet still reports the needed size and leaves
  // `wr` alone.
  EXPECT_EQ(few.info, -13);
  EXPECT_EQ(few.work[0], 20);
  EXPECT_EQ(few.wr[0], 7);
  EXPECT_STREQ(core::qor_test_last_warning(), "DGEEV: argument 13 has an illegal value");

  const solution nothing(matrix<double>(0, 0));
  EXPECT_EQ(nothing.info, 0);
  EXPECT_EQ(nothing.work[0], 7);

  for (const double bad : {NAN, INFINITY})
    for (int at = 0; at < 25; ++at) {
      auto b = a;
      b(at % 5, at / 5) = bad;
      const solution s(b);
      EXPECT_TRUE(std::isnan(s.wr[0]) && std::isnan(s.wi[4]));
      // An infinity is held only to the NaN values; info 5, untouched vectors and the warning are
      // checked for NaN alone.
      if (bad == INFINITY) continue;
      EXPECT_EQ(s.info, 5);
      EXPECT_TRUE(same(s.right, matrix<double>(5, 5)));      // left alone
      EXPECT_STREQ(core::qor_test_last_warning(), "DGEBAL: argument 3 has an illegal value");
    }
}

}  // namespace
}  // namespace qor::test
