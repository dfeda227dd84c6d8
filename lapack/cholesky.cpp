// Cholesky factorizations of small matrices, one triangle in place. A column (or row, of an upper triangle) is reduced
// in its turn, by all that are finished: those behind a failure must hold what they held.
#include "columns.h"
#include "qor_lapack_cholesky.h"
#include "scalars.h"

namespace qor::lapack {
namespace {

// The two families: `tested` ones look at the pivot before they touch the rest of its column, and scale complex numbers
// by a complex reciprocal. `reduced` ones are the kernels with the triangle in their name.
enum class family { tested, reduced };

// Puts the root of a positive pivot onto the diagonal. Another pivot stays there and ends the factorization.
template<class T> bool take_root(T& diagonal, real_of<T> pivot) {
  const bool positive = pivot > 0;
  diagonal = T{};
  reinterpret_cast<real_of<T>&>(diagonal) = positive ? std::sqrt(pivot) : pivot;
  return positive;
}

template<family F, class T> auto reciprocal_of(T root) {
  if constexpr (is_complex<T> && F == family::tested) return T{1 / root.re, -real_of<T>(0)};
  else return 1 / real(root);
}

// v - conj(x) y, whose four products leave one after the other.
inline cfloat minus_by_parts(cfloat v, cfloat x, cfloat y) {
  return {v.re - x.re * y.re - x.im * y.im, v.im + x.im * y.re - x.re * y.im};
}

// A few columns in arrays that the compiler knows. Element (i, k) stands at i * rows + k * columns, which reads an
// upper triangle as the lower one that it mirrors. Returns the failing step, or 0.
template<family F, int N, class T> int64_t factorize(T* a, int64_t rows, int64_t columns) {
  using R = real_of<T>;
  T x[N][N];  // columns
#pragma GCC unroll 8
  for (int k = 0; k < N; ++k)
#pragma GCC unroll 8
    for (int i = k; i < N; ++i) x[k][i] = a[i * rows + k * columns];
  int64_t failed = 0;
  const auto reduce = [&](int k, int i) QOR_INLINE {
#pragma GCC unroll 8
    for (int m = 0; m < k; ++m) {
      if constexpr (std::is_same_v<T, cfloat>) x[k][i] = minus_by_parts(x[k][i], x[m][k], x[m][i]);
      else x[k][i] = x[k][i] - conj(x[m][k]) * x[m][i];
    }
  };
#pragma GCC unroll 8
  for (int k = 0; k < N; ++k) {
    R pivot = real(x[k][k]);
#pragma GCC unroll 8
    for (int m = 0; m < k; ++m) {
      pivot = pivot - real(x[m][k]) * real(x[m][k]);
      if constexpr (is_complex<T>) pivot = pivot - x[m][k].im * x[m][k].im;
    }
    if constexpr (F == family::reduced)
#pragma GCC unroll 8
      for (int i = k + 1; i < N; ++i) reduce(k, i);
    if (!take_root(x[k][k], pivot)) {
      failed = k + 1;
      break;
    }
    if constexpr (F == family::tested)
#pragma GCC unroll 8
      for (int i = k + 1; i < N; ++i) reduce(k, i);
    const auto factor = reciprocal_of<F>(x[k][k]);
    constexpr bool last_quotient = F == family::tested && !is_complex<T> && N <= 5;
#pragma GCC unroll 8
    for (int i = k + 1; i < N; ++i)
      x[k][i] = last_quotient && k == N - 2 ? quotient(x[k][i], x[k][k]) : x[k][i] * factor;
  }
#pragma GCC unroll 8
  for (int k = 0; k < N; ++k)
#pragma GCC unroll 8
    for (int i = k; i < N; ++i) a[i * rows + k * columns] = x[k][i];
  return failed;
}

// y loses `count` columns, each times the conjugate of its element in a row.
template<class T>
void take_columns(int64_t count, int64_t rows, const T* columns, int64_t lda, strided<const T> row, T* y) {
  const auto factor = [=](int64_t k) { return conj(row[k]); };
  add_columns<minus, is_complex<T> ? 4 : 8>(rows, count, columns, lda, factor, y);
}

// Elements x[0], x[lda], ... of a row lose the sums of `above` times what stands above them.
template<sum_order O, class T> void take_rows(int64_t count, int64_t columns, const T* above, int64_t lda, T* x) {
  constexpr int abreast = O.registers > 1 ? 2 : 4;
  const auto take = [&](auto w) {
    const T* a[w];
    T left[w];
    for (int c = 0; c < w; ++c) a[c] = x + c * lda - count, left[c] = x[c * lda];
    sums<minus, O>(count, a, above, left);
    for (int c = 0; c < w; ++c) x[c * lda] = left[c];
    x += w * lda;
  };
  for (; columns >= abreast; columns -= abreast) take(std::integral_constant<int, abreast>{});
  for (; columns > 0; --columns) take(std::integral_constant<int, 1>{});
}

// v without |x_0|^2, |x_1|^2, ...; the order O is that of real numbers.
template<sum_order O, class T> real_of<T> without_squares(int64_t n, strided<const T> x, real_of<T> v) {
  if constexpr (is_complex<T>) {
    for (int64_t k = 0; k < n; ++k) v = v - (x[k].re * x[k].re + x[k].im * x[k].im);
    return v;
  } else {
    const strided<const T> squared[] = {x};
    T left[] = {v};
    sums<minus, O>(n, squared, x, left);
    return left[0];
  }
}

// Any order. In a lower triangle the rest of a column is reduced by whole columns, in an upper one that of a row by dot
// products, whose order is O.
template<family F, triangle Stored, sum_order O, class T> int64_t factorize(int64_t n, T* a, int64_t lda) {
  using R = real_of<T>;
  constexpr bool lower = Stored == triangle::lower;
  constexpr sum_order squares = F == family::tested ? alone<R> : O;
  const int64_t next = lower ? 1 : lda, before = lower ? lda : 1;
  for (int64_t j = 0; j < n; ++j) {
    T* const x = a + j * (lda + 1);
    const strided<const T> finished{x - j * before, before};  // j elements on the other side of the diagonal
    const auto reduce = [&](T* start, int64_t count) {
      if constexpr (!lower) {
        const auto conjugate = [=] {
          if constexpr (is_complex<T>)
            for (T* k = x - j; k < x; ++k) *k = conj(*k);
        };
        conjugate();
        take_rows<O>(j, count, static_cast<const T*>(x - j), lda, start);
        conjugate();
      } else if constexpr (std::is_same_v<T, cfloat> && F == family::tested) {
        for (int64_t k = 0; k < j; ++k)
          for (int64_t i = 0; i < count; ++i) {
            const T l = start[i + (k - j) * lda], by = finished[k];
            T& v = start[i];
            v = {v.re - l.re * by.re - l.im * by.im, v.im - by.re * l.im + l.re * by.im};
          }
      } else take_columns(j, count, start - j * lda, lda, finished, start);
    };

    R pivot;
    if constexpr (F == family::reduced && lower) reduce(x, n - j), pivot = real(*x);
    else {
      pivot = without_squares<squares>(j, finished, real(*x));
      if constexpr (F == family::reduced) reduce(x + next, n - j - 1);
    }
    if (!take_root(*x, pivot)) {
      if constexpr (is_complex<T> && F == family::tested)
        for (int64_t k = 0; k < j; ++k)
          if (!std::isfinite(finished[k].re) || !std::isfinite(finished[k].im)) x->im = NAN;
      return j + 1;
    }
    if constexpr (F == family::tested) reduce(x + next, n - j - 1);
    const auto factor = reciprocal_of<F>(*x);
    for (int64_t i = 1; i < n - j; ++i) x[i * next] = x[i * next] * factor;
  }
  return 0;
}

template<class T> void factorize_tested(triangle stored, int64_t n, T* a, int64_t lda, int64_t& info) {
  constexpr int few = is_complex<T> ? 5 : 8;
  constexpr sum_order order = is_complex<T> ? running : alone<T>;
  const bool lower = stored == triangle::lower;
  const auto small = [&](auto n) { info = factorize<family::tested, n>(a, lower ? 1 : lda, lower ? lda : 1); };
  if (with_constant<few>(n, small)) return;
  info = lower ? factorize<family::tested, triangle::lower, order>(n, a, lda)
               : factorize<family::tested, triangle::upper, order>(n, a, lda);
}

// From this order on the sums of a row may be added in any order.
template<class T> inline constexpr int64_t free_from = is_wide<T> ? 40 : std::is_same_v<T, float> ? INT64_MAX : 50;

template<triangle Stored, class T> void factorize_reduced(int64_t n, T* a, int64_t lda, int64_t& info) {
  constexpr bool lower = Stored == triangle::lower;
  int64_t failed = 0;
  if constexpr (!is_complex<T>) {
    const auto small = [&](auto n) { failed = factorize<family::reduced, n>(a, lower ? 1 : lda, lower ? lda : 1); };
    if (with_constant<8>(n, small)) {
      if (failed) info = failed;
      return;
    }
  }
  if (lower || n < free_from<T>) failed = factorize<family::reduced, Stored, running>(n, a, lda);
  else if constexpr (!lower) failed = factorize<family::reduced, Stored, any_order<T>>(n, a, lda);
  if (!failed) return;
  info = failed;
  // Large double complex triangles show after a failure what the finished columns leave of all others.
  if constexpr (lower && is_wide<T>)
    if (n >= free_from<T> && failed > 1)
      for (int64_t j = failed; j < n; ++j) {
        T* const x = a + j * (lda + 1);
        const int64_t finished = failed - 1;
        take_columns(finished, n - j, x - j * lda, lda, strided<const T>{x - j * lda, lda}, x);
        x->im = 0;
      }
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

#define CHOLESKY(p, T)                                                                                                \
  void qor_lapack_ps_ry4_##p##potrf_small(                                                                            \
      const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info) {                                  \
    lapack::factorize_tested(triangle_of(*uplo), *n, a, *lda, *info);                                                 \
  }                                                                                                                   \
  void qor_lapack_ps_ry4_##p##potrf_l_small(const char*, const int64_t* n, T* a, const int64_t* lda, int64_t* info) { \
    lapack::factorize_reduced<triangle::lower>(*n, a, *lda, *info);                                                   \
  }                                                                                                                   \
  void qor_lapack_ps_ry4_##p##potrf_u_small(const char*, const int64_t* n, T* a, const int64_t* lda, int64_t* info) { \
    lapack::factorize_reduced<triangle::upper>(*n, a, *lda, *info);                                                   \
  }
QOR_FOR_ALL(CHOLESKY)

}  // namespace qor
