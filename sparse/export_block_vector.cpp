// Matrices of blocks times a vector, under all their names.
#include "qor_sparse_bsr_vector.h"

#include "blocks_times_vector.h"

namespace qor {

#define DEFINE_ONE(result, name, kernel, parameters, given) \
  result name parameters { return sparse::kernel given; }
#define DEFINE(p, T, w, Int) QOR_SPARSE_BLOCK_PRODUCTS(DEFINE_ONE, p, T, w, Int)
FOR_SPARSE(DEFINE)

}  // namespace qor
