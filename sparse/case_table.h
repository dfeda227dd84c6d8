// What a product with a described matrix does with its stored lines, for every
// combination of codes, unknown ones included.
#pragma once
#include "qor_types.h"

namespace qor::sparse {

enum class form {
  nothing,
  gather,    // a line's entries are summed into its own element of y
  scatter,   // a line's entries are added to the elements that they name
  mirror,    // both: one triangle stands for two
  diagonal,  // only entries on the diagonal count
  identity
};
enum class part { all, lower, upper };  // by the columns that entries name, against the number of their line

struct mv_case {
  form how;
  part kept = part::all;
  bool unit = false;                            // stored diagonal entries don't count, x itself does
  bool conj_own = false, conj_other = false;  // entries in their own line, and in the one that they name
  bool operator==(const mv_case&) const = default;
};

// by_columns: the lines are columns.
constexpr mv_case case_of(int32_t type, int32_t operation, int32_t mode, int32_t diag, bool by_columns) {
  const bool plain = operation == 10, conj = operation == 12, half = mode == 40 || mode == 41, unit = diag != 50;
  const part side = (mode == 40) != by_columns ? part::lower : part::upper;
  switch (type) {
    case 20:
    case 23:
    case 25: {
      const bool c = !plain && operation != 11;
      return {
          plain != by_columns ? form::gather : form::scatter, type == 20 ? part::all : side, type != 20 && unit, c, c};
    }
    case 21:
      return half ? mv_case{form::mirror, side, unit, conj, conj}
                  : mv_case{conj ? form::scatter : form::gather, part::all, unit, conj, conj};
    case 22: {
      const bool t = (operation == 11) != by_columns;
      return half ? mv_case{form::mirror, side, unit, t, !t}
                  : mv_case{t ? form::scatter : form::gather, part::all, unit, false, false};
    }
    case 24:
    case 26: return {diag == 51 ? form::identity : form::diagonal, part::all, diag == 51, conj, conj};
    default: return {form::nothing};
  }
}

}  // namespace qor::sparse
