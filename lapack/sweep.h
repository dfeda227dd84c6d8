// Steps along a few columns at once.
#pragma once
#include "blas/level2/passes.h"

namespace qor::lapack {

// Each column keeps the element that it finished last in a register: the next one needn't wait for memory.
template<int Columns, class T> struct sweep {
  T* b;
  int64_t ldb;
  T last[Columns ? Columns : 1];

  QOR_INLINE void begin(int64_t i) {
    blas::repeat<Columns>([&](auto c) QOR_INLINE { last[c] = b[i + c * ldb]; });
  }
  // Row i becomes next(its element, the last one).
  template<class Next> QOR_INLINE void operator()(int64_t i, const Next& next) {
    blas::repeat<Columns>([&](auto c) QOR_INLINE { b[i + c * ldb] = last[c] = next(b[i + c * ldb], last[c]); });
  }
};

}  // namespace qor::lapack
