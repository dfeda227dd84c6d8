// y := alpha A x + beta y for symmetric and Hermitian matrices by one triangle, full, packed or banded. One pass over
// a stored column serves twice: it updates y, and it sums the row that mirrors it.
#include <string_view>

#include "columns.h"
#include "passes.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {

// A diagonal counts with its real part alone where A is Hermitian.
template<class T> inline T on_diagonal(T a, T t) {
  if constexpr (is_complex<T>) return a.re * t;
  else return a * t;
}
template<class T> constexpr manner mirrored{.conjugate = is_complex<T>};
constexpr sum_order by_twos{1, 2, 2};                   // every other row; a last odd one is added at the end

// Four sums that go abreast, one for each row or column of a block: a word lists the terms of each from left to right, a
// letter each. A blank adds nothing.
struct four_sums {
  char terms[4][10];
  constexpr int length() const { return std::string_view(terms[0]).size(); }
  constexpr int position(char what) const { return std::string_view(terms[0]).find(what); }
};

// How a block of four columns adds up. Of a row, y is the old value, d the term on the diagonal, a digit that of another column
// of the block, s the finished sum of the row that mirrors it. Of that sum, a digit is the term of another row of the block,
// s what the rows outside add to `starts`, z zero. Where columns go by pairs, two terms may be added up first: p those of the
// other pair, m that on the diagonal and that of the pair's first column.
struct block_rule {
  four_sums rows, starts, sums;
  sum_order order;                                      // of the rows outside
  enum { fill_registers, any, pairs, one } outside;     // how many there are, or who takes them
  bool terms_first = false, last_terms_first = false;   // a row adds up its terms before they join y; one that fills no register does
  int turn[4] = {0, 1, 2, 3};                           // of the columns in the rows outside
};

template<triangle Stored, bool Far, class T, class Columns, class X, class Y> struct symmetric {     // Far: A comes from memory
  static constexpr bool upper = Stored == triangle::upper;
  Columns column;
  T alpha;
  X x;
  Y y;
  static constexpr bool unit_stride = std::is_same_v<X, contiguous<const T>>;
  static constexpr sum_order in_block = unit_stride || is_complex<T> ? of_four<T> : running;
  static constexpr sum_order lone = unit_stride ? leading<T> : is_complex<T> ? running : by_twos;

  static T mirror(T a, T v) { return conj(a) * v; }

  // Rows first .. end-1 of K columns, their mirrored sums running on from s.
  template<sum_order O, manner M = mirrored<T>, int K, class Sum>
  void pass(int64_t first, int64_t end, const int64_t (&j)[K], const T (&t)[K], Sum (&s)[K]) const {
    if (end <= first) return;
    const T* a[K];
    for (int c = 0; c < K; ++c) a[c] = column(j[c]) + first;
    constexpr manner how = [] { manner m = M; m.far = Far; return m; }();
    update_and_sum<how, O>(end - first, a, t, from(y, first), from(x, first), s);
  }

  // Four values, one for each column or row of a block, stand in as many registers as they fill.
  static constexpr int L = lanes_per_register<T>, registers = 4 / L;
  using V = register_of<T>;

  // The lanes of v that `Lanes` names by its bits, the others as in `other`.
  template<unsigned Lanes> static V chosen(const V& v, const V& other) {
    constexpr int numbers = 16 / sizeof(real_of<T>), each = numbers / L;
    [[maybe_unused]] std::conditional_t<numbers == 4, int, int64_t> __attribute__((vector_size(16))) from;
    for (int i = 0; i < numbers; ++i) from[i] = Lanes >> i / each & 1 ? i : i + numbers;
    return __builtin_shuffle(v, other, from);
  }
  static V in_every_lane(T v) {
    V all;
    for (int q = 0; q < L; ++q) set_lane<T, L>(all, q, v);
    return all;
  }
  // Lane N alone, in the first lane.
  template<int N> static V alone(const V& v) {
    if constexpr (L == 4) return _mm_insert_ps(v, v, N << 6 | 0b1110);
    else if constexpr (L == 2) return N == 0 ? (V)_mm_move_epi64((__m128i)v) : (V)_mm_srli_si128((__m128i)v, 8);
    else return v;
  }
  // Lane N of v(0), v(1), .. in those lanes of `other` that `Lanes` names.
  template<int N, unsigned Lanes, class Registers> static __attribute__((always_inline)) V across(const Registers& v, V other) {
    if constexpr (L == 1) return v(0);
    else if constexpr (L == 2) {
      const V both = N == 0 ? (V)_mm_unpacklo_pd((f64x2)v(0), (f64x2)v(1)) : (V)_mm_unpackhi_pd((f64x2)v(0), (f64x2)v(1));
      return chosen<Lanes>(both, other);
    } else {
      detail::repeat<L>([&](auto q) __attribute__((always_inline)) {
        if constexpr (Lanes >> q & 1) other = _mm_insert_ps(other, v(q), N << 6 | q << 4);
      });
      return other;
    }
  }
  // Four sums by lanes, each joined as join::halves does.
  static __attribute__((always_inline)) void join_four(const V (&by_lanes)[4], V (&sum)[registers]) {
    if constexpr (L == 4) {
      const auto halves = [](const V& a, const V& b) { return (V)_mm_movelh_ps(a, b) + (V)_mm_movehl_ps(b, a); };
      const V a = halves(by_lanes[0], by_lanes[1]), b = halves(by_lanes[2], by_lanes[3]);
      sum[0] = (V)_mm_shuffle_ps(a, b, 0x88) + (V)_mm_shuffle_ps(a, b, 0xdd);
    } else
      detail::repeat<registers>([&](auto i) __attribute__((always_inline)) {
        const auto own = [&](int q) __attribute__((always_inline)) { return by_lanes[i * L + q]; };
        sum[i] = L == 1 ? own(0) : across<0, 3>(own, V{}) + across<1, 3>(own, V{});
      });
  }

  // Register I of four sums takes their terms First .. End-1. term<letter, I, lanes>(others) puts what the letter stands for
  // into these lanes of `others`.
  template<four_sums S, int I, int First, int End, class Term> static __attribute__((always_inline)) void add_terms(V& total, const Term& term) {
    detail::repeat<End - First>([&](auto step) __attribute__((always_inline)) {
      constexpr int at = First + step;
      constexpr auto lanes_of = [](char what) {
        unsigned lanes = 0;
        for (int q = 0; q < L; ++q) lanes |= (S.terms[I * L + q][at] == what) << q;
        return lanes;
      };
      constexpr unsigned all = (1 << L) - 1;
      V next = (V)broadcast(real_of<T>(-0.));                 // changes no sum
      detail::repeat<L>([&](auto q) __attribute__((always_inline)) {
        constexpr char what = S.terms[I * L + q][at];
        constexpr unsigned lanes = lanes_of(what);
        if constexpr (what != ' ' && lanes % (1 << q) == 0) next = term.template operator()<what, I, lanes>(next);
      });
      if constexpr (at == 0) total = next;
      else if constexpr (lanes_of(' ') != all) total = total + next;
    });
  }

  // Four columns: the rows beside their square on the diagonal, and the square by registers. What these hold of the other
  // triangle is never chosen.
  template<block_rule B> __attribute__((always_inline)) void four(int64_t j) const {
    const int64_t first = upper ? 0 : j + 4, end = upper ? j : column.end(j);
    const T* at[4] = {column(j)};
    for (int c = 1; c < 4; ++c) at[c] = at[c - 1] + column.step(j + c - 1);
    V a[4][registers], products[4][registers], own_t[registers], rows[registers], sum[registers], joined[registers];
    T t[4];
    detail::repeat<registers>([&](auto i) __attribute__((always_inline)) {
      const V own_x = load_rows<L>(x, j + i * L);
      const detail::row_factor<T, is_complex<T>> by_x(own_x);
      own_t[i] = factor<T>(alpha) * own_x;
      detail::repeat<4>([&](auto c) __attribute__((always_inline)) {
        a[c][i] = load<V>(at[c] + j + i * L), products[c][i] = by_x * a[c][i];
      });
      detail::repeat<L>([&](auto q) __attribute__((always_inline)) { t[i * L + q] = lane<T, L>(own_t[i], q); });
    });
    const auto of_row = [&]<char What, int I, unsigned Lanes>(const V& others) __attribute__((always_inline)) {
      const auto of_column = [&](int c) __attribute__((always_inline)) { return factor<T>(t[c]) * a[c][I]; };
      V term;
      if constexpr (What == 'y') term = load_rows<L>(y, j + I * L);
      else if constexpr (What == 's') term = factor<T>(alpha) * sum[I];
      else if constexpr (What == 'd' || What == 'm') {
        V diagonal = a[I * L][I];
        detail::repeat<L>([&](auto q) __attribute__((always_inline)) { diagonal = chosen<1 << q>(a[I * L + q][I], diagonal); });
        if constexpr (is_complex<T>) diagonal = real_twice(diagonal);
        term = diagonal * own_t[I];
        if constexpr (What == 'm') term = term + (L == 4 ? chosen<0b1100>(of_column(2), of_column(0)) : of_column(I * L));
      } else if constexpr (What == 'p') term = upper ? of_column(2) + of_column(3) : of_column(0) + of_column(1);
      else term = of_column(What - '0');
      return chosen<Lanes>(term, others);
    };
    const auto of_sum = [&]<char What, int I, unsigned Lanes>(const V& others) __attribute__((always_inline)) {
      if constexpr (What == 's') return chosen<Lanes>(joined[I], others);
      else if constexpr (What == 'z') return chosen<Lanes>(V{}, others);
      else {
        constexpr int row = What - '0';
        return across<row % L, Lanes>([&](int q) __attribute__((always_inline)) { return products[I * L + q][row / L]; }, others);
      }
    };
    constexpr int rows_wait = B.rows.position('s'), sums_wait = B.sums.position('s');
    detail::repeat<registers>([&](auto i) __attribute__((always_inline)) {
      add_terms<B.rows, i, 0, rows_wait>(rows[i], of_row);
      add_terms<B.starts, i, 0, B.starts.length()>(joined[i], of_sum);
      add_terms<B.sums, i, 0, sums_wait>(sum[i], of_sum);
    });
    const T* const outside[4] = {at[0] + first, at[1] + first, at[2] + first, at[3] + first};
    if constexpr (B.outside == B.pairs) outside_in_pairs<B>(first, end, outside, t, own_t, products, joined);
    else if (first < end) {
      if constexpr (B.outside == B.one) single_row<B>(first, 0, outside, own_t, joined);
      else outside_in_fours<B>(first, end, outside, t, own_t, joined);
    }
    detail::repeat<registers>([&](auto i) __attribute__((always_inline)) {
      add_terms<B.sums, i, sums_wait, B.sums.length()>(sum[i], of_sum);
      add_terms<B.rows, i, rows_wait, B.rows.length()>(rows[i], of_row);
      store_rows<L>(y, j + i * L, rows[i]);
    });
  }

  // Whole registers of rows in four columns, and their sums by lanes. A column is loaded once for both of its products: two
  // loads would take longer than the arithmetic where many cross a cache line.
  template<block_rule B>
  __attribute__((always_inline)) void whole_rows(int64_t first, int64_t rows, const T* const (&a)[4], const T (&t)[4], V (&sums)[4]) const {
    constexpr int R = B.order.lanes;
    const factor<T> by_t[4] = {factor<T>(t[0]), factor<T>(t[1]), factor<T>(t[2]), factor<T>(t[3])};
    const T* const columns[4] = {a[0], a[1], a[2], a[3]};      // copies that no store to y can change: they stay in registers
    V lanes[4] = {sums[0], sums[1], sums[2], sums[3]};
    const X own_x = from(x, first);
    const Y own_y = from(y, first);
    asking_ahead<T, 4> ahead;
    if (Far) ahead = {0, rows, a[1] - a[0]};
    for (int64_t k = 0; k < rows; k += R) {
      if constexpr (Far)
        if (k % (64 / int(sizeof(T))) == 0) for (const T* column : columns) __builtin_prefetch(column + ahead.of(k));
      const detail::row_factor<T, is_complex<T>> by_x(load_rows<R>(own_x, k));
      const V old = load_rows<R>(own_y, k);
      V row = old;
      detail::repeat<4>([&](auto turn) __attribute__((always_inline)) {
        constexpr int c = B.turn[turn];
        V own = load_rows<R>(columns[c], k);
        detail::settle(own);
        lanes[c] = lanes[c] + by_x * own;
        row = B.terms_first && turn == 0 ? by_t[c] * own : row + by_t[c] * own;
      });
      store_rows<R>(own_y, k, B.terms_first ? row + old : row);
    }
    for (int c = 0; c < 4; ++c) sums[c] = lanes[c];
  }
  // Long columns keep the registers to themselves.
  template<block_rule B>
  __attribute__((noinline)) void long_rows(int64_t first, int64_t rows, const T* const (&a)[4], const T (&t)[4], V (&sums)[4]) const {
    whole_rows<B>(first, rows, a, t, sums);
  }
  template<block_rule B>
  __attribute__((always_inline)) void rows_outside(int64_t first, int64_t rows, const T* const (&a)[4], const T (&t)[4], V (&sums)[4]) const {
    if constexpr (Far) long_rows<B>(first, rows, a, t, sums);
    else whole_rows<B>(first, rows, a, t, sums);
  }

  // Row r, k rows below the first one of a, fills no register: its terms stand side by side.
  template<block_rule B>
  __attribute__((always_inline)) void single_row(int64_t r, int64_t k, const T* const (&a)[4], const V (&own_t)[registers], V (&s)[registers]) const {
    const detail::row_factor<T, is_complex<T>> by_x(in_every_lane(x[r]));
    const V old = load_one(&y[r]);
    V terms[4];
    detail::repeat<registers>([&](auto i) __attribute__((always_inline)) {
      V own;
      detail::repeat<L>([&](auto q) __attribute__((always_inline)) { set_lane<T, L>(own, q, a[i * L + q][k]); });
      s[i] = s[i] + by_x * own;
      terms[i * L] = multiply<T>(own_t[i], own);
      detail::repeat<L - 1>([&](auto q) __attribute__((always_inline)) { terms[i * L + q + 1] = detail::next_lane<T>(terms[i * L + q]); });
    });
    store_one(&y[r], B.outside >= B.pairs ? ((terms[0] + terms[1]) + old) + (terms[2] + terms[3])
                     : B.last_terms_first ? (((terms[0] + terms[1]) + terms[2]) + terms[3]) + old
                                          : (((old + terms[0]) + terms[1]) + terms[2]) + terms[3]);
  }

  // Rows first .. end-1 of four columns, their sums running on from s.
  template<block_rule B>
  __attribute__((always_inline)) void outside_in_fours(int64_t first, int64_t end, const T* const (&a)[4], const T (&t)[4], const V (&own_t)[registers],
                                                       V (&s)[registers]) const {
    const int64_t whole = B.outside == B.fill_registers ? end : first + (end - first) / L * L;
    if (first < whole) {
      V lanes[4];
      detail::repeat<4>([&](auto c) __attribute__((always_inline)) { lanes[c] = alone<c % L>(s[c / L]); });
      rows_outside<B>(first, whole - first, a, t, lanes);
      if constexpr (B.order.lanes == L) join_four(lanes, s);
      else
        detail::repeat<registers>([&](auto i) __attribute__((always_inline)) {
          s[i] = across<0, (1 << L) - 1>([&](int q) __attribute__((always_inline)) { return lanes[i * L + q]; }, V{});
        });
    }
    if constexpr (B.outside == B.any)
      for (int64_t r = whole; r < end; ++r) {
        single_row<B>(r, r - first, a, own_t, s);
        if (L == 2) break;                             // it was the only one, and no loop takes registers from the one above
      }
  }

  // Columns a, b, c, d of a packed real triangle: two pairs that share the pass over the rows beside both. On the rows of the
  // other pair one of them goes alone: (c, d) above the diagonal, (a, b) below it.
  template<block_rule B>
  __attribute__((always_inline)) void outside_in_pairs(int64_t first, int64_t end, const T* const (&a)[4], const T (&t)[4], const V (&own_t)[registers],
                                                       const V (&own)[4][registers], V (&s)[registers]) const {
    constexpr int last = registers - 1;
    const V starts[2] = {s[0], s[last]}, zeros{};
    V lanes[4] = {zeros, upper ? alone<1>(starts[0]) : zeros, upper ? zeros : alone<2 % L>(starts[1]), upper ? alone<1>(starts[1]) : zeros};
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
      if (first + whole < end) single_row<B>(end - 1, end - 1 - first, a, own_t, s);
    } else {
      // The first pair's registers begin with row c: here its sums stand two lanes further on, and join the same.
      const int64_t left = end - first, whole = (left - 2) / 4 * 4;
      lanes[0] = (V)_mm_insert_ps(starts[0], starts[0], 0b00101011) + chosen<0b1100>(own[0][0], zeros), lanes[1] = chosen<0b1100>(own[1][0], zeros);
      if (whole > 0) rows_outside<B>(first, whole, a, t, lanes);
      // Of the next rows, four or two, one pair takes the last two one by one, the other none.
      const auto next_rows = [&]<int Rows>(int64_t r) __attribute__((always_inline)) {
        const V x_rows = load_up_to(&x[r], Rows), old = load_up_to(&y[r], Rows);
        V terms[4], products[4];
        detail::repeat<4>([&](auto c) __attribute__((always_inline)) {
          const V column_rows = load_up_to(a[c] + r - first, Rows);
          terms[c] = factor<T>(t[c]) * column_rows, products[c] = column_rows * x_rows;
          lanes[c] = lanes[c] + (Rows == 4 && c < 2 ? chosen<0b0011>(products[c], zeros) : Rows == 2 && c >= 2 ? zeros : products[c]);
        });
        const V in_turn = (old + terms[1]) + terms[0];
        if constexpr (Rows == 4) store(&y[r], (chosen<0b0011>(in_turn, old + (terms[1] + terms[0])) + terms[3]) + terms[2]);
        else store(&y[r], ((f64x2)(in_turn + (terms[3] + terms[2])))[0]);
        join_four(lanes, s);
        if (left < 4) s[0] = chosen<0b0011>(s[0], starts[0]);
        constexpr int lane = Rows == 4 ? 2 : 0;
        constexpr unsigned pair = Rows == 4 ? 0b0011 : 0b1100;
        const auto product = [&](int c) __attribute__((always_inline)) { return products[c]; };
        s[0] = s[0] + across<lane, pair>(product, broadcast(T(-0.)));
        s[0] = s[0] + across<lane + 1, pair>(product, broadcast(T(-0.)));
      };
      if (left % 4 < 2) next_rows.template operator()<4>(first + whole);
      else next_rows.template operator()<2>(first + whole);
      if (left % 2) single_row<B>(end - 1, end - 1 - first, a, own_t, s);
    }
  }

  static constexpr four_sums below{"123", " 23", "  3", "  z"}, as_they_are{"s", "s", "s", "s"};
  template<bool Aligned> static constexpr block_rule full{
      upper ? four_sums{"yd123s", "yd 23s", "yd  3s", "yd   s"} : four_sums{"yd   s", "yd0  s", "yd01 s", "yd012s"},
      upper ? four_sums{"z  ", "0  ", "01 ", "012"} : below, as_they_are, in_block, in_block.lanes == 1 || Aligned ? block_rule::fill_registers : block_rule::any};
  static constexpr block_rule packed_hermitian_rule() {
    constexpr bool narrow_unit = unit_stride && !is_wide<T>;
    if (upper)
      return {!unit_stride ? is_wide<T> ? four_sums{"y   sd123", "yd23s    ", "yd 3s    ", "yd  s    "} : four_sums{"yd  s123", "yd23s   ", "yd 3s   ", "yd  s   "}
              : is_wide<T> ? four_sums{"y123sd", "yd23s ", "yd 3s ", "yd  s "} : four_sums{"y123ds", "yd23 s", "yd 3 s", "yd   s"},
              {"z", "z", "z", "z"}, unit_stride ? four_sums{"   s", "0  s", "10 s", "120s"} : four_sums{"  s ", "  s0", "1 s0", "12s0"},
              narrow_unit ? of_four<T> : running, block_rule::fill_registers, !narrow_unit};
    if (is_wide<T>) return {{"yd   s", "yd0  s", "y10d s", "y102ds"}, below, as_they_are, running, block_rule::fill_registers, false, false, {1, 0, 2, 3}};
    return {unit_stride ? four_sums{"yd   s", "0dy  s", "01dy s", "012dys"} : four_sums{"yd   s", "y0d  s", "y01d s", "y012ds"}, below, as_they_are,
            unit_stride ? of_four<T> : running, unit_stride ? block_rule::any : block_rule::fill_registers, false, true};
  }
  // Real: of single ones below the diagonal, the last rows go one by one, and so do all beside a last block.
  template<bool Last> static constexpr block_rule packed_real_rule() {
    constexpr four_sums pairs{"z", "0", "z", "2"};
    if (upper && L == 4) return {{"yd1sp", "yd sp", "yd3s ", "yd s "}, pairs, {"s  ", "s  ", "s01", "s01"}, of_four<T>, block_rule::fill_registers};
    if (upper) return {{"yd1s23", "yd s23", "yd3s  ", "yd s  "}, pairs, as_they_are, of_four<T>, block_rule::pairs};
    if (Last) return {{"y ds", "y ms", "ypds", "ypms"}, {"123", "z23", "  3", "  z"}, as_they_are, of_four<T>, block_rule::one};
    return {{"y  ds", "y  ms", "y10ds", "y10ms"}, {"1", "z", "3", "z"}, as_they_are, of_four<T>, block_rule::pairs, false, false, {1, 0, 3, 2}};
  }

  template<sum_order O = lone> void one(int64_t j) const {
    const int64_t only[1] = {j};
    const T t[1] = {alpha * x[j]}, own = on_diagonal(column(j)[j], t[0]);
    T s[1] = {};
    if (upper) {
      pass<O>(column.first(j), j, only, t, s);
      y[j] = (own + y[j]) + alpha * s[0];
    } else {
      y[j] = own + y[j];
      pass<O>(j + 1, column.end(j), only, t, s);
      y[j] = y[j] + alpha * s[0];
    }
  }

  // Above an upper triangle's blocks stand whole registers if the first one does.
  template<bool Aligned = upper> __attribute__((always_inline)) void in_fours(int64_t first, int64_t last) const {
    for (; first + 4 <= last; first += 4) four<full<Aligned>>(first);
    for (; first < last; ++first) one(first);
  }

  // Two columns of a packed triangle. Rows that fill no register add up their two terms first.
  void two_packed(int64_t a, int64_t n) const {
    constexpr int W = lanes_per_register<T>;
    constexpr manner terms_first{.terms_first = true};
    const int64_t b = a + 1;
    const T ta = alpha * x[a], tb = alpha * x[b];
    if (upper) {
      const T c = column(b)[a];
      const int64_t both[2] = {a, b}, whole = a / W * W;
      const T t[2] = {ta, tb};
      T s[2] = {T{}, x[a] * c};
      pass<of_four<T>>(0, whole, both, t, s);
      pass<running, terms_first>(whole, a, both, t, s);
      y[b] = (column(b)[b] * tb + y[b]) + alpha * s[1];
      y[a] = ((column(a)[a] * ta + y[a]) + c * tb) + alpha * s[0];
    } else {
      const T c = column(a)[b];
      const int64_t both[2] = {b, a}, whole = b + 1 + (n - b - 1) / W * W;
      const T t[2] = {tb, ta};
      T s[2] = {T{}, x[b] * c};
      y[b] = (column(b)[b] * tb + c * ta) + y[b];
      y[a] = column(a)[a] * ta + y[a];
      pass<of_four<T>>(b + 1, whole, both, t, s);
      pass<running, terms_first>(whole, n, both, t, s);
      y[b] = y[b] + alpha * s[0];
      y[a] = y[a] + alpha * s[1];
    }
  }

  __attribute__((always_inline)) void one_packed(int64_t j, int64_t n) const {
    const int64_t only[1] = {j};
    const T t[1] = {alpha * x[j]}, own = on_diagonal(column(j)[j], t[0]);
    T s[1] = {};
    upper ? pass<unit_stride ? leading<T> : running>(0, j, only, t, s) : pass<running>(j + 1, n, only, t, s);
    y[j] = upper && is_wide<T> ? (y[j] + alpha * s[0]) + own : (y[j] + own) + alpha * s[0];
  }
  __attribute__((always_inline)) void two_below(int64_t a, int64_t n) const {
    const int64_t b = a + 1, both[2] = {a, b};
    const T t[2] = {alpha * x[a], alpha * x[b]}, c = column(a)[b];
    T s[2] = {mirror(c, x[b]), T{}};
    pass<running, manner{.conjugate = true, .terms_first = true}>(b + 1, n, both, t, s);
    y[a] = (y[a] + on_diagonal(column(a)[a], t[0])) + alpha * s[0];
    y[b] = ((on_diagonal(column(b)[b], t[1]) + t[0] * c) + y[b]) + alpha * s[1];
  }
  __attribute__((always_inline)) void packed_hermitian(int64_t n) const {
    int64_t j = 0;
    if (is_wide<T> && !unit_stride && !upper) {
      for (; j + 2 <= n; j += 2) two_below(j, n);
      if (j < n) y[j] = y[j] + on_diagonal(column(j)[j], alpha * x[j]);
      return;
    }
    for (; j + 4 <= n; j += 4) four<packed_hermitian_rule()>(j);
    for (; j < n; ++j) one_packed(j, n);
  }

  // Two columns of a band. Each may reach one row that the other doesn't: it starts that column's sum.
  __attribute__((always_inline)) void two_banded(int64_t j, int64_t k) const {
    const int64_t both[2] = {j, j + 1};
    const T t[2] = {alpha * x[j], alpha * x[j + 1]};
    const auto start = [&](int64_t c, int64_t row) {
      const T a = column(c)[row];
      y[row] = t[c - j] * a + y[row];
      return a * x[row];
    };
    const auto close = [&](int64_t c, T s) { y[c] = (column(c)[c] * t[c - j] + y[c]) + alpha * s; };
    T s[2] = {};
    if (upper) {
      const T c = k > 0 ? column(j + 1)[j] : T{};
      if (j < k) {                                      // both begin in row 0
        s[0] = x[j + 1] * c;
        pass<of_four<T>>(0, j, both, t, s);
        close(j, s[0]);
        y[j + 1] = ((c * t[0] + y[j + 1]) + column(j + 1)[j + 1] * t[1]) + alpha * s[1];
      } else {
        if (k > 0) s[0] = start(j, j - k) + x[j + 1] * c, s[1] = x[j] * c;
        pass<of_four<T>>(j - k + 1, j, both, t, s);
        close(j, s[0]), close(j + 1, s[1]);
      }
    } else {
      y[j + 1] = column(j + 1)[j + 1] * t[1] + y[j + 1];
      y[j] = column(j)[j] * t[0] + y[j];
      if (k > 0) {
        const T c = column(j)[j + 1];
        s[0] = c * x[j + 1], s[1] = start(j + 1, j + 1 + k) + x[j] * c;
      }
      pass<of_four<T>>(j + 2, j + k + 1, both, t, s);
      y[j] = y[j] + alpha * s[0];
      y[j + 1] = y[j + 1] + alpha * s[1];
    }
  }
  void banded(int64_t n, int64_t k) const {
    int64_t j = 0;
    if (upper) {
      const int64_t top = std::min(n, k);
      for (; j + 2 <= top; j += 2) two_banded(j, k);
      if (j < top) one(j++);
      for (; j + 2 <= n; j += 2) two_banded(j, k);
    } else
      for (; j + 2 <= n - k; j += 2) two_banded(j, k);
    for (; j < n; ++j) one(j);
  }

  // Double complex: eight sums in turn, the leftover rows from the far end.
  void one_of_eight(int64_t j) const {
    const int64_t first = upper ? column.first(j) : j + 1, end = upper ? j : column.end(j), whole = first + (end - first) / 8 * 8;
    const int64_t only[1] = {j};
    const T t[1] = {alpha * x[j]};
    T s[1] = {};
    pass<sum_order{1, 8, 8, join::in_order}>(first, whole, only, t, s);
    if (whole < end) {
      const strided<const T> back[1] = {{column(j) + end - 1, -1}};
      update_and_sum<mirrored<T>, running>(end - whole, back, t, strided<T>{&y[end - 1], -1}, strided<const T>{&x[end - 1], -1}, s);
    }
    y[j] = (y[j] + on_diagonal(column(j)[j], t[0])) + alpha * s[0];
  }
};

enum class storage_kind { full, packed, banded };

// y += alpha A x
template<triangle Stored, storage_kind S, bool Far, class T, class Columns, class X, class Y>
inline __attribute__((always_inline)) void add_product(int64_t n, int64_t k, T alpha, Columns columns, X x, Y y) {
  const symmetric<Stored, Far, T, Columns, X, Y> a{columns, alpha, x, y};
  constexpr bool unit_stride = a.unit_stride;
  if constexpr (S == storage_kind::full) a.in_fours(0, n);
  else if constexpr (S == storage_kind::packed && is_complex<T>) a.packed_hermitian(n);
  else if constexpr (is_complex<T>) {
    for (int64_t j = 0; j < n; ++j)
      if constexpr (is_wide<T> && unit_stride) a.one_of_eight(j);
      else a.one(j);
  } else if constexpr (!unit_stride)
    for (int64_t j = 0; j < n; ++j) a.one(j);
  else if constexpr (S == storage_kind::banded) a.banded(n, k);
  else {
    int64_t j = 0;
    constexpr bool last_apart = Stored == triangle::lower && sizeof(T) == 4;
    for (; j + (last_apart ? 6 : 4) <= n; j += 4) a.template four<a.template packed_real_rule<false>()>(j);
    if (last_apart && j + 4 <= n) a.template four<a.template packed_real_rule<last_apart>()>(j), j += 4;
    for (; j + 2 <= n; j += 2) a.two_packed(j, n);
    if (j < n) a.one(j);
  }
}

template<triangle Stored, storage_kind S, bool Far, class T, class Columns, class X, class Y>
__attribute__((noinline)) void add_product_apart(int64_t n, int64_t k, T alpha, Columns columns, X x, Y y) {
  add_product<Stored, S, Far>(n, k, alpha, columns, x, y);
}

template<triangle Stored, storage_kind S, class T, class Columns>
inline __attribute__((always_inline)) void multiply(int64_t n, int64_t k, const T& alpha_at, const Columns& columns, const T* x, int64_t incx, const T& beta_at, T* y, int64_t incy) {
  if (n <= 0) return;
  const T alpha = alpha_at, beta = beta_at;
  if (is_zero(alpha) && is_one(beta)) return;
  with_walks(n, x, incx, n, y, incy, [=](auto from, auto to) __attribute__((always_inline)) {
    scale(n, beta, to);
    if (is_zero(alpha)) return;
    constexpr bool unit_stride = std::is_same_v<decltype(to), contiguous<T>>;
    if constexpr (unit_stride)
      if (is_far<T>(n * (S == storage_kind::banded ? k : n / 2))) return add_product_apart<Stored, S, true>(n, k, alpha, columns, from, to);
    add_product<Stored, S, false>(n, k, alpha, columns, from, to);
  });
}

// A function for each triangle. It takes the arguments as they come, so that an export only has to jump.
template<triangle Stored, class T>
__attribute__((noinline)) void full(const char*, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,
                                    const int64_t* incy) {
  multiply<Stored, storage_kind::full>(*n, 0, *alpha, full_columns<const T>{a, *lda, *n, Stored}, x, *incx, *beta, y, *incy);
}
template<triangle Stored, class T>
__attribute__((noinline)) void packed(const char*, const int64_t* n, const T* alpha, const T* ap, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {
  multiply<Stored, storage_kind::packed>(*n, 0, *alpha, packed_columns<const T>{ap, *n, Stored}, x, *incx, *beta, y, *incy);
}
template<triangle Stored, class T>
__attribute__((noinline)) void banded(const char*, const int64_t* n, const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx,
                                      const T* beta, T* y, const int64_t* incy) {
  multiply<Stored, storage_kind::banded>(*n, *k, *alpha, triangular_band(a, *lda, *n, *k, Stored), x, *incx, *beta, y, *incy);
}

// Columns first .. last, from 1, of a product whose y no other thread writes.
template<triangle Stored, class T>
void piece(const char*, const int64_t* n, const int64_t* first, const int64_t* last, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* clear, T* y) {
  if (*clear == 1) {
    if (Stored == triangle::upper) std::fill_n(y, std::max<int64_t>(*last, 0), T{});
    else std::fill(y + std::min(*first - 1, *n), y + *n, T{});
  }
  const full_columns<const T> columns{a, *lda, *n, Stored};
  const auto add = [&]<bool Far>() { symmetric<Stored, Far, T, full_columns<const T>, contiguous<const T>, contiguous<T>>{columns, *alpha, {x}, {y}}.template in_fours<false>(*first - 1, *last); };
  if (is_far<T>(*n * *n / 2)) add.template operator()<true>();
  else add.template operator()<false>();
}

}  // namespace

#define OF_TRIANGLE(routine, T) (triangle_of(*uplo) == triangle::upper ? routine<triangle::upper, T> : routine<triangle::lower, T>)

#define PRODUCTS(full_name, packed_name, banded_name, T)                                                                      \
  void qor_blas_ry4_##full_name(const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx, \
                                const T* beta, T* y, const int64_t* incy) {                                                   \
    OF_TRIANGLE(full, T)(uplo, n, alpha, a, lda, x, incx, beta, y, incy);                                                     \
  }                                                                                                                           \
  void qor_blas_ry4_##packed_name(const char* uplo, const int64_t* n, const T* alpha, const T* ap, const T* x, const int64_t* incx, const T* beta, T* y, \
                                  const int64_t* incy) { OF_TRIANGLE(packed, T)(uplo, n, alpha, ap, x, incx, beta, y, incy); } \
  void qor_blas_ry4_##banded_name(const char* uplo, const int64_t* n, const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* x, \
                                  const int64_t* incx, const T* beta, T* y, const int64_t* incy) {                            \
    OF_TRIANGLE(banded, T)(uplo, n, k, alpha, a, lda, x, incx, beta, y, incy);                                                \
  }
PRODUCTS(xssymv, sspmv, ssbmv, float) PRODUCTS(xdsymv, dspmv, dsbmv, double)
PRODUCTS(chemv, chpmv, chbmv, cfloat) PRODUCTS(zhemv, zhpmv, zhbmv, cdouble)

#define PIECE(p, T)                                                                                                           \
  void qor_blas_ry4_x##p##symv_kernel(const char* uplo, const int64_t* n, const int64_t* first, const int64_t* last, const T* alpha, const T* a, \
                                      const int64_t* lda, const T* x, const int64_t* clear, T* y) {                           \
    OF_TRIANGLE(piece, T)(uplo, n, first, last, alpha, a, lda, x, clear, y);                                                  \
  }
FOR_REAL(PIECE)

}  // namespace qor
