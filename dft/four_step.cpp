#include "four_step.h"

namespace qor {

template<class T> int32_t init_data_1d_via_2d(dft_descriptor*, dft_descriptor*) { return dft_no_split; }
template<class T> int32_t four_step_fwd(void*, void*, dft_descriptor*, void*) { return dft_internal; }
template<class T> int32_t four_step_bwd(void*, void*, dft_descriptor*, void*) { return dft_internal; }

#define INSTANTIATE(T)                                                        \
  template int32_t init_data_1d_via_2d<T>(dft_descriptor*, dft_descriptor*);  \
  template int32_t four_step_fwd<T>(void*, void*, dft_descriptor*, void*);    \
  template int32_t four_step_bwd<T>(void*, void*, dft_descriptor*, void*);
INSTANTIATE(cdouble) INSTANTIATE(cfloat)

}  // namespace qor
