/*
 * Exports products of coordinate matrices with dense operands, in pieces through coo_dense and in
 * a packed form through coo_packed.
 */
#include "coo_product.h"
#include "qor_spblas_coo.h"

namespace qor {

using namespace spblas;

// m is read unless the kernel is triangular with a stored diagonal, k only if it is triangular.
// Both triangles share one instance, which the last argument tells apart.
#define DEFINE(T, name)                                                                                                \
  DEFINE_KERNEL(QOR_COO_DENSE_PIECE, T, name, constexpr bool triangular = K.kind == kind::triangular;                  \
      coo_dense<for_either_triangle(K), Int>(*first, *last, read_if(!triangular || K.unit, m), read_if(triangular, k), \
          *alpha, {values, rows, columns, read_if(has_entries(K), size)}, b, *ldb, c, *ldc, *beta,                     \
          K.triangle == half::lower))
QOR_COO_DENSE_PIECES(DEFINE)
#undef DEFINE
#define DEFINE(T, name)                        \
  DEFINE_KERNEL(QOR_COO_PACKED_PIECE, T, name, \
      coo_packed<K, Int>(*first, *last, *m, *k, *alpha, {values, rows, columns, *size}, b, *ldb, work, sum))
QOR_COO_PACKED_PIECES(DEFINE)

}  // namespace qor
