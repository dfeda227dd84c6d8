// Kernels of graphs: products of sparse matrices with vectors and with each other over semirings, and what divides,
// sorts and joins their work. Arrays belong to the caller; a kernel gets a range of them and starts no thread.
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

#define GRAPH_NAME(routine, R, I, V) qor_graph_##routine##_def_##R##_##I##_##V##_ry4

// clang-format off
#define GRAPH_VALUE_TYPES(X, routine, parameters, Out, R, I)                                        \
  X(routine, parameters, Out, R, I, bl) X(routine, parameters, Out, R, I, fp32) X(routine, parameters, Out, R, I, fp64) \
  X(routine, parameters, Out, R, I, i32) X(routine, parameters, Out, R, I, i64)
#define GRAPH_TYPES(X, routine, parameters, Out)                                                    \
  GRAPH_VALUE_TYPES(X, routine, parameters, Out, i32, i32) GRAPH_VALUE_TYPES(X, routine, parameters, Out, i32, i64) \
  GRAPH_VALUE_TYPES(X, routine, parameters, Out, i64, i32) GRAPH_VALUE_TYPES(X, routine, parameters, Out, i64, i64)

// A matrix in compressed rows, from 0.
#define GRAPH_ROWS(R, I, V, a) const R *a##_positions, const I *a##_columns, const V *a##_values

// Rows with about as many entries for each thread: thread t takes rows split[t] to split[t+1] - 1. empty_rows may be null.
#define GRAPH_BALANCING_PARAMETERS(Out, R, I, V) i64 rows, i32 threads, const R *positions, i64 *split, i64 *empty_rows
#define GRAPH_BALANCING(X) GRAPH_TYPES(X, compute_work_balancing, GRAPH_BALANCING_PARAMETERS, i64)

// 1 if the ascending list has the key. `position`: how many of its numbers may be passed over.
#define GRAPH_SEARCH_PARAMETERS(Out, R, I, V) I key, I n, const I *list, I *position
#define GRAPH_SEARCHES(X) GRAPH_TYPES(X, binary_search, GRAPH_SEARCH_PARAMETERS, i64)

#define GRAPH_SORT_PARAMETERS(Out, R, I, V) i64 n, I *keys
#define GRAPH_SORTS(X)                                     \
  GRAPH_TYPES(X, sort1, GRAPH_SORT_PARAMETERS, i64)        \
  GRAPH_TYPES(X, insertion_sort1, GRAPH_SORT_PARAMETERS, i64)

#define GRAPH_PAIR_SORT_PARAMETERS(Out, R, I, V) i64 n, I *keys, V *companions
#define GRAPH_PAIR_SORTS(X)                                \
  GRAPH_TYPES(X, sort2, GRAPH_PAIR_SORT_PARAMETERS, i64)   \
  GRAPH_TYPES(X, insertion_sort2, GRAPH_PAIR_SORT_PARAMETERS, i64)
// clang-format on

#define GRAPH_ROUTINES(X) \
  GRAPH_BALANCING(X)      \
  GRAPH_SEARCHES(X)       \
  GRAPH_SORTS(X)          \
  GRAPH_PAIR_SORTS(X)

namespace qor {

#define DECLARE(routine, parameters, Out, R, I, V) \
  QOR_EXPORT i64 GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V));
GRAPH_ROUTINES(DECLARE)
#undef DECLARE

}  // namespace qor
