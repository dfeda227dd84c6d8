// General matrix products as the core calls them. Column-major; every scalar by address.
//
//   const int64_t m = 2, n = 1, k = 2;
//   const double one = 1, zero = 0, a[] = {1, 3, 2, 4}, b[] = {1, 10};  // A is m by k, B k by n, C m by n
//   double c[2];
//   qor::qor_blas_ry4_xdgemm("N", "N", &m, &n, &k, &one, a, &m, b, &k, &zero, c, &m);
//   // C := alpha op(A) op(B) + beta C = {21, 43}
//
// transa and transb, in either case: N for X itself, T for its transpose, C for its conjugate transpose. Nobody refuses
// another letter. Real products take it for T. Complex ones take it for C, but for T where beta = 1, m and n are 3 to
// 10 and k is at most 10; gemm3m then does nothing if m, n and k are all above 8.
#pragma once
#include "gemm_kernel_desc.h"

namespace qor {

#define QOR_GEMM_ARGUMENTS(T)                                                                                   \
  const char *transa, const char *transb, const int64_t *m, const int64_t *n, const int64_t *k, const T *alpha, \
      const T *a, const int64_t *lda, const T *b, const int64_t *ldb, const T *beta, T *c, const int64_t *ldc

// par: by blocks over the caller's descriptor, in the loop order that mode names; 0, or 1 when nothing was
// multiplied. ger: C := alpha x y' + beta C.
#define QOR_DECLARE_GEMM(p, T)                                                                                 \
  QOR_EXPORT void qor_blas_ry4_x##p##gemm(QOR_GEMM_ARGUMENTS(T));                                              \
  QOR_EXPORT int32_t qor_blas_ry4_x##p##gemm_par(QOR_GEMM_ARGUMENTS(T), int32_t mode, gemm_kernel_desc* desc); \
  QOR_EXPORT void qor_blas_ry4_x##p##gemmger(const char* transx, const char* transy, const int64_t* m,         \
      const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* y, const int64_t* incy,      \
      const T* beta, T* c, const int64_t* ldc);                                                                \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_mscale(                                                               \
      const int64_t* m, const int64_t* n, const T* beta, T* c, const int64_t* ldc);                            \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_num_kernels(int32_t* number);                                         \
  QOR_EXPORT int32_t qor_blas_ry4_##p##gemm_api_support();                                                     \
  QOR_EXPORT int32_t qor_blas_ry4_##p##gemm_get_kernel(int32_t index, gemm_kernel_desc* desc);                 \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_get_optimal_kernel(gemm_kernel_desc* desc);                           \
  QOR_EXPORT int32_t qor_blas_ry4_##p##gemm_zero_desc(gemm_kernel_desc* desc);                                 \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_set_blks_size(                                                        \
      int64_t m_blk, int64_t n_blk, int64_t k_blk, gemm_kernel_desc* desc);                                    \
  QOR_EXPORT get_blks_size_fn qor_blas_ry4_##p##gemm_get_blks_size;                                            \
  QOR_EXPORT get_bufs_size_fn qor_blas_ry4_##p##gemm_get_bufs_size;                                            \
  QOR_EXPORT get_bufs_fn qor_blas_ry4_##p##gemm_get_bufs;                                                      \
  QOR_EXPORT void qor_blas_ry4_##p##gemm_free_bufs(void* raw);
QOR_FOR_ALL(QOR_DECLARE_GEMM)
#undef QOR_DECLARE_GEMM

QOR_EXPORT int32_t qor_blas_ry4_get_ikernel_api_version();  // the loop mode of the plain drivers
QOR_EXPORT int32_t qor_blas_ry4_get_kernel_api_version();
QOR_EXPORT int32_t qor_blas_ry4_get_bkernel_api_version();

QOR_EXPORT copy_fn qor_blas_ry4_dgemm_copyan, qor_blas_ry4_dgemm_copyat, qor_blas_ry4_dgemm_copybn,
    qor_blas_ry4_dgemm_copybt;
QOR_EXPORT copy_fn qor_blas_ry4_zgemm_copyan, qor_blas_ry4_zgemm_copyat, qor_blas_ry4_zgemm_copyac;
QOR_EXPORT copy_fn qor_blas_ry4_zgemm_copybn, qor_blas_ry4_zgemm_copybt, qor_blas_ry4_zgemm_copybc;

// An operand laid down ahead of the product: alpha op(X) as a plain matrix. "A" or anything else: B.
#define QOR_PACK(p, T)                                                                                      \
  QOR_EXPORT int64_t qor_blas_ry4_##p##gemm_pack_get_size(                                                  \
      const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k);                        \
  QOR_EXPORT void qor_blas_ry4_x##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m, \
      const int64_t* n, const int64_t* k, const T* alpha, const T* from, const int64_t* ld, T* to,          \
      const int64_t* ldto);
QOR_FOR_REAL(QOR_PACK)
#undef QOR_PACK

// Complex products by three real ones, and the copies that split an operand: parts, and their sum.
#define QOR_SPLIT(name, R)                                                                                  \
  QOR_EXPORT void qor_blas_ry4_##name(int64_t rows, int64_t columns, const complex_value<R>* x, int64_t ld, \
      int64_t row, int64_t column, R* re, R* im, R* sum);
#define QOR_THREE_PRODUCTS(p, T, R)                                 \
  QOR_EXPORT void qor_blas_ry4_x##p##gemm3m(QOR_GEMM_ARGUMENTS(T)); \
  QOR_SPLIT(p##gemm3m_copyan, R)                                    \
  QOR_SPLIT(p##gemm3m_copyat, R)                                    \
  QOR_SPLIT(p##gemm3m_copyac, R)                                    \
  QOR_SPLIT(p##gemm3m_copybn, R) QOR_SPLIT(p##gemm3m_copybt, R) QOR_SPLIT(p##gemm3m_copybc, R)
// clang-format off
QOR_THREE_PRODUCTS(c, cfloat, float) QOR_THREE_PRODUCTS(z, cdouble, double)
// clang-format on
#undef QOR_THREE_PRODUCTS
#undef QOR_SPLIT

}  // namespace qor
