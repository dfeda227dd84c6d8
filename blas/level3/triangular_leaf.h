// The small triangles at the end of the walk, and the rows of B that they meet. Lanes run along B's free direction, so
// that each value adds up by itself, as a rule of triangular_sums.h says.
#pragma once
#include "numeric/caches.h"
#include "trans/tile.h"
#include "triangular_sums.h"

namespace qor {

// E where it lies, its rows and columns counted from the corner where a solution begins: row s has elements 0 .. s.
template<class T> struct turned_triangle {
  const T* a;
  int64_t down, along, order;
  bool lower, unit;
  real_of<T> im_sign;
  register_of<T> signs;                            // of imaginary parts
  explicit turned_triangle(const triangular<T>& e)
      : a(e.a),
        down(e.as_stored ? 1 : e.ld),
        along(e.as_stored ? e.ld : 1),
        order(e.order),
        lower(e.lower),
        unit(e.unit),
        im_sign(e.conjugates ? -1 : 1) {
    if constexpr (is_complex<T>) signs = broadcast(e.conjugates ? -real_of<T>(0) : real_of<T>(0));
    if (!lower) a += (order - 1) * (e.ld + 1), down = -down, along = -along;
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

// alpha E laid out row by row in the same way, conjugated already. Single precision would spend an instruction on
// spreading each real number over a register, and has it stand twice: one load then does the rest.
template<class T, int64_t limit> struct leaf_triangle {
  static constexpr bool twice = std::is_same_v<real_of<T>, float>;
  using kept = std::conditional_t<twice, f32x4, T>;
  int64_t order;
  bool lower, unit;
  alignas(16) kept value[limit * limit];

  leaf_triangle() = default;
  explicit leaf_triangle(const triangular<T>& e, const T& alpha = T{1}) { lay_out(e, alpha); }
  void lay_out(const triangular<T>& e, const T& alpha = T{1}) {
    order = e.order, lower = e.lower, unit = e.unit && is_one(alpha);
    const turned_triangle<T> turned(e);
    const auto rows = [&](const auto& change) {
      const T* row = turned.a;
      kept* to = value;
      for (int64_t s = 0; s < order; ++s, row += turned.down, to += order) {
        const T* from = row;
        for (kept *at = to, *const end = to + s + !e.unit; at < end; ++at, from += turned.along) {
          *at = keep(change(*from));
          asm("" : "+r"(from));  // rows are too short for what a vector loop has to prepare
        }
        if (e.unit) to[s] = keep(alpha);
      }
    };
    if (is_one(alpha) && !e.conjugates) rows([](const T& x) { return x; });
    else if (!e.conjugates) rows([&](const T& x) { return alpha * x; });
    else if (is_one(alpha)) rows([](const T& x) { return conj(x); });
    else rows([&](const T& x) { return alpha * conj(x); });
  }
  static kept keep(const T& x) {
    if constexpr (!twice) return x;
    else if constexpr (is_complex<T>) return kept{x.re, x.re, x.im, x.im};
    else return broadcast(x);
  }
  T operator()(int64_t s, int64_t q) const {
    const kept& x = value[s * order + q];
    if constexpr (!twice) return x;
    else if constexpr (is_complex<T>) return {x[0], x[2]};
    else return x[0];
  }
  factor<T> spread(int64_t s, int64_t q) const {
    const auto half = [&](int i) {
      return register_of<T>(broadcast(load<double>(reinterpret_cast<const char*>(value + s * order + q) + 8 * i)));
    };
    factor<T> f;
    if constexpr (is_complex<T>) f.re = half(0), f.im = half(1);
    else f.value = half(0);
    return f;
  }
};

// W neighbouring values of a row: some registers of them, or a single one.
namespace detail {
template<class T, int W> constexpr bool in_registers = W >= lanes_per_register<T>;
// Two floats, or one complex value, which is quicker than its two parts by themselves.
template<class T, int W> constexpr bool half_filled = W * sizeof(T) == 8 && std::is_same_v<real_of<T>, float>;
template<class T, int W>
using strip_value =
    std::conditional_t<in_registers<T, W> || half_filled<T, W>, neighbours<T, half_filled<T, W> ? 2 * W : W>, T>;
template<int W, class T> inline strip_value<T, W> row_at(const T* x) {
  if constexpr (half_filled<T, W>) return {load_first<W>(x)};
  else if constexpr (in_registers<T, W>) return neighbours<T, W>::load_from(x);
  else return *x;
}
template<int W, class T> inline void put_row(T* x, const strip_value<T, W>& v) {
  if constexpr (half_filled<T, W>) store_first<W>(x, v.part[0]);
  else if constexpr (in_registers<T, W>) v.store_to(x);
  else *x = v;
}
}  // namespace detail

// start + terms 0 .. n-1 by an order of additions. A register's lanes, each a strip here, are added up one after the
// other unless they fit into the registers side by side.
template<sum_order O, class E, class Terms>
inline __attribute__((always_inline)) E sum_of_rows(int64_t n, const Terms& term, E sum) {
  constexpr int L = O.lanes;
  int64_t whole = 0;
  if constexpr (L > 1 && requires { sum.part; } && O.registers == 1 && O.block == L && O.rest == leftover::one_by_one) {
    whole = n / L * L;
    const auto lane = [&](int64_t first, E all) __attribute__((always_inline)) {
      for (int64_t q = first; q < whole; q += L) all = all + term(q);
      return all;
    };
    if (whole && L == 2) sum = lane(0, sum) + lane(1, E{});
    if (whole && L == 4 && E::registers <= 2) {
      E part[4] = {sum};
      for (int64_t q = 0; q < whole; q += 4)
        part[0] = part[0] + term(q), part[1] = part[1] + term(q + 1), part[2] = part[2] + term(q + 2),
        part[3] = part[3] + term(q + 3);
      sum = (part[0] + part[2]) + (part[1] + part[3]);
    } else if (whole && L == 4) {
      sum = lane(0, sum) + lane(2, E{});
      const E odd = lane(1, E{});
      sum = sum + (odd + lane(3, E{}));
    }
  } else if constexpr (L * O.registers > 1) return ordered_sum<O, E>(n, term, sum);
#pragma GCC unroll 2
  for (int64_t q = whole; q < n; ++q) sum = sum + term(q);
  return sum;
}

// Rows as the rules of sums see them, W values each, `step` apart.
template<task What, int W, class T, class Triangle> struct rows_in_memory {
  using number = T;
  using value = detail::strip_value<T, W>;
  static constexpr bool alone = W == 1;
  const Triangle& e;
  T* const b;
  const int64_t step;

  int64_t order() const { return e.order; }
  bool lower() const { return e.lower; }
  bool unit() const { return e.unit; }
  value old(int64_t s) const { return detail::row_at<W>(b + s * step); }
  value own(int64_t s) const { return e.unit ? old(s) : value(e(s, s) * old(s)); }
  auto term(int64_t s, int64_t q) const { return product<What == task::solve>(s, q); }
  template<sum_order O = sum_order{}>
  inline __attribute__((always_inline)) value add(value sum, int64_t s, range terms, bool backwards = false) const {
    return add_products<O, What == task::solve>(sum, s, terms, backwards);
  }
  template<sum_order O = sum_order{}>
  inline __attribute__((always_inline)) value sum(int64_t s, range terms, bool backwards = false) const {
    return add_products<O, false>(value{}, s, terms, backwards);
  }

private:
  template<bool Subtracted> auto product(int64_t s, int64_t q) const {
    if constexpr (W >= lanes_per_register<T>) return multiple<T, Subtracted>{e.spread(s, q), b + q * step};
    else {
      value x;
      if constexpr (detail::half_filled<T, W>) x = e.spread(s, q) * old(q);
      else x = e(s, q) * old(q);
      return Subtracted ? value(-x) : x;
    }
  }
  template<sum_order O, bool Subtracted>
  inline __attribute__((always_inline)) value add_products(value sum, int64_t s, range terms, bool backwards) const {
    const int64_t first = backwards ? terms.end - 1 : terms.begin, way = backwards ? -1 : 1;
    return sum_of_rows<O, value>(
        terms.size(), [&](int64_t q) { return product<Subtracted>(s, first + way * q); }, sum);
  }
};

// body(W, strip) for W of some neighbouring values at a time: each width takes what the one before has left.
template<int... Widths, class T, class Body>
inline __attribute__((always_inline)) void each_strip(T* b, int64_t count, const Body& body) {
  T* const end = b + count;
  const auto strips = [&](auto width) __attribute__((always_inline)) {
    for (; b + width <= end; b += width) body(width, b);
  };
  (strips(std::integral_constant<int, Widths>()), ...);
}

// E X = B for `count` values of each row. All strips take a row before the next one: none waits for its own last
// unknown. The first rows meet the reciprocals of E's diagonal.
template<int... Widths, class Triangle, class T, class Rule>
void solve_rows(const Triangle& e, T* b, int64_t step, int64_t count, const Rule& rule, int64_t reciprocals = 0) {
  if (!e.lower) b += (e.order - 1) * step, step = -step;
  for (int64_t s = 0; s < e.order; ++s) {
    const T own = e.unit ? T{1} : e(s, s), inverse = s < reciprocals ? quotient(T{1}, own) : T{1};
    const divisor<T> by(s < reciprocals ? T{1} : own);
    each_strip<Widths...>(b, count, [&](auto width, T* strip) __attribute__((always_inline)) {
      constexpr int W = width;
      const rows_in_memory<task::solve, W, T, Triangle> rows{e, strip, step};
      typename decltype(rows)::value x = rule(rows, s);
      T* const to = strip + s * step;
      if (e.unit) detail::put_row<W>(to, x);
      else if (s < reciprocals) detail::put_row<W>(to, inverse * x);
      else if constexpr (std::is_same_v<T, cdouble>) x.store_to(to), by.divide(W, to);
      else detail::put_row<W>(to, x / by);
    });
  }
}

// B := E B.
template<int... Widths, class Triangle, class T, class Rule>
void multiply_rows(const Triangle& e, T* b, int64_t step, int64_t count, const Rule& rule) {
  if (!e.lower) b += (e.order - 1) * step, step = -step;
  for (int64_t s = e.order - 1; s >= 0; --s)
    each_strip<Widths...>(b, count, [&](auto width, T* strip) __attribute__((always_inline)) {
      constexpr int W = width;
      const rows_in_memory<task::multiply, W, T, Triangle> rows{e, strip, step};
      detail::put_row<W>(strip + s * step, rule(rows, s));
    });
}

template<task What, int... Widths, class Triangle, class T, class Rule>
void work_on_rows(const Triangle& e, T* b, int64_t step, int64_t count, const Rule& rule) {
  if constexpr (What == task::solve) solve_rows<Widths...>(e, b, step, count, rule);
  else multiply_rows<Widths...>(e, b, step, count, rule);
}

// Runs body(first row, distance of rows, values of a row) for as many of b's values as the first cache holds. Rows that
// don't lie side by side are brought together in a buffer.
template<int64_t limit, class T, class Body> void by_cachefuls(const panel<T>& b, int64_t order, const Body& body) {
  constexpr int64_t line = per_cache_line<T>, most = in_first_cache / sizeof(T) / limit, pitch = most + line;  // apart in the cache
  if (b.right) {
    const int64_t most = in_first_cache / sizeof(T) / order / line * line;
    for (int64_t j = 0; j < b.free; j += most) body(b.b + j, b.ld, std::min(most, b.free - j));
    return;
  }
  alignas(64) T rows[limit * pitch];
  for (int64_t j = 0, count; j < b.free; j += count) {
    count = std::min(most, b.free - j);
    T* const from = b.columns({j, j + count}).b;
    // The last few columns pass by themselves: as part of whole registers they would hold up those who read them.
    const int64_t whole = count / 4 * 4;
    transpose_tile(whole, order, unchanged<T>{}, from, b.ld, rows, pitch);
    transpose_tile(count - whole, order, unchanged<T>{}, from + whole * b.ld, b.ld, rows + whole, pitch);
    body(rows, pitch, count);
    transpose_tile(order, whole, unchanged<T>{}, rows, pitch, from, b.ld);
    transpose_tile(order, count - whole, unchanged<T>{}, rows + whole, pitch, from + whole * b.ld, b.ld);
  }
}

// The triangle of a call, from its letters.
template<class T>
triangular<T> triangle_of_call(bool left, char uplo, char transa, char diag, int64_t order, const T* a, int64_t lda) {
  const bool upper = same_letter(uplo, 'U'), plain = same_letter(transa, 'N'), as_stored = left == plain;
  return {a, lda, order, as_stored, upper != as_stored, same_letter(diag, 'U'),
      is_complex<T> && !plain && !same_letter(transa, 'T')};
}

}  // namespace qor
