/*
 * Exports block-row products with a vector, symmetric products from one triangle, sweeps through a
 * triangle by block rows or block columns, and divisions by the diagonal. DEFINE gets a new body
 * for each list, so a list must stand right behind its own body. The bodies gather the raw
 * pointers into one matrix description and pick a template by index base, value type and integer
 * width. That description reads *size and *row_begin, which is why the test for work comes first.
 */
#include "bsr_sweep.h"
#include "bsr_vector.h"
#include "qor_spblas_bsr.h"

namespace qor {

using namespace spblas;

// Calls without work read nothing but the sizes that say so.
#define DEFINE(T, name)                                                        \
  DEFINE_KERNEL(QOR_BSR_VECTOR_PIECE, T, name,                                 \
      if (*first <= *last) bsr_times_vector<K.base, T, Int>(*first - 1, *last, \
          {values, columns, row_begin, row_end, *size, K.base, K.base == 1, *row_begin}, *alpha, x, *beta, y))
// first and last count from 1, both included, and become a half-open range: 3 and 5 turn into 2
// and 5, three block rows. If first > last, only these two are read. The sweeps below use a
// leading dimension of 1 for a single column and leave ldx unread.
QOR_SPARSE_TYPES(QOR_BSR_VECTOR_PIECES, DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                                                                             \
  DEFINE_KERNEL(QOR_BSR_SYMMETRIC_PIECE, T, name,                                                                   \
      if (*first <= *last) bsr_symmetric_times_vector<K.base, T, Int>(*first - 1, *last, K.triangle == half::lower, \
          {values, columns, row_begin, row_end, *size, K.base, K.base == 1, *row_begin}, *alpha, x, y))
QOR_SPARSE_TYPES(QOR_BSR_SYMMETRIC_PIECES, DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                                                                      \
  DEFINE_KERNEL(QOR_BSR_SWEEP, T, name,                                                                      \
      if (*m > 0) sweep_block_rows<K.base, T, Int>(*lower != 0, *nonunit == 0, *m, *n,                       \
          {values, columns, row_begin, row_end, *size, shifted_base(K, *shift), K.base == 1, *row_begin}, x, \
          *n == 1 ? 1 : *ldx))
QOR_SPARSE_TYPES(QOR_BSR_SWEEPS, DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                                                                      \
  DEFINE_KERNEL(QOR_BSR_SWEEP, T, name,                                                                      \
      if (*m > 0) sweep_block_columns<K.base, T, Int>(*lower != 0, *nonunit == 0, *m, *n,                    \
          {values, columns, row_begin, row_end, *size, shifted_base(K, *shift), K.base == 1, *row_begin}, x, \
          *n == 1 ? 1 : *ldx))
QOR_SPARSE_TYPES(QOR_BSC_SWEEPS, DEFINE)
#undef DEFINE
#define DEFINE(T, name)                                                                                      \
  DEFINE_KERNEL(QOR_BSR_DIVISION, T, name,                                                                   \
      if (*m > 0 && *n != 0) divide_by_diagonal<K.base, T, Int>(*m, *n,                                      \
          {values, columns, row_begin, row_end, *size, shifted_base(K, *shift), K.base == 1, *row_begin}, b, \
          K.base == 1 || *n == 1 ? 1 : *ldb))
QOR_SPARSE_TYPES(QOR_BSR_DIVISIONS, DEFINE)

}  // namespace qor
