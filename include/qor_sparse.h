// Sparse matrices behind handles: what the core calls once for each call of the application. All return a status
// (sparse_matrix.h). Arrays are recorded, not copied, unless said otherwise.
//
//   int64_t row_begin[] = {0, 2, 3}, columns[] = {0, 1, 1};  // (1 2) above (0 3)
//   double values[] = {1, 2, 3};
//   qor::sparse_matrix_handle<int64_t>* matrix;
//   qor::qor_sparse_d_create_csr_i8_ry4(&matrix, 0, 2, 2, row_begin, row_begin + 1, columns, values);
//   qor::qor_sparse_d_set_value_i8_ry4(matrix, 0, 1, 5);  // a(0, 1) := 5, in the caller's array
//   qor::qor_sparse_destroy_i8_ry4(matrix);
#pragma once
#include "sparse_matrix.h"

// KERNEL(result, exported name, algorithm, (parameters), (what the algorithm is given))
// clang-format off
#define QOR_SPARSE_CREATION(KERNEL, p, T, w, Int)                                                                         \
  KERNEL(int32_t, qor_sparse_##p##_create_coo_##w##_ry4, create_coo, (sparse_matrix_handle<Int>** out,                    \
      int32_t index_base, Int rows, Int cols, Int nnz, Int* row_index, Int* col_index, T* values),                        \
      (out, index_base, rows, cols, nnz, row_index, col_index, values))                                                   \
  KERNEL(int32_t, qor_sparse_##p##_create_csr_##w##_ry4, create_lines, (sparse_matrix_handle<Int>** out,                  \
      int32_t index_base, Int rows, Int cols, Int* row_begin, Int* row_end, Int* col_index, T* values),                   \
      (out, sparse_csr, index_base, sparse_by_rows, rows, cols, 1, row_begin, row_end, col_index, values))                \
  KERNEL(int32_t, qor_sparse_##p##_create_csc_##w##_ry4, create_lines, (sparse_matrix_handle<Int>** out,                  \
      int32_t index_base, Int rows, Int cols, Int* col_begin, Int* col_end, Int* row_index, T* values),                   \
      (out, sparse_csc, index_base, sparse_by_rows, rows, cols, 1, col_begin, col_end, row_index, values))                \
  KERNEL(int32_t, qor_sparse_##p##_create_bsr_##w##_ry4, create_lines, (sparse_matrix_handle<Int>** out,                  \
      int32_t index_base, int32_t block_layout, Int rows, Int cols, Int block_size,                                       \
      Int* row_begin, Int* row_end, Int* col_index, T* values),                                                           \
      (out, sparse_bsr, index_base, block_layout, rows, cols, block_size, row_begin, row_end, col_index, values))         \
  /* the record's own arrays */                                                                                           \
  KERNEL(int32_t, qor_sparse_##p##_export_csr_##w##_ry4, export_lines, (const sparse_matrix_handle<Int>* matrix,          \
      int32_t* index_base, Int* rows, Int* cols, Int** row_begin, Int** row_end, Int** col_index, T** values),            \
      (matrix, sparse_csr, index_base, rows, cols, row_begin, row_end, col_index, values))                                \
  KERNEL(int32_t, qor_sparse_##p##_export_csc_##w##_ry4, export_lines, (const sparse_matrix_handle<Int>* matrix,          \
      int32_t* index_base, Int* rows, Int* cols, Int** col_begin, Int** col_end, Int** row_index, T** values),            \
      (matrix, sparse_csc, index_base, rows, cols, col_begin, col_end, row_index, values))                                \
  KERNEL(int32_t, qor_sparse_##p##_export_bsr_##w##_ry4, export_blocks, (const sparse_matrix_handle<Int>* matrix,         \
      int32_t* index_base, int32_t* block_layout, Int* rows, Int* cols, Int* block_size,                                  \
      Int** row_begin, Int** row_end, Int** col_index, T** values),                                                       \
      (matrix, index_base, block_layout, rows, cols, block_size, row_begin, row_end, col_index, values))
// One stored value, or all: the latter take the place of the caller's array.
#define QOR_SPARSE_NEW_VALUES(KERNEL, p, T, w, Int)                                                                       \
  KERNEL(int32_t, qor_sparse_##p##_set_value_##w##_ry4, set_value,                                                        \
      (sparse_matrix_handle<Int>* matrix, Int row, Int col, T value), (matrix, row, col, value))                          \
  KERNEL(int32_t, qor_sparse_##p##_update_values_##w##_ry4, update_values, (sparse_matrix_handle<Int>* matrix,            \
      Int count, const Int* row_index, const Int* col_index, T* values), (matrix, count, row_index, col_index, values))

// Hints announce operations; optimize prepares the matrix for those that are new.
#define QOR_SPARSE_HINT(KERNEL, op, w, Int)                                                                               \
  KERNEL(int32_t, qor_sparse_set_##op##_hint_##w##_ry4, set_hint, (sparse_matrix_handle<Int>* matrix,                     \
      int32_t operation, const sparse_matrix_descr* descr, Int expected_calls),                                           \
      (hinted::op, matrix, operation, descr, expected_calls))
#define QOR_SPARSE_DENSE_HINT(KERNEL, op, w, Int)                                                                         \
  KERNEL(int32_t, qor_sparse_set_##op##_hint_##w##_ry4, set_hint, (sparse_matrix_handle<Int>* matrix, int32_t operation,  \
      const sparse_matrix_descr* descr, int32_t dense_layout, Int dense_width, Int expected_calls),                       \
      (hinted::op, matrix, operation, descr, expected_calls, dense_layout, dense_width))
#define QOR_SPARSE_HINTS(KERNEL, w, Int)                                                                                  \
  QOR_SPARSE_HINT(KERNEL, mv, w, Int)                                                                                     \
  QOR_SPARSE_HINT(KERNEL, dotmv, w, Int)                                                                                  \
  QOR_SPARSE_HINT(KERNEL, sv, w, Int)                                                                                     \
  QOR_SPARSE_HINT(KERNEL, symgs, w, Int)                                                                                  \
  QOR_SPARSE_HINT(KERNEL, lu_smoother, w, Int)                                                                            \
  QOR_SPARSE_DENSE_HINT(KERNEL, mm, w, Int)                                                                               \
  QOR_SPARSE_DENSE_HINT(KERNEL, sm, w, Int)                                                                               \
  KERNEL(int32_t, qor_sparse_set_qr_hint_##w##_ry4, set_qr_hint,                                                          \
      (sparse_matrix_handle<Int>* matrix, int32_t hint), (matrix, hint))                                                  \
  KERNEL(int32_t, qor_sparse_optimize_##w##_ry4, optimize, (sparse_matrix_handle<Int>* matrix), (matrix))                 \
  KERNEL(int32_t, qor_sparse_set_memory_hint_##w##_ry4, set_memory_hint,                                                  \
      (sparse_matrix_handle<Int>* matrix, int32_t hint), (matrix, hint))                                                  \
  KERNEL(int32_t, qor_sparse_get_error_info_##w##_ry4, error_info,                                                        \
      (const sparse_matrix_handle<Int>* matrix, const void* info), (matrix, info))                                        \
  KERNEL(int32_t, qor_sparse_set_verbose_mode_##w##_ry4, verbose_mode, (int32_t), ())                                     \
  /* 128 settings of the eigensolver */                                                                                   \
  KERNEL(int32_t, qor_sparse_ee_init_##w##_ry4, initialize_eigensolver, (Int* settings), (settings))

// Deep copies: of the matrix as it is, or of op(A) in another format.
#define QOR_SPARSE_COPIES(KERNEL, w, Int)                                                                                 \
  KERNEL(int32_t, qor_sparse_copy_##w##_ry4, copy, (const sparse_matrix_handle<Int>* source,                              \
      const sparse_matrix_descr* descr, sparse_matrix_handle<Int>** out), (source, descr, out))                          \
  KERNEL(int32_t, qor_sparse_convert_csr_##w##_ry4, convert_csr, (sparse_matrix_handle<Int>* source,                      \
      int32_t operation, sparse_matrix_handle<Int>** out), (source, operation, out))                                      \
  KERNEL(int32_t, qor_sparse_convert_bsr_##w##_ry4, convert_bsr, (sparse_matrix_handle<Int>* source, Int block_size,      \
      int32_t layout, int32_t operation, sparse_matrix_handle<Int>** out), (source, block_size, layout, operation, out))
// clang-format on

namespace qor {

#define DECLARE(result, name, algorithm, parameters, given) QOR_EXPORT result name parameters;
FOR_SPARSE_LIST(QOR_SPARSE_CREATION, DECLARE)
FOR_SPARSE_LIST(QOR_SPARSE_NEW_VALUES, DECLARE)
#define DECLARE_ALL(w, Int)                                                           \
  QOR_EXPORT int32_t qor_sparse_destroy_##w##_ry4(sparse_matrix_handle<Int>* matrix); \
  QOR_SPARSE_COPIES(DECLARE, w, Int) QOR_SPARSE_HINTS(DECLARE, w, Int)
FOR_INDEX_WIDTHS(DECLARE_ALL)
#undef DECLARE_ALL
#undef DECLARE

}  // namespace qor
