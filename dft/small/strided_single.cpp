#include "strided.h"

namespace qor {

STRIDED_CODELETS(cfloat)

}  // namespace qor
