// The inner loops of level 2 and of the LAPACK kernels. A pass goes once down a few
// columns of A and does one of three things:
//
//   update(rows, {a0, a1}, {t0, t1}, y);                 // y += a0*t0 + a1*t1, a row at a time, left to right
//   sums<O>(rows, {a0, a1}, x, s);                       // s[c] += column c times x, added in the order O
//   update_and_sum<O>(rows, {a0, a1}, {t0, t1}, y, x, s);
//
// The columns are pointers to their first row, or strided<const T> walks (from the far end, say); x and y are
// contiguous or strided walks from that row. One order serves all columns, or each is given its own:
// sums<leading<T>, trailing<T>>; and so does x: std::array{x0, x1}. A sum starts from what s holds and so runs on over
// several passes.
// What else a pass may do differently stands in a `manner`, given first: update<manner{.minus = true}>(...).
#pragma once
#include <array>
#include <cassert>

#include "blas/prefetch.h"
#include "columns.h"
#include "numeric/caches.h"
#include "numeric/ordered_sum.h"
#include "vectors.h"

namespace qor::blas {

struct manner {
  bool minus = false;  // every finished product is subtracted: solves
  bool conjugate = false;  // the sums take conj(A); the update never does
  bool terms_first = false;  // a row adds up its products first and joins y last
  bool apart = false;  // a row adds up the products with re(t) and those with im(t) apart, then joins both to y
  int from_memory = 0;  // the columns come from memory, see beyond_caches; the next pass takes those behind them (1) or
                        // before them (-1)
  bool aligned = false;  // every column begins on 16 bytes, which single complex ones make use of
};

// Whether all columns of single complex values begin on 16 bytes.
template<class T> inline bool is_aligned(const T* a, int64_t lda) {
  return is_complex<T> && sizeof(T) == 8 && (reinterpret_cast<uintptr_t>(a) | lda * sizeof(T)) % 16 == 0;
}

// The orders of the long sums, by the company in which a column is summed.
template<class T> inline constexpr bool is_wide = sizeof(T) == 16;  // one element fills a register
inline constexpr sum_order running{};
template<class T>
inline constexpr sum_order of_four{lanes_per_register<T>, 1, lanes_per_register<T>};  // one of four columns
template<class T>
inline constexpr sum_order leading =  // the first of a pair; also a lone symmetric column
    is_wide<T> ? running : sum_order{lanes_per_register<T>, is_complex<T> ? 1 : 2, is_complex<T> ? 4 : 8};
template<class T>
inline constexpr sum_order trailing =  // the second of a pair
    is_wide<T> ? running : sum_order{lanes_per_register<T>, 1, is_complex<T> ? 4 : 8};
template<class T, bool Conjugated = false>
inline constexpr sum_order alone =  // a column beside such pairs
    is_wide<T>      ? Conjugated ? running : sum_order{1, 4, 4, join::in_order}
         : is_complex<T> ? sum_order{lanes_per_register<T>, 1, 8, join::pairs, join::halves, leftover::second_round}
                    : sum_order{lanes_per_register<T>, 8 / lanes_per_register<T>, 8};

// A sum that its caller finishes: the lanes are not joined, rows that fill no register went to lane 0, and a
// complex sum keeps the products with re(x) and those with im(x) apart.
template<class T> struct open_sum {
  register_of<T> lanes = {};
};
template<class R> struct open_sum<complex_value<R>> {
  register_of<complex_value<R>> by_re = {}, by_im = {};
};

// What the passes are made of, for loops that are none.

// A register of complex values with either part twice: a load doubles it for nothing, while a shuffle takes the place
// of an addition. Two single complex values must stand on 16 bytes for that: `Aligned`.
template<class V> struct parts_twice {
  V re, im;
};
template<class T, bool Aligned = false> inline constexpr bool comes_in_parts = is_complex<T> && (is_wide<T> || Aligned);
template<class T, bool Aligned = false>
using column_register = std::conditional_t<comes_in_parts<T, Aligned>, parts_twice<register_of<T>>, register_of<T>>;
template<int L, bool Aligned = false, class A> inline auto load_column(const A& a, int64_t k) {
  using T = std::decay_t<decltype(a[k])>;
  if constexpr (!comes_in_parts<T, Aligned>) return load_rows<L>(a, k);
  else if constexpr (is_wide<T>) return parts_twice<f64x2>{_mm_loaddup_pd(&a[k].re), _mm_loaddup_pd(&a[k].im)};
  else {
    assert(L == 1 || reinterpret_cast<uintptr_t>(&a[k]) % 16 == 0);
    const f32x4 v = L == 1 ? (f32x4)load_one(&a[k]) : _mm_load_ps(&a[k].re);
    return parts_twice<f32x4>{real_twice(v), imag_twice(v)};
  }
}

template<int L, class T> inline auto load_rows(const prefetching_column<T>& a, int64_t k) {
  return a.prefetch(k), load_rows<L>(a.at, k);
}
template<int L, bool Aligned = false, class T> inline auto load_column(const prefetching_column<T>& a, int64_t k) {
  return a.prefetch(k), load_column<L, Aligned>(a.at, k);
}

// One register of x, split once for all columns: the product of it and a register of a column, or of its conjugate.
template<class T, bool Conjugate, bool InParts = comes_in_parts<T>> struct row_factor {
  register_of<T> x;
  explicit row_factor(const register_of<T>& x) : x(x) {}
  register_of<T> operator*(const register_of<T>& a) const { return x * a; }
};
template<bool Conjugate> struct row_factor<cfloat, Conjugate, false> {
  f32x4 re, im;
  explicit row_factor(const f32x4& x) : re(real_twice(x)), im(imag_twice(x)) {
    if constexpr (Conjugate) re = conj_parts(re);
  }
  f32x4 operator*(const f32x4& a) const {
    if constexpr (Conjugate) return re * a + im * swap_parts(a);
    else return subtract_add(re * a, im * swap_parts(a));
  }
};
template<class T, bool Conjugate> struct row_factor<T, Conjugate, true> {
  using V = register_of<T>;
  V x, crossed;
  explicit row_factor(const V& x) : x(x), crossed(swap_parts(x)) {
    if constexpr (Conjugate) crossed = conj_parts(crossed);
  }
  V operator*(const parts_twice<V>& a) const {
    if constexpr (Conjugate) return a.re * x + a.im * crossed;
    else return subtract_add(a.re * x, a.im * crossed);
  }
};
// The same for one value that meets every row.
template<class T, bool InParts = comes_in_parts<T>> struct column_factor : factor<T> {
  using factor<T>::factor;
};
template<class T> struct column_factor<T, true> {
  using V = register_of<T>;
  V t, turned;
  explicit column_factor(const T& value) : t(value_in_each_lane(value)), turned(swap_parts(conj_parts(t))) {}
  V operator*(const parts_twice<V>& a) const { return a.re * t + a.im * turned; }
  static f32x4 value_in_each_lane(const cfloat& v) { return f32x4{v.re, v.im, v.re, v.im}; }
  static f64x2 value_in_each_lane(const cdouble& v) { return f64x2{v.re, v.im}; }
};

// Loads what a register holds already: a product takes the place of one of its factors.
template<class V> inline V load_again(const void* from) {
  V v;
  asm("movups %1, %0" : "=x"(v) : "m"(*static_cast<const char(*)[sizeof(V)]>(from)));
  return v;
}

using qor::keep_in_register;
template<class V> inline void keep_in_register(parts_twice<V>& v) { keep_in_register(v.re), keep_in_register(v.im); }

template<bool Minus, class V> inline void accumulate(V& sum, const V& term) {
  if constexpr (Minus) sum = sum - term;
  else sum = sum + term;
}

// A number that a lambda takes as a constant.
template<int N> inline constexpr std::integral_constant<int, N> constant;

// work(0) .. work(N-1), the numbers being constants.
template<int N, class Work> inline QOR_INLINE void repeat(const Work& work) {
  const auto all = [&]<int... I>(std::integer_sequence<int, I...>) QOR_INLINE { (work(constant<I>), ...); };
  all(std::make_integer_sequence<int, N>{});
}

// work(0) .. work(count-1), at most N of them: a short loop takes longer to set up than to run.
template<int N, class Work> inline QOR_INLINE void up_to(int64_t count, const Work& work) {
  const auto all = [&]<int... I>(std::integer_sequence<int, I...>)
                       QOR_INLINE { static_cast<void>(((I < count && (work(I), true)) && ...)); };
  all(std::make_integer_sequence<int, N>{});
}

// work(count), the number being a constant of 1 .. N. Returns whether it is one.
template<int N, class Work> inline QOR_INLINE bool with_constant(int64_t count, const Work& work) {
  const auto any = [&]<int... I>(std::integer_sequence<int, I...>)
                       QOR_INLINE { return ((count == I + 1 && (work(constant<I + 1>), true)) || ...); };
  return any(std::make_integer_sequence<int, N>{});
}

// A complex dot product as level 1 forms it: the products of like parts and those of unlike ones are summed apart.
template<class T> struct dot_in_parts {
  using V = register_of<T>;
  V like = {}, unlike = {};
  void add(const V& a, V x) {
    keep_in_register(x);  // or x is loaded twice
    accumulate<false>(like, a * x), accumulate<false>(unlike, swap_parts(a) * x);
  }
  template<bool Conjugate> V joined() const {  // in the first lane
    V left, right;  // what came with re(a) and im(a): (like, unlike) each
    if constexpr (sizeof(T) == 16) left = _mm_unpacklo_pd(like, unlike), right = _mm_unpackhi_pd(like, unlike);
    else {
      const V both = (V)_mm_movelh_ps(like, unlike) + (V)_mm_movehl_ps(unlike, like);
      left = _mm_shuffle_ps(both, both, 0x08), right = _mm_shuffle_ps(both, both, 0x0d);
    }
    return V{} + (Conjugate ? conj_parts(left) + right : subtract_add(left, right));
  }
  friend dot_in_parts operator+(const dot_in_parts& a, const dot_in_parts& b) {
    return {a.like + b.like, a.unlike + b.unlike};
  }
};

// x alpha, a factor for a pass. Complex ones are stored in one piece, as it will load them: it would wait for halves.
template<class T> inline T scaled(const T& x, const T& alpha) {
  if constexpr (!is_complex<T>) return x * alpha;
  T t;
  store_one(&t, factor<T>(alpha) * load_one(&x));
  return t;
}

namespace detail {

template<class V> inline V loaded(V v) {
  keep_in_register(v);
  return v;
}

template<class Factor> inline const Factor& of_column(const Factor& x, int) { return x; }
template<class Factor, size_t K> inline const Factor& of_column(const std::array<Factor, K>& x, int c) { return x[c]; }

struct nothing {};  // in place of y where a pass only sums
struct no_factor {
  template<class T> explicit no_factor(T) {}
};

template<manner M, class T, class Factor, class Column, int K>
inline void update_row(register_of<T>& y, const Factor (&t)[K], const Column (&a)[K]) {
  using V = register_of<T>;
  if constexpr (M.apart) {
    V by_re = a[0] * t[0].re, by_im = a[0] * conj_parts(t[0].im);
#pragma GCC unroll 8
    for (int c = 1; c < K; ++c) {
      V re = a[c] * t[c].re, im = a[c] * conj_parts(t[c].im);
      keep_in_register(re), keep_in_register(im);  // or the sums are copied from register to register
      by_re = by_re + re, by_im = by_im + im;
    }
    by_im = swap_parts(by_im);
    y = K >= 4 ? by_re + (by_im + y) : (by_re + y) + by_im;
  } else if constexpr (M.terms_first) {
    V terms = t[0] * a[0];
#pragma GCC unroll 8
    for (int c = 1; c < K; ++c) terms = terms + t[c] * a[c];
    accumulate<M.minus>(y, terms);
  } else {
#pragma GCC unroll 8
    for (int c = 0; c < K; ++c) accumulate<M.minus>(y, t[c] * a[c]);
  }
}

// Zeros behind x. The instruction that the compiler takes for it would wait for
// what its target held before: the last sum.
template<class T> inline register_of<T> first_lane(T x) {
  if constexpr (sizeof(T) == 16) return f64x2{x.re, x.im};
  else if constexpr (sizeof(T) == 8) return (register_of<T>)f64x2{std::bit_cast<double>(x)};
  else return (f32x4)_mm_and_ps(broadcast(x), (f32x4)_mm_set_epi32(0, 0, 0, -1));
}

template<class T> inline register_of<T> next_lane(const register_of<T>& v) {  // in the first lane
  if constexpr (sizeof(T) == 4) return __builtin_shufflevector(v, v, 1, 2, 3, 0);
  else return upper_half(v);
}

template<sum_order O, class T> inline T joined_sum(const register_of<T>* part) {
  register_of<T> own[O.registers];
#pragma GCC unroll 8
  for (int r = 0; r < O.registers; ++r) own[r] = part[r];
  const register_of<T> across = qor::detail::joined<O.across_registers>(own);
  if constexpr (O.lanes == 1) return lane<T, lanes_per_register<T>>(across, 0);
  else return join_lanes<O.across_lanes, T, O.lanes>(across);
}

// Columns C... side by side, and y, which takes each row of them times their factors. One of the three functions behind
// rows_at goes down them. InParts: either part of a factor takes the column as it is.
template<manner M, bool InParts, class T, class A, class Y, int... C> struct columns_abreast {
  static constexpr int K = sizeof...(C), W = lanes_per_register<T>;
  static constexpr bool updates = !std::is_same_v<Y, nothing>, prefetches = M.from_memory != 0 && K > 1;
  // A loop over so few columns fills little more than one line of code or two, and takes up to half as long again where
  // only its end stands on the next line. With two registers of rows at a time it runs alike everywhere.
  static constexpr bool short_loop = K > 1 && K <= 4;
  using V = register_of<T>;
  using column_or_rows = std::conditional_t<InParts, V, column_register<T, M.aligned>>;
  using factor_or_none = std::conditional_t<!updates, no_factor,
      std::conditional_t<M.apart, factor<T>, column_factor<T, comes_in_parts<T, M.aligned>>>>;

  const factor_or_none factors[K];
  const A columns[K];  // a copy that no store to y can change: it stays in registers
  const Y y;
  const int64_t rows;
  prefetcher<T, K> ahead;

  QOR_INLINE columns_abreast(int64_t rows, const A (&a)[K], const T* t, Y y)
      : factors{factor_or_none(updates ? t[C] : T{})...}, columns{a[C]...}, y(y), rows(rows) {
    if constexpr (prefetches) ahead = {0, rows, M.from_memory * std::abs(columns[1] - columns[0])};
  }

  // Rows k .. k+Rows-1 of every column: `collect` adds them to the sums, then they go to y. A single row stands in the
  // first lane of its register; what the other lanes hold never counts.
  template<int Rows, class Collect> QOR_INLINE void rows_at(int64_t k, const Collect& collect) const {
    if constexpr (prefetches)
      if (k % per_cache_line<T> == 0) (__builtin_prefetch(columns[C] + ahead.of(k)), ...);
    const auto rows_of = [k](const A& a) QOR_INLINE {
      if constexpr (InParts) return loaded(load_rows<Rows>(a, k));
      else return load_column<Rows, M.aligned>(a, k);
    };
    const column_or_rows column[K] = {rows_of(columns[C])...};
    collect(column);
    if constexpr (updates) {
      V row = load_rows<Rows>(y, k);
      update_row<M, T>(row, factors, column);
      store_rows<Rows>(y, k, row);
    }
  }

  QOR_INLINE void update() const {
    const auto no_sums = [](auto&&) {};
    int64_t k = 0;
    if constexpr (short_loop)
      for (; k + 2 * W <= rows; k += 2 * W) rows_at<W>(k, no_sums), rows_at<W>(k + W, no_sums);
    for (; k + W <= rows; k += W) rows_at<W>(k, no_sums);
    if constexpr (W > 1)
      for (; k < rows; ++k) rows_at<1>(k, no_sums);
  }

  template<class X> QOR_INLINE void sum_by_lanes(X x, open_sum<T>* sums) const {
    open_sum<T> total[K] = {sums[C]...};
    const auto add = [&](int64_t k, auto count) QOR_INLINE {
      rows_at<count>(k, [&](const auto& column) QOR_INLINE {
        const V x_k = load_rows<count>(x, k);
#pragma GCC unroll 8
        for (int c = 0; c < K; ++c) {
          if constexpr (is_complex<T>)
            accumulate<M.minus>(total[c].by_re, real_twice(x_k) * column[c]),
                accumulate<M.minus>(total[c].by_im, imag_twice(x_k) * column[c]);
          else accumulate<M.minus>(total[c].lanes, x_k * column[c]);
        }
      });
    };
    int64_t k = 0;
    for (; k + W <= rows; k += W) add(k, constant<W>);
    if constexpr (W > 1)
      for (; k < rows; ++k) add(k, constant<1>);
    ((sums[C] = total[C]), ...);
  }

  template<sum_order... O, class X> QOR_INLINE void sum_in_order(X x, T* sums, int64_t lead = 0) const {
    constexpr sum_order given[] = {O...}, order[K] = {given[sizeof...(O) == K ? C : 0]...};
    constexpr int L = order[0].lanes, block = order[0].block, most = std::max({O.registers...});
    static_assert((L == 1 || L == W) && ((O.lanes == L && O.block == block && O.rest == order[0].rest) && ...),
        "the columns of a pass share its rounds");
    static_assert(order[0].rest == leftover::one_by_one || order[0].rest == leftover::second_round);
    using by = row_factor<T, M.conjugate, comes_in_parts<T, M.aligned>>;

    V total[K] = {first_lane(sums[C])...};
    // Calls add(x, column) with the factors that rows k .. k+count-1 of x are for each column.
    const auto with_x = [&](int64_t k, auto count, const auto& add) QOR_INLINE {
      rows_at<count>(k, [&](const auto& column) QOR_INLINE {
        if constexpr (requires { x.size(); }) add(std::array{by(load_rows<count>(x[C], k))...}, column);
        else add(by(load_rows<count>(x, k)), column);
      });
    };
    int64_t k = -lead;
    const auto one_by_one = [&](int64_t end) QOR_INLINE {
      for (; k < end; ++k)
        with_x(k, constant<1>, [&](const auto& x, const auto& column) QOR_INLINE {
          (accumulate<M.minus>(total[C], of_column(x, C) * column[C]), ...);
        });
    };
    const auto round = [&](int64_t end, auto size) QOR_INLINE {
      V part[K][most] = {};
      ((part[C][0] = total[C]), ...);
      const auto rounds_of = [&](auto rows) QOR_INLINE {
        for (; k + rows <= end; k += rows)
          repeat<rows / L>([&](auto v) QOR_INLINE {
            with_x(k + v * L, constant<L>, [&](const auto& x, const auto& column) QOR_INLINE {
              (accumulate<M.minus>(part[C][v % order[C].registers], of_column(x, C) * column[C]), ...);
            });
          });
      };
      if constexpr (short_loop && std::is_same_v<real_of<T>, double> && size == L) rounds_of(constant<2 * size>);
      rounds_of(size);
      ((total[C] = first_lane(joined_sum<order[C], T>(part[C]))), ...);
    };
    one_by_one(0);
    if (block > 1 && rows >= block) round(rows / block * block, constant<block>);
    if constexpr (order[0].rest == leftover::second_round)
      if (rows - k >= L) round(k + (rows - k) / L * L, constant<L>);
    // Rows that no round takes: products are still formed by registers, and added one at a time. A solution has just
    // stored these rows as single values, for which a register would wait.
    if constexpr (W == 4 && block != W && !M.minus)
      for (; k + W <= rows; k += W)
        with_x(k, constant<W>, [&](const auto& x, const auto& column) QOR_INLINE {
          V products[K] = {of_column(x, C) * column[C]...};
          for (int i = 0; i < W; ++i)
            ((accumulate<M.minus>(total[C], products[C]), products[C] = next_lane<T>(products[C])), ...);
        });
    one_by_one(rows);
    ((sums[C] = lane<T, W>(total[C], 0)), ...);
  }
};

template<manner M, bool Open = false, class T, int K, class A, class Y>
inline QOR_INLINE auto abreast(int64_t rows, const A (&a)[K], const T* t, Y y) {
  constexpr bool in_parts = M.apart || (Open && is_complex<T>);
  return [&]<int... C>(std::integer_sequence<int, C...>) QOR_INLINE {
    return columns_abreast<M, in_parts, T, A, Y, C...>(rows, a, t, y);
  }(std::make_integer_sequence<int, K>{});
}

}  // namespace detail

// The lanes of as many registers as one has lanes, joined by halves: one sum a lane.
template<class T> inline QOR_INLINE register_of<T> joined_each(const register_of<T>* v) {
  using V = register_of<T>;
  if constexpr (lanes_per_register<T> == 4) {
    const auto halves = [](const V& a, const V& b) { return (V)_mm_movelh_ps(a, b) + (V)_mm_movehl_ps(b, a); };
    const V a = halves(v[0], v[1]), b = halves(v[2], v[3]);
    return (V)_mm_shuffle_ps(a, b, 0x88) + (V)_mm_shuffle_ps(a, b, 0xdd);
  } else if constexpr (lanes_per_register<T> == 2)
    return (V)_mm_unpacklo_pd((f64x2)v[0], (f64x2)v[1]) + (V)_mm_unpackhi_pd((f64x2)v[0], (f64x2)v[1]);
  else return v[0];
}

template<manner M = manner{}, int K, class A, class T, class Y>
inline void update(int64_t rows, const A (&a)[K], const T (&t)[K], Y y) {
  detail::abreast<M>(rows, a, t, y).update();
}

template<manner M, sum_order... O, int K, class A, class X, class T>
inline void sums(int64_t rows, const A (&a)[K], X x, T (&s)[K]) {
  detail::abreast<M, false, T>(rows, a, nullptr, detail::nothing{}).template sum_in_order<O...>(x, s);
}
template<sum_order... O, int K, class A, class X, class T>
inline void sums(int64_t rows, const A (&a)[K], X x, T (&s)[K]) {
  sums<manner{}, O...>(rows, a, x, s);
}
// The same without a call, for few rows: sums would wait on their way through memory.
template<manner M, sum_order... O, int K, class A, class X, class T>
inline QOR_INLINE void sums_here(int64_t rows, const A (&a)[K], X x, T (&s)[K]) {
  detail::abreast<M, false, T>(rows, a, nullptr, detail::nothing{}).template sum_in_order<O...>(x, s);
}
template<manner M = manner{}, int K, class A, class X, class T>
inline void sums(int64_t rows, const A (&a)[K], X x, open_sum<T> (&s)[K]) {
  detail::abreast<M, true, T>(rows, a, nullptr, detail::nothing{}).sum_by_lanes(x, s);
}

template<manner M, sum_order... O, int K, class A, class T, class Y, class X>
inline void update_and_sum(int64_t rows, const A (&a)[K], const T (&t)[K], Y y, X x, T (&s)[K]) {
  detail::abreast<M>(rows, a, t, y).template sum_in_order<O...>(x, s);
}
template<sum_order... O, int K, class A, class T, class Y, class X>
inline void update_and_sum(int64_t rows, const A (&a)[K], const T (&t)[K], Y y, X x, T (&s)[K]) {
  update_and_sum<manner{}, O...>(rows, a, t, y, x, s);
}
// The same for `lead` more rows, those before: they join the sums one by one, and first.
template<manner M, sum_order... O, int K, class A, class T, class Y, class X>
inline void update_and_sum_after(int64_t lead, int64_t rows, const A (&a)[K], const T (&t)[K], Y y, X x, T (&s)[K]) {
  detail::abreast<M>(rows, a, t, y).template sum_in_order<O...>(x, s, lead);
}
template<manner M, int K, class A, class T, class Y, class X>
inline void update_and_sum(int64_t rows, const A (&a)[K], const T (&t)[K], Y y, X x, open_sum<T> (&s)[K]) {
  detail::abreast<M, true>(rows, a, t, y).sum_by_lanes(x, s);
}

}  // namespace qor::blas
