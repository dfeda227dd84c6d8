// The frame: where sibling libraries come from, and the first call of an import.
#include "frame/load_hook.h"

#include "qor_core.h"
#include "qor_frame.h"
#include "support/values.h"

namespace qor {
namespace {

TEST(Frame, ReportsItsProcessorClass) { EXPECT_EQ(dll_cpu_version(), 3); }

TEST(Frame, ImportsKeepEveryArgument) {
  void* block = qor_serv_allocate(1000, 4096);
  ASSERT_NE(block, nullptr);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 4096, 0u);
  qor_serv_deallocate(block);
  EXPECT_TRUE(qor_serv_lsame("n", "N", 1, 1));
}

TEST(Frame, OnlyThePreLoadNotificationIsServed) {
  const platform::delayed_load core{"qor_core.1.so", "qor_serv_allocate"}, other{"Qor_core.1.so", ""}, none{nullptr, ""};
  EXPECT_NE(dll_load_notify_hook(1, &core), nullptr);
  EXPECT_EQ(dll_load_notify_hook(0, &core), nullptr);
  EXPECT_EQ(dll_load_notify_hook(1, &other), nullptr);
  EXPECT_EQ(dll_load_notify_hook(1, &none), nullptr);
}

}  // namespace
}  // namespace qor
