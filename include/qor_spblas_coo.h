// Every product with a matrix in coordinates, by name: X(type, name). qor_spblas_csr.h tells what the letters mean, and
// m and k. All arguments are addresses. first .. last are counted from 1 and included: entries for a product with a
// vector, else dense columns.
//
//   const int64_t m = 2, k = 2, size = 3, first = 1, last = size;  // A: (1 2) above (0 3)
//   const int64_t rows[] = {1, 1, 2}, columns[] = {1, 2, 2};
//   const double one = 1, values[] = {1, 2, 3}, x[] = {1, 10};
//   double y[] = {0, 0};
//   qor::qor_spblas_ry4_dcoo1ng__f__mvout_par(&first, &last, &m, &k, &one, values, rows, columns, &size, x, y);
//   // y := y + alpha op(A) x = {21, 30}
#pragma once
#include "qor_spblas_csr.h"

#define QOR_COO_KINDS(X, T, p, b, l, call)     \
  X(T, p##coo##b##ng__##l##call)               \
  QOR_SPARSE_SKEW(X, T, p##coo##b##n, l##call) \
  QOR_SPARSE_TRIANGLES(X, T, p##coo##b##ns, l##call) QOR_SPARSE_TRIANGLES(X, T, p##coo##b##nt, l##call)
#define QOR_COO_COMPLEX_KINDS(X, T, p, b, l, call)   \
  QOR_COO_KINDS(X, T, p, b, l, call)                 \
  X(T, p##coo##b##sg__##l##call)                     \
  QOR_SPARSE_SKEW(X, T, p##coo##b##s, l##call)       \
  QOR_SPARSE_TRIANGLES(X, T, p##coo##b##ss, l##call) \
  QOR_SPARSE_TRIANGLES(X, T, p##coo##b##st, l##call) QOR_SPARSE_TRIANGLES(X, T, p##coo##b##nh, l##call)
#define QOR_COO_DIAGONAL(X, T, p, b, l, call) X(T, p##coo##b##nd_n##l##call) X(T, p##coo##b##nd_u##l##call)
#define QOR_COO_COMPLEX_DIAGONAL(X, T, p, b, l, call) \
  QOR_COO_DIAGONAL(X, T, p, b, l, call) X(T, p##coo##b##sd_n##l##call)
#define QOR_COO_ALL(KINDS, COMPLEX_KINDS, X, call) \
  QOR_CSR_BASES(KINDS, X, float, s, call)          \
  QOR_CSR_BASES(KINDS, X, double, d, call)         \
  QOR_CSR_BASES(COMPLEX_KINDS, X, cfloat, c, call) \
  QOR_CSR_BASES(COMPLEX_KINDS, X, cdouble, z, call)

#define QOR_COO_VECTOR_PIECES(X) QOR_COO_ALL(QOR_COO_KINDS, QOR_COO_COMPLEX_KINDS, X, __mvout_par)
#define QOR_COO_VECTOR_WHOLE(X) QOR_COO_ALL(QOR_COO_DIAGONAL, QOR_COO_COMPLEX_DIAGONAL, X, __mvout_seq)
#define QOR_COO_DENSE_PIECES(X)                                     \
  QOR_COO_ALL(QOR_COO_KINDS, QOR_COO_COMPLEX_KINDS, X, __mmout_par) \
  QOR_COO_ALL(QOR_COO_DIAGONAL, QOR_COO_COMPLEX_DIAGONAL, X, __mmout_par)
#define QOR_COO_PACKED_PIECES(X)  \
  X(float, scoo1ng__c__mmout_par) \
  X(double, dcoo1ng__c__mmout_par) X(cfloat, ccoo1ng__c__mmout_par) X(cdouble, zcoo1ng__c__mmout_par)

#define QOR_COO_MATRIX(T, Int) const T *values, const Int *rows, const Int *columns, const Int *size
#define QOR_COO_VECTOR_PIECE(T, Int)                                                              \
  const Int *first, const Int *last, const Int *m, [[maybe_unused]] const Int *k, const T *alpha, \
      QOR_COO_MATRIX(T, Int), const T *x, T *y
#define QOR_COO_VECTOR(T, Int) \
  const Int *m, [[maybe_unused]] const Int *k, const T *alpha, QOR_COO_MATRIX(T, Int), const T *x, T *y
#define QOR_COO_DENSE_PIECE(T, Int)                                                                                  \
  const Int *first, const Int *last, const Int *m, const Int *k, const T *alpha, QOR_COO_MATRIX(T, Int), const T *b, \
      const Int *ldb, T *c, const Int *ldc, const T *beta
// The product is added to `sum`, and comes back in `work` by columns; both have
// room for max(m, k) rows of `last` elements.
#define QOR_COO_PACKED_PIECE(T, Int)                                                                                 \
  const Int *first, const Int *last, const Int *m, const Int *k, const T *alpha, QOR_COO_MATRIX(T, Int), const T *b, \
      const Int *ldb, const void *, const void *, T *work, T *sum

namespace qor {

#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_COO_VECTOR_PIECE, T, name)
QOR_COO_VECTOR_PIECES(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_COO_VECTOR, T, name)
QOR_COO_VECTOR_WHOLE(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_COO_DENSE_PIECE, T, name)
QOR_COO_DENSE_PIECES(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_COO_PACKED_PIECE, T, name)
QOR_COO_PACKED_PIECES(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
