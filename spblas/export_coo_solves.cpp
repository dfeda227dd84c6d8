/*
 * Exports solves with coordinate matrices, for a vector or for columns of a dense operand, both
 * through coo_solve.
 */
#include "coo_solve.h"
#include "qor_spblas_coo_solves.h"

namespace qor {

using namespace spblas;

// A vector is solved as a dense operand's column 1 to 1.
#define DEFINE(T, name)                        \
  DEFINE_KERNEL(QOR_COO_VECTOR_SOLVE, T, name, \
      coo_solve<K, step::coordinate_solve, Int>(1, 1, m, {values, rows, columns, *size}, y, 1))
QOR_COO_VECTOR_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name)                       \
  DEFINE_KERNEL(QOR_COO_DENSE_SOLVE, T, name, \
      coo_solve<K, step::coordinate_dense_solve, Int>(*first, *last, m, {values, rows, columns, *size}, c, *ldc))
QOR_COO_DENSE_SOLVES(DEFINE)

}  // namespace qor
