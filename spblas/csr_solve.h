// Triangular and diagonal solves with CSR matrices, in place, for a vector or a block of dense columns. Rows
// hold their columns in ascending order; a row's diagonal is where the search for it stops.
#pragma once
#include "operands.h"
#include "summation_order.h"

namespace qor::sparse {

// x / d, element by element. Double complex quotients form one reciprocal.
template<class E, class T> inline E divided(const E& x, const T& d) {
  return quotient<std::is_same_v<T, cdouble> ? quotient_by::one_reciprocal : quotient_by::two_divisions>(x, d);
}

template<kernel K, class Int, class Y> struct csr_solve {
  using T = value_of<K>;
  using E = typename Y::value;

  csr_matrix<T, Int> a;
  Y y;                                        // rows from 0
  int64_t shift;                              // of a stored column to one from 0

  static T value(T v) { return conj_if<K.conjugates()>(v); }

  // The diagonal is the first entry at or right of it, seen from the left, or the last one at or left of it.
  // A row without one is solved as if it held a one.
  struct found {
    int64_t at;
    T diagonal;
    bool on_diagonal;
  };
  template<bool FromRight = false> found find(const typename csr_matrix<T, Int>::row& row, int64_t r) const {
    int64_t p = FromRight ? row.size - 1 : 0;
    if constexpr (FromRight)
      while (p >= 0 && row.columns[p] + shift > r) --p;
    else
      while (p < row.size && row.columns[p] + shift < r) ++p;
    const bool inside = p >= 0 && p < row.size;
    return {p, inside ? value(row.values[p]) : T{1}, inside && row.columns[p] + shift == r};
  }

  // One vector divides; many right-hand sides multiply by the reciprocal, which is formed once a row.
  template<bool Many> static E solved(const E& x, const T& d) {
    if constexpr (K.unit()) return x;
    else if constexpr (Many) return divided(T{1}, d) * x;
    else return divided(x, d);
  }

  void diagonal(int64_t m, const T& alpha) const {
    for (int64_t r = 0; r < m; ++r) y.put(r, divided(alpha, find(a[r], r).diagonal) * y(r));
  }

  template<bool Many> void lower(int64_t m) const {
    for (int64_t r = 0; r < m; ++r) {
      const auto row = a[r];
      E sum{};
      int64_t p = 0;
      for (; p < row.size && row.columns[p] + shift < r; ++p) sum = sum + value(row.values[p]) * y(row.columns[p] + shift);
      const T d = K.unit() || p == row.size ? T{1} : value(row.values[p]);
      y.put(r, solved<Many>(y(r) - sum, d));
    }
  }

  template<sum_order O, bool Many> void upper(int64_t m) const {
    for (int64_t r = m - 1; r >= 0; --r) {
      const auto row = a[r];
      const found f = find(row, r);
      const int64_t from = K.unit() && !f.on_diagonal ? f.at : std::min(f.at + 1, row.size);
      const auto term = [&](int64_t k) { return value(row.values[from + k]) * y(row.columns[from + k] + shift); };
      y.put(r, solved<Many>(y(r) - ordered_sum<O, E>(row.size - from, term, E{}), f.diagonal));
    }
  }

  // The transpose: a solved row takes its part out of those still to come.
  void reach(const typename csr_matrix<T, Int>::row& row, int64_t r, const found& f, int64_t from, int64_t to) const {
    const E x = solved<false>(y(r), f.diagonal);
    if (!K.unit()) y.put(r, x);
    for (int64_t k = from; k < to; ++k) y.put(row.columns[k] + shift, y(row.columns[k] + shift) - value(row.values[k]) * x);
  }
  void lower_transposed(int64_t m) const {
    for (int64_t r = m - 1; r >= 0; --r) {
      const auto row = a[r];
      const found f = find<true>(row, r);
      reach(row, r, f, 0, K.unit() && !f.on_diagonal ? f.at + 1 : f.at);
    }
  }
  void upper_transposed(int64_t m) const {
    for (int64_t r = 0; r < m; ++r) {
      const auto row = a[r];
      const found f = find(row, r);
      reach(row, r, f, K.unit() && !f.on_diagonal ? f.at : f.at + 1, row.size);
    }
  }

  template<sum_order O, bool Many> void run(int64_t m, const T& alpha) const {
    if constexpr (K.kind == 'd') diagonal(m, alpha);
    else if constexpr (K.transposes()) K.fill == 'l' ? lower_transposed(m) : upper_transposed(m);
    else if constexpr (K.fill == 'l') lower<Many>(m);
    else upper<O, Many>(m);
  }
};

template<kernel K, class Int> void csr_solve_vector(int64_t m, value_of<K> alpha, const csr_matrix<value_of<K>, Int>& a, value_of<K>* y) {
  using Y = dense_view<value_of<K>, 1, false>;
  csr_solve<K, Int, Y>{a, Y{y, 1}, -K.base}.template run<order_of(K, step::solve), false>(m, alpha);
}

// The caller may read stored columns as if they were shifted.
template<kernel K, class Int>
void csr_solve_dense(int64_t first, int64_t last, int64_t m, value_of<K> alpha, const csr_matrix<value_of<K>, Int>& a, value_of<K>* c, int64_t ldc, int64_t column_shift) {
  constexpr sum_order O = order_of(K, step::dense_solve);
  by_columns<K.kind == 't' && K.fill == 'u' && !K.transposes() ? column_registers(O) : 4, value_of<K>>(first - 1, last, [&](auto width, int64_t j) {
    using Y = dense_view<value_of<K>, width, K.row_major()>;
    const csr_solve<K, Int, Y> solve{a, Y{c + j * (K.row_major() ? 1 : ldc), ldc}, K.base == 0 ? -column_shift : column_shift - 1};
    solve.template run<O, true>(m, alpha);
  });
}

}  // namespace qor::sparse
