// One-dimensional transforms of one vector, of any length, behind a specification object. In natural order, forward
// with exp(-2 pi i jk/n). Statuses are those of pum_status; the work buffer may be null, and in may equal out.
#pragma once
#include "qor_types.h"

namespace qor::primitives {

enum pum_status : int32_t {
  pum_ok = 0,
  pum_bad_size = -6,
  pum_null_pointer = -8,
  pum_no_memory = -9,
  pum_other_kind = -13,
  pum_too_long = -17,
  pum_bad_flag = -18
};

// Scaling flags of a specification.
enum pum_scaling : int32_t { pum_forward_by_n = 1, pum_inverse_by_n = 2, pum_both_by_root = 4, pum_unscaled = 8 };

struct pum_dft_spec;   // begins with two int32: kind and length

#define PUM_DFT_KIND(k)                                                                        \
  int32_t pum_dft_##k##_init(pum_dft_spec** spec, int32_t n, int32_t scaling, int32_t hint);   \
  int32_t pum_dft_##k##_get_size(                                                              \
      int32_t n, int32_t scaling, int32_t hint, int32_t* spec, int32_t* setup, int32_t* work); \
  int32_t pum_dft_##k##_get_buffer_size(const pum_dft_spec* spec, int32_t* bytes);             \
  int32_t pum_dft_##k##_free(pum_dft_spec* spec);
// clang-format off
PUM_DFT_KIND(z) PUM_DFT_KIND(c) PUM_DFT_KIND(z_split) PUM_DFT_KIND(c_split) PUM_DFT_KIND(d) PUM_DFT_KIND(s)
#undef PUM_DFT_KIND

#define PUM_DFT_COMPLEX(k, T, R)                                                                                     \
  int32_t pum_dft_##k##_fwd(const T* in, T* out, const pum_dft_spec* spec, void* buffer);                            \
  int32_t pum_dft_##k##_inv(const T* in, T* out, const pum_dft_spec* spec, void* buffer);                            \
  int32_t pum_dft_##k##_split_fwd(const R* re, const R* im, R* out_re, R* out_im, const pum_dft_spec* spec, void* buffer); \
  int32_t pum_dft_##k##_split_inv(const R* re, const R* im, R* out_re, R* out_im, const pum_dft_spec* spec, void* buffer);
PUM_DFT_COMPLEX(z, cdouble, double) PUM_DFT_COMPLEX(c, cfloat, float)
#undef PUM_DFT_COMPLEX

// Half spectra: PERM and PACK take n places, CCS n + 2 (n + 1 for odd n).
#define PUM_DFT_REAL(k, R)                                                                                           \
  int32_t pum_dft_##k##_fwd_perm(const R* in, R* out, const pum_dft_spec* spec, void* buffer);                       \
  int32_t pum_dft_##k##_fwd_pack(const R* in, R* out, const pum_dft_spec* spec, void* buffer);                       \
  int32_t pum_dft_##k##_fwd_ccs(const R* in, R* out, const pum_dft_spec* spec, void* buffer);                        \
  int32_t pum_dft_##k##_inv_perm(const R* in, R* out, const pum_dft_spec* spec, void* buffer);                       \
  int32_t pum_dft_##k##_inv_ccs(const R* in, R* out, const pum_dft_spec* spec, void* buffer);
PUM_DFT_REAL(d, double) PUM_DFT_REAL(s, float)
#undef PUM_DFT_REAL

}  // namespace qor::primitives
