// A = L L': the upper triangle is the lower one of the transposed matrix, and its factor lies there too.
#include "lanes.h"
#include "qor_lapack_compact.h"

namespace qor::lapack::compact {
namespace {

// t - conj(x) y, the products of complex parts one at a time.
template<class V> V less_product(V t, V x, V y) { return t - x * y; }
template<class V> complex_value<V> less_product(complex_value<V> t, complex_value<V> x, complex_value<V> y) {
  return {t.re - x.re * y.re - x.im * y.im, t.im - x.re * y.im + x.im * y.re};
}

// On the diagonal the imaginary part of such a product is nothing; the roads differ in how they round it away from one
// that was something before.
template<class E> E less_square(E t, E x, quotients by) {
  E d = less_product(t, x, x);
  if constexpr (is_complex<E>)
    if (by == quotients::refined) d.im = (-x.re + x.re) * x.im + t.im;
  return d;
}

template<class E> void cholesky(int64_t n, const lanes_matrix<E>& a, quotients by) {
  for (int64_t j = 0; j < n; ++j) {
    E d = a(j, j);
    for (int64_t k = 0; k < j; ++k) d = less_square(d, a(j, k), by);
    if constexpr (is_complex<E>) d.re = root(d.re, by);
    else d = root(d, by);
    a.set(j, j, d);
    const E scale = reciprocal(d, by);
    for (int64_t i = j + 1; i < n; ++i) {
      E x = a(i, j);
      for (int64_t k = 0; k < j; ++k) x = less_product(x, a(j, k), a(i, k));
      a.set(i, j, x * scale);
    }
  }
}

}  // namespace
}  // namespace qor::lapack::compact

namespace qor {

using namespace lapack::compact;

#define DEFINE(p, T, R)                                                                                            \
  void qor_lapack_ps_ry4_##p##potrf_compact_ps(const int32_t* layout, const int32_t* uplo, const int64_t* n, R* a, \
      const int64_t* lda, int64_t* info, const int32_t* format, const int64_t* nm) {                               \
    *info = 0;                                                                                                     \
    for_each_lanes<T>(*format, *nm, [&](const auto& at, quotients by) {                                            \
      cholesky(*n, matrix_at(at, *layout, a, *lda, *n, *n).transposed_if(*uplo == 121), by);                       \
    });                                                                                                            \
  }
QOR_FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
