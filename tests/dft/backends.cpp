// Back ends one by one: each computes through a list of its own.
#include "dft/backends/lists.h"

#include "complex_check.h"
#include "dft/backends/threads.h"
#include "real_check.h"

namespace qor {
namespace {

using test::real_case;
using test::transform_case;

TEST(Backends, WaitForTheirThreads) {
  test::descriptor d;
  const test::layout l = test::filled({}, {64});
  ASSERT_EQ(test::make<cdouble>(d, {.lengths = {64}, .threads = 8}, dft_complex, l, l), 0);
  d->thread_count = 8;
  std::vector<int64_t> counted(8);
  std::atomic<int64_t> wrong{0};
  const int32_t status = together(d.handle, 1 << 20, [&](const team& t) -> int32_t {
    for (int64_t round = 1; round <= 1000; ++round) {
      counted[t.index] = round;
      t.wait();
      for (int64_t other = 0; other < t.count; ++other) wrong += counted[other] != round;
      t.wait();
    }
    return t.index == t.count - 1 ? dft_not_served : dft_ok;
  });
  EXPECT_EQ(status, dft_not_served);
  EXPECT_EQ(wrong, 0);
}

TEST(Backends, HaveDescriptorsOfTheirOwn) {
  dft_descriptor* d = nullptr;
  ASSERT_EQ(make_inner<double>(&d, {.length = 12, .backward_scale = 1 / 12., .name = "R2C_1D_E|f"}), 0);
  EXPECT_EQ(std::string(d->name, 10), "R2C_1D_E|f");
  test::inputs random;
  const auto x = random.vector<cdouble>(12);
  std::vector<cdouble> y = x, z(12);
  EXPECT_EQ(inner_kernel<forward>(y.data(), y.data(), d, nullptr), 0);   // out of place, and yet one array
  EXPECT_EQ(inner_kernel<backward>(y.data(), z.data(), d, nullptr), 0);
  for (int k = 0; k < 12; ++k) EXPECT_NEAR(z[k].re, x[k].re, 1e-15);
  release_inner(d);
}

}  // namespace
}  // namespace qor
