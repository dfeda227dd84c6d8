// Solves, sweeps and bands on plain arrays, as drivers of sparse handles call them.
//
//   // L: (2 0), (1 1)
//   const int64_t row_begin[] = {0, 1, 3}, columns[] = {0, 0, 1}, diagonal[] = {0, 2}, order[] = {0, 1};
//   const double values[] = {2, 1, 1}, b[] = {2, 3};
//   double x[2];
//   for (int64_t row = 0; row < 2; ++row)  // L x = alpha b: {1, 2}
//     qor::qor_sparse_d_csr_ntl_sv_ker_i8_ry4(0, row, 1, values, columns, row_begin, order, diagonal, b, x, 0);
#pragma once
#include "sparse_matrix.h"

// clang-format off
// Row solves compute one element of x: the driver chooses their order. diag_pos counts from 0 whatever the base.
#define QOR_SPARSE_ROW_SOLVES(KERNEL, p, T, w, Int)                                                        \
  KERNEL(Int, p, csr_ntl_sv_ker, w,                                                                        \
      (Int unit, Int pos, scalar<T> alpha, const T* values, const Int* col_indx, const Int* rows_start,    \
       const Int* order, const Int* diag_pos, const T* rhs, T* x, Int base))                               \
  KERNEL(Int, p, csr_ntu_sv_ker, w,                                                                        \
      (Int unit, Int pos, scalar<T> alpha, const T* values, const Int* col_indx, const Int* rows_end,      \
       const Int* order, const Int* diag_pos, const T* rhs, T* x, Int base))                               \
  KERNEL(Int, p, csr_ntd_sv_ker, w,                                                                        \
      (Int unit, Int row, scalar<T> alpha, const T* values, const void*, const void*, const Int* diag_pos, \
       const T* rhs, T* x))                                                                                \
  /* with the conjugated diagonal; nothing for real types */                                               \
  KERNEL(Int, p, csr_ctd_sv_ker, w,                                                                        \
      (Int unit, Int row, scalar<T> alpha, const T* values, const void*, const void*, const Int* diag_pos, \
       const T* rhs, T* x))

// The triangle of a dense block, by columns; x may be rhs. Solved elements are multiplied by their factors.
#define QOR_SPARSE_DENSE_SOLVES(KERNEL, p, T, w, Int)                                          \
  KERNEL(void, p, dense_l_sv8x8, w, (const T* block, const T* rhs, T* x, const T* inv_diag))   \
  KERNEL(void, p, dense_u_sv8x8, w, (const T* block, const T* rhs, T* x, const T* inv_diag))   \
  KERNEL(void, p, dense_l_sv64x64, w, (const T* block, const T* rhs, T* x, const T* inv_diag)) \
  KERNEL(void, p, dense_u_sv64x64, w, (const T* block, const T* rhs, T* x, const T* inv_diag))

// A symmetric Gauss-Seidel step on the triangle that the descriptor's mode names, and y = A x after it. Status 0, 2
// without memory, 3 for a row without a diagonal entry.
#define QOR_SPARSE_GAUSS_SEIDEL(KERNEL, p, T, w, Int)                                                     \
  KERNEL(int32_t, p, csr__g_n_symgs_def, w,                                                               \
      (Int n, Int base, const T* values, const Int* rows_start, const Int* rows_end, const Int* col_indx, \
       scalar<T> alpha, const T* rhs, T* x, const sparse_matrix_descr* descr))                            \
  KERNEL(int32_t, p, csr__g_n_symgs_mv_def, w,                                                            \
      (Int n, Int base, const T* values, const Int* rows_start, const Int* rows_end, const Int* col_indx, \
       scalar<T> alpha, const T* rhs, T* x, T* y, const sparse_matrix_descr* descr))

// A forward and a backward sweep over rows without their diagonal. In the compact form a row counts its entries near
// it, whose columns are offsets from the row, and far ones, whose columns are offsets from the number of rows.
#define QOR_SPARSE_LU_SMOOTHERS(KERNEL, p, T, w, Int)                                                               \
  KERNEL(Int, p, csr_lu_smoother_def_ker, w,                                                                        \
      (Int start, Int end, const void*, const T* diag, const T* values, const Int* row_ptr, const Int* col_indx,    \
       T* x, const T* rhs))                                                                                         \
  KERNEL(Int, p, csr_lu_smoother_opt_ker, w,                                                                        \
      (Int rows, Int, const uint8_t* near_count, const uint8_t* far_count, const int16_t* offsets, const T* values, \
       const T* diag, T* x, const T* rhs))

// y := alpha A x + beta y for blocks of 8 rows, each with its own pieces of diagonals.
#define QOR_SPARSE_BANDS(KERNEL, p, T, w, Int)                                                                \
  KERNEL(void, p, dia_mv_ker, w,                                                                              \
      (Int full_blocks, Int last_rows, Int cols, const Int* piece_ptr, const Int* first_col, const T* values, \
       scalar<T> alpha, scalar<T> beta, const T* x, T* y))
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_ROW_SOLVES, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_DENSE_SOLVES, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_GAUSS_SEIDEL, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_LU_SMOOTHERS, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_BANDS, QOR_SPARSE_DECLARE)

}  // namespace qor
