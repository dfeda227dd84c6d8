/*
 * Instantiates the real grids of lengths 261 to 400 in both precisions.
 */
#include "real_grid_kernels.h"

template qor::fft::real_grid<qor::cdouble> qor::fft::find_real_grid_between<qor::cdouble, 261, 400>(int64_t);
template qor::fft::real_grid<qor::cfloat> qor::fft::find_real_grid_between<qor::cfloat, 261, 400>(int64_t);
