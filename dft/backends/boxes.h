// What planes and boxes share that divide their work among threads themselves: the transforms along one axis, and how
// an array's vectors and planes are dealt out.
#pragma once
#include "backend.h"
#include "dft/axes.h"
#include "dft/inner.h"
#include "threads.h"

namespace qor::dft {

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

// Shares the steps of one operation: step(first item, end, rows), with a buffer for rows.
struct step_shares {
  const dft_descriptor* desc;
  int64_t threads, rows_bytes;

  template<class Step> int32_t run(int64_t first, int64_t end, const Step& step) const {
    return in_shares(desc, threads, end - first, [&](int64_t begin, int64_t stop) {
      const work_area rows(rows_bytes);
      return rows.missing ? int32_t(dft_no_memory) : step(first + begin, first + stop, rows.get());
    });
  }

  // Two steps on planes of so many items. As far as planes go round, each thread takes whole ones, which stay in its
  // cache; the rest are shared.
  template<class First, class Second>
  int32_t run_planes(
      int64_t planes, int64_t items, const First& first, int64_t more_items, const Second& second) const {
    const int64_t whole = planes / threads * threads;
    int32_t status = run(0, whole, [&](int64_t p, int64_t end, void* rows) {
      int32_t status = dft_ok;
      for (; p < end && !status; ++p) {
        status = first(p * items, (p + 1) * items, rows);
        if (!status) status = second(p * more_items, (p + 1) * more_items, rows);
      }
      return status;
    });
    if (!status && whole < planes) status = run(whole * items, planes * items, first);
    if (!status && whole < planes) status = run(whole * more_items, planes * more_items, second);
    return status;
  }
};

// All vectors along an axis, dealt out in blocks of adjacent ones. The first axis has stride 1 on both sides.
template<class T> struct vectors_along {
  axes a;
  int d;
  row_of_vectors adjacent = adjacent_below(a, d);
  static constexpr int64_t block = bytes_together / int64_t(sizeof(T));
  int64_t blocks = (adjacent.count + block - 1) / block;

  int64_t items() const {
    int64_t n = blocks;
    for (int k = adjacent.axes; k < a.rank; ++k) n *= k == d ? 1 : a.at[k].length;
    return n;
  }
  // at(place in the input, in the output, count)
  template<class At> int32_t run(int64_t first, int64_t end, const At& at) const {
    return for_each_set(first, end, blocks, [&](int64_t set, int64_t begin, int64_t count) {
      const place_of start(a, adjacent.axes, set, d);
      const int64_t from = begin * block;
      return at(start.in + from, start.out + from, std::min(count * block, adjacent.count - from));
    });
  }
  // The step that transforms them where they lie.
  template<direction Way> auto step(const along_axis<T>& transform, T* data) const {
    return [=, this, &transform](int64_t first, int64_t end, void* rows) {
      return run(first, end, [&](int64_t, int64_t at, int64_t count) {
        const lines<T> v{data + at, a.at[d].length, a.at[d].out, 1};
        return transform.template run<Way>(v, v, count, rows);
      });
    };
  }
};

}  // namespace qor::dft
