// Short real transforms in every packed format, and the two shortest complex ones in single precision.
#include "dft/fft/small_dft.h"
#include "dft/packed_spectrum.h"
#include "small_kernels.h"

namespace qor {
namespace {

template<class R> R scale_of(const dft_descriptor* node, direction d) {
  if constexpr (std::is_same_v<R, double>) return d == forward ? node->forward_scale : node->backward_scale;
  else return d == forward ? node->forward_scale_f : node->backward_scale_f;
}

template<class R> void scale_by(R scale, R* x, int n) {
  if (scale != 1)
    for (int k = 0; k < n; ++k) x[k] *= scale;
}

template<class R, int N> FLATTEN int32_t real_forward(const void* in, void* out, const dft_descriptor* node) {
  R x[N], *const y = static_cast<R*>(out);
  half_spectrum<N, R> X;
  each<N>([&](auto k) { x[k] = static_cast<const R*>(in)[k]; });
  real_dft<N>(x, X);
  const packed_places at = places_of(node->packed_format, N);
  y[0] = X.c[0], y[at.middle] = X.c[N / 2];
  each<N / 2 - 1>([&](auto k) { y[at.pairs + 2 * k] = X.c[k + 1], y[at.pairs + 2 * k + 1] = -X.s[k + 1]; });
  if (at.length > N) y[1] = y[N + 1] = 0;
  scale_by(scale_of<R>(node, forward), y, at.length);
  return 0;
}

template<class R, int N> FLATTEN int32_t real_backward(const void* in, void* out, const dft_descriptor* node) {
  R x[N], re[N / 2 + 1], im[N / 2 + 1]{};
  const R* const y = static_cast<const R*>(in);
  const packed_places at = places_of(node->bwd_input_perm == 1 ? int32_t(dft_perm) : node->packed_format, N);
  re[0] = y[0], re[N / 2] = y[at.middle];
  each<N / 2 - 1>([&](auto k) { re[k + 1] = y[at.pairs + 2 * k], im[k + 1] = y[at.pairs + 2 * k + 1]; });
  real_inverse_dft<N>(re, im, x);
  each<N>([&](auto k) { static_cast<R*>(out)[k] = x[k]; });
  scale_by(scale_of<R>(node, backward), static_cast<R*>(out), N);
  return 0;
}

template<direction D, int N> FLATTEN int32_t complex_single(const void* in, void* out, const dft_descriptor* node) {
  packed<cfloat, D> x[N], y[N];
  const float scale = scale_of<float>(node, D);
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

}  // namespace qor
