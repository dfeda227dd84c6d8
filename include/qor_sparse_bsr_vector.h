// Matrices of blocks times a vector, as drivers of sparse handles call them for a thread's block rows. Each list writes
// KERNEL(result, exported name, name, (parameters), (what the algorithm is given)) for one type and one index width.
//
//   const int64_t row_begin[] = {0, 1}, columns[] = {0};
//   const double values[] = {1, 2, 3, 4}, x[] = {1, 10};  // one block by rows: (1 2) above (3 4)
//   double y[2];
//   qor::qor_sparse_d_bsr0ng_n_mv_ker_i8_ry4(0, 1, 2, 0, 0, 1, y, x, values, row_begin, columns);
//   // y := beta y + alpha A x = {21, 43}
#pragma once
#include "sparse_matrix.h"

// y := beta y + alpha A x for the block rows start .. end-1; y, x and rows_ptr are whole arrays. bsr0 has blocks by
// rows, bsr1 by columns. Of what descr says only the type and the fill mode count.
// clang-format off
#define QOR_SPARSE_BLOCK_ROWS(T, Int)                                                                                  \
  Int start, Int end, Int size, Int base, T beta, T alpha, T *y, const T *x, const T *values, const Int *rows_ptr,     \
      const Int *col_indx
#define QOR_SPARSE_BLOCK_PRODUCTS_BY(LAYOUT, KERNEL, p, T, w, Int)                                                     \
  KERNEL(void, qor_sparse_##p##_bsr##LAYOUT##ng_n_mv_ker_##w##_ry4, multiply_blocks<LAYOUT>,                           \
         (QOR_SPARSE_BLOCK_ROWS(T, Int)),                                                                              \
         (start, end, size, base, beta, alpha, y, x, values, rows_ptr, col_indx))                                      \
  /* triangular: one triangle of all elements */                                                                       \
  KERNEL(void, qor_sparse_##p##_bsr##LAYOUT##nt_n_mv_ker_##w##_ry4, multiply_triangle<LAYOUT>,                         \
         (QOR_SPARSE_BLOCK_ROWS(T, Int), const sparse_matrix_descr* descr),                                            \
         (start, end, size, base, beta, alpha, y, x, values, rows_ptr, col_indx, descr))                               \
  /* block triangular or block diagonal: whole blocks */                                                               \
  KERNEL(void, qor_sparse_##p##_bsr##LAYOUT##nblt_n_mv_ker_##w##_ry4, multiply_triangle_of_blocks<LAYOUT>,             \
         (QOR_SPARSE_BLOCK_ROWS(T, Int), const sparse_matrix_descr* descr),                                            \
         (start, end, size, base, beta, alpha, y, x, values, rows_ptr, col_indx, descr))
#define QOR_SPARSE_BLOCK_PRODUCTS(KERNEL, p, T, w, Int)                                                                \
  QOR_SPARSE_BLOCK_PRODUCTS_BY(0, KERNEL, p, T, w, Int)                                                                \
  QOR_SPARSE_BLOCK_PRODUCTS_BY(1, KERNEL, p, T, w, Int)                                                                \
  /* the whole matrix; layout 0: blocks by rows */                                                                     \
  KERNEL(int64_t, qor_sparse_##p##_bsr_ng_avx512_sp_mv_##w##_ry4, multiply_all_blocks,                                 \
         (Int rows, Int, Int size, const Int* rows_ptr, const Int* col_indx, const T* values, T alpha, const T* x,     \
          T beta, T* y, Int base, Int layout),                                                                         \
         (layout, 0, int64_t(rows), size, base, beta, alpha, y, x, values, rows_ptr, col_indx))                        \
  /* z += b - D x, where D has the blocks of its diagonal by rows */                                                   \
  KERNEL(int64_t, qor_sparse_##p##_block_diag_mv_ker_##w##_ry4, add_block_residual,                                    \
         (Int start, Int end, Int size, const T* diag, const T* x, const T* b, T* z), (start, end, size, diag, x, b, z))
// clang-format on

namespace qor {

#define QOR_DECLARE_KERNEL(result, name, kernel, parameters, given) QOR_EXPORT result name parameters;
#define DECLARE(p, T, w, Int) QOR_SPARSE_BLOCK_PRODUCTS(QOR_DECLARE_KERNEL, p, T, w, Int)
FOR_SPARSE(DECLARE)
#undef DECLARE
#undef QOR_DECLARE_KERNEL

}  // namespace qor
