// Exported kernels on a matrix and vectors, with the published BLAS arguments, all by address. Sizes are not
// negative and increments not 0: the core has checked them. The names that end in in_thread or kernel are one
// thread's share of an operation.
//
//   const int64_t m = 2, n = 2, inc = 1;
//   const double one = 1, zero = 0, a[] = {1, 3, 2, 4}, x[] = {1, 10};  // A by columns: (1 2) above (3 4)
//   double y[2];
//   qor::qor_blas_ry4_xdgemv("N", &m, &n, &one, a, &m, x, &inc, &zero, y, &inc);
//   // y := alpha op(A) x + beta y = {21, 43}
#pragma once
#include "qor_types.h"

namespace qor {

// General matrices: y := alpha op(A) x + beta y, full and banded.
#define QOR_DECLARE(p, T)                                                                                          \
  QOR_EXPORT void qor_blas_ry4_x##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha,   \
      const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy);  \
  QOR_EXPORT void qor_blas_ry4_##p##gbmv(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl, \
      const int64_t* ku, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx,          \
      const T* beta, T* y, const int64_t* incy);
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE

// Two products with one matrix: y1 := alpha A x1 + beta y1, y2 := alpha A^H x2 + beta y2.
#define QOR_DECLARE(name, T)                                                                                          \
  QOR_EXPORT void qor_blas_ry4_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* a,                 \
      const int64_t* lda, const T* x1, const int64_t* incx1, const T* x2, const int64_t* incx2, const T* beta, T* y1, \
      const int64_t* incy1, T* y2, const int64_t* incy2);
QOR_DECLARE(sgem2vu, float)
QOR_DECLARE(dgem2vu, double)
QOR_DECLARE(cgem2vc, cfloat)
QOR_DECLARE(zgem2vc, cdouble)
#undef QOR_DECLARE

// A := alpha x y^T + A, or with conj(y) where the name ends in c.
#define QOR_DECLARE(name, T)                                                                          \
  QOR_EXPORT void qor_blas_ry4_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* x, \
      const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda);
QOR_DECLARE(xsger, float)
QOR_DECLARE(xdger, double)
QOR_DECLARE(xcgeru, cfloat)
QOR_DECLARE(xcgerc, cfloat)
QOR_DECLARE(xzgeru, cdouble)
QOR_DECLARE(xzgerc, cdouble)
#undef QOR_DECLARE

// Symmetric and Hermitian matrices: y := alpha A x + beta y, full, packed and banded.
#define QOR_DECLARE(full, packed, banded, T)                                                                         \
  QOR_EXPORT void qor_blas_ry4_##full(const char* uplo, const int64_t* n, const T* alpha, const T* a,                \
      const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy);                \
  QOR_EXPORT void qor_blas_ry4_##packed(const char* uplo, const int64_t* n, const T* alpha, const T* ap, const T* x, \
      const int64_t* incx, const T* beta, T* y, const int64_t* incy);                                                \
  QOR_EXPORT void qor_blas_ry4_##banded(const char* uplo, const int64_t* n, const int64_t* k, const T* alpha,        \
      const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy);
QOR_DECLARE(xssymv, sspmv, ssbmv, float)
QOR_DECLARE(xdsymv, dspmv, dsbmv, double)
QOR_DECLARE(chemv, chpmv, chbmv, cfloat)
QOR_DECLARE(zhemv, zhpmv, zhbmv, cdouble)
#undef QOR_DECLARE

// A := alpha x x^H + A, full and packed; alpha is real.
#define QOR_DECLARE(full, packed, T, R)                                                                               \
  QOR_EXPORT void qor_blas_ry4_##full(                                                                                \
      const char* uplo, const int64_t* n, const R* alpha, const T* x, const int64_t* incx, T* a, const int64_t* lda); \
  QOR_EXPORT void qor_blas_ry4_##packed(                                                                              \
      const char* uplo, const int64_t* n, const R* alpha, const T* x, const int64_t* incx, T* ap);
QOR_DECLARE(xssyr, sspr, float, float)
QOR_DECLARE(xdsyr, dspr, double, double)
QOR_DECLARE(cher, chpr, cfloat, float)
QOR_DECLARE(zher, zhpr, cdouble, double)
#undef QOR_DECLARE

// A := alpha x y^H + conj(alpha) y x^H + A, full and packed.
#define QOR_DECLARE(full, packed, T)                                                                    \
  QOR_EXPORT void qor_blas_ry4_##full(const char* uplo, const int64_t* n, const T* alpha, const T* x,   \
      const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda);                  \
  QOR_EXPORT void qor_blas_ry4_##packed(const char* uplo, const int64_t* n, const T* alpha, const T* x, \
      const int64_t* incx, const T* y, const int64_t* incy, T* ap);
QOR_DECLARE(xssyr2, sspr2, float)
QOR_DECLARE(xdsyr2, dspr2, double)
QOR_DECLARE(cher2, chpr2, cfloat)
QOR_DECLARE(zher2, zhpr2, cdouble)
#undef QOR_DECLARE

// One thread's columns of SYMV, SYR and SYR2. SYMV takes columns first .. last, counted from 1, with contiguous
// x and y, and clears its rows of y when *clear is 1. The updates take the last n columns of an upper triangle
// of order n + outer, with A at the top of their first column, or the first n of a lower one.
#define QOR_DECLARE(p, T)                                                                                           \
  QOR_EXPORT void qor_blas_ry4_x##p##symv_kernel(const char* uplo, const int64_t* n, const int64_t* first,          \
      const int64_t* last, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* clear, T* y); \
  QOR_EXPORT void qor_blas_ry4_x##p##syr_in_thread(const char* uplo, const int64_t* n, const T* alpha, const T* x,  \
      const int64_t* incx, T* a, const int64_t* lda, const int64_t* outer);                                         \
  QOR_EXPORT void qor_blas_ry4_x##p##syr2_in_thread(const char* uplo, const int64_t* n, const T* alpha, const T* x, \
      const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda, const int64_t* outer);
QOR_FOR_REAL(QOR_DECLARE)
#undef QOR_DECLARE

// Triangular matrices: x := op(A) x (mv) and x := op(A)^-1 x (sv), full, packed and banded. A thread's share of
// TRMV makes npart results from the values that x had before, which stand contiguous in xorig.
#define QOR_DECLARE(p, T)                                                                                  \
  QOR_EXPORT void qor_blas_ry4_x##p##trmv_in_thread(const char* uplo, const char* trans, const char* diag, \
      const int64_t* n, const T* a, const int64_t* lda, T* x, const int64_t* incx, const int64_t* npart,   \
      const T* xorig);                                                                                     \
  QOR_DECLARE_TRIANGULAR(p, T, mv)                                                                         \
  QOR_DECLARE_TRIANGULAR(p, T, sv)
#define QOR_DECLARE_TRIANGULAR(p, T, operation)                                                           \
  QOR_EXPORT void qor_blas_ry4_x##p##tr##operation(const char* uplo, const char* trans, const char* diag, \
      const int64_t* n, const T* a, const int64_t* lda, T* x, const int64_t* incx);                       \
  QOR_EXPORT void qor_blas_ry4_##p##tp##operation(const char* uplo, const char* trans, const char* diag,  \
      const int64_t* n, const T* ap, T* x, const int64_t* incx);                                          \
  QOR_EXPORT void qor_blas_ry4_##p##tb##operation(const char* uplo, const char* trans, const char* diag,  \
      const int64_t* n, const int64_t* k, const T* a, const int64_t* lda, T* x, const int64_t* incx);
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE
#undef QOR_DECLARE_TRIANGULAR

}  // namespace qor
