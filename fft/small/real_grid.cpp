/*
 * Finds the real grid of a length by passing it to the search for its range.
 */
#include "real_grid.h"

namespace qor::fft {

template<class T> real_grid<T> find_real_grid(int64_t n) {
  // Bounds are inclusive: 130 goes to the second range, 131 to the third. Above 2000 the last
  // search matches nothing and returns null pointers.
  return n <= 70    ? find_real_grid_between<T, 2, 70>(n)
         : n <= 130 ? find_real_grid_between<T, 71, 130>(n)
         : n <= 190 ? find_real_grid_between<T, 131, 190>(n)
         : n <= 260 ? find_real_grid_between<T, 191, 260>(n)
         : n <= 400 ? find_real_grid_between<T, 261, 400>(n)
                    : find_real_grid_between<T, 401, 2000>(n);
}
template real_grid<cdouble> find_real_grid(int64_t);
template real_grid<cfloat> find_real_grid(int64_t);

}  // namespace qor::fft
