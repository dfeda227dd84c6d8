// An array beside a page that nobody may touch: a loop that reads or writes beyond its first or last element ends the
// program. Optimised code loads ahead where its source doesn't, and no sanitizer sees that.
#pragma once
#include <memory>
#include <new>
#include <sys/mman.h>
#include <unistd.h>

#include "values.h"

namespace qor::test {

enum class edge { first, last };  // the element that has the page for its neighbour

template<class T> class guarded_array {
public:
  guarded_array(const std::vector<T>& values, edge guarded) : count(values.size()) {
    const std::size_t page = sysconf(_SC_PAGESIZE), bytes = count * sizeof(T), room = (bytes + page - 1) / page * page;
    const bool before = guarded == edge::first;
    size = room + page;
    void* const all = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (all == MAP_FAILED) throw std::bad_alloc();
    pages = static_cast<char*>(all);
    if (mprotect(pages + (before ? 0 : room), page, PROT_NONE) != 0) throw std::bad_alloc();
    at = reinterpret_cast<T*>(pages + (before ? page : room - bytes));
    std::uninitialized_copy(values.begin(), values.end(), at);
  }
  guarded_array(const guarded_array&) = delete;
  ~guarded_array() { munmap(pages, size); }

  T* data() const { return at; }
  std::vector<T> values() const { return {at, at + count}; }

private:
  std::size_t count, size;
  char* pages;
  T* at;
};

// Runs call(operands ...) on plain copies of all operands, then on guarded ones, which must end with the same values.
template<class T, class Call, class... Operands>
::testing::AssertionResult stays_inside(const Call& call, const std::vector<T>& first, const Operands&... others) {
  constexpr auto all = std::make_index_sequence<1 + sizeof...(others)>();
  const auto run = [&]<std::size_t... I>(auto& arrays, std::index_sequence<I...>) { call(arrays[I].data()...); };
  std::vector<T> want[] = {first, others...};
  run(want, all);
  for (const edge guarded : {edge::first, edge::last}) {
    const guarded_array<T> own[] = {{first, guarded}, {others, guarded}...};
    run(own, all);
    for (std::size_t i = 0; i < std::size(want); ++i)
      if (const auto result = same(own[i].values(), want[i]); !result) return result;
  }
  return ::testing::AssertionSuccess();
}

}  // namespace qor::test
