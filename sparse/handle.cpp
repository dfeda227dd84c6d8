// Handles made, looked into and destroyed.
#include "handle.h"

#include "qor_sparse.h"

namespace qor {
namespace sparse {
namespace {

template<class T, class Int>
int32_t create_lines(sparse_matrix_handle<Int>** out, int32_t format, int32_t index_base, int32_t block_layout,
    Int rows, Int cols, std::type_identity_t<Int> block_size, Int* begin, Int* end, Int* index, T* values) {
  return make_lines<Int>(
      out, sparse_value_type<T>, format, index_base, block_layout, rows, cols, block_size, begin, end, index, values);
}
template<class T, class Int>
int32_t create_coo(sparse_matrix_handle<Int>** out, int32_t index_base, Int rows, Int cols, Int nnz, Int* row_index,
    Int* col_index, T* values) {
  return make_coo<Int>(out, sparse_value_type<T>, index_base, rows, cols, nnz, row_index, col_index, values);
}

template<class T, class Int>
int32_t export_lines(const sparse_matrix_handle<Int>* matrix, int32_t format, int32_t* index_base, Int* rows, Int* cols,
    Int** begin, Int** end, Int** index, T** values) {
  if (!matrix || !index_base || !rows || !cols || !begin || !end || !index || !values) return sparse_not_initialized;
  if (matrix->format != format) return sparse_invalid;
  if (!matrix->data) return sparse_internal;
  const auto& record = *matrix->lines();
  *index_base = int32_t(record.index_base), *rows = record.rows, *cols = record.cols;
  *begin = record.row_begin, *end = record.row_end, *index = record.col_index;
  *values = static_cast<T*>(record.values);
  return sparse_ok;
}
template<class T, class Int>
int32_t export_blocks(const sparse_matrix_handle<Int>* matrix, int32_t* index_base, int32_t* block_layout, Int* rows,
    Int* cols, Int* block_size, Int** begin, Int** end, Int** index, T** values) {
  if (!block_layout || !block_size) return sparse_not_initialized;
  const int32_t status = export_lines(matrix, sparse_bsr, index_base, rows, cols, begin, end, index, values);
  if (status != sparse_ok) return status;
  *block_layout = matrix->lines()->block_layout ? sparse_by_columns : sparse_by_rows;
  *block_size = matrix->lines()->block_size;
  return sparse_ok;
}

}  // namespace
}  // namespace sparse

#define DEFINE(result, name, algorithm, parameters, given) \
  result name parameters { return sparse::algorithm given; }
FOR_SPARSE_LIST(QOR_SPARSE_CREATION, DEFINE)

#define DESTROY(w, Int) \
  int32_t qor_sparse_destroy_##w##_ry4(sparse_matrix_handle<Int>* matrix) { return sparse::destroy(matrix); }
FOR_INDEX_WIDTHS(DESTROY)

}  // namespace qor
