// Products of small matrices, straight from the caller's arrays.
#pragma once
#include <cstdint>

#include "numeric/options.h"

namespace qor::blas {

inline constexpr int64_t small_limit = 10;

// C += alpha op(A) op(B), 1 <= k <= small_limit. For real values every letter but N transposes, for complex
// ones every letter but N and C. Or, with a plain A, C := A (alpha op(B)), whose sums are those of thin products.
template<class T, bool Overwrites = false>
void gemm_small(char transa, char transb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda,
    const T* b, int64_t ldb, T* c, int64_t ldc);

}  // namespace qor::blas
