// Roots of unity: constants of the short transforms, and values for tables.
#pragma once
#include <cstdint>
#include <numeric>

#include "numeric/complex.h"
#include "qor_dft.h"

namespace qor::fft {

struct root_of_unity {
  double cosine, sine;
};

namespace detail {
#ifdef __clang__  // knows no cosine at compile time, and only reads this code: the last bit doesn't matter
constexpr long double wave(long double angle, int first) {
  long double term = first ? angle : 1, sum = 0;
  for (int i = first + 2; i < 60; i += 2) sum += term, term *= -angle * angle / (i * (i - 1));
  return sum;
}
constexpr long double cosine(long double angle) { return wave(angle, 0); }
constexpr long double sine(long double angle) { return wave(angle, 1); }
#else
constexpr long double cosine(long double angle) { return __builtin_cosl(angle); }
constexpr long double sine(long double angle) { return __builtin_sinl(angle); }
#endif
}  // namespace detail

// Of the angle 2 pi k/n, at compile time. Symmetric roots are the same numbers. Most are the doubles nearest to the
// exact values; those of 5, 7, 11, 13 and 32 belong to the angle rounded to double, as short transforms promise.
constexpr root_of_unity root(int k, int n) {
  k = (k % n + n) % n;
  if (const int common = std::gcd(k, n); common > 1) return root(k / common, n / common);
  if (2 * k > n) return {root(n - k, n).cosine, -root(n - k, n).sine};
  if (n % 2 == 0 && 4 * k > n) return {-root(n / 2 - k, n).cosine, root(n / 2 - k, n).sine};
  if (n % 4 == 0 && 8 * k > n) return {root(n / 4 - k, n).sine, root(n / 4 - k, n).cosine};
  const bool rounded = n == 5 || n == 7 || n == 11 || n == 13 || n == 32;
  constexpr long double pi = 3.14159265358979323846264338327950288L;
  const long double angle = rounded ? 2 * double(pi) * k / n : 2 * pi * k / n;
  return {double(detail::cosine(angle)), double(detail::sine(angle))};
}

// exp(-2 pi i k/n), for tables. k may be any multiple of what fits int64.
template<class T> T unit_root(int64_t k, int64_t n) {
  double sine, cosine;
  qor_serv_libm_sincospi(-2 * double(k % n) / double(n), &sine, &cosine);
  return {real_of<T>(cosine), real_of<T>(sine)};
}

// All of them of one order: an eighth of the circle is computed, where the order allows, and the rest mirrored.
template<class T> class circle {
public:
  circle(int64_t n, T* at) : order(n), first(at) {           // `at` has room for n/2 + 1
    for (int64_t k = 0; k <= order / (mirrored ? 8 : 2); ++k) at[k] = unit_root<T>(k, n);
  }
  T operator[](int64_t k) const {                            // 0 <= k < n
    if (2 * k > order) return conj((*this)[order - k]);
    if (mirrored && 4 * k > order) {
      const T w = (*this)[order / 2 - k];
      return {-w.re, w.im};
    }
    if (mirrored && 8 * k > order) return {-first[order / 4 - k].im, -first[order / 4 - k].re};
    return first[k];
  }

private:
  int64_t order;
  const T* first;
  const bool mirrored = order % 4 == 0;
};

// The same in little memory: each is the product of two from short tables.
template<class T> class short_circle {
public:
  static constexpr int64_t size(int64_t n) { return step + n / step + 1; }
  void fill(int64_t n, T* at) {
    rest = at, first = at + step;
    for (int64_t k = 0; k < step; ++k) at[k] = unit_root<T>(k, n);
    for (int64_t k = 0; k <= n / step; ++k) at[step + k] = unit_root<T>(k * step, n);
  }
  T operator[](int64_t k) const { return first[k / step] * rest[k % step]; }
  T first_of(int64_t k) const { return first[k / step]; }      // the same for neighbours from an even k on
  const T* rest_of(int64_t k) const { return rest + k % step; }

private:
  static constexpr int64_t step = 4096;
  const T *first, *rest;
};

}  // namespace qor::fft
