// LU factorizations of small general matrices, solves and inverses. Everything is passed by address; matrices stand by
// columns. U lies on and above the diagonal, the multipliers of the unit lower triangle L below it. Pivots count from
// 1: at step i, row i changed places with row ipiv(i). Small are matrices that fit into the second cache, up to order
// 500 or so: larger ones are computed, too, but gain by blocks.
//
//   const int64_t n = 2, nrhs = 1;
//   int64_t pivots[2], info;
//   double a[] = {1, 3, 2, 4}, b[] = {5, 11};  // A: (1 2) above (3 4)
//   qor::qor_lapack_ps_ry4_dgetrf_small(&n, &n, a, &n, pivots, &info);  // P A = L U, in place
//   qor::qor_lapack_ps_ry4_dgetrs_small("N", &n, &nrhs, a, &n, pivots, b, &n, &info);
//   // A x = b, x in place of b: {1, 2}
#pragma once
#include "qor_types.h"

namespace qor {

// getrf: with row interchanges. info is the first step with a zero pivot, or 0; the factors are completed all the same.
// getrfnp: without interchanges. info is written only for a zero pivot (and at order 1): pass 0.
// getrs: solves with what getrf leaves, for trans N, T or C. info is minus the position of a bad argument, or 0.
// getri, getrinp: the inverse in place of what getrf or getrfnp leaves; info is the first zero on U's diagonal, and
// nothing is changed then. lwork = -1 asks for the size of work alone, which work(1) holds after every call.
// getc2: with row and column interchanges; a pivot that is too small is replaced, and info names the last such step.
#define QOR_DECLARE(p, T)                                                                                             \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##getrf_small(                                                                 \
      const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* info);                    \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##getrfnp_small(                                                               \
      const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* info);                                   \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##getrs_small(const char* trans, const int64_t* n, const int64_t* nrhs,        \
      const T* a, const int64_t* lda, const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info);                  \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##getri_small(                                                                 \
      const int64_t* n, T* a, const int64_t* lda, const int64_t* ipiv, T* work, const int64_t* lwork, int64_t* info); \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##getrinp_small(                                                               \
      const int64_t* n, T* a, const int64_t* lda, T* work, const int64_t* lwork, int64_t* info);                      \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##getc2(                                                                       \
      const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* jpiv, int64_t* info);
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
