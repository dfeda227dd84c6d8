// The position of the largest or smallest magnitude, |re| + |im|. A NaN wins over every number, and the
// first of equals over the others.
#include <algorithm>
#include <bit>
#include <cmath>

#include "numeric/registers.h"
#include "export.h"
#include "qor_blas_level1.h"

namespace qor {
namespace {

// A register of magnitudes, of the elements from x on.
template<class T> register_of<real_of<T>> magnitudes(const T* x) {
  using V = register_of<T>;
  if constexpr (!is_complex<T>) return absolute(load<V>(x));
  else {
    const V a = absolute(load<V>(x)), b = absolute(load<V>(x + lanes_per_register<T>));
    if constexpr (sizeof(T) == 8) return f32x4(_mm_shuffle_ps(a, b, 0x88)) + f32x4(_mm_shuffle_ps(a, b, 0xDD));
    else return f64x2(_mm_unpacklo_pd(a, b)) + f64x2(_mm_unpackhi_pd(a, b));
  }
}

template<bool Largest> f32x4 extreme(f32x4 a, f32x4 b) { return Largest ? _mm_max_ps(a, b) : _mm_min_ps(a, b); }
template<bool Largest> f64x2 extreme(f64x2 a, f64x2 b) { return Largest ? _mm_max_pd(a, b) : _mm_min_pd(a, b); }
f32x4 either(f32x4 a, f32x4 b) { return _mm_or_ps(a, b); }
f64x2 either(f64x2 a, f64x2 b) { return _mm_or_pd(a, b); }
f32x4 unordered(f32x4 a, f32x4 b) { return _mm_cmpunord_ps(a, b); }
f64x2 unordered(f64x2 a, f64x2 b) { return _mm_cmpunord_pd(a, b); }
unsigned lanes_of(f32x4 mask) { return _mm_movemask_ps(mask); }
unsigned lanes_of(f64x2 mask) { return _mm_movemask_pd(mask); }

// The extreme of n magnitudes, a register of them at least, in lane 0; `nans` shows whether there are any.
template<bool Largest, class T, class V = register_of<real_of<T>>> V extreme_of(int64_t n, const T* x, V& nans) {
  constexpr int L = lanes_per_register<real_of<T>>;
  V most = magnitudes(x + n - L);                      // some of the last ones come twice
  nans = unordered(most, most);
  int64_t k = 0;
  for (; k < n - 4 * L; k += 4 * L) {
    const V a = magnitudes(x + k), b = magnitudes(x + k + L), c = magnitudes(x + k + 2 * L), d = magnitudes(x + k + 3 * L);
    most = extreme<Largest>(most, extreme<Largest>(extreme<Largest>(a, b), extreme<Largest>(c, d)));
    nans = either(nans, either(unordered(a, b), unordered(c, d)));
  }
  for (; k < n - L; k += L) {
    const V a = magnitudes(x + k);
    most = extreme<Largest>(most, a), nans = either(nans, unordered(a, a));
  }
  most = extreme<Largest>(most, upper_half(most));
  if constexpr (L == 4) most = extreme<Largest>(most, real_twice(imag_twice(most)));
  return most;
}

template<bool Largest, class T> int64_t extreme_index(int64_t n, const T* x, int64_t inc) {
  using R = real_of<T>;
  using V = register_of<R>;
  constexpr int L = lanes_per_register<R>, block = 32 * L;
  constexpr int fewest = sizeof(T) == 16 ? 24 : L;     // for registers to pay
  const auto better = [](R a, R b) { return Largest ? a > b : a < b; };

  if (n <= 0 || inc <= 0) return 0;
  if (n == 1) return 1;
  R best = Largest ? -1 : INFINITY;
  int64_t at = 0, k = 0;                               // the best is at `at`, or in the block that begins there
  if (inc == 1 && n >= fewest) [[unlikely]] {
    for (int64_t length; k < n; k += length) {
      length = n - k < 2 * block ? n - k : block;
      V nans;
      const R found = extreme_of<Largest>(length, x + k, nans)[0];
      if (lanes_of(nans)) break;
      if (better(found, best)) best = found, at = k;
    }
    if (k == n) {
      const auto here = [=](int64_t k) { return lanes_of((V)(magnitudes(x + k) == broadcast(best))); };
      while (at < n - L && !here(at)) at += L;
      at = std::min(at, n - L);
      return at + std::countr_zero(here(at)) + 1;
    }
  }
  for (x += k * inc; k < n; ++k, x += inc) {
    const R v = abs1(*x);
    if (v != v) [[unlikely]] {
      asm volatile("comiss %0, %0" : : "x"(NAN) : "cc");         // raises invalid: callers may look whether there was a NaN
      return k + 1;
    }
    if (better(v, best)) best = v, at = k;
  }
  return at + 1;
}

}  // namespace

#define EXTREME_INDEX(p, T)                                                                                                            \
  QOR_KERNEL int64_t qor_blas_ry4_xi##p##amax(const int64_t* n, const T* x, const int64_t* incx) { return extreme_index<true>(*n, x, *incx); } \
  QOR_KERNEL int64_t qor_blas_ry4_xi##p##amin(const int64_t* n, const T* x, const int64_t* incx) { return extreme_index<false>(*n, x, *incx); }
FOR_ALL(EXTREME_INDEX)

}  // namespace qor
