// More of them than in double precision: where a length has none, a complex transform of its half serves, and that is
// less quick here if the half is odd or has larger factors than 5.
// clang-format off
#define FOR_MORE_REAL_GRIDS(X)                                                                                                             \
  X(11, 6) X(17, 4) X(37, 2, 0, 0) X(19, 4) X(13, 6) X(41, 2, 0, 0) X(22, 4) X(23, 4) X(17, 6) X(11, 10) X(19, 6) X(29, 4) X(31, 4)        \
  X(13, 10) X(17, 8) X(23, 6) X(37, 4) X(19, 8) X(27, 6) X(41, 4) X(17, 10) X(43, 4) X(29, 6) X(23, 8) X(31, 6) X(19, 10)                  \
  X(7, 28, 14, 14) X(33, 6) X(17, 12) X(26, 8) X(19, 12) X(23, 10) X(29, 8) X(39, 6) X(17, 14) X(61, 4) X(31, 8) X(19, 14) X(15, 18)       \
  X(29, 10) X(21, 14) X(17, 18) X(31, 10) X(26, 12) X(23, 14) X(19, 18) X(35, 10) X(14, 26) X(17, 22) X(21, 18) X(33, 12) X(29, 14)        \
  X(23, 18) X(26, 16) X(19, 22) X(31, 14) X(17, 26) X(33, 14) X(26, 18) X(22, 22) X(35, 14) X(19, 26) X(25, 22) X(22, 26) X(27, 22)        \
  X(33, 20) X(28, 24) X(25, 30) X(35, 22) X(39, 20) X(21, 38) X(36, 24) X(35, 30) X(42, 26) X(25, 50) X(45, 28) X(45, 30) X(35, 50)
#include "real_grid_kernels.h"

template qor::dft::real_grid<qor::cfloat> qor::dft::find_real_grid(int64_t);
