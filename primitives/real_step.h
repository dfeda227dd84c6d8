// Real transforms of even length n from complex ones of half the length: neighbouring reals are read as one complex
// value, and one step takes the two interleaved spectra apart, or joins them before the way back.
#pragma once
#include "numeric/registers.h"
#include "qor_dft.h"

namespace qor {

// The step's multipliers of bins 1 .. n/4 + 1, after a forward transform or before an inverse one: (1 - i w)/2 and
// i conj(w), with w = exp(-2 pi i k/n). Where two bins share a register, theirs stand ready to be multiplied.
template<class T> using turn = std::conditional_t<lanes_per_register<T> == 1, T, factor<T>>;
template<class T> constexpr int64_t turns_length(int64_t n) { return n / 4 / lanes_per_register<T> + 1; }
template<class T> void fill_turns(turn<T>* forward, turn<T>* inverse, int64_t n) {
  constexpr int W = lanes_per_register<T>;
  for (int64_t i = 0; i < turns_length<T>(n); ++i) {
    T a[W], b[W];
    for (int lane = 0; lane < W; ++lane) {
      double sine, cosine;
      qor_serv_libm_sincospi(2 * double(W * i + lane + 1) / double(n), &sine, &cosine);
      a[lane] = {real_of<T>(0.5 - 0.5 * sine), real_of<T>(-0.5 * cosine)}, b[lane] = {real_of<T>(-sine), real_of<T>(cosine)};
    }
    if constexpr (W == 1) forward[i] = a[0], inverse[i] = b[0];
    else {
      const auto both = [](const T* w, turn<T>& to) { to.re = real_twice(load<f32x4>(w)), to.im = imag_twice(load<f32x4>(w)); };
      both(a, forward[i]), both(b, inverse[i]);
    }
  }
}

// Bins 1 to h - 1, h = n/2 > 4. Bin k and its mirror are done together: of Z_k and conj Z_(h-k) the difference meets the
// multiplier, and the product parts them. Backwards the values are doubled, and change places with their mirrors, so that
// a forward transform leads back. `out` may be `in`, or begin up to half an element earlier: mirrors are read one turn
// ahead for that.
template<bool Forward, class T> void step_between_halves(const T* in, T* out, int64_t h, const turn<T>* turns) {
  using V = register_of<T>;
  constexpr int W = lanes_per_register<T>;
  const auto exchanged = [](V v) {
    if constexpr (W == 2) return V(_mm_shuffle_ps(v, v, 0x4E));
    else return v;
  };
  V ahead = conj_parts(exchanged(load<V>(in + h - W)));
  const auto step = [&](V a, auto put) {
    const V b = ahead, product = factor<T>(*turns++) * (a - b);
    if constexpr (Forward) put(b + product, exchanged(conj_parts(a - product)));
    else put(conj_parts(a + b - product), exchanged(a + b + product));
  };
  int64_t k = 1;
#pragma GCC unroll 2
  for (; 2 * (k + W - 1) < h; k += W)
    step(load<V>(in + k), [&](V low, V high) {
      ahead = conj_parts(exchanged(load<V>(in + h - k - 2 * W + 1)));
      store(out + k, low), store(out + h - k - W + 1, high);
    });
  T rest[W];
  store(rest, ahead);
  if constexpr (W == 2)
    if (2 * k < h) step(load_one(in + k), [&](V low, V high) { store_one(out + k, low), store_one(out + h - k, upper_half(high)); });
  if (h % 2 == 0) out[h / 2] = real_of<T>(Forward ? 1 : 2) * rest[h / 2 - k];
}

}  // namespace qor
