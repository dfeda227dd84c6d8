// Integer products one element at a time, with the pairs of byte products that saturate.
#pragma once
#include "blas/igemm/kinds.h"
#include "support/values.h"

namespace qor::test {

template<class Element> std::vector<Element> integers(inputs& in, int64_t n) {
  std::vector<Element> v(n);
  for (Element& x : v)
    x = in.integer(0, 3) > 0 ? Element(in.integer(INT16_MIN, INT16_MAX))         // and the extremes, which saturate
        : in.integer(0, 1)   ? std::numeric_limits<Element>::min()
                             : std::numeric_limits<Element>::max();
  return v;
}

inline int64_t clamped(int64_t x) { return std::clamp<int64_t>(x, INT16_MIN, INT16_MAX); }

// The sum of u(l) * s(l) for l from 0 to depth - 1.
template<class U, class S> int64_t sum_of_saturated_pairs(int64_t depth, const U& u, const S& s) {
  int64_t sum = 0, l = 0;
  for (; l + 2 <= depth; l += 2) sum += clamped(int64_t(u(l)) * s(l) + int64_t(u(l + 1)) * s(l + 1));
  return l < depth ? sum + int64_t(u(l)) * s(l) : sum;
}
template<class Kind, class A, class B> int64_t sum_of_products(int64_t depth, const A& a, const B& b) {
  if constexpr (sizeof(typename Kind::a) == 1) return sum_of_saturated_pairs(depth, b, a);
  int64_t sum = 0;
  for (int64_t l = 0; l < depth; ++l) sum += int64_t(a(l)) * b(l);
  return sum;
}

}  // namespace qor::test
