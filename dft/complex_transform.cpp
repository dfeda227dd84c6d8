// Complex transforms of any rank from the one-dimensional kernels that the commit gave to each node. Nothing is
// computed here: vectors are brought to their kernels and back, first the planes of the two fastest axes, which
// fit a cache, then one further axis after another.
#include <algorithm>

#include "axes.h"
#include "qor_dft_compute.h"
#include "slots.h"

namespace qor::dft {
namespace {

// The planes of the two fastest axes, for every index of the others.
template<class T>
int32_t transform_planes(T* in, T* out, const axes& a, dft_node_kernel kernel_a, dft_node_kernel kernel_b,
    dft_descriptor* root, void* rows, void* work) {
  // The loop runs over the axes from index 2 on and hands out the offset of each plane, counted in
  // values, separately for input and output. With two axes there is a single plane. The first
  // kernel belongs to root and the second to its next node.
  return for_each_index(a, 2, a.rank, -1, [&](int64_t i, int64_t o) {
    return transform_plane(in + i, out + o, a.at[0], a.at[1], kernel_a, root, kernel_b, root->next_node, rows, work);
  });
}

// Needs at least two axes, because the second node is used without a test; transform sends rank 1
// another way.
template<class T>
int32_t transform_one(dft_descriptor* root, T* in, T* out, const axes& a, direction way, void* rows, void* work) {
  const auto kernel = [way](dft_descriptor* node) { return slots<real_of<T>>::complex_kernel(node, way); };
  // The planes carry the data from in to out. From then on the input is no longer read.
  dft_descriptor* const next = root->next_node;
  const int32_t status = transform_planes(in, out, a, kernel(root), kernel(next), root, rows, work);
  // The remaining axes work within the output array, so on_one_array puts the output strides on
  // both sides. The nodes continue with the third, since two are done. A failure in the planes
  // skips this step.
  return status ? status : transform_further(out, on_one_array(a, &axis::out), next->next_node, way, rows, work);
}

// Handles transforms that lie side by side, where value k of one transform is next to value k of
// the following one. Taking them together keeps neighbours in memory together, instead of walking
// through the whole array once for each transform.
template<class T>
int32_t transform_interleaved(
    dft_descriptor* root, T* in, T* out, const axes& a, int64_t howmany, direction way, void* work) {
  // The transforms themselves become an axis at index 0, with howmany entries. No kernel runs
  // along it, and the descriptor's own axes move up by one.
  const axes all = interleaved(a, howmany);
  const work_area rows(rows_bytes<T>(all));
  if (rows.missing) return dft_no_memory;
  // Index 1 is therefore the axis of root. This first pass also moves the data from in to out.
  const int32_t status =
      transform_along(in, out, all, 1, slots<real_of<T>>::complex_kernel(root, way), root, rows.get(), work);
  // Unlike transform_one, this goes on with the second node, because just one axis has been
  // transformed so far.
  return status ? status
                : transform_further(out, on_one_array(all, &axis::out), root->next_node, way, rows.get(), work);
}

// Separate arrays of real and imaginary parts. More axes than one have a back end of their own.
template<class R>
int32_t transform_split(dft_descriptor* root, R* const* in, R* const* out, const axes& a, int64_t in_distance,
    int64_t out_distance, int64_t howmany, direction way, void* work) {
  // Refusing here comes before any work, so the output is still untouched.
  if (a.rank != 1) return dft_not_served;
  const auto [n, in_stride, out_stride] = a.at[0];
  // With unit strides on both sides the lines can go to the kernel as they are, and no room for
  // copies is asked for. A stride on either side calls for rows, sized by the length and the
  // number of transforms.
  const work_area rows(in_stride == 1 && out_stride == 1 ? 0 : split_rows_bytes<R>(n, howmany));
  if (rows.missing) return dft_no_memory;
  // Each line is described by its two arrays, length, stride and the distance to the next. The
  // kernel receives pairs of pointers, as split_kernel_pum expects; the casts remove const from
  // the pairs because a node kernel takes plain void pointers.
  return run_split_lines<R>({{in[0], in[1]}, n, in_stride, in_distance},
      {{out[0], out[1]}, n, out_stride, out_distance}, howmany, rows.get(),
      [&, kernel = slots<R>::complex_kernel(root, way)](
          R* const* from, R* const* to) { return kernel(const_cast<R**>(from), const_cast<R**>(to), root, work); });
}

// Serves both rank 1 in transform and the exported entries for columns. The two descriptions may
// name the same array, which is how a call in place is made.
template<class T>
int32_t transform_lines(
    const lines<T>& in, const lines<T>& out, int64_t count, dft_node_kernel kernel, dft_descriptor* node, void* work) {
  // With a batch plan the buffer is sized by length and count alone. Otherwise the layout of both
  // sides counts too, so the size must come from the same lines that transform_vectors is given.
  const work_area buffer(
      batch_plan_marker<T>::plan_of(node) ? rows_bytes<T>(in.length, count) : rows_bytes(in, out, count));
  return buffer.missing ? int32_t(dft_no_memory) : transform_vectors(in, out, count, kernel, node, buffer.get(), work);
}

// `howmany` transforms from `in` to `out`; the same array in place.
template<class T>
int32_t transform(
    dft_descriptor* root, void* in, void* out, bool in_place, int64_t howmany, direction way, void* work) {
  // This is a local copy, so the changes made for a transform in place do not reach the
  // descriptor.
  axes a = axes_of(root);
  int64_t in_distance = root->input_distance, out_distance = root->output_distance;
  // In place, the input strides and distance hold for both sides, and whatever the descriptor says
  // about its output is disregarded. Without this, results would be written to positions other
  // than those the values came from.
  if (in_place) {
    for (int k = 0; k < a.rank; ++k) a.at[k].out = a.at[k].in;
    out_distance = in_distance;
  }
  // In split storage in and out are pairs of pointers and not values, so this branch has to come
  // before the casts below.
  if (root->complex_storage == dft_split)
    return transform_split(root, static_cast<real_of<T>* const*>(in), static_cast<real_of<T>* const*>(out), a,
        in_distance, out_distance, howmany, way, work);

  T *const from = static_cast<T*>(in), *const to = static_cast<T*>(out);
  // For a single axis, the transforms are the lines: the distance between transforms becomes the
  // distance between vectors, and howmany their number.
  if (a.rank == 1)
    return transform_lines<T>({from, a.at[0].length, a.at[0].in, in_distance},
        {to, a.at[0].length, a.at[0].out, out_distance}, howmany, slots<real_of<T>>::complex_kernel(root, way), root,
        work);
  // Both distances must be 1. A single transform gains nothing from the extra axis and takes the
  // loop below.
  if (in_distance == 1 && out_distance == 1 && howmany > 1)
    return transform_interleaved(root, from, to, a, howmany, way, work);
  // One buffer serves the transforms in turn, since they run one after another and have the same
  // shape.
  const work_area rows(rows_bytes<T>(a));
  if (rows.missing) return dft_no_memory;
  // Transform t starts t distances after the first: with a distance of 100, the third begins at
  // value 200. The first failure ends the loop, and the results already written stay in the
  // output.
  for (int64_t t = 0; t < howmany; ++t)
    if (const int32_t status =
            transform_one(root, from + t * in_distance, to + t * out_distance, a, way, rows.get(), work))
      return status;
  return dft_ok;
}

// ---- one thread's share

template<class T>
int32_t share_of_planes(void* in, void* out, const axes& a, dft_node_kernel kernel_a, dft_node_kernel kernel_b,
    dft_descriptor* root, void* work) {
  // The rows are allocated per call and thus per share, so threads do not write into each other's
  // copies. The axes passed in are already cut down to the share.
  const work_area buffer(rows_bytes<T>(a));
  if (buffer.missing) return dft_no_memory;
  return transform_planes(static_cast<T*>(in), static_cast<T*>(out), a, kernel_a, kernel_b, root, buffer.get(), work);
}

// By this stage the values are in the array that receives the result, so input and output are the
// same pointer. The index d must fit the node, as the kernel and the length of the axis have to
// agree.
template<class T>
int32_t share_of_axis(void* data, const axes& a, int64_t d, dft_node_kernel kernel, dft_descriptor* node, void* work) {
  return transform_along(static_cast<T*>(data), static_cast<T*>(data), a, int(d), kernel, node, work);
}

}  // namespace

}  // namespace qor::dft

namespace qor {
using namespace dft;

// The serial entries differ in direction and in whether one array stands for both sides. Those
// that return void report through status instead. In the 2_r entry the vectors run along the
// second axis, so stride_b steps within a vector and stride_a leads to the next. For the shares,
// share_of gets -1 when planes are divided and d when a further axis is worked on. The two axis
// entries differ in the strides they keep: input strides for a transform in place, output strides
// after one out of place.
#define EXPORTS(p, T)                                                                                                  \
  int32_t qor_dft_ry4_x##p##forward(dft_descriptor* root, void* data, int64_t n, void* work) {                         \
    return transform<T>(root, data, data, true, n, forward, work);                                                     \
  }                                                                                                                    \
  int32_t qor_dft_ry4_x##p##backward(dft_descriptor* root, void* data, int64_t n, void* work) {                        \
    return transform<T>(root, data, data, true, n, backward, work);                                                    \
  }                                                                                                                    \
  int32_t qor_dft_ry4_x##p##forward_out(dft_descriptor* root, void* in, void* out, int64_t n, void* work) {            \
    return transform<T>(root, in, out, false, n, forward, work);                                                       \
  }                                                                                                                    \
  int32_t qor_dft_ry4_x##p##backward_out(dft_descriptor* root, void* in, void* out, int64_t n, void* work) {           \
    return transform<T>(root, in, out, false, n, backward, work);                                                      \
  }                                                                                                                    \
  int32_t qor_dft_ry4_x##p##dft2d(void* data, const int64_t* stride_a, const int64_t* stride_b, dft_node_kernel a,     \
      dft_node_kernel b, dft_descriptor* node, void* work) {                                                           \
    const axes plane{2, {{node->length, *stride_a, *stride_a}, {node->next_node->length, *stride_b, *stride_b}}};      \
    return share_of_planes<T>(data, data, plane, a, b, node, work);                                                    \
  }                                                                                                                    \
  void qor_dft_ry4_##p##2_c_dft(void* data, const int64_t* stride, const int64_t* distance, const int64_t* count,      \
      dft_node_kernel kernel, dft_descriptor* node, int32_t* status, void* work) {                                     \
    const lines<T> vectors{static_cast<T*>(data), node->length, *stride, *distance};                                   \
    *status = transform_lines(vectors, vectors, *count, kernel, node, work);                                           \
  }                                                                                                                    \
  void qor_dft_ry4_##p##2_c_out_dft(void* in, void* out, const int64_t* in_stride, const int64_t* in_distance,         \
      const int64_t* out_stride, const int64_t* out_distance, const int64_t* count, dft_node_kernel kernel,            \
      dft_descriptor* node, int32_t* status, void* work) {                                                             \
    *status = transform_lines<T>({static_cast<T*>(in), node->length, *in_stride, *in_distance},                        \
        {static_cast<T*>(out), node->length, *out_stride, *out_distance}, *count, kernel, node, work);                 \
  }                                                                                                                    \
  void qor_dft_ry4_##p##2_r_dft(void* data, const int64_t* stride_a, const int64_t* stride_b, const int64_t* count,    \
      dft_node_kernel kernel, dft_descriptor* root, int32_t* status, void* work) {                                     \
    const lines<T> vectors{static_cast<T*>(data), root->next_node->length, *stride_b, *stride_a};                      \
    *status = transform_lines(vectors, vectors, *count, kernel, root->next_node, work);                                \
  }                                                                                                                    \
  int32_t qor_dft_ry4_##p##2_nd_par(                                                                                   \
      void* data, const int64_t* count, dft_node_kernel a, dft_node_kernel b, dft_descriptor* root, void* work) {      \
    return share_of_planes<T>(                                                                                         \
        data, data, share_of(on_one_array(axes_of(root), &axis::in), -1, *count), a, b, root, work);                   \
  }                                                                                                                    \
  int32_t qor_dft_ry4_##p##2_nd_out_par(void* in, void* out, const int64_t* count, dft_node_kernel a,                  \
      dft_node_kernel b, dft_descriptor* root, void* work) {                                                           \
    return share_of_planes<T>(in, out, share_of(axes_of(root), -1, *count), a, b, root, work);                         \
  }                                                                                                                    \
  int32_t qor_dft_ry4_##p##1_nd_par(void* data, const int64_t* count, const int64_t* d, dft_descriptor* root,          \
      dft_node_kernel kernel, dft_descriptor* node, void* work) {                                                      \
    return share_of_axis<T>(                                                                                           \
        data, share_of(on_one_array(axes_of(root), &axis::in), *d, *count), *d, kernel, node, work);                   \
  }                                                                                                                    \
  int32_t qor_dft_ry4_##p##1_nd_out_par(void* data, const int64_t* count, const int64_t* d, dft_descriptor* root,      \
      dft_node_kernel kernel, dft_descriptor* node, void* work) {                                                      \
    return share_of_axis<T>(                                                                                           \
        data, share_of(on_one_array(axes_of(root), &axis::out), *d, *count), *d, kernel, node, work);                  \
  }                                                                                                                    \
  void qor_dft_ry4_scatter_##p##_##p(                                                                                  \
      int64_t length, int64_t count, const void* rows, int64_t pitch, void* array, int64_t stride, int64_t distance) { \
    dft_scatter(length, count, static_cast<const T*>(rows), pitch, static_cast<T*>(array), stride, distance);          \
  }
// clang-format off
EXPORTS(z, cdouble) EXPORTS(c, cfloat)

}  // namespace qor
