// The columns that two rows have in common, in ascending order. All products by dot products go through here.
#pragma once
#include <bit>

#include "numeric/registers.h"
#include "values.h"

namespace qor::graph {

namespace detail {
using four_columns = i32 __attribute__((vector_size(16)));

// Which of a's columns each of b's meets, turned by 0 to 3 places.
struct comparison {
  four_columns equal[4];
  comparison(four_columns a, four_columns b)
      : equal{a == b, a == __builtin_shuffle(b, four_columns{1, 2, 3, 0}),
            a == __builtin_shuffle(b, four_columns{2, 3, 0, 1}), a == __builtin_shuffle(b, four_columns{3, 0, 1, 2})} {}
  four_columns of_a() const { return (equal[0] | equal[1]) | (equal[2] | equal[3]); }
  four_columns of_b() const {
    return (equal[0] | __builtin_shuffle(equal[1], four_columns{3, 0, 1, 2})) |
           (__builtin_shuffle(equal[2], four_columns{2, 3, 0, 1}) |
               __builtin_shuffle(equal[3], four_columns{1, 2, 3, 0}));
  }
};
inline uint32_t lanes_set(four_columns v) { return _mm_movemask_ps((__m128)v); }

// The first place from `from` on whose column isn't less. It is looked for where it is likely: not far ahead.
template<class I> inline i64 place_of(I column, const I* list, i64 from, i64 n) {
  i64 width = 1;
  while (from + width < n && list[from + width] < column) from += width, width *= 2;
  return std::lower_bound(list + from, list + std::min(from + width + 1, n), column) - list;
}
template<class I, class Use> void search_few(const I* few, i64 n, const I* many, i64 m, const Use& use) {
  for (i64 p = 0, q = 0; p < n; ++p) {
    q = place_of(few[p], many, q, m);
    if (q == m) return;
    if (many[q] == few[p]) use(p, q++);
  }
}
}  // namespace detail

// use(p, q) for each a[p] == b[q].
template<class I, class Use> void common_columns(const I* a, i64 na, const I* b, i64 nb, const Use& use) {
  constexpr i64 unlike = 32;  // from here on, searches beat a walk through the longer row
  if (na <= 0 || nb <= 0) return;
  if (nb / unlike >= na) return detail::search_few(a, na, b, nb, use);
  if (na / unlike >= nb) return detail::search_few(b, nb, a, na, [&](i64 q, i64 p) { use(p, q); });
  i64 p = 0, q = 0;
  if constexpr (sizeof(I) == 4)
    while (p + 4 <= na && q + 4 <= nb) {
      const detail::comparison met(load<detail::four_columns>(a + p), load<detail::four_columns>(b + q));
      if (uint32_t in_a = detail::lanes_set(met.of_a()))
        for (uint32_t in_b = detail::lanes_set(met.of_b()); in_a; in_a &= in_a - 1, in_b &= in_b - 1)
          use(p + std::countr_zero(in_a), q + std::countr_zero(in_b));
      const I last_a = a[p + 3], last_b = b[q + 3];
      p += 4 * (last_a <= last_b), q += 4 * (last_b <= last_a);
    }
  while (p < na && q < nb) {
    const I x = a[p], y = b[q];
    if (x == y) use(p, q);
    p += x <= y, q += y <= x;
  }
}

template<class I> i64 count_common(const I* a, i64 na, const I* b, i64 nb) {
  constexpr i64 unlike = 32;
  i64 count = 0;
  if (na <= 0 || nb <= 0) return 0;
  if (nb / unlike >= na || na / unlike >= nb) {
    common_columns(a, na, b, nb, [&](i64, i64) { ++count; });
    return count;
  }
  i64 p = 0, q = 0;
  if constexpr (sizeof(I) == 4) {
    detail::four_columns counts{};
    while (p + 4 <= na && q + 4 <= nb) {
      counts -= detail::comparison(load<detail::four_columns>(a + p), load<detail::four_columns>(b + q)).of_a();
      const I last_a = a[p + 3], last_b = b[q + 3];
      p += 4 * (last_a <= last_b), q += 4 * (last_b <= last_a);
    }
    count = i64(counts[0]) + counts[1] + counts[2] + counts[3];
  }
  while (p < na && q < nb) {
    const I x = a[p], y = b[q];
    count += x == y, p += x <= y, q += y <= x;
  }
  return count;
}

}  // namespace qor::graph
