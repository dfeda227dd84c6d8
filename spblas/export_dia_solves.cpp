/*
 * Exports solves with matrices stored by diagonals, triangular or purely diagonal, for a vector or
 * for dense operands, and the searches for such diagonals. Searches and triangular solves have the
 * same four positions among their parameters; triangle_at condenses them for a solve.
 */
#include "dia_solve.h"
#include "qor_spblas_dia.h"

namespace qor {

using namespace spblas;

// Only the position of a main diagonal that is read may be asked for.
template<class Int> dia_triangle triangle_at(const kernel& k, QOR_DIA_POSITIONS(Int)) {
  // A lower triangle with distances -2, -1, 0 has its main diagonal last, an upper one with 0, 1,
  // 2 has it first. A unit triangle gets 0, and neither last_all nor first_all is read.
  return {*first_off, *last_off, k.unit ? 0 : k.triangle == half::lower ? *last_all : *first_all};
}

// The count is passed as 0, since the positions from triangle_at say which diagonals take part.
// The diagonal solves below pass the real *count.
#define DEFINE(T, name)                        \
  DEFINE_KERNEL(QOR_DIA_VECTOR_SOLVE, T, name, \
      dia_solve_triangular<T, Int>(            \
          K, 1, 1, *m, {values, *ld, distances, 0}, x, 0, triangle_at(K, first_off, last_off, first_all, last_all)))
QOR_DIA_VECTOR_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                                                        \
  DEFINE_KERNEL(QOR_DIA_DENSE_SOLVE, T, name,                                                  \
      dia_solve_triangular<T, Int>(K, *first, *last, *m, {values, *ld, distances, 0}, b, *ldb, \
          triangle_at(K, first_off, last_off, first_all, last_all)))
QOR_DIA_DENSE_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                 \
  DEFINE_KERNEL(QOR_DIA_DIAGONAL_VECTOR_SOLVE, T, name, \
      dia_solve_diagonal<T, Int>(K, *m, 1, {values, *ld, distances, *count}, x, 0))
QOR_DIA_DIAGONAL_VECTOR_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                \
  DEFINE_KERNEL(QOR_DIA_DIAGONAL_DENSE_SOLVE, T, name, \
      dia_solve_diagonal<T, Int>(K, *m, *n, {values, *ld, distances, *count}, b, *ldb))
QOR_DIA_DIAGONAL_DENSE_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(name, lower, unit)       \
  SPARSE_DEFINE(QOR_DIA_SEARCH, , name, \
      find_diagonals<Int>(lower, unit, distances, *count, first_off, last_off, first_all, last_all, missing))
QOR_DIA_SEARCHES(DEFINE)

}  // namespace qor
