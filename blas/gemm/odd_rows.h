// The rows at the bottom of a block that fill no strip of A: 1 to mr - 1 of them times a strip of B. They add in
// orders of their own: by depth modulo 2, 4 or 8, and in the last columns, fewer than four, in another than in
// the rest.
#pragma once
#include "numeric/ordered_sum.h"
#include "tile_kernel.h"

namespace qor::detail {

// A strip of B by registers of columns, and the place of their sums in C.
template<class T> struct columns_by_register {
  using V = raw<T>;
  static constexpr int L = sizeof(V) / sizeof(T);
  const column_strip& s;
  const T* b;
  bool add;
  T* c;
  int64_t ldc;

  V operator()(int64_t l, int j) const {
    const T* from = b + l * s.width + j;
    return s.width - j >= L ? load<V>(from) : V(load_one(reinterpret_cast<const cfloat*>(from)));
  }
  void put(int i, int j, V sum) const {
    for (int q = 0; q < L && j + q < s.columns; ++q) {
      T& to = c[i + (s.first + j + q) * ldc];
      const T value = lane<T, L>(sum, q);
      to = add ? value + to : value;
    }
  }
};

// Single precision: both parts take each step's products at once.
inline void odd_rows(int, int64_t depth, const cfloat* a, const columns_by_register<cfloat>& b) {
  const auto step = [&](f32x4 sum, int64_t l, int j) {
    const f32x4 x = b(l, j);
    return subtract_add(sum + broadcast(a[2 * l].re) * x, broadcast(a[2 * l].im) * swap_parts(x));
  };
  if (b.s.columns == 4) {
    f32x4 left{}, right{};
    for (int64_t l = 0; l < depth; ++l) left = step(left, l, 0), right = step(right, l, 2);
    b.put(0, 0, left), b.put(0, 2, right);
  } else
    for (int j = 0; j < b.s.columns; j += 2) {
      f32x4 sum[4] = {};
      int64_t l = 0;
      for (; l + 4 <= depth; l += 4)
        for (int t = 0; t < 4; ++t) sum[t] = step(sum[t], l + t, j);
      f32x4 all = l > 0 ? (sum[0] + sum[2]) + (sum[1] + sum[3]) : sum[0];
      for (; l < depth; ++l) all = step(all, l, j);
      b.put(0, j, all);
    }
}

template<class T> void odd_rows(int rows, int64_t depth, const T* a, const columns_by_register<T>& b) {
  constexpr int L = b.L, mr = precision<T>.mr;
  constexpr bool single = std::is_same_v<T, float>;
  // Some rows times some registers of columns side by side, to hide the latency of the additions.
  const auto sums = [&]<sum_order O, int Rows, int Registers>(int i, int j) {
    using group = lane_group<raw<T>, Rows * Registers>;
    const group sum = ordered_sum<O, group>(depth, [&](int64_t l) {
      group products;
#pragma GCC unroll 4
      for (int p = 0; p < Rows * Registers; ++p) products.at[p] = broadcast(a[l * mr + i + p % Rows]) * b(l, j + p / Rows * L);
      return products;
    }, group{});
    for (int p = 0; p < Rows * Registers; ++p) b.put(i + p % Rows, j + p / Rows * L, sum.at[p]);
  };
  const int columns = b.s.columns;
  if (columns >= 4) {
    const auto all = [&]<int Rows, int Registers>() {
      for (int j = 0; j < columns; j += Registers * L) sums.template operator()<single ? sum_order{4, 1, 4} : sum_order{2, 1, 2}, Rows, Registers>(0, j);
    };
    if (single && rows == 3) all.template operator()<3, 1>();
    else if (single && rows == 2) all.template operator()<2, 1>();
    else if (columns == 8) all.template operator()<1, 8 / L>();
    else all.template operator()<1, 4 / L>();
  } else
    for (int i = 0; i < rows; ++i)
      for (int j = 0; j < columns; j += L)
        if (single && (i > 0 || rows == 3)) sums.template operator()<sum_order{4, 1, 8}, 1, 1>(i, j);
        else sums.template operator()<single ? sum_order{4, 2, 8} : sum_order{2, 4, 8}, 1, 1>(i, j);
}

}  // namespace qor::detail
