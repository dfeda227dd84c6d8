// A symmetric Gauss-Seidel step straight from the stored triangle. Its own side is read row by row, the mirrored one
// spreads from the same rows: with the lower triangle stored, what gathers comes where the upper one spreads.
#pragma once
#include <algorithm>

#include "numeric/work_array.h"
#include "row_solve.h"
#include "sparse_matrix.h"

namespace qor::sparse {

template<class T, class Int> struct stored_triangle {
  int64_t n, base;
  const T* values;
  const Int *rows_start, *rows_end, *col_indx;
  bool lower;

  template<class Visit> void each_entry(int64_t r, const Visit& visit) const {  // visit(column, value)
    for (int64_t p = rows_start[r] - base; p < rows_end[r] - base; ++p)
      if (const int64_t c = col_indx[p] - base; lower ? c < r : c > r) visit(c, values[p]);
  }
  // The last entry of row r in its own column.
  const T* diagonal(int64_t r) const {
    for (int64_t p = rows_end[r] - base - 1; p >= rows_start[r] - base; --p)
      if (col_indx[p] - base == r) return values + p;
    return nullptr;
  }

  // total += the strict triangle, or its mirror image, times x.
  void add_product(bool mirrored, const T* x, T* total) const {
    for (int64_t r = 0; r < n; ++r)
      if (mirrored) each_entry(r, [&, from = x[r]](int64_t c, const T& v) { total[c] = total[c] + from * v; });
      else {
        T sum = total[r];
        each_entry(r, [&](int64_t c, const T& v) { sum = sum + v * x[c]; });
        total[r] = sum;
      }
  }
  // Solves with the diagonal and the strict triangle or its mirror image, in place.
  void sweep(bool mirrored, bool forward, const T* diag, T* x) const {
    for (int64_t step = 0; step < n; ++step) {
      const int64_t r = forward ? step : n - 1 - step;
      T rest = x[r];
      if (!mirrored) each_entry(r, [&](int64_t c, const T& v) { rest = rest - v * x[c]; });
      x[r] = rest = divided(rest, diag[r]);
      if (mirrored) each_entry(r, [&](int64_t c, const T& v) { x[c] = x[c] - rest * v; });
    }
  }
  // y := A x. Real types form a row's own sum apart; complex ones add to y as they go.
  void multiply(const T* diag, const T* x, T* y) const {
    std::fill_n(y, n, T{});
    for (int64_t r = 0; r < n; ++r) {
      T sum = is_complex<T> ? y[r] : T{};
      each_entry(r, [&, from = x[r]](int64_t c, const T& v) {
        sum = sum + x[c] * v;
        y[c] = y[c] + from * v;
      });
      if constexpr (!is_complex<T>) sum = sum + y[r];
      y[r] = sum + x[r] * diag[r];
    }
  }
};

// y may be null.
template<class T, class Int>
int32_t gauss_seidel_step(int64_t n, int64_t base, const T* values, const Int* rows_start, const Int* rows_end,
    const Int* col_indx, const T& alpha, const T* rhs, T* x, T* y, int32_t mode) {
  const auto total = take_scratch<T>(n), diag = take_scratch<T>(n);
  if (!total || !diag) return 2;
  const stored_triangle<T, Int> a{n, base, values, rows_start, rows_end, col_indx, mode == sparse_lower};
  for (int64_t r = 0; r < n; ++r) {
    x[r] = alpha * x[r];
    const T* const found = a.diagonal(r);
    if (!found) return 3;
    diag[r] = *found;
  }
  for (const bool forward : {true, false}) {  // rhs - U x is solved with D + L, then rhs - L x with D + U
    const bool mirrored = forward == a.lower;  // whether the side that multiplies is the one not stored
    std::fill_n(total.get(), std::max<int64_t>(n, 0), T{});
    a.add_product(mirrored, x, total.get());
    for (int64_t r = 0; r < n; ++r) x[r] = rhs[r] - total[r];
    a.sweep(!mirrored, forward, diag.get(), x);
  }
  if (y) a.multiply(diag.get(), x, y);
  return 0;
}

}  // namespace qor::sparse
