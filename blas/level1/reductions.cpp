// Dot products, sums of magnitudes and Euclidean norms. The order in which each of them adds is part of
// its result, and not the same for contiguous vectors and for strided ones.
#include <algorithm>
#include <cmath>

#include "level1.h"
#include "numeric/ordered_sum.h"
#include "numeric/vectors.h"
#include "qor_blas_level1.h"

namespace qor {
namespace {

using enum join;
using enum leftover;

constexpr sum_order running{};
constexpr sum_order eight_by_pairs{2, 4, 8, pairs, pairs};           // in double, for terms that are gathered

// --- dot products ---

template<class T> constexpr sum_order contiguous_products{lanes_per_register<T>, 4, 16 * lanes_per_register<T>, pairs, pairs, first_register};

template<class T> T real_dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  if (incx == 1 && incy == 1) return ordered_sum<contiguous_products<T>, T>(n, products<T>{x, y});
  const auto u = standard_walk(x, n, incx), v = standard_walk(y, n, incy);
  const auto product = [=](int64_t k) { return u[k] * v[k]; };
  return ordered_sum<std::is_same_v<T, double> ? eight_by_pairs : running, T>(n, product);
}

double double_dot(int64_t n, double start, const float* x, int64_t incx, const float* y, int64_t incy) {
  const auto u = standard_walk(x, n, incx), v = standard_walk(y, n, incy);
  return ordered_sum<eight_by_pairs, double>(n, [=](int64_t k) { return double(u[k]) * v[k]; }, start);
}

// Sums of the four products of complex factors, kept apart until all are added: re re and im im, im re and re im.
template<class T> struct part_sums {
  using V = register_of<T>;
  V straight = {}, crossed = {};
  void add(V x, V y) {
    asm("" : "+x"(y));                                 // or y is loaded twice
    straight = straight + x * y, crossed = crossed + swap_parts(x) * y;
  }
};

// Registers of elements go to two sums in turn; those after the last whole block all go to the first.
template<bool Conjugate, class T> T contiguous_complex_dot(int64_t n, const T* x, const T* y) {
  using V = register_of<T>;
  constexpr int L = lanes_per_register<T>, block = L == 1 ? 2 : 32;
  part_sums<T> first, second;
  int64_t k = 0;
  for (const int64_t end = n / block * block; k < end; k += 2 * L) {
    first.add(load<V>(x + k), load<V>(y + k));
    second.add(load<V>(x + k + L), load<V>(y + k + L));
  }
  for (; k + L <= n; k += L) first.add(load<V>(x + k), load<V>(y + k));
  if (k < n) first.add(load_one(x + k), load_one(y + k));
  const V all_straight = first.straight + second.straight, all_crossed = first.crossed + second.crossed;
  T straight = lane<T, L>(all_straight, 0), crossed = lane<T, L>(all_crossed, 0);
  if constexpr (L == 2) straight += lane<T, L>(all_straight, 1), crossed += lane<T, L>(all_crossed, 1);
  if constexpr (Conjugate) return {0 + (straight.re + straight.im), 0 - (crossed.re - crossed.im)};
  else return {0 + (straight.re - straight.im), 0 + (crossed.re + crossed.im)};
}

template<bool Conjugate, class T> T complex_dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  if (incx == 1 && incy == 1) return contiguous_complex_dot<Conjugate>(n, x, y);
  const auto u = standard_walk(x, n, incx), v = standard_walk(y, n, incy);
  register_of<T> sum = {};
  for (int64_t k = 0; k < n; ++k) {                    // product by product
    const auto a = load_one(&u[k]), b = load_one(&v[k]), crossed = imag_twice(a) * swap_parts(b);
    sum = subtract_add(sum + real_twice(a) * b, Conjugate ? -crossed : crossed);
  }
  T result = lane<T, lanes_per_register<T>>(sum, 0);
  asm("" : "+x"(result.re));                           // or the compiler keeps the sum in the memory of the result
  return result;
}

// --- sums of magnitudes ---

template<class R> struct contiguous_magnitudes {
  const R* x;
  R one(int64_t k) const { return std::abs(x[k]); }
  template<int L> lanes<R, L> vector(int64_t k) const { return absolute(load<lanes<R, L>>(x + k)); }
};

template<class T> constexpr sum_order strided_magnitudes = running;
template<> constexpr sum_order strided_magnitudes<cfloat>{4, 2, 8, pairs, halves};
template<> constexpr sum_order strided_magnitudes<cdouble>{2, 4, 8, pairs, pairs, second_round};

// --- norms ---

f64x2 parts(float x) { return f64x2{x, 0}; }
f64x2 parts(cfloat x) { return f64x2{x.re, x.im}; }

// Squares of single-precision values neither overflow nor vanish in double, and are exact there.
class sum_of_squares {
 public:
  // Terms from k on go to registers 0 .. Width-1 in turn; what is left then to half as many, and so on.
  template<int Width, class Terms> void add(int64_t n, const Terms& terms, int64_t k = 0) {
    for (; k + Width <= n; k += Width)
#pragma GCC unroll 8
      for (int i = 0; i < Width; ++i) {
        const f64x2 v = terms(k + i);
        sums[i] += v * v;
      }
    if constexpr (Width > 1) add<Width / 2>(n, terms, k);
  }
  float root() { return float(std::sqrt(join_registers<sum_order{2, 8, 16, pairs, pairs}, double>(sums))); }

 private:
  f64x2 sums[8] = {};
};

float norm(int64_t n, const float* x) {
  sum_of_squares sum;
  const auto single = [&](int64_t k) { return parts(load<float>(x + k)); };
  const auto address = reinterpret_cast<uintptr_t>(x);
  const int64_t lead = address % 4 ? n : std::min<int64_t>(n, -address % 16 / 4);    // the first ones, up to 16 bytes
  sum.add<1>(lead, single);
  x += lead, n -= lead;
  sum.add<8>(n / 2, [=](int64_t k) { return f64x2(_mm_cvtps_pd(load_one(reinterpret_cast<const cfloat*>(x) + k))); });
  x += n / 2 * 2;
  sum.add<1>(n % 2, single);
  return sum.root();
}

float norm(int64_t n, const cfloat* x) {
  sum_of_squares sum;
  const auto element = [&](int64_t k) { return f64x2(_mm_cvtps_pd(load_one(x + k))); };
  const auto address = reinterpret_cast<uintptr_t>(x);
  const int64_t lead = address % 16 == 8, last = address % 8 ? n % 4 : 0;
  sum.add<1>(lead, element);
  x += lead, n -= lead + last;
  sum.add<8>(n, element);
  x += n;
  sum.add<1>(last, element);
  return sum.root();
}

// scale^2 ssq is the sum of squares so far; scale is the largest magnitude, so that nothing overflows.
class scaled_sum_of_squares {
 public:
  void add(double v) {
    const double a = std::abs(v);
    if (a == 0) return;
    if (a > scale) {
      const double q = scale / a;
      ssq = ssq * q * q + 1;
      scale = a;
    } else {
      const double q = a / scale;
      ssq += q * q;
    }
  }
  void add(f64x2 v) {
    const f64x2 a = absolute(v), limit = broadcast(scale);
    if (scale > 0 && !_mm_movemask_pd(_mm_cmpgt_pd(a, limit))) {
      const f64x2 q = a / limit, square = q * q;
      ssq = ssq + square[0] + square[1];
    } else add(v[0]), add(v[1]);
  }
  double root() const { return scale * std::sqrt(ssq); }

 private:
  double scale = 0, ssq = 1;
};

}  // namespace

template<bool Conjugate, class T> T dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  if constexpr (is_complex<T>) return complex_dot<Conjugate>(n, x, incx, y, incy);
  else return real_dot(n, x, incx, y, incy);
}

template<class T> real_of<T> asum(int64_t n, const T* x, int64_t incx) {
  using R = real_of<T>;
  constexpr int L = lanes_per_register<R>;
  if constexpr (is_complex<T>) {
    if (incx == 1) return asum(2 * n, &x->re, 1);
  } else if (incx == 1) return ordered_sum<sum_order{L, 4, 8 * L, pairs, pairs, first_register}, R>(n, contiguous_magnitudes<R>{x});
  const auto v = standard_walk(x, n, incx);
  return ordered_sum<strided_magnitudes<T>, R>(n, [=](int64_t k) { return abs1(v[k]); });
}

template<class T> real_of<T> nrm2(int64_t n, const T* x, int64_t incx) {
  if (n <= 0) return 0;
  if constexpr (std::is_same_v<real_of<T>, float>) {
    if (incx == 1 || incx == -1) return norm(n, x);
    sum_of_squares sum;
    const auto v = standard_walk(x, n, incx);
    const auto element = [=](int64_t k) { return parts(v[k]); };
    incx ? sum.template add<4>(n, element) : sum.template add<1>(n, element);
    return sum.root();
  } else {
    scaled_sum_of_squares sum;
    const auto v = absolute_walk(x, incx);
    if constexpr (is_complex<T>)
      for (int64_t k = 0; k < n; ++k) sum.add(load<f64x2>(&v[k]));
    else {
      if (n == 1) return std::abs(*x);
      for (int64_t k = 0; k + 2 <= n; k += 2) sum.add(f64x2{v[k], v[k + 1]});
      if (n % 2) sum.add(v[n - 1]);
    }
    return sum.root();
  }
}

#define REDUCTIONS(p, T, name, R)                                                                                            \
  template R asum(int64_t, const T*, int64_t);                                                                               \
  template R nrm2(int64_t, const T*, int64_t);                                                                               \
  QOR_EXPORT R qor_blas_ry4_x##name##asum(const int64_t* n, const T* x, const int64_t* incx) { return asum(*n, x, *incx); }  \
  QOR_EXPORT R qor_blas_ry4_x##name##nrm2(const int64_t* n, const T* x, const int64_t* incx) { return nrm2(*n, x, *incx); }
REDUCTIONS(s, float, s, float)
REDUCTIONS(d, double, d, double)
REDUCTIONS(c, cfloat, sc, float)
REDUCTIONS(z, cdouble, dz, double)

#define REAL_DOT(p, T)                                                                                                       \
  template T dot<false>(int64_t, const T*, int64_t, const T*, int64_t);                                                      \
  template T dot<true>(int64_t, const T*, int64_t, const T*, int64_t);                                                       \
  QOR_EXPORT T qor_blas_ry4_x##p##dot(const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy) {  \
    return dot(*n, x, *incx, y, *incy);                                                                                      \
  }
FOR_REAL(REAL_DOT)

#define COMPLEX_DOT(p, T, letter, conjugate)                                                                                 \
  template T dot<conjugate>(int64_t, const T*, int64_t, const T*, int64_t);                                                  \
  QOR_EXPORT void qor_blas_ry4_x##p##dot##letter(T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy) { \
    *result = dot<conjugate>(*n, x, *incx, y, *incy);                                                                        \
  }
#define COMPLEX_DOTS(p, T) COMPLEX_DOT(p, T, c, true) COMPLEX_DOT(p, T, u, false)
FOR_COMPLEX(COMPLEX_DOTS)

QOR_EXPORT float qor_blas_ry4_xsdsdot(const int64_t* n, const float* sb, const float* x, const int64_t* incx, const float* y, const int64_t* incy) {
  return float(double_dot(*n, *sb, x, *incx, y, *incy));
}
QOR_EXPORT double qor_blas_ry4_xdsdot(const int64_t* n, const float* x, const int64_t* incx, const float* y, const int64_t* incy) {
  return double_dot(*n, 0, x, *incx, y, *incy);
}

}  // namespace qor
