// bf16: the upper half of a single-precision number, whose lower half is zero.
#pragma once
#include "numeric/registers.h"
#include "numeric/vectors.h"

namespace qor::blas::igemm {

inline float widened(uint16_t x) { return std::bit_cast<float>(uint32_t(x) << 16); }
inline f32x4 widened_four(const uint16_t* x) {
  return f32x4(_mm_unpacklo_epi16(__m128i{}, _mm_loadl_epi64((const __m128i*)x)));
}

// y_i += the sum of (A(i, k) alpha) x_k, k from 0 to n-1. A(i, k) lies at a[i * down + k * across].
void add_bf16_products(int64_t m, int64_t n, float alpha, const uint16_t* a, int64_t down, int64_t across,
    strided<const uint16_t> x, strided<float> y);

}  // namespace qor::blas::igemm
