#define FOR_MORE_REAL_GRIDS(X)
#include "real_grid_kernels.h"

template qor::real_grid<qor::cdouble> qor::find_real_grid(int64_t);
