/*
 * Exports products of coordinate matrices with a vector, by pieces or whole.
 */
#include "coo_product.h"
#include "qor_spblas_coo.h"

namespace qor {

using namespace spblas;

// Kernels that take pieces turn first and last into a half-open range of entries: 3 and 5 become 2
// and 5. The others run from 0 to *size and leave first and last unread.
#define DEFINE(T, name)                                                                                          \
  DEFINE_KERNEL(QOR_COO_VECTOR_PIECE, T, name, constexpr bool piece = takes_pieces(K);                           \
      coo_vector<for_either_triangle(K), Int>(piece ? *first - 1 : 0, piece ? *last : *size, read_if(K.unit, m), \
          *alpha, {values, rows, columns}, x, y, K.triangle == half::lower))
QOR_COO_VECTOR_PIECES(DEFINE)
#undef DEFINE
#define DEFINE(T, name)                  \
  DEFINE_KERNEL(QOR_COO_VECTOR, T, name, \
      coo_vector<K, Int>(                \
          0, read_if(has_entries(K), size), read_if(K.unit, m), *alpha, {values, rows, columns}, x, y, true))
QOR_COO_VECTOR_WHOLE(DEFINE)

}  // namespace qor
