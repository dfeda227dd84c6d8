// One source a type, so that they compile side by side.
#pragma once
#include "csr_product.h"
#include "qor_spblas_csr.h"

namespace qor {
using namespace spblas;
}

#define DEFINE(T, name)                                                                                             \
  DEFINE_KERNEL(QOR_CSR_DENSE_PIECE, T, name, constexpr bool by_rows = takes_rows(K);                               \
      csr_dense<K, Int>(*first, *last, read_if(!by_rows, m), read_if(by_rows, n), read_if(K.transposed, k), *alpha, \
          {values, columns, row_begin, row_end}, b, *ldb, c, *ldc, *beta))
