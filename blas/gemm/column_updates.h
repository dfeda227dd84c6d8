// Products whose terms join C one by one: lanes run along its columns, and some columns share what they read of A.
#pragma once
#include "blas/prefetch.h"
#include "joined_terms.h"
#include "trans/tile.h"

namespace qor::blas::unpacked {

using namespace trans;

// Some steps of the depth for some columns of C.
template<class T, joining J, int Steps, int Columns, class X, class Change, class Factor>
void add_steps(
    int64_t rows, const X* x, int64_t ldx, const Change& change, const Factor (&t)[Columns][Steps], T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>;
  using V = register_of<T>;
  V v[Steps];
  // Few steps wait for C, many for the columns of X, where these are long and may come from memory.
  constexpr bool few = Steps < 4;
  const bool prefetches = few ? rows * sizeof(T) > 4096 : Steps == 8 && rows * sizeof(T) >= 8192;
  const prefetcher<T, few ? Columns : Steps> ahead(0, rows, few ? ldc : ldx);
  Factor own[Columns][Steps];  // which no store to C can change: registers keep them
  const auto updated = [&](int q, V sum) { return join_terms<J, Steps>(sum, [&](int l) { return own[q][l] * v[l]; }); };
  int64_t i = 0;
  if constexpr (Steps == 8 && J <= joining::halves) {  // four registers share what they read of t
    const X* column[Steps];
    for (int l = 0; l < Steps; ++l) column[l] = x + l * ldx;
    for (; i + 4 * L <= rows; i += 4 * L) {
      asm("" : "+r"(i));  // or the compiler keeps four pointers for every column
      if (prefetches)
        for (int64_t l = 0, row = ahead.of(i); l < Steps; ++l) __builtin_prefetch(column[l] + row);
      Change changed = change;
      if constexpr (requires { changed.by; }) changed.by = in_registers(changed.by);
      running_sum<V, J> sum[Columns][4];
      T* to[Columns];
#pragma GCC unroll 2
      for (int q = 0; q < Columns; ++q) {
        to[q] = c + i + q * ldc;
        asm("" : "+r"(to[q]));
#pragma GCC unroll 4
        for (int r = 0; r < 4; ++r) sum[q][r] = running_sum<V, J>(load<V>(to[q] + r * L));
      }
#pragma GCC unroll 8
      for (int l = 0; l < Steps; ++l) {
        Factor factors[Columns];
#pragma GCC unroll 2
        for (int q = 0; q < Columns; ++q) factors[q] = in_registers(t[q][l]);
#pragma GCC unroll 4
        for (int r = 0; r < 4; ++r) {
          const shared_values<T> value(changed(load_as<T>(column[l] + i + r * L)));
#pragma GCC unroll 2
          for (int q = 0; q < Columns; ++q) sum[q][r].add(l, factors[q] * value);
        }
      }
#pragma GCC unroll 2
      for (int q = 0; q < Columns; ++q)
#pragma GCC unroll 4
        for (int r = 0; r < 4; ++r) store(to[q] + r * L, sum[q][r].total());
    }
  }
#pragma GCC unroll 4
  for (int q = 0; q < Columns; ++q)
#pragma GCC unroll 8
    for (int l = 0; l < Steps; ++l) own[q][l] = t[q][l];
  for (; i + L <= rows; i += L) {
    if (prefetches && i % ahead.line == 0) {
      if constexpr (few)
        for (int q = 0; q < Columns; ++q) __builtin_prefetch(c + ahead.of(i) + q * ldc, 1);
      else
        for (int l = 0; l < Steps; ++l) __builtin_prefetch(x + ahead.of(i) + l * ldx);
    }
#pragma GCC unroll 8
    for (int l = 0; l < Steps; ++l) v[l] = change(load_as<T>(x + i + l * ldx));
#pragma GCC unroll 4
    for (int q = 0; q < Columns; ++q) store(c + i + q * ldc, updated(q, load<V>(c + i + q * ldc)));
  }
  for (; i < rows; ++i) {
    for (int l = 0; l < Steps; ++l) v[l] = change(load_one_as<T>(x + i + l * ldx));
    for (int q = 0; q < Columns; ++q) store_one(c + i + q * ldc, updated(q, load_one(c + i + q * ldc)));
  }
}

// C += change(X) t, lanes along the columns of X as it is stored; factors(l, j) gives t. A piece of X's rows
// stays in the cache while all columns of C pass.
template<class T, joining J, class X, class Change, class Factors>
void update(int64_t m, int64_t n, int64_t k, const X* x, int64_t ldx, const Change& change, const Factors& factors,
    T* c, int64_t ldc) {
  using Factor = decltype(factors(0, 0));
  constexpr int64_t piece = in_second_cache / 2 / sizeof(T);
  for (int64_t i = 0; i < m; i += piece) {
    const int64_t rows = std::min(piece, m - i);
    const auto columns = [&]<int Steps, int Columns>(int64_t l, int64_t j) {
      Factor t[Columns][Steps];
      for (int q = 0; q < Columns; ++q)
        for (int s = 0; s < Steps; ++s) t[q][s] = factors(l + s, j + q);
      add_steps<T, J>(rows, x + i + l * ldx, ldx, change, t, c + i + j * ldc, ldc);
    };
    const auto steps = [&]<int Steps>(int64_t l) {
      int64_t j = 0;
      if constexpr (Steps < 4)
        for (; j + 4 <= n; j += 4) columns.template operator()<Steps, 4>(l, j);
      if constexpr (Steps >= 4 && J >= joining::fours_in_pairs)
        if (n == 3) return columns.template operator()<Steps, 3>(l, 0);
      for (; j + 2 <= n; j += 2) columns.template operator()<Steps, 2>(l, j);
      if (j < n) columns.template operator()<Steps, 1>(l, j);
    };
    int64_t l = 0;
    for (; l + 8 <= k; l += 8) steps.template operator()<8>(l);
    if (l + 4 <= k) steps.template operator()<4>(l), l += 4;
    switch (k - l) {
      case 3: steps.template operator()<3>(l); break;
      case 2: steps.template operator()<2>(l); break;
      case 1: steps.template operator()<1>(l); break;
    }
  }
}

// C += A' t, a piece of A transposed at a time.
template<class T, joining J, class A, class Factors>
void update_transposed(
    int64_t m, int64_t n, int64_t k, const A* a, int64_t lda, const Factors& factors, T* c, int64_t ldc) {
  transposed_piece<T, A> x(k);
  for (int64_t i = 0; i < m; i += x.rows)
    for (int64_t l0 = 0; l0 < k; l0 += x.steps) {
      const int64_t rows = std::min(x.rows, m - i), steps = std::min(x.steps, k - l0);
      copy_transposed<transposition::transposed>(rows, steps, a + l0 + i * lda, lda, x.at, x.rows);
      update<T, J>(
          rows, n, steps, x.at, x.rows, unchanged<T>{}, [&](int64_t l, int64_t j) { return factors(l0 + l, j); }, c + i,
          ldc);
    }
}

}  // namespace qor::blas::unpacked
