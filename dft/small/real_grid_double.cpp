// Small multiples of primes: the convolution is done once for two columns.
#define FOR_MORE_REAL_GRIDS(X) \
  X(23, 4)                     \
  X(53, 2)                     \
  X(29, 4)                     \
  X(61, 2)                     \
  X(31, 4)                     \
  X(17, 8)                     \
  X(37, 4)                     \
  X(19, 8)                     \
  X(43, 4)                     \
  X(23, 8)                     \
  X(14, 14)                    \
  X(17, 12)                    \
  X(53, 4)                     \
  X(37, 6)                     \
  X(19, 12)                    \
  X(29, 8) X(17, 14) X(61, 4) X(41, 6, 0, 0) X(31, 8) X(43, 6) X(19, 14) X(37, 8) X(41, 8, 0, 0) X(43, 8) X(61, 6)
#include "real_grid_kernels.h"

// The list above must precede the include: find_real_grid expands it there, after the header's own
// list, and returns the first pair whose product is n, so 92 gives 23 x 4. A length in neither
// list gets an empty real_grid.
template qor::dft::real_grid<qor::cdouble> qor::dft::find_real_grid(int64_t);
