#include "dia_product.h"
#include "qor_spblas_dia.h"

namespace qor {

using namespace sparse;

// A diagonal matrix has no k to read.
#define COLUMNS(name) (parse<int64_t>(name).kind == 'd' ? 0 : *k)
#define VECTOR(T, symbol, name, Int)                                                                         \
  void symbol(DIA_VECTOR(T, Int)) {                                                                          \
    dia_vector<T, Int>(parse<Int>(name), *m, COLUMNS(name), *alpha, {values, *ld, distances, *count}, x, y); \
  }
#define DENSE(T, symbol, name, Int)                                                                                    \
  void symbol(DIA_DENSE(T, Int)) {                                                                                     \
    dia_dense<T, Int>(parse<Int>(name), *first, *last, *m, COLUMNS(name), *alpha, {values, *ld, distances, *count}, b, \
        *ldb, c, *ldc);                                                                                                \
  }

#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(VECTOR, T, name)
DIA_VECTOR_PRODUCTS(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(DENSE, T, name)
DIA_DENSE_PRODUCTS(DEFINE)

}  // namespace qor
