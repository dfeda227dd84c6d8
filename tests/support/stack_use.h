// How many bytes of its stack a call writes to, on a thread of its own.
#pragma once
#include <algorithm>
#include <pthread.h>
#include <vector>

namespace qor::test {

template<class Call> int64_t stack_use(const Call& call) {
  constexpr char untouched = 0x5a;
  std::vector<char> stack(1 << 21, untouched);
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstack(&attributes, stack.data(), stack.size());
  pthread_t thread;
  const auto body = [](void* call) -> void* { return (*static_cast<const Call*>(call))(), nullptr; };
  if (pthread_create(&thread, &attributes, body, const_cast<Call*>(&call)) == 0) pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  return stack.end() - std::find_if(stack.begin(), stack.end(), [](char x) { return x != untouched; });
}

}  // namespace qor::test
