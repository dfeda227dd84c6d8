// The fields of a descriptor that belong to one precision, so that nothing is written twice.
#pragma once
#include "dft_descriptor.h"
#include "direction.h"

namespace qor {

template<class Real> struct slots;
#define DFT_SLOTS(Real, c, r, f)                                                                                            \
  template<> struct slots<Real> {                                                                                           \
    static dft_node_kernel& complex_kernel(dft_descriptor* node, direction way) { return way ? node->kernel_##c##_fwd : node->kernel_##c##_bwd; } \
    static dft_node_kernel& real_kernel(dft_descriptor* node, direction way) { return way ? node->kernel_##r##_fwd : node->kernel_##r##_bwd; }    \
    static dft_node_kernel& parallel_entry(dft_descriptor* node, direction way) { return way ? node->par_entry_##c##_fwd : node->par_entry_##c##_bwd; } \
    static dft_any_function& plane_entry(dft_descriptor* root) { return root->kernel_2d_##c; }                              \
    static dft_any_function& real_plane_entry(dft_descriptor* root, direction way) { return way ? root->entry_2d_##r##_fwd : root->entry_2d_##r##_bwd; } \
    static Real scale(const dft_descriptor* node, direction way) { return way ? node->forward_scale##f : node->backward_scale##f; } \
    static void*& complex_spec(dft_descriptor* node) { return node->spec_##c; }                                             \
    static void*& split_spec(dft_descriptor* node) { return node->spec_##c##_split; }                                       \
    static void*& real_spec(dft_descriptor* node) { return node->spec_##r; }                                                \
  };
DFT_SLOTS(double, z, d, )
DFT_SLOTS(float, c, s, _f)
#undef DFT_SLOTS

}  // namespace qor
