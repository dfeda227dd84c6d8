// One value that divides many, a register of them at a time, with the results of quotient().
#pragma once
#include "registers.h"

namespace qor {

template<class T> struct divisor {
  T value;
  explicit divisor(T d) : value(d) {}
  register_of<T> operator()(register_of<T> v) const { return v / broadcast(value); }
};
// In single precision a value fills a register of doubles, and two products with reciprocals that
// are a little too small and too large come sooner than a quotient: it lies between them, and
// nearly always all three are rounded to the same.
template<> struct divisor<cfloat> {
  cfloat value;
  f64x2 straight, crossed, square, low, high;
  explicit divisor(cfloat d) : value(d) {
    const double re = d.re, im = d.im, size = re * re + im * im, reciprocal = 1 / size;
    straight = broadcast(re), crossed = f64x2{im, -im}, square = broadcast(size);
    low = broadcast(reciprocal * (1 - 0x1p-51)), high = broadcast(reciprocal * (1 + 0x1p-51));
  }
  f32x4 operator()(f32x4 v) const {
    const f64x2 first = numerators(v), second = numerators(upper_half(v));
    const f32x4 quotients = rounded(first * low, second * low);
    if (_mm_movemask_ps(quotients == rounded(first * high, second * high)) == 15) [[likely]]
      return quotients;
    return once(v);
  }
  // One value, which is waited for while the divisor is not.
  cfloat operator()(cfloat x) const {
    const f64x2 part = numerators(f32x4{x.re, x.im});
    f32x4 quotients = _mm_cvtpd_ps(part * low);
    if ((_mm_movemask_ps(quotients == _mm_cvtpd_ps(part * high)) & 3) != 3) [[unlikely]]
      quotients = _mm_cvtpd_ps(part / square);
    return {quotients[0], quotients[1]};
  }
  f32x4 once(f32x4 v) const {
    return rounded(numerators(v) / square, numerators(upper_half(v)) / square);
  }  // sooner for a few values

private:
  f64x2 numerators(f32x4 v) const {
    const f64x2 w = _mm_cvtps_pd(v);
    return w * straight + swap_parts(w) * crossed;
  }
  static f32x4 rounded(f64x2 first, f64x2 second) { return _mm_movelh_ps(_mm_cvtpd_ps(first), _mm_cvtpd_ps(second)); }
};
template<> struct divisor<cdouble> {
  cdouble value;
  explicit divisor(cdouble d) : value(d) {}
  f64x2 operator()(f64x2 v) const {
    const cdouble q = quotient(cdouble{v[0], v[1]}, value);
    double re = q.re, im = q.im;
    keep_in_register(re), keep_in_register(im);  // one load of both parts would wait for their two stores
    return f64x2{re, im};
  }
  // Each part comes and goes by itself here too, and the square stays where it is.
  void divide(int64_t n, cdouble* x) const {
    const auto alone = [] { asm volatile("" : : : "memory"); };
    const long double re = value.re, im = value.im, square = re * re + im * im;
#pragma GCC unroll 1
    for (; n > 0; --n, ++x) {
      const long double a = x->re, b = x->im;
      x->re = double((a * re + b * im) / square);
      alone();
      x->im = double((b * re - a * im) / square);
      alone();
    }
  }
};

template<class T> inline T operator/(const T& x, const divisor<T>& by) { return quotient(x, by.value); }

// x / d as sparse solves divide: double complex quotients form one reciprocal. Their parts are stored one by one, and
// would wait if they were loaded as one.
template<class T> inline T divided(const T& x, const T& d) {
  if constexpr (!std::is_same_v<T, cdouble>) return quotient(x, d);
  else {
    T q = quotient<quotient_by::one_reciprocal>(x, d);
    keep_in_register(q.re), keep_in_register(q.im);
    return q;
  }
}
// x / d from the processor's estimate of 1 / d and a step that doubles its digits; NaN if d is zero or infinite. The
// largest and the subnormal divisors have no estimate.
template<class E> inline E divided_by_estimate(const E& x, float d) {
  // For all lanes: that of a single one would wait for what its register held before.
  const float estimate = _mm_cvtss_f32(_mm_rcp_ps(broadcast(d)));
  if ((estimate == 0 || std::isinf(estimate)) && d != 0 && std::isfinite(d)) [[unlikely]]
    return quotient(x, d);
  return ((estimate + estimate) - (d * estimate) * estimate) * x;
}

}  // namespace qor
