// Complex transforms of the lengths 2 to 64. They are transforms with real coefficients of complex values, and meet i
// only at the very end: so one body for each length serves both directions.
#include "fft/small_dft.h"
#include "small_kernels.h"

namespace qor::fft {
namespace {

template<int N>
FLATTEN __attribute__((noinline)) void transform(const cdouble* in, cdouble* out, double scale, direction way) {
  const f64x2 signs = way == forward ? f64x2{0., -0.} : f64x2{-0., 0.};       // of -i and i
  f64x2 x[N];
  half_spectrum<N, f64x2> X;
  each<N>([&](auto k) { x[k] = load<f64x2>(in + k); });
  real_dft<N, eighths::products_first>(x, X);
  store(out, scale * X.c[0]);
  if constexpr (N % 2 == 0) store(out + N / 2, scale * X.c[N / 2]);
  each<(N - 1) / 2>([&](auto i) {
    constexpr int k = i + 1;
    const f64x2 turned = _mm_xor_pd(swap_parts(X.s[k]), signs);
    store(out + k, scale * (X.c[k] + turned)), store(out + N - k, scale * (X.c[k] - turned));
  });
}

}  // namespace

constexpr std::array<small_transform, 63> dft_z_small_transforms = []<int... I>(std::integer_sequence<int, I...>) {
  return std::array<small_transform, 63>{transform<I + 2>...};
}(std::make_integer_sequence<int, 63>{});

}  // namespace qor::fft
