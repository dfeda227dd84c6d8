#include "csr_product.h"
#include "qor_spblas_csr.h"

namespace qor {

using namespace sparse;

#define PIECE(T, symbol, name, Int)                                                      \
  void symbol(CSR_VECTOR_PIECE(T, Int)) {                                                \
    constexpr kernel k_ = parse<Int>(name);                                              \
    csr_vector<k_, Int>(*first, *last, read_if(k_.spreads() || k_.mirrors(), k), *alpha, \
        {values, columns, row_begin, row_end}, x, y, *beta);                             \
  }
#define WHOLE(T, symbol, name, Int)                                                                           \
  void symbol(CSR_VECTOR(T, Int)) {                                                                           \
    csr_vector<parse<Int>(name), Int>(1, *m, *k, *alpha, {values, columns, row_begin, row_end}, x, y, *beta); \
  }

#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(PIECE, T, name)
CSR_VECTOR_PIECES(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(WHOLE, T, name)
CSR_VECTOR_WHOLE(DEFINE)

}  // namespace qor
