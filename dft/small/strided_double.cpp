#include "strided.h"

namespace qor {

STRIDED_CODELETS(cdouble)

}  // namespace qor
