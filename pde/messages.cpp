/*
 * Builds the diagnostic texts of the solvers and of the trigonometric transforms and sends them to
 * the console or to a log file. A code selects a row of a message table, which gives the catalog
 * numbers of its lines and the values to show in them. The class `block` collects heading and
 * lines in one buffer, fetching each line from the catalog with its values filled in. Entries of
 * ipar then choose the destination, separately for errors and warnings; the console also serves to
 * tell that the log can't be opened.
 */
#include "messages.h"

#include <algorithm>
#include <iterator>

#include "qor_core_messages.h"

namespace qor::pde {
namespace {

// The row of a code; the last one serves those without any.
template<std::size_t N> const message_lines& entry_for(const message_lines (&table)[N], int64_t code) {
  return *std::find_if(std::begin(table), std::end(table) - 1, [=](const message_lines& m) { return m.code == code; });
}

// The text under construction, a line at a time. What doesn't fit is cut.
class block {
public:
  explicit block(const char* start) { qor_serv_strncpy_s(text_, sizeof text_, start, sizeof text_); }
  const char* text() const { return text_; }
  void add(const char* line) {
    // Takes at most 512 characters of the line, and ends it only if it went in.
    if (qor_serv_strncat_s(text_, sizeof text_, line, 512) == 0) qor_serv_strncat_s(text_, sizeof text_, "\n", 1);
  }

  // Asks the catalog for the lines of a message, whose numbers are moved by `shift`, with the values for their places.
  template<class R>
  void add(const message_lines& m, int32_t shift, const int64_t* ipar, const R* dpar, const char* given = "") {
    // Runs on through all lines of the message: if the first has two places and the second one,
    // they take shown[0], shown[1] and shown[2]. The table must list as many values as its lines
    // have percent signs.
    const shown_value* next = m.shown;
    for (int32_t number = m.first; number < m.first + m.lines; ++number) {
      const std::string_view line = m.line(number);
      const auto count = int32_t(std::count(line.begin(), line.end(), '%'));
      // Room for seven values in a line. The longest 64-bit number takes 20 characters with its
      // sign, and the terminator one more.
      char digits[7][22];
      const char* values[7] = {};
      double real = 0;
      for (int32_t i = 0; i < count; ++i, ++next) {
        const auto digits_of = [to = digits[i]](int64_t value) {
          qor_serv_sprintf_s(to, sizeof digits[0], "%lli", static_cast<long long>(value));
          return to;
        };
        switch (next->from) {
          case shown_value::integer: values[i] = digits_of(ipar[next->entry]); break;
          case shown_value::one: values[i] = digits_of(1); break;
          case shown_value::text: values[i] = given; break;
          case shown_value::real: real = double(dpar[next->entry]); break;
          case shown_value::default_tolerance:
            real = default_tolerance<double>(ipar[pde_tt_ipar::intervals], sizeof(R) == 4);
        }
      }
      // Reals leave their pointer null, so a null in the first place tells that the line wants the
      // real.
      const bool is_real = count && !values[0];  // which stands alone in its line
      add(is_real ? qor_serv_get_msg(number + shift, 1, real)
                  : qor_serv_get_msg(number + shift, count, values[0], values[1], values[2], values[3], values[4],
                        values[5], values[6]));
    }
  }

private:
  char text_[4096];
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
  // Moves the numbers to the second set of texts: heading 10 becomes 203.
  const int32_t shift = second_set ? 193 : 0;
  const message_lines& m = entry_for(message::all, code);
  block all(" ");
  all.add(qor_serv_get_msg(10 + shift, 0));
  all.add(qor_serv_get_msg((m.code == message::unlisted || is_warning(code) ? 12 : 11) + shift, 0));
  // Listed messages from 1184 on lie closer to their second version: 1184 becomes 1202, not 1377.
  all.add(m, second_set && m.first >= 1184 ? 18 : shift, ipar, dpar);

  // Codes 0 to 899 and 10000 to 10899 count as errors. Unsigned arithmetic sends negative codes to
  // the warnings.
  const bool is_error = uint64_t(code) < 900 || uint64_t(code) - 10000 < 900;
  if (ipar[is_error ? pde_ipar::errors : pde_ipar::warnings] > 0) qor_serv_format_print(0, "%.4105s", 1, all.text());
  else if (!append_to_log("QOR_Poisson_Library_Log.txt", all.text())) {
    for (const int32_t n : {0, 201 + shift, 202 + shift}) qor_serv_print(1, n, 0);
    if (second_set) std::fflush(nullptr);
  }
}

template<class R> void print_tt_diagnostics(int64_t code, const int64_t* ipar, const R* dpar, const char* text) {
  using namespace pde_tt_ipar;
  // Each combination has its own copy of the texts: for float with a style other than 0, number
  // 400 becomes 478. The text for unlisted codes exists once and isn't moved.
  constexpr int32_t shifts[2][2] = {{-39, 0}, {39, 78}};  // by precision, then by style
  const message_lines& m = entry_for(tt_message::all, code);
  const bool known = m.code != tt_message::unlisted;
  block all("");
  all.add("");
  all.add(qor_serv_get_msg(396, 0));
  all.add(qor_serv_get_msg(known && !is_tt_warning(code) ? 397 : 398, 0));
  all.add(m, known ? shifts[sizeof(R) == 4][ipar[style] != 0] : 0, ipar, dpar, text);
  all.add("");

  constexpr const char* log_file = "QOR_Trig_Transforms_Log.txt";
  if (ipar[uint64_t(code) <= 6 || code == 1001 ? errors : warnings] > 0) qor_serv_printf_s("%.3079s", all.text());
  else {
    // Once the text is in the file nothing goes to the console, so there is nothing to flush.
    if (append_to_log(log_file, all.text())) return;
    qor_serv_print(1, 0, 0);
    qor_serv_print(1, 408, 1, log_file);
    qor_serv_print(1, 409, 0);
  }
  std::fflush(nullptr);
}

// The templates are defined only here, so both precisions are instantiated for callers elsewhere.
#define DEFINE(p, R)                                                                     \
  template void print_tt_diagnostics<R>(int64_t, const int64_t*, const R*, const char*); \
  template void print_diagnostics<R>(int64_t, const int64_t*, const R*, bool);
QOR_FOR_REAL(DEFINE)
#undef DEFINE

}  // namespace qor::pde

namespace qor {

// The two entry points differ only in the set of texts they select.
#define DEFINE(p, R)                                                                   \
  void qor_pdepl_ry4_##p##_pl_print_diagnostics_c(                                     \
      const int64_t* code, const int64_t* ipar, const R* dpar, const char*, int64_t) { \
    pde::print_diagnostics(*code, ipar, dpar, false);                                  \
  }                                                                                    \
  void qor_pdepl_ry4_##p##_pl_print_diagnostics_f(                                     \
      const int64_t* code, const int64_t* ipar, const R* dpar, const char*, int64_t) { \
    pde::print_diagnostics(*code, ipar, dpar, true);                                   \
  }
QOR_FOR_REAL(DEFINE)

}  // namespace qor
