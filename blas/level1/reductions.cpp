// Dot products, sums of magnitudes and Euclidean norms. The order in which each of them adds is part of
// its result, and not the same for contiguous vectors and for strided ones.
#include <algorithm>
#include <bit>
#include <cmath>

#include "export.h"
#include "level1.h"
#include "numeric/ordered_sum.h"
#include "numeric/vectors.h"
#include "qor_blas_level1.h"

namespace qor::blas {
namespace {

using enum join;
using enum leftover;

constexpr sum_order running{};
constexpr sum_order eight_by_pairs{2, 4, 8, pairs, pairs};           // in double, for terms that are gathered

// Short sums fill no register but the first: to join the empty ones would take longer than to add.
template<sum_order O, class T, class Terms> T contiguous_sum(int64_t n, const Terms& terms) {
  constexpr int L = O.lanes;
  if (n >= O.block) return ordered_sum<O, T>(n, terms);
  if (n <= 0) return 0;
  T sum{};
  const int64_t whole = n & -L;
  if (whole) [[likely]] {
    lanes<T, L> all = {};
    for (int64_t k = 0; k < whole; k += L) all = all + terms.template vector<L>(k);
    sum = join_lanes<O.across_lanes, T, L>(all);
  }
#pragma GCC unroll 4
  for (int i = 0; i < L - 1; ++i)
    if (whole + i < n) [[likely]]
      sum = sum + terms.one(whole + i);
  return sum;
}

// --- dot products ---

template<class T>
constexpr sum_order contiguous_products{
    lanes_per_register<T>, 4, 16 * lanes_per_register<T>, pairs, pairs, first_register};

template<class T> T real_dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  if (incx == 1 && incy == 1) return contiguous_sum<contiguous_products<T>, T>(n, products<T>{x, y});
  const auto u = standard_walk(x, n, incx), v = standard_walk(y, n, incy);
  const auto product = [=](int64_t k) { return u[k] * v[k]; };
  return ordered_sum<std::is_same_v<T, double> ? eight_by_pairs : running, T>(n, product);
}

f64x2 widened(const float* two) { return _mm_cvtps_pd(load_one(reinterpret_cast<const cfloat*>(two))); }

struct widened_products {
  const float *x, *y;
  double one(int64_t k) const { return double(x[k]) * y[k]; }
  f64x2 two(int64_t k) const { return widened(x + k) * widened(y + k); }
};

double double_dot(int64_t n, double start, const float* x, int64_t incx, const float* y, int64_t incy) {
  if (incx == 1 && incy == 1) {
    const widened_products terms{x, y};
    double sum = start;
    int64_t k = 0;
    if (n >= 8) {
      f64x2 a{start, 0}, b{}, c{}, d{};
      for (; k <= n - 8; k += 8) a += terms.two(k), b += terms.two(k + 2), c += terms.two(k + 4), d += terms.two(k + 6);
      a = (a + b) + (c + d);
      sum = a[0] + a[1];
    }
    for (; k <= n - 2; k += 2) {                       // products side by side, sums in turn
      const f64x2 two = terms.two(k);
      sum = sum + two[0] + two[1];
    }
    return k < n ? sum + terms.one(k) : sum;
  }
  const auto u = standard_walk(x, n, incx), v = standard_walk(y, n, incy);
  return ordered_sum<eight_by_pairs, double>(n, [=](int64_t k) { return double(u[k]) * v[k]; }, start);
}

// Sums of the four products of complex factors, kept apart until all are added: re re and im im, im re and re im.
template<class T> struct part_sums {
  using V = register_of<T>;
  V straight = {}, crossed = {};
  void add(V x, V y) {
    keep_in_register(y);                                         // or y is loaded twice
    straight = straight + x * y, crossed = crossed + swap_parts(x) * y;
  }
};

// Registers of elements go to two sums in turn; those after the last whole block all go to the first.
template<bool Conjugate, class T> T contiguous_complex_dot(int64_t n, const T* x, const T* y) {
  using V = register_of<T>;
  constexpr int L = lanes_per_register<T>, block = L == 1 ? 2 : 32;
  if (n <= 0) return {};
  const int64_t blocks = n & -block, whole = n & -L;
  part_sums<T> first, second;
  for (int64_t k = 0; k < blocks; k += 2 * L) {
    first.add(load<V>(x + k), load<V>(y + k));
    second.add(load<V>(x + k + L), load<V>(y + k + L));
  }
  for (int64_t k = blocks; k < whole; k += L) first.add(load<V>(x + k), load<V>(y + k));
  if (whole < n) first.add(load_one(x + whole), load_one(y + whole));
  const T straight = join_lanes<halves, T, L>(first.straight + second.straight),
          crossed = join_lanes<halves, T, L>(first.crossed + second.crossed);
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
  keep_in_register(result.re);  // or the compiler keeps the sum in the memory of the result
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

// Squares of single-precision values neither overflow nor vanish in double, and are exact there. Terms go to
// `Sums` registers in turn, what is left then to half as many, and so on.
template<int Sums> class sum_of_squares {
public:
  template<class Terms> void add(int64_t n, const Terms& terms) {
    const int64_t whole = n & -Sums;
    for (int64_t k = 0; k < whole; k += Sums) add_group<Sums>(terms, k);
    add_rest<Sums / 2>(n, terms, whole);
  }
  template<class Terms> void add_to_first(int64_t n, const Terms& terms) {
    for (int64_t k = 0; k < n; ++k) add_group<1>(terms, k);
  }
  float root() { return float(std::sqrt(join_registers<sum_order{2, Sums, 2 * Sums, pairs, pairs}, double>(sums))); }

private:
  template<int Width, class Terms> void add_group(const Terms& terms, int64_t k) {
#pragma GCC unroll 8
    for (int i = 0; i < Width; ++i) {
      const f64x2 v = terms(k + i);
      sums[i] += v * v;
    }
  }
  template<int Width, class Terms> void add_rest(int64_t n, const Terms& terms, int64_t k) {
    if (n & Width) add_group<Width>(terms, k);
    if constexpr (Width > 1) add_rest<Width / 2>(n, terms, k + (n & Width));
  }

  f64x2 sums[Sums] = {};
};

template<int Sums> float norm(int64_t n, const float* x) {
  sum_of_squares<Sums> sum;
  const auto single = [&](int64_t k) { return parts(load<float>(x + k)); };
  const auto address = reinterpret_cast<uintptr_t>(x);
  const int64_t lead = address % 4 ? n : std::min<int64_t>(n, -address % 16 / 4);  // the first ones, up to 16 bytes
  sum.add_to_first(lead, single);
  x += lead, n -= lead;
  sum.add(n >> 1, [=](int64_t k) { return widened(x + 2 * k); });
  if (n & 1) x += n - 1, sum.add_to_first(1, single);
  return sum.root();
}

template<int Sums> float norm(int64_t n, const cfloat* x) {
  sum_of_squares<Sums> sum;
  const auto element = [&](int64_t k) { return widened(&x[k].re); };
  const auto address = reinterpret_cast<uintptr_t>(x);
  const int64_t lead = address % 16 == 8, last = address % 8 ? n % 4 : 0;
  sum.add_to_first(lead, element);
  x += lead, n -= lead + last;
  sum.add(n, element);
  x += n;
  sum.add_to_first(last, element);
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
  void add(const double* x, int64_t n) {
    for (bool quickly = false; n >= block; x += block, n -= block) {
      const double before = ssq, sum = quickly ? with_block(x, scale, ssq) : 0;
      if (sum > 0) ssq = sum;
      else
        for (int k = 0; k < block; k += 2) add(load<f64x2>(x + k));
      quickly = ssq > 32 * std::abs(ssq - before);  // else most blocks would be in doubt
    }
    for (; n >= 2; x += 2, n -= 2) add(load<f64x2>(x));
    if (n > 0) add(*x);
  }
  double root() const { return scale * std::sqrt(ssq); }

private:
  static constexpr int block = 256;

  // Between two powers of two every sum is rounded to the same places. So sums that begin at the lower power can take
  // turns, and what they gain adds up exactly to what one running sum would gain. Squares of quotients are found
  // by multiplication, which errs a little: both bounds are added, and unless they agree the result is 0.
  __attribute__((noinline)) static double with_block(
      const double* x, double scale, double ssq) {  // the loop needs all registers
    constexpr double error = 0x1.8p-50;
    const double power = std::bit_cast<double>(std::bit_cast<uint64_t>(ssq) & 0x7FF0000000000000),
                 one = 1 / (scale * scale);
    const f64x2 lower = broadcast(one * (1 - error)), upper = broadcast(one * (1 + error)), start = broadcast(power);
    f64x2 least[4] = {start, start, start, start}, most[4] = {start, start, start, start}, largest = {};
    for (int k = 0; k < block; k += 8)
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) {
        const f64x2 v = load<f64x2>(x + k + 2 * i), square = v * v;
        largest = _mm_max_pd(largest, absolute(v));
        least[i] += square * lower, most[i] += square * upper;
      }
    auto sure = largest <= broadcast(scale);
    for (int i = 0; i < 4; ++i) sure &= least[i] == most[i], least[i] -= start;
    const f64x2 gain = (least[0] + least[1]) + (least[2] + least[3]);
    const double sum = ssq + (gain[0] + gain[1]);
    const bool in_doubt = _mm_movemask_pd((f64x2)sure) != 3 || sum >= 2 * power || scale < 1e-140 || scale > 1e140;
    return in_doubt ? 0 : sum;
  }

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
  } else if (incx == 1)
    return contiguous_sum<sum_order{L, 4, 8 * L, pairs, pairs, first_register}, R>(n, contiguous_magnitudes<R>{x});
  const auto v = standard_walk(x, n, incx);
  return ordered_sum<strided_magnitudes<T>, R>(n, [=](int64_t k) { return abs1(v[k]); });
}

template<class T> real_of<T> nrm2(int64_t n, const T* x, int64_t incx) {
  if (n <= 0) return 0;
  if constexpr (std::is_same_v<real_of<T>, float>) {
    const auto bytes = n * sizeof *x;  // short vectors fill few of the eight sums
    if (incx == 1 || incx == -1) return bytes < 32 ? norm<2>(n, x) : bytes < 64 ? norm<4>(n, x) : norm<8>(n, x);
    sum_of_squares<4> sum;
    const auto v = standard_walk(x, n, incx);
    const auto element = [=](int64_t k) { return parts(v[k]); };
    incx ? sum.add(n, element) : sum.add_to_first(n, element);
    return sum.root();
  } else {
    scaled_sum_of_squares sum;
    const auto v = absolute_walk(x, incx);
    if (n == 1 && !is_complex<T>) return std::abs(real(*x));
    if (v.step == 1) sum.add(&reinterpret_cast<const double&>(*x), is_complex<T> ? 2 * n : n);
    else
      for (int64_t k = 0; k < n; ++k) {
        sum.add(real(v[k]));
        if constexpr (is_complex<T>) sum.add(v[k].im);
      }
    return sum.root();
  }
}

#define REDUCTIONS(p, T, name, R)                                                              \
  template R asum(int64_t, const T*, int64_t);                                                 \
  template R nrm2(int64_t, const T*, int64_t);                                                 \
  QOR_KERNEL R qor_blas_ry4_x##name##asum(const int64_t* n, const T* x, const int64_t* incx) { \
    return asum(*n, x, *incx);                                                                 \
  }                                                                                            \
  QOR_KERNEL R qor_blas_ry4_x##name##nrm2(const int64_t* n, const T* x, const int64_t* incx) { \
    return nrm2(*n, x, *incx);                                                                 \
  }
REDUCTIONS(s, float, s, float)
REDUCTIONS(d, double, d, double)
REDUCTIONS(c, cfloat, sc, float)
REDUCTIONS(z, cdouble, dz, double)

#define REAL_DOT(p, T)                                                                      \
  template T dot<false>(int64_t, const T*, int64_t, const T*, int64_t);                     \
  template T dot<true>(int64_t, const T*, int64_t, const T*, int64_t);                      \
  QOR_KERNEL T qor_blas_ry4_x##p##dot(                                                      \
      const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy) { \
    return dot(*n, x, *incx, y, *incy);                                                     \
  }
QOR_FOR_REAL(REAL_DOT)

#define COMPLEX_DOT(p, T, letter, conjugate)                                                           \
  template T dot<conjugate>(int64_t, const T*, int64_t, const T*, int64_t);                            \
  QOR_KERNEL void qor_blas_ry4_x##p##dot##letter(                                                      \
      T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy) { \
    *result = dot<conjugate>(*n, x, *incx, y, *incy);                                                  \
  }
#define COMPLEX_DOTS(p, T) COMPLEX_DOT(p, T, c, true) COMPLEX_DOT(p, T, u, false)
QOR_FOR_COMPLEX(COMPLEX_DOTS)

QOR_KERNEL float qor_blas_ry4_xsdsdot(
    const int64_t* n, const float* sb, const float* x, const int64_t* incx, const float* y, const int64_t* incy) {
  return float(double_dot(*n, *sb, x, *incx, y, *incy));
}
QOR_KERNEL double qor_blas_ry4_xdsdot(
    const int64_t* n, const float* x, const int64_t* incx, const float* y, const int64_t* incy) {
  return double_dot(*n, 0, x, *incx, y, *incy);
}

}  // namespace qor::blas
