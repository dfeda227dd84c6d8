// The rows at the bottom of a block that fill no strip of A.
#pragma once
#include "numeric/ordered_sum.h"
#include "tile_kernel.h"

namespace qor::detail {

// 1 to mr - 1 rows times a strip of B. They add in orders of their own: by depth modulo 2,
// 4 or 8, and in the last columns, fewer than four, in another than in the rest. Lanes are columns.
template<class T> void odd_rows(int rows, int64_t depth, const T* a, const T* b, const column_strip& s, bool add, T* c, int64_t ldc) {
  using V = raw<T>;
  constexpr int mr = precision<T>.mr, L = sizeof(V) / sizeof(T);
  const bool last = s.columns < 4;
  const auto columns = [=](int64_t l, int j) { return s.width - j >= L ? load<V>(b + l * s.width + j) : V(load_one((const cfloat*)(b + l * s.width + j))); };
  const auto put = [&](int i, int j, V sum) {
    for (int q = 0; q < L && j + q < s.columns; ++q) {
      T& to = c[i + (s.first + j + q) * ldc];
      const T value = lane<T, L>(sum, q);
      to = add ? value + to : value;
    }
  };
  if constexpr (is_complex<T>) {              // both parts take each step's products at once
    const auto step = [&](V sum, int64_t l, int j) {
      const V x = columns(l, j);
      return subtract_add(sum + broadcast(a[l * mr].re) * x, broadcast(a[l * mr].im) * swap_parts(x));
    };
    for (int j = 0; j < s.columns; j += last ? L : 2 * L) {
      V sum[4] = {};
      int64_t l = 0;
      if (last && depth >= 4) {
        for (; l + 4 <= depth; l += 4)
          for (int t = 0; t < 4; ++t) sum[t] = step(sum[t], l + t, j);
        sum[0] = (sum[0] + sum[2]) + (sum[1] + sum[3]);
      }
      if (last) for (; l < depth; ++l) sum[0] = step(sum[0], l, j);
      else for (; l < depth; ++l) sum[0] = step(sum[0], l, j), sum[1] = step(sum[1], l, j + L);
      put(0, j, sum[0]);
      if (!last) put(0, j + L, sum[1]);
    }
  } else {
    // Some rows times some registers of columns side by side, to hide the latency of the additions.
    const auto sums = [&]<sum_order O, int Rows, int Registers>(int i, int j) {
      using group = lane_group<V, Rows * Registers>;
      const group sum = ordered_sum<O, group>(depth, [&](int64_t l) {
        group products;
#pragma GCC unroll 4
        for (int p = 0; p < Rows * Registers; ++p) products.at[p] = broadcast(a[l * mr + i + p % Rows]) * columns(l, j + p / Rows * L);
        return products;
      }, group{});
      for (int p = 0; p < Rows * Registers; ++p) put(i + p % Rows, j + p / Rows * L, sum.at[p]);
    };
    constexpr bool single = std::is_same_v<T, float>;
    if (!last) {
      const auto all = [&]<int Rows, int Registers>() {
        for (int j = 0; j < s.columns; j += Registers * L) sums.template operator()<single ? sum_order{4, 1, 4} : sum_order{2, 1, 2}, Rows, Registers>(0, j);
      };
      if (single && rows == 3) all.template operator()<3, 1>();
      else if (single && rows == 2) all.template operator()<2, 1>();
      else if (s.columns == 8) all.template operator()<1, 8 / L>();
      else all.template operator()<1, 4 / L>();
    } else
      for (int i = 0; i < rows; ++i)
        for (int j = 0; j < s.columns; j += L)
          if (single && (i > 0 || rows == 3)) sums.template operator()<sum_order{4, 1, 8}, 1, 1>(i, j);
          else sums.template operator()<single ? sum_order{4, 2, 8} : sum_order{2, 4, 8}, 1, 1>(i, j);
  }
}

}  // namespace qor::detail
