// Back ends on the threads of the core.
#pragma once
#include <algorithm>
#include <atomic>

#include "dft/memory.h"
#include "dft_descriptor.h"
#include "numeric/caches.h"

namespace qor::dft {

// Waking a thread takes as long as this much work.
inline constexpr int64_t bytes_worth_a_thread = border(65536, 512);
inline int64_t threads_worth(const dft_descriptor* desc, int64_t bytes) {
  return std::clamp<int64_t>(bytes / bytes_worth_a_thread, 1, std::max(desc->thread_count, 1));
}

// body(begin, end, buffer) for shares of n items, on up to `threads` threads with a buffer each; the first status that
// isn't 0 is returned. Threads come back for more, since some may be held up.
template<class Body>
int32_t in_shares(const dft_descriptor* desc, int64_t threads, int64_t n, int64_t buffer_bytes, const Body& body) {
  const int64_t share = threads < 2 ? n : std::max<int64_t>(n / (4 * threads), 1);
  std::atomic<int64_t> next = 0;
  const auto work = [&]() -> int32_t {
    const work_area buffer(buffer_bytes);
    int32_t status = buffer.missing ? dft_no_memory : dft_ok;
    for (int64_t begin; !status && (begin = next.fetch_add(share)) < n;)
      status = body(begin, std::min(begin + share, n), buffer.get());
    return status;
  };
  if (threads < 2 || n < 2) return work();
  return desc->thread_services->run(
      std::min(n, threads),
      [](int64_t, int64_t, void* context) -> int32_t { return (*static_cast<decltype(work)*>(context))(); },
      const_cast<void*>(static_cast<const void*>(&work)));
}

}  // namespace qor::dft
