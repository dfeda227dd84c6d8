// The product of a sparse handle with a vector.
#include "qor_core_sparse.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace qor {

#define DEFINE(p, T, w, Int)                                                                 \
  int32_t qor_sparse_##p##_mv_##w(sparse_matrix_handle<Int>* matrix, int32_t operation,      \
      const sparse_matrix_descr* descr, scalar<T> alpha, const T* x, scalar<T> beta, T* y) { \
    return sparse_not_supported;                                                             \
  }
FOR_SPARSE(DEFINE)

}  // namespace qor
