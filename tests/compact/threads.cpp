// The core's entries: threads share a group, and the last pack counts as whole.
#include "core/test_control.h"
#include "routines.h"

namespace qor::test {
namespace {

using namespace core;

// What one kernel call gives for the group and the places that packing has filled.
template<class T> void check(int32_t layout, int32_t format, int64_t nm) {
  using r = compact_routines<T>;
  inputs in;
  const int64_t m = 7, n = 5, k = 9;
  const T alpha = in.next<T>(), beta = in.next<T>();
  const int64_t width = std::max<int64_t>(compact_width<T>(format), 1), whole = (nm + width - 1) / width * width;
  const compact_group<T> a(in, layout, k, m, format, whole), b(in, layout, k, n, format, whole),
      c(in, layout, m, n, format, whole), t(in, layout, n, n, format, whole);
  const auto run = [&](const auto& multiply, const auto& solve, int64_t count) {
    auto x = c;
    multiply(layout, 112, 111, m, n, k, as_scalar(alpha), a.storage.data(), a.ld, b.storage.data(), b.ld,
        as_scalar(beta), x.data(), x.ld, format, count);
    solve(layout, 142, 121, 111, 132, m, n, as_scalar(alpha), t.storage.data(), t.ld, x.data(), x.ld, format, count);
    return x.storage;
  };
  const auto want = run(r::multiply, r::solve, whole);
  for (const int32_t threads : {1, 2, 5, 8}) {
    qor_test_set_threads(threads);
    EXPECT_TRUE(same(run(r::multiply_all, r::solve_all, nm), want)) << threads << " threads, format " << format;
  }
  qor_test_set_threads(1);
}

TYPED_TEST(Compact, SharesGroupsAmongThreads) {
  for (const int32_t layout : {101, 102})
    for (const int32_t format : {181, 182, 183, 0}) check<TypeParam>(layout, format, 2001);
}

}  // namespace
}  // namespace qor::test
