#include "unpacked_forms.h"

namespace qor {

INSTANTIATE(cdouble, cdouble)
INSTANTIATE(double, cdouble)

}  // namespace qor
