// Descriptors inside others: each does one-dimensional work for a back end or for the four-step method.
#pragma once
#include "fft/direction.h"
#include "dft_descriptor.h"

namespace qor::dft {

using namespace fft;

// One vector that lies by itself, committed through the lists of its kind.
struct inner {
  int64_t length;
  bool real = false;
  double forward_scale = 1, backward_scale = 1;
  int32_t threads = 1, placement = dft_out_of_place, half = dft_as_complex, packed = dft_ccs;
  const char* name = "";
  uint8_t flags = 0;  // of layout_flag
};
template<class Real> int32_t make_inner(dft_descriptor** out, const inner& settings);

// As a node's kernel; `in` and `out` may be one array.
template<direction Way> int32_t inner_kernel(void* in, void* out, dft_descriptor* desc, void*) {
  return (Way == forward ? desc->compute_forward : desc->compute_backward)(desc, in, out, nullptr, nullptr, nullptr);
}

inline void release_inner(dft_descriptor* desc) {
  if (desc) desc->release(desc);
}

}  // namespace qor::dft
