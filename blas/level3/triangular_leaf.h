// The small triangles at the end of the walk, and the rows of B that they meet. Lanes run along B's free direction, so
// that each value adds up by itself, as a rule of triangular_sums.h says.
#pragma once
#include "numeric/caches.h"
#include "trans/tile.h"
#include "triangular_sums.h"

namespace qor::blas {

using namespace trans;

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

// alpha E in one piece, where it meets so many values of B that they would wait for its columns.
template<class T, int64_t limit> struct copied_triangle {
  alignas(64) T at[limit * limit];
  triangular<T> e;
  explicit copied_triangle(const triangular<T>& from, const T& alpha = T{1}) : e(from) {
    const int64_t n = e.order;
    const bool upper = e.lower != e.as_stored, scales = !is_one(alpha);
    e.a = at, e.ld = n, e.unit = from.unit && !scales;
    for (int64_t j = 0; j < n; ++j) {
      const T* const column = from.a + j * from.ld;
      for (int64_t i = upper ? 0 : j + from.unit, end = upper ? j + !from.unit : n; i < end; ++i) {
        T x = column[i];
        if (scales) x = from.conjugates ? conj(alpha * conj(x)) : alpha * x;
        at[i + j * n] = x;
        asm("");  // columns are too short for what a vector loop has to prepare
      }
      if (from.unit && scales) at[j * (n + 1)] = from.conjugates ? conj(alpha) : alpha;
    }
  }
};

// W neighbouring values of a row: some registers of them, or a single one.
namespace detail {
template<class T, int W> constexpr bool in_registers = W >= lanes_per_register<T>;
// Two or three floats, or one complex value, which is quicker than its two parts by themselves.
template<class T, int W>
constexpr bool partly_filled = !in_registers<T, W> && std::is_same_v<real_of<T>, float> && W * sizeof(T) > 4;
template<class T, int W>
using strip_value =
    std::conditional_t<in_registers<T, W> || partly_filled<T, W>, neighbours<T, std::max(W, lanes_per_register<T>)>, T>;
template<int W, class T> inline strip_value<T, W> row_at(const T* x) {
  if constexpr (partly_filled<T, W>) return {load_up_to(x, W)};
  else if constexpr (in_registers<T, W>) return neighbours<T, W>::load_from(x);
  else return *x;
}
template<int W, class T> inline void put_row(T* x, const strip_value<T, W>& v) {
  if constexpr (partly_filled<T, W>) {
    store_first<std::min(W, 2)>(x, v.part[0]);
    if constexpr (W == 3) x[2] = v.part[0][2];
  } else if constexpr (in_registers<T, W>) v.store_to(x);
  else *x = v;
}
}  // namespace detail

// W neighbouring values of each row. `Alone`: left over of groups. `Early`: the last register begins early enough to be
// whole, and shares values with the one before.
template<int W, bool Alone = false, bool Early = false> struct strip_width {
  static constexpr int width = W;
  static constexpr bool alone = Alone, early = Early;
};

// Rows as the rules of sums see them, `step` apart.
template<task What, class Width, class T, class Triangle> struct rows_in_memory {
  static constexpr int W = Width::width, L = lanes_per_register<T>;
  static constexpr bool alone = Width::alone, solves = What == task::solve;
  using number_type = T;
  using value = detail::strip_value<T, W>;
  const Triangle& e;
  T* const b;
  const int64_t step, shared = 0;  // so many values, if the last register is early

  int64_t order() const { return e.order; }
  bool lower() const { return e.lower; }
  bool unit() const { return e.unit; }
  value old(int64_t s) const {
    const T* const row = b + s * step;
    if constexpr (Width::early) return value::each([&](int i) { return load<register_of<T>>(part(row, i)); });
    else return detail::row_at<W>(row);
  }
  void put(int64_t s, const value& x) const {
    T* const row = b + s * step;
    if constexpr (!Width::early) return detail::put_row<W>(row, x);
    else
#pragma GCC unroll 8
      for (int i = 0; i < value::registers; ++i) store(part(row, i), x.part[i]);
  }
  value own(int64_t s) const { return e.unit ? old(s) : value(e(s, s) * old(s)); }
  auto number(int64_t s, int64_t q) const { return e.spread(s, q); }
  auto term(int64_t s, int64_t q) const { return product<solves>(s, q); }
  template<sum_order O = sum_order{}>
  inline QOR_INLINE value add(value sum, int64_t s, range terms, bool backwards = false) const {
    return add_products<O, solves>(sum, s, terms, backwards);
  }
  template<sum_order O = sum_order{}>
  inline QOR_INLINE value sum(int64_t s, range terms, bool backwards = false) const {
    return add_products<O, false>(value{}, s, terms, backwards);
  }

private:
  template<class Row> Row part(Row row, int i) const { return row + i * L - (i + 1 == value::registers ? shared : 0); }
  template<bool Subtracted> auto product(int64_t s, int64_t q) const {
    if constexpr (Width::early) {
      const value x = e.spread(s, q) * old(q);
      return Subtracted ? -x : x;
    } else if constexpr (W >= L) return multiple<T, Subtracted>{e.spread(s, q), b + q * step};
    else {
      value x;
      if constexpr (detail::partly_filled<T, W>) x = e.spread(s, q) * old(q);
      else x = e(s, q) * old(q);
      return Subtracted ? value(-x) : x;
    }
  }
  template<sum_order O, bool Subtracted>
  inline QOR_INLINE value add_products(value sum, int64_t s, range terms, bool backwards) const {
    const int64_t n = terms.size(), first = backwards ? terms.end - 1 : terms.begin, way = backwards ? -1 : 1;
    const auto term = [&](int64_t q) { return product<Subtracted>(s, first + way * q); };
    if constexpr (O.lanes * O.registers > 1) return ordered_sum<O, value>(n, term, sum);
#pragma GCC unroll 2
    for (int64_t q = 0; q < n; ++q) sum = sum + term(q);  // or the compiler keeps sums of many registers in memory
    return sum;
  }
};

// body(strip_width, strip) for some neighbouring values at a time: as many as fill so many registers, then half of them
// and so on, if that is a power of two.
template<int Registers, int Group, class T, class Body>
inline QOR_INLINE void each_strip(T* b, int64_t count, const Body& body) {
  constexpr int L = lanes_per_register<T>, halved = Registers & (Registers - 1) ? 0 : Registers;
  T *const stop = b + count / Group * Group, *const end = b + count;
  const auto strips = [&]<int W, bool Alone = false>(const T* end) QOR_INLINE {
    for (; b + W <= end; b += W) body(strip_width<W, Alone>(), b);
  };
  strips.template operator()<Registers * L>(stop);
  if constexpr (halved > 4) strips.template operator()<4 * L>(stop);
  if constexpr (halved > 2 && 2 * L >= Group) strips.template operator()<2 * L>(stop);
  if constexpr (halved > 1 && L >= Group) strips.template operator()<L>(stop);
  if constexpr (L > 2) strips.template operator()<3, (Group > 1)>(end);
  if constexpr (Group == 1 && L > 2) strips.template operator()<2>(stop);
  if constexpr (Group > 2 && L > 1) strips.template operator()<2, true>(end);
  if constexpr (Group > 1 || L > 1) strips.template operator()<1, (Group > 1)>(end);
}

// E X = B or B := E B, for `count` values of each row. All strips take a row before the next one: none waits for its
// own last unknown.
template<task What, int Registers, bool Early = false, class Triangle, class T, class Rule>
__attribute__((flatten)) void work_on_strips(const Triangle& e, T* b, int64_t step, int64_t count, const Rule& rule) {
  constexpr int width = Registers * lanes_per_register<T>;
  constexpr bool solves = What == task::solve;
  if (!e.lower) b += (e.order - 1) * step, step = -step;
  for (int64_t i = 0; i < e.order; ++i) {
    const int64_t s = solves ? i : e.order - 1 - i;
    const T own = solves && !e.unit ? e(s, s) : T{1},
            inverse = !is_complex<T> && by_reciprocal(rule, e.order, s, false) ? quotient(T{1}, own) : T{1};
    const divisor<T> by(own);
    const auto work = [&]<class Width>(Width, T* strip) {
      const rows_in_memory<What, Width, T, Triangle> rows{e, strip, step, Early ? width - count : 0};
      const typename decltype(rows)::value x = rule(rows, s);
      if (!solves || e.unit) rows.put(s, x);
      else rows.put(s, by_reciprocal(rule, e.order, s, Width::alone) ? inverse * x : x / by);
    };
    if constexpr (Early) work(strip_width<width, false, true>(), b);
    else each_strip<Registers, group_of<Rule>>(b, count, work);
  }
}
template<task What, class Triangle, class T, class Rule>
void work_on_rows(const Triangle& e, T* b, int64_t step, int64_t count, const Rule& rule) {
  constexpr int L = lanes_per_register<T>, group = group_of<Rule>, most = is_complex<T> ? 4 : registers_of<Rule>;
  constexpr bool early = group == 1 && L > 1;
  const int64_t registers = early ? (count + L - 1) / L : std::max<int64_t>(count / group * group / L, 1);
  if (registers > most || (early && registers == 1)) return work_on_strips<What, most>(e, b, step, count, rule);
  [&]<int... R>(std::integer_sequence<int, R...>) {
    ((registers == R + 1 ? work_on_strips<What, R + 1, early>(e, b, step, count, rule) : void()), ...);
  }(std::make_integer_sequence<int, most>());
}

// Runs body on some of b's values after the other, rows lying side by side in the first cache: those of columns are
// brought together in a buffer.
template<int64_t limit, class T, class Body> void by_cachefuls(const panel<T>& b, int64_t order, const Body& body) {
  constexpr int64_t line = per_cache_line<T>, cached = in_first_cache / sizeof(T);
  const bool crowded = !b.right && b.ld * sizeof(T) % 512 == 0;  // b's columns share few places of the cache
  const int lines = int(cached / line) / int(order);  // a long division costs a small triangle 5 % more
  const int64_t most = (crowded ? std::min(lines, 4) : lines) * line;
  if (b.right) {
    for (int64_t j = 0; j < b.free; j += most) body(b.columns({j, std::min(b.free, j + most)}));
    return;
  }
  const int64_t pitch = odd_lines<T>(most + line);  // apart in the cache, too
  alignas(64) T rows[cached + limit * line];
  for (int64_t j = 0; j < b.free; j += most) {
    const panel<T> now = b.columns({j, std::min(b.free, j + most)});
    // The last few columns pass by themselves: as part of whole registers they would hold up those who read them.
    const int64_t whole = now.free / 4 * 4, rest = now.free - whole;
    T* const last = now.columns({whole, now.free}).b;
    transpose_tile(whole, order, unchanged<T>{}, now.b, b.ld, rows, pitch);
    transpose_tile(rest, order, unchanged<T>{}, last, b.ld, rows + whole, pitch);
    body(panel<T>{rows, pitch, now.free, true});
    transpose_tile(order, whole, unchanged<T>{}, rows, pitch, now.b, b.ld);
    transpose_tile(order, rest, unchanged<T>{}, rows + whole, pitch, last, b.ld);
  }
}

// The triangle of a call, from its letters.
template<class T>
triangular<T> triangle_of_call(bool left, char uplo, char transa, char diag, int64_t order, const T* a, int64_t lda) {
  const bool upper = same_letter(uplo, 'U'), plain = same_letter(transa, 'N'), as_stored = left == plain;
  return {a, lda, order, as_stored, upper != as_stored, same_letter(diag, 'U'),
      is_complex<T> && !plain && !same_letter(transa, 'T')};
}

}  // namespace qor::blas
