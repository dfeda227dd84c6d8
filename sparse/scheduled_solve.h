// Triangular solves on slices. What meets rows solved before is applied to all rows of a slice at once; the rest row by
// row, as they are solved.
#pragma once
#include "row_solve.h"
#include "slices.h"

namespace qor::sparse {

template<class T, class Int> struct row_lists {  // of entries that meet rows of the same slice
  const Int *ptr, *columns;
  const T* values;

  // start, with row r's products: subtracted or added.
  template<sum_order O, bool Taken> T sum(int64_t r, const T* x, const T& start) const {
    const int64_t from = ptr[r], size = int64_t(ptr[r + 1]) - from;
    return ordered_sum<O, T>(
        std::max<int64_t>(size, 0), row_products<T, Int, Taken>{values + from, columns + from, x}, start);
  }
};

template<class T, class Int>
inline constexpr sum_order list_order = std::is_same_v<T, cdouble> && sizeof(Int) == 8
                                            ? sum_order{1, 2, 4, join::pairs, join::halves, leftover::one_by_one, true}
                                            : row_solve_order<T>;
// Wide indices take more sums in the last slice of a forward solve.
template<class T, class Int>
inline constexpr sum_order tail_list_order =
    std::is_same_v<T, float> && sizeof(Int) == 8
        ? sum_order{4, 4, 16, join::pairs, join::halves, leftover::second_round, true}
        : list_order<T, Int>;

// reduced, pending and inv_diag may be null.
template<class T, class Int>
void solve_forward(const slice_run& run, slice_set<T, Int> slices, const Int* slice_width,
    const row_lists<T, Int>& inner, const T* rhs, const T* x, T* x_out, std::type_identity_t<T>* reduced,
    std::type_identity_t<T>* pending, const std::type_identity_t<T>* inv_diag) {
  const auto solve = [&]<sum_order O>(std::integral_constant<sum_order, O>, int64_t s, int64_t rows) {
    const int64_t first = s * run.height;
    for (int64_t from = 0; from < rows; from += rows_at_once) {
      T total[rows_at_once];
      const int64_t now = std::min(rows_at_once, rows - from);
      sum_slice<true>(
          slices.values + from, slices.columns + from, run.height, slice_width[s], now, x, rhs + first + from, total);
      for (int64_t i = 0; i < now; ++i) {
        const int64_t r = first + from + i;
        const T left = inner.template sum<O, true>(r, x, total[i]);
        T solved = left;
        if (pending) solved = solved - pending[r], pending[r] = {};
        x_out[r] = inv_diag ? solved * inv_diag[r] : solved;
        if (reduced) reduced[r] = left;
      }
    }
  };
  const int64_t full = run.full();
  for (int64_t s = 0; s < full; ++s) {
    solve(std::integral_constant<sum_order, list_order<T, Int>>(), s, run.height);
    slices.skip(slices.width(s) * run.height);
  }
  if (run.tail > 0) solve(std::integral_constant<sum_order, tail_list_order<T, Int>>(), full, run.tail);
}

// sums and inv_diag may be null. Slices are stored in the order in which they are solved.
template<class T, class Int>
void solve_backward(const slice_run& run, slice_set<T, Int> slices, const row_lists<T, Int>& inner, const T* rhs,
    const T* x, T* x_out, std::type_identity_t<T>* sums, const std::type_identity_t<T>* inv_diag) {
  for (int64_t s = 0; s < run.count; ++s) {
    const int64_t first = -s * run.height, rows = s == 0 && run.tail > 0 ? run.tail : run.height;
    for (int64_t from = (rows - 1) / rows_at_once * rows_at_once; from >= 0; from -= rows_at_once) {
      T total[rows_at_once];
      const int64_t now = std::min(rows_at_once, rows - from);
      sum_slice<false>(
          slices.values + from, slices.columns + from, run.height, slices.width(s), now, x, nullptr, total);
      for (int64_t i = now - 1; i >= 0; --i) {
        const int64_t r = first + from + i;
        const T sum = inner.template sum<list_order<T, Int>, false>(r, x, total[i]), left = rhs[r] - sum;
        x_out[r] = inv_diag ? left * inv_diag[r] : left;
        if (sums) sums[r] = sum;
      }
    }
    slices.skip(slices.width(s) * run.height);
  }
}

}  // namespace qor::sparse
