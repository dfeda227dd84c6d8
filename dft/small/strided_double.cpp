#include "strided.h"

namespace qor::dft {

STRIDED_CODELETS(cdouble)

}  // namespace qor::dft
