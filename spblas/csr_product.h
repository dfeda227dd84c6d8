// Products of a CSR matrix with a vector or with dense columns. A row does up to three things: it sums over its
// entries, it spreads into rows that its columns name, and it mirrors (both in one pass). The vector kernels
// and each block of dense columns run the same code.
#pragma once
#include <cassert>
#include <optional>

#include "operands.h"
#include "summation_order.h"

namespace qor::sparse {

template<kernel K, class Int, class X, class Y> struct csr_product {
  using T = value_of<K>;
  using E = typename X::value;
  using row = typename csr_matrix<T, Int>::row;
  static constexpr bool one_column = std::is_same_v<E, T>, hermitian = K.kind == 'h';
  static constexpr bool conj_own = hermitian ? K.operation == 't' : K.conjugates();
  static constexpr bool conj_mirrored = hermitian ? K.operation == 'n' : K.conjugates();

  csr_matrix<T, Int> a;
  X x;                                        // both count rows from the index base
  Y y;
  T alpha, beta;
  bool lower = K.fill != 'u';                 // which triangle counts

  // Loops that are told the first row's number serve both index bases.
  auto for_any_base() const {
    return csr_product<kernel{K.type, 0, K.operation, K.kind, K.fill, K.diagonal, 'c', K.wide}, Int, X, Y>{
        a, x, y, alpha, beta, lower};
  }

  // The value of an entry in its own row, and in the row it is mirrored to.
  static T own(T v) { return conj_if<conj_own>(v); }
  static T mirrored(T v) { return conj_if<conj_mirrored>(v); }
  // The columns from .. end-1 of a row lie in its triangle; one comparison tells.
  struct column_range {
    int64_t from, end;
    bool holds(int64_t column) const {
      if constexpr (K.fill == 'l') return column < end;
      else if constexpr (K.fill == 'u') return column >= from;
      else return uint64_t(column - from) < uint64_t(end - from);
    }
  };
  column_range strict_triangle(int64_t r) const { return lower ? column_range{0, r} : column_range{r + 1, INT64_MAX}; }
  column_range triangle(int64_t r) const {                  // as far as it counts
    if (K.unit()) return strict_triangle(r);
    return lower ? column_range{0, r + 1} : column_range{r, INT64_MAX};
  }

  // Reads of x keep processors from predicting which lines of A come next: they are asked for row by row, as far ahead
  // as memory takes to answer.
  static constexpr int line = 64 / sizeof(T), ahead = 4096 / sizeof(T);
  static void prefetch(const row& entries, int64_t k = 0) {
    __builtin_prefetch(entries.values + k + ahead), __builtin_prefetch(entries.columns + k + ahead);
  }
  static void prefetch_lines(const row& entries) {
    asm volatile("");  // without it compilers drop the call: it changes nothing
    prefetch(entries);
    for (int64_t k = line; k + line / 2 < entries.size; k += line) prefetch(entries, k);
  }
  auto rows_prefetched() const {
    return [rows = a.rows()](int64_t r) {
      const row entries = rows(r);
      if (sizeof(T) > 4) prefetch(entries);
      return entries;
    };
  }

  bool from_memory(int64_t first, int64_t last) const {
    constexpr int64_t cache = 16 << 20;
    return first < last && (int64_t(a.end[last - 1]) - a.begin[first]) * int64_t(sizeof(T) + sizeof(Int)) > cache;
  }
  // The terms of a row.
  template<sum_order O> struct products {
    const row& a;
    const X& x;
    int64_t terms_to_alignment() const { return lead_of(a.values); }
    E one(int64_t k) const {
      if constexpr (one_column) return own(a.values[k]) * x(a.columns[k]);
      else return entry_factor<conj_own>(a.values + k) * x(a.columns[k]);
    }
    static register_of<T> multiplied(register_of<T> v, register_of<T> w) {
      if constexpr (conj_own) v = conj_parts(v);
      return multiply<T>(v, w);
    }
    template<int L> requires one_column lanes<T, L> vector(int64_t k) const {
      const lanes<T, L> v = load<lanes<T, L>>(a.values + k), w = gathered<L>(x.at, a.columns + k);
      if constexpr (L == lanes_per_register<T>) return multiplied(v, w);
      else return v * w;
    }
    // total + the terms k .. n-1, one by one.
    T add_rest(T total, int64_t k, int64_t n) const requires one_column {
      if constexpr (is_complex<T>) {
        auto sum = load_one(&total);
        for (; k < n; ++k) sum = sum + multiplied(load_one(a.values + k), load_one(x.place(a.columns[k])));
        store_one(&total, sum);
        return total;
      } else {
        if constexpr (O.block > 4) {
#pragma GCC unroll 8
          for (int i = 0; i < O.block; i += 2) {  // pairs of products, at fixed places
            if (k + i + 2 > n) return k + i < n ? total + one(k + i) : total;
            const auto two = vector<2>(k + i);
            total = total + two[0] + two[1];
          }
        }
        for (; k < n; ++k)
          total = total + one(k), keep_in_register(total);  // no loop over registers for the few that are left
        return total;
      }
    }
  };
  template<sum_order O, class Terms> static E sum(int64_t n, const Terms& terms, E start = {}) {
    return ordered_sum<O, E>(n, terms, start);
  }
  template<sum_order O> E sum_row(const row& entries) const {
    if constexpr (std::is_same_v<X,
                      dense_view<const T, 1, false, true>>) {  // here neighbouring entries fill a register
      using elements = csr_product<K, Int, dense_view<const T, 1, false>, dense_view<T, 1, false>>;
      const T total = elements{a, {x.at, 1}, {y.at, 1}, alpha, beta, lower}.template sum_row<O>(entries);
      return {load_one(&total)};
    } else if constexpr (O.peel) {  // neighbours that stand on 16 bytes fill a register
      static_assert(one_column && sizeof(T) == 8 && O.lanes == 2 && O.block == 2);
      const products<O> terms{entries, x};
      const int64_t n = entries.size, lead = terms.terms_to_alignment();
      if (n - 2 < lead) return terms.add_rest({}, 0, n);
      const auto one = [&](int64_t k) {
        return terms.multiplied(load_one(entries.values + k), load_one(x.place(entries.columns[k])));
      };
      auto sum = lead ? one(0) : register_of<T>{};
      int64_t k = lead;
#pragma GCC unroll 4
      for (; k + 2 <= n; k += 2) sum = sum + terms.template vector<2>(k);
      sum = sum + upper_half(sum);
      if (k < n) sum = sum + one(k);
      T total;
      store_one(&total, sum);
      return total;
    } else {
      const products<O> terms{entries, x};
      constexpr int64_t round =
          O.rest == leftover::second_round ? O.lanes : O.block;  // what is left takes terms one by one
      if constexpr (one_column && (is_complex<T> || round > 4)) {
        const int64_t n = entries.size, whole = round > 1 && n >= round ? n & -round : 0;
        if constexpr (K.type == 'c')
          return terms.add_rest(
              whole > 0 ? ordered_sum<O, E>(whole, terms) : E{}, whole, n);  // a call would begin in memory
        return terms.add_rest(whole > 0 ? sum<O>(whole, terms) : E{}, whole, n);
      } else return sum<O>(entries.size, terms);
    }
  }

  // op(A) row by row: out = beta out + alpha sum. Without a look at beta an old infinity stays, times 0.
  template<bool LooksAtBeta = true> void finish(int64_t at, const E& total) const {
    y.put(at, LooksAtBeta && is_zero(beta) ? alpha * total : beta * y(at) + alpha * total);
  }
  template<bool FromMemory = false, bool LooksAtBeta = true>
  void sum_rows(int64_t first, int64_t last, auto order) const {
    constexpr sum_order O = order;
    if (first >= last) return;
    const auto rows = a.rows();
    // Rows too short for partial sums run in a loop of their own, which needs few registers and no inner loop.
    constexpr int short_of = one_column && O.rest == leftover::one_by_one && O.block > 1 ? O.block : 0;
    for (int64_t r = first; r < last;) {
      if constexpr (short_of > 0)
        for (; r < last; ++r) {
          const row entries = rows(r);
          if (entries.size >= short_of) break;
          if (FromMemory) prefetch_lines(entries);
          finish<LooksAtBeta>(r + K.base, products<O>{entries, x}.add_rest(E{}, 0, entries.size));
        }
      for (; r < last; ++r) {
        const row entries = rows(r);
        if (short_of > 0 && entries.size < short_of) break;
        if (FromMemory) prefetch_lines(entries);
        finish<LooksAtBeta>(r + K.base, sum_row<O>(entries));
      }
    }
  }

  // Where rows of many lengths follow one another, processors can't predict where a row's last terms end, and a wrong
  // guess takes longer than some terms too many: all that may be left are added up, and the right total is chosen. This
  // reads entries behind a row, as long as others follow. Returns the row that it reached.
  template<bool LooksAtBeta>
  static __attribute__((noinline)) int64_t sum_irregular_rows(
      const csr_product p, int64_t r, int64_t last, auto order) {
    constexpr sum_order O = order;
    constexpr int B = O.block, L = O.lanes, window = O.registers == 1 ? 8 : B;
    assert(std::equal(p.a.begin + r + 1, p.a.begin + last, p.a.end + r));
    const auto rows = p.a.rows();
    for (const Int* const end = p.a.columns + (int64_t(p.a.end[last - 1]) - p.a.begin[0]); r < last; ++r) {
      const row entries = rows(r);
      const int64_t n = std::max<int64_t>(entries.size, 0), whole = n & -B;
      if (end - entries.columns < n + window) break;
      prefetch(entries);
      alignas(16) T totals[B];
      if constexpr (O.registers == 1) {  // how many whole rounds there are is as hard to predict
        const products<O> terms{entries, p.x};
        lanes<T, L> sums[window / B] = {};
        int64_t k = 0;
        for (; k + window <= n; k += window)
#pragma GCC unroll 8
          for (int i = 0; i < window; i += L) sums[0] = sums[0] + terms.template vector<L>(k + i);
#pragma GCC unroll 8
        for (int i = 1; i < window / B; ++i) sums[i] = sums[i - 1] + terms.template vector<L>(k + (i - 1) * L);
        totals[0] = join_lanes<O.across_lanes, T, L>(sums[(n - k) / B]);
      } else totals[0] = n >= B ? sum<O>(whole, products<O>{entries, p.x}) : E{};
      const row rest{entries.values + whole, entries.columns + whole, B - 1};
      const products<O> terms{rest, p.x};
      if constexpr (is_complex<T>) {
        auto total = load_one(totals);
#pragma GCC unroll 8
        for (int i = 1; i < B; ++i) {
          total = total + terms.multiplied(load_one(rest.values + i - 1), load_one(p.x.place(rest.columns[i - 1])));
          store_one(totals + i, total);
        }
      } else {
#pragma GCC unroll 8
        for (int i = 1; i + 1 < B; i += L) {
          const auto v = terms.template vector<L>(i - 1);
          for (int q = 0; q < L && i + q < B; ++q) totals[i + q] = totals[i + q - 1] + v[q];
        }
        if (L == 2) totals[B - 1] = totals[B - 2] + terms.one(B - 2);
      }
      const E total = totals[n - whole];
      p.template finish<LooksAtBeta>(r + K.base, total);
    }
    return r;
  }

  // These loops need all registers: they stand apart, and work on a copy that no store can change.
  template<bool FromMemory, bool LooksAtBeta = true>
  static __attribute__((noinline)) void sum_rows_apart(const csr_product p, int64_t first, int64_t last, auto order) {
    p.template sum_rows<FromMemory, LooksAtBeta>(first, last, order);
  }
  // A general matrix times a vector, on the road that suits its rows.
  template<bool LooksAtBeta = true> void sum_general_rows(int64_t first, int64_t last, auto order) const {
    constexpr sum_order O = order;
    if constexpr (O.rest == leftover::one_by_one && O.block > 1 && !O.peel)
      if (a.unpredictable(first, last)) first = sum_irregular_rows<LooksAtBeta>(*this, first, last, order);
    from_memory(first, last) ? sum_rows_apart<true, LooksAtBeta>(*this, first, last, order)
                             : sum_rows_apart<false, LooksAtBeta>(*this, first, last, order);
  }
  // The same where rows of B were copied side by side and C is column-major: as many rows as a register of a column
  // holds end together, and turn in registers.
  __attribute__((noinline)) void sum_rows_into_columns(int64_t m, auto order) const {
    // Columns fill the registers: each lane of a sum becomes a sum of its own, so that a product joins it at once.
    constexpr sum_order given = order,
                        O = given.lanes == 1 ? given : sum_order{1, given.lanes, given.block, given.across_lanes};
    static_assert(given.lanes == 1 || (given.registers == 1 && given.rest == leftover::one_by_one));
    constexpr int together = lanes_per_register<T>, at_once = column_registers(given) * together;
    // Strips may be wider than that if the partial sums of short rows are joined in turn: that's the same as one by
    // one.
    static_assert(X::width <= at_once || joins_in_turn(O));
    const auto rows = a.rows();
    const X b = x;
    const bool fresh = is_zero(beta);
    const struct ending {  // sums need all registers: what only their end needs waits in memory
      factor<T> by, old;
      T* c;
      int64_t ldc;
    } last{factor<T>(alpha), factor<T>(beta), y.at, y.ld};
    const auto finish = [&]<int... I>(int64_t r, std::integer_sequence<int, I...>) __attribute__((always_inline)) {
      alignas(16) typename X::element at[sizeof...(I) * X::row_size];
      const X sums{at};
      const ending* end = &last;
      const auto sum = [&]<sum_order Order, class B>(std::integral_constant<sum_order, Order>, const row& entries,
                           const B& b, const B& to, int i) __attribute__((always_inline)) {
        using strip = csr_product<K, Int, B, Y>;
        const auto total =
            ordered_sum<Order, typename B::value>(entries.size, typename strip::template products<Order>{entries, b});
        asm("" : "+r"(end));
        to.put(i, end->by * total);
      };
      const auto sum_row = [&](const row& entries, int i) __attribute__((always_inline)) {
        using whole = std::integral_constant<sum_order, O>;
        if constexpr (X::width <= at_once) sum(whole(), entries, b, sums, i);
        else if (entries.size < 2 * O.block) {
          row few = entries;
          asm("" : "+r"(few.size));  // the compiler would write the loop out for each size
          sum(std::integral_constant<sum_order, sum_order{}>(), few, b, sums, i);
        } else
          for (int j = 0; j < X::width; j += at_once)
            sum(whole(), entries, b.template strip<at_once>(j), sums.template strip<at_once>(j), i);
      };
      (sum_row(rows(r + I), I), ...);
      rows_to_columns(sums, sizeof...(I), end->c + r, end->ldc,
          [&](auto was, register_of<T> v) { return fresh ? v : end->old * was() + v; });
    };
    int64_t r = 0;
    for (; r + together <= m; r += together) finish(r, std::make_integer_sequence<int, together>());
    for (; r < m; ++r) finish(r, std::make_integer_sequence<int, 1>());
  }

  // Row-major dense operands: alpha goes into each entry, so that a row of C takes them one by one.
  void add_entries(int64_t first, int64_t last) const {
    const auto rows = a.rows();
    const factor<T> by(alpha);
    for (int64_t r = first; r < last; ++r) {
      const row entries = rows(r);
      E total = scaled(y, r + K.base, beta);
      const auto entry = [&](int64_t k) {
        if constexpr (one_column) return (alpha * own(entries.values[k])) * x(entries.columns[k]);
        else return entry_times_row<T, conj_own>(by, entries.values + k, x.place(entries.columns[k]));
      };
      if constexpr (sizeof(T) == 4 || sizeof(E) <= (is_complex<T> ? 32 : 64))
        each_entry<E>(entries.size, [&](int64_t k) { total = total + entry(k); });
      else if (entries.size >
               0) {  // a complex entry times alpha takes long: it's under way before the last one's products are
        auto now = entry(0);
        for (int64_t k = 1; k < entries.size; ++k) {
          auto next = entry(k);
          keep_in_register(next.v);
          if constexpr (is_complex<T>) keep_in_register(next.other);
          total = total + now;
          now = next;
        }
        total = total + now;
      }
      y.put(r + K.base, total);
    }
  }

  // Adds the entries of a row, times multiple(k), to the rows that their columns name. Real products are formed two at
  // a time.
  template<bool Long, class Multiple> void spread_entries(const row& entries, const Multiple& multiple) const {
    const auto two = [&](int64_t k) {
      const auto columns = neighbouring_columns<2>(entries.columns + k);
      const auto terms = load<lanes<T, 2>>(entries.values + k) * multiple(k);
      y.put(columns[0], y(columns[0]) + terms[0]);
      y.put(columns[1], y(columns[1]) + terms[1]);
    };
    int64_t k = 0;
    if constexpr (Long)
      for (; k + 8 <= entries.size; k += 8) prefetch(entries, k), two(k), two(k + 2), two(k + 4), two(k + 6);
    for (; k + 2 <= entries.size; k += 2) two(k);
    if (k < entries.size) y.put(entries.columns[k], y(entries.columns[k]) + entries.values[k] * multiple(k)[0]);
  }

  // The transpose spreads each row, times its element of x.
  void spread_rows(int64_t first, int64_t last) const {
    const auto rows = rows_prefetched();
    if constexpr (std::is_same_v<E, real_of<T>>) {
      if (takes_irregular_road(first, last)) return for_any_base().spread_irregular_rows(first, last, K.base);
    }
    for (int64_t r = first; r < last; ++r) {
      const row entries = rows(r);
      if (entries.size <= 0) continue;
      const E t = alpha * x(r + K.base);
      if constexpr (std::is_same_v<E, real_of<T>>) {
        const auto same = [both = lanes<T, 2>{t, t}](int64_t) { return both; };
        entries.size < 32 ? spread_entries<false>(entries, same) : spread_entries<true>(entries, same);
      } else
        each_entry<E>(entries.size,
            [&](int64_t k) { y.put(entries.columns[k], y(entries.columns[k]) + own(entries.values[k]) * t); });
    }
  }

  // Processors can't predict where irregular rows end. So what their entries are multiplied with is written down for
  // many rows, beyond the end of each, and the entries are taken as one long row.
  __attribute__((noinline)) void spread_irregular_rows(int64_t first, int64_t last, int64_t base) const {
    constexpr int64_t most = 512, window = 8;
    T multiples[most + window];
    const auto rows = a.rows();
    for (int64_t r = first; r < last;) {
      row together = rows(r);
      int64_t n = 0;
      for (; r < last; ++r) {
        const int64_t size = rows(r).size;
        if (uint64_t(size) > uint64_t(most - n)) break;
        const register_of<T> t = broadcast(alpha * x(r + base));
        int64_t k = 0;
        do
#pragma GCC unroll 8
          for (int i = 0; i < window; i += lanes_per_register<T>) store(multiples + n + k + i, t);
        while ((k += window) < size);
        n += size;
      }
      if (n > 0) together.size = n;
      else {  // a longer one by itself, if any row is left
        if (r == last) return;
        together = rows(r);
        std::fill_n(multiples, 2, alpha * x(r++ + base));
      }
      spread_entries<true>(
          together, [&, each = -int64_t(n > 0)](int64_t k) { return load<lanes<T, 2>>(multiples + (k & each)); });
    }
  }

  // What a row adds up in its triangle. Partial sums also take a zero for each other entry.
  struct triangle_terms {
    const csr_product& p;
    const row& a;
    column_range inside;
    E one(int64_t k) const { return inside.holds(a.columns[k]) ? own(a.values[k]) * p.x(a.columns[k]) : E{}; }
    four_marks counting(int64_t k) const {
      return K.fill == 'l' ? four_below(a.columns + k, inside.end) : ~four_below(a.columns + k, inside.from);
    }
    template<int L> requires(L == 4 && std::is_same_v<E, float>) f32x4 vector(int64_t k) const {
      return _mm_and_ps(__m128(counting(k)), load<f32x4>(a.values + k) * gathered<L>(p.x.at, a.columns + k));
    }
  };
  E triangle_sum(const row& entries, int64_t at) const {
    constexpr sum_order O = order_of(K, step::triangle);
    const triangle_terms terms{*this, entries, triangle(at)};
    E total = K.unit() ? x(at) : E{};
    if (O.lanes > 1 && entries.size >= O.block) total = sum<O>(entries.size, terms, total);
    else
      each_entry<E>(entries.size, [&](int64_t k) {
        if (terms.inside.holds(entries.columns[k])) total = total + own(entries.values[k]) * x(entries.columns[k]);
        else if (O.lanes > 1 && K.unit()) total = total + E{};  // as in long rows, where -0 doesn't stay
      });
    return total;
  }
  // The same where processors can predict neither where the triangle ends nor where the row does: terms are formed to
  // the end of a round, and those that don't count join as zeros that change nothing, in mirrored rows too. This reads
  // entries behind a row.
  static constexpr int64_t irregular_round = 4;
  T irregular_triangle_sum(const row& entries, int64_t at) const {
    constexpr bool changes_sign = !K.mirrors() && order_of(K, step::triangle).lanes > 1;
    constexpr int L = lanes_per_register<T>;
    using V = register_of<T>;
    const triangle_terms terms{*this, entries, triangle(at)}, strict{*this, entries, strict_triangle(at)};
    const V t = broadcast(alpha * x(at));
    T total = K.unit() ? x(at) : T{};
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
        if (K.unit()) joining = or_nothing(joining, changes_sign ? in_row : counts);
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
  bool takes_irregular_road(int64_t first, int64_t last) const {
    if constexpr (is_complex<T>) return false;
    else return a.unpredictable(first, last);
  }
  void sum_triangle(int64_t first, int64_t last) const {
    if constexpr (!is_complex<T>)
      if (takes_irregular_road(first, last)) {
        const auto p = for_any_base();
        return p.pass_irregular_triangle(p, first, last, K.base);
      }
    const auto rows = rows_prefetched();
    for (int64_t r = first; r < last; ++r) finish(r + K.base, triangle_sum(rows(r), r + K.base));
  }
  void spread_triangle(int64_t first, int64_t last) const {
    const auto rows = rows_prefetched();
    for (int64_t r = first; r < last; ++r) {
      const row entries = rows(r);
      const int64_t at = r + K.base;
      const column_range inside = triangle(at);
      const E value = x(at), t = alpha * value;
      each_entry<E>(entries.size, [&](int64_t k) {
        if (!inside.holds(entries.columns[k])) return;
        const T v = own(entries.values[k]);
        const E term = K.unit() && K.wide ? (alpha * v) * value : v * t;
        y.put(entries.columns[k], y(entries.columns[k]) + term);
      });
      if (K.unit()) y.put(at, y(at) + t);
    }
  }

  // One stored triangle stands for both: an entry of it adds to its own row and to its mirror's.
  void mirror_row(const row& entries, int64_t at) const {
    constexpr bool unit_last = K.unit() && Y::row_major;
    const column_range inside = strict_triangle(at);
    const E value = x(at), t = alpha * value;
    E total = K.unit() && !unit_last ? value : E{};
    each_entry<E>(entries.size, [&](int64_t k) {
      const int64_t column = entries.columns[k];
      const bool mirrors = inside.holds(column);
      if (!mirrors && (K.unit() || column != at)) return;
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
    constexpr bool skew = K.kind == 'a';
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
          back = back + E{multiply<T>(by * (conj_own ? conj_parts(value) : value), x(column).part[0])};
        }
      };
      if (O.rest == leftover::one_by_one && entries.size < O.block)
        each_entry<E>(entries.size,
            [&](int64_t k) { whole = whole + own(entries.values[k]) * x(entries.columns[k]), correct(k); });
      else whole = sum_row<O>(entries), each_entry<E>(entries.size, correct);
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
      E rest = -sum_row<order_of(K, step::whole_row)>(entries);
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
        const auto v = factor<T>(p.alpha) * conj_register<T, conj_own>(load_one(value)), other = swapped_copy(v);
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
      y.put(at, sum<order_of(K, step::dense_whole_row)>(entries.size, scaled_entries{*this, entries}, y(at)));
  }
  template<sum_order Whole> void add_triangle_row(const row& entries, int64_t at) const {
    constexpr sum_order O = order_of(K, step::dense_taken_back);
    const column_range inside = triangle(at);
    const scaled_entries term{*this, entries};
    E back{};
    const auto either = [&](int64_t k) {  // what is taken back one by one is formed only once
      const E v = term(k);
      if (O.lanes == 1 && !inside.holds(entries.columns[k])) back = back + v;
      return v;
    };
    const E whole = sum<Whole>(entries.size, either, scaled(y, at, beta));
    if constexpr (O.lanes > 1)
      back = sum<O>(entries.size, [&](int64_t k) { return inside.holds(entries.columns[k]) ? E{} : term(k); });
    y.put(at, (K.unit() ? whole + alpha * x(at) : whole) - back);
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
      const column_range inside = triangle(at);
      const E value = x(at), t = alpha * value;
      each_entry<E>(entries.size,
          [&](int64_t k) { y.put(entries.columns[k], y(entries.columns[k]) + own(entries.values[k]) * t); });
      each_entry<E>(entries.size, [&](int64_t k) {
        if (inside.holds(entries.columns[k])) return;
        const T v = own(entries.values[k]);
        y.put(entries.columns[k], y(entries.columns[k]) - (K.wide ? v * t : (alpha * v) * value));
      });
      if (K.unit()) y.put(at, y(at) + t);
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
  constexpr bool in_registers = is_complex<T> && (K.kind != 'g' || K.transposes());
  using X = dense_view<const T, 1, false, in_registers>;
  using Y = dense_view<T, 1, false, in_registers>;
  // The operands of a symmetric product with an upper triangle and its diagonal begin at the piece's first row.
  constexpr bool windowed = K.operation == 'n' && K.kind == 's' && K.fill == 'u' && !K.unit();
  const int64_t shift = K.base + (windowed ? first - 1 : 0);
  const csr_product<K, Int, X, Y> p{a, X{x, 1}.shifted(shift), Y{y, 1}.shifted(shift), alpha, beta};
  if constexpr (K.kind == 'g' && !K.transposes()) {
    p.sum_general_rows(first - 1, last, std::integral_constant<sum_order, order_of(K, step::product)>());
  } else if constexpr (K.kind == 't' && !K.transposes()) return p.sum_triangle(first - 1, last);
  else {
    constexpr int64_t near = 4 << 20;
    scale_rows(Y{y, 1}, 0, k, beta);
    if constexpr (K.kind == 'd') K.unit() ? add_rows(p.y, p.x, K.base, last, alpha) : p.add_diagonal(last);
    else if constexpr (K.kind == 'g') p.spread_rows(first - 1, last);
    else if constexpr (K.kind == 't') p.spread_triangle(first - 1, last);
    else if constexpr (K.kind == 'a' || (K.base == 0 && K.unit())) p.correct_rows(first - 1, last);
    else if constexpr (K.base == 0 && K.is_complex() && !(K.kind == 's' && K.operation == 'n'))
      p.correct_negated(first - 1, last);
    else {
      if constexpr (!is_complex<T>)  // other rows are written as they are: they should lie near
        if (last * int64_t(sizeof(T)) <= near && !(windowed && first > 1) && p.takes_irregular_road(first - 1, last)) {
          const auto q = p.for_any_base();
          return q.pass_irregular_triangle(q, first - 1, last, K.base);
        }
      p.mirror_triangle(first - 1, last);
    }
  }
}

// A piece of rows, where row-major operands meet a general matrix: a row of C, or a strip of it, stays in registers
// while its entries go by. Long rows go one by one, strip after strip: memory sees whole rows of B.
// Sums: alpha multiplies a row's sum instead of its entries.
template<kernel K, bool Sums = false, class Int>
void csr_rows_times_dense(int64_t first, int64_t last, int64_t n, value_of<K> alpha,
    const csr_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc,
    value_of<K> beta) {
  using T = value_of<K>;
  const auto multiply = [=](int64_t first, int64_t last) __attribute__((noinline)) {
    by_strips<T>(n, [&](auto width, int64_t j) __attribute__((always_inline)) {
      using X = dense_view<const T, width, true>;
      using Y = dense_view<T, width, true>;
      const csr_product<K, Int, X, Y> p{a, X{b + j, ldb}.shifted(K.base), Y{c + j, ldc}.shifted(K.base), alpha, beta};
      if constexpr (Sums) p.sum_rows(first, last, std::integral_constant<sum_order, sum_order{}>());
      else p.add_entries(first, last);
    });
  };
  const int64_t size = n * int64_t(sizeof(T)), together = size <= 128 ? 1024 : size <= 256 ? 16 : 1;
  for (int64_t r = first - 1; r < last; r += together) multiply(r, std::min(last, r + together));
}

// The same for column-major operands and a piece of columns. Some columns of B are copied side by side first, so that
// an entry finds its row of B together: for doubles as A's rows go on, if there are many and they stay within a band;
// else all at once, if they have more entries than rows of B to be copied.
template<kernel K, sum_order O = order_of(K, step::dense_product), class Int>
void csr_times_columns(int64_t first, int64_t last, int64_t m, value_of<K> alpha, const csr_matrix<value_of<K>, Int>& a,
    const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc, value_of<K> beta) {
  using T = value_of<K>;
  constexpr std::integral_constant<sum_order, O> order;
  constexpr int lanes = lanes_per_register<T>,
                registers = joins_in_turn(order.value) ? 4 : column_registers(order.value);
  constexpr int64_t together = 6144;  // rows of A: fewer would stop the processor from asking ahead too often
  if (m <= 0 || last < first) return;
  constexpr bool may_move = std::is_same_v<T, double>;
  const bool moves = may_move && last - first + 1 >= lanes && m >= 2 * together;
  work_array<T> copy = moves ? take_work<T>(moving_copy<1, T>::room) : nullptr;
  std::optional<number_span> rows;  // of B that A names, once all are copied
  by_strips<T, registers>(
      last,
      [&](auto columns, int64_t j) {
        constexpr int width = columns;
        int64_t r = 0;
        if constexpr (width > 1) {
          using X = columns_side_by_side<T, width>;
          using Y = dense_view<T, width, false>;
          const auto multiply = [&](const X& x, int64_t count) {
            csr_product<K, Int, X, Y>{a.from(r), x.shifted(K.base), Y{c + j * ldc + r, ldc}, alpha, beta}
                .sum_rows_into_columns(count, order);
            r += count;
          };
          if constexpr (may_move)
            if (moves && !rows && copy) {
              moving_copy<width, T> b_rows{X{copy.get()}};
              while (r < m) {
                const int64_t count = std::min(together, m - r);
                if (!b_rows.move_to(columns_used(a.from(r), count, K.base), b + j * ldb, ldb)) break;
                multiply(b_rows.copy.shifted(b_rows.first), count);
              }
              if (r == m) return;
            }
          if (!rows) {
            rows = columns_used(a, m, K.base);
            const int64_t height = rows->end - rows->first, entries = int64_t(a.end[m - 1]) - a.begin[0];
            copy = height < entries ? take_work<T>(height * registers * lanes) : nullptr;
          }
          if (copy) {
            const X x{reinterpret_cast<typename X::element*>(copy.get())};
            columns_to_rows(b + j * ldb + rows->first, ldb, rows->end - rows->first, x);
            return multiply(x.shifted(rows->first), m - r);
          }
        }
        for (int64_t q = j; q < j + width; ++q) {
          using X = dense_view<const T, 1, false>;
          using Y = dense_view<T, 1, false>;
          csr_product<K, Int, X, Y>::template sum_rows_apart<false>(
              {a, X{b + q * ldb, ldb}.shifted(K.base), Y{c + q * ldc, ldc}.shifted(K.base), alpha, beta}, r, m, order);
        }
      },
      first - 1);
}

// C := beta C + alpha op(A) B for the dense columns first .. last; only a general matrix that isn't transposed takes
// pieces of rows, if the operands are row-major.
template<kernel K, class Int>
__attribute__((noinline)) void csr_dense_columns(int64_t first, int64_t last, int64_t m, int64_t k, value_of<K> alpha,
    const csr_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc,
    value_of<K> beta, bool lower) {
  using T = value_of<K>;
  constexpr bool spreads = K.spreads(), sums = K.kind == 'a' || (K.kind == 't' && !spreads);
  constexpr bool splits = K.type == 'd' && K.kind == 't' && !K.row_major();  // its strips by itself
  constexpr int registers = sums && !splits ? column_registers(order_of(K, step::dense_whole_row)) : 4;
  const int64_t scaled = spreads ? k : m;
  const auto multiply = [&]<class X, class Y>(const X& x, const Y& y, bool = false) {
    const csr_product<K, Int, X, Y> p{a, x.shifted(K.base), y.shifted(K.base), alpha, beta, lower};
    if constexpr (K.kind == 't' && !spreads) p.dense_triangle(m);
    else {
      scale_rows(y, 0, scaled, beta);
      if constexpr (K.kind == 'd') K.unit() ? add_rows(p.y, p.x, K.base, m, alpha) : p.add_diagonal(m);
      else if constexpr (K.kind == 'g') p.spread_rows(0, m);
      else if constexpr (K.kind == 't') p.dense_triangle_transposed(m);
      else if constexpr (K.kind == 'a') p.dense_skew(m);
      else p.mirror_triangle(0, m);
    }
  };
  if constexpr (K.row_major())
    by_strips<T, registers, 4>(
        last,
        [&](auto width, int64_t j) {
          multiply(dense_view<const T, width, true>{b + j, ldb}, dense_view<T, width, true>{c + j, ldc});
        },
        first - 1);
  else {
    const auto rows = [&] {
      if (m <= 0) return operand_rows{0, scaled, 0};
      const int64_t ones = K.unit() ? m : 0, entries = int64_t(a.end[m - 1]) - a.begin[0];
      // Nobody tells how many columns a triangle has that sums whole rows.
      const int64_t b_rows = K.kind == 't' && !spreads ? std::max(columns_used(a, m, K.base).end, ones) : m;
      return operand_rows{b_rows, std::max(scaled, ones), entries};
    };
    by_copied_strips<K.kind == 'd' ? 0 : registers, 4>(first, last, b, ldb, c, ldc, rows, multiply);
  }
}
constexpr bool takes_rows(const kernel& k) { return k.kind == 'g' && !k.transposes() && k.row_major(); }
template<kernel K, class Int>
void csr_dense(int64_t first, int64_t last, int64_t m, [[maybe_unused]] int64_t n, int64_t k, value_of<K> alpha,
    const csr_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc,
    value_of<K> beta) {
  if constexpr (takes_rows(K)) csr_rows_times_dense<K>(first, last, n, alpha, a, b, ldb, c, ldc, beta);
  else if constexpr (K.kind == 'g' && !K.transposes())
    csr_times_columns<K>(first, last, m, alpha, a, b, ldb, c, ldc, beta);
  else csr_dense_columns<for_either_triangle(K), Int>(first, last, m, k, alpha, a, b, ldb, c, ldc, beta, K.fill != 'u');
}

}  // namespace qor::sparse
