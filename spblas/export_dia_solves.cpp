#include "dia_solve.h"
#include "qor_spblas_dia.h"

namespace qor {

using namespace sparse;

// Only the position of a main diagonal that is read may be asked for.
template<class Int> dia_triangle triangle_at(const kernel& k, DIA_POSITIONS(Int)) {
  return {*first_off, *last_off, k.unit() ? 0 : k.fill == 'l' ? *last_all : *first_all};
}

#define VECTOR(T, symbol, name, Int)                                                                               \
  void symbol(DIA_VECTOR_SOLVE(T, Int)) {                                                                          \
    constexpr kernel k = parse<Int>(name);                                                                         \
    dia_solve_triangular<T, Int>(                                                                                  \
        k, 1, 1, *m, {values, *ld, distances, 0}, x, 0, triangle_at(k, first_off, last_off, first_all, last_all)); \
  }
#define DENSE(T, symbol, name, Int)                                                          \
  void symbol(DIA_DENSE_SOLVE(T, Int)) {                                                     \
    constexpr kernel k = parse<Int>(name);                                                   \
    dia_solve_triangular<T, Int>(k, *first, *last, *m, {values, *ld, distances, 0}, b, *ldb, \
        triangle_at(k, first_off, last_off, first_all, last_all));                           \
  }
#define DIAGONAL_VECTOR(T, symbol, name, Int)                                                    \
  void symbol(DIA_DIAGONAL_VECTOR_SOLVE(T, Int)) {                                               \
    dia_solve_diagonal<T, Int>(parse<Int>(name), *m, 1, {values, *ld, distances, *count}, x, 0); \
  }
#define DIAGONAL_DENSE(T, symbol, name, Int)                                                         \
  void symbol(DIA_DIAGONAL_DENSE_SOLVE(T, Int)) {                                                    \
    dia_solve_diagonal<T, Int>(parse<Int>(name), *m, *n, {values, *ld, distances, *count}, b, *ldb); \
  }

#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(VECTOR, T, name)
DIA_VECTOR_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(DENSE, T, name)
DIA_DENSE_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(DIAGONAL_VECTOR, T, name)
DIA_DIAGONAL_VECTOR_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(DIAGONAL_DENSE, T, name)
DIA_DIAGONAL_DENSE_SOLVES(DEFINE)

#define SEARCH(symbol, lower, unit, Int)                                                                            \
  void symbol(const Int* distances, const Int* count, Int* first_off, Int* last_off, Int* first_all, Int* last_all, \
      Int* missing) {                                                                                               \
    find_diagonals(lower, unit, distances, *count, first_off, last_off, first_all, last_all, missing);              \
  }
#define SEARCHES(triangle, lower, unit)                                 \
  SEARCH(qor_spblas_ry4_find_diag_par_##triangle, lower, unit, int64_t) \
  SEARCH(qor_spblas_lp64_ry4_find_diag_par_##triangle, lower, unit, int32_t)
// clang-format off
SEARCHES(ln, true, false) SEARCHES(lu, true, true) SEARCHES(un, false, false) SEARCHES(uu, false, true)

}  // namespace qor
