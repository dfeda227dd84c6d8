#include "csr_product.h"
#include "qor_spblas_csr.h"

namespace qor {

#define WHOLE(T, symbol, name, Int)                                                                                 \
  void symbol(CSR_DENSE(T, Int)) {                                                                                  \
    sparse::csr_dense<sparse::parse<Int>(name), Int>(1, *n, *m, *n, *k, *alpha, {values, columns, row_begin, row_end}, b, *ldb, c, *ldc, *beta); \
  }
#define DEFINE(T, name) WHOLE(T, qor_spblas_ry4_##name, #name, int64_t) WHOLE(T, qor_spblas_lp64_ry4_##name, #name, int32_t)
CSR_DENSE_WHOLE(DEFINE)

}  // namespace qor
