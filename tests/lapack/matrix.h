// A matrix by columns among numbers that are none: reading them spoils a result, writing them shows.
#pragma once
#include "support/values.h"

namespace qor::test {

// Stores columns lda apart, with gap rows below each and four spare elements at the end, all NaN
// until the m x n part is filled. Tests pass data() and lda to a routine, then same() compares
// whole storages, gaps included.
template<class T> struct matrix {
  int64_t m, n, lda;
  std::vector<T> storage;

  matrix(int64_t m, int64_t n, int64_t gap = 2)
      : m(m), n(n), lda(std::max<int64_t>(m, 1) + gap), storage(lda * std::max<int64_t>(n, 0) + 4, not_a_number<T>()) {}
  matrix(inputs& in, int64_t m, int64_t n, int64_t gap = 2) : matrix(m, n, gap) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) (*this)(i, j) = in.next<T>();
  }
  T* data() { return storage.data(); }
  T& operator()(int64_t i, int64_t j) { return storage[i + j * lda]; }  // from 0
  const T& operator()(int64_t i, int64_t j) const { return storage[i + j * lda]; }
};

template<class T>::testing::AssertionResult same(const matrix<T>& got, const matrix<T>& want) {
  // Both need the same shape, since k runs over got's storage alone; with lda 5, k = 13 is row 3
  // of column 2.
  for (int64_t k = 0; k < int64_t(got.storage.size()); ++k)
    if (const auto ok = same(got.storage[k], want.storage[k]); !ok)
      return ::testing::AssertionFailure() << "row " << k % got.lda << ", column " << k / got.lda << " of " << got.m
                                           << " x " << got.n << ": " << ok.message();
  return ::testing::AssertionSuccess();
}

}  // namespace qor::test
