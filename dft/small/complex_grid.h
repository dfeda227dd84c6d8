// Short complex transforms in single precision as grids of compile-time size, whose columns and then rows are
// transformed, two sharing each register: up to a quarter faster than passes. In double precision they gain nothing.
#pragma once
#include "dft/direction.h"
#include "numeric/complex.h"

namespace qor {

using grid_kernel = void (*)(const cfloat* in, cfloat* out, direction way);

// Null for the lengths that have none. In may equal out.
grid_kernel find_grid_kernel(int64_t n);

}  // namespace qor
