#include "coo_product.h"
#include "qor_spblas_coo.h"

namespace qor {

using namespace sparse;

#define PIECE(T, symbol, name, Int)                                                       \
  void symbol(COO_VECTOR_PIECE(T, Int)) {                                                 \
    constexpr kernel k_ = parse<Int>(name);                                               \
    coo_vector<for_either_triangle(k_), Int>(                                             \
        *first, *last, *m, *alpha, {values, rows, columns, *size}, x, y, k_.fill == 'l'); \
  }
#define WHOLE(T, symbol, name, Int)                                                                  \
  void symbol(COO_VECTOR(T, Int)) {                                                                  \
    coo_vector<parse<Int>(name), Int>(1, 0, *m, *alpha, {values, rows, columns, *size}, x, y, true); \
  }

#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(PIECE, T, name)
COO_VECTOR_PIECES(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(WHOLE, T, name)
COO_VECTOR_WHOLE(DEFINE)

}  // namespace qor
