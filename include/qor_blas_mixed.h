// Products of a real and a complex matrix or vector: dz in double, sc in single precision. Column-major; every scalar
// by address, but for the block that freebufs releases.
//
//   const int64_t m = 1, n = 1, k = 2;
//   const double a[] = {1, 2};
//   const qor::cdouble one{1, 0}, zero{0, 0}, b[] = {{3, 1}, {4, 1}};
//   qor::cdouble c[1];
//   qor::qor_blas_ry4_xdzgemm("N", "N", &m, &n, &k, &one, a, &m, b, &k, &zero, c, &m);
//   // C := alpha op(A) op(B) + beta C = {11 + 3i}
#pragma once
#include "qor_types.h"

namespace qor {

// X(names, type of the real numbers)
#define QOR_FOR_MIXED(X) X(dz, double) X(sc, float)

#define QOR_MIXED_GEMM_ARGUMENTS(R)                                                                               \
  const char *transa, const char *transb, const int64_t *m, const int64_t *n, const int64_t *k,                   \
      const complex_value<R>*alpha, const R *a, const int64_t *lda, const complex_value<R>*b, const int64_t *ldb, \
      const complex_value<R>*beta, complex_value<R>*c, const int64_t *ldc

// copyc: between C and two planes with a common leading dimension. getbufs: one block with room for both parts of a
// block of C and of B; null without memory.
#define QOR_MIXED(p, R)                                                                                              \
  QOR_EXPORT void qor_blas_ry4_x##p##gemm(QOR_MIXED_GEMM_ARGUMENTS(R));                                              \
  QOR_EXPORT void qor_blas_ry4_##p##gemv(const char* trans, const int64_t* m, const int64_t* n,                      \
      const complex_value<R>* alpha, const R* a, const int64_t* lda, const complex_value<R>* x, const int64_t* incx, \
      const complex_value<R>* beta, complex_value<R>* y, const int64_t* incy);                                       \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_mscale(                                                                     \
      const int64_t* m, const int64_t* n, const complex_value<R>* beta, complex_value<R>* c, const int64_t* ldc);    \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_copyc_fwd(const int64_t* m, const int64_t* n, const complex_value<R>* c,    \
      const int64_t* ldc, R* re, R* im, const int64_t* ld);                                                          \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_copyc_bwd(const int64_t* m, const int64_t* n, complex_value<R>* c,          \
      const int64_t* ldc, const R* re, const R* im, const int64_t* ld);                                              \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_getbufs(                                                                    \
      const void*, const void*, const void*, void** raw, R** c_re, R** c_im, R** b_re, R** b_im);                    \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_freebufs(void* raw);
QOR_FOR_MIXED(QOR_MIXED)
#undef QOR_MIXED

// The parts of alpha op(B), rows by columns.
QOR_EXPORT void qor_blas_ry4_dzgemm_copyb(const char* trans, const int64_t* rows, const int64_t* columns,
    const cdouble* b, const int64_t* ldb, double* re, double* im, const int64_t* ld, const cdouble* alpha);

}  // namespace qor
