// The scalar arithmetic of this domain: machine parameters, quotients, lengths, scaled
// sums of squares, and the search for a pivot.
#pragma once
#include <algorithm>
#include <limits>

#include "blas/level1/level1.h"
#include "numeric/caches.h"

namespace qor::lapack {

using namespace blas;

enum class pivoting { none, rows };  // whether a factorization may interchange rows

template<class R> inline constexpr R safe_minimum = std::numeric_limits<R>::min();
template<class R> inline constexpr R relative_precision = std::numeric_limits<R>::epsilon() / 2;  // of one rounding

// What squares of R neither leave nor vanish in.
template<class R> using wider = std::conditional_t<std::is_same_v<R, float>, double, long double>;

// x / pivot, as most eliminations round it.
template<class T> inline T over(T x, T pivot) {
  constexpr auto by = sizeof(T) == 16 ? quotient_by::one_reciprocal : quotient_by::two_divisions;
  return quotient<by>(x, pivot);
}

// Quotients by a real number: products with its reciprocal, unless that overflows.
template<class R> class by_reciprocal {
  R divisor, reciprocal = 1 / divisor;
  bool divides = divisor != 0 && std::isinf(reciprocal);

public:
  explicit by_reciprocal(R divisor) : divisor(divisor) {}
  template<class T> T operator()(T x) const {
    if constexpr (is_complex<T>) return {(*this)(x.re), (*this)(x.im)};
    else return divides ? x / divisor : x * reciprocal;
  }
};

// x / d in the working precision: the part of d that is larger divides the other one, so that no square is formed.
template<class T> T smith_quotient(T x, T d) {
  if constexpr (!is_complex<T>) return x / d;
  else if (std::abs(d.re) >= std::abs(d.im)) {
    const auto r = d.im / d.re, s = d.re + d.im * r;
    return {(x.re + x.im * r) / s, (x.im - x.re * r) / s};
  } else {
    const auto r = d.re / d.im, s = d.im + d.re * r;
    return {(x.re * r + x.im) / s, (x.im * r - x.re) / s};
  }
}
// 1 / d likewise. Its zeros have other signs than those of smith_quotient(1, d).
template<class T> T smith_reciprocal(T d) {
  if constexpr (!is_complex<T>) return 1 / d;
  else if (std::abs(d.re) >= std::abs(d.im)) {
    const auto r = d.im / d.re, s = d.re + d.im * r;
    return {1 / s, -r / s};
  } else {
    const auto r = d.re / d.im, s = d.im + d.re * r;
    return {r / s, -1 / s};
  }
}

template<class T> real_of<T> modulus(T x) {
  if constexpr (!is_complex<T>) return std::abs(x);
  else {
    const wider<real_of<T>> re = x.re, im = x.im;
    return real_of<T>(std::sqrt(re * re + im * im));
  }
}

// sqrt(x^2 + y^2) without squares that overflow; NaN if either is.
template<class R> R hypotenuse(R x, R y) {
  if (x != x || y != y) return x + y;
  x = std::abs(x), y = std::abs(y);
  const R longer = x >= y ? x : y, shorter = x >= y ? y : x;
  if (shorter == 0) return longer;
  const R ratio = shorter / longer;
  return longer * std::sqrt(1 + ratio * ratio);
}
template<class R> R hypotenuse(R x, R y, R z) {
  x = std::abs(x), y = std::abs(y), z = std::abs(z);
  const R longest = std::max(std::max(x, y), z);
  if (longest == 0) return x + y + z;
  x = x / longest, y = y / longest, z = z / longest;
  return longest * std::sqrt(x * x + y * y + z * z);
}

// |a| with the sign of b; a zero keeps its own, and -0 counts as positive.
template<class R> R sign(R a, R b) {
  if (b < 0) return a <= 0 ? a : -a;
  return a < 0 ? -a : a;
}

// scale^2 * squares is a sum of squares that neither overflows nor vanishes. Zeros are passed over, a NaN stays.
template<class R> struct scaled_squares {
  R scale = 0, squares = 1;

  template<bool SquareFirst = false> void add(R x) {
    if (x == 0) return;
    const R size = std::abs(x);
    if (size > scale) {
      const R ratio = scale / size;
      squares = 1 + (SquareFirst ? squares * (ratio * ratio) : squares * ratio * ratio);
      scale = size;
    } else {
      const R ratio = size / scale;
      squares += ratio * ratio;
    }
  }
  R root() const { return scale * std::sqrt(squares); }
};

// The position, from 0, of the largest |re| + |im|: the first of equals, never a NaN, 0 when all are zero or NaN.
template<class T> int64_t first_largest(int64_t n, const T* x) {
  if (n >= border(24, 4)) {
    const int64_t found = iamax(n, x, 1) - 1;
    if (const auto size = abs1(x[found]); size == size) return found;
  }
  real_of<T> most = 0;
  int64_t at = 0;
  for (int64_t k = 0; k < n; ++k) {
    const auto size = abs1(x[k]);
    at = size > most ? k : at, most = size > most ? size : most;
  }
  return at;
}

// a := a * (to / from), in steps if the quotient, or a product on the way, would leave the range of R.
template<class R> void rescale(R from, R to, int64_t m, int64_t n, R* a, int64_t lda) {
  constexpr R smallest = safe_minimum<R>, largest = 1 / smallest;
  for (bool last = false; !last;) {
    R factor;
    const R lower = from * smallest, less = to / largest;
    if (lower == from) factor = to / from, last = true;
    else if (less == to) factor = to, last = true;
    else if (std::abs(lower) > std::abs(to) && to != 0) factor = smallest, from = lower;
    else if (std::abs(less) > std::abs(from)) factor = largest, to = less;
    else factor = to / from, last = true;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) a[i + j * lda] *= factor;
  }
}

}  // namespace qor::lapack
