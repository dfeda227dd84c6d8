// Products with described matrices of blocks under all their names.
#include "described_blocks.h"
#include "exports.h"
#include "qor_sparse_bsr_described.h"

namespace qor {

#define CALL_bsr_mv_def_ker                                                                                    \
  multiply_described_blocks(start, end,                                                                        \
      block_rows<T, Int>{values, col_indx, rows_start, rows_end, size, base, layout != 0}, value_of<T>(alpha), \
      value_of<T>(beta), x, y, operation, *descr)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_DESCRIBED_BLOCKS, DEFINE)

}  // namespace qor
