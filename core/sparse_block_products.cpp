// Products of sparse matrices in rows of blocks: not served yet.
#include "qor_core_sparse.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace qor {

#define DECLINE(result, name, arguments) \
  result name arguments { return sparse_not_supported; }
FOR_SPARSE_LIST(QOR_SPARSE_BSR_PRODUCT_SERVICES, DECLINE)

}  // namespace qor
