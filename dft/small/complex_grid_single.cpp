/*
 * Instantiates the lookup of complex grid kernels in single precision.
 */
#include "complex_grid_kernels.h"

template qor::dft::grid_kernel<qor::cfloat> qor::dft::find_grid_kernel<qor::cfloat>(int64_t);
