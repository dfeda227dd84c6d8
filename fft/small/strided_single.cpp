#include "strided.h"

namespace qor::fft {

STRIDED_CODELETS(cfloat)

}  // namespace qor::fft
