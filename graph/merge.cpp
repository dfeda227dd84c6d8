// Partial vectors joined with the output: a cache line of elements at a time, through all of them. The rules differ in
// how the values of one element are folded; its x is what the output held, part(k) the element of vector k.
#include "numeric/caches.h"
#include "numeric/registers.h"
#include "values.h"

namespace qor::graph {

// A cache line of elements. What works on one value works on it. (As a whole it would be loaded by way of the stack.)
template<class V> struct line {
  typedef V one_register __attribute__((vector_size(16)));
  static constexpr i64 size = per_cache_line<V>;
  one_register part[4];

  explicit line(const V* from) {
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) part[i] = load<one_register>(from + i * size / 4);
  }
  void put(V* to) const {
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) store(to + i * size / 4, part[i]);
  }
};
template<class E, class Combine> inline E combined(const E& a, const E& b, const Combine& combine) {
  if constexpr (requires { a.part; }) {
    E c = a;
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) c.part[i] = combine(a.part[i], b.part[i]);
    return c;
  } else return combine(a, b);
}

template<class Fold, class V>
void merge(i64 start, i64 end, i64 step, i32 count, const V* partials, V* output, const Fold& fold) {
  constexpr i64 ahead = 2048 / sizeof(V);  // so many vectors from memory are more than a processor foresees
  if (count <= 0) return;
  i64 i = start;
  for (; i + line<V>::size <= end; i += line<V>::size) {
    const auto part = [&](i64 k) {
      const V* const at = partials + k * step + i;
      __builtin_prefetch(at + ahead);
      return line<V>(at);
    };
    fold(line<V>(output + i), count, part).put(output + i);
  }
  for (; i < end; ++i) output[i] = fold(output[i], count, [&](i64 k) { return partials[k * step + i]; });
}

// x and the elements from .. end-1, one after the other.
template<class E, class Part, class Combine>
inline E fold_in_turn(E x, i64 from, i64 end, const Part& part, const Combine& combine) {
  for (i64 k = from; k < end; ++k) x = combined(x, part(k), combine);
  return x;
}
constexpr auto truth = [](auto a, auto) { return decltype(a)((a != 0) & 1); };  // bytes are written as 0 or 1

template<class V> void merge_any(i64 start, i64 end, i64 step, i32 count, const V* partials, V* output) {
  merge(start, end, step, count, partials, output, [](auto x, i64 count, const auto& part) {
    return fold_in_turn(x, 0, count, part, [](auto x, auto p) { return p != decltype(p){} ? p : x; });
  });
}

template<class V> void merge_plus(i64 start, i64 end, i64 step, i32 count, const V* partials, V* output) {
  using sums = typename std::conditional_t<std::is_integral_v<V>, std::make_unsigned<V>, std::type_identity<V>>::type;
  const auto from = reinterpret_cast<const sums*>(partials);  // sums of integers wrap
  merge(start, end, step, count, from, reinterpret_cast<sums*>(output), [](auto x, i64 count, const auto& part) {
    if constexpr (std::is_same_v<V, bl>)
      return combined(fold_in_turn(x, 0, count, part, [](auto a, auto b) { return a | b; }), x, truth);
    else {
      const auto add = [](auto a, auto b) { return a + b; };
      if (count < 8 || count == 9) return combined(x, fold_in_turn(part(0), 1, count, part, add), add);
      return fold_in_turn(x, 0, count, part, add);
    }
  });
}

// Of two zeros and next to NaN the second value stays: results show in which order floating values meet.
constexpr auto lesser = [](auto a, auto b) { return a < b ? a : b; };

// As many minima abreast, each of which begins with x.
template<int Minima, class E, class Part> inline E abreast_minima(E x, i64 from, i64 end, const Part& part) {
  E least[4] = {x, x, x, x};
  for (i64 k = from; k < end; k += Minima)
#pragma GCC unroll 4
    for (int i = 0; i < Minima; ++i) least[i] = combined(least[i], part(k + i), lesser);
  if constexpr (Minima == 4)
    for (int i : {0, 1}) least[i] = combined(least[i], least[i + 2], lesser);
  return combined(least[0], least[1], lesser);
}

template<class V> void merge_min(i64 start, i64 end, i64 step, i32 count, const V* partials, V* output) {
  merge(start, end, step, count, partials, output, [](auto x, i64 count, const auto& part) {
    i64 done = 0;
    if constexpr (std::is_floating_point_v<V>) {
      constexpr int minima = 16 / sizeof(V);
      if (count >= 8) done = count & -8, x = abreast_minima<minima>(x, 0, done, part);
      if (minima == 2 && count - done >= 2) x = abreast_minima<2>(x, done, count & -2, part), done = count & -2;
    }
    x = fold_in_turn(x, done, count, part, lesser);
    if constexpr (std::is_same_v<V, bl>) return combined(x, x, truth);  // the least byte tells whether all are true
    else return x;
  });
}

}  // namespace qor::graph

namespace qor {

#define DEFINE(routine, parameters, Out, R, I, V)                        \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {       \
    return graph::routine(start, end, step, count, partials, output), 0; \
  }
QOR_GRAPH_MERGES(DEFINE)
#undef DEFINE

}  // namespace qor
