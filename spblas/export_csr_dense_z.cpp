/*
 * Defines the cdouble kernels for compressed rows times dense operands.
 */
#include "export_csr_dense.h"

namespace qor {
CSR_DENSE_PIECES_COMPLEX(DEFINE, cdouble, z)
}
