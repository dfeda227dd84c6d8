// Optimizers of matrices in compressed rows: they build nothing yet.
#include "qor_core_sparse.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace qor {

#define BUILD_NOTHING(result, name, arguments) \
  result name arguments { return sparse_ok; }
QOR_SPARSE_CSR_OPTIMIZERS(BUILD_NOTHING, i4, int32_t)
QOR_SPARSE_CSR_OPTIMIZERS(BUILD_NOTHING, i8, int64_t)

}  // namespace qor
