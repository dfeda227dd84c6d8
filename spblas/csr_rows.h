// Rows of a CSR matrix that all count as they are: each sums over its entries, or spreads into rows that its columns
// name. The vector kernels and each block of dense columns run the same code.
#pragma once
#include <cassert>
#include <optional>

#include "copied_columns.h"
#include "numeric/caches.h"
#include "summation_order.h"

namespace qor::sparse {

template<kernel K, class Int, class X, class Y> struct csr_rows {
  using T = value_of<K>;
  using E = typename X::value;
  using row = typename csr_matrix<T, Int>::row;
  static constexpr bool one_column = std::is_same_v<E, T>;

  csr_matrix<T, Int> a;
  X x;                                        // both count rows from the index base
  Y y;
  T alpha, beta;
  bool lower = K.triangle != triangle::upper;                 // which triangle counts

  // Loops that are told the first row's number serve both index bases.
  auto for_any_base() const { return csr_rows<sparse::for_any_base(K), Int, X, Y>{a, x, y, alpha, beta, lower}; }

  // The value of an entry in its own row, and in the row it is mirrored to.
  static T own(T v) { return conj_if<K.conjugated>(v); }
  static T mirrored(T v) { return conj_if<K.conjugates_mirrored()>(v); }
  // Reads of x keep processors from predicting which lines of A come next: they are asked for row by row, as far ahead
  // as memory takes to answer.
  static constexpr int line = per_cache_line<T>, ahead = 4096 / sizeof(T);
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
    return first < last &&
           (int64_t(a.end[last - 1]) - a.begin[first]) * int64_t(sizeof(T) + sizeof(Int)) > beyond_all_caches;
  }
  // The terms of a row.
  template<sum_order O> struct products {
    const row& a;
    const X& x;
    int64_t terms_to_alignment() const { return lead_of(a.values); }
    E one(int64_t k) const {
      if constexpr (one_column) return own(a.values[k]) * x(a.columns[k]);
      else return entry_factor<K.conjugated>(a.values + k) * x(a.columns[k]);
    }
    static register_of<T> multiplied(register_of<T> v, register_of<T> w) {
      if constexpr (K.conjugated) v = conj_parts(v);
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
      using elements = csr_rows<K, Int, dense_view<const T, 1, false>, dense_view<T, 1, false>>;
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
  static __attribute__((noinline)) int64_t sum_irregular_rows(const csr_rows p, int64_t r, int64_t last, auto order) {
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
  static __attribute__((noinline)) void sum_rows_apart(const csr_rows p, int64_t first, int64_t last, auto order) {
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
    // Strips may be wider than that if the partial sums of short rows are joined
    // in turn: that's the same as one by one.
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
        using strip = csr_rows<K, Int, B, Y>;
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
        else return entry_times_row<T, entry_use{K.conjugated}>(by, entries.values + k, x.place(entries.columns[k]));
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

  // Adds the entries of a row, times multiple(k), to the rows that their columns
  // name. Real products are formed two at a time.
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

  bool takes_irregular_road(int64_t first, int64_t last) const {
    if constexpr (is_complex<T>) return false;
    else return a.unpredictable(first, last);
  }
};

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
      const csr_rows<K, Int, X, Y> p{a, X{b + j, ldb}.shifted(K.base), Y{c + j, ldc}.shifted(K.base), alpha, beta};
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
            csr_rows<K, Int, X, Y>{a.from(r), x.shifted(K.base), Y{c + j * ldc + r, ldc}, alpha, beta}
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
          csr_rows<K, Int, X, Y>::template sum_rows_apart<false>(
              {a, X{b + q * ldb, ldb}.shifted(K.base), Y{c + q * ldc, ldc}.shifted(K.base), alpha, beta}, r, m, order);
        }
      },
      first - 1);
}

}  // namespace qor::sparse
