// Real transforms of even length n from complex ones of half the length: neighbouring reals are read as one complex
// value, and one step takes the two interleaved spectra apart, or joins them before the way back.
#pragma once
#include "numeric/registers.h"

namespace qor {

// PERM order: X_0 and X_h share place 0, X_k stands at place k. turns[k] = i exp(-2 pi i k/n), h = n/2. Place k and
// its mirror h-k are done together: with s and d the sum and difference of Z_k and conj Z_(h-k), X_k = (s - t d)/2
// and X_(h-k) = conj(s + t d)/2. Backwards the same with conj t, and twice the values.
template<bool Forward, class T> void step_between_halves(const T* in, T* out, int64_t h, const T* turns) {
  using R = real_of<T>;
  constexpr R weight = Forward ? R(0.5) : R(1);
  const T first = in[0];
  out[0] = {first.re + first.im, first.re - first.im};
  int64_t k = 1;
  if constexpr (lanes_per_register<T> == 1) {
    for (; 2 * k < h; ++k) {
      const f64x2 a = load<f64x2>(in + k), b = conj_parts(load<f64x2>(in + h - k)), w = load<f64x2>(turns + k);
      const f64x2 s = a + b, t = multiply<T>(Forward ? w : conj_parts(w), a - b);
      store(out + k, weight * (s - t)), store(out + h - k, conj_parts(weight * (s + t)));
    }
  } else {
    const auto exchange = [](f32x4 v) { return _mm_shuffle_ps(v, v, 0x4E); };
    for (; 2 * (k + 1) < h; k += 2) {
      const f32x4 a = load<f32x4>(in + k), b = conj_parts(exchange(load<f32x4>(in + h - k - 1))), w = load<f32x4>(turns + k);
      const f32x4 s = a + b, t = multiply<T>(Forward ? w : conj_parts(w), a - b);
      store(out + k, weight * (s - t)), store(out + h - k - 1, exchange(conj_parts(weight * (s + t))));
    }
  }
  for (; 2 * k < h; ++k) {
    const T a = in[k], b = conj(in[h - k]), s = a + b, t = conj_if<!Forward>(turns[k]) * (a - b);
    out[k] = weight * (s - t), out[h - k] = conj(weight * (s + t));
  }
  if (2 * k == h) out[k] = R(Forward ? 1 : 2) * conj(in[k]);
}

}  // namespace qor
