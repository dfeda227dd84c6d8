// Keys and their companions, and the finished rows of a product, sorted by column.
#pragma once
#include "numeric/partition_sort.h"
#include "values.h"

namespace qor::graph {

struct rule_of_pairs : partition_rule {
  static constexpr bool upper_middle = true;
  static constexpr int few = 5;
};

struct row_of_any_width : partition_rule {
  static constexpr int few = 33;
};

// Some hundred columns are sorted by their digits in two buffers on the stack, each together with its value or, where
// that is wide, its place. From some 60 on this takes a third to a tenth of the time of comparisons.
struct row_rule : partition_rule {
  static constexpr int few = 1025;

  template<class I, class V> static __attribute__((noinline)) void sort_few(int64_t n, I* columns, V* values) {
    const auto [least, most] = std::minmax_element(columns, columns + n);
    const I first = *least;
    const uint64_t range = uint64_t(*most) - uint64_t(first);
    if (n < row_of_any_width::few || range >> 32) return partition_sort<row_of_any_width>(n, columns, values);
    constexpr bool carried = sizeof(V) <= 4;
    uint64_t buffer[2][few - 1], *from = buffer[0], *to = buffer[1];
    V moved[carried ? 1 : few - 1];
    for (int64_t k = 0; k < n; ++k) {
      from[k] = (uint64_t(columns[k]) - uint64_t(first)) << 32;
      if constexpr (carried) from[k] |= values[k].value;
      else from[k] |= uint64_t(k), moved[k] = values[k];
    }
    for (int digit = 32; digit < 64 && range >> (digit - 32); digit += 8, std::swap(from, to)) {
      int32_t next[256] = {};
      for (int64_t k = 0; k < n; ++k) ++next[from[k] >> digit & 255];
      int32_t place = 0;
      for (int32_t& at : next) place += std::exchange(at, place);
      for (int64_t k = 0; k < n; ++k) to[next[from[k] >> digit & 255]++] = from[k];
    }
    for (int64_t k = 0; k < n; ++k) {
      columns[k] = I(uint64_t(first) + (from[k] >> 32));
      if constexpr (carried) values[k] = {decltype(values[k].value)(from[k])};
      else values[k] = moved[uint32_t(from[k])];
    }
  }
};

// Any sort gives the same row while its columns are distinct. Else values stand as sort2 leaves them.
template<class I, class V> void sort_row(i64 n, I* columns, V* values, bool distinct) {
  if (!distinct) partition_sort<rule_of_pairs>(n, columns, as_bits(values));
  else if (n > 1 && !std::is_sorted(columns, columns + n)) partition_sort<row_rule>(n, columns, as_bits(values));
}

}  // namespace qor::graph
