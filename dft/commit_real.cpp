// The default engine's commit of real transforms: a real kernel for each node, a complex one for the columns of all
// but the first, then the entries that compute.
#include <cstring>

#include "node_setup.h"
#include "one_array.h"
#include "fft/packed_spectrum.h"
#include "qor_dft_compute.h"
#include "threads.h"

namespace qor::dft {
namespace {

// One signature for the entries of every packed order lets them share a table and be cast back to
// the same type before the call.
template<class R> using real_entry = int32_t (*)(const R* in, R* out, const pum_dft_spec* spec, void* buffer);

// The primitive layer has no inverse from PACK order.
template<class R> int32_t inv_pack(const R* in, R* out, const pum_dft_spec* spec, void* buffer) {
  // The length is taken from the four bytes at offset 4 of the specification, so this depends on
  // how the primitive layer lays it out. The spectrum is then rewritten in PERM order into out,
  // and inverted there in place, so out also serves as the intermediate array.
  int32_t n;
  std::memcpy(&n, reinterpret_cast<const char*>(spec) + 4, sizeof n);
  copy_spectrum(packed_spectrum(in, n, dft_pack), packed_spectrum(out, n, dft_perm));
  return pum<R>::inv_perm(out, out, spec, buffer);
}

// Works on one row of adjacent values. The transform runs first, then the fill for CCS, then the
// scale, and a failed primitive returns before the result is touched again.
template<class R, direction Way> int32_t kernel_real(void* in, void* out, dft_descriptor* node, void* work) {
  const int64_t n = node->length;
  // The backward input may stand in another order than the node's own format. Then the PERM
  // inverse replaces the entry that the commit stored in the slot.
  const bool reads_perm = Way == backward && format_read_by(node) != format_of(node);
  const real_entry<R> entry =
      reads_perm ? pum<R>::inv_perm : reinterpret_cast<real_entry<R>>(slots<R>::pum_entry(node, Way));
  R* const result = static_cast<R*>(out);
  const int32_t status = entry(static_cast<const R*>(in), result,
      static_cast<const pum_dft_spec*>(slots<R>::real_spec(node)), apart_from(result, node, work));
  if (status != pum_ok) return dft_status_from_pum(status);
  // For n = 8 the half spectrum takes 10 reals and the result 8, so the element at index 8 would
  // otherwise keep a leftover.
  if (Way == backward && in == out && node->packed_format == dft_ccs && node->placement == dft_in_place)
    result[n] = 0;   // beyond the reals the half spectrum had more room
  // A CCS spectrum is longer than n. For n = 8 it has 10 reals, of which 9 are scaled: the last is
  // the imaginary part of the middle term, which is zero. For n = 7 it has exactly the 8 that are
  // scaled.
  if (const R scale = slots<R>::scale(node, Way); scale != 1)
    dft_scale(Way == forward && format_of(node) == dft_ccs ? n + 1 : n, scale, result, 1);
  return dft_ok;
}

// Short powers of two have kernels that need no specification, where rows have no gaps.
template<class R> dft_node_kernel small_kernel(int64_t n, direction way) {
// Expands to one test for each precision and length in the list. When none matches, the function
// falls through to the null pointer, which small_kernel_takes reads as a refusal.
#define CASE(p, r, length)                 \
  if (std::is_same_v<R, r> && n == length) \
    return way == forward ? dft_##p##_r2c_codelet_fwd_n##length : dft_##p##_r2c_codelet_bwd_n##length;
  FOR_DFT_REAL_CODELETS(CASE)
#undef CASE
  return nullptr;
}
template<class R> bool small_kernel_takes(dft_descriptor* node, dft_descriptor* root) {
  // Single precision with more than one axis stops at length 32; double precision, or a single
  // axis, goes up to 64.
  const int64_t longest = std::is_same_v<R, float> && root->internal_rank > 1 ? 32 : 64;
  if (root->input_stride != 1 || root->output_stride != 1 || node->length > longest) return false;
  // Both slots are written before it is known whether a kernel exists. After a refusal they may
  // hold null, and set_up_node must fill them with kernel_real.
  for (const direction way : {forward, backward}) slots<R>::real_kernel(node, way) = small_kernel<R>(node->length, way);
  // One direction is enough to test, since each match on length supplies both.
  if (!slots<R>::real_kernel(node, forward)) return false;
  // kernel_real makes this comparison in every backward call; for the small kernels the answer is
  // kept in the node.
  node->bwd_input_perm = format_read_by(node) != format_of(node);
  return true;
}

// The order matters: small_kernel_takes may clear the real slots, so the general kernels go in
// after it, and the specification is made last, for nodes that need one.
template<class R> int32_t set_up_node(dft_descriptor* node, dft_descriptor* root) {
  using T = complex_value<R>;
  if (node != root)
    if (const int32_t status = set_complex_kernels<T>(node, root)) return status;
  // The row is the format's distance from dft_ccs, the column 0 for backward and 1 for forward.
  // The three formats must therefore have consecutive values in the order CCS, PACK, PERM;
  // commit_core turns away packed formats outside that range.
  static constexpr real_entry<R> by_format[][2] = {
      {pum<R>::inv_ccs, pum<R>::fwd_ccs}, {inv_pack<R>, pum<R>::fwd_pack}, {pum<R>::inv_perm, pum<R>::fwd_perm}};
  for (const direction way : {forward, backward})
    slots<R>::pum_entry(node, way) =
        reinterpret_cast<dft_any_function>(by_format[format_of(node) - dft_ccs][way == forward]);
  if (small_kernel_takes<R>(node, root)) return node->uses_pum_spec = 0, dft_ok;
  slots<R>::real_kernel(node, forward) = kernel_real<R, forward>;
  slots<R>::real_kernel(node, backward) = kernel_real<R, backward>;
  node->uses_pum_spec = 1;
  return node_create_spec<R>(pum<R>::real, node, root);
}

// ---- compute entries

template<class R> struct engine;
// The letters swap places with the direction: double precision forward is xdzforward, backward
// xzdbackward. Packed transforms in place have drivers with a single array and so are dispatched
// first; the other drivers share one signature with two arrays.
#define ENGINE(r, c, R)                                                                                                  \
  template<> struct engine<R> {                                                                                          \
    static constexpr auto packed_fwd = qor_dft_ry4_x##r##forward, packed_bwd = qor_dft_ry4_x##r##backward;               \
    static constexpr auto packed_fwd_out = qor_dft_ry4_x##r##forward_out,                                                \
                          packed_bwd_out = qor_dft_ry4_x##r##backward_out;                                               \
    static constexpr auto fwd = qor_dft_ry4_x##r##c##forward, bwd = qor_dft_ry4_x##c##r##backward;                       \
    static constexpr auto fwd_out = qor_dft_ry4_x##r##c##forward_out, bwd_out = qor_dft_ry4_x##c##r##backward_out;       \
    static constexpr auto packed_plane_fwd = qor_dft_ry4_x##r##c##dft2d,                                                 \
                          packed_plane_bwd = qor_dft_ry4_x##c##r##dft2d;                                                 \
    static constexpr auto plane_fwd = qor_dft_ry4_x##r##c##c##dft2d, plane_bwd = qor_dft_ry4_x##c##c##r##dft2d;          \
    static int32_t parallel(                                                                                             \
        direction way, dft_descriptor* root, void* in, void* out, bool packed, bool in_place, void* work) {              \
      if (packed && in_place)                                                                                            \
        return (way == forward ? qor_dft_compute_forward_##r##_par : qor_dft_compute_backward_##r##_par)(                \
            &root, in, work);                                                                                            \
      const auto driver =                                                                                                \
          packed     ? (way == forward ? qor_dft_compute_forward_##r##_out_par : qor_dft_compute_backward_##r##_out_par) \
          : in_place ? (way == forward ? qor_dft_compute_forward_##r##c##_par : qor_dft_compute_backward_##c##r##_par)   \
                     : (way == forward ? qor_dft_compute_forward_##r##c##_out_par                                        \
                                       : qor_dft_compute_backward_##c##r##_out_par);                                     \
      return driver(&root, in, out, work);                                                                               \
    }                                                                                                                    \
  };
// clang-format off
ENGINE(d, z, double) ENGINE(s, c, float)
// clang-format on

template<class R, bool InPlace, direction Way>
int32_t compute(dft_descriptor* root, void* a0, void* a1, void*, void*, void*) {
  using E = engine<R>;
  if (!has_place(root, Way, a0, a1)) return dft_invalid;
  const work_area area(root->max_workspace_bytes);
  if (area.missing) return dft_no_memory;
  void* const work = area.get();
  const bool packed = root->conjugate_even_storage != dft_as_complex;
  // A complex half is counted in complex values.
  const auto at = [&](void* array, int64_t offset, bool half) {
    // An offset of 3 into a complex half moves 6 reals, and into reals or a packed spectrum 3.
    return static_cast<R*>(array) + offset * (half && !packed ? 2 : 1);
  };
  // The half spectrum is the input of a backward transform and the output of a forward one, which
  // decides the unit of each offset.
  R* const in = at(a0, root->input_offset, Way == backward);
  // Packed data in place have one position, so the output offset is ignored. With a complex half,
  // the two sides count in different units even in one array: an input offset of 4 reals and an
  // output offset of 2 complex values mean the same place.
  R* const out = !InPlace ? at(a1, root->output_offset, Way == forward)
                 : packed ? in
                          : at(a0, root->output_offset, Way == forward);

  // Neither strides nor further vectors are left to deal with, so the kernel is called without the
  // entries that gather rows.
  if (root->layout_flags & one_contiguous_vector) return slots<R>::real_kernel(root, Way)(in, out, root, work);
  const int64_t howmany = root->number_of_transforms;
  if (root->thread_count != 1) return E::parallel(Way, root, in, out, packed, InPlace, work);
  if (packed)
    return InPlace ? (Way == forward ? E::packed_fwd : E::packed_bwd)(root, in, howmany, work)
                   : (Way == forward ? E::packed_fwd_out : E::packed_bwd_out)(root, in, out, howmany, work);
  // In place, these entries still take two pointers, as the real and the complex side may start at
  // different offsets.
  return (InPlace ? (Way == forward ? E::fwd : E::bwd) : (Way == forward ? E::fwd_out : E::bwd_out))(
      root, in, out, howmany, work);
}

template<class R, bool Multi> int32_t commit_core(dft_descriptor* root) {
  using E = engine<R>;
  const bool packed = root->conjugate_even_storage != dft_as_complex;
  // This check also protects the table in set_up_node, which is indexed by the format.
  if (packed && (root->packed_format < dft_ccs || root->packed_format > dft_perm)) {
    root->decommit(root);
    return dft_not_served;
  }
  // Packed spectra of three or more axes are declined before choose_threads has changed the
  // descriptor.
  if (Multi && packed && root->internal_rank >= 3) return dft_not_served;

  // Kept because choose_threads may overwrite them and a failed setup may have to put them back.
  const int32_t thread_count = root->thread_count, thread_limit = root->thread_limit;
  choose_threads<std::is_same_v<R, double> ? dft_double : dft_single, dft_real, Multi>(root, root->parallel_allowed);
  // Planes need entries that match the kind of spectrum, packed or complex, in each direction.
  if (root->internal_rank == 2) {
    slots<R>::real_plane_entry(root, forward) =
        reinterpret_cast<dft_any_function>(packed ? E::packed_plane_fwd : E::plane_fwd);
    slots<R>::real_plane_entry(root, backward) =
        reinterpret_cast<dft_any_function>(packed ? E::packed_plane_bwd : E::plane_bwd);
  }
  dft_descriptor* node = root;
  for (int32_t i = 0; i < root->internal_rank; ++i, node = node->next_node) {
    inherit_settings(node, root, i);
    // Despite the name, this is true for any length that is not a power of two, 12 as well as 15.
    const bool odd_length = !is_power_of_two(node->length);
    if (const int32_t status = set_up_node<R>(node, root)) {
      // When such a length fails, the descriptor goes back with the thread settings it came with;
      // after a failed power of two the chosen ones stay.
      if (odd_length) root->thread_count = thread_count, root->thread_limit = thread_limit;
      return status;
    }
    node->commit_state = dft_committed;
  }
  // A commit that just counts sizes leaves the compute entries as they were.
  if (!counts_sizes(root->create_config)) {
    const bool in_place = root->placement == dft_in_place;
    root->compute_forward = in_place ? compute<R, true, forward> : compute<R, false, forward>;
    root->compute_backward = in_place ? compute<R, true, backward> : compute<R, false, backward>;
    root->data_arg_count = in_place ? 1 : 2;
  }
  root->commit_state = dft_committed;
  return dft_ok;
}

}  // namespace

}  // namespace qor::dft

namespace qor {
using namespace dft;

int32_t qor_dft_ry4_commit_descriptor_core_d_r2c_1d(dft_descriptor* root) { return commit_core<double, false>(root); }
int32_t qor_dft_ry4_commit_descriptor_core_d_r2c_md(dft_descriptor* root) { return commit_core<double, true>(root); }
int32_t qor_dft_ry4_commit_descriptor_core_s_r2c_1d(dft_descriptor* root) { return commit_core<float, false>(root); }
int32_t qor_dft_ry4_commit_descriptor_core_s_r2c_md(dft_descriptor* root) { return commit_core<float, true>(root); }

}  // namespace qor
