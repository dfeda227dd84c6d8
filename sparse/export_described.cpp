// Products with described matrices under all their names.
#include "described_product.h"
#include "qor_sparse_vector.h"

namespace qor {

#define DEFINE_ONE(result, name, kernel, parameters, given) \
  result name parameters {                                  \
    sparse::kernel given;                                 \
    return 0;                                               \
  }
#define DEFINE(p, T, w, Int) QOR_SPARSE_DESCRIBED(DEFINE_ONE, p, T, w, Int)
using sparse::case_of;
FOR_SPARSE(DEFINE)

}  // namespace qor
