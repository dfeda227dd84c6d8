// Products and solves on slices, which the core's optimizers build: some rows side by side, column after column, each
// row filled up with zeros to the longest.
//
//   // one slice of 4 rows (1 2), (3 4), ...
//   const int64_t slice_begin[] = {0, 8}, columns[] = {0, 0, 0, 0, 1, 1, 1, 1};
//   const double values[] = {1, 3, 5, 7, 2, 4, 6, 8}, x[] = {1, 10};
//   double y[4];
//   qor::qor_sparse_d_xESB_SpMV_4_i8_ry4(
//       0, 1, 0, nullptr, values, columns, slice_begin, slice_begin + 1, x, y, nullptr, 1, 0);
//   // y := alpha A x + beta y = {21, 43, 65, 87}
#pragma once
#include "sparse_matrix.h"

// clang-format off
// ESB: a slice has slice_end - slice_start places. y := alpha A x + beta y for some slices, which begin all arrays but
// x; the last one has last_rows rows if that isn't 0. `dot` receives the part of x y that these rows have. Names with a
// number are for slices of that height.
#define QOR_SPARSE_ESB_SLICES(T, Int)                                                                 \
  Int first_slice, Int end_slice, Int last_rows, const void *, const T *values, const Int *col_index, \
      const Int *slice_start, const Int *slice_end, const T *x, T *y
#define QOR_SPARSE_ESB(KERNEL, p, T, w, Int)                                                                     \
  KERNEL(void, p, xESB_SpMV, w, (Int slice_height, QOR_SPARSE_ESB_SLICES(T, Int), const void*, T alpha, T beta)) \
  KERNEL(void, p, xESB_SpMV_8, w, (QOR_SPARSE_ESB_SLICES(T, Int), const void*, T alpha, T beta))                 \
  KERNEL(void, p, xESB_SpMV_4, w, (QOR_SPARSE_ESB_SLICES(T, Int), const void*, T alpha, T beta))                 \
  KERNEL(void, p, ESB_SpDOTMV, w,                                                                                \
      (Int slice_height, QOR_SPARSE_ESB_SLICES(T, Int), T* dot, const void*, T alpha, T beta))                   \
  KERNEL(void, p, ESB_SpDOTMV_8, w, (QOR_SPARSE_ESB_SLICES(T, Int), T* dot, const void*, T alpha, T beta))       \
  KERNEL(void, p, ESB_SpDOTMV_4, w, (QOR_SPARSE_ESB_SLICES(T, Int), T* dot, const void*, T alpha, T beta))

// Here slice s has slice_ptr[s+1] - slice_ptr[s] columns, and the last one tail_rows rows if there are any. Some slices
// begin all arrays but x. fwd: y := P x. bwd: y := y + P x + x_rows diag. all: y := P x + P2 x + x_rows diag. dotmv
// adds x_rows y to `dot`.
#define QOR_SPARSE_SLICE_SET(T, Int, n) const Int *slice_col##n, const T *slice_val##n, const Int *slice_ptr##n
#define QOR_SPARSE_SLICED_PRODUCTS(KERNEL, p, T, w, Int)                                                  \
  KERNEL(void, p, mv_fwd_ker, w,                                                                          \
      (Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ), const T* x, T* y)) \
  KERNEL(void, p, mv_bwd_ker, w,                                                                          \
      (Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ), const T* x, T* y,  \
       const T* x_rows, const T* diag))                                                                   \
  KERNEL(void, p, mv_all_ker, w,                                                                          \
      (Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ),                    \
       QOR_SPARSE_SLICE_SET(T, Int, 2), const T* x, T* y, const T* x_rows, const T* diag))                \
  KERNEL(void, p, dotmv_all_ker, w,                                                                       \
      (Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ),                    \
       QOR_SPARSE_SLICE_SET(T, Int, 2), const T* x, T* y, const T* x_rows, const T* diag, T* dot))

// Triangular solves, slice after slice. Entries in slices meet rows that were solved before; those of `inner` lists
// meet rows of the same slice. x_out is x at the call's first row. Forward solves apply slice_width columns of a slice;
// what is left of the right-hand side goes to `reduced`, and `pending` leaves it and is cleared. Backward solves begin
// with the highest slice, where row arrays begin; lower ones lie before them. Without inv_diag the diagonal is a unit.
#define QOR_SPARSE_SOLVE_FORWARD(T, Int)                                                                  \
  Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ), const Int *slice_width, \
      const void *, const Int *inner_ptr, const Int *inner_col, const T *inner_val, const T *rhs, const T *x, T *x_out
#define QOR_SPARSE_SOLVE_BACKWARD(T, Int)                                                                             \
  Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ), const void *, const Int *inner_ptr, \
      const Int *inner_col, const T *inner_val, const T *rhs, const T *x, T *x_out
#define QOR_SPARSE_SCHEDULED_SOLVES(KERNEL, p, T, w, Int)                                                        \
  KERNEL(void, p, sv_fwd_ker_n, w, (QOR_SPARSE_SOLVE_FORWARD(T, Int), const T* inv_diag))                        \
  KERNEL(void, p, sv_fwd_ker_u, w, (QOR_SPARSE_SOLVE_FORWARD(T, Int)))                                           \
  KERNEL(void, p, sv_fwd_ker0, w, (QOR_SPARSE_SOLVE_FORWARD(T, Int), T* reduced, const T* inv_diag))             \
  KERNEL(void, p, sv_fwd_ker1, w, (QOR_SPARSE_SOLVE_FORWARD(T, Int), T* reduced, T* pending, const T* inv_diag)) \
  KERNEL(void, p, sv_bwd_ker0, w, (QOR_SPARSE_SOLVE_BACKWARD(T, Int), const T* inv_diag))                        \
  KERNEL(void, p, sv_bwd_ker0_u, w, (QOR_SPARSE_SOLVE_BACKWARD(T, Int)))                                         \
  KERNEL(void, p, sv_bwd_ker1, w, (QOR_SPARSE_SOLVE_BACKWARD(T, Int), T* sums, const T* inv_diag))

// A thread's part of the products of symmetric Gauss-Seidel: y := U x for a triangular matrix with mode upper,
// y := y + (L + D) x with mode lower, else y := A x; the latter may add x y to `dot`. 1thr: the first two for a dense
// copy of order 8 and 64, under both names.
#define QOR_SPARSE_GAUSS_SEIDEL_MATRIX(Int) \
  const sparse_index_data<Int>*index_data, const sparse_opt_slot2_data<Int>*slices, const sparse_matrix_descr* descr
#define QOR_SPARSE_GAUSS_SEIDEL_PRODUCTS(KERNEL, p, T, w, Int)                                                     \
  KERNEL(void, p, mv_symgs_ker, w, (QOR_SPARSE_GAUSS_SEIDEL_MATRIX(Int), const T* x, T* y, Int thread))            \
  KERNEL(void, p, dotmv_symgs_ker, w, (QOR_SPARSE_GAUSS_SEIDEL_MATRIX(Int), const T* x, T* y, Int thread, T* dot)) \
  KERNEL(void, p, mv_symgs_ker_1thr, w,                                                                            \
      (const void*, const sparse_opt_slot2_data<Int>* dense, const sparse_matrix_descr* descr, const T* x, T* y))  \
  KERNEL(void, p, dotmv_symgs_ker_1thr, w,                                                                         \
      (const void*, const sparse_opt_slot2_data<Int>* dense, const sparse_matrix_descr* descr, const T* x, T* y))
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_ESB, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_SLICED_PRODUCTS, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_SCHEDULED_SOLVES, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_GAUSS_SEIDEL_PRODUCTS, QOR_SPARSE_DECLARE)

}  // namespace qor
