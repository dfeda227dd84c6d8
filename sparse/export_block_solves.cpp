// Solves and sweeps on matrices of blocks, under all their names.
#include "block_solve.h"
#include "block_sweep.h"
#include "exports.h"
#include "qor_sparse_bsr_solves.h"

namespace qor {

// Solves for one row of blocks. The kernel is given a position in the order of solving, and
// row_order turns it into the number of the row. Integer switches become bools by comparison with
// zero, so any nonzero value sets them.
#define SOLVE_BLOCK_ROW(lower)                                                                                        \
  solve_block_row<lower>(unit != 0, row_order[position], size, layout != 0, alpha, values, columns, bounds, diag_pos, \
      x, y, base, diagonal, type, transposed != 0)
// The lower and the upper kernel differ only in this template flag; they share all run-time
// arguments.
#define CALL_bsr_ntl_sv_ker SOLVE_BLOCK_ROW(true)
#define CALL_bsr_ntu_sv_ker SOLVE_BLOCK_ROW(false)
// Diagonal solves get just the diagonal blocks, neither values nor column indices, so no other
// block can enter the result.
#define CALL_bsr_ntd_sv_ker solve_diagonal_block(trans, row, size, alpha, x, y, diagonal)
#define CALL_bsr_ntd_sm_ker \
  solve_diagonal_block_with_columns(row, ld_blocks, size, layout, columns, alpha, x, y, diagonal)
// Solves a whole triangle in one call, without row_order or diag_pos. Begin and end come as
// separate arrays, so rows needn't lie one behind the other.
#define CALL_bsr_nt_sv_noopt \
  solve_triangle_of_blocks(  \
      rows, alpha, block_rows<T, Int>{values, columns, begin, end, size, base, layout != 0}, x, y, diag, uplo)
// Expands to the functions whose bodies are the macros above.
QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_SOLVES, DEFINE)

#define MATRIX \
  block_rows<T, Int> { values, columns, rows_ptr, rows_ptr + 1, size, *rows_ptr, false }
#define CALL_bsr_ng_lu_smoother_lower_solve_def smooth_lower_blocks(start, end, inverse, MATRIX, y, x)
#define CALL_bsr_ng_lu_smoother_upper_solve_def smooth_upper_blocks(start, end, limit, inverse, MATRIX, x, sum)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_SMOOTHER, DEFINE)

#define LIST \
  listed_blocks<T, Int> { values, counts, columns, size, base }
#define CALL_bsr_ng_fused_lower_solve \
  sweep_lower_blocks(start, end, size, LIST, y, x, inverse_by_object<T>(inverse, record->gemm))
#define CALL_bsr_ng_fused_upper_solve \
  sweep_upper_blocks(start, end, size, LIST, x, sum, work, inverse_by_object<T>(inverse, record->gemm))
#define CALL_complex_bsr_ng_fused_lower_solve sweep_lower_blocks(start, end, size, LIST, y, x, no_inverse())
#define CALL_complex_bsr_ng_fused_upper_solve \
  sweep_upper_blocks(start, end, size, LIST, x, sum, work, inverse_by_rows<T, true>{inverse})
#define DEFINE_COMPLEX(result, p, name, w, parameters) \
  DEFINE_WITH(result, p, name, w, parameters, return CALL_complex_##name)
QOR_SPARSE_FUSED_SWEEPS(DEFINE, DEFINE_COMPLEX, i4, int32_t)
QOR_SPARSE_FUSED_SWEEPS(DEFINE, DEFINE_COMPLEX, i8, int64_t)

}  // namespace qor
