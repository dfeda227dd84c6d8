#include "coo_product.h"
#include "qor_spblas_coo.h"

namespace qor {

using namespace sparse;

#define PIECE(T, symbol, name, Int)                                                                                \
  void symbol(COO_VECTOR_PIECE(T, Int)) {                                                                          \
    constexpr kernel k_ = parse<Int>(name);                                                                        \
    constexpr bool piece = takes_pieces(k_);                                                                       \
    coo_vector<for_either_triangle(k_), Int>(piece ? *first - 1 : 0, piece ? *last : *size, read_if(k_.unit(), m), \
        *alpha, {values, rows, columns}, x, y, k_.fill == 'l');                                                    \
  }
#define WHOLE(T, symbol, name, Int)                                                                             \
  void symbol(COO_VECTOR(T, Int)) {                                                                             \
    constexpr kernel k_ = parse<Int>(name);                                                                     \
    coo_vector<k_, Int>(                                                                                        \
        0, read_if(has_entries(k_), size), read_if(k_.unit(), m), *alpha, {values, rows, columns}, x, y, true); \
  }

#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(PIECE, T, name)
COO_VECTOR_PIECES(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(WHOLE, T, name)
COO_VECTOR_WHOLE(DEFINE)

}  // namespace qor
