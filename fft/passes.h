// The passes of transforms whose length has small prime factors: short transforms of neighbouring elements, row by row,
// and a turn of their results.
#pragma once
#include "small_dft.h"

namespace qor::fft::passes {

// One pass turns `groups` groups of `stride` neighbouring transforms of length R. Input j of group p stands
// j * groups rows further than input 0. Rows between two passes are dense: they follow each other without a gap.
template<class T> struct pass {
  const T *in, *twiddles;
  T* out;
  int64_t groups, stride;
  int64_t in_row, out_row;  // from a row to the next
  bool first_of_one;  // the first pass of a lone vector
  bool last, reversed;
  const double* factors;
  int64_t length;  // rows of the input

  const T* row(int64_t j) const { return in + (reversed && j ? length - j : j) * in_row; }
};

// The lower half of a register holds the last transform of an odd number of single-precision ones.
template<class T, bool Half> inline QOR_INLINE register_of<T> load_lanes(const T* from) {
  if constexpr (!Half) return load<register_of<T>>(from);
  else return _mm_loadl_pi(register_of<T>{}, reinterpret_cast<const __m64*>(from));
}
template<class T, bool Half> inline QOR_INLINE void store_lanes(T* to, register_of<T> v) {
  if constexpr (!Half) store(to, v);
  else _mm_storel_pi(reinterpret_cast<__m64*>(to), v);
}

template<class T> inline QOR_INLINE f32x4 two_values(const T* a, const T* b) {
  return _mm_loadh_pi(_mm_loadl_pi(f32x4{}, reinterpret_cast<const __m64*>(a)), reinterpret_cast<const __m64*>(b));
}

// A root of unity, split for multiplications.
template<class T> struct rotation {
  register_of<T> re, im;
  inline QOR_INLINE void set(const T& w) { re = broadcast(w.re), im = broadcast(w.im); }
  inline QOR_INLINE register_of<T> operator*(register_of<T> v) const {
    return subtract_add(re * v, im * swap_parts(v));
  }
};

template<int R, class T, bool Half, bool Last>
inline QOR_INLINE void transform_neighbours(
    const T* first, const T* in, int64_t step, T* out, int64_t stride, const rotation<T>* turn) {
  packed<T> x[R], y[R];
  x[0].v = load_lanes<T, Half>(first);
  each<R - 1>([&](auto k) { x[k + 1].v = load_lanes<T, Half>(in + step * (k + 1)); });
  quick_dft<R>(x, y);
  store_lanes<T, Half>(out, y[0].v);
  each<R - 1>([&](auto k) { store_lanes<T, Half>(out + stride * (k + 1), Last ? y[k + 1].v : turn[k] * y[k + 1].v); });
}

// The last transform of a group and the first of the next: where groups are odd, no half of a register stays empty.
template<int R, class T>
FLATTEN __attribute__((noinline)) void transform_between_groups(
    const T* in, int64_t step, T* out, int64_t stride, const T* w) {
  packed<T> x[R], y[R];
  each<R>([&](auto k) { x[k].v = load<f32x4>(in + step * k); });
  quick_dft<R>(x, y);
  each<R>([&](auto k) {
    if constexpr (k > 0) y[k].v = multiply<T>(two_values(w + k - 1, w + k + R - 2), y[k].v);
    store_lanes<T, true>(out + stride * k, y[k].v),
        store_lanes<T, true>(out + stride * (R - 1 + k) + 1, upper_half(y[k].v));
  });
}

template<int R, class T, bool Last> FLATTEN void run_groups(const pass<T>& p) {
  constexpr int W = lanes_per_register<T>;
  const int64_t s = p.stride, step = (p.reversed ? -p.in_row : p.in_row) * p.groups, out_step = p.out_row;
  const bool dense = p.in_row == s && !p.reversed;
  const T* w = p.twiddles;
  int64_t taken = 0;  // transforms of a group that the one before it has done
  for (int64_t g = 0; g < p.groups; ++g, w += R - 1) {
    rotation<T> turn[R];
    if constexpr (!Last) each<R - 1>([&](auto k) { turn[k].set(w[k]); });
    const T *first = p.row(g), *in = p.reversed ? p.in + (p.length - g) * p.in_row : first;
    T* out = p.out + R * g * out_step;
    int64_t q = taken;
    taken = 0;
    for (; q + W <= s; q += W)
      transform_neighbours<R, T, false, Last>(first + q, in + q, step, out + q, out_step, turn);
    if constexpr (W == 2)
      if (q < s) {
        if constexpr (!Last)
          if (dense && g + 1 < p.groups) {
            transform_between_groups<R, T>(in + q, step, out + q, s, w), taken = 1;
            continue;
          }
        transform_neighbours<R, T, true, Last>(first + q, in + q, step, out + q, out_step, turn);
      }
  }
}

// The first pass finds neighbours in different groups, each with its own rotations.
template<int R, class T> FLATTEN void run_first(const pass<T>& p) {
  constexpr bool pairs = lanes_per_register<T> == 2;
  const bool reversed = p.reversed;
  const int64_t groups = p.groups, step = reversed ? -groups : groups;
  const T *w = p.twiddles, *const end = p.in + p.length;
  int64_t g = 0;
  if constexpr (pairs) {
    for (; g + 2 <= groups; g += 2, w += 2 * (R - 1)) {
      packed<T> x[R], y[R];
      const T* const in = reversed ? end - g - 1 : p.in + g;
      x[0].v = reversed ? two_values<T>(p.row(g), in) : load<f32x4>(in);
      each<R - 1>([&](auto k) {
        const f32x4 v = load<f32x4>(in + step * (k + 1));
        x[k + 1].v = reversed ? _mm_movelh_ps(upper_half(v), v) : v;
      });
      quick_dft<R>(x, y);
      each<R - 1>([&](auto k) { y[k + 1].v = multiply<T>(load<f32x4>(w + 2 * k), y[k + 1].v); });
      T* const out = p.out + R * g;
      each<R / 2>([&](auto i) {
        const f32x4 a = y[2 * i].v, b = y[2 * i + 1].v;
        store(out + 2 * i, _mm_movelh_ps(a, b)), store(out + R + 2 * i, _mm_movehl_ps(b, a));
      });
      if constexpr (R % 2)
        _mm_storel_pi(reinterpret_cast<__m64*>(out + R - 1), y[R - 1].v),
            _mm_storeh_pi(reinterpret_cast<__m64*>(out + 2 * R - 1), y[R - 1].v);
    }
  }
  for (; g < groups; ++g, w += R - 1) {
    packed<T> x[R], y[R];
    const T* const in = reversed ? end - g : p.in + g;
    x[0].v = load_lanes<T, pairs>(p.row(g));
    each<R - 1>([&](auto k) { x[k + 1].v = load_lanes<T, pairs>(in + step * (k + 1)); });
    quick_dft<R>(x, y);
    store_lanes<T, pairs>(p.out + R * g, y[0].v);
    each<R - 1>([&](auto k) {
      store_lanes<T, pairs>(p.out + R * g + k + 1, multiply<T>(load_lanes<T, pairs>(w + k), y[k + 1].v));
    });
  }
}

template<int R, class T> void run_pass(const pass<T>& p) {
  if (p.last) run_groups<R, T, true>(p);
  else if (p.first_of_one) run_first<R, T>(p);
  else run_groups<R, T, false>(p);
}

}  // namespace qor::fft::passes
