// Rows of a CSR matrix that spread: their entries, times an element of x, are added to the rows that their columns
// name.
#pragma once
#include "csr_rows.h"

namespace qor::spblas {

template<kernel K, class Int, class X, class Y> struct csr_spread : csr_rows<K, Int, X, Y> {
  using rows = csr_rows<K, Int, X, Y>;
  using typename rows::T, typename rows::E, typename rows::row;
  using rows::a, rows::x, rows::y, rows::alpha, rows::own, rows::prefetch, rows::rows_prefetched;

  // Adds the entries of a row, times multiple(k), to the rows that their columns name. Real products are formed two at
  // a time.
  template<bool Long, class Multiple> void spread_entries(const row& entries, const Multiple& multiple) const {
    const auto two = [&](int64_t k) {
      const auto columns = neighbouring_columns<2>(entries.columns + k);
      const auto terms = load<lanes<T, 2>>(entries.values + k) * multiple(k);
      y.put(columns[0], y(columns[0]) + terms[0]);
      y.put(columns[1], y(columns[1]) + terms[1]);
    };
    int64_t k = 0;
    if constexpr (Long)
      for (; k + 8 <= entries.size; k += 8) prefetch(entries, k), two(k), two(k + 2), two(k + 4), two(k + 6);
    for (; k + 2 <= entries.size; k += 2) two(k);
    if (k < entries.size) y.put(entries.columns[k], y(entries.columns[k]) + entries.values[k] * multiple(k)[0]);
  }

  // The transpose spreads each row, times its element of x.
  void spread_rows(int64_t first, int64_t last) const {
    const auto rows = rows_prefetched();
    if constexpr (std::is_same_v<E, real_of<T>>) {
      if (a.unpredictable(first, last))
        return csr_spread<for_any_base(K), Int, X, Y>{a, x, y, alpha}.spread_irregular_rows(first, last, K.base);
    }
    for (int64_t r = first; r < last; ++r) {
      const row entries = rows(r);
      if (entries.size <= 0) continue;
      const E t = alpha * x(r + K.base);
      if constexpr (std::is_same_v<E, real_of<T>>) {
        const auto same = [both = lanes<T, 2>{t, t}](int64_t) { return both; };
        entries.size < 32 ? spread_entries<false>(entries, same) : spread_entries<true>(entries, same);
      } else
        each_entry<E>(entries.size,
            [&](int64_t k) { y.put(entries.columns[k], y(entries.columns[k]) + own(entries.values[k]) * t); });
    }
  }

  // Processors can't predict where irregular rows end. So what their entries are multiplied with is written down for
  // many rows, beyond the end of each, and the entries are taken as one long row.
  __attribute__((noinline)) void spread_irregular_rows(int64_t first, int64_t last, int64_t base) const {
    constexpr int64_t most = border(512, 24), window = 8;
    T multiples[most + window];
    const auto rows = a.rows();
    for (int64_t r = first; r < last;) {
      row together = rows(r);
      int64_t n = 0;
      for (; r < last; ++r) {
        const int64_t size = rows(r).size;
        if (uint64_t(size) > uint64_t(most - n)) break;
        const register_of<T> t = broadcast(alpha * x(r + base));
        int64_t k = 0;
        do
#pragma GCC unroll 8
          for (int i = 0; i < window; i += lanes_per_register<T>) store(multiples + n + k + i, t);
        while ((k += window) < size);
        n += size;
      }
      if (n > 0) together.size = n;
      else {  // a longer one by itself, if any row is left
        if (r == last) return;
        together = rows(r);
        std::fill_n(multiples, 2, alpha * x(r++ + base));
      }
      spread_entries<true>(
          together, [&, each = -int64_t(n > 0)](int64_t k) { return load<lanes<T, 2>>(multiples + (k & each)); });
    }
  }
};

}  // namespace qor::spblas
