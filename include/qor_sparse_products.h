// Products and sums of sparse matrices: what the application calls with handles, and the kernels with which the core
// forms some rows of a result each.
//
//   int64_t begin[] = {0, 2, 3}, columns[] = {0, 1, 1};  // A: (1 2) above (0 3)
//   double values[] = {1, 2, 3}, square[4];
//   qor::sparse_matrix_handle<int64_t>*a, *c;
//   qor::qor_sparse_d_create_csr_i8_ry4(&a, 0, 2, 2, begin, begin + 1, columns, values);
//   qor::qor_sparse_spmm_i8_ry4(qor::sparse_plain, a, a, &c);  // C := op(A) A, in a handle of its own
//   qor::qor_sparse_d_spmmd_i8_ry4(qor::sparse_plain, a, a, qor::sparse_by_rows, square, 2);  // dense: {1, 8, 0, 9}
//   qor::qor_sparse_destroy_i8_ry4(c), qor::qor_sparse_destroy_i8_ry4(a);
//
// Products leave transposed operands and conjugated values with their handles. So products, solves and whatever else
// uses one of these handles must not run at the same time.
#pragma once
#include "qor_sparse.h"

// clang-format off
// C := A B; stages are those of sparse_matrix.h. The first stage makes C, the second one completes it: it refuses what
// other operands have begun. Columns that a row of B repeats can stay apart in C.
#define QOR_SPARSE_HANDLE_PRODUCTS(KERNEL, w, Int)                                                                    \
  KERNEL(int32_t, spmm, w,                                                                                            \
      (int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>* b, sparse_matrix_handle<Int>** c)) \
  KERNEL(int32_t, sp2m, w,                                                                                            \
      (int32_t a_operation, const sparse_matrix_descr* a_descr, sparse_matrix_handle<Int>* a,                         \
       int32_t b_operation, const sparse_matrix_descr* b_descr, sparse_matrix_handle<Int>* b,                         \
       int32_t stage, sparse_matrix_handle<Int>** c))                                                                 \
  /* upper triangles of op(A) B op(A)' and op(A) op(A)' */                                                            \
  KERNEL(int32_t, sypr, w,                                                                                            \
      (int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>* b,                                 \
       const sparse_matrix_descr* b_descr, sparse_matrix_handle<Int>** c, int32_t stage))                             \
  KERNEL(int32_t, syrk, w, (int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>** c))
// Dense C := op(A) B.
#define QOR_SPARSE_HANDLES_INTO_DENSE(KERNEL, p, T, w, Int) \
  KERNEL(int32_t, p, spmmd, w,                              \
      (int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>* b, int32_t layout, T* c, Int ldc))

// Kernels that count (struct) leave their counts at row + 1. The core turns them into row starts; then one kernel fills
// the rows, or one writes the columns (pattern) and another the values.
//
// C := A B. Stored numbers are used as they are: arrays that numbers from 1 address are given one element earlier.
#define QOR_SPARSE_FILL_PRODUCT(T, Int)                                                                          \
  (Int, Int from_zero, Int start, Int end, Int* marker, const Int* a_begin, const Int* a_end, const T* a_values, \
   const Int* a_columns, const Int* b_begin, const Int* b_end, const Int* b_columns, const T* b_values,          \
   Int b_base, Int c_base, const Int* c_begin, T* c_values, Int* c_columns)
#define QOR_SPARSE_ROW_PRODUCTS(KERNEL, p, T, w, Int)                                                         \
  KERNEL(void, p, csr__g_n_spmm_notr_row_struct, w,                                                           \
      (Int start, Int end, Int* marker, const Int* a_begin, const Int* a_end, const T*, const Int* a_columns, \
       const Int* b_begin, const Int* b_end, const Int* b_columns, Int* counts))                              \
  KERNEL(void, p, csr__g_n_spmm_notr_row, w, QOR_SPARSE_FILL_PRODUCT(T, Int))                                 \
  KERNEL(void, p, csr__g_n_spmm_notr_row_pattern, w, QOR_SPARSE_FILL_PRODUCT(T, Int))                         \
  KERNEL(void, p, csr__g_n_spmm_notr_row_values, w, QOR_SPARSE_FILL_PRODUCT(T, Int))

// The upper triangle of A B T, where T is A' with sorted rows. Each row of T has a cursor. syprd: dense, with a dense
// B, by rows (c) or by columns (f).
#define QOR_SPARSE_FILL_TRIPLE(T, Int)                                                                \
  (Int* marker, Int* between_columns, T* between_values, Int* cursor, Int start, Int end, Int,        \
   QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, b), QOR_SPARSE_ROWS(T, Int, Int, t), \
   Int c_base, T* c_values, Int* c_columns, const Int* c_begin)
#define QOR_SPARSE_DENSE_TRIPLE(T, Int)                                                    \
  (Int start, Int end, Int n, Int m, QOR_SPARSE_ROWS(T, Int, Int, a), const T* b, Int ldb, \
   scalar<T> alpha, scalar<T> beta, T* c, Int ldc, T* work)
#define QOR_SPARSE_TRIPLE_PRODUCTS(KERNEL, p, T, w, Int)                                                  \
  KERNEL(void, p, csr__g_n_sypr_notr_row_struct, w,                                                       \
      (Int* marker, Int* between, Int* cursor, Int start, Int end, QOR_SPARSE_ROWS(T, Int, Int, a),       \
       QOR_SPARSE_ROWS(T, Int, Int, b), QOR_SPARSE_ROWS(T, Int, Int, t), Int* counts, int64_t* products)) \
  KERNEL(void, p, csr__g_n_sypr_notr_row, w, QOR_SPARSE_FILL_TRIPLE(T, Int))                              \
  KERNEL(void, p, csr__g_n_sypr_notr_row_pattern, w, QOR_SPARSE_FILL_TRIPLE(T, Int))                      \
  KERNEL(void, p, csr__g_n_sypr_notr_row_values, w, QOR_SPARSE_FILL_TRIPLE(T, Int))                       \
  KERNEL(void, p, csr__g_n_syprd_c_ker, w, QOR_SPARSE_DENSE_TRIPLE(T, Int))                               \
  KERNEL(void, p, csr__g_n_syprd_f_ker, w, QOR_SPARSE_DENSE_TRIPLE(T, Int))

// The upper triangle of A T. syrkd: dense, by rows (c) or by columns (f); g_t: of A' A, from A alone.
#define QOR_SPARSE_RANK_K(T, Int) \
  Int start, Int end, Int n, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, t), Int *cursor
#define QOR_SPARSE_RANK_K_PRODUCTS(KERNEL, p, T, w, Int)                                                               \
  KERNEL(void, p, csr__g_n_syrk_notr_struct, w,                                                                        \
      (Int* marker, Int* cursor, Int start, Int end, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, t), \
       Int* counts, int64_t* products))                                                                                \
  KERNEL(void, p, csr__g_n_syrk_notr_row, w,                                                                           \
      (Int* marker, Int* cursor, Int start, Int end, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, t), \
       Int c_base, T* c_values, Int* c_columns, const Int* c_begin))                                                   \
  KERNEL(void, p, csr__g_n_syrkd_c_ker, w, (QOR_SPARSE_RANK_K(T, Int), scalar<T> beta, T* c, Int ldc))                 \
  KERNEL(void, p, csr__g_n_syrkd_f_ker, w, (QOR_SPARSE_RANK_K(T, Int), scalar<T> beta, T* c, Int ldc))                 \
  KERNEL(void, p, csr__g_n_syrkd_alf_c_ker, w,                                                                         \
      (QOR_SPARSE_RANK_K(T, Int), scalar<T> alpha, scalar<T> beta, T* c, Int ldc))                                     \
  KERNEL(void, p, csr__g_n_syrkd_alf_f_ker, w,                                                                         \
      (QOR_SPARSE_RANK_K(T, Int), scalar<T> alpha, scalar<T> beta, T* c, Int ldc))                                     \
  KERNEL(void, p, csr__g_t_syrkd_c_ker, w,                                                                             \
      (Int start, Int end, Int n, QOR_SPARSE_ROWS(T, Int, Int, a), scalar<T> beta, T* c, Int ldc))                     \
  KERNEL(void, p, csr__g_t_syrkd_f_ker, w,                                                                             \
      (Int start, Int end, Int n, QOR_SPARSE_ROWS(T, Int, Int, a), scalar<T> beta, T* c, Int ldc))                     \
  KERNEL(void, p, csr__g_t_syrkd_alf_c_ker, w,                                                                         \
      (Int start, Int end, Int n, QOR_SPARSE_ROWS(T, Int, Int, a), scalar<T> alpha, scalar<T> beta, T* c, Int ldc))    \
  KERNEL(void, p, csr__g_t_syrkd_alf_f_ker, w,                                                                         \
      (Int start, Int end, Int n, QOR_SPARSE_ROWS(T, Int, Int, a), scalar<T> alpha, scalar<T> beta, T* c, Int ldc))

// One row of C := alpha A + B, of values or of blocks; the arrays begin with the row's first entry. The second number
// lies above all columns: nothing needs it.
#define QOR_SPARSE_ADDENDS(T, Int)                                                                       \
  Int block_size, Int, Int a_base, Int b_base, Int c_base, Int a_layout, Int b_layout, Int c_layout,     \
      const Int *a_begin, const Int *a_end, const Int *a_columns, const T *a_values, const Int *b_begin, \
      const Int *b_end, const Int *b_columns, const T *b_values, Int *c_columns, T *c_values, scalar<T> alpha
#define QOR_SPARSE_SUMS(KERNEL, p, T, w, Int)                      \
  KERNEL(void, p, add_sorted_ker, w, (QOR_SPARSE_ADDENDS(T, Int))) \
  KERNEL(void, p, add_unsorted_ker, w, (QOR_SPARSE_ADDENDS(T, Int), Int* marker))
// clang-format on

namespace qor {

QOR_SPARSE_HANDLE_PRODUCTS(QOR_SPARSE_DECLARE_ROUTINE, i4, int32_t)
QOR_SPARSE_HANDLE_PRODUCTS(QOR_SPARSE_DECLARE_ROUTINE, i8, int64_t)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_HANDLES_INTO_DENSE, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_ROW_PRODUCTS, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_TRIPLE_PRODUCTS, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_RANK_K_PRODUCTS, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_SUMS, QOR_SPARSE_DECLARE)

}  // namespace qor
