// Sparse times dense and sparse times sparse into dense, on plain arrays.
//
//   const int64_t row_begin[] = {0, 2, 3}, columns[] = {0, 1, 1};  // (1 2) above (0 3)
//   const double values[] = {1, 2, 3}, b[] = {1, 2, 10, 20};  // B by rows: (1 2) above (10 20)
//   double c[4];
//   qor::qor_sparse_d_csr_ng_n_mm_c_ker_i8_ry4(
//       0, 2, 2, 1, values, columns, row_begin, row_begin + 1, b, 2, c, 2, 0, 0);
//   // C := alpha A B + beta C = {21, 42, 30, 60}
#pragma once
#include "sparse_matrix.h"

// clang-format off
// C := alpha A B + beta C for the rows start .. end-1, n columns; c: dense operands by rows, f: by columns. Matrices
// by rows have no gaps in A; complex ones have their dense rows n apart. Matrices by columns begin one element earlier
// in B where stored columns begin with 1.
#define QOR_SPARSE_TIMES_DENSE_PARAMETERS(T, Int, rows_end)                                                 \
  (Int start, Int end, Int n, scalar<T> alpha, const T* values, const Int* col_indx, const Int* rows_start, \
   const Int* rows_end, const T* b, Int ldb, T* c, Int ldc, scalar<T> beta, Int base)
#define QOR_SPARSE_TIMES_DENSE(KERNEL, p, T, w, Int)                                \
  KERNEL(Int, p, csr_ng_n_mm_c_ker, w, QOR_SPARSE_TIMES_DENSE_PARAMETERS(T, Int, )) \
  KERNEL(Int, p, csr_ng_n_mm_f_ker, w, QOR_SPARSE_TIMES_DENSE_PARAMETERS(T, Int, rows_end))

// One row of A, given by its entries, times B joins a row of C. All numbers are used as they are stored. Kernels with c
// first scale n elements of C from `offset` on; those with alf multiply by alpha.
#define QOR_SPARSE_ROW_OF_A(T, Int) Int count, const Int *a_col_indx, const T *a_values
#define QOR_SPARSE_ALL_OF_B(T, Int) \
  const T *b_values, const Int *b_rows_start, const Int *b_rows_end, const Int *b_col_indx
#define QOR_SPARSE_INTO_DENSE(KERNEL, p, T, w, Int)                                                                  \
  KERNEL(Int, p, csr_ng_n_spmmd_f_ker, w, (QOR_SPARSE_ROW_OF_A(T, Int), QOR_SPARSE_ALL_OF_B(T, Int), T* c, Int ldc)) \
  KERNEL(Int, p, csr_ng_n_spmmd_alf_f_ker, w,                                                                        \
      (QOR_SPARSE_ROW_OF_A(T, Int), QOR_SPARSE_ALL_OF_B(T, Int), T* c, Int ldc, scalar<T> alpha))                    \
  KERNEL(Int, p, csr_ng_n_spmmd_c_ker, w,                                                                            \
      (QOR_SPARSE_ROW_OF_A(T, Int), Int n, Int offset, QOR_SPARSE_ALL_OF_B(T, Int), T* c, scalar<T> beta))           \
  KERNEL(Int, p, csr_ng_n_spmmd_alf_c_ker, w,                                                                        \
      (QOR_SPARSE_ROW_OF_A(T, Int), Int n, Int offset, QOR_SPARSE_ALL_OF_B(T, Int), T* c, scalar<T> beta,            \
       scalar<T> alpha))
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_TIMES_DENSE, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_INTO_DENSE, QOR_SPARSE_DECLARE)

}  // namespace qor
