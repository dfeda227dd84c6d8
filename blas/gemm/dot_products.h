// Products with a transposed A, whose elements are summed along the depth before they meet C. The order of a sum is
// part of the result, and it differs by operation, precision and place in C. Sums go four abreast.
#pragma once
#include "gemm.h"
#include "numeric/caches.h"
#include "numeric/ordered_sum.h"
#include "numeric/work_array.h"
#include "row_updates.h"

namespace qor::blas::unpacked {

// The order of a sum depends on the place of its element: sum<order>() is called with it.
template<class T, class A, transposition FormA, transposition FormB, class Sum>
inline auto by_place(int64_t i, int64_t j, int64_t m, int64_t n, const Sum& sum) {
  using enum join;
  const bool last_column = j == n - 1 && n % 2 == 1, last_row = i == m - 1 && m % 2 == 1, whole_four = i < m / 4 * 4;
  if constexpr (std::is_same_v<T, cfloat>)
    return last_row ? sum.template operator()<sum_order{2, 1, 8, pairs, halves, leftover::second_round}>()
                    : sum.template operator()<sum_order{2, 1, 4}>();
  else if constexpr (std::is_same_v<T, cdouble>) {
    constexpr bool four_sums =
        std::is_same_v<A, T> ? FormA == transposition::transposed : FormB == transposition::transposed;
    if constexpr (four_sums)
      if (last_row) return sum.template operator()<sum_order{4, 1, 4, pairs, in_order}>();
    return sum.template operator()<sum_order{}>();
  } else if constexpr (std::is_same_v<T, double>) {
    if (!last_column)
      return j % 2 == 0 ? sum.template operator()<sum_order{2, 2, 8}>() : sum.template operator()<sum_order{2, 1, 8}>();
    return whole_four ? sum.template operator()<sum_order{2, 1, 2}>() : sum.template operator()<sum_order{2, 4, 8}>();
  } else {
    if (!last_column)
      return j % 2 == 0 ? sum.template operator()<sum_order{4, 2, 8}>() : sum.template operator()<sum_order{4, 1, 8}>();
    return whole_four ? sum.template operator()<sum_order{4, 1, 4}>() : sum.template operator()<sum_order{4, 2, 8}>();
  }
}

// A complex double is added as the register it fills.
template<class T> using summand = std::conditional_t<sizeof(T) == 16, register_of<T>, T>;
inline cdouble value_of(f64x2 v) { return {v[0], v[1]}; }
template<class T> inline T value_of(T x) { return x; }

// The products of N elements of C, over contiguous columns of A and of op(B).
template<class T, class A, transposition FormA, int N> struct products_abreast {
  using sum = abreast<summand<T>, N>;
  const A* a[N];
  const T* b[N];
  int64_t next = 0;                                            // from these columns of A to those that follow

  sum one(int64_t k) const {
    sum p;
    for (int r = 0; r < N; ++r)
      if constexpr (sizeof(T) == 16) p.each[r] = product(a[r] + k, b[r] + k);
      else p.each[r] = conj_if<(FormA == transposition::conjugated)>(a[r][k]) * b[r][k];
    return p;
  }
  template<int L> requires(L == lanes_per_register<T> && L > 1) lanes<sum, L> vector(int64_t k) const {
    fetch<L>(k);
    lanes<sum, L> p;
    for (int r = 0; r < N; ++r) p.each[r] = product(a[r] + k, b[r] + k);
    return p;
  }

private:
  template<int L> void fetch(int64_t k) const {  // a line of each in turn
    if constexpr (N == 4) __builtin_prefetch(a[k / L % 4] + k + next, 0, 2);
  }
  static register_of<T> product(const A* x, const T* y) {
    if constexpr (std::is_same_v<A, T>)
      return multiply<T>(in_form<FormA, T>(load<register_of<T>>(x)), load<register_of<T>>(y));
    else return load_as<T>(x) * load<register_of<T>>(y);
  }
};

template<class T, class A, transposition FormA, transposition FormB> struct dot_products {
  int64_t m, n, k;
  T alpha;
  const A* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;
  static_assert(is_complex<T> || FormB == transposition::none);  // others join in fours

  void run() const {
    if constexpr (FormB == transposition::none) columns(0, n, b, ldb);
    else m < 4 && n >= 16 ? by_rows() : by_copied_rows();
  }

private:
  void finish(int64_t i, int64_t j, const T& sum) const { join_c(c[i + j * ldc], sum, alpha, beta); }

  // use(sum) where the order of the element (i, j) is known: returned through branches, sums would go by memory.
  template<class Terms, class Use> void sum_up(int64_t i, int64_t j, const Terms& terms, const Use& use) const {
    using S = decltype(qor::detail::single_term(terms, 0));
    by_place<T, A, FormA, FormB>(i, j, m, n, [&]<sum_order O>() { use(ordered_sum<O, S>(k, terms)); });
  }

  // Of a matrix, the columns after the four that x begins with, line by line.
  static void prefetch_next(const A* x, int64_t ldx, int64_t l) {
    if (l % per_cache_line<A> == 0)
      for (int r = 4; r < 8; ++r) __builtin_prefetch(x + l + r * ldx, 0, 2);
  }

  // Four rows of two real columns, or two rows of four, share what they read. The terms of every second column go to
  // two sums in turn.
  template<bool TwoRows> void two_by_four(int64_t i, int64_t j, const T* y, int64_t ldy) const {
    constexpr int L = lanes_per_register<T>;
    using V = register_of<T>;
    const T *const x = a + i * lda, *const two = TwoRows ? x : y, *const four = TwoRows ? y : x;
    const int64_t ld_two = TwoRows ? lda : ldy, ld_four = TwoRows ? ldy : lda;
    detail::tile_sums<V> sum;
    V other0{}, other1{}, other2{}, other3{};
    const auto each_other = [&](const auto& use) QOR_INLINE {
      if constexpr (TwoRows) use(sum.s0, other0), use(sum.s2, other1), use(sum.t0, other2), use(sum.t2, other3);
      else use(sum.s0, other0), use(sum.s1, other1), use(sum.s2, other2), use(sum.s3, other3);
    };
    int64_t l = 0;
    for (; l + 8 <= k; l += 8) {
      prefetch_next(four, ld_four, l);
#pragma GCC unroll 4
      for (int64_t s = l; s < l + 8; s += L) {
        const T* const from = four + s;
        detail::depth_step(*reinterpret_cast<const V*>(two + s), *reinterpret_cast<const V*>(two + s + ld_two), from,
            from + ld_four, from + 2 * ld_four, from + 3 * ld_four, sum);
        each_other([](V& now, V& next) { std::swap(now, next); });
      }
    }
    each_other([](V& all, V& rest) { all += rest; });
    const V joined[2][4] = {{sum.s0, sum.s1, sum.s2, sum.s3}, {sum.t0, sum.t1, sum.t2, sum.t3}};
    T total[2][4];
#pragma GCC unroll 2
    for (int p = 0; p < 2; ++p)
#pragma GCC unroll 4
      for (int q = 0; q < 4; ++q) total[p][q] = join_lanes<join::halves, T, L>(joined[p][q]);
    for (; l < k; ++l)
#pragma GCC unroll 2
      for (int p = 0; p < 2; ++p)
#pragma GCC unroll 4
        for (int q = 0; q < 4; ++q) total[p][q] += two[l + p * ld_two] * four[l + q * ld_four];
#pragma GCC unroll 2
    for (int p = 0; p < 2; ++p)
#pragma GCC unroll 4
      for (int q = 0; q < 4; ++q) finish(i + (TwoRows ? p : q), j + (TwoRows ? q : p), total[p][q]);
  }

  // Four rows of one or two complex columns. A conjugated number is multiplied by the parts of the other one exchanged.
  template<int Columns> void four_complex_rows(int64_t i, int64_t j, const T* y, int64_t ldy) const {
    constexpr int L = lanes_per_register<T>, block = sizeof(T) == 8 ? 4 : 1;  // terms that their order takes at a time
    constexpr bool conjugated = FormA == transposition::conjugated;
    using V = register_of<T>;
    const T* const x = a + i * lda;
    running_sum<V, joining::straight> sum[Columns][4];
#pragma GCC unroll 2
    for (int q = 0; q < Columns; ++q)
#pragma GCC unroll 4
      for (int r = 0; r < 4; ++r) sum[q][r] = running_sum<V, joining::straight>(V{});
    const auto step = [&](int64_t l) QOR_INLINE {
      factor<T> t[Columns];
#pragma GCC unroll 2
      for (int q = 0; q < Columns; ++q) {
        const V v = load<V>(y + l + q * ldy);
        t[q].re = conjugated ? imag_twice(v) : real_twice(v), t[q].im = conjugated ? -real_twice(v) : imag_twice(v);
      }
#pragma GCC unroll 4
      for (int r = 0; r < 4; ++r) {
        shared_values<T> value(load<V>(x + l + r * lda));
        if constexpr (conjugated) std::swap(value.straight, value.crossed);
#pragma GCC unroll 2
        for (int q = 0; q < Columns; ++q) sum[q][r].add(0, t[q] * value);
      }
    };
    int64_t l = 0;
    for (; l + 4 * L <= k; l += 4 * L)
#pragma GCC unroll 4
      for (int s = 0; s < 4; ++s) {
        __builtin_prefetch(x + l + (4 + s) * lda, 0, 2);  // lines of the next rows
        step(l + s * L);
      }
    for (const int64_t end = k / block * block; l < end; l += L) step(l);
    for (int q = 0; q < Columns; ++q)
      for (int r = 0; r < 4; ++r) {
        T total = join_lanes<join::halves, T, L>(sum[q][r].total());
        for (int64_t s = l; s < k; ++s) total = total + conj_if<conjugated>(x[s + r * lda]) * y[s + q * ldy];
        finish(i + r, j + q, total);
      }
  }

  // Columns first .. first + count - 1 of C, from as many contiguous columns of op(B). Sums that go abreast
  // have one order: four rows of a column, or every second column of a row.
  void columns(int64_t first, int64_t count, const T* y, int64_t ldy) const {
    const auto put = [&]<int N>(int64_t i, int64_t j, int64_t down, int64_t right) {
      products_abreast<T, A, FormA, N> terms;
      for (int r = 0; r < N; ++r) terms.a[r] = a + (i + r * down) * lda, terms.b[r] = y + (j + r * right) * ldy;
      terms.next = N * down * lda;
      sum_up(i, first + j, terms, [&](const auto& sums) {
        for (int r = 0; r < N; ++r) finish(i + r * down, first + j + r * right, value_of(sums.each[r]));
      });
    };
    int64_t i = 0, j = 0;
    for (; i + 4 <= m; i += 4) {
      int64_t q = 0;
      if constexpr (!is_complex<T>)
        for (; q + 2 <= count; q += 2) two_by_four<false>(i, first + q, y + q * ldy, ldy);
      if constexpr (is_complex<T> && std::is_same_v<A, T>) {
        for (; q + 2 <= count; q += 2) four_complex_rows<2>(i, first + q, y + q * ldy, ldy);
        if (q < count) four_complex_rows<1>(i, first + q, y + q * ldy, ldy), ++q;
      }
      for (; q < count; ++q) put.template operator()<4>(i, q, 1, 0);
    }
    for (; i < m && j + 8 <= count; j += 8) {
      int64_t r = i;
      if constexpr (!is_complex<T>)
        if (r + 2 <= m)
          two_by_four<true>(r, first + j, y + j * ldy, ldy),
              two_by_four<true>(r, first + j + 4, y + (j + 4) * ldy, ldy), r += 2;
      for (; r < m; ++r) put.template operator()<4>(r, j, 0, 2), put.template operator()<4>(r, j + 1, 0, 2);
    }
    for (; j < count; ++j)
      for (int64_t r = i; r < m; ++r) put.template operator()<1>(r, j, 0, 0);
  }

  // Rows of B are laid side by side as columns, if there is room for them.
  void by_copied_rows() const {
    constexpr int64_t width = 128 / sizeof(T), here = 8192 / sizeof(T);
    alignas(16) T stack[here];
    const int64_t size = std::min(width, n) * k;
    const work_array<T> buffer = size <= here ? nullptr : take_work<T>(size);
    T* const rows = size <= here ? stack : buffer.get();
    for (int64_t j = 0; j < n; j += width) {
      const int64_t count = std::min(width, n - j);
      if (!rows) {
        for (int64_t q = j; q < j + count; ++q)
          for (int64_t i = 0; i < m; ++i)
            sum_up(
                i, q,
                [&](int64_t l) {
                  return conj_if<(FormA == transposition::conjugated)>(a[l + i * lda]) *
                         conj_if<(FormB == transposition::conjugated)>(b[q + l * ldb]);
                },
                [&](const T& sum) { finish(i, q, sum); });
        continue;
      }
      copy_transposed<FormB>(k, count, b + j, ldb, rows, k);
      columns(j, count, rows, k);
    }
  }

  // Few rows: lanes run along the columns of C, and each lane of an order is a sum of its own over its share
  // of the depth.
  void by_rows() const {
    long_rows<T> sums;
    for (int64_t j = 0; j < n; j += sums.width) {
      const int64_t count = std::min(sums.width, n - j);
      // Adds terms l, l + step, ... of a row to its sums.
      const auto add = [&](int64_t i, int64_t l, int64_t step, int64_t terms, T* to) {
        update<T, joining::straight>(
            count, 1, terms, b + j + l * ldb, step * ldb, [](register_of<T> v) { return in_form<FormB, T>(v); },
            [&](int64_t s, int64_t) {
              return factor<A>(conj_if<(FormA == transposition::conjugated)>(a[l + s * step + i * lda]));
            },
            to, sums.width);
      };
      for (int64_t i = 0; i < m; ++i) {
        std::fill_n(sums.at[0], count, T{});
        by_place<T, A, FormA, FormB>(i, j, m, n, [&]<sum_order O>() {
          static_assert(O.registers == 1 && (O.lanes <= 2 || O.across_lanes == join::in_order));
          int64_t l = 0;
          const auto deal = [&](int64_t terms) {  // to the lanes in turn
            for (int r = 0; r < O.lanes; ++r) {
              if (r > 0) std::fill_n(sums.at[r], count, T{});
              add(i, l + r, O.lanes, terms / O.lanes, sums.at[r]);
            }
            for (int r = 1; r < O.lanes; ++r)
              for (int64_t q = 0; q < count; ++q) sums.at[0][q] = sums.at[0][q] + sums.at[r][q];
            l += terms;
          };
          if (O.lanes > 1 && k >= O.block) deal(k / O.block * O.block);
          if (O.rest == leftover::second_round && k - l >= O.lanes) deal((k - l) / O.lanes * O.lanes);
          add(i, l, 1, k - l, sums.at[0]);
        });
        for (int64_t q = 0; q < count; ++q) finish(i, j + q, sums.at[0][q]);
      }
    }
  }
};

}  // namespace qor::blas::unpacked
