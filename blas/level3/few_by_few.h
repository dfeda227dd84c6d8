// Triangles of order eight or less that meet few values of B's free direction: all that one strip needs fits into the
// registers, and every loop is written out. The sums are those of solve_strips and multiply_strips.
#pragma once
#include <array>

#include "triangular_leaf.h"

namespace qor {

// E and B, turned so that unknowns and old values count from the corner where a solution begins.
template<class T> struct turned_triangle {
  const T* a;
  int64_t down, along;
  bool lower, unit;
  real_of<T> im_sign;
  explicit turned_triangle(const triangular<T>& e) : a(e.a), down(e.as_stored ? 1 : e.ld), along(e.as_stored ? e.ld : 1), lower(e.lower), unit(e.unit), im_sign(e.conjugates ? -1 : 1) {
    if (!lower) a += (e.order - 1) * (e.ld + 1), down = -down, along = -along;
  }
  T operator()(int64_t s, int64_t q) const {
    const T x = a[s * down + q * along];
    if constexpr (is_complex<T>) return {x.re, x.im * im_sign};
    else return x;
  }
};

template<class T> inline register_of<T> divided(const register_of<T>& x, const T& d) {
  constexpr int L = lanes_per_register<T>;
  if constexpr (L > 1) return quotient(neighbours<T, L>{{x}}, d).part[0];
  else {
    const cdouble q = quotient(cdouble{x[0], x[1]}, d);
    double re = q.re, im = q.im;
    asm("" : "+x"(re), "+x"(im));                           // one load of both parts would wait for their two stores
    return f64x2{re, im};
  }
}

template<solve_rule R, int N, class T> void solve_few(const turned_triangle<T>& e, T* b, int64_t step) {
  using V = register_of<T>;
  V x[N];
#pragma GCC unroll 8
  for (int s = 0; s < N; ++s) {
    const V old = load<V>(b + s * step);
    V sum = R.from_zero ? V{} : old;
    const auto take = [&](int q) __attribute__((always_inline)) {
      const V product = factor<T>(e(s, q)) * x[q];
      sum = R.from_zero ? sum + product : sum - product;
    };
    if (R.neighbour_first && s == N - 1 && s > 0) {
      take(s - 1);
#pragma GCC unroll 8
      for (int q = 0; q < s - 1; ++q) take(q);
    } else if (R.ascending && !e.lower) {
#pragma GCC unroll 8
      for (int q = s - 1; q >= 0; --q) take(q);
    } else {
#pragma GCC unroll 8
      for (int q = 0; q < s; ++q) take(q);
    }
    if constexpr (R.from_zero) sum = old - sum;
    if (!e.unit) sum = R.reciprocal ? factor<T>(quotient(T{1}, e(s, s))) * sum : divided<T>(sum, e(s, s));
    store(b + s * step, x[s] = sum);
  }
}

template<int N, class T> void multiply_few(const turned_triangle<T>& e, T* b, int64_t step) {
  using V = register_of<T>;
  V x[N];
#pragma GCC unroll 8
  for (int s = 0; s < N; ++s) x[s] = load<V>(b + s * step);
#pragma GCC unroll 8
  for (int s = 0; s < N; ++s) {
    const auto term = [&](int q) __attribute__((always_inline)) { return factor<T>(e(s, q)) * x[q]; };
    const V own = e.unit ? x[s] : term(s);
    V sum = own;
    if (!e.lower) {
#pragma GCC unroll 8
      for (int q = s - 1; q >= 0; --q) sum = sum + term(q);
    } else if (s > 0) {
      sum = term(0);
#pragma GCC unroll 8
      for (int q = 1; q < s; ++q) sum = sum + term(q);
      sum = sum + own;
    }
    store(b + s * step, sum);
  }
}

// Runs a routine for each register of b's free direction. Fewer values, or those that don't lie side by side, pass
// through a buffer.
template<class T, class Routine> void by_registers(const triangular<T>& e, const panel<T>& b, const Routine& routine) {
  constexpr int64_t L = lanes_per_register<T>;
  const turned_triangle<T> turned(e);
  const int64_t last = e.lower ? 0 : e.order - 1;
  for (int64_t j = 0; j < b.free; j += L) {
    const int64_t count = std::min(L, b.free - j);
    T* const from = b.columns({j, j + count}).b;
    if (b.right && count == L) {
      routine(turned, from + last * b.ld, e.lower ? b.ld : -b.ld);
      continue;
    }
    alignas(16) T rows[8 * L] = {};
    const int64_t down = b.right ? b.ld : 1, across = b.right ? 1 : b.ld;
    for (int64_t i = 0; i < e.order; ++i)
      for (int64_t q = 0; q < count; ++q) rows[i * L + q] = from[i * down + q * across];
    routine(turned, rows + last * L, e.lower ? L : -L);
    for (int64_t i = 0; i < e.order; ++i)
      for (int64_t q = 0; q < count; ++q) from[i * down + q * across] = rows[i * L + q];
  }
}

template<class T> using few_by_few = void(const turned_triangle<T>&, T*, int64_t);
template<class T> inline few_by_few<T>* multiply_few_of(int64_t order) {
  static constexpr few_by_few<T>* by_order[] = {multiply_few<1, T>, multiply_few<2, T>, multiply_few<3, T>, multiply_few<4, T>, multiply_few<5, T>, multiply_few<6, T>, multiply_few<7, T>, multiply_few<8, T>};
  return by_order[order - 1];
}
template<solve_rule R, class T> inline few_by_few<T>* solve_few_of(int64_t order) {
  static constexpr few_by_few<T>* by_order[] = {solve_few<R, 1, T>, solve_few<R, 2, T>, solve_few<R, 3, T>, solve_few<R, 4, T>, solve_few<R, 5, T>, solve_few<R, 6, T>, solve_few<R, 7, T>, solve_few<R, 8, T>};
  return by_order[order - 1];
}
template<class T> inline bool few(const triangular<T>& e, const panel<T>& b) { return e.order <= 8 && b.free <= 8; }

}  // namespace qor
