/*
 * Instantiates the lookup of complex grid kernels in double precision.
 */
#include "complex_grid_kernels.h"

template qor::dft::grid_kernel<qor::cdouble> qor::dft::find_grid_kernel<qor::cdouble>(int64_t);
