// A = Q R by reflectors H = 1 - tau v v', each applied to the columns behind it as soon as it is known.
#include "lanes.h"
#include "qor_lapack_compact.h"

namespace qor::compact {
namespace {

// With a NaN it is the second one that counts.
template<class V> V larger(V a, V b) { return a > b ? a : b; }
template<class V> V smaller(V a, V b) { return a < b ? a : b; }

// a / b; single precision multiplies by the refined reciprocal.
template<class V> V refined_quotient(V a, V b) {
  if constexpr (std::is_same_v<V, f32x4>) return a * refined_reciprocal(b);
  else return a / b;
}

// The length of (alpha, norm), formed without squares of large numbers. Real and complex ones round differently.
template<class V> V length(V alpha, V norm) {
  const V a = absolute(alpha), b = absolute(norm), most = larger(a, b), least = smaller(a, b);
  const V q = refined_quotient(least, most);
  return least == 0 ? most : most * root(q * q + 1, quotients::refined);
}
template<class V> V length(complex_value<V> alpha, V norm) {
  const V a = absolute(alpha.re), b = absolute(alpha.im), c = absolute(norm), most = larger(larger(a, b), c);
  V x, y, z;
  if constexpr (std::is_same_v<V, f32x4>) {
    const V r = refined_reciprocal(most);
    x = a * r, y = b * r, z = c * r;
  } else x = a / most, y = b / most, z = c / most;
  return most == 0 ? a + b + c : most * root(x * x + y * y + z * z, quotients::refined);
}

// The sign that keeps alpha - beta from cancelling.
template<class V> V away_from(V alpha, V length) { return alpha >= 0 ? -absolute(length) : absolute(length); }

// What brings the rest of a column to v, where its reflector isn't the identity: division by alpha - beta.
template<class V> struct column_scale {
  V difference, reciprocal;
  bool divides;
  column_scale(V alpha, V beta, quotients by)
      : difference(alpha - beta),
        reciprocal(refined_quotient(V{} + 1, difference)),
        divides(!std::is_same_v<V, f32x4> || by == quotients::exact) {}
  V operator()(V x) const { return divides ? x / difference : x * reciprocal; }
};
template<class V> struct column_scale<complex_value<V>> {
  complex_value<V> factor;
  column_scale(complex_value<V> alpha, V beta, quotients by)
      : factor(reciprocal(complex_value<V>{alpha.re - beta, alpha.im}, by)) {}
  complex_value<V> operator()(complex_value<V> x) const { return factor * x; }
};

template<class E, class Mask> E chosen(Mask mask, E a, E b) {
  if constexpr (is_complex<E>) return {mask ? a.re : b.re, mask ? a.im : b.im};
  else return mask ? a : b;
}

// Brings column j to (beta, 0, ...) and leaves v in its place; tau is the result.
template<class E> E reflect_column(int64_t m, int64_t j, const lanes_matrix<E>& a, quotients by) {
  using V = real_of<E>;
  const E alpha = a(j, j);
  V squares{};
  for (int64_t i = j + 1; i < m; ++i) {
    const E x = a(i, j);
    if constexpr (is_complex<E>) squares = squares + (x.re * x.re + x.im * x.im);
    else squares = squares + x * x;
  }
  const V norm = root(squares, quotients::refined);
  const auto nothing_to_do = [&] {
    if constexpr (is_complex<E>) return (norm == 0) & (alpha.im == 0);
    else return norm == 0;
  }();
  E beta{}, tau;
  if constexpr (is_complex<E>) {
    beta.re = away_from(alpha.re, length(alpha, norm));
    if constexpr (std::is_same_v<V, f32x4>) {
      const V r = refined_reciprocal(beta.re);
      tau = {(beta.re - alpha.re) * r, -alpha.im * r};
    } else tau = {(beta.re - alpha.re) / beta.re, -alpha.im / beta.re};
  } else {
    beta = away_from(alpha, length(alpha, norm));
    tau = refined_quotient(beta - alpha, beta);
  }
  const column_scale<E> scaled(alpha, real(beta), by);
  for (int64_t i = j + 1; i < m; ++i) a.set(i, j, chosen(nothing_to_do, a(i, j), scaled(a(i, j))));
  a.set(j, j, chosen(nothing_to_do, alpha, beta));
  return chosen(nothing_to_do, E{}, tau);
}

template<class E>
void qr(int64_t m, int64_t n, const lanes_matrix<E>& a, const lanes_matrix<E>& tau, const lanes_matrix<E>& work,
    quotients by) {
  E one{};
  if constexpr (is_complex<E>) one.re = one.re + 1;
  else one = one + 1;
  for (int64_t j = 0; j < std::min(m, n); ++j) {
    const E t = reflect_column(m, j, a, by), diagonal = a(j, j), factor = -conj(t);
    tau.set(j, 0, t);
    a.set(j, j, one);
    for (int64_t c = j + 1; c < n; ++c) {
      E w{};
      for (int64_t i = j; i < m; ++i) w = w + a(i, j) * conj(a(i, c));
      work.set(c - j - 1, 0, w);
      const E by_column = factor * conj(w);
      for (int64_t i = j; i < m; ++i) a.set(i, c, a(i, c) + a(i, j) * by_column);
    }
    a.set(j, j, diagonal);
  }
}

}  // namespace
}  // namespace qor::compact

namespace qor {

using namespace compact;

#define DEFINE(p, T, R)                                                                                            \
  void qor_lapack_ps_ry4_##p##geqrf_compact_ps(const int32_t* layout, const int64_t* m, const int64_t* n, R* a,    \
      const int64_t* lda, R* tau, R* work, const int64_t* lwork, int64_t* info, const int32_t* format,             \
      const int64_t* nm) {                                                                                         \
    *info = 0, *work = compact_work_size<T>(*format, *n);                                                          \
    if (*lwork == -1) return;                                                                                      \
    for_each_lanes<T>(*format, *nm, [&](const auto& at, quotients by) {                                            \
      qr(*m, *n, matrix_at(at, *layout, a, *lda, *m, *n), at.of(tau, std::min(*m, *n), 1), work_at(at, work), by); \
    });                                                                                                            \
  }
FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
