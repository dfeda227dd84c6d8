// A real matrix times a complex vector against a wider precision.
#include "core/test_control.h"
#include "gemm/orders.h"
#include "qor_blas_level2.h"
#include "qor_blas_mixed.h"
#include "support/stored_vector.h"

namespace qor {
namespace {

using namespace test;

// Ties a real type to the mixed routine, the real one it is compared with, and the name expected
// in warnings.
template<class R> struct interface;
template<> struct interface<double> {
  static constexpr auto gemv = qor_blas_ry4_dzgemv;
  static constexpr auto real_gemv = qor_blas_ry4_xdgemv;
  static constexpr auto name = "DZGEMV";
};
template<> struct interface<float> {
  static constexpr auto gemv = qor_blas_ry4_scgemv;
  static constexpr auto real_gemv = qor_blas_ry4_xsgemv;
  static constexpr auto name = "SCGEMV";
};

template<class R> class MixedGemv : public ::testing::Test {};
using real_types = ::testing::Types<float, double>;
TYPED_TEST_SUITE(MixedGemv, real_types);

TYPED_TEST(MixedGemv, MatchesAWiderProduct) {
  using R = TypeParam;
  using T = complex_value<R>;
  inputs in(1);
  const int64_t blocks = core::qor_test_blocks_in_use();
  const auto check = [&](char trans, int64_t m, int64_t n, int64_t incx, int64_t incy, T alpha, T beta, bool fails) {
    const bool plain = same_letter(trans, 'N');
    // A transposed product swaps the lengths of x and y. 'C' needs no case of its own, since
    // conjugation doesn't change a real matrix.
    const int64_t lda = m + 3, terms = plain ? n : m, results = plain ? m : n;
    const auto a = in.vector<R>(lda * n);
    stored_vector<T> x(in, terms, incx), y(in, results, incy);
    const stored_vector<T> old = y;
    // With a zero beta the old y must not count, so it is replaced by NaN after the copy was
    // taken.
    if (is_zero(beta))
      for (int64_t i = 0; i < results; ++i) y[i] = not_a_number<T>();
    // Fetches and drops a warning that an earlier call may have left, or it would be counted for
    // this one.
    core::qor_test_last_warning();
    core::qor_test_fail_allocation(fails);
    interface<R>::gemv(&trans, &m, &n, &alpha, a.data(), &lda, x.x, &incx, &beta, y.x, &incy);
    core::qor_test_fail_allocation(0);
    // The routine's name must appear in the warning exactly when the allocation failed. The result
    // is then checked in the same way, so a lack of memory may not cost correctness.
    EXPECT_EQ(std::string(core::qor_test_last_warning()).find(interface<R>::name) != std::string::npos, fails);
    stored_vector<T> before = old;
    for (int64_t i = 0; i < results; ++i) {
      wider<T> sum{};
      for (int64_t l = 0; l < terms; ++l) sum += wider<R>(plain ? a[i + l * lda] : a[l + i * lda]) * widen(x[l]);
      const wider<T> want = widen(alpha) * sum + (is_zero(beta) ? wider<T>{} : widen(beta) * widen(before[i]));
      // The bound grows with the length of the sum: 17 terms allow 8 * 21 = 168 epsilon.
      ASSERT_TRUE(near(y[i], want, 8 * (terms + 4) * epsilon<R>)) << trans << ' ' << m << " x " << n << ", row " << i;
    }
  };
  for (const char trans : {'n', 'T', 'C'})
    for (const T alpha : {T{}, T{1}, in.next<T>()})
      for (const T beta : {T{}, T{1}, in.next<T>()})
        for (const auto& [m, n] : {std::pair<int64_t, int64_t>{4, 4}, {3, 17}, {17, 3}, {25, 30}, {700, 11}})
          for (const int64_t inc : {1, -2}) check(trans, m, n, inc, inc, alpha, beta, false);
  for (const char trans : {'N', 'T'}) {
    check(trans, 700, 300, 1, 1, in.next<T>(), {1}, false), check(trans, 5000, 40, 1, 3, in.next<T>(), {}, false);
    // The same shape as above, now without memory for it.
    check(trans, 700, 300, 1, 1, in.next<T>(), in.next<T>(), true);
  }
  // Counted over all calls, including those whose allocation failed.
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
}

// Sums in single precision begin on 16 bytes: real parts do so, and imaginary ones follow them without a gap.
TYPED_TEST(MixedGemv, MakesTheSameBitsAsTwoRealProducts) {
  using R = TypeParam;
  using T = complex_value<R>;
  inputs in(2);
  const int64_t inc = 1;
  const T one{1};
  for (const char trans : {'N', 'T'})
    for (const auto& [m, n] : {std::pair<int64_t, int64_t>{21, 9}, {9, 21}, {5003, 17}}) {
      const int64_t terms = trans == 'N' ? n : m, results = trans == 'N' ? m : n;
      const auto a = in.vector<R>(m * n);
      const auto x = in.vector<T>(terms);
      auto y = in.vector<T>(results);
      // One vector holds the real parts and, right behind them, the imaginary ones. The place
      // matters for the bits: with 9 floats the imaginary parts begin 36 bytes in, which is no
      // multiple of 16.
      std::vector<R> parts_of_x(2 * terms), parts_of_y(2 * results);
      for (int64_t i = 0; i < terms; ++i) parts_of_x[i] = x[i].re, parts_of_x[terms + i] = x[i].im;
      for (int64_t i = 0; i < results; ++i) parts_of_y[i] = y[i].re, parts_of_y[results + i] = y[i].im;
      // Each pass takes one part of x and adds to the same part of y; as A, alpha and beta are
      // real, the parts never mix.
      for (int64_t part = 0; part < 2; ++part)
        interface<R>::real_gemv(&trans, &m, &n, &one.re, a.data(), &m, &parts_of_x[part * terms], &inc, &one.re,
            &parts_of_y[part * results], &inc);
      interface<R>::gemv(&trans, &m, &n, &one, a.data(), &m, x.data(), &inc, &one, y.data(), &inc);
      for (int64_t i = 0; i < results; ++i)
        ASSERT_EQ(y[i], (T{parts_of_y[i], parts_of_y[results + i]})) << trans << ' ' << m << " x " << n << ", " << i;
    }
}

// Up to three rows don't pass in parts: alpha meets complex numbers, also where it is one, which infinity shows.
TYPED_TEST(MixedGemv, TakesTheTermsOfFewRowsInOrder) {
  using R = TypeParam;
  using T = complex_value<R>;
  inputs in(3);
  const int64_t n = 33;
  const T one{1};
  for (const char trans : {'N', 'T'})
    for (const int64_t m : {1, 2, 3})
      for (const int64_t inc : {1, -2})
        for (const T alpha : {one, in.next<T>()}) {
          const bool plain = trans == 'N';
          const auto a = in.vector<R>(m * n);
          stored_vector<T> x(in, plain ? n : m, inc), y(in, plain ? m : n, inc), want = y;
          // Multiplying by 1 + 0i turns the real part into NaN, because 0 * inf is subtracted. A
          // shortcut that copies x would leave it finite and be noticed.
          if (is_one(alpha)) x[0].im = std::numeric_limits<R>::infinity();
          for (int64_t j = 0; j < n; ++j) {
            T sum{};
            // The place of alpha decides the rounding: untransposed it multiplies each x[j] before
            // the column is added, transposed it multiplies the finished sum once.
            for (int64_t i = 0; i < m; ++i)
              if (plain) want[i] += a[i + j * m] * (alpha * x[j]);
              else sum += a[i + j * m] * x[i];
            if (!plain) want[j] += alpha * sum;
          }
          interface<R>::gemv(&trans, &m, &n, &alpha, a.data(), &m, x.x, &inc, &one, y.x, &inc);
          // Compares the whole storage, so for an increment of -2 the elements between those of y
          // must be unchanged as well.
          ASSERT_TRUE(same(y.storage, want.storage)) << trans << ' ' << m << " rows";
        }
}

TYPED_TEST(MixedGemv, LeavesYAloneWithoutRowsOrColumns) {
  using T = complex_value<TypeParam>;
  const int64_t none = 0, some = 5, inc = 1;
  const T zero{};
  T y[5] = {{1, 2}};
  // Both calls have a y of five elements but no terms to add. A zero beta would normally clear it;
  // here y must stay, and the null matrix and x must not be read.
  interface<TypeParam>::gemv("T", &none, &some, &zero, nullptr, &some, nullptr, &inc, &zero, y, &inc);
  interface<TypeParam>::gemv("N", &some, &none, &zero, nullptr, &some, nullptr, &inc, &zero, y, &inc);
  EXPECT_EQ(y[0].im, 2);
}

TYPED_TEST(MixedGemv, CopiesXForProductsByOne) {
  using R = TypeParam;
  using T = complex_value<R>;
  const int64_t n = 4, inc = 1;
  const std::vector<R> a(16, 1);
  // Four rows are more than the few of the test before, so an alpha of one must not be multiplied
  // out: the real part is 4 * 1, where a complex product with the infinite part would give NaN.
  std::vector<T> x(4, {1, std::numeric_limits<R>::infinity()}), y(4);
  const T one{1}, zero{};
  interface<R>::gemv("N", &n, &n, &one, a.data(), &n, x.data(), &inc, &zero, y.data(), &inc);
  EXPECT_EQ(y[0].re, 4);
}

TYPED_TEST(MixedGemv, ReadsItsScalarsOnce) {
  using R = TypeParam;
  using T = complex_value<R>;
  const int64_t n = 2, inc = 1;
  const R a[] = {1, 0, 0, 1};
  const T x[] = {{1}, {1}}, zero{};
  T y[] = {{3}, {4}};                                    // its first number is alpha, too
  // Alpha is read through the address of y[0], which holds 3. A is the identity and x is all ones,
  // so both results are 3. If alpha were read again after y had been cleared for the zero beta,
  // y[1] would become 0.
  interface<R>::gemv("N", &n, &n, y, a, &n, x, &inc, &zero, y, &inc);
  EXPECT_EQ(y[1].re, 3);
}

}  // namespace
}  // namespace qor
