// Gauss-Seidel sweeps, forward then backward, over rows whose diagonal stands
// apart. x is indexed by rows and columns alike.
#pragma once
#include "row_solve.h"

namespace qor::sparse {

template<class T, class Int>
void smooth_plain_rows(
    int64_t n, const T* diag, const T* values, const Int* row_ptr, const Int* col_indx, T* x, const T* rhs) {
  constexpr sum_order by_twos = is_complex<T> ? sum_order{1, 2, 2} : sum_order{2, 1, 2};
  const auto solve = [&](int64_t r) {
    const int64_t from = row_ptr[r], size = int64_t(row_ptr[r + 1]) - from;
    const row_products<T, Int> taken{values + from, col_indx + from, x};
    // The new x[r] is stored at once, so rows solved later in the same sweep already use it. The
    // order of rows decides the result; they can't be reordered or run side by side freely.
    x[r] = divided(ordered_sum<by_twos, T>(size, taken, rhs[r]), diag[r]);
  };
  for (int64_t r = 0; r < n; ++r) solve(r);
  for (int64_t r = n - 1; r >= 0; --r) solve(r);
}

// rest, less n products. Real types subtract what whole rounds leave from the last one back.
template<class T>
inline T less_compact_products(T rest, int64_t n, const T* values, const int16_t* offsets, const T* x) {
  constexpr int sums = is_complex<T> ? 4 : 8;
  constexpr sum_order by_rounds =
      is_complex<T> ? sum_order{1, 4, 4, join::in_order} : sum_order{8, 1, 8, join::pairs, join::in_order};
  const row_products<T, int16_t> taken{values, offsets, x};
  // With 8 sums, n = 21 gives in_rounds = 16, and the loop below takes products 20 down to 16.
  // Complex rows go to ordered_sum whole and leave that loop nothing.
  const int64_t in_rounds = is_complex<T> ? n : n / sums * sums;
  rest = ordered_sum<by_rounds, T>(in_rounds, taken, rest);
  for (int64_t k = n - 1; k >= in_rounds; --k) rest = rest + taken.one(k);
  return rest;
}

template<class T>
void smooth_compact_rows(int64_t n, const uint8_t* near_count, const uint8_t* far_count, const int16_t* offsets,
    const T* values, const T* diag, T* x, const T* rhs) {
  const auto solve = [&](int64_t r) {
    const int near = near_count[r];
    const T rest = less_compact_products(rhs[r], near, values, offsets, x + r);
    // Near offsets count from row r, far ones from n: a far offset of -5 is column n - 5. Near
    // entries stand first in a row.
    x[r] = divided(less_compact_products(rest, far_count[r], values + near, offsets + near, x + n), diag[r]);
  };
  const auto move = [&](int64_t entries) { values += entries, offsets += entries; };
  for (int64_t r = 0; r < n; ++r) solve(r), move(near_count[r] + far_count[r]);
  // After the forward sweep both pointers stand behind the last entry, so each row's entries are
  // stepped over backwards before it is solved.
  for (int64_t r = n - 1; r >= 0; --r) move(-(near_count[r] + far_count[r])), solve(r);
}

}  // namespace qor::sparse
