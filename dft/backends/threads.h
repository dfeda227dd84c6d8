// Back ends on the threads of the core.
#pragma once
#include <algorithm>
#include <atomic>

#include "dft_descriptor.h"
#include "numeric/caches.h"

namespace qor::dft {

// Waking a thread takes as long as this much work.
inline constexpr int64_t bytes_worth_a_thread = border(65536, 512);
inline int64_t threads_worth(const dft_descriptor* desc, int64_t bytes) {
  return std::clamp<int64_t>(bytes / bytes_worth_a_thread, 1, std::max(desc->thread_count, 1));
}

// body(begin, end) for shares of n items, on up to `threads` threads; the first status that isn't 0 is returned. Three
// quarters are dealt out alike in every call: they may still lie in their thread's cache. The rest goes to whoever is
// free, since some may be held up.
template<class Body> int32_t in_shares(const dft_descriptor* desc, int64_t threads, int64_t n, const Body& body) {
  std::atomic<int64_t> next = 0;
  const auto work = [&](int64_t part, int64_t parts) -> int32_t {
    const int64_t own = parts < 2 ? n : std::max<int64_t>(3 * n / (4 * parts), 1),
                  piece = std::max<int64_t>(n / (8 * parts), 1);
    int32_t status = dft_ok;
    for (int64_t begin = part * own, end = begin + own; !status && begin < n;
        begin = parts * own + next.fetch_add(piece), end = begin + piece)
      status = body(begin, std::min(end, n));
    return status;
  };
  if (threads < 2 || n < 2) return work(0, 1);
  return desc->thread_services->run(
      std::min(n, threads),
      [](int64_t part, int64_t parts, void* context) -> int32_t {
        return (*static_cast<decltype(work)*>(context))(part, parts);
      },
      const_cast<void*>(static_cast<const void*>(&work)));
}

}  // namespace qor::dft
