// Sparse handles in other formats, transposed or copied.
#include "qor_core_sparse.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace qor {

#define DECLINE(result, name, arguments) \
  result name arguments { return sparse_not_supported; }
FOR_SPARSE_LIST(QOR_SPARSE_FORMAT_SERVICES, DECLINE)

#define DEFINE(w, Int)                                                                        \
  int32_t qor_sparse_copy_sparse_matrix_##w(sparse_matrix_handle<Int>*) { return sparse_ok; } \
  int32_t qor_sparse_transposeMatrix_##w(sparse_matrix_handle<Int>*, int32_t) { return sparse_not_supported; }
FOR_INDEX_WIDTHS(DEFINE)

}  // namespace qor
