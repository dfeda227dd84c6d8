// Sparse matrices behind handles: what the core calls once for each call of the application. All return a status
// (sparse_matrix.h). Arrays are recorded, not copied, unless said otherwise.
//
//   int64_t row_begin[] = {0, 2, 3}, columns[] = {0, 1, 1};  // (1 2) above (0 3)
//   double values[] = {1, 2, 3};
//   qor::sparse_matrix_handle<int64_t>* matrix;
//   qor::qor_sparse_d_create_csr_i8_ry4(&matrix, 0, 2, 2, row_begin, row_begin + 1, columns, values);
//   const qor::sparse_matrix_descr general{qor::sparse_general};
//   qor::qor_sparse_set_mv_hint_i8_ry4(matrix, qor::sparse_plain, &general, 1000);  // before many products: those of
//   qor::qor_sparse_optimize_i8_ry4(matrix);  // qor_core_sparse.h take less time from now on, half with short rows
//   qor::qor_sparse_d_set_value_i8_ry4(matrix, 0, 1, 5);  // a(0, 1) := 5, in the caller's array; then optimize again
//   qor::qor_sparse_destroy_i8_ry4(matrix);
#pragma once
#include "sparse_matrix.h"

// clang-format off
// A matrix has a row and a column at least, and in coordinates (coo) an entry.
#define QOR_SPARSE_CREATION(KERNEL, p, T, w, Int)                                                                     \
  KERNEL(int32_t, p, create_coo, w,                                                                                   \
      (sparse_matrix_handle<Int>** out, int32_t index_base, Int rows, Int cols, Int nnz,                              \
       Int* row_index, Int* col_index, T* values))                                                                    \
  KERNEL(int32_t, p, create_csr, w,                                                                                   \
      (sparse_matrix_handle<Int>** out, int32_t index_base, Int rows, Int cols,                                       \
       Int* row_begin, Int* row_end, Int* col_index, T* values))                                                      \
  KERNEL(int32_t, p, create_csc, w,                                                                                   \
      (sparse_matrix_handle<Int>** out, int32_t index_base, Int rows, Int cols,                                       \
       Int* col_begin, Int* col_end, Int* row_index, T* values))                                                      \
  KERNEL(int32_t, p, create_bsr, w,                                                                                   \
      (sparse_matrix_handle<Int>** out, int32_t index_base, int32_t block_layout, Int rows, Int cols, Int block_size, \
       Int* row_begin, Int* row_end, Int* col_index, T* values))                                                      \
  /* the record's own arrays */                                                                                       \
  KERNEL(int32_t, p, export_csr, w,                                                                                   \
      (const sparse_matrix_handle<Int>* matrix, int32_t* index_base, Int* rows, Int* cols,                            \
       Int** row_begin, Int** row_end, Int** col_index, T** values))                                                  \
  KERNEL(int32_t, p, export_csc, w,                                                                                   \
      (const sparse_matrix_handle<Int>* matrix, int32_t* index_base, Int* rows, Int* cols,                            \
       Int** col_begin, Int** col_end, Int** row_index, T** values))                                                  \
  KERNEL(int32_t, p, export_bsr, w,                                                                                   \
      (const sparse_matrix_handle<Int>* matrix, int32_t* index_base, int32_t* block_layout, Int* rows, Int* cols,     \
       Int* block_size, Int** row_begin, Int** row_end, Int** col_index, T** values))

// One stored value, or all: the latter take the place of the caller's array, and stand as they stood there. What was
// prepared for the old ones is gone then, and the hints for it with all of them.
#define QOR_SPARSE_NEW_VALUES(KERNEL, p, T, w, Int)                                                \
  KERNEL(int32_t, p, set_value, w, (sparse_matrix_handle<Int>* matrix, Int row, Int col, T value)) \
  KERNEL(int32_t, p, update_values, w,                                                             \
      (sparse_matrix_handle<Int>* matrix, Int count, const Int* row_index, const Int* col_index, T* values))

// Hints announce operations; optimize prepares the matrix for those that are new.
#define QOR_SPARSE_HINT(Int) \
  (sparse_matrix_handle<Int>* matrix, int32_t operation, const sparse_matrix_descr* descr, Int expected_calls)
#define QOR_SPARSE_DENSE_HINT(Int)                                                                               \
  (sparse_matrix_handle<Int>* matrix, int32_t operation, const sparse_matrix_descr* descr, int32_t dense_layout, \
   Int dense_width, Int expected_calls)
#define QOR_SPARSE_HINTS(KERNEL, w, Int)                                                          \
  KERNEL(int32_t, set_mv_hint, w, QOR_SPARSE_HINT(Int))                                           \
  KERNEL(int32_t, set_dotmv_hint, w, QOR_SPARSE_HINT(Int))                                        \
  KERNEL(int32_t, set_sv_hint, w, QOR_SPARSE_HINT(Int))                                           \
  KERNEL(int32_t, set_symgs_hint, w, QOR_SPARSE_HINT(Int))                                        \
  KERNEL(int32_t, set_lu_smoother_hint, w, QOR_SPARSE_HINT(Int))                                  \
  KERNEL(int32_t, set_mm_hint, w, QOR_SPARSE_DENSE_HINT(Int))                                     \
  KERNEL(int32_t, set_sm_hint, w, QOR_SPARSE_DENSE_HINT(Int))                                     \
  KERNEL(int32_t, set_qr_hint, w, (sparse_matrix_handle<Int>* matrix, int32_t hint))              \
  KERNEL(int32_t, optimize, w, (sparse_matrix_handle<Int>* matrix))                               \
  KERNEL(int32_t, set_memory_hint, w, (sparse_matrix_handle<Int>* matrix, int32_t hint))          \
  KERNEL(int32_t, get_error_info, w, (const sparse_matrix_handle<Int>* matrix, const void* info)) \
  KERNEL(int32_t, set_verbose_mode, w, (int32_t))                                                 \
  /* 128 settings of the eigensolver */                                                           \
  KERNEL(int32_t, ee_init, w, (Int* settings))

// Deep copies: of the matrix as it is, or of op(A) in another format.
#define QOR_SPARSE_COPIES(KERNEL, w, Int)                                                                           \
  KERNEL(int32_t, copy, w,                                                                                          \
      (const sparse_matrix_handle<Int>* source, const sparse_matrix_descr* descr, sparse_matrix_handle<Int>** out)) \
  KERNEL(int32_t, convert_csr, w,                                                                                   \
      (sparse_matrix_handle<Int>* source, int32_t operation, sparse_matrix_handle<Int>** out))                      \
  KERNEL(int32_t, convert_bsr, w,                                                                                   \
      (sparse_matrix_handle<Int>* source, Int block_size, int32_t layout, int32_t operation,                        \
       sparse_matrix_handle<Int>** out))
#define QOR_SPARSE_DESTRUCTION(KERNEL, w, Int) KERNEL(int32_t, destroy, w, (sparse_matrix_handle<Int>* matrix))
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_CREATION, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_NEW_VALUES, QOR_SPARSE_DECLARE)
#define QOR_DECLARE(w, Int)                             \
  QOR_SPARSE_HINTS(QOR_SPARSE_DECLARE_ROUTINE, w, Int)  \
  QOR_SPARSE_COPIES(QOR_SPARSE_DECLARE_ROUTINE, w, Int) \
  QOR_SPARSE_DESTRUCTION(QOR_SPARSE_DECLARE_ROUTINE, w, Int)
QOR_FOR_INDEX_WIDTHS(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
