// Values of graph kernels: one type may meet another in any product, and these functions say what comes of it.
#pragma once
#include <algorithm>
#include <immintrin.h>
#include <string_view>
#include <type_traits>

#include "qor_graph.h"

namespace qor::graph {

// Floating values are cut towards zero; the most negative integer stands for NaN and for what is out of range. Wide
// integers keep their low bits. An i64 becomes an fp32 in one rounding.
template<class Out, class In> inline Out to(In v) {
  if constexpr (std::is_floating_point_v<Out> || std::is_integral_v<In>) return Out(v);
  else if constexpr (std::is_same_v<In, fp32>) {
    if constexpr (sizeof(Out) == 8) return _mm_cvttss_si64(_mm_set_ss(v));
    else return _mm_cvttss_si32(_mm_set_ss(v));
  } else {
    if constexpr (sizeof(Out) == 8) return _mm_cvttsd_si64(_mm_set_sd(v));
    else return _mm_cvttsd_si32(_mm_set_sd(v));
  }
}

// Integers wrap. Two bytes make an i32.
template<class T> inline auto times(T a, T b) {
  if constexpr (std::is_floating_point_v<T> || sizeof(T) == 1) return a * b;
  else return T(std::make_unsigned_t<T>(a) * std::make_unsigned_t<T>(b));
}
template<class T> inline auto plus(T a, T b) {
  if constexpr (std::is_floating_point_v<T> || sizeof(T) == 1) return a + b;
  else return T(std::make_unsigned_t<T>(a) + std::make_unsigned_t<T>(b));
}

// A floating term is added in its own type, and the sum is rounded or cut at once.
template<class Sum, class Term> inline Sum step(Sum sum, Term term) {
  if constexpr (std::is_floating_point_v<Term>) return to<Sum>(Term(sum) + term);
  else return plus(sum, to<Sum>(term));
}

enum class semiring { plus_times, min_plus, any_times };

// The name of a product says what it does.
struct product {
  semiring over;
  bool matrix_values, mask_values;  // read
  bool joins;  // what the output holds
};
consteval product parse(std::string_view name) {
  const auto has = [&](std::string_view part) { return name.find(part) != name.npos; };
  return {has("min_plus")    ? semiring::min_plus
          : has("any_times") ? semiring::any_times
                             : semiring::plus_times,
      !has("nomatval"), !has("nomaskval"), name.ends_with("_plus") || name.ends_with("_min")};
}

// What an entry makes of a result: `value` is the matrix's, x the vector's. Without matrix values the first isn't used.
template<product P, class Out, class V> inline Out joined(Out result, V value, V x) {
  if constexpr (P.over == semiring::min_plus)
    return std::min(result, P.matrix_values ? plus(to<Out>(value), to<Out>(x)) : to<Out>(x));
  else if constexpr (P.over == semiring::any_times) return to<Out>(P.matrix_values ? times(value, x) : x);
  else if constexpr (P.matrix_values) return plus(result, to<Out>(times(value, x)));
  else return step(result, x);
}

// Entries of a row. The difference wraps in R: positions may count from anywhere.
template<class R> inline i64 length(const R* positions, i64 row) {
  using U = std::make_unsigned_t<R>;
  return R(U(positions[row + 1]) - U(positions[row]));
}

// Values that only move, as bits: types of one size share a body.
template<int Size> struct bits;
template<> struct __attribute__((may_alias)) bits<1> {
  uint8_t value;
};
template<> struct __attribute__((may_alias)) bits<4> {
  uint32_t value;
};
template<> struct __attribute__((may_alias)) bits<8> {
  uint64_t value;
};
template<class V> inline bits<sizeof(V)>* as_bits(V* values) { return reinterpret_cast<bits<sizeof(V)>*>(values); }
template<class V> inline const bits<sizeof(V)>* as_bits(const V* values) {
  return reinterpret_cast<const bits<sizeof(V)>*>(values);
}

}  // namespace qor::graph
