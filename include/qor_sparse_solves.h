// Solves, sweeps and bands on plain arrays, as drivers of sparse handles call them. Each list writes
// KERNEL(result, exported name, name, (parameters), (what the algorithm is given)) for one type and one index width.
//
//   // L: (2 0), (1 1)
//   const int64_t row_begin[] = {0, 1, 3}, columns[] = {0, 0, 1}, diagonal[] = {0, 2}, order[] = {0, 1};
//   const double values[] = {2, 1, 1}, b[] = {2, 3};
//   double x[2];
//   for (int64_t row = 0; row < 2; ++row)  // L x = alpha b: {1, 2}
//     qor::qor_sparse_d_csr_ntl_sv_ker_i8_ry4(0, row, 1, values, columns, row_begin, order, diagonal, b, x, 0);
#pragma once
#include "sparse_matrix.h"

// Row solves compute one element of x: the driver chooses their order. diag_pos counts from 0 whatever the base.
// clang-format off
#define QOR_SPARSE_ROW_SOLVES(KERNEL, p, T, w, Int)                                                                    \
  KERNEL(Int, qor_sparse_##p##_csr_ntl_sv_ker_##w##_ry4, solve_lower_row,                                              \
         (Int unit, Int pos, scalar<T> alpha, const T* values, const Int* col_indx, const Int* rows_start,             \
          const Int* order, const Int* diag_pos, const T* rhs, T* x, Int base),                                        \
         (unit != 0, order[pos], value_of<T>(alpha), values, col_indx, rows_start, diag_pos, rhs, x, base))            \
  KERNEL(Int, qor_sparse_##p##_csr_ntu_sv_ker_##w##_ry4, solve_upper_row,                                              \
         (Int unit, Int pos, scalar<T> alpha, const T* values, const Int* col_indx, const Int* rows_end,               \
          const Int* order, const Int* diag_pos, const T* rhs, T* x, Int base),                                        \
         (unit != 0, order[pos], value_of<T>(alpha), values, col_indx, rows_end, diag_pos, rhs, x, base))              \
  KERNEL(Int, qor_sparse_##p##_csr_ntd_sv_ker_##w##_ry4, solve_diagonal_row,                                           \
         (Int unit, Int row, scalar<T> alpha, const T* values, const void*, const void*, const Int* diag_pos,          \
          const T* rhs, T* x),                                                                                         \
         (unit != 0, row, value_of<T>(alpha), values, diag_pos, rhs, x))                                               \
  /* with the conjugated diagonal; nothing for real types */                                                           \
  KERNEL(Int, qor_sparse_##p##_csr_ctd_sv_ker_##w##_ry4, solve_conjugated_diagonal_row,                                \
         (Int unit, Int row, scalar<T> alpha, const T* values, const void*, const void*, const Int* diag_pos,          \
          const T* rhs, T* x),                                                                                         \
         (unit != 0, row, value_of<T>(alpha), values, diag_pos, rhs, x))

// The triangle of a dense block, by columns; x may be rhs. Solved elements are multiplied by their factors.
#define QOR_SPARSE_DENSE_SOLVES(KERNEL, p, T, w, Int)                                                                  \
  KERNEL(void, qor_sparse_##p##_dense_l_sv8x8_##w##_ry4, solve_lower_block<8>,                                         \
         (const T* block, const T* rhs, T* x, const T* inv_diag), (block, rhs, x, inv_diag))                           \
  KERNEL(void, qor_sparse_##p##_dense_u_sv8x8_##w##_ry4, solve_upper_block<8>,                                         \
         (const T* block, const T* rhs, T* x, const T* inv_diag), (block, rhs, x, inv_diag))                           \
  KERNEL(void, qor_sparse_##p##_dense_l_sv64x64_##w##_ry4, solve_lower_block<64>,                                      \
         (const T* block, const T* rhs, T* x, const T* inv_diag), (block, rhs, x, inv_diag))                           \
  KERNEL(void, qor_sparse_##p##_dense_u_sv64x64_##w##_ry4, solve_upper_block<64>,                                      \
         (const T* block, const T* rhs, T* x, const T* inv_diag), (block, rhs, x, inv_diag))

// A symmetric Gauss-Seidel step on the triangle that the descriptor's mode names, and y = A x after it. Status 0, 2
// without memory, 3 for a row without a diagonal entry.
#define QOR_SPARSE_GAUSS_SEIDEL(KERNEL, p, T, w, Int)                                                                  \
  KERNEL(int32_t, qor_sparse_##p##_csr__g_n_symgs_def_##w##_ry4, gauss_seidel_step,                                    \
         (Int n, Int base, const T* values, const Int* rows_start, const Int* rows_end, const Int* col_indx,           \
          scalar<T> alpha, const T* rhs, T* x, const sparse_matrix_descr* descr),                                      \
         (n, base, values, rows_start, rows_end, col_indx, value_of<T>(alpha), rhs, x, static_cast<T*>(nullptr),       \
          descr->mode))                                                                                                \
  KERNEL(int32_t, qor_sparse_##p##_csr__g_n_symgs_mv_def_##w##_ry4, gauss_seidel_step,                                 \
         (Int n, Int base, const T* values, const Int* rows_start, const Int* rows_end, const Int* col_indx,           \
          scalar<T> alpha, const T* rhs, T* x, T* y, const sparse_matrix_descr* descr),                                \
         (n, base, values, rows_start, rows_end, col_indx, value_of<T>(alpha), rhs, x, y, descr->mode))

// A forward and a backward sweep over rows without their diagonal. In the compact form a row counts its entries near
// it, whose columns are offsets from the row, and far ones, whose columns are offsets from the number of rows.
#define QOR_SPARSE_LU_SMOOTHERS(KERNEL, p, T, w, Int)                                                                  \
  KERNEL(Int, qor_sparse_##p##_csr_lu_smoother_def_ker_##w##_ry4, smooth_plain_rows,                                   \
         (Int start, Int end, const void*, const T* diag, const T* values, const Int* row_ptr, const Int* col_indx,    \
          T* x, const T* rhs),                                                                                         \
         (int64_t(end) - start, diag, values, row_ptr, col_indx, x, rhs))                                              \
  KERNEL(Int, qor_sparse_##p##_csr_lu_smoother_opt_ker_##w##_ry4, smooth_compact_rows,                                 \
         (Int rows, Int, const uint8_t* near_count, const uint8_t* far_count, const int16_t* offsets, const T* values, \
          const T* diag, T* x, const T* rhs),                                                                          \
         (rows, near_count, far_count, offsets, values, diag, x, rhs))

// y := alpha A x + beta y for blocks of 8 rows, each with its own pieces of diagonals.
#define QOR_SPARSE_BANDS(KERNEL, p, T, w, Int)                                                                         \
  KERNEL(void, qor_sparse_##p##_dia_mv_ker_##w##_ry4, multiply_bands,                                                  \
         (Int full_blocks, Int last_rows, Int cols, const Int* piece_ptr, const Int* first_col, const T* values,       \
          scalar<T> alpha, scalar<T> beta, const T* x, T* y),                                                          \
         (full_blocks, last_rows, cols, piece_ptr, first_col, values, value_of<T>(alpha), value_of<T>(beta), x, y))

#define QOR_SPARSE_SOLVES(KERNEL, p, T, w, Int)                                                       \
  QOR_SPARSE_ROW_SOLVES(KERNEL, p, T, w, Int) QOR_SPARSE_DENSE_SOLVES(KERNEL, p, T, w, Int)           \
  QOR_SPARSE_GAUSS_SEIDEL(KERNEL, p, T, w, Int) QOR_SPARSE_LU_SMOOTHERS(KERNEL, p, T, w, Int)         \
  QOR_SPARSE_BANDS(KERNEL, p, T, w, Int)
// clang-format on

namespace qor {

#define QOR_DECLARE_KERNEL(result, name, kernel, parameters, given) QOR_EXPORT result name parameters;
#define DECLARE(p, T, w, Int) QOR_SPARSE_SOLVES(QOR_DECLARE_KERNEL, p, T, w, Int)
FOR_SPARSE(DECLARE)
#undef DECLARE
#undef QOR_DECLARE_KERNEL

}  // namespace qor
