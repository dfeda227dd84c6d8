// What loops assume of a processor's caches. Results never depend on it: sizes that decide how sums are formed have
// names of their own, where they are formed.
#pragma once
#include <cstdint>

namespace qor {

template<class T> inline constexpr int64_t per_cache_line = 64 / sizeof(T);

// Bytes that stay at hand while other data passes.
inline constexpr int64_t in_first_cache = 16 << 10, in_second_cache = 512 << 10;
// From so many bytes on a core waits: for a cache that it shares, then for memory.
inline constexpr int64_t beyond_own_caches = 4 << 20, beyond_all_caches = 16 << 20;

// Whether a matrix comes from memory. Loops ask for it ahead then, which gains 5 to 40 % there and costs 10 % in cache.
template<class T> inline bool beyond_caches(int64_t elements) {
  return elements * int64_t(sizeof(T)) > beyond_all_caches;
}

}  // namespace qor
