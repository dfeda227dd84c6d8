// Searches among the column numbers of sparse rows.
#pragma once
#include <limits>

#include "numeric/sparse_rows.h"

namespace qor::spblas {

// Where a search of n column numbers stops: from the left at the first that isn't below `column` (else at n), from the
// right at the last that isn't above it (else at -1), wherever the others lie. Processors predict where a plain loop
// stops, and needn't wait for it: registers only help from the right, in long rows with narrow numbers.
template<bool FromRight = false, class Int> inline int64_t search(const Int* columns, int64_t n, int64_t column) {
  if constexpr (!FromRight) {
    int64_t p = 0;
    if (n > 0 && columns[n - 1] >= column) {  // it stops there at the latest
#pragma GCC unroll 4
      while (columns[p] < column) ++p;
    } else
      while (p < n && columns[p] < column) ++p;
    return p;
  } else {
    typedef Int V __attribute__((vector_size(16)));
    constexpr int64_t lanes = 16 / sizeof(Int), short_row = 32;
    int64_t p = n - 1;
    if (sizeof(Int) == 8 || n < short_row) {
      while (p >= 0 && columns[p] > column) --p;
      return p;
    }
    for (const V limit = V{} + Int(column); p >= 0; p -= lanes) {
      p = std::max(p, lanes - 1);
      const unsigned stops = _mm_movemask_epi8((__m128i)(load<V>(columns + p + 1 - lanes) <= limit));
      if (stops) return p + 1 - lanes + (std::bit_width(stops) - 1) / int(sizeof(Int));
    }
    return -1;
  }
}

// Which of four column numbers lie below `column`.
typedef int32_t four_marks __attribute__((vector_size(16)));
template<class Int> inline four_marks four_below(const Int* columns, int64_t column) {
  typedef Int V __attribute__((vector_size(16)));
  const auto below = [limit = V{} + Int(column)](const Int* at) { return __m128(load<V>(at) < limit); };
  if constexpr (sizeof(Int) == 4) return four_marks(below(columns));
  else return four_marks(_mm_shuffle_ps(below(columns), below(columns + 2), 0x88));
}
// How many of sixteen lie there before the first that doesn't.
template<class Int> inline int first_of_sixteen(const Int* columns, int64_t column) {
  const auto eight = [=](const Int* at) {
    return _mm_packs_epi32(__m128i(four_below(at, column)), __m128i(four_below(at + 4, column)));
  };
  return std::countr_one(unsigned(_mm_movemask_epi8(_mm_packs_epi16(eight(columns), eight(columns + 8)))));
}

// From the smallest to the largest of some row or column numbers.
struct number_span {
  int64_t first = 0, end = 0;
};
template<class Int> struct span_of {
  Int least = std::numeric_limits<Int>::max(), most = std::numeric_limits<Int>::min();

  void add(const Int* at, int64_t n) {  // a cache line of them abreast: a single register would wait for itself
    typedef Int V __attribute__((vector_size(16)));
    constexpr int lanes = 16 / sizeof(Int), line = 4 * lanes;
    int64_t k = 0;
    if (n >= line) {
      V low[4], high[4];
      for (int i = 0; i < 4; ++i) low[i] = high[i] = load<V>(at + i * lanes);
      for (k = line; k + line <= n; k += line)
        for (int i = 0; i < 4; ++i) {
          const V v = load<V>(at + k + i * lanes);
          low[i] = v < low[i] ? v : low[i], high[i] = v > high[i] ? v : high[i];
        }
      for (int i = 0; i < line; ++i)
        least = std::min(least, low[i / lanes][i % lanes]), most = std::max(most, high[i / lanes][i % lanes]);
    }
    for (; k < n; ++k) least = std::min(least, at[k]), most = std::max(most, at[k]);
  }
  number_span counted_from(int base) const {
    return least > most ? number_span{} : number_span{int64_t(least) - base, int64_t(most) + 1 - base};
  }
};

// The columns, from 0, that the entries of the first m > 0 rows reach into. Rows that follow one another are searched
// as one.
template<class T, class Int> number_span columns_used(const csr_matrix<T, Int>& a, int64_t m, int base) {
  Int gaps = a.end[0] < a.begin[0];
  for (int64_t r = 1; r < m; ++r) gaps |= Int(a.begin[r] != a.end[r - 1]) | Int(a.end[r] < a.begin[r]);
  const int64_t together = gaps ? 1 : m;
  span_of<Int> found;
  for (int64_t r = 0; r < m; r += together)
    found.add(a.columns + (a.begin[r] - a.begin[0]), a.end[r + together - 1] - a.begin[r]);
  return found.counted_from(base);
}

}  // namespace qor::spblas
