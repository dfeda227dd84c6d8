// Threads of the core's drivers: every part runs once, whoever runs it.
#include "core/threads.h"

#include <atomic>
#include <thread>

#include "support/values.h"

namespace qor::core {
namespace {

// Checks that a parallel run calls each part once and that the shares of a range are ordered,
// bounded and cut at whole steps. The helper counts in atomics, because parts may run at the same
// time, and reads the counts after the run has returned. The tests call it with changing counts,
// from inside other parts and from two threads at once.
void expect_each_part_once(int32_t parts) {
  std::vector<std::atomic<int>> runs(parts);
  // A part that is told a wrong total adds 0, so its count fails as well.
  run_parts(parts, [&](int32_t part, int32_t of) { runs[part] += of == parts; });
  for (const auto& count : runs) EXPECT_EQ(count, 1) << parts;
}

TEST(Threads, RunEachPartOnce) {
  for (const int32_t parts : {0, 1, 4, 2, 100}) expect_each_part_once(parts);
  for (int round = 0; round < 1000; ++round) expect_each_part_once(3);
}

TEST(Threads, ServeNestedAndConcurrentOperations) {
  run_parts(4, [](int32_t, int32_t) { expect_each_part_once(3); });
  std::thread other([] {
    for (int i = 0; i < 200; ++i) expect_each_part_once(2);
  });
  for (int i = 0; i < 200; ++i) expect_each_part_once(4);
  other.join();
}

TEST(Threads, ShareWholeStepsEvenly) {
  for (const uint64_t n : {0, 1, 16, 17, 100, 4096})
    for (const int32_t parts : {1, 3, 8}) {
      EXPECT_EQ(share_begin(n, 16, 0, parts), 0u);
      EXPECT_EQ(share_begin(n, 16, parts, parts), n);
      for (int32_t part = 0; part < parts; ++part) {
        const uint64_t begin = share_begin(n, 16, part, parts), end = share_begin(n, 16, part + 1, parts);
        // For n = 100 and 8 parts, 100 / 16 / 8 is 0, so no share may exceed one step of 16.
        EXPECT_TRUE(begin <= end && (begin == n || begin % 16 == 0) && end - begin <= (n / 16 / parts + 1) * 16);
      }
    }
}

}  // namespace
}  // namespace qor::core
