// Columns side by side don't keep the memory busy by themselves: loops over them ask for what they will need.
#pragma once
#include <algorithm>
#include <cstdint>

#include "numeric/caches.h"

namespace qor::blas {

// Which row K columns ask for while they are at row k: one that lies 16 KB of all of them away,
// or near their end one of the first that the next K columns need. They work on rows first ..
// end-1; `distance` leads from one column to the next.
template<class T, int K> struct prefetcher {
  static constexpr int64_t line = per_cache_line<T>;
  int64_t reach = 0, turn = 0, next = 0;
  prefetcher() = default;
  prefetcher(int64_t first, int64_t end, int64_t distance)
      : reach(std::min<int64_t>(end - first, in_first_cache / (K * sizeof(T)))),
        turn(end - reach),
        next(K * distance - (end - first)) {}
  int64_t of(int64_t k) const { return k + reach + (k < turn ? 0 : next); }
};

}  // namespace qor::blas
