// What short transforms compute on. A network is written once, over values that can be added, subtracted, multiplied
// by a real number and turned; what a value is decides layout, precision and how many transforms run side by side:
//
//   double, f64x2, f32x4 ...   real values: one, or one for each lane
//   planar<V>                  complex values, real and imaginary parts apart, V being any real value: one transform
//                              for each lane, no shuffles. Split arrays, and many vectors or butterflies at once
//   packed<T, D>               interleaved complex values in one register: one of cdouble, two of cfloat
//
// Lanes may be neighbouring vectors or neighbouring butterflies of one vector: only loads and stores know.
//
//   packed<cdouble> x[8], y[8];
//   each<8>([&](auto k) { x[k] = load_packed(in + k); });
//   dft<8>(x, y);                                             // small_dft.h; natural order
//   each<8>([&](auto k) { store_packed(out + k, scale * (k ? twiddle[k] * y[k] : y[k])); });
//
// Backwards: packed<T, backward>; for planar values exchange real and imaginary parts at load and store.
// Functions that run a network are best declared FLATTEN, so that its arrays dissolve into registers.
#pragma once
#include <utility>

#include "fft/direction.h"
#include "numeric/registers.h"
#include "roots.h"

#define FLATTEN __attribute__((flatten))

namespace qor::fft {

// f(0), f(1), ... with compile-time arguments.
template<int N, class F> inline QOR_INLINE void each(F&& f) {
  [&]<int... I>(std::integer_sequence<int, I...>)
      QOR_INLINE { (f(std::integral_constant<int, I>{}), ...); }(std::make_integer_sequence<int, N>{});
}

// The numbers that a value may be multiplied by.
template<class V> struct scalar_type {
  using type = typename V::scalar;
};
template<> struct scalar_type<float> {
  using type = float;
};
template<> struct scalar_type<double> {
  using type = double;
};
template<> struct scalar_type<f32x4> {
  using type = float;
};
template<> struct scalar_type<f64x2> {
  using type = double;
};
template<class V> using scalar_of = typename scalar_type<V>::type;

// How a turn by an odd multiple of an eighth is rounded: a cos + b sin, or (a + b) cos.
enum class eighths { products_first, sums_first };

template<class V> struct planar {
  using scalar = scalar_of<V>;
  V re, im;
  friend inline QOR_INLINE auto operator+(planar a, planar b) {
    return planar<decltype(a.re + b.re)>{a.re + b.re, a.im + b.im};
  }
  friend inline QOR_INLINE auto operator-(planar a, planar b) {
    return planar<decltype(a.re - b.re)>{a.re - b.re, a.im - b.im};
  }
  friend inline QOR_INLINE planar operator-(planar a) { return {-a.re, -a.im}; }
  friend inline QOR_INLINE planar operator*(scalar c, planar a) { return {c * a.re, c * a.im}; }
  template<class W> requires std::is_convertible_v<V, W> inline QOR_INLINE operator planar<W>() const {
    return {re, im};
  }
  inline QOR_INLINE planar times_minus_i() const { return {im, -re}; }
  inline QOR_INLINE planar turned_by(scalar cosine, scalar sine) const {
    return {cosine * re + sine * im, cosine * im - sine * re};
  }
};

template<class T, direction D = forward> struct packed {
  using scalar = real_of<T>;
  register_of<T> v;
  friend inline QOR_INLINE packed operator+(packed a, packed b) { return {a.v + b.v}; }
  friend inline QOR_INLINE packed operator-(packed a, packed b) { return {a.v - b.v}; }
  friend inline QOR_INLINE packed operator-(packed a) { return {-a.v}; }
  friend inline QOR_INLINE packed operator*(scalar c, packed a) { return {c * a.v}; }
  inline QOR_INLINE packed times_minus_i() const {
    return {D == forward ? conj_parts(swap_parts(v)) : swap_parts(conj_parts(v))};
  }
  inline QOR_INLINE packed turned_by(scalar cosine, scalar sine) const {
    return {subtract_add(cosine * v, (D == forward ? -sine : sine) * swap_parts(v))};
  }
};

// a exp(-2 pi i K/N)
template<int K, int N, eighths E = eighths::products_first, class C> inline QOR_INLINE C turned(C a) {
  constexpr int k = K % N;
  constexpr root_of_unity r = root(k, N);
  using R = scalar_of<C>;
  if constexpr (k == 0) return a;
  else if constexpr (4 * k == N) return a.times_minus_i();
  else if constexpr (E == eighths::sums_first && 8 * k == N) return R(r.cosine) * (a + a.times_minus_i());
  else if constexpr (E == eighths::sums_first && 8 * k == 3 * N) return R(r.sine) * (a.times_minus_i() - a);
  else return a.turned_by(R(r.cosine), R(r.sine));
}

// An input that is scaled as soon as it meets another one, and once by itself: sums and differences of two such values
// are scaled ones.
template<class V> struct scaled_input {
  using scalar = scalar_of<V>;
  V value;
  scalar scale;
  friend inline QOR_INLINE V operator+(scaled_input a, scaled_input b) { return a.scale * (a.value + b.value); }
  friend inline QOR_INLINE V operator-(scaled_input a, scaled_input b) { return a.scale * (a.value - b.value); }
  friend inline QOR_INLINE scaled_input operator-(scaled_input a) { return {-a.value, a.scale}; }
  inline QOR_INLINE operator V() const { return scale * value; }
};

// Whole registers of interleaved values; of cfloat two, the second of which load_one and store_one leave out.
template<direction D = forward, class T> inline QOR_INLINE packed<T, D> load_packed(const T* from) {
  return {load<register_of<T>>(from)};
}
template<class T, direction D> inline QOR_INLINE void store_packed(T* to, packed<T, D> x) { store(to, x.v); }
template<direction D = forward, class T> inline QOR_INLINE packed<T, D> load_one_packed(const T* from) {
  return {load_one(from)};
}
template<class T, direction D> inline QOR_INLINE void store_one_packed(T* to, packed<T, D> x) { store_one(to, x.v); }

}  // namespace qor::fft
