// How many threads a transform is worth: the first step of every commit of the default engine.
#pragma once
#include "dft_descriptor.h"

namespace qor::dft {

// For the engines named d or s (precision), c2c or r2c, 1d or md. Sets thread_count and the layout flags.
template<int32_t Precision, int32_t Domain, bool Multi>
int32_t choose_threads(dft_descriptor* desc, int32_t parallel_allowed);

}  // namespace qor::dft
