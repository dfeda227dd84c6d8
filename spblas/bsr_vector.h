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
  const auto add = [&]<term_order O>(T(&to)[N], int64_t p) {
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
void bsr_times_vector(
    int64_t first, int64_t last, const bsr_matrix<T, Int>& a, const T& alpha, const T* x, const T& beta, T* y) {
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

// Symmetric blocks of 2 to 6 rows sum some products before alpha meets them.
template<int Base, class T> struct short_symmetric {
  static constexpr bool single = std::is_same_v<T, float>;
  static constexpr term_order in_four = single_pairs<T>;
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
    const block_column<T, Base, true> one_by_one{size, x, y};
    if (size > 4 && !single) one_by_one.direct(a, i, j, alpha);
    else if (Base == 1 && size == 4)
      add<std::is_same_v<T, double> ? term_order::falling : term_order::rising>(a, row, column, j, i);
    else add<in_four>(a, row, column, j, i);
    if (Base == 1) add<in_four>(a, column, row, i, j);
    else if (size > 4) one_by_one.template mirrored<entry_use{}, sum_order{}>(a, i, j, alpha);
    else add<term_order::rising>(a, column, row, i, j);
  }

  void diagonal(const T* a, int64_t i) const {
    const bool before = lower == (Base == 0);  // a line holds its part of the triangle before its diagonal
    T whole[36];
    for (int64_t r = 0; r < size; ++r)
      for (int64_t s = 0; s < size; ++s)
        whole[r * size + s] =
            a[before ? std::max(r, s) * size + std::min(r, s) : std::min(r, s) * size + std::max(r, s)];
    for (int64_t r = 0; r < size; ++r) {
      row_sum sum{whole + r * size, x + i * size, alpha, y[i * size + r]};
      y[i * size + r] = size < 5 ? sum.all_at_once(size, r)
                        : before ? sum.diagonal_last(size, r)
                                 : sum.diagonal_first(size, r);
    }
  }

  // An element of y, and what a row adds to it.
  struct row_sum {
    const T *a, *x;
    T alpha, y;
    T product(int64_t k) const { return a[k] * x[k]; }
    T scaled(int64_t k) const { return alpha * a[k] * x[k]; }
    void add_scaled(int64_t from, int64_t to) {
      for (; from < to; ++from) y = y + scaled(from);
    }
    void add_to_x(int64_t from, int64_t to) {
      for (; from < to; ++from) y = y + a[from] * (alpha * x[from]);
    }
    void add_sum(T sum) { y = y + alpha * sum; }

    T all_at_once(int64_t n, int64_t r) {
      add_sum(
          n == 3 ? (product(r == 0 ? 1 : 0) + product(r == 2 ? 1 : 2)) + product(r) : short_sum<in_four>(a, 1, x, n));
      return y;
    }
    T diagonal_first(int64_t n, int64_t r) {
      add_to_x(0, r);
      add_scaled(r + 1, r == 0 ? n : n - 1);
      if (r == 0 || r == n - 1) add_scaled(r, r + 1);
      else add_sum(product(n - 1) + product(r));
      return y;
    }
    T diagonal_last(int64_t n, int64_t r) {
      if constexpr (is_complex<T>) {
        if (r >= 2) y = y + (r >= 4 ? (scaled(0) + scaled(2)) + (scaled(1) + scaled(3)) : scaled(0) + scaled(1));
        if (r % 2 == 0) add_scaled(r, r + 1);
        else add_sum(product(r - 1) + product(r));
      } else if (r < 2) add_scaled(0, r + 1);
      else if (single && r == n - 1) {
        y = y + ((scaled(0) + scaled(2)) + (scaled(1) + scaled(3)));
        if (n == 5) add_scaled(4, 5);
        else add_sum(product(4) + product(5));
      } else if (r == n - 1 || (single && n == 5 && r == 3)) add_sum(short_sum<in_four>(a, 1, x, r + 1));
      else {
        add_sum(short_sum<in_four>(a, 1, x, r));
        add_scaled(r, r + 1);
      }
      add_to_x(r + 1, n);
      return y;
    }
  };
};

// Only adds. With an upper triangle x and y begin at the piece's own first block row.
template<int Base, class T, class Int>
void bsr_symmetric_times_vector(
    int64_t first, int64_t last, bool lower, const bsr_matrix<T, Int>& a, const T& alpha, const T* x, T* y) {
  const int64_t size = a.size, window = lower ? 0 : first * size;
  const T* xs = x - window;
  T* ys = y - window;
  if (size >= 2 && size <= 6) {
    const short_symmetric<Base, T> out{size, alpha, xs, ys, lower};
    return each_of_triangle(
        first, last, a, lower, [&](const T* block, int64_t i, int64_t j) { out.off_diagonal(block, i, j); },
        [&](const T* block, int64_t i) { out.diagonal(block, i); });
  }
  const block_column<T, Base, true> out{size, xs, ys};
  const auto both = [&](const T* block, int64_t i, int64_t j) {
    out.direct(block, i, j, alpha);
    out.mirrored(block, i, j, alpha);
  };
  each_of_triangle(first, last, a, lower, both,
      [&](const T* block, int64_t i) { out.template symmetric<conjugated{}, false>(block, i, lower, true, alpha); });
}

}  // namespace qor::sparse
