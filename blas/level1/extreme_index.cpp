// The position of the largest or smallest magnitude, |re| + |im|. A NaN wins over every number, and the
// first of equals over the others.
#include <algorithm>
#include <cfenv>

#include "numeric/registers.h"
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
f32x4 unordered(f32x4 a, f32x4 b) { return _mm_cmpunord_ps(a, b); }
f64x2 unordered(f64x2 a, f64x2 b) { return _mm_cmpunord_pd(a, b); }
bool any(f32x4 mask) { return _mm_movemask_ps(mask); }
bool any(f64x2 mask) { return _mm_movemask_pd(mask); }

template<bool Largest, class T> int64_t extreme_index(int64_t n, const T* x, int64_t inc) {
  using R = real_of<T>;
  using V = register_of<R>;
  constexpr int L = lanes_per_register<R>, together = 4 * L, block = 8 * together;
  const auto better = [](R a, R b) { return Largest ? a > b : a < b; };

  if (n <= 0 || inc <= 0) return 0;
  if (n == 1) return 1;
  R best = abs1(*x);
  int64_t at = 0, k = 0;                               // the best is at `at`, or in the block that begins there
  if (inc == 1)
    for (int64_t length; k + together <= n; k += length) {
      length = std::min<int64_t>(block, (n - k) / together * together);
      V most = broadcast(best), nans = {};
      for (const T* v = x + k; v < x + k + length; v += together) {
        const V a = magnitudes(v), b = magnitudes(v + L), c = magnitudes(v + 2 * L), d = magnitudes(v + 3 * L);
        most = extreme<Largest>(most, extreme<Largest>(extreme<Largest>(a, b), extreme<Largest>(c, d)));
        nans = (V)_mm_or_si128((__m128i)nans, _mm_or_si128((__m128i)unordered(a, b), (__m128i)unordered(c, d)));
      }
      if (any(nans)) break;
      R found = most[0];
      for (int i = 1; i < L; ++i) found = better(most[i], found) ? most[i] : found;
      if (better(found, best)) best = found, at = k;
    }
  for (; k < n; ++k) {
    const R v = abs1(x[k * inc]);
    if (v != v) {
      std::feraiseexcept(FE_INVALID);                  // callers may look whether there was a NaN
      return k + 1;
    }
    if (better(v, best)) best = v, at = k;
  }
  while (abs1(x[at * inc]) != best) ++at;
  return at + 1;
}

}  // namespace

#define EXTREME_INDEX(p, T)                                                                                                            \
  QOR_EXPORT int64_t qor_blas_ry4_xi##p##amax(const int64_t* n, const T* x, const int64_t* incx) { return extreme_index<true>(*n, x, *incx); } \
  QOR_EXPORT int64_t qor_blas_ry4_xi##p##amin(const int64_t* n, const T* x, const int64_t* incx) { return extreme_index<false>(*n, x, *incx); }
FOR_ALL(EXTREME_INDEX)

}  // namespace qor
