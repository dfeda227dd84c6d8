#include "threads.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <immintrin.h>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <unistd.h>
#include <vector>

#include "test_control.h"

namespace qor::core {
namespace {

constexpr int32_t most_threads = 64;
int32_t threads_set = 1;

// Operations often follow each other closely, and waking a thread takes 50 us: whoever waits looks out for some 200 us
// before it sleeps, and leaves the processor to others in between.
template<class Ready> bool comes_soon(const Ready& ready) {
  for (int i = 0; i < 10000; ++i) {
    if (ready()) return true;
    if (i % 100 == 99) std::this_thread::yield();
    else _mm_pause();
  }
  return false;
}

class crew {
public:
  using part_body = void (*)(const void*, int32_t, int32_t);

  // False when another operation has the crew. With `together`, no more parts than there are threads.
  bool run(int32_t parts, part_body body, const void* work, bool together) {
    if (busy_.test_and_set()) return false;
    hire(std::min(parts, most_threads) - 1);
    if (together) parts = std::min(parts, int32_t(helpers_.size()) + 1);
    body_ = body, work_ = work, parts_ = unfinished_ = parts;
    open_ = parts;
    if (sleepers_) wake(begin_);
    while (run_one()) {}
    const auto ended = [this] { return unfinished_ == 0; };
    if (!comes_soon(ended)) {
      std::unique_lock lock(mutex_);
      end_.wait(lock, ended);
    }
    busy_.clear();
    return true;
  }

  ~crew() {
    closing_ = true;
    wake(begin_);
    for (std::thread& helper : helpers_) helper.join();
  }

private:
  void hire(int32_t helpers) {
    try {
      while (int32_t(helpers_.size()) < helpers) helpers_.emplace_back([this] { help(); });
    } catch (const std::system_error&) {}            // fewer threads do the same work
  }

  void help() {
    const auto called = [this] { return open_ > 0 || closing_; };
    while (!closing_) {
      if (!comes_soon(called)) {
        std::unique_lock lock(mutex_);
        ++sleepers_;
        begin_.wait(lock, called);
        --sleepers_;
      }
      while (run_one()) {}
    }
  }

  // Whoever has taken a part keeps its operation from ending, so that body and work stay.
  bool run_one() {
    int32_t left = open_;
    while (left > 0 && !open_.compare_exchange_weak(left, left - 1)) {}
    if (left <= 0) return false;
    body_(work_, parts_ - left, parts_);
    if (--unfinished_ == 0) wake(end_);
    return true;
  }

  // Taking the lock makes sure that nobody stands between his last look and his sleep.
  void wake(std::condition_variable& sleepers) {
    { std::lock_guard lock(mutex_); }
    sleepers.notify_all();
  }

  std::atomic_flag busy_;
  std::mutex mutex_;
  std::condition_variable begin_, end_;
  std::vector<std::thread> helpers_;
  part_body body_ = nullptr;
  const void* work_ = nullptr;
  int32_t parts_ = 0;
  std::atomic<int32_t> open_{0}, unfinished_{0}, sleepers_{0};
  std::atomic<bool> closing_{false};
};

}  // namespace

QOR_EXPORT void qor_test_set_threads(int32_t threads) {
  const auto processors = int32_t(std::thread::hardware_concurrency());
  threads_set = std::clamp(threads ? threads : processors, 1, most_threads);
}

int32_t thread_count() { return threads_set; }

namespace {

// Null in a forked process, which has none of its parent's threads.
crew* the_crew() {
  static const pid_t hired_by = getpid();
  constexpr auto dismiss = [](crew* threads) {
    if (getpid() == hired_by) delete threads;
  };
  static const std::unique_ptr<crew, decltype(dismiss)> threads(new crew);
  return getpid() == hired_by ? threads.get() : nullptr;
}

}  // namespace

void qor_core_run_parts(int32_t parts, void (*body)(const void*, int32_t, int32_t), const void* work) {
  if (crew* const threads = parts > 1 ? the_crew() : nullptr; threads && threads->run(parts, body, work, false)) return;
  for (int32_t part = 0; part < parts; ++part) body(work, part, parts);
}

void qor_core_run_together(int32_t parts, void (*body)(const void*, int32_t, int32_t), const void* work) {
  if (crew* const threads = parts > 1 ? the_crew() : nullptr; threads && threads->run(parts, body, work, true)) return;
  body(work, 0, 1);
}

}  // namespace qor::core
