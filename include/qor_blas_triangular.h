// B := alpha op(A) B or alpha B op(A), and the solutions X of op(A) X = alpha B or X op(A) = alpha B. A is
// triangular; column-major, every argument by address.
//
//   const int64_t m = 2, n = 1;
//   const double one = 1, a[] = {2, 1, 0, 1};
//   double b[] = {2, 3};
//   qor::qor_blas_ry4_xdtrsm("L", "L", "N", "N", &m, &n, &one, a, &m, b, &m);
//   // A X = alpha B, X in place of B: {1, 2}
#pragma once
#include "qor_types.h"

namespace qor {

#define QOR_TRIANGULAR_ARGUMENTS(T)                                                                             \
  const char *side, const char *uplo, const char *transa, const char *diag, const int64_t *m, const int64_t *n, \
      const T *alpha, const T *a, const int64_t *lda, T *b, const int64_t *ldb
#define QOR_TRIANGULAR(p, T)                                            \
  QOR_EXPORT void qor_blas_ry4_x##p##trmm(QOR_TRIANGULAR_ARGUMENTS(T)); \
  QOR_EXPORT void qor_blas_ry4_x##p##trsm(QOR_TRIANGULAR_ARGUMENTS(T));
QOR_FOR_ALL(QOR_TRIANGULAR)
#undef QOR_TRIANGULAR

// The product with a triangle in packed storage.
#define QOR_PACKED(p, T)                                                                                             \
  QOR_EXPORT void qor_blas_ry4_x##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, \
      const int64_t* m, const int64_t* n, const T* alpha, const T* ap, T* b, const int64_t* ldb);
QOR_FOR_REAL(QOR_PACKED)
#undef QOR_PACKED

}  // namespace qor
