#define FOR_MORE_REAL_GRIDS(X) X(12, 12) X(14, 14) X(40, 10)
#include "real_grid_kernels.h"

template qor::real_grid<qor::cdouble> qor::find_real_grid(int64_t);
