// Products and solves on slices, which the core's optimizers build: some rows side by side, column after column, each
// row filled up with zeros to the longest. Each list writes
// KERNEL(result, exported name, name, (parameters), (what the algorithm is given)) for one type and one index width.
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
// ESB: a slice has slice_end - slice_start places. y := alpha A x + beta y for some slices, which begin all arrays but x;
// the last one has last_rows rows if that isn't 0. `dot` receives the part of x y that these rows have.
#define QOR_SPARSE_ESB_SLICES(T, Int)                                                                                  \
  Int first_slice, Int end_slice, Int last_rows, const void *, const T *values, const Int *col_index,                  \
      const Int *slice_start, const Int *slice_end, const T *x, T *y
#define QOR_SPARSE_ESB_GIVEN(height) \
  (height, first_slice, end_slice, last_rows, values, col_index, slice_start, slice_end, x, y, dot, alpha, beta)
#define QOR_SPARSE_ESB(KERNEL, p, T, w, Int)                                                                           \
  KERNEL(void, qor_sparse_##p##_xESB_SpMV_##w##_ry4, multiply_esb<0>,                                                  \
         (Int slice_height, QOR_SPARSE_ESB_SLICES(T, Int), const void*, T alpha, T beta),                              \
         (slice_height, first_slice, end_slice, last_rows, values, col_index, slice_start, slice_end, x, y,            \
          static_cast<T*>(nullptr), alpha, beta))                                                                      \
  KERNEL(void, qor_sparse_##p##_ESB_SpDOTMV_##w##_ry4, multiply_esb<0>,                                                \
         (Int slice_height, QOR_SPARSE_ESB_SLICES(T, Int), T* dot, const void*, T alpha, T beta),                      \
         QOR_SPARSE_ESB_GIVEN(slice_height))                                                                           \
  QOR_SPARSE_ESB_OF_HEIGHT(KERNEL, p, T, w, Int, 8) QOR_SPARSE_ESB_OF_HEIGHT(KERNEL, p, T, w, Int, 4)
#define QOR_SPARSE_ESB_OF_HEIGHT(KERNEL, p, T, w, Int, height)                                                         \
  KERNEL(void, qor_sparse_##p##_xESB_SpMV_##height##_##w##_ry4, multiply_esb<height>,                                  \
         (QOR_SPARSE_ESB_SLICES(T, Int), const void*, T alpha, T beta),                                                \
         (height, first_slice, end_slice, last_rows, values, col_index, slice_start, slice_end, x, y,                  \
          static_cast<T*>(nullptr), alpha, beta))                                                                      \
  KERNEL(void, qor_sparse_##p##_ESB_SpDOTMV_##height##_##w##_ry4, multiply_esb<height>,                                \
         (QOR_SPARSE_ESB_SLICES(T, Int), T* dot, const void*, T alpha, T beta), QOR_SPARSE_ESB_GIVEN(height))

// Here slice s has slice_ptr[s+1] - slice_ptr[s] columns, and the last one tail_rows rows if there are any. Some slices
// begin all arrays but x. fwd: y := P x. bwd: y := y + P x + x_rows diag. all: y := P x + P2 x + x_rows diag. dotmv adds
// x_rows y to `dot`.
#define QOR_SPARSE_SLICE_SET(T, Int, n) const Int *slice_col##n, const T *slice_val##n, const Int *slice_ptr##n
#define QOR_SPARSE_SLICES_GIVEN(T, Int, n) sparse::slice_set<T, Int>{slice_ptr##n, slice_col##n, slice_val##n}
#define QOR_SPARSE_SLICED_PRODUCTS(KERNEL, p, T, w, Int)                                                               \
  KERNEL(void, qor_sparse_##p##_mv_fwd_ker_##w##_ry4, multiply_slices,                                                 \
         (Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ), const T* x, T* y),           \
         ({slice_rows, slice_count, tail_rows}, {QOR_SPARSE_SLICES_GIVEN(T, Int, )}, x, y))                            \
  KERNEL(void, qor_sparse_##p##_mv_bwd_ker_##w##_ry4, multiply_slices,                                                 \
         (Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ), const T* x, T* y,            \
          const T* x_rows, const T* diag),                                                                             \
         ({slice_rows, slice_count, tail_rows}, {QOR_SPARSE_SLICES_GIVEN(T, Int, )}, x, y, x_rows, diag, true))        \
  KERNEL(void, qor_sparse_##p##_mv_all_ker_##w##_ry4, multiply_slices,                                                 \
         (Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ),                              \
          QOR_SPARSE_SLICE_SET(T, Int, 2), const T* x, T* y, const T* x_rows, const T* diag),                          \
         ({slice_rows, slice_count, tail_rows},                                                                        \
          {QOR_SPARSE_SLICES_GIVEN(T, Int, ), QOR_SPARSE_SLICES_GIVEN(T, Int, 2)}, x, y, x_rows, diag))              \
  KERNEL(void, qor_sparse_##p##_dotmv_all_ker_##w##_ry4, multiply_slices_and_dot,                                      \
         (Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ),                              \
          QOR_SPARSE_SLICE_SET(T, Int, 2), const T* x, T* y, const T* x_rows, const T* diag, T* dot),                  \
         ({slice_rows, slice_count, tail_rows},                                                                        \
          {QOR_SPARSE_SLICES_GIVEN(T, Int, ), QOR_SPARSE_SLICES_GIVEN(T, Int, 2)}, x, y, x_rows, diag, *dot))

// Triangular solves, slice after slice. Entries in slices meet rows that were solved before; those of `inner` lists meet
// rows of the same slice. x_out is x at the call's first row. Forward solves apply slice_width columns of a slice; what
// is left of the right-hand side goes to `reduced`, and `pending` leaves it and is cleared. Backward solves begin with
// the highest slice, where row arrays begin; lower ones lie before them.
#define QOR_SPARSE_SOLVE_FORWARD(T, Int)                                                                               \
  Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ), const Int *slice_width, const void *, \
      const Int *inner_ptr, const Int *inner_col, const T *inner_val, const T *rhs, const T *x, T *x_out
#define QOR_SPARSE_FORWARD_GIVEN(T, Int, reduced, pending, inv_diag)                                                           \
  ({slice_rows, slice_count, tail_rows}, QOR_SPARSE_SLICES_GIVEN(T, Int, ), slice_width,                               \
   sparse::row_lists<T, Int>{inner_ptr, inner_col, inner_val}, rhs, x, x_out, reduced, pending, inv_diag)
#define QOR_SPARSE_SOLVE_BACKWARD(T, Int)                                                                              \
  Int slice_rows, Int slice_count, Int tail_rows, QOR_SPARSE_SLICE_SET(T, Int, ), const void *, const Int *inner_ptr,  \
      const Int *inner_col, const T *inner_val, const T *rhs, const T *x, T *x_out
#define QOR_SPARSE_BACKWARD_GIVEN(T, Int, sums, inv_diag)                                                                      \
  ({slice_rows, slice_count, tail_rows}, QOR_SPARSE_SLICES_GIVEN(T, Int, ), sparse::row_lists<T, Int>{inner_ptr, inner_col, inner_val}, rhs, x, \
   x_out, sums, inv_diag)
#define QOR_SPARSE_SCHEDULED_SOLVES(KERNEL, p, T, w, Int)                                                              \
  KERNEL(void, qor_sparse_##p##_sv_fwd_ker_n_##w##_ry4, solve_forward,                                                 \
         (QOR_SPARSE_SOLVE_FORWARD(T, Int), const T* inv_diag), QOR_SPARSE_FORWARD_GIVEN(T, Int, nullptr, nullptr, inv_diag))  \
  KERNEL(void, qor_sparse_##p##_sv_fwd_ker_u_##w##_ry4, solve_forward, (QOR_SPARSE_SOLVE_FORWARD(T, Int)),             \
         QOR_SPARSE_FORWARD_GIVEN(T, Int, nullptr, nullptr, nullptr))                                                          \
  KERNEL(void, qor_sparse_##p##_sv_fwd_ker0_##w##_ry4, solve_forward,                                                  \
         (QOR_SPARSE_SOLVE_FORWARD(T, Int), T* reduced, const T* inv_diag),                                            \
         QOR_SPARSE_FORWARD_GIVEN(T, Int, reduced, nullptr, inv_diag))                                                         \
  KERNEL(void, qor_sparse_##p##_sv_fwd_ker1_##w##_ry4, solve_forward,                                                  \
         (QOR_SPARSE_SOLVE_FORWARD(T, Int), T* reduced, T* pending, const T* inv_diag),                                \
         QOR_SPARSE_FORWARD_GIVEN(T, Int, reduced, pending, inv_diag))                                                         \
  KERNEL(void, qor_sparse_##p##_sv_bwd_ker0_##w##_ry4, solve_backward,                                                 \
         (QOR_SPARSE_SOLVE_BACKWARD(T, Int), const T* inv_diag), QOR_SPARSE_BACKWARD_GIVEN(T, Int, nullptr, inv_diag))         \
  KERNEL(void, qor_sparse_##p##_sv_bwd_ker0_u_##w##_ry4, solve_backward, (QOR_SPARSE_SOLVE_BACKWARD(T, Int)),          \
         QOR_SPARSE_BACKWARD_GIVEN(T, Int, nullptr, nullptr))                                                                  \
  KERNEL(void, qor_sparse_##p##_sv_bwd_ker1_##w##_ry4, solve_backward,                                                 \
         (QOR_SPARSE_SOLVE_BACKWARD(T, Int), T* sums, const T* inv_diag), QOR_SPARSE_BACKWARD_GIVEN(T, Int, sums, inv_diag))

// A thread's part of the products of symmetric Gauss-Seidel: y := U x for a triangular matrix with mode upper,
// y := y + (L + D) x with mode lower, else y := A x; the latter may add x y to `dot`. 1thr: the first two for a dense
// copy of order 8 and 64, under both names.
#define QOR_SPARSE_GAUSS_SEIDEL_MATRIX(Int)                                                                            \
  const sparse_index_data<Int>*index_data, const sparse_opt_slot2_data<Int>*slices, const sparse_matrix_descr* descr
#define QOR_SPARSE_GAUSS_SEIDEL_PRODUCTS(KERNEL, p, T, w, Int)                                                         \
  KERNEL(void, qor_sparse_##p##_mv_symgs_ker_##w##_ry4, multiply_gauss_seidel,                                         \
         (QOR_SPARSE_GAUSS_SEIDEL_MATRIX(Int), const T* x, T* y, Int thread),                                          \
         (index_data, *slices, *descr, x, y, thread, static_cast<T*>(nullptr)))                                       \
  KERNEL(void, qor_sparse_##p##_dotmv_symgs_ker_##w##_ry4, multiply_gauss_seidel,                                      \
         (QOR_SPARSE_GAUSS_SEIDEL_MATRIX(Int), const T* x, T* y, Int thread, T* dot),                                  \
         (index_data, *slices, *descr, x, y, thread, dot))                                                            \
  KERNEL(void, qor_sparse_##p##_mv_symgs_ker_1thr_##w##_ry4, multiply_dense_triangle,                                  \
         (const void*, const sparse_opt_slot2_data<Int>* dense, const sparse_matrix_descr* descr, const T* x, T* y),   \
         (*dense, *descr, x, y))                                                                                       \
  KERNEL(void, qor_sparse_##p##_dotmv_symgs_ker_1thr_##w##_ry4, multiply_dense_triangle,                               \
         (const void*, const sparse_opt_slot2_data<Int>* dense, const sparse_matrix_descr* descr, const T* x, T* y),   \
         (*dense, *descr, x, y))

#define QOR_SPARSE_SLICED(KERNEL, p, T, w, Int)                                                                        \
  QOR_SPARSE_ESB(KERNEL, p, T, w, Int) QOR_SPARSE_SLICED_PRODUCTS(KERNEL, p, T, w, Int)                                \
  QOR_SPARSE_SCHEDULED_SOLVES(KERNEL, p, T, w, Int) QOR_SPARSE_GAUSS_SEIDEL_PRODUCTS(KERNEL, p, T, w, Int)
// clang-format on

namespace qor {

#define QOR_DECLARE_KERNEL(result, name, kernel, parameters, given) QOR_EXPORT result name parameters;
#define DECLARE(p, T, w, Int) QOR_SPARSE_SLICED(QOR_DECLARE_KERNEL, p, T, w, Int)
FOR_SPARSE(DECLARE)
#undef DECLARE
#undef QOR_DECLARE_KERNEL

}  // namespace qor
