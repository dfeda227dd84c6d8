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

#define RANK_K(name, T, S)                                                                                     \
  QOR_EXPORT void qor_blas_ry4_##name(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
      const S* alpha, const T* a, const int64_t* lda, const S* beta, T* c, const int64_t* ldc);
#define RANK_2K(name, T, S)                                                                                    \
  QOR_EXPORT void qor_blas_ry4_##name(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
      const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const S* beta, T* c,     \
      const int64_t* ldc);
#define SYMMETRIC_PRODUCT(name, T)                                                                            \
  QOR_EXPORT void qor_blas_ry4_##name(const char* side, const char* uplo, const int64_t* m, const int64_t* n, \
      const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,    \
      const int64_t* ldc);
#define TRIANGLE_PRODUCT(name, T)                                                                                      \
  QOR_EXPORT void qor_blas_ry4_##name(const char* uplo, const char* transa, const char* transb, const int64_t* n,      \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, \
      T* c, const int64_t* ldc);

// syrk_pst and herk_pst update one diagonal block; syrk_4k a block of order 4.
#define SYMMETRIC(p, T)     \
  RANK_K(x##p##syrk, T, T)  \
  RANK_K(p##syrk_pst, T, T) \
  RANK_2K(x##p##syr2k, T, T) SYMMETRIC_PRODUCT(x##p##symm, T) TRIANGLE_PRODUCT(x##p##gemmt, T)
// clang-format off
FOR_ALL(SYMMETRIC)
RANK_K(ssyrk_4k, float, float) RANK_K(dsyrk_4k, double, double)
#define HERMITIAN(p, T, R) RANK_K(x##p##herk, T, R) RANK_K(p##herk_pst, T, R) RANK_2K(x##p##her2k, T, R) SYMMETRIC_PRODUCT(x##p##hemm, T)
HERMITIAN(c, cfloat, float) HERMITIAN(z, cdouble, double)
// clang-format on
#undef RANK_K
#undef RANK_2K
#undef SYMMETRIC_PRODUCT
#undef TRIANGLE_PRODUCT
#undef SYMMETRIC
#undef HERMITIAN

}  // namespace qor
