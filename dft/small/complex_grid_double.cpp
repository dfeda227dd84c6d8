#include "complex_grid_kernels.h"

template qor::grid_kernel<qor::cdouble> qor::find_grid_kernel<qor::cdouble>(int64_t);
