// A = Q R by reflectors H = 1 - tau v v', each applied to the columns behind it as soon as it is known.
#include "lanes.h"
#include "qor_lapack_compact.h"

namespace qor::lapack::compact {
namespace {

// With a NaN it is the second one that counts.
template<class V> V larger(V a, V b) { return a > b ? a : b; }
template<class V> V smaller(V a, V b) { return a < b ? a : b; }

// The length of (alpha, norm), formed without squares of large numbers. Real and complex ones round differently.
template<class V> V length(V alpha, V norm) {
  const V a = absolute(alpha), b = absolute(norm), most = larger(a, b), least = smaller(a, b);
  const V q = division(most)(least);
  return least == 0 ? most : most * root(q * q + 1, quotients::refined);
}
template<class V> V length(complex_value<V> alpha, V norm) {
  const V a = absolute(alpha.re), b = absolute(alpha.im), c = absolute(norm), most = larger(larger(a, b), c);
  const division by_most(most);
  const V x = by_most(a), y = by_most(b), z = by_most(c);
  return most == 0 ? a + b + c : most * root(x * x + y * y + z * z, quotients::refined);
}

// Divides a column by x. Complex ones are always multiplied by its reciprocal.
template<class V> struct column_scale {
  V x;
  division<V> refined;
  quotients by;
  column_scale(V x, quotients by) : x(x), refined(x), by(by) {}
  V operator()(V a) const { return by == quotients::exact ? a / x : refined(a); }
};
template<class V> struct column_scale<complex_value<V>> {
  complex_value<V> factor;
  column_scale(complex_value<V> x, quotients by) : factor(reciprocal(x, by)) {}
  complex_value<V> operator()(complex_value<V> a) const { return factor * a; }
};

template<class E, class Mask> E chosen(Mask mask, E a, E b) {
  if constexpr (is_complex<E>) return {mask ? a.re : b.re, mask ? a.im : b.im};
  else return mask ? a : b;
}

// Brings column j to (beta, 0, ...) and leaves v in its place; tau is the result.
template<class E> E reflect_column(int64_t m, int64_t j, const lanes_matrix<E>& a, quotients by) {
  using V = real_of<E>;
  if (!is_complex<E> && j + 1 == m) return E{};  // it stays; a complex one becomes real
  const E given = a(j, j);
  V squares{};
  for (int64_t i = j + 1; i < m; ++i) {
    const E x = a(i, j);
    if constexpr (is_complex<E>) squares = squares + (x.re * x.re + x.im * x.im);
    else squares = squares + x * x;
  }
  const V norm = root(squares, quotients::refined);
  const auto nothing_to_do = [&] {
    if constexpr (is_complex<E>) return (norm == 0) & (given.im == 0);
    else return norm == 0;
  }();
  const E alpha = chosen(nothing_to_do, one<E>(), given);  // which divides without a trap
  // The sign keeps alpha - beta from cancelling.
  const V size = absolute(length(alpha, norm)), signed_size = real(alpha) >= 0 ? -size : size;
  E beta{};
  if constexpr (is_complex<E>) beta.re = signed_size;
  else beta = signed_size;
  const E difference = alpha - beta, tau = division(signed_size)(-difference);
  const column_scale<E> scaled(difference, by);
  for (int64_t i = j + 1; i < m; ++i) a.set(i, j, chosen(nothing_to_do, a(i, j), scaled(a(i, j))));
  a.set(j, j, chosen(nothing_to_do, given, beta));
  return chosen(nothing_to_do, E{}, tau);
}

template<class E>
void qr(int64_t m, int64_t n, const lanes_matrix<E>& a, const lanes_matrix<E>& tau, const lanes_matrix<E>& work,
    quotients by) {
  for (int64_t j = 0; j < std::min(m, n); ++j) {
    const E t = reflect_column(m, j, a, by), diagonal = a(j, j), factor = -conj(t);
    tau.set(j, 0, t);
    a.set(j, j, one<E>());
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
}  // namespace qor::lapack::compact

namespace qor {

using namespace lapack::compact;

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
QOR_FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
