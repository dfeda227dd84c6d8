// Memory of one call, from the core, released when the call ends. Test it: there may be none.
#pragma once
#include <algorithm>
#include <memory>

#include "qor_core.h"

namespace qor {

struct release_to_core {
  void operator()(void* block) const { qor_serv_deallocate(block); }
};
template<class T> using work_array = std::unique_ptr<T[], release_to_core>;

template<class T> work_array<T> take_work(int64_t n) {
  return work_array<T>(static_cast<T*>(qor_serv_allocate(std::max<int64_t>(n, 1) * int64_t(sizeof(T)), 128)));
}
template<class T> work_array<T> take_cleared_work(int64_t n) {
  auto work = take_work<T>(n);
  if (work) std::fill_n(work.get(), std::max<int64_t>(n, 0), T{});
  return work;
}

struct free_by_core {
  void operator()(void* block) const { qor_serv_free(block); }
};
template<class T> using scratch_array = std::unique_ptr<T[], free_by_core>;

// From qor_serv_malloc, as some callers count its blocks. Room for one at least; null also for a size beyond 63 bits.
template<class T> scratch_array<T> take_scratch(int64_t n, int32_t alignment = 128) {
  int64_t bytes;
  if (__builtin_mul_overflow(std::max<int64_t>(n, 1), int64_t(sizeof(T)), &bytes)) return nullptr;
  return scratch_array<T>(static_cast<T*>(qor_serv_malloc(bytes, alignment)));
}

}  // namespace qor
