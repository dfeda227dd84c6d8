// Matrix times vector on plain arrays, as drivers of sparse handles share it among threads.
//
//   const int64_t row_begin[] = {0, 2, 3}, columns[] = {0, 1, 1};  // (1 2) above (0 3)
//   const double values[] = {1, 2, 3}, x[] = {1, 10};
//   double y[2];
//   qor::qor_sparse_d_csr_ng_n_mv_ker_i8_ry4(0, 2, 0, 0, 1, y, x, values, row_begin, columns);
//   // y := alpha A x = {21, 30}
#pragma once
#include "sparse_matrix.h"

// clang-format off
// The lines start .. end-1 of op(A) x for a described matrix; a line is a row of CSR and a column of CSC. A line that
// is summed for itself takes alpha and beta. Others are added to y as they are: each thread gives a cleared vector.
#define QOR_SPARSE_DESCRIBED(KERNEL, p, T, w, Int)                                                                     \
  KERNEL(Int, p, csr_mv_def_ker, w,                                                                                    \
      (Int start, Int end, Int base, const Int* rows_start, const Int* rows_end, const Int* col_indx, const T* values, \
       scalar<T> alpha, scalar<T> beta, const T* x, T* y, int32_t operation, const sparse_matrix_descr* descr))        \
  KERNEL(Int, p, csc_mv_def_ker, w,                                                                                    \
      (Int start, Int end, Int base, const Int* cols_start, const Int* cols_end, const Int* row_indx, const T* values, \
       scalar<T> alpha, scalar<T> beta, const T* x, T* y, int32_t operation, const sparse_matrix_descr* descr))

// The threads' vectors, ld apart: y := beta y + alpha their sum, and y := y + their sum.
#define QOR_SPARSE_MERGES(KERNEL, p, T, w, Int)                                                          \
  KERNEL(void, p, csr_mv_merge, w,                                                                       \
      (Int start, Int end, Int ld, Int count, scalar<T> alpha, scalar<T> beta, const T* partials, T* y)) \
  KERNEL(void, p, csr_mv_merge1, w, (Int start, Int end, Int ld, Int count, const T* partials, T* y))

// The rows start .. end-1 of a general matrix. Arrays begin with them; x is counted as the stored columns are. Kernels
// with _beta read y whatever beta is, the others never. `dot` receives the part of x y that these rows have.
#define QOR_SPARSE_GENERAL_ROWS(T, Int) const T *x, const T *values, const Int *rows_start, const Int *col_indx
#define QOR_SPARSE_GENERAL(KERNEL, p, T, w, Int)                                                                      \
  KERNEL(void, p, csr_ng_n_mv_ker, w,                                                                                 \
      (Int start, Int end, Int, scalar<T>, scalar<T> alpha, T* y, QOR_SPARSE_GENERAL_ROWS(T, Int)))                   \
  KERNEL(void, p, csr_ng_n_mv_ker_beta, w,                                                                            \
      (Int start, Int end, Int, scalar<T> beta, scalar<T> alpha, T* y, QOR_SPARSE_GENERAL_ROWS(T, Int)))              \
  KERNEL(void, p, csr_ng_n_dotmv_ker, w,                                                                              \
      (Int start, Int end, Int base, scalar<T>, scalar<T> alpha, T* y, T* dot, QOR_SPARSE_GENERAL_ROWS(T, Int)))      \
  KERNEL(void, p, csr_ng_n_dotmv_ker_beta, w,                                                                         \
      (Int start, Int end, Int base, scalar<T> beta, scalar<T> alpha, T* y, T* dot, QOR_SPARSE_GENERAL_ROWS(T, Int))) \
  /* every entry is one; y and rows_start are whole arrays */                                                         \
  KERNEL(void, p, csr_ng_n_mv_ker_b, w,                                                                               \
      (Int start, Int end, Int, scalar<T> beta, scalar<T> alpha, T* y, const T* x, const Int* rows_start,             \
       const Int* col_indx))                                                                                          \
  /* all of y := beta y + alpha A' x for these rows */                                                                \
  KERNEL(void, p, csr_ng_t_mv_ker, w,                                                                                 \
      (Int rows, Int cols, Int base, scalar<T> beta, scalar<T> alpha, T* y, QOR_SPARSE_GENERAL_ROWS(T, Int)))
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_DESCRIBED, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_MERGES, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_GENERAL, QOR_SPARSE_DECLARE)

}  // namespace qor
