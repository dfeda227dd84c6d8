/*
 * Instantiates the grid lookup, with its kernels, for double-precision complex values.
 */
#include "complex_grid_kernels.h"

template qor::fft::grid_kernel<qor::cdouble> qor::fft::find_grid_kernel<qor::cdouble>(int64_t);
