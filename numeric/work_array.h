// Memory of one call, from the core and on 128 bytes, released when the call ends. Test it: there may be none.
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

}  // namespace qor
