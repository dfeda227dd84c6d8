// Very long transforms by the four-step method: a vector of N1 N2 elements is a matrix of N1 rows. Its columns are
// transformed and multiplied by roots of unity, then its rows; row i gives every N1-th element of the result.
// On one thread passes over the whole vector are as quick, while it fits the caches quicker. But their table is as long
// as the vector, and takes longer to fill than a transform; here it has some N1 + N2 entries, and the work is easily
// shared by threads.
#pragma once
#include "dft_descriptor.h"

namespace qor::dft {

// Gives a node its plan, or dft_no_split when the length has no two factors. T: complex type.
template<class T> int32_t init_data_1d_via_2d(dft_descriptor* node, dft_descriptor* root);

// Node kernels over that plan.
template<class T> int32_t four_step_fwd(void* in, void* out, dft_descriptor* node, void* work);
template<class T> int32_t four_step_bwd(void* in, void* out, dft_descriptor* node, void* work);

}  // namespace qor::dft
