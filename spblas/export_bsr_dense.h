// One source a type, so that they compile side by side.
#pragma once
#include "bsr_times_dense.h"
#include "qor_spblas_bsr.h"

namespace qor {
using namespace spblas;
}

// A call without work reads nothing more. A diagonal of ones names no column, and nothing tells what they begin with.
#define DEFINE(PARAMETERS, T, name, ...)                                                                            \
  DEFINE_KERNEL(PARAMETERS, T, name, if (!knows_code(K, *code) || *m <= 0) return;                                  \
      const int64_t count = knows_one_column(K) ? 1 : *n;                                                           \
      const int64_t from = shifted_base(K, read_if(K.kind != kind::diagonal || *code == 1, shift));                 \
      bsr_dense<K, T, Int>(*m, {values, columns, row_begin, row_end, *size, from, K.base == 1, *row_begin}, *alpha, \
          {count, b, count == 1 ? 1 : *ldb, c, count == 1 ? 1 : *ldc}, __VA_ARGS__))
#define DEFINE_ONE_CODE(T, name) DEFINE(QOR_BSR_DENSE_CODE, T, name, *code)
#define DEFINE_THREE_CODES(T, name) DEFINE(QOR_BSR_DENSE_CODES, T, name, *code, *triangle, *diagonal)
