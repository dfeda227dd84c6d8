// Borders between roads that lead to the same result: what loops assume of a processor's caches, and other sizes from
// which another loop is faster. Sizes that decide how sums are formed have names of their own, where they are formed.
#pragma once
#include <cstdint>

namespace qor {

// Each border has two values: the one that was measured, and a near one for the sanitizer build, where small cases
// cross it. So tests walk through every road, and a road that changes a bit shows.
#ifdef QOR_NEAR_BORDERS
constexpr int64_t border(int64_t, int64_t near) { return near; }
#else
constexpr int64_t border(int64_t measured, int64_t) { return measured; }
#endif

template<class T> inline constexpr int64_t per_cache_line = 64 / sizeof(T);

// Columns of a copied block lie an odd number of cache lines apart: by powers of two, they would compete for the same
// ones. This is the longest such distance within `room`, at most two lines shorter.
template<class T> constexpr int64_t odd_lines(int64_t room) {
  return ((room / per_cache_line<T> - 1) | 1) * per_cache_line<T>;
}

// Bytes that stay at hand while other data passes. (Loops cut the first cache into some 64 lines: it has 4 KB at
// least.)
inline constexpr int64_t in_first_cache = border(16 << 10, 4 << 10), in_second_cache = border(512 << 10, 8 << 10);
// From so many bytes on a core waits: for a cache that it shares, then for memory.
inline constexpr int64_t beyond_own_caches = border(4 << 20, 16 << 10), beyond_all_caches = border(16 << 20, 32 << 10);

// Whether a matrix comes from memory. Loops ask for it ahead then, which gains 5 to 40 % there and costs 10 % in cache.
template<class T> inline bool beyond_caches(int64_t elements) {
  return elements * int64_t(sizeof(T)) > beyond_all_caches;
}

}  // namespace qor
