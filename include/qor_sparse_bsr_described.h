// Matrices of blocks times a vector, for every description of the matrix and every operation. The list writes
// KERNEL(result, exported name, name, (parameters), (what the algorithm is given)) for one type and one index width.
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

// The block rows start .. end-1 of y := beta y + alpha op(A) x. Where A is transposed, or one
// triangle stands for both, y := y + op(A) x, anywhere in y (see case_of): callers give each
// thread a vector of its own. Layout 0: blocks by rows.
// clang-format off
#define QOR_SPARSE_DESCRIBED_BLOCKS(KERNEL, p, T, w, Int)                                                              \
  KERNEL(int64_t, qor_sparse_##p##_bsr_mv_def_ker_##w##_ry4, multiply_described_blocks,                                \
         (Int start, Int end, Int base, const Int* rows_start, const Int* rows_end, const Int* col_indx,               \
          const T* values, scalar<T> alpha, scalar<T> beta, const T* x, T* y, int32_t operation,                       \
          const sparse_matrix_descr* descr, Int layout, Int size),                                                     \
         (start, end, block_rows<T, Int>{values, col_indx, rows_start, rows_end, size, base, layout != 0},             \
          value_of<T>(alpha), value_of<T>(beta), x, y, operation, *descr))
// clang-format on

namespace qor {

#define QOR_DECLARE_KERNEL(result, name, kernel, parameters, given) QOR_EXPORT result name parameters;
#define DECLARE(p, T, w, Int) QOR_SPARSE_DESCRIBED_BLOCKS(QOR_DECLARE_KERNEL, p, T, w, Int)
FOR_SPARSE(DECLARE)
#undef DECLARE
#undef QOR_DECLARE_KERNEL

}  // namespace qor
