// QR factorization and singular values of small matrices. Everything is passed by address; matrices stand by columns.
// Small are matrices that fit into the second cache, up to order 500 or so; for singular values, which take some ten
// sweeps of 12 n^3 operations, orders of some dozens. Larger ones are computed, too.
//
//   const int64_t m = 2, n = 1;
//   int64_t info;
//   double a[] = {3, 4}, tau[1], work[1];
//   qor::qor_lapack_ps_ry4_dgeqrf_small(&m, &n, a, &m, tau, work, &n, &info);  // A = Q R: {-5, 0.5}, tau = {1.6}
#pragma once
#include "qor_types.h"

namespace qor {

// A = QR. R lies on and above the diagonal, the reflectors H = I - tau v v' of Q below it, their first elements (1)
// left out. work takes max(1, n) elements; lwork = -1 asks for that number alone, which work(1) holds after every call
// but one for an empty square matrix. info is always 0.
#define QOR_DECLARE(p, T)                                                                                          \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##geqrf_small(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, \
      T* tau, T* work, const int64_t* lwork, int64_t* info);
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE

// U diag(s) VT = the leading square of A, whose diagonal ends as s, too. jobu and jobvt are Y (the first ucols columns
// of U, or vtrows rows of VT, become the identity first), N (that matrix isn't touched), or anything else, small
// letters too: what the caller's matrix holds is multiplied. work, lwork and, for complex matrices, rwork are never
// read. info is 1 if rotations haven't finished the matrix within their limit, else 0.
#define QOR_ARGUMENTS(T, R)                                                                                       \
  const char *jobu, const char *jobvt, const int64_t *m, const int64_t *n, T *a, const int64_t *lda, R *s,        \
      const int64_t *ucols, T *u, const int64_t *ldu, const int64_t *vtrows, T *vt, const int64_t *ldvt, T *work, \
      const int64_t *lwork
#define QOR_REAL(p, T) QOR_EXPORT void qor_lapack_ps_ry4_##p##gesvd_square_small(QOR_ARGUMENTS(T, T), int64_t* info);
QOR_FOR_REAL(QOR_REAL)
QOR_EXPORT void qor_lapack_ps_ry4_cgesvd_square_small(QOR_ARGUMENTS(cfloat, float), float* rwork, int64_t* info);
QOR_EXPORT void qor_lapack_ps_ry4_zgesvd_square_small(QOR_ARGUMENTS(cdouble, double), double* rwork, int64_t* info);
#undef QOR_REAL
#undef QOR_ARGUMENTS

}  // namespace qor
