// Short complex transforms as grids of compile-time size, whose columns and then rows are transformed: half as fast again
// as passes. In single precision two columns, and then two rows, share each register.
#pragma once
#include "dft/direction.h"
#include "numeric/complex.h"

namespace qor {

template<class T> using grid_kernel = void (*)(const T* in, T* out, direction way);

// Null for the lengths that have none. In may equal out.
template<class T> grid_kernel<T> find_grid_kernel(int64_t n);

// As many adjacent vectors as fill a register, whose elements are `stride` apart.
template<class T> using strided_grid_kernel = void (*)(const T* in, T* out, int64_t stride);
template<class T> strided_grid_kernel<T> find_strided_grid_kernel(int64_t n);   // forward

}  // namespace qor
