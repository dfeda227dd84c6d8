// Matrix times vector on plain arrays, as drivers of sparse handles share it among threads. Each list writes
// KERNEL(result, exported name, name, (parameters), (what the algorithm is given)) for one type and one index width.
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
  KERNEL(Int, qor_sparse_##p##_csr_mv_def_ker_##w##_ry4, multiply_described_lines,                                     \
         (Int start, Int end, Int base, const Int* rows_start, const Int* rows_end, const Int* col_indx,               \
          const T* values, scalar<T> alpha, scalar<T> beta, const T* x, T* y, int32_t operation,                       \
          const sparse_matrix_descr* descr),                                                                           \
         (start, end, base, rows_start, rows_end, col_indx, values, value_of<T>(alpha), value_of<T>(beta), x, y,       \
          case_of(descr->type, operation, descr->mode, descr->diag, false)))                                           \
  KERNEL(Int, qor_sparse_##p##_csc_mv_def_ker_##w##_ry4, multiply_described_lines,                                     \
         (Int start, Int end, Int base, const Int* cols_start, const Int* cols_end, const Int* row_indx,               \
          const T* values, scalar<T> alpha, scalar<T> beta, const T* x, T* y, int32_t operation,                       \
          const sparse_matrix_descr* descr),                                                                           \
         (start, end, base, cols_start, cols_end, row_indx, values, value_of<T>(alpha), value_of<T>(beta), x, y,       \
          case_of(descr->type, operation, descr->mode, descr->diag, true)))

// The threads' vectors, ld apart: y := beta y + alpha their sum, and y := y + their sum.
#define QOR_SPARSE_MERGES(KERNEL, p, T, w, Int)                                                                        \
  KERNEL(void, qor_sparse_##p##_csr_mv_merge_##w##_ry4, merge_scaled,                                                  \
         (Int start, Int end, Int ld, Int count, scalar<T> alpha, scalar<T> beta, const T* partials, T* y),            \
         (start, end, ld, count, value_of<T>(alpha), value_of<T>(beta), partials, y))                                  \
  KERNEL(void, qor_sparse_##p##_csr_mv_merge1_##w##_ry4, merge_sums,                                                   \
         (Int start, Int end, Int ld, Int count, const T* partials, T* y), (start, end, ld, count, partials, y))

// The rows start .. end-1 of a general matrix. Arrays begin with them; x is counted as the stored columns are. Kernels
// with _beta read y whatever beta is, the others never. `dot` receives the part of x y that these rows have.
#define QOR_SPARSE_GENERAL_ROWS(T, Int) const T *x, const T *values, const Int *rows_start, const Int *col_indx
#define QOR_SPARSE_GENERAL(KERNEL, p, T, w, Int)                                                                       \
  KERNEL(void, qor_sparse_##p##_csr_ng_n_mv_ker_##w##_ry4, multiply_general_rows<false>,                               \
         (Int start, Int end, Int, scalar<T>, scalar<T> alpha, T* y, QOR_SPARSE_GENERAL_ROWS(T, Int)),                 \
         (int64_t(end) - start, T{}, value_of<T>(alpha), y, x, values, rows_start, col_indx))                          \
  KERNEL(void, qor_sparse_##p##_csr_ng_n_mv_ker_beta_##w##_ry4, multiply_general_rows<true>,                           \
         (Int start, Int end, Int, scalar<T> beta, scalar<T> alpha, T* y, QOR_SPARSE_GENERAL_ROWS(T, Int)),            \
         (int64_t(end) - start, value_of<T>(beta), value_of<T>(alpha), y, x, values, rows_start, col_indx))            \
  KERNEL(void, qor_sparse_##p##_csr_ng_n_dotmv_ker_##w##_ry4, multiply_rows_and_dot<false>,                            \
         (Int start, Int end, Int base, scalar<T>, scalar<T> alpha, T* y, T* dot, QOR_SPARSE_GENERAL_ROWS(T, Int)),    \
         (int64_t(end) - start, T{}, value_of<T>(alpha), y, *dot, x, x + start + base, values, rows_start, col_indx))  \
  KERNEL(void, qor_sparse_##p##_csr_ng_n_dotmv_ker_beta_##w##_ry4, multiply_rows_and_dot<true>,                        \
         (Int start, Int end, Int base, scalar<T> beta, scalar<T> alpha, T* y, T* dot, QOR_SPARSE_GENERAL_ROWS(T, Int)), \
         (int64_t(end) - start, value_of<T>(beta), value_of<T>(alpha), y, *dot, x, x + start + base, values, rows_start, \
          col_indx))                                                                                                   \
  /* every entry is one; y and rows_start are whole arrays */                                                          \
  KERNEL(void, qor_sparse_##p##_csr_ng_n_mv_ker_b_##w##_ry4, multiply_pattern_rows,                                    \
         (Int start, Int end, Int, scalar<T> beta, scalar<T> alpha, T* y, const T* x, const Int* rows_start,           \
          const Int* col_indx),                                                                                        \
         (int64_t(end) - start, value_of<T>(beta), value_of<T>(alpha), y + start, x, rows_start + start, col_indx))    \
  /* all of y := beta y + alpha A' x for these rows */                                                                 \
  KERNEL(void, qor_sparse_##p##_csr_ng_t_mv_ker_##w##_ry4, spread_general_rows,                                        \
         (Int rows, Int cols, Int base, scalar<T> beta, scalar<T> alpha, T* y, QOR_SPARSE_GENERAL_ROWS(T, Int)),       \
         (rows, cols, base, value_of<T>(beta), value_of<T>(alpha), y, x, values, rows_start, col_indx))
// clang-format on

namespace qor {

#define QOR_DECLARE_KERNEL(result, name, kernel, parameters, given) QOR_EXPORT result name parameters;
#define DECLARE(p, T, w, Int)                            \
  QOR_SPARSE_DESCRIBED(QOR_DECLARE_KERNEL, p, T, w, Int) \
  QOR_SPARSE_MERGES(QOR_DECLARE_KERNEL, p, T, w, Int)    \
  QOR_SPARSE_GENERAL(QOR_DECLARE_KERNEL, p, T, w, Int)
FOR_SPARSE(DECLARE)
#undef DECLARE
#undef QOR_DECLARE_KERNEL

}  // namespace qor
