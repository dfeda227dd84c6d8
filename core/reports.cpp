// Warnings and errors: one line each on the error stream. Texts, the verbose
// mode, and the letter test that callers share.
#include <atomic>
#include <chrono>
#include <cstdio>
#include <immintrin.h>
#include <string>
#include <utility>

#include "numeric/options.h"
#include "qor_core.h"
#include "test_control.h"

namespace qor::core {

std::atomic<bool> tests_catch_warnings;  // nothing is printed then

namespace {

thread_local std::string last_warning, warning_read, last_line;
int32_t verbose_mode;

void report(const std::string& text) {
  last_warning = text;
  if (!tests_catch_warnings) std::fprintf(stderr, "qor: %s\n", text.c_str());
}

}  // namespace

QOR_EXPORT const char* qor_test_last_warning() {
  tests_catch_warnings = true;
  warning_read = std::exchange(last_warning, {});
  return warning_read.c_str();
}
QOR_EXPORT void qor_test_set_verbose(int32_t mode) { verbose_mode = mode; }
QOR_EXPORT const char* qor_test_last_verbose_line() { return last_line.c_str(); }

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

int32_t* qor_serv_verbose_mode() { return &core::verbose_mode; }
void qor_serv_print_verbose_info(int32_t, const char* line, double) {
  core::last_line = line;
  std::printf("qor: %s\n", line);
}

int32_t qor_serv_vsnprintf_s(char* text, int64_t size, int64_t count, const char* format, va_list arguments) {
  std::string native = format;
  for (std::size_t at = 0; (at = native.find("%Ii", at)) != std::string::npos;) native.replace(at, 3, "%lld");
  const int64_t room = count + 1 < size ? count + 1 : size;
  const int written = std::vsnprintf(text, room, native.c_str(), arguments);
  return written < room ? written : -1;
}

int32_t qor_serv_snprintf_s(char* text, int64_t size, int64_t count, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int32_t written = qor_serv_vsnprintf_s(text, size, count, format, arguments);
  va_end(arguments);
  return written;
}
double qor_serv_dsecnd() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

int32_t qor_serv_lsame(const char* a, const char* b, int64_t, int64_t) { return same_letter(*a, char(*b & 0xDF)); }

void qor_serv_lock(int32_t* word) {
  while (std::atomic_ref(*word).exchange(1, std::memory_order_acquire)) _mm_pause();
}
void qor_serv_unlock(int32_t* word) { std::atomic_ref(*word).store(0, std::memory_order_release); }
