#include "threads.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "test_control.h"

namespace qor::core {
namespace {

constexpr int32_t most_threads = 64;
int32_t threads_set = 1;

class crew {
 public:
  using part_body = void (*)(const void*, int32_t, int32_t);

  // False when another operation has the crew.
  bool run(int32_t parts, part_body body, const void* work) {
    std::unique_lock lock(mutex_);
    if (unfinished_) return false;
    hire(std::min(parts, most_threads) - 1);
    body_ = body, work_ = work, next_ = 0, parts_ = unfinished_ = parts;
    begin_.notify_all();
    while (next_ < parts_) run_next(lock);
    end_.wait(lock, [this] { return unfinished_ == 0; });
    return true;
  }

  ~crew() {
    std::unique_lock lock(mutex_);
    closing_ = true;
    lock.unlock();
    begin_.notify_all();
    for (std::thread& helper : helpers_) helper.join();
  }

 private:
  void hire(int32_t helpers) {
    try {
      while (int32_t(helpers_.size()) < helpers) helpers_.emplace_back([this] { help(); });
    } catch (const std::system_error&) {}            // fewer threads do the same work
  }

  void help() {
    std::unique_lock lock(mutex_);
    for (;;) {
      begin_.wait(lock, [this] { return closing_ || next_ < parts_; });
      if (closing_) return;
      run_next(lock);
    }
  }

  void run_next(std::unique_lock<std::mutex>& lock) {
    const int32_t part = next_++;
    lock.unlock();
    body_(work_, part, parts_);
    lock.lock();
    if (--unfinished_ == 0) end_.notify_one();
  }

  std::mutex mutex_;
  std::condition_variable begin_, end_;
  std::vector<std::thread> helpers_;
  part_body body_ = nullptr;
  const void* work_ = nullptr;
  int32_t next_ = 0, parts_ = 0, unfinished_ = 0;
  bool closing_ = false;
};

}  // namespace

QOR_EXPORT void qor_test_set_threads(int32_t threads) {
  const auto processors = int32_t(std::thread::hardware_concurrency());
  threads_set = std::clamp(threads ? threads : processors, 1, most_threads);
}

int32_t thread_count() { return threads_set; }

void qor_core_run_parts(int32_t parts, void (*body)(const void*, int32_t, int32_t), const void* work) {
  static crew threads;
  if (parts > 1 && threads.run(parts, body, work)) return;
  for (int32_t part = 0; part < parts; ++part) body(work, part, parts);
}

}  // namespace qor::core
