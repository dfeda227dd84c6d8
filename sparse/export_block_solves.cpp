// Solves and sweeps on matrices of blocks, under all their names.
#include "qor_sparse_bsr_solves.h"

#include "block_solve.h"
#include "block_sweep.h"

namespace qor {

using namespace sparse;  // the lists name what algorithms are given

#define DEFINE(result, name, algorithm, parameters, given) \
  result name parameters { return algorithm given; }
FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_SOLVES, DEFINE)
FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_SWEEPS, DEFINE)

}  // namespace qor
