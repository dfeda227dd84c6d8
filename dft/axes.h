// The axes of a multi-dimensional transform, and the transform along one of them.
#pragma once
#include "arithmetic.h"
#include "batch_plan.h"
#include "lines.h"
#include "numeric/axes.h"
#include "slots.h"

namespace qor::dft {

inline axes axes_of(const dft_descriptor* root) {
  axes a{root->internal_rank, {}};
  for (int k = 0; k < a.rank; ++k, root = root->next_node)
    a.at[k] = {root->length, root->input_stride, root->output_stride};
  return a;
}
// Transforms whose elements are interleaved are one axis more, the lowest: along each other they are adjacent vectors.
inline axes interleaved(const axes& a, int64_t howmany) {
  axes all{a.rank + 1, {{howmany, 1, 1}}};
  std::copy_n(a.at, a.rank, all.at + 1);
  return all;
}
// One thread's share: `count` indices of the last axis that is not d.
inline axes share_of(axes a, int64_t d, int64_t count) {
  a.at[d == a.rank - 1 ? a.rank - 2 : a.rank - 1].length = count;
  return a;
}

inline auto kernel_call(dft_node_kernel kernel, dft_descriptor* node, void* work) {
  return [=](void* from, void* to) { return kernel(from, to, node, work); };
}

// Rows for transforms along axis d, or along any. The first one has no batch plan, and may lie as kernels need it.
template<class T> int64_t rows_bytes(const axes& a, int d) {
  if (d == 0 && a.at[0].in == 1 && a.at[0].out == 1) return 0;
  int64_t vectors = 1;
  for (int k = 0; k < a.rank; ++k) vectors *= k == d ? 1 : a.at[k].length;
  return rows_bytes<T>(a.at[d].length, vectors);
}
template<class T> int64_t rows_bytes(const axes& a) {
  int64_t most = 0;
  for (int k = 0; k < a.rank; ++k) most = std::max(most, rows_bytes<T>(a, k));
  return most;
}

// Adjacent vectors by their plan, their scale afterwards.
template<class T>
int32_t run_plan(const batch_plan<T>& plan, const lines<T>& in, const lines<T>& out, int64_t count, direction way,
    real_of<T> scale, void* rows) {
  using R = real_of<T>;
  plan.run(in.start, {in.stride, 1}, out.start, {out.stride, 1}, count, static_cast<T*>(rows), way);
  if (!(scale == 1))
    for (int64_t k = 0; k < out.length; ++k)
      dft_scale(2 * count, scale, reinterpret_cast<R*>(out.start + k * out.stride), 1);
  return dft_ok;
}

// Vectors along a node's axis: by its batch plan where they are adjacent, else row by row.
template<class T>
int32_t transform_vectors(const lines<T>& in, const lines<T>& out, int64_t count, dft_node_kernel kernel,
    dft_descriptor* node, void* rows, void* work) {
  using R = real_of<T>;
  const batch_plan<T>* const plan = batch_plan_marker<T>::plan_of(node);
  if (!plan || in.distance != 1 || out.distance != 1)
    return run_lines(in, out, count, rows, kernel_call(kernel, node, work));
  const direction way = kernel == slots<R>::complex_kernel(node, forward) ? forward : backward;
  return run_plan(*plan, in, out, count, way, slots<R>::scale(node, way), rows);
}

// Rows along `a`, then columns along `b` where the rows have come to.
template<class T>
int32_t transform_plane(T* in, T* out, const axis& a, const axis& b, dft_node_kernel kernel_a, dft_descriptor* node_a,
    dft_node_kernel kernel_b, dft_descriptor* node_b, void* rows, void* work) {
  const int32_t status = run_lines<T, T>(
      {in, a.length, a.in, b.in}, {out, a.length, a.out, b.out}, b.length, rows, kernel_call(kernel_a, node_a, work));
  if (status || b.length <= 1) return status;
  const lines<T> columns{out, b.length, b.out, a.out};
  return transform_vectors(columns, columns, a.length, kernel_b, node_b, rows, work);
}

// Axes before d that follow each other without a gap are one long row of adjacent vectors.
struct row_of_vectors {
  int64_t count;
  int axes;
};
inline row_of_vectors adjacent_below(const axes& a, int d) {
  const auto [first, in, out] = a.at[0];
  row_of_vectors v{first, 1};
  for (; v.axes < d && a.at[v.axes].in == in * v.count && a.at[v.axes].out == out * v.count; ++v.axes)
    v.count *= a.at[v.axes].length;
  return v;
}

// All vectors along axis d, from `in` to `out`; in place with the same array and strides.
template<class T>
int32_t transform_along(
    T* in, T* out, const axes& a, int d, dft_node_kernel kernel, dft_descriptor* node, void* rows, void* work) {
  const axis& along = a.at[d];
  if (along.length == 1 && in == out) return dft_ok;
  const auto [adjacent, dense] = adjacent_below(a, d);
  return for_each_index(a, dense, a.rank, d, [&](int64_t i, int64_t o) {
    return transform_vectors<T>({in + i, along.length, along.in, a.at[0].in},
        {out + o, along.length, along.out, a.at[0].out}, adjacent, kernel, node, rows, work);
  });
}

// The same with rows of its own.
template<class T>
int32_t transform_along(T* in, T* out, const axes& a, int d, dft_node_kernel kernel, dft_descriptor* node, void* work) {
  const work_area rows(rows_bytes<T>(a, d));
  return rows.missing ? int32_t(dft_no_memory) : transform_along(in, out, a, d, kernel, node, rows.get(), work);
}

// The axes from the third on, one after another; `node` is that of the first of them.
template<class T>
int32_t transform_further(T* data, const axes& a, dft_descriptor* node, direction way, void* rows, void* work) {
  int32_t status = dft_ok;
  for (int d = 2; d < a.rank && !status; ++d, node = node->next_node)
    status = transform_along(data, data, a, d, slots<real_of<T>>::complex_kernel(node, way), node, rows, work);
  return status;
}

}  // namespace qor::dft
