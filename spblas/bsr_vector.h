// One thread's piece of a product of a block matrix with a vector. Small blocks are summed before alpha meets
// them; larger ones add every product to y at once.
#pragma once
#include "bsr_times_dense.h"

namespace qor::sparse {

// A block row of N rows: some blocks at a time, each with sums of its own.
template<int N, int Base, class T, class Int>
void sum_block_row(const bsr_matrix<T, Int>& a, int64_t i, const T& alpha, const T* x, const T& beta, T* y) {
  constexpr int sums = Base == 1 || std::is_same_v<T, cdouble> ? 1 : std::is_same_v<T, float> ? 4 : 2;
  constexpr bool singles_join = std::is_same_v<T, cfloat> && Base == 0 && N >= 5;
  constexpr bool no_block_sum = Base == 1 && N == 2 && std::is_same_v<T, double> && sizeof(Int) == 4;
  T sum[sums][N] = {};
  const auto add = [&]<term_order O>(T (&to)[N], int64_t p) {
    const T *block = a.block(p), *from = x + a.column(p) * N;
#pragma GCC unroll 6
    for (int r = 0; r < N; ++r) {
      const T* row = block + r * (Base == 0 ? N : 1);
      if constexpr (no_block_sum) to[r] = (to[r] + row[0] * from[0]) + row[N] * from[1];
      else to[r] = to[r] + short_sum<O>(row, Base == 0 ? 1 : N, from, N);
    }
  };
  const auto join_pair = [&] {
    for (int r = 0; r < N; ++r) sum[0][r] = sum[0][r] + sum[sums - 1][r], sum[sums - 1][r] = {};
  };

  auto [p, last] = a.row(i);
  if constexpr (sums > 1) {
    int64_t joined = 0;
    for (; p + sums <= last; p += sums) {
#pragma GCC unroll 4
      for (int q = 0; q < sums; ++q) add.template operator()<term_order::rising>(sum[q], p + q);
      if (singles_join && ++joined % 32 == 0) join_pair();
    }
    if constexpr (sums == 2) join_pair();
    else
      for (int r = 0; r < N; ++r) sum[0][r] = (sum[0][r] + sum[2][r]) + (sum[1][r] + sum[3][r]);
  }
  for (; p < last; ++p) add.template operator()<single_pairs<T>>(sum[0], p);
  for (int r = 0; r < N; ++r) y[r] = is_zero(beta) ? alpha * sum[0][r] : beta * y[r] + alpha * sum[0][r];
}

template<int Base, class T, class Int>
void bsr_times_vector(int64_t first, int64_t last, const bsr_matrix<T, Int>& a, const T& alpha, const T* x, const T& beta, T* y) {
  const int64_t size = a.size;
  const auto each_row = [&]<int N>() {
    for (int64_t i = first; i < last; ++i) sum_block_row<N, Base>(a, i, alpha, x, beta, y + i * N);
  };
  switch (size) {
    case 2: return each_row.template operator()<2>();
    case 3: return each_row.template operator()<3>();
    case 4: return each_row.template operator()<4>();
    case 5: return each_row.template operator()<5>();
    case 6: return each_row.template operator()<6>();
  }
  const dense_view<T, 1, false> rows{y, 1};
  const block_column<T, Base, true> out{size, x, y};
  for (int64_t i = first; i < last; ++i) {
    scale_rows(rows, i * size, size, beta);
    a.each(i, [&](const T* block, int64_t j) { out.direct(block, i, j, alpha); });
  }
}

// Symmetric blocks of 2 to 4 rows: each row's or column's sum, then alpha.
template<int Base, class T> struct short_symmetric {
  static constexpr bool single = std::is_same_v<T, float>;
  static constexpr term_order in_four = single ? term_order::pairs : term_order::rising;
  int64_t size;
  T alpha;
  const T* x;
  T* y;
  bool lower;

  template<term_order O> void add(const T* a, int64_t step, int64_t along, int64_t in, int64_t out) const {
    add_short_sums<false, O>(a, size, step, along, alpha, x + in * size, y + out * size);
  }
  void off_diagonal(const T* a, int64_t i, int64_t j) const {
    const int64_t row = Base == 0 ? size : 1, column = Base == 0 ? 1 : size;
    if (Base == 1 && std::is_same_v<T, double> && size == 4) add<term_order::falling>(a, row, column, j, i);
    else add<in_four>(a, row, column, j, i);
    add<Base == 0 ? term_order::rising : in_four>(a, column, row, i, j);
  }
  void diagonal(const T* a, int64_t i) const {
    const T* xi = x + i * size;
    T whole[16];
    for (int64_t r = 0; r < size; ++r)
      for (int64_t s = 0; s < size; ++s) {
        const int64_t from = lower ? std::max(r, s) : std::min(r, s), to = r + s - from;
        whole[r * size + s] = Base == 0 ? a[from * size + to] : a[to * size + from];
      }
    for (int64_t r = 0; r < size; ++r) {
      const T* row = whole + r * size;
      const auto term = [&](int64_t s) { return row[s] * xi[s]; };
      const T sum = size == 3 ? (term(r == 0 ? 1 : 0) + term(r == 2 ? 1 : 2)) + term(r) : short_sum<in_four>(row, 1, xi, size);
      y[i * size + r] = y[i * size + r] + alpha * sum;
    }
  }
};

// Only adds. With an upper triangle x and y begin at the piece's own first block row.
template<int Base, class T, class Int>
void bsr_symmetric_times_vector(int64_t first, int64_t last, bool lower, const bsr_matrix<T, Int>& a, const T& alpha, const T* x, T* y) {
  const int64_t size = a.size, window = lower ? 0 : first * size;
  const T* xs = x - window;
  T* ys = y - window;
  if (size >= 2 && size <= 4) {
    const short_symmetric<Base, T> out{size, alpha, xs, ys, lower};
    return each_of_triangle(first, last, a, lower, [&](const T* block, int64_t i, int64_t j) { out.off_diagonal(block, i, j); },
                            [&](const T* block, int64_t i) { out.diagonal(block, i); });
  }
  const block_column<T, Base, true> out{size, xs, ys};
  const auto both = [&](const T* block, int64_t i, int64_t j) {
    out.direct(block, i, j, alpha);
    out.mirrored(block, i, j, alpha);
  };
  each_of_triangle(first, last, a, lower, both, [&](const T* block, int64_t i) { out.template symmetric<conjugated{}, false>(block, i, lower, true, alpha); });
}

}  // namespace qor::sparse
