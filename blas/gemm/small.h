// Products of small matrices, straight from the caller's arrays.
#pragma once
#include <cstdint>

#include "numeric/options.h"

namespace qor::blas {

inline constexpr int64_t small_limit = 10;

// C += alpha op(A) op(B), 1 <= k <= small_limit; or C := 0 + A (alpha op(B)), which adds up as thin products do.
template<class T>
void gemm_small(transposition ta, transposition tb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a,
    int64_t lda, const T* b, int64_t ldb, bool overwrites, T* c, int64_t ldc);

}  // namespace qor::blas
