// Rows of blocks times a dense matrix. Some lines of C go through all blocks of a row in registers: where C lies by
// rows, lines of B join them, each times a single value of a block; where it lies by columns, lines of the blocks, each
// times a single value of B.
#pragma once
#include "numeric/sparse_rows.h"
#include "numeric/block_lines.h"

namespace qor::sparse {

// What C := beta C + alpha A B adds first.
enum class gathered_by {
  products,  // (alpha a) b or a (alpha b) one by one from 0, beta C at the end
  blocks,  // alpha times each block's sum from 0, beta C at the end
  into_c,  // the same from beta C on
  whole_rows  // one sum, then beta C + alpha times it
};
template<class T> constexpr gathered_by order_of_dense(int size, bool all_by_columns) {
  const bool small = size == 2 || size == 3;
  if (!is_complex<T> && all_by_columns) return small ? gathered_by::whole_rows : gathered_by::into_c;
  return small ? gathered_by::blocks : gathered_by::products;
}

template<gathered_by G, int Size, bool ByColumns, bool DenseByColumns, class T, class Int> struct blocks_times_dense {
  const block_rows<T, Int>& a;
  T alpha, beta;
  dense_operands<T> with;

  // Rows or columns of C from `line` on, of each the values from `first` on.
  template<int Lines, int W> void tile(int64_t i, int64_t line, int64_t first) const {
    using strip = short_line<T, W>;
    using values = typename strip::type;
    const int64_t n = Size > 0 ? Size : a.size;
    T* const c = with.c + (DenseByColumns ? line * with.ldc + i * n + first : (i * n + line) * with.ldc + first);
    values sums[Lines];
    for (int q = 0; q < Lines; ++q) {
      sums[q] = values{};
      if (G == gathered_by::into_c && !is_zero(beta))
        sums[q] = beta * strip::template load_from<false>(c + q * with.ldc, 1);
    }
    a.each(i, [&](const T* block, int64_t column) {
      const T* const b = with.b + column * n * (DenseByColumns ? 1 : with.ldb);
      const auto along = [&](int64_t k) {
        if constexpr (!DenseByColumns) return strip::template load_from<false>(b + k * with.ldb + first, 1);
        else return strip::template load_from<!ByColumns>(block + (ByColumns ? k * n + first : first * n + k), n);
      };
      const auto single = [&](int q, int64_t k) {
        if constexpr (DenseByColumns) return b[(line + q) * with.ldb + k];
        else return block[ByColumns ? k * n + line + q : (line + q) * n + k];
      };
      if constexpr (G == gathered_by::products || G == gathered_by::whole_rows)
        for (int64_t k = 0; k < n; ++k) {
          const values v = along(k);
#pragma GCC unroll 4
          for (int q = 0; q < Lines; ++q)
            sums[q] = sums[q] + (G == gathered_by::products ? alpha * single(q, k) : single(q, k)) * v;
        }
      else {
        values products[Lines] = {};
        for (int64_t k = 0; k < n; ++k) {
          const values v = along(k);
#pragma GCC unroll 4
          for (int q = 0; q < Lines; ++q) products[q] = products[q] + single(q, k) * v;
        }
        // Single complex columns by themselves, one alone or a third one, turn the three products of a row.
        if constexpr (std::is_same_v<T, cfloat> && Size == 3 && !DenseByColumns && W == 1)
          if (with.columns == 1 || with.columns == 3)
            for (int q = 0; q < Lines; ++q) {
              const auto product = [&](int k) { return single(q, k) * along(k); };
              products[q] = q == 0 ? (product(0) + product(2)) + product(1) : (product(1) + product(2)) + product(0);
            }
#pragma GCC unroll 4
        for (int q = 0; q < Lines; ++q) sums[q] = sums[q] + alpha * products[q];
      }
    });
    for (int q = 0; q < Lines; ++q) {
      T* const to = c + q * with.ldc;
      if (G == gathered_by::whole_rows) sums[q] = alpha * sums[q];
      if (G != gathered_by::into_c && !is_zero(beta))
        sums[q] = beta * strip::template load_from<false>(to, 1) + sums[q];
      strip::store_to(to, sums[q]);
    }
  }

  void run(int64_t start, int64_t end) const {
    const int64_t n = a.size;
    constexpr bool longer = is_complex<T> && Size == 0;  // single values cost more there: more must meet them
    for (int64_t i = start; i < end; ++i)
      in_groups<DenseByColumns ? 0 : Size, 1, longer ? 2 : 4>(
          DenseByColumns ? with.columns : n, [&]<int Lines>(int64_t line) {
            in_groups<DenseByColumns ? Size : 0, lanes_per_register<T>, longer ? 4 : 2>(
                DenseByColumns ? n : with.columns, [&]<int W>(int64_t first) { tile<Lines, W>(i, line, first); });
          });
  }
};

template<class T, class Int>
int64_t multiply_dense(int64_t start, int64_t end, const block_rows<T, Int>& a, const T& alpha, const T& beta,
    const dense_operands<T>& with, bool by_columns, bool all_by_columns) {
  const auto run = [&]<bool ByColumns, bool DenseByColumns, bool All>() {
    by_size<2, 3>(a.size, [&](auto size) {
      blocks_times_dense<order_of_dense<T>(size, All), size, ByColumns, DenseByColumns, T, Int>{a, alpha, beta, with}
          .run(start, end);
    });
  };
  if (!by_columns)
    a.by_columns ? run.template operator()<true, false, false>() : run.template operator()<false, false, false>();
  else if (all_by_columns && !is_complex<T>) run.template operator()<true, true, true>();
  else a.by_columns ? run.template operator()<true, true, false>() : run.template operator()<false, true, false>();
  return 0;
}

}  // namespace qor::sparse
