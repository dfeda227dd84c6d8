// Products with a vector by rows. Sums into fp32 have orders of their own, which depend on the types of the matrix and
// on where its arrays stand.
#include "numeric/in_double.h"
#include "numeric/ordered_sum.h"
#include "values.h"

namespace qor::graph {

// The types alone fix the order, so changing a case changes rounded results. A bl matrix with
// 4-byte indices sums in blocks of four without a lead, with 8-byte indices in blocks of two after
// one.
template<product P, class I, class V> consteval sum_order order_of() {
  constexpr bool wide = sizeof(I) == 8;
  if (std::is_same_v<V, i64>) return {};
  if (P.matrix_values)
    return std::is_same_v<V, bl> ? sum_order{.lanes = wide ? 2 : 4, .block = wide ? 2 : 4, .peel = wide}
                                 : sum_order{.lanes = 4, .block = 4, .peel = true};
  if (!std::is_same_v<V, bl>) return {.lanes = 4, .registers = 2, .block = 8};
  if (wide) return {.lanes = 4, .registers = 2, .block = 8, .peel = true};
  return {.lanes = 4, .registers = 4, .block = 16, .across_registers = join::in_order};
}

// What the entries of a row add to its sum.
template<product P, class I, class V> struct row_terms {
  // Without matrix values an fp64 joins in double precision, and the sum is rounded at once.
  using term = std::conditional_t<!P.matrix_values && std::is_same_v<V, fp64>, in_double<fp32>, fp32>;
  const V *x, *values;
  const I* indices;

  term one(i64 k) const {
    if constexpr (P.matrix_values) return to<fp32>(times(values[k], x[indices[k]]));
    else return term(x[indices[k]]);
  }
  template<int L> requires(L == 4 && std::is_same_v<V, fp32>) f32x4 vector(i64 k) const {
    const f32x4 v{x[indices[k]], x[indices[k + 1]], x[indices[k + 2]], x[indices[k + 3]]};
    if constexpr (P.matrix_values) return load<f32x4>(values + k) * v;
    else return v;
  }
  // The lead follows the address of the indices for bl and of the values otherwise, so equal rows
  // at different addresses may round differently.
  i64 terms_to_alignment() const {
    if constexpr (std::is_same_v<V, bl>) return lead_of(indices);
    else return lead_of(values);
  }
};

// value(0) .. value(3), cut as `to` cuts them: compilers make no register of four single cuts.
using four_i32 = i32 __attribute__((vector_size(16)));
inline four_i32 plus(four_i32 a, four_i32 b) { return (four_i32)_mm_add_epi32((__m128i)a, (__m128i)b); }  // which wrap
// Each conversion of doubles fills the low half of a register, and the unpack joins the halves:
// 2.9, -2.9, 1.5, 0.5 become 2, -2, 1, 0.
template<class Value> inline four_i32 cut_four(const Value& value) {
  if constexpr (sizeof(value(0)) == 4) return (four_i32)_mm_cvttps_epi32(f32x4{value(0), value(1), value(2), value(3)});
  else
    return (four_i32)_mm_unpacklo_epi64(
        _mm_cvttpd_epi32(f64x2{value(0), value(1)}), _mm_cvttpd_epi32(f64x2{value(2), value(3)}));
}

template<product P, class Out, class I, class V>
inline Out row_result(i64 n, const V* x, const V* values, const I* indices) {
  // The row's first entry alone counts, and an empty row gives zero without reading any.
  if constexpr (P.over == semiring::any_times)
    return n > 0 ? joined<P>(Out{}, P.matrix_values ? *values : V{}, x[*indices]) : Out{};
  else if constexpr (std::is_same_v<Out, fp32>) {
    constexpr sum_order O = order_of<P, I, V>();
    using terms = row_terms<P, I, V>;
    const terms row{x, values, indices};
    const i64 lead = O.peel && n >= O.block ? row.terms_to_alignment() : 0;
    // A whole block must remain after the lead. With block 4 and n 6, a lead of 2 passes, while a
    // lead of 3 leaves the row to the plain loop.
    if (n - O.block >= lead) return ordered_sum<O, typename terms::term>(n, row);
    typename terms::term sum{};
    for (i64 k = 0; k < n; ++k) {
      sum = sum + row.one(k);
      asm("");  // short rows lose more to a vector loop's preparations than it gains
    }
    return sum;
  } else {
    constexpr bool least = P.over == semiring::min_plus;
    // Both starts are neutral, so each of four lanes can begin with one, and an empty row returns
    // it.
    Out result = least ? std::numeric_limits<Out>::max() : Out{};
    i64 k = 0;
    // Sums without matrix values stay out of the lanes, since joined cuts the running sum after
    // each term: -1 and 0.5 give -0.5, cut to 0, whereas cutting 0.5 first would leave -1.
    if constexpr (std::is_floating_point_v<V> && (least || P.matrix_values)) {
      four_i32 results{result, result, result, result};
      for (; k + 4 <= n; k += 4) {
        const auto value = [=](int i) { return values[k + i]; };
        const auto of_x = [=](int i) { return x[indices[k + i]]; };
        if constexpr (!least) results = plus(results, cut_four([=](int i) { return value(i) * of_x(i); }));
        else {
          // Addends are cut before they meet, as in joined: 1.5 and 1.5 make 2, not 3.
          const four_i32 terms = P.matrix_values ? plus(cut_four(value), cut_four(of_x)) : cut_four(of_x);
          results = terms < results ? terms : results;
        }
      }
      for (int i = 0; i < 4; ++i) result = least ? std::min(result, results[i]) : plus(result, results[i]);
    }
    for (; k < n; ++k) result = joined<P>(result, P.matrix_values ? values[k] : V{}, x[indices[k]]);
    return result;
  }
}

// Positions supply lengths only. Indices and values must stand at the first row's first entry and
// walk on from there.
template<product P, class Out, class R, class I, class V>
void row_products(i64 rows, Out* y, const V* x, const V* values, const R* positions, const I* indices) {
  for (i64 r = 0; r < rows; ++r) {
    // A negative length counts as an empty row, so the pointers never step back.
    const i64 size = std::max<i64>(length(positions, r), 0);
    const Out result = row_result<P, Out>(size, x, values, indices);
    if constexpr (!P.joins) y[r] = result;
    else if constexpr (P.over == semiring::min_plus) y[r] = std::min(y[r], result);
    else y[r] = y[r] + result;
    indices += size;
    if constexpr (P.matrix_values) values += size;
  }
}

}  // namespace qor::graph

namespace qor {

// Start and end give only the number of rows; y and positions are used from their own first
// element.
#define DEFINE(routine, parameters, Out, R, I, V)                                                         \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                                        \
    return graph::row_products<graph::parse(#routine)>(end - start, y, x, values, positions, indices), 0; \
  }
QOR_GRAPH_ROW_PRODUCTS(DEFINE)
#undef DEFINE

}  // namespace qor
