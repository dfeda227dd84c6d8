// Direct sums. Convolution is correlation with the smaller operand reversed; the order in which
// the products of an output are added is part of the result, and so is the decision which
// operands are copied, since it decides their strides.
#pragma once
#include "numeric/axes.h"
#include "numeric/ordered_sum.h"
#include "numeric/work_array.h"
#include "problem.h"

namespace qor::conv {

// How the products of a row are added: up to three in order, four by a rule of their own, more by `row`.
enum class four { in_order, pairs, halves };         // (0+1)+(2+3), (0+2)+(1+3)
struct row_orders {
  sum_order row;
  four of_four = four::in_order;
};
// What the rounds leave takes a second one, in a single register.
constexpr sum_order in_two_rounds(int lanes, int registers, int block) {
  return {lanes, registers, block, join::pairs, join::halves, leftover::second_round};
}
inline constexpr sum_order one_by_one{};

// The products of neighbouring elements, formed in V. With Unit both operands are contiguous.
template<class E, class V, bool Unit> struct row_products {
  const E *x, *y;
  int64_t x_step, y_step;

  V one(int64_t k) const { return converted<V>(x[Unit ? k : k * x_step]) * converted<V>(y[Unit ? k : k * y_step]); }
  template<int L> requires(L == lanes_per_register<V>) register_of<V> vector(int64_t k) const {
    if constexpr (Unit) return multiply<V>(elements(x + k), elements(y + k));
    else return multiply<V>(elements(x + k * x_step, x_step), elements(y + k * y_step, y_step));
  }

  static register_of<V> elements(const E* from) {
    if constexpr (std::is_same_v<E, V>) return load<register_of<V>>(from);
    else return _mm_cvtps_pd(__m128(f64x2{load<double>(from)}));  // two floats, or the parts of a complex value
  }
  static register_of<V> elements(const E* from, int64_t step) {
    register_of<V> v;
    for (int i = 0; i < lanes_per_register<V>; ++i)
      set_lane<V, lanes_per_register<V>>(v, i, converted<V>(from[i * step]));
    return v;
  }
};

// The products of a term with what it meets for neighbouring outputs, which fill N registers.
template<class E, class V, int N> struct outputs_abreast {
  const factor<V>* x;
  const E* y;
  abreast<register_of<V>, N> one(int64_t k) const {
    const E* at = y + k;
    asm("" : "+r"(at));  // or the compiler keeps loads for the next round, and has no registers left
    abreast<register_of<V>, N> all;
    for (int r = 0; r < N; ++r) all.each[r] = x[k] * row_products<E, V, true>::elements(at + r * lanes_per_register<V>);
    return all;
  }
};
// Of a register, or of what is no register but the value itself.
template<class V, class T> inline V value_at(const T& sums, int i) {
  if constexpr (std::is_same_v<T, V>) return sums;
  else return lane<V, lanes_per_register<V>>(sums, i);
}
// Neighbouring outputs.
template<class E, class V, class T, int N> inline void put(E* z, int64_t step, const abreast<T, N>& sums) {
  constexpr int L = std::is_same_v<T, V> ? 1 : lanes_per_register<V>;
  for (int r = 0; r < N; ++r, z += L * step)
    if (std::is_same_v<E, V> && step == 1) store(z, sums.each[r]);
    else
      for (int i = 0; i < L; ++i) z[i * step] = converted<E>(value_at<V>(sums.each[r], i));
}

// start + the products of a row. Sums that begin with nothing begin with their first product: it may be -0.
template<row_orders O, class V, class Terms> inline V row_sum(int64_t n, const Terms& p, V start, bool begins) {
  if (n <= 0) return start;
  if (n == 4 && O.of_four != four::in_order) {
    const V all = O.of_four == four::pairs ? (p.one(0) + p.one(1)) + (p.one(2) + p.one(3))
                                           : (p.one(0) + p.one(2)) + (p.one(1) + p.one(3));
    return begins ? all : start + all;
  }
  if (n <= 4) {
    V sum = begins ? p.one(0) : start + p.one(0);
    for (int64_t k = 1; k < n; ++k) sum = sum + p.one(k);
    return sum;
  }
  return ordered_sum<O.row, V>(n, p, start);
}

// Whether copying pays: each element of the other operand is used often enough.
inline bool more_than_twice(int64_t a, int64_t b, int64_t n) { return double(a) * double(b) > 2 * double(n); }

// A dense copy, reversed in every dimension on demand; null when there is no memory.
template<class E> scratch_array<E> dense_copy(const E* from, operand_axis* axis, int rank, bool reversed) {
  const int64_t n = elements(axis, rank);
  scratch_array<E> copy = take_scratch<E>(n);
  if (!copy) return copy;
  axes all{rank, {}};
  int64_t dense = 1;
  for (int d = 0; d < rank; dense *= axis[d++].n) all.at[d] = {axis[d].n, axis[d].stride, reversed ? -dense : dense};
  const E* const first = from + origin(axis, rank);
  E* const to = copy.get() + (reversed ? n - 1 : 0);
  for_each_index(all, 1, rank, -1, [&](int64_t in, int64_t out) {
    for (int64_t i = 0; i < all.at[0].length; ++i) to[out + i * all.at[0].out] = first[in + i * all.at[0].in];
    return 0;
  });
  for (int d = 0; d < rank; ++d) axis[d].stride = std::abs(all.at[d].out);
  return copy;
}

// In several dimensions the innermost stride doesn't count: the sums take it as it comes.
inline bool is_strided(const operand_axis* axis, int rank) {
  if (rank == 1) return axis[0].stride != 1;
  int64_t dense = 1;
  for (int d = 0; d < rank; dense *= axis[d++].n)
    if (d > 0 && axis[d].stride != dense) return true;
  return false;
}

// Brings a problem into the form of a correlation and hands it to correlate(problem).
template<class E, class Correlate> int32_t run_direct(const problem& given, const Correlate& correlate) {
  if (const int32_t status = refusal(given)) return status;
  problem p = given;
  const int rank = p.rank;
  scratch_array<E> x_copy, y_copy;
  const auto copy = [&](scratch_array<E>& to, const void*& operand, operand_axis* axis, bool reversed) {
    to = dense_copy(static_cast<const E*>(operand), axis, rank, reversed);
    operand = to.get();
    return operand != nullptr;
  };
  const int64_t nz = elements(p.z_axis, rank);
  if (p.what == job::convolution) {
    if (elements(p.x_axis, rank) > elements(p.y_axis, rank)) {
      std::swap(p.x, p.y);
      std::swap(p.x_axis, p.y_axis);
    }
    const int64_t nx = elements(p.x_axis, rank), ny = elements(p.y_axis, rank);
    if (!copy(x_copy, p.x, p.x_axis, true)) return conv_no_memory;
    for (int d = 0; d < rank; ++d) p.start[d] -= p.x_axis[d].n - 1;
    if (is_strided(p.y_axis, rank) && more_than_twice(nx, nz, ny) && !copy(y_copy, p.y, p.y_axis, false))
      return conv_no_memory;
  } else {
    const int64_t nx = elements(p.x_axis, rank), ny = elements(p.y_axis, rank);
    const bool in_place = 2 * double(ny) > double(nx) * double(nz) || 2 * double(nx) > double(ny) * double(nz);
    if (!in_place && is_strided(p.x_axis, rank) && !copy(x_copy, p.x, p.x_axis, false)) return conv_no_memory;
    if (!in_place && is_strided(p.y_axis, rank) && !copy(y_copy, p.y, p.y_axis, false)) return conv_no_memory;
  }
  correlate(p);
  return conv_ok;
}

// The part of x that meets y at a lag.
struct overlap {
  int64_t first, last;
  overlap(int64_t nx, int64_t ny, int64_t lag)
      : first(std::max<int64_t>(0, -lag)), last(std::min(nx - 1, ny - 1 - lag)) {}
};

}  // namespace qor::conv
