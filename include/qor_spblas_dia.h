// Every kernel for matrices stored by their diagonals, by name: X(type, name), as in qor_spblas_csr.h. Entry i of
// a stored diagonal is the one in row i of the matrix; `distances` says how far right of the main diagonal each lies.
#pragma once
#include "qor_spblas_csr.h"

#define DIA_PRODUCTS(X, T, p, call)                                                                      \
  X(T, p##dia1ng__f##call) X(T, p##dia1tg__f##call) X(T, p##dia1nd_nf##call) SPARSE_SKEW(X, T, p##dia1n, f##call) \
  SPARSE_TRIANGLES(X, T, p##dia1ns, f##call) SPARSE_TRIANGLES(X, T, p##dia1nt, f##call) SPARSE_TRIANGLES(X, T, p##dia1tt, f##call)
#define DIA_COMPLEX_PRODUCTS(X, T, p, call)                                                              \
  DIA_PRODUCTS(X, T, p, call)                                                                            \
  X(T, p##dia1cg__f##call) X(T, p##dia1cd_nf##call) SPARSE_SKEW(X, T, p##dia1c, f##call)                 \
  SPARSE_TRIANGLES(X, T, p##dia1cs, f##call) SPARSE_TRIANGLES(X, T, p##dia1ct, f##call)                  \
  SPARSE_TRIANGLES(X, T, p##dia1nh, f##call) SPARSE_TRIANGLES(X, T, p##dia1th, f##call)
#define DIA_ALL_PRODUCTS(X, call)                                                                        \
  DIA_PRODUCTS(X, float, s, call) DIA_PRODUCTS(X, double, d, call) DIA_COMPLEX_PRODUCTS(X, cfloat, c, call) DIA_COMPLEX_PRODUCTS(X, cdouble, z, call)

#define DIA_VECTOR_PRODUCTS(X) DIA_ALL_PRODUCTS(X, __mvout_par)
#define DIA_DENSE_PRODUCTS(X)                                                                            \
  DIA_ALL_PRODUCTS(X, __mmout_par) SPARSE_SKEW(X, float, sdia1t, f__mmout_par) SPARSE_SKEW(X, double, ddia1t, f__mmout_par) \
  SPARSE_SKEW(X, cfloat, cdia1t, f__mmout_par) SPARSE_SKEW(X, cdouble, zdia1t, f__mmout_par)

// y := y + alpha op(A) x; op(A) is m by k. One call computes the whole product of a vector; the range of dense
// columns is the caller's choice.
#define DIA_MATRIX(T, Int) const T *values, const Int *ld, const Int *distances, const Int *count
#define DIA_VECTOR(T, Int)                                                                               \
  [[maybe_unused]] const Int *first, [[maybe_unused]] const Int *last, const Int *m, [[maybe_unused]] const Int *k, const T *alpha, \
      DIA_MATRIX(T, Int), const T *x, T *y
#define DIA_DENSE(T, Int)                                                                                \
  const Int *first, const Int *last, const Int *m, [[maybe_unused]] const Int *k, const T *alpha, DIA_MATRIX(T, Int), const T *b, const Int *ldb, \
      [[maybe_unused]] const T *beta, T *c, const Int *ldc

namespace qor {

#define DECLARE(T, name) SPARSE_DECLARE(DIA_VECTOR, T, name)
DIA_VECTOR_PRODUCTS(DECLARE)
#undef DECLARE
#define DECLARE(T, name) SPARSE_DECLARE(DIA_DENSE, T, name)
DIA_DENSE_PRODUCTS(DECLARE)
#undef DECLARE

}  // namespace qor
