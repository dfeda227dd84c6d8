/*
 * Convolves two real vectors, by plain sums when the result or the shorter vector is short, and
 * otherwise through spectra. Both entries hand over to one template, which checks the arguments,
 * makes the longer vector the first and picks one of three routes. The two spectral routes share a
 * block with two arrays of m reals: the factors are padded with zeros, transformed in place,
 * multiplied bin by bin and transformed back. The backward transform divides by m, so no factor is
 * left over.
 */
#include "linear_convolution.h"

#include <algorithm>
#include <bit>

#include "numeric/registers.h"
#include "pum_dft.h"
#include "qor_dft.h"

namespace qor::primitives {
namespace {

// to += a * b. Four values of b at a time meet a run of a, so that each result is loaded and stored once for four
// products.
template<class R> void add_products(const R* a, int64_t na, const R* b, int64_t nb, R* to) {
  // With na = 100 and nb = 10 this loop takes b[0..3] and b[4..7], and the plain loop below takes
  // b[8] and b[9]. A run of fewer than four values of a goes to the plain loop entirely.
  int64_t j = 0;
  for (; j + 4 <= nb && na >= 4; j += 4) {
    const R b0 = b[j], b1 = b[j + 1], b2 = b[j + 2], b3 = b[j + 3];
    R* const t = to + j;
    // The first three results and the last three, t[na] to t[na + 2], have fewer than four
    // products, as a ends on either side. One pass thus touches na + 3 results.
    t[0] += a[0] * b0, t[1] += a[1] * b0 + a[0] * b1, t[2] += a[2] * b0 + a[1] * b1 + a[0] * b2;
    for (int64_t i = 3; i < na; ++i) t[i] += (a[i] * b0 + a[i - 1] * b1) + (a[i - 2] * b2 + a[i - 3] * b3);
    t[na] += a[na - 1] * b1 + a[na - 2] * b2 + a[na - 3] * b3, t[na + 1] += a[na - 1] * b2 + a[na - 2] * b3,
        t[na + 2] += a[na - 1] * b3;
  }
  for (; j < nb; ++j)
    for (int64_t i = 0; i < na; ++i) to[i + j] += a[i] * b[j];
}

// One specification and two arrays of m values, in one block.
template<class R> struct spectra;
// open has to succeed before forward or inverse is called. It refuses m above 2^30 before
// narrowing it to int32_t, and reports a block of more than INT32_MAX bytes as pum_no_memory. The
// work area lies behind the two arrays and is passed to each transform, which then allocates no
// buffer of its own. Both pointers start as null, so the destructor can also follow an open that
// failed halfway.
#define SPECTRA(R, k)                                                                                       \
  template<> struct spectra<R> {                                                                            \
    pum_dft_spec* spec = nullptr;                                                                           \
    R *first = nullptr, *second;                                                                            \
    void* work;                                                                                             \
    int32_t open(int64_t m) {                                                                               \
      if (m > int64_t(1) << 30) return pum_too_long;                                                        \
      if (const int32_t status = pum_dft_##k##_init(&spec, int32_t(m), pum_inverse_by_n, 0)) return status; \
      int32_t work_bytes = 0;                                                                               \
      pum_dft_##k##_get_buffer_size(spec, &work_bytes);                                                     \
      const int64_t bytes = 2 * m * int64_t(sizeof(R)) + work_bytes;                                        \
      first = bytes > INT32_MAX ? nullptr : static_cast<R*>(qor_dft_pumMalloc(int32_t(bytes)));             \
      second = first + m, work = second + m;                                                                \
      return first ? pum_ok : pum_no_memory;                                                                \
    }                                                                                                       \
    ~spectra() {                                                                                            \
      qor_dft_pumFree(first);                                                                               \
      if (spec) pum_dft_##k##_free(spec);                                                                   \
    }                                                                                                       \
    int32_t forward(R* x) const { return pum_dft_##k##_fwd_perm(x, x, spec, work); }                        \
    int32_t inverse(R* x) const { return pum_dft_##k##_inv_perm(x, x, spec, work); }                        \
  };
SPECTRA(double, d)
SPECTRA(float, s)

template<class R> void copy_padded(const R* from, int64_t n, R* to, int64_t m) {
  // n must not exceed m; m - n zeros follow the copied values.
  std::fill(std::copy(from, from + n, to), to + m, R(0));
}

// x := h x, in PERM order: two real places, then complex ones.
template<class R> void multiply_spectra(const R* h, R* x, int64_t m) {
  using T = complex_value<R>;
  const T* const a = reinterpret_cast<const T*>(h);
  T* const b = reinterpret_cast<T*>(x);
  // The first pair holds bins 0 and m/2, two separate real values, so its halves are multiplied
  // apart: {2, 3} and {5, 7} give {10, 21}. A complex product would mix them.
  b[0] = {a[0].re * b[0].re, a[0].im * b[0].im};
  for (int64_t k = 1; k < m / 2; ++k) b[k] = a[k] * b[k];
}

// Both whole vectors at once.
template<class R> int32_t convolve_whole(const R* a, int64_t na, const R* b, int64_t nb, R* to, int64_t n) {
  // A transform of length m gives circular sums; as m is at least n, none wraps. For na = 600 and
  // nb = 300, n is 899 and m is 1024.
  const int64_t m = std::max<int64_t>(4, int64_t(std::bit_ceil(uint64_t(n))));
  spectra<R> s;
  if (const int32_t status = s.open(m)) return status;
  copy_padded(a, na, s.first, m), copy_padded(b, nb, s.second, m);
  if (const int32_t status = s.forward(s.first)) return status;
  if (const int32_t status = s.forward(s.second)) return status;
  multiply_spectra(s.first, s.second, m);
  const int32_t status = s.inverse(s.second);
  std::copy_n(s.second, n, to);
  return status;
}

// A long vector in overlapping windows; the first nb-1 results of each but the first are wrapped sums.
template<class R> int32_t convolve_in_windows(const R* a, int64_t na, const R* b, int64_t nb, R* to, int64_t n) {
  // m is at least 4 nb, so more than three quarters of each full window are new results. For na =
  // 1000 and nb = 100, m is 512 and fresh 413: windows begin at 0, 413 and 826, and the last
  // yields 273 results.
  const int64_t m = 2 * int64_t(std::bit_ceil(uint64_t(2 * nb))), fresh = m - nb + 1;
  spectra<R> s;
  if (const int32_t status = s.open(m)) return status;
  copy_padded(b, nb, s.first, m);
  if (const int32_t status = s.forward(s.first)) return status;
  for (int64_t begin = 0; begin < n; begin += fresh) {
    // The first new result of a later window still needs the nb - 1 values before it. The first
    // window has none, and takes fresh values instead of m, so that the nb - 1 zeros behind them
    // keep its sums from wrapping.
    const int64_t before = begin ? nb - 1 : 0;
    // The clamp stops at the end of a: the third window of the example takes 1000 - 826 + 99 = 273
    // values.
    copy_padded(a + begin - before, std::clamp<int64_t>(na - begin + before, 0, fresh + before), s.second, m);
    if (const int32_t status = s.forward(s.second)) return status;
    multiply_spectra(s.first, s.second, m);
    if (const int32_t status = s.inverse(s.second)) return status;
    std::copy_n(s.second + before, std::min(fresh, n - begin), to + begin);
  }
  return pum_ok;
}

template<class R> int32_t convolve(const R* a, int64_t na, const R* b, int64_t nb, R* to) {
  if (!a || !b || !to) return pum_null_pointer;
  if (na <= 0 || nb <= 0) return pum_bad_size;
  if (na < nb) std::swap(a, b), std::swap(na, nb);
  const int64_t n = na + nb - 1;
  // 20 doubles or 40 floats.
  constexpr int64_t few = 160 / sizeof(R);  // values, for which sums are faster than transforms
  if (n >= 512 && nb >= few)
    return na < 3 * nb ? convolve_whole(a, na, b, nb, to, n) : convolve_in_windows(a, na, b, nb, to, n);
  // add_products adds to what is there, so the results must start at zero.
  std::fill(to, to + n, R(0));
  constexpr int64_t in_cache = 4096;
  // Results of neighbouring runs overlap by nb - 1 places and add up there.
  for (int64_t i = 0; i < na; i += in_cache) add_products(a + i, std::min(in_cache, na - i), b, nb, to + i);
  return pum_ok;
}

}  // namespace

int32_t pum_conv_d_1d(const double* a, int32_t na, const double* b, int32_t nb, double* to) {
  return convolve<double>(a, na, b, nb, to);
}
int32_t pum_conv_s_1d(const float* a, int32_t na, const float* b, int32_t nb, float* to) {
  return convolve<float>(a, na, b, nb, to);
}

}  // namespace qor::primitives
