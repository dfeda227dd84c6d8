// Small triangles on the left side, in single and complex precisions. Rows go in pairs; what a pair gives to the others
// is either added to them at once (op(A) = A), or each row collects its own sum (op(A) transposed). Columns of B go in
// groups of four or more, and the last few one by one: those add up in an order of their own.
#pragma once
#include "triangular_leaf.h"

namespace qor {

// W columns of B, a row of them each `step` values, and E beside them. Calls for s = 0, 2, ... take a pair of rows each,
// in the order in which they can be finished; the last one may be a single row.
template<int W, class T> struct column_leaf {
  using E = detail::strip_value<T, W>;
  using two = abreast<E, 2>;
  static constexpr bool alone = W == 1, single = std::is_same_v<T, float>, wide = std::is_same_v<T, cdouble>;
  const leaf_triangle<T, 16>& e;
  T* const b;
  const int64_t step, m = e.order;

  E row(int64_t i) const { return detail::row_at<W>(b + i * step); }
  void put(int64_t i, const E& x) const { detail::put_row<W>(b + i * step, x); }
  E times_diagonal(int64_t i, const E& x) const { return e.unit ? x : E(e(i, i) * x); }
  E solved(int64_t i, const E& x) const {
    const E y = e.unit ? x : E(quotient(x, e(i, i)));
    put(i, y);
    return y;
  }

  // start + sign E(i, k) B(k), summed over n neighbouring k.
  template<int sign, sum_order O> E sum(int64_t i, int64_t first, int64_t n, const E& start) const {
    return ordered_sum<O, E>(n, [&](int64_t q) { return sign < 0 ? E(-(e(i, first + q) * row(first + q))) : E(e(i, first + q) * row(first + q)); }, start);
  }
  // The same for two rows; at once, when their sums fit into the registers.
  template<int sign, sum_order I, sum_order J = I> two sums(int64_t i, int64_t j, int64_t first, int64_t n, const E& start_i, const E& start_j) const {
    if constexpr (W != 4) return {{sum<sign, I>(i, first, n, start_i), sum<sign, J>(j, first, n, start_j)}};
    else return ordered_sum<I, two>(n, [&](int64_t q) {
      const E x = row(first + q), p = e(i, first + q) * x, r = e(j, first + q) * x;
      return sign < 0 ? two{{-p, -r}} : two{{p, r}};
    }, two{{start_i, start_j}});
  }

  // New unknowns are taken from all rows that follow.
  void solve_by_updates(int64_t s) const {
    constexpr int together = alone || wide ? 0 : lanes_per_register<T>;       // rows of a unit upper triangle that take the second term first
    const int64_t first = e.lower ? s : m - 1 - s, second = e.lower ? s + 1 : first - 1;
    const E x = solved(first, row(first));
    if (s + 1 == m) return;
    const E y = solved(second, row(second) - e(second, first) * x);
    int64_t i = e.lower ? s + 2 : 0;
    const int64_t end = e.lower ? m : second;
    if constexpr (together > 0)
      if (!e.lower && e.unit)
        for (const int64_t turned = end / together * together; i < turned; ++i) put(i, (row(i) - e(i, second) * y) - e(i, first) * x);
    for (; i < end; ++i) put(i, (row(i) - e(i, first) * x) - e(i, second) * y);
  }

  // New unknowns collect what those before them give; a single last row by rounds of its own.
  template<sum_order Pairs, sum_order Last> void solve_by_sums(int64_t s) const {
    const int64_t first = e.lower ? s : m - 1 - s, second = e.lower ? s + 1 : first - 1, known = e.lower ? 0 : m - s;
    if (s + 1 == m) {
      solved(first, sum<-1, Last>(first, known, s, row(first)));
      return;
    }
    const two left = sums<-1, Pairs>(first, second, known, s, row(first), row(second));
    const E x = solved(first, left.each[0]);
    solved(second, left.each[1] - e(second, first) * x);
  }

  // Old values are added to the rows that come before them in the order of the work.
  void multiply_by_updates(int64_t s) const {
    if (s + 1 == m) {
      const int64_t k = e.lower ? 0 : m - 1;
      const E x = row(k);
      for (int64_t i = e.lower; i < m - !e.lower; ++i) put(i, row(i) + e(i, k) * x);
      return put(k, times_diagonal(k, x));
    }
    const int64_t low = e.lower ? m - 2 - s : s, high = low + 1, begin = e.lower ? high + 1 : 0, end = e.lower ? m : low;
    const E x = row(low), y = row(high);
    // From `joined` on the two terms are added to each other first.
    const int64_t joined = alone || !(single || (wide && e.lower)) ? end : single ? begin + (end - begin) / 4 * 4 : begin;
    int64_t i = begin;
    if (alone ? e.lower : e.unit)
      for (; i < joined; ++i) put(i, (row(i) + e(i, high) * y) + e(i, low) * x);
    else
      for (; i < joined; ++i) put(i, (row(i) + e(i, low) * x) + e(i, high) * y);
    for (; i < end; ++i) put(i, row(i) + (e(i, low) * x + e(i, high) * y));
    if (e.lower) put(high, times_diagonal(high, y) + e(high, low) * x), put(low, times_diagonal(low, x));
    else put(low, times_diagonal(low, x) + e(low, high) * y), put(high, times_diagonal(high, y));
  }

  // A pair's sums run over old values of other rows; the terms of its own rows come before or after them.
  template<sum_order Low, sum_order High = Low> void multiply_by_sums(int64_t s) const {
    if (s + 1 == m) {
      const int64_t k = e.lower ? 0 : m - 1;
      if (!e.unit) put(k, single && !alone && e.lower ? e(k, k) * row(k) + E{} : E(e(k, k) * row(k)));
      return;
    }
    const int64_t low = e.lower ? m - 2 - s : s, high = low + 1, first = e.lower ? 0 : high + 1, n = e.lower ? low : m - 1 - high;
    const E x = row(low), y = row(high);
    const E nothing = wide ? -E{} : E{};                      // a product of -0 stays one in the widest precision only
    const bool diagonal_last = e.lower && !e.unit;
    two total = sums<1, Low, High>(low, high, first, n,
        diagonal_last ? nothing : e.lower ? x : times_diagonal(low, x) + e(low, high) * y, diagonal_last ? nothing : times_diagonal(high, y));
    if (e.lower) total.each[1] = total.each[1] + e(high, low) * x;
    if (diagonal_last) total.each[0] = total.each[0] + e(low, low) * x, total.each[1] = total.each[1] + e(high, high) * y;
    put(low, total.each[0]), put(high, total.each[1]);
  }
};

// Runs body(leaf, s) over all pairs of rows and all columns of b. Columns in groups are brought together, and a pair of
// rows is done for some groups before the next one, so that they don't wait for each other.
template<int Group, class T, class Body> void by_columns(const leaf_triangle<T, 16>& e, const panel<T>& b, const Body& body) {
  constexpr int64_t width = 32;
  alignas(64) T rows[16 * width];
  int64_t j = 0;
  while (j + 4 <= b.free) {
    const int64_t columns = std::min(width, (b.free - j) / 4 * 4), grouped = columns / Group * Group;
    T* const from = b.b + j * b.ld;
    transpose_tile(columns, e.order, unchanged<T>{}, from, b.ld, rows, width);
    for (int64_t s = 0; s < e.order; s += 2) {
      for (int64_t c = 0; c < grouped; c += Group) body(column_leaf<Group, T>{e, rows + c, width}, s);
      if constexpr (Group > 4)
        for (int64_t c = grouped; c < columns; c += 4) body(column_leaf<4, T>{e, rows + c, width}, s);
    }
    transpose_tile(e.order, columns, unchanged<T>{}, rows, width, from, b.ld);
    j += columns;
  }
  for (; j < b.free; ++j)
    for (int64_t s = 0; s < e.order; s += 2) body(column_leaf<1, T>{e, b.b + j * b.ld, 1}, s);
}

}  // namespace qor
