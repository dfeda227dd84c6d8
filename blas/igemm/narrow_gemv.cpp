// Matrices of short numbers times a vector. Rows go abreast: their sums don't wait for each other.
#include "qor_blas_narrow_gemv.h"

#include "bf16.h"
#include "kinds.h"
#include "numeric/options.h"
#include "numeric/ordered_sum.h"
#include "numeric/work_array.h"

namespace qor::blas {
namespace igemm {

void add_bf16_products(int64_t m, int64_t n, float alpha, const uint16_t* a, int64_t down, int64_t across,
    strided<const uint16_t> x, strided<float> y) {
  constexpr sum_order even_and_odd{2, 1, 2};
  int64_t i = 0;
  for (; i + 4 <= m; i += 4, a += 4 * down) {
    const auto rows = [&](int64_t k) {
      const uint16_t* from = a + k * across;
      const f32x4 four =
          down == 1 ? widened_four(from)
                    : f32x4{widened(from[0]), widened(from[down]), widened(from[2 * down]), widened(from[3 * down])};
      return four * alpha * widened(x[k]);
    };
    const f32x4 sum = ordered_sum<even_and_odd>(n, rows, f32x4{y[i], y[i + 1], y[i + 2], y[i + 3]});
    for (int r = 0; r < 4; ++r) y[i + r] = sum[r];
  }
  for (; i < m; ++i, a += down)
    y[i] =
        ordered_sum<even_and_odd>(n, [&](int64_t k) { return widened(a[k * across]) * alpha * widened(x[k]); }, y[i]);
}

namespace {

// Sixteen bytes, or as many as there are with zeros behind them.
__m128i bytes(const int8_t* from, int64_t count) {
  if (count >= 16) return load<__m128i>(from);
  __m128i v{};
  std::memcpy(&v, from, count);
  return v;
}

template<bool MatrixUnsigned>
void byte_products(
    int64_t m, int64_t n, float alpha, const int8_t* a, int64_t lda, const int8_t* x, float beta, int32_t* y) {
  const auto result = [=](int32_t sum, int32_t old) {
    if (alpha == 1 && beta == 0) return sum;
    if (alpha == 1 && beta == 1) return int32_t(uint32_t(sum) + uint32_t(old));
    return rounded(double(old) * double(beta) + double(sum) * double(alpha));
  };
  const auto groups = [&]<int Rows>() {
    for (; m >= Rows; m -= Rows, a += Rows * lda) {
      __m128i sums[Rows] = {};
      for (int64_t k = 0; k < n; k += 16) {
        const __m128i v = bytes(x + k, n - k);
#pragma GCC unroll 8
        for (int r = 0; r < Rows; ++r) {
          const __m128i row = bytes(a + r * lda + k, n - k);
          sums[r] = _mm_add_epi32(sums[r], MatrixUnsigned ? s8u8::products(v, row) : s8u8::products(row, v));
        }
      }
      for (int r = 0; r < Rows; ++r, ++y) {
        const __m128i halves = _mm_hadd_epi32(sums[r], sums[r]);
        *y = result(_mm_cvtsi128_si32(_mm_hadd_epi32(halves, halves)), *y);
      }
    }
  };
  groups.template operator()<8>(), groups.template operator()<4>(), groups.template operator()<2>(),
      groups.template operator()<1>();
}

// Strided results are computed side by side. Without memory for that their sums are exact and rounded once, as those of
// whole matrices are then.
template<bool MatrixUnsigned>
void any_byte_products(int64_t m, int64_t n, float alpha, const int8_t* a, int64_t lda, const int8_t* x, float beta,
    int32_t* y, int64_t incy) {
  if (incy == 1) return byte_products<MatrixUnsigned>(m, n, alpha, a, lda, x, beta, y);
  const auto results = take_work<int32_t>(m);
  if (qor_serv_check_ptr_and_warn(results.get(), s8u8::name)) {
    for (int64_t i = 0; i < m; ++i, a += lda, y += incy) {
      uint32_t sum = 0;
      for (int64_t k = 0; k < n; ++k) sum += MatrixUnsigned ? uint8_t(a[k]) * x[k] : a[k] * uint8_t(x[k]);
      *y = rounded(double(*y) * double(beta) + double(int32_t(sum)) * double(alpha));
    }
    return;
  }
  for (int64_t i = 0; i < m; ++i) results[i] = beta == 0 ? 0 : y[i * incy];
  byte_products<MatrixUnsigned>(m, n, alpha, a, lda, x, beta, results.get());
  for (int64_t i = 0; i < m; ++i) y[i * incy] = results[i];
}

}  // namespace
}  // namespace igemm

}  // namespace qor::blas

namespace qor {
using namespace blas;

void qor_blas_ry4_xgemv_bf16bf16f32(const char* trans, const int64_t* m, const int64_t* n, const float* alpha,
    const uint16_t* a, const int64_t* lda, const uint16_t* x, const int64_t* incx, const float* beta, float* y,
    const int64_t* incy) {
  const bool plain = same_letter(*trans, 'N');
  const int64_t results = plain ? *m : *n, terms = plain ? *n : *m;
  const float by = *alpha, keep = *beta;  // which may lie in y
  const strided<float> to = standard_walk(y, results, *incy);
  if (keep != 1)
    for (int64_t i = 0; i < results; ++i) to[i] = keep == 0 ? 0 : to[i] * keep;
  if (terms <= 0 || by == 0) return;
  igemm::add_bf16_products(
      results, terms, by, a, plain ? 1 : *lda, plain ? *lda : 1, standard_walk(x, terms, *incx), to);
}

void qor_blas_ry4_xgemv_s8u8s32(const void*, const void*, const int64_t* m, const int64_t* n, const float* alpha,
    const void* a, const int64_t* lda, const void*, const void* x, const void*, const void*, const float* beta,
    int32_t* y, const int64_t* incy, const void*, int64_t matrix_unsigned) {
  const auto multiply = matrix_unsigned ? igemm::any_byte_products<true> : igemm::any_byte_products<false>;
  multiply(*m, *n, *alpha, static_cast<const int8_t*>(a), *lda, static_cast<const int8_t*>(x), *beta, y, *incy);
}

}  // namespace qor
