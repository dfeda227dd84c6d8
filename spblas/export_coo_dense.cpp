#include "coo_product.h"
#include "qor_spblas_coo.h"

namespace qor {

using namespace sparse;

#define PIECE(T, symbol, name, Int)                                                                                \
  void symbol(COO_DENSE_PIECE(T, Int)) {                                                                           \
    constexpr kernel k_ = parse<Int>(name);                                                                        \
    constexpr bool triangular = k_.kind == 't';                                                                    \
    coo_dense<for_either_triangle(k_), Int>(*first, *last, read_if(!triangular || k_.unit(), m),                   \
        read_if(triangular, k), *alpha, {values, rows, columns, read_if(has_entries(k_), size)}, b, *ldb, c, *ldc, \
        *beta, k_.fill == 'l');                                                                                    \
  }
#define PACKED(T, symbol, name, Int)                                                        \
  void symbol(COO_PACKED_PIECE(T, Int)) {                                                   \
    coo_packed<parse<Int>(name), Int>(                                                      \
        *first, *last, *m, *k, *alpha, {values, rows, columns, *size}, b, *ldb, work, sum); \
  }

#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(PIECE, T, name)
COO_DENSE_PIECES(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(PACKED, T, name)
COO_PACKED_PIECES(DEFINE)

}  // namespace qor
