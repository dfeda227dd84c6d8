#include "threads.h"

#include <algorithm>
#include <atomic>
#include <cfenv>
#include <immintrin.h>
#include <new>
#include <pthread.h>
#include <thread>

#include "kernels.h"
#include "qor_frame.h"
#include "test_control.h"

namespace qor::core {
namespace {

constexpr int32_t most_threads = 64;
std::atomic<int32_t> threads_set = 1;

// Operations often follow each other closely, and waking a thread takes 50 us: whoever waits looks out for some 200 us
// before it sleeps, and leaves the processor to others in between.
template<class Ready> void wait_for(const std::atomic<int32_t>& counter, const Ready& ready) {
  for (int i = 0; i < 10000; ++i) {
    if (ready(counter)) return;
    if (i % 100 == 99) std::this_thread::yield();
    else _mm_pause();
  }
  for (int32_t seen; !ready(seen = counter);) counter.wait(seen);
}

// Threads that are never dismissed: a program may end, or its static objects compute, while they work. So there is
// nothing to construct or destroy.
class crew {
public:
  using part_body = void (*)(const void*, int32_t, int32_t);

  // False when another operation has the crew. With `together`, no more parts than there are threads.
  bool run(int32_t parts, part_body body, const void* work, bool together) {
    if (busy_.exchange(true)) return false;
    hire(std::min(parts, most_threads) - 1);
    if (together) parts = std::min(parts, helpers_ + 1);
    body_ = body, work_ = work, parts_ = unfinished_ = parts;
    std::fegetenv(&arithmetic_);
    open_ = parts;
    open_.notify_all();
    for (int32_t part; take(&part);) finish(part);
    wait_for(unfinished_, [](int32_t left) { return left == 0; });
    busy_ = false;
    return true;
  }

private:
  // Where the system refuses a thread, fewer do the same work.
  void hire(int32_t wanted) {
    if (helpers_ >= wanted) return;
    // Look-ups wait while a library is being loaded. Its static objects may be what the threads work for.
    KERNEL(dll_cpu_version);
    static bool forks_are_known = false;
    if (!forks_are_known && pthread_atfork(nullptr, nullptr, start_anew)) return;
    forks_are_known = true;
    const auto help = [](void* all) -> void* { static_cast<crew*>(all)->help(); };
    for (pthread_t one; helpers_ < wanted && pthread_create(&one, nullptr, help, this) == 0; ++helpers_)
      pthread_detach(one);
  }
  static void start_anew();                            // in a forked process, which has none of its parent's threads

  // Helpers round, flush and trap as the caller does.
  [[noreturn]] void help() {
    for (int32_t part;;) {
      wait_for(open_, [](int32_t left) { return left > 0; });
      while (take(&part)) std::fesetenv(&arithmetic_), finish(part);
    }
  }

  // Whoever has taken a part keeps its operation from ending, so that body and work stay.
  bool take(int32_t* part) {
    int32_t left = open_;
    while (left > 0 && !open_.compare_exchange_weak(left, left - 1)) {}
    if (left <= 0) return false;
    *part = parts_ - left;
    return true;
  }
  void finish(int32_t part) {
    body_(work_, part, parts_);
    if (--unfinished_ == 0) unfinished_.notify_all();
  }

  std::atomic<bool> busy_ = false;
  std::atomic<int32_t> open_ = 0, unfinished_ = 0;
  int32_t helpers_ = 0, parts_ = 0;
  part_body body_ = nullptr;
  const void* work_ = nullptr;
  std::fenv_t arithmetic_{};
};
constinit crew the_crew;

void crew::start_anew() { new (&the_crew) crew; }

}  // namespace

QOR_EXPORT void qor_test_set_threads(int32_t threads) {
  const auto processors = int32_t(std::thread::hardware_concurrency());
  threads_set = std::clamp(threads ? threads : processors, 1, most_threads);
}

int32_t thread_count() { return threads_set; }

void qor_core_run_parts(int32_t parts, void (*body)(const void*, int32_t, int32_t), const void* work) {
  if (parts > 1 && the_crew.run(parts, body, work, false)) return;
  for (int32_t part = 0; part < parts; ++part) body(work, part, parts);
}

void qor_core_run_together(int32_t parts, void (*body)(const void*, int32_t, int32_t), const void* work) {
  if (parts < 2 || !the_crew.run(parts, body, work, true)) body(work, 0, 1);
}

}  // namespace qor::core
