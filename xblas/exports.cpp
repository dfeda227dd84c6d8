// The exported routines: which calls are refused, what they form, and where the rows of each matrix lie.
#include "products.h"
#include "qor_xblas.h"

namespace qor::xblas {
namespace {

// Scalars come by reference: a refused call doesn't read them.
template<class T, int Vectors> struct vectors {
  // With two pointers the call forms alpha A (x[0] + x[1]) + beta y. Both vectors are walked with
  // the same incx.
  const T* x[Vectors];
  int64_t incx;
  const T& beta;
  T* y;
  int64_t incy;
  int32_t prec;

  // A step of zero is refused for x and y alike. 212 and 213 both pass and lead to the same sums
  // in double.
  bool refused() const { return prec < 211 || prec > 214 || !incx || !incy; }

  // Lengths follow the matrix as it is applied: x has as many elements as A has columns after any
  // transposition, y as many as it has rows.
  void multiply(const matrix_rows<T>& a, T alpha, const update& how) const {
    strided<const T> each[Vectors];
    for (int v = 0; v < Vectors; ++v) each[v] = standard_walk(x[v], a.columns, incx);
    // The qualified name is needed: inside this member a plain multiply would find the member
    // itself.
    xblas::multiply(prec, a, each, alpha, beta, standard_walk(y, a.rows, incy), how);
  }
};

// An unknown trans counts as transposed without conjugation. With m == 0 a transposed call still
// goes on: its n rows are empty, so y becomes beta y.
template<class T, int Vectors>
void gemv(int32_t trans, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda, const vectors<T, Vectors>& v) {
  if (m < 0 || n <= 0 || lda < m || v.refused()) return;
  const bool plain = trans == 111;
  // Columns are contiguous: with lda = 5, element (2, 3) lies at 2 + 3 * 5 = 17. Transposed, the
  // two steps change places.
  const typename matrix_rows<T>::steps steps{plain ? 1 : lda, plain ? lda : 1, trans == 113};
  const int64_t rows = plain ? m : n, columns = plain ? n : m;
  // Passing rows and columns as the band widths makes it full: begin() gives 0 and end() gives
  // columns in each row. When alpha and beta are both zero, y is set to zero without being read,
  // so a NaN in it vanishes.
  v.multiply({a, rows, columns, rows, columns, steps, steps}, alpha,
      is_zero(alpha) ? update{.adds_y = !is_zero(v.beta)}
                     : update{.sums = true,
                           .multiplies = !is_one(alpha) || (Vectors == 1 && !is_zero(v.beta)),
                           .adds_y = !is_zero(v.beta)});
}

template<class T, int Vectors>
void gbmv(int32_t trans, int64_t m, int64_t n, int64_t kl, int64_t ku, const T& alpha, const T* a, int64_t lda,
    const vectors<T, Vectors>& v) {
  // Since kl >= m and ku >= n are refused, so is an empty matrix. Alpha zero with beta one returns
  // early and leaves y untouched.
  if (trans < 111 || trans > 113 || m < 0 || n < 0 || kl < 0 || kl >= m || ku < 0 || ku >= n || lda < kl + ku + 1 ||
      v.refused() || (is_zero(alpha) && is_one(v.beta)))
    return;
  // With ku = 1 and lda = 4, element (2, 1) lies at 1 + 2 + 3 = 6, the third place of the second
  // stored column.
  const bool plain = trans == 111;                           // element (i, j) of A at ku + i + j (lda - 1)
  const typename matrix_rows<T>::steps steps{plain ? 1 : lda - 1, plain ? lda - 1 : 1, trans == 113};
  // Transposed, what lay below the diagonal lies above it, so kl and ku change places. All three
  // parts are formed whatever the scalars are: y is read even when beta is zero.
  v.multiply({a + ku, plain ? m : n, plain ? n : m, plain ? kl : ku, plain ? ku : kl, steps, steps}, alpha,
      {true, true, true});
}

enum class symmetry { symmetric, hermitian };

// An unknown uplo reads the lower triangle. Hermitian matrices refuse it, but with two vectors: then they conjugate the
// lower triangle as if it were the upper one.
template<symmetry Kind, class T, int Vectors>
void symv(int32_t uplo, int64_t n, const T& alpha, const T* a, int64_t lda, const vectors<T, Vectors>& v) {
  constexpr bool hermitian = Kind == symmetry::hermitian;
  const bool upper = uplo == 121, lower = uplo == 122;
  if (n <= 0 || lda < n || v.refused() || (is_zero(alpha) && is_one(v.beta)) ||
      (hermitian && Vectors == 1 && !upper && !lower))
    return;
  // Steps for columns from the diagonal rightwards. In the lower triangle these are reflected:
  // with lda = 3, row 0 and column 2 give 0 * 3 + 2 = 2, which is where element (2, 0) is stored.
  const int64_t down = upper ? 1 : lda, along = upper ? lda : 1;
  // With one vector, the old y goes unread only when alpha is one and beta zero. If alpha is zero,
  // A and x are not read, and y is multiplied by beta even when that is zero.
  const update how = Vectors == 2     ? update{true, true, true}
                     : is_zero(alpha) ? update{.adds_y = true}
                                      : update{true, !is_one(alpha), !is_one(alpha) || !is_zero(v.beta)};
  // Left of the diagonal the steps are swapped, and only the reflected side is conjugated. The
  // diagonal itself is read with the first steps; in a hermitian matrix its imaginary part is
  // ignored.
  v.multiply({a, n, n, n, n, {down, along, hermitian && lower}, {along, down, hermitian && !lower}, true, hermitian},
      alpha, how);
}

}  // namespace
}  // namespace qor::xblas

namespace qor {

using xblas::vectors;

// Picks up the parameters of the routine it is expanded in by their names. *beta only binds a
// reference here, while the steps and prec are read at once.
#define ONE(T) \
  vectors<T, 1> { {x}, *incx, *beta, y, *incy, *prec }
#define TWO(T) \
  vectors<T, 2> { {head_x, tail_x}, *incx, *beta, y, *incy, *prec }
// The type and the number of vectors are deduced from the arguments, so only the kind of symmetry
// is spelled out.
#define DEFINE(p, T)                                                             \
  void qor_xblas_ry4_blas_##p##gemv_x(QOR_X_GENERAL(T), QOR_X_VECTOR(T)) {       \
    xblas::gemv(*trans, *m, *n, *alpha, a, *lda, ONE(T));                        \
  }                                                                              \
  void qor_xblas_ry4_blas_##p##gemv2_x(QOR_X_GENERAL(T), QOR_X_VECTORS(T)) {     \
    xblas::gemv(*trans, *m, *n, *alpha, a, *lda, TWO(T));                        \
  }                                                                              \
  void qor_xblas_ry4_blas_##p##gbmv_x(QOR_X_BAND(T), QOR_X_VECTOR(T)) {          \
    xblas::gbmv(*trans, *m, *n, *kl, *ku, *alpha, a, *lda, ONE(T));              \
  }                                                                              \
  void qor_xblas_ry4_blas_##p##gbmv2_x(QOR_X_BAND(T), QOR_X_VECTORS(T)) {        \
    xblas::gbmv(*trans, *m, *n, *kl, *ku, *alpha, a, *lda, TWO(T));              \
  }                                                                              \
  void qor_xblas_ry4_blas_##p##symv_x(QOR_X_TRIANGLE(T), QOR_X_VECTOR(T)) {      \
    xblas::symv<xblas::symmetry::symmetric>(*uplo, *n, *alpha, a, *lda, ONE(T)); \
  }                                                                              \
  void qor_xblas_ry4_blas_##p##symv2_x(QOR_X_TRIANGLE(T), QOR_X_VECTORS(T)) {    \
    xblas::symv<xblas::symmetry::symmetric>(*uplo, *n, *alpha, a, *lda, TWO(T)); \
  }
// The macro is expanded here, so its name is free for the hermitian pair, which goes through a
// list of its own.
QOR_FOR_ALL(DEFINE)
#undef DEFINE
#define DEFINE(p, T)                                                             \
  void qor_xblas_ry4_blas_##p##hemv_x(QOR_X_TRIANGLE(T), QOR_X_VECTOR(T)) {      \
    xblas::symv<xblas::symmetry::hermitian>(*uplo, *n, *alpha, a, *lda, ONE(T)); \
  }                                                                              \
  void qor_xblas_ry4_blas_##p##hemv2_x(QOR_X_TRIANGLE(T), QOR_X_VECTORS(T)) {    \
    xblas::symv<xblas::symmetry::hermitian>(*uplo, *n, *alpha, a, *lda, TWO(T)); \
  }
QOR_FOR_COMPLEX(DEFINE)

}  // namespace qor
