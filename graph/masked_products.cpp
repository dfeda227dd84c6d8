// C := A B' on the pattern of a mask: each entry is the dot product of a row of A and a row of B.
#include "common_columns.h"

namespace qor::graph {

template<class R, class I> struct pattern {
  const R* positions;
  const I* columns;
};

// An operand that has no values counts as ones.
template<class V> struct factors {
  static constexpr V one = 1;
  const V* values;
  i64 places;  // all, or none but the first
  explicit factors(const V* given) : values(given ? given : &one), places(given ? -1 : 0) {}
  V operator[](i64 k) const { return values[k & places]; }
  factors operator+(i64 from) const {
    factors row = *this;
    row.values += from & places;
    return row;
  }
};

// Dot products set `sum` and answer whether there was a common column; a sum may be 0 with many. Terms join by
// ascending columns.
template<class Out, class I, class V>
inline QOR_INLINE bool dot(Out& sum, const I* a, i64 na, const factors<V> va, const I* b, i64 nb, const factors<V> vb) {
  Out joined{};
  i64 terms = 0;
  common_columns(a, na, b, nb, [&](i64 p, i64 q) {
    joined = plus(joined, times(to<Out>(va[p]), to<Out>(vb[q])));
    ++terms;
  });
  sum = joined;
  return terms != 0;
}
// Without values it is a count. One that grew by ones would stay where fp32 has no odd numbers.
template<class Out, class I> inline QOR_INLINE bool dot(Out& sum, const I* a, i64 na, const I* b, i64 nb) {
  const i64 count = count_common(a, na, b, nb);
  sum = Out(std::is_same_v<Out, fp32> ? std::min<i64>(count, 1 << 24) : count);
  return count != 0;
}

struct mask_rule {
  bool from_first;  // C begins with the first entry of the range
  bool has_values;  // on entry in C
  bool prunes;
};

// Returns how many entries were dropped. Rows of five entries take no longer than a call: everything is inlined.
template<class R, class I, class Out, class Dot>
inline QOR_INLINE i64 masked_products(i64 start, i64 end, const pattern<R, I>& a, const pattern<R, I>& b,
    const pattern<R, I>& mask, mask_rule rule, I* c_columns, Out* c_values, const Dot& dot) {
  i64 dropped = 0, at = 0;
  for (i64 r = start; r < end; ++r) {
    const i64 first = mask.positions[r], last = mask.positions[r + 1], from_a = a.positions[r],
              size_a = length(a.positions, r);
    if (!rule.from_first) at = first;
    for (i64 k = first; k < last; ++k, ++at) {
      bool drops = rule.prunes && rule.has_values && c_values[at] == 0;
      if (!drops) {
        const i64 j = mask.columns[k];
        const bool met = dot(c_values[at], from_a, size_a, i64(b.positions[j]), length(b.positions, j));
        drops = rule.prunes && !met;
      }
      if (drops) c_columns[at] = ~c_columns[at], ++dropped;
    }
  }
  return dropped;
}

// Which values there are is decided here, once a call.
template<class R, class I, class V, class Out>
i64 masked_products(i64 start, i64 end, const pattern<R, I>& a, const V* a_values, const pattern<R, I>& b,
    const V* b_values, const pattern<R, I>& mask, mask_rule rule, I* c_columns, Out* c_values) {
  const factors<V> va(a_values), vb(b_values);
  return masked_products(start, end, a, b, mask, rule, c_columns, c_values,
      [=](Out& sum, i64 p, i64 na, i64 q, i64 nb)
          QOR_INLINE { return dot(sum, a.columns + p, na, va + p, b.columns + q, nb, vb + q); });
}
template<class R, class I, class Out>
i64 counted_products(i64 start, i64 end, const pattern<R, I>& a, const pattern<R, I>& b, const pattern<R, I>& mask,
    mask_rule rule, I* c_columns, Out* c_values) {
  return masked_products(start, end, a, b, mask, rule, c_columns, c_values,
      [=](Out& sum, i64 p, i64 na, i64 q, i64 nb)
          QOR_INLINE { return dot(sum, a.columns + p, na, b.columns + q, nb); });
}

}  // namespace qor::graph

namespace qor {
using namespace graph;

#define DEFINE(routine, parameters, Out, R, I, V)                                                 \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                                \
    constexpr product P = parse(#routine);                                                        \
    const pattern<R, I> a{a_positions, a_columns}, b{b_positions, b_columns};                     \
    const mask_rule rule{true, P.mask_values, prune != 0};                                        \
    if constexpr (P.matrix_values)                                                                \
      return masked_products(start, end, a, a_values, b, b_values, a, rule, c_columns, c_values); \
    else return counted_products(start, end, a, b, a, rule, c_columns, c_values);                 \
  }
QOR_GRAPH_ALIASED_PRODUCTS(DEFINE)
#undef DEFINE

#define DEFINE(routine, parameters, Out, R, I, V)                                                           \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                                          \
    const pattern<R, I> a{a_positions, a_columns}, b{b_positions, b_columns}, mask{c_positions, c_columns}; \
    const mask_rule rule{false, mask_values != nullptr, prune != 0};                                        \
    if (!a_values && !b_values) return counted_products(start, end, a, b, mask, rule, c_columns, c_values); \
    return masked_products(start, end, a, a_values, b, b_values, mask, rule, c_columns, c_values);          \
  }
QOR_GRAPH_FALLBACK_PRODUCTS(DEFINE)
#undef DEFINE

}  // namespace qor
