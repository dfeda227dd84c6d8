// The order in which each kernel adds up a row. Nothing but these orders tells many kernels apart, and
// results depend on them to the last bit. Kernels ask with order_of(K, step) and add with ordered_sum; what is new
// about a format is a step of its own here.
#pragma once
#include "kernel_name.h"
#include "numeric/ordered_sum.h"

namespace qor::spblas {

enum class step {
  product,              // a row's own sum, vector
  triangle,             // the same over one triangle
  whole_row,            // vector: every entry, before some are taken back
  dense_product,        // column-major dense operands
  dense_whole_row,
  dense_taken_back,     // what the whole row had too much
  solve,                // upper triangles; lower ones add one by one
  dense_solve,
  coordinate_solve,     // both triangles
  coordinate_dense_solve
};

namespace detail {
// `sums` partial sums take turns over groups of `group` products; they are joined as registers of the type are.
constexpr sum_order order(char type, int sums, int group, leftover rest = leftover::one_by_one) {
  const int fit = type == 's' ? 4 : type == 'z' ? 1 : 2, lanes = sums < fit ? sums : fit;
  return {lanes, sums / lanes, group, join::pairs, join::halves, rest};
}
constexpr sum_order in_turn{1, 4, 4, join::in_order};      // four sums, joined one after the other
constexpr sum_order one_by_one{};
}  // namespace detail

constexpr sum_order order_of(const kernel& k, step s) {
  using namespace detail;
  const char t = k.type;
  const bool plain = k.plain(), second = k.base == 1, narrow = !k.wide;
  const sum_order eight_then_pairs = order(t, 2, 8, leftover::second_round);
  switch (s) {
    case step::product:
      if (t == 's') return order(t, 4, 4);
      if (t == 'd') return second ? order(t, 2, 2) : order(t, 8, 8);
      if (t == 'c') return second ? order(t, 2, 2) : narrow ? order(t, 4, 4) : eight_then_pairs;
      return !second ? order(t, 2, 4) : plain ? one_by_one : narrow ? in_turn : order(t, 2, 2);
    case step::triangle: return t == 's' && narrow ? order(t, 8, 16) : one_by_one;
    case step::whole_row:
      if (t == 's') return !narrow && !second ? order(t, 8, 16) : order(t, 16, 16);
      if (t == 'd') return order(t, 8, 8);
      if (t == 'c') return eight_then_pairs;
      if (k.wide) return second && plain && k.kind == kind::skew ? in_turn : order(t, 2, 4);
      return plain && (k.kind != kind::skew || !second) ? order(t, 2, 4) : in_turn;
    case step::dense_product:
      if (t == 's') return order(t, 4, 4);
      if (t != 'z') return order(t, 2, 2);
      return narrow ? in_turn : second && plain ? one_by_one : order(t, 2, 2);
    case step::dense_whole_row:
      if (t == 's') return k.wide && k.row_major ? order(t, 2, 2) : order(t, 8, 8);
      if (t == 'd')
        return !k.row_major || (narrow && second) ? order(t, 8, 8) : k.wide ? order(t, 2, 2) : order(t, 4, 4);
      if (t == 'c')
        return plain && (second || !k.row_major)            ? eight_then_pairs
               : !plain && narrow && second && !k.row_major ? eight_then_pairs
                                                            : order(t, 2, 4);
      return narrow && !second && k.row_major && !plain ? order(t, 2, 2) : one_by_one;
    case step::dense_taken_back:
      if (t == 's' && narrow) return order(t, 4, 4);
      if (t == 'c' && !k.row_major && !(k.unit && plain && k.wide)) return order(t, 2, 2);
      return one_by_one;
    case step::solve:
      if (t == 's') return order(t, k.wide && !second ? 8 : 16, 16);
      if (t == 'd') return order(t, 8, 8);
      if (t == 'c') return eight_then_pairs;
      return k.conjugated ? (narrow ? in_turn : order(t, 2, 4)) : second ? in_turn : order(t, 2, 4);
    case step::dense_solve:
      if (t == 's')
        return k.wide && !second  ? one_by_one
               : narrow && second ? order(t, 16, 16, leftover::second_round)
                                  : order(t, 8, 16);
      if (t == 'd') return second ? order(t, 8, 8) : k.wide ? one_by_one : order(t, 4, 16);
      if (t == 'c') return second ? eight_then_pairs : k.wide ? order(t, 2, 8) : order(t, 4, 8, leftover::second_round);
      return k.wide && !second ? in_turn : order(t, 2, 4);
    case step::coordinate_solve:
    case step::coordinate_dense_solve:
      if (t != 'c' || (k.wide && !second && s == step::coordinate_dense_solve)) return in_turn;
      if (narrow && k.triangle == half::lower) return order(t, 4, 8, leftover::second_round);
      return narrow && k.conjugated ? eight_then_pairs : order(t, 2, 8);
  }
  return one_by_one;
}

// How many registers of dense columns leave room for all partial sums.
constexpr int column_registers(const sum_order& o) {
  const int sums = o.lanes * o.registers;
  return sums >= 8 ? 1 : sums >= 4 ? 2 : 4;
}
// Whether less than two rounds are the same as a sum one by one.
constexpr bool joins_in_turn(const sum_order& o) {
  return o.lanes == 1 && o.across_registers == join::in_order && o.rest == leftover::one_by_one;
}

}  // namespace qor::spblas
