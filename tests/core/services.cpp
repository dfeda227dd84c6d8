// The stand-in for the core, through the imports that kernels use, and what tests may set in it.
#include "core/test_control.h"
#include "qor_core.h"
#include "support/values.h"

namespace qor {
namespace {

using namespace core;

TEST(Core, AllocatesAlignedBlocksAndFailsTheOneThatATestNames) {
  const int64_t before = qor_test_blocks_in_use();
  // A request for no bytes still gets a block, which counts as in use until it is freed.
  void* blocks[] = {qor_serv_allocate(0, 128), qor_serv_malloc(100, 4096), qor_serv_calloc(3, 8, 64)};
  const uintptr_t alignments[] = {128, 4096, 64};
  for (int i = 0; i < 3; ++i) {
    ASSERT_NE(blocks[i], nullptr);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(blocks[i]) % alignments[i], 0u);
  }
  for (int i = 0; i < 24; ++i) EXPECT_EQ(static_cast<char*>(blocks[2])[i], 0);
  EXPECT_EQ(qor_test_blocks_in_use(), before + 3);
  for (void* block : blocks) qor_serv_free(block);
  // Freeing null must not change the count.
  qor_serv_deallocate(nullptr);
  EXPECT_EQ(qor_test_blocks_in_use(), before);

  EXPECT_EQ(qor_serv_allocate(-1, 128), nullptr);
  // The product is 2^80, which would wrap to 0 in 64 bits and look like the empty request that
  // succeeds above.
  EXPECT_EQ(qor_serv_calloc(int64_t(1) << 40, int64_t(1) << 40, 64), nullptr);
  // Requests are counted from this call. The second fails, and the third succeeds again without a
  // reset.
  qor_test_fail_allocation(2);
  for (const bool fails : {false, true, false}) {
    void* block = qor_serv_allocate(10, 128);
    EXPECT_EQ(block == nullptr, fails);
    qor_serv_deallocate(block);
  }
}

#ifndef __SANITIZE_ADDRESS__                          // which keeps freed blocks apart
TEST(Core, TakesFreedBlocksAgain) {
  for (const int64_t bytes : {300'000, 2'560'000}) {
    void* const first = qor_serv_allocate(bytes, 128);
    qor_serv_deallocate(first);
    for (int i = 0; i < 20; ++i) {
      // The block was freed just before, so the same address should come back. Each round frees it
      // again for the next one.
      void* const again = qor_serv_allocate(bytes, 128);
      EXPECT_EQ(again, first) << bytes << " bytes, call " << i;
      qor_serv_deallocate(again);
    }
  }
}
#endif

TEST(Core, ReportsNameTheRoutine) {
  int value;
  // Reading the last warning also clears it, so this drops whatever earlier tests left and the
  // empty string below means that no new one came.
  qor_test_last_warning();
  EXPECT_EQ(qor_serv_check_ptr_and_warn(&value, "DGEMM"), 0);
  EXPECT_STREQ(qor_test_last_warning(), "");
  EXPECT_NE(qor_serv_check_ptr_and_warn(nullptr, "DGEMM"), 0);
  EXPECT_NE(std::string(qor_test_last_warning()).find("DGEMM"), std::string::npos);
  const int64_t argument = 4;
  // The name has no terminator that counts: the length 6 cuts it to DGETRF, and the report must
  // not show the rest.
  qor_serv_xerbla("DGETRF_AND_MORE", &argument, 6);
  const std::string report = qor_test_last_warning();
  EXPECT_TRUE(report.starts_with("DGETRF:") && report.find("argument 4") != std::string::npos) << report;
}

TEST(Core, TellsWhatTheMachineIsOrWhatATestSet) {
  int64_t record[5];
  qor_serv_cache_info(record);
  // The first entry tells whether the record is filled in, so it has to be nonzero exactly when
  // the size in entry 3 is positive.
  EXPECT_EQ(record[0] != 0, record[3] > 0);
  const cache_record small{{1, 0, 0, 1 << 20, 0}};
  qor_test_set_cache(&small);
  qor_serv_cache_info(record);
  EXPECT_EQ(record[3], 1 << 20);
  qor_test_set_cache(nullptr);
  qor_test_set_microarchitecture(66);
  EXPECT_EQ(qor_serv_get_microarchitecture(), 66);
  qor_test_set_microarchitecture(0);
  // lsame compares letters without regard to case. The last two arguments are the lengths of the
  // strings, in the Fortran manner.
  EXPECT_TRUE(qor_serv_lsame("t", "T", 1, 1) && qor_serv_lsame("T", "t", 1, 1) && !qor_serv_lsame("T", "N", 1, 1));
}

}  // namespace
}  // namespace qor
