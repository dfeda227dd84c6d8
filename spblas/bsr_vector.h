// One thread's piece of a product of a block matrix with a vector. Small blocks are summed before alpha meets
// them; larger ones add every product to y at once.
#pragma once
#include <array>
#include <string_view>

#include "block_column.h"
#include "numeric/block_lines.h"

namespace qor::spblas {

// A block row of N rows: some blocks at a time, each with sums of its own.
template<int N, class T, class Int>
void sum_block_row(const block_rows<T, Int>& a, int64_t i, const T& alpha, const T* x, const T& beta, T* y) {
  constexpr int sums = std::is_same_v<T, cdouble> ? 1 : std::is_same_v<T, float> ? 4 : 2;
  constexpr bool singles_join = std::is_same_v<T, cfloat> && N >= 5;
  T sum[sums][N] = {};
  const auto add = [&]<term_order O>(T(&to)[N], int64_t p) {
    const T *block = a.block(p), *from = x + a.column(p) * N;
#pragma GCC unroll 6
    for (int r = 0; r < N; ++r) to[r] = to[r] + short_sum<O>(block + r * N, 1, from, N);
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

// The same for blocks that are stored by columns: one after another, all rows together.
template<int N, class T, class Int>
void sum_block_columns(const block_rows<T, Int>& a, int64_t i, const T& alpha, const T* x, const T& beta, T* y) {
  using rows = short_line<T, N>;
  typename rows::type sum{};
  a.each(i, [&](const T* block, int64_t j) {
    const auto term = [&](int k) { return x[j * N + k] * rows::template load_from<false>(block + k * N, 1); };
    if constexpr (N == 2 && std::is_same_v<T, double> && sizeof(Int) == 4) sum = (sum + term(0)) + term(1);
    else {
      constexpr bool pairs = single_pairs<T> == term_order::pairs && N >= 4;
      auto own = pairs ? (term(0) + term(1)) + (term(2) + term(3)) : term(0);
      for (int k = pairs ? 4 : 1; k < N; ++k) own = own + term(k);
      sum = sum + own;
    }
  });
  rows::store_to(y, is_zero(beta) ? alpha * sum : beta * rows::template load_from<false>(y, 1) + alpha * sum);
}

template<int Base, class T, class Int>
void bsr_times_vector(
    int64_t first, int64_t last, const block_rows<T, Int>& a, const T& alpha, const T* x, const T& beta, T* y) {
  for_size(a.size, [&](auto size) {
    if constexpr (constant_size<decltype(size)> >= 2)
      for (int64_t i = first; i < last; ++i)
        if constexpr (Base == 0) sum_block_row<size>(a, i, alpha, x, beta, y + i * size);
        else sum_block_columns<size>(a, i, alpha, x, beta, y + i * size);
    else {
      const dense_view<T, 1, false> rows{y, 1};
      const block_column<T, Base, true, decltype(size)> out{size, x, y};
      for (int64_t i = first; i < last; ++i) {
        scale_rows(rows, i * size, size, beta);
        a.each(i, [&](const T* block, int64_t j) { out.direct(block, i, j, alpha); });
      }
    }
  });
}

// How the row r of a symmetric diagonal block joins its element of y. Entry k joins by itself as (alpha a) x; in round
// brackets alpha multiplies a sum of products, square ones add up (0 + 2) + (1 + 3) or 0 + 1 before they join. Entries
// that aren't named join as a (alpha x): those left of the diagonal first, those right of it last.
template<int N> using row_orders = std::array<std::string_view, N>;
template<class T, int N> constexpr row_orders<N> orders_within_block(bool diagonal_last) {
  constexpr bool single = std::is_same_v<T, float>;
  if constexpr (N == 2) return {"(01)", "(01)"};
  else if constexpr (N == 3) return {"(120)", "(021)", "(012)"};
  else if constexpr (N == 4) return {"(0123)", "(0123)", "(0123)", "(0123)"};
  else if constexpr (N == 5) {
    if (!diagonal_last) return {"12340", "23(41)", "3(42)", "(43)", "4"};
    if (is_complex<T>) return {"0", "(01)", "[01]2", "[01](23)", "[0123]4"};
    return single ? row_orders<N>{"0", "01", "(01)2", "(0123)", "[0123]4"}
                  : row_orders<N>{"0", "01", "(01)2", "(012)3", "(01234)"};
  } else {
    if (!diagonal_last) return {"123450", "234(51)", "34(52)", "4(53)", "(54)", "5"};
    if (is_complex<T>) return {"0", "(01)", "[01]2", "[01](23)", "[0123]4", "[0123](45)"};
    return {"0", "01", "(01)2", "(012)3", "(0123)4", single ? "[0123](45)" : "(012345)"};
  }
}

// How blocks of 2 to 6 rows beside the diagonal join y: directly, and mirrored.
struct orders_beside_diagonal {
  std::array<term_order, 5> direct, mirrored;
};
template<class T, int Base> constexpr orders_beside_diagonal orders_beside() {
  using enum term_order;
  constexpr bool single = std::is_same_v<T, float>;
  if (Base == 0)
    return {single ? std::array{rising, rising, pairs, pairs, pairs} : std::array{rising, rising, rising, none, none},
        {rising, rising, rising, none, none}};
  if (single) return {{rising, rising, rising, pairs, pairs}, {rising, rising, pairs, pairs, pairs}};
  return {{rising, rising, std::is_same_v<T, double> ? falling : rising, none, none},
      {rising, rising, rising, rising, rising}};
}

// Symmetric blocks of 2 to 6 rows sum some products before alpha meets them.
template<int Base, class T, int N> struct short_symmetric {
  static constexpr std::integral_constant<int, N> size{};
  T alpha;
  const T* x;
  T* y;

  template<term_order O> void add(const T* a, int64_t step, int64_t along, int64_t in, int64_t out) const {
    add_short_sums<false, O>(a, size, step, along, alpha, x + in * N, y + out * N);
  }
  void off_diagonal(const T* a, int64_t i, int64_t j) const {
    constexpr int64_t row = Base == 0 ? N : 1, column = Base == 0 ? 1 : N;
    constexpr auto orders = orders_beside<T, Base>();
    constexpr term_order direct = orders.direct[N - 2], mirrored = orders.mirrored[N - 2];
    const block_column<T, Base, true, std::integral_constant<int, N>> one_by_one{size, x, y};
    if constexpr (direct == term_order::none) one_by_one.direct(a, i, j, alpha);
    else add<direct>(a, row, column, j, i);
    if constexpr (mirrored == term_order::none) one_by_one.template mirrored<entry_use{}, sum_order{}>(a, i, j, alpha);
    else add<mirrored>(a, column, row, i, j);
  }

  // A line holds its part of the triangle before its diagonal, or behind it.
  template<bool DiagonalLast> void diagonal(const T* a, int64_t i) const {
    [&]<int... R>(std::integer_sequence<int, R...>) {
      ((y[i * N + R] = block_row<DiagonalLast, R>{a, x + i * N, alpha}.join(y[i * N + R])), ...);
    }(std::make_integer_sequence<int, N>());
  }

  template<bool DiagonalLast, int R> struct block_row {
    static constexpr std::string_view order = orders_within_block<T, N>(DiagonalLast)[R];
    const T *a, *x;
    T alpha;

    T entry(int k) const { return a[(k < R) == DiagonalLast ? R * N + k : k * N + R]; }
    T scaled(int k) const { return alpha * entry(k) * x[k]; }
    T add_unnamed(T y, int from, int to) const {
      for (int k = from; k < to; ++k)
        if (order.find(char('0' + k)) == order.npos) y = y + entry(k) * (alpha * x[k]);
      return y;
    }
    T join(T y) const { return add_unnamed(add_named(add_unnamed(y, 0, R)), R, N); }
    template<std::size_t At = 0> T add_named(T y) const {
      if constexpr (At == order.size()) return y;
      else if constexpr (order[At] != '(' && order[At] != '[') return add_named<At + 1>(y + scaled(order[At] - '0'));
      else {
        constexpr std::size_t count = order.find_first_of(")]", At) - At - 1;
        constexpr const char* k = order.data() + At + 1;
        T sum{};
        if constexpr (order[At] == '[')
          sum = count == 2 ? scaled(0) + scaled(1) : (scaled(0) + scaled(2)) + (scaled(1) + scaled(3));
        else {
          T entries[count], elements[count];
          for (std::size_t q = 0; q < count; ++q) entries[q] = entry(k[q] - '0'), elements[q] = x[k[q] - '0'];
          sum = alpha * short_sum<single_pairs<T>>(entries, 1, elements, count);
        }
        return add_named<At + count + 2>(y + sum);
      }
    }
  };
};

// Only adds. With an upper triangle x and y begin at the piece's own first block row.
template<int Base, class T, class Int>
void bsr_symmetric_times_vector(
    int64_t first, int64_t last, bool lower, const block_rows<T, Int>& a, const T& alpha, const T* x, T* y) {
  const int64_t window = lower ? 0 : first * a.size;
  const T* xs = x - window;
  T* ys = y - window;
  for_size(a.size, [&](auto size) __attribute__((noinline)) {  // limits of inlining hold for each size
    if constexpr (constant_size<decltype(size)> >= 2) {
      const short_symmetric<Base, T, size> out{alpha, xs, ys};
      const auto off = [&](const T* block, int64_t i, int64_t j) { out.off_diagonal(block, i, j); };
      const auto on = [&](const T* block, int64_t i) {
        lower == (Base == 0) ? out.template diagonal<true>(block, i) : out.template diagonal<false>(block, i);
      };
      each_of_triangle(first, last, a, lower, off, on);
    } else {
      const block_column<T, Base, true, decltype(size)> out{size, xs, ys};
      const auto both = [&](const T* block, int64_t i, int64_t j) {
        out.direct(block, i, j, alpha);
        out.mirrored(block, i, j, alpha);
      };
      each_of_triangle(first, last, a, lower, both, [&](const T* block, int64_t i) {
        out.template symmetric<conjugated{}, false>(block, i, lower, true, alpha, is_complex<T> ? T{} : -T{});
      });
    }
  });
}

}  // namespace qor::spblas
