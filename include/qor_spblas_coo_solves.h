// Every solve with a matrix in coordinates, by name: X(type, name). qor_spblas_csr.h tells what the letters mean. All
// arguments are addresses. first .. last are dense columns, counted from 1 and included. Nothing is scaled.
//
//   const int64_t m = 2, size = 3, rows[] = {1, 2, 2}, columns[] = {1, 1, 2};  // L: (2 0) above (1 1)
//   const double values[] = {2, 1, 1};
//   double y[] = {2, 3};
//   qor::qor_spblas_ry4_dcoo1ntlnf__svout_seq(&m, nullptr, nullptr, values, rows, columns, &size, nullptr, y);
//   // L x = y, x in place of y: {1, 2}
#pragma once
#include "qor_spblas_coo.h"

#define QOR_COO_SOLVES(X, T, p, b, l, call) \
  X(T, p##coo##b##nd_n##l##call) QOR_SPARSE_TRIANGLES(X, T, p##coo##b##nt, l##call)
#define QOR_COO_CONJUGATED_TRIANGLES(X, T, p, b, l, call) QOR_SPARSE_TRIANGLES(X, T, p##coo##b##st, l##call)
#define QOR_COO_COMPLEX_SOLVES(X, T, p, b, l, call) \
  QOR_COO_SOLVES(X, T, p, b, l, call) X(T, p##coo##b##sd_n##l##call) QOR_COO_CONJUGATED_TRIANGLES(X, T, p, b, l, call)

#define QOR_COO_VECTOR_SOLVES(X) QOR_COO_ALL(QOR_COO_SOLVES, QOR_COO_COMPLEX_SOLVES, X, __svout_seq)
#define QOR_COO_DENSE_SOLVES(X)                                         \
  QOR_COO_ALL(QOR_COO_SOLVES, QOR_COO_COMPLEX_SOLVES, X, __smout_par)   \
  QOR_CSR_BASES(QOR_COO_CONJUGATED_TRIANGLES, X, float, s, __smout_par) \
  QOR_CSR_BASES(QOR_COO_CONJUGATED_TRIANGLES, X, double, d, __smout_par)

// Unnamed arguments are not read, and neither is m by diagonal solves.
#define QOR_COO_VECTOR_SOLVE(T, Int) const Int *m, const Int *, const T *, QOR_COO_MATRIX(T, Int), const T *, T *y
#define QOR_COO_DENSE_SOLVE(T, Int) \
  const Int *first, const Int *last, const Int *m, const Int *, const T *, QOR_COO_MATRIX(T, Int), T *c, const Int *ldc

namespace qor {

#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_COO_VECTOR_SOLVE, T, name)
QOR_COO_VECTOR_SOLVES(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_COO_DENSE_SOLVE, T, name)
QOR_COO_DENSE_SOLVES(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
