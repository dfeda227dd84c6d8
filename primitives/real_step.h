// Real transforms of even length n from complex ones of half the length: neighbouring reals are read as one complex
// value, and one step takes the two interleaved spectra apart, or joins them before the way back.
#pragma once
#include "fft/direction.h"
#include "numeric/registers.h"
#include "qor_dft.h"

namespace qor::primitives {

using namespace fft;

// The step's multipliers of bins 1 .. n/4 + 1, register by register: -(1 + i w)/2, with w = exp(-2 pi i k/n).
template<class T> constexpr int64_t turns_length(int64_t n) { return n / 4 / lanes_per_register<T> + 1; }
template<class T> void fill_turns(register_of<T>* turns, int64_t n) {
  constexpr int W = lanes_per_register<T>;
  for (int64_t i = 0; i < turns_length<T>(n); ++i) {
    T w[W];
    for (int lane = 0; lane < W; ++lane) {
      double sine, cosine;
      qor_serv_libm_sincospi(2 * double(W * i + lane + 1) / double(n), &sine, &cosine);
      w[lane] = {real_of<T>(-0.5 - 0.5 * sine), real_of<T>(-0.5 * cosine)};
    }
    turns[i] = load<register_of<T>>(w);
  }
}

// Neighbouring bins in the order of their mirrors.
inline f64x2 exchanged(f64x2 v) { return v; }
inline f32x4 exchanged(f32x4 v) { return _mm_shuffle_ps(v, v, 0x4E); }

// Bins 1 to h - 1, h = n/2 > 4. Bin k and its mirror are done together: the difference of Z_k and conj Z_(h-k) meets
// the multiplier, and the product is added to the one and taken from the other. Backwards both change places before the
// step and meet twice the scale after it, so that a forward transform leads back; or an inverse one, if they change
// places again. `out` may be `in`, or begin up to half an element earlier: mirrors are read one turn ahead for that.
// Threads take the turns from `first` to `end` each; whoever has the last one does the bins in the middle too.
template<class T> constexpr int64_t turns_between_halves(int64_t h) { return (h - 1) / (2 * lanes_per_register<T>); }
template<direction Way, class T, bool ThenInverse = false>
void step_between_halves(const T* in, T* out, int64_t h, const register_of<T>* turns, real_of<T> scale = 1,
    int64_t first = 0, int64_t end = INT64_MAX) {
  using V = register_of<T>;
  constexpr int W = lanes_per_register<T>;
  const real_of<T> twice = scale + scale;
  const int64_t all = turns_between_halves<T>(h), after = 1 + std::min(end, all) * W;
  int64_t k = 1 + first * W;
  turns += first;
  V ahead = exchanged(load<V>(in + h - k - W + 1));
  const auto step = [&](V low, auto put) {
    const V a = Way == forward ? low : ahead, b = Way == forward ? ahead : low,
            product = multiply<T>(*turns++, subtract_add(a, b));
    const V x = a + product, y = subtract_add(b, product);
    if constexpr (Way == forward) put(x, exchanged(y));
    else if constexpr (ThenInverse) put(twice * y, exchanged(twice * x));
    else put(twice * x, exchanged(twice * y));
  };
#pragma GCC unroll 4  // alone in a loop, a step takes half as long again
  for (; k < after; k += W)
    step(load<V>(in + k), [&](V low, V high) {
      ahead = exchanged(load<V>(in + h - k - 2 * W + 1));
      store(out + k, low), store(out + h - k - W + 1, high);
    });
  if (end < all) return;
  T rest[W];
  store(rest, ahead);
  if constexpr (W == 2)
    if (2 * k < h)
      step(load_one(in + k), [&](V low, V high) { store_one(out + k, low), store_one(out + h - k, upper_half(high)); });
  if (h % 2 == 0) out[h / 2] = (Way == forward ? 1 : twice) * conj(rest[h / 2 - k]);
}

}  // namespace qor::primitives
