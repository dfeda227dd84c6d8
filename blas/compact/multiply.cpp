// C := alpha op(A) op(B) + beta C for each matrix of a group.
#include <array>

#include "group.h"
#include "numeric/ordered_sum.h"

namespace qor::blas::compact {
namespace {

// The order in which a sum takes its terms, by what an element is: a single complex matrix sums from zero and adds C.
template<class E> inline constexpr sum_order order_of{};
template<> inline constexpr sum_order order_of<f32x4>{4, 2, 8};
template<> inline constexpr sum_order order_of<f64x2>{2, 4, 8};
template<> inline constexpr sum_order order_of<cfloat>{4, 1, 4};
template<> inline constexpr sum_order order_of<cdouble>{2, 1, 2};

// Some rows and columns of C in registers, all with the same terms of A and B in their sums.
template<class V, int Rows, int Columns> struct tile {
  V at[Rows][Columns];
  template<class Make> static inline QOR_INLINE tile each(const Make& make) {
    tile t;
#pragma GCC unroll 8
    for (int c = 0; c < Columns; ++c)
#pragma GCC unroll 8
      for (int r = 0; r < Rows; ++r) t.at[r][c] = make(r, c);
    return t;
  }
  friend tile operator+(const tile& a, const tile& b) {
    return each([&](int r, int c) { return a.at[r][c] + b.at[r][c]; });
  }
};

// The eight sums of order_of<V> one after the other, each joined as soon as it can be: for a whole tile there are too
// few registers to hold them all.
template<class V> struct eight_sums {
  static constexpr sum_order order = order_of<V>;
  static constexpr std::array<int, 3> distance = [] {        // between the two halves that a join brings together
    std::array<int, 3> steps{};
    int i = 0;
    for (int s = 1; s < order.lanes; s *= 2) steps[i++] = s;
    for (int s = order.lanes * order.registers / 2; s >= order.lanes; s /= 2) steps[i++] = s;
    return steps;
  }();

  template<int First = 0, int Joins = 0, class Tile, class Terms>
  static inline QOR_INLINE Tile joined(int64_t whole, const Terms& terms, const Tile& old) {
    if constexpr (Joins < 3)
      return joined<First, Joins + 1>(whole, terms, old) +
             joined<First + distance[Joins], Joins + 1>(whole, terms, old);
    else {
      Tile sum = First ? terms(First) : old + terms(0);
      for (int64_t p = First + 8; p < whole; p += 8) sum = sum + terms(p);
      return sum;
    }
  }
};

// Real terms are (alpha x) y.
template<int Rows, int Columns, class V>
inline void multiply_tile(int64_t i, int64_t j, int64_t k, V alpha, const lanes_matrix<V>& x, const lanes_matrix<V>& y,
    V beta, bool clears, const lanes_matrix<V>& c) {
  using sums = tile<V, Rows, Columns>;
  const auto terms = [&](int64_t p) QOR_INLINE {
    V scaled[Rows];
    for (int r = 0; r < Rows; ++r) scaled[r] = alpha * x(i + r, p);
    return sums::each([&](int r, int column) { return scaled[r] * y(p, j + column); });
  };
  sums sum = sums::each([&](int r, int column) { return clears ? V{} : beta * c(i + r, j + column); });
  int64_t p = 0;
  if (k >= 8) {
    p = k / 8 * 8;
    sum = eight_sums<V>::joined(p, terms, sum);
    // Seven of them should have begun at +0, which shows only where everything is -0.
    sum = sums::each([&](int r, int column) { return sum.at[r][column] + V{}; });
  }
  for (; p < k; ++p) sum = sum + terms(p);
  sums::each([&](int r, int column) { return c.set(i + r, j + column, sum.at[r][column]), V{}; });
}

template<int Columns, class... Rest> inline void multiply_columns(int64_t m, const Rest&... rest) {
  int64_t i = 0;
  for (; i + 4 <= m; i += 4) multiply_tile<4, Columns>(i, rest...);
  for (; i < m; ++i) multiply_tile<1, Columns>(i, rest...);
}

// Complex terms are alpha (x y), and enough work to hide what an addition waits for. All terms are formed, for
// alpha = 0 too.
template<bool ConjugateX, bool ConjugateY, class E, class T>
void multiply_matrices(int64_t m, int64_t n, int64_t k, T alpha, const lanes_matrix<E>& x, const lanes_matrix<E>& y,
    T beta, const lanes_matrix<E>& c) {
  const E by = in_all_lanes<E>(alpha), keep = in_all_lanes<E>(beta);
  const bool clears = is_zero(beta), keeps = is_one(beta);
  if constexpr (!is_complex<T> && !std::is_same_v<E, T>) {
    int64_t j = 0;
    for (; j + 2 <= n; j += 2) multiply_columns<2>(m, j, k, by, x, y, keep, clears, c);
    if (j < n) multiply_columns<1>(m, j, k, by, x, y, keep, clears, c);
  } else
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        const E old = clears ? E{} : keeps ? c(i, j) : keep * c(i, j);
        const auto term = [&](int64_t p) {
          const E xp = conj_if<ConjugateX>(x(i, p)), yp = conj_if<ConjugateY>(y(p, j));
          if constexpr (is_complex<T>) return by * (xp * yp);
          else return (by * xp) * yp;
        };
        if (std::is_same_v<E, T> && is_complex<T> && k > 0)
          c.set(i, j, ordered_sum<order_of<E>, E>(k, term, E{}) + old);
        else c.set(i, j, ordered_sum<order_of<E>, E>(k, term, old));
      }
}

template<class T, class R> void multiply(QOR_GEMM_COMPACT(T, R)) {
  if (layout == 101) {                                       // by rows: the product of the transposed, by columns
    std::swap(transa, transb), std::swap(m, n);
    std::swap(a, b), std::swap(lda, ldb);
  }
  const bool turn_a = (transa & ~1) == 112, turn_b = (transb & ~1) == 112;
  const T by = value_of<T>(alpha), keep = value_of<T>(beta);  // which may lie in C
  for_each_strip<T>(packs::whole, format, nm, [&]<class E>(const strip<E>& at) {
    const auto with = [&]<bool ConjugateX, bool ConjugateY>() {
      multiply_matrices<ConjugateX, ConjugateY>(m, n, k, by, at.of(a, lda, turn_a ? m : k).transposed_if(turn_a),
          at.of(b, ldb, turn_b ? k : n).transposed_if(turn_b), keep, at.of(c, ldc, n));
    };
    if constexpr (is_complex<T>) {
      if (transa == 113)
        transb == 113 ? with.template operator()<true, true>() : with.template operator()<true, false>();
      else transb == 113 ? with.template operator()<false, true>() : with.template operator()<false, false>();
    } else with.template operator()<false, false>();
  });
}

}  // namespace
}  // namespace qor::blas::compact

namespace qor {

#define DEFINE(p, T, R)                                                                                              \
  void qor_blas_ry4_x##p##gemm_compact(QOR_GEMM_COMPACT(T, R)) {                                                     \
    blas::compact::multiply<T, R>(layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, format, nm); \
  }
QOR_FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
