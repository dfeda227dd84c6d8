/*
 * Defines the cfloat kernels for block rows times dense operands, Hermitian ones included.
 */
#include "export_bsr_dense.h"

namespace qor {
BSR_DENSE_ONE_CODE(DEFINE_ONE_CODE, cfloat, c)
BSR_DENSE_THREE_CODES(DEFINE_THREE_CODES, cfloat, c)
BSR_HERMITIAN(DEFINE_THREE_CODES, cfloat, c)
}
