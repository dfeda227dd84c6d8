// Vectors of lanes: GCC vector types behind thin names. lanes<T, N> holds N values of T, real or
// complex (re, im, re, im, ...); a register is the one that fills 16 bytes.
#pragma once
#include <cstring>
#include <immintrin.h>
#include <iterator>
#include <utility>

#include "complex.h"

namespace qor {

using f32x4 = float __attribute__((vector_size(16)));
using f64x2 = double __attribute__((vector_size(16)));

template<class T> inline constexpr int lanes_per_register = sizeof(T) >= 16 ? 1 : 16 / sizeof(T);

template<class T, int N> struct lane_group {                 // values that no vector type can hold
  T at[N];
  friend lane_group operator+(const lane_group& a, const lane_group& b) {
    lane_group sum;
    for (int i = 0; i < N; ++i) sum.at[i] = a.at[i] + b.at[i];
    return sum;
  }
};

namespace detail {
template<class T, int N> struct lanes_of {
  using type = lane_group<T, N>;
};

template<class T>
concept vectorizable = std::is_same_v<real_of<T>, float> || std::is_same_v<real_of<T>, double>;
template<vectorizable T, int N> requires(N * sizeof(T) <= 16) struct lanes_of<T, N> {
  typedef real_of<T> type __attribute__((vector_size(N * sizeof(T))));
};

// More than a register holds; the compiler would pass its own wider vectors through memory.
template<class T, int N> struct register_group {
  static constexpr int width = lanes_per_register<T>;
  typename lanes_of<T, width>::type part[N / width];
  friend register_group operator+(const register_group& a, const register_group& b) {
    register_group sum;
#pragma GCC unroll 16
    for (int i = 0; i < N / width; ++i) sum.part[i] = a.part[i] + b.part[i];
    return sum;
  }
};
template<vectorizable T, int N> requires(N * sizeof(T) > 16) struct lanes_of<T, N> {
  using type = register_group<T, N>;
};
}  // namespace detail

// N values that are added each for itself: sums that go abreast don't wait for each other's additions.
template<class T, int N> struct abreast {
  T each[N];
  friend abreast operator+(const abreast& a, const abreast& b) {
    abreast sum;
    for (int i = 0; i < N; ++i) sum.each[i] = a.each[i] + b.each[i];
    return sum;
  }
};

template<class T, int N> using lanes = typename detail::lanes_of<T, N>::type;
namespace detail {
template<class T, int M, int N> struct lanes_of<abreast<T, M>, N> {
  using type = abreast<lanes<T, N>, M>;
};
}
template<class T> using register_of = lanes<T, lanes_per_register<T>>;

// Unaligned access everywhere: on these processors loads gain nothing by a peeled loop, and stores only in
// long vectors.
template<class V> inline V load(const void* from) {
  V v;
  std::memcpy(&v, from, sizeof v);
  return v;
}
template<class V> inline void store(void* to, const V& v) { std::memcpy(to, &v, sizeof v); }

// v is made here and stays in its register: neither made or loaded again at its next use nor put off to the last one.
template<class V> inline void keep_in_register(V& v) { asm("" : "+x"(v)); }

// One value in the first lanes of a register, zeros behind it: what works on registers works on it too.
template<class T> inline register_of<T> load_one(const T* from) {
  if constexpr (sizeof(T) == 16) return load<register_of<T>>(from);
  else if constexpr (sizeof(T) == 4) return f32x4{load<float>(from)};
  else return (register_of<T>)f64x2{load<double>(from)};
}
// As many values as there are, up to a register of them.
template<class T> inline register_of<T> load_up_to(const T* from, int64_t count) {
  constexpr int L = lanes_per_register<T>;
  if (count >= L) return load<register_of<T>>(from);
  if constexpr (L == 4) {
    const f32x4 two = f32x4(f64x2{count == 1 ? 0 : load<double>(from)});
    return count == 1 ? load_one(from) : count == 2 ? two : f32x4(_mm_movelh_ps(two, load_one(from + 2)));
  } else return load_one(from);
}
template<class T> inline void store_one(T* to, const register_of<T>& v) {
  if constexpr (sizeof(T) == 16) store(to, v);
  else if constexpr (sizeof(T) == 4) store(to, v[0]);
  else store(to, ((f64x2)v)[0]);
}

// The first N values of a register, zeros behind them.
template<int N, class T> inline register_of<T> load_first(const T* from) {
  if constexpr (N == lanes_per_register<T>) return load<register_of<T>>(from);
  else if constexpr (N == 2) return (register_of<T>)f64x2{load<double>(from)};
  else return load_one(from);
}
template<int N, class T> inline void store_first(T* to, const register_of<T>& v) {
  if constexpr (N == lanes_per_register<T>) store(to, v);
  else if constexpr (N == 2) store(to, ((f64x2)v)[0]);
  else store_one(to, v);
}

template<class T, int N> inline T lane(const lanes<T, N>& v, int i) {
  if constexpr (requires { v.each; }) {
    T x;
    for (int r = 0; r < int(std::size(x.each)); ++r)
      x.each[r] = lane<std::decay_t<decltype(x.each[r])>, N>(v.each[r], i);
    return x;
  } else if constexpr (requires { v.part; }) {
    constexpr int width = lanes<T, N>::width;
    return lane<T, width>(v.part[i / width], i % width);
  } else if constexpr (requires { v.at; }) return v.at[i];
  else if constexpr (is_complex<T>) return {v[2 * i], v[2 * i + 1]};
  else return v[i];
}
template<class T, int N> inline void set_lane(lanes<T, N>& v, int i, T x) {
  if constexpr (requires { v.each; }) {
    for (int r = 0; r < int(std::size(x.each)); ++r)
      set_lane<std::decay_t<decltype(x.each[r])>, N>(v.each[r], i, x.each[r]);
  } else if constexpr (requires { v.part; }) {
    constexpr int width = lanes<T, N>::width;
    set_lane<T, width>(v.part[i / width], i % width, x);
  } else if constexpr (requires { v.at; }) v.at[i] = x;
  else if constexpr (is_complex<T>) v[2 * i] = x.re, v[2 * i + 1] = x.im;
  else v[i] = x;
}
// x in the first lane, zeros behind it, made in a register: a lane set in an array of them goes through the stack.
template<class T, int N> inline lanes<T, N> in_first_lane(const T& x) {
  lanes<T, N> v{};
  if constexpr (requires { v.each; }) {
    for (int r = 0; r < int(std::size(x.each)); ++r)
      v.each[r] = in_first_lane<std::decay_t<decltype(x.each[r])>, N>(x.each[r]);
  } else if constexpr (requires { v.part; }) v.part[0] = in_first_lane<T, lanes<T, N>::width>(x);
  else if constexpr (requires { v.at; }) v.at[0] = x;
  else if constexpr (is_complex<T>) v = lanes<T, N>{x.re, x.im};
  else v = lanes<T, N>{x};
  return v;
}

inline f32x4 broadcast(float x) { return f32x4{x, x, x, x}; }
inline f64x2 broadcast(double x) { return f64x2{x, x}; }

// Registers of Side values each, as many of them: rows for columns.
template<int Side, class V> inline void transpose_square(V* v) {
  static_assert(Side == 1 || Side == 2 || (Side == 4 && std::is_same_v<V, f32x4>));
  if constexpr (Side == 4) _MM_TRANSPOSE4_PS(v[0], v[1], v[2], v[3]);
  if constexpr (Side == 2) {
    const f64x2 low = _mm_unpacklo_pd((f64x2)v[0], (f64x2)v[1]);
    v[1] = (V)_mm_unpackhi_pd((f64x2)v[0], (f64x2)v[1]), v[0] = (V)low;
  }
}

inline f32x4 upper_half(f32x4 v) { return _mm_movehl_ps(v, v); }                 // in the lower half
inline f64x2 upper_half(f64x2 v) { return _mm_unpackhi_pd(v, v); }

inline f32x4 absolute(f32x4 v) { return _mm_andnot_ps(broadcast(-0.f), v); }
inline f64x2 absolute(f64x2 v) { return _mm_andnot_pd(broadcast(-0.), v); }

// Registers of complex values. `straight` times (re, im) and `crossed` times (im, re) are the four
// products of a complex multiplication; a factor that stays the same is split once, outside the loop.
inline f32x4 real_twice(f32x4 v) { return _mm_moveldup_ps(v); }
inline f32x4 imag_twice(f32x4 v) { return _mm_movehdup_ps(v); }
inline f32x4 swap_parts(f32x4 v) { return __builtin_shufflevector(v, v, 1, 0, 3, 2); }
inline f32x4 subtract_add(f32x4 a, f32x4 b) { return _mm_addsub_ps(a, b); }      // (a0 - b0, a1 + b1, ...)
inline f64x2 real_twice(f64x2 v) { return _mm_movedup_pd(v); }
inline f64x2 imag_twice(f64x2 v) { return _mm_unpackhi_pd(v, v); }
inline f64x2 swap_parts(f64x2 v) { return _mm_shuffle_pd(v, v, 1); }
inline f64x2 subtract_add(f64x2 a, f64x2 b) { return _mm_addsub_pd(a, b); }
inline f32x4 conj_parts(f32x4 v) { return _mm_xor_ps(v, _mm_setr_ps(0.f, -0.f, 0.f, -0.f)); }
inline f64x2 conj_parts(f64x2 v) { return _mm_xor_pd(v, _mm_setr_pd(0., -0.)); }
template<class T, bool Conjugate> inline register_of<T> conj_register(register_of<T> v) {
  if constexpr (is_complex<T> && Conjugate) return conj_parts(v);
  else return v;
}
// swap_parts for a value that is needed as it was, too: the result comes in a register of its own.
inline f32x4 swapped_copy(f32x4 v) { return (f32x4)_mm_shuffle_epi32((__m128i)v, 0xb1); }
inline f64x2 swapped_copy(f64x2 v) { return (f64x2)_mm_shuffle_epi32((__m128i)v, 0x4e); }

template<class T> struct factor {                            // one value of T, ready to multiply registers
  using V = register_of<T>;
  V value;
  factor() = default;
  explicit factor(T x) : value(broadcast(x)) {}
  V operator*(V v) const { return value * v; }
};
template<class R> struct factor<complex_value<R>> {
  using V = register_of<complex_value<R>>;
  V re, im;
  factor() = default;
  explicit factor(complex_value<R> x) : re(broadcast(x.re)), im(broadcast(x.im)) {}
  V operator*(V v) const { return subtract_add(re * v, im * swap_parts(v)); }
  // sum + the product, whose parts with re and im join it one after the other.
  V add_by_parts(V sum, V v) const { return subtract_add(sum + re * v, im * swap_parts(v)); }
};

// Product lane by lane: plain for reals, the complex product for registers of complex values.
template<class T> inline register_of<T> multiply(register_of<T> a, register_of<T> b) {
  if constexpr (is_complex<T>) return subtract_add(real_twice(a) * b, imag_twice(a) * swap_parts(b));
  else return a * b;
}

}  // namespace qor
