// Small triangles that meet few rows of B on the right side: a strip of them, as wide as registers allow, stays at hand
// until all is done, and the triangle is read where it lies. Every sum is that of the leaves and general products that
// larger problems are cut into. Complex products go the same way on the left side, where a row of the strip is one of
// B.
#pragma once
#include <cassert>

#include "blas/gemm/small.h"
#include "few_by_few.h"

namespace qor {

template<class T> inline void store_up_to(T* to, const register_of<T>& v, int64_t count) {
  if (sizeof(T) == 4 && count > 1) store(to, f64x2(v)[0]);
  if (count % 2) store_one(to + count - 1, count == 1 ? v : register_of<T>(upper_half(v)));
}

// Rows count from the corner where a solution begins. Row s of the strip is a column of B.
template<task What, int R, bool Left, class T> class strip_of_rows {
  using V = register_of<T>;
  using S = real_of<T>;
  static constexpr int L = lanes_per_register<T>;
  static constexpr bool solves = What == task::solve, wide = L == 1,
                        in_columns = Left && wide;  // else B, or a copy, lies row by row
  static constexpr int64_t fine = 8;
  static constexpr int most_sums = R > 6 ? (R + 1) / 2 : R;  // where each needs two registers

public:
  // `last`: how many values of the last register exist.
  strip_of_rows(const triangular<T>& e, const panel<T>& all, int64_t first, int64_t last)
      : e(e),
        order(e.order),
        free(all.free),
        last(last),
        half(last < L),
        plain(Left && e.as_stored),
        grouped((free / 4 * 4 - first) / L),
        across(in_columns ? all.ld : L),
        step((in_columns ? 1 : all.ld) * (e.lower ? 1 : -1)),
        b(all.b + first * (in_columns ? all.ld : 1) + (e.lower ? 0 : (1 - order) * step)) {}
  // A real triangle's rules: those of its leaves.
  // InFours: only whole fours of rows have them, the others take the terms of those by position first.
  template<bool InFours = false> void solve_real(bool from_zero, bool reciprocal, bool backwards) {
    const int64_t fours = order / 4 * 4;
    for (int64_t s = 0; s < order; ++s) {
      const row old = taken(s);
      row sum;
      if (InFours && s >= fours) {
        sum =
            e.lower ? add_up(old, s, 0, 0, s) : add_up(add_up(old, s, 0, fours - 1, fours, -1), s, 0, fours, s - fours);
        reciprocal = false;
      } else if (from_zero) {
        sum = add_up<false>(row{}, s, 0, 0, s);
        each([&](int r) { sum[r] = old[r] - sum[r]; });
      } else sum = backwards ? add_up(old, s, 0, s - 1, s, -1) : add_up(old, s, 0, 0, s);
      if (!e.unit) {
        const V own = broadcast(e(s, s)), by = broadcast(T{1}) / own;
        if (reciprocal) each([&](int r) { sum[r] = by * sum[r]; });
        else each([&](int r) { sum[r] = sum[r] / own; });
      }
      put(s, x[s] = sum);
    }
  }
  void multiply_real(bool own_last, bool backwards) {
    for (int64_t s = 0; s < order; ++s) x[s] = taken(s);
    for (int64_t s = order - 1; s >= 0; --s) {
      const row own = own_term(s, x[s]);
      put(s, own_last    ? add_up(nothing(), s, 0, 0, s) + own
             : backwards ? add_up(own, s, 0, s - 1, s, -1)
                         : add_up(own, s, 0, 0, s));
    }
  }

  // Of a transposed triangle on the left side, whose columns stand here as rows: whole fours of its rows from the far
  // end, then what the first few give to them, added up by itself.
  void multiply_in_fours() {
    const int64_t few = order % 4;
    for (int64_t s = 0; s < order; ++s) x[s] = taken(s);
    const auto ascending = [&](row sum, int64_t s, int64_t count) __attribute__((always_inline)) {
      return e.lower ? add_up(sum, s, 0, 0, count) : add_up(sum, s, 0, count - 1, count, -1);
    };
    for (int64_t s = order - 1; s >= 0; --s) {
      row sum = own_term(s, x[s]);
      if (s >= few) {
        if ((s - few) % 2 == 0) sum = row{} + sum;
        sum = add_up(sum, s, 0, s - 1, s - few, -1) + ascending(row{}, s, few);
      } else sum = ascending(sum, s, s);
      put(s, sum);
    }
  }

  // Blocks of eight, as larger triangles are cut. In single precision solutions go on to the others by sixteen.
  void run() {
    constexpr int64_t coarse = solves && !wide && !Left ? 2 * fine : fine;
    if constexpr (solves)
      for (int64_t begin = 0, end; begin < order; begin = end) {
        end = std::min(begin + fine, order);
        const int64_t from = begin / coarse * coarse;
        solve(from, begin, end);
        if (end == order) return;
        if (end < from + coarse) give(from, end, std::min(from + coarse, order));
        else give(from, end, order);
      }
    else
      for (int64_t end = order, begin; end > 0; end = begin) {
        begin = std::max<int64_t>(end - fine, 0);
        if (end < order) {
          for (int64_t s = begin; s < end; ++s) x[s - begin] = taken(s);
          give(begin, end, order);
        }
        multiply(begin, end);
      }
  }

private:
  // body(r) for some registers. Compilers would keep what a loop adds up in memory.
  template<int Count = R, class Body> static inline __attribute__((always_inline)) void each(const Body& body) {
    [&]<int... r>(std::integer_sequence<int, r...>)
        __attribute__((always_inline)) { (body(r), ...); }(std::make_integer_sequence<int, Count>());
  }
  struct row {
    V at[R];
    V& operator[](int r) { return at[r]; }
    const V& operator[](int r) const { return at[r]; }
    __attribute__((always_inline)) row operator+(const row& other) const {
      row sum;
      each([&](int r) { sum[r] = at[r] + other[r]; });
      return sum;
    }
  };
  static __attribute__((always_inline)) row nothing() {  // leaves every sum as it is, negative zeros too
    row v;
    each([&](int r) { v[r] = -V{}; });
    return v;
  }
  // Row s of B times or divided by E's own element there.
  __attribute__((always_inline)) row own_term(int64_t s, row v) const {
    if (!e.unit) {
      const factor<T> f = e.spread(s, s);
      each([&](int r) { v[r] = f * v[r]; });
    }
    return v;
  }
  __attribute__((always_inline)) row divided(int64_t s, row v) const {
    if (!e.unit) {
      const divisor<T> by(e(s, s));
      each([&](int r) { v[r] = by(v[r]); });
    }
    return v;
  }
  const turned_triangle<T> e;
  const int64_t order, free, last;
  const bool half, plain;
  const int64_t grouped;  // registers whose columns belong to groups of four, on the left side
  const int64_t across, step;
  T* const b;
  row x[2 * fine];  // of the block at hand

  row taken(int64_t s) const {
    row v;
    const T* const from = b + s * step;
    each([&](int r) {
      v[r] = r + 1 == R && half ? load_up_to(from + r * L, last) : load<V>(from + r * (in_columns ? across : L));
    });
    return v;
  }
  void put(int64_t s, const row& v) const {
    T* const to = b + s * step;
    each([&](int r) {
      r + 1 == R&& half ? store_up_to(to + r * L, v[r], last) : store(to + r * (in_columns ? across : L), v[r]);
    });
  }
  // An element of E times 1 or -1, as a general product scales it: infinite parts spread.
  static factor<T> scaled(const factor<T>& x, S by = solves ? -1 : 1) {
    const V one = broadcast(by), zero{};
    factor<T> f;
    f.re = one * x.re - zero * x.im, f.im = one * x.im + zero * x.re;
    return f;
  }

  // `count` terms of row s, the first with row `at` of the block that begins at `from`, the next a step of `way`
  // further.
  template<bool Subtract = solves>
  inline __attribute__((always_inline)) row add_up(
      row sum, int64_t s, int64_t from, int64_t at, int64_t count, int64_t way = 1) const {
    const row* other = x + at;
    const T* number = e.a + s * e.down + (from + at) * e.along;
    const int64_t next = way * e.along;
#pragma GCC unroll 1
    for (; count > 0; --count, other += way, number += next) {
      const factor<T> f = e.spread(number);
      each([&](int r) __attribute__((always_inline)) {
        sum[r] = Subtract ? V(sum[r] - f * (*other)[r]) : V(sum[r] + f * (*other)[r]);
      });
    }
    return sum;
  }

  // Rows begin .. end - 1, to be kept in the block from `from` on.
  void solve(int64_t from, int64_t begin, int64_t end) {
    const bool neighbour_first = e.lower && e.unit && end - begin >= 4;
    const int64_t first = begin - from;
    row newest{};  // stays in registers where they suffice: its way through the cache takes longer
    for (int64_t s = begin; s < end; ++s) {
      const int64_t others = s - begin - 1;
      const bool turns = neighbour_first && s + 1 == end;
      const row old = taken(s);
      row& to = x[s - from];
      if constexpr (wide) {
        to = turns ? add_up(add_up(old, s, from, first + others, 1), s, from, first, others)
                   : add_up(old, s, from, first, others + 1);
        if (!e.unit) divisor<T>(e(s, s)).divide(R, reinterpret_cast<T*>(to.at));
      } else if constexpr (Left) {
        to = divided(s, add_on_the_left(old, s, begin, end));
      } else {
        row sum = add_up(old, s, from, first, others);
        if (others >= 0) {
          const factor<T> f = e.spread(s, s - 1);
          each([&](int r) { sum[r] = sum[r] - f * newest[r]; });
        }
        if (turns && half) {
          V last = old[R - 1] - e.spread(s, s - 1) * newest[R - 1];
          for (int64_t q = begin; q < s - 1; ++q) last = last - e.spread(s, q) * x[q - from][R - 1];
          sum[R - 1] = last;
        }
        to = newest = divided(s, sum);
      }
      put(s, to);
    }
  }

  // On the left side rows go in pairs, and the last few columns have orders of their own: see column_leaf.
  row add_on_the_left(const row& old, int64_t s, int64_t begin, int64_t end) const {
    const int64_t terms = s - begin, order = end - begin;
    if (plain) {
      const int64_t turned = e.lower || !e.unit || grouped == 0 ? 0 : (terms - order % 2) / 2 * 2;
      row sum = old;
      for (int64_t q = 0; q < turned; q += 2) sum = add_up(add_up(sum, s, begin, q + 1, 1), s, begin, q, 1);
      return add_up(sum, s, begin, turned, terms - turned);
    }
    const int64_t others = terms / 2 * 2, way = e.lower ? 1 : -1, first = e.lower ? 0 : others - 1;
    const bool last = order % 2 && s + 1 == end, straight = grouped == 0 && (last ? e.unit && !e.lower : order >= 6);
    row sum = add_up(old, s, begin, first, straight ? others : others / 2, straight ? way : 2 * way);
    if (!straight && others > 0) sum = sum + add_up(row{}, s, begin, first + way, others / 2, 2 * way);
    return others < terms ? add_up(sum, s, begin, others, 1) : sum;
  }

  void multiply(int64_t begin, int64_t end) {
    for (int64_t s = begin; s < end; ++s) x[s - begin] = taken(s);
    for (int64_t s = end - 1; s >= begin; --s) {
      const int64_t terms = s - begin;
      const row own = own_term(s, x[terms]);
      if (Left && !wide && !plain) put(s, add_by_lanes(own, s, begin, terms, end - s));
      else if (Left && plain && (wide ? e.lower || e.unit : e.lower != e.unit)) {
        row sum = add_pairs(own, s, begin, terms, end - s);
        for (int64_t r = std::max<int64_t>(grouped, 0); r < R; ++r) {
          V alone = own.at[r];
          for (int64_t q = terms - 1; q >= 0; --q) alone = alone + e.spread(s, begin + q) * x[q].at[r];
          sum.at[r] = alone;
        }
        put(s, sum);
      } else if (Left && !plain && e.lower && e.unit) put(s, add_up(own, s, begin, 0, terms));
      else if (!plain && e.lower) put(s, add_up(nothing(), s, begin, 0, terms) + own);
      else put(s, add_up(own, s, begin, terms - 1, terms, -1));
    }
  }

  // On the left side rows go in pairs: see column_leaf.
  inline __attribute__((always_inline)) row add_pairs(
      row sum, int64_t s, int64_t begin, int64_t terms, int64_t after) const {
    if (after % 2 && terms) --terms, sum = add_up(sum, s, begin, terms, 1);
    add_pairs<0, most_sums>(sum, s, begin, terms);
    if constexpr (most_sums < R) add_pairs<most_sums, R - most_sums>(sum, s, begin, terms);
    return terms % 2 ? add_up(sum, s, begin, 0, 1) : sum;
  }
  template<int First, int Count>
  __attribute__((always_inline)) inline void add_pairs(row& all, int64_t s, int64_t begin, int64_t terms) const {
    V sum[Count];
    each<Count>([&](int r) { sum[r] = all[First + r]; });
#pragma GCC unroll 1
    for (; terms >= 2; terms -= 2) {
      const factor<T> near = e.spread(s, begin + terms - 1), far = e.spread(s, begin + terms - 2);
      const row &x1 = x[terms - 1], &x2 = x[terms - 2];
      each<Count>([&](int r) __attribute__((always_inline)) {
        const V u = near * x1[First + r], v = far * x2[First + r];
        sum[r] = wide && e.lower ? sum[r] + (u + v) : (sum[r] + v) + u;
      });
    }
    each<Count>([&](int r) { all[First + r] = sum[r]; });
  }

  // Other pairs by position, every second term by itself, in rounds of four where columns are alone.
  row add_by_lanes(const row& own, int64_t s, int64_t begin, int64_t terms, int64_t after) const {
    const bool partner = after % 2, own_last = e.lower && !e.unit;
    if (terms < partner) return own;
    const int64_t n = terms - partner, way = e.lower ? 1 : -1, first = e.lower ? 0 : n - 1;
    row sum = own;
    if (own_last) sum = row{};
    if (!e.lower && partner) sum = add_up(sum, s, begin, terms - 1, 1);
    const auto lanes = [&]<int Count>(V* all, int at, int64_t round) __attribute__((always_inline)) {
      V even[Count], odd[Count] = {};
      each<Count>([&](int r) { even[r] = all[r]; });
      const row* from = x + first;
      const T* number = e.a + s * e.down + (begin + first) * e.along;
      const auto add = [&](V(&to)[Count]) __attribute__((always_inline)) {
        const factor<T> f = e.spread(number);
        each<Count>([&](int r) __attribute__((always_inline)) { to[r] = to[r] + f * from->at[at + r]; });
        from += way, number += way * e.along;
      };
      int64_t q = 0;
      for (const int64_t whole = n / round * round; q < whole; q += 2) add(even), add(odd);
      if (q) each<Count>([&](int r) { even[r] = even[r] + odd[r]; });
      for (; q < n; ++q) add(even);
      each<Count>([&](int r) { all[r] = even[r]; });
    };
    const row start = sum;
    lanes.template operator()<most_sums>(sum.at, 0, 2);
    if constexpr (most_sums < R) lanes.template operator()<R - most_sums>(sum.at + most_sums, most_sums, 2);
    for (int64_t r = std::max<int64_t>(grouped, 0); r < R; ++r)
      sum.at[r] = start.at[r], lanes.template operator()<1>(sum.at + r, r, 4);
    if (e.lower && partner) sum = add_up(sum, s, begin, terms - 1, 1);
    return own_last ? sum + own : sum;
  }

  // Rows begin .. end - 1, which make the block at hand, to those before `last`, as a general product adds them.
  void give(int64_t begin, int64_t end, int64_t last) {
    const int64_t n = last - end, count = end - begin;
    const bool small = !solves && free <= small_limit && n <= small_limit;  // and at least three
    if (Left && !small && (solves ? n == 1 : count < depth_step)) return give_few(begin, end, last);
    if (small || (!(Left && solves) && (n < precision<T>.nr || count < depth_step))) {
      // A thin product's terms join the sum one by one, but of eight in double precision the second four by themselves.
      const int64_t way = e.lower ? 1 : -1, start = e.lower ? 0 : count - 1,
                    alone = wide && !small && count == 8 ? 4 : count;
      for (int64_t i = end; i < last; ++i) {
        const T* at = e.a + i * e.down + (begin + start) * e.along;
        const row* from = x + start;
        const auto add = [&](row sum, int64_t terms) __attribute__((always_inline)) {
#pragma GCC unroll 1
          for (; terms > 0; --terms, at += way * e.along, from += way) {
            factor<T> f = e.spread(at);
            if (!small) f = scaled(f);
            each([&](int r) __attribute__((always_inline)) { sum[r] = sum[r] + f * (*from)[r]; });
          }
          return sum;
        };
        row sum = add(taken(i), alone);
        if (alone < count) sum = sum + add(nothing(), count - alone);
        put(i, sum);
      }
      return;
    }
    for (int64_t i = end; i < last; ++i) {
      row sum = parts_apart(i, begin, count, false);
      V all = sum[0];
      for (int r = 1; r < R; ++r) all = all + sum[r];
      if (_mm_movemask_ps(f32x4(all - all == V{})) !=
          15) {  // infinite values of the first operand spread to both parts
        for (int64_t q = 0; !Left && q < count; ++q)
          for (int r = 0; r < R; ++r) x[q][r] = factor<T>(T{1}) * x[q][r];
        sum = parts_apart(i, begin, count, Left);
      }
      if constexpr (!wide && Left && solves)
        if (n % 2 && i == (e.lower ? last - 1 : end)) sum = odd_row(i, begin, count);
      if constexpr (!wide && !Left)
        if (half) sum[R - 1] = odd_row(i, begin, count, e.lower ? i - end : last - 1 - i, n);
      put(i, sum + taken(i));
    }
  }
  // The same on the left side for up to three rows, or of a solution to a single one.
  void give_few(int64_t begin, int64_t end, int64_t last) {
    const factor<T> one(T{1}), by(T{solves ? -1 : 1});
    const int64_t count = end - begin, lanes = solves && !plain ? 2 : 1, way = e.lower ? 1 : -1,
                  first = e.lower ? 0 : count - 1;
    if (plain)
      for (int64_t q = 0; q < count; ++q) each([&](int r) { x[q][r] = by * x[q][r]; });
    for (int64_t i = end; i < last; ++i) {
      const row old = taken(i);
      row sum = add_up<false>(plain ? old : row{}, i, begin, first, count / lanes, lanes * way);
      if (lanes == 2) sum = sum + add_up<false>(row{}, i, begin, first + way, count / 2, 2 * way);
      if (!plain)
        each([&](int r) {
          const V all = old[r] + sum[r];
          sum[r] = !solves && _mm_movemask_ps(f32x4(all - all == V{})) == 15 ? all : one * old[r] + by * sum[r];
        });
      put(i, sum);
    }
  }
  // Row i's sum, what the two parts of E's numbers make being added up apart.
  row parts_apart(int64_t i, int64_t begin, int64_t count, bool spreads) const {
    row sum;
    parts_apart<0, most_sums>(i, begin, count, spreads, sum);
    if constexpr (most_sums < R) parts_apart<most_sums, R - most_sums>(i, begin, count, spreads, sum);
    return sum;
  }
  template<int First, int Count>
  __attribute__((always_inline)) inline void parts_apart(
      int64_t i, int64_t begin, int64_t count, bool spreads, row& sum) const {
    const int64_t way = e.lower ? 1 : -1;
    const row* from = x + (e.lower ? 0 : count - 1);
    const T* at = e.a + i * e.down + (begin + (from - x)) * e.along;
    V s[Count] = {}, t[Count] = {};
#pragma GCC unroll 1
    for (int64_t l = 0; l < count; ++l, from += way, at += way * e.along) {
      factor<T> by = e.spread(at);
      if (spreads) [[unlikely]]
        by = scaled(by, 1);
      each<Count>([&](int r) __attribute__((always_inline)) {
        const V u = by.re * (*from)[First + r], v = by.im * (*from)[First + r];
        s[r] = solves ? s[r] - u : s[r] + u, t[r] = solves ? t[r] - v : t[r] + v;
      });
    }
    each<Count>([&](int r) { sum[First + r] = subtract_add(s[r], swap_parts(t[r])); });
  }
  // The sums of a last row without a partner, on the left side.
  row odd_row(int64_t i, int64_t begin, int64_t count) const requires(!wide && Left) {
    const auto lane = [&](int64_t l, int64_t lanes) {
      row sum{};
      for (; l < count; l += lanes) {
        const int64_t q = e.lower ? l : count - 1 - l;
        const factor<T> f = scaled(e.spread(i, begin + q));
        each([&](int r) { sum[r] = f.add_by_parts(sum[r], x[q][r]); });
      }
      return sum;
    };
    if (grouped > 0) return lane(0, 1);
    const row first = lane(0, 4), second = lane(1, 4), third = lane(2, 4), fourth = lane(3, 4);
    return (first + third) + (second + fourth);
  }
  // The sum of a last value without a partner.
  V odd_row(int64_t i, int64_t begin, int64_t count, int64_t column, int64_t columns) const requires(!wide) {
    const auto step = [&](V sum, int64_t l) {
      const int64_t q = e.lower ? l : count - 1 - l;
      const T value = lane<T, L>(x[q][R - 1], 0), number = e(i, begin + q);
      const V v = load_one(&number);
      const S sign = solves ? -1 : 1;
      return factor<T>(T{sign * value.re, sign * value.im}).add_by_parts(sum, v);
    };
    V sum[4] = {};
    if (column < columns / 4 * 4) {
      for (int64_t l = 0; l < count; ++l) sum[0] = step(sum[0], l);
      return sum[0];
    }
    for (int64_t l = 0; l < count; ++l) sum[l % 4] = step(sum[l % 4], l);
    return (sum[0] + sum[2]) + (sum[1] + sum[3]);
  }
};

// So many rows or columns of B, or orders, strips serve at most.
constexpr int64_t most_for_strips = 32;

// Of more rows, a triangle that is laid out for them repays where they fill whole strips of its leaf.
template<class T> int64_t whole_strips(const panel<T>& b) {
  constexpr int64_t width = 4 * lanes_per_register<T>;
  return b.free <= most_for_strips ? 0 : b.free / width * width;
}
template<class T> bool fit_strips(const triangular<T>& e, const panel<T>& b) {
  return b.right && b.free <= most_for_strips && (e.order <= 8 || (e.order <= most_for_strips && b.free >= 4));
}

// All of a B.
template<task What, bool Left = false, class T, class Work>
void by_strips_of_rows(const triangular<T>& e, const panel<T>& b, const Work& work) {
  constexpr int L = lanes_per_register<T>, most = is_complex<T> ? 11 : 8;
  const auto strip = [&]<int R>(int64_t j, int64_t last)
                         __attribute__((noinline)) {  // or all callers would make room for them
                           strip_of_rows<What, R, Left, T> rows(e, b, j, last);
                           work(rows);
                         };
  for (int64_t j = 0; j < b.free;) {
    const int64_t left = (b.free - j + L - 1) / L, strips = (left + most - 1) / most,
                  now = (left + strips - 1) / strips;
    const int64_t last = std::min<int64_t>(L, b.free - j - (now - 1) * L);
    [&]<int... R>(std::integer_sequence<int, R...>) {
      ((now == R + 1 ? strip.template operator()<R + 1>(j, last) : void()), ...);
    }(std::make_integer_sequence<int, most>());
    j += now * L;
  }
}

template<task What, bool Left = false, class T> void by_strips_of_rows(const triangular<T>& e, const panel<T>& b) {
  by_strips_of_rows<What, Left>(e, b, [](auto& rows) { rows.run(); });
}

// Few columns on the left side: body(b) finds them as rows.
template<class T, class Body> void turned_over(const triangular<T>& e, const panel<T>& b, const Body& body) {
  assert(e.order <= most_for_strips && b.free <= most_for_strips);
  alignas(16) T rows[most_for_strips * most_for_strips];
  transpose_tile(b.free, e.order, unchanged<T>{}, b.b, b.ld, rows, b.free);
  body(panel<T>{rows, b.free, b.free, true});
  transpose_tile(e.order, b.free, unchanged<T>{}, rows, b.free, b.b, b.ld);
}

}  // namespace qor
