// Products too thin to repay packing, straight from the caller's arrays.
#pragma once
#include "numeric/complex.h"
#include "numeric/options.h"
#include "precision_table.h"

namespace qor::blas {

// C := alpha op(A) op(B) + beta C. A may be real where the rest is complex; a real matrix is never
// conjugated. With beta = 0 C is not read.
template<class A, class T>
void gemm_unpacked(transposition ta, transposition tb, int64_t m, int64_t n, int64_t k, const T& alpha, const A* a,
    int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc);

}  // namespace qor::blas
