// Triangles of order eight or less that meet as few rows or columns: everything fits into the registers, and every loop
// is written out.
#pragma once
#include "triangular_leaf.h"

namespace qor::blas {

// N rows as the rules of sums see them, W values each: a register or two, or a single value.
template<task What, int W, bool Alone, int N, class T> struct rows_in_registers {
  using number_type = T;
  using value = detail::strip_value<T, W>;
  static constexpr bool alone = Alone;
  const turned_triangle<T>& e;
  value x[N];

  int64_t order() const { return N; }
  bool lower() const { return e.lower; }
  bool unit() const { return e.unit; }
  const value& old(int64_t s) const { return x[s]; }
  value own(int64_t s) const { return e.unit ? x[s] : product(s, s); }
  template<bool Subtracted = What == task::solve> value term(int64_t s, int64_t q) const {
    return Subtracted ? value(-product(s, q)) : product(s, q);
  }
  template<sum_order O = sum_order{}, bool Subtracted = What == task::solve>
  inline QOR_INLINE value add(value sum, int64_t s, range terms, bool backwards = false) const {
    const auto in_order = [&](const auto& place) QOR_INLINE {
      return ordered_sum<O, value>(terms.size(), [&](int64_t q) { return term<Subtracted>(s, place(q)); }, sum);
    };
    return backwards ? in_order([&](int64_t q) { return terms.end - 1 - q; })
                     : in_order([&](int64_t q) { return terms.begin + q; });
  }
  template<sum_order O = sum_order{}> value sum(int64_t s, range terms, bool backwards = false) const {
    return add<O, false>(value{}, s, terms, backwards);
  }

private:
  value product(int64_t s, int64_t q) const {
    if constexpr (is_complex<T> || W > 1) return e.spread(s, q) * x[q];
    else {
      value product = e(s, q) * x[q];
      keep_in_register(product);  // compilers would pair them in memory, and wait for that
      return product;
    }
  }
};

// Rows at b, `step` apart; a value that fills a register may stand anywhere, `next` from the one before.
template<task What, int W, bool Alone, int N, class T, class Rule>
__attribute__((flatten)) void work_on_few_rows(
    const turned_triangle<T>& e, T* b, int64_t step, int64_t next, const Rule& rule) {
  using rows_type = rows_in_registers<What, W, Alone, N, T>;
  using value = typename rows_type::value;
  constexpr bool scattered = is_cdouble<T>;
  rows_type rows{e, {}};
#pragma GCC unroll 8
  for (int s = 0; s < N; ++s) {
    if constexpr (scattered)
      rows.x[s] = value::each([&](int i) { return load<register_of<T>>(b + s * step + i * next); });
    else rows.x[s] = detail::row_at<W>(b + s * step);
  }
#pragma GCC unroll 8
  for (int s = 0; s < N; ++s) {
    value x = rule(rows, s);
    if constexpr (What == task::solve) {
      if (!e.unit) {
        if (by_reciprocal(rule, N, s, Alone)) x = quotient(T{1}, e(s, s)) * x;
        else x = x / divisor<T>(e(s, s));
      }
      rows.x[s] = x;
    }
    if constexpr (!scattered) detail::put_row<W>(b + s * step, x);
    else
#pragma GCC unroll 4
      for (int i = 0; i < W; ++i) store(b + s * step + i * next, x.part[i]);
  }
}

// So many rows and values of B do. Complex quotients of more values on the right side share what they know of the
// divisor.
template<class T> constexpr int most_for_registers(bool right) { return right && is_complex<T> ? 4 : 8; }
template<class T> bool fit_registers(const triangular<T>& e, const panel<T>& b) {
  return std::max(e.order, b.free) <= most_for_registers<T>(b.right);
}

template<task What, class T, class Rule>
void few_by_few(const triangular<T>& triangle, const panel<T>& b, const Rule& rule) {
  constexpr int L = lanes_per_register<T>, wide = What == task::solve ? 4 : std::max(2, L);  // quotients take long
  const turned_triangle<T> e(triangle);
  const int64_t down = b.right ? b.ld : 1, across = b.right ? 1 : b.ld;
  int64_t j = 0;
  const auto strips = [&]<int W, bool Alone = false>(int64_t end) QOR_INLINE {
    const auto run = [&](T* first, int64_t distance, int64_t next) {
      [&]<int... N>(std::integer_sequence<int, N...>) {
        using routine = void(const turned_triangle<T>&, T*, int64_t, int64_t, const Rule&);
        static constexpr routine* by_order[] = {work_on_few_rows<What, W, Alone, N + 1, T, Rule>...};
        if (!e.lower) first += (e.order - 1) * distance, distance = -distance;
        by_order[e.order - 1](e, first, distance, next, rule);
      }(std::make_integer_sequence<int, most_for_registers<T>(group_of<Rule> < 4)>());
    };
    for (; j + W <= end; j += W) {
      T* const from = b.b + j * across;
      if (W == 1 || L == 1 || b.right) {
        run(from, down, across);
        continue;
      }
      alignas(16) T rows[8 * W];
      transpose_tile(W, e.order, unchanged<T>{}, from, across, rows, W);
      run(rows, W, 1);
      transpose_tile(e.order, W, unchanged<T>{}, rows, W, from, across);
    }
  };
  constexpr int group = group_of<Rule>;
  const int64_t grouped = b.free / group * group;
  strips.template operator()<wide>(grouped);
  if constexpr (wide > 2 && group <= 2) strips.template operator()<2>(grouped);
  if constexpr (L == 2 && group > 2) strips.template operator()<2, true>(b.free);
  strips.template operator()<1, (group > 1)>(b.free);
}

}  // namespace qor::blas
