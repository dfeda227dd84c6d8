// Matrices of blocks times a vector, as drivers of sparse handles call them for a thread's block rows.
//
//   const int64_t row_begin[] = {0, 1}, columns[] = {0};
//   const double values[] = {1, 2, 3, 4}, x[] = {1, 10};  // one block by rows: (1 2) above (3 4)
//   double y[2];
//   qor::qor_sparse_d_bsr0ng_n_mv_ker_i8_ry4(0, 1, 2, 0, 0, 1, y, x, values, row_begin, columns);
//   // y := beta y + alpha A x = {21, 43}
#pragma once
#include "sparse_matrix.h"

// clang-format off
// y := beta y + alpha A x for the block rows start .. end-1; y, x and rows_ptr are whole arrays. bsr0 has blocks by
// rows, bsr1 by columns. nt: one triangle of all elements. nblt: one triangle of whole blocks, or their diagonal. Of
// what descr says only the type and the fill mode count.
#define QOR_SPARSE_BLOCK_ROWS(T, Int)                                                                              \
  Int start, Int end, Int size, Int base, T beta, T alpha, T *y, const T *x, const T *values, const Int *rows_ptr, \
      const Int *col_indx
#define QOR_SPARSE_BLOCK_PRODUCTS(KERNEL, p, T, w, Int)                                                         \
  KERNEL(void, p, bsr0ng_n_mv_ker, w, (QOR_SPARSE_BLOCK_ROWS(T, Int)))                                          \
  KERNEL(void, p, bsr1ng_n_mv_ker, w, (QOR_SPARSE_BLOCK_ROWS(T, Int)))                                          \
  KERNEL(void, p, bsr0nt_n_mv_ker, w, (QOR_SPARSE_BLOCK_ROWS(T, Int), const sparse_matrix_descr* descr))        \
  KERNEL(void, p, bsr1nt_n_mv_ker, w, (QOR_SPARSE_BLOCK_ROWS(T, Int), const sparse_matrix_descr* descr))        \
  KERNEL(void, p, bsr0nblt_n_mv_ker, w, (QOR_SPARSE_BLOCK_ROWS(T, Int), const sparse_matrix_descr* descr))      \
  KERNEL(void, p, bsr1nblt_n_mv_ker, w, (QOR_SPARSE_BLOCK_ROWS(T, Int), const sparse_matrix_descr* descr))      \
  /* the whole matrix; layout 0: blocks by rows */                                                              \
  KERNEL(int64_t, p, bsr_ng_avx512_sp_mv, w,                                                                    \
      (Int rows, Int, Int size, const Int* rows_ptr, const Int* col_indx, const T* values, T alpha, const T* x, \
       T beta, T* y, Int base, Int layout))                                                                     \
  /* z += b - D x, where D has the blocks of its diagonal by rows */                                            \
  KERNEL(int64_t, p, block_diag_mv_ker, w,                                                                      \
      (Int start, Int end, Int size, const T* diag, const T* x, const T* b, T* z))
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_PRODUCTS, QOR_SPARSE_DECLARE)

}  // namespace qor
