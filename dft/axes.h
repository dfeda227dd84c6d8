// The axes of a multi-dimensional transform, walks over them, and the transform along one of them.
#pragma once
#include "lines.h"
#include "slots.h"

namespace qor {

struct axis {
  int64_t length, in, out;
};          // strides of the two arrays; the same array in place

inline constexpr int most_axes = 7;
struct axes {
  int rank;
  axis at[most_axes + 1];   // room for a batch beside them
};
inline axes axes_of(const dft_descriptor* root) {
  axes a{root->internal_rank, {}};
  for (int k = 0; k < a.rank; ++k, root = root->next_node)
    a.at[k] = {root->length, root->input_stride, root->output_stride};
  return a;
}
// Both arrays with the strides of one.
inline axes on_one_array(axes a, int64_t axis::* strides) {
  for (axis& each : a.at) each.in = each.out = each.*strides;
  return a;
}
// One thread's share: `count` indices of the last axis that is not d.
inline axes share_of(axes a, int64_t d, int64_t count) {
  a.at[d == a.rank - 1 ? a.rank - 2 : a.rank - 1].length = count;
  return a;
}

// at(offset in the input, offset in the output) for every index of the axes first .. last-1 but `skip`, the lowest
// axis fastest. The first status that is not 0 ends the walk.
template<class At>
int32_t for_each_index(const axes& a, int first, int last, int skip, const At& at, int64_t in = 0, int64_t out = 0) {
  while (last > first && last - 1 == skip) --last;
  if (last <= first) return at(in, out);
  const axis& slowest = a.at[last - 1];
  for (int64_t i = 0; i < slowest.length; ++i)
    if (const int32_t status = for_each_index(a, first, last - 1, skip, at, in + i * slowest.in, out + i * slowest.out))
      return status;
  return dft_ok;
}

inline auto kernel_call(dft_node_kernel kernel, dft_descriptor* node, void* work) {
  return [=](void* from, void* to) { return kernel(from, to, node, work); };
}

// Rows for transforms along any axis.
template<class T> int64_t rows_bytes(const axes& a) {
  int64_t longest = 0;
  for (int k = 0; k < a.rank; ++k) longest = std::max(longest, a.at[k].length);
  return rows_bytes<T>(longest);
}

// All vectors along axis d, from `in` to `out`; in place with the same array and strides.
template<class T>
int32_t transform_along(
    T* in, T* out, const axes& a, int d, dft_node_kernel kernel, dft_descriptor* node, void* rows, void* work) {
  const axis& along = a.at[d];
  if (along.length == 1 && in == out) return dft_ok;
  // Axes that follow each other without a gap are one long row of adjacent vectors.
  const auto [first, in_apart, out_apart] = a.at[0];
  int64_t adjacent = first;
  int dense = 1;
  for (; dense < d && a.at[dense].in == in_apart * adjacent && a.at[dense].out == out_apart * adjacent; ++dense)
    adjacent *= a.at[dense].length;
  return for_each_index(a, dense, a.rank, d, [&](int64_t i, int64_t o) {
    return run_lines<T, T>({in + i, along.length, along.in, in_apart}, {out + o, along.length, along.out, out_apart},
        adjacent, rows, kernel_call(kernel, node, work));
  });
}

}  // namespace qor
