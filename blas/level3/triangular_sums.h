// In which order the rows of triangular products and solutions add up. That is part of the results, and the same
// wherever the rows are held. A rule forms the sum of one row out of
//
//   rows.old(s), rows.own(s)                 row s of B, and that times E(s, s)
//   rows.term(s, q)                          row q times E(s, q); its negative for a solution
//   rows.add(sum, s, {q, end}, backwards)    such terms, joined to a sum one by one, or as a sum_order says
//   rows.sum(s, {q, end}, backwards)         the products of these rows by themselves
//
// Rows count from the corner where a solution begins: row s has terms 0 .. s-1. Terms "by place" come in the order of
// E's columns, which is the other way round in an upper triangle. Values of B that are left over of a group stand
// `alone` and have orders of their own. Which rule is whose tells with_rule() in trsm.cpp and trmm.cpp.
#pragma once
#include "numeric/neighbours.h"
#include "numeric/ordered_sum.h"
#include "trans/tile.h"
#include "triangular_walk.h"

namespace qor::blas {

using namespace trans;

template<class T> constexpr bool is_float = std::is_same_v<T, float>;
template<class T> constexpr bool is_double = std::is_same_v<T, double>;
template<class T> constexpr bool is_cfloat = std::is_same_v<T, cfloat>;
template<class T> constexpr bool is_cdouble = std::is_same_v<T, cdouble>;

// A sum of a transposed triangle's terms as a vector loop makes it that runs along a column of A.
template<class T>
constexpr sum_order along_column =
    is_float<T>    ? sum_order{4, 2, 8}
    : is_double<T> ? sum_order{2, 4, 8}
    : is_cfloat<T> ? sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round}
                   : sum_order{1, 4, 4, join::in_order};

// Values 0, 2, ... of the first sum, 1, 3, ... of the second one.
template<class T, int W> inline neighbours<T, W> alternate(const neighbours<T, W>& even, const neighbours<T, W>& odd) {
  return neighbours<T, W>::each([&](int i) {
    if constexpr (is_float<T>) return _mm_blend_ps(even.part[i], odd.part[i], 10);
    else return _mm_blend_pd(even.part[i], odd.part[i], 2);
  });
}

#define QOR_ROW_SUM template<class Rows> inline QOR_INLINE auto operator()

// Beside its sum a rule can say that values of B go in groups, of so many that those left over stand `alone`; that it
// has several sums at a time, so that strips of fewer registers suit it; and whether a solution meets the rounded
// reciprocal of E(s, s), of `order` rows, and isn't divided by it.
template<class Rule>
constexpr int registers_of = [] {
  if constexpr (requires { Rule::registers; }) return Rule::registers;
  else return 8;
}();
template<class Rule>
constexpr int group_of = [] {
  if constexpr (requires { Rule::group; }) return Rule::group;
  else return 1;
}();
template<class Rule> bool by_reciprocal(const Rule& rule, int64_t order, int64_t s, bool alone) {
  if constexpr (requires { rule.reciprocal(order, s, alone); }) return rule.reciprocal(order, s, alone);
  else return false;
}

// ---- Solutions: what is left of a row once the others are taken from it, before it is divided.

struct one_by_one {
  bool by_place = false, reciprocals = false;
  bool reciprocal(int64_t, int64_t, bool) const { return reciprocals; }
  QOR_ROW_SUM(const Rows& rows, int64_t s) const { return rows.add(rows.old(s), s, {0, s}, by_place && !rows.lower()); }
};
struct in_rounds {
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    return rows.template add<along_column<typename Rows::number_type>>(rows.old(s), s, {0, s}, !rows.lower());
  }
};

// Complex triangles on the right side. The last row of a unit lower one takes its neighbour's term first, in single
// precision for an odd last value only.
struct neighbour_first {
  static constexpr int group = 2;
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    const bool first = s + 1 == rows.order() && s >= 3 && rows.lower() && rows.unit();
    if (first && (Rows::alone || is_cdouble<typename Rows::number_type>))
      return rows.add(rows.add(rows.old(s), s, {s - 1, s}), s, {0, s - 1});
    return rows.add(rows.old(s), s, {0, s});
  }
};

// Doubles on the right side. In fours of B's values a row's terms have a sum of their own.
struct all_at_once {
  static constexpr int group = 4;
  bool transposes;
  static constexpr bool reciprocal(int64_t, int64_t, bool alone) { return !alone; }
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    if constexpr (Rows::alone) return rows.add(rows.old(s), s, {0, s}, !transposes && !rows.lower());
    else return rows.old(s) - rows.sum(s, {0, s});
  }
};
// On the left side rows go in fours, too. Those that no four takes come last: they take the terms of all others as a
// general product adds them, then those of each other.
struct solution_in_fours {
  static constexpr int group = 4;
  bool transposes;
  static constexpr bool reciprocal(int64_t order, int64_t s, bool alone) { return !alone && s < order / 4 * 4; }
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using value = typename Rows::value;
    const bool backwards = !rows.lower();
    value sum = rows.old(s);
    if constexpr (Rows::alone) return transposes ? value(in_rounds()(rows, s)) : rows.add(sum, s, {0, s});
    else {
      const int64_t fours = rows.order() / 4 * 4;
      if (s < fours) return value(sum - rows.sum(s, {0, s}));
      if (!transposes) sum = rows.add(sum, s, {0, fours}, backwards);
      else if (fours >= 8)
        sum = sum - alternate(rows.template sum<sum_order{2, 2, 8}>(s, {0, fours}, backwards),
                        rows.template sum<sum_order{2, 1, 8}>(s, {0, fours}, backwards));
      else if (fours > 0) sum = sum - rows.sum(s, {0, fours}, backwards);
      return rows.add(sum, s, {fours, s}, transposes && backwards);
    }
  }
};

// Single and complex triangles on the left side, where rows go in pairs. As it is stored: whole groups of rows of a
// unit upper triangle take the terms of a far pair the other way round.
struct far_pairs_turned {
  static constexpr int group = 4;
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    constexpr int together = Rows::alone ? 1 : lanes_per_register<typename Rows::number_type>;
    if (together == 1 || rows.lower() || !rows.unit()) return rows.add(rows.old(s), s, {0, s});
    const int64_t n = rows.order(), turned = std::max<int64_t>(0, n - ((n - 1 - s) / together + 1) * together) / 2 * 2;
    auto sum = rows.old(s);
    for (int64_t q = 0; q < turned; q += 2) sum = rows.add(sum, s, {q, q + 2}, true);
    return rows.add(sum, s, {turned, s});
  }
};
// Transposed: the partner's term last, the others by place.
struct partner_last {
  static constexpr int group = 4, registers = 4;
  bool conjugates;
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using T = typename Rows::number_type;
    constexpr int L = lanes_per_register<T>;
    const bool backwards = !rows.lower(), without = s + 1 == rows.order() && s % 2 == 0;
    const auto others = [&]<sum_order O>()
                            QOR_INLINE { return rows.template add<O>(rows.old(s), s, {0, s / 2 * 2}, backwards); };
    if (Rows::alone && without && !(rows.unit() && !rows.lower()) && !(is_cdouble<T> && conjugates))
      return others.template operator()<along_column<T>>();
    const auto sum = Rows::alone && (without || (is_cfloat<T> && rows.order() >= 6))
                         ? others.template operator()<sum_order{}>()
                         : others.template operator()<sum_order{L, 1, L}>();
    return s % 2 ? rows.add(sum, s, {s - 1, s}) : sum;
  }
};

// ---- Products

struct own_in_place {  // all terms by place
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    if (!rows.lower() || s == 0) return rows.add(rows.own(s), s, {0, s}, true);
    return rows.add(typename Rows::value(rows.term(s, 0)), s, {1, s}) + rows.own(s);
  }
};
struct own_first {
  bool outwards = false;  // the others away from the diagonal, or by place
  QOR_ROW_SUM(const Rows& rows, int64_t s) const { return rows.add(rows.own(s), s, {0, s}, outwards || !rows.lower()); }
};

// Doubles on the left side. Rows that no four takes are the first here; they and values of B that no four takes add up
// by themselves.
struct product_in_fours {
  static constexpr int group = 4;
  bool transposes;
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using value = typename Rows::value;
    const bool backwards = !rows.lower();
    if constexpr (!Rows::alone) {
      const int64_t few = rows.order() % 4;
      if (s >= few) {
        value sum = rows.own(s);
        if ((s - few) % 2 == 0) sum = value{} + sum;  // no zero of every second row is negative
        sum = rows.add(sum, s, {few, s}, true);
        if (!transposes) return rows.add(sum, s, {0, few}, backwards);
        return few ? value(sum + rows.sum(s, {0, few}, backwards)) : sum;
      }
    }
    if (!transposes) return skipping_zeros(rows, s);
    return value(rows.template add<along_column<double>>(rows.own(s), s, {0, s}, backwards));
  }

private:
  // A zero of B adds nothing and stays, whatever E holds.
  template<class Rows> static auto skipping_zeros(const Rows& rows, int64_t s) {
    using value = typename Rows::value;
    value sum = unless_zero(rows.old(s), rows.own(s), rows.old(s));
    for (int64_t q = s - 1; q >= 0; --q) sum = sum + unless_zero(rows.old(q), value(rows.term(s, q)), -value{});
    return sum;
  }
  template<class value> static value unless_zero(const value& old, const value& x, const value& instead) {
    if constexpr (requires { old.part; })
      return value::each([&](int i) { return old.part[i] == 0 ? instead.part[i] : x.part[i]; });
    else return old == 0 ? instead : x;
  }
};

// Single and complex triangles on the left side, as they are stored: the partner's term, then pair by pair away from
// the diagonal. Some pairs are added up first: in single precision those that no whole register of rows meets.
struct pair_by_pair {
  static constexpr int group = 4, registers = 4;
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using T = typename Rows::number_type;
    const int64_t n = rows.order();
    const bool lower = rows.lower(), near_first = Rows::alone || lower == rows.unit(),
               joins =
                   !Rows::alone && (is_cdouble<T> ? lower : is_float<T> && (lower ? s >= n - 2 : (n - 1 - s) % 4 < 2));
    auto sum = rows.own(s);
    int64_t q = s - 1;
    if (s && (n - s) % 2) sum = sum + rows.term(s, q--);
    for (int64_t pair = 0; q >= 1; q -= 2, ++pair) {
      const auto near = rows.term(s, q), far = rows.term(s, q - 1);
      if (joins && (pair == 0 || (lower && (is_cdouble<T> || pair % 2 == 0)))) sum = sum + (near + far);
      else sum = near_first ? (sum + near) + far : (sum + far) + near;
    }
    return q == 0 ? sum + rows.term(s, 0) : sum;
  }
};
// Transposed: the terms of other pairs by place; those of its own pair come before or after them.
struct pairs_by_place {
  static constexpr int group = 4, registers = 4;
  QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using T = typename Rows::number_type;
    using value = typename Rows::value;
    constexpr int L = lanes_per_register<T>;
    const bool lower = rows.lower(), partner = (rows.order() - s) % 2, own_last = lower && !rows.unit();
    const int64_t others = s - partner;
    if (others < 0) return is_float<T> && !Rows::alone && own_last ? rows.own(s) + value{} : rows.own(s);
    value sum = !own_last ? rows.own(s) : is_cdouble<T> ? -value{} : value{};
    if (partner && !lower) sum = sum + rows.term(s, s - 1);
    if constexpr (!Rows::alone || L == 1) sum = rows.template add<sum_order{L, 1, L}>(sum, s, {0, others}, !lower);
    else if (partner != lower) sum = rows.template add<sum_order{L, L / 2, 2 * L}>(sum, s, {0, others}, !lower);
    else sum = rows.template add<sum_order{L, 1, 2 * L}>(sum, s, {0, others}, !lower);
    if (partner && lower) sum = sum + rows.term(s, s - 1);
    return own_last ? sum + rows.own(s) : sum;
  }
};

#undef QOR_ROW_SUM

}  // namespace qor::blas
