// The core's public BLAS entries that kernels call back, in the manner of the services in qor_core.h.
// Everything is passed by address; complex dot products come through their first argument. The names with
// lp64 take 32-bit integers.
//
//   const int64_t n = 3, inc = 1;
//   const double x[] = {1, 2, 3}, y[] = {1, 1, 1};
//   const double sum = qor::qor_blas_ddot(&n, x, &inc, y, &inc);  // x' y = 6
#pragma once
#include "qor_core.h"

namespace qor {

#define QOR_AXPY(SERVICE, name, Int, T) \
  SERVICE(void, name, (const Int* n, const T* alpha, const T* x, const Int* incx, T* y, const Int* incy))
#define QOR_DOT(SERVICE, name, Int, T) \
  SERVICE(T, name, (const Int* n, const T* x, const Int* incx, const T* y, const Int* incy))
#define QOR_DOTU(SERVICE, name, Int, T) \
  SERVICE(void, name, (T * result, const Int* n, const T* x, const Int* incx, const T* y, const Int* incy))

// clang-format off
#define QOR_CORE_VECTOR_SERVICES(SERVICE, prefix, Int) \
  QOR_AXPY(SERVICE, prefix##saxpy, Int, float)         \
  QOR_AXPY(SERVICE, prefix##daxpy, Int, double)        \
  QOR_AXPY(SERVICE, prefix##caxpy, Int, cfloat)        \
  QOR_AXPY(SERVICE, prefix##zaxpy, Int, cdouble)       \
  QOR_DOT(SERVICE, prefix##sdot, Int, float)           \
  QOR_DOT(SERVICE, prefix##ddot, Int, double)          \
  QOR_DOTU(SERVICE, prefix##cdotu, Int, cfloat)        \
  QOR_DOTU(SERVICE, prefix##zdotu, Int, cdouble)
// clang-format on

// C := alpha op(A) op(B) + beta C.
#define QOR_GEMM(SERVICE, name, T)                                                                                   \
  SERVICE(void, name,                                                                                                \
      (const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k, const T* alpha, \
          const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, const int64_t* ldc))
#define QOR_CORE_GEMM_SERVICES(SERVICE)     \
  QOR_GEMM(SERVICE, qor_blas_sgemm, float)  \
  QOR_GEMM(SERVICE, qor_blas_dgemm, double) \
  QOR_GEMM(SERVICE, qor_blas_cgemm, cfloat) QOR_GEMM(SERVICE, qor_blas_zgemm, cdouble)

// y := alpha op(A) x + beta y. The last argument is the length of the text at trans, of which the first letter counts.
#define QOR_GEMV(SERVICE, name, T)                                                                            \
  SERVICE(void, name,                                                                                         \
      (const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
          const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy, int64_t trans_length))
#define QOR_CORE_GEMV_SERVICES(SERVICE)     \
  QOR_GEMV(SERVICE, qor_blas_sgemv, float)  \
  QOR_GEMV(SERVICE, qor_blas_dgemv, double) \
  QOR_GEMV(SERVICE, qor_blas_cgemv, cfloat) QOR_GEMV(SERVICE, qor_blas_zgemv, cdouble)

#define QOR_CORE_BLAS_SERVICES(SERVICE) \
  QOR_CORE_VECTOR_SERVICES(SERVICE, qor_blas_, int64_t) QOR_CORE_GEMM_SERVICES(SERVICE) QOR_CORE_GEMV_SERVICES(SERVICE)
// These the kernel library also exports, under the same names.
#define QOR_CORE_LP64_BLAS_SERVICES(SERVICE) QOR_CORE_VECTOR_SERVICES(SERVICE, qor_blas_lp64_, int32_t)

// Operations that the core shares among its threads, with the published arguments.
#define QOR_DECLARE(p, T)                                                                                             \
  QOR_EXPORT void qor_blas_##p##symv(const char* uplo, const int64_t* n, const T* alpha, const T* a,                  \
      const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy);                 \
  QOR_EXPORT void qor_blas_##p##syr(                                                                                  \
      const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* a, const int64_t* lda); \
  QOR_EXPORT void qor_blas_##p##syr2(const char* uplo, const int64_t* n, const T* alpha, const T* x,                  \
      const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda);
QOR_FOR_REAL(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(p, T)                                                                                     \
  QOR_EXPORT void qor_blas_##p##trmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, \
      const T* a, const int64_t* lda, T* x, const int64_t* incx);
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE

#define QOR_EXPORTED_SERVICE(result, name, arguments) QOR_EXPORT result name arguments;
QOR_CORE_BLAS_SERVICES(QOR_CORE_SERVICE)
QOR_CORE_LP64_BLAS_SERVICES(QOR_EXPORTED_SERVICE)

}  // namespace qor
