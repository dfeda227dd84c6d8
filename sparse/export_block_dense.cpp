// Matrices of blocks with dense operands, under all their names.
#include "blocks_into_dense.h"
#include "exports.h"
#include "qor_sparse_bsr_dense.h"

namespace qor {

// Multiplies rows of blocks by a dense matrix. One array of positions serves for both bounds,
// since a row ends where the next begins. Any nonzero layout sets its own flag, but the last
// argument is true only if both layouts are exactly 1.
#define CALL_bsr_ng_n_mm_rows                                                                                   \
  multiply_dense(start, end,                                                                                    \
      block_rows<T, Int>{values, col_indx, rows_ptr, rows_ptr + 1, size, base, block_layout != 0}, alpha, beta, \
      dense_operands<T>{columns, b, ldb, c, ldc}, dense_layout != 0, dense_layout == 1 && block_layout == 1)
// The CALL_ macros name parameters that the list declares, so a parameter renamed there must be
// renamed in them too.
QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCKS_TIMES_DENSE, DEFINE)

#define ALL_OF_B block_rows<T, Int>{b_values, b_columns, b_begin, b_end, size, 0, b_layout != 0}
#define CALL_bsr_ng_n_spmmd_f_ker \
  add_block_row_product<true>(count, a_columns, a_values, ALL_OF_B, alpha, a_layout != 0, c, ldc)
#define CALL_bsr_ng_n_spmmd_c_ker                                                          \
  add_block_row_product<false>(count, a_columns, a_values, ALL_OF_B, alpha, a_layout != 0, \
      scaled_block_row(size, n, beta, c, ldc, int64_t(first) * size), ldc)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCKS_INTO_DENSE, DEFINE)

}  // namespace qor
