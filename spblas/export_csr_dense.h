// One source a type, so that they compile side by side.
#pragma once
#include "csr_product.h"
#include "qor_spblas_csr.h"

#define DENSE_PIECE(T, symbol, name, Int)                                                                   \
  void symbol(CSR_DENSE_PIECE(T, Int)) {                                                                    \
    sparse::csr_dense<sparse::parse<Int>(name), Int>(                                                       \
        *first, *last, *m, *n, *k, *alpha, {values, columns, row_begin, row_end}, b, *ldb, c, *ldc, *beta); \
  }
#define DEFINE_DENSE_PIECE(T, name) DEFINE_BOTH_WIDTHS(DENSE_PIECE, T, name)
