// Short transforms with real coefficients: cosine sums and sine sums of the inputs, X_k = c_k - i s_k for k = 0 .. N/2.
// Inputs may be real values, and then this is a transform of real data; or complex ones, and then X_(N-k) = c_k + i s_k
// completes the transform, which meets i only here, at its very end.
//
//   half_spectrum<N, V> X;
//   real_dft<N>(x, X);
//   real_inverse_dft<N>(re, im, x);      // x_j from X_k = re[k] + i im[k], k = 0 .. N/2; unnormalised
#pragma once
#include "lanes.h"

namespace qor::fft {

constexpr int smallest_prime(int n) {
  for (int p = 2; p * p <= n; ++p)
    if (n % p == 0) return p;
  return n;
}
constexpr int smallest_prime_power(int n) {  // that divides n and leaves it coprime factors
  int least = n;
  for (int left = n; left > 1;) {
    const int p = smallest_prime(left);
    int power = 1;
    for (; left % p == 0; left /= p) power *= p;
    least = power < least ? power : least;
  }
  return least;
}
// Length of the columns of a transform over factors. Twice an odd length with coprime factors is a transform of that
// length for the sums and one for the differences of opposite inputs, to the last bit.
constexpr int column_length(int n) {
  const int least = smallest_prime_power(n);
  return least == n ? smallest_prime(n) : n % 4 == 2 && smallest_prime_power(n / 2) < n / 2 ? n / 2 : least;
}
constexpr int power_modulo(int base, int exponent, int n) {
  int power = 1;
  for (; exponent > 0; --exponent) power = power * base % n;
  return power;
}
constexpr int primitive_root(int p) {
  for (int g = 2;; ++g) {
    int order = 1;
    for (int power = g; power != 1; power = power * g % p) ++order;
    if (order == p - 1) return g;
  }
}
// Where bin a of A and bin b of B lead: after a transform over coprime factors to the number with these remainders,
// else to b + B a.
template<int A, int B> constexpr int joined_bin(int a, int b) {
  if (std::gcd(A, B) > 1) return b + B * a;
  int k = b;
  while (k % A != a) k += B;
  return k;
}

template<int N, class V> struct half_spectrum {
  V c[N / 2 + 1], s[N / 2 + 1]{};
  template<int K> inline QOR_INLINE void put(V cosine_sum, V sine_sum) {
    if constexpr (2 * K <= N) c[K] = cosine_sum, s[K] = sine_sum;
    else c[N - K] = cosine_sum, s[N - K] = -sine_sum;
  }
};

template<int N, class In, class C> inline QOR_INLINE void dft(const In* x, C* y);  // small_dft.h
template<int N, class C> inline QOR_INLINE void split_radix_dft(const C* x, C* y);
template<int N, eighths E = eighths::sums_first, bool Apart = false, class In, class V>
inline QOR_INLINE void real_dft(const In* x, half_spectrum<N, V>& X);

namespace detail {

// Sums of inputs half a length apart have the even bins. Their differences, paired as complex values and turned, have
// every fourth of the odd ones, and the rest are mirrored.
template<int N, eighths E, class In, class V>
inline QOR_INLINE void real_power_of_two(const In* x, half_spectrum<N, V>& X) {
  constexpr int H = N / 2, Q = N / 4;
  V sum[H], difference[H];
  each<H>([&](auto k) { sum[k] = x[k] + x[k + H], difference[k] = x[k] - x[k + H]; });
  half_spectrum<H, V> even;
  real_dft<H, eighths::products_first>(sum, even);
  each<Q + 1>([&](auto k) { X.c[2 * k] = even.c[k], X.s[2 * k] = even.s[k]; });
  planar<V> z[Q], odd[Q];
  each<Q>([&](auto k) { z[k] = turned<k, N, E>(planar<V>{difference[k], -difference[k + Q]}); });
  if constexpr (Q == 8) split_radix_dft<Q>(z, odd);
  else dft<Q>(z, odd);
  each<Q>([&](auto m) { X.template put<4 * m + 1>(odd[m].re, -odd[m].im); });
}

// Opposite inputs meet the same cosine and opposite sines.
template<int N, class In, class V> inline QOR_INLINE void real_by_pairs(const In* x, half_spectrum<N, V>& X) {
  constexpr int H = N / 2;
  using R = scalar_of<V>;
  const V x0 = x[0];
  V sum[H], difference[H];
  each<H>([&](auto j) { sum[j] = x[j + 1] + x[N - 1 - j], difference[j] = x[j + 1] - x[N - 1 - j]; });
  V all = sum[0];
  each<H - 1>([&](auto j) { all = all + sum[j + 1]; });
  X.c[0] = all + x0;
  if constexpr (N == 5 && !std::is_floating_point_v<V>) {  // one product less, and exact zeros for equal inputs
    const V middle = x0 - R(0.25) * all, apart = R(0.55901699437494742) * (sum[0] - sum[1]);
    X.c[1] = middle + apart, X.c[2] = middle - apart;
  } else {
    each<H>([&](auto k) {
      V c = R(root(k + 1, N).cosine) * sum[0];
      each<H - 1>([&](auto j) { c = c + R(root((k + 1) * (j + 2), N).cosine) * sum[j + 1]; });
      X.c[k + 1] = c + x0;
    });
  }
  each<H>([&](auto k) {
    V s = R(root(k + 1, N).sine) * difference[0];
    each<H - 1>([&](auto j) { s = s + R(root((k + 1) * (j + 2), N).sine) * difference[j + 1]; });
    X.s[k + 1] = s;
  });
}

// Rows of B inputs, then columns of A bins. A column of complex bins c - i s is two columns with real coefficients.
template<int N, class In, class V> inline QOR_INLINE void real_by_factors(const In* x, half_spectrum<N, V>& X) {
  constexpr bool coprime = smallest_prime_power(N) != N;
  constexpr int A = column_length(N), B = N / A;
  half_spectrum<B, V> row[A];
  each<A>([&](auto a) QOR_INLINE {
    In y[B];
    each<B>([&](auto b) { y[b] = x[coprime ? (B * a + A * b) % N : a + A * b]; });
    real_dft<B>(y, row[a]);
  });
  each<B / 2 + 1>([&](auto b) QOR_INLINE {
    V c[A], s[A];
    half_spectrum<A, V> p, q;
    each<A>([&](auto a) { c[a] = row[a].c[b]; });
    if constexpr (b == 0 || 2 * b == B) {
      real_dft<A>(c, p);
      each<A / 2 + 1>([&](auto a) { X.template put<joined_bin<A, B>(a, b)>(p.c[a], p.s[a]); });
    } else {
      each<A>([&](auto a) {
        s[a] = row[a].s[b];
        if constexpr (!coprime) {
          const planar<V> z = turned<a * b, N>(planar<V>{c[a], -s[a]});
          c[a] = z.re, s[a] = -z.im;
        }
      });
      real_dft<A>(c, p), real_dft<A>(s, q);
      each<A>([&](auto a) {
        constexpr int m = 2 * a > A ? A - a : a, to = joined_bin<A, B>(a, b);
        if constexpr (a == 0 || 2 * a == A) X.template put<to>(p.c[m], q.c[m]);
        else if constexpr (a == m) X.template put<to>(p.c[m] - q.s[m], q.c[m] + p.s[m]);
        else X.template put<to>(p.c[m] + q.s[m], q.c[m] - p.s[m]);
      });
    }
  });
}

// A prime length as a cyclic convolution of length P-1: inputs and bins are numbered by powers of a primitive root.
// Multipliers are the transform of cos + sin along these powers.
template<int P> struct convolution_constants {
  double c[P / 2 + 1], s[P / 2 + 1];
  constexpr convolution_constants() : c{}, s{} {
    constexpr int n = P - 1, g = primitive_root(P);
    long double cas[n]{}, cosine[n]{}, sine[n]{};
    constexpr long double circle = 2 * 3.14159265358979323846264338327950288L;
    for (int q = 0; q < n; ++q) {
      const long double angle = circle * power_modulo(g, (n - q) % n, P) / P;
      cas[q] = detail::cosine(angle) + detail::sine(angle);
      cosine[q] = detail::cosine(circle * q / n), sine[q] = detail::sine(circle * q / n);
    }
    for (int m = 0; m <= n / 2; ++m) {
      long double re = 0, im = 0;
      for (int q = 0; q < n; ++q) re += cas[q] * cosine[m * q % n], im += cas[q] * sine[m * q % n];
      c[m] = double(re / (2 * n)), s[m] = double(im / (2 * n));
    }
  }
};

// Long convolutions may call the transforms inside them: in one piece they outgrow what processors keep of decoded
// instructions. That of 59, with four convolutions inside, always does; those of 53 and 61 only where the code around
// them is long, as in grids.
template<int N, class V> FLATTEN __attribute__((noinline)) void real_dft_apart(const V* x, half_spectrum<N, V>& X) {
  real_dft<N>(x, X);
}

template<int P, bool Apart, class In, class V>
inline QOR_INLINE void real_by_convolution(const In* x, half_spectrum<P, V>& X) {
  constexpr int n = P - 1, h = n / 2, g = primitive_root(P);
  static constexpr convolution_constants<P> k;
  using R = scalar_of<V>;
  const auto transform = [](const auto* from, half_spectrum<n, V>& to) QOR_INLINE {
    if constexpr (Apart || P == 59) real_dft_apart<n>(from, to);
    else real_dft<n>(from, to);
  };
  In a[n];
  half_spectrum<n, V> A, B;
  each<n>([&](auto q) { a[q] = x[power_modulo(g, q, P)]; });
  transform(a, A);
  const V x0 = x[0];
  X.c[0] = x0 + A.c[0];
  V z[n], d[n];
  z[0] = R(0.5) * x0 - R(0.5 / n) * A.c[0], z[h] = R(k.c[h]) * A.c[h];
  each<h - 1>([&](auto i) {
    constexpr int m = i + 1;
    const V c = R(k.c[m]) * A.c[m] - R(k.s[m]) * A.s[m], s = R(k.s[m]) * A.c[m] + R(k.c[m]) * A.s[m];
    z[m] = c + s, z[n - m] = c - s;
  });
  transform(z, B);
  d[0] = B.c[0], d[h] = B.c[h];
  each<h - 1>([&](auto i) { d[i + 1] = B.c[i + 1] + B.s[i + 1], d[n - 1 - i] = B.c[i + 1] - B.s[i + 1]; });
  each<h>([&](auto q) { X.template put<power_modulo(g, n - q, P)>(d[q] + d[q + h], d[q] - d[q + h]); });
}

}  // namespace detail

// Primes go by pairs up to 11, and real data of length 13 too; then the convolution is quicker, except for 47, whose
// 46 = 2 * 23 would need one inside another. Longer powers of two than 4 begin with E in their outermost step.
template<int N, eighths E, bool Apart, class In, class V>
inline QOR_INLINE void real_dft(const In* x, half_spectrum<N, V>& X) {
  if constexpr (N == 1) X.c[0] = x[0];
  else if constexpr (N == 2) X.c[0] = x[0] + x[1], X.c[1] = x[0] - x[1];
  else if constexpr (N == 4) {
    const V a = x[0] + x[2], b = x[1] + x[3];
    X.c[0] = a + b, X.c[2] = a - b, X.c[1] = x[0] - x[2], X.s[1] = x[1] - x[3];
  } else if constexpr ((N & (N - 1)) == 0) detail::real_power_of_two<N, E>(x, X);
  else if constexpr (smallest_prime(N) < N) detail::real_by_factors(x, X);
  else if constexpr (N <= 11 || N == 47 || (N == 13 && std::is_floating_point_v<V>)) detail::real_by_pairs(x, X);
  else detail::real_by_convolution<N, Apart>(x, X);
}

template<int N, bool Apart = false, class In, class V>
inline QOR_INLINE void real_inverse_dft(const In* re, const In* im, V* x);

namespace detail {

// Bin k and its mirror add up to twice a real part: doubled constants save doubling the bins.
template<int N, class In, class V> inline QOR_INLINE void real_inverse_by_pairs(const In* re, const In* im, V* x) {
  constexpr int H = N / 2;
  using R = scalar_of<V>;
  const V first = re[0];
  V c[H], s[H];
  each<H>([&](auto k) { c[k] = re[k + 1], s[k] = im[k + 1]; });
  V all = c[0];
  each<H - 1>([&](auto k) { all = all + c[k + 1]; });
  x[0] = first + (all + all);
  V even[H];
  if constexpr (N == 3) even[0] = first - c[0];
  else if constexpr (N == 5 && !std::is_floating_point_v<V>) {
    const V middle = first - R(0.5) * all, apart = R(1.1180339887498949) * (c[0] - c[1]);
    even[0] = middle + apart, even[1] = middle - apart;
  } else
    each<H>([&](auto j) {
      V sum = R(2 * root(j + 1, N).cosine) * c[0];
      each<H - 1>([&](auto k) { sum = sum + R(2 * root((j + 1) * (k + 2), N).cosine) * c[k + 1]; });
      even[j] = sum + first;
    });
  each<H>([&](auto j) {
    V odd = R(2 * root(j + 1, N).sine) * s[0];
    each<H - 1>([&](auto k) { odd = odd + R(2 * root((j + 1) * (k + 2), N).sine) * s[k + 1]; });
    x[j + 1] = even[j] - odd, x[N - 1 - j] = even[j] + odd;
  });
}

// The steps of real_by_factors from the last to the first: columns of A bins, then rows of B results.
template<int N, class In, class V> inline QOR_INLINE void real_inverse_by_factors(const In* re, const In* im, V* x) {
  constexpr bool coprime = smallest_prime_power(N) != N;
  constexpr int A = column_length(N), B = N / A;
  V row_re[A][B / 2 + 1], row_im[A][B / 2 + 1]{};
  each<B / 2 + 1>([&](auto b) {
    if constexpr (b == 0 || 2 * b == B) {
      In c[A / 2 + 1], s[A / 2 + 1];
      V y[A];
      each<A / 2 + 1>([&](auto a) {
        constexpr int k = joined_bin<A, B>(a, b), m = 2 * k > N ? N - k : k;
        c[a] = re[m], s[a] = m == k ? im[m] : -im[m];
      });
      real_inverse_dft<A>(c, s, y);
      each<A>([&](auto a) { row_re[a][b] = y[a]; });
    } else {
      planar<In> in[A];  // parts exchanged: a transform backwards
      planar<V> y[A];
      each<A>([&](auto a) {
        constexpr int k = joined_bin<A, B>(a, b), m = 2 * k > N ? N - k : k;
        in[a] = {m == k ? im[m] : -im[m], re[m]};
      });
      dft<A>(in, y);
      each<A>([&](auto a) {
        const planar<V> z = turned<coprime ? 0 : a * b, N>(y[a]);
        row_re[a][b] = z.im, row_im[a][b] = z.re;
      });
    }
  });
  each<A>([&](auto a) {
    V y[B];
    real_inverse_dft<B>(row_re[a], row_im[a], y);
    each<B>([&](auto b) { x[coprime ? (B * a + A * b) % N : a + A * b] = y[b]; });
  });
}

}  // namespace detail

// Backwards. Even bins give a sum, odd ones a difference between both halves of the result. Every fourth odd bin stands
// for the mirrored ones too: it and its conjugate add up to twice a real part.
template<int N, bool Apart, class In, class V>
inline QOR_INLINE void real_inverse_dft(const In* re, const In* im, V* x) {
  if constexpr (N == 1) x[0] = re[0];
  else if constexpr (N == 2) x[0] = re[0] + re[1], x[1] = re[0] - re[1];
  else if constexpr (N == 4) {
    const V a = re[0] + re[2], b = re[0] - re[2], c = re[1] + re[1], d = im[1] + im[1];
    x[0] = a + c, x[2] = a - c, x[1] = b - d, x[3] = b + d;
  } else if constexpr ((N & (N - 1)) == 0) {
    constexpr int H = N / 2, Q = N / 4;
    In even_re[Q + 1], even_im[Q + 1];
    each<Q + 1>([&](auto k) { even_re[k] = re[2 * k], even_im[k] = im[2 * k]; });
    V even[H], odd[H];
    real_inverse_dft<H>(even_re, even_im, even);
    // Real and imaginary parts are exchanged, which turns a transform backwards.
    const auto bin = [&](auto k) { return 2 * k < N ? planar<In>{im[k], re[k]} : planar<In>{-im[N - k], re[N - k]}; };
    const auto twice = [](V v) { return v + v; };
    if constexpr (N <= 16) {
      planar<In> in[Q];
      planar<V> z[Q];
      each<Q>([&](auto m) { in[m] = bin(std::integral_constant<int, 4 * m + 1>{}); });
      dft<Q>(in, z);
      each<Q>([&](auto j) {
        const planar<V> t = turned<j, N, eighths::sums_first>(z[j]);
        odd[j] = twice(t.im), odd[j + Q] = -twice(t.re);
      });
    } else {
      constexpr int E = N / 8;
      constexpr auto root_of_two = scalar_of<V>(2 * root(1, 8).cosine);
      planar<In> first[E], third[E];
      planar<V> y[E], z[E];
      each<E>([&](auto m) {
        first[m] = bin(std::integral_constant<int, 8 * m + 1>{}),
        third[m] = bin(std::integral_constant<int, 8 * m + 3>{});
      });
      dft<E>(first, y), dft<E>(third, z);
      each<E>([&](auto j) {
        const planar<V> a = turned<j, N>(y[j]), b = turned<3 * j, N>(z[j]);
        odd[j] = twice(a.im + b.im), odd[j + 2 * E] = -twice(a.re - b.re);
        odd[j + E] = root_of_two * ((a.im - b.im) - (a.re + b.re)),
                odd[j + 3 * E] = -root_of_two * ((a.re + b.re) + (a.im - b.im));
      });
    }
    each<H>([&](auto j) { x[j] = even[j] + odd[j], x[j + H] = even[j] - odd[j]; });
  } else if constexpr (smallest_prime(N) < N) detail::real_inverse_by_factors<N>(re, im, x);
  else if constexpr (N < 29) detail::real_inverse_by_pairs<N>(re, im, x);
  else {
    // Forwards, where convolutions serve: of sums and differences of both parts,
    // cosines find the real ones and sines the others.
    V parts[N];
    half_spectrum<N, V> X;
    parts[0] = re[0];
    each<N / 2>([&](auto k) { parts[k + 1] = re[k + 1] + im[k + 1], parts[N - 1 - k] = re[k + 1] - im[k + 1]; });
    real_dft<N, eighths::sums_first, Apart>(parts, X);
    x[0] = X.c[0];
    each<N / 2>([&](auto j) { x[j + 1] = X.c[j + 1] - X.s[j + 1], x[N - 1 - j] = X.c[j + 1] + X.s[j + 1]; });
  }
}

}  // namespace qor::fft

#include "small_dft.h"
