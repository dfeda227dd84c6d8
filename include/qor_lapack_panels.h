// What reductions to tridiagonal form do to a few columns of a symmetric or Hermitian matrix. Column-major, every
// argument by address.
//
//   const int64_t n = 2, k = 1, inc = 1;
//   const double alpha = 1, x[] = {1, 2}, y[] = {3, 4};
//   double a[4] = {};
//   qor::qor_lapack_ps_ry4_dsyr2_nb("L", &n, &k, &alpha, x, &inc, y, &inc, a, &n);
//   // the first column of x y' + y x': a = {6, 10, 0, 0}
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
#define QOR_PANELS(p, T, sy)                                                                                       \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##sy##mv_nb(const char* uplo, const int64_t* n, const int64_t* k,           \
      const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y);       \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##sy##r2_nb(const char* uplo, const int64_t* n, const int64_t* k,           \
      const T* alpha, const T* x, const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda); \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##sy##r2k_nb(const char* uplo, const char* trans, const int64_t* n,         \
      const int64_t* k, const int64_t* nb, const T* alpha, const T* a, const int64_t* lda, const T* b,             \
      const int64_t* ldb, const void* beta, T* c, const int64_t* ldc);
// clang-format off
QOR_PANELS(s, float, sy) QOR_PANELS(d, double, sy) QOR_PANELS(c, cfloat, he) QOR_PANELS(z, cdouble, he)
// clang-format on
#undef QOR_PANELS

}  // namespace qor
