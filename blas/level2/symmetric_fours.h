// Four columns of a symmetric or Hermitian matrix at once, for products with vectors: the square on the diagonal stands
// in registers, and one pass over the rows outside it serves all four. Storage is any of columns.h. How a block adds
// up, which decides the last bits, is written down in words.
#pragma once
#include "columns.h"
#include "numeric/caches.h"
#include "passes.h"

namespace qor::blas {

// Four sums that go abreast, one for each row or column of a block: a word lists the terms of each from left to right,
// a letter each. A blank adds nothing.
struct four_sums {
  char terms[4][10];
  constexpr int length() const { return position(0); }
  constexpr int position(char what) const {
    int at = 0;
    while (terms[0][at] != what) ++at;
    return at;
  }
};

// How a block of four columns adds up. Of a row, y is the old value, d the term on the diagonal, a digit that of
// another column of the block, s the finished sum of the row that mirrors it. Of that sum, a digit is the term of
// another row of the block, s what the rows outside add to `starts`, z zero. Where columns go by pairs, two terms may
// be added up first: p those of the other pair, m that on the diagonal and that of the pair's first column.
struct block_rule {
  four_sums rows, starts, sums;
  sum_order order;  // of the rows outside
  enum { fill_registers, any, pairs, one } outside;  // how many there are, or who takes them
  // Whether a row adds up its terms before they join y: never, always, or only where it fills no register.
  enum { y_first, terms_first, last_terms_first } joins = y_first;
  int turn[4] = {0, 1, 2, 3};  // of the columns in the rows outside
};

// A contiguous y whose rows go one by one until it stands on 16 bytes: there the rounds of a pass begin. So the sums
// depend on its address, which the core allows by its reproducibility setting.
template<class T> struct met_on_alignment : contiguous<T> {};

template<triangle Stored, manner M, class T, class Columns, class X, class Y>
struct symmetric_fours {  // M says where A stands
  static constexpr bool upper = Stored == triangle::upper, unit_stride = std::is_same_v<X, contiguous<const T>>;
  static constexpr bool leads = std::is_same_v<Y, met_on_alignment<T>>;
  Columns column;
  T alpha;
  X x;
  Y y;

  int64_t lead(int64_t first, int64_t end) const { return leads ? std::min(end - first, lead_of(&y[first])) : 0; }

  // Four values, one for each column or row of a block, stand in as many registers as they fill.
  static constexpr int L = lanes_per_register<T>, registers = 4 / L;
  using V = register_of<T>;

  // The lanes of v that `Lanes` names by its bits, the others as in `other`.
  template<unsigned Lanes> static V chosen(const V& v, const V& other) {
    constexpr int numbers = 16 / sizeof(real_of<T>), each = numbers / L;
    constexpr auto from = [](int i) { return Lanes >> i / each & 1 ? i : i + numbers; };
    if constexpr (numbers == 4) return __builtin_shufflevector(v, other, from(0), from(1), from(2), from(3));
    else return __builtin_shufflevector(v, other, from(0), from(1));
  }
  // Lane N alone, in the first lane.
  template<int N> static V alone(const V& v) {
    if constexpr (L == 4) return _mm_insert_ps(v, v, N << 6 | 0b1110);
    else if constexpr (L == 2) return N == 0 ? (V)_mm_move_epi64((__m128i)v) : (V)_mm_srli_si128((__m128i)v, 8);
    else return v;
  }
  // Lane N of v(0), v(1), .. in those lanes of `other` that `Lanes` names.
  template<int N, unsigned Lanes, class Registers> static QOR_INLINE V across(const Registers& v, V other) {
    if constexpr (L == 1) return v(0);
    else if constexpr (L == 2) {
      const V both =
          N == 0 ? (V)_mm_unpacklo_pd((f64x2)v(0), (f64x2)v(1)) : (V)_mm_unpackhi_pd((f64x2)v(0), (f64x2)v(1));
      return chosen<Lanes>(both, other);
    } else {
      repeat<L>([&](auto q) QOR_INLINE {
        if constexpr (Lanes >> q & 1) other = _mm_insert_ps(other, v(q), N << 6 | decltype(q)::value << 4);
      });
      return other;
    }
  }
  static QOR_INLINE void join_four(const V (&by_lanes)[4], V (&sum)[registers]) {
    repeat<registers>([&](auto i) QOR_INLINE { sum[i] = joined_each<T>(by_lanes + i * L); });
  }

  // Register I of four sums takes their terms First .. End-1. term<letter, I, lanes>(others) puts what the letter
  // stands for into these lanes of `others`.
  template<four_sums S, int I, int First, int End, class Term>
  static QOR_INLINE void add_terms(V& total, const Term& term) {
    repeat<End - First>([&](auto step) QOR_INLINE {
      constexpr int at = First + step;
      constexpr auto lanes_of = [](char what) {
        unsigned lanes = 0;
        for (int q = 0; q < L; ++q) lanes |= (S.terms[I * L + q][at] == what) << q;
        return lanes;
      };
      constexpr unsigned all = (1 << L) - 1;
      V next = (V)broadcast(real_of<T>(-0.));  // changes no sum
      repeat<L>([&](auto q) QOR_INLINE {
        constexpr char what = S.terms[I * L + q][at];
        constexpr unsigned lanes = lanes_of(what);
        if constexpr (what != ' ' && lanes % (1 << q) == 0) next = term.template operator()<what, I, lanes>(next);
      });
      if constexpr (at == 0) total = next;
      else if constexpr (lanes_of(' ') != all) total = total + next;
    });
  }

  // Four columns: the rows beside their square on the diagonal, and the square by registers. What these hold of the
  // other triangle is never chosen.
  template<block_rule B> QOR_INLINE void four(int64_t j) const {
    const int64_t first = upper ? 0 : j + 4, end = upper ? j : column.end(j);
    const T* at[4] = {column(j)};
    for (int c = 1; c < 4; ++c) at[c] = at[c - 1] + column.to_next(j + c - 1);
    if constexpr (M.from_memory)  // the next block begins with its square
      for (int c = 4; c < 8; ++c) __builtin_prefetch(column(j + c) + j + 4);
    column_register<T> a[4][registers];
    V products[4][registers], own_t[registers], rows[registers], sum[registers], joined[registers];
    T t[4];
    repeat<registers>([&](auto i) QOR_INLINE {
      const V own_x = load_rows<L>(x, j + i * L);
      const row_factor<T, is_complex<T>> by_x(own_x);
      own_t[i] = factor<T>(alpha) * own_x;
      repeat<4>(
          [&](auto c) QOR_INLINE { a[c][i] = load_column<L>(at[c], j + i * L), products[c][i] = by_x * a[c][i]; });
      repeat<L>([&](auto q) QOR_INLINE { t[i * L + q] = lane<T, L>(own_t[i], q); });
    });
    const auto of_row = [&]<char What, int I, unsigned Lanes>(const V& others) QOR_INLINE {
      const auto of_column = [&](int c) QOR_INLINE { return column_factor<T>(t[c]) * a[c][I]; };
      V term;
      if constexpr (What == 'y') term = load_rows<L>(y, j + I * L);
      else if constexpr (What == 's') term = factor<T>(alpha) * sum[I];
      else if constexpr (What == 'd' || What == 'm') {
        V diagonal;
        if constexpr (is_wide<T>) diagonal = a[I][I].re;
        else {
          diagonal = a[I * L][I];
          repeat<L>([&](auto q) QOR_INLINE { diagonal = chosen<1 << q>(a[I * L + q][I], diagonal); });
          if constexpr (is_complex<T>) diagonal = real_twice(diagonal);
        }
        term = diagonal * own_t[I];
        if constexpr (What == 'm')
          term = term + (L == 4 ? chosen<0b1100>(of_column(2), of_column(0)) : of_column(I * L));
      } else if constexpr (What == 'p') term = upper ? of_column(2) + of_column(3) : of_column(0) + of_column(1);
      else term = of_column(What - '0');
      return chosen<Lanes>(term, others);
    };
    const auto of_sum = [&]<char What, int I, unsigned Lanes>(const V& others) QOR_INLINE {
      if constexpr (What == 's') return chosen<Lanes>(joined[I], others);
      else if constexpr (What == 'z') return chosen<Lanes>(V{}, others);
      else {
        constexpr int row = What - '0';
        return across<row % L, Lanes>([&](int q) QOR_INLINE { return products[I * L + q][row / L]; }, others);
      }
    };
    constexpr int rows_wait = B.rows.position('s'), sums_wait = B.sums.position('s');
    repeat<registers>([&](auto i) QOR_INLINE {
      add_terms<B.rows, i, 0, rows_wait>(rows[i], of_row);
      add_terms<B.starts, i, 0, B.starts.length()>(joined[i], of_sum);
      add_terms<B.sums, i, 0, sums_wait>(sum[i], of_sum);
    });
    const T* const outside[4] = {at[0] + first, at[1] + first, at[2] + first, at[3] + first};
    if constexpr (B.outside == B.pairs) outside_in_pairs<B>(first, end, outside, t, products, joined);
    else if (first < end) {
      if constexpr (B.outside == B.one) last_rows<B, 1>(first, 0, outside, t, joined);
      else if constexpr (leads) outside_by_turned_lanes<B>(first, end, outside, t, joined);
      else outside_in_fours<B>(first, end, outside, t, joined);
    }
    repeat<registers>([&](auto i) QOR_INLINE {
      add_terms<B.sums, i, sums_wait, B.sums.length()>(sum[i], of_sum);
      add_terms<B.rows, i, rows_wait, B.rows.length()>(rows[i], of_row);
      store_rows<L>(y, j + i * L, rows[i]);
    });
  }

  // Whole registers of rows in four columns, and their sums by lanes. A column gives two products. For
  // the second one it is copied from register to register, but a copy holds the arithmetic up: two
  // columns are loaded again instead, up to 8 % faster. Only where most loads of single values cross a
  // cache line, in packed triangles, that takes longer.
  template<block_rule B>
  QOR_INLINE void whole_rows(int64_t first, int64_t rows, const T* const (&a)[4], const T (&t)[4], V (&sums)[4]) const {
    constexpr bool in_parts = comes_in_parts<T, M.aligned>,
                   again = !is_complex<T> && (L == 2 || std::is_same_v<Columns, full_columns<const T>>);
    using factor = column_factor<T, in_parts>;
    const factor by_t[4] = {factor(t[0]), factor(t[1]), factor(t[2]), factor(t[3])};
    const T* const columns[4] = {
        a[0], a[1], a[2], a[3]};  // copies that no store to y can change: they stay in registers
    V lanes[4] = {sums[0], sums[1], sums[2], sums[3]};
    const X own_x = from(x, first);
    const auto own_y = from(y, first);
    prefetcher<T, 4> ahead;
    if (M.from_memory) ahead = {0, rows, a[1] - a[0]};
    for (int64_t k = 0; k < rows; k += L) {
      if constexpr (M.from_memory)
        if (k % per_cache_line<T> == 0)
          for (const T* column : columns) __builtin_prefetch(column + ahead.of(k));
      const row_factor<T, is_complex<T>, in_parts> by_x(load_rows<L>(own_x, k));
      const V old = load_rows<L>(own_y, k);
      V row = old;
      repeat<4>([&](auto turn) QOR_INLINE {
        constexpr int c = B.turn[turn];
        auto own = load_column<L, M.aligned>(columns[c], k);
        keep_in_register(own);
        if constexpr (again && turn < 2) lanes[c] = lanes[c] + by_x * load_again<V>(columns[c] + k);
        else lanes[c] = lanes[c] + by_x * own;
        row = B.joins == B.terms_first && turn == 0 ? by_t[c] * own : row + by_t[c] * own;
      });
      store_rows<L>(own_y, k, B.joins == B.terms_first ? row + old : row);
    }
    for (int c = 0; c < 4; ++c) sums[c] = lanes[c];
  }
  // Long columns keep the registers to themselves.
  template<block_rule B>
  __attribute__((noinline)) void long_rows(
      int64_t first, int64_t rows, const T* const (&a)[4], const T (&t)[4], V (&sums)[4]) const {
    whole_rows<B>(first, rows, a, t, sums);
  }
  template<block_rule B>
  QOR_INLINE void rows_outside(
      int64_t first, int64_t rows, const T* const (&a)[4], const T (&t)[4], V (&sums)[4]) const {
    if constexpr (M.from_memory) long_rows<B>(first, rows, a, t, sums);
    else whole_rows<B>(first, rows, a, t, sums);
  }

  // A few rows, or a register of them, from row r on, k rows below the first one of a: they go to y, and what their
  // sums take stands in `products`, zeros behind it.
  template<block_rule B, int Rows>
  QOR_INLINE void few_rows(int64_t r, int64_t k, const T* const (&a)[4], const T (&t)[4], V (&products)[4]) const {
    const auto rows_of = [](const T* v) QOR_INLINE { return Rows == 1 ? load_one(v) : load_up_to(v, Rows); };
    const row_factor<T, is_complex<T>> by_x(rows_of(&x[r]));
    V old, terms[4];
    if constexpr (Rows == L) old = load_rows<L>(y, r);
    else {  // these rows may just have been stored one by one
      old = load_one(&y[r]);
      repeat<Rows - 1>([&](auto q) QOR_INLINE { set_lane<T, L>(old, q + 1, y[r + q + 1]); });
    }
    for (int c = 0; c < 4; ++c) {
      const V own = rows_of(a[c] + k);
      terms[c] = factor<T>(t[c]) * own, products[c] = by_x * own;
    }
    const V rows = B.outside >= B.pairs            ? ((terms[0] + terms[1]) + old) + (terms[2] + terms[3])
                   : B.joins == B.last_terms_first ? (((terms[0] + terms[1]) + terms[2]) + terms[3]) + old
                                                   : (((old + terms[0]) + terms[1]) + terms[2]) + terms[3];
    if constexpr (Rows == L) return store_rows<L>(y, r, rows);
    if constexpr (Rows > 1) store(&y[r], ((f64x2)rows)[0]);
    if constexpr (Rows != 2) store_one(&y[r + Rows - 1], Rows == 1 ? rows : upper_half(rows));
  }

  // Rows that fill no register join the sums one by one.
  template<block_rule B, int Rows>
  QOR_INLINE void last_rows(int64_t r, int64_t k, const T* const (&a)[4], const T (&t)[4], V (&s)[registers]) const {
    V products[4];
    few_rows<B, Rows>(r, k, a, t, products);
    repeat<Rows>([&](auto row) QOR_INLINE {
      repeat<registers>([&](auto i) QOR_INLINE {
        s[i] = s[i] + across<row, (1 << L) - 1>([&](int q) QOR_INLINE { return products[i * L + q]; }, V{});
      });
    });
  }

  // Rows first .. end-1 of four columns, their sums running on from s.
  template<block_rule B>
  QOR_INLINE void outside_in_fours(
      int64_t first, int64_t end, const T* const (&a)[4], const T (&t)[4], V (&s)[registers]) const {
    if constexpr (B.order.lanes < L) {  // strided vectors, row by row
      T sums[4];
      repeat<4>([&](auto c) QOR_INLINE { sums[c] = lane<T, L>(s[c / L], c % L); });
      update_and_sum<manner{.conjugate = is_complex<T>, .terms_first = B.joins == B.terms_first}, B.order>(
          end - first, a, t, from(y, first), from(x, first), sums);
      repeat<4>([&](auto c) QOR_INLINE { set_lane<T, L>(s[c / L], c % L, sums[c]); });
      return;
    }
    const int64_t whole = B.outside == B.fill_registers ? end : first + (end - first) / L * L;
    if (first < whole) {
      V lanes[4];
      repeat<4>([&](auto c) QOR_INLINE { lanes[c] = alone<c % L>(s[c / L]); });
      rows_outside<B>(first, whole - first, a, t, lanes);
      join_four(lanes, s);
    }
    if constexpr (B.outside == B.any)
      with_constant<L - 1>(
          end - whole, [&](auto left) QOR_INLINE { last_rows<B, left>(whole, whole - first, a, t, s); });
  }

  // The same with sums whose rounds begin where y stands on 16 bytes; the rows before go one by one. y has just been
  // stored by the registers that begin with the first row, and would wait for others. So these hold the rows here too:
  // the lanes of a sum stand turned by the lead, which makes no difference once they are joined.
  template<block_rule B>
  QOR_INLINE void outside_by_turned_lanes(
      int64_t first, int64_t end, const T* const (&a)[4], const T (&t)[4], V (&s)[registers]) const {
    static_assert(L == 4 && B.order.registers == 1);
    const int64_t rows = end - first, before = lead(first, end);
    int64_t k = 0;
    V products[4];
    const auto one_by_one = [&](int64_t from, int64_t to) QOR_INLINE {
      V row[4] = {products[0], products[1], products[2], products[3]};
      transpose_square<4>(row);
      repeat<4>([&](auto q) QOR_INLINE {
        if (from <= q && q < to) s[0] = s[0] + row[q];
      });
    };
    if (rows - before >= L) {
      using numbers = int32_t __attribute__((vector_size(16)));
      const numbers number = {0, 1, 2, 3}, its_first = numbers{} + int32_t(before);
      const auto only = [](const numbers& which, const V& v) { return V(which & numbers(v)); };
      const numbers inside = number >= its_first;
      few_rows<B, L>(first, 0, a, t, products);
      one_by_one(0, before);
      V lanes[4];
      repeat<4>([&](auto c) QOR_INLINE {
        lanes[c] = only(number == its_first, broadcast(lane<T, L>(s[0], c))) + only(inside, products[c]);
      });
      k = (rows - before) / L * L;
      const T* const next[4] = {a[0] + L, a[1] + L, a[2] + L, a[3] + L};
      if (k > L) rows_outside<B>(first + L, k - L, next, t, lanes);
      const auto last_round = [&](auto count) QOR_INLINE {
        few_rows<B, count>(first + k, k, a, t, products);
        repeat<4>([&](auto c) QOR_INLINE { lanes[c] = lanes[c] + only(~inside, products[c]); });
        join_four(lanes, s);
        one_by_one(before, count);
        k += count;
      };
      if (B.outside == B.fill_registers || rows - k >= L) last_round(constant<L>);
      else with_constant<L - 1>(rows - k, last_round);
    }
    for (; k + L <= rows; k += L) few_rows<B, L>(first + k, k, a, t, products), one_by_one(0, L);
    if constexpr (B.outside == B.any)
      with_constant<L - 1>(rows - k, [&](auto left) QOR_INLINE { last_rows<B, left>(first + k, k, a, t, s); });
  }

  // Columns a, b, c, d of a packed real triangle: two pairs that share the pass over the rows beside both. On the rows
  // of the other pair one of them goes alone: (c, d) above the diagonal, (a, b) below it.
  template<block_rule B>
  QOR_INLINE void outside_in_pairs(int64_t first, int64_t end, const T* const (&a)[4], const T (&t)[4],
      const V (&own)[4][registers], V (&s)[registers]) const {
    constexpr int last = registers - 1;
    const V starts[2] = {s[0], s[last]}, zeros{};
    V lanes[4] = {zeros, upper ? alone<1>(starts[0]) : zeros, upper ? zeros : alone<2 % L>(starts[1]),
        upper ? alone<1>(starts[1]) : zeros};
    if constexpr (upper) {
      if (first < end) rows_outside<B>(first, end, a, t, lanes);
      lanes[2] = lanes[2] + own[2][0], lanes[3] = lanes[3] + own[3][0];
      join_four(lanes, s);
      if (first == end) s[0] = starts[0];
    } else if constexpr (L == 2) {
      const int64_t whole = (end - first) / 2 * 2;
      lanes[0] = alone<0>(starts[0]) + own[0][1], lanes[1] = zeros + own[1][1];
      if (whole > 0) rows_outside<B>(first, whole, a, t, lanes);
      join_four(lanes, s);
      if (whole == 0) s[1] = starts[1];
      if (first + whole < end) last_rows<B, 1>(end - 1, end - 1 - first, a, t, s);
    } else {
      // The first pair's registers begin with row c: here its sums stand two lanes further on, and join the same.
      const int64_t left = end - first, whole = (left - 2) & -4;
      lanes[0] = (V)_mm_insert_ps(starts[0], starts[0], 0b00101011) + chosen<0b1100>(own[0][0], zeros),
      lanes[1] = chosen<0b1100>(own[1][0], zeros);
      if (whole > 0) rows_outside<B>(first, whole, a, t, lanes);
      // Of the next rows, four or two, one pair takes the last two one by one, the other none.
      const auto next_rows = [&]<int Rows>() QOR_INLINE {
        T* const own_y = &y[first + whole];
        const V x_rows = load_up_to(&x[first + whole], Rows), old = load_up_to(own_y, Rows);
        V terms[4], products[4];
        repeat<4>([&](auto c) QOR_INLINE {
          const V column_rows = load_up_to(a[c] + whole, Rows);
          terms[c] = factor<T>(t[c]) * column_rows, products[c] = column_rows * x_rows;
          lanes[c] = lanes[c] + (Rows == 4 && c < 2       ? chosen<0b0011>(products[c], zeros)
                                    : Rows == 2 && c >= 2 ? zeros
                                                          : products[c]);
        });
        const V in_turn = (old + terms[1]) + terms[0];
        if constexpr (Rows == 4)
          store(own_y, (chosen<0b0011>(in_turn, old + (terms[1] + terms[0])) + terms[3]) + terms[2]);
        else store(own_y, ((f64x2)(in_turn + (terms[3] + terms[2])))[0]);
        join_four(lanes, s);
        if (left < 4) s[0] = chosen<0b0011>(s[0], starts[0]);
        constexpr int lane = Rows == 4 ? 2 : 0;
        constexpr unsigned pair = Rows == 4 ? 0b0011 : 0b1100;
        const auto product = [&](int c) QOR_INLINE { return products[c]; };
        s[0] = s[0] + across<lane, pair>(product, broadcast(T(-0.)));
        s[0] = s[0] + across<lane + 1, pair>(product, broadcast(T(-0.)));
      };
      if (left & 2) next_rows.template operator()<2>();
      else next_rows.template operator()<4>();
      if (left & 1) last_rows<B, 1>(end - 1, left - 1, a, t, s);
    }
  }

  static constexpr four_sums below{"123", " 23", "  3", "  z"}, as_they_are{"s", "s", "s", "s"};
  static constexpr sum_order in_full = unit_stride || is_complex<T> ? of_four<T> : running;

  template<bool Aligned>
  static constexpr block_rule full{
      upper ? four_sums{"yd123s", "yd 23s", "yd  3s", "yd   s"} : four_sums{"yd   s", "yd0  s", "yd01 s", "yd012s"},
      upper ? four_sums{"z  ", "0  ", "01 ", "012"} : below, as_they_are, in_full,
      in_full.lanes == 1 || Aligned ? block_rule::fill_registers : block_rule::any};

  static constexpr block_rule packed_hermitian = []() -> block_rule {
    using rule = block_rule;
    constexpr four_sums none{"z", "z", "z", "z"},
        sums = unit_stride ? four_sums{"   s", "0  s", "10 s", "120s"} : four_sums{"  s ", "  s0", "1 s0", "12s0"};
    if (upper && is_wide<T>) {
      if (unit_stride)
        return {{"y123sd", "yd23s ", "yd 3s ", "yd  s "}, none, sums, running, rule::fill_registers, rule::terms_first};
      return {{"y   sd123", "yd23s    ", "yd 3s    ", "yd  s    "}, none, sums, running, rule::fill_registers,
          rule::terms_first};
    } else if (upper) {
      if (unit_stride) return {{"y123ds", "yd23 s", "yd 3 s", "yd   s"}, none, sums, of_four<T>, rule::fill_registers};
      return {{"yd  s123", "yd23s   ", "yd 3s   ", "yd  s   "}, none, sums, running, rule::fill_registers,
          rule::terms_first};
    } else if (is_wide<T>)
      return {{"yd   s", "yd0  s", "y10d s", "y102ds"}, below, as_they_are, running, rule::fill_registers,
          rule::y_first, {1, 0, 2, 3}};
    if (unit_stride)
      return {
          {"yd   s", "0dy  s", "01dy s", "012dys"}, below, as_they_are, of_four<T>, rule::any, rule::last_terms_first};
    return {{"yd   s", "y0d  s", "y01d s", "y012ds"}, below, as_they_are, running, rule::fill_registers};
  }();

  // Below the diagonal a last block has no register of rows beside it.
  template<bool Last>
  static constexpr block_rule packed_real = []() -> block_rule {
    constexpr four_sums pairs{"z", "0", "z", "2"};
    if (upper && L == 4)
      return {{"yd1sp", "yd sp", "yd3s ", "yd s "}, pairs, {"s  ", "s  ", "s01", "s01"}, of_four<T>,
          block_rule::fill_registers};
    if (upper) return {{"yd1s23", "yd s23", "yd3s  ", "yd s  "}, pairs, as_they_are, of_four<T>, block_rule::pairs};
    if (Last)
      return {{"y ds", "y ms", "ypds", "ypms"}, {"123", "z23", "  3", "  z"}, as_they_are, of_four<T>, block_rule::one};
    return {{"y  ds", "y  ms", "y10ds", "y10ms"}, {"1", "z", "3", "z"}, as_they_are, of_four<T>, block_rule::pairs,
        block_rule::y_first, {1, 0, 3, 2}};
  }();

  // The blocks from column j on; what follows them is returned. Above those of an upper triangle stand whole registers
  // if the first one is aligned.
  template<bool Aligned = upper> QOR_INLINE int64_t blocks_of_full(int64_t j, int64_t end) const {
    for (; j + 4 <= end; j += 4) four<full<Aligned>>(j);
    return j;
  }
  QOR_INLINE int64_t blocks_of_packed(int64_t n) const {
    int64_t j = 0;
    if constexpr (is_complex<T>)
      for (; j + 4 <= n; j += 4) four<packed_hermitian>(j);
    else {
      constexpr bool last_apart = !upper && L == 4;
      for (; j + (last_apart ? 6 : 4) <= n; j += 4) four<packed_real<false>>(j);
      if (last_apart && j + 4 <= n) four<packed_real<last_apart>>(j), j += 4;
    }
    return j;
  }
};

}  // namespace qor::blas
