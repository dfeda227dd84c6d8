// Whether results have a place: an array of their own, or that of the input.
#pragma once
#include "dft_descriptor.h"
#include "fft/direction.h"

namespace qor::dft {

// Whether one array holds both sides, and results overwrite nothing that is still to be read.
bool one_array_serves(const dft_descriptor* desc, fft::direction way);

// In place, nobody asks for a second array.
inline bool has_place(const dft_descriptor* desc, fft::direction way, const void* in, const void* out) {
  return desc->placement == dft_in_place || (out && (out != in || one_array_serves(desc, way)));
}

}  // namespace qor::dft
