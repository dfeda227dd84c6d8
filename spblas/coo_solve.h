// Triangular and diagonal solves with matrices in coordinates, in place, for a vector or a block of dense columns.
// Entries come in any order. Of several on one diagonal place a triangle takes the last; a diagonal matrix divides by
// each.
#pragma once
#include "coo_product.h"
#include "summation_order.h"

namespace qor::spblas {

// One triangle of a matrix, sorted by rows when there is memory for it, and looked up anew for each row when not.
template<kernel K, class Int> class coo_triangle {
  using T = value_of<K>;
  static constexpr bool lower = K.triangle == half::lower;

public:
  coo_triangle(const coo_matrix<T, Int>& a, int64_t m)
      : a(a),
        m(m),
        begin(take_work<Int>(m + 3)),
        diagonal(K.unit ? nullptr : take_work<T>(m)),
        positions(take_work<Int>(a.size)),
        sorted(begin && (diagonal || K.unit) && positions) {
    if (sorted) sort();
  }

  // Rows whose solution others need come first.
  template<class Solve> void each_row(const Solve& solve) const {
    for (int64_t i = 0; i < m; ++i) solve(lower ? i : m - 1 - i);
  }

  // A row without a diagonal is solved as if it held a one.
  template<sum_order O, class Y> QOR_INLINE void solve_row(int64_t r, const Y& y) const {
    using E = typename Y::value;
    E sum{};
    T d{1};
    if (sorted) {
      const Int* const p = &positions[begin[r]];
      sum = ordered_sum<O, E>(begin[r + 1] - begin[r], [&](int64_t k) { return value(p[k]) * y(column(p[k])); });
      if (!K.unit) d = diagonal[r];
    } else
      for (int64_t p = 0; p < a.size; ++p) {
        if (row(p) != r) continue;
        if (inside(p)) sum = sum + value(p) * y(column(p));
        else if (column(p) == r) d = value(p);
      }
    if constexpr (K.unit) y.put(r, y(r) - sum);
    else y.put(r, divided(y(r) - sum, d));
  }

private:
  int64_t row(int64_t p) const { return int64_t(a.rows[p]) - K.base; }
  int64_t column(int64_t p) const { return int64_t(a.columns[p]) - K.base; }
  T value(int64_t p) const { return conj_if<K.conjugated>(a.values[p]); }
  bool inside(int64_t p) const {              // the triangle, and the matrix: negative numbers count as large ones
    const uint64_t r = row(p), c = column(p), order = m;
    return lower ? (c < r) & (r < order) : (r < c) & (c < order);
  }

  // Entries come in any order, which no processor predicts: those outside the triangle count as a last row, m, so that
  // nothing branches. Inlined, the choice becomes a branch again.
  __attribute__((noinline)) void sort() {
    std::fill_n(begin.get(), m + 3, Int{});
    const auto row_inside = [&](int64_t p) { return inside(p) ? row(p) : m; };
    for (int64_t p = 0; p < a.size; ++p) ++begin[row_inside(p) + 2];
    for (int64_t r = 2; r <= m + 1; ++r) begin[r] += begin[r - 1];
    for (int64_t i = 0; i < a.size; ++i) {  // upper rows are added up from their last entry back
      const int64_t p = lower ? i : a.size - 1 - i;
      positions[begin[row_inside(p) + 1]++] = Int(p);  // what counts up ends as the beginning of the next row
    }
    if constexpr (K.unit) return;
    std::fill_n(diagonal.get(), m, T{1});
    const int64_t others = begin[m];
    for (int64_t i = others; i < a.size; ++i) {
      const int64_t p = positions[lower ? i : others + a.size - 1 - i], r = row(p);
      if (column(p) == r && 0 <= r && r < m) diagonal[r] = value(p);
    }
  }

  const coo_matrix<T, Int> a;
  const int64_t m;
  const work_array<Int> begin;  // of each row among them
  const work_array<T> diagonal;
  const work_array<Int> positions;  // of the triangle's entries, row after row, then the others
  const bool sorted;
};

// A vector is the only column of its block. Diagonal solves get no order m.
template<kernel K, step Sum, class Int>
void coo_solve(
    int64_t first, int64_t last, const Int* m, const coo_matrix<value_of<K>, Int>& a, value_of<K>* c, int64_t ldc) {
  using T = value_of<K>;
  constexpr bool dense = Sum == step::coordinate_dense_solve, by_rows = dense && K.row_major;
  constexpr sum_order O = order_of(K, Sum);
  const auto columns = [&](const auto& body) {
    by_strips<T, dense ? column_registers(O) : 0, K.kind == kind::diagonal ? 2 : 16>(
        last, [&](auto width, int64_t j) { body(dense_view<T, width, by_rows>{c + j * (by_rows ? 1 : ldc), ldc}); },
        first - 1);
  };
  if constexpr (K.kind == kind::diagonal) {
    for (int64_t p = 0; p < a.size; ++p)
      if (a.rows[p] == a.columns[p])
        columns([&](const auto& y) {
          y.put(a.rows[p] - K.base, divided_abreast(y(a.rows[p] - K.base), conj_if<K.conjugated>(a.values[p])));
        });
  } else if (*m > 0 && a.size > 0) {
    const coo_triangle<K, Int> triangle(a, *m);
    const auto solve = [&](int64_t r, const auto& y) { triangle.template solve_row<O>(r, y); };
    if constexpr (by_rows) triangle.each_row([&](int64_t r) { columns([&](const auto& y) { solve(r, y); }); });
    else columns([&](const auto& y) { triangle.each_row([&](int64_t r) { solve(r, y); }); });
  }
}

}  // namespace qor::spblas
