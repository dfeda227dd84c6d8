// Numbers held as the sum of two doubles, some 32 digits. V is double, or a register with such a number in each lane.
// Every step is rounded for itself, and in this order: as algebra they would cancel.
#pragma once
#include "numeric/registers.h"

namespace qor::xblas {

template<class V> struct double_double {
  V head, tail;

  // a + b, and what rounding took from it.
  static double_double sum(V a, V b) {
    const V s = a + b, of_b = s - a;
    return {s, (b - of_b) + (a - (s - of_b))};
  }
  // head + tail, where tail is the smaller one.
  static double_double joined(V head, V tail) {
    const V s = head + tail;
    return {s, tail - (s - head)};
  }

  friend double_double operator+(const double_double& a, const double_double& b) {
    const auto heads = sum(a.head, b.head), tails = sum(a.tail, b.tail);
    const auto upper = joined(heads.head, heads.tail + tails.head);
    return joined(upper.head, tails.tail + upper.tail);
  }
  friend double_double operator-(const double_double& a) { return {-a.head, -a.tail}; }
  friend double_double operator-(const double_double& a, const double_double& b) { return a + -b; }
};

// a b without an error: the halves that a factor is split into have exact products.
template<class V> inline double_double<V> exact_product(V a, V b) {
  const auto upper_half = [](V x) {
    const V far = 134217729 * x;                             // 2^27 + 1
    return far - (far - x);
  };
  const V product = a * b, a_high = upper_half(a), a_low = a - a_high, b_high = upper_half(b), b_low = b - b_high;
  return {product, (((a_high * b_high - product) + a_high * b_low) + a_low * b_high) + a_low * b_low};
}

// A factor of such products. Data of single precision has exact products in double.
template<class V, class Data> struct exact {
  V value;
  friend exact operator-(const exact& a) { return {-a.value}; }
  friend double_double<V> operator*(const exact& a, const exact& b) {
    if constexpr (std::is_same_v<Data, float>) return {a.value * b.value, V{}};
    else return exact_product(a.value, b.value);
  }
  friend double_double<V> operator*(const double_double<V>& a, const exact& b) {
    const auto product = exact_product(a.head, b.value);
    const V low = a.tail * b.value;
    const auto upper = double_double<V>::joined(product.head, low);
    return double_double<V>::joined(upper.head, upper.tail + product.tail);
  }
};

}  // namespace qor::xblas
