// Products and sums of sparse matrices: what the application calls with handles, and the kernels with which the core
// forms some rows of a result each.
//
//   // C := op(A) B, with handles as qor_sparse.h makes them; C is made here
//   qor::sparse_matrix_handle<int64_t>* c;
//   qor::qor_sparse_spmm_i8_ry4(qor::sparse_plain, a, b, &c);
#pragma once
#include "sparse_matrix.h"

// KERNEL(result, exported name, algorithm, (parameters), (what the algorithm is given)). Kernels that count leave
// their counts at row + 1. The core turns them into row starts; then one kernel fills the rows, or one writes the
// columns and another the values.
// clang-format off
#define QOR_SPARSE_STORED(T, Int, x) stored_rows<T, Int>{x##_base, x##_values, x##_columns, x##_begin, x##_end}

// C := A B. Stored numbers are used as they are: arrays that numbers from 1 address are given one element earlier.
#define QOR_SPARSE_FILL_PRODUCT(KERNEL, kind, what, p, T, w, Int)                                                          \
  KERNEL(void, qor_sparse_##p##_csr__g_n_spmm_notr_row##kind##w##_ry4, multiply_value_rows<what>,                          \
      (Int, Int from_zero, Int start, Int end, Int* marker, const Int* a_begin, const Int* a_end,                          \
       const T* a_values, const Int* a_columns, const Int* b_begin, const Int* b_end, const Int* b_columns,                \
       const T* b_values, Int b_base, Int c_base, const Int* c_begin, T* c_values, Int* c_columns),                        \
      (from_zero != 0, start, end, marker, stored_rows<T, Int>{0, a_values, a_columns, a_begin, a_end},                    \
       stored_rows<T, Int>{0, b_values, b_columns, b_begin, b_end}, int64_t(c_base) - b_base, c_begin, c_values, c_columns))
#define QOR_SPARSE_ROW_PRODUCTS(KERNEL, p, T, w, Int)                                                                      \
  KERNEL(void, qor_sparse_##p##_csr__g_n_spmm_notr_row_struct_##w##_ry4, count_rows,                                       \
      (Int start, Int end, Int* marker, const Int* a_begin, const Int* a_end, const T*, const Int* a_columns,              \
       const Int* b_begin, const Int* b_end, const Int* b_columns, Int* counts),                                           \
      (start, end, marker, stored_rows<char, Int>{0, nullptr, a_columns, a_begin, a_end},                                  \
       stored_rows<char, Int>{0, nullptr, b_columns, b_begin, b_end}, counts))                                             \
  QOR_SPARSE_FILL_PRODUCT(KERNEL, _, filling::all, p, T, w, Int)                                                           \
  QOR_SPARSE_FILL_PRODUCT(KERNEL, _pattern_, filling::columns, p, T, w, Int)                                               \
  QOR_SPARSE_FILL_PRODUCT(KERNEL, _values_, filling::values, p, T, w, Int)

// The upper triangle of A B T, where T is A' with sorted rows. Each row of T has a cursor.
#define QOR_SPARSE_FILL_TRIPLE(KERNEL, kind, what, p, T, w, Int)                                                           \
  KERNEL(void, qor_sparse_##p##_csr__g_n_sypr_notr_row##kind##w##_ry4, triple_product_rows<what>,                          \
      (Int* marker, Int* between_columns, T* between_values, Int* cursor, Int start, Int end, Int,                         \
       QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, b), QOR_SPARSE_ROWS(T, Int, Int, t),                  \
       Int c_base, T* c_values, Int* c_columns, const Int* c_begin),                                                       \
      (start, end, marker, between_columns, between_values, cursor, QOR_SPARSE_STORED(T, Int, a),                          \
       QOR_SPARSE_STORED(T, Int, b), QOR_SPARSE_STORED(T, Int, t), c_base, c_values, c_columns, c_begin))
#define QOR_SPARSE_DENSE_TRIPLE(KERNEL, letter, by_rows, p, T, w, Int)                                                     \
  KERNEL(void, qor_sparse_##p##_csr__g_n_syprd_##letter##_ker_##w##_ry4, dense_triple_product,                             \
      (Int start, Int end, Int n, Int m, QOR_SPARSE_ROWS(T, Int, Int, a), const T* b, Int ldb,                             \
       scalar<T> alpha, scalar<T> beta, T* c, Int ldc, T* work),                                                           \
      (start, end, n, m, QOR_SPARSE_STORED(T, Int, a), dense_matrix<const T, by_rows>{b, ldb},                             \
       value_of<T>(alpha), value_of<T>(beta), dense_matrix<T, by_rows>{c, ldc}, work))
#define QOR_SPARSE_TRIPLE_PRODUCTS(KERNEL, p, T, w, Int)                                                                   \
  KERNEL(void, qor_sparse_##p##_csr__g_n_sypr_notr_row_struct_##w##_ry4, count_triple_product,                             \
      (Int* marker, Int* between, Int* cursor, Int start, Int end, QOR_SPARSE_ROWS(T, Int, Int, a),                        \
       QOR_SPARSE_ROWS(T, Int, Int, b), QOR_SPARSE_ROWS(T, Int, Int, t), Int* counts, int64_t* products),                  \
      (start, end, marker, between, cursor, QOR_SPARSE_STORED(T, Int, a), QOR_SPARSE_STORED(T, Int, b),                    \
       QOR_SPARSE_STORED(T, Int, t), counts, products))                                                                    \
  QOR_SPARSE_FILL_TRIPLE(KERNEL, _, filling::all, p, T, w, Int)                                                            \
  QOR_SPARSE_FILL_TRIPLE(KERNEL, _pattern_, filling::columns, p, T, w, Int)                                                \
  QOR_SPARSE_FILL_TRIPLE(KERNEL, _values_, filling::values, p, T, w, Int)                                                  \
  QOR_SPARSE_DENSE_TRIPLE(KERNEL, c, true, p, T, w, Int)                                                                   \
  QOR_SPARSE_DENSE_TRIPLE(KERNEL, f, false, p, T, w, Int)

// The upper triangle of A T; dense also of A' A, from A alone.
#define QOR_SPARSE_DENSE_RANK_K(KERNEL, letter, by_rows, p, T, w, Int)                                                     \
  KERNEL(void, qor_sparse_##p##_csr__g_n_syrkd_##letter##_ker_##w##_ry4, dense_rank_k<false>,                              \
      (Int start, Int end, Int n, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, t), Int* cursor,           \
       scalar<T> beta, T* c, Int ldc),                                                                                     \
      (start, end, n, QOR_SPARSE_STORED(T, Int, a), QOR_SPARSE_STORED(T, Int, t), cursor, T{}, value_of<T>(beta),          \
       dense_matrix<T, by_rows>{c, ldc}))                                                                                  \
  KERNEL(void, qor_sparse_##p##_csr__g_n_syrkd_alf_##letter##_ker_##w##_ry4, dense_rank_k<true>,                           \
      (Int start, Int end, Int n, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, t), Int* cursor,           \
       scalar<T> alpha, scalar<T> beta, T* c, Int ldc),                                                                    \
      (start, end, n, QOR_SPARSE_STORED(T, Int, a), QOR_SPARSE_STORED(T, Int, t), cursor, value_of<T>(alpha),              \
       value_of<T>(beta), dense_matrix<T, by_rows>{c, ldc}))                                                               \
  KERNEL(void, qor_sparse_##p##_csr__g_t_syrkd_##letter##_ker_##w##_ry4, dense_rank_k_transposed<false>,                   \
      (Int start, Int end, Int n, QOR_SPARSE_ROWS(T, Int, Int, a), scalar<T> beta, T* c, Int ldc),                         \
      (start, end, n, QOR_SPARSE_STORED(T, Int, a), T{}, value_of<T>(beta), dense_matrix<T, by_rows>{c, ldc}))             \
  KERNEL(void, qor_sparse_##p##_csr__g_t_syrkd_alf_##letter##_ker_##w##_ry4, dense_rank_k_transposed<true>,                \
      (Int start, Int end, Int n, QOR_SPARSE_ROWS(T, Int, Int, a), scalar<T> alpha, scalar<T> beta, T* c, Int ldc),        \
      (start, end, n, QOR_SPARSE_STORED(T, Int, a), value_of<T>(alpha), value_of<T>(beta),                                 \
       dense_matrix<T, by_rows>{c, ldc}))
#define QOR_SPARSE_RANK_K_PRODUCTS(KERNEL, p, T, w, Int)                                                                   \
  KERNEL(void, qor_sparse_##p##_csr__g_n_syrk_notr_struct_##w##_ry4, count_rank_k,                                         \
      (Int* marker, Int* cursor, Int start, Int end, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, t),     \
       Int* counts, int64_t* products),                                                                                    \
      (start, end, marker, cursor, QOR_SPARSE_STORED(T, Int, a), QOR_SPARSE_STORED(T, Int, t), counts, products))          \
  KERNEL(void, qor_sparse_##p##_csr__g_n_syrk_notr_row_##w##_ry4, rank_k_rows,                                             \
      (Int* marker, Int* cursor, Int start, Int end, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, t),     \
       Int c_base, T* c_values, Int* c_columns, const Int* c_begin),                                                       \
      (start, end, marker, cursor, QOR_SPARSE_STORED(T, Int, a), QOR_SPARSE_STORED(T, Int, t), c_base, c_values,           \
       c_columns, c_begin))                                                                                                \
  QOR_SPARSE_DENSE_RANK_K(KERNEL, c, true, p, T, w, Int)                                                                   \
  QOR_SPARSE_DENSE_RANK_K(KERNEL, f, false, p, T, w, Int)

// One row of C := alpha A + B, of values or of blocks; the arrays begin with the row's first entry. The second number lies above
// all columns: nothing needs it.
#define QOR_SPARSE_ADDENDS(T, Int)                                                                                         \
  Int block_size, Int, Int a_base, Int b_base, Int c_base, Int a_layout, Int b_layout, Int c_layout,                       \
  const Int *a_begin, const Int *a_end, const Int *a_columns, const T *a_values,                                           \
  const Int *b_begin, const Int *b_end, const Int *b_columns, const T *b_values,                                           \
  Int *c_columns, T *c_values, scalar<T> alpha
#define QOR_SPARSE_ADDEND(T, Int, x) row_of_blocks<T, Int>{x##_base, x##_layout, x##_begin, x##_end, x##_columns, x##_values}
#define QOR_SPARSE_SUMS(KERNEL, p, T, w, Int)                                                                              \
  KERNEL(void, qor_sparse_##p##_add_sorted_ker_##w##_ry4, add_sorted, (QOR_SPARSE_ADDENDS(T, Int)),                        \
      (block_size, QOR_SPARSE_ADDEND(T, Int, a), QOR_SPARSE_ADDEND(T, Int, b), c_base, c_layout, c_columns,          \
       c_values, value_of<T>(alpha)))                                                                                      \
  KERNEL(void, qor_sparse_##p##_add_unsorted_ker_##w##_ry4, add_unsorted, (QOR_SPARSE_ADDENDS(T, Int), Int* marker),       \
      (block_size, QOR_SPARSE_ADDEND(T, Int, a), QOR_SPARSE_ADDEND(T, Int, b), c_base, c_layout, c_columns,                \
       c_values, value_of<T>(alpha), marker))

#define QOR_SPARSE_PRODUCT_KERNELS(KERNEL, p, T, w, Int)                                                                   \
  QOR_SPARSE_ROW_PRODUCTS(KERNEL, p, T, w, Int)                                                                            \
  QOR_SPARSE_TRIPLE_PRODUCTS(KERNEL, p, T, w, Int)                                                                         \
  QOR_SPARSE_RANK_K_PRODUCTS(KERNEL, p, T, w, Int)                                                                         \
  QOR_SPARSE_SUMS(KERNEL, p, T, w, Int)

// Products of handles. Stages: 90 at once; 91 row starts, then 92 the rest; 93 structure, or 94 after 91.
#define QOR_SPARSE_HANDLE_PRODUCTS(KERNEL, w, Int)                                                                         \
  KERNEL(int32_t, qor_sparse_spmm_##w##_ry4, multiply, (int32_t operation, sparse_matrix_handle<Int>* a,                   \
      sparse_matrix_handle<Int>* b, sparse_matrix_handle<Int>** c), (operation, a, sparse_plain, b, 90, c))                \
  KERNEL(int32_t, qor_sparse_sp2m_##w##_ry4, multiply_described,                                                           \
      (int32_t a_operation, const sparse_matrix_descr* a_descr, sparse_matrix_handle<Int>* a,                              \
       int32_t b_operation, const sparse_matrix_descr* b_descr, sparse_matrix_handle<Int>* b,                              \
       int32_t stage, sparse_matrix_handle<Int>** c),                                                                      \
      (a_operation, a_descr, a, b_operation, b_descr, b, stage, c))                                                        \
  /* upper triangles of op(A) B op(A)' and op(A) op(A)' */                                                                 \
  KERNEL(int32_t, qor_sparse_sypr_##w##_ry4, triple_product,                                                               \
      (int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>* b,                                      \
       const sparse_matrix_descr* b_descr, sparse_matrix_handle<Int>** c, int32_t stage),                                  \
      (operation, a, b, b_descr, c, stage))                                                                                \
  KERNEL(int32_t, qor_sparse_syrk_##w##_ry4, rank_k_product,                                                               \
      (int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>** c), (operation, a, c))
// Dense C := op(A) B.
#define QOR_SPARSE_HANDLES_INTO_DENSE(KERNEL, p, T, w, Int)                                                                        \
  KERNEL(int32_t, qor_sparse_##p##_spmmd_##w##_ry4, multiply_into_dense,                                                   \
      (int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>* b, int32_t layout, T* c, Int ldc),      \
      (operation, a, b, layout, c, ldc))
// clang-format on

namespace qor {

#define DECLARE(result, name, algorithm, parameters, given) QOR_EXPORT result name parameters;
FOR_SPARSE_LIST(QOR_SPARSE_PRODUCT_KERNELS, DECLARE)
FOR_SPARSE_LIST(QOR_SPARSE_HANDLES_INTO_DENSE, DECLARE)
QOR_SPARSE_HANDLE_PRODUCTS(DECLARE, i4, int32_t)
QOR_SPARSE_HANDLE_PRODUCTS(DECLARE, i8, int64_t)
#undef DECLARE

}  // namespace qor
