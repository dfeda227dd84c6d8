// op(A) X = alpha B or X op(A) = alpha B for each matrix of a group, X in place of B: all of it is one loop that
// solves T X = B by rows, T a triangle.
#include "group.h"
#include "numeric/options.h"

namespace qor::blas::compact {
namespace {

// What brings b to b / a, a from the diagonal. On the left each element is divided, on the right it meets a reciprocal,
// which rounds differently. Complex ones are divided by the square of a.
template<side Side, class E> class divisor {
  E factor = one<E>();
  division<real_of<E>> by;

public:
  explicit divisor(const E& a) {
    if constexpr (is_complex<E>) factor = conj(a), by = division(a.re * a.re + a.im * a.im);
    else by = division(a);
    if constexpr (Side == side::right) factor = by(factor);
  }
  E operator()(const E& b) const {
    if constexpr (Side == side::right) return b * factor;
    else if constexpr (is_complex<E>) return by(b * factor);
    else return by(b);
  }
};

struct triangular_solve {
  int64_t order, columns;  // of T, and right-hand sides
  bool forward;  // T is lower
  bool ascending;  // terms go by their place, else in the order of solving
  bool unit;
};

template<side Side, bool Conjugate, class E>
void solve_triangle(const triangular_solve& what, const lanes_matrix<E>& t, const lanes_matrix<E>& b) {
  for (int64_t done = 0; done < what.order; ++done) {
    const int64_t row = what.forward ? done : what.order - 1 - done;
    const int64_t first = what.forward ? 0 : what.ascending ? row + 1 : what.order - 1;
    const int64_t step = what.forward || what.ascending ? 1 : -1;
    const auto solve_row = [&](const auto& divided) {
      for (int64_t j = 0; j < what.columns; ++j) {
        E x = b(row, j);
        for (int64_t k = 0, at = first; k < done; ++k, at += step) x = x - b(at, j) * conj_if<Conjugate>(t(row, at));
        b.set(row, j, divided(x));
      }
    };
    if (what.unit) solve_row([](const E& x) { return x; });
    else solve_row(divisor<Side, E>(conj_if<Conjugate>(t(row, row))));
  }
}

// B := alpha B; whether there is something left to solve.
template<class E, class T> bool scale(int64_t m, int64_t n, T alpha, const lanes_matrix<E>& b) {
  if (is_one(alpha)) return true;
  const E by = in_all_lanes<E>(alpha);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) b.set(i, j, is_zero(alpha) ? E{} : by * b(i, j));
  return !is_zero(alpha);
}

template<class T, class R> void solve(QOR_TRSM_COMPACT(T, R)) {
  const bool by_rows = layout == 101;  // the same as the transposed problem by columns
  if (by_rows) std::swap(m, n);
  const bool left = side == (by_rows ? 142 : 141), lower = uplo == (by_rows ? 121 : 122), transposed = transa != 111;
  const bool solves = (transa >= 111 && transa <= 113) && (diag == 131 || diag == 132);

  const triangular_solve what{.order = left ? m : n,
      .columns = left ? n : m,
      .forward = lower == (left != transposed),
      .ascending = !left && !transposed,
      .unit = diag == 132};
  const T by = value_of<T>(alpha);  // which may lie in B
  for_each_strip<T>(packs::whole, format, nm, [&]<class E>(const strip<E>& at) {
    const auto x = at.of(b, ldb, n);
    if (!scale(m, n, by, x) || !solves) return;
    const auto with = [&]<bool Conjugate>() {
      const auto t = at.of(a, lda, what.order).transposed_if(left == transposed);
      if (left) solve_triangle<side::left, Conjugate>(what, t, x);
      else solve_triangle<side::right, Conjugate>(what, t, x.transposed());
    };
    if (is_complex<T> && transa == 113) with.template operator()<is_complex<T>>();
    else with.template operator()<false>();
  });
}

}  // namespace
}  // namespace qor::blas::compact

namespace qor {

#define DEFINE(p, T, R)                                                                                    \
  void qor_blas_ry4_x##p##trsm_compact(QOR_TRSM_COMPACT(T, R)) {                                           \
    blas::compact::solve<T, R>(layout, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb, format, nm); \
  }
QOR_FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
