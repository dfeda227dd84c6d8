// Solves, sweeps and bands under all their names.
#include "bands.h"
#include "dense_block_solve.h"
#include "exports.h"
#include "gauss_seidel.h"
#include "lu_smoother.h"
#include "qor_sparse_solves.h"

namespace qor {

// Ties the exported names of row solves, dense block solves, Gauss-Seidel steps, LU smoothers and
// band products to their templates. For triangular rows the caller gives a position, and
// order[pos] turns it into the row to solve; rows must come in an order in which the unknowns they
// read are already solved.
#define CALL_csr_ntl_sv_ker \
  solve_lower_row(unit != 0, order[pos], value_of<T>(alpha), values, col_indx, rows_start, diag_pos, rhs, x, base)
#define CALL_csr_ntu_sv_ker \
  solve_upper_row(unit != 0, order[pos], value_of<T>(alpha), values, col_indx, rows_end, diag_pos, rhs, x, base)
// Takes row directly and no column indices: with a diagonal matrix no unknown depends on another,
// so no order has to be kept.
#define CALL_csr_ntd_sv_ker solve_diagonal_row(unit != 0, row, value_of<T>(alpha), values, diag_pos, rhs, x)
#define CALL_csr_ctd_sv_ker solve_conjugated_diagonal_row(unit != 0, row, value_of<T>(alpha), values, diag_pos, rhs, x)
// DEFINE_DONE runs the call as a statement and then returns result(), which is 0, since these
// solves have no status to pass on.
QOR_FOR_SPARSE_LIST(QOR_SPARSE_ROW_SOLVES, DEFINE_DONE)

#define CALL_dense_l_sv8x8 solve_lower_block<8>(block, rhs, x, inv_diag)
#define CALL_dense_u_sv8x8 solve_upper_block<8>(block, rhs, x, inv_diag)
#define CALL_dense_l_sv64x64 solve_lower_block<64>(block, rhs, x, inv_diag)
#define CALL_dense_u_sv64x64 solve_upper_block<64>(block, rhs, x, inv_diag)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_DENSE_SOLVES, DEFINE)

#define STEP(y) \
  gauss_seidel_step(n, base, values, rows_start, rows_end, col_indx, value_of<T>(alpha), rhs, x, y, descr->mode)
#define CALL_csr__g_n_symgs_def STEP(static_cast<T*>(nullptr))
#define CALL_csr__g_n_symgs_mv_def STEP(y)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_GAUSS_SEIDEL, DEFINE)

#define CALL_csr_lu_smoother_def_ker smooth_plain_rows(int64_t(end) - start, diag, values, row_ptr, col_indx, x, rhs)
#define CALL_csr_lu_smoother_opt_ker smooth_compact_rows(rows, near_count, far_count, offsets, values, diag, x, rhs)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_LU_SMOOTHERS, DEFINE_DONE)

#define CALL_dia_mv_ker \
  multiply_bands(       \
      full_blocks, last_rows, cols, piece_ptr, first_col, values, value_of<T>(alpha), value_of<T>(beta), x, y)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_BANDS, DEFINE)

}  // namespace qor
