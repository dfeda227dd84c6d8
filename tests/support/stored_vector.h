// A vector in storage of its own, with any increment. What lies between and around its elements is NaN:
// reading it spoils the result, writing it shows.
#pragma once
#include "values.h"

namespace qor::test {

template<class T> struct stored_vector {
  int64_t n, inc;
  std::vector<T> storage;
  T* x;                                              // what a kernel is given

  // `offset` moves the first element against the 16 bytes on which the storage begins.
  stored_vector(inputs& in, int64_t n, int64_t inc, int offset = 3)
      : n(n),
        inc(inc),
        storage(offset + (n > 0 ? (n - 1) * std::abs(inc) : 0) + 4, not_a_number<T>()),
        x(storage.data() + offset) {
    for (int64_t k = 0; k < n; ++k) (*this)[k] = in.next<T>();
  }
  stored_vector(const stored_vector& other)
      : n(other.n), inc(other.inc), storage(other.storage), x(storage.data() + (other.x - other.storage.data())) {}

  T& operator[](int64_t k) { return x[inc < 0 ? (k + 1 - n) * inc : k * inc]; }
};

}  // namespace qor::test
