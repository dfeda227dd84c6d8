// Very long transforms by the four-step method.
#pragma once
#include "dft_descriptor.h"

namespace qor {

// Gives a node its plan, or dft_no_split when the length has no two usable factors. T: complex type.
template<class T> int32_t init_data_1d_via_2d(dft_descriptor* node, dft_descriptor* root);

// Node kernels over that plan.
template<class T> int32_t four_step_fwd(void* in, void* out, dft_descriptor* node, void* work);
template<class T> int32_t four_step_bwd(void* in, void* out, dft_descriptor* node, void* work);

}  // namespace qor
