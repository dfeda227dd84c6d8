// Short complex transforms as grids of compile-time size, whose columns and then rows are transformed: up to a quarter
// faster than passes. In single precision two columns, and then two rows, share each register.
#pragma once
#include "fft/direction.h"
#include "numeric/complex.h"

namespace qor::fft {

template<class T> using grid_kernel = void (*)(const T* in, T* out, direction way);

// Null for the lengths that have none. In may equal out.
template<class T> grid_kernel<T> find_grid_kernel(int64_t n);

}  // namespace qor::fft
