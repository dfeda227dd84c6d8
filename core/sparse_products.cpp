// Products of sparse matrices in compressed rows.
#include "qor_core_sparse.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace qor {

#define DECLINE(result, name, arguments) \
  result name arguments { return sparse_not_supported; }
FOR_SPARSE_LIST(QOR_SPARSE_CSR_PRODUCT_SERVICES, DECLINE)

}  // namespace qor
