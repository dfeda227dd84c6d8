// The short transforms inside a pass, on complex values in registers: each value carries one transform, or two in
// single precision.
#pragma once
#include <utility>

#include "numeric/registers.h"

#define ALWAYS_INLINE inline __attribute__((always_inline))

namespace qor {

// f(0), f(1), ... with compile-time arguments.
template<int N, class F> ALWAYS_INLINE void each(F&& f) {
  // Each call gets its index as a type, so f can use it as a template argument, as turned<a * b,
  // N> does. The calls run in rising order, and N = 0 makes none, which short_dft relies on for N
  // = 3, where H - 1 is 0.
  [&]<int... I>(std::integer_sequence<int, I...>) { (f(std::integral_constant<int, I>{}), ...); }(std::make_integer_sequence<int, N>{});
}

struct root_of_unity { double cosine, sine; };
constexpr root_of_unity root(int k, int n) {         // of the angle 2 pi k/n
  const long double angle = 2 * 3.14159265358979323846264338327950288L * (k % n) / n;
  return {double(__builtin_cosl(angle)), double(__builtin_sinl(angle))};
}

template<class T> struct packed {
  using R = real_of<T>;
  register_of<T> v;
  friend ALWAYS_INLINE packed operator+(packed a, packed b) { return {a.v + b.v}; }
  friend ALWAYS_INLINE packed operator-(packed a, packed b) { return {a.v - b.v}; }
  friend ALWAYS_INLINE packed operator*(R c, packed a) { return {c * a.v}; }
  ALWAYS_INLINE packed times_minus_i() const { return {conj_parts(swap_parts(v))}; }
  template<int K, int N> ALWAYS_INLINE packed turned() const {   // times exp(-2 pi i K/N)
    constexpr int k = K % N;
    constexpr root_of_unity r = root(k, N);
    // Multiples of an eighth of a turn need no full complex product. One eighth is cos(pi/4) (1 -
    // i), so x + (-i x) is scaled once; for three eighths the cosine is negative, hence the sine
    // as scale and the signs -i x - x.
    if constexpr (k == 0) return *this;
    else if constexpr (4 * k == N) return times_minus_i();
    else if constexpr (8 * k == N) return R(r.cosine) * (*this + times_minus_i());
    else if constexpr (8 * k == 3 * N) return R(r.sine) * (times_minus_i() - *this);
    else return {subtract_add(R(r.cosine) * v, R(-r.sine) * swap_parts(v))};
  }
};

constexpr int smallest_factor(int n) {
  for (int p = 2; p * p <= n; ++p)
    if (n % p == 0) return p;
  return n;
}

// X_k = sum of x_j exp(-2 pi i jk/N), in place.
template<int N, class C> ALWAYS_INLINE void short_dft(C* x) {
  if constexpr (N == 2) {
    const C difference = x[0] - x[1];
    x[0] = x[0] + x[1], x[1] = difference;
  } else if constexpr (N == 4) {
    const C a = x[0] + x[2], b = x[0] - x[2], c = x[1] + x[3], d = (x[1] - x[3]).times_minus_i();
    x[0] = a + c, x[1] = b + d, x[2] = a - c, x[3] = b - d;
  } else if constexpr (N > 1 && smallest_factor(N) == N) {
    // Opposite inputs meet the same cosine and opposite sines.
    constexpr int H = N / 2;
    using R = typename C::R;
    // The next line turns x[0] into the sum of all inputs, while the other outputs still need the
    // first input alone, so x0 keeps it.
    C sum[H], difference[H], x0 = x[0];
    each<H>([&](auto j) { sum[j] = x[j + 1] + x[N - 1 - j], difference[j] = x[j + 1] - x[N - 1 - j], x[0] = x[0] + sum[j]; });
    each<H>([&](auto k) {
      C even = x0, odd = R(root(k + 1, N).sine) * difference[0];
      each<H>([&](auto j) { even = even + R(root((k + 1) * (j + 1), N).cosine) * sum[j]; });
      each<H - 1>([&](auto j) { odd = odd + R(root((k + 1) * (j + 2), N).sine) * difference[j + 1]; });
      odd = odd.times_minus_i();
      x[k + 1] = even + odd, x[N - 1 - k] = even - odd;
    });
  } else if constexpr (N > 1) {
    // So 8 splits into 2 x 4, 16 into 4 x 4, 32 into 4 x 8 and 6 into 2 x 3, until a length has a
    // branch of its own above.
    constexpr int A = N % 16 == 0 ? 4 : smallest_factor(N), B = N / A;
    // Inputs are taken B apart and results put A apart: for N = 6 the first transform takes x[0]
    // and x[3], and y[3..5] end in x[1], x[3], x[5]. With the middle values in x itself, these
    // writes would destroy some that are still needed.
    C y[N];
    each<B>([&](auto b) {
      C t[A];
      each<A>([&](auto a) { t[a] = x[B * a + b]; });
      short_dft<A>(t);
      each<A>([&](auto a) { y[a * B + b] = t[a].template turned<a * b, N>(); });
    });
    each<A>([&](auto a) {
      short_dft<B>(y + a * B);
      each<B>([&](auto b) { x[a + A * b] = y[a * B + b]; });
    });
  }
}

}  // namespace qor
