// One row of a triangular or diagonal solve: x[r] = (alpha rhs[r] - what its entries make of solved elements) / d. The
// position of a row's diagonal parts its entries; none of them is looked up by its column. A unit diagonal is a divisor
// of 1.
#pragma once
#include "numeric/divisor.h"
#include "row_sum.h"

namespace qor::sparse {

template<class T>
inline constexpr sum_order row_solve_order =
    std::is_same_v<T, float>    ? sum_order{4, 2, 8, join::pairs, join::halves, leftover::one_by_one, true}
    : std::is_same_v<T, double> ? sum_order{2, 3, 8, join::in_order, join::halves, leftover::one_by_one, true}
    : std::is_same_v<T, cfloat> ? sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round, true}
                                : sum_order{};

template<class T, class Int>
T less_products(const T& start, const T* values, const Int* col_indx, int64_t from, int64_t to, const T* x, Int base) {
  const row_products<T, Int> taken{values + from, col_indx + from, x - base};
  return ordered_sum<row_solve_order<T>, T>(std::max<int64_t>(to - from, 0), taken, start);
}

template<class T, class Int>
void solve_lower_row(bool unit, int64_t r, const T& alpha, const T* values, const Int* col_indx, const Int* rows_start,
    const Int* diag_pos, const T* rhs, T* x, Int base) {
  const int64_t diagonal = diag_pos[r];
  const T rest = less_products(alpha * rhs[r], values, col_indx, int64_t(rows_start[r]) - base, diagonal, x, base);
  x[r] = divided(rest, unit ? T{1} : values[diagonal]);
}

template<class T, class Int>
void solve_upper_row(bool unit, int64_t r, const T& alpha, const T* values, const Int* col_indx, const Int* rows_end,
    const Int* diag_pos, const T* rhs, T* x, Int base) {
  const int64_t diagonal = diag_pos[r], end = int64_t(rows_end[r]) - base;
  const bool stored = diagonal < end && int64_t(col_indx[diagonal]) - base == r;
  const T rest = less_products(alpha * rhs[r], values, col_indx, diagonal + stored, end, x, base);
  x[r] = divided(rest, unit ? T{1} : values[diagonal]);
}

template<class T, class Int>
void solve_diagonal_row(
    bool unit, int64_t r, const T& alpha, const T* values, const Int* diag_pos, const T* rhs, T* x) {
  x[r] = divided(alpha * rhs[r], unit ? T{1} : values[diag_pos[r]]);
}

template<class T, class Int>
void solve_conjugated_diagonal_row(
    bool unit, int64_t r, const T& alpha, const T* values, const Int* diag_pos, const T* rhs, T* x) {
  if constexpr (is_complex<T>)
    x[r] = quotient<quotient_by::one_reciprocal>(alpha * rhs[r], conj(unit ? T{1} : values[diag_pos[r]]));
}

}  // namespace qor::sparse
