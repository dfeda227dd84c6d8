// Norms of matrices, and sums of triangles. Column-major, every argument by address.
//
//   const int64_t m = 2, n = 2;
//   const double a[] = {1, 3, -2, 4};  // (1 -2) above (3 4)
//   double work[2];
//   const double norm = qor::qor_lapack_ps_ry4_xdlange("O", &m, &n, a, &m, work);  // the largest sum of a column: 6
#pragma once
#include "qor_types.h"

namespace qor {

// norm is M (the largest magnitude), O or 1, I, F or E, in either case; any other letter gives 0. work holds the sums
// of the rows: m numbers for I of a general matrix, n for O, 1 and I of the others. Nothing else touches it. A NaN in
// the matrix makes every norm NaN.
#define QOR_NORMS(p, T, R)                                                                            \
  QOR_EXPORT R qor_lapack_ps_ry4_x##p##lange(                                                         \
      const char* norm, const int64_t* m, const int64_t* n, const T* a, const int64_t* lda, R* work); \
  QOR_EXPORT R qor_lapack_ps_ry4_x##p##lansy(                                                         \
      const char* norm, const char* uplo, const int64_t* n, const T* a, const int64_t* lda, R* work);
#define QOR_HERMITIAN(p, T, R)                \
  QOR_EXPORT R qor_lapack_ps_ry4_x##p##lanhe( \
      const char* norm, const char* uplo, const int64_t* n, const T* a, const int64_t* lda, R* work);
// clang-format off
QOR_NORMS(s, float, float) QOR_NORMS(d, double, double) QOR_NORMS(c, cfloat, float) QOR_NORMS(z, cdouble, double)
QOR_HERMITIAN(c, cfloat, float) QOR_HERMITIAN(z, cdouble, double)
// clang-format on
#undef QOR_NORMS
#undef QOR_HERMITIAN

// beta times a triangle (uplo U or L; any other letter: nothing) plus alpha times that of an m by n matrix. The target
// of lacpy2 is full, that of lacpy3 packed column after column. An old NaN stays, also with beta = 0.
#define QOR_COPIES(p, T)                                                                                          \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##lacpy2(const char* uplo, const int64_t* m, const int64_t* n, const T* a, \
      const int64_t* lda, const T* alpha, T* b, const int64_t* ldb, const T* beta);                               \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##lacpy3(const char* uplo, const int64_t* m, const int64_t* n, const T* a, \
      const int64_t* lda, const T* alpha, T* ap, const T* beta);
QOR_FOR_ALL(QOR_COPIES)
#undef QOR_COPIES

// A packed symmetric matrix += alpha x x', nothing conjugated.
QOR_EXPORT void qor_lapack_ps_ry4_cspr(
    const char* uplo, const int64_t* n, const cfloat* alpha, const cfloat* x, const int64_t* incx, cfloat* ap);

}  // namespace qor
