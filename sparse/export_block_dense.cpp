// Matrices of blocks with dense operands, under all their names.
#include "blocks_into_dense.h"
#include "qor_sparse_bsr_dense.h"

namespace qor {

using namespace sparse;
#define DEFINE_ONE(result, name, kernel, parameters, given) \
  result name parameters { return sparse::kernel given; }
#define DEFINE(p, T, w, Int)                              \
  QOR_SPARSE_BLOCKS_TIMES_DENSE(DEFINE_ONE, p, T, w, Int) \
  QOR_SPARSE_BLOCKS_INTO_DENSE(DEFINE_ONE, p, T, w, Int)
FOR_SPARSE(DEFINE)

}  // namespace qor
