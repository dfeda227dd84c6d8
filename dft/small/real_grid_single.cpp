// More of them than in double precision: where a length has none, a complex transform of its half serves, and that is less
// quick here if the half is odd or has larger factors than 5.
#define FOR_MORE_REAL_GRIDS(X)                                                                                                   \
  X(11, 6) X(13, 6) X(22, 4) X(7, 14) X(26, 4) X(11, 10) X(13, 10) X(33, 4) X(36, 4) X(27, 6) X(44, 4) X(49, 4) X(33, 6) X(26, 8) X(39, 6) \
  X(33, 8) X(15, 18) X(21, 14) X(20, 20) X(25, 30) X(45, 30)
#include "real_grid_kernels.h"

template qor::real_grid<qor::cfloat> qor::find_real_grid(int64_t);
