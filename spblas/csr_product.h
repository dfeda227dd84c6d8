// Products of a CSR matrix with a vector or with dense columns, where a triangle counts or stands for both: rows sum
// what lies in it, mirror it, or take back what whole rows have too much.
#pragma once
#include "csr_rows.h"
#include "numeric/caches.h"

namespace qor::sparse {

template<kernel K, class Int, class X, class Y> struct csr_product : csr_rows<K, Int, X, Y> {
  using general = csr_rows<K, Int, X, Y>;
  using typename general::T, typename general::E, typename general::row;
  using general::one_column, general::own, general::mirrored;
  using general::a, general::x, general::y, general::alpha, general::beta, general::lower;
  using general::rows_prefetched, general::prefetch, general::finish, general::takes_irregular_road;

  auto for_any_base() const { return csr_product<sparse::for_any_base(K), Int, X, Y>{a, x, y, alpha, beta, lower}; }

  // The columns from .. end-1 of a row lie in its triangle; one comparison tells.
  struct column_range {
    int64_t from, end;
    bool holds(int64_t column) const {
      if constexpr (K.triangle == triangle::lower) return column < end;
      else if constexpr (K.triangle == triangle::upper) return column >= from;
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
    const csr_product& p;
    const row& a;
    column_range inside;
    E one(int64_t k) const { return inside.holds(a.columns[k]) ? own(a.values[k]) * p.x(a.columns[k]) : E{}; }
    four_marks counting(int64_t k) const {
      return K.triangle == triangle::lower ? four_below(a.columns + k, inside.end)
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
    if (O.lanes > 1 && entries.size >= O.block) total = general::template sum<O>(entries.size, terms, total);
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
      const csr_product p, int64_t r, int64_t last, int64_t base) {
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
      if (takes_irregular_road(first, last)) {
        const auto p = for_any_base();
        return p.pass_irregular_triangle(p, first, last, K.base);
      }
    const auto rows = rows_prefetched();
    const int64_t next = sizeof(T) > 4 && this->from_memory(first, last) ? general::ahead + general::line : 0;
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
      else whole = general::template sum_row<O>(entries), each_entry<E>(entries.size, correct);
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
      E rest = -general::template sum_row<order_of(K, step::whole_row)>(entries);
      each_entry<E>(entries.size, [&](int64_t k) {
        const int64_t column = entries.columns[k];
        if (inside.holds(column)) y.put(column, y(column) + mirrored(entries.values[k]) * t);
        else if (column != at) rest = rest + own(entries.values[k]) * x(column);
      });
      y.put(at, y(at) - alpha * rest);
    }
  }

  // Dense operands: whole rows first, alpha in each entry, starting from what stands there.
  struct scaled_entries {
    const csr_product& p;
    const row& entries;
    E operator()(int64_t k) const {
      const T* const value = entries.values + k;
      if constexpr (K.type != 'z' || one_column) return (p.alpha * own(*value)) * p.x(entries.columns[k]);
      else {  // loads spread the row's parts for nothing
        const auto v = factor<T>(p.alpha) * conj_register<T, K.conjugated>(load_one(value)), other = swapped_copy(v);
        const T* const at = p.x.place(entries.columns[k]);
        return E::each([&](int i) {
          const T* const x = at + (X::row_major ? i : i * p.x.ld);
          return subtract_add(v * broadcast(x->re), other * broadcast(x->im));
        });
      }
    }
  };
  void add_whole_row(int64_t r) const {
    const row entries = a[r];
    const int64_t at = r + K.base;
    if (entries.size > 0)
      y.put(at, general::template sum<order_of(K, step::dense_whole_row)>(
                    entries.size, scaled_entries{*this, entries}, y(at)));
  }
  template<sum_order Whole> void add_triangle_row(const row& entries, int64_t at) const {
    constexpr sum_order O = order_of(K, step::dense_taken_back);
    const column_range inside = counted_triangle(at);
    const scaled_entries term{*this, entries};
    E back{};
    const auto either = [&](int64_t k) {  // what is taken back one by one is formed only once
      const E v = term(k);
      if (O.lanes == 1 && !inside.holds(entries.columns[k])) back = back + v;
      return v;
    };
    const E whole = general::template sum<Whole>(entries.size, either, scaled(y, at, beta));
    if constexpr (O.lanes > 1)
      back = general::template sum<O>(
          entries.size, [&](int64_t k) { return inside.holds(entries.columns[k]) ? E{} : term(k); });
    y.put(at, (K.unit ? whole + alpha * x(at) : whole) - back);
  }
  void dense_triangle(int64_t m) const {
    constexpr sum_order O = order_of(K, step::dense_whole_row);
    constexpr int at_once = column_registers(O) * lanes_per_register<T>;
    for (int64_t r = 0; r < m; ++r) {
      const row entries = a[r];
      // Rows too short for partial sums take all columns at once, others as many as leave room for the sums.
      if constexpr (sizeof(E) / sizeof(T) > at_once) {
        if (entries.size < O.block) add_triangle_row<sum_order{}>(entries, r + K.base);
        else
          for (int j = 0; j < int(sizeof(E) / sizeof(T)); j += at_once) {
            const auto from = x.template strip<at_once>(j);
            const auto to = y.template strip<at_once>(j);
            csr_product<K, Int, std::remove_const_t<decltype(from)>, std::remove_const_t<decltype(to)>>{
                a, from, to, alpha, beta, lower}
                .template add_triangle_row<O>(entries, r + K.base);
          }
      } else add_triangle_row<O>(entries, r + K.base);
    }
  }
  void dense_skew(int64_t m) const {
    for (int64_t r = 0; r < m; ++r) add_whole_row(r);
    for (int64_t r = 0; r < m; ++r) {
      const row entries = a[r];
      const int64_t at = r + K.base;
      const column_range inside = strict_triangle(at);
      const scaled_entries term{*this, entries};
      const E value = x(at);
      E back{};
      each_entry<E>(entries.size, [&](int64_t k) {
        const int64_t column = entries.columns[k];
        if (inside.holds(column)) y.put(column, y(column) - (alpha * own(entries.values[k])) * value);
        else back = back + term(k);
      });
      y.put(at, y(at) - back);
    }
  }
  void dense_triangle_transposed(int64_t m) const {
    for (int64_t r = 0; r < m; ++r) {
      const row entries = a[r];
      const int64_t at = r + K.base;
      const column_range inside = counted_triangle(at);
      const E value = x(at), t = alpha * value;
      each_entry<E>(entries.size,
          [&](int64_t k) { y.put(entries.columns[k], y(entries.columns[k]) + own(entries.values[k]) * t); });
      each_entry<E>(entries.size, [&](int64_t k) {
        if (inside.holds(entries.columns[k])) return;
        const T v = own(entries.values[k]);
        y.put(entries.columns[k], y(entries.columns[k]) - (K.wide ? v * t : (alpha * v) * value));
      });
      if (K.unit) y.put(at, y(at) + t);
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

// y := beta y + alpha op(A) x over the rows first .. last (from 1) of A. Kinds that reach other rows scale k
// elements of y on every call: each piece needs a y of its own.
template<kernel K, class Int>
void csr_vector(int64_t first, int64_t last, int64_t k, value_of<K> alpha, const csr_matrix<value_of<K>, Int>& a,
    const value_of<K>* x, value_of<K>* y, value_of<K> beta) {
  using T = value_of<K>;
  constexpr bool in_registers = is_complex<T> && (K.kind != kind::general || K.transposed);
  using X = dense_view<const T, 1, false, in_registers>;
  using Y = dense_view<T, 1, false, in_registers>;
  // The operands of a symmetric product with an upper triangle and its diagonal begin at the piece's first row.
  constexpr bool windowed = K.plain() && K.kind == kind::symmetric && K.triangle == triangle::upper && !K.unit;
  const int64_t shift = K.base + (windowed ? first - 1 : 0);
  const csr_product<K, Int, X, Y> p{a, X{x, 1}.shifted(shift), Y{y, 1}.shifted(shift), alpha, beta};
  if constexpr (K.kind == kind::general && !K.transposed) {
    p.sum_general_rows(first - 1, last, std::integral_constant<sum_order, order_of(K, step::product)>());
  } else if constexpr (K.kind == kind::triangular && !K.transposed) return p.sum_triangle(first - 1, last);
  else {
    scale_rows(Y{y, 1}, 0, k, beta);
    if constexpr (K.kind == kind::diagonal) K.unit ? add_rows(p.y, p.x, K.base, last, alpha) : p.add_diagonal(last);
    else if constexpr (K.kind == kind::general) p.spread_rows(first - 1, last);
    else if constexpr (K.kind == kind::triangular) p.spread_triangle(first - 1, last);
    else if constexpr (K.kind == kind::skew || (K.base == 0 && K.unit)) p.correct_rows(first - 1, last);
    else if constexpr (K.base == 0 && K.is_complex() && !(K.kind == kind::symmetric && K.plain()))
      p.correct_negated(first - 1, last);
    else {
      if constexpr (!is_complex<T>)  // other rows are written as they are: they should lie near
        if (last * int64_t(sizeof(T)) <= beyond_own_caches && !(windowed && first > 1) &&
            p.takes_irregular_road(first - 1, last)) {
          const auto q = p.for_any_base();
          return q.pass_irregular_triangle(q, first - 1, last, K.base);
        }
      p.mirror_triangle(first - 1, last);
    }
  }
}

// C := beta C + alpha op(A) B for the dense columns first .. last; only a general matrix that isn't transposed takes
// pieces of rows, if the operands are row-major.
template<kernel K, class Int>
__attribute__((noinline)) void csr_dense_columns(int64_t first, int64_t last, int64_t m, int64_t k, value_of<K> alpha,
    const csr_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc,
    value_of<K> beta, bool lower) {
  using T = value_of<K>;
  constexpr bool spreads = K.transposed, sums = K.kind == kind::skew || (K.kind == kind::triangular && !spreads);
  constexpr bool splits = K.type == 'd' && K.kind == kind::triangular && !K.row_major;  // its strips by itself
  constexpr int registers = sums && !splits ? column_registers(order_of(K, step::dense_whole_row)) : 4;
  const int64_t scaled = spreads ? k : m;
  const auto multiply = [&]<class X, class Y>(const X& x, const Y& y, bool = false) {
    const csr_product<K, Int, X, Y> p{a, x.shifted(K.base), y.shifted(K.base), alpha, beta, lower};
    if constexpr (K.kind == kind::triangular && !spreads) p.dense_triangle(m);
    else {
      scale_rows(y, 0, scaled, beta);
      if constexpr (K.kind == kind::diagonal) K.unit ? add_rows(p.y, p.x, K.base, m, alpha) : p.add_diagonal(m);
      else if constexpr (K.kind == kind::general) p.spread_rows(0, m);
      else if constexpr (K.kind == kind::triangular) p.dense_triangle_transposed(m);
      else if constexpr (K.kind == kind::skew) p.dense_skew(m);
      else p.mirror_triangle(0, m);
    }
  };
  if constexpr (K.row_major)
    by_strips<T, registers, 4>(
        last,
        [&](auto width, int64_t j) {
          multiply(dense_view<const T, width, true>{b + j, ldb}, dense_view<T, width, true>{c + j, ldc});
        },
        first - 1);
  else {
    const auto rows = [&] {
      if (m <= 0) return operand_rows{0, scaled, 0};
      const int64_t ones = K.unit ? m : 0, entries = int64_t(a.end[m - 1]) - a.begin[0];
      // Nobody tells how many columns a triangle has that sums whole rows.
      const int64_t b_rows =
          K.kind == kind::triangular && !spreads ? std::max(columns_used(a, m, K.base).end, ones) : m;
      return operand_rows{b_rows, std::max(scaled, ones), entries};
    };
    by_copied_strips<K.kind == kind::diagonal ? 0 : registers, 4>(first, last, b, ldb, c, ldc, rows, multiply);
  }
}
constexpr bool takes_rows(const kernel& k) { return k.kind == kind::general && !k.transposed && k.row_major; }
template<kernel K, class Int>
void csr_dense(int64_t first, int64_t last, int64_t m, [[maybe_unused]] int64_t n, int64_t k, value_of<K> alpha,
    const csr_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc,
    value_of<K> beta) {
  if constexpr (takes_rows(K)) csr_rows_times_dense<K>(first, last, n, alpha, a, b, ldb, c, ldc, beta);
  else if constexpr (K.kind == kind::general && !K.transposed)
    csr_times_columns<K>(first, last, m, alpha, a, b, ldb, c, ldc, beta);
  else
    csr_dense_columns<for_either_triangle(K), Int>(
        first, last, m, k, alpha, a, b, ldb, c, ldc, beta, K.triangle != triangle::upper);
}

}  // namespace qor::sparse
