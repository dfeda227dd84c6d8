#include "coo_solve.h"
#include "qor_spblas_coo_solves.h"

namespace qor {

using namespace sparse;

#define VECTOR(T, symbol, name, Int)                                                                         \
  void symbol(COO_VECTOR_SOLVE(T, Int)) {                                                                    \
    coo_solve<parse<Int>(name), step::coordinate_solve, Int>(1, 1, m, {values, rows, columns, *size}, y, 1); \
  }
#define DENSE(T, symbol, name, Int)                                 \
  void symbol(COO_DENSE_SOLVE(T, Int)) {                            \
    coo_solve<parse<Int>(name), step::coordinate_dense_solve, Int>( \
        *first, *last, m, {values, rows, columns, *size}, c, *ldc); \
  }

#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(VECTOR, T, name)
COO_VECTOR_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(DENSE, T, name)
COO_DENSE_SOLVES(DEFINE)
#undef DEFINE

}  // namespace qor
