// Trigonometric transforms of six kinds: parameters and tables, and the entries that check, transform and scale.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "qor_core_messages.h"
#include "trig_kernels.h"

namespace qor::pde {
namespace {

using namespace pde_tt_ipar;

// Gathers what each entry needs to report and end. The result goes to ipar[status] as well as to
// the caller: commit and transform look there first and refuse while it isn't 0, so one failure
// blocks later calls until the status is cleared.
template<class R> struct call {
  int64_t* ipar;
  R* dpar;
  int64_t* stat;

  void finish(int64_t result) const { *stat = ipar[status] = result; }
  void fail(int64_t code, int64_t result) const {
    report_tt(code, ipar, dpar);
    finish(result);
  }
  // Ends a call in which the DFT library failed. The status is widened first, since the message
  // function reads 64 bits through its pointer.
  void dft_failure(int32_t dft_status) const {
    char text[80] = {};
    const int64_t wide = dft_status;
    qor_dft_dfti_error_message_external(text, sizeof text, &wide);
    report_tt(tt_message::failed_dft, ipar, dpar, text);
    finish(pde_transform_failed);
  }
};

// Stores the arguments unchecked; n and kind are judged by commit. The caller may alter ipar and
// dpar between the two calls.
template<class R> void init(QOR_TT_INIT(R)) {
  ipar[intervals] = *n;
  ipar[errors] = ipar[warnings] = 1;
  ipar[pde_tt_ipar::kind] = *kind;
  // While set_up is 1, commit writes the tables and makes a descriptor. With 0 it does neither, so
  // those of an earlier commit must still be in place.
  ipar[set_up] = ipar[style] = ipar[threads] = 1;
  ipar[plain] = 0;
  dpar[pde_tt_dpar::tolerance] = default_tolerance<R>(*n);
  *stat = ipar[status] = 0;
}

// Every angle comes from its index, in double: a sum of single steps would drift away.
template<class R> void write_tables(R* table, int64_t n, int64_t kind) {
  // Tables lie one behind the other, and trig_tables must find them in the same order. For n = 8 a
  // staggered kind has four pairs at 0 to 7 and half-step sines at 8 to 11; a staggered2 kind has
  // pairs at 0 to 7, quarter-step sines at 8 to 15 and half-step sines at 16 to 19.
  const double turn = std::numbers::pi / double(n);
  const auto sines = [](R* to, int64_t count, double step, double before) {
    for (int64_t k = 1; k <= count; ++k) to[k - 1] = R(std::sin((double(k) - before) * step));
  };
  // The sine kind needs sines alone, packed without cosines: for n = 8 those of 1/8, 2/8, 3/8 and
  // 4/8 of pi.
  if (kind == tt_sine) return sines(table, n / 2, turn, 0);
  for (int64_t k = 1; k <= n / 2; ++k) {
    const double angle = double(k) * turn;
    table[2 * k - 2] = R(std::cos(angle)), table[2 * k - 1] = R(std::sin(angle));
  }
  // This moves `table` on by n, so that the next line writes at 2n for the staggered2 kinds and at
  // n for the staggered ones.
  if (kind >= tt_staggered2_cosine) sines(table += n, n, turn / 2, 0.5);
  if (kind >= tt_staggered_cosine) sines(table + n, n / 2, turn, 0.5);
}

// Makes a real one-dimensional descriptor of length n in PERM order. Each step runs only if those
// before it succeeded, and the first status that isn't 0 is returned.
template<class R> int32_t make_descriptor(dft_descriptor** handle, const int64_t* ipar) {
  const int64_t domain = dft_real, dimension = 1, format_code = dfti_packed_format, format = dft_perm,
                threads_code = dfti_user_threads;
  int32_t status;
  if constexpr (sizeof(R) == 4) {
    const R precision = dft_single;
    status = qor_dft_dfti_create_descriptor_s_1d(handle, &precision, &domain, &dimension, &ipar[intervals]);
  } else {
    const R precision = dft_double;
    status = qor_dft_dfti_create_descriptor_d_1d(handle, &precision, &domain, &dimension, &ipar[intervals]);
  }
  if (!status) status = qor_dft_dfti_set_value_intval(handle, &format_code, &format);
  if (!status && ipar[threads] > 1) status = qor_dft_dfti_set_value_intval(handle, &threads_code, &ipar[threads]);
  return status ? status : qor_dft_dfti_commit_descriptor_external(handle);
}

// Checks arguments before it touches f or the tables, since n and kind decide where both are read
// or written. Warnings and replaced values are gathered in `result` and don't stop the work;
// errors end it at once.
template<class R> void commit(QOR_TT_RUN(R)) {
  const call<R> c{ipar, dpar, stat};
  const int64_t n = ipar[intervals], kind = ipar[pde_tt_ipar::kind];
  R& tolerance = dpar[pde_tt_dpar::tolerance];
  if (ipar[status]) return c.fail(tt_message::commit_needs_0, pde_wrong_stage);
  if (n <= 1) return c.fail(tt_message::few_intervals, pde_bad_argument);
  // As an unsigned number a negative kind becomes huge, so one comparison rejects both ends of the
  // range.
  if (uint64_t(kind) > tt_staggered2_sine) return c.fail(tt_message::unknown_kind, pde_bad_argument);

  // Places where the default mode takes the data for zero, and the warnings if it isn't.
  struct {
    int64_t place, code;
  } boundary[2] = {};
  // Place n is read too, so f holds n + 1 elements for the sine kind. Kinds without an entry keep
  // code 0 and are skipped below.
  if (kind == tt_sine) boundary[0] = {0, tt_message::sine_begins}, boundary[1] = {n, tt_message::sine_ends};
  if (kind == tt_staggered_cosine) boundary[0] = {n, tt_message::cosine_ends};
  if (kind == tt_staggered_sine) boundary[0] = {0, tt_message::staggered_sine_begins};
  int64_t result = 0;
  // A negative tolerance would make even an exact zero give a warning. It matters only to kinds
  // with a boundary to check, and others keep theirs.
  if (boundary[0].code && tolerance < 0) {
    report_tt(tt_message::negative_tolerance, ipar, dpar);
    tolerance = default_tolerance<R>(n);
    result = pde_replaced;
  }
  if (!ipar[plain])
    for (const auto& [place, code] : boundary)
      if (code && std::abs(f[place]) > tolerance) {
        char text[20] = {};
        qor_serv_sprintf_s(text, sizeof text, "%e", double(f[place]));
        report_tt(code, ipar, dpar, text);
        result |= pde_warned;
      }
  if (ipar[set_up]) write_tables(dpar + pde_tt_dpar::tables, n, kind);
  // Must come before the descriptor is made, which reads the count. Zero passes here and leaves
  // the library's own setting, as 1 does.
  if (ipar[threads] < 0) {
    report_tt(tt_message::negative_threads, ipar, dpar);
    ipar[threads] = 1;
    result |= pde_replaced;
  }
  if (ipar[set_up])
    if (const int32_t failed = make_descriptor<R>(handle, ipar)) return c.dft_failure(failed);
  c.finish(result);
}

// Looks at no earlier status, so a descriptor can be freed after a failed call too. Success leaves
// 0.
void release(QOR_TT_FREE) {
  // The free entry is given no dpar, and one element takes its place in reports.
  double no_reals[1] = {};
  const call<double> c{ipar, no_reals, stat};
  c.finish(pde_running);
  if (const int32_t failed = qor_dft_dfti_free_descriptor_external(handle)) return c.dft_failure(failed);
  c.finish(0);
}

inline constexpr int32_t zero_in_tables = INT32_MIN;  // no status of a DFT

// Kinds 2 to 5 come back scaled.
template<class R>
int32_t run_kernel(R* f, dft_descriptor** handle, const int64_t* ipar, const R* dpar, bool forward, R scale) {
  // Both are read anew from ipar, and must still match the tables and the descriptor that commit
  // made.
  const int64_t n = ipar[intervals], kind = ipar[pde_tt_ipar::kind];
  if (n < 1) return 0;                              // changed since the commit: there are no data
  const trig_tables<R> tables(dpar + pde_tt_dpar::tables, n, kind);
  // Only the forward staggered kinds are refused for a zero in their half-step sines; backward
  // they go on.
  if (forward && kind >= tt_staggered_cosine && tables.has_zero_half(n)) return zero_in_tables;
  switch (kind) {
    // The first two kernels get neither direction nor scale: transform multiplies their results
    // afterwards.
    case tt_sine: return sine(f, n, handle, tables);
    case tt_cosine: return cosine(f, n, handle, tables);
    case tt_staggered_cosine: return staggered<false>(f, n, handle, tables, forward, scale);
    // In the default mode f[0] is the fixed end and the data begin at f[1]. In the plain mode
    // there is no such element and they begin at f[0].
    case tt_staggered_sine: return staggered<true>(ipar[plain] ? f : f + 1, n, handle, tables, forward, scale);
    case tt_staggered2_cosine: return staggered2<false>(f, n, handle, tables, scale);
    default: return staggered2<true>(f, n, handle, tables, scale);
  }
}

// Shared by both directions: checks, runs the kernel and then scales what the kernel left
// unscaled. The kind is checked again because ipar belongs to the caller and may have changed
// since commit.
template<class R> void transform(QOR_TT_RUN(R), bool forward) {
  const call<R> c{ipar, dpar, stat};
  const int64_t n = ipar[intervals], kind = ipar[pde_tt_ipar::kind];
  if (ipar[status]) return c.fail(tt_message::transform_needs_0, pde_wrong_stage);
  if (uint64_t(kind) > tt_staggered2_sine) return c.fail(tt_message::unknown_kind, pde_bad_argument);
  // For n = 8 the default mode multiplies by 0.125 forward and by 0.5 backward; the plain mode
  // leaves results as they are.
  const R scale = ipar[plain] ? 1 : forward ? 1 / R(n) : R(0.5);
  const int32_t failed = run_kernel(f, handle, ipar, dpar, forward, scale);
  if (failed == zero_in_tables) return c.fail(tt_message::zero_in_tables, pde_zero_in_tables);
  if (failed) return c.dft_failure(failed);
  // The kernel returned 0 without touching f. This must stop the call before the scaling, where 1
  // / n would be infinite.
  if (forward && n == 0) return c.fail(tt_message::no_intervals, pde_wrong_stage);
  if (!ipar[plain] && kind <= tt_cosine) {
    // A backward sine transform scales f[1] to f[n - 1] and leaves both ends alone. For n = 8 that
    // is 1 to 7, against 0 to 8 in the other cases.
    const bool inner = kind == tt_sine && !forward;
    for (int64_t i = inner; i <= n - inner; ++i) f[i] *= scale;
  } else if (!ipar[plain] && kind <= tt_staggered_sine && n >= 0)
    f[kind == tt_staggered_cosine ? n : 0] *= scale;  // the fixed end, which the transform leaves out
  c.finish(0);
}
template<class R> void forward(QOR_TT_RUN(R)) { transform(f, handle, ipar, dpar, stat, true); }
template<class R> void backward(QOR_TT_RUN(R)) { transform(f, handle, ipar, dpar, stat, false); }

}  // namespace
}  // namespace qor::pde

namespace qor {

// Each prefix gets four entries with the same bodies, so both spellings of a name behave alike.
// The free entries stand apart because nothing in them depends on the precision.
#define DEFINE(prefix, R)                                                                                        \
  void qor_pdett_##prefix##_init_trig_transform(QOR_TT_INIT(R)) { pde::init(n, kind, ipar, dpar, stat); }        \
  void qor_pdett_##prefix##_commit_trig_transform(QOR_TT_RUN(R)) { pde::commit(f, handle, ipar, dpar, stat); }   \
  void qor_pdett_##prefix##_forward_trig_transform(QOR_TT_RUN(R)) { pde::forward(f, handle, ipar, dpar, stat); } \
  void qor_pdett_##prefix##_backward_trig_transform(QOR_TT_RUN(R)) { pde::backward(f, handle, ipar, dpar, stat); }
DEFINE(ry4_d, double)
DEFINE(ry4__d, double)
DEFINE(ry4_s, float)
DEFINE(ry4__s, float)
void qor_pdett_ry4_free_trig_transform(QOR_TT_FREE) { pde::release(handle, ipar, stat); }
void qor_pdett_ry4__free_trig_transform(QOR_TT_FREE) { pde::release(handle, ipar, stat); }

}  // namespace qor
