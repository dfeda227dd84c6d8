// Keys and their companions, and the finished rows of a product, sorted by column.
#pragma once
#include <functional>

#include "numeric/caches.h"
#include "numeric/partition_sort.h"
#include "values.h"

namespace qor::graph {

struct rule_of_pairs : partition_rule {
  static constexpr bool upper_middle = true;
  static constexpr int few = 5;
};

// Columns by their digits in two buffers on the stack, each together with its value or, where that is wide, its place.
// From some 60 columns on this takes a third to a tenth of the time of comparisons.
constexpr int most_by_digits = border(1024, 100);
template<class I, class V>
__attribute__((noinline)) void sort_by_digits(i64 n, I first, uint64_t range, I* columns, V* values) {
  constexpr bool carried = sizeof(V) <= 4;
  uint64_t buffer[2][most_by_digits], *from = buffer[0], *to = buffer[1];
  V moved[carried ? 1 : most_by_digits];
  for (i64 k = 0; k < n; ++k) {
    from[k] = (uint64_t(columns[k]) - uint64_t(first)) << 32;
    if constexpr (carried) from[k] |= values[k].value;
    else from[k] |= uint64_t(k), moved[k] = values[k];
  }
  for (int digit = 32; digit < 64 && range >> (digit - 32); digit += 8, std::swap(from, to)) {
    int32_t next[256] = {};
    for (i64 k = 0; k < n; ++k) ++next[from[k] >> digit & 255];
    int32_t place = 0;
    for (int32_t& at : next) place += std::exchange(at, place);
    for (i64 k = 0; k < n; ++k) to[next[from[k] >> digit & 255]++] = from[k];
  }
  for (i64 k = 0; k < n; ++k) {
    columns[k] = I(uint64_t(first) + (from[k] >> 32));
    if constexpr (carried) values[k] = {decltype(values[k].value)(from[k])};
    else values[k] = moved[uint32_t(from[k])];
  }
}

// Columns in any order, equal ones with equal values. Each pass halves their range: no order of theirs makes it slow.
template<class I, class V> void sort_distinct(i64 n, I* columns, V* values) {
  while (n > border(32, 4)) {
    const auto [least, most] = std::minmax_element(columns, columns + n);
    const I first = *least;
    const uint64_t range = uint64_t(*most) - uint64_t(first);
    if (range == 0) return;
    if (n <= most_by_digits && !(range >> 32)) return sort_by_digits(n, first, range, columns, values);
    const I middle = I(uint64_t(first) + range / 2);
    i64 lower = 0;
    for (i64 k = 0; k < n; ++k) {
      const I column = columns[k];
      const V value = values[k];
      columns[k] = columns[lower], values[k] = values[lower];
      columns[lower] = column, values[lower] = value;
      lower += column <= middle;
    }
    sort_distinct(lower, columns, values);
    columns += lower, values += lower, n -= lower;
  }
  insertion_sort(n, columns, values);
}

// Any sort gives the same row while its columns are distinct, or its values equal. Else they stand as sort2 leaves
// them.
template<class I, class V, class Test> void sort_row(i64 n, I* columns, V* values, const Test& distinct) {
  if (std::adjacent_find(columns, columns + n, std::greater_equal<I>()) == columns + n) return;
  if (distinct()) sort_distinct(n, columns, as_bits(values));
  else partition_sort<rule_of_pairs>(n, columns, as_bits(values));
}

}  // namespace qor::graph
