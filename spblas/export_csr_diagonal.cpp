/*
 * Exports compressed-row products that take all columns, 1 to *n, in one call; *m serves as k too.
 */
#include "csr_product.h"
#include "qor_spblas_csr.h"

namespace qor {

using namespace spblas;

#define DEFINE(T, name)                 \
  DEFINE_KERNEL(QOR_CSR_DENSE, T, name, \
      csr_dense<K, Int>(1, *n, *m, *n, *m, *alpha, {values, columns, row_begin, row_end}, b, *ldb, c, *ldc, *beta))
QOR_CSR_DENSE_WHOLE(DEFINE)

}  // namespace qor
