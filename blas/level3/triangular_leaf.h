// The small triangles at the end of the walk. Lanes run along B's free direction, so that each value adds up by
// itself, in the order that its rule says.
#pragma once
#include "numeric/caches.h"
#include "numeric/neighbours.h"
#include "numeric/ordered_sum.h"
#include "trans/tile.h"
#include "triangular_walk.h"

namespace qor {

// Runs body(first row, distance of rows, values of a row) for as many of b's values as the first cache holds. Rows that
// don't lie side by side are brought together in a buffer, whose rows have a distance that compilers know.
template<int64_t limit, class T, class Body> void by_cachefuls(const panel<T>& b, int64_t order, const Body& body) {
  constexpr int64_t line = per_cache_line<T>,
                    pitch = in_first_cache / sizeof(T) / limit - line;  // rows apart in the cache too
  if (b.right) {
    const int64_t most = in_first_cache / sizeof(T) / order / line * line;
    for (int64_t j = 0; j < b.free; j += most) body(b.b + j, b.ld, std::min(most, b.free - j));
    return;
  }
  alignas(64) T rows[limit * pitch];
  for (int64_t j = 0, count; j < b.free; j += count) {
    count = std::min(pitch, b.free - j);
    T* const from = b.columns({j, j + count}).b;
    // The last few columns pass by themselves: as part of whole registers they would hold up those who read them.
    const int64_t whole = count / lanes_per_register<T> * lanes_per_register<T>;
    transpose_tile(whole, order, unchanged<T>{}, from, b.ld, rows, pitch);
    transpose_tile(count - whole, order, unchanged<T>{}, from + whole * b.ld, b.ld, rows + whole, pitch);
    body(rows, std::integral_constant<int64_t, pitch>(), count);
    transpose_tile(order, whole, unchanged<T>{}, rows, pitch, from, b.ld);
    transpose_tile(order, count - whole, unchanged<T>{}, rows + whole, pitch, from + whole * b.ld, b.ld);
  }
}

// body(W, strip) for W of some neighbouring values at a time: each width takes what the one before has left.
template<int... Widths, class T, class Body>
inline __attribute__((always_inline)) void each_strip(T* b, int64_t count, const Body& body) {
  T* const end = b + count;
  const auto strips = [&](auto width) __attribute__((always_inline)) {
    for (; b + width <= end; b += width) body(width, b);
  };
  (strips(std::integral_constant<int, Widths>()), ...);
}

namespace detail {
template<class T, int W> constexpr bool in_registers = W >= lanes_per_register<T>;
// A single complex value in half a register is quicker than its two parts by themselves.
template<class T, int W> constexpr bool half_filled = std::is_same_v<T, cfloat> && W == 1;
template<class T, int W>
using strip_value =
    std::conditional_t<in_registers<T, W> || half_filled<T, W>, neighbours<T, half_filled<T, W> ? 2 : W>, T>;
template<int W, class T> inline strip_value<T, W> row_at(const T* x) {
  if constexpr (half_filled<T, W>) return {load_one(x)};
  else if constexpr (in_registers<T, W>) return neighbours<T, W>::load_from(x);
  else return *x;
}
template<int W, class T> inline void put_row(T* x, const strip_value<T, W>& v) {
  if constexpr (half_filled<T, W>) store_one(x, v.part[0]);
  else if constexpr (in_registers<T, W>) v.store_to(x);
  else *x = v;
}
// E(i, k) times a row, as the next term of a sum; or less it.
template<int W, bool Subtracted = false, class Triangle, class T>
inline auto times_row(const Triangle& e, int64_t i, int64_t k, const T* x) {
  if constexpr (half_filled<T, W>) {
    const auto product = e.spread(i, k) * row_at<W>(x);
    return Subtracted ? -product : product;
  } else if constexpr (in_registers<T, W>) return multiple<T, Subtracted>{e.spread(i, k), x};
  else return Subtracted ? -(e(i, k) * *x) : e(i, k) * *x;
}
// x, but `instead` where `old` is zero.
template<class E> inline E unless_zero(const E& old, const E& x, const E& instead) {
  if constexpr (requires { old.part; })
    return E::each([&](int i) { return old.part[i] == 0 ? instead.part[i] : x.part[i]; });
  else return old == 0 ? instead : x;
}
}  // namespace detail

// alpha E laid out row by row for a leaf, conjugated already. Single precision would spend an instruction on spreading
// each real number over a register, and has it stand twice: one load then does the rest.
template<class T, int64_t limit> struct leaf_triangle {
  static constexpr bool twice = std::is_same_v<real_of<T>, float>;
  using kept = std::conditional_t<twice, f32x4, T>;
  int64_t order;
  bool lower, unit;
  alignas(16) kept value[limit * limit];

  leaf_triangle() = default;
  explicit leaf_triangle(const triangular<T>& e, const T& alpha = T{1}) { lay_out(e, alpha); }
  void lay_out(const triangular<T>& e, const T& alpha = T{1}) {
    order = e.order, lower = e.lower, unit = e.unit && is_one(alpha);
    const int64_t down = e.as_stored ? 1 : e.ld, along = e.as_stored ? e.ld : 1;
    const auto rows = [&](const auto& change) {
      const T* row = e.a + (lower ? 0 : e.unit * along);
      kept* to = value;
      for (int64_t i = 0; i < order; ++i, row += lower ? down : down + along, to += order) {
        const T* from = row;
        for (kept *at = to + (lower ? 0 : i + e.unit), *const end = to + (lower ? i + !e.unit : order); at < end;
            ++at, from += along) {
          *at = keep(change(*from));
          asm("" : "+r"(from));  // rows are too short for what a vector loop has to prepare
        }
        if (e.unit) to[i] = keep(alpha);
      }
    };
    if (is_one(alpha) && !e.conjugates) rows([](const T& x) { return x; });
    else if (!e.conjugates) rows([&](const T& x) { return alpha * x; });
    else if (is_one(alpha)) rows([](const T& x) { return conj(x); });
    else rows([&](const T& x) { return alpha * conj(x); });
  }
  static kept keep(const T& x) {
    if constexpr (!twice) return x;
    else if constexpr (is_complex<T>) return kept{x.re, x.re, x.im, x.im};
    else return broadcast(x);
  }
  T operator()(int64_t i, int64_t k) const {
    const kept& x = value[i * order + k];
    if constexpr (!twice) return x;
    else if constexpr (is_complex<T>) return {x[0], x[2]};
    else return x[0];
  }
  factor<T> spread(int64_t i, int64_t k) const { return spread(value[i * order + k]); }
  static factor<T> spread(const kept& x) {
    const auto half = [&](int i) {
      return register_of<T>(broadcast(load<double>(reinterpret_cast<const char*>(&x) + 8 * i)));
    };
    factor<T> f;
    if constexpr (is_complex<T>) f.re = half(0), f.im = half(1);
    else f.value = half(0);
    return f;
  }
  void invert_diagonal() {
    for (int64_t i = 0; !unit && i < order; ++i) value[i * (order + 1)] = keep(quotient(T{1}, (*this)(i, i)));
  }
};

template<int W, class T> inline void put_quotients(T* to, const detail::strip_value<T, W>& x, const divisor<T>& by) {
  if constexpr (std::is_same_v<T, cdouble>) x.store_to(to), by.divide(W, to);
  else detail::put_row<W>(to, x / by);
}

// start + terms 0 .. n-1 by an order of additions. A register's lanes, each a strip here, are added up one after the
// other unless they fit into the registers side by side.
template<sum_order O, class E, class Terms>
inline __attribute__((always_inline)) E sum_of_rows(int64_t n, const Terms& term, E sum) {
  constexpr int L = O.lanes;
  int64_t whole = 0;
  if constexpr (L > 1 && requires { sum.part; } && O.registers == 1 && O.block == L && O.rest == leftover::one_by_one) {
    whole = n / L * L;
    const auto lane = [&](int64_t first, E all) __attribute__((always_inline)) {
      for (int64_t q = first; q < whole; q += L) all = all + term(q);
      return all;
    };
    if (whole && L == 2) sum = lane(0, sum) + lane(1, E{});
    if (whole && L == 4 && E::registers <= 2) {
      E part[4] = {sum};
      for (int64_t q = 0; q < whole; q += 4)
        part[0] = part[0] + term(q), part[1] = part[1] + term(q + 1), part[2] = part[2] + term(q + 2),
        part[3] = part[3] + term(q + 3);
      sum = (part[0] + part[2]) + (part[1] + part[3]);
    } else if (whole && L == 4) {
      sum = lane(0, sum) + lane(2, E{});
      const E odd = lane(1, E{});
      sum = sum + (odd + lane(3, E{}));
    }
  } else if constexpr (L * O.registers > 1) return ordered_sum<O, E>(n, term, sum);
#pragma GCC unroll 2
  for (int64_t q = whole; q < n; ++q) sum = sum + term(q);
  return sum;
}

// Two rows of a triangle that meet four registers of each row of B: a number of E serves four sums. The steps are
// written out: the processor has loads to spare and is slow to copy what it has just loaded, so that registers are
// loaded twice, but compilers would take a pointer for each. Numbers come as a leaf_triangle keeps them.
typedef double eight_bytes __attribute__((may_alias));
struct __attribute__((may_alias)) line_of_cache {
  char bytes[64];
};
template<class V> struct pair_of_rows {
  V s0{}, s1{}, s2{}, s3{}, t0{}, t1{}, t2{}, t3{};
};
#define PAIR_PART(op, p, i)                                                                             \
  "movup" p " 16*" #i "(%[b]), %[x]\n movup" p " 16*" #i "(%[b]), %[y]\n mulp" p " %[e], %[x]\n mulp" p \
  " %[f], %[y]\n" op "p" p " %[x], %[s" #i "]\n" op "p" p " %[y], %[t" #i "]\n"
#define PAIR_STEP(name, R, V, op, p)                                                                                 \
  inline void name(const void* of_first, const void* of_second, const R* row, pair_of_rows<V>& sum) {                \
    V e, f, x, y;                                                                                                    \
    asm("movddup %[of_first], %[e]\n movddup %[of_second], %[f]\n" PAIR_PART(op, p, 0) PAIR_PART(op, p, 1)           \
            PAIR_PART(op, p, 2) "movup" p " 48(%[b]), %[x]\n mulp" p " %[x], %[e]\n mulp" p " %[f], %[x]\n" op "p" p \
                                " %[e], %[s3]\n" op "p" p " %[x], %[t3]"                                             \
        : [s0] "+x"(sum.s0), [s1] "+x"(sum.s1), [s2] "+x"(sum.s2), [s3] "+x"(sum.s3), [t0] "+x"(sum.t0),             \
        [t1] "+x"(sum.t1), [t2] "+x"(sum.t2), [t3] "+x"(sum.t3), [e] "=&x"(e), [f] "=&x"(f), [x] "=&x"(x),           \
        [y] "=&x"(y)                                                                                                 \
        : [of_first] "m"(*(const eight_bytes*)of_first), [of_second] "m"(*(const eight_bytes*)of_second),            \
        [b] "r"(row), "m"(*(const line_of_cache*)row));                                                              \
  }
PAIR_STEP(add_to_pair, float, f32x4, "add", "s")
PAIR_STEP(add_to_pair, double, f64x2, "add", "d")
PAIR_STEP(take_from_pair, float, f32x4, "sub", "s")
PAIR_STEP(take_from_pair, double, f64x2, "sub", "d")
#undef PAIR_STEP
#undef PAIR_PART

// The pairs of a triangle's rows. Rows and terms count from the corner where a solution begins.
template<class T, int64_t limit> struct pairs_of_triangle {
  using V = register_of<T>;
  using kept = typename leaf_triangle<T, limit>::kept;
  static constexpr int L = lanes_per_register<T>, width = 4 * L;
  const int64_t along, down, step;
  const kept* const corner;
  T* const b;

  pairs_of_triangle(const leaf_triangle<T, limit>& e, T* b, int64_t step)
      : along(e.lower ? 1 : -1),
        down(along * e.order),
        step(along * step),
        corner(e.value + (e.lower ? 0 : e.order * e.order - 1)),
        b(b + (e.lower ? 0 : (e.order - 1) * step)) {}
  factor<T> number(int64_t s, int64_t q) const { return leaf_triangle<T, limit>::spread(corner[s * down + q * along]); }

  // Rows s and s + 1: begin(first register in both rows, sums) sets out, rows 0 .. s-1 add to the sums, or s-1 .. 0 do,
  // and end(registers in both rows, their sums) puts them away.
  template<bool Subtract, class Begin, class End>
  inline __attribute__((always_inline)) void each_strip(
      int64_t s, int64_t count, bool backwards, const Begin& begin, const End& end) const {
    const int64_t forward = backwards ? -1 : 1, next = forward * along, far = forward * step,
                  start = backwards ? s - 1 : 0;
    const kept *const numbers = corner + s * down + start * along, *const last = numbers + s * next;
    const T* from = b + start * step;
    for (T *at = b + s * step, *const stop = at + count; at < stop; at += width, from += width) {
      __builtin_prefetch(at + count), __builtin_prefetch(at + step + count);  // a tall B goes on there
      pair_of_rows<V> sum;
      begin(at, at + step, sum);
      const T* row = from;
      for (const kept* e = numbers; e != last; e += 2 * next, row += 2 * far)
        if constexpr (Subtract)
          take_from_pair(e, e + down, row, sum), take_from_pair(e + next, e + next + down, row + far, sum);
        else add_to_pair(e, e + down, row, sum), add_to_pair(e + next, e + next + down, row + far, sum);
      each_register(at, at + step, sum, end);
    }
  }
  template<class Sums, class Work>
  static inline __attribute__((always_inline)) void each_register(T* first, T* second, Sums& sum, const Work& work) {
    work(first, second, sum.s0, sum.t0), work(first + L, second + L, sum.s1, sum.t1);
    work(first + 2 * L, second + 2 * L, sum.s2, sum.t2), work(first + 3 * L, second + 3 * L, sum.s3, sum.t3);
  }
};

struct solve_rule {
  sum_order order{};
  bool from_zero = false;  // the terms add up by themselves and are subtracted at once
  bool reciprocal = false;  // the diagonal holds rounded reciprocals
  bool ascending = false;  // terms by their position, not in the order of the solution
  bool neighbour_first = false;  // of a forward solve's last row: its neighbour's term comes before the others
};

// E X = B for strips of W values. All strips take a row before the next one: none waits for its own last unknown, and
// sums of equal length follow each other.
template<solve_rule R, int... Widths, class Triangle, class T, class Step>
void solve_strips(const Triangle& e, T* b, Step step, int64_t count, int64_t done = 0) {
  for (int64_t s = done; s < e.order; ++s) {
    const int64_t i = e.lower ? s : e.order - 1 - s;
    const divisor<T> by(e.unit || R.reciprocal ? T{1} : e(i, i));
    each_strip<Widths...>(b, count, [&](auto width, T* strip) __attribute__((always_inline)) {
      constexpr int W = width;
      using E = detail::strip_value<T, W>;
      const auto term = [&](int64_t q) {
        const int64_t k = R.neighbour_first && s == e.order - 1 ? (q ? q - 1 : s - 1)
                          : e.lower                             ? q
                          : R.ascending                         ? i + 1 + q
                                                                : e.order - 1 - q;
        return detail::times_row<W, !R.from_zero>(e, i, k, strip + k * step);
      };
      E x = detail::row_at<W>(strip + i * step);
      if constexpr (R.from_zero) x = x - sum_of_rows<R.order, E>(s, term, E{});
      else x = sum_of_rows<R.order, E>(s, term, x);
      if constexpr (R.reciprocal) x = e.unit ? x : E(e(i, i) * x);
      else if (!e.unit) return put_quotients<W>(strip + i * step, x, by);
      detail::put_row<W>(strip + i * step, x);
    });
  }
}

// The same for a real triangle's pairs of rows, as far as whole strips of them go:
// returns how many values of a row that is.
template<solve_rule R, bool unit, class T, int64_t limit>
int64_t solve_by_pairs(const leaf_triangle<T, limit>& e, T* b, int64_t step, int64_t count) {
  using pairs = pairs_of_triangle<T, limit>;
  using V = register_of<T>;
  const pairs all(e, b, step);
  count = count / pairs::width * pairs::width;
  int64_t s = 0;
  for (; s + 2 <= e.order; s += 2) {
    const factor<T> upper = all.number(s, s), between = all.number(s + 1, s), lower = all.number(s + 1, s + 1);
    const auto begin = [](T* first, T* second, pair_of_rows<V>& sum) __attribute__((always_inline)) {
      if constexpr (!R.from_zero)
        pairs::each_register(
            first, second, sum, [](T* first, T* second, V& s, V& t) { s = load<V>(first), t = load<V>(second); });
    };
    const auto finish = [](T* to, V x, const factor<T>& diagonal) {
      if constexpr (R.from_zero) x = load<V>(to) - x;
      if constexpr (!unit) x = R.reciprocal ? diagonal * x : x / diagonal.value;
      store(to, x);
      return x;
    };
    all.template each_strip<!R.from_zero>(
        s, count, false, begin, [&](T* first, T* second, const V& s, const V& t) __attribute__((always_inline)) {
          const V x = between * finish(first, s, upper);
          finish(second, R.from_zero ? t + x : t - x, lower);
        });
  }
  solve_strips<R, pairs::width>(e, b, step, count, s);
  return count;
}

struct multiply_rule {
  sum_order order{};
  bool diagonal_first = true;
  bool away = false;  // then away from the diagonal, else by position
  bool skips_zeros = false;  // a zero of B adds nothing and stays, whatever E holds
  bool pairs = false;  // the second row of each pair is added to +0: none of its zeros is negative
};

// B := E B for strips of W values, row by row too.
template<multiply_rule R, int... Widths, class Triangle, class T, class Step>
void multiply_strips(const Triangle& e, T* b, Step step, int64_t count, int64_t last = 0) {
  for (int64_t others = e.order - 1; others >= last; --others) {
    const int64_t i = e.lower ? others : e.order - 1 - others, first = e.lower ? 0 : i + 1;
    each_strip<Widths...>(b, count, [&](auto width, T* strip) __attribute__((always_inline)) {
      constexpr int W = width;
      using E = detail::strip_value<T, W>;
      const auto term = [&](int64_t q) {
        const int64_t k = R.away && e.lower ? i - 1 - q : first + q;
        if constexpr (R.skips_zeros) {
          const E x = detail::row_at<W>(strip + k * step);
          return detail::unless_zero(x, E(e(i, k) * x), E(-E{}));  // -0 leaves every sum as it is
        } else return detail::times_row<W>(e, i, k, strip + k * step);
      };
      const E old = detail::row_at<W>(strip + i * step);
      E own = e.unit ? old : E(e(i, i) * old), x;
      if constexpr (R.skips_zeros) own = detail::unless_zero(old, own, old);
      if (R.pairs && others % 2 == 0) own = E{} + own;
      if (R.diagonal_first || !e.lower || others == 0) x = sum_of_rows<R.order, E>(others, term, own);
      else
        x = sum_of_rows<R.order, E>(
                others - 1, [&](int64_t q) { return term(q + 1); }, E(term(0))) +
            own;  // by position
      detail::put_row<W>(strip + i * step, x);
    });
  }
}

// The same by pairs of rows, as for a solution.
template<multiply_rule R, bool unit, class T, int64_t limit>
int64_t multiply_by_pairs(const leaf_triangle<T, limit>& e, T* b, int64_t step, int64_t count) {
  using pairs = pairs_of_triangle<T, limit>;
  using V = register_of<T>;
  const pairs all(e, b, step);
  const bool away = R.away || !e.lower, by_position = !R.diagonal_first && e.lower;
  count = count / pairs::width * pairs::width;
  int64_t s = e.order / 2 * 2;
  multiply_strips<R, pairs::width>(e, b, step, count, s);
  while ((s -= 2) >= 0) {
    const factor<T> upper = all.number(s, s), between = all.number(s + 1, s), lower = all.number(s + 1, s + 1);
    const auto own = [](const T* x, const factor<T>& diagonal) { return unit ? load<V>(x) : diagonal * load<V>(x); };
    const auto begin = [&](T* first, T* second, pair_of_rows<V>& sum) __attribute__((always_inline)) {
      pairs::each_register(first, second, sum, [&](T* first, T* second, V& s, V& t) __attribute__((always_inline)) {
        if (by_position) return void(s = t = -V{});  // leaves every sum as it is
        s = own(first, upper), t = own(second, lower);
        if (R.pairs) s = V{} + s;
        if (away) t += between * load<V>(first);
      });
    };
    all.template each_strip<false>(
        s, count, away, begin, [&](T* first, T* second, V s, V t) __attribute__((always_inline)) {
          if (!away) t += between * load<V>(first);
          if (by_position) s += own(first, upper), t += own(second, lower);
          store(first, s), store(second, t);
        });
  }
  return count;
}

// The triangle of a call, from its letters.
template<class T>
triangular<T> triangle_of_call(bool left, char uplo, char transa, char diag, int64_t order, const T* a, int64_t lda) {
  const bool upper = same_letter(uplo, 'U'), plain = same_letter(transa, 'N'), as_stored = left == plain;
  return {a, lda, order, as_stored, upper != as_stored, same_letter(diag, 'U'),
      is_complex<T> && !plain && !same_letter(transa, 'T')};
}

}  // namespace qor
