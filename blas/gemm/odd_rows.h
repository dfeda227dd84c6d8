// The rows at the bottom of a block that fill no strip of A: 1 to mr - 1 of them times a strip of B. They add in orders
// of their own: by depth modulo 2, 4 or 8, and in the last columns, fewer than four, in another than in the rest.
#pragma once
#include "numeric/ordered_sum.h"
#include "tile_kernel.h"

namespace qor::blas::detail {

// Where the sums of a strip of columns go.
template<class T> struct sums_in_c {
  const column_strip& s;
  bool add;
  T* c;
  int64_t ldc;
  void put(int i, int j, T sum) const {
    if (j >= s.columns) return;
    T& to = c[i + j * ldc];
    to = add ? sum + to : sum;
  }
};

// A strip of B whose rows are contiguous: lanes run along its columns. multiply() adds up some rows times some
// registers of columns side by side, to hide the latency of the additions.
template<class T> struct columns_by_register {
  using V = raw<T>;
  static constexpr int L = sizeof(V) / sizeof(T);
  static constexpr bool three_rows = true;  // side by side
  const sums_in_c<T>& to;
  const T* b;
  int64_t ldb;
  int width;  // columns that can be read

  V operator()(int64_t l, int j) const { return load_up_to(b + l * ldb + j, width - j); }
  void put(int i, int j, V sum) const {
    for (int q = 0; q < L; ++q) to.put(i, j + q, lane<T, L>(sum, q));
  }
  template<sum_order O, int Rows, int Registers> void multiply(int64_t depth, const T* a, int i, int j) const {
    using group = lane_group<V, Rows * Registers>;
    const group sum = ordered_sum<O, group>(
        depth,
        [&](int64_t l) {
          group products;
#pragma GCC unroll 4
          for (int p = 0; p < Rows * Registers; ++p)
            products.at[p] = broadcast(a[l * precision<T>.mr + i + p % Rows]) * (*this)(l, j + p / Rows * L);
          return products;
        },
        group{});
    for (int p = 0; p < Rows * Registers; ++p) put(i + p % Rows, j + p / Rows * L, sum.at[p]);
  }
};

// The odd rows of a panel, each in one piece.
template<class T> struct contiguous_rows {
  static constexpr int64_t most_steps = 256;
  alignas(16) T at[std::max<int>(precision<T>.mr - 1, 1)][most_steps];
  void copy(int rows, int64_t depth, const T* a) {
    for (int64_t l = 0; l < depth; ++l)
      for (int r = 0; r < rows; ++r) at[r][l] = a[l * precision<T>.mr + r];
  }
};

// The same from a plain matrix, whose columns are contiguous: lanes run along the depth.
template<class T, int Rows, int Columns> struct products_by_depth {
  const T *a[Rows], *b[Columns];
  auto one(int64_t l) const {
    abreast<T, Rows * Columns> products;
    for (int p = 0; p < Rows * Columns; ++p) products.each[p] = a[p % Rows][l] * b[p / Rows][l];
    return products;
  }
  template<int L> requires(L == lanes_per_register<T>) auto vector(int64_t l) const {
    abreast<raw<T>, Rows * Columns> products;
#pragma GCC unroll 12
    for (int p = 0; p < Rows * Columns; ++p)
      products.each[p] = load<raw<T>>(a[p % Rows] + l) * load<raw<T>>(b[p / Rows] + l);
    return products;
  }
};
template<class T> struct columns_by_depth {
  static constexpr int L = lanes_per_register<T>;
  static constexpr bool three_rows = false;  // for want of registers
  const sums_in_c<T>& to;
  const contiguous_rows<T>& rows;
  const T* b;
  int64_t ldb;

  template<sum_order O, int Rows, int Registers> void multiply(int64_t depth, const T*, int i, int j) const {
    products_by_depth<T, Rows, Registers * L> terms;
    for (int r = 0; r < Rows; ++r) terms.a[r] = rows.at[i + r];
    for (int q = 0; q < Registers * L; ++q) terms.b[q] = b + std::min(j + q, to.s.columns - 1) * ldb;
    const auto sums = ordered_sum<O, abreast<T, Rows * Registers * L>>(depth, terms);
    for (int p = 0; p < Rows * Registers * L; ++p) to.put(i + p % Rows, j + p / Rows, sums.each[p]);
  }
};

// Single precision: both parts take each step's products at once.
inline void odd_rows(int, int64_t depth, const cfloat* a, const columns_by_register<cfloat>& b) {
  const auto step = [&](f32x4 sum, int64_t l, int j) { return factor<cfloat>(a[2 * l]).add_by_parts(sum, b(l, j)); };
  if (b.to.s.columns == 4) {
    f32x4 left{}, right{};
    for (int64_t l = 0; l < depth; ++l) left = step(left, l, 0), right = step(right, l, 2);
    b.put(0, 0, left), b.put(0, 2, right);
  } else
    for (int j = 0; j < b.to.s.columns; j += 2) {
      f32x4 sum[4] = {};
      int64_t l = 0;
      for (; l + 4 <= depth; l += 4)
        for (int t = 0; t < 4; ++t) sum[t] = step(sum[t], l + t, j);
      f32x4 all = l > 0 ? (sum[0] + sum[2]) + (sum[1] + sum[3]) : sum[0];
      for (; l < depth; ++l) all = step(all, l, j);
      b.put(0, j, all);
    }
}

template<class T, template<class> class Columns>
void odd_rows(int rows, int64_t depth, const T* a, const Columns<T>& b) {
  constexpr int L = Columns<T>::L;
  constexpr bool single = std::is_same_v<T, float>;
  const auto sums = [&]<sum_order O, int Rows, int Registers>(
                        int i, int j) { b.template multiply<O, Rows, Registers>(depth, a, i, j); };
  const int columns = b.to.s.columns;
  if (columns >= 4) {
    const auto all = [&]<int Rows, int Registers>(int i) {
      for (int j = 0; j < columns; j += Registers * L)
        sums.template operator()<single ? sum_order{4, 1, 4} : sum_order{2, 1, 2}, Rows, Registers>(i, j);
    };
    const bool together = single && rows == 3 && Columns<T>::three_rows;
    if (together) all.template operator()<3, 1>(0);
    else if (single && rows > 1) all.template operator()<2, 1>(0);
    if (rows % 2 == 1 && !together)
      columns == 8 ? all.template operator()<1, 8 / L>(rows - 1) : all.template operator()<1, 4 / L>(rows - 1);
  } else if (single && rows == 3) sums.template operator()<sum_order{4, 1, 8}, 3, 1>(0, 0);
  else
    for (int i = 0; i < rows; ++i)
      for (int j = 0; j < columns; j += L)
        if (single && i > 0) sums.template operator()<sum_order{4, 1, 8}, 1, 1>(i, j);
        else sums.template operator()<single ? sum_order{4, 2, 8} : sum_order{2, 4, 8}, 1, 1>(i, j);
}

}  // namespace qor::blas::detail
