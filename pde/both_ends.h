// Passes that go through a line from both ends, or through its pairs of neighbours. They are written once, for a
// register of values (V) and for single ones (V = R).
#pragma once
#include "numeric/registers.h"

namespace qor::pde {

template<class R, class Step> void each_place(int64_t from, int64_t end, const Step& step) {
  constexpr int width = lanes_per_register<R>;
  for (; from + width <= end; from += width) step.template operator()<register_of<R>>(from);
  for (; from < end; ++from) step.template operator()<R>(from);
}
template<class V, class R> inline constexpr int width_of = sizeof(V) / sizeof(R);

template<class V> V reversed(V v) {
  if constexpr (std::is_same_v<V, f32x4>) return __builtin_shufflevector(v, v, 3, 2, 1, 0);
  else if constexpr (std::is_same_v<V, f64x2>) return swap_parts(v);
  else return v;
}
template<class V> struct couple {
  V first, second;
};
// Values at even and at odd places of two that follow each other, and back.
template<class V> couple<V> split(V a, V b) {
  if constexpr (std::is_same_v<V, f32x4>)
    return {__builtin_shufflevector(a, b, 0, 2, 4, 6), __builtin_shufflevector(a, b, 1, 3, 5, 7)};
  else if constexpr (std::is_same_v<V, f64x2>) return {_mm_unpacklo_pd(a, b), _mm_unpackhi_pd(a, b)};
  else return {a, b};
}
template<class V> couple<V> merge(V a, V b) {
  if constexpr (std::is_same_v<V, f32x4>) return {_mm_unpacklo_ps(a, b), _mm_unpackhi_ps(a, b)};
  else return split(a, b);
}
template<class V, class R> couple<V> load_couples(const R* from) {
  return split(load<V>(from), load<V>(from + width_of<V, R>));
}
template<class V, class R> void store_couples(R* to, V first, V second) {
  const auto [low, high] = merge(first, second);
  store(to, low), store(to + width_of<V, R>, high);
}
// The same from an end downwards.
template<class V, class R> V load_back(const R* end) { return reversed(load<V>(end - width_of<V, R>)); }
template<class V, class R> void store_back(R* end, V v) { store(end - width_of<V, R>, reversed(v)); }
template<class V, class R> couple<V> load_couples_back(const R* end) {
  const auto [first, second] = load_couples<V>(end - 2 * width_of<V, R>);
  return {reversed(first), reversed(second)};
}
template<class V, class R> void store_couples_back(R* end, V first, V second) {
  store_couples(end - 2 * width_of<V, R>, reversed(first), reversed(second));
}

}  // namespace qor::pde
