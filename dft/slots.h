// The fields of a descriptor that belong to one precision, so that nothing is written twice.
#pragma once
#include "dft_descriptor.h"
#include "fft/direction.h"

namespace qor::dft {

using namespace fft;

template<class Real> struct slots;
#define DFT_SLOTS(Real, c, r, f)                                                               \
  template<> struct slots<Real> {                                                              \
    static dft_node_kernel& complex_kernel(dft_descriptor* node, direction way) {              \
      return way == forward ? node->kernel_##c##_fwd : node->kernel_##c##_bwd;                 \
    }                                                                                          \
    static dft_node_kernel& real_kernel(dft_descriptor* node, direction way) {                 \
      return way == forward ? node->kernel_##r##_fwd : node->kernel_##r##_bwd;                 \
    }                                                                                          \
    static dft_node_kernel& parallel_entry(dft_descriptor* node, direction way) {              \
      return way == forward ? node->par_entry_##c##_fwd : node->par_entry_##c##_bwd;           \
    }                                                                                          \
    static dft_any_function& plane_entry(dft_descriptor* root) { return root->kernel_2d_##c; } \
    static dft_any_function& real_plane_entry(dft_descriptor* root, direction way) {           \
      return way == forward ? root->entry_2d_##r##_fwd : root->entry_2d_##r##_bwd;             \
    }                                                                                          \
    static dft_any_function& pum_entry(dft_descriptor* node, direction way) {                  \
      return way == forward ? node->pum_entry_##r##_fwd : node->pum_entry_##r##_inv;           \
    }                                                                                          \
    static Real scale(const dft_descriptor* node, direction way) {                             \
      return way == forward ? node->forward_scale##f : node->backward_scale##f;                \
    }                                                                                          \
    static void*& complex_spec(dft_descriptor* node) { return node->spec_##c; }                \
    static void*& split_spec(dft_descriptor* node) { return node->spec_##c##_split; }          \
    static void*& real_spec(dft_descriptor* node) { return node->spec_##r; }                   \
  };
DFT_SLOTS(double, z, d, )
DFT_SLOTS(float, c, s, _f)
#undef DFT_SLOTS

// Format of a half spectrum; one of complex values has CCS order.
inline int32_t format_of(const dft_descriptor* node) {
  return node->conjugate_even_storage == dft_as_complex ? int32_t(dft_ccs) : node->packed_format;
}

// What a backward kernel reads. PERM order needs no more room than the reals, so a half spectrum can wait in the output
// array between the passes over several axes.
inline int32_t format_read_by(const dft_descriptor* node) {
  const int32_t format = format_of(node);
  return format == dft_ccs && node->placement != dft_in_place && node->internal_rank > 1 ? int32_t(dft_perm) : format;
}

}  // namespace qor::dft
