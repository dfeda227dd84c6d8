// The public matrix products that kernels call back: the kernels of the same name.
#include "kernels.h"
#include "qor_blas_gemm.h"
#include "qor_core_blas.h"

namespace qor {

#define GEMM(p, T)                                                                                 \
  QOR_EXPORT void qor_blas_##p##gemm(QOR_GEMM_ARGUMENTS(T)) {                                      \
    KERNEL(qor_blas_ry4_x##p##gemm)(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); \
  }
QOR_FOR_ALL(GEMM)

}  // namespace qor
