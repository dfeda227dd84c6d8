// What the commits of complex and real transforms share: each node inherits the root's settings and gets a
// specification of the primitive layer for its length.
#pragma once
#include <algorithm>

#include "codelets.h"
#include "fft/small/small_kernels.h"
#include "memory.h"
#include "numeric/complex.h"
#include "pum.h"

namespace qor::dft {

template<class Real> inline constexpr int longest_power_of_two = 26;        // as logarithms
template<> inline constexpr int longest_power_of_two<float> = 27;
template<class Real> inline constexpr int longest_other = 24;
template<> inline constexpr int longest_other<float> = 25;

// 0 counts as a power of two.
constexpr bool is_power_of_two(int64_t n) { return (n & (n - 1)) == 0; }
template<class Real> constexpr bool too_long(int64_t n) {
  return n > int64_t(1) << (is_power_of_two(n) ? longest_power_of_two<Real> : longest_other<Real>);
}

inline void* apart_from(const void* vector, const dft_descriptor* node, void* work) {
  return apart_from(vector, node->workspace_bytes, work);
}

// A specification for the node's length; in size-count mode only the arenas move on. After a failure the root is
// decommitted, and with it the whole chain.
template<class Real> int32_t node_create_spec(const pum_kind& kind, dft_descriptor* node, dft_descriptor* root) {
  if (too_long<Real>(node->length)) return dft_too_long;
  const int32_t n = int32_t(node->length);
  int32_t spec_bytes, setup_bytes, work_bytes = 0, status;
  if (counts_sizes(root->create_config)) {
    status = kind.sizes(n, pum_unscaled, node->pum_hint, &spec_bytes, &setup_bytes, &work_bytes);
    if (status == pum_ok) {
      dft_memory.malloc(spec_bytes, 0, arena_of(root->create_config, 0));
      dft_memory.malloc(setup_bytes, 0, arena_of(root->create_config, 1));
      dft_memory.malloc(with_room(work_bytes), 0, arena_of(root->create_config, 2));
    }
  } else {
    pum_dft_spec* spec = nullptr;
    status = kind.init(&spec, n, pum_unscaled, 0);
    kind.slot(node) = spec;
    if (status == pum_ok) status = kind.buffer_size(spec, &work_bytes);
  }
  if (status != pum_ok) {
    root->decommit(root);
    return dft_status_from_pum(status);
  }
  node->workspace_bytes = std::max(node->workspace_bytes, with_room(work_bytes));
  root->max_workspace_bytes = std::max(root->max_workspace_bytes, node->workspace_bytes);
  return dft_ok;
}

inline void inherit_settings(dft_descriptor* node, const dft_descriptor* root, int32_t index) {
#define INHERIT(field) node->field = root->field;
  // clang-format off
  INHERIT(input_offset) INHERIT(output_offset) INHERIT(input_distance) INHERIT(output_distance) INHERIT(batch_extra1) INHERIT(aux_value_1)
  INHERIT(batch_extra2) INHERIT(aux_value_2) INHERIT(precision) INHERIT(forward_domain) INHERIT(ordering) INHERIT(complex_storage)
  INHERIT(real_storage) INHERIT(conjugate_even_storage) INHERIT(packed_format) INHERIT(number_of_transforms) INHERIT(aux_setting_1)
  INHERIT(transpose) INHERIT(placement) INHERIT(aux_setting_2) INHERIT(workspace) INHERIT(option_flags)
  // clang-format on
#undef INHERIT
  node->dimension_index = index;
}

// Node kernels that run through a complex specification and scale in a second pass.
template<class T, direction Way> int32_t kernel_pum(void* in, void* out, dft_descriptor* node, void* work) {
  using R = real_of<T>;
  const auto spec = static_cast<const pum_dft_spec*>(slots<R>::complex_spec(node));
  const int32_t status = (Way == forward ? pum<R>::fwd : pum<R>::inv)(
      static_cast<const T*>(in), static_cast<T*>(out), spec, apart_from(out, node, work));
  if (status != pum_ok) return dft_status_from_pum(status);
  if (const R scale = slots<R>::scale(node, Way); scale != 1)
    dft_scale(2 * node->length, scale, static_cast<R*>(out), 1);
  return dft_ok;
}

// Complex kernels of both directions, and their specification: short vectors have straight-line ones in double
// precision, which may not need it.
template<class T> int32_t set_complex_kernels(dft_descriptor* node, dft_descriptor* root) {
  using R = real_of<T>;
  dft_node_kernel &fwd = slots<R>::complex_kernel(node, forward), &bwd = slots<R>::complex_kernel(node, backward);
  fwd = kernel_pum<T, forward>, bwd = kernel_pum<T, backward>;
  if constexpr (std::is_same_v<R, double>)
    if (const int64_t n = node->length; has_small_kernel(n))
      fwd = dft_z_small_fwd_table[n - 2], bwd = dft_z_small_bwd_table[n - 2];
  node->uses_pum_spec = 1;
  return node_create_spec<R>(pum<R>::complex, node, root);
}

}  // namespace qor::dft
