#include "bsr_sweep.h"
#include "bsr_vector.h"
#include "qor_spblas_bsr.h"

namespace qor {

using namespace sparse;

#define MATRIX(name, shift) {values, columns, row_begin, row_end, *size, shift}
#define PIECE(T, symbol, name, Int)                                                              \
  void symbol(BSR_VECTOR_PIECE(T, Int)) {                                                        \
    constexpr int base = parse<Int>(name).base;                                                  \
    bsr_times_vector<base, T, Int>(*first - 1, *last, MATRIX(name, -base), *alpha, x, *beta, y); \
  }
#define SYMMETRIC(T, symbol, name, Int)                                                                                \
  void symbol(BSR_SYMMETRIC_PIECE(T, Int)) {                                                                           \
    constexpr kernel k = parse<Int>(name);                                                                             \
    bsr_symmetric_times_vector<k.base, T, Int>(*first - 1, *last, k.fill == 'l', MATRIX(name, -k.base), *alpha, x, y); \
  }
// The zero-based kernels take the shift off a column, the others add it.
#define SWEEP(T, symbol, name, Int)                                                                                 \
  void symbol(BSR_SWEEP(T, Int)) {                                                                                  \
    constexpr int base = base_of(name);                                                                             \
    sweep_blocks<base, std::string_view(name)[3] == 'c', T, Int>(                                                   \
        *lower != 0, *nonunit == 0, *m, *n, MATRIX(name, base == 0 ? -*shift : *shift - 1), x, *n == 1 ? 1 : *ldx); \
  }
#define DIVISION(T, symbol, name, Int)                                                               \
  void symbol(BSR_DIVISION(T, Int)) {                                                                \
    constexpr int base = base_of(name);                                                              \
    divide_by_diagonal<base, T, Int>(                                                                \
        *m, *n, MATRIX(name, base == 0 ? -*shift : *shift - 1), b, base == 1 || *n == 1 ? 1 : *ldb); \
  }

#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(PIECE, T, name)
BSR_TYPES(BSR_VECTOR_PIECES, DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(SYMMETRIC, T, name)
BSR_TYPES(BSR_SYMMETRIC_PIECES, DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(SWEEP, T, name)
BSR_TYPES(BSR_SWEEPS, DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(DIVISION, T, name)
BSR_TYPES(BSR_DIVISIONS, DEFINE)

}  // namespace qor
