// Triangles of order eight or less on the left side of few columns: everything fits into the registers, and
// every loop is written out. The orders of additions are those of the leaves for larger ones.
#pragma once
#include "triangular_leaf.h"

namespace qor {

// E and B, turned so that rows count from the corner where a solution begins: row s has terms 0 .. s.
template<class T> struct turned_triangle {
  const T* a;
  int64_t down, along;
  bool lower, unit;
  real_of<T> im_sign;
  register_of<T> signs;                            // of imaginary parts
  explicit turned_triangle(const triangular<T>& e)
      : a(e.a),
        down(e.as_stored ? 1 : e.ld),
        along(e.as_stored ? e.ld : 1),
        lower(e.lower),
        unit(e.unit),
        im_sign(e.conjugates ? -1 : 1) {
    if constexpr (is_complex<T>) signs = broadcast(e.conjugates ? -real_of<T>(0) : real_of<T>(0));
    if (!lower) a += (e.order - 1) * (e.ld + 1), down = -down, along = -along;
  }
  factor<T> spread(int64_t s, int64_t q) const { return spread(a + s * down + q * along); }
  factor<T> spread(const T* number) const {
    factor<T> f;
    if constexpr (!is_complex<T>) f = factor<T>(*number);
    else if constexpr (sizeof(T) == 16)
      f.re = _mm_loaddup_pd(&number->re), f.im = _mm_xor_pd(_mm_loaddup_pd(&number->im), signs);
    else {
      const register_of<T> both = register_of<T>(_mm_loaddup_pd(reinterpret_cast<const double*>(number)));
      f.re = real_twice(both), f.im = _mm_xor_ps(imag_twice(both), signs);
    }
    return f;
  }
  T operator()(int64_t s, int64_t q) const {
    const T x = a[s * down + q * along];
    if constexpr (is_complex<T>) return {x.re, x.im * im_sign};
    else return x;
  }
};

// N rows of W values of B: a register or two, or a single one. A value that fills a register may stand anywhere, `next`
// from the one before.
template<int W, int N, class T> struct few_rows_of {
  using V = detail::strip_value<T, W>;
  static constexpr bool alone = W == 1, single = std::is_same_v<T, float>, wide = std::is_same_v<T, cdouble>;
  static constexpr int L = lanes_per_register<T>;
  const turned_triangle<T>& e;
  T* b;
  int64_t step, next;
  V x[N];

  few_rows_of(const turned_triangle<T>& e, T* b, int64_t step, int64_t next) : e(e), b(b), step(step), next(next) {
#pragma GCC unroll 8
    for (int s = 0; s < N; ++s) {
      const T* const row = b + s * step;
      if constexpr (wide) x[s] = V::each([&](int i) { return load<register_of<T>>(row + i * next); });
      else x[s] = detail::row_at<W>(row);
    }
  }
  void put(int s, const V& v) const {
    T* const row = b + s * step;
    if constexpr (!wide) return detail::put_row<W>(row, v);
    else
#pragma GCC unroll 4
      for (int i = 0; i < W; ++i) store(row + i * next, v.part[i]);
  }
  static V times(const T& f, const V& v) {
    if constexpr (alone && !is_complex<T>) {
      V product = f * v;
      keep_in_register(product);  // compilers would pair them in memory, and wait for that
      return product;
    } else if constexpr (alone) return f * v;
    else return factor<T>(f) * v;
  }
  V term(int64_t s, int64_t q) const {
    if constexpr (!is_complex<T>) return times(e(s, q), x[q]);
    else return e.spread(s, q) * x[q];
  }
  V own(int s) const { return e.unit ? x[s] : term(s, s); }
  V divided(int s, const V& v) const {
    if (e.unit) return v;
    return v / divisor<T>(e(s, s));
  }
  // Terms 0 .. n-1 of row s, or the other way round, added to `sum` or taken from it.
  template<sum_order O, bool Subtract = false> V add(int64_t s, int64_t n, bool backwards, const V& sum) const {
    const auto sign = [](const V& v) { return Subtract ? V(-v) : v; };
    if (backwards) return ordered_sum<O, V>(n, [&](int64_t q) { return sign(term(s, n - 1 - q)); }, sum);
    return ordered_sum<O, V>(n, [&](int64_t q) { return sign(term(s, q)); }, sum);
  }

  // ---- of doubles, on the left side

  void solve(bool ascending) {  // the terms by their position, not in the order of the solution
#pragma GCC unroll 8
    for (int s = 0; s < N; ++s) put(s, x[s] = divided(s, add<sum_order{}, true>(s, s, ascending && !e.lower, x[s])));
  }
  // Fours of rows take the sum of all terms at once. The others take the terms of the fours first, in the order of a
  // general product, then those of each other.
  template<bool transposes> inline __attribute__((always_inline)) void solve_in_fours() {
    constexpr int fours = N / 4 * 4;
    constexpr sum_order straight{};
#pragma GCC unroll 8
    for (int s = 0; s < N; ++s) {
      V v = x[s];
      if (s < fours) {
        v = v - add<straight>(s, s, false, V{});
        v = e.unit ? v : times(quotient(T{1}, e(s, s)), v);
      } else {
        if (fours > 0)
          v = transposes ? v - add<straight>(s, fours, !e.lower, V{}) : add<straight, true>(s, fours, !e.lower, v);
        const auto term = [&](int q) { return this->term(s, q); };
        if (s == fours + 1) v = v - term(fours);
        if (s == fours + 2)
          v = transposes && !e.lower ? (v - term(fours + 1)) - term(fours) : (v - term(fours)) - term(fours + 1);
        v = divided(s, v);
      }
      put(s, x[s] = v);
    }
  }
  void multiply() const {
    if constexpr (N == 1) return put(0, own(0));
#pragma GCC unroll 8
    for (int s = 0; s < N; ++s) {
      const auto rest = [&](V sum, int from) {
#pragma GCC unroll 8
        for (int q = from; q < s; ++q) sum = sum + term(s, q);
        return sum;
      };
      put(s, !e.lower ? add<sum_order{}>(s, s, true, own(s)) : s == 0 ? own(s) : rest(term(s, 0), 1) + own(s));
    }
  }

  // ---- of all others, where rows go in pairs: see column_leaf

  void solve_in_turn() {
    constexpr int together = alone || wide ? 1 : L;
#pragma GCC unroll 8
    for (int s = 0; s < N; ++s) {
      const int turned = together > 1 ? std::max(0, N - ((N - 1 - s) / together + 1) * together) / 2 * 2 : 0;
      const bool turns = !e.lower && e.unit;
      V v = x[s];
#pragma GCC unroll 8
      for (int q = 0; q < s; ++q) v = v - term(s, q < turned && turns ? q ^ 1 : q);
      put(s, x[s] = divided(s, v));
    }
  }
  template<sum_order Pairs, sum_order Last> void solve_by_position() {
#pragma GCC unroll 8
    for (int s = 0; s < N; ++s) {
      const int others = s / 2 * 2;
      V v = s + 1 == N && s % 2 == 0 ? add<Last, true>(s, others, !e.lower, x[s])
                                     : add<Pairs, true>(s, others, !e.lower, x[s]);
      if (s % 2) v = v - term(s, s - 1);
      put(s, x[s] = divided(s, v));
    }
  }
  void multiply_by_pairs() const {
    const bool near_first = alone || e.lower == e.unit;
#pragma GCC unroll 8
    for (int s = 0; s < N; ++s) {
      const bool joins = !alone && (wide ? e.lower : single && (e.lower ? s >= N - 2 : (N - 1 - s) % 4 < 2));
      V v = own(s);
      int q = s - 1;
      if ((N - s) % 2 && s) v = v + term(s, q--);
#pragma GCC unroll 4
      for (int pair = 0; q >= 1; q -= 2, ++pair) {
        const V near = term(s, q), far = term(s, q - 1);
        if (joins && (pair == 0 || (e.lower && (wide || pair % 2 == 0)))) v = v + (near + far);
        else v = near_first ? (v + near) + far : (v + far) + near;
      }
      put(s, q == 0 ? v + term(s, 0) : v);
    }
  }
  template<sum_order Low, sum_order High = Low> void multiply_by_position() const {
    const bool diagonal_last = e.lower && !e.unit;
#pragma GCC unroll 8
    for (int s = 0; s < N; ++s) {
      const bool partner = (N - s) % 2;
      const int n = s - partner;
      if (n < 0) {
        put(s, single && !alone && diagonal_last ? own(s) + V{} : own(s));
        continue;
      }
      V v = diagonal_last ? (wide ? V(-V{}) : V{}) : own(s);
      if (!e.lower && partner) v = v + term(s, s - 1);
      v = partner != e.lower ? add<Low>(s, n, !e.lower, v) : add<High>(s, n, !e.lower, v);
      if (e.lower && partner) v = v + term(s, s - 1);
      put(s, diagonal_last ? v + own(s) : v);
    }
  }
};

template<int W, int N, class T, class Work>
void work_on_few_rows(const turned_triangle<T>& e, T* b, int64_t step, int64_t next, const Work& work) {
  few_rows_of<W, N, T> rows(e, b, step, next);
  work(rows);
}

template<class T> bool fit_registers(const triangular<T>& e, const panel<T>& b) { return e.order <= 8 && b.free <= 8; }

// Runs work(rows) over values of b's free direction: by registers, Wide of them at a time as long as there are as many,
// or each alone.
template<int Wide, class T> class few_values {
  static constexpr int L = lanes_per_register<T>;
  const turned_triangle<T> turned;
  const int64_t order, across;
  T* const b;

public:
  few_values(const triangular<T>& e, const panel<T>& b) : turned(e), order(e.order), across(b.ld), b(b.b) {}

  template<class Work> void by_registers(range values, const Work& work) const {
    int64_t j = values.begin;
    const auto strips = [&]<int W>() __attribute__((always_inline)) {
      for (; j + W <= values.end; j += W) {
        T* const from = b + j * across;
        if (L == 1) {
          run<W>(from, 1, across, work);
          continue;
        }
        alignas(16) T rows[8 * W];
        transpose_tile(W, order, unchanged<T>{}, from, across, rows, W);
        run<W>(rows, W, 1, work);
        transpose_tile(order, W, unchanged<T>{}, rows, W, from, across);
      }
    };
    strips.template operator()<Wide>();
    if constexpr (L > 1 && L < Wide) strips.template operator()<L>();
    alone({j, values.end}, work);
  }
  template<class Work> void alone(range values, const Work& work) const {
    for (int64_t j = values.begin; j < values.end; ++j) run<1>(b + j * across, 1, across, work);
  }

private:
  template<int W, class Work> void run(T* first, int64_t distance, int64_t next, const Work& work) const {
    [&]<int... N>(std::integer_sequence<int, N...>) {
      using routine = void(const turned_triangle<T>&, T*, int64_t, int64_t, const Work&);
      static constexpr routine* by_order[] = {work_on_few_rows<W, N + 1, T, Work>...};
      by_order[order - 1](turned, turned.lower ? first : first + (order - 1) * distance,
          turned.lower ? distance : -distance, next, work);
    }(std::make_integer_sequence<int, 8>());
  }
};

// All of b, the first `wide` of its values by registers.
template<int Wide, class T, class Work>
void few_by_few(const triangular<T>& e, const panel<T>& b, int64_t wide, const Work& work) {
  const few_values<Wide, T> values(e, b);
  values.by_registers({0, wide}, work), values.alone({wide, b.free}, work);
}

}  // namespace qor
