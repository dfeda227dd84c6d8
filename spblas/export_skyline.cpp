/*
 * Exports products and triangular solves for skyline matrices. by_rows turns the two flags for
 * transposition and triangle into one question, whether the stored rows can be used as they are.
 * skyline_product gets two parts, first for the stored rows and then for their mirror image: a
 * triangle uses one of them, a symmetric matrix both with alpha, a skew one both with opposite
 * signs. With alpha = 2 a skew product scales them by 2 and -2, or by -2 and 2 if by_rows is
 * false.
 */
#include "kernel_name.h"
#include "qor_spblas_skyline.h"
#include "skyline.h"

namespace qor {

using namespace spblas;

// A lower triangle as it is and an upper one transposed are the stored rows.
template<class Int> static bool by_rows(const Int* notrans, const Int* lower) {
  // Comparing with 0 first makes all nonzero flags equal: notrans = 1 and lower = 2 still agree.
  return (*notrans != 0) == (*lower != 0);
}

// Exactly one part has `used` set.
#define DEFINE(T, name)                                                                                          \
  SPARSE_DEFINE(                                                                                                 \
      QOR_SKYLINE_GENERAL_PRODUCT, T, name, const bool rows = by_rows(notrans, lower), diagonal = *nonunit != 0; \
      skyline_product<T, Int>({.scale = *alpha, .used = rows, .diagonal = diagonal},                             \
          {.scale = *alpha, .used = !rows, .diagonal = diagonal}, *m, *n, {values, begin}, b, *ldb, c, *ldc))
QOR_SPARSE_TYPES(QOR_SKYLINE_GENERAL, DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                                                                        \
  SPARSE_DEFINE(QOR_SKYLINE_SKEW_PRODUCT, T, name, const T scale = by_rows(notrans, lower) ? *alpha : -*alpha; \
      skyline_product<T, Int>(                                                                                 \
          {.scale = scale, .empty_rows = false}, {-scale}, *m, *n, {values, begin}, b, *ldb, c, *ldc))
QOR_SPARSE_TYPES(QOR_SKYLINE_SKEW, DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                 \
  SPARSE_DEFINE(QOR_SKYLINE_SYMMETRIC_PRODUCT, T, name, \
      skyline_product<T, Int>(                          \
          {.scale = *alpha, .diagonal = *nonunit != 0}, {*alpha}, *m, *n, {values, begin}, b, *ldb, c, *ldc))
QOR_SPARSE_TYPES(QOR_SKYLINE_SYMMETRIC, DEFINE)
#undef DEFINE
#define DEFINE(T, name)                     \
  SPARSE_DEFINE(QOR_SKYLINE_SOLVE, T, name, \
      skyline_solve<T, Int>(!by_rows(notrans, lower), *nonunit == 0, *m, {values, begin}, x))
QOR_SPARSE_TYPES(QOR_SKYLINE_SOLVES, DEFINE)

}  // namespace qor
