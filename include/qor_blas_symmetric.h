// Level-3 BLAS whose result or operand is symmetric or Hermitian. Column-major, every argument by address; only the
// triangle that uplo names is read or written.
//
//   const int64_t n = 2, k = 1;
//   const double one = 1, a[] = {1, 2};
//   double c[] = {1, 0, 1, 1};
//   qor::qor_blas_ry4_xdsyrk("U", "N", &n, &k, &one, a, &n, &one, c, &n);  // C := alpha A A' + beta C = {2, 0, 3, 5}
#pragma once
#include "qor_types.h"

namespace qor {

#define QOR_RANK_K(name, T, S)                                                                                 \
  QOR_EXPORT void qor_blas_ry4_##name(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
      const S* alpha, const T* a, const int64_t* lda, const S* beta, T* c, const int64_t* ldc);
#define QOR_RANK_2K(name, T, S)                                                                                \
  QOR_EXPORT void qor_blas_ry4_##name(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
      const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const S* beta, T* c,     \
      const int64_t* ldc);
#define QOR_SYMMETRIC_PRODUCT(name, T)                                                                        \
  QOR_EXPORT void qor_blas_ry4_##name(const char* side, const char* uplo, const int64_t* m, const int64_t* n, \
      const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,    \
      const int64_t* ldc);
#define QOR_TRIANGLE_PRODUCT(name, T)                                                                                  \
  QOR_EXPORT void qor_blas_ry4_##name(const char* uplo, const char* transa, const char* transb, const int64_t* n,      \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, \
      T* c, const int64_t* ldc);

// syrk_pst and herk_pst update one diagonal block; syrk_4k a block of order 4.
#define QOR_SYMMETRIC(p, T)     \
  QOR_RANK_K(x##p##syrk, T, T)  \
  QOR_RANK_K(p##syrk_pst, T, T) \
  QOR_RANK_2K(x##p##syr2k, T, T) QOR_SYMMETRIC_PRODUCT(x##p##symm, T) QOR_TRIANGLE_PRODUCT(x##p##gemmt, T)
// clang-format off
QOR_FOR_ALL(QOR_SYMMETRIC)
QOR_RANK_K(ssyrk_4k, float, float) QOR_RANK_K(dsyrk_4k, double, double)
#define QOR_HERMITIAN(p, T, R) QOR_RANK_K(x##p##herk, T, R) QOR_RANK_K(p##herk_pst, T, R) QOR_RANK_2K(x##p##her2k, T, R) QOR_SYMMETRIC_PRODUCT(x##p##hemm, T)
QOR_HERMITIAN(c, cfloat, float) QOR_HERMITIAN(z, cdouble, double)
// clang-format on
#undef QOR_RANK_K
#undef QOR_RANK_2K
#undef QOR_SYMMETRIC_PRODUCT
#undef QOR_TRIANGLE_PRODUCT
#undef QOR_SYMMETRIC
#undef QOR_HERMITIAN

}  // namespace qor
