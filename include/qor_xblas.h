// Products of a matrix and a vector, y := alpha op(A) x + beta y, whose sums may
// be held in more digits than the data has.
//
//   const int32_t plain = 111, in_pairs_of_doubles = 214;
//   const int64_t m = 1, n = 3, inc = 1;
//   const double one = 1, zero = 0, a[] = {1e20, 1, -1e20}, x[] = {1, 1, 1};
//   double y[1];
//   qor::qor_xblas_ry4_blas_dgemv_x(&plain, &m, &n, &one, a, &m, x, &inc, &zero, y, &inc, &in_pairs_of_doubles);
//   // y = {1}
//
// Everything is passed by address. prec is 211 for sums in single precision, 212 or 213 in double, 214 in pairs of
// doubles; data of double precision computes 211 as 212. Any other value does nothing, and neither does a call whose
// sizes or increments make no sense. Names with a 2 take x as the sum of two vectors.
//
// trans: 111 none, 112 transposed, 113 conjugated too. uplo: 121 upper, 122 lower. Matrices lie by columns, bands and
// triangles as BLAS stores them.
#pragma once
#include "qor_types.h"

namespace qor {

#define QOR_X_VECTOR(T) const T *x, const int64_t *incx, const T *beta, T *y, const int64_t *incy, const int32_t *prec
#define QOR_X_VECTORS(T) \
  const T *head_x, const T *tail_x, const int64_t *incx, const T *beta, T *y, const int64_t *incy, const int32_t *prec
#define QOR_X_GENERAL(T) \
  const int32_t *trans, const int64_t *m, const int64_t *n, const T *alpha, const T *a, const int64_t *lda
#define QOR_X_BAND(T)                                                                                             \
  const int32_t *trans, const int64_t *m, const int64_t *n, const int64_t *kl, const int64_t *ku, const T *alpha, \
      const T *a, const int64_t *lda
#define QOR_X_TRIANGLE(T) const int32_t *uplo, const int64_t *n, const T *alpha, const T *a, const int64_t *lda

#define QOR_DECLARE(p, T)                                                              \
  QOR_EXPORT void qor_xblas_ry4_blas_##p##gemv_x(QOR_X_GENERAL(T), QOR_X_VECTOR(T));   \
  QOR_EXPORT void qor_xblas_ry4_blas_##p##gemv2_x(QOR_X_GENERAL(T), QOR_X_VECTORS(T)); \
  QOR_EXPORT void qor_xblas_ry4_blas_##p##gbmv_x(QOR_X_BAND(T), QOR_X_VECTOR(T));      \
  QOR_EXPORT void qor_xblas_ry4_blas_##p##gbmv2_x(QOR_X_BAND(T), QOR_X_VECTORS(T));    \
  QOR_EXPORT void qor_xblas_ry4_blas_##p##symv_x(QOR_X_TRIANGLE(T), QOR_X_VECTOR(T));  \
  QOR_EXPORT void qor_xblas_ry4_blas_##p##symv2_x(QOR_X_TRIANGLE(T), QOR_X_VECTORS(T));
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(p, T)                                                             \
  QOR_EXPORT void qor_xblas_ry4_blas_##p##hemv_x(QOR_X_TRIANGLE(T), QOR_X_VECTOR(T)); \
  QOR_EXPORT void qor_xblas_ry4_blas_##p##hemv2_x(QOR_X_TRIANGLE(T), QOR_X_VECTORS(T));
QOR_FOR_COMPLEX(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
