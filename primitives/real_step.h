// Real transforms of even length n from complex ones of half the length: neighbouring reals are read as one complex
// value, and one step takes the two interleaved spectra apart, or joins them before the way back.
#pragma once
#include "numeric/registers.h"
#include "qor_dft.h"

namespace qor {

// Multipliers of bin k = 0 .. n/4 + 1 for the step after a forward transform, or before an inverse one:
// (1 - i w)/2 and i conj(w), with w = exp(-2 pi i k/n).
constexpr int64_t turns_length(int64_t n) { return n / 4 + 2; }
template<class T> void fill_turns(T* turns, int64_t n, bool forward) {
  for (int64_t k = 0; k < turns_length(n); ++k) {
    double sine, cosine;
    qor_serv_libm_sincospi(2 * double(k) / double(n), &sine, &cosine);
    turns[k] = forward ? T{real_of<T>(0.5 - 0.5 * sine), real_of<T>(-0.5 * cosine)} : T{real_of<T>(-sine), real_of<T>(cosine)};
  }
}

// Bins 1 to h - 1, h = n/2 > 4. Bin k and its mirror are done together: of Z_k and conj Z_(h-k) the difference meets the
// multiplier, and the product parts them. Backwards the values are doubled. `out` may be `in`, or begin up to half an
// element earlier: mirrors are read one turn ahead for that.
template<bool Forward, class T> void step_between_halves(const T* in, T* out, int64_t h, const T* turns) {
  using V = register_of<T>;
  constexpr int W = lanes_per_register<T>;
  const auto mirrored = [](V v) {
    if constexpr (W == 2) v = _mm_shuffle_ps(v, v, 0x4E);
    return conj_parts(v);
  };
  V ahead = mirrored(load<V>(in + h - W));
  const auto step = [&](V a, V turn, auto put) {
    const V b = ahead, product = multiply<T>(turn, a - b);
    put((Forward ? b : a + b) + product, mirrored((Forward ? a : a + b) - product));
  };
  int64_t k = 1;
  for (; 2 * (k + W - 1) < h; k += W)
    step(load<V>(in + k), load<V>(turns + k), [&](V low, V high) {
      ahead = mirrored(load<V>(in + h - k - 2 * W + 1));
      store(out + k, low), store(out + h - k - W + 1, high);
    });
  T rest[W];
  store(rest, ahead);
  if constexpr (W == 2)
    if (2 * k < h) step(load_one(in + k), load_one(turns + k), [&](V low, V high) { store_one(out + k, low), store_one(out + h - k, upper_half(high)); });
  if (h % 2 == 0) out[h / 2] = real_of<T>(Forward ? 1 : 2) * rest[h / 2 - k];
}

}  // namespace qor
