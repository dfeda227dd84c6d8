// Every kernel for matrices of square blocks in compressed rows: X(type, name). Names with a 0 or with cspblas
// count columns from 0 and store blocks by rows, the others count from 1 and store them by columns. Each exists
// with 64-bit integers as qor_spblas_ry4_NAME and with 32-bit integers as qor_spblas_lp64_ry4_NAME. All arguments
// are addresses; ranges are block rows and count from 1.
//
//   const int64_t m = 1, size = 2, first = 1, last = m, columns[] = {1}, row_begin[] = {1, 2};
//   const double one = 1, zero = 0, values[] = {1, 3, 2, 4}, x[] = {1, 10};  // one block: (1 2) above (3 4)
//   double y[2];
//   qor::qor_spblas_ry4_dbsr1ng__f__gemvout_par(
//       &first, &last, &m, &size, &one, values, columns, row_begin, row_begin + 1, x, &zero, y);
//   // y := alpha A x + beta y = {21, 43}
#pragma once
#include "qor_spblas_csr.h"

#define QOR_BSR_VECTOR_PIECES(X, T, p) X(T, p##bsr0ng__c__gemvout_par) X(T, p##bsr1ng__f__gemvout_par)
#define QOR_BSR_SYMMETRIC_PIECES(X, T, p) \
  X(T, p##bsr0nslnc__mvout_par)           \
  X(T, p##bsr0nsunc__mvout_par) X(T, p##bsr1nslnf__mvout_par) X(T, p##bsr1nsunf__mvout_par)

// C := C + alpha op(A) B, with one code, or three (operation, triangle, diagonal). To bsrmmgen, 1 is A as it is, 0 its
// transpose, 2 its conjugate transpose.
#define QOR_BSR_BASES(X, T, p, call) X(T, cspblas_##p##call) X(T, p##call)
#define QOR_BSR_DENSE_ONE_CODE(X, T, p) \
  QOR_BSR_BASES(X, T, p, bsrmmgen) QOR_BSR_BASES(X, T, p, bsrmmdiag) QOR_BSR_BASES(X, T, p, bsrmmskew)
#define QOR_BSR_DENSE_THREE_CODES(X, T, p) QOR_BSR_BASES(X, T, p, bsrmmsym) QOR_BSR_BASES(X, T, p, bsrmmtr)
#define QOR_BSR_HERMITIAN(X, T, p) QOR_BSR_BASES(X, T, p, bsrmmher)
#define QOR_BSR_DENSE_HERMITIAN(X) QOR_BSR_HERMITIAN(X, cfloat, c) QOR_BSR_HERMITIAN(X, cdouble, z)

// Substitution with a triangle, and division by the diagonal, in place. bsc: the arrays hold block columns.
#define QOR_BSR_SWEEPS(X, T, p) X(T, p##bsr_cspblas_gauss) X(T, p##bsr_gauss)
#define QOR_BSC_SWEEPS(X, T, p) X(T, p##bsc_cspblas_gauss) X(T, p##bsc_gauss)
#define QOR_BSR_DIVISIONS(X, T, p) X(T, p##bsr_cspblas_invdiag) X(T, p##bsr_invdiag)

#define QOR_BSR_VECTOR_PIECE(T, Int)                                                                 \
  const Int *first, const Int *last, [[maybe_unused]] const Int *m, const Int *size, const T *alpha, \
      QOR_CSR_MATRIX(T, Int), const T *x, const T *beta, T *y
#define QOR_BSR_SYMMETRIC_PIECE(T, Int)                                                              \
  const Int *first, const Int *last, [[maybe_unused]] const Int *m, const Int *size, const T *alpha, \
      QOR_CSR_MATRIX(T, Int), const T *x, T *y
#define QOR_BSR_DENSE(T, Int)                                                                                      \
  const Int *m, const Int *n, const Int *size, const T *alpha, QOR_CSR_MATRIX(T, Int), const T *b, const Int *ldb, \
      T *c, const Int *ldc, const Int *shift
#define QOR_BSR_DENSE_CODE(T, Int) const Int *code, QOR_BSR_DENSE(T, Int)
#define QOR_BSR_DENSE_CODES(T, Int) const Int *code, const Int *triangle, const Int *diagonal, QOR_BSR_DENSE(T, Int)
#define QOR_BSR_SWEEP(T, Int)                                                                                      \
  const Int *lower, const Int *nonunit, const Int *m, const Int *n, const Int *size, QOR_CSR_MATRIX(T, Int), T *x, \
      const Int *ldx, const Int *shift
#define QOR_BSR_DIVISION(T, Int) \
  const Int *m, const Int *n, const Int *size, QOR_CSR_MATRIX(T, Int), T *b, const Int *ldb, const Int *shift

namespace qor {

#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_BSR_VECTOR_PIECE, T, name)
QOR_SPARSE_TYPES(QOR_BSR_VECTOR_PIECES, QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_BSR_SYMMETRIC_PIECE, T, name)
QOR_SPARSE_TYPES(QOR_BSR_SYMMETRIC_PIECES, QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_BSR_DENSE_CODE, T, name)
QOR_SPARSE_TYPES(QOR_BSR_DENSE_ONE_CODE, QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_BSR_DENSE_CODES, T, name)
// clang-format off
QOR_SPARSE_TYPES(QOR_BSR_DENSE_THREE_CODES, QOR_DECLARE) QOR_BSR_DENSE_HERMITIAN(QOR_DECLARE)
// clang-format on
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_BSR_SWEEP, T, name)
QOR_SPARSE_TYPES(QOR_BSR_SWEEPS, QOR_DECLARE)
QOR_SPARSE_TYPES(QOR_BSC_SWEEPS, QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(T, name) QOR_SPBLAS_DECLARE(QOR_BSR_DIVISION, T, name)
QOR_SPARSE_TYPES(QOR_BSR_DIVISIONS, QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
