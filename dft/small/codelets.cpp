// Short real transforms in every packed format, and the two shortest complex ones in single precision.
#include "dft/fft/small_dft.h"
#include "dft/packed_spectrum.h"
#include "dft/slots.h"
#define FOR_MORE_REAL_GRIDS(X)
#include "real_grid_kernels.h"
#include "small_kernels.h"

namespace qor::dft {
namespace {

// A scale of exactly 1 skips the loop, so unscaled transforms pay nothing for it.
template<class R> void scale_by(R scale, R* x, int n) {
  if (scale != 1)
    for (int k = 0; k < n; ++k) x[k] *= scale;
}

// Longer transforms are quicker as grids of four columns.
template<class R, int N> using grid_of = grid<complex_value<R>, N / 4, 4>;

// N must be even, because bins 0 and N/2 are both real and travel together as one complex value,
// the "ends". With N = 8 the loop stores bins 1 to 3 and set_ends places bins 0 and 4. The
// packed_spectrum is a view of the output array, so bins land directly in the descriptor's format.
template<class R, int N> FLATTEN int32_t real_forward(const void* in, void* out, const dft_descriptor* node) {
  const R* const from = static_cast<const R*>(in);
  R* const to = static_cast<R*>(out);
  const packed_spectrum X(to, N, format_of(node));
  if constexpr (N > 16) X.set_ends(grid_of<R, N>::forwards(from, X.bins()));
  else {
    R x[N];
    half_spectrum<N, R> Y;
    // Copying the input first lets the short branch run with in and out being the same array.
    each<N>([&](auto k) { x[k] = from[k]; });
    real_dft<N>(x, Y);
    // Y keeps cosine and sine sums, so a bin is c - i s and the sine changes sign here.
    each<N / 2 - 1>([&](auto k) { X.bins()[k + 1] = {Y.c[k + 1], -Y.s[k + 1]}; });
    X.set_ends({Y.c[0], Y.c[N / 2]});
  }
  // The length comes from the packed layout, not from N, since a CCS half spectrum takes N + 2
  // reals.
  scale_by(slots<R>::scale(node, forward), to, X.places.length);
  return 0;
}

template<class R, int N> FLATTEN int32_t real_backward(const void* in, void* out, const dft_descriptor* node) {
  R* const to = static_cast<R*>(out);
  // A set bwd_input_perm overrides the descriptor's format, for half spectra already left in PERM
  // order.
  const packed_spectrum X(
      static_cast<const R*>(in), N, node->bwd_input_perm == 1 ? int32_t(dft_perm) : format_of(node));
  // Read before anything is stored, as the output may overlay the spectrum.
  const auto ends = X.ends();
  if constexpr (N > 16) grid_of<R, N>::backwards(ends, X.bins(), to);
  else {
    // The zeroed im matters: entries 0 and N/2 are not assigned below, and those bins are real.
    R x[N], re[N / 2 + 1], im[N / 2 + 1]{};
    re[0] = ends.re, re[N / 2] = ends.im;
    each<N / 2 - 1>([&](auto k) { re[k + 1] = X.bins()[k + 1].re, im[k + 1] = X.bins()[k + 1].im; });
    real_inverse_dft<N>(re, im, x);
    each<N>([&](auto k) { to[k] = x[k]; });
  }
  scale_by(slots<R>::scale(node, backward), to, N);
  return 0;
}

template<direction D, int N> FLATTEN int32_t complex_single(const void* in, void* out, const dft_descriptor* node) {
  packed<cfloat, D> x[N], y[N];
  const float scale = slots<float>::scale(node, D);
  // Scaling happens on load, and all N values are in x before the first store, so in may equal
  // out.
  each<N>([&](auto k) { x[k] = scale * load_one_packed<D>(static_cast<const cfloat*>(in) + k); });
  dft<N>(x, y);
  each<N>([&](auto k) { store_one_packed(static_cast<cfloat*>(out) + k, y[k]); });
  return 0;
}

}  // namespace

#define DEFINE(p, R, n)                                                                      \
  int32_t dft_##p##_r2c_codelet_fwd_n##n(void* in, void* out, dft_descriptor* node, void*) { \
    return real_forward<R, n>(in, out, node);                                                \
  }                                                                                          \
  int32_t dft_##p##_r2c_codelet_bwd_n##n(void* in, void* out, dft_descriptor* node, void*) { \
    return real_backward<R, n>(in, out, node);                                               \
  }
// The list supplies prefix, type and length, giving one forward and one backward entry point per
// item.
FOR_DFT_REAL_CODELETS(DEFINE)
#undef DEFINE

#define DEFINE(n)                                                                        \
  int32_t dft_s_c2c_codelet_fwd_n##n(void* in, void* out, dft_descriptor* node, void*) { \
    return complex_single<forward, n>(in, out, node);                                    \
  }                                                                                      \
  int32_t dft_s_c2c_codelet_bwd_n##n(void* in, void* out, dft_descriptor* node, void*) { \
    return complex_single<backward, n>(in, out, node);                                   \
  }
// clang-format off
DEFINE(2) DEFINE(4)

}  // namespace qor::dft
