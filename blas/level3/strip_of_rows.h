// Small triangles that meet few rows of B on the right side: a strip of them, as wide as registers allow, stays at hand
// until all is done, and the triangle is read where it lies. Every sum is that of the leaves and general products that
// larger problems are cut into.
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
template<task What, int R, class T> class strip_of_rows {
  using V = register_of<T>;
  using S = real_of<T>;
  static constexpr int L = lanes_per_register<T>;
  static constexpr bool solves = What == task::solve, wide = L == 1;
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
        step(all.ld * (e.lower ? 1 : -1)),
        b(all.b + first + (e.lower ? 0 : (1 - order) * step)) {}
  // A real triangle's rules: those of its leaves.
  void solve_real(bool from_zero, bool reciprocal, bool backwards) {
    for (int64_t s = 0; s < order; ++s) {
      const row old = taken(s);
      row sum;
      if (from_zero) {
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

  // Blocks of eight, as larger triangles are cut. In single precision solutions go on to the others by sixteen.
  void run() {
    constexpr int64_t coarse = solves && !wide ? 2 * fine : fine;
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
  const bool half;
  const int64_t step;
  T* const b;
  row x[2 * fine];  // of the block at hand

  row taken(int64_t s) const {
    row v;
    const T* const from = b + s * step;
    each([&](int r) { v[r] = r + 1 == R && half ? load_up_to(from + r * L, last) : load<V>(from + r * L); });
    return v;
  }
  void put(int64_t s, const row& v) const {
    T* const to = b + s * step;
    each([&](int r) { r + 1 == R&& half ? store_up_to(to + r * L, v[r], last) : store(to + r * L, v[r]); });
  }
  // An element of E times 1 or -1, as a general product scales it: infinite parts spread.
  static factor<T> scaled(const factor<T>& x) {
    const V one = broadcast(S(solves ? -1 : 1)), zero{};
    factor<T> f;
    f.re = one * x.re - zero * x.im, f.im = one * x.im + zero * x.re;
    return f;
  }

  // `count` terms of row s, the first with row `at` of the block that begins at
  // `from`, the next a step of `way` further.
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

  void multiply(int64_t begin, int64_t end) {
    for (int64_t s = begin; s < end; ++s) x[s - begin] = taken(s);
    for (int64_t s = end - 1; s >= begin; --s) {
      const int64_t terms = s - begin;
      const row own = own_term(s, x[terms]);
      if (e.lower) put(s, add_up(nothing(), s, begin, 0, terms) + own);
      else put(s, add_up(own, s, begin, terms - 1, terms, -1));
    }
  }

  // Rows begin .. end - 1, which make the block at hand, to those before `last`, as a general product adds them.
  void give(int64_t begin, int64_t end, int64_t last) {
    const int64_t n = last - end, count = end - begin;
    const bool small = !solves && free <= small_limit && n <= small_limit;  // and at least three
    if (small || n < precision<T>.nr || count < depth_step) {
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
      row sum = parts_apart(i, begin, count);
      V all = sum[0];
      for (int r = 1; r < R; ++r) all = all + sum[r];
      if (_mm_movemask_ps(f32x4(all - all == V{})) !=
          15) {  // infinite values of the first operand spread to both parts
        for (int64_t q = 0; q < count; ++q)
          for (int r = 0; r < R; ++r) x[q][r] = factor<T>(T{1}) * x[q][r];
        sum = parts_apart(i, begin, count);
      }
      if constexpr (!wide)
        if (half) sum[R - 1] = odd_row(i, begin, count, e.lower ? i - end : last - 1 - i, n);
      put(i, sum + taken(i));
    }
  }
  // Row i's sum, what the two parts of E's numbers make being added up apart.
  row parts_apart(int64_t i, int64_t begin, int64_t count) const {
    row sum;
    parts_apart<0, most_sums>(i, begin, count, sum);
    if constexpr (most_sums < R) parts_apart<most_sums, R - most_sums>(i, begin, count, sum);
    return sum;
  }
  template<int First, int Count>
  __attribute__((always_inline)) inline void parts_apart(int64_t i, int64_t begin, int64_t count, row& sum) const {
    const int64_t way = e.lower ? 1 : -1;
    const row* from = x + (e.lower ? 0 : count - 1);
    const T* at = e.a + i * e.down + (begin + (from - x)) * e.along;
    V s[Count] = {}, t[Count] = {};
#pragma GCC unroll 1
    for (int64_t l = 0; l < count; ++l, from += way, at += way * e.along) {
      const factor<T> by = e.spread(at);
      each<Count>([&](int r) __attribute__((always_inline)) {
        const V u = by.re * (*from)[First + r], v = by.im * (*from)[First + r];
        s[r] = solves ? s[r] - u : s[r] + u, t[r] = solves ? t[r] - v : t[r] + v;
      });
    }
    each<Count>([&](int r) { sum[First + r] = subtract_add(s[r], swap_parts(t[r])); });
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

// So many rows of B, or orders, strips serve at most.
constexpr int64_t most_for_strips = 32;

// Of more rows, a triangle that is laid out for them repays where they fill whole strips of its leaf.
template<class T> int64_t whole_strips(const panel<T>& b) {
  constexpr int64_t width = 4 * lanes_per_register<T>;
  return b.free <= most_for_strips ? 0 : b.free / width * width;
}
// Between blocks, fewer than four rows add up in another order.
template<class T> bool fit_strips(const triangular<T>& e, const panel<T>& b) {
  return b.right && b.free <= most_for_strips && (e.order <= 8 || (e.order <= most_for_strips && b.free >= 4));
}

// All of a B.
template<task What, class T, class Work>
void by_strips_of_rows(const triangular<T>& e, const panel<T>& b, const Work& work) {
  constexpr int L = lanes_per_register<T>, most = is_complex<T> ? 11 : 8;
  const auto strip = [&]<int R>(int64_t j, int64_t last)
                         __attribute__((noinline)) {  // or all callers would make room for them
                           strip_of_rows<What, R, T> rows(e, b, j, last);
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

template<task What, class T> void by_strips_of_rows(const triangular<T>& e, const panel<T>& b) {
  by_strips_of_rows<What>(e, b, [](auto& rows) { rows.run(); });
}

}  // namespace qor
