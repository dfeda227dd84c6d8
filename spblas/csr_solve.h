// Triangular and diagonal solves with CSR matrices, in place, for a vector or a block of dense columns. Rows hold their
// columns in ascending order; a row's diagonal is where the search for it stops.
#pragma once
#include "column_search.h"
#include "dense_view.h"
#include "summation_order.h"
#include "numeric/work_array.h"
#include "trans/tile.h"

namespace qor::spblas {

using trans::transpose_tile, trans::unchanged;

// Many: n columns side by side, of which each strip of registers does a whole row; otherwise one vector.
template<kernel K, class Int, sum_order O, bool Many> struct csr_solve {
  using T = value_of<K>;
  using row = typename csr_matrix<T, Int>::row;

  csr_matrix<T, Int> a;
  T* y;  // counts rows as the stored columns do
  int64_t ld, n;
  int64_t base;  // the first row's number
  bool apart = false;  // a lone column that belongs side by side with others

  static T value(T v) { return conj_if<K.conjugated>(v); }
  template<int Registers, class Body> void strips(const Body& body) const {
    if constexpr (Many)
      by_strips<T, Registers>(
          n, [&](auto width, int64_t j) QOR_INLINE { body(dense_view<T, width, true>{y + j, ld}); });
    else {
      constexpr bool in_registers = is_complex<T> && K.transposed;
      body(dense_view<T, 1, false, in_registers>{y, 1});
    }
  }

  // The diagonal is the first entry at or right of it, seen from the left, or the last one at or left of it. A row
  // without one is solved as if it held a one.
  struct found {
    int64_t at;
    T diagonal;
    bool on_diagonal;
  };
  template<bool FromRight = false> found find(const row& row, int64_t r) const {
    const int64_t p = search<FromRight>(row.columns, row.size, r);
    const bool inside = p >= 0 && p < row.size;
    return {p, inside ? value(row.values[p]) : T{1}, inside && row.columns[p] == r};
  }

  void diagonal(int64_t m, const T& alpha) const {
    const auto rows = a.rows();
    for (int64_t r = base; r < m + base; ++r) {
      const T factor = divided(alpha, find(rows(r - base), r).diagonal);
      strips<4>([&](const auto& y) { y.put(r, factor * y(r)); });
    }
  }
  // The same for columns that are stored one after another: each meets the factors of some rows at a time.
  void diagonal_by_columns(int64_t m, const T& alpha) const {
    if (m <= 0 || n <= 0) return;
    constexpr int64_t at_once = 64;
    T factors[at_once];
    const auto rows = a.rows();
    for (int64_t r = base; r < m + base; r += at_once) {
      const int64_t count = std::min(at_once, m + base - r);
      for (int64_t i = 0; i < count; ++i) factors[i] = divided(alpha, find(rows(r - base + i), r + i).diagonal);
      for (int64_t j = 0; j < n; ++j) {
        T* const column = y + j * ld + r;
        for (int64_t i = 0; i < count; ++i) column[i] = factors[i] * column[i];
      }
    }
  }

  // A real row waits for the one solved last, which needn't come back from memory. Long rows have other work meanwhile,
  // and so have complex quotients.
  static constexpr bool remembers = !Many && !is_complex<T>;
  static constexpr int64_t long_row = 32;

  // A row, less what its entries from .. to-1 make of solved ones. One vector divides; many columns multiply by a
  // reciprocal.
  template<sum_order Order, int Registers>
  void solve_row(const row& row, int64_t r, int64_t from, int64_t to, const T& diagonal) const {
    const T factor = Many && !K.unit ? divided(T{1}, diagonal) : diagonal;
    strips<Registers>([&](const auto& y) {
      using E = typename std::decay_t<decltype(y)>::value;
      const auto term = [&](int64_t k) { return value(row.values[from + k]) * y(row.columns[from + k]); };
      const E rest = y(r) - ordered_sum<Order, E>(to - from, term, E{});
      if constexpr (K.unit) y.put(r, rest);
      else if constexpr (Many) y.put(r, factor * rest);
      else y.put(r, divided(rest, factor));
    });
  }
  void lower(int64_t m) const {
    const auto rows = a.rows();
    [[maybe_unused]] T newest{};
    for (int64_t r = base; r < m + base; ++r) {
      const auto row = rows(r - base);
      if constexpr (Many) {
        const found f = find(row, r);
        solve_row<sum_order{}, 4>(row, r, 0, f.at, f.diagonal);
      } else {  // the search adds up what it passes
        T sum{};
        int64_t p = 0;
        const auto add_while = [&](auto inside) {
          const int64_t before = remembers && row.size < long_row ? r - 1 : r;
          for (; inside() && row.columns[p] < before; ++p) sum = sum + value(row.values[p]) * y[row.columns[p]];
          if constexpr (remembers) {
            if (!inside() || row.columns[p] != r - 1) return;
            sum = sum + row.values[p++] * newest;
            for (; inside() && row.columns[p] < r; ++p) sum = sum + row.values[p] * y[row.columns[p]];
          }
        };
        if (row.size > 0 && row.columns[row.size - 1] >= r)
          add_while([] { return true; });  // it stops there at the latest
        else add_while([&] { return p < row.size; });
        const T rest = y[r] - sum;
        y[r] = newest = K.unit || p >= row.size ? rest : divided(rest, value(row.values[p]));
      }
    }
  }
  void upper(int64_t m) const {
    const auto rows = a.rows();
    [[maybe_unused]] T newest{};
    for (int64_t r = m - 1 + base; r >= base; --r) {
      const auto row = rows(r - base);
      const found f = find(row, r);
      int64_t p = K.unit && !f.on_diagonal ? f.at : f.at + 1;
      if constexpr (remembers) {
        if (row.size - p < O.block) {  // too short for partial sums
          T sum{};
          if (p < row.size && row.columns[p] == r + 1) sum = sum + row.values[p++] * newest;
          for (; p < row.size; ++p) sum = sum + row.values[p] * y[row.columns[p]];
          newest = y[r] - sum;
          y[r] = newest = K.unit ? newest : divided(newest, f.diagonal);
          continue;
        }
      }
      // Rows too short for partial sums leave their registers to more columns.
      constexpr int64_t shortest_sum = O.rest == leftover::one_by_one ? O.block : O.lanes;
      if (Many && column_registers(O) < 4 && row.size - p < shortest_sum)
        solve_row<sum_order{}, 4>(row, r, p, row.size, f.diagonal);
      else solve_row<O, column_registers(O)>(row, r, p, row.size, f.diagonal);
      if constexpr (remembers) newest = y[r];
    }
  }

  // The same for real rows of many lengths. Those that have up to three terms take no branch that could be predicted
  // wrongly: they read entries behind a row, as long as others follow.
  void upper_irregular(int64_t m) const {
    constexpr int most = 3, wide = 16;
    const auto rows = a.rows();
    const Int* const end = a.columns + (int64_t(a.end[m - 1]) - a.begin[0]);
    const T one{1};
    for (int64_t r = m - 1 + base; r >= base; --r) {
      const auto row = rows(r - base);
      if (const int stop = end - row.columns > wide + most ? first_of_sixteen(row.columns, r) : wide; stop < wide) {
        const int64_t n = std::max<int64_t>(row.size, 0), at = std::min<int64_t>(n, stop);
        const bool inside = at < n;
        const int64_t from = !K.unit || (inside && row.columns[at] == r) ? at + 1 : at;
        if (n - from <= most) {
          T totals[most + 1] = {};
          for (int i = 0; i < most; ++i) totals[i + 1] = totals[i] + row.values[from + i] * y[row.columns[from + i]];
          const T rest = y[r] - totals[std::max<int64_t>(n - from, 0)];
          y[r] = K.unit ? rest : divided(rest, *(inside ? row.values + at : &one));
          continue;
        }
      }
      int64_t p = search(row.columns, row.size, r);
      const T diagonal = p < row.size ? row.values[p] : one;
      if (!K.unit || (p < row.size && row.columns[p] == r)) ++p;
      T sum{};
      if (row.size - p < O.block)
        for (; p < row.size; ++p) sum = sum + row.values[p] * y[row.columns[p]];
      else sum = ordered_sum<O, T>(row.size - p, [&](int64_t k) { return row.values[p + k] * y[row.columns[p + k]]; });
      y[r] = K.unit ? y[r] - sum : divided(y[r] - sum, diagonal);
    }
  }

  // The transpose: a solved row takes its part out of those still to come, beginning beside the diagonal: that shows
  // where a column comes twice.
  template<bool FromRight> void reach(const row& row, int64_t r, const found& f, int64_t from, int64_t to) const {
    strips<4>([&](const auto& y) {
      auto x = y(r);
      if constexpr (!K.unit) y.put(r, x = divided_abreast(x, f.diagonal, apart));
      // Products with -x that are added may leave another sign on a zero than those with x that are subtracted.
      constexpr bool subtracts = !K.is_complex() || (K.type == 'c' && (K.wide || Many));
      const auto taken = subtracts ? x : -x;
      constexpr int64_t step = FromRight ? -1 : 1;
      for (int64_t k = FromRight ? to - 1 : from; from <= k && k < to; k += step) {
        const auto term = value(row.values[k]) * taken;
        if constexpr (subtracts) y.put(row.columns[k], y(row.columns[k]) - term);
        else y.put(row.columns[k], y(row.columns[k]) + term);
      }
    });
  }
  void lower_transposed(int64_t m) const {
    const auto rows = a.rows();
    [[maybe_unused]] const bool from_left = std::is_same_v<T, float> && K.unit && base == 0;  // one kernel of its own
    [[maybe_unused]] T newest{};
    [[maybe_unused]] bool known = false;
    for (int64_t r = m - 1 + base; r >= base; --r) {
      const auto row = rows(r - base);
      const found f = find<true>(row, r);
      const int64_t to = K.unit && !f.on_diagonal ? f.at + 1 : f.at;
      if constexpr (remembers) {
        T x = known ? newest : y[r];
        if constexpr (!K.unit) y[r] = x = divided(x, f.diagonal);
        const auto apply = [&](int64_t k) { return y[row.columns[k]] = y[row.columns[k]] - row.values[k] * x; };
        known = (from_left ? to > 0 : to == 1) && row.columns[to - 1] == r - 1;  // is what comes last
        if (from_left)
          for (int64_t k = 0; k < to; ++k) newest = apply(k);
        else
          for (int64_t k = to - 1; k >= 0; --k) newest = apply(k);
      } else reach<true>(row, r, f, 0, to);
    }
  }
  void upper_transposed(int64_t m) const {
    const auto rows = a.rows();
    for (int64_t r = base; r < m + base; ++r) {
      const auto row = rows(r - base);
      const found f = find(row, r);
      reach<false>(row, r, f, K.unit && !f.on_diagonal ? f.at : f.at + 1, row.size);
    }
  }

  __attribute__((noinline)) void run(int64_t m, const T& alpha) const {
    if (m <= 0 || n <= 0) return;  // there may be no arrays
    if constexpr (K.kind == kind::diagonal) diagonal(m, alpha);
    else if constexpr (K.transposed) K.triangle == half::lower ? lower_transposed(m) : upper_transposed(m);
    else if constexpr (K.triangle == half::lower) lower(m);
    else {
      if constexpr (remembers)
        if (a.unpredictable(0, m)) return upper_irregular(m);
      upper(m);
    }
  }
};

// Kernels of both bases and layouts share a body: only upper triangles may add in orders of their own.
template<kernel K, class Int, bool Many>
using csr_solve_of = csr_solve<for_any_base(K), Int,
    K.triangle == half::upper && !K.transposed ? order_of(K, Many ? step::dense_solve : step::solve) : sum_order{},
    Many>;

template<kernel K, class Int>
void csr_solve_vector(int64_t m, value_of<K> alpha, const csr_matrix<value_of<K>, Int>& a, value_of<K>* y) {
  csr_solve_of<K, Int, false>{a, y - K.base, 1, 1, K.base}.run(m, alpha);
}

// m rows of n dense columns, turned to stand side by side, and back: compiled once for all kernels.
constexpr int64_t turned_together = 32;
template<class T>
__attribute__((noinline)) void turn_to_rows(T* rows, const T* columns, int64_t ld, int64_t m, int64_t n) {
  for (int64_t r = 0; r < m; r += turned_together)
    transpose_tile(n, std::min(turned_together, m - r), unchanged<T>{}, columns + r, ld, rows + r * n, n);
}
template<class T>
__attribute__((noinline)) void turn_to_columns(T* columns, int64_t ld, const T* rows, int64_t m, int64_t n) {
  for (int64_t r = 0; r < m; r += turned_together)
    transpose_tile(std::min(turned_together, m - r), n, unchanged<T>{}, rows + r * n, n, columns + r, ld);
}

// The caller may read stored columns as if they were shifted. Column-major operands are solved as copies that stand
// side by side, some columns at a time.
template<kernel K, class Int>
void csr_solve_dense(int64_t first, int64_t last, int64_t m, value_of<K> alpha, const csr_matrix<value_of<K>, Int>& a,
    value_of<K>* c, int64_t ldc, int64_t column_shift) {
  using T = value_of<K>;
  const int64_t base = K.base == 0 ? column_shift : 1 - column_shift;
  const auto solve = [&](T* y, int64_t ld, int64_t n, bool apart = false) {
    csr_solve_of<K, Int, true>{a, y - base * ld, ld, n, base, apart}.run(m, alpha);
  };
  if constexpr (K.row_major) return solve(c + first - 1, ldc, last - first + 1);
  if constexpr (K.kind == kind::diagonal)
    return csr_solve_of<K, Int, true>{a, c + (first - 1) * ldc - base, ldc, last - first + 1, base}.diagonal_by_columns(
        m, alpha);
  constexpr int64_t most = 8 * lanes_per_register<T>;
  const int64_t side_by_side = (last - first + 1) & -lanes_per_register<T>;
  const work_array<T> copy = last > first ? take_work<T>(m * std::min(most, last - first + 1)) : nullptr;
  for (int64_t j = first - 1, n; j < last; j += n) {
    T* const y = c + j * ldc;
    n = copy ? std::min(most, last - j) : 1;
    if (n == 1) {
      solve(y, 1, 1, j - first + 1 < side_by_side);
      continue;
    }
    turn_to_rows(copy.get(), y, ldc, m, n);
    solve(copy.get(), n, n);
    turn_to_columns(y, ldc, copy.get(), m, n);
  }
}

}  // namespace qor::spblas
