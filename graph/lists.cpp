// Lists of numbers: rows divided among threads, searches and sorts.
#include "sort_row.h"

namespace qor::graph {

// What is left after a share is spread anew over the threads that are left.
template<class R> void balance(i64 rows, i32 threads, const R* positions, i64* split, i64* empty_rows) {
  split[0] = 0;
  if (threads > 0) {
    const R entries = positions[rows] - positions[0];
    R target = entries / threads;
    i32 closed = 0;
    if (threads == 1) split[1] = rows;
    else if (rows > i64(20) * threads) {  // a share ends before the row that would bring it above the target
      for (; closed < threads; ++closed) {
        const i64 first = split[closed];
        const R above = positions[first] + target;
        const i64 next = std::upper_bound(positions + first + 1, positions + rows + 1, above) - positions;
        split[closed + 1] = next - 1;
        if (closed + 1 < threads) target = R(entries - positions[next - 1]) / (threads - 1 - closed);
      }
    } else {  // a share ends before the row that brings it to the target; later ones keep the row they begin with
      R size = 0;
      for (i64 r = 0; r < rows; ++r) {
        size += positions[r + 1] - positions[r];
        if (size < target) continue;
        split[++closed] = r;
        if (closed == threads) break;
        size = positions[r + 1] - positions[r];
        target = R(entries - positions[r]) / (threads - closed);
      }
    }
    if (threads > 1) std::fill(split + closed, split + threads + 1, rows);
  }
  if (empty_rows) {
    i64 empty = 0;
    for (i64 r = 0; r < rows; ++r) empty += positions[r + 1] == positions[r];
    *empty_rows = empty;
  }
}

template<class I> i64 search(I key, I n, const I* list, I* position) {
  i64 low = 0, high = i64(n) - 1;
  while (low <= high) {
    const i64 middle = low + (high - low) / 2;
    if (key < list[middle]) high = middle - 1;
    else if (key > list[middle]) low = middle + 1;
    else {
      *position = I(middle + 1);
      return 1;
    }
  }
  *position = I(low);
  return 0;
}

// Nobody sees the order of equal keys that have no companions.
template<class I> void sort1(i64 n, I* keys) {
  if (n > 1) std::sort(keys, keys + n);
}
template<class I> void insertion_sort1(i64 n, I* keys) { sort1(n, keys); }
template<class I, class V> void sort2(i64 n, I* keys, V* companions) {
  partition_sort<rule_of_pairs>(n, keys, companions);
}
template<class I, class V> void insertion_sort2(i64 n, I* keys, V* companions) { insertion_sort(n, keys, companions); }

}  // namespace qor::graph

namespace qor {
using namespace graph;

#define DEFINE(routine, parameters, Out, R, I, V)                   \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {  \
    return balance(rows, threads, positions, split, empty_rows), 0; \
  }
QOR_GRAPH_BALANCING(DEFINE)
#undef DEFINE

#define DEFINE(routine, parameters, Out, R, I, V) \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) { return search(key, n, list, position); }
QOR_GRAPH_SEARCHES(DEFINE)
#undef DEFINE

#define DEFINE(routine, parameters, Out, R, I, V) \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) { return routine(n, keys), 0; }
QOR_GRAPH_SORTS(DEFINE)
#undef DEFINE

#define DEFINE(routine, parameters, Out, R, I, V) \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) { return routine(n, keys, as_bits(companions)), 0; }
QOR_GRAPH_PAIR_SORTS(DEFINE)
#undef DEFINE

}  // namespace qor
