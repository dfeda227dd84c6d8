// Products of a CSR matrix of any kind with a vector or with dense columns: which rows do what.
#pragma once
#include "csr_dense_triangles.h"
#include "csr_spread.h"
#include "csr_times_dense.h"

namespace qor::spblas {

// y := beta y + alpha op(A) x over the rows first .. last (from 1) of A. Kinds that reach other rows scale k
// elements of y on every call: each piece needs a y of its own.
template<kernel K, class Int>
void csr_vector(int64_t first, int64_t last, int64_t k, value_of<K> alpha, const csr_matrix<value_of<K>, Int>& a,
    const value_of<K>* x, value_of<K>* y, value_of<K> beta) {
  using T = value_of<K>;
  constexpr bool in_registers = is_complex<T> && (K.kind != kind::general || K.transposed);
  using X = dense_view<const T, 1, false, in_registers>;
  using Y = dense_view<T, 1, false, in_registers>;
  // The operands of a symmetric product with an upper triangle and its diagonal begin at the piece's first row.
  constexpr bool windowed = K.plain() && K.kind == kind::symmetric && K.triangle == half::upper && !K.unit;
  const int64_t shift = K.base + (windowed ? first - 1 : 0);
  const csr_triangles<K, Int, X, Y> p{a, X{x, 1}.shifted(shift), Y{y, 1}.shifted(shift), alpha, beta};
  if constexpr (K.kind == kind::general && !K.transposed) {
    p.sum_general_rows(first - 1, last, std::integral_constant<sum_order, order_of(K, step::product)>());
  } else if constexpr (K.kind == kind::triangular && !K.transposed) {
    if (last > 0) p.sum_triangle(first - 1, last);
  } else {
    scale_rows(Y{y, 1}, 0, k, beta);
    if (last <= 0) return;  // without rows there may be no arrays
    if constexpr (K.kind == kind::diagonal) K.unit ? add_rows(p.y, p.x, K.base, last, alpha) : p.add_diagonal(last);
    else if constexpr (K.kind == kind::general)
      csr_spread<K, Int, X, Y>{a, p.x, p.y, alpha}.spread_rows(first - 1, last);
    else if constexpr (K.kind == kind::triangular) p.spread_triangle(first - 1, last);
    else if constexpr (K.kind == kind::skew || (K.base == 0 && K.unit)) p.correct_rows(first - 1, last);
    else if constexpr (K.base == 0 && K.is_complex() && !(K.kind == kind::symmetric && K.plain()))
      p.correct_negated(first - 1, last);
    else {
      if constexpr (!is_complex<T>)  // other rows are written as they are: they should lie near
        if (last * int64_t(sizeof(T)) <= beyond_own_caches && !(windowed && first > 1) &&
            a.unpredictable(first - 1, last)) {
          const auto q = p.for_any_base();
          return q.pass_irregular_triangle(q, first - 1, last, K.base);
        }
      p.mirror_triangle(first - 1, last);
    }
  }
}

// C := beta C + alpha op(A) B for the dense columns first .. last; only a general matrix that isn't transposed takes
// pieces of rows, if the operands are row-major.
template<kernel K, class Int>
__attribute__((noinline)) void csr_dense_columns(int64_t first, int64_t last, int64_t m, int64_t k, value_of<K> alpha,
    const csr_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc,
    value_of<K> beta, bool lower) {
  using T = value_of<K>;
  constexpr bool spreads = K.transposed, sums = K.kind == kind::skew || (K.kind == kind::triangular && !spreads);
  constexpr bool splits = K.type == 'd' && K.kind == kind::triangular && !spreads && !K.row_major;  // strips, by itself
  constexpr int registers = sums && !splits ? column_registers(order_of(K, step::dense_whole_row)) : 4;
  const int64_t scaled = spreads ? k : m;
  const auto multiply = [&]<class X, class Y>(const X& x, const Y& y, bool = false) {
    const csr_dense_triangles<K, Int, X, Y> p{a, x.shifted(K.base), y.shifted(K.base), alpha, beta, lower};
    if constexpr (K.kind == kind::triangular && !spreads) p.dense_triangle(m);
    else {
      scale_rows(y, 0, scaled, beta);
      if (m <= 0) return;
      if constexpr (K.kind == kind::diagonal) K.unit ? add_rows(p.y, p.x, K.base, m, alpha) : p.add_diagonal(m);
      else if constexpr (K.kind == kind::general) csr_spread<K, Int, X, Y>{a, p.x, p.y, alpha}.spread_rows(0, m);
      else if constexpr (K.kind == kind::triangular) p.dense_triangle_transposed(m);
      else if constexpr (K.kind == kind::skew) p.dense_skew(m);
      else p.mirror_triangle(0, m);
    }
  };
  if constexpr (K.row_major)
    by_overlapping_strips<T, registers * lanes_per_register<T>>(
        last,
        [&](auto width, int64_t j, int64_t missing) {
          multiply(
              strip_view<const T, width, true>{b + j, ldb, missing}, strip_view<T, width, true>{c + j, ldc, missing});
        },
        first - 1);
  else {
    const auto rows = [&] {
      if (m <= 0) return operand_rows{0, scaled, 0};
      const int64_t ones = K.unit ? m : 0, entries = int64_t(a.end[m - 1]) - a.begin[0];
      // Nobody tells how many columns a triangle has that sums whole rows.
      const int64_t b_rows =
          K.kind == kind::triangular && !spreads ? std::max(columns_used(a, m, K.base).end, ones) : m;
      return operand_rows{b_rows, std::max(scaled, ones), entries};
    };
    by_copied_strips<K.kind == kind::diagonal ? 0 : registers, !splits>(first, last, b, ldb, c, ldc, rows, multiply);
  }
}
constexpr bool takes_rows(const kernel& k) { return k.kind == kind::general && !k.transposed && k.row_major; }
template<kernel K, class Int>
void csr_dense(int64_t first, int64_t last, int64_t m, [[maybe_unused]] int64_t n, int64_t k, value_of<K> alpha,
    const csr_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc,
    value_of<K> beta) {
  if constexpr (takes_rows(K)) csr_rows_times_dense<K>(first, last, n, alpha, a, b, ldb, c, ldc, beta);
  else if constexpr (K.kind == kind::general && !K.transposed)
    csr_times_columns<K>(first, last, m, alpha, a, b, ldb, c, ldc, beta);
  else
    csr_dense_columns<for_either_triangle(K), Int>(
        first, last, m, k, alpha, a, b, ldb, c, ldc, beta, K.triangle != half::upper);
}

}  // namespace qor::spblas
