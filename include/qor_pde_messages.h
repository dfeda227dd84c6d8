// What the solvers and transforms report. A kernel names a message; its lines stand in the core's catalog under numbers
// that follow each other, with places for values. This is the one table of both.
//
//   fail(message::no_x_length)  ->  "bx - ax = -1: the length has to be positive."
//
// Each line has a number in a second set, too, for callers in another language or precision. A new row needs free
// numbers in both, a range in `other_sets` (core/messages.cpp) that leads from one to the other, and the same shift in
// pde/messages.cpp.
#pragma once
#include <algorithm>
#include <string_view>

#include "qor_pde.h"

namespace qor::pde {

// An entry of the integers or of the reals, or what only the reporting routine knows.
struct shown_value {
  // Counts from 0 within the array that `from` selects: nx{pde_ipar::sizes} stands for ipar[12],
  // and q for entry 3 of the reals. Where `from` is text, default_tolerance or one, the constants
  // below put 0 here as a mere filler.
  int entry;
  // The source has to suit the place in the text: in both tables real and default_tolerance stand
  // for a %g, while integer, text and one stand for a %s. Being the default, integer lets nx, ny
  // and the like be written with an index alone.
  enum source { integer, real, text, default_tolerance, one } from = integer;
};
// One row of a table. It owns the catalog numbers from `first` to first + lines - 1. These ranges
// don't overlap, even between the two tables, so a number leads to one row at most; a new row has
// to keep it so.
struct message_lines {
  // Equals the enumerator with the row's name. It is unique only within its own table: 0 is
  // no_x_intervals in one and commit_needs_0 in the other. The row unlisted has -1, which is why
  // the type must be signed.
  int64_t code;
  // `lines` may exceed the number of lines in `text`, but must not be smaller, or line() could not
  // reach the rest. no_x_intervals owns 13 to 17 and has words for 13 alone.
  int32_t first, lines;  // numbers in the catalog
  // Lines are separated by a newline, without one at the end. Must not be null, since line()
  // measures it. The rows use string literals, which last as long as the program, and so do the
  // views that line() returns.
  const char* text;  // of the first lines; those behind are empty
  shown_value shown[7];  // one for each %s or %g, in turn

  // Gives the text of one catalog number, without its newline and with %s and %g still in place.
  // The result is empty for a number of another row as well as for a blank line of this one, so
  // emptiness alone doesn't tell a caller which it was.
  constexpr std::string_view line(int32_t number) const {
    // Needed before the loop: a number below `first` would skip nothing and give the first line,
    // as if it belonged to this row.
    if (number < first || number >= first + lines) return {};
    std::string_view rest = text;
    // Drops one line per step. For unknown_ax, 88 drops the first line and leaves the second. 89
    // finds no further newline, so the minimum is size - 1 and all that remains goes. For 90 the
    // rest is already empty: size - 1 wraps to the largest value, which npos equals, and adding 1
    // gives 0, so nothing is removed. Without the minimum, the last line would be repeated for
    // every number behind it.
    for (; number > first; --number) rest.remove_prefix(std::min(rest.find('\n'), rest.size() - 1) + 1);
    // Without a newline, find gives npos and substr takes everything up to the end; this also
    // holds for an empty rest.
    return rest.substr(0, rest.find('\n'));
  }
};

// X(name, code, first line, lines, text, values)
// clang-format off
#define QOR_PDE_MESSAGES(X)                                                                                          \
  X(no_x_intervals, 0, 13, 5, "nx = %s: there has to be at least one interval.", nx)                                 \
  X(no_y_intervals, 1, 18, 5, "ny = %s: there has to be at least one interval.", ny)                                 \
  X(few_x_intervals, 2, 38, 4, "nx = %s: there are too few intervals.", nx)                                          \
  X(no_x_length, 3, 54, 5, "bx - ax = %g: the length has to be positive.", x_length)                                 \
  X(no_y_length, 4, 59, 5, "by - ay = %g: the length has to be positive.", y_length)                                 \
  X(kind_above_15, 5, 79, 4, "ipar[5] = %s: it may be 15 at most.", kind)                                            \
  X(unknown_ax, 6, 87, 4, "Condition %s at x = ax." QOR_PDE_CONDITIONS, at_ax)                                       \
  X(unknown_bx, 7, 91, 4, "Condition %s at x = bx." QOR_PDE_CONDITIONS, at_bx)                                       \
  X(unknown_ay, 8, 95, 4, "Condition %s at y = ay." QOR_PDE_CONDITIONS, at_ay)                                       \
  X(unknown_by, 9, 99, 4, "Condition %s at y = by." QOR_PDE_CONDITIONS, at_by)                                       \
  X(mixed_rectangle, 10, 115, 3, "ipar[5] to ipar[9] don't go together: %s, %s, %s, %s, %s.",                        \
      kind, at_ax, at_bx, at_ay, at_by)                                                                              \
  X(no_z_intervals, 11, 33, 5, "nz = %s: there has to be at least one interval.", nz)                                \
  X(wrong_state, 12, 121, 3, "ipar[0] holds neither a stage nor a status that allows this call.")                    \
  X(changed_conditions, 13, 127, 2, "The conditions at the sides, or ipar[5] = %s, have changed since the commit.",  \
      kind)                                                                                                          \
  X(transform_not_released, 14, 151, 2, "A transform can't be released.\nIts kind is %s.", first_kind)               \
  X(no_y_step, 15, 162, 3, "hy = %g: without a set-up there has to be a step from an earlier one.", y_length)        \
  X(no_x_step, 16, 165, 2, "The step in x is zero.")                                                                 \
  X(few_y_intervals, 17, 50, 4, "ny = %s: there are too few intervals.", ny)                                         \
  X(no_z_length, 18, 74, 5, "bz - az = %g: the length has to be positive.", z_length)                                \
  X(kind_above_63, 19, 83, 4, "ipar[5] = %s: it may be 63 at most.", kind)                                           \
  X(unknown_az, 20, 107, 4, "Condition %s at z = az." QOR_PDE_CONDITIONS, at_az)                                     \
  X(unknown_bz, 21, 111, 4, "Condition %s at z = bz." QOR_PDE_CONDITIONS, at_bz)                                     \
  X(mixed_box, 22, 118, 3, "ipar[5] to ipar[11] don't go together: %s, %s, %s, %s, %s, %s, %s." QOR_PDE_PERIODIC,    \
      kind, at_ax, at_bx, at_ay, at_by, at_az, at_bz)                                                                \
  X(transform_not_set_up, 23, 129, 2, "A transform can't be set up.\nIts kind is %s.", first_kind)                   \
  X(transform_not_committed, 24, 133, 2, "A transform can't be committed or released.\nIts kind is %s.", first_kind) \
  X(rectangle_transform_failed, 25, 145, 2, "A transform has failed.\nIts kind is %s.", first_kind)                  \
  X(systems_failed, 26, 156, 2, "The linear systems can't be set up or solved.")                                     \
  X(y_systems_failed, 27, 158, 2, "The linear systems can't be set up or solved.")                                   \
  X(z_systems_failed, 28, 160, 2, "The linear systems can't be set up or solved.")                                   \
  X(second_not_set_up, 29, 131, 2, "The second transform can't be set up.\nIts kind is %s.", second_kind)            \
  X(second_not_committed, 30, 135, 2, "The second transform can't be committed.\nIts kind is %s.", second_kind)      \
  X(box_transform_failed, 31, 148, 3, "A transform has failed.\nThe kinds are %s and %s.", first_kind, second_kind)  \
  X(transforms_not_released, 32, 153, 3, "A transform can't be released.\nThe kinds are %s and %s.",                 \
      first_kind, second_kind)                                                                                       \
  X(no_constant, 900, 167, 2, "Solutions differ by any constant; this one has mean zero.")                           \
  X(other_layout, 903, 169, 2, "The layout that ipar describes is not the one of the commit.")                       \
  X(negative_q, 904, 171, 3, "q = %g is negative: there may be many solutions, or none.", q)                         \
  X(no_longitudes, 10000, 23, 5, "nx = %s: there has to be at least one interval of longitude.", nx)                 \
  X(no_latitudes, 10001, 28, 5, "ny = %s: there has to be at least one interval of latitude.", ny)                   \
  X(few_longitudes, 10002, 46, 4, "nx = %s: there are too few intervals of longitude.", nx)                          \
  X(no_width, 10003, 64, 5, "bx - ax = %g: the interval of longitude has to be positive.", x_length)                 \
  X(no_height, 10004, 69, 5, "by - ay = %g: the interval of latitude has to be positive.", y_length)                 \
  X(unknown_warnings, 10009, 103, 4, "ipar[2] = %s: here it has to be 0 (no warnings) or 1.", warning_flag)          \
  X(wrong_sphere_state, 10012, 124, 3, "ipar[0] holds neither a stage nor a status that allows this call.")          \
  X(sine_not_released, 10014, 174, 2, "The sine transform can't be released.\nIts kind is %s.", first_kind)          \
  X(no_latitude_step, 10015, 185, 3,                                                                                 \
      "The step of latitude is %g: without a set-up there has to be one from an earlier one.", y_length)             \
  X(no_longitude_step, 10016, 188, 2, "The step of longitude is zero.")                                              \
  X(half_periodic_z, 10020, 1196, 6, "Conditions %s and %s in z." QOR_PDE_PERIODIC, at_az, at_bz)                    \
  X(sine_not_set_up, 10023, 137, 2, "The sine transform of a periodic direction can't be set up.\nIts kind is %s.",  \
      first_kind)                                                                                                    \
  X(sine_not_committed, 10024, 141, 2, "The sine transform can't be committed or released.\nIts kind is %s.",        \
      first_kind)                                                                                                    \
  X(no_eigenvalues, 10026, 179, 2, "The step of longitude is zero.")                                                 \
  X(arc_systems_failed, 10027, 181, 2, "The linear systems can't be set up or solved.")                              \
  X(sphere_systems_failed, 10028, 183, 2, "The linear systems can't be set up or solved.")                           \
  X(cosine_not_set_up, 10029, 139, 2,                                                                                \
      "The cosine transform of a periodic direction can't be set up.\nIts kind is %s.", second_kind)                 \
  X(cosine_not_committed, 10030, 143, 2, "The cosine transform can't be committed.\nIts kind is %s.", second_kind)   \
  X(cosine_not_released, 10032, 176, 3, "The cosine transform can't be released.\nThe kinds are %s and %s.",         \
      first_kind, second_kind)                                                                                       \
  X(half_periodic_x, 10067, 1184, 6, "Conditions %s and %s in x." QOR_PDE_PERIODIC, at_ax, at_bx)                    \
  X(half_periodic_y, 10089, 1190, 6, "Conditions %s and %s in y." QOR_PDE_PERIODIC, at_ay, at_by)                    \
  X(odd_circle, 10202, 42, 4, "nx = %s: a whole circle needs an even number of intervals.", nx)                      \
  X(no_sphere_constant, 10900, 190, 2, "Solutions differ by any constant; this one has mean zero.")                  \
  X(other_sphere_layout, 10903, 192, 2, "The layout that ipar describes is not the one of the commit.")              \
  X(negative_sphere_q, 10904, 194, 3, "q = %g is negative: there may be many solutions, or none.", q)                \
  X(unlisted, -1, 197, 4, "An error or warning without a text of its own.")
// Starts with a newline, so that it becomes the second line of the row whose literal it is joined
// to. It may stand below the table that uses it, because macros are expanded only where `all` is
// built.
#define QOR_PDE_CONDITIONS "\nIt has to be 0 (Dirichlet), 1 (Neumann) or 2 (periodic)."
#define QOR_PDE_PERIODIC "\nA direction is periodic at both ends or at none."

// Texts name entries by their digits, here as ipar[6] for the status. If pde_tt_ipar changes, they
// have to be changed by hand.
#define QOR_PDE_TT_MESSAGES(X)                                                                                  \
  X(commit_needs_0, 0, 449, 2, "A commit needs status 0 in ipar[6], which holds %s.", status)                   \
  X(few_intervals, 1, 451, 2, "n = %s: there have to be at least two intervals.", n)                            \
  X(unknown_kind, 3, 453, 4, "There is no kind %s.\nKinds are 0 to 5.", kind)                                   \
  X(zero_in_tables, 4, 457, 3, "The tables hold a zero to divide by.")                                          \
  X(transform_needs_0, 5, 460, 4, "Transforms need status 0 in ipar[6].\nIt holds %s.", status)                 \
  X(no_intervals, 6, 464, 3, "The result can't be scaled.\nn is %s.", n)                                        \
  X(negative_tolerance, 300, 467, 5, "The tolerance %g is negative.\n\n\n\n%g takes its place.",                \
      tolerance, its_default)                                                                                   \
  X(sine_begins, 302, 472, 3, "f[0] = %s is taken for zero.\nThe tolerance is %g.", value, tolerance)           \
  X(sine_ends, 303, 475, 3, "f[n] = %s is taken for zero.\nThe tolerance is %g.", value, tolerance)             \
  X(cosine_ends, 307, 478, 3, "f[n] = %s is taken for zero.\nThe tolerance is %g.", value, tolerance)           \
  X(negative_threads, 308, 481, 3, "There can't be %s threads.\n\n%s takes its place.", threads, one)           \
  X(staggered_sine_begins, 309, 484, 3, "f[0] = %s is taken for zero.\nThe tolerance is %g.", value, tolerance) \
  X(failed_dft, 1001, 487, 1, "The Fourier transform has failed: %s.", value)                                   \
  X(unlisted, -1, 407, 1, "An error or warning without a text of its own.")
// clang-format on

#define QOR_NAME(name, code, ...) name = code,
// The values get braces of their own, so a row without any, such as zero_in_tables, still yields a
// valid, empty list.
#define QOR_LINES(name, code, first, lines, text, ...) {code, first, lines, text, {__VA_ARGS__}},
namespace message {
// These names are what the rows list as values, so they have to be declared before `all`. The
// lengths share their entries with the steps, which is why no_y_step can show y_length as hy.
// first_kind is 40 + 5 = 45, and second_kind 40 + 20 + 5 = 65, one block of transform integers
// further on.
constexpr shown_value x_length{0, shown_value::real}, y_length{1, shown_value::real}, z_length{2, shown_value::real},
    q{pde_dpar::q, shown_value::real}, nx{pde_ipar::sizes}, ny{pde_ipar::sizes + 1}, nz{pde_ipar::sizes + 2},
    kind{pde_ipar::kind}, at_ax{pde_ipar::sides}, at_bx{pde_ipar::sides + 1}, at_ay{pde_ipar::sides + 2},
    at_by{pde_ipar::sides + 3}, at_az{pde_ipar::sides + 4}, at_bz{pde_ipar::sides + 5},
    first_kind{int(pde_ipar::transforms) + pde_tt_ipar::kind},
    second_kind{int(pde_ipar::transforms) + pde_tt_ipar::entries + pde_tt_ipar::kind}, warning_flag{pde_ipar::warnings};
// Each row expands to an enumerator with a comma behind it, so further names can follow directly.
enum code : int64_t { QOR_PDE_MESSAGES(QOR_NAME) no_z_step = 33, compact_box = 33 };  // 33 has no lines of its own
// Codes are not positions here. They agree from 0 to 32, but all[33] is no_constant with code 900,
// so a row has to be searched for by its code.
inline constexpr message_lines all[] = {QOR_PDE_MESSAGES(QOR_LINES)};
}  // namespace message
namespace tt_message {
// Positions count within the integers of one transform: status is entry 6 there, but 46 in those
// of a solver that keeps its first transform from 40 on. `value` is handed over as finished text,
// which lets the same slot show a number in sine_ends and a reason in failed_dft.
constexpr shown_value status{pde_tt_ipar::status}, n{pde_tt_ipar::intervals}, kind{pde_tt_ipar::kind},
    threads{pde_tt_ipar::threads}, tolerance{pde_tt_dpar::tolerance, shown_value::real}, value{0, shown_value::text},
    its_default{0, shown_value::default_tolerance}, one{0, shown_value::one};
// A namespace apart from `message` is needed, since unscoped enumerators such as unlisted occur in
// both tables.
enum code : int64_t { QOR_PDE_TT_MESSAGES(QOR_NAME) };
// Code 2 has no row, so positions and codes part early: all[2] is unknown_kind, with code 3.
inline constexpr message_lines all[] = {QOR_PDE_TT_MESSAGES(QOR_LINES)};
}  // namespace tt_message
#undef QOR_NAME
#undef QOR_LINES

}  // namespace qor::pde
