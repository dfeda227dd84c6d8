// Complex transforms of the lengths 2 to 64 in double precision, each one straight sequence of operations.
#pragma once
#include <array>

#include "fft/direction.h"
#include "numeric/complex.h"

namespace qor::fft {

// Length n in slot n - 2. In may equal out.
using small_transform = void (*)(const cdouble* in, cdouble* out, double scale, direction way);
extern const std::array<small_transform, 63> dft_z_small_transforms;

// The primitive layer is as quick for powers of two, and callers rely on its rounding.
constexpr bool has_small_kernel(int64_t n) { return n >= 2 && n <= 64 && (n & (n - 1)) != 0; }
// Those of 47 and 59 are so long that they outgrow what processors keep of instructions: a pass takes less time.
constexpr bool has_quick_kernel(int64_t n) { return n != 47 && n != 59 && has_small_kernel(n); }

}  // namespace qor::fft
