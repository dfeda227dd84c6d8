// In which order the rows of triangular products and solutions add up. That is part of the results, and the same
// wherever the rows are held. A rule forms the sum of one row out of
//
//   rows.old(s), rows.own(s)                 row s of B, and that times E(s, s)
//   rows.term(s, q)                          row q times E(s, q); its negative for a solution
//   rows.add(sum, s, {q, end}, backwards)    such terms, joined to a sum one by one, or as a sum_order says
//   rows.sum(s, {q, end}, backwards)         the products of these rows by themselves
//
// Rows count from the corner where a solution begins: row s has terms 0 .. s-1. Terms "by place" come in the order of
// E's columns, which is the other way round in an upper triangle. Values of B that fill no register stand `alone` and
// have orders of their own.
#pragma once
#include "numeric/neighbours.h"
#include "numeric/ordered_sum.h"
#include "triangular_walk.h"

namespace qor {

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

#define QOR_ROW_SUM inline __attribute__((always_inline)) auto operator()

// ---- Solutions: what is left of a row once the others are taken from it, before it is divided.

struct one_by_one {
  bool by_place = false;
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    return rows.add(rows.old(s), s, {0, s}, by_place && !rows.lower());
  }
};
struct in_rounds {
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    return rows.template add<along_column<typename Rows::number>>(rows.old(s), s, {0, s}, !rows.lower());
  }
};

// Complex triangles on the right side. The last row of a unit lower one takes its neighbour's term first, in single
// precision for an odd last value only.
struct neighbour_first {
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    const bool first = s + 1 == rows.order() && s >= 3 && rows.lower() && rows.unit();
    if (first && (Rows::alone || is_cdouble<typename Rows::number>))
      return rows.add(rows.add(rows.old(s), s, {s - 1, s}), s, {0, s - 1});
    return rows.add(rows.old(s), s, {0, s});
  }
};

// Doubles, in fours of B's values: a row's terms have a sum of their own.
struct all_at_once {
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const { return rows.old(s) - rows.sum(s, {0, s}); }
};
// On the left side rows go in fours, too. Those that no four takes come last: they take the terms of all others as a
// general product adds them, then those of each other.
struct in_fours {
  bool transposes;
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using value = typename Rows::value;
    const int64_t fours = rows.order() / 4 * 4;
    if (s < fours) return all_at_once()(rows, s);
    const bool backwards = !rows.lower();
    const auto given = [&]<sum_order O>() { return rows.template sum<O>(s, {0, fours}, backwards); };
    value sum = rows.old(s);
    if (!transposes) sum = rows.add(sum, s, {0, fours}, backwards);
    else if (fours >= 8)
      sum = sum - every_second(
                      given.template operator()<sum_order{2, 2, 8}>(), given.template operator()<sum_order{2, 1, 8}>());
    else if (fours > 0) sum = sum - given.template operator()<sum_order{}>();
    return rows.add(sum, s, {fours, s}, transposes && backwards);
  }
  template<class value> static value every_second(const value& even, const value& odd) {
    if constexpr (requires { even.part; })
      return value::each([&](int i) { return _mm_blend_pd(even.part[i], odd.part[i], 2); });
    else return even;
  }
};

// Single and complex triangles on the left side, where rows go in pairs. As it is stored: whole groups of rows of a
// unit upper triangle take the terms of a far pair the other way round.
struct far_pairs_turned {
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    constexpr int together = Rows::alone ? 1 : lanes_per_register<typename Rows::number>;
    if (together == 1 || rows.lower() || !rows.unit()) return rows.add(rows.old(s), s, {0, s});
    const int64_t n = rows.order(), turned = std::max<int64_t>(0, n - ((n - 1 - s) / together + 1) * together) / 2 * 2;
    auto sum = rows.old(s);
#pragma GCC unroll 4
    for (int64_t q = 0; q < turned; q += 2) sum = rows.add(sum, s, {q, q + 2}, true);
    return rows.add(sum, s, {turned, s});
  }
};
// Transposed: the partner's term last, the others by place.
struct partner_last {
  bool conjugates;
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using T = typename Rows::number;
    constexpr int L = lanes_per_register<T>;
    const bool backwards = !rows.lower(), without = s + 1 == rows.order() && s % 2 == 0;
    const auto others = [&]<sum_order O>() __attribute__((always_inline)) {
      return rows.template add<O>(rows.old(s), s, {0, s / 2 * 2}, backwards);
    };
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
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    if (!rows.lower() || s == 0) return rows.add(rows.own(s), s, {0, s}, true);
    return rows.add(typename Rows::value(rows.term(s, 0)), s, {1, s}) + rows.own(s);
  }
};
struct own_first {
  bool outwards = false;  // the others away from the diagonal, or by place
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    return rows.add(rows.own(s), s, {0, s}, outwards || !rows.lower());
  }
};

// Doubles on the left side, values of B that no four takes. A zero of B adds nothing and stays, whatever E holds.
struct skipping_zeros {
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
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
struct own_then_rounds {
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    return rows.template add<along_column<typename Rows::number>>(rows.own(s), s, {0, s}, !rows.lower());
  }
};
// The others. Rows that no four takes are the first here, and add up as above.
struct product_in_fours {
  bool transposes;
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using value = typename Rows::value;
    const int64_t few = rows.order() % 4;
    if (s < few) return transposes ? value(own_then_rounds()(rows, s)) : skipping_zeros()(rows, s);
    value sum = rows.own(s);
    if ((s - few) % 2 == 0) sum = value{} + sum;  // no zero of every second row is negative
    sum = rows.add(sum, s, {few, s}, true);
    if (!transposes) return rows.add(sum, s, {0, few}, !rows.lower());
    return few ? sum + rows.sum(s, {0, few}, !rows.lower()) : sum;
  }
};

// Single and complex triangles on the left side, as they are stored: the partner's term, then pair by pair away from
// the diagonal. Some pairs are added up first: in single precision those that no whole register of rows meets.
struct pair_by_pair {
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using T = typename Rows::number;
    const int64_t n = rows.order();
    const bool lower = rows.lower(), near_first = Rows::alone || lower == rows.unit(),
               joins =
                   !Rows::alone && (is_cdouble<T> ? lower : is_float<T> && (lower ? s >= n - 2 : (n - 1 - s) % 4 < 2));
    auto sum = rows.own(s);
    int64_t q = s - 1;
    if (s && (n - s) % 2) sum = sum + rows.term(s, q--);
#pragma GCC unroll 4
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
  template<class Rows> QOR_ROW_SUM(const Rows& rows, int64_t s) const {
    using T = typename Rows::number;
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

}  // namespace qor
