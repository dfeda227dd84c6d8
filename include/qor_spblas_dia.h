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

#define DIA_PRODUCTS(X, T, p, call)          \
  X(T, p##dia1ng__f##call)                   \
  X(T, p##dia1tg__f##call)                   \
  X(T, p##dia1nd_nf##call)                   \
  SPARSE_SKEW(X, T, p##dia1n, f##call)       \
  SPARSE_TRIANGLES(X, T, p##dia1ns, f##call) \
  SPARSE_TRIANGLES(X, T, p##dia1nt, f##call) SPARSE_TRIANGLES(X, T, p##dia1tt, f##call)
#define DIA_COMPLEX_PRODUCTS(X, T, p, call)  \
  DIA_PRODUCTS(X, T, p, call)                \
  X(T, p##dia1cg__f##call)                   \
  X(T, p##dia1cd_nf##call)                   \
  SPARSE_SKEW(X, T, p##dia1c, f##call)       \
  SPARSE_TRIANGLES(X, T, p##dia1cs, f##call) \
  SPARSE_TRIANGLES(X, T, p##dia1ct, f##call) \
  SPARSE_TRIANGLES(X, T, p##dia1nh, f##call) SPARSE_TRIANGLES(X, T, p##dia1th, f##call)
#define DIA_ALL_PRODUCTS(X, call) \
  DIA_PRODUCTS(X, float, s, call) \
  DIA_PRODUCTS(X, double, d, call) DIA_COMPLEX_PRODUCTS(X, cfloat, c, call) DIA_COMPLEX_PRODUCTS(X, cdouble, z, call)

#define DIA_VECTOR_PRODUCTS(X) DIA_ALL_PRODUCTS(X, __mvout_par)
#define DIA_DENSE_PRODUCTS(X)                  \
  DIA_ALL_PRODUCTS(X, __mmout_par)             \
  SPARSE_SKEW(X, float, sdia1t, f__mmout_par)  \
  SPARSE_SKEW(X, double, ddia1t, f__mmout_par) \
  SPARSE_SKEW(X, cfloat, cdia1t, f__mmout_par) SPARSE_SKEW(X, cdouble, zdia1t, f__mmout_par)

// Solves, in place. A triangle's diagonals are told by their positions, counted from 1, as find_diag_par gives them.
#define DIA_TRIANGULAR_SOLVES(X, T, p, call) \
  SPARSE_TRIANGLES(X, T, p##dia1nt, f##call) SPARSE_TRIANGLES(X, T, p##dia1tt, f##call)
#define DIA_ALL_TRIANGULAR_SOLVES(X, call)   \
  DIA_TRIANGULAR_SOLVES(X, float, s, call)   \
  DIA_TRIANGULAR_SOLVES(X, double, d, call)  \
  DIA_TRIANGULAR_SOLVES(X, cfloat, c, call)  \
  DIA_TRIANGULAR_SOLVES(X, cdouble, z, call) \
  SPARSE_TRIANGLES(X, cfloat, cdia1ct, f##call) SPARSE_TRIANGLES(X, cdouble, zdia1ct, f##call)
#define DIA_VECTOR_SOLVES(X) DIA_ALL_TRIANGULAR_SOLVES(X, __svout_seq)
#define DIA_DENSE_SOLVES(X) DIA_ALL_TRIANGULAR_SOLVES(X, __smout_par)
#define DIA_ALL_DIAGONAL_SOLVES(X, call) \
  X(float, sdia1nd_nf##call)             \
  X(double, ddia1nd_nf##call)            \
  X(cfloat, cdia1nd_nf##call) X(cdouble, zdia1nd_nf##call) X(cfloat, cdia1cd_nf##call) X(cdouble, zdia1cd_nf##call)
#define DIA_DIAGONAL_VECTOR_SOLVES(X) DIA_ALL_DIAGONAL_SOLVES(X, __svout_seq)
#define DIA_DIAGONAL_DENSE_SOLVES(X) DIA_ALL_DIAGONAL_SOLVES(X, __smout_seq)

// y := y + alpha op(A) x; op(A) is m by k. One call computes the whole product of a vector; the range of dense
// columns is the caller's choice.
#define DIA_MATRIX(T, Int) const T *values, const Int *ld, const Int *distances, const Int *count
#define DIA_VECTOR(T, Int)                                                                                          \
  [[maybe_unused]] const Int *first, [[maybe_unused]] const Int *last, const Int *m, [[maybe_unused]] const Int *k, \
      const T *alpha, DIA_MATRIX(T, Int), const T *x, T *y
#define DIA_DENSE(T, Int)                                                                                             \
  const Int *first, const Int *last, const Int *m, [[maybe_unused]] const Int *k, const T *alpha, DIA_MATRIX(T, Int), \
      const T *b, const Int *ldb, [[maybe_unused]] const T *beta, T *c, const Int *ldc

#define DIA_POSITIONS(Int) \
  const Int *first_off, const Int *last_off, [[maybe_unused]] const Int *first_all, [[maybe_unused]] const Int *last_all
#define DIA_VECTOR_SOLVE(T, Int) \
  const Int *m, const T *values, const Int *ld, const Int *distances, T *x, DIA_POSITIONS(Int)
#define DIA_DENSE_SOLVE(T, Int)                                                                          \
  const Int *first, const Int *last, const Int *m, const T *values, const Int *ld, const Int *distances, \
      [[maybe_unused]] const Int *count, T *b, const Int *ldb, DIA_POSITIONS(Int)
#define DIA_DIAGONAL_VECTOR_SOLVE(T, Int) const Int *m, DIA_MATRIX(T, Int), T *x
#define DIA_DIAGONAL_DENSE_SOLVE(T, Int) const Int *m, const Int *n, DIA_MATRIX(T, Int), T *b, const Int *ldb

// Where a triangle's diagonals stand among ascending distances, without and with the main one. missing becomes -1 if
// the main diagonal is needed but not stored: don't solve then.
#define DIA_SEARCHES(X)             \
  X(find_diag_par_ln, true, false)  \
  X(find_diag_par_lu, true, true)   \
  X(find_diag_par_un, false, false) \
  X(find_diag_par_uu, false, true)
#define DIA_SEARCH(T, Int) \
  const Int *distances, const Int *count, Int *first_off, Int *last_off, Int *first_all, Int *last_all, Int *missing

namespace qor {

#define DECLARE(T, name) SPARSE_DECLARE(DIA_VECTOR, T, name)
DIA_VECTOR_PRODUCTS(DECLARE)
#undef DECLARE
#define DECLARE(T, name) SPARSE_DECLARE(DIA_DENSE, T, name)
DIA_DENSE_PRODUCTS(DECLARE)
#undef DECLARE
#define DECLARE(T, name) SPARSE_DECLARE(DIA_VECTOR_SOLVE, T, name)
DIA_VECTOR_SOLVES(DECLARE)
#undef DECLARE
#define DECLARE(T, name) SPARSE_DECLARE(DIA_DENSE_SOLVE, T, name)
DIA_DENSE_SOLVES(DECLARE)
#undef DECLARE
#define DECLARE(T, name) SPARSE_DECLARE(DIA_DIAGONAL_VECTOR_SOLVE, T, name)
DIA_DIAGONAL_VECTOR_SOLVES(DECLARE)
#undef DECLARE
#define DECLARE(T, name) SPARSE_DECLARE(DIA_DIAGONAL_DENSE_SOLVE, T, name)
DIA_DIAGONAL_DENSE_SOLVES(DECLARE)
#undef DECLARE

#define DECLARE(name, lower, unit) SPARSE_DECLARE(DIA_SEARCH, , name)
DIA_SEARCHES(DECLARE)
#undef DECLARE

}  // namespace qor
