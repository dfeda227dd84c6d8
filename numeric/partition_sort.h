// Keys sorted together with their companions. Equal keys change places as the pivot and the exchanges have it: callers
// rely on that order.
#pragma once
#include <cstdint>
#include <utility>

namespace qor {

// Equal keys keep their order.
template<class Key, class Value> void insertion_sort(int64_t n, Key* keys, Value* values) {
  for (int64_t k = 1; k < n; ++k) {
    const Key key = keys[k];
    const Value value = values[k];
    int64_t at = k;
    for (; at > 0 && keys[at - 1] > key; --at) keys[at] = keys[at - 1], values[at] = values[at - 1];
    keys[at] = key, values[at] = value;
  }
}

// What tells one such sort from another: derive from it what differs.
struct partition_rule {
  static constexpr bool upper_middle = false;  // which of two middle keys is the pivot
  static constexpr int few = 0;  // shorter lists aren't parted any more
  template<class Key, class Value> static void sort_few(int64_t n, Key* keys, Value* values) {
    insertion_sort(n, keys, values);
  }
};

// Recursion takes the shorter part, which keeps it shallow.
template<class Rule, class Key, class Value> void partition_sort(int64_t n, Key* keys, Value* values) {
  while (n > 1) {
    if (n < Rule::few) return Rule::sort_few(n, keys, values);
    const Key pivot = keys[(n - !Rule::upper_middle) / 2];
    int64_t i = 0, j = n - 1;
    for (;; ++i, --j) {
      while (keys[i] < pivot) ++i;
      while (keys[j] > pivot) --j;
      if (i >= j) break;
      std::swap(keys[i], keys[j]);
      std::swap(values[i], values[j]);
    }
    const int64_t behind = j + 1;  // elements 0 .. i-1, and those from here on
    if (i < n - behind) {
      partition_sort<Rule>(i, keys, values);
      keys += behind, values += behind, n -= behind;
    } else {
      partition_sort<Rule>(n - behind, keys + behind, values + behind);
      n = i;
    }
  }
}

}  // namespace qor
