// Warnings and errors: one line each on the error stream. Texts, the verbose mode, and the letter test that callers
// share. They are told when memory is short, and while static objects come and go: nothing here needs any of that.
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <immintrin.h>

#include "numeric/options.h"
#include "qor_core.h"
#include "test_control.h"

namespace qor::core {

std::atomic<bool> tests_catch_warnings;  // nothing is printed then

namespace {

char last_warning[200], warning_read[200], last_line[512];
int32_t warning_lock, verbose_mode;

void report(const char* format, ...) {
  // As long as last_warning, so the strcpy below fits: vsnprintf cuts a longer text to 199
  // characters and a closing zero.
  char text[sizeof last_warning];
  va_list values;
  va_start(values, format);
  std::vsnprintf(text, sizeof text, format, values);
  va_end(values);
  if (!tests_catch_warnings) std::fprintf(stderr, "qor: %s\n", text);
  // Formatting and printing are done by now, so the lock is held for one short copy.
  qor_serv_lock(&warning_lock);
  std::strcpy(last_warning, text);
  qor_serv_unlock(&warning_lock);
}

}  // namespace

QOR_EXPORT const char* qor_test_last_warning() {
  // Printing stays off from the first call on, so a test calls this once before it provokes a
  // warning.
  tests_catch_warnings = true;
  qor_serv_lock(&warning_lock);
  // Copied out under the lock, so a later warning does not change the text that the caller holds;
  // the next call here does. The original is then emptied, and a second call gives an empty text
  // unless something new was reported.
  std::strcpy(warning_read, last_warning);
  *last_warning = 0;
  qor_serv_unlock(&warning_lock);
  return warning_read;
}
QOR_EXPORT void qor_test_set_verbose(int32_t mode) { verbose_mode = mode; }
QOR_EXPORT const char* qor_test_last_verbose_line() { return last_line; }

}  // namespace qor::core

using namespace qor;

int32_t qor_serv_check_ptr_and_warn(const void* block, const char* routine) {
  if (block) return 0;
  core::report("%s: no memory for a work buffer; a slower way is taken", routine);
  return 1;
}

// The name comes with its length and needs no closing zero.
void qor_serv_xerbla(const char* routine, const int64_t* argument, int64_t length) {
  core::report("%.*s: argument %lld has an illegal value", int(length), routine, static_cast<long long>(*argument));
}

int32_t* qor_serv_verbose_mode() { return &core::verbose_mode; }
void qor_serv_print_verbose_info(int32_t, const char* line, double) {
  std::snprintf(core::last_line, sizeof core::last_line, "%s", line);
  std::printf("qor: %s\n", line);
}

int32_t qor_serv_vsnprintf_s(char* text, int64_t size, int64_t count, const char* format, va_list arguments) {
  char native[1000];
  // Refused before anything is written to text, since the copy would not fit.
  if (std::strlen(format) >= sizeof native) return -1;
  // Turns %Ii into %li, which takes 64 bits here.
  for (char* at = std::strcpy(native, format); (at = std::strstr(at, "%Ii"));) at[1] = 'l';
  // With size 10 and count 4 the room is 5: four characters and the closing zero. A text of five
  // characters is cut, and the result is -1.
  const int64_t room = count + 1 < size ? count + 1 : size;
  const int written = std::vsnprintf(text, room, native, arguments);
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

// Clearing one bit makes 'n' (0x6E) into 'N' (0x4E), so b is compared in upper case.
int32_t qor_serv_lsame(const char* a, const char* b, int64_t, int64_t) { return same_letter(*a, char(*b & 0xDF)); }

// 0 is free, 1 is taken. A thread that takes a lock it already holds spins forever. Acquire here
// pairs with release in qor_serv_unlock, so what one holder wrote is seen by the next.
void qor_serv_lock(int32_t* word) {
  while (std::atomic_ref(*word).exchange(1, std::memory_order_acquire)) _mm_pause();
}
void qor_serv_unlock(int32_t* word) { std::atomic_ref(*word).store(0, std::memory_order_release); }
