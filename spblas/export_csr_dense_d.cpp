/*
 * Defines the double kernels for compressed rows times dense operands.
 */
#include "export_csr_dense.h"

namespace qor {
QOR_CSR_DENSE_PIECES_REAL(DEFINE, double, d)
}
