// Factorizations of small symmetric and Hermitian matrices in place, one triangle of them. Everything is passed by
// address; matrices stand by columns. The other triangle is never read or written, nor do imaginary parts of a
// Hermitian diagonal count. Small are matrices that fit into the second cache, up to order 500 or so: larger ones are
// computed, too, but gain by blocks.
//
//   const int64_t n = 2;
//   int64_t info;
//   double a[] = {4, 2, 0, 5};
//   qor::qor_lapack_ps_ry4_dpotrf_small("L", &n, a, &n, &info);  // A = L L', L in place of A: {2, 1, 0, 2}
#pragma once
#include "qor_types.h"

namespace qor {

// L L' from the lower triangle, U' U from the upper one. info is the first step whose pivot is not positive; all before
// it is finished, all behind it as it was. potrf_small takes the triangle from uplo (U, else lower) and clears info.
// The others have it in their name, read no uplo, and write info only then: pass 0.
#define QOR_DECLARE(name, T) \
  QOR_EXPORT void qor_lapack_ps_ry4_##name(const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info);
#define QOR_CHOLESKY(p, T) \
  QOR_DECLARE(p##potrf_small, T) QOR_DECLARE(p##potrf_l_small, T) QOR_DECLARE(p##potrf_u_small, T)
QOR_FOR_ALL(QOR_CHOLESKY)
#undef QOR_CHOLESKY
#undef QOR_DECLARE

// L D L' or U D U' with blocks of one or two rows in D. ipiv(k) = m: rows and columns k and m changed places. A block
// of two has -m twice: m and its inner row did. info, if it is 0, becomes the first step with nothing to divide by.
#define QOR_DECLARE(name, T)                \
  QOR_EXPORT void qor_lapack_ps_ry4_##name( \
      const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* info);
#define QOR_INDEFINITE(p, T) QOR_DECLARE(p##sytrf_l_small, T) QOR_DECLARE(p##sytrf_u_small, T)
QOR_FOR_REAL(QOR_INDEFINITE)
#undef QOR_INDEFINITE
#undef QOR_DECLARE

}  // namespace qor
