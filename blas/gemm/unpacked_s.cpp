#include "unpacked_forms.h"

namespace qor::blas {

INSTANTIATE(float, float)

}  // namespace qor::blas
