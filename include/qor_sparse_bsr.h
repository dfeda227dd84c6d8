// Kernels on matrices of blocks behind handles: a header for each kind of them.
//
//   const int64_t row_begin[] = {0, 1}, columns[] = {0};
//   const double values[] = {2, 0, 1, 1}, x[] = {2, 3};  // one block by rows: (2 0) above (1 1)
//   double y[2], z[2];
//   qor::qor_sparse_d_bsr_nt_sv_noopt_i8_ry4(
//       1, 2, 0, 1, values, columns, row_begin, row_begin + 1, x, y, qor::sparse_non_unit, 0, 'L');  // A y = x: {1, 2}
//   qor::qor_sparse_d_bsr0ng_n_mv_ker_i8_ry4(0, 1, 2, 0, 0, 1, z, y, values, row_begin, columns);  // z := A y = {2, 3}
#pragma once
#include "qor_sparse_bsr_dense.h"
#include "qor_sparse_bsr_described.h"
#include "qor_sparse_bsr_products.h"
#include "qor_sparse_bsr_solves.h"
#include "qor_sparse_bsr_vector.h"
