// Kernels for matrices in skyline storage. Segment i holds row i of a lower triangle, or column i of an upper one,
// from its first entry to the diagonal; `begin` has m + 1 positions, of which only the differences count. Flags are
// true unless 0, and complex values are never conjugated.
//
//   const int64_t yes = 1, m = 2, begin[] = {1, 2, 4};  // L: (2 0) above (1 1)
//   const double values[] = {2, 1, 1};
//   double x[] = {2, 3};
//   qor::qor_spblas_ry4_dskysvk(&yes, nullptr, &yes, &yes, &m, values, begin, x);  // L y = x, y in place of x: {1, 2}
#pragma once
#include "qor_spblas_csr.h"

// C := C + alpha op(A) B, with A the triangle itself (gk), the triangle minus its transpose (kk), or symmetric (sk).
// The diagonal of gk and sk counts if nonunit says so; nothing is added for a unit one. Last, the solution of
// op(A) y = x replaces x.
#define QOR_SKYLINE_GENERAL(X, T, p) X(T, p##skymmgk)
#define QOR_SKYLINE_SKEW(X, T, p) X(T, p##skymmkk)
#define QOR_SKYLINE_SYMMETRIC(X, T, p) X(T, p##skymmsk)
#define QOR_SKYLINE_SOLVES(X, T, p) X(T, p##skysvk)

#define QOR_SKYLINE_MATRIX(T, Int) const T *values, const Int *begin
#define QOR_SKYLINE_DENSE(T, Int) \
  const T *alpha, QOR_SKYLINE_MATRIX(T, Int), const T *b, const Int *ldb, T *c, const Int *ldc
#define QOR_SKYLINE_GENERAL_PRODUCT(T, Int)                                                           \
  const Int *notrans, const void *, const Int *m, const Int *n, const Int *lower, const Int *nonunit, \
      QOR_SKYLINE_DENSE(T, Int)
#define QOR_SKYLINE_SKEW_PRODUCT(T, Int) \
  const Int *notrans, const void *, const Int *m, const Int *n, const Int *lower, QOR_SKYLINE_DENSE(T, Int)
#define QOR_SKYLINE_SYMMETRIC_PRODUCT(T, Int) \
  const void *, const Int *m, const Int *n, const Int *nonunit, QOR_SKYLINE_DENSE(T, Int)
#define QOR_SKYLINE_SOLVE(T, Int) \
  const Int *notrans, const void *, const Int *lower, const Int *nonunit, const Int *m, QOR_SKYLINE_MATRIX(T, Int), T *x

namespace qor {

#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_SKYLINE_GENERAL_PRODUCT, T, name)
QOR_SPARSE_TYPES(QOR_SKYLINE_GENERAL, QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_SKYLINE_SKEW_PRODUCT, T, name)
QOR_SPARSE_TYPES(QOR_SKYLINE_SKEW, QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_SKYLINE_SYMMETRIC_PRODUCT, T, name)
QOR_SPARSE_TYPES(QOR_SKYLINE_SYMMETRIC, QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_SKYLINE_SOLVE, T, name)
QOR_SPARSE_TYPES(QOR_SKYLINE_SOLVES, QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
