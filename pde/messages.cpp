#include "messages.h"

#include <algorithm>
#include <iterator>

#include "qor_core_messages.h"

namespace qor::pde {
namespace {

// What a line shows: an entry of the integers, or of the reals.
struct shown_value {
  enum { integer, real, text, default_tolerance, one } from = integer;
  int entry = 0;
};
constexpr shown_value real(int entry) { return {shown_value::real, entry}; }

// The lines of a code are neighbours in the catalog.
struct message {
  int64_t code;
  int32_t first, lines;
  int count = 0;             // of the values in the line that shows some
  shown_value shown[7] = {};
  bool in_second_line = false;
};

// The texts with a value fill either the first line or, where nested transforms are shown, the second.
constexpr message ints(int64_t code, int32_t first, int32_t lines, int from = 0, int to = -1) {
  message m{code, first, lines};
  for (int entry = from; entry <= to; ++entry) m.shown[m.count++] = {shown_value::integer, entry};
  return m;
}
constexpr message one_real(int64_t code, int32_t first, int32_t lines, int entry) {
  return {code, first, lines, 1, {real(entry)}};
}
constexpr int kind_of(int transform) {
  return pde_ipar::transforms + transform * pde_tt_ipar::entries + pde_tt_ipar::kind;
}
constexpr message kinds(int64_t code, int32_t first, int32_t lines, int transform, int another = -1) {
  message m{code, first, lines, another < 0 ? 1 : 2, {{shown_value::integer, kind_of(transform)}}, true};
  if (another >= 0) m.shown[1] = {shown_value::integer, kind_of(another)};
  return m;
}

// Code, first number, lines, and what is shown: the entries from .. to, one real, or the kinds of nested transforms.
// clang-format off
constexpr message messages[] = {
    ints(0, 13, 5, 12, 12), ints(1, 18, 5, 13, 13), ints(2, 38, 4, 12, 12),
    one_real(3, 54, 5, 0), one_real(4, 59, 5, 1),
    ints(5, 79, 4, 5, 5), ints(6, 87, 4, 6, 6), ints(7, 91, 4, 7, 7), ints(8, 95, 4, 8, 8), ints(9, 99, 4, 9, 9),
    ints(10, 115, 3, 5, 9), ints(11, 33, 5, 14, 14), ints(12, 121, 3), ints(13, 127, 2, 5, 5),
    kinds(14, 151, 2, 0), one_real(15, 162, 3, 1), ints(16, 165, 2), ints(17, 50, 4, 13, 13), one_real(18, 74, 5, 2),
    ints(19, 83, 4, 5, 5), ints(20, 107, 4, 10, 10), ints(21, 111, 4, 11, 11), ints(22, 118, 3, 5, 11),
    kinds(23, 129, 2, 0), kinds(24, 133, 2, 0), kinds(25, 145, 2, 0), ints(26, 156, 2), ints(27, 158, 2), ints(28, 160, 2),
    kinds(29, 131, 2, 1), kinds(30, 135, 2, 1), kinds(31, 148, 3, 0, 1), kinds(32, 153, 3, 0, 1),
    ints(900, 167, 2), ints(903, 169, 2), one_real(904, 171, 3, 3),
    ints(10000, 23, 5, 12, 12), ints(10001, 28, 5, 13, 13), ints(10002, 46, 4, 12, 12),
    one_real(10003, 64, 5, 0), one_real(10004, 69, 5, 1), ints(10009, 103, 4, 2, 2), ints(10012, 124, 3),
    kinds(10014, 174, 2, 0), one_real(10015, 185, 3, 1), ints(10016, 188, 2), ints(10020, 1196, 6, 10, 11),
    kinds(10023, 137, 2, 0), kinds(10024, 141, 2, 0), ints(10026, 179, 2), ints(10027, 181, 2), ints(10028, 183, 2),
    kinds(10029, 139, 2, 1), kinds(10030, 143, 2, 1), kinds(10032, 176, 3, 0, 1),
    ints(10067, 1184, 6, 6, 7), ints(10089, 1190, 6, 8, 9), ints(10202, 42, 4, 12, 12),
    ints(10900, 190, 2), ints(10903, 192, 2), one_real(10904, 194, 3, 3)};
constexpr message unknown = ints(-1, 197, 4);

// Transforms show values in any of their lines.
struct tt_line {
  int32_t number;
  shown_value shown;
};
struct tt_message {
  int64_t code;
  int32_t first, lines;
  tt_line with_value[2] = {};
};
constexpr shown_value status{shown_value::integer, pde_tt_ipar::status}, n{shown_value::integer, pde_tt_ipar::intervals},
    tolerance{shown_value::real, pde_tt_dpar::tolerance}, text{shown_value::text};
constexpr tt_message tt_messages[] = {
    {0, 449, 2, {{449, status}}}, {1, 451, 2, {{451, n}}},
    {3, 453, 4, {{453, {shown_value::integer, pde_tt_ipar::kind}}}},
    {4, 457, 3}, {5, 460, 4, {{461, status}}}, {6, 464, 3, {{465, n}}},
    {300, 467, 5, {{467, tolerance}, {471, {shown_value::default_tolerance}}}},
    {302, 472, 3, {{472, text}, {473, tolerance}}}, {303, 475, 3, {{475, text}, {476, tolerance}}},
    {307, 478, 3, {{478, text}, {479, tolerance}}},
    {308, 481, 3, {{481, {shown_value::integer, pde_tt_ipar::threads}}, {483, {shown_value::one}}}},
    {309, 484, 3, {{484, text}, {485, tolerance}}}, {1001, 487, 1, {{487, text}}}};
constexpr tt_message tt_unknown{-1, 407, 1};
// clang-format on

template<class Message, std::size_t N>
const Message& entry_for(const Message (&table)[N], int64_t code, const Message& none) {
  const auto found = std::find_if(std::begin(table), std::end(table), [=](const Message& m) { return m.code == code; });
  return found == std::end(table) ? none : *found;
}

// The text under construction. A line that doesn't fit is cut.
class block {
public:
  explicit block(const char* start) { qor_serv_strncpy_s(text_, sizeof text_, start, sizeof text_); }
  const char* text() const { return text_; }
  bool add(const char* line) { return qor_serv_strncat_s(text_, sizeof text_, line, 512) == 0; }
  void end_line() { qor_serv_strncat_s(text_, sizeof text_, "\n", 1); }

private:
  char text_[4096];
};

struct rendered {
  char digits[22];
  const char* of(int64_t value) {
    qor_serv_sprintf_s(digits, sizeof digits, "%lli", static_cast<long long>(value));
    return digits;
  }
};

// False when the file can't be opened.
bool append_to_log(const char* name, const char* text) {
  FILE* const log = qor_serv_fopen(name, "a+");
  if (!log) return false;
  std::fflush(log);
  qor_serv_fprintf_s(log, "%s", text);
  qor_serv_fclose(log);
  return true;
}

}  // namespace

template<class R> void print_diagnostics(int64_t code, const int64_t* ipar, const R* dpar, bool second_set) {
  const auto number = [=](int32_t n) { return !second_set ? n : n < 1184 ? n + 193 : n + 18; };
  const message& m = entry_for(messages, code, unknown);
  block all(" ");
  const auto add = [&](const char* line) {
    if (all.add(line)) all.end_line();
  };
  add(qor_serv_get_msg(number(10), 0));
  add(qor_serv_get_msg(number(&m == &unknown || is_warning(code) ? 12 : 11), 0));
  for (int32_t line = 0; line < m.lines; ++line) {
    const int32_t n = number(m.first + line);
    if (!m.count || line != m.in_second_line) add(qor_serv_get_msg(n, 0));
    else if (m.shown[0].from == shown_value::real) add(qor_serv_get_msg(n, 1, double(dpar[m.shown[0].entry])));
    else {
      rendered slots[7];
      const char* v[7] = {};
      for (int i = 0; i < m.count; ++i) v[i] = slots[i].of(ipar[m.shown[i].entry]);
      add(qor_serv_get_msg(n, m.count, v[0], v[1], v[2], v[3], v[4], v[5], v[6]));
    }
  }

  const bool is_error = uint64_t(code) < 900 || uint64_t(code) - 10000 < 900;
  if (ipar[is_error ? pde_ipar::errors : pde_ipar::warnings] > 0) qor_serv_format_print(0, "%.4105s", 1, all.text());
  else if (!append_to_log("QOR_Poisson_Library_Log.txt", all.text())) {
    for (const int32_t n : {0, number(201), number(202)}) qor_serv_print(1, n, 0);
    if (second_set) std::fflush(nullptr);
  }
}

template<class R> void print_tt_diagnostics(int64_t code, const int64_t* ipar, const R* dpar, const char* text) {
  using namespace pde_tt_ipar;
  constexpr int32_t shifts[2][2] = {{-39, 0}, {39, 78}};             // by precision, then by style
  const int32_t shift = shifts[sizeof(R) == 4][ipar[style] != 0];
  const tt_message& m = entry_for(tt_messages, code, tt_unknown);
  const bool known = &m != &tt_unknown;
  block all("");
  all.end_line();
  const auto add = [&](const char* line) { all.add(line), all.end_line(); };
  add(qor_serv_get_msg(396, 0));
  add(qor_serv_get_msg(known && !is_tt_warning(code) ? 397 : 398, 0));
  for (int32_t line = m.first; line < m.first + m.lines; ++line) {
    const int32_t number = known ? line + shift : line;
    const auto shown = std::find_if(
        std::begin(m.with_value), std::end(m.with_value), [=](const tt_line& l) { return l.number == line; });
    if (shown == std::end(m.with_value)) {
      add(qor_serv_get_msg(number, 0));
      continue;
    }
    rendered slot;
    switch (shown->shown.from) {
      case shown_value::integer: add(qor_serv_get_msg(number, 1, slot.of(ipar[shown->shown.entry]))); break;
      case shown_value::one: add(qor_serv_get_msg(number, 1, slot.of(1))); break;
      case shown_value::text: add(qor_serv_get_msg(number, 1, text)); break;
      case shown_value::real: add(qor_serv_get_msg(number, 1, double(dpar[shown->shown.entry]))); break;
      case shown_value::default_tolerance:
        add(qor_serv_get_msg(number, 1, default_tolerance<double>(ipar[intervals], sizeof(R) == 4)));
    }
  }
  all.end_line();

  constexpr const char* log_file = "QOR_Trig_Transforms_Log.txt";
  if (ipar[uint64_t(code) <= 6 || code == 1001 ? errors : warnings] > 0) qor_serv_printf_s("%.3079s", all.text());
  else {
    if (append_to_log(log_file, all.text())) return;
    qor_serv_print(1, 0, 0);
    qor_serv_print(1, 408, 1, log_file);
    qor_serv_print(1, 409, 0);
  }
  std::fflush(nullptr);
}

#define DEFINE(p, R)                                                                     \
  template void print_tt_diagnostics<R>(int64_t, const int64_t*, const R*, const char*); \
  template void print_diagnostics<R>(int64_t, const int64_t*, const R*, bool);
FOR_REAL(DEFINE)
#undef DEFINE

}  // namespace qor::pde

namespace qor {

#define DEFINE(p, R)                                                                   \
  void qor_pdepl_ry4_##p##_pl_print_diagnostics_c(                                     \
      const int64_t* code, const int64_t* ipar, const R* dpar, const char*, int64_t) { \
    pde::print_diagnostics(*code, ipar, dpar, false);                              \
  }                                                                                    \
  void qor_pdepl_ry4_##p##_pl_print_diagnostics_f(                                     \
      const int64_t* code, const int64_t* ipar, const R* dpar, const char*, int64_t) { \
    pde::print_diagnostics(*code, ipar, dpar, true);                               \
  }
FOR_REAL(DEFINE)

}  // namespace qor
