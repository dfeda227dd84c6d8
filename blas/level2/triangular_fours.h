// Triangular matrices in groups of four columns beside each other: the rows outside the group meet all four in one
// pass, and the triangle on the group's own rows is worked off element by element. Storage is any of columns.h.
#pragma once
#include "columns.h"
#include "passes.h"

namespace qor {

struct triangular_options {
  triangle stored;
  transposition op;
  bool unit;
  triangular_options(char uplo, char trans, char diag) : stored(triangle_of(uplo)), op(transposition_of(trans)), unit(!same_letter(diag, 'N')) {}
};

// The case as template arguments: work.template operator()<op, stored>(). A real matrix has no conjugate of its own.
template<class T, class Work> inline void with_case(const triangular_options& o, const Work& work) {
  const auto of = [&]<transposition Op>() {
    if (o.stored == triangle::upper) work.template operator()<Op, triangle::upper>();
    else work.template operator()<Op, triangle::lower>();
  };
  if (o.op == transposition::none) of.template operator()<transposition::none>();
  else if (is_complex<T> && o.op == transposition::conjugated) of.template operator()<is_complex<T> ? transposition::conjugated : transposition::transposed>();
  else of.template operator()<transposition::transposed>();
}

// A column or vector from its last element back: a register holds its elements in that order.
template<class T> struct backwards {
  T* last;
  T& operator[](int64_t k) const { return last[-k]; }
};
template<int L, class T> inline auto load_rows(backwards<T> x, int64_t k) {
  using Value = std::remove_const_t<T>;
  if constexpr (L == 1) return load_one<Value>(x.last - k);
  else {
    const auto v = load<register_of<Value>>(x.last - k - (L - 1));
    if constexpr (sizeof(T) == 4) return _mm_shuffle_ps(v, v, _MM_SHUFFLE(0, 1, 2, 3));
    else return register_of<Value>(_mm_shuffle_pd(f64x2(v), f64x2(v), 1));
  }
}

// The order in which a result takes its terms from the group's own rows. Terms of a product are numbered by their
// distance from the diagonal, those of a solution in the order in which the group is solved.
struct order_in_product {
  int four[4], three[3];
  bool four_in_pairs = false;                        // the first two, the last two, then both sums
};
inline constexpr order_in_product outwards{{0, 1, 2, 3}, {0, 1, 2}}, diagonal_last{{1, 2, 3, 0}, {0, 1, 2}};

struct order_in_solution {
  int three[3], two[2];
};
inline constexpr order_in_solution as_solved{{0, 1, 2}, {0, 1}}, first_one_last{{1, 2, 0}, {1, 0}}, latest_first{{2, 1, 0}, {1, 0}};

template<transposition Op, triangle Stored, class Columns, class X, bool Far = false> struct triangular_walk {
  using T = std::decay_t<decltype(std::declval<X>()[0])>;
  static constexpr bool plain = Op == transposition::none, upper = Stored == triangle::upper;
  static constexpr bool towards_end = plain == upper;              // result i needs the elements from i on, not up to i
  Columns a;
  int64_t n;
  bool unit;
  X x;

  // The rows of columns j .. j+k-1 outside the square on the diagonal.
  static int64_t first(int64_t j, int64_t k) { return upper ? 0 : j + k; }
  int64_t rows(int64_t j, int64_t k) const { return upper ? j : n - j - k; }

  // Runs group(j) for columns j .. j+3 and single(j) for the n mod 4 others, which come first or last.
  template<class Group, class Single> void in_fours(bool ascending, bool singles_first, const Group& group, const Single& single) const {
    int64_t s = 0;
    for (const int64_t end = singles_first ? n % 4 : 0; s < end; ++s) single(ascending ? s : n - 1 - s);
    for (; s + 4 <= n; s += 4) group(ascending ? s : n - 4 - s);
    for (; s < n; ++s) single(ascending ? s : n - 1 - s);
  }

  // Element (i, k) of op(A), both counted from j on.
  T entry(int64_t j, int i, int k) const { return conj_if<Op == transposition::conjugated>(plain ? a(j + k)[j + i] : a(j + i)[j + k]); }

  // The K columns from j on give t to the rows outside, in the order of their numbers or backwards.
  template<manner M, int K> void spread(int64_t j, const T (&t)[K], bool ascending) const {
    const T* columns[K];
    T factors[K];
    for (int c = 0; c < K; ++c) {
      const int k = ascending ? c : K - 1 - c;
      columns[c] = a(j + k) + first(j, K), factors[c] = t[k];
    }
    constexpr manner how{.minus = M.minus, .terms_first = M.terms_first, .far = Far};
    update<how>(rows(j, K), columns, factors, from(x, first(j, K)));
  }

  // The K columns from j on take their products with the rows outside, the last row first if they go back.
  template<bool Minus, bool Back, sum_order... O, int K> void collect(int64_t j, T (&sum)[K]) const {
    constexpr manner how{.minus = Minus, .conjugate = Op == transposition::conjugated, .far = Far && !Back};
    const int64_t count = rows(j, K), start = first(j, K), last = start + count - 1;
    if (count <= 0) return;
    std::conditional_t<Back, backwards<const T>, const T*> columns[K];
    for (int c = 0; c < K; ++c) columns[c] = {a(j + c) + (Back ? last : start)};
    if constexpr (!Back) sums<how, O...>(count, columns, from(x, start), sum);
    else if constexpr (std::is_same_v<X, contiguous<T>>) sums<how, O...>(count, columns, backwards<T>{&x[last]}, sum);
    else sums<how, O...>(count, columns, strided<T>{&x[last], -step(x)}, sum);
  }

  // The term that element k of a group gives to result i.
  T term(int64_t j, int i, int k, const T (&t)[4]) const { return unit && i == k ? t[i] : entry(j, i, k) * t[k]; }
  T diagonal_term(int64_t j) const { return unit ? x[j] : entry(j, 0, 0) * x[j]; }

  // Result i of a product from the group's own elements t.
  T own(int64_t j, int i, const T (&t)[4], const order_in_product& order) const {
    const int count = towards_end ? 4 - i : i + 1, away = towards_end ? 1 : -1;
    T terms[4];
    for (int d = 0; d < count; ++d) terms[d] = term(j, i, i + d * away, t);
    if (count == 1) return terms[0];
    if (count == 2) return terms[0] + terms[1];
    if (count == 3) return terms[order.three[0]] + terms[order.three[1]] + terms[order.three[2]];
    const T two = terms[order.four[0]] + terms[order.four[1]], &third = terms[order.four[2]], &fourth = terms[order.four[3]];
    return order.four_in_pairs ? two + (third + fourth) : two + third + fourth;
  }

  // x := A x. Rows outside a group take its columns in the order of their numbers or as the sweep meets them.
  template<manner M> void multiply_by_columns(const order_in_product& order, bool singles_first, bool by_number) const {
    in_fours(towards_end, singles_first,
        [&](int64_t j) {
          const T t[4] = {x[j], x[j + 1], x[j + 2], x[j + 3]};
          spread<M>(j, t, by_number || upper);
          for (int i = 0; i < 4; ++i) x[j + i] = own(j, i, t, order);
        },
        [&](int64_t j) { multiply_by_column(j); });
  }
  void multiply_by_column(int64_t j) const {
    const T t[1] = {x[j]};
    spread<manner{}>(j, t, true);
    x[j] = diagonal_term(j);
  }

  // x := A^T x, or A^H x; Single is the order of the columns beside the groups.
  template<sum_order Single, bool Back = false> void multiply_by_rows(const order_in_product& order) const {
    in_fours(towards_end, false,
        [&](int64_t j) {
          const T t[4] = {x[j], x[j + 1], x[j + 2], x[j + 3]};
          T sum[4];
          for (int i = 0; i < 4; ++i) sum[i] = own(j, i, t, order);
          collect<false, Back, of_four<T>>(j, sum);
          for (int i = 0; i < 4; ++i) x[j + i] = sum[i];
        },
        [&](int64_t j) { multiply_by_row<Single, Back>(j); });
  }
  template<sum_order O, bool Back = false> void multiply_by_row(int64_t j) const {
    T sum[1] = {diagonal_term(j)};
    collect<false, Back, O>(j, sum);
    x[j] = sum[0];
  }

  T finished(int64_t j, const T& sum) const { return unit ? sum : quotient(sum, entry(j, 0, 0)); }

  // Solves the group's own triangle, t in and out.
  void solve_own(int64_t j, T (&t)[4], const order_in_solution& order) const {
    const auto place = [](int k) { return towards_end ? 3 - k : k; };
    for (int k = 0; k < 4; ++k) {
      const int i = place(k);
      T v = t[i];
      for (int q = 0; q < k; ++q) {
        const int other = place(k == 3 ? order.three[q] : k == 2 ? order.two[q] : 0);
        v = v - entry(j, i, other) * t[other];
      }
      t[i] = finished(j + i, v);
    }
  }

  // The solution of A x = b. Rows outside a group take its columns in the order of their numbers or as they were solved.
  void solve_by_columns(const order_in_solution& order, bool by_number) const {
    in_fours(!towards_end, false,
        [&](int64_t j) {
          T t[4] = {x[j], x[j + 1], x[j + 2], x[j + 3]};
          solve_own(j, t, order);
          for (int i = 0; i < 4; ++i) x[j + i] = t[i];
          spread<manner{.minus = true}>(j, t, by_number || !upper);
        },
        [&](int64_t j) {
          const T t[1] = {finished(j, x[j])};
          x[j] = t[0];
          spread<manner{.minus = true}>(j, t, true);
        });
  }

  // The solution of A^T x = b, or with A^H; Single is the order of the columns beside the groups.
  template<sum_order Single, bool Back> void solve_by_rows() const {
    in_fours(!towards_end, true,
        [&](int64_t j) {
          T t[4] = {x[j], x[j + 1], x[j + 2], x[j + 3]};
          collect<true, Back, of_four<T>>(j, t);
          solve_own(j, t, as_solved);
          for (int i = 0; i < 4; ++i) x[j + i] = t[i];
        },
        [&](int64_t j) {
          T t[1] = {x[j]};
          collect<true, Back, Single>(j, t);
          x[j] = finished(j, t[0]);
        });
  }
};

}  // namespace qor
