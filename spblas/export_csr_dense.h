// One source a type, so that they compile side by side.
#pragma once
#include "csr_product.h"
#include "qor_spblas_csr.h"

#define DENSE_PIECE(T, symbol, name, Int)                                                                          \
  void symbol(CSR_DENSE_PIECE(T, Int)) {                                                                           \
    constexpr sparse::kernel k_ = sparse::parse<Int>(name);                                                        \
    constexpr bool by_rows = takes_rows(k_);                                                                       \
    sparse::csr_dense<k_, Int>(*first, *last, sparse::read_if(!by_rows, m), sparse::read_if(by_rows, n),           \
        sparse::read_if(k_.spreads(), k), *alpha, {values, columns, row_begin, row_end}, b, *ldb, c, *ldc, *beta); \
  }
#define DEFINE_DENSE_PIECE(T, name) DEFINE_BOTH_WIDTHS(DENSE_PIECE, T, name)
