// Reports of the solvers and transforms: a code becomes a block of lines out of the core's catalog, which goes to the
// console or to the end of a log file, by the sign of the caller's flag for errors or for warnings.
#pragma once
#include "qor_pde_messages.h"

namespace qor::pde {

// A warning goes where the flag for warnings says.
template<class R> void print_diagnostics(int64_t code, const int64_t* ipar, const R* dpar, bool second_set);
template<class R> void print_tt_diagnostics(int64_t code, const int64_t* tt_ipar, const R* tt_dpar, const char* text);

// The tolerance of a transform, unless its caller sets another.
template<class R> constexpr R default_tolerance(int64_t n, bool single = sizeof(R) == 4) {
  return R(n) * R(single ? 1e-5 : 1e-12);
}

constexpr bool is_warning(int64_t code) { return code >= 900 && (code < 1000 || code >= 10900) && code < 11000; }
constexpr bool is_tt_warning(int64_t code) { return code >= 300 && code < 1000; }

// Sends a message unless its class is switched off.
template<class R> void report(int64_t code, const int64_t* ipar, const R* dpar) {
  if (ipar[is_warning(code) ? pde_ipar::warnings : pde_ipar::errors])
    print_diagnostics(code, ipar, dpar, ipar[pde_ipar::style] == 0);
}
template<class R> void report_tt(int64_t code, const int64_t* tt_ipar, const R* tt_dpar, const char* text = "") {
  if (tt_ipar[is_tt_warning(code) ? pde_tt_ipar::warnings : pde_tt_ipar::errors])
    print_tt_diagnostics(code, tt_ipar, tt_dpar, text);
}

}  // namespace qor::pde
