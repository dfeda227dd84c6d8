// Warnings and errors: one line each on the error stream, and the letter test that callers share.
#include <atomic>
#include <cstdio>
#include <immintrin.h>
#include <string>
#include <utility>

#include "numeric/options.h"
#include "qor_core.h"
#include "test_control.h"

namespace qor::core {
namespace {

thread_local std::string last_warning, warning_read;

void report(const std::string& text) {
  last_warning = text;
  std::fprintf(stderr, "qor: %s\n", text.c_str());
}

}  // namespace

QOR_EXPORT const char* qor_test_last_warning() {
  warning_read = std::exchange(last_warning, {});
  return warning_read.c_str();
}

}  // namespace qor::core

using namespace qor;

int32_t qor_serv_check_ptr_and_warn(const void* block, const char* routine) {
  if (block) return 0;
  core::report(std::string(routine) + ": no memory for a work buffer; a slower way is taken");
  return 1;
}

void qor_serv_xerbla(const char* routine, const int64_t* argument, int64_t length) {
  core::report(std::string(routine, length) + ": argument " + std::to_string(*argument) + " has an illegal value");
}

int32_t qor_serv_lsame(const char* a, const char* b, int64_t, int64_t) { return same_letter(*a, char(*b & 0xDF)); }

void qor_serv_lock(int32_t* word) {
  while (std::atomic_ref(*word).exchange(1, std::memory_order_acquire)) _mm_pause();
}
void qor_serv_unlock(int32_t* word) { std::atomic_ref(*word).store(0, std::memory_order_release); }
