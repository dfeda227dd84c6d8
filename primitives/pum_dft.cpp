// Direct sums for every length.
#include "pum_dft.h"

#include <cmath>
#include <new>
#include <vector>

#include "numeric/complex.h"

namespace qor {

struct pum_dft_spec {
  int32_t kind, n, scaling;
};

namespace {

enum kind : int32_t { single_complex = 13, single_split, single_real, double_complex, double_split, double_real };

int32_t create(pum_dft_spec** spec, int32_t kind, int32_t n, int32_t scaling) {
  if (!spec) return pum_null_pointer;
  if (n < 1) return pum_bad_size;
  if (scaling != 1 && scaling != 2 && scaling != 4 && scaling != 8) return pum_bad_flag;
  *spec = new (std::nothrow) pum_dft_spec{kind, n, scaling};
  return *spec ? pum_ok : pum_no_memory;
}

int32_t check(const pum_dft_spec* spec, int32_t kind) { return !spec ? pum_null_pointer : spec->kind != kind ? pum_other_kind : pum_ok; }

double factor(const pum_dft_spec* spec, bool forward) {
  const bool scaled = spec->scaling == pum_both_by_root || spec->scaling == (forward ? pum_forward_by_n : pum_inverse_by_n);
  return !scaled ? 1 : spec->scaling == pum_both_by_root ? 1 / std::sqrt(double(spec->n)) : 1.0 / spec->n;
}

template<class In> std::vector<cdouble> direct_sum(const In& in, const pum_dft_spec* spec, bool forward) {
  const int64_t n = spec->n;
  std::vector<cdouble> out(n), roots(n);
  for (int64_t k = 0; k < n; ++k) roots[k] = {std::cos(2 * M_PI * k / n), std::sin((forward ? -2 : 2) * M_PI * k / n)};
  for (int64_t k = 0; k < n; ++k) {
    cdouble sum{};
    for (int64_t j = 0; j < n; ++j) sum += in(j) * roots[j * k % n];
    out[k] = sum * factor(spec, forward);
  }
  return out;
}

template<class T> int32_t complex_transform(const T* in, T* out, const pum_dft_spec* spec, int32_t kind, bool forward) {
  if (const int32_t status = check(spec, kind)) return status;
  const auto x = direct_sum([&](int64_t j) { return cdouble{in[j].re, in[j].im}; }, spec, forward);
  for (int32_t k = 0; k < spec->n; ++k) out[k] = {real_of<T>(x[k].re), real_of<T>(x[k].im)};
  return pum_ok;
}

template<class R> int32_t split_transform(const R* re, const R* im, R* out_re, R* out_im, const pum_dft_spec* spec, int32_t kind, bool forward) {
  if (const int32_t status = check(spec, kind)) return status;
  const auto x = direct_sum([&](int64_t j) { return cdouble{re[j], im[j]}; }, spec, forward);
  for (int32_t k = 0; k < spec->n; ++k) out_re[k] = R(x[k].re), out_im[k] = R(x[k].im);
  return pum_ok;
}

enum format { perm, pack, ccs };

// Where the parts of X_k stand in a half spectrum; -1: not stored.
int64_t place(format f, int64_t n, int64_t k, bool imaginary) {
  if (f == ccs) return 2 * k + imaginary;
  if (imaginary && (k == 0 || 2 * k == n)) return -1;
  if (f == perm && n % 2 == 0) return k == 0 ? 0 : 2 * k == n ? 1 : 2 * k + imaginary;
  return k == 0 ? 0 : 2 * k - 1 + imaginary;
}

template<class R> int32_t real_forward(const R* in, R* out, const pum_dft_spec* spec, int32_t kind, format f) {
  if (const int32_t status = check(spec, kind)) return status;
  const auto x = direct_sum([&](int64_t j) { return cdouble{in[j], 0}; }, spec, true);
  for (int64_t n = spec->n, k = 0; k <= n / 2; ++k) {
    out[place(f, n, k, false)] = R(x[k].re);
    if (const int64_t at = place(f, n, k, true); at >= 0) out[at] = k == 0 || 2 * k == n ? 0 : R(x[k].im);
  }
  return pum_ok;
}

template<class R> int32_t real_inverse(const R* in, R* out, const pum_dft_spec* spec, int32_t kind, format f) {
  if (const int32_t status = check(spec, kind)) return status;
  const int64_t n = spec->n;
  const auto half = [&](int64_t k) { return cdouble{in[place(f, n, k, false)], k == 0 || 2 * k == n ? 0 : in[place(f, n, k, true)]}; };
  const auto x = direct_sum([&](int64_t k) { return 2 * k <= n ? half(k) : conj(half(n - k)); }, spec, false);
  for (int64_t j = 0; j < n; ++j) out[j] = R(x[j].re);
  return pum_ok;
}

}  // namespace

#define KIND(k, code)                                                                                                             \
  int32_t pum_dft_##k##_init(pum_dft_spec** spec, int32_t n, int32_t scaling, int32_t) { return create(spec, code, n, scaling); } \
  int32_t pum_dft_##k##_get_size(int32_t n, int32_t, int32_t, int32_t* spec, int32_t* setup, int32_t* work) {                     \
    *spec = 128, *setup = *work = 0;                                                                                              \
    return n < 1 ? pum_bad_size : pum_ok;                                                                                         \
  }                                                                                                                               \
  int32_t pum_dft_##k##_get_buffer_size(const pum_dft_spec* spec, int32_t* bytes) { return *bytes = 0, check(spec, code); }       \
  int32_t pum_dft_##k##_free(pum_dft_spec* spec) {                                                                                \
    const int32_t status = check(spec, code);                                                                                     \
    if (status == pum_ok) delete spec;                                                                                            \
    return status;                                                                                                                \
  }
KIND(z, double_complex) KIND(c, single_complex) KIND(z_split, double_split) KIND(c_split, single_split) KIND(d, double_real) KIND(s, single_real)

#define COMPLEX(k, T, R, code, split_code)                                                                                                               \
  int32_t pum_dft_##k##_fwd(const T* in, T* out, const pum_dft_spec* s, void*) { return complex_transform(in, out, s, code, true); }                     \
  int32_t pum_dft_##k##_inv(const T* in, T* out, const pum_dft_spec* s, void*) { return complex_transform(in, out, s, code, false); }                    \
  int32_t pum_dft_##k##_split_fwd(const R* a, const R* b, R* c, R* d, const pum_dft_spec* s, void*) { return split_transform(a, b, c, d, s, split_code, true); } \
  int32_t pum_dft_##k##_split_inv(const R* a, const R* b, R* c, R* d, const pum_dft_spec* s, void*) { return split_transform(a, b, c, d, s, split_code, false); }
COMPLEX(z, cdouble, double, double_complex, double_split) COMPLEX(c, cfloat, float, single_complex, single_split)

#define REAL(k, R, code)                                                                                                       \
  int32_t pum_dft_##k##_fwd_perm(const R* in, R* out, const pum_dft_spec* s, void*) { return real_forward(in, out, s, code, perm); } \
  int32_t pum_dft_##k##_fwd_pack(const R* in, R* out, const pum_dft_spec* s, void*) { return real_forward(in, out, s, code, pack); } \
  int32_t pum_dft_##k##_fwd_ccs(const R* in, R* out, const pum_dft_spec* s, void*) { return real_forward(in, out, s, code, ccs); }   \
  int32_t pum_dft_##k##_inv_perm(const R* in, R* out, const pum_dft_spec* s, void*) { return real_inverse(in, out, s, code, perm); } \
  int32_t pum_dft_##k##_inv_ccs(const R* in, R* out, const pum_dft_spec* s, void*) { return real_inverse(in, out, s, code, ccs); }
REAL(d, double, double_real) REAL(s, float, single_real)

}  // namespace qor
