// Factors and inverses of all matrices of a group in the compact layout (qor_blas_compact.h), in place.
//
//   const int32_t by_columns = 102, upper = 121, format = 181;
//   const int64_t n = 1, matrices = 2;
//   int64_t info;
//   double a[] = {4, 9};  // two matrices of order 1
//   qor::qor_lapack_ps_ry4_dpotrf_compact_ps(&by_columns, &upper, &n, a, &n, &info, &format, &matrices);  // a = {2, 3}
//
// Nothing is exchanged or tested: a matrix without factors fills with infinities or NaN, its neighbours don't notice,
// and info is 0 whatever happens. The places that packing has filled are computed too: a holds whole packs. Layout 102
// lies by columns, any other by rows; uplo 121 is the upper triangle, any other the lower one.
#pragma once
#include "qor_blas_compact.h"

namespace qor {

// geqrf    A = Q R, as reflectors below R and their factors in tau: min(m, n) elements a pack, as in a group.
//          Squares aren't scaled: columns longer than 1e19 overflow, in double precision 1e154, and those shorter than
//          the reciprocal of that lose digits or count as zero.
// getrfnp  A = L U
// getrinp  the inverse, from what getrfnp leaves
// potrf    A = L L' or U' U, U' conjugated and transposed; the other triangle isn't touched. Imaginary parts of the
//          diagonal count: they have to be 0.
//
// With lwork = -1 work[0] receives the size that work needs, counted in R, and
// nothing else happens. All packs share work.
#define QOR_DECLARE(p, T, R)                                                                                           \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##geqrf_compact_ps(const int32_t* layout, const int64_t* m, const int64_t* n,   \
      R* a, const int64_t* lda, R* tau, R* work, const int64_t* lwork, int64_t* info, const int32_t* format,           \
      const int64_t* nm);                                                                                              \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##getrfnp_compact_ps(const int32_t* layout, const int64_t* m, const int64_t* n, \
      R* a, const int64_t* lda, int64_t* info, const int32_t* format, const int64_t* nm);                              \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##getrinp_compact_ps(const int32_t* layout, const int64_t* n, R* a,             \
      const int64_t* lda, R* work, const int64_t* lwork, int64_t* info, const int32_t* format, const int64_t* nm);     \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##potrf_compact_ps(const int32_t* layout, const int32_t* uplo,                  \
      const int64_t* n, R* a, const int64_t* lda, int64_t* info, const int32_t* format, const int64_t* nm);
QOR_FOR_ALL_COMPACT(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
