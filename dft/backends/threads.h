// Back ends on the threads of the core.
#pragma once
#include <immintrin.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "dft_descriptor.h"
#include "numeric/caches.h"

namespace qor::dft {

// Waking a thread takes as long as this much work.
inline constexpr int64_t bytes_worth_a_thread = border(65536, 512);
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

// Threads that run at the same time. All of them pass every wait(), whatever has happened to one.
struct team {
  dft_spin_barrier* barrier;
  int64_t index, count;

  void wait() const {
    if (count == 1) return;
    const std::atomic_ref arrivals(barrier->arrivals), releases(barrier->releases);
    const int64_t target = releases.load(std::memory_order_acquire) + count - 1;
    // Whoever isn't there yet may be waiting for a processor.
    const auto reaches_target = [target](const std::atomic_ref<int64_t>& counter) {
      for (int k = 1; counter.load(std::memory_order_acquire) < target; ++k)
        if (k % 10 == 0) std::this_thread::yield();
        else _mm_pause();
    };
    if (index == 0) reaches_target(arrivals), releases.store(target, std::memory_order_release);
    else arrivals.fetch_add(1, std::memory_order_acq_rel), reaches_target(releases);
  }
};

// body(team) on as many threads as so many bytes are worth.
template<class Body> int32_t together(const dft_descriptor* desc, int64_t bytes, const Body& body) {
  const int64_t count = threads_worth(desc, bytes);
  if (count <= 1) return body(team{nullptr, 0, 1});
  return desc->thread_services->run_together(
      count,
      [](dft_spin_barrier* barrier, int64_t index, int64_t n, void* context) -> int32_t {
        return (*static_cast<const Body*>(context))(team{barrier, index, n});
      },
      const_cast<Body*>(&body));
}

// Where a thread's share of n items begins; that of thread `count` is the end.
inline int64_t share_begin(int64_t n, int64_t index, int64_t count) {
  return n / count * index + std::min(index, n % count);
}

}  // namespace qor::dft
