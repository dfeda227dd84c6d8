#include "unpacked_forms.h"

namespace qor {

INSTANTIATE(float, float)

}  // namespace qor
