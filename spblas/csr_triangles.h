// Rows of a CSR matrix of which a triangle counts, or stands for both: they sum what lies in it, spread or mirror it,
// or take back what whole rows have too much.
#pragma once
#include "csr_rows.h"

namespace qor::spblas {

template<kernel K, class Int, class X, class Y> struct csr_triangles : csr_rows<K, Int, X, Y> {
  using rows = csr_rows<K, Int, X, Y>;
  using typename rows::T, typename rows::E, typename rows::row;
  using rows::one_column, rows::own, rows::mirrored, rows::finish;
  using rows::a, rows::x, rows::y, rows::alpha, rows::beta;
  using rows::rows_prefetched, rows::prefetch;
  bool lower = K.triangle != half::upper;  // the one that counts

  // Loops that are told the first row's number serve both index bases.
  auto for_any_base() const { return csr_triangles<spblas::for_any_base(K), Int, X, Y>{a, x, y, alpha, beta, lower}; }

  // The columns from .. end-1 of a row lie in its triangle; one comparison tells.
  struct column_range {
    int64_t from, end;
    bool holds(int64_t column) const {
      if constexpr (K.triangle == half::lower) return column < end;
      else if constexpr (K.triangle == half::upper) return column >= from;
      else return uint64_t(column - from) < uint64_t(end - from);
    }
  };
  column_range strict_triangle(int64_t r) const { return lower ? column_range{0, r} : column_range{r + 1, INT64_MAX}; }
  column_range counted_triangle(int64_t r) const {          // with its diagonal, if that counts
    if (K.unit) return strict_triangle(r);
    return lower ? column_range{0, r + 1} : column_range{r, INT64_MAX};
  }

  // What a row adds up in its triangle. Partial sums also take a zero for each other entry.
  struct triangle_terms {
    const csr_triangles& p;
    const row& a;
    column_range inside;
    E one(int64_t k) const { return inside.holds(a.columns[k]) ? own(a.values[k]) * p.x(a.columns[k]) : E{}; }
    four_marks counting(int64_t k) const {
      return K.triangle == half::lower ? four_below(a.columns + k, inside.end)
                                       : ~four_below(a.columns + k, inside.from);
    }
    template<int L> requires(L == 4 && std::is_same_v<E, float>) f32x4 vector(int64_t k) const {
      return _mm_and_ps(__m128(counting(k)), load<f32x4>(a.values + k) * gathered<L>(p.x.at, a.columns + k));
    }
  };
  E triangle_sum(const row& entries, int64_t at) const {
    constexpr sum_order O = order_of(K, step::triangle);
    const triangle_terms terms{*this, entries, counted_triangle(at)};
    E total = K.unit ? x(at) : E{};
    if (O.lanes > 1 && entries.size >= O.block) total = ordered_sum<O, E>(entries.size, terms, total);
    else
      each_entry<E>(entries.size, [&](int64_t k) {
        if (terms.inside.holds(entries.columns[k])) total = total + own(entries.values[k]) * x(entries.columns[k]);
      });
    return total;
  }
  // The same where processors can predict neither where the triangle ends nor where the row does: terms are formed to
  // the end of a round, and those that don't count join as zeros that change nothing, in mirrored rows too. This reads
  // entries behind a row.
  static constexpr int64_t irregular_round = 4;
  T irregular_triangle_sum(const row& entries, int64_t at) const {
    constexpr int L = lanes_per_register<T>;
    using V = register_of<T>;
    const triangle_terms terms{*this, entries, counted_triangle(at)}, strict{*this, entries, strict_triangle(at)};
    const V t = broadcast(alpha * x(at));
    T total = K.unit ? x(at) : T{};
    four_marks left = four_marks{0, -1, -2, -3} + int32_t(entries.size);
    for (int64_t k = 0; k < entries.size; k += irregular_round, left -= irregular_round) {
      const four_marks in_row = left > 0, counts = in_row & terms.counting(k);
      for (int i = 0; i < irregular_round; i += L) {
        const auto marked = [=](four_marks m) {
          return __m128(L == 4 ? __m128i(m)
                        : i    ? _mm_unpackhi_epi32(__m128i(m), __m128i(m))
                               : _mm_unpacklo_epi32(__m128i(m), __m128i(m)));
        };
        const auto or_nothing = [=](__m128 v, four_marks m) {
          return _mm_or_ps(v, _mm_andnot_ps(marked(m), __m128(broadcast(T(-0.)))));
        };
        const V values = load<V>(entries.values + k + i);
        __m128 joining = _mm_and_ps(__m128(values * gathered<L>(x.at, entries.columns + k + i)), marked(counts));
        if (K.unit) joining = or_nothing(joining, counts);
        for (int q = 0; q < L; ++q) total = total + V(joining)[q];
        if constexpr (K.mirrors()) {
          const four_marks mirrors = in_row & strict.counting(k);
          const V sent = V(or_nothing(_mm_and_ps(__m128(values * t), marked(mirrors)), mirrors));
          const auto columns = neighbouring_columns<L>(entries.columns + k + i);
          for (int q = 0; q < L; ++q) y.put(columns[q], y(columns[q]) + sent[q]);
        }
      }
    }
    return total;
  }
  static __attribute__((noinline)) void pass_irregular_triangle(
      const csr_triangles p, int64_t r, int64_t last, int64_t base) {
    constexpr sum_order O = order_of(K, step::triangle);
    const auto rows = p.a.rows();
    for (const Int* const end = p.a.columns + (int64_t(p.a.end[last - 1]) - p.a.begin[0]); r < last; ++r) {
      const row entries = rows(r);
      const int64_t at = r + base;
      const bool others_follow = end - entries.columns >= entries.size + irregular_round;
      prefetch(entries);
      if constexpr (!K.mirrors())
        p.finish(at, !others_follow || (O.lanes > 1 && entries.size >= O.block)
                         ? p.triangle_sum(entries, at)
                         : p.irregular_triangle_sum(entries, at));
      else if (others_follow) {
        const T total = p.irregular_triangle_sum(entries, at);
        p.y.put(at, p.y(at) + p.alpha * total);
      } else p.mirror_row(entries, at);
    }
  }
  void sum_triangle(int64_t first, int64_t last) const {
    if constexpr (!is_complex<T>)
      if (a.unpredictable(first, last)) {
        const auto p = for_any_base();
        return p.pass_irregular_triangle(p, first, last, K.base);
      }
    const auto rows = rows_prefetched();
    const int64_t next = sizeof(T) > 4 && this->from_memory(first, last) ? rows::ahead + rows::line : 0;
    for (int64_t r = first; r < last; ++r) {
      const row entries = rows(r);
      if (next > 0) __builtin_prefetch(entries.values + next);  // a second line: a fifth faster from memory
      finish(r + K.base, triangle_sum(entries, r + K.base));
    }
  }
  void spread_triangle(int64_t first, int64_t last) const {
    const auto rows = rows_prefetched();
    for (int64_t r = first; r < last; ++r) {
      const row entries = rows(r);
      const int64_t at = r + K.base;
      const column_range inside = counted_triangle(at);
      const E value = x(at), t = alpha * value;
      each_entry<E>(entries.size, [&](int64_t k) {
        if (!inside.holds(entries.columns[k])) return;
        const T v = own(entries.values[k]);
        const E term = K.unit && K.wide ? (alpha * v) * value : v * t;
        y.put(entries.columns[k], y(entries.columns[k]) + term);
      });
      if (K.unit) y.put(at, y(at) + t);
    }
  }

  // One stored triangle stands for both: an entry of it adds to its own row and to its mirror's.
  void mirror_row(const row& entries, int64_t at) const {
    constexpr bool unit_last = K.unit && Y::row_major;
    const column_range inside = strict_triangle(at);
    const E value = x(at), t = alpha * value;
    E total = K.unit && !unit_last ? value : E{};
    each_entry<E>(entries.size, [&](int64_t k) {
      const int64_t column = entries.columns[k];
      const bool mirrors = inside.holds(column);
      if (!mirrors && (K.unit || column != at)) return;
      total = total + own(entries.values[k]) * x(column);  // read before anything is written
      if (mirrors) y.put(column, y(column) + mirrored(entries.values[k]) * t);
    });
    if (unit_last) total = total + value;
    y.put(at, y(at) + alpha * total);
  }
  void mirror_triangle(int64_t first, int64_t last) const {
    const auto rows = rows_prefetched();
    for (int64_t r = first; r < last; ++r) mirror_row(rows(r), r + K.base);
  }

  // The whole row is added fast; a second pass mirrors the triangle and takes the other entries back out. Short rows
  // take both in one.
  void correct_rows(int64_t first, int64_t last) const {
    constexpr bool skew = K.kind == kind::skew;
    constexpr sum_order O = order_of(K, step::whole_row);
    const auto rows = rows_prefetched();
    [[maybe_unused]] const factor<T> by(alpha);
    for (int64_t r = first; r < last; ++r) {
      const row entries = rows(r);
      const int64_t at = r + K.base;
      const column_range inside = strict_triangle(at);
      const E t = alpha * x(at);
      E whole{}, back{};
      const auto correct = [&](int64_t k) {
        const int64_t column = entries.columns[k];
        if (inside.holds(column)) {
          const E term = mirrored(entries.values[k]) * t;
          y.put(column, skew ? y(column) - term : y(column) + term);
        } else if constexpr (one_column) back = back + (alpha * own(entries.values[k])) * x(column);
        else {
          const auto value = load_one(entries.values + k);
          back = back + E{multiply<T>(by * (K.conjugated ? conj_parts(value) : value), x(column).part[0])};
        }
      };
      if (O.rest == leftover::one_by_one && entries.size < O.block)
        each_entry<E>(entries.size,
            [&](int64_t k) { whole = whole + own(entries.values[k]) * x(entries.columns[k]), correct(k); });
      else whole = rows::template sum_row<O>(entries), each_entry<E>(entries.size, correct);
      whole = y(at) + alpha * whole;
      y.put(at, skew ? whole - back : K.wide ? (whole - back) + t : (whole + t) - back);
    }
  }

  // The same with alpha applied once, to the negative of what is left.
  void correct_negated(int64_t first, int64_t last) const {
    const auto rows = rows_prefetched();
    for (int64_t r = first; r < last; ++r) {
      const row entries = rows(r);
      const int64_t at = r + K.base;
      const column_range inside = strict_triangle(at);
      const E t = alpha * x(at);
      E rest = -rows::template sum_row<order_of(K, step::whole_row)>(entries);
      each_entry<E>(entries.size, [&](int64_t k) {
        const int64_t column = entries.columns[k];
        if (inside.holds(column)) y.put(column, y(column) + mirrored(entries.values[k]) * t);
        else if (column != at) rest = rest + own(entries.values[k]) * x(column);
      });
      y.put(at, y(at) - alpha * rest);
    }
  }

  void add_diagonal(int64_t m) const {
    for (int64_t r = 0; r < m; ++r) {
      const row entries = a[r];
      const int64_t at = r + K.base;
      each_entry<E>(entries.size, [&](int64_t k) {
        if (entries.columns[k] == at) y.put(at, y(at) + (alpha * own(entries.values[k])) * x(at));
      });
    }
  }
};

}  // namespace qor::spblas
