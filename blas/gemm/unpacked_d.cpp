#include "unpacked_forms.h"

namespace qor {

INSTANTIATE(double, double)

}  // namespace qor
