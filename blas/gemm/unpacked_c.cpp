/*
 * Instantiates the single-precision complex products, with A complex or real.
 */
#include "unpacked_forms.h"

namespace qor::blas {

INSTANTIATE(cfloat, cfloat)
INSTANTIATE(float, cfloat)

}  // namespace qor::blas
