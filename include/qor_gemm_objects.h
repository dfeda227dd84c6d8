// GEMM objects: one general product with everything bound but its three matrices, to be run any number of times.
//
//   const int64_t m = 2, n = 1, k = 2;
//   const double one = 1, zero = 0, a[] = {1, 3, 2, 4}, b[] = {1, 10};
//   double c[2];
//   qor::gemm_jit_object<double>* product;
//   qor::qor_blas_ry4_jit_create_xdgemm(&product, "C", "N", "N", &m, &n, &k, &one, &m, &k, &zero, &m);
//   product->kernel(product, a, b, c);  // C := alpha op(A) op(B) + beta C = {21, 43}
//   qor::qor_blas_ry4_qor_jit_destroy(product);
#pragma once
#include "qor_blas_gemm.h"

namespace qor {

template<class T> struct gemm_jit_object;
template<class T> using gemm_jit_kernel = void(const gemm_jit_object<T>*, const T* a, const T* b, T* c);

// Made by a creator, never changed. R or r is row-major, any other layout column-major.
template<class T> struct gemm_jit_object {
  char layout, transa, transb;
  int64_t m, n, k, lda, ldb, ldc;
  T alpha, beta;
  gemm_jit_kernel<T>* kernel;
};
static_assert(sizeof(gemm_jit_object<float>) == 72 && sizeof(gemm_jit_object<double>) == 80 &&
              sizeof(gemm_jit_object<cfloat>) == 80 && sizeof(gemm_jit_object<cdouble>) == 96);

#define QOR_GEMM_OBJECT_ARGUMENTS(T)                                                                            \
  const char *transb, const int64_t *m, const int64_t *n, const int64_t *k, const T *alpha, const int64_t *lda, \
      const int64_t *ldb, const T *beta, const int64_t *ldc

// Creators answer 1, or 2 without memory: then the object is null. The first one reads layout and transa from one
// letter: O, U and V are row-major with N, T and C, any other one is column-major and transa itself. Whoever creates a
// row-major object has exchanged sizes, leading dimensions and letters; its kernel exchanges a and b, nothing else.
#define QOR_GEMM_OBJECTS(p, T)                                                                             \
  QOR_EXPORT int32_t qor_blas_ry4_qor_jit_create_##p##gemm(                                                \
      gemm_jit_object<T>** object, const char* code, QOR_GEMM_OBJECT_ARGUMENTS(T));                        \
  QOR_EXPORT int32_t qor_blas_ry4_jit_create_x##p##gemm(                                                   \
      gemm_jit_object<T>** object, const char* layout, const char* transa, QOR_GEMM_OBJECT_ARGUMENTS(T));  \
  QOR_EXPORT gemm_jit_kernel<T>* qor_blas_ry4_qor_jit_get_##p##gemm_ptr(const gemm_jit_object<T>* object); \
  QOR_EXPORT void qor_blas_ry4_qor_##p##gemm_jit(QOR_GEMM_ARGUMENTS(T));             /* the plain product itself */
QOR_FOR_ALL(QOR_GEMM_OBJECTS)
#undef QOR_GEMM_OBJECTS

QOR_EXPORT int32_t qor_blas_ry4_qor_jit_destroy(void* object);     // of any precision, or null; answers 0

}  // namespace qor
