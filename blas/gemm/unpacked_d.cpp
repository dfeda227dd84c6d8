#include "unpacked_forms.h"

namespace qor::blas {

INSTANTIATE(double, double)

}  // namespace qor::blas
