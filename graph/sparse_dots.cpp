// Rows of a matrix times a sparse vector, for the rows that the vector has itself. Sums of floating products are cut to
// integers at each step.
#include "common_columns.h"

namespace qor::graph {

template<class R, class I, class V>
void sparse_dots(i64 n, const I* list, const V* x, const R* positions, const I* columns, const V* values, i32* y) {
  for (i64 i = 0; i < n; ++i) {
    const i64 from = positions[list[i]];
    i32 sum = 0;
    common_columns(columns + from, length(positions, list[i]), list, n,
        [&](i64 p, i64 q) { sum = step(sum, times(values[from + p], x[q])); });
    y[i] = sum;
  }
}

}  // namespace qor::graph

namespace qor {

#define DEFINE(routine, parameters, Out, R, I, V)                                  \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                 \
    return graph::sparse_dots(n, list, x, a_positions, a_columns, a_values, y), 0; \
  }
QOR_GRAPH_DOTS(DEFINE)
#undef DEFINE

}  // namespace qor
