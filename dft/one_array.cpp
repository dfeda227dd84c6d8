#include "one_array.h"

#include <algorithm>
#include <cstdlib>

#include "fft/packed_spectrum.h"

namespace qor::dft {

using namespace fft;
namespace {

// One side of a transform, in reals.
struct side {
  int64_t dft_dim::* stride;
  int64_t size = 1;    // of an element
  int64_t origin;      // the first element of the first vector
  int64_t begin, end;  // of all its places
  int64_t row;         // places of a vector along the first axis

  side(const dft_descriptor* desc, int64_t offset, int64_t dft_dim::* stride, bool spectrum) : stride(stride) {
    const dft_dim_list &dims = desc->internal_dims, &batch = desc->internal_batch;
    const bool real = spectrum && desc->forward_domain == dft_real,
               half = real && (desc->conjugate_even_storage == dft_as_complex || dims.count > 2);
    if (half) size = 2;
    origin = begin = offset * size, end = begin + size;
    const auto add = [&](const dft_dim& d, int64_t length) {
      (d.*stride < 0 ? begin : end) += (length - 1) * apart(d);
      return length * apart(d);
    };
    for (int32_t k = dims.count - 1; k >= 0; --k) {
      const int64_t n = dims.items[k].length;
      row = add(dims.items[k], !real ? n : !half ? places_of(desc->packed_format, n).length : k ? n : bins_of(n));
    }
    for (int32_t k = 0; k < batch.count; ++k) add(batch.items[k], batch.items[k].length);
  }
  int64_t apart(const dft_dim& d) const { return d.*stride * size; }
};

}  // namespace

// Both sides lie alike, or one behind the other. Vectors along the first axis are read before they are written: where
// each has room of its own, its elements may lie differently. Not so in a packed plane on its way back, whose columns
// go first.
bool one_array_serves(const dft_descriptor* desc, direction way) {
  const dft_dim_list &dims = desc->internal_dims, &batch = desc->internal_batch;
  const side in(desc, desc->input_offset, &dft_dim::input_stride, way == backward),
      out(desc, desc->output_offset, &dft_dim::output_stride, way == forward);
  const int64_t room = in.apart(dims.items[0]) == out.apart(dims.items[0])
                           ? 0
                           : std::max({std::abs(in.row), std::abs(out.row), std::abs(in.row - out.row)});
  const auto alike = [&](const dft_dim& d) {
    return d.length <= 1 || (in.apart(d) == out.apart(d) && std::abs(in.apart(d)) >= room);
  };
  const bool packed = desc->forward_domain == dft_real && in.size == out.size,
             columns_first = packed && way == backward && dims.count == 2 && dims.items[1].length > 1;
  return in.end <= out.begin || out.end <= in.begin ||
         (in.origin == out.origin && std::all_of(dims.items + !columns_first, dims.items + dims.count, alike) &&
             std::all_of(batch.items, batch.items + batch.count, alike));
}

}  // namespace qor::dft
