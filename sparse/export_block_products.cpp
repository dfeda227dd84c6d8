// Products of sparse matrices of blocks, under all their names.
#include "qor_sparse_bsr_products.h"

#include "block_entries.h"

namespace qor {

using namespace sparse;  // the lists name what algorithms are given

#define DEFINE(result, name, algorithm, parameters, given) \
  result name parameters { algorithm given; }
FOR_SPARSE_LIST(QOR_SPARSE_PRODUCTS_OF_BLOCKS, DEFINE)

}  // namespace qor
