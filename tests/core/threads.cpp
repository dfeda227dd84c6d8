// Threads of the core's drivers: every part runs once, whoever runs it.
#include "core/threads.h"

#include <immintrin.h>

#include <atomic>
#include <cfenv>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "support/values.h"

namespace qor::core {
namespace {

// How many threads work at the same time: each part waits for the others, but not for ever.
int32_t threads_that_meet(int32_t parts) {
  using clock = std::chrono::steady_clock;
  // If fewer threads than parts are running, the parts that wait would spin for ever; after a
  // second they give up and the count falls short.
  const auto end = clock::now() + std::chrono::seconds(1);
  std::atomic<int32_t> present{0}, most{0};
  run_parts(parts, [&](int32_t, int32_t all) {
    // Raises most to met unless it is already as high. A failed exchange reloads before, so the
    // loop ends as soon as another thread has stored a value that is at least met.
    for (int32_t met = ++present, before = most; before < met && !most.compare_exchange_weak(before, met);) {}
    while (most < all && clock::now() < end) std::this_thread::yield();
    --present;
  });
  return most;
}

void expect_each_part_once(int32_t parts) {
  std::vector<std::atomic<int>> runs(parts);
  // A run counts only if the part is also told the right total. With 0 parts there is nothing to
  // count, and the call just has to return.
  run_parts(parts, [&](int32_t part, int32_t of) { runs[part] += of == parts; });
  for (const auto& count : runs) EXPECT_EQ(count, 1) << parts;
}

TEST(Threads, RunEachPartOnce) {
  for (const int32_t parts : {0, 1, 4, 2, 100}) expect_each_part_once(parts);
  for (int round = 0; round < 1000; ++round) expect_each_part_once(3);
}

TEST(Threads, ServeNestedAndConcurrentOperations) {
  // Every part starts an operation of its own, which must finish even while the threads are busy
  // with the outer one.
  run_parts(4, [](int32_t, int32_t) { expect_each_part_once(3); });
  // This thread and the test's own start operations at the same time, and neither may lose or
  // repeat a part of the other's.
  std::thread other([] {
    for (int i = 0; i < 200; ++i) expect_each_part_once(2);
  });
  for (int i = 0; i < 200; ++i) expect_each_part_once(4);
  other.join();
}

TEST(Threads, RoundAndFlushAsTheirCallerDoes) {
  ASSERT_EQ(threads_that_meet(4), 4);                    // new ones would inherit its ways
  const uint32_t before = _mm_getcsr();
  std::fesetround(FE_UPWARD);
  _mm_setcsr(_mm_getcsr() | _MM_FLUSH_ZERO_ON);
  std::atomic<int32_t> done{0}, others{0};
  run_parts(1000, [&](int32_t, int32_t) {
    ++done;
    // Counts the parts that ran in a thread with another rounding or flushing mode than the
    // caller's.
    others += std::fegetround() != FE_UPWARD || _MM_GET_FLUSH_ZERO_MODE() != _MM_FLUSH_ZERO_ON;
    // Gives other threads a chance to take parts, so that the caller doesn't run them all.
    std::this_thread::yield();
  });
  // fesetround also sets the x87 control word, which _mm_setcsr doesn't restore, so both calls are
  // needed.
  std::fesetround(FE_TONEAREST);
  _mm_setcsr(before);
  EXPECT_EQ(done, 1000);
  EXPECT_EQ(others, 0);
}

#ifndef __SANITIZE_ADDRESS__  // whose own locks a starting thread may hold in the child, for ever
TEST(Threads, ForkedProcessesHaveTheirOwn) {
  // The parent has its threads before the fork. A fork copies only the calling thread, so the
  // child must start new ones; its exit code tells how many of them met.
  ASSERT_EQ(threads_that_meet(4), 4);
  EXPECT_EXIT(std::exit(threads_that_meet(4)), ::testing::ExitedWithCode(4), "");
}
#endif

TEST(Threads, ShareWholeStepsEvenly) {
  for (const uint64_t n : {0, 1, 16, 17, 100, 4096})
    for (const int32_t parts : {1, 3, 8}) {
      EXPECT_EQ(share_begin(n, 16, 0, parts), 0u);
      EXPECT_EQ(share_begin(n, 16, parts, parts), n);
      for (int32_t part = 0; part < parts; ++part) {
        // A part ends where the next begins, so nothing is left out or done twice. Bounds are
        // multiples of 16 or n itself. For n = 100 and 3 parts, no part may exceed (6 / 3 + 1) *
        // 16 = 48; for n = 17 and 8 parts the limit is 16, and some parts are empty.
        const uint64_t begin = share_begin(n, 16, part, parts), end = share_begin(n, 16, part + 1, parts);
        EXPECT_TRUE(begin <= end && (begin == n || begin % 16 == 0) && end - begin <= (n / 16 / parts + 1) * 16);
      }
    }
}

}  // namespace
}  // namespace qor::core
