// Kernels of graphs: products of sparse matrices with vectors and with each other over semirings, and what divides,
// sorts and joins their work. Arrays belong to the caller; a kernel gets a range of them and starts no thread.
//
//   const int64_t positions[] = {0, 2, 3}, columns[] = {0, 1, 1};  // (1 2) above (0 3)
//   const float values[] = {1, 2, 3}, x[] = {1, 10};
//   float y[2];
//   qor::qor_graph_mxv_plus_times_fp32_def_i64_i64_fp32_ry4(0, 2, y, x, values, positions, columns);
//   // y := A x = {21, 30}
//
// qor_graph_<routine>_def_<R>_<I>_<V>_ry4: R is the type of row (or column) positions, I that of indices, V that of
// values. The type at the end of a product's own name is that of its results, Out. Each list below writes
// X(routine, parameters, Out, R, I, V) for all 20 combinations of its routines: it declares, defines and tests them.
#pragma once
#include "qor_types.h"

namespace qor {

using bl = uint8_t;  // a number from 0 to 255
using fp32 = float;
using fp64 = double;
using i32 = int32_t;
using i64 = int64_t;

}  // namespace qor

#define QOR_GRAPH_NAME(routine, R, I, V) qor_graph_##routine##_def_##R##_##I##_##V##_ry4

// clang-format off
#define QOR_GRAPH_VALUE_TYPES(X, routine, parameters, Out, R, I)                                                       \
  X(routine, parameters, Out, R, I, bl) X(routine, parameters, Out, R, I, fp32) X(routine, parameters, Out, R, I, fp64) \
  X(routine, parameters, Out, R, I, i32) X(routine, parameters, Out, R, I, i64)
#define QOR_GRAPH_TYPES(X, routine, parameters, Out)           \
  QOR_GRAPH_VALUE_TYPES(X, routine, parameters, Out, i32, i32) \
  QOR_GRAPH_VALUE_TYPES(X, routine, parameters, Out, i32, i64) \
  QOR_GRAPH_VALUE_TYPES(X, routine, parameters, Out, i64, i32) \
  QOR_GRAPH_VALUE_TYPES(X, routine, parameters, Out, i64, i64)

// A matrix in compressed rows, from 0.
#define QOR_GRAPH_ROWS(R, I, V, a) const R *a##_positions, const I *a##_columns, const V *a##_values

// Rows with about as many entries for each thread: thread t takes rows split[t] .. split[t+1]-1. empty_rows may be null.
#define QOR_GRAPH_BALANCING_PARAMETERS(Out, R, I, V) \
  i64 rows, i32 threads, const R *positions, i64 *split, i64 *empty_rows
#define QOR_GRAPH_BALANCING(X) QOR_GRAPH_TYPES(X, compute_work_balancing, QOR_GRAPH_BALANCING_PARAMETERS, i64)

// 1 if the ascending list has the key. `position`: how many of its numbers may be passed over.
#define QOR_GRAPH_SEARCH_PARAMETERS(Out, R, I, V) I key, I n, const I *list, I *position
#define QOR_GRAPH_SEARCHES(X) QOR_GRAPH_TYPES(X, binary_search, QOR_GRAPH_SEARCH_PARAMETERS, i64)

#define QOR_GRAPH_SORT_PARAMETERS(Out, R, I, V) i64 n, I *keys
#define QOR_GRAPH_SORTS(X)                                  \
  QOR_GRAPH_TYPES(X, sort1, QOR_GRAPH_SORT_PARAMETERS, i64) \
  QOR_GRAPH_TYPES(X, insertion_sort1, QOR_GRAPH_SORT_PARAMETERS, i64)

#define QOR_GRAPH_PAIR_SORT_PARAMETERS(Out, R, I, V) i64 n, I *keys, V *companions
#define QOR_GRAPH_PAIR_SORTS(X)                                  \
  QOR_GRAPH_TYPES(X, sort2, QOR_GRAPH_PAIR_SORT_PARAMETERS, i64) \
  QOR_GRAPH_TYPES(X, insertion_sort2, QOR_GRAPH_PAIR_SORT_PARAMETERS, i64)

// The product's part for the rows start .. end-1, and its place in y; or for columns, which spread over all of y, from
// the elements of x that belong to them. Only differences of positions count; values and indices begin with the range.
#define QOR_GRAPH_PRODUCT_PARAMETERS(Out, R, I, V) \
  i64 start, i64 end, Out *y, const V *x, const V *values, const R *positions, const I *indices
// plus_times  the sum of products
// min_plus    the least sum of a value and its element of x: one step of shortest paths. An empty row gives the largest
//             i32; sums wrap, so that who hasn't been reached yet stands at half of it
// any_times   the product of one entry. Any may be chosen: rely on it where all are the same, or all are welcome
//
// _nomatval reads no value of the matrix: each counts as one, in min-plus as zero. _plus and _min at the end: results
// join what y holds.
#define QOR_GRAPH_ROW_PRODUCTS(X)                                                           \
  QOR_GRAPH_TYPES(X, mxv_plus_times_fp32, QOR_GRAPH_PRODUCT_PARAMETERS, fp32)               \
  QOR_GRAPH_TYPES(X, mxv_plus_times_fp32_plus, QOR_GRAPH_PRODUCT_PARAMETERS, fp32)          \
  QOR_GRAPH_TYPES(X, mxv_plus_times_fp32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, fp32)      \
  QOR_GRAPH_TYPES(X, mxv_plus_times_fp32_nomatval_plus, QOR_GRAPH_PRODUCT_PARAMETERS, fp32) \
  QOR_GRAPH_TYPES(X, mxv_any_times_fp32, QOR_GRAPH_PRODUCT_PARAMETERS, fp32)                \
  QOR_GRAPH_TYPES(X, mxv_any_times_fp32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, fp32)       \
  QOR_GRAPH_TYPES(X, mxv_plus_times_i32, QOR_GRAPH_PRODUCT_PARAMETERS, i32)                 \
  QOR_GRAPH_TYPES(X, mxv_plus_times_i32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, i32)        \
  QOR_GRAPH_TYPES(X, mxv_min_plus_i32, QOR_GRAPH_PRODUCT_PARAMETERS, i32)                   \
  QOR_GRAPH_TYPES(X, mxv_min_plus_i32_min, QOR_GRAPH_PRODUCT_PARAMETERS, i32)               \
  QOR_GRAPH_TYPES(X, mxv_min_plus_i32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, i32)          \
  QOR_GRAPH_TYPES(X, mxv_min_plus_i32_nomatval_min, QOR_GRAPH_PRODUCT_PARAMETERS, i32)      \
  QOR_GRAPH_TYPES(X, mxv_any_times_i32, QOR_GRAPH_PRODUCT_PARAMETERS, i32)                  \
  QOR_GRAPH_TYPES(X, mxv_any_times_i32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, i32)
#define QOR_GRAPH_COLUMN_PRODUCTS(X)                                                       \
  QOR_GRAPH_TYPES(X, mxv_csc_plus_times_fp32, QOR_GRAPH_PRODUCT_PARAMETERS, fp32)          \
  QOR_GRAPH_TYPES(X, mxv_csc_plus_times_fp32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, fp32) \
  QOR_GRAPH_TYPES(X, mxv_csc_plus_times_i32, QOR_GRAPH_PRODUCT_PARAMETERS, i32)            \
  QOR_GRAPH_TYPES(X, mxv_csc_plus_times_i32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, i32)   \
  QOR_GRAPH_TYPES(X, mxv_csc_min_plus_i32, QOR_GRAPH_PRODUCT_PARAMETERS, i32)              \
  QOR_GRAPH_TYPES(X, mxv_csc_min_plus_i32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, i32)     \
  QOR_GRAPH_TYPES(X, mxv_csc_any_times_fp32, QOR_GRAPH_PRODUCT_PARAMETERS, fp32)           \
  QOR_GRAPH_TYPES(X, mxv_csc_any_times_fp32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, fp32)  \
  QOR_GRAPH_TYPES(X, mxv_csc_any_times_i32, QOR_GRAPH_PRODUCT_PARAMETERS, i32)             \
  QOR_GRAPH_TYPES(X, mxv_csc_any_times_i32_nomatval, QOR_GRAPH_PRODUCT_PARAMETERS, i32)

// The elements start .. end-1 of `count` vectors, `step` elements apart, join those of the output. merge_any keeps one
// that isn't zero, if there is any.
#define QOR_GRAPH_MERGE_PARAMETERS(Out, R, I, V) i64 start, i64 end, i64 step, i32 count, const V *partials, V *output
#define QOR_GRAPH_MERGES(X)                                      \
  QOR_GRAPH_TYPES(X, merge_any, QOR_GRAPH_MERGE_PARAMETERS, i64) \
  QOR_GRAPH_TYPES(X, merge_min, QOR_GRAPH_MERGE_PARAMETERS, i64) \
  QOR_GRAPH_TYPES(X, merge_plus, QOR_GRAPH_MERGE_PARAMETERS, i64)

// C := A B', where C has the pattern of a mask, which is A's or one of its own. With `prune`, entries that the mask's
// value (on entry in C) or the lack of a common column excludes are dropped: their column is complemented, and the
// result counts them. Where the mask is A's, C begins with the range.
#define QOR_GRAPH_ALIASED_PARAMETERS(Out, R, I, V) \
  I start, I end, QOR_GRAPH_ROWS(R, I, V, a), QOR_GRAPH_ROWS(R, I, V, b), I *c_columns, Out *c_values, i32 prune
#define QOR_GRAPH_ALIASED_PRODUCTS(X)                                                                             \
  QOR_GRAPH_TYPES(X, mxm_dot_aliased_phase2_plus_times_i32, QOR_GRAPH_ALIASED_PARAMETERS, i32)                    \
  QOR_GRAPH_TYPES(X, mxm_dot_aliased_phase2_plus_times_i32_nomaskval, QOR_GRAPH_ALIASED_PARAMETERS, i32)          \
  QOR_GRAPH_TYPES(X, mxm_dot_aliased_phase2_plus_times_i32_nomatval, QOR_GRAPH_ALIASED_PARAMETERS, i32)           \
  QOR_GRAPH_TYPES(X, mxm_dot_aliased_phase2_plus_times_i32_nomatval_nomaskval, QOR_GRAPH_ALIASED_PARAMETERS, i32) \
  QOR_GRAPH_TYPES(X, mxm_dot_aliased_phase2_plus_times_i64, QOR_GRAPH_ALIASED_PARAMETERS, i64)                    \
  QOR_GRAPH_TYPES(X, mxm_dot_aliased_phase2_plus_times_i64_nomaskval, QOR_GRAPH_ALIASED_PARAMETERS, i64)          \
  QOR_GRAPH_TYPES(X, mxm_dot_aliased_phase2_plus_times_i64_nomatval, QOR_GRAPH_ALIASED_PARAMETERS, i64)           \
  QOR_GRAPH_TYPES(X, mxm_dot_aliased_phase2_plus_times_i64_nomatval_nomaskval, QOR_GRAPH_ALIASED_PARAMETERS, i64)
// Null values count as ones. mask_values is only compared with null: whether C holds the mask's values.
#define QOR_GRAPH_FALLBACK_PARAMETERS(Out, R, I, V)                                                    \
  i64 start, i64 end, const void *mask_values, QOR_GRAPH_ROWS(R, I, V, a), QOR_GRAPH_ROWS(R, I, V, b), \
      const R *c_positions, I *c_columns, Out *c_values, i32 prune
#define QOR_GRAPH_FALLBACK_PRODUCTS(X)                                                             \
  QOR_GRAPH_TYPES(X, mxm_dot_fallback_phase2_plus_times_fp32, QOR_GRAPH_FALLBACK_PARAMETERS, fp32) \
  QOR_GRAPH_TYPES(X, mxm_dot_fallback_phase2_plus_times_i32, QOR_GRAPH_FALLBACK_PARAMETERS, i32)   \
  QOR_GRAPH_TYPES(X, mxm_dot_fallback_phase2_plus_times_i64, QOR_GRAPH_FALLBACK_PARAMETERS, i64)

// C := A B row by row. Phase 1 leaves the size of row r in c_positions[r+1]; phase 2 fills rows whose positions were
// made of the sizes. A thread's marker has a place for each column of B and is never cleared between ranges that ascend.
// Phase 1 marks columns by the number of their row, from 1: on entry the marker holds nothing from start + 1 to end, so
// whoever counts a row again begins with zeros. For phase 2 all of it lies below marker_base + c_positions[start].
#define QOR_GRAPH_COUNT_PARAMETERS(Out, R, I, V)                                                          \
  i64 start, i64 end, const R *a_positions, const I *a_columns, const R *b_positions, const I *b_columns, \
      R *c_positions, i64 *marker
#define QOR_GRAPH_COUNTS(X) QOR_GRAPH_TYPES(X, mxm_gus_phase1, QOR_GRAPH_COUNT_PARAMETERS, i64)
#define QOR_GRAPH_FILL_PARAMETERS(Out, R, I, V)                                                                   \
  i64 start, i64 end, QOR_GRAPH_ROWS(R, I, V, a), QOR_GRAPH_ROWS(R, I, V, b), const R *c_positions, I *c_columns, \
      Out *c_values, i64 *marker, i64 marker_base
#define QOR_GRAPH_FILLS(X)                                                             \
  QOR_GRAPH_TYPES(X, mxm_gus_phase2_any_pair_bl, QOR_GRAPH_FILL_PARAMETERS, bl)        \
  QOR_GRAPH_TYPES(X, mxm_gus_phase2_plus_first_fp32, QOR_GRAPH_FILL_PARAMETERS, fp32)  \
  QOR_GRAPH_TYPES(X, mxm_gus_phase2_plus_second_fp32, QOR_GRAPH_FILL_PARAMETERS, fp32) \
  QOR_GRAPH_TYPES(X, mxm_gus_phase2_plus_times_fp32, QOR_GRAPH_FILL_PARAMETERS, fp32)  \
  QOR_GRAPH_TYPES(X, mxm_gus_phase2_plus_times_i32, QOR_GRAPH_FILL_PARAMETERS, i32)    \
  QOR_GRAPH_TYPES(X, mxm_gus_phase2_plus_times_i64, QOR_GRAPH_FILL_PARAMETERS, i64)

// y_i := row list_i of A times the sparse vector x, whose n indices are the list.
#define QOR_GRAPH_DOT_PARAMETERS(Out, R, I, V) i64 n, const I *list, const V *x, QOR_GRAPH_ROWS(R, I, V, a), i32 *y
#define QOR_GRAPH_DOTS(X) QOR_GRAPH_TYPES(X, plus_times_int32_sparse_dot, QOR_GRAPH_DOT_PARAMETERS, i32)

// Block rows: rows with much the same columns share one list of them, and their values stand in a dense panel, column
// by column. They are found, measured (1: no memory, or positions that R can't hold) and filled, one at a time.
#define QOR_GRAPH_BLOCKING_PARAMETERS(Out, R, I, V) \
  i64 rows, const R *positions, const I *columns, R *block_start, i64 *block_count, i64 tolerance
#define QOR_GRAPH_BLOCKINGS(X) QOR_GRAPH_TYPES(X, vbsr_compute_row_blocking, QOR_GRAPH_BLOCKING_PARAMETERS, i64)
#define QOR_GRAPH_BLOCK_ARRAY_PARAMETERS(Out, R, I, V)                                                    \
  [[maybe_unused]] i64 rows, const R *positions, const I *columns, const R *block_start, i64 block_count, \
      [[maybe_unused]] i64 tolerance, R *block_col_ptr, R *block_val_ptr, i64 *max_size, i64 *max_width, i64 *max_height
#define QOR_GRAPH_BLOCK_ARRAYS(X) QOR_GRAPH_TYPES(X, vbsr_compute_ia_arrays, QOR_GRAPH_BLOCK_ARRAY_PARAMETERS, i64)
#define QOR_GRAPH_BLOCK_FILL_PARAMETERS(Out, R, I, V) \
  i64 height, i64 width, QOR_GRAPH_ROWS(R, I, V, a), I *work_a, I *work_b, I *block_columns, V *block_values
#define QOR_GRAPH_BLOCK_FILLS(X) QOR_GRAPH_TYPES(X, vbsr_fill_block, QOR_GRAPH_BLOCK_FILL_PARAMETERS, i64)
// C := a block row times A', where C's pattern has places.
#define QOR_GRAPH_BLOCK_DOT_PARAMETERS(Out, R, I, V)                                                            \
  i64 width, i64 height, const I *block_columns, const V *block_values, QOR_GRAPH_ROWS(R, I, V, a), I *cursors, \
      i32 *sums, const R *c_positions, const I *c_columns, i32 *c_values
#define QOR_GRAPH_BLOCK_DOTS(X) \
  QOR_GRAPH_TYPES(X, plus_times_int32_vbsr_sparse_dot, QOR_GRAPH_BLOCK_DOT_PARAMETERS, i32)

#define QOR_GRAPH_ROUTINES(X)                                                                         \
  QOR_GRAPH_BALANCING(X) QOR_GRAPH_SEARCHES(X) QOR_GRAPH_SORTS(X) QOR_GRAPH_PAIR_SORTS(X)             \
  QOR_GRAPH_ROW_PRODUCTS(X) QOR_GRAPH_COLUMN_PRODUCTS(X) QOR_GRAPH_MERGES(X)                          \
  QOR_GRAPH_ALIASED_PRODUCTS(X) QOR_GRAPH_FALLBACK_PRODUCTS(X) QOR_GRAPH_COUNTS(X) QOR_GRAPH_FILLS(X) \
  QOR_GRAPH_DOTS(X) QOR_GRAPH_BLOCKINGS(X) QOR_GRAPH_BLOCK_ARRAYS(X) QOR_GRAPH_BLOCK_FILLS(X) QOR_GRAPH_BLOCK_DOTS(X)
// clang-format on

namespace qor {

#define QOR_DECLARE(routine, parameters, Out, R, I, V) \
  QOR_EXPORT i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V));
QOR_GRAPH_ROUTINES(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
