// Every kernel for matrices stored by their diagonals, by name: X(type, name), as in qor_spblas_csr.h. Entry i of
// a stored diagonal is the one in row i of the matrix; `distances` says how far right of the main diagonal each lies.
//
//   const int64_t m = 2, k = 2, count = 2, first = 1, last = m;  // A: (1 2) above (0 3)
//   const int64_t distances[] = {0, 1};
//   const double one = 1, values[] = {1, 3, 2, 0}, x[] = {1, 10};  // a diagonal after the other, `ld` apart
//   double y[] = {0, 0};
//   qor::qor_spblas_ry4_ddia1ng__f__mvout_par(&first, &last, &m, &k, &one, values, &m, distances, &count, x, y);
//   // y := y + alpha op(A) x = {21, 30}
#pragma once
#include "qor_spblas_csr.h"

#define QOR_DIA_PRODUCTS(X, T, p, call)          \
  X(T, p##dia1ng__f##call)                       \
  X(T, p##dia1tg__f##call)                       \
  X(T, p##dia1nd_nf##call)                       \
  QOR_SPARSE_SKEW(X, T, p##dia1n, f##call)       \
  QOR_SPARSE_TRIANGLES(X, T, p##dia1ns, f##call) \
  QOR_SPARSE_TRIANGLES(X, T, p##dia1nt, f##call) QOR_SPARSE_TRIANGLES(X, T, p##dia1tt, f##call)
#define QOR_DIA_COMPLEX_PRODUCTS(X, T, p, call)  \
  QOR_DIA_PRODUCTS(X, T, p, call)                \
  X(T, p##dia1cg__f##call)                       \
  X(T, p##dia1cd_nf##call)                       \
  QOR_SPARSE_SKEW(X, T, p##dia1c, f##call)       \
  QOR_SPARSE_TRIANGLES(X, T, p##dia1cs, f##call) \
  QOR_SPARSE_TRIANGLES(X, T, p##dia1ct, f##call) \
  QOR_SPARSE_TRIANGLES(X, T, p##dia1nh, f##call) QOR_SPARSE_TRIANGLES(X, T, p##dia1th, f##call)
#define QOR_DIA_ALL_PRODUCTS(X, call)  \
  QOR_DIA_PRODUCTS(X, float, s, call)  \
  QOR_DIA_PRODUCTS(X, double, d, call) \
  QOR_DIA_COMPLEX_PRODUCTS(X, cfloat, c, call) QOR_DIA_COMPLEX_PRODUCTS(X, cdouble, z, call)

#define QOR_DIA_VECTOR_PRODUCTS(X) QOR_DIA_ALL_PRODUCTS(X, __mvout_par)
#define QOR_DIA_DENSE_PRODUCTS(X)                  \
  QOR_DIA_ALL_PRODUCTS(X, __mmout_par)             \
  QOR_SPARSE_SKEW(X, float, sdia1t, f__mmout_par)  \
  QOR_SPARSE_SKEW(X, double, ddia1t, f__mmout_par) \
  QOR_SPARSE_SKEW(X, cfloat, cdia1t, f__mmout_par) QOR_SPARSE_SKEW(X, cdouble, zdia1t, f__mmout_par)

// Solves, in place. A triangle's diagonals are told by their positions, counted from 1, as find_diag_par gives them.
#define QOR_DIA_TRIANGULAR_SOLVES(X, T, p, call) \
  QOR_SPARSE_TRIANGLES(X, T, p##dia1nt, f##call) QOR_SPARSE_TRIANGLES(X, T, p##dia1tt, f##call)
#define QOR_DIA_ALL_TRIANGULAR_SOLVES(X, call)   \
  QOR_DIA_TRIANGULAR_SOLVES(X, float, s, call)   \
  QOR_DIA_TRIANGULAR_SOLVES(X, double, d, call)  \
  QOR_DIA_TRIANGULAR_SOLVES(X, cfloat, c, call)  \
  QOR_DIA_TRIANGULAR_SOLVES(X, cdouble, z, call) \
  QOR_SPARSE_TRIANGLES(X, cfloat, cdia1ct, f##call) QOR_SPARSE_TRIANGLES(X, cdouble, zdia1ct, f##call)
#define QOR_DIA_VECTOR_SOLVES(X) QOR_DIA_ALL_TRIANGULAR_SOLVES(X, __svout_seq)
#define QOR_DIA_DENSE_SOLVES(X) QOR_DIA_ALL_TRIANGULAR_SOLVES(X, __smout_par)
#define QOR_DIA_ALL_DIAGONAL_SOLVES(X, call) \
  X(float, sdia1nd_nf##call)                 \
  X(double, ddia1nd_nf##call)                \
  X(cfloat, cdia1nd_nf##call) X(cdouble, zdia1nd_nf##call) X(cfloat, cdia1cd_nf##call) X(cdouble, zdia1cd_nf##call)
#define QOR_DIA_DIAGONAL_VECTOR_SOLVES(X) QOR_DIA_ALL_DIAGONAL_SOLVES(X, __svout_seq)
#define QOR_DIA_DIAGONAL_DENSE_SOLVES(X) QOR_DIA_ALL_DIAGONAL_SOLVES(X, __smout_seq)

// y := y + alpha op(A) x; op(A) is m by k. One call computes the whole product of a vector; the range of dense
// columns is the caller's choice.
#define QOR_DIA_MATRIX(T, Int) const T *values, const Int *ld, const Int *distances, const Int *count
#define QOR_DIA_VECTOR(T, Int)                                                                                      \
  [[maybe_unused]] const Int *first, [[maybe_unused]] const Int *last, const Int *m, [[maybe_unused]] const Int *k, \
      const T *alpha, QOR_DIA_MATRIX(T, Int), const T *x, T *y
#define QOR_DIA_DENSE(T, Int)                                                                     \
  const Int *first, const Int *last, const Int *m, [[maybe_unused]] const Int *k, const T *alpha, \
      QOR_DIA_MATRIX(T, Int), const T *b, const Int *ldb, [[maybe_unused]] const T *beta, T *c, const Int *ldc

#define QOR_DIA_POSITIONS(Int) \
  const Int *first_off, const Int *last_off, [[maybe_unused]] const Int *first_all, [[maybe_unused]] const Int *last_all
#define QOR_DIA_VECTOR_SOLVE(T, Int) \
  const Int *m, const T *values, const Int *ld, const Int *distances, T *x, QOR_DIA_POSITIONS(Int)
#define QOR_DIA_DENSE_SOLVE(T, Int)                                                                      \
  const Int *first, const Int *last, const Int *m, const T *values, const Int *ld, const Int *distances, \
      [[maybe_unused]] const Int *count, T *b, const Int *ldb, QOR_DIA_POSITIONS(Int)
#define QOR_DIA_DIAGONAL_VECTOR_SOLVE(T, Int) const Int *m, QOR_DIA_MATRIX(T, Int), T *x
#define QOR_DIA_DIAGONAL_DENSE_SOLVE(T, Int) const Int *m, const Int *n, QOR_DIA_MATRIX(T, Int), T *b, const Int *ldb

// Where a triangle's diagonals stand among ascending distances, without and with the main one. missing becomes -1 if
// the main diagonal is needed but not stored: don't solve then.
#define QOR_DIA_SEARCHES(X)         \
  X(find_diag_par_ln, true, false)  \
  X(find_diag_par_lu, true, true)   \
  X(find_diag_par_un, false, false) \
  X(find_diag_par_uu, false, true)
#define QOR_DIA_SEARCH(T, Int) \
  const Int *distances, const Int *count, Int *first_off, Int *last_off, Int *first_all, Int *last_all, Int *missing

namespace qor {

#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_DIA_VECTOR, T, name)
QOR_DIA_VECTOR_PRODUCTS(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_DIA_DENSE, T, name)
QOR_DIA_DENSE_PRODUCTS(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_DIA_VECTOR_SOLVE, T, name)
QOR_DIA_VECTOR_SOLVES(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_DIA_DENSE_SOLVE, T, name)
QOR_DIA_DENSE_SOLVES(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_DIA_DIAGONAL_VECTOR_SOLVE, T, name)
QOR_DIA_DIAGONAL_VECTOR_SOLVES(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_DIA_DIAGONAL_DENSE_SOLVE, T, name)
QOR_DIA_DIAGONAL_DENSE_SOLVES(QOR_DECLARE)
#undef QOR_DECLARE

#define QOR_DECLARE(name, lower, unit) QOR_SPBLAS_DECLARE(QOR_DIA_SEARCH, , name)
QOR_DIA_SEARCHES(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
