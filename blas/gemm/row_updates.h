// Products with less than four rows, whose terms join C one by one: lanes run along the rows.
#pragma once
#include "column_products.h"
#include "column_updates.h"

namespace qor::blas::unpacked {

// What happens to B's values on their way into a product with few rows.
template<transposition Form, class T, bool Scaled> struct scaled_form {
  factor<T> by;
  register_of<T> operator()(register_of<T> v) const {
    v = in_form<Form, T>(v);
    if constexpr (Scaled) return by * v;
    else return v;
  }
};

// Room for up to four rows of C, or partial sums of one, on which lanes run along the columns of C.
template<class T> struct long_rows {
  static constexpr int64_t count = 4, width = on_stack / count / sizeof(T);
  alignas(16) T at[count][width];
};

// Less than four rows, which are taken out of C: there its elements lie Down and Right apart. add(first, columns, rows,
// scaled) adds the terms of some columns.
template<int64_t Down, int64_t Right, class T, class Add>
void update_few_rows(int64_t m, int64_t n, int64_t k, const T& alpha, T* c, int64_t ldc, const Add& add) {
  constexpr int64_t width = long_rows<T>::width;
  alignas(16) T rows[4 * width];  // room for one more spares a warning: loops go by fours
  for (int64_t j = 0; j < n; j += width, c += width * ldc) {
    const int64_t columns = std::min(width, n - j);
    const auto each = [&](const auto& use) {
      for (int64_t q = 0; q < columns; ++q)
        for (int64_t r = 0; r < m; ++r) use(c[r + q * ldc], rows[r * Down + q * Right]);
    };
    const auto add_rows = [&](auto scaled) {
      each([](const T& old, T& sum) { sum = old; });
      add(j, columns, rows, scaled);
    };
    if constexpr (is_complex<T>) add_scaled(alpha, k, add_rows, each);
    else if (is_one(alpha)) add_rows(std::false_type());
    else add_rows(std::true_type());
    each([](T& to, const T& sum) { to = sum; });
  }
}

// C += A (alpha B) for few rows: lanes run along the columns of C, and squares of B's registers, which run along the
// depth, are transposed on their way.
template<class T, joining J, int Rows, bool Scaled, class A>
void add_by_squares(
    int64_t n, int64_t k, const T& alpha, const A* a, int64_t lda, const T* b, int64_t ldb, T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>, groups = Rows == 1 ? 4 : 2;  // registers side by side
  constexpr int64_t piece = in_first_cache / sizeof(factor<A>) / Rows / 8 * 8;  // whole groups of terms
  using V = register_of<T>;
  factor<A> values[Rows][piece];
  const factor<T> scale(alpha);
  for (int64_t l0 = 0; l0 < k; l0 += piece) {
    const int64_t depth = std::min(piece, k - l0);
    for (int r = 0; r < Rows; ++r)
      for (int64_t l = 0; l < depth; ++l) values[r][l] = factor<A>(a[r + (l0 + l) * lda]);
    const auto columns = [&]<int Groups, int Lanes>(int64_t j) {  // Lanes columns a register
      V sum[Groups][Rows] = {};
      const auto each = [&](const auto& use) {
        for (int g = 0; g < Groups; ++g)
          for (int r = 0; r < Rows; ++r)
            for (int q = 0; q < Lanes; ++q) use(sum[g][r], q, c[r + (j + g * Lanes + q) * ldc]);
      };
      each([&](V& v, int q, T& x) { set_lane<T, L>(v, q, x); });
      const prefetcher<T, Groups * Lanes> ahead(0, depth, ldb);
      const auto add = [&]<int Steps>(int64_t l) {
        if constexpr (L == 1 && Steps == 8) {  // nothing to transpose: columns share what they read of A
          for (int g = 0; g < Groups; ++g)
            for (int i = 0; i < Steps; i += ahead.line) __builtin_prefetch(b + l0 + ahead.of(l) + i + (j + g) * ldb);
          running_sum<V, J> running[Groups][Rows];
#pragma GCC unroll 4
          for (int g = 0; g < Groups; ++g)
            for (int r = 0; r < Rows; ++r) running[g][r] = running_sum<V, J>(sum[g][r]);
#pragma GCC unroll 8
          for (int s = 0; s < Steps; ++s) {
            factor<A> factors[Rows];
            for (int r = 0; r < Rows; ++r) factors[r] = in_registers(values[r][l + s]);
#pragma GCC unroll 4
            for (int g = 0; g < Groups; ++g) {
              const V v = load<V>(b + l0 + l + s + (j + g) * ldb);
              const shared_values<T> value(Scaled ? scale * v : v);
              for (int r = 0; r < Rows; ++r) running[g][r].add(s, factors[r] * value);
            }
          }
#pragma GCC unroll 4
          for (int g = 0; g < Groups; ++g)
            for (int r = 0; r < Rows; ++r) sum[g][r] = running[g][r].total();
          return;
        }
#pragma GCC unroll 4
        for (int g = 0; g < Groups; ++g) {
          const T* from = b + l0 + l + (j + g * Lanes) * ldb;
          if constexpr (Steps * sizeof(T) >= 64)  // lines of each column
            for (int q = 0; q < Lanes; ++q)
              for (int i = 0; i < Steps; i += ahead.line) __builtin_prefetch(from - l + ahead.of(l) + i + q * ldb);
          V v[Steps];
          if constexpr (Lanes == L && Steps % L == 0)
#pragma GCC unroll 8
            for (int s = 0; s < Steps; s += L) {
#pragma GCC unroll 4
              for (int q = 0; q < L; ++q)  // four floats are loaded as a whole anyway
                v[s + q] = L < 4 ? load_whole<V>(from + s + q * ldb) : load<V>(from + s + q * ldb);
              transpose_square<L>(v + s);
            }
          else
            for (int s = 0; s < Steps; ++s) {
              v[s] = V{};
              for (int q = 0; q < Lanes; ++q) set_lane<T, L>(v[s], q, from[s + q * ldb]);
            }
          if constexpr (Scaled)
#pragma GCC unroll 8
            for (int s = 0; s < Steps; ++s) v[s] = scale * v[s];
#pragma GCC unroll 4
          for (int r = 0; r < Rows; ++r)
            sum[g][r] = join_terms<J, Steps>(sum[g][r], [&](int s) { return values[r][l + s] * v[s]; });
        }
      };
      int64_t l = 0;
      for (; l + 8 <= depth; l += 8) add.template operator()<8>(l);
      for (; l < depth; ++l) add.template operator()<1>(l);
      each([&](V& v, int q, T& x) { x = lane<T, L>(v, q); });
    };
    int64_t j = 0;
    for (; j + groups * L <= n; j += groups * L) columns.template operator()<groups, L>(j);
    for (; j + L <= n; j += L) columns.template operator()<1, L>(j);
    for (; j < n; ++j) columns.template operator()<1, 1>(j);
  }
}

}  // namespace qor::blas::unpacked
