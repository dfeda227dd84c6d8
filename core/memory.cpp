// Aligned blocks for work buffers and records.
#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <malloc.h>
#include <sys/mman.h>

#include "qor_core.h"
#include "test_control.h"

namespace qor::core {
namespace {

std::atomic<int64_t> requests, in_use, failing_request;

// Work buffers come and go with every call. Their pages stay, or each call would pay for them anew.
[[maybe_unused]] const bool keeps_pages = mallopt(M_MMAP_THRESHOLD, 32 << 20) && mallopt(M_TRIM_THRESHOLD, 128 << 20);

// Before each block stands the address that malloc gave. Aligned requests of the standard library would pass by blocks
// just freed: they ask for room to spare, which the edges they cut off no longer give back.
void*& given(void* block) { return static_cast<void**>(block)[-1]; }

void* aligned_block(int64_t bytes, int32_t alignment) {
  const int64_t request = ++requests;
  if (request == failing_request.load(std::memory_order_relaxed) || bytes < 0) return nullptr;
  // From 32 MB on every block is mapped anew; in huge pages its first use costs a seventh.
  constexpr std::size_t huge_page = 2 << 20;
  const std::size_t size = std::size_t(bytes), least = size >= 16 * huge_page ? huge_page : alignof(std::max_align_t);
  const std::size_t edge = std::max(least, std::size_t(alignment));
  void* const raw = std::malloc(size + edge + sizeof(void*));
  if (!raw) return nullptr;
  void* const block =
      reinterpret_cast<void*>((reinterpret_cast<std::uintptr_t>(raw) + sizeof(void*) + edge - 1) & -edge);
  given(block) = raw;
  if (least == huge_page) madvise(block, size / huge_page * huge_page, MADV_HUGEPAGE);
  ++in_use;
  return block;
}

void release(void* block) {
  if (!block) return;
  --in_use;
  std::free(given(block));
}

}  // namespace

extern std::atomic<bool> tests_catch_warnings;  // reports.cpp
QOR_EXPORT void qor_test_fail_allocation(int64_t nth) {
  tests_catch_warnings = true;
  failing_request = nth ? requests + nth : 0;
}
QOR_EXPORT int64_t qor_test_allocations() { return requests; }
QOR_EXPORT int64_t qor_test_blocks_in_use() { return in_use; }

}  // namespace qor::core

using namespace qor::core;

void* qor_serv_allocate(int64_t bytes, int32_t alignment) { return aligned_block(bytes, alignment); }
void qor_serv_deallocate(void* block) { release(block); }
void* qor_serv_malloc(int64_t bytes, int32_t alignment) { return aligned_block(bytes, alignment); }
void qor_serv_free(void* block) { release(block); }

void* qor_serv_calloc(int64_t count, int64_t size, int32_t alignment) {
  int64_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* block = aligned_block(bytes, alignment);
  if (block) std::memset(block, 0, bytes);
  return block;
}
