// Back ends on the threads of the core.
#pragma once
#include <algorithm>

#include "dft_descriptor.h"

namespace qor {

// Waking a thread takes as long as this much work.
inline constexpr int64_t bytes_worth_a_thread = 65536;
inline int64_t threads_worth(const dft_descriptor* desc, int64_t bytes) {
  return std::clamp<int64_t>(bytes / bytes_worth_a_thread, 1, std::max(desc->thread_count, 1));
}

// body(index, count) on up to `shares` threads, for work on so many bytes; the first status that isn't 0 is returned.
template<class Body> int32_t in_threads(const dft_descriptor* desc, int64_t shares, int64_t bytes, const Body& body) {
  const int64_t count = std::min(shares, threads_worth(desc, bytes));
  if (count <= 1) return body(int64_t(0), int64_t(1));
  return desc->thread_services->run(
      count,
      [](int64_t index, int64_t n, void* context) -> int32_t { return (*static_cast<const Body*>(context))(index, n); },
      const_cast<Body*>(&body));
}

// Where a thread's share of n items begins; that of thread `count` is the end.
inline int64_t share_begin(int64_t n, int64_t index, int64_t count) {
  return n / count * index + std::min(index, n % count);
}

}  // namespace qor
