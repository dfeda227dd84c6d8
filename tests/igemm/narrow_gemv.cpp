// Products of a matrix and a vector of short numbers, to the last bit.
#include "qor_blas_narrow_gemv.h"

#include "blas/igemm/bf16.h"
#include "core/test_control.h"
#include "model.h"
#include "numeric/options.h"
#include "support/naive_sum.h"

namespace qor {
using namespace blas;

namespace {

using namespace test;

// Checks two matrix-vector routines, one on 16-bit floats and one on bytes, against scalar loops
// written out in the tests. The loops work on a copy of y in the order of operations that the
// routine is held to, and then the whole storage is compared, gaps between elements included.
// Further cases pin down what sweeping over sizes can't show: scalars that overlap the output, and
// the path taken when an allocation fails.
TEST(Bf16Gemv, AddsEvenAndOddTermsApart) {
  inputs in(3);
  // Keeps the upper 16 bits of a float, so the value is cut off and not rounded.
  const auto narrow = [&](int64_t n) {
    std::vector<uint16_t> v(n);
    for (auto& x : v) x = uint16_t(std::bit_cast<uint32_t>(in.next<float>()) >> 16);
    return v;
  };
  EXPECT_EQ(igemm::widened(0xC000), -2);
  for (const char trans : {'N', 'n', 'T', 'x'})
    for (const int64_t m : {0, 1, 3, 4, 5, 23})
      for (const int64_t n : {0, 1, 2, 3, 6, 9})
        for (const int64_t inc : {1, 2, -3})
          for (const float alpha : {0.f, 1.f, -1.3f})
            for (const float beta : {0.f, 1.f, .7f}) {
              const bool plain = same_letter(trans, 'N');
              // Letters other than N and n select the transposed matrix, as 'x' does here, and
              // then m and n swap their roles.
              const int64_t lda = m + 2, results = plain ? m : n, terms = plain ? n : m, step = std::abs(inc);
              const auto a = narrow(lda * n), x = narrow(terms * step + 1);
              auto y = in.vector<float>(results * step + 1), want = y;
              // want was copied before this, so the NaNs stay out of it: a routine that multiplies
              // y by a beta of 0 instead of overwriting it is caught.
              if (beta == 0)
                for (int64_t i = 0; i < results; ++i) y[i * step] = NAN;
              // With a negative inc the first element lies at the far end: four elements at -3 sit
              // at 9, 6, 3 and 0. The routine is given the start of the storage either way.
              const auto at = [&](int64_t i, int64_t count) { return inc < 0 ? (count - 1 - i) * step : i * step; };
              for (int64_t i = 0; i < results; ++i) {
                float& to = want[at(i, results)];
                if (beta != 1) to = beta == 0 ? 0 : to * beta;
                if (alpha == 0) continue;
                to = naive_sum(
                    {2, 1, 2}, terms,
                    [&](int64_t k) {
                      // alpha multiplies the matrix element before the vector's element does;
                      // another order could change the last bit.
                      return igemm::widened(a[plain ? i + k * lda : k + i * lda]) * alpha *
                             igemm::widened(x[at(k, terms)]);
                    },
                    to);
              }
              qor_blas_ry4_xgemv_bf16bf16f32(
                  &trans, &m, &n, &alpha, a.data(), &lda, x.data(), &inc, &beta, y.data(), &inc);
              ASSERT_TRUE(same(y, want)) << trans << ' ' << m << " x " << n;
            }
}

TEST(Bf16Gemv, ReadsItsScalarsOnce) {
  const int64_t n = 2, inc = 1;
  const float zero = 0;
  float y[] = {2, 3};                                    // its first number is beta, too
  qor_blas_ry4_xgemv_bf16bf16f32("N", &n, &n, &zero, nullptr, &n, nullptr, &inc, y, y, &inc);
  // With beta 2 the first result is 4 and lands where beta was stored, so reading beta again would
  // turn this 6 into 12. The matrix and vector may be null because alpha is 0.
  EXPECT_EQ(y[1], 6);
}

TEST(ByteGemv, SaturatesPairsAndRoundsWhatIsScaled) {
  inputs in(4);
  for (const bool matrix_unsigned : {false, true})
    for (const int64_t m : {0, 1, 15, 18})
      for (const int64_t n : {0, 1, 2, 15, 16, 17, 53})
        for (const int64_t incy : {1, 3, -2})
          for (const float alpha : {1.f, .37f})
            for (const float beta : {0.f, 1.f, -2.5f}) {
              const int64_t lda = n + 3, step = std::abs(incy);
              const auto a = integers<int8_t>(in, m > 0 ? (m - 1) * lda + n : 0), x = integers<int8_t>(in, n);
              auto y = integers<int32_t>(in, m * step + 1), want = y;
              // Here the routine gets the address of the logically first element: for m = 15 and
              // incy = -2 that is y[28]. An m of 0 is set apart to keep the index from becoming
              // negative.
              int32_t* const first = y.data() + (incy < 0 ? (m > 0 ? m - 1 : 0) * step : 0);
              for (int64_t i = 0; i < m; ++i) {
                int32_t& to = want[first - y.data() + i * incy];
                const auto row = [&](int64_t l) { return a[l + i * lda]; };
                const auto vector = [&](int64_t l) { return x[l]; };
                // Reads a stored signed byte as unsigned, -1 as 255. matrix_unsigned decides which
                // of the two operands is read this way.
                const auto positive = [](auto read) { return [=](int64_t l) { return uint8_t(read(l)); }; };
                const int64_t sum = matrix_unsigned ? sum_of_saturated_pairs(n, positive(row), vector)
                                                    : sum_of_saturated_pairs(n, positive(vector), row);
                to = alpha == 1 && beta == 0   ? int32_t(sum)
                     : alpha == 1 && beta == 1 ? int32_t(to + sum)
                                               : igemm::rounded(double(to) * beta + double(sum) * alpha);
              }
              qor_blas_ry4_xgemv_s8u8s32(nullptr, nullptr, &m, &n, &alpha, a.data(), &lda, nullptr, x.data(), nullptr,
                  nullptr, &beta, first, &incy, nullptr, matrix_unsigned);
              ASSERT_EQ(y, want) << m << " x " << n;
            }
}

TEST(ByteGemv, WithoutMemoryAddsExactlyAndClamps) {
  const int64_t m = 2, n = 2, incy = 2;
  const float one = 1;
  const int8_t a[] = {127, 127, 1, 0}, x[] = {-1, -1};                  // which is 255, 255
  int32_t y[] = {0, 7, INT32_MAX};
  core::qor_test_last_warning();
  core::qor_test_fail_allocation(1);
  qor_blas_ry4_xgemv_s8u8s32(
      nullptr, nullptr, &m, &n, &one, a, &n, nullptr, x, nullptr, nullptr, &one, y, &incy, nullptr, 0);
  core::qor_test_fail_allocation(0);
  // The first row gives 127 * 255 + 127 * 255 = 64770, where a saturated pair would give 32767.
  // The second would add 255 to INT32_MAX and stays at the limit instead of wrapping. The 7 lies
  // in the gap that incy skips.
  EXPECT_EQ(std::vector(y, y + 3), (std::vector<int32_t>{64770, 7, INT32_MAX}));
  EXPECT_NE(std::string(core::qor_test_last_warning()).find("GEMM_S8U8S32"), std::string::npos);
}

}  // namespace
}  // namespace qor
