// Products of level 2 for every routine that is built on them: the same results as the exported kernels,
// with letters decoded and everything but the arrays by value. T is any of the four precisions.
#pragma once
#include "numeric/complex.h"
#include "numeric/options.h"

namespace qor::blas {

// y := alpha op(A) x + beta y. op(A) is m by n for transposition::none, else n by m. (Scalars come by reference:
// a complex one by value would pass through memory at the cost of a small product.) Say `from_memory` when A is a piece
// of a matrix that the caches don't hold; a matrix that is too large by itself is recognised.
template<class T>
void gemv(transposition op, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda, const T* x, int64_t incx,
    const T& beta, T* y, int64_t incy, bool from_memory = false);

}  // namespace qor::blas
