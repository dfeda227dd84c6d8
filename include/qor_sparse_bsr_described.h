// Matrices of blocks times a vector, for every description of the matrix and every operation.
//
//   const int64_t row_begin[] = {0, 1}, columns[] = {0};
//   const double values[] = {1, 2, 3, 4}, x[] = {1, 10};  // one block by rows: (1 2) above (3 4)
//   const qor::sparse_matrix_descr general{qor::sparse_general, qor::sparse_full, qor::sparse_non_unit};
//   double y[2];
//   qor::qor_sparse_d_bsr_mv_def_ker_i8_ry4(
//       0, 1, 0, row_begin, row_begin + 1, columns, values, 1, 0, x, y, qor::sparse_plain, &general, 0, 2);
//   // y := beta y + alpha op(A) x = {21, 43}
#pragma once
#include "sparse_matrix.h"

// clang-format off
// The block rows start .. end-1 of y := beta y + alpha op(A) x. Where A is transposed, or one triangle stands for both,
// y := y + op(A) x, anywhere in y: callers give each thread a vector of its own. Layout 0: blocks by rows.
#define QOR_SPARSE_DESCRIBED_BLOCKS(KERNEL, p, T, w, Int)                                                              \
  KERNEL(int64_t, p, bsr_mv_def_ker, w,                                                                                \
      (Int start, Int end, Int base, const Int* rows_start, const Int* rows_end, const Int* col_indx, const T* values, \
       scalar<T> alpha, scalar<T> beta, const T* x, T* y, int32_t operation, const sparse_matrix_descr* descr,         \
       Int layout, Int size))
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_DESCRIBED_BLOCKS, QOR_SPARSE_DECLARE)

}  // namespace qor
