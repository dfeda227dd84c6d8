// The primitive layer as the DFT calls it: one family of routines a precision and kind of vector.
#pragma once
#include <cmath>

#include "arithmetic.h"
#include "memory.h"
#include "numeric/caches.h"
#include "primitives/pum_dft.h"
#include "slots.h"

namespace qor::dft {

using namespace primitives;

// The primitive layer's routines for one kind of transform, and the descriptor's slot for their specification.
struct pum_kind {
  int32_t (*init)(pum_dft_spec**, int32_t n, int32_t scaling, int32_t hint);
  int32_t (*buffer_size)(const pum_dft_spec*, int32_t*);
  int32_t (*sizes)(int32_t n, int32_t scaling, int32_t hint, int32_t* spec, int32_t* setup, int32_t* work);
  void*& (*slot)(dft_descriptor*);
  int32_t (*release)(pum_dft_spec*);
};
template<class Real> struct pum;
#define DFT_PUM(Real, c, r)                                                                                      \
  template<> struct pum<Real> {                                                                                  \
    static constexpr pum_kind complex{pum_dft_##c##_init, pum_dft_##c##_get_buffer_size, pum_dft_##c##_get_size, \
        slots<Real>::complex_spec, pum_dft_##c##_free};                                                          \
    static constexpr pum_kind split{pum_dft_##c##_split_init, pum_dft_##c##_split_get_buffer_size,               \
        pum_dft_##c##_split_get_size, slots<Real>::split_spec, pum_dft_##c##_split_free};                        \
    static constexpr pum_kind real{pum_dft_##r##_init, pum_dft_##r##_get_buffer_size, pum_dft_##r##_get_size,    \
        slots<Real>::real_spec, pum_dft_##r##_free};                                                             \
    static constexpr auto fwd = pum_dft_##c##_fwd, inv = pum_dft_##c##_inv;                                      \
    static constexpr auto split_fwd = pum_dft_##c##_split_fwd, split_inv = pum_dft_##c##_split_inv;              \
    static constexpr auto fwd_ccs = pum_dft_##r##_fwd_ccs, fwd_pack = pum_dft_##r##_fwd_pack,                    \
                          fwd_perm = pum_dft_##r##_fwd_perm;                                                     \
    static constexpr auto inv_ccs = pum_dft_##r##_inv_ccs, inv_perm = pum_dft_##r##_inv_perm;                    \
  };
DFT_PUM(double, z, d)
DFT_PUM(float, c, s)
#undef DFT_PUM

inline int32_t dft_status_from_pum(int32_t status) {
  return status == pum_ok             ? dft_ok
         : status == pum_no_memory    ? dft_no_memory
         : status == pum_null_pointer ? dft_invalid
                                      : dft_internal;
}

// Long transforms go back and forth between the vector and the work buffer, half as fast where lines of both meet in
// one set of the first cache. A work area of this size has room to begin half a page from the vector.
inline constexpr int64_t spacious = border(32768, 1024), page = 4096;
constexpr int64_t with_room(int64_t work_bytes) { return work_bytes + (work_bytes >= spacious ? page : 0); }
inline void* apart_from(const void* vector, int64_t work_bytes, void* work) {
  if (!work || work_bytes < with_room(spacious)) return work;
  const auto begins = [](const void* at) { return reinterpret_cast<uintptr_t>(at); };
  return static_cast<char*>(work) + ((begins(vector) - begins(work) + page / 2) & (page - 64));
}

// The scaling of a specification of n that gives both of the user's scales; 0: none does.
inline int32_t scaling_for(int64_t n, double fwd, double bwd) {
  const double by_n = 1 / double(uint64_t(n)), by_root = 1 / std::sqrt(double(uint64_t(n)));
  return fwd == 1 && bwd == 1               ? pum_unscaled
         : fwd == by_n && bwd == 1          ? pum_forward_by_n
         : fwd == 1 && bwd == by_n          ? pum_inverse_by_n
         : fwd == by_root && bwd == by_root ? pum_both_by_root
                                            : 0;
}

// A specification that is released with its owner, and what its transforms need beside it.
struct owned_spec {
  const pum_kind* kind = nullptr;
  pum_dft_spec* spec = nullptr;
  int64_t length = 0;
  int32_t scaling = 0, work_bytes = 0;

  owned_spec() = default;
  owned_spec(const owned_spec&) = delete;
  ~owned_spec() { release(); }
  void release() {
    if (spec) kind->release(spec);
    spec = nullptr;
  }
  bool serves(const pum_kind& of, int64_t n, int32_t by) const {
    return spec && kind == &of && length == n && scaling == by;
  }
  int32_t make(const pum_kind& of, int64_t n, int32_t by) {
    release();
    kind = &of, length = n, scaling = by;
    int32_t status = of.init(&spec, int32_t(n), by, 0);
    if (status == pum_ok) status = of.buffer_size(spec, &work_bytes);
    return dft_status_from_pum(status);
  }
};

}  // namespace qor::dft
