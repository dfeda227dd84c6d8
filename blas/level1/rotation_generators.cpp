// Generators of plane rotations, and the magnitude |re| + |im| of one complex value.
#include <cmath>
#include <utility>

#include "numeric/complex.h"
#include "qor_blas_level1.h"

namespace qor::blas {
namespace {

// c a + s b = r and c b - s a = 0; a becomes r, and b becomes z, from which c and s can be told again.
template<class R> void generate(R& a, R& b, R& c, R& s) {
  const bool a_larger = std::abs(a) > std::abs(b);
  const R scale = std::abs(a) + std::abs(b);
  if (scale == 0) {
    c = 1, s = a = b = 0;
    return;
  }
  const R u = a / scale, v = b / scale, length = scale * std::sqrt(u * u + v * v);
  const R r = (a_larger ? a : b) < 0 ? -length : length;
  const R cosine = a / r, sine = b / r;
  const R z = a_larger ? sine : std::abs(b) >= std::abs(a) && cosine != 0 ? 1 / cosine : 1;
  c = cosine, s = sine, a = r, b = z;
}

template<class R> R square(R x) { return x * x; }

template<class R> void generate(complex_value<R>& a, complex_value<R> b, R& c, complex_value<R>& s) {
  const R length = std::sqrt(square(a.re) + square(a.im));
  if (length == 0) {
    c = 0, s = {1, 0}, a = b;
    return;
  }
  const R scale = std::sqrt(square(b.re) + square(b.im)) + length;
  const R norm =
      scale * std::sqrt(square(a.re / scale) + square(a.im / scale) + square(b.re / scale) + square(b.im / scale));
  const complex_value<R> direction = {a.re / length, a.im / length};
  c = length / norm;
  s = {(b.re * direction.re + b.im * direction.im) / norm, (b.re * direction.im - b.im * direction.re) / norm};
  a = norm * direction;
}

// Bounds for the weights d1 and d2, and what compensates a step between them. Results depend on the last
// digit of each, in both precisions.
template<class R> struct bounds {
  static constexpr R high = 16777216, down = std::is_same_v<R, float> ? R(0x1p-24) : R(5.960464477539e-8);
  static constexpr R factor_down = 4096, factor_up = std::is_same_v<R, float> ? R(2.44141e-4f) : R(0x1p-12);
};

// The modified rotation H that clears the second component of (sqrt(d1) x1, sqrt(d2) y1).
template<class R> void generate_modified(R& d1, R& d2, R& x1, R y1, R* param) {
  using B = bounds<R>;
  R flag, h11 = 0, h21 = 0, h12 = 0, h22 = 0;
  const auto fail = [&] {
    for (int i = 0; i < 5; ++i) param[i] = i ? 0 : -1;
    d1 = d2 = x1 = 0;
  };

  if (d1 < 0) return fail();
  const R p2 = d2 * y1;
  if (p2 == 0) {
    param[0] = -2;
    return;
  }
  const R p1 = d1 * x1, q2 = p2 * y1, q1 = x1 * p1;
  if (std::abs(q1) > std::abs(q2)) {
    const R t = y1 / p1;
    h21 = -(d1 * t), h12 = d2 * t;
    const R u = 1 - h21 * h12;
    if (u <= 0) return fail();                         // a negative d2 that cancels d1
    const R w = 1 / u;
    x1 = x1 * u, d1 = d1 * w, d2 = w * d2;
    flag = 0;
  } else {
    if (d2 < 0 && q2 <= 0) return fail();              // q2 can vanish where d2 does not
    const R t = x1 / p2;
    h11 = d1 * t, h22 = d2 * t;
    const R u = h11 * h22 + 1, w = 1 / u;
    x1 = y1 * u;
    d1 = std::exchange(d2, w * d1) * w;
    flag = 1;
  }

  const auto fix = [&] {                               // makes every entry of H count, before they are scaled
    if (flag < 0) return;
    if (flag == 0) h11 = h22 = 1;
    else h21 = -1, h12 = 1;
    flag = -1;
  };
  // Steps a weight back between the bounds, with the row of H that belongs to it. An infinite one is left.
  const auto rescale = [&](R& weight, auto&& compensate) {
    if (std::abs(weight) > B::down) {
      if (std::abs(weight) < B::high) return;
      fix();
      do weight *= B::down, compensate(B::factor_down);
      while (std::abs(weight) >= B::high && std::isfinite(weight));
    } else if (weight != 0) {
      fix();
      do weight *= B::high, compensate(B::factor_up);
      while (std::abs(weight) <= B::down);
    }
  };
  rescale(d1, [&](R factor) { x1 *= factor, h11 *= factor, h12 *= factor; });
  rescale(d2, [&](R factor) { h21 *= factor, h22 *= factor; });

  if (flag <= 0) param[2] = h21, param[3] = h12;
  if (flag != 0) param[1] = h11, param[4] = h22;
  param[0] = flag;
}

}  // namespace

#define GENERATORS(p, R)                                                                       \
  QOR_EXPORT void qor_blas_ry4_##p##rotg(R* a, R* b, R* c, R* s) { generate(*a, *b, *c, *s); } \
  QOR_EXPORT void qor_blas_ry4_##p##rotmg(R* d1, R* d2, R* x1, const R* y1, R* param) {        \
    generate_modified(*d1, *d2, *x1, *y1, param);                                              \
  }
QOR_FOR_REAL(GENERATORS)

}  // namespace qor::blas

namespace qor {
using namespace blas;

QOR_EXPORT void qor_blas_ry4_crotg(cfloat* a, const cfloat* b, float* c, cfloat* s) { generate(*a, *b, *c, *s); }
QOR_EXPORT void qor_blas_ry4_zrotg(cdouble* a, const cdouble* b, double* c, cdouble* s) { generate(*a, *b, *c, *s); }
QOR_EXPORT float qor_blas_ry4_scabs1(const cfloat* z) { return abs1(*z); }
QOR_EXPORT double qor_blas_ry4_dcabs1(const cdouble* z) { return abs1(*z); }

}  // namespace qor
