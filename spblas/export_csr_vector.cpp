/*
 * Exports products of compressed rows with a vector, for a range of rows or for all of them,
 * through csr_vector.
 */
#include "csr_product.h"
#include "qor_spblas_csr.h"

namespace qor {

using namespace spblas;

// k is read only for transposed kernels and those where one triangle stands for both.
#define DEFINE(T, name)                                                                  \
  DEFINE_KERNEL(QOR_CSR_VECTOR_PIECE, T, name,                                           \
      csr_vector<K, Int>(*first, *last, read_if(K.transposed || K.mirrors(), k), *alpha, \
          {values, columns, row_begin, row_end}, x, y, *beta))
QOR_CSR_VECTOR_PIECES(DEFINE)
#undef DEFINE
#define DEFINE(T, name)                  \
  DEFINE_KERNEL(QOR_CSR_VECTOR, T, name, \
      csr_vector<K, Int>(1, *m, *k, *alpha, {values, columns, row_begin, row_end}, x, y, *beta))
QOR_CSR_VECTOR_WHOLE(DEFINE)

}  // namespace qor
