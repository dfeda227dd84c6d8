// The two integer products, signed words by signed words and signed bytes by unsigned bytes, and how results that leave
// the integers come back to them. All sums wrap at 32 bits.
#pragma once
#include <cmath>
#include <cstdint>
#include <immintrin.h>

namespace qor::blas::igemm {

struct s16s16 {
  using a = int16_t;
  using b = int16_t;
  using offset = int16_t;
  static constexpr const char* name = "GEMM_S16S16S32";
  static constexpr int group = 2;  // neighbours in depth that fill 32 bits
  static constexpr int64_t ld_step = 1024, ld_gap = 256;  // of the block in which results wait for alpha and beta

  // The products of groups, one for each of four rows.
  static __m128i products(__m128i a, __m128i b) { return _mm_madd_epi16(a, b); }
};

// Products meet in pairs that saturate at 16 bits: (0, 1), (2, 3), ... along the depth of one call.
struct s8u8 {
  using a = int8_t;
  using b = uint8_t;
  using offset = int8_t;
  static constexpr const char* name = "GEMM_S8U8S32";
  static constexpr int group = 4;
  static constexpr int64_t ld_step = 2048, ld_gap = 512;

  static __m128i products(__m128i a, __m128i b) { return _mm_madd_epi16(_mm_maddubs_epi16(b, a), _mm_set1_epi16(1)); }
};

// Halves go away from zero, what doesn't fit to the nearest integer that does; NaN becomes the least one.
inline int32_t rounded(double x) {
  constexpr double least = INT32_MIN, largest = INT32_MAX;
  x += std::copysign(0.5, x);
  x = x > least ? x : least;
  return int32_t(x < largest ? x : largest);
}

}  // namespace qor::blas::igemm
