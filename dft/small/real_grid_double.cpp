// Four or six times a prime: its convolution is done once for two columns.
#define FOR_MORE_REAL_GRIDS(X) X(29, 4) X(31, 4) X(43, 4) X(14, 14) X(53, 4) X(37, 6) X(61, 4) X(41, 6, 0, 0) X(43, 6) X(61, 6)
#include "real_grid_kernels.h"

template qor::real_grid<qor::cdouble> qor::find_real_grid(int64_t);
