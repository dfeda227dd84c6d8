#include "unpacked_forms.h"

namespace qor {

INSTANTIATE(cfloat, cfloat)
INSTANTIATE(float, cfloat)

}  // namespace qor
