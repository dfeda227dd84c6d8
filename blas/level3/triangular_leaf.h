// The small triangles at the end of the walk. Lanes run along B's free direction, so that each value adds up by
// itself, in the order that its rule says.
#pragma once
#include "numeric/neighbours.h"
#include "numeric/ordered_sum.h"
#include "trans/tile.h"
#include "triangular_walk.h"

namespace qor {

// Runs body(strip of W values a row, distance of rows) over all of b. Rows that don't lie side by side are
// brought together in a buffer, up to `limit` of them.
template<int Registers, int64_t limit, class T, class Body> void by_strips(const panel<T>& b, int64_t order, const Body& body) {
  constexpr int wide = Registers * lanes_per_register<T>;
  const auto strip = [&](auto width, int64_t j) {
    constexpr int W = decltype(width)::value;
    if (b.right) return body(width, b.b + j, b.ld);
    T* const from = b.b + j * b.ld;
    if constexpr (W == 1) return body(width, from, int64_t(1));
    alignas(64) T rows[limit * W];
    transpose_tile(W, order, unchanged<T>{}, from, b.ld, rows, W);
    body(width, rows, int64_t(W));
    transpose_tile(order, W, unchanged<T>{}, rows, W, from, b.ld);
  };
  int64_t j = 0;
  for (; j + wide <= b.free; j += wide) strip(std::integral_constant<int, wide>(), j);
  if constexpr (wide > lanes_per_register<T> && lanes_per_register<T> > 1)
    for (; j + lanes_per_register<T> <= b.free; j += lanes_per_register<T>) strip(std::integral_constant<int, lanes_per_register<T>>(), j);
  for (; j < b.free; ++j) strip(std::integral_constant<int, 1>(), j);
}

namespace detail {
template<class T, int W> using strip_value = std::conditional_t<W == 1, T, neighbours<T, W>>;
template<int W, class T> inline strip_value<T, W> row_at(const T* x) {
  if constexpr (W == 1) return *x;
  else return neighbours<T, W>::load_from(x);
}
template<int W, class T> inline void put_row(T* x, const strip_value<T, W>& v) {
  if constexpr (W == 1) *x = v;
  else v.store_to(x);
}
// x, but `instead` where `old` is zero.
template<class E> inline E unless_zero(const E& old, const E& x, const E& instead) {
  if constexpr (requires { old.part; }) return E::each([&](int i) { return old.part[i] == 0 ? instead.part[i] : x.part[i]; });
  else return old == 0 ? instead : x;
}
}  // namespace detail

// E laid out row by row for a leaf, conjugated already.
template<class T, int64_t limit> struct leaf_triangle {
  int64_t order;
  bool lower, unit;
  alignas(16) T value[limit * limit];

  explicit leaf_triangle(const triangular<T>& e) : order(e.order), lower(e.lower), unit(e.unit) {
    for (int64_t i = 0; i < order; ++i)
      for (int64_t k = lower ? 0 : i + unit; k < (lower ? i + !unit : order); ++k) value[i * order + k] = e(i, k);
  }
  const T& operator()(int64_t i, int64_t k) const { return value[i * order + k]; }
  void invert_diagonal() {
    for (int64_t i = 0; !unit && i < order; ++i) value[i * (order + 1)] = quotient(T{1}, value[i * (order + 1)]);
  }
};

struct solve_rule {
  sum_order order{};
  bool from_zero = false;             // the terms add up by themselves and are subtracted at once
  bool reciprocal = false;            // the diagonal holds rounded reciprocals
  bool ascending = false;             // terms by their position, not in the order of the solution
  bool neighbour_first = false;       // of a forward solve's last row: its neighbour's term comes before the others
};

// E X = B for one strip.
template<solve_rule R, int W, class Triangle, class T> void solve_strip(const Triangle& e, T* b, int64_t step) {
  using E = detail::strip_value<T, W>;
  for (int64_t s = 0; s < e.order; ++s) {
    const int64_t i = e.lower ? s : e.order - 1 - s;
    const auto term = [&](int64_t q) -> E {
      const int64_t k = R.neighbour_first && s == e.order - 1 ? (q ? q - 1 : s - 1) : e.lower ? q : R.ascending ? i + 1 + q : e.order - 1 - q;
      const E product = e(i, k) * detail::row_at<W>(b + k * step);
      return R.from_zero ? product : -product;
    };
    E x = detail::row_at<W>(b + i * step);
    if constexpr (R.from_zero) x = x - ordered_sum<R.order, E>(s, term, E{});
    else x = ordered_sum<R.order, E>(s, term, x);
    if (!e.unit) x = R.reciprocal ? E(e(i, i) * x) : E(quotient(x, e(i, i)));
    detail::put_row<W>(b + i * step, x);
  }
}

struct multiply_rule {
  sum_order order{};
  bool diagonal_first = true;
  bool away = false;                  // then away from the diagonal, else by position
  bool scales_last = false;           // alpha multiplies the sum, else each coefficient
  bool skips_zeros = false;           // a zero of B adds nothing and stays, whatever E holds
};

// B := alpha E B for one strip.
template<multiply_rule R, int W, class Triangle, class T> void multiply_strip(const Triangle& e, const T& alpha, T* b, int64_t step) {
  using E = detail::strip_value<T, W>;
  const bool plain = R.scales_last || is_one(alpha);
  const auto coefficient = [&](int64_t i, int64_t k) { return plain ? e(i, k) : alpha * e(i, k); };
  for (int64_t s = 0; s < e.order; ++s) {
    const int64_t i = e.lower ? e.order - 1 - s : s, others = e.order - 1 - s, first = e.lower ? 0 : i + 1;
    const E old = detail::row_at<W>(b + i * step);
    E own = !e.unit ? E(coefficient(i, i) * old) : plain ? old : E(alpha * old);
    if constexpr (R.skips_zeros) own = detail::unless_zero(old, own, old);
    const auto term = [&](int64_t q) -> E {
      const int64_t k = R.away && e.lower ? i - 1 - q : first + q;
      const E x = detail::row_at<W>(b + k * step), product = coefficient(i, k) * x;
      if constexpr (R.skips_zeros) return detail::unless_zero(x, product, E(-E{}));      // -0 leaves every sum as it is
      else return product;
    };
    E x;
    if (R.diagonal_first || !e.lower || others == 0) x = ordered_sum<R.order, E>(others, term, own);
    else {                            // the diagonal term is the last one by position
      x = term(0);
      for (int64_t q = 1; q < others; ++q) x = x + term(q);
      x = x + own;
    }
    detail::put_row<W>(b + i * step, R.scales_last && !is_one(alpha) ? E(alpha * x) : x);
  }
}

// The block plan and the triangle of a call, from its letters.
template<class T> triangular<T> triangle_of_call(bool left, char uplo, char transa, char diag, int64_t order, const T* a, int64_t lda) {
  const bool upper = same_letter(uplo, 'U'), plain = same_letter(transa, 'N'), as_stored = left == plain;
  return {a, lda, order, as_stored, upper != as_stored, same_letter(diag, 'U'), is_complex<T> && !plain && !same_letter(transa, 'T')};
}

}  // namespace qor
