// bf16: the upper half of a single-precision number, whose lower half is zero.
#pragma once
#include "numeric/registers.h"
#include "numeric/vectors.h"

namespace qor::blas::igemm {

inline float widened(uint16_t x) { return std::bit_cast<float>(uint32_t(x) << 16); }
inline f32x4 widened_four(const uint16_t* x) {
  return f32x4(_mm_unpacklo_epi16(__m128i{}, _mm_loadl_epi64((const __m128i*)x)));
}

// y_i += the sum of (A(i, k) alpha) x_k, k from 0 to n-1. A is m x n, or stored transposed.
void add_bf16_products(bool plain, int64_t m, int64_t n, float alpha, const uint16_t* a, int64_t lda,
    strided<const uint16_t> x, strided<float> y);

}  // namespace qor::blas::igemm
