#include "strided.h"

namespace qor::dft {

STRIDED_CODELETS(cfloat)

}  // namespace qor::dft
