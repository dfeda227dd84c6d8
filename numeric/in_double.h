// Single-precision values whose sums are formed in double and rounded to single at once: what in_double<T> holds is the
// value in double, and `+` rounds to T. A term may hold more digits than T has, such as a product of two floats.
#pragma once
#include "complex.h"

namespace qor {

template<class T> using wide = std::conditional_t<is_complex<T>, cdouble, double>;
template<class T> constexpr wide<T> to_double(const T& x) {
  if constexpr (is_complex<T>) return {x.re, x.im};
  else return x;
}

template<class T> struct in_double;

template<> struct in_double<float> {
  double value;
  in_double() = default;
  constexpr in_double(double exact) : value(exact) {}
  constexpr operator float() const { return float(value); }
  friend constexpr in_double operator+(in_double a, in_double b) { return float(a.value + b.value); }
};
template<> struct in_double<cfloat> {
  cdouble value;
  in_double() = default;
  constexpr in_double(cdouble exact) : value(exact) {}
  constexpr in_double(cfloat single) : value{single.re, single.im} {}
  constexpr operator cfloat() const { return {float(value.re), float(value.im)}; }
  friend constexpr in_double operator+(in_double a, in_double b) {
    cfloat sum = in_double(a.value + b.value);
    if (!std::is_constant_evaluated()) asm("" : "+x"(sum.re), "+x"(sum.im));  // GCC 12 may drop the rounding of pairs
    return sum;
  }
};

}  // namespace qor
