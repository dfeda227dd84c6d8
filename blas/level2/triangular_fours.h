// Triangular matrices in groups of four columns beside each other: the rows outside the group meet all four in one
// pass, and the triangle on the group's own rows is worked off element by element. Storage is any of columns.h.
#pragma once
#include "columns.h"
#include "numeric/caches.h"
#include "numeric/divisor.h"
#include "passes.h"

namespace qor::blas {

// The case as template arguments: work.template operator()<op, stored>(). A real matrix has no conjugate of its own.
template<class T, class Work> inline QOR_INLINE void with_case(const triangular_options& o, const Work& work) {
  const auto of = [&]<transposition Op>() QOR_INLINE {
    if (o.stored == triangle::upper) work.template operator()<Op, triangle::upper>();
    else work.template operator()<Op, triangle::lower>();
  };
  constexpr transposition conjugated = is_complex<T> ? transposition::conjugated : transposition::transposed;
  if (o.op == transposition::none) of.template operator()<transposition::none>();
  else if (o.op == transposition::conjugated) of.template operator()<conjugated>();
  else of.template operator()<transposition::transposed>();
}

// What a solution becomes by its diagonal element. Double complex parts come through memory from another unit, one by
// one: fetched together, as the compiler likes to, they would be waited for.
template<class T> inline T over_diagonal(const T& a, const T& b) {
  if constexpr (std::is_same_v<T, cfloat>) return divisor<T>(b)(a);
  T q = quotient(a, b);
  if constexpr (is_wide<T>) keep_in_register(q.re), keep_in_register(q.im);
  return q;
}

// The order in which a result takes its terms from the group's own rows. Terms of a product are numbered by their
// distance from the diagonal, those of a solution in the order in which the group is solved.
struct product_order {
  int four[4], three[3];
  bool four_in_pairs = false;  // the first two, the last two, then both sums
};
inline constexpr product_order outwards{{0, 1, 2, 3}, {0, 1, 2}}, diagonal_last{{1, 2, 3, 0}, {0, 1, 2}};

struct solution_order {
  int three[3], two[2];
  bool by_number = true;  // how rows outside take the four columns; else as solved
};
inline constexpr solution_order as_solved{{0, 1, 2}, {0, 1}, false}, first_one_first{{0, 1, 2}, {0, 1}},
    first_one_last{{1, 2, 0}, {1, 0}}, latest_first{{2, 1, 0}, {1, 0}};

template<transposition Op, triangle Stored, class Columns, class X> struct triangular_walk {
  using T = std::decay_t<decltype(std::declval<X>()[0])>;
  static constexpr bool plain = Op == transposition::none, conjugated = Op == transposition::conjugated,
                        upper = Stored == triangle::upper;
  static constexpr bool towards_end = plain == upper;  // result i needs the elements from i on, not up to i
  static constexpr bool packed = std::is_same_v<Columns, packed_columns<const T>>;
  Columns a;
  int64_t n;
  bool unit;
  X x;

  // Columns j .. j+K-1 from row j on. Their square stands on the diagonal, the other rows are outside.
  template<int K> struct group {
    int64_t j;
    const T* column[K];
    const T* at(int i, int k) const { return plain ? column[k] + i : column[i] + k; }
    T operator()(int i, int k) const { return conj_if<conjugated>(*at(i, k)); }  // op(A)
    const T* outside(int k) const { return column[k] + (upper ? -j : K); }
  };
  template<int K> group<K> columns_from(int64_t j) const {
    group<K> g;
    g.j = j, g.column[0] = a(j) + j;
    for (int k = 1; k < K; ++k) g.column[k] = g.column[k - 1] + a.to_next(j + k - 1);
    return g;
  }
  template<int K> int64_t first_outside(const group<K>& g) const { return upper ? 0 : g.j + K; }
  template<int K> int64_t rows_outside(const group<K>& g) const { return upper ? g.j : n - g.j - K; }

  // Runs group(..) for columns j .. j+3 and single(..) for the n mod 4 others, which come first or last.
  template<class Group, class Single>
  void in_fours(bool ascending, bool singles_first, const Group& group, const Single& single) const {
    int64_t s = 0;
    for (const int64_t end = singles_first ? n % 4 : 0; s < end; ++s)
      single(columns_from<1>(ascending ? s : n - 1 - s));
    for (; s + 4 <= n; s += 4) group(columns_from<4>(ascending ? s : n - 4 - s));
    for (; s < n; ++s) single(columns_from<1>(ascending ? s : n - 1 - s));
  }

  // Full triangles are cut into blocks before their columns get long.
  static constexpr bool long_columns = packed && std::is_same_v<X, contiguous<T>>;

  // Runs pass<from_memory>(), see manner.
  template<int K, bool Solves, class Pass> QOR_INLINE void near_or_far(const Pass& pass) const {
    if constexpr (long_columns && K == 4)
      if (beyond_caches<T>(n * n / 2)) return pass.template operator()<Solves == towards_end ? -1 : 1>();
    pass.template operator()<0>();
  }

  // The columns give t to the rows outside, in the order of their numbers or from the last one back.
  template<manner M, int K> void spread(const group<K>& g, const T (&t)[K], bool ascending) const {
    int64_t rows = rows_outside(g);
    if (rows <= 0) return;
    const T* columns[K];
    T factors[K];
    for (int c = 0; c < K; ++c) {
      const int k = ascending ? c : K - 1 - c;
      columns[c] = g.outside(k), factors[c] = t[k];
    }
    near_or_far<K, M.minus>([&]<int FromMemory>() QOR_INLINE {
      constexpr manner how{.minus = M.minus, .terms_first = M.terms_first, .from_memory = FromMemory};
      if constexpr (long_columns && K == 4 && M.minus && upper && !is_complex<T>)
        if (rows >= 8) {  // the next group's rows first: it is solved while the others go on
          const int64_t next = 4 + rows % 4;
          rows -= next;
          update<M>(next, {columns[0] + rows, columns[1] + rows, columns[2] + rows, columns[3] + rows}, factors,
              from(x, rows));
        }
      update<how>(rows, columns, factors, from(x, first_outside(g)));
    });
  }

  // The columns take their products with the rows outside, the last row first if they go back.
  template<bool Minus, bool Back, sum_order... O, int K> void collect(const group<K>& g, T (&sum)[K]) const {
    const int64_t rows = rows_outside(g);
    if (rows <= 0) return;
    const X from_x = from(x, first_outside(g));
    const auto pass = [&]<int FromMemory>() QOR_INLINE {
      constexpr manner how{.minus = Minus, .conjugate = conjugated, .from_memory = FromMemory};
      if constexpr (Back && ((O.block <= lanes_per_register<T>) && ...)) collect_back<how, O...>(rows, g, from_x, sum);
      else if constexpr (Back) {
        strided<const T> columns[K];
        for (int c = 0; c < K; ++c) columns[c] = {g.outside(c) + rows - 1, -1};
        sums<how, O...>(rows, columns, strided<T>{&from_x[rows - 1], -step(x)}, sum);
      } else {
        const T* columns[K];
        for (int c = 0; c < K; ++c) columns[c] = g.outside(c);
        sums<how, O...>(rows, columns, from_x, sum);
      }
    };
    near_or_far<K, Minus>(pass);
  }

  // Sums whose rounds fill one register can load columns and x as they stand in memory: the first term of a sum then
  // falls into the last lane, and joining the lanes doesn't mind.
  template<manner M, sum_order O, int K>
  static void collect_back(int64_t rows, const group<K>& g, X from_x, T (&sum)[K]) {
    constexpr int L = lanes_per_register<T>;
    if (O.lanes == L && rows >= L) {
      register_of<T> total[K];
      for (int c = 0; c < K; ++c) {
        register_of<T> start = {};
        set_lane<T, L>(start, L - 1, sum[c]);
        total[c] = start;
      }
      const auto register_before = [&](int64_t end) QOR_INLINE {
        if (M.from_memory &&
            end % per_cache_line<T> < L) {  // towards the far end, the last rows of the columns before these
          const int64_t ahead = end - 2048 / int(sizeof(T)), columns = ahead < 0 ? K - 1 : 0;
          for (int c = 0; c < K; ++c)
            __builtin_prefetch(g.outside(c) + ahead - columns * (g.outside(K > 1) - g.outside(0)));
        }
        const row_factor<T, M.conjugate> factor(load_rows<L>(from_x, end - L));
        for (int c = 0; c < K; ++c) accumulate<M.minus>(total[c], factor * load_column<L>(g.outside(c), end - L));
      };
      for (; rows >= L; rows -= L) register_before(rows);
      for (int c = 0; c < K; ++c) sum[c] = join_lanes<O.across_lanes, T, L>(total[c]);
    }
    for (; rows > 0; --rows)
      for (int c = 0; c < K; ++c) {
        const T term = conj_if<M.conjugate>(g.outside(c)[rows - 1]) * from_x[rows - 1];
        sum[c] = M.minus ? sum[c] - term : sum[c] + term;
      }
  }

  T diagonal_term(const group<1>& g) const { return unit ? x[g.j] : g(0, 0) * x[g.j]; }
  T finished(const group<1>& g, const T& sum) const { return unit ? sum : over_diagonal(sum, g(0, 0)); }

  // Complex terms of a product are formed in registers. In a full triangle that
  // is transposed, single ones take longer so.
  static constexpr bool by_registers = is_complex<T> && (is_wide<T> || packed || Op != transposition::transposed);

  // The group's own triangle times t. One order holds for a stored diagonal, the other for a unit one.
  template<product_order OfStored, product_order OfUnit>
  void multiply_own(const group<4>& g, const T (&t)[4], T (&result)[4]) const {
    unit ? multiply_own<OfUnit, true>(g, t, result) : multiply_own<OfStored, false>(g, t, result);
  }
  template<product_order O, bool Unit> static void multiply_own(const group<4>& g, const T (&t)[4], T (&result)[4]) {
    std::conditional_t<by_registers, register_of<T>, T> value[4];
    for (int i = 0; i < 4; ++i) {
      if constexpr (by_registers) value[i] = load_one(&t[i]), keep_in_register(value[i]);
      else value[i] = t[i];
    }
    const auto product = [&](int i, int k) QOR_INLINE {
      if constexpr (by_registers) return row_factor<T, conjugated>(value[k]) * load_column<1>(g.at(i, k), 0);
      else return g(i, k) * value[k];
    };
    repeat<4>([&](auto i) {
      constexpr int count = towards_end ? 4 - i : i + 1, away = towards_end ? 1 : -1;
      std::decay_t<decltype(value[0])> term[count], sum;
      if constexpr (Unit) term[0] = value[i];
      else term[0] = product(i, i);
      repeat<count - 1>([&](auto d) { term[d + 1] = product(i, i + (d + 1) * away); });
      if constexpr (count == 1) sum = term[0];
      else if constexpr (count == 2) sum = term[0] + term[1];
      else if constexpr (count == 3) sum = term[O.three[0]] + term[O.three[1]] + term[O.three[2]];
      else if constexpr (O.four_in_pairs)
        sum = (term[O.four[0]] + term[O.four[1]]) + (term[O.four[2]] + term[O.four[3]]);
      else sum = term[O.four[0]] + term[O.four[1]] + term[O.four[2]] + term[O.four[3]];
      if constexpr (by_registers) store_one(&result[i], sum);  // as it will be loaded again
      else result[i] = sum;
    });
  }

  // Solves the group's own triangle, t in and out.
  template<solution_order OfStored, solution_order OfUnit> void solve_own(const group<4>& g, T (&t)[4]) const {
    unit ? solve_own<OfUnit, true>(g, t) : solve_own<OfStored, false>(g, t);
  }
  template<solution_order O, bool Unit> static void solve_own(const group<4>& g, T (&t)[4]) {
    constexpr auto place = [](int turn) { return towards_end ? 3 - turn : turn; };
    repeat<4>([&](auto turn) {
      constexpr int i = place(turn);
      repeat<turn>([&](auto q) {
        constexpr int k = place(turn == 3 ? O.three[q] : turn == 2 ? O.two[q % 2] : 0);
        t[i] = t[i] - g(i, k) * t[k];
      });
      if constexpr (!Unit) t[i] = over_diagonal(t[i], g(i, i));
    });
  }

  // The next group loads these values by registers, which would wait for single numbers.
  template<bool ByRegisters = false> void store_group(int64_t j, const T (&t)[4]) const {
    if constexpr (std::is_same_v<T, float>) store_rows<4>(x, j, f32x4{t[0], t[1], t[2], t[3]});
    else if constexpr (std::is_same_v<T, double>)
      store_rows<2>(x, j, f64x2{t[0], t[1]}), store_rows<2>(x, j + 2, f64x2{t[2], t[3]});
    else if constexpr (ByRegisters)
      for (int i = 0; i < 4; ++i) {  // each as it was stored, not two of them as one
        auto v = load_one(&t[i]);
        keep_in_register(v);
        store_one(&x[j + i], v);
      }
    else if constexpr (is_wide<T>)
      for (int i = 0; i < 4; ++i) store_one(&x[j + i], f64x2{t[i].re, t[i].im});
    else
      for (int i = 0; i < 4; ++i) store_one(&x[j + i], f32x4{t[i].re, t[i].im});
  }

  // x := A x. A full triangle begins with the columns beside the groups, and rows outside a group take its terms as the
  // sweep meets them. A packed one ends with those columns, and the rows add up four terms before they take them.
  template<product_order OfStored, product_order OfUnit> void multiply_by_columns() const {
    in_fours(
        towards_end, !packed,
        [&](const group<4>& g) {
          const T t[4] = {x[g.j], x[g.j + 1], x[g.j + 2], x[g.j + 3]};
          T result[4];
          spread<manner{.terms_first = packed}>(g, t, packed || upper);
          multiply_own<OfStored, OfUnit>(g, t, result);
          store_group<by_registers>(g.j, result);
        },
        [&](const group<1>& g) { multiply_by_column(g); });
  }
  void multiply_by_column(const group<1>& g) const {
    const T t[1] = {x[g.j]};
    spread<manner{}>(g, t, true);
    x[g.j] = diagonal_term(g);
  }

  // x := A^T x, or A^H x; Single is the order of the columns beside the groups.
  template<sum_order Single, product_order OfStored, product_order OfUnit, bool Back = false>
  void multiply_by_rows() const {
    in_fours(
        towards_end, false,
        [&](const group<4>& g) {
          const T t[4] = {x[g.j], x[g.j + 1], x[g.j + 2], x[g.j + 3]};
          T sum[4];
          multiply_own<OfStored, OfUnit>(g, t, sum);
          collect<false, Back, of_four<T>>(g, sum);
          store_group<by_registers>(g.j, sum);
        },
        [&](const group<1>& g) { multiply_by_row<Single, Back>(g); });
  }
  template<sum_order O, bool Back = false> void multiply_by_row(const group<1>& g) const {
    T sum[1] = {diagonal_term(g)};
    collect<false, Back, O>(g, sum);
    x[g.j] = sum[0];
  }

  // The solution of A x = b
  template<solution_order OfStored, solution_order OfUnit> void solve_by_columns() const {
    in_fours(
        !towards_end, false,
        [&](const group<4>& g) {
          T t[4] = {x[g.j], x[g.j + 1], x[g.j + 2], x[g.j + 3]};
          solve_own<OfStored, OfUnit>(g, t);
          store_group(g.j, t);
          spread<manner{.minus = true}>(g, t, OfStored.by_number || !upper);
        },
        [&](const group<1>& g) {
          const T t[1] = {finished(g, x[g.j])};
          x[g.j] = t[0];
          spread<manner{.minus = true}>(g, t, true);
        });
  }

  // The solution of A^T x = b, or with A^H; Single is the order of the columns beside the groups.
  template<sum_order Single, bool Back> void solve_by_rows() const {
    in_fours(
        !towards_end, true,
        [&](const group<4>& g) {
          T t[4] = {x[g.j], x[g.j + 1], x[g.j + 2], x[g.j + 3]};
          collect<true, Back, of_four<T>>(g, t);
          solve_own<as_solved, as_solved>(g, t);
          store_group(g.j, t);
        },
        [&](const group<1>& g) { solve_by_row<Single, Back>(g); });
  }
  template<sum_order O, bool Back> void solve_by_row(const group<1>& g) const {
    T t[1] = {x[g.j]};
    collect<true, Back, O>(g, t);
    x[g.j] = finished(g, t[0]);
  }
};

}  // namespace qor::blas
