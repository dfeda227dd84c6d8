// A matrix by columns, its elements counted from 0.
#pragma once
#include <cstdint>

namespace qor::lapack {

template<class R> struct stored_matrix {
  R* at;
  int64_t ld;
  R& operator()(int64_t i, int64_t j) const { return at[i + j * ld]; }
  stored_matrix from(int64_t i, int64_t j) const { return {&(*this)(i, j), ld}; }
  operator stored_matrix<const R>() const { return {at, ld}; }
};

}  // namespace qor::lapack
