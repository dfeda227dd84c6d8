// The catalog of messages, and the printing and file functions through which kernels use it.
#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>

#include "qor_core_messages.h"
#include "qor_pde_messages.h"
#include "test_control.h"

namespace qor::core {
namespace {

// Sets of the same messages under other numbers.
constexpr struct {
  int32_t first, last, shift;
} other_sets[] = {{203, 395, -193}, {1202, 1219, -18}, {410, 448, 39}, {488, 526, -39}, {527, 565, -78}};

// Lines that belong to no single message. %s stands for a text, %g for a number, in the order in which they are given.
constexpr struct message {
  int32_t number;
  const char* text;
} catalog[] = {
    {0, "A message could not be written:"},
    // Poisson solvers
    {10, "Poisson solver"},
    {11, "Error:"},
    {12, "Warning:"},
    {201, "QOR_Poisson_Library_Log.txt can't be opened."},
    // Trigonometric transforms
    {396, "Trigonometric transform"},
    {397, "Error:"},
    {398, "Warning:"},
    {408, "%s can't be opened."},
};

std::string_view text_of(int32_t number) {
  for (const auto& set : other_sets)
    if (set.first <= number && number <= set.last) {
      number += set.shift;
      break;
    }
  for (const message& m : catalog)
    if (m.number == number) return m.text;
  for (const pde::message_lines& m : pde::message::all)
    if (const auto text = m.line(number); !text.empty()) return text;
  for (const pde::message_lines& m : pde::tt_message::all)
    if (const auto text = m.line(number); !text.empty()) return text;
  return {};
}

std::atomic<bool> tests_ask = false;
thread_local std::string asked, asked_read;              // for them alone

// The text with its values, cut to its room; it stands until the next call of this thread.
const char* filled(int32_t number, int32_t count, va_list values) {
  thread_local char filled_text[400];
  char* to = filled_text;
  const auto add = [&](std::string_view piece) {
    to += piece.copy(to, std::min<std::size_t>(piece.size(), std::end(filled_text) - 1 - to));
  };
  std::string* const record = tests_ask ? &asked : nullptr;
  if (record) record->append(record->empty() ? "" : " ").append(std::to_string(number));
  int32_t used = 0;
  std::string_view text = text_of(number);
  for (std::size_t at; (at = text.find('%')) != text.npos; text.remove_prefix(at + 2)) {
    add(text.substr(0, at));
    if (used == count) continue;
    char digits[32];
    const char* value = digits;
    if (text[at + 1] == 's') value = va_arg(values, const char*);
    else std::snprintf(digits, sizeof digits, "%g", va_arg(values, double));
    add(value);
    if (record) record->append(used ? "," : ":").append(value);
    ++used;
  }
  add(text);
  *to = 0;
  return filled_text;
}

int32_t print(FILE* to, const char* format, va_list values) { return std::vfprintf(to, format, values); }

}  // namespace

QOR_EXPORT const char* qor_test_messages() {
  tests_ask = true;
  asked_read = std::exchange(asked, {});
  return asked_read.c_str();
}

}  // namespace qor::core

using namespace qor::core;

// The body of a function with more arguments than it names: `values` are those after `last`.
#define WITH_VALUES(last, result) \
  va_list values;                 \
  va_start(values, last);         \
  const auto answer = result;     \
  va_end(values);                 \
  return answer

const char* qor_serv_get_msg(int32_t number, int32_t count, ...) { WITH_VALUES(count, filled(number, count, values)); }
void qor_serv_print(int32_t, int32_t number, int32_t count, ...) {
  va_list values;
  va_start(values, count);
  std::puts(filled(number, count, values));
  va_end(values);
}
void qor_serv_format_print(int32_t, const char* format, int32_t count, ...) {
  va_list values;
  va_start(values, count);
  print(stdout, format, values);
  va_end(values);
}
int32_t qor_serv_printf_s(const char* format, ...) { WITH_VALUES(format, print(stdout, format, values)); }
int32_t qor_serv_fprintf_s(FILE* file, const char* format, ...) { WITH_VALUES(format, print(file, format, values)); }
int32_t qor_serv_sprintf_s(char* to, int64_t size, const char* format, ...) {
  WITH_VALUES(format, std::vsnprintf(to, size, format, values));
}

// Appends up to `most` characters; 0 if all of them fitted.
int32_t qor_serv_strncat_s(char* to, int64_t size, const char* text, int64_t most) {
  const int64_t used = int64_t(strnlen(to, size)), wanted = int64_t(strnlen(text, most));
  if (used >= size) return 1;
  const int64_t taken = std::min(wanted, size - 1 - used);
  std::memcpy(to + used, text, taken);
  to[used + taken] = 0;
  return taken < wanted;
}
int32_t qor_serv_strncpy_s(char* to, int64_t size, const char* text, int64_t most) {
  if (size <= 0) return 1;
  *to = 0;
  return qor_serv_strncat_s(to, size, text, most);
}

FILE* qor_serv_fopen(const char* name, const char* mode) { return std::fopen(name, mode); }
int32_t qor_serv_fclose(FILE* file) { return std::fclose(file); }
