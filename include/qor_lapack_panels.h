// What reductions to tridiagonal form do to a few columns of a symmetric or Hermitian matrix, norms, and copies of
// triangles. Column-major, every argument by address.
//
//   const int64_t m = 2, n = 2;
//   const double a[] = {1, 3, -2, 4};
//   const double norm = qor::qor_lapack_ps_ry4_xdlange("O", &m, &n, a, &m, std::array<double, 2>().data());  // 6
#pragma once
#include "qor_types.h"

namespace qor {

// A panel is the last k columns of an upper triangle, or the first k of a lower one; uplo is U (in either case) or
// anything else for lower. Vectors are contiguous: increments, and of the updates of rank 2k trans, alpha and beta,
// stand in the lists for their places alone and are never read.
//
//   symv_nb, hemv_nb     y := beta y + what the panel and its mirror image add to alpha A x
//   syr2_nb, her2_nb     panel += alpha x y' + alpha' y x'
//   syr2k_nb, her2k_nb   panel -= A B' + B A', A and B being n by k and the panel nb wide
//
// Where the reproducibility setting is 1, symv_nb and hemv_nb add in an order that depends on the alignment of the
// arrays; that of syr2k_nb and zher2k_nb always does.
#define PANELS(p, T, sy)                                                                                           \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##sy##mv_nb(const char* uplo, const int64_t* n, const int64_t* k,           \
      const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y);       \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##sy##r2_nb(const char* uplo, const int64_t* n, const int64_t* k,           \
      const T* alpha, const T* x, const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda); \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##sy##r2k_nb(const char* uplo, const char* trans, const int64_t* n,         \
      const int64_t* k, const int64_t* nb, const T* alpha, const T* a, const int64_t* lda, const T* b,             \
      const int64_t* ldb, const void* beta, T* c, const int64_t* ldc);
// clang-format off
PANELS(s, float, sy) PANELS(d, double, sy) PANELS(c, cfloat, he) PANELS(z, cdouble, he)
// clang-format on
#undef PANELS

// norm is M (the largest magnitude), O or 1, I, F or E, in either case; any other letter gives 0. work holds the sums
// of the rows: m numbers for I of a general matrix, n for O, 1 and I of the others. Nothing else touches it. A NaN in
// the matrix makes every norm NaN.
#define NORMS(p, T, R)                                                                                \
  QOR_EXPORT R qor_lapack_ps_ry4_x##p##lange(                                                         \
      const char* norm, const int64_t* m, const int64_t* n, const T* a, const int64_t* lda, R* work); \
  QOR_EXPORT R qor_lapack_ps_ry4_x##p##lansy(                                                         \
      const char* norm, const char* uplo, const int64_t* n, const T* a, const int64_t* lda, R* work);
#define HERMITIAN(p, T, R)                    \
  QOR_EXPORT R qor_lapack_ps_ry4_x##p##lanhe( \
      const char* norm, const char* uplo, const int64_t* n, const T* a, const int64_t* lda, R* work);
// clang-format off
NORMS(s, float, float) NORMS(d, double, double) NORMS(c, cfloat, float) NORMS(z, cdouble, double)
HERMITIAN(c, cfloat, float) HERMITIAN(z, cdouble, double)
// clang-format on
#undef NORMS
#undef HERMITIAN

// beta times a triangle (uplo U or L; any other letter: nothing) plus alpha times that of an m by n matrix. The target
// of lacpy2 is full, that of lacpy3 packed column after column. An old NaN stays, also with beta = 0.
#define COPIES(p, T)                                                                                              \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##lacpy2(const char* uplo, const int64_t* m, const int64_t* n, const T* a, \
      const int64_t* lda, const T* alpha, T* b, const int64_t* ldb, const T* beta);                               \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##lacpy3(const char* uplo, const int64_t* m, const int64_t* n, const T* a, \
      const int64_t* lda, const T* alpha, T* ap, const T* beta);
FOR_ALL(COPIES)
#undef COPIES

// A packed symmetric matrix += alpha x x', nothing conjugated.
QOR_EXPORT void qor_lapack_ps_ry4_cspr(
    const char* uplo, const int64_t* n, const cfloat* alpha, const cfloat* x, const int64_t* incx, cfloat* ap);

}  // namespace qor
