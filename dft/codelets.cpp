// Short real transforms in every packed format, and short complex ones.
#include "codelets.h"

#include "fft/packed_spectrum.h"
#include "fft/small/real_grid_kernels.h"
#include "fft/small/small_kernels.h"
#include "slots.h"

namespace qor::dft {
namespace {

template<class R> void scale_by(R scale, R* x, int n) {
  if (scale != 1)
    for (int k = 0; k < n; ++k) x[k] *= scale;
}

// Longer transforms are quicker as grids of four columns.
template<class R, int N>
using transform = std::conditional_t<(N > 16), grid<complex_value<R>, N / 4, 4>, line<complex_value<R>, N>>;

template<class R, int N> FLATTEN int32_t real_forward(const void* in, void* out, const dft_descriptor* node) {
  R* const to = static_cast<R*>(out);
  const packed_spectrum X(to, N, format_of(node));
  // The transform has returned before set_ends writes, so in place the ends can't overwrite input
  // that is still to be read.
  X.set_ends(transform<R, N>::forwards(static_cast<const R*>(in), X.bins()));
  // Covers as many reals as the format's places take up, which is why it doesn't count N.
  scale_by(slots<R>::scale(node, forward), to, X.places.length);
  return 0;
}

template<class R, int N> FLATTEN int32_t real_backward(const void* in, void* out, const dft_descriptor* node) {
  R* const to = static_cast<R*>(out);
  // A bwd_input_perm of 1 overrides the node's format, for the input of this direction only.
  const packed_spectrum X(
      static_cast<const R*>(in), N, node->bwd_input_perm == 1 ? int32_t(dft_perm) : format_of(node));
  // The ends are fetched as an argument, before the call writes anything: in place, the result
  // lies over them.
  transform<R, N>::backwards(X.ends(), X.bins(), to);
  scale_by(slots<R>::scale(node, backward), to, N);
  return 0;
}

// All N values are in x before the first is stored, so in may equal out. The transform is linear,
// so scaling its input serves as well as scaling its result. fft::dft is given no direction: the
// type of x and y carries it.
template<direction D, int N> FLATTEN int32_t complex_single(const void* in, void* out, const dft_descriptor* node) {
  packed<cfloat, D> x[N], y[N];
  const float scale = slots<float>::scale(node, D);
  each<N>([&](auto k) { x[k] = scale * load_one_packed<D>(static_cast<const cfloat*>(in) + k); });
  fft::dft<N>(x, y);
  each<N>([&](auto k) { store_one_packed(static_cast<cfloat*>(out) + k, y[k]); });
  return 0;
}

template<direction D, int N> int32_t complex_double(void* in, void* out, dft_descriptor* node, void*) {
  dft_z_small_transforms[N - 2](
      static_cast<const cdouble*>(in), static_cast<cdouble*>(out), slots<double>::scale(node, D), D);
  return 0;
}
template<direction D>
constexpr auto complex_kernels = []<int... I>(std::integer_sequence<int, I...>) {
  return std::array<dft_node_kernel, 64>{complex_double<D, I + 2>...};
}(std::make_integer_sequence<int, 63>{});

}  // namespace

const std::array<dft_node_kernel, 64> dft_z_small_fwd_table = complex_kernels<forward>,
                                      dft_z_small_bwd_table = complex_kernels<backward>;

#define DEFINE(p, R, n)                                                                      \
  int32_t dft_##p##_r2c_codelet_fwd_n##n(void* in, void* out, dft_descriptor* node, void*) { \
    return real_forward<R, n>(in, out, node);                                                \
  }                                                                                          \
  int32_t dft_##p##_r2c_codelet_bwd_n##n(void* in, void* out, dft_descriptor* node, void*) { \
    return real_backward<R, n>(in, out, node);                                               \
  }
// The header declares its functions from the same list, so a length added there is declared and
// defined together. Above 16 it must be a multiple of 4, since transform splits it into N / 4 by
// 4.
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
