/*
 * Instantiates the real grid lookup with bounds 261 and 400 in both precisions.
 */
#include "real_grid_kernels.h"

template qor::dft::real_grid<qor::cdouble> qor::dft::find_real_grid_between<qor::cdouble, 261, 400>(int64_t);
template qor::dft::real_grid<qor::cfloat> qor::dft::find_real_grid_between<qor::cfloat, 261, 400>(int64_t);
