/*
 * Defines the float kernels for block rows times dense operands.
 */
#include "export_bsr_dense.h"

namespace qor {
QOR_BSR_DENSE_ONE_CODE(DEFINE_ONE_CODE, float, s)
QOR_BSR_DENSE_THREE_CODES(DEFINE_THREE_CODES, float, s)
}
