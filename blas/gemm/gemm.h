// General matrix products, for every routine that is built on them. Column-major, extents by value;
// the letters are the caller's own, because each road reads unknown ones in its own way.
#pragma once
#include "numeric/complex.h"
#include "numeric/registers.h"

namespace qor::blas {

// C := alpha op(A) op(B) + beta C, by whichever road fits the size: the same results as x?gemm.
template<class T>
void gemm(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a,
    int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc);

// Loop modes: both operands are packed, or B is read where it lies. 0 is what suits the size.
inline constexpr int both_packed = 2, b_in_place = 4;

// The blocked piece with a descriptor of its own and fresh block sizes. 0, or 1 when nothing was multiplied:
// there is no such mode, or no memory for one whose operands are panels.
template<class T>
int gemm_blocked(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a,
    int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc, int loop_mode);

// Zeros for n neighbours. Seeing a zero, the compiler would call a library routine, which short columns don't repay.
template<class T> inline void clear(int64_t n, T* c) {
  using R = real_of<T>;
  constexpr int L = lanes_per_register<R>;
  register_of<R> zero{};
  keep_in_register(zero);
  R* const to = reinterpret_cast<R*>(c);
  int64_t i = 0;
  const int64_t end = n * int64_t(sizeof(T) / sizeof(R));
  for (; i + L <= end; i += L) store(to + i, zero);
  for (; i < end; ++i) to[i] = zero[0];
}

// C := beta C; with beta = 0 C is not read.
template<class T> void scale(int64_t m, int64_t n, const T& beta, T* c, int64_t ldc);

}  // namespace qor::blas
