// What planes and boxes share that divide their work among threads themselves: the transforms along one axis, and how
// an array's vectors and planes are dealt out.
#pragma once
#include "backend.h"
#include "dft/axes.h"
#include "threads.h"

namespace qor {

// Transforms along an axis: a descriptor for one contiguous vector, and for adjacent ones a plan where that is faster.
template<class T> struct along_axis {
  dft_descriptor* vector = nullptr;
  batch_plan<T>* plan = nullptr;

  ~along_axis() {
    release_inner(vector);
    if (plan) dft_memory.free(plan);
  }

  // stride: of adjacent vectors; 0 if there are none.
  int32_t build(const inner& settings, int64_t stride) {
    if (const int32_t status = make_inner<real_of<T>>(&vector, settings)) return status;
    const int64_t n = settings.length;
    return batch_plan<T>::pays(n, stride) ? batch_plan<T>::create(&plan, n, {stride, 1}, stride, forward) : dft_ok;
  }

  template<direction Way> int32_t run(const lines<T>& in, const lines<T>& out, int64_t count, void* rows) const {
    if (plan && in.distance == 1 && out.distance == 1)
      return run_plan(*plan, in, out, count, Way, slots<real_of<T>>::scale(vector, Way), rows);
    return run_lines(in, out, count, rows, kernel_call(inner_kernel<Way>, vector, nullptr));
  }
};

// The axes of a committed descriptor; its transforms are one axis more.
inline axes axes_with_batch(const dft_descriptor* desc) {
  const auto axis_of = [](const dft_dim& d) { return axis{d.length, d.input_stride, d.output_stride}; };
  axes a{desc->internal_dims.count + 1, {}};
  for (int k = 0; k < a.rank - 1; ++k) a.at[k] = axis_of(desc->internal_dims.items[k]);
  a.at[a.rank - 1] = axis_of(desc->internal_batch.items[0]);
  return a;
}

inline constexpr team alone{nullptr, 0, 1};

// Where index `i` of the axes first .. rank-1 but `skip` lies on both sides, the lowest axis fastest.
struct place_of {
  int64_t in = 0, out = 0;
  place_of(const axes& a, int first, int64_t i, int skip = -1) {
    for (int k = first; k < a.rank; ++k) {
      if (k == skip) continue;
      in += i % a.at[k].length * a.at[k].in, out += i % a.at[k].length * a.at[k].out;
      i /= a.at[k].length;
    }
  }
};

// One thread's share of all vectors along axis d: at(place in the input, place in the output, count) for adjacent ones.
// The first axis has stride 1 on both sides.
template<class T, class At> int32_t share_along(const team& t, const axes& a, int d, const At& at) {
  constexpr int64_t block = bytes_together / int64_t(sizeof(T));
  int64_t adjacent = a.at[0].length, sets = 1;
  int dense = 1;
  for (; dense < d && a.at[dense].in == adjacent && a.at[dense].out == adjacent; ++dense)
    adjacent *= a.at[dense].length;
  for (int k = dense; k < a.rank; ++k)
    if (k != d) sets *= a.at[k].length;
  const int64_t blocks = (adjacent + block - 1) / block, end = share_begin(sets * blocks, t.index + 1, t.count);
  for (int64_t i = share_begin(sets * blocks, t.index, t.count), now; i < end; i += now) {
    const int64_t first = i % blocks;
    now = std::min(blocks - first, end - i);
    const place_of set(a, dense, i / blocks, d);
    const int64_t count = std::min(now * block, adjacent - first * block);
    if (const int32_t status = at(set.in + first * block, set.out + first * block, count)) return status;
  }
  return dft_ok;
}

// Both steps for each plane. As far as planes go round, every thread takes its own; the rest are shared by all, who
// wait between the steps. first(plane, team) and second(plane, team) do a thread's share; after a failure nothing is
// done, but waited for.
template<class First, class Second>
int32_t share_planes(const team& t, int64_t planes, int32_t status, const First& first, const Second& second) {
  const int64_t each = planes / t.count, shared = each * t.count;
  for (int64_t p = t.index * each; p < (t.index + 1) * each && !status; ++p) {
    status = first(p, alone);
    if (!status) status = second(p, alone);
  }
  if (shared == planes) return status;
  for (int64_t p = shared; p < planes && !status; ++p) status = first(p, t);
  t.wait();
  for (int64_t p = shared; p < planes && !status; ++p) status = second(p, t);
  return status;
}

}  // namespace qor
