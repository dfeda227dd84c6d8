// What a block, or a triangle of one, does to a column of B and C.
#pragma once
#include "bsr_block.h"

namespace qor::spblas {

struct conjugated {
  bool direct = false, mirrored = false, diagonal = false;
};

// One column of B and C, or one at a time of several.
template<class T, int Base, bool Single, class Size = int64_t> struct block_column {
  static constexpr sum_order mirror = Single ? long_line<T> : sum_order{};
  Size size;
  const T* x;
  T* y;

  template<entry_use Use = entry_use{}, sum_order O = sum_order{}>
  void direct(const T* a, int64_t i, int64_t j, const T& alpha) const {
    if constexpr (Base == 0) gather_lines<O, Use>(a, size, alpha, x + j * size, y + i * size);
    else spread_lines<O, Use, !Single>(a, size, alpha, x + j * size, y + i * size);
  }
  template<entry_use Use = entry_use{}, sum_order O = mirror>
  void mirrored(const T* a, int64_t i, int64_t j, const T& alpha) const {
    if constexpr (Base == 0) spread_lines<O, Use, !Single>(a, size, alpha, x + i * size, y + j * size);
    else gather_lines<O, Use>(a, size, alpha, x + i * size, y + j * size);
  }
  void add_diagonal(const T* a, int64_t i, const T& alpha, auto conjugate) const {
    for (int64_t r = 0; r < size; ++r)
      y[i * size + r] = y[i * size + r] + (alpha * conj_if<conjugate>(a[r * (size + 1)])) * x[i * size + r];
  }

  // Within a diagonal block one triangle stands for both: line l spreads over its entries, and gathers from them.
  // Skew blocks take back what they mirror. What a line gathers starts from zero, or from -0, which leaves its first
  // term as it is.
  template<conjugated C, bool Skew>
  void symmetric(const T* a, int64_t i, bool lower, bool diagonal, const T& alpha, const T& start = {}) const {
    constexpr bool gathers_direct = Base == 0, one_by_one = !Single || (Skew && Base == 1);
    constexpr entry_use direct{C.direct}, mirrored{C.mirrored, Skew}, spread = gathers_direct ? mirrored : direct,
                                                                      gather = gathers_direct ? direct : mirrored;
    const T* xi = x + i * size;
    T* yi = y + i * size;
    for (int64_t l = 0; l < size; ++l) {
      const T* line = a + l * size;
      const bool before = lower == (Base == 0);
      const int64_t from = before ? 0 : l + 1, count = before ? l : size - l - 1;
      const T t = alpha * xi[l];
      for (int64_t e = from; e < from + count; ++e) {
        const T entry = conj_if<spread.conjugated>(line[e]);
        yi[e] = yi[e] + joining<spread>(Single ? entry * t : (alpha * entry) * xi[l]);
      }
      const scaled_products<T, gather> own{alpha, line + from, xi + from};
      if constexpr (one_by_one) yi[l] = ordered_sum<sum_order{}, T>(count, own, yi[l]);
      else if (count > 0) yi[l] = ordered_sum<diagonal_line<T>, T>(count, own, start) + yi[l];
      if (diagonal) yi[l] = yi[l] + (alpha * conj_if<C.diagonal>(line[l])) * xi[l];
    }
  }

  // A triangle of a diagonal block.
  void triangle(const T* a, int64_t i, bool lower, bool unit, auto plain, const T& alpha) const {
    const T* xi = x + i * size;
    T* yi = y + i * size;
    constexpr bool gathers = plain == (Base == 0);
    const bool before = lower == (Base == 0);
    for (int64_t l = 0; l < size; ++l) {
      const T* line = a + l * size;
      const int64_t from = before ? 0 : l + unit, count = before ? l + !unit : size - l - unit;
      if constexpr (gathers)
        yi[l] = ordered_sum<mirror, T>(count, scaled_products<T>{alpha, line + from, xi + from}, yi[l]);
      else {
        const T t = alpha * xi[l];
        for (int64_t e = from; e < from + count; ++e) yi[e] = yi[e] + line[e] * t;
      }
    }
    if (unit) add_ones(i * size, size, alpha);
  }
  void add_ones(int64_t first, int64_t count, const T& alpha) const {
    for (int64_t r = first; r < first + count; ++r) y[r] = y[r] + alpha * x[r];
  }
};

// Blocks small enough are summed before alpha meets them.
template<bool Conjugate, term_order O, class T, class Size>
void add_short_sums(const T* a, Size size, int64_t step, int64_t along, const T& alpha, const T* x, T* y) {
  for (int64_t r = 0; r < size; ++r) y[r] = y[r] + alpha * short_sum<O, Conjugate>(a + r * step, along, x, size);
}

// off(block, row, column) for blocks inside a triangle, on(block, row) for diagonal ones. Inline, since what they know
// would be read again after each store.
template<class T, class Int, class Off, class On>
inline QOR_INLINE void each_of_triangle(
    int64_t first, int64_t last, const block_rows<T, Int>& a, bool lower, const Off& off, const On& on) {
  for (int64_t i = first; i < last; ++i)
    a.each(i, [&](const T* block, int64_t j) {
      if (i == j) on(block, i);
      else if ((j < i) == lower) off(block, i, j);
    });
}

}  // namespace qor::spblas
