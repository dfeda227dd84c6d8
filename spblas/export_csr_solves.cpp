#include "csr_solve.h"
#include "qor_spblas_csr.h"

namespace qor {

using namespace spblas;

// Only a diagonal matrix is scaled: the others may get no alpha at all.
#define DEFINE(T, name)                        \
  DEFINE_KERNEL(QOR_CSR_VECTOR_SOLVE, T, name, \
      csr_solve_vector<K, Int>(                \
          *m, read_if(K.kind == kind::diagonal, alpha), {values, columns, row_begin, row_end}, y))
QOR_CSR_VECTOR_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                                                    \
  DEFINE_KERNEL(QOR_CSR_DENSE_SOLVE, T, name,                                              \
      csr_solve_dense<K, Int>(*first, *last, *m, read_if(K.kind == kind::diagonal, alpha), \
          {values, columns, row_begin, row_end}, c, *ldc, *column_shift))
QOR_CSR_DENSE_SOLVES(DEFINE)

}  // namespace qor
