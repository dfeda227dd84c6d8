// Rows of a CSR matrix that sum over all their entries. A vector and each strip of dense columns run the same code.
#pragma once
#include <cassert>

#include "column_search.h"
#include "dense_view.h"
#include "numeric/caches.h"
#include "summation_order.h"

namespace qor::spblas {

template<kernel K, class Int, class X, class Y> struct csr_rows {
  using T = value_of<K>;
  using E = typename X::value;
  using row = typename csr_matrix<T, Int>::row;
  static constexpr bool one_column = std::is_same_v<E, T>;

  csr_matrix<T, Int> a;
  X x;                                        // both count rows from the index base
  Y y;
  T alpha, beta;

  // The value of an entry in its own row, and in the row it is mirrored to.
  static T own(T v) { return conj_if<K.conjugated>(v); }
  static T mirrored(T v) { return conj_if<K.conjugates_mirrored()>(v); }
  // Reads of x keep processors from predicting which lines of A come next: they are asked for row by row, as far ahead
  // as memory takes to answer.
  static constexpr int line = per_cache_line<T>, ahead = 4096 / sizeof(T);
  static void prefetch(const row& entries, int64_t k = 0) {
    __builtin_prefetch(entries.values + k + ahead), __builtin_prefetch(entries.columns + k + ahead);
  }
  static void prefetch_lines(const row& entries) {
    asm volatile("");  // without it compilers drop the call: it changes nothing
    prefetch(entries);
    for (int64_t k = line; k + line / 2 < entries.size; k += line) prefetch(entries, k);
  }
  auto rows_prefetched() const {
    return [rows = a.rows()](int64_t r) {
      const row entries = rows(r);
      if (sizeof(T) > 4) prefetch(entries);
      return entries;
    };
  }

  bool from_memory(int64_t first, int64_t last) const {
    return first < last &&
           (int64_t(a.end[last - 1]) - a.begin[first]) * int64_t(sizeof(T) + sizeof(Int)) > beyond_all_caches;
  }
  // The terms of a row.
  struct products {
    const row& a;
    const X& x;
    int64_t terms_to_alignment() const { return lead_of(a.values); }
    E one(int64_t k) const {
      if constexpr (one_column) return own(a.values[k]) * x(a.columns[k]);
      else return entry_factor<K.conjugated>(a.values + k) * x(a.columns[k]);
    }
    static register_of<T> multiplied(register_of<T> v, register_of<T> w) {
      if constexpr (K.conjugated) v = conj_parts(v);
      return multiply<T>(v, w);
    }
    template<int L> requires one_column lanes<T, L> vector(int64_t k) const {
      const lanes<T, L> v = load<lanes<T, L>>(a.values + k), w = gathered<L>(x.at, a.columns + k);
      if constexpr (L == lanes_per_register<T>) return multiplied(v, w);
      else return v * w;
    }
    register_of<T> in_register(int64_t k) const requires(one_column && is_complex<T>) {
      return multiplied(load_one(a.values + k), load_one(x.place(a.columns[k])));
    }
  };
  template<sum_order O> E sum_row(const row& entries) const {
    if constexpr (std::is_same_v<X,
                      dense_view<const T, 1, false, true>>) {  // here neighbouring entries fill a register
      using elements = csr_rows<K, Int, dense_view<const T, 1, false>, dense_view<T, 1, false>>;
      const T total = elements{a, {x.at, 1}, {y.at, 1}, alpha, beta}.template sum_row<O>(entries);
      return {load_one(&total)};
    } else return ordered_sum<O, E>(entries.size, products{entries, x});
  }

  // op(A) row by row: out = beta out + alpha sum. Without a look at beta an old infinity stays, times 0.
  template<bool LooksAtBeta = true> void finish(int64_t at, const E& total) const {
    y.put(at, LooksAtBeta && is_zero(beta) ? alpha * total : beta * y(at) + alpha * total);
  }
  template<bool FromMemory = false, bool LooksAtBeta = true>
  void sum_rows(int64_t first, int64_t last, auto order) const {
    constexpr sum_order O = order;
    if (first >= last) return;
    const auto rows = a.rows();
    // Rows too short for partial sums run in a loop of their own, which needs few registers and no inner loop.
    constexpr int short_of = one_column && O.rest == leftover::one_by_one && O.block > 1 ? O.block : 0;
    for (int64_t r = first; r < last;) {
      if constexpr (short_of > 0)
        for (; r < last; ++r) {
          const row entries = rows(r);
          if (entries.size >= short_of) break;
          if (FromMemory) prefetch_lines(entries);
          finish<LooksAtBeta>(r + K.base, ordered_sum<sum_order{}, E>(entries.size, products{entries, x}));
        }
      for (; r < last; ++r) {
        const row entries = rows(r);
        if (short_of > 0 && entries.size < short_of) break;
        if (FromMemory) prefetch_lines(entries);
        finish<LooksAtBeta>(r + K.base, sum_row<O>(entries));
      }
    }
  }

  // Where rows of many lengths follow one another, processors can't predict where a row's last terms end, and a wrong
  // guess takes longer than some terms too many: all that may be left are added up, and the right total is chosen. This
  // reads entries behind a row, as long as others follow. Returns the row that it reached.
  template<bool LooksAtBeta>
  static __attribute__((noinline)) int64_t sum_irregular_rows(const csr_rows p, int64_t r, int64_t last, auto order) {
    constexpr sum_order O = order;
    constexpr int B = O.block, L = O.lanes, window = O.registers == 1 ? 8 : B;
    static_assert(O.rest == leftover::one_by_one && !O.peel && window % B == 0 && (is_complex<T> || L > 1));
    assert(std::equal(p.a.begin + r + 1, p.a.begin + last, p.a.end + r));
    const auto rows = p.a.rows();
    for (const Int* const end = p.a.columns + (int64_t(p.a.end[last - 1]) - p.a.begin[0]); r < last; ++r) {
      const row entries = rows(r);
      const int64_t n = std::max<int64_t>(entries.size, 0), whole = n & -B;
      if (end - entries.columns < n + window) break;
      prefetch(entries);
      alignas(16) T totals[B];
      if constexpr (O.registers == 1) {  // how many whole rounds there are is as hard to predict
        const products terms{entries, p.x};
        lanes<T, L> sums[window / B][1] = {};
        int64_t k = 0;
        for (; k + window <= n; k += window) add_to_registers<O, window, T>(sums[0], terms, k);
#pragma GCC unroll 8
        for (int i = 1; i < window / B; ++i)
          sums[i][0] = sums[i - 1][0], add_to_registers<O, B, T>(sums[i], terms, k + (i - 1) * B);
        totals[0] = join_registers<O, T>(sums[(n - k) / B]);
      } else totals[0] = n >= B ? ordered_sum<O, E>(whole, products{entries, p.x}) : E{};
      const row rest{entries.values + whole, entries.columns + whole, B - 1};
      const products terms{rest, p.x};
      if constexpr (is_complex<T>) {
        auto total = load_one(totals);
#pragma GCC unroll 8
        for (int i = 1; i < B; ++i) total = total + terms.in_register(i - 1), store_one(totals + i, total);
      } else {
#pragma GCC unroll 8
        for (int i = 1; i + 1 < B; i += L) {
          const auto v = terms.template vector<L>(i - 1);
          for (int q = 0; q < L && i + q < B; ++q) totals[i + q] = totals[i + q - 1] + v[q];
        }
        if (L == 2) totals[B - 1] = totals[B - 2] + terms.one(B - 2);
      }
      const E total = totals[n - whole];
      p.template finish<LooksAtBeta>(r + K.base, total);
    }
    return r;
  }

  // These loops need all registers: they stand apart, and work on a copy that no store can change.
  template<bool FromMemory, bool LooksAtBeta = true>
  static __attribute__((noinline)) void sum_rows_apart(const csr_rows p, int64_t first, int64_t last, auto order) {
    p.template sum_rows<FromMemory, LooksAtBeta>(first, last, order);
  }
  // A general matrix times a vector, on the road that suits its rows.
  template<bool LooksAtBeta = true> void sum_general_rows(int64_t first, int64_t last, auto order) const {
    constexpr sum_order O = order;
    if constexpr (O.rest == leftover::one_by_one && O.block > 1 && !O.peel)
      if (a.unpredictable(first, last)) first = sum_irregular_rows<LooksAtBeta>(*this, first, last, order);
    from_memory(first, last) ? sum_rows_apart<true, LooksAtBeta>(*this, first, last, order)
                             : sum_rows_apart<false, LooksAtBeta>(*this, first, last, order);
  }
};

}  // namespace qor::spblas
