// Products with described matrices of blocks under all their names.
#include "described_blocks.h"
#include "qor_sparse_bsr_described.h"

namespace qor {

#define DEFINE_ONE(result, name, kernel, parameters, given) \
  result name parameters { return sparse::kernel given; }
#define DEFINE(p, T, w, Int) QOR_SPARSE_DESCRIBED_BLOCKS(DEFINE_ONE, p, T, w, Int)
using sparse::block_rows;
FOR_SPARSE(DEFINE)

}  // namespace qor
