#include "complex_grid_kernels.h"

template qor::grid_kernel<qor::cfloat> qor::find_grid_kernel<qor::cfloat>(int64_t);
