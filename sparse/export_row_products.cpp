// The kernels of products and sums under all their names.
#include "addition.h"
#include "qor_sparse_products.h"
#include "symmetric_products.h"

namespace qor {

using namespace sparse;  // the lists name what algorithms are given

#define DEFINE(result, name, algorithm, parameters, given) \
  result name parameters { sparse::algorithm given; }
FOR_SPARSE_LIST(QOR_SPARSE_PRODUCT_KERNELS, DEFINE)

}  // namespace qor
