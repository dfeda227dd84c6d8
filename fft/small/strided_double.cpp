#include "strided.h"

namespace qor::fft {

STRIDED_CODELETS(cdouble)

}  // namespace qor::fft
