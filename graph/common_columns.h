// The columns that two rows have in common, in ascending order. All products by dot products go through here.
#pragma once
#include <bit>

#include "numeric/caches.h"
#include "numeric/registers.h"
#include "values.h"

namespace qor::graph {

// Rows are as unlike as this where searches beat a walk through the longer one.
constexpr i64 unlike = border(32, 4);
constexpr i64 short_rows = border(40, 8);  // of two rows: here nothing beats a plain walk

namespace detail {
using four_columns = i32 __attribute__((vector_size(16)));
inline uint32_t lanes_set(four_columns v) { return _mm_movemask_ps((__m128)v); }

// Which of a's four columns are among b's; and where.
struct comparison {
  four_columns equal[4];  // b turned by 0 to 3 places
  comparison(four_columns a, four_columns b)
      : equal{a == b, a == __builtin_shufflevector(b, b, 1, 2, 3, 0), a == __builtin_shufflevector(b, b, 2, 3, 0, 1),
            a == __builtin_shufflevector(b, b, 3, 0, 1, 2)} {}
  four_columns of_a() const { return (equal[0] | equal[1]) | (equal[2] | equal[3]); }
  int place_in_b(int lane) const {
    const auto turned = [&](int by) { return lanes_set(equal[by]) >> lane & 1; };
    return (lane + turned(1) + 2 * turned(2) + 3 * turned(3)) & 3;
  }
};

// Four to eight columns stand in two registers, which overlap: each other one is compared with all of them at once.
inline bool suits_registers(i64 few, i64 others) { return few >= 4 && few <= 8 && others <= 24; }
inline four_columns count_in_registers(const i32* few, i64 n, const i32* others, i64 m) {
  const auto first = load<four_columns>(few), last = load<four_columns>(few + n - 4);
  const i32 in_both = 8 - i32(n);
  four_columns counts{}, of_last{};
  for (i64 q = 0; q < m; ++q) {
    const four_columns column{others[q], others[q], others[q], others[q]};
    counts -= first == column, of_last -= last == column;
  }
  return counts + (of_last & (four_columns{0, 1, 2, 3} >= four_columns{in_both, in_both, in_both, in_both}));
}

// Without a branch, which compilers make of a comparison and which random columns defeat.
inline i64 four_if_less(i64 x, i64 y) { return (x - y) >> 63 & 4; }

// The first place from `from` on whose column isn't less. It is looked for where it is likely: not far ahead.
template<class I> __attribute__((noinline)) i64 place_of(I column, const I* list, i64 from, i64 n) {
  i64 width = 1;
  while (from + width < n && list[from + width] < column) from += width, width *= 2;
  return std::lower_bound(list + from, list + std::min(from + width + 1, n), column) - list;
}
template<class I, class Use>
inline QOR_INLINE void search_few(const I* few, i64 n, const I* many, i64 m, const Use& use) {
  for (i64 p = 0, q = 0; p < n; ++p) {
    q = place_of(few[p], many, q, m);
    if (q == m) return;
    if (many[q] == few[p]) use(p, q++);
  }
}
template<class I, class Use>
inline QOR_INLINE void walk_both(const I* a, i64 p, i64 na, const I* b, i64 q, i64 nb, const Use& use) {
  while (p < na && q < nb)
    if (a[p] < b[q]) ++p;
    else if (b[q] < a[p]) ++q;
    else use(p++, q++);
}
}  // namespace detail

// use(p, q) for each a[p] == b[q].
template<class I, class Use>
inline QOR_INLINE void common_columns(const I* a, i64 na, const I* b, i64 nb, const Use& use) {
  using namespace detail;
  if (na + nb <= short_rows || na <= 0 || nb <= 0) return walk_both(a, 0, na, b, 0, nb, use);
  if (nb / unlike >= na) return search_few(a, na, b, nb, use);
  if (na / unlike >= nb) return search_few(b, nb, a, na, [&](i64 q, i64 p) { use(p, q); });
  i64 p = 0, q = 0;
  while (sizeof(I) == 4 && p + 4 <= na && q + 4 <= nb) {
    const auto u = load<four_columns>(a + p), v = load<four_columns>(b + q);
    if (lanes_set(u == v) == 15) {  // bands have many columns in a row in common
      use(p, q), use(p + 1, q + 1), use(p + 2, q + 2), use(p + 3, q + 3);
      p += 4, q += 4;
      continue;
    }
    const comparison met(u, v);
    if (const uint32_t in_a = lanes_set(met.of_a())) {
      const int lane = std::countr_zero(in_a);
      p += lane, q += met.place_in_b(lane);
      do use(p++, q++);
      while (p < na && q < nb && a[p] == b[q]);  // most often many in a row, or hardly any
      continue;
    }
    const I last_a = a[p + 3], last_b = b[q + 3];
    p += four_if_less(last_a, last_b), q += four_if_less(last_b, last_a);
  }
  walk_both(a, p, na, b, q, nb, use);
}

template<class I> inline QOR_INLINE i64 count_common(const I* a, i64 na, const I* b, i64 nb) {
  using namespace detail;
  i64 count = 0;
  if (na <= 0 || nb <= 0) return 0;
  if (nb / unlike >= na || na / unlike >= nb) {
    common_columns(a, na, b, nb, [&](i64, i64) { ++count; });
    return count;
  }
  i64 p = 0, q = 0;
  if constexpr (sizeof(I) == 4) {
    four_columns counts{};
    if (suits_registers(na, nb)) counts = count_in_registers(a, na, b, nb), p = na;
    else if (suits_registers(nb, na)) counts = count_in_registers(b, nb, a, na), p = na;
    while (p + 4 <= na && q + 4 <= nb) {
      counts -= comparison(load<four_columns>(a + p), load<four_columns>(b + q)).of_a();
      const I last_a = a[p + 3], last_b = b[q + 3];
      p += 4 * (last_a <= last_b), q += 4 * (last_b <= last_a);
    }
    counts += __builtin_shufflevector(counts, counts, 2, 3, 0, 1);
    count = uint32_t(counts[0]) + uint32_t(counts[1]);
  }
  while (p < na && q < nb) {
    const I x = a[p], y = b[q];
    if (x == y) ++count, ++p, ++q;  // most often many in a row, or hardly any
    else p += x < y, q += y < x;
  }
  return count;
}

}  // namespace qor::graph
