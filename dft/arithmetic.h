// Arithmetic that engines and commits share.
#pragma once
#include <cstdint>

#include "qor_dft.h"

namespace qor::dft {

inline constexpr double pi = 3.141592653589793;
inline double dft_d_cospi(double x) { return qor_serv_libm_cos(x * pi); }
inline double dft_d_sinpi(double x) { return qor_serv_libm_sin(x * pi); }
// The product is formed in double, since pi is one, and rounded to float once.
inline float dft_s_cospi(float x) { return qor_serv_libm_cosf(float(x * pi)); }
inline float dft_s_sinpi(float x) { return qor_serv_libm_sinf(float(x * pi)); }

// a b^k mod m
inline int64_t dft_mul_pow_mod(int64_t a, int64_t b, int64_t k, int64_t m) {
  // Reducing at each step keeps r below m, but r * b must still fit in 64 bits. For 2 * 3^2 mod 7,
  // r goes 2, 6, 4.
  int64_t r = a % m;
  for (; k > 0; --k) r = r * b % m;
  return r;
}

template<class R> void dft_scale(int64_t n, R factor, R* x, int64_t inc) {
  for (int64_t k = 0; k < n; ++k) x[k * inc] *= factor;
}

}  // namespace qor::dft
