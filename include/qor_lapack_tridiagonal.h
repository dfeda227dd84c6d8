// Solvers for tridiagonal systems. Everything is passed by address. dl, d and du are the diagonals of the matrix, from
// the lower one up; B stands by columns and becomes X.
//
//   const int64_t n = 3, nrhs = 1;
//   int64_t info;
//   double dl[] = {1, 1}, d[] = {2, 2, 2}, du[] = {1, 1}, b[] = {3, 4, 3};
//   qor::qor_lapack_ps_ry4_dgtsv_small(&n, &nrhs, dl, d, du, b, &n, &info);  // A x = b, x in place of b: {1, 1, 1}
#pragma once
#include "qor_types.h"

namespace qor {

// Diagonally dominant systems, eliminated from both ends towards row n/2 (from 0) without interchanges. The factor: d
// holds reciprocal pivots, dl multipliers (of the row above before row n/2, of the row below from there on), du stays.
// info is the row, from 1, of a pivot that is zero or NaN; rows are tested in the order 1, n, 2, n-1, ...
// dttrfb factors, dtsvb factors and solves, dttrsb solves with the factor. The transposed systems (trans T or C) want
// dl and du in each other's place.
#define QOR_DECLARE(p, T)                                                                                        \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##dttrfb(const int64_t* n, T* dl, T* d, const T* du, int64_t* info);      \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##dtsvb(                                                                  \
      const int64_t* n, const int64_t* nrhs, T* dl, T* d, const T* du, T* b, const int64_t* ldb, int64_t* info); \
  QOR_EXPORT void qor_lapack_ps_ry4_x##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs,       \
      const T* dl, const T* d, const T* du, T* b, const int64_t* ldb, int64_t* info);
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE

// With the factors of a general matrix, as LAPACK's GTTRF leaves them. itrans: 0 for A, 1 for its transpose, any other
// number for the conjugate transpose.
#define QOR_DECLARE(p, T)                                                                                    \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##gtts2(const int64_t* itrans, const int64_t* n, const int64_t* nrhs, \
      const T* dl, const T* d, const T* du, const T* du2, const int64_t* ipiv, T* b, const int64_t* ldb);
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE

// With those of a positive definite matrix, as PTTRF leaves them: d is real. iuplo: 1 for U' D U, else L D L'.
#define QOR_DECLARE(p, T)                       \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##ptts2( \
      const int64_t* n, const int64_t* nrhs, const T* d, const T* e, T* b, const int64_t* ldb);
QOR_FOR_REAL(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(p, T, R)                    \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##ptts2( \
      const int64_t* iuplo, const int64_t* n, const int64_t* nrhs, const R* d, const T* e, T* b, const int64_t* ldb);
QOR_DECLARE(c, cfloat, float)
QOR_DECLARE(z, cdouble, double)
#undef QOR_DECLARE

// Any matrix, with row interchanges. U replaces it: d, du, and in dl the second superdiagonal. info is the first row
// with a zero pivot, or 0.
#define QOR_DECLARE(p, T)                            \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##gtsv_small( \
      const int64_t* n, const int64_t* nrhs, T* dl, T* d, T* du, T* b, const int64_t* ldb, int64_t* info);
QOR_FOR_REAL(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
