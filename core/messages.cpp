// The catalog of messages, and the printing and file functions through which kernels use it.
#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <iterator>
#include <string>
#include <utility>

#include "qor_core_messages.h"
#include "test_control.h"

namespace qor::core {
namespace {

// Sets of the same messages under other numbers.
constexpr struct {
  int32_t first, last, shift;
} other_sets[] = {{203, 395, -193}, {1202, 1219, -18}, {410, 448, 39}, {488, 526, -39}, {527, 565, -78}};

constexpr const char* condition = "It has to be 0 (Dirichlet), 1 (Neumann) or 2 (periodic).";
constexpr const char* both_or_none = "A direction is periodic at both ends or at none.";

// Messages have several lines, each with a number; those that are not here are empty. %s stands for a text, %g for a
// number, in the order in which they are given.
constexpr struct message {
  int32_t number;
  const char* text;
} catalog[] = {
    {0, "A message could not be written:"},
    // Poisson solvers
    {10, "Poisson solver"},
    {11, "Error:"},
    {12, "Warning:"},
    {13, "nx = %s: there has to be at least one interval."},
    {18, "ny = %s: there has to be at least one interval."},
    {23, "nx = %s: there has to be at least one interval of longitude."},
    {28, "ny = %s: there has to be at least one interval of latitude."},
    {33, "nz = %s: there has to be at least one interval."},
    {38, "nx = %s: there are too few intervals."},
    {42, "nx = %s: a whole circle needs an even number of intervals."},
    {46, "nx = %s: there are too few intervals of longitude."},
    {50, "ny = %s: there are too few intervals."},
    {54, "bx - ax = %g: the length has to be positive."},
    {59, "by - ay = %g: the length has to be positive."},
    {64, "bx - ax = %g: the interval of longitude has to be positive."},
    {69, "by - ay = %g: the interval of latitude has to be positive."},
    {74, "bz - az = %g: the length has to be positive."},
    {79, "ipar[5] = %s: it may be 15 at most."},
    {83, "ipar[5] = %s: it may be 63 at most."},
    {87, "Condition %s at x = ax."},
    {88, condition},
    {91, "Condition %s at x = bx."},
    {92, condition},
    {95, "Condition %s at y = ay."},
    {96, condition},
    {99, "Condition %s at y = by."},
    {100, condition},
    {103, "ipar[2] = %s: here it has to be 0 (no warnings) or 1."},
    {107, "Condition %s at z = az."},
    {108, condition},
    {111, "Condition %s at z = bz."},
    {112, condition},
    {115, "ipar[5] to ipar[9] don't go together: %s, %s, %s, %s, %s."},
    {118, "ipar[5] to ipar[11] don't go together: %s, %s, %s, %s, %s, %s, %s."},
    {119, both_or_none},
    {121, "ipar[0] holds neither a stage nor a status that allows this call."},
    {124, "ipar[0] holds neither a stage nor a status that allows this call."},
    {127, "The conditions at the sides, or ipar[5] = %s, have changed since the commit."},
    {129, "A transform can't be set up."},
    {130, "Its kind is %s."},
    {131, "The second transform can't be set up."},
    {132, "Its kind is %s."},
    {133, "A transform can't be committed or released."},
    {134, "Its kind is %s."},
    {135, "The second transform can't be committed."},
    {136, "Its kind is %s."},
    {137, "The sine transform of a periodic direction can't be set up."},
    {138, "Its kind is %s."},
    {139, "The cosine transform of a periodic direction can't be set up."},
    {140, "Its kind is %s."},
    {141, "The sine transform can't be committed or released."},
    {142, "Its kind is %s."},
    {143, "The cosine transform can't be committed."},
    {144, "Its kind is %s."},
    {145, "A transform has failed."},
    {146, "Its kind is %s."},
    {148, "A transform has failed."},
    {149, "The kinds are %s and %s."},
    {151, "A transform can't be released."},
    {152, "Its kind is %s."},
    {153, "A transform can't be released."},
    {154, "The kinds are %s and %s."},
    {156, "The linear systems can't be set up or solved."},
    {158, "The linear systems can't be set up or solved."},
    {160, "The linear systems can't be set up or solved."},
    {162, "hy = %g: without a set-up there has to be a step from an earlier one."},
    {165, "The step in x is zero."},
    {167, "Solutions differ by any constant; this one has mean zero."},
    {169, "The layout that ipar describes is not the one of the commit."},
    {171, "q = %g is negative: there may be many solutions, or none."},
    {174, "The sine transform can't be released."},
    {175, "Its kind is %s."},
    {176, "The cosine transform can't be released."},
    {177, "The kinds are %s and %s."},
    {179, "The step of longitude is zero."},
    {181, "The linear systems can't be set up or solved."},
    {183, "The linear systems can't be set up or solved."},
    {185, "The step of latitude is %g: without a set-up there has to be one from an earlier one."},
    {188, "The step of longitude is zero."},
    {190, "Solutions differ by any constant; this one has mean zero."},
    {192, "The layout that ipar describes is not the one of the commit."},
    {194, "q = %g is negative: there may be many solutions, or none."},
    {197, "An error or warning without a text of its own."},
    {201, "QOR_Poisson_Library_Log.txt can't be opened."},
    {1184, "Conditions %s and %s in x."},
    {1185, both_or_none},
    {1190, "Conditions %s and %s in y."},
    {1191, both_or_none},
    {1196, "Conditions %s and %s in z."},
    {1197, both_or_none},
    // Trigonometric transforms
    {396, "Trigonometric transform"},
    {397, "Error:"},
    {398, "Warning:"},
    {407, "An error or warning without a text of its own."},
    {408, "%s can't be opened."},
    {449, "A commit needs status 0 in ipar[6], which holds %s."},
    {451, "n = %s: there have to be at least two intervals."},
    {453, "There is no kind %s."},
    {454, "Kinds are 0 to 5."},
    {457, "The tables hold a zero to divide by."},
    {460, "Transforms need status 0 in ipar[6]."},
    {461, "It holds %s."},
    {464, "The result can't be scaled."},
    {465, "n is %s."},
    {467, "The tolerance %g is negative."},
    {471, "%g takes its place."},
    {472, "f[0] = %s is taken for zero."},
    {473, "The tolerance is %g."},
    {475, "f[n] = %s is taken for zero."},
    {476, "The tolerance is %g."},
    {478, "f[n] = %s is taken for zero."},
    {479, "The tolerance is %g."},
    {481, "There can't be %s threads."},
    {483, "%s takes its place."},
    {484, "f[0] = %s is taken for zero."},
    {485, "The tolerance is %g."},
    {487, "The Fourier transform has failed: %s."},
};

const char* text_of(int32_t number) {
  for (const auto& set : other_sets)
    if (set.first <= number && number <= set.last) {
      number += set.shift;
      break;
    }
  const auto found =
      std::find_if(std::begin(catalog), std::end(catalog), [=](const message& m) { return m.number == number; });
  return found == std::end(catalog) ? "" : found->text;
}

thread_local std::string filled_text, asked, asked_read;

const char* filled(int32_t number, int32_t count, va_list values) {
  if (!asked.empty()) asked += ' ';
  asked += std::to_string(number);
  filled_text.clear();
  int32_t used = 0;
  for (const char* at = text_of(number); *at; ++at) {
    if (*at != '%') {
      filled_text += *at;
      continue;
    }
    const bool is_text = *++at == 's';
    if (used == count) continue;
    char digits[32];
    const char* value = digits;
    if (is_text) value = va_arg(values, const char*);
    else std::snprintf(digits, sizeof digits, "%g", va_arg(values, double));
    filled_text += value;
    asked += used++ ? ',' : ':';
    asked += value;
  }
  return filled_text.c_str();
}

int32_t print(FILE* to, const char* format, va_list values) { return std::vfprintf(to, format, values); }

}  // namespace

QOR_EXPORT const char* qor_test_messages() {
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
  return answer;

const char* qor_serv_get_msg(int32_t number, int32_t count, ...) { WITH_VALUES(count, filled(number, count, values)) }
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
int32_t qor_serv_printf_s(const char* format, ...){WITH_VALUES(format, print(stdout, format, values))} int32_t
    qor_serv_fprintf_s(FILE* file, const char* format, ...){WITH_VALUES(format, print(file, format, values))} int32_t
    qor_serv_sprintf_s(char* to, int64_t size, const char* format, ...){
        WITH_VALUES(format, std::vsnprintf(to, size, format, values))}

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
