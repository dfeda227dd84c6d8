// The full convolution of two real vectors: to[k] is the sum of a[i] b[k-i], k = 0 .. na+nb-2. `to` overlaps neither.
#pragma once
#include <cstdint>

namespace qor::primitives {

// Statuses of pum_status.
int32_t pum_conv_d_1d(const double* a, int32_t na, const double* b, int32_t nb, double* to);
int32_t pum_conv_s_1d(const float* a, int32_t na, const float* b, int32_t nb, float* to);

}  // namespace qor::primitives
