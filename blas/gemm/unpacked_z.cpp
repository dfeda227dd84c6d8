/*
 * Instantiates the double-precision complex products, with A complex or real.
 */
#include "unpacked_forms.h"

namespace qor::blas {

INSTANTIATE(cdouble, cdouble)
INSTANTIATE(double, cdouble)

}  // namespace qor::blas
