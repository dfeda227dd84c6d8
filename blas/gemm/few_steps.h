// Products of few steps with a transposed A: their terms are added one by one wherever they stand, and lanes run along
// the rows of C. What takes the time is C: it is passed over once.
#pragma once
#include "column_updates.h"

namespace qor::blas::unpacked {

enum class joins { overwriting, scaled, unscaled };

template<transposition FormA, transposition FormB, int Steps, joins Joins, class T, class A>
void add_few_steps(int64_t m, int64_t n, const T& alpha, const A* a, int64_t lda, const T* b, int64_t ldb,
    const T& beta, T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>;
  using V = register_of<T>;
  const factor<T> by(alpha), old(beta);
  transposed_piece<T, A> x(Steps);
  for (int64_t i0 = 0; i0 < m; i0 += x.rows) {
    const int64_t rows = std::min(x.rows, m - i0);
    copy_transposed<FormA>(rows, Steps, a + i0 * lda, lda, x.at, x.rows);
    const auto columns = [&, by, old, ld = ldc]<int Columns>(int64_t j) {  // copies stay in registers
      factor_of<A, T> t[Columns][Steps];
      for (int q = 0; q < Columns; ++q)
        for (int l = 0; l < Steps; ++l)
          t[q][l] = factor_of<A, T>(conj_if<(FormB == transposition::conjugated)>(
              FormB == transposition::none ? b[l + (j + q) * ldb] : b[j + q + l * ldb]));
      T* to = c + i0 + j * ld;
      const A* from = x.at;
      const int64_t next = x.rows;
      const auto sum = [&](int q, const V(&v)[Steps]) {
        return join_terms<joining::straight, Steps>(V{}, [&](int l) { return t[q][l] * v[l]; });
      };
      const auto result = [&](int q, V before, const V(&v)[Steps]) {
        const V product = by * sum(q, v);
        return Joins == joins::overwriting ? product : old * before + product;
      };
      const prefetcher<T, Columns> ahead(0, rows, ld);
      V v[Steps];
      int64_t i = 0;
      for (; i + L <= rows; i += L, to += L, from += L) {
        if (i % ahead.line == 0)
          for (int q = 0; q < Columns; ++q) __builtin_prefetch(to - i + ahead.of(i) + q * ld, 1);
        for (int l = 0; l < Steps; ++l) v[l] = load_as<T>(from + l * next);
        V results[Columns], all{};
        constexpr bool checks = Joins == joins::unscaled && is_complex<T>;
#pragma GCC unroll 4
        for (int q = 0; q < Columns; ++q) {
          T* const at = to + q * ld;
          if constexpr (checks) all += results[q] = load<V>(at) + sum(q, v);
          else store(at, Joins == joins::unscaled ? load<V>(at) + sum(q, v) : result(q, load<V>(at), v));
        }
        if constexpr (checks) {  // products by 1 + 0i show only where numbers aren't finite
          const bool finite = _mm_test_all_ones((__m128i)(all - all == V{}));
#pragma GCC unroll 4
          for (int q = 0; q < Columns; ++q)
            store(to + q * ld, finite ? results[q] : result(q, load<V>(to + q * ld), v));
        }
      }
      for (; i < rows; ++i, ++to, ++from) {
        for (int l = 0; l < Steps; ++l) v[l] = load_one_as<T>(from + l * next);
        for (int q = 0; q < Columns; ++q) store_one(to + q * ld, result(q, load_one(to + q * ld), v));
      }
    };
    int64_t j = 0;
    for (; j + 4 <= n; j += 4) columns.template operator()<4>(j);
    for (; j < n; ++j) columns.template operator()<1>(j);
  }
}

// C := alpha op(A) op(B) + beta C, if there are so few steps. Returns the number of columns that it has done: all of
// them up to three steps. Up to seven, real columns of a plain B add up alike but for the last one of an odd number.
template<transposition FormA, transposition FormB, class T, class A>
int64_t add_few_steps(int64_t m, int64_t n, int64_t k, const T& alpha, const A* a, int64_t lda, const T* b, int64_t ldb,
    const T& beta, T* c, int64_t ldc) {
  constexpr int most = !is_complex<T> && FormB == transposition::none ? 7 : 3;
  const int64_t columns = k < 1 || k > most ? 0 : k > 3 ? n / 2 * 2 : n;
  if (columns == 0) return 0;
  const auto steps = [&]<int Steps>() {
    const auto joined = [&]<joins Joins>() {
      add_few_steps<FormA, FormB, Steps, Joins>(m, columns, alpha, a, lda, b, ldb, beta, c, ldc);
    };
    if (is_zero(beta)) joined.template operator()<joins::overwriting>();
    else if (is_one(alpha) && is_one(beta)) joined.template operator()<joins::unscaled>();
    else joined.template operator()<joins::scaled>();
  };
  [&]<int... S>(std::integer_sequence<int, S...>) {
    ((k == S + 1 ? steps.template operator()<S + 1>() : void()), ...);
  }(std::make_integer_sequence<int, most>());
  return columns;
}

}  // namespace qor::blas::unpacked
