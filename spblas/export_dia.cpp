/*
 * Exports products of matrices stored by diagonals, with a vector or with dense operands. K is an
 * ordinary argument here, not a template argument, so kernels of the same value type and integer
 * width share one instance.
 */
#include "dia_product.h"
#include "qor_spblas_dia.h"

namespace qor {

using namespace spblas;

// A diagonal matrix has no k to read.
#define DEFINE(T, name)                  \
  DEFINE_KERNEL(QOR_DIA_VECTOR, T, name, \
      dia_vector<T, Int>(K, *m, read_if(K.kind != kind::diagonal, k), *alpha, {values, *ld, distances, *count}, x, y))
QOR_DIA_VECTOR_PRODUCTS(DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                                                     \
  DEFINE_KERNEL(QOR_DIA_DENSE, T, name,                                                     \
      dia_dense<T, Int>(K, *first, *last, *m, read_if(K.kind != kind::diagonal, k), *alpha, \
          {values, *ld, distances, *count}, b, *ldb, c, *ldc))
QOR_DIA_DENSE_PRODUCTS(DEFINE)

}  // namespace qor
