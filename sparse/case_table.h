// What a product with a described matrix does with its stored lines, for every combination of codes, unknown ones
// included.
#pragma once
#include "sparse_matrix.h"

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
  bool unit = false;                          // stored diagonal entries don't count, x itself does
  bool conj_own = false, conj_other = false;  // entries in their own line, and in the one that they name
  bool operator==(const mv_case&) const = default;
};

// by_columns: the lines are columns.
constexpr mv_case case_of(int32_t type, int32_t operation, int32_t mode, int32_t diag, bool by_columns) {
  const bool plain = operation == sparse_plain, conj = operation == sparse_conjugated,
             half = mode == sparse_lower || mode == sparse_upper, unit = diag != sparse_non_unit;
  const part side = (mode == sparse_lower) != by_columns ? part::lower : part::upper;
  switch (type) {
    case sparse_general:
    case sparse_triangular:
    case sparse_block_triangular: {
      const bool c = !plain && operation != sparse_transposed, general = type == sparse_general;
      return {plain != by_columns ? form::gather : form::scatter, general ? part::all : side, !general && unit, c, c};
    }
    case sparse_symmetric:
      return half ? mv_case{form::mirror, side, unit, conj, conj}
                  : mv_case{conj ? form::scatter : form::gather, part::all, unit, conj, conj};
    case sparse_hermitian: {
      const bool t = (operation == sparse_transposed) != by_columns;
      return half ? mv_case{form::mirror, side, unit, t, !t}
                  : mv_case{t ? form::scatter : form::gather, part::all, unit, false, false};
    }
    case sparse_diagonal:
    case sparse_block_diagonal: {
      const bool identity = diag == sparse_unit;
      return {identity ? form::identity : form::diagonal, part::all, identity, conj, conj};
    }
    default: return {form::nothing};
  }
}

}  // namespace qor::sparse
