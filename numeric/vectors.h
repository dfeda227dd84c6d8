// Vectors with increments, as BLAS hands them over: element k of a vector is v[k], whatever the walk.
#pragma once
#include "complex.h"

namespace qor {

template<class T> struct contiguous {
  T* at;
  T& operator[](int64_t k) const { return at[k]; }
};
template<class T> struct strided {
  T* first;
  int64_t step;
  T& operator[](int64_t k) const { return first[k * step]; }
};

// The standard walk: a negative increment starts at the far end of the storage.
template<class T> inline strided<T> standard_walk(T* x, int64_t n, int64_t inc) {
  return {inc < 0 && n > 0 ? x + (1 - n) * inc : x, inc};
}
// The absolute walk: forwards from the first element, whatever the sign of the increment.
template<class T> inline strided<T> absolute_walk(T* x, int64_t inc) { return {x, inc < 0 ? -inc : inc}; }

}  // namespace qor
