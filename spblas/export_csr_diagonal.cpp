#include "csr_product.h"
#include "qor_spblas_csr.h"

namespace qor {

#define WHOLE(T, symbol, name, Int)                                                                 \
  void symbol(CSR_DENSE(T, Int)) {                                                                  \
    sparse::csr_dense<sparse::parse<Int>(name), Int>(                                               \
        1, *n, *m, *n, *m, *alpha, {values, columns, row_begin, row_end}, b, *ldb, c, *ldc, *beta); \
  }
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(WHOLE, T, name)
CSR_DENSE_WHOLE(DEFINE)

}  // namespace qor
