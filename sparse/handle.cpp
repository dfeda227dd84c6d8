// Handles made, looked into and destroyed.
#include "handle.h"

#include "exports.h"
#include "qor_gemm_objects.h"
#include "qor_sparse.h"

namespace qor {
namespace sparse {

// Makes handles over the caller's arrays, gives those arrays out again and destroys handles. The
// typed create functions reduce T to a value type code and an untyped pointer for make_lines and
// make_coo, and the exports cast back to T. The function below serves release_slot, which calls it
// for slots that hold a gemm object.
void destroy_product(void* gemm_object) { qor_blas_ry4_qor_jit_destroy(gemm_object); }

namespace {

// type_identity_t keeps block_size out of the deduction of Int: the literal 1 that the CSR and CSC
// names pass is an int and would clash with int64_t from the other arguments.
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
  // Compared before lines() is used, because a coordinate handle holds another kind of record.
  if (matrix->format != format) return sparse_invalid;
  // A handle has no record when make_lines ran out of memory after the handle itself was made.
  if (!matrix->data) return sparse_internal;
  // Nothing is copied: the caller gets the very pointers that the record holds, so they last no
  // longer than its arrays do.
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
  // From here on the matrix and its record are known to exist. The layout is kept as a flag, so
  // one of two codes comes back.
  if (status != sparse_ok) return status;
  *block_layout = matrix->lines()->block_layout ? sparse_by_columns : sparse_by_rows;
  *block_size = matrix->lines()->block_size;
  return sparse_ok;
}

}  // namespace
}  // namespace sparse

#define CALL_create_coo create_coo(out, index_base, rows, cols, nnz, row_index, col_index, values)
#define CALL_create_csr \
  create_lines(out, sparse_csr, index_base, sparse_by_rows, rows, cols, 1, row_begin, row_end, col_index, values)
// Columns take the place of rows in the same record: col_begin lands in row_begin and row_index in
// col_index, while rows and cols aren't swapped.
#define CALL_create_csc \
  create_lines(out, sparse_csc, index_base, sparse_by_rows, rows, cols, 1, col_begin, col_end, row_index, values)
#define CALL_create_bsr \
  create_lines(out, sparse_bsr, index_base, block_layout, rows, cols, block_size, row_begin, row_end, col_index, values)
#define CALL_export_csr export_lines(matrix, sparse_csr, index_base, rows, cols, row_begin, row_end, col_index, values)
#define CALL_export_csc export_lines(matrix, sparse_csc, index_base, rows, cols, col_begin, col_end, row_index, values)
#define CALL_export_bsr \
  export_blocks(matrix, index_base, block_layout, rows, cols, block_size, row_begin, row_end, col_index, values)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_CREATION, DEFINE)
#define CALL_destroy destroy(matrix)
QOR_SPARSE_DESTRUCTION(DEFINE_ROUTINE, i4, int32_t)
QOR_SPARSE_DESTRUCTION(DEFINE_ROUTINE, i8, int64_t)

}  // namespace qor
