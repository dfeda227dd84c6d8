#include "export_csr_dense.h"

namespace qor {
CSR_DENSE_PIECES_REAL(DEFINE, double, d)
}
