// The default engine's commit of complex transforms: a one-dimensional kernel for each node, then the entries
// that compute.
#include "axes.h"
#include "four_step.h"
#include "node_setup.h"
#include "one_array.h"
#include "qor_dft_compute.h"
#include "threads.h"

namespace qor::dft {
namespace {

// The kernel of split storage sits in the node's complex slot like the others, so in and out come
// as plain pointers, though each leads to a pair of arrays, the real part first. The values of
// each part must be adjacent; transform_split sees to lines with strides.
template<class T, direction Way> int32_t split_kernel_pum(void* in, void* out, dft_descriptor* node, void* work) {
  using R = real_of<T>;
  const auto from = static_cast<R* const*>(in), to = static_cast<R* const*>(out);
  const auto spec = static_cast<const pum_dft_spec*>(slots<R>::split_spec(node));
  const int32_t status =
      (Way == forward ? pum<R>::split_fwd : pum<R>::split_inv)(from[0], from[1], to[0], to[1], spec, work);
  if (status != pum_ok) return dft_status_from_pum(status);
  // The scale is applied after the transform, to both parts alike, and a scale of 1 saves the two
  // extra passes.
  if (const R scale = slots<R>::scale(node, Way); scale != 1)
    for (int part = 0; part < 2; ++part) dft_scale(node->length, scale, to[part], 1);
  return dft_ok;
}

template<class R> void set_kernels(dft_descriptor* node, dft_node_kernel fwd, dft_node_kernel bwd) {
  slots<R>::complex_kernel(node, forward) = fwd;
  slots<R>::complex_kernel(node, backward) = bwd;
}

// False leaves the vector to the next choice in set_up_node, so a refusal is not an error. Taken
// are single axes with unit strides and a log2_length of at least 16.
template<class T> bool four_step_takes(dft_descriptor* node, dft_descriptor* root) {
  using R = real_of<T>;
  if (root->internal_rank != 1 || root->input_stride != 1 || root->output_stride != 1 || node->log2_length < 16)
    return false;
  // From 32 MB on they are as quick as passes, whose tables take longer to fill than several transforms. But callers
  // with memory of their own count on passes.
  constexpr int64_t long_vector = (32 << 20) / sizeof(T);
  // For cdouble, at 16 bytes, the limit is 33554432 / 16 = 2097152 values; for cfloat, at 8 bytes,
  // it is 4194304. With a create_config, too_long decides instead. A vector below the limit still
  // passes when the workspace setting is dft_avoid.
  const bool too_short = root->create_config ? !too_long<R>(node->length) : node->length < long_vector;
  if (too_short && root->workspace != dft_avoid) return false;
  // A failed setup is not reported: the node goes on to the other kernels. The slots are filled
  // after the setup succeeded, so that four_step_fwd and four_step_bwd do not meet a node without
  // their data.
  if (init_data_1d_via_2d<T>(node, root) != dft_ok) return false;
  set_kernels<R>(node, four_step_fwd<T>, four_step_bwd<T>);
  if (root->number_of_transforms == 1) node->layout_flags |= one_four_step;
  return true;
}

// Single precision has two kernels that need no specification.
template<class T> bool codelet_takes(dft_descriptor* node, const dft_descriptor* root) {
  if constexpr (std::is_same_v<T, cfloat>) {
    if (root->input_stride != 1 || root->output_stride != 1 || (node->length != 2 && node->length != 4)) return false;
    node->length == 2 ? set_kernels<float>(node, dft_s_c2c_codelet_fwd_n2, dft_s_c2c_codelet_bwd_n2)
                      : set_kernels<float>(node, dft_s_c2c_codelet_fwd_n4, dft_s_c2c_codelet_bwd_n4);
    // set_up_node returns as soon as this function says true, so no specification is made for the
    // node, and the field has to say so.
    node->uses_pum_spec = 0;
    return true;
  }
  return false;
}

// Adjacent vectors get a plan for many at once, where that pays: those of further axes, and transforms side by side.
template<class T> int32_t add_batch_plan(dft_descriptor* node, const dft_descriptor* root) {
  const bool in_place = root->placement == dft_in_place;
  // In place, the output stride or distance has no say, because input and output share one layout.
  const auto adjacent = [&](int64_t in, int64_t out) { return in == 1 && (in_place || out == 1); };
  const bool side_by_side = root->number_of_transforms > 1 && adjacent(root->input_distance, root->output_distance);
  // The share is what one thread gets of the first axis, rounded up: 10 values on 4 threads give
  // (10 + 3) / 4 = 3.
  const int64_t stride = in_place ? node->input_stride : node->output_stride, threads = root->thread_count,
                share = (root->length + threads - 1) / threads;
  const bool columns = node != root && adjacent(root->input_stride, root->output_stride);
  // Here dft_ok means that the node stays without a plan; set_up_node gives it the ordinary
  // complex kernels in either case. A back end that is already present is left alone.
  if (node->backend || !(side_by_side || columns) || !batch_plan<T>::pays(node->length, stride)) return dft_ok;
  // For columns in single precision, an odd share rules the plan out: a first axis of 10 on 4
  // threads gives 3 and no plan, while 16 on 4 gives 4 and goes on.
  if (std::is_same_v<T, cfloat> && !side_by_side && threads > 1 && share % 2 != 0) return dft_ok;
  batch_plan<T>* plan;
  if (const int32_t status = batch_plan<T>::create(&plan, node->length, {stride, 1}, stride, forward)) return status;
  // The two fields belong together: the marker's address tells whose data backend_data is, and
  // transform_lines later asks the marker for the plan. After a failed create neither is touched.
  node->backend = &batch_plan_marker<T>::record, node->backend_data = plan;
  return dft_ok;
}

template<class T> int32_t set_up_node(dft_descriptor* node, dft_descriptor* root) {
  using R = real_of<T>;
  const bool split = root->complex_storage == dft_split;
  // Both choices work on interleaved values, so split storage passes them by. They cannot compete,
  // as one starts at a log2_length of 16 and the other takes lengths 2 and 4.
  if (!split && (four_step_takes<T>(node, root) || codelet_takes<T>(node, root))) return dft_ok;
  const pum_kind& kind = split ? pum<R>::split : pum<R>::complex;
  if (counts_sizes(root->create_config)) return node_create_spec<R>(kind, node, root);  // and nothing that computes
  if (split) {
    node->uses_pum_spec = 1;
    set_kernels<R>(node, split_kernel_pum<T, forward>, split_kernel_pum<T, backward>);
    return node_create_spec<R>(kind, node, root);
  }
  // The plan comes before the kernels and does not replace them: a node with a plan still gets its
  // complex slots filled.
  if (const int32_t status = add_batch_plan<T>(node, root)) return status;
  return set_complex_kernels<T>(node, root);
}

// ---- compute entries

template<class T> struct engine;
// The letter is pasted into the names of the entries, so that compute can pick them by value type:
// z with cdouble gives qor_dft_ry4_xzforward. The parallel drivers want the address of the
// descriptor pointer, hence the two wrappers.
#define ENGINE(p, T)                                                                                            \
  template<> struct engine<T> {                                                                                 \
    static constexpr auto fwd = qor_dft_ry4_x##p##forward, bwd = qor_dft_ry4_x##p##backward;                    \
    static constexpr auto fwd_out = qor_dft_ry4_x##p##forward_out, bwd_out = qor_dft_ry4_x##p##backward_out;    \
    static constexpr auto plane = qor_dft_ry4_x##p##dft2d;                                                      \
    static int32_t parallel(direction way, dft_descriptor* root, void* data, void* work) {                      \
      return (way == forward ? qor_dft_compute_forward_##p##_par : qor_dft_compute_backward_##p##_par)(         \
          &root, data, work);                                                                                   \
    }                                                                                                           \
    static int32_t parallel_out(direction way, dft_descriptor* root, void* in, void* out, void* work) {         \
      return (way == forward ? qor_dft_compute_forward_##p##_out_par : qor_dft_compute_backward_##p##_out_par)( \
          &root, in, out, work);                                                                                \
    }                                                                                                           \
  };
// clang-format off
ENGINE(z, cdouble) ENGINE(c, cfloat)
// clang-format on

// The entry for planes out of place; the exported one knows a single array.
template<class T>
int32_t plane_out(void* in, void* out, const int64_t* in_a, const int64_t* in_b, const int64_t* out_a,
    const int64_t* out_b, dft_node_kernel a, dft_node_kernel b, dft_descriptor* node, void* work) {
  // The strides of input and output stay apart here, whereas the exported plane entry uses one
  // stride per axis for both. The second axis takes its length from next_node, so the node must
  // have one.
  const axes plane{2, {{node->length, *in_a, *out_a}, {node->next_node->length, *in_b, *out_b}}};
  const work_area rows(rows_bytes<T>(plane));
  return rows.missing ? int32_t(dft_no_memory)
                      : transform_plane(static_cast<T*>(in), static_cast<T*>(out), plane.at[0], plane.at[1], a, node, b,
                            node->next_node, rows.get(), work);
}

// Interleaved callers pass the input in a0 and the output in a1. Split callers pass real and
// imaginary input in a0 and a1, and the output parts in a2 and a3. In place, the input arrays also
// receive the result.
template<class T, bool Multi, bool InPlace, direction Way>
int32_t compute(dft_descriptor* root, void* a0, void* a1, void* a2, void* a3, void*) {
  using R = real_of<T>;
  const bool split = root->complex_storage == dft_split;
  if (!has_place(root, Way, a0, split ? a2 : a1) || (split && !has_place(root, Way, a1, a3))) return dft_invalid;
  const work_area area(root->max_workspace_bytes);
  if (area.missing) return dft_no_memory;
  void* work = area.get();

  // A null array stays null instead of becoming a small bogus address. Offsets count reals in
  // split storage and complex values otherwise: in double precision an offset of 3 is 24 bytes or
  // 48.
  const auto at = [split](void* array, int64_t offset) -> void* {
    return !array  ? nullptr
           : split ? static_cast<void*>(static_cast<R*>(array) + offset)
                   : static_cast<T*>(array) + offset;
  };
  void *from[] = {at(a0, root->input_offset), at(a1, root->input_offset)},
       *to[] = {at(split ? a2 : a1, root->output_offset), at(a3, root->output_offset)};
  // Split storage hands on the address of the local pair, interleaved storage the array itself. In
  // place, out is simply in, so the output offset has no effect.
  void *const in = split ? from : from[0], *const out = InPlace ? in : split ? to : to[0];

  if (root->layout_flags & one_contiguous_vector) return slots<R>::complex_kernel(root, Way)(in, out, root, work);
  const int64_t howmany = root->number_of_transforms;
  // Split storage takes the serial entries whatever the thread count is.
  if (root->thread_count == 1 || split)
    return InPlace ? (Way == forward ? engine<T>::fwd : engine<T>::bwd)(root, in, howmany, work)
                   : (Way == forward ? engine<T>::fwd_out : engine<T>::bwd_out)(root, in, out, howmany, work);
  // A single vector on several threads has its own entry, which depends on the four-step plan;
  // without the plan the call ends in dft_internal.
  if (const dft_node_kernel parallel = slots<R>::parallel_entry(root, Way); !Multi && howmany == 1 && parallel)
    return root->four_step_plan ? parallel(in, out, root, work) : int32_t(dft_internal);
  return InPlace ? engine<T>::parallel(Way, root, in, work) : engine<T>::parallel_out(Way, root, in, out, work);
}

template<class T, bool Multi, bool InPlace> void install(dft_descriptor* root) {
  root->compute_forward = compute<T, Multi, InPlace, forward>;
  root->compute_backward = compute<T, Multi, InPlace, backward>;
  // This gives 1 for interleaved in place, 2 for interleaved out of place or split in place, and 4
  // for split out of place.
  root->data_arg_count = (InPlace ? 1 : 2) * (root->complex_storage == dft_split ? 2 : 1);
}

template<class T, bool Multi> int32_t commit_core(dft_descriptor* root) {
  using R = real_of<T>;
  // The threads are settled first because the steps below read thread_count, both for the share in
  // add_batch_plan and for the choice whether nodes are set up here.
  choose_threads<std::is_same_v<R, double> ? dft_double : dft_single, dft_complex, Multi>(root, root->parallel_allowed);
  // A descriptor of rank 1 that comes through a multi-dimensional entry is handled as
  // one-dimensional, and so can still use the parallel entry.
  const bool in_place = root->placement == dft_in_place, many_axes = Multi && root->internal_rank != 1;
  if (root->internal_rank == 2)
    slots<R>::plane_entry(root) = in_place ? reinterpret_cast<dft_any_function>(engine<T>::plane)
                                           : reinterpret_cast<dft_any_function>(plane_out<T>);
  // One long vector on several threads is left to the core, which then sets the parallel entry.
  if (many_axes || root->number_of_transforms > 1 || root->thread_count == 1) {
    dft_descriptor* node = root;
    for (int32_t i = 0; i < root->internal_rank; ++i, node = node->next_node) {
      inherit_settings(node, root, i);
      // compute looks for a parallel entry just for one vector on several threads, and that case
      // does not come through this loop.
      slots<R>::parallel_entry(node, forward) = slots<R>::parallel_entry(node, backward) = nullptr;
      if (const int32_t status = set_up_node<T>(node, root)) return status;
      node->commit_state = dft_committed;
    }
  }
  if (!counts_sizes(root->create_config)) {
    if (many_axes) in_place ? install<T, true, true>(root) : install<T, true, false>(root);
    else in_place ? install<T, false, true>(root) : install<T, false, false>(root);
  }
  root->commit_state = dft_committed;
  return dft_ok;
}

}  // namespace

}  // namespace qor::dft

namespace qor {
using namespace dft;

int32_t qor_dft_ry4_commit_descriptor_core_d_c2c_1d(dft_descriptor* root) { return commit_core<cdouble, false>(root); }
int32_t qor_dft_ry4_commit_descriptor_core_d_c2c_md(dft_descriptor* root) { return commit_core<cdouble, true>(root); }
int32_t qor_dft_ry4_commit_descriptor_core_s_c2c_1d(dft_descriptor* root) { return commit_core<cfloat, false>(root); }
int32_t qor_dft_ry4_commit_descriptor_core_s_c2c_md(dft_descriptor* root) { return commit_core<cfloat, true>(root); }

}  // namespace qor
