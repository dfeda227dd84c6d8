// C := A B row by row: row r of C collects the rows of B that the entries of A's row name. A marker tells for each
// column whether the row has it and where. What is left there by earlier rows is too small to count: nothing is
// cleared.
#include "sort_row.h"

namespace qor::graph {

// A row's first row of B is taken whole, without a look at the marker. A column that it holds twice counts twice.
template<class R, class I>
void count_rows(i64 start, i64 end, const R* a_positions, const I* a_columns, const R* b_positions, const I* b_columns,
    R* c_positions, i64* marker) {
  for (i64 r = start; r < end; ++r) {
    const I* const named = a_columns + a_positions[r];
    const i64 entries = length(a_positions, r), mark = r + 1;
    i64 count = 0;
    for (i64 k = 0; k < entries; ++k) {
      const I* const columns = b_columns + b_positions[named[k]];
      const i64 size = std::max<i64>(length(b_positions, named[k]), 0);
      if (k == 0) count = size;
      for (i64 t = 0; t < size; ++t) {
        i64& met = marker[columns[t]];
        if (k > 0) count += met != mark;
        met = mark;
      }
    }
    c_positions[r + 1] = R(count);
  }
}

enum class pairing { none, first, second, both };  // whose values make the product of an entry of A and one of B

template<pairing P, class Out, class V> inline Out paired(V a, V b) {
  if constexpr (P == pairing::none) return 1;
  else if constexpr (P == pairing::first) return to<Out>(a);
  else if constexpr (P == pairing::second) return to<Out>(b);
  else return times(to<Out>(a), to<Out>(b));
}

template<pairing P, class Out, class R, class I, class V>
void fill_rows(i64 start, i64 end, const R* a_positions, const I* a_columns, const V* a_values, const R* b_positions,
    const I* b_columns, const V* b_values, const R* c_positions, I* c_columns, Out* c_values, i64* marker,
    i64 marker_base) {
  constexpr bool reads_a = P == pairing::first || P == pairing::both,
                 reads_b = P == pairing::second || P == pairing::both;
  for (i64 r = start; r < end; ++r) {
    const i64 begin = c_positions[r], room = std::max<i64>(length(c_positions, r), 0), floor = marker_base + begin;
    I* const columns = c_columns + begin;
    Out* const sums = c_values + begin;
    i64 size = 0;
    const i64 last = a_positions[r + 1];
    for (i64 k = a_positions[r]; k < last; ++k) {
      const i64 named = a_columns[k], from = b_positions[named], count = length(b_positions, named);
      const V a = reads_a ? a_values[k] : V{};
      const auto product = [&](i64 t) { return paired<P, Out>(a, reads_b ? b_values[from + t] : V{}); };
      if (k == a_positions[r]) {  // the first row of B is copied without a look at the marker
        size = std::max<i64>(std::min(count, room), 0);
        for (i64 t = 0; t < size; ++t) columns[t] = b_columns[from + t], sums[t] = product(t);
        for (i64 t = 0; t < size; ++t) marker[b_columns[from + t]] = floor + t;
        continue;
      }
      if (P == pairing::none && size >= room) break;  // nothing can change any more
      for (i64 t = 0; t < count; ++t) {
        const I column = b_columns[from + t];
        if (i64& mark = marker[column]; mark >= floor) {
          if constexpr (P != pairing::none) sums[mark - floor] = plus(product(t), sums[mark - floor]);
        } else if (size < room) {
          columns[size] = column, sums[size] = product(t), mark = floor + size++;
          if (P == pairing::none && size == room) break;
        }
      }
    }
    sort_row(room, columns, sums, [=] {       // a column that comes twice has its later place marked
      bool all = true;
      for (i64 t = 0; P != pairing::none && t < size; ++t) all &= marker[columns[t]] == floor + t;
      return all;
    });
  }
}

consteval pairing parse_pairing(std::string_view name) {
  const auto has = [&](std::string_view part) { return name.find(part) != name.npos; };
  return has("pair") ? pairing::none : has("first") ? pairing::first : has("second") ? pairing::second : pairing::both;
}

}  // namespace qor::graph

namespace qor {

#define DEFINE(routine, parameters, Out, R, I, V)                                                                 \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                                                \
    return graph::count_rows(start, end, a_positions, a_columns, b_positions, b_columns, c_positions, marker), 0; \
  }
QOR_GRAPH_COUNTS(DEFINE)
#undef DEFINE

#define DEFINE(routine, parameters, Out, R, I, V)                                                                 \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                                                \
    constexpr graph::pairing P = graph::parse_pairing(#routine);                                                  \
    using read = std::conditional_t<P == graph::pairing::none, bl, V>;                                            \
    return graph::fill_rows<P>(start, end, a_positions, a_columns, reinterpret_cast<const read*>(a_values),       \
               b_positions, b_columns, reinterpret_cast<const read*>(b_values), c_positions, c_columns, c_values, \
               marker, marker_base),                                                                              \
           0;                                                                                                     \
  }
QOR_GRAPH_FILLS(DEFINE)
#undef DEFINE

}  // namespace qor
