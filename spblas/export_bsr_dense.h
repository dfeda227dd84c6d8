// One source a type, so that they compile side by side.
#pragma once
#include "bsr_times_dense.h"
#include "qor_spblas_bsr.h"

// One-based kinds that know a single dense column read neither their number nor a leading dimension.
#define CALL(T, name, kind, Int, ...)                                                         \
  constexpr int base = sparse::base_of(name);                                                 \
  constexpr std::string_view k = #kind;                                                       \
  constexpr bool single = base == 1 && (k == "diagonal" || k == "skew" || k == "triangular"); \
  const int64_t count = single ? 1 : *n;                                                      \
  sparse::bsr_##kind<base, T, Int>(__VA_ARGS__, *m,                                           \
      {values, columns, row_begin, row_end, *size, base == 0 ? -*shift : *shift - 1}, *alpha, \
      {count, b, count == 1 ? 1 : *ldb, c, count == 1 ? 1 : *ldc});

#define ONE_CODE(T, symbol, name, Int, kind) \
  void symbol(BSR_DENSE_CODE(T, Int)) { CALL(T, name, kind, Int, *code) }
#define THREE_CODES(T, symbol, name, Int, kind) \
  void symbol(BSR_DENSE_CODES(T, Int)) { CALL(T, name, kind, Int, *code, *triangle, *diagonal) }
#define DEFINE_ONE_CODE(T, name, kind) DEFINE_BOTH_WIDTHS(ONE_CODE, T, name, kind)
#define DEFINE_THREE_CODES(T, name, kind) DEFINE_BOTH_WIDTHS(THREE_CODES, T, name, kind)
