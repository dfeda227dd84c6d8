// Short complex transforms: y_k = sum of x_j exp(-2 pi i jk/N), in natural order, for every value type of lanes.h.
// Inputs are read before results are written only if x and y differ: load all into registers first.
//
//   packed<cdouble> x[12], y[12];
//   dft<12>(x, y);
//
// Lengths above 32 want a translation unit of their own.
#pragma once
#include "small_real_dft.h"

namespace qor::fft {

namespace detail {

constexpr int odd_part(int n) { return n % 2 ? n : odd_part(n / 2); }
// The factor that is transformed first: of coprime ones the odd one.
constexpr int first_factor(int n) {
  if (odd_part(n) == 1) return n <= 32 ? 4 : 8;
  if (n % 2 == 0) return odd_part(n);
  const int least = smallest_prime_power(n);
  return least == n ? smallest_prime(n) : n / least;
}

template<int N, class In, class C> inline QOR_INLINE void dft_by_pairs(const In* x, C* y) {
  constexpr int H = N / 2;
  using R = scalar_of<C>;
  // Where parts stand in arrays of their own, sums of five have always taken the lone input second, all others last.
  constexpr bool second = N == 5 && std::is_same_v<C, planar<R>>;
  const C x0 = x[0];
  C sum[H], difference[H];
  each<H>([&](auto j) { sum[j] = x[j + 1] + x[N - 1 - j], difference[j] = x[j + 1] - x[N - 1 - j]; });
  const auto with_x0 = [&](const C* terms) {
    C all = second ? terms[0] + x0 : terms[0];
    each<H - 1>([&](auto j) { all = all + terms[j + 1]; });
    return second ? all : all + x0;
  };
  y[0] = with_x0(sum);
  each<H>([&](auto k) {
    C even[H], odd = R(root(k + 1, N).sine) * difference[0];
    each<H>([&](auto j) { even[j] = R(root((k + 1) * (j + 1), N).cosine) * sum[j]; });
    each<H - 1>([&](auto j) { odd = odd + R(root((k + 1) * (j + 2), N).sine) * difference[j + 1]; });
    const C a = with_x0(even), b = odd.times_minus_i();
    y[k + 1] = a + b, y[N - 1 - k] = a - b;
  });
}

// Cosine and sine sums, which meet i at the end.
template<int N, eighths E, class In, class C> inline QOR_INLINE void dft_by_halves(const In* x, C* y) {
  half_spectrum<N, C> X;
  real_dft<N, E>(x, X);
  y[0] = X.c[0];
  if constexpr (N % 2 == 0) y[N / 2] = X.c[N / 2];
  each<(N - 1) / 2>([&](auto k) {
    const C s = X.s[k + 1].times_minus_i();
    y[k + 1] = X.c[k + 1] + s, y[N - 1 - k] = X.c[k + 1] - s;
  });
}

// What dft_by_factors does after its first step. Others may differ from it where they promise another rounding.
struct second_step {
  template<class C> inline QOR_INLINE C input(C v) const { return v; }
  template<int N, class In, class C> inline QOR_INLINE void run(const In* x, C* y) const { dft<N>(x, y); }
};

template<int N, class In, class C, class Second = second_step>
inline QOR_INLINE void dft_by_factors(const In* x, C* y, const Second& second = {}) {
  constexpr int A = first_factor(N), B = N / A;
  constexpr bool coprime = std::gcd(A, B) == 1;
  constexpr eighths E = N == 8 ? eighths::sums_first : eighths::products_first;
  decltype(second.input(y[0])) column[A][B];
  each<B>([&](auto b) QOR_INLINE {
    In in[A];
    C out[A];
    each<A>([&](auto a) { in[a] = x[coprime ? (B * a + A * b) % N : B * a + b]; });
    dft<A>(in, out);
    each<A>([&](auto a) { column[a][b] = second.input(turned<coprime ? 0 : a * b, N, E>(out[a])); });
  });
  each<A>([&](auto a) QOR_INLINE {
    C out[B];
    second.template run<B>(column[a], out);
    each<B>([&](auto b) { y[coprime ? joined_bin<B, A>(b, a) : a + A * b] = out[b]; });
  });
}

}  // namespace detail

// Sums of inputs half a length apart have the even bins; differences, paired and turned, have the odd ones.
template<int N, class C> inline QOR_INLINE void split_radix_dft(const C* x, C* y) {
  constexpr int H = N / 2, Q = N / 4;
  C sum[H], even[H], first[Q], third[Q], p[Q], q[Q];
  each<H>([&](auto j) { sum[j] = x[j] + x[j + H]; });
  each<Q>([&](auto j) {
    const C a = x[j] - x[j + H], b = (x[j + Q] - x[j + Q + H]).times_minus_i();
    first[j] = turned<j, N>(a + b), third[j] = turned<3 * j, N>(a - b);
  });
  dft<H>(sum, even), dft<Q>(first, p), dft<Q>(third, q);
  each<H>([&](auto k) { y[2 * k] = even[k]; });
  each<Q>([&](auto k) { y[4 * k + 1] = p[k], y[4 * k + 3] = q[k]; });
}

template<int N, class In, class C> inline QOR_INLINE void dft(const In* x, C* y) {
  constexpr bool in_double = std::is_same_v<scalar_of<C>, double>;
  if constexpr (N == 1) y[0] = x[0];
  else if constexpr (N == 2) y[0] = x[0] + x[1], y[1] = x[0] - x[1];
  else if constexpr (N == 4) {
    const C a = x[0] + x[2], b = x[0] - x[2], c = x[1] + x[3], d = C(x[1] - x[3]).times_minus_i();
    y[0] = a + c, y[1] = b + d, y[2] = a - c, y[3] = b - d;
  } else if constexpr ((N == 8 || N == 16) && in_double) detail::dft_by_halves<N, eighths::products_first>(x, y);
  else if constexpr (smallest_prime(N) == N) detail::dft_by_pairs<N>(x, y);
  else detail::dft_by_factors<N>(x, y);
}

// The same for passes and grids: single-precision transforms of 8 and 16 go by halves too, which takes up to a tenth
// less, and so do primes, as convolutions. The rounding of 3 to 16 and of 32 is a promise (small/strided.h).
template<int N, class C> inline QOR_INLINE void quick_dft(const C* x, C* y);
namespace detail {
struct quick_second : second_step {
  template<int N, class In, class C> inline QOR_INLINE void run(const In* x, C* y) const { quick_dft<N>(x, y); }
};
}  // namespace detail
template<int N, class C> inline QOR_INLINE void quick_dft(const C* x, C* y) {
  if constexpr (N == 8 || N == 16 || (N > 13 && smallest_prime(N) == N))
    detail::dft_by_halves<N, eighths::products_first>(x, y);
  else if constexpr (N > 4 && smallest_prime(N) < N) detail::dft_by_factors<N>(x, y, detail::quick_second{});
  else dft<N>(x, y);
}

}  // namespace qor::fft
