// Matrices of blocks times a vector, under all their names.
#include "blocks_times_vector.h"
#include "exports.h"
#include "qor_sparse_bsr_vector.h"

namespace qor {

// Arguments common to the kernels below, in the order they expect: beta before alpha and y before
// x. Swapping such a pair may well compile, as both have like types.
#define GIVEN start, end, size, base, beta, alpha, y, x, values, rows_ptr, col_indx
#define CALL_bsr0ng_n_mv_ker multiply_blocks<0>(GIVEN)
#define CALL_bsr1ng_n_mv_ker multiply_blocks<1>(GIVEN)
#define CALL_bsr0nt_n_mv_ker multiply_triangle<0>(GIVEN, descr)
#define CALL_bsr1nt_n_mv_ker multiply_triangle<1>(GIVEN, descr)
#define CALL_bsr0nblt_n_mv_ker multiply_triangle_of_blocks<0>(GIVEN, descr)
#define CALL_bsr1nblt_n_mv_ker multiply_triangle_of_blocks<1>(GIVEN, descr)
// Runs over all rows from 0, and takes the layout at run time instead of as a template argument.
#define CALL_bsr_ng_avx512_sp_mv \
  multiply_all_blocks(layout, 0, int64_t(rows), size, base, beta, alpha, y, x, values, rows_ptr, col_indx)
#define CALL_block_diag_mv_ker add_block_residual(start, end, size, diag, x, b, z)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_PRODUCTS, DEFINE)

}  // namespace qor
