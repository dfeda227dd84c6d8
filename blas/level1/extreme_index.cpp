// The position of the largest or smallest magnitude, |re| + |im|. A NaN wins over every number, and the
// first of equals over the others.
#include <algorithm>
#include <bit>
#include <cmath>

#include "numeric/registers.h"
#include "export.h"
#include "level1.h"
#include "qor_blas_level1.h"

namespace qor::blas {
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
    const V a = magnitudes(x + k), b = magnitudes(x + k + L), c = magnitudes(x + k + 2 * L),
            d = magnitudes(x + k + 3 * L);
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

template<bool Largest, class R> bool better(R a, R b) { return Largest ? a > b : a < b; }

template<bool Largest, class T> int64_t search_one_by_one(int64_t n, const T* x, int64_t inc) {
  auto best = abs1(*x);
  int64_t at = 0;
  for (int64_t k = 1; k < n; ++k) {
    const auto v = abs1(x[k * inc]);
    if (v != v) [[unlikely]] {
      asm volatile("comiss %0, %0" : : "x"(NAN) : "cc");  // raises invalid: callers may look whether there was a NaN
      return best != best ? 1 : k + 1;
    }
    if (better<Largest>(v, best)) best = v, at = k;
  }
  return at + 1;
}

// Its own function, so that short searches save no registers for it.
template<bool Largest, class T> __attribute__((noinline)) int64_t search_in_registers(int64_t n, const T* x) {
  using R = real_of<T>;
  using V = register_of<R>;
  constexpr int L = lanes_per_register<R>, block = 32 * L;
  R best = Largest ? -1 : INFINITY;
  int64_t at = 0;  // the best is in the block that begins there
  for (int64_t k = 0, length; k < n; k += length) {
    length = n - k < 2 * block ? n - k : block;
    V nans;
    const R found = extreme_of<Largest>(length, x + k, nans)[0];
    if (lanes_of(nans)) return k + search_one_by_one<Largest>(length, x + k, 1);
    if (better<Largest>(found, best)) best = found, at = k;
  }
  const auto here = [=](int64_t k) { return lanes_of((V)(magnitudes(x + k) == broadcast(best))); };
  while (at < n - L && !here(at)) at += L;
  at = std::min(at, n - L);
  return at + std::countr_zero(here(at)) + 1;
}

template<bool Largest, class T> int64_t extreme_index(int64_t n, const T* x, int64_t inc) {
  constexpr int fewest = !is_complex<T> ? 7 : sizeof(T) == 8 ? 10 : 44;  // for registers to pay; measured
  if (n <= 1 || inc <= 0) return n == 1 && inc > 0;
  if (inc == 1 && n >= fewest) return search_in_registers<Largest>(n, x);
  return search_one_by_one<Largest>(n, x, inc);
}

}  // namespace

template<class T> int64_t iamax(int64_t n, const T* x, int64_t incx) { return extreme_index<true>(n, x, incx); }

#define EXTREME_INDEX(p, T)                                                                        \
  template int64_t iamax(int64_t, const T*, int64_t);                                              \
  QOR_KERNEL int64_t qor_blas_ry4_xi##p##amax(const int64_t* n, const T* x, const int64_t* incx) { \
    return extreme_index<true>(*n, x, *incx);                                                      \
  }                                                                                                \
  QOR_KERNEL int64_t qor_blas_ry4_xi##p##amin(const int64_t* n, const T* x, const int64_t* incx) { \
    return extreme_index<false>(*n, x, *incx);                                                     \
  }
QOR_FOR_ALL(EXTREME_INDEX)

}  // namespace qor::blas
