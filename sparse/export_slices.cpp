// Products and solves on slices under all their names.
#include "qor_sparse_slices.h"
#include "scheduled_solve.h"
#include "sliced_product.h"

namespace qor {

#define DEFINE_ONE(result, name, kernel, parameters, given) \
  result name parameters { sparse::kernel given; }
#define DEFINE(p, T, w, Int) QOR_SPARSE_SLICED(DEFINE_ONE, p, T, w, Int)
FOR_SPARSE(DEFINE)

}  // namespace qor
