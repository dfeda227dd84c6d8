// Complex arithmetic as the library promises it: every product and sum is rounded once, in the
// written order. (std::complex repairs infinities, which costs time and gives other results.)
#pragma once
#include <bit>
#include <cmath>
#include <type_traits>

#include "qor_types.h"

// Short functions and lambdas that a loop can't afford to call.
#define QOR_INLINE __attribute__((always_inline))

namespace qor {

template<class T> struct real_part_type {
  using type = T;
};
template<class R> struct real_part_type<complex_value<R>> {
  using type = R;
};
template<class T> using real_of = typename real_part_type<T>::type;
template<class T> inline constexpr bool is_complex = !std::is_same_v<T, real_of<T>>;

template<class R> constexpr complex_value<R> operator+(complex_value<R> a, complex_value<R> b) {
  return {a.re + b.re, a.im + b.im};
}
template<class R> constexpr complex_value<R> operator-(complex_value<R> a, complex_value<R> b) {
  return {a.re - b.re, a.im - b.im};
}
template<class R> constexpr complex_value<R> operator-(complex_value<R> a) { return {-a.re, -a.im}; }
template<class R> constexpr complex_value<R> operator*(complex_value<R> a, complex_value<R> b) {
  return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
}
template<class R> constexpr complex_value<R> operator*(std::type_identity_t<R> a, complex_value<R> b) {
  return {a * b.re, a * b.im};
}
template<class R> constexpr complex_value<R> operator*(complex_value<R> a, std::type_identity_t<R> b) {
  return {a.re * b, a.im * b};
}
template<class R> constexpr complex_value<R>& operator+=(complex_value<R>& a, complex_value<R> b) { return a = a + b; }
template<class R> constexpr complex_value<R>& operator-=(complex_value<R>& a, complex_value<R> b) { return a = a - b; }
template<class R> constexpr bool operator==(complex_value<R> a, complex_value<R> b) {
  return a.re == b.re && a.im == b.im;
}

// For real values these are the value itself, so that one body serves all four precisions.
template<class T> constexpr T conj(T x) { return x; }
template<class R> constexpr complex_value<R> conj(complex_value<R> x) { return {x.re, -x.im}; }
template<bool Conjugate, class T> constexpr T conj_if(T x) {
  if constexpr (Conjugate) return conj(x);
  else return x;
}
template<class T> constexpr real_of<T> real(T x) {
  if constexpr (is_complex<T>) return x.re;
  else return x;
}
template<class T> constexpr real_of<T> imag(T x) {
  if constexpr (is_complex<T>) return x.im;
  else return 0;
}

template<class T> constexpr bool is_zero(T x) { return real(x) == 0 && imag(x) == 0; }
template<class T> constexpr bool is_one(T x) { return real(x) == 1 && imag(x) == 0; }

// |re| + |im|: the magnitude by which BLAS compares and adds.
template<class T> inline real_of<T> abs1(T x) { return std::abs(real(x)) + std::abs(imag(x)); }

// How a complex quotient ends: each part divided, or multiplied by one reciprocal.
enum class quotient_by { two_divisions, one_reciprocal };

// a / b. Complex quotients are formed in the next wider format and rounded once, so that squares of
// ordinary values neither overflow nor vanish.
template<quotient_by By = quotient_by::two_divisions, class T> inline T quotient(T a, T b) {
  if constexpr (!is_complex<T>) return a / b;
  else {
    using R = real_of<T>;
    using Wide = std::conditional_t<std::is_same_v<R, float>, double, long double>;
    const Wide ar = a.re, ai = a.im, br = b.re, bi = b.im;
    const Wide square = br * br + bi * bi, re = ar * br + ai * bi, im = ai * br - ar * bi;
    if constexpr (By == quotient_by::one_reciprocal) {
      const Wide reciprocal = 1 / square;
      return {R(re * reciprocal), R(im * reciprocal)};
    } else return {R(re / square), R(im / square)};
  }
}

}  // namespace qor
