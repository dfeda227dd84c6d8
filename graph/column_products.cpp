// Products with a vector by columns: each column spreads into the rows that its entries name. Entries join one at a
// time, in the order in which they are stored: it decides the rounding of sums, and which value stays in any-times.
#include "values.h"

namespace qor::graph {

template<product P, class Out, class R, class I, class V>
void spread_columns(i64 columns, Out* y, const V* x, const V* values, const R* positions, const I* rows) {
  for (i64 c = 0; c < columns; ++c) {
    const i64 size = std::max<i64>(length(positions, c), 0);
    const V xc = x[c];
    for (i64 k = 0; k < size; ++k) {
      Out& at = y[rows[k]];
      at = joined<P>(at, P.matrix_values ? values[k] : V{}, xc);
    }
    rows += size;
    if constexpr (P.matrix_values) values += size;
  }
}

}  // namespace qor::graph

namespace qor {

#define DEFINE(routine, parameters, Out, R, I, V)                                                           \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                                          \
    return graph::spread_columns<graph::parse(#routine)>(end - start, y, x, values, positions, indices), 0; \
  }
QOR_GRAPH_COLUMN_PRODUCTS(DEFINE)
#undef DEFINE

}  // namespace qor
