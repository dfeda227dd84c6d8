/*
 * Makes a committed descriptor for one vector from a set of settings, all of which are stored
 * before the commit; on success the caller owns it and must release it, and on failure *out is
 * left as it was.
 */
#include "inner.h"

#include <cstring>
#include <type_traits>

#include "qor_dft.h"

namespace qor::dft {

template<class Real> int32_t make_inner(dft_descriptor** out, const inner& with) {
  constexpr bool wide = std::is_same_v<Real, double>;
  constexpr auto create_complex = wide ? qor_dft_ry4_dfti_create_dc1d : qor_dft_ry4_dfti_create_sc1d,
                 create_real = wide ? qor_dft_ry4_dfti_create_dr1d : qor_dft_ry4_dfti_create_sr1d;
  dft_descriptor* desc = nullptr;
  if (const int32_t status = (with.real ? create_real : create_complex)(&desc, with.length, nullptr)) return status;
  const dft_param_ops& set = *desc->param_ops;
  desc->placement = with.placement, desc->conjugate_even_storage = with.half, desc->packed_format = with.packed;
  set.set_name(desc, with.name, int64_t(std::strlen(with.name)), 0);
  set.set_scale(desc, with.forward_scale, 4), set.set_scale(desc, with.backward_scale, 5);
  set.set_thread_limit(desc, with.threads), desc->layout_flags |= with.flags;
  // Once created, the descriptor belongs to this function until *out is set, so a failed commit
  // must release it here.
  if (const int32_t status = set.commit(desc)) {
    desc->release(desc);
    return status;
  }
  *out = desc;
  return dft_ok;
}
template int32_t make_inner<double>(dft_descriptor**, const inner&);
template int32_t make_inner<float>(dft_descriptor**, const inner&);

}  // namespace qor::dft
