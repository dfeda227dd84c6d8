// Slices: rows side by side. Loops run across them, so that registers hold neighbouring rows and each row adds its
// entries one after the other. Tall slices go 32 rows at a time.
#pragma once
#include <algorithm>

#include "numeric/ordered_sum.h"
#include "numeric/sparse_rows.h"

namespace qor::sparse {

inline constexpr int64_t rows_at_once = 32;

struct slice_run {                            // what one call gets
  int64_t height, count, tail;                // the last slice has `tail` rows, if that is above 0

  int64_t full() const { return std::max<int64_t>(tail > 0 ? count - 1 : count, 0); }
};

// The entries of some slices: slice s has starts[s+1] - starts[s] columns.
template<class T, class Int> struct slice_set {
  const Int* starts;
  const Int* columns;
  const T* values;

  int64_t width(int64_t s) const { return std::max<int64_t>(int64_t(starts[s + 1]) - starts[s], 0); }
  void skip(int64_t entries) { columns += entries, values += entries; }
};

// total[i] += the products of row i, for Rows neighbours in a slice; or -=.
template<int Rows, bool Taken = false, class T, class Int>
inline void add_neighbours(const T* values, const Int* columns, int64_t height, int64_t width, const T* x, T* total) {
  constexpr int L = std::min(Rows, lanes_per_register<T>), registers = Rows / L;
  using V = lanes<T, L>;
  V sums[registers];
  for (int i = 0; i < registers; ++i) sums[i] = load<V>(total + i * L);
  for (int64_t j = 0; j < width; ++j, values += height, columns += height)
#pragma GCC unroll 8
    for (int i = 0; i < registers; ++i) {
      const V v = load<V>(values + i * L), w = gathered<L>(x, columns + i * L);
      V product;
      if constexpr (L == lanes_per_register<T>) product = multiply<T>(v, w);
      else if constexpr (!is_complex<T>) product = v * w;
      else set_lane<T, 1>(product, 0, lane<T, 1>(v, 0) * lane<T, 1>(w, 0));
      sums[i] = Taken ? sums[i] - product : sums[i] + product;
    }
  for (int i = 0; i < registers; ++i) store(total + i * L, sums[i]);
}
// The same for any number of rows.
template<bool Taken = false, class T, class Int>
__attribute__((noinline)) void add_slice(
    const T* values, const Int* columns, int64_t height, int64_t width, int64_t rows, const T* x, T* total) {
  int64_t r = 0;
  const auto go = [&](auto neighbours) {
    for (; r + neighbours <= rows; r += neighbours)
      add_neighbours<neighbours, Taken>(values + r, columns + r, height, width, x, total + r);
  };
  go(std::integral_constant<int, 8>()), go(std::integral_constant<int, 4>()), go(std::integral_constant<int, 1>());
}

}  // namespace qor::sparse
