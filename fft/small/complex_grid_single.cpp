/*
 * Instantiates the grid lookup, with its kernels, for single-precision complex values.
 */
#include "complex_grid_kernels.h"

template qor::fft::grid_kernel<qor::cfloat> qor::fft::find_grid_kernel<qor::cfloat>(int64_t);
