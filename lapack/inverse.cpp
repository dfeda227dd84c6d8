// Inverses of small general matrices from their LU factors, in place: first that of U, column by column, then L is
// eliminated from the last column to the first.
#include <cassert>

#include "columns.h"
#include "qor_lapack_lu.h"
#include "scalars.h"

namespace qor::lapack {
namespace {

// 1 / d. With pivots the numerator is a complex one, whose zeros take part.
template<pivoting P, class T> inline T inverted(T d) {
  if constexpr (is_complex<T> && P == pivoting::rows) return smith_quotient(T{1}, d);
  else return smith_reciprocal(d);
}

// Counts from 1, so that 0 can mean none: a diagonal of 3, 0, 0 gives 2.
template<class T> int64_t first_zero(int64_t n, const T* a, int64_t lda) {
  for (int64_t i = 0; i < n; ++i)
    if (is_zero(a[i * (lda + 1)])) return i + 1;
  return 0;
}

// A few columns, in arrays that the compiler knows. They go back to where the interchanges put them.
template<pivoting P, int N, class T> void invert(T* a, int64_t lda, const int64_t* ipiv) {
  T x[N][N];  // columns
  for (int c = 0; c < N; ++c)
    for (int i = 0; i < N; ++i) x[c][i] = a[c * lda + i];
#pragma GCC unroll 8
  // Columns before j already hold the inverse of their part of U, so column j is multiplied by
  // that triangle and then by minus its own inverted pivot. For U with the rows (2, 4) and (0, 5),
  // the 4 becomes 4 * 0.5 = 2, then 2 * -0.2 = -0.4.
  for (int j = 0; j < N; ++j) {
    x[j][j] = inverted<P>(x[j][j]);
#pragma GCC unroll 8
    for (int k = 0; k < j; ++k) {
      // The old element is kept because the rows above need it before it is overwritten.
      const T t = x[j][k];
#pragma GCC unroll 8
      for (int i = 0; i < k; ++i) x[j][i] = x[j][i] + x[k][i] * t;
      x[j][k] = t * x[k][k];
    }
#pragma GCC unroll 8
    for (int i = 0; i < j; ++i) x[j][i] = x[j][i] * -x[j][j];
  }
#pragma GCC unroll 8
  // Solves X L = inverse of U. Column j loses l(k, j) times each later column k, which must be
  // final by then, hence the descending order. L has a unit diagonal, so the last column is
  // finished from the start.
  for (int j = N - 2; j >= 0; --j) {
    T l[N];
#pragma GCC unroll 8
    // The multipliers share storage with the zeros below the diagonal of U's inverse, so they are
    // moved out before the sums begin there.
    for (int i = j + 1; i < N; ++i) l[i] = -x[j][i], x[j][i] = T{};
#pragma GCC unroll 8
    for (int k = j + 1; k < N; ++k)
#pragma GCC unroll 8
      for (int i = 0; i < N; ++i) {
        const T term = x[k][i] * l[k];
        // Without pivots the first term below the diagonal is stored, not added to the zero, and
        // so a negative zero keeps its sign.
        x[j][i] = P == pivoting::none && k == j + 1 && i > j ? term : x[j][i] + term;  // 0 + -0 is 0
      }
  }
  // place[c] is the final position of computed column c. Swapping its entries in ascending order
  // has the effect of swapping the columns themselves in descending order: with ipiv 3, 3 the
  // columns 0, 1, 2 go to 2, 0, 1.
  int64_t place[N];
  for (int c = 0; c < N; ++c) place[c] = c;
  if constexpr (P == pivoting::rows)
    for (int c = 0; c < N - 1; ++c) std::swap(place[c], place[ipiv[c] - 1]);
  for (int c = 0; c < N; ++c)
    for (int i = 0; i < N; ++i) a[place[c] * lda + i] = x[c][i];
}

// Any order. Up to four columns join another one in one pass.
template<pivoting P, class T> void invert(int64_t n, T* a, int64_t lda, const int64_t* ipiv, T* work) {
  constexpr int width = 4;
  const auto column = [=](int64_t j) { return a + j * lda; };
  for (int64_t j = 0; j < n; ++j) {
    T* const x = column(j);
    const T d = x[j] = inverted<P>(x[j]);
    for (int64_t first = 0; first < j; first += width) {
      const int64_t end = std::min(first + width, j);
      // The rows above the group come first, since they need the elements first to end - 1 of x as
      // they were; the triangle then overwrites these. For j = 6 the second group adds columns 4
      // and 5 to rows 0 to 3.
      add_columns(first, end - first, column(first), lda, [=](int64_t k) { return x[first + k]; }, x);
      for (int64_t k = first; k < end; ++k) {  // the triangle beside the diagonal
        const T t = x[k], *const other = column(k);
        for (int64_t i = first; i < k; ++i) x[i] = x[i] + other[i] * t;
        x[k] = t * other[k];
      }
    }
    for (int64_t i = 0; i < j; ++i) x[i] = x[i] * -d;
  }
  for (int64_t j = n - 2; j >= 0; --j) {
    T* const x = column(j);
    // Here work must have room for n elements.
    for (int64_t i = j + 1; i < n; ++i) work[i] = x[i], x[i] = T{};
    add_columns(n, n - 1 - j, column(j + 1), lda, [=](int64_t k) { return -work[j + 1 + k]; }, x);
  }
  // A = P'LU makes the inverse U^-1 L^-1 P, so the row interchanges return as column interchanges,
  // last one first.
  if constexpr (P == pivoting::rows)
    for (int64_t j = n - 2; j >= 0; --j)
      if (const int64_t p = ipiv[j] - 1; p != j) swap(n, column(j), 1, column(p), 1);
}

template<pivoting P, class T>
void getri(int64_t n, T* a, int64_t lda, const int64_t* ipiv, T* work, int64_t lwork, int64_t& info) {
  if (lwork != -1 && n != 0) {
    // The last entry of ipiv is not checked because no interchange reads it.
    assert(
        P == pivoting::none || n < 1 || std::all_of(ipiv, ipiv + n - 1, [=](int64_t p) { return p >= 1 && p <= n; }));
    // Looked for before anything is written, so a singular matrix keeps its factors.
    info = first_zero(n, a, lda);
    if (!info && !with_constant<6>(n, [&](auto order) { invert<P, order>(a, lda, ipiv); }))
      invert<P>(n, a, lda, ipiv, work);
  }
  *work = T{};
  // The size goes into the real part; the line before has cleared the imaginary one.
  reinterpret_cast<real_of<T>&>(*work) = real_of<T>(std::max<int64_t>(n, 1));
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

// The variant without pivots can pass a null ipiv because each read of it depends on
// pivoting::rows.
#define INVERSES(p, T)                                                                                                 \
  void qor_lapack_ps_ry4_##p##getri_small(                                                                             \
      const int64_t* n, T* a, const int64_t* lda, const int64_t* ipiv, T* work, const int64_t* lwork, int64_t* info) { \
    lapack::getri<lapack::pivoting::rows>(*n, a, *lda, ipiv, work, *lwork, *info);                                     \
  }                                                                                                                    \
  void qor_lapack_ps_ry4_##p##getrinp_small(                                                                           \
      const int64_t* n, T* a, const int64_t* lda, T* work, const int64_t* lwork, int64_t* info) {                      \
    lapack::getri<lapack::pivoting::none>(*n, a, *lda, static_cast<const int64_t*>(nullptr), work, *lwork, *info);     \
  }
QOR_FOR_ALL(INVERSES)

}  // namespace qor
