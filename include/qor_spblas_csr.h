// Every kernel for matrices in compressed rows, by name: X(type, name). Each exists with 64-bit integers as
// qor_spblas_ry4_NAME and with 32-bit integers as qor_spblas_lp64_ry4_NAME. All arguments are addresses.
//
//   const int64_t m = 2, k = 2, first = 1, last = m;  // A: (1 2) above (0 3)
//   const int64_t columns[] = {1, 2, 2}, row_begin[] = {1, 3, 4};
//   const double one = 1, zero = 0, values[] = {1, 2, 3}, x[] = {1, 10};
//   double y[2];
//   qor::qor_spblas_ry4_dcsr1ng__f__mvout_par(
//       &first, &last, &m, &k, &one, values, columns, row_begin, row_begin + 1, x, y, &zero);
//   // y := alpha op(A) x + beta y = {21, 30}
//
// The letters of a name in this and the other classic formats, here dcsr1ng__f__mvout_par:
//
//  d      values: s float, d double, c and z their complex counterparts
//  csr    the format
//  1      columns are stored counted from 0 or from 1
//  n      op(A): n A, t transposed, c conjugated and transposed, s conjugated
//  g      A: g general, s symmetric, h Hermitian, a skew-symmetric, t triangular, d diagonal
//  _      the triangle that counts: l or u
//  _      its diagonal: n as stored, u all ones
//  f      dense operands: c by rows, f by columns
//  mvout  mv a product with a vector, mm with dense columns, sv and sm solves with them
//  par    one thread's piece; seq: the whole operation
//
// A has m rows and k columns, dense operands have n columns. A piece is what lies between first and last, both counted
// from 1 and included: rows of A for vectors, and for dense operands by rows where A is general and not transposed;
// else dense columns. Products with a vector that are transposed, or where one triangle stands for both, reach all k
// elements of y and scale them in every call: each piece needs a y of its own.
#pragma once
#include "qor_types.h"

#define QOR_SPARSE_TRIANGLES(X, T, head, tail) \
  X(T, head##ln##tail) X(T, head##lu##tail) X(T, head##un##tail) X(T, head##uu##tail)
#define QOR_SPARSE_SKEW(X, T, head, tail) X(T, head##al_##tail) X(T, head##au_##tail)

// LIST(X, type, its letter) for each type.
#define QOR_SPARSE_TYPES(LIST, X) LIST(X, float, s) LIST(X, double, d) LIST(X, cfloat, c) LIST(X, cdouble, z)

// p: type letter, b: index base, l: layout letter, call: what follows it
#define QOR_CSR_PRODUCTS(X, T, p, b, l, call)  \
  X(T, p##csr##b##ng__##l##call)               \
  X(T, p##csr##b##tg__##l##call)               \
  QOR_SPARSE_SKEW(X, T, p##csr##b##n, l##call) \
  QOR_SPARSE_TRIANGLES(X, T, p##csr##b##ns, l##call) QOR_SPARSE_TRIANGLES(X, T, p##csr##b##nt, l##call)
#define QOR_CSR_COMPLEX_PRODUCTS(X, T, p, b, l, call) \
  QOR_CSR_PRODUCTS(X, T, p, b, l, call)               \
  X(T, p##csr##b##sg__##l##call)                      \
  X(T, p##csr##b##cg__##l##call)                      \
  QOR_SPARSE_SKEW(X, T, p##csr##b##c, l##call)        \
  QOR_SPARSE_TRIANGLES(X, T, p##csr##b##cs, l##call)  \
  QOR_SPARSE_TRIANGLES(X, T, p##csr##b##st, l##call)  \
  QOR_SPARSE_TRIANGLES(X, T, p##csr##b##nh, l##call) QOR_SPARSE_TRIANGLES(X, T, p##csr##b##th, l##call)
#define QOR_CSR_DIAGONAL(X, T, p, b, l, call) X(T, p##csr##b##nd_n##l##call) X(T, p##csr##b##nd_u##l##call)
#define QOR_CSR_COMPLEX_DIAGONAL(X, T, p, b, l, call) \
  QOR_CSR_DIAGONAL(X, T, p, b, l, call) X(T, p##csr##b##cd_n##l##call)
#define QOR_CSR_TRANSPOSED(X, T, p, b, l, call) QOR_SPARSE_TRIANGLES(X, T, p##csr##b##tt, l##call)
#define QOR_CSR_COMPLEX_TRANSPOSED(X, T, p, b, l, call) \
  QOR_CSR_TRANSPOSED(X, T, p, b, l, call) QOR_SPARSE_TRIANGLES(X, T, p##csr##b##ct, l##call)

// A vector kernel's layout letter follows its base; dense operands come in both layouts.
#define QOR_CSR_BASES(LIST, X, T, p, call) LIST(X, T, p, 0, c, call) LIST(X, T, p, 1, f, call)
#define QOR_CSR_LAYOUTS(LIST, X, T, p, call) \
  LIST(X, T, p, 0, c, call) LIST(X, T, p, 0, f, call) LIST(X, T, p, 1, c, call) LIST(X, T, p, 1, f, call)

#define QOR_CSR_VECTOR_PIECES(X)                                     \
  QOR_CSR_BASES(QOR_CSR_PRODUCTS, X, float, s, __mvout_par)          \
  QOR_CSR_BASES(QOR_CSR_PRODUCTS, X, double, d, __mvout_par)         \
  QOR_CSR_BASES(QOR_CSR_COMPLEX_PRODUCTS, X, cfloat, c, __mvout_par) \
  QOR_CSR_BASES(QOR_CSR_COMPLEX_PRODUCTS, X, cdouble, z, __mvout_par)
// clang-format off
#define QOR_CSR_VECTOR_WHOLE(X)                                        \
  QOR_CSR_BASES(QOR_CSR_DIAGONAL, X, float, s, __mvout_seq)            \
  QOR_CSR_BASES(QOR_CSR_TRANSPOSED, X, float, s, __mvout_seq)          \
  QOR_CSR_BASES(QOR_CSR_DIAGONAL, X, double, d, __mvout_seq)           \
  QOR_CSR_BASES(QOR_CSR_TRANSPOSED, X, double, d, __mvout_seq)         \
  QOR_CSR_BASES(QOR_CSR_COMPLEX_DIAGONAL, X, cfloat, c, __mvout_seq)   \
  QOR_CSR_BASES(QOR_CSR_COMPLEX_TRANSPOSED, X, cfloat, c, __mvout_seq) \
  QOR_CSR_BASES(QOR_CSR_COMPLEX_DIAGONAL, X, cdouble, z, __mvout_seq)  \
  QOR_CSR_BASES(QOR_CSR_COMPLEX_TRANSPOSED, X, cdouble, z, __mvout_seq)
// clang-format on

#define QOR_CSR_DENSE_PIECES_REAL(X, T, p) \
  QOR_CSR_LAYOUTS(QOR_CSR_PRODUCTS, X, T, p, __mmout_par) QOR_CSR_LAYOUTS(QOR_CSR_TRANSPOSED, X, T, p, __mmout_par)
#define QOR_CSR_DENSE_PIECES_COMPLEX(X, T, p)                     \
  QOR_CSR_LAYOUTS(QOR_CSR_COMPLEX_PRODUCTS, X, T, p, __mmout_par) \
  QOR_CSR_LAYOUTS(QOR_CSR_COMPLEX_TRANSPOSED, X, T, p, __mmout_par)
#define QOR_CSR_DENSE_PIECES(X)              \
  QOR_CSR_DENSE_PIECES_REAL(X, float, s)     \
  QOR_CSR_DENSE_PIECES_REAL(X, double, d)    \
  QOR_CSR_DENSE_PIECES_COMPLEX(X, cfloat, c) \
  QOR_CSR_DENSE_PIECES_COMPLEX(X, cdouble, z)
#define QOR_CSR_DENSE_WHOLE(X)                                         \
  QOR_CSR_LAYOUTS(QOR_CSR_DIAGONAL, X, float, s, __mmout_seq)          \
  QOR_CSR_LAYOUTS(QOR_CSR_DIAGONAL, X, double, d, __mmout_seq)         \
  QOR_CSR_LAYOUTS(QOR_CSR_COMPLEX_DIAGONAL, X, cfloat, c, __mmout_seq) \
  QOR_CSR_LAYOUTS(QOR_CSR_COMPLEX_DIAGONAL, X, cdouble, z, __mmout_seq)

// Solves, in place. Where the letters say n or s a row looks back at solved ones, with t or c it reaches ahead.
#define QOR_CSR_SOLVES(X, T, p, b, l, call) \
  X(T, p##csr##b##nd_n##l##call)            \
  QOR_SPARSE_TRIANGLES(X, T, p##csr##b##nt, l##call) QOR_SPARSE_TRIANGLES(X, T, p##csr##b##tt, l##call)
#define QOR_CSR_COMPLEX_SOLVES(X, T, p, b, l, call) \
  QOR_CSR_SOLVES(X, T, p, b, l, call)               \
  X(T, p##csr##b##cd_n##l##call)                    \
  QOR_SPARSE_TRIANGLES(X, T, p##csr##b##st, l##call) QOR_SPARSE_TRIANGLES(X, T, p##csr##b##ct, l##call)
#define QOR_CSR_ALL_SOLVES(X, call)                         \
  QOR_CSR_BASES(QOR_CSR_SOLVES, X, float, s, call)          \
  QOR_CSR_BASES(QOR_CSR_SOLVES, X, double, d, call)         \
  QOR_CSR_BASES(QOR_CSR_COMPLEX_SOLVES, X, cfloat, c, call) \
  QOR_CSR_BASES(QOR_CSR_COMPLEX_SOLVES, X, cdouble, z, call)
#define QOR_CSR_VECTOR_SOLVES(X) QOR_CSR_ALL_SOLVES(X, __svout_seq)
#define QOR_CSR_DENSE_SOLVES(X) QOR_CSR_ALL_SOLVES(X, __smout_par)

#define QOR_CSR_MATRIX(T, Int) const T *values, const Int *columns, const Int *row_begin, const Int *row_end
#define QOR_CSR_VECTOR_PIECE(T, Int)                                                              \
  const Int *first, const Int *last, [[maybe_unused]] const Int *m, const Int *k, const T *alpha, \
      QOR_CSR_MATRIX(T, Int), const T *x, T *y, const T *beta
#define QOR_CSR_VECTOR(T, Int) \
  const Int *m, const Int *k, const T *alpha, QOR_CSR_MATRIX(T, Int), const T *x, T *y, const T *beta
#define QOR_CSR_DENSE_PIECE(T, Int)                                                                                    \
  const Int *first, const Int *last, const Int *m, const Int *n, const Int *k, const T *alpha, QOR_CSR_MATRIX(T, Int), \
      const T *b, const Int *ldb, T *c, const Int *ldc, const T *beta
#define QOR_CSR_DENSE(T, Int)                                                                                    \
  const Int *m, const Int *n, [[maybe_unused]] const Int *k, const T *alpha, QOR_CSR_MATRIX(T, Int), const T *b, \
      const Int *ldb, T *c, const Int *ldc, const T *beta

#define QOR_CSR_VECTOR_SOLVE(T, Int) const Int *m, const T *alpha, QOR_CSR_MATRIX(T, Int), T *y
#define QOR_CSR_DENSE_SOLVE(T, Int)                                                               \
  const Int *first, const Int *last, const Int *m, [[maybe_unused]] const Int *n, const T *alpha, \
      QOR_CSR_MATRIX(T, Int), T *c, const Int *ldc, const Int *column_shift

// Two products outside the lists; unnamed arguments are not read. y := A x by rows, nothing scaled; row_begin holds m +
// 1 positions.
#define QOR_CSR_PLAIN_PIECE(T, Int)                                                                            \
  const Int *first, const Int *last, const Int *, const Int *, const T *, const T *values, const Int *columns, \
      const Int *row_begin, const Int *, const T *x, T *y
// y := y + A x of a symmetric matrix: one triangle by rows, the diagonal last in a lower row and first in an upper one.
// Positions stand as they are, columns count from base.
#define QOR_CSR_SYMMETRIC(T, Int)                                                                              \
  const Int *lower, const Int *m, const T *values, const Int *columns, const Int *row_begin, const T *x, T *y, \
      const void *, const Int *base

#define QOR_SPBLAS_DECLARE(QOR_ARGUMENTS, T, name)                  \
  QOR_EXPORT void qor_spblas_ry4_##name(QOR_ARGUMENTS(T, int64_t)); \
  QOR_EXPORT void qor_spblas_lp64_ry4_##name(QOR_ARGUMENTS(T, int32_t));

namespace qor {

#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_CSR_VECTOR_PIECE, T, name)
QOR_CSR_VECTOR_PIECES(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_CSR_VECTOR, T, name)
QOR_CSR_VECTOR_WHOLE(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_CSR_DENSE_PIECE, T, name)
QOR_CSR_DENSE_PIECES(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_CSR_DENSE, T, name)
QOR_CSR_DENSE_WHOLE(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_CSR_VECTOR_SOLVE, T, name)
QOR_CSR_VECTOR_SOLVES(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_CSR_DENSE_SOLVE, T, name)
QOR_CSR_DENSE_SOLVES(QOR_DECLARE)
#undef QOR_DECLARE

QOR_SPBLAS_DECLARE(QOR_CSR_PLAIN_PIECE, double, dcsr1ng__f__gemvout_par)
QOR_SPBLAS_DECLARE(QOR_CSR_SYMMETRIC, double, dcsrsymmvs)

}  // namespace qor
