// The public matrix-vector entries that kernels call back. They stay on the calling thread: their callers pass
// blocks that are done before another thread would start.
#include "kernels.h"
#include "qor_blas_level2.h"
#include "qor_core_blas.h"

namespace qor {

#define GEMV(p, T)                                                                                                                  \
  void qor_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a, const int64_t* lda,    \
                          const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy, int64_t) {                     \
    KERNEL(qor_blas_ry4_x##p##gemv)(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);                                            \
  }
FOR_ALL(GEMV)

}  // namespace qor
