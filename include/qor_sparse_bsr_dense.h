// Matrices of blocks with dense operands, as drivers of sparse handles call them.
//
//   const int64_t row_begin[] = {0, 1}, columns[] = {0};
//   const double values[] = {1, 2, 3, 4}, b[] = {1, 2, 10, 20};  // one block, and B by rows
//   double c[4];
//   qor::qor_sparse_d_bsr_ng_n_mm_rows_i8_ry4(0, 1, 0, 2, 2, 0, row_begin, columns, values, 1, 0, b, 2, 0, c, 2, 0);
//   // C := beta C + alpha A B = {21, 42, 43, 86}
#pragma once
#include "sparse_matrix.h"

// clang-format off
// C := beta C + alpha A B for the block rows start .. end-1 of A and C; all arrays are whole. Layouts: 0 by rows,
// others by columns.
#define QOR_SPARSE_BLOCKS_TIMES_DENSE(KERNEL, p, T, w, Int)                                                        \
  KERNEL(int64_t, p, bsr_ng_n_mm_rows, w,                                                                          \
      (Int start, Int end, Int, Int columns, Int size, Int block_layout, const Int* rows_ptr, const Int* col_indx, \
       const T* values, T alpha, Int dense_layout, const T* b, Int ldb, T beta, T* c, Int ldc, Int base))

// alpha times a block row of A times the whole B, added to the same rows of a dense C, from c on. All indices are used
// as they stand. _f: C by columns. _c: C by rows, where n elements of each row are multiplied by beta before.
#define QOR_SPARSE_BLOCKS_INTO_DENSE(KERNEL, p, T, w, Int)                                                          \
  KERNEL(int64_t, p, bsr_ng_n_spmmd_f_ker, w,                                                                       \
      (Int count, const Int* a_columns, const T* a_values, const T* b_values, const Int* b_begin, const Int* b_end, \
       const Int* b_columns, T* c, Int ldc, T alpha, Int a_layout, Int b_layout, Int size))                         \
  KERNEL(int64_t, p, bsr_ng_n_spmmd_c_ker, w,                                                                       \
      (Int count, const Int* a_columns, const T* a_values, Int n, Int first, const T* b_values, const Int* b_begin, \
       const Int* b_end, const Int* b_columns, T* c, T beta, T alpha, Int a_layout, Int b_layout, Int size, Int ldc))
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCKS_TIMES_DENSE, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCKS_INTO_DENSE, QOR_SPARSE_DECLARE)

}  // namespace qor
