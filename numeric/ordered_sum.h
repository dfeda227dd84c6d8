// Sums whose order of additions is part of the result. An order is a value, written LxA/B: L lanes,
// A registers, rounds of B terms; one function adds by it, just as a vector loop would.
#pragma once
#include "registers.h"

namespace qor {

enum class join {
  pairs,       // (0+1)+(2+3)
  halves,      // (0+2)+(1+3)
  in_order     // ((0+1)+2)+3
};

// What happens to the terms after the last whole round.
enum class leftover {
  one_by_one,      // added to the joined sum, one at a time
  first_register,  // whole registers of them join register 0 before all is joined, then one by one
  into_first,      // all of them join register 0, the last ones in its lanes 0, 1, ...
  second_round,    // the joined sum starts lane 0 of a register that takes whole registers of them; then one by one
  joined_register  // whole registers of them join the joined register before its lanes are joined; the last ones have a
                   // sum of their own that joins last. Without a whole round all this starts from zeros
};

struct sum_order {
  int lanes = 1, registers = 1, block = 1;  // vector v of a round goes to register v mod registers, in each anew
  join across_registers = join::pairs;
  join across_lanes = join::halves;
  leftover rest = leftover::one_by_one;
  bool peel = false;  // single terms until an array stands on 16 bytes; all of them where no whole round would follow
};

// For sums that nobody promises an order for: four registers hide the latency of an addition. Tests compare them by
// their error, so this is free to change.
template<class T> inline constexpr sum_order any_order{lanes_per_register<T>, 4, 4 * lanes_per_register<T>};

// Terms before `array` stands on 16 bytes; INT64_MAX if it never does. What terms with `peel` answer.
template<class E> inline int64_t lead_of(const E* array) {
  const auto bytes = int64_t(-reinterpret_cast<uintptr_t>(array) % 16);
  return bytes % int64_t(sizeof(E)) == 0 ? bytes / int64_t(sizeof(E)) : INT64_MAX;
}

// What a register of a sum holds. Single real values are numbers: vectors of one would go through memory.
template<class T, int L> using partial_sum = std::conditional_t<L == 1 && std::is_floating_point_v<T>, T, lanes<T, L>>;

namespace detail {
// Count of the N parts, from First on: neighbours for pairs, every (N / Count)th for halves.
template<join J, class T, int N, int First = 0, int Count = N> inline T joined(const T (&part)[N]) {
  static_assert(J == join::in_order || (Count & (Count - 1)) == 0);
  if constexpr (Count == 1) return part[First];
  else if constexpr (J == join::in_order) return joined<J, T, N, First, Count - 1>(part) + part[First + Count - 1];
  else
    return joined<J, T, N, First, Count / 2>(part) +
           joined<J, T, N, First + (J == join::pairs ? Count / 2 : N / Count), Count / 2>(part);
}

template<class Terms> inline auto single_term(const Terms& terms, int64_t k) {
  if constexpr (requires { terms.one(k); }) return terms.one(k);
  else return terms(k);
}
template<int L, class T, class Terms> inline partial_sum<T, L> vector_of_terms(const Terms& terms, int64_t k) {
  partial_sum<T, L> v;
  if constexpr (std::is_same_v<decltype(v), T>) v = single_term(terms, k);
  else if constexpr (requires { v.part; }) {
#pragma GCC unroll 16
    for (int i = 0; i < L / v.width; ++i) v.part[i] = vector_of_terms<v.width, T>(terms, k + i * v.width);
  } else if constexpr (requires { terms.template vector<L>(k); }) v = terms.template vector<L>(k);
  else {
#pragma GCC unroll 16
    for (int i = 0; i < L; ++i) set_lane<T, L>(v, i, single_term(terms, k + i));
  }
  return v;
}
}  // namespace detail

// The lanes of one register, joined.
template<join J, class T, int L> inline T join_lanes(const lanes<T, L>& v) {
  if constexpr (requires { v.each; }) {
    T joined;
    for (int r = 0; r < int(std::size(v.each)); ++r)
      joined.each[r] = join_lanes<J, std::decay_t<decltype(joined.each[r])>, L>(v.each[r]);
    return joined;
  } else if constexpr (detail::vectorizable<T> && L > 1 && sizeof v == 16 && (J == join::halves || L == 2)) {
    const auto folded = v + upper_half(v);
    if constexpr (L == 4) return folded[0] + folded[1];
    else return lane<T, L>(folded, 0);
  }
  T part[L];
#pragma GCC unroll 16
  for (int i = 0; i < L; ++i) part[i] = lane<T, L>(v, i);
  return detail::joined<J>(part);
}

namespace detail {
// A sum on its way: a value, or the first lanes of a register.
template<bool Held, class T> inline auto held_value(const T& x) {
  if constexpr (Held) return load_one(&x);
  else return x;
}
template<class T, int L, class Sum> inline partial_sum<T, L> first_lane(const Sum& sum) {
  if constexpr (L == 1 && std::is_same_v<Sum, partial_sum<T, L>>) return sum;
  else if constexpr (std::is_same_v<Sum, T>) return in_first_lane<T, L>(sum);
  else return lanes<T, L>(_mm_move_epi64(__m128i(sum)));
}
template<bool Held, join J, class T, int L> inline auto joined_lanes(const partial_sum<T, L>& v) {
  if constexpr (L == 1 && (Held || std::is_floating_point_v<T>)) return v;
  else if constexpr (!Held) return join_lanes<J, T, L>(v);
  else return v + upper_half(v);
}
}  // namespace detail

// The registers of a sum, joined across registers and then across lanes.
template<sum_order O, class T> inline T join_registers(lanes<T, O.lanes> (&sums)[O.registers]) {
  return join_lanes<O.across_lanes, T, O.lanes>(detail::joined<O.across_registers>(sums));
}

// Count terms from k on join the registers as they do within a round.
template<sum_order O, int Count, class T, class Terms>
inline QOR_INLINE void add_to_registers(partial_sum<T, O.lanes> (&sums)[O.registers], const Terms& terms, int64_t k) {
#pragma GCC unroll 16
  for (int v = 0; v < Count / O.lanes; ++v)
    sums[v % O.registers] = sums[v % O.registers] + detail::vector_of_terms<O.lanes, T>(terms, k + v * O.lanes);
}

// start + terms 0 .. n-1. The terms are the rounded products: terms.vector<L>(k) gives k .. k+L-1 as the
// lanes of one register, terms.one(k) a single one; a plain callable terms(k) serves both, slower for some.
// terms.in_register(k) is a single complex one in a register: as two numbers, sums of them would wait in memory.
// With too few terms for a round (or a register, where `rest` takes those) nothing is joined: the sum runs
// on from start. Orders with `peel` ask terms.terms_to_alignment().
template<sum_order O, class T, class Terms>
inline QOR_INLINE T ordered_sum(int64_t n, const Terms& terms, T start = {}) {
  constexpr int L = O.lanes, step = L * O.registers;
  static_assert(O.block % L == 0 || O.block == 1, "a round is made of whole registers");
  constexpr bool held = requires { terms.in_register(n); } && (step == 1 || L == lanes_per_register<T>);
  using V = partial_sum<T, L>;
  const auto single = [&](int64_t k) QOR_INLINE {
    if constexpr (held) return terms.in_register(k);
    else return detail::single_term(terms, k);
  };
  auto sum = detail::held_value<held>(start);
  int64_t k = 0;
  if constexpr (O.peel) {
    const int64_t lead = terms.terms_to_alignment(), alone = n - O.block < lead ? n : lead;
    for (; k < alone; ++k) sum = sum + single(k);
  }
  if constexpr (step > 1) {
    const int64_t left = n - k;
    constexpr int64_t fewest = O.rest == leftover::joined_register  ? 0
                               : O.rest == leftover::into_first     ? 1
                               : O.rest == leftover::first_register ? L
                                                                    : O.block;
    if (left >= fewest) {
      V sums[O.registers] = {detail::first_lane<T, L>(sum)};
      constexpr int at_once = O.block % step == 0 ? step : O.block;
      for (const int64_t end = k + left / O.block * O.block; k < end; k += at_once)
        add_to_registers<O, at_once, T>(sums, terms, k);
      if constexpr (O.rest == leftover::joined_register) {
        V all = detail::joined<O.across_registers>(sums);
        for (; k + L <= n; k += L) all = all + detail::vector_of_terms<L, T>(terms, k);
        T last{};
        for (; k < n; ++k) last = last + detail::single_term(terms, k);
        return detail::joined_lanes<false, O.across_lanes, T, L>(all) + last;
      }
      if constexpr (O.rest == leftover::first_register || O.rest == leftover::into_first)
        for (; k + L <= n; k += L) sums[0] = sums[0] + detail::vector_of_terms<L, T>(terms, k);
      if constexpr (O.rest == leftover::into_first)
        for (int i = 0; k < n; ++k, ++i)
          set_lane<T, L>(sums[0], i, lane<T, L>(sums[0], i) + detail::single_term(terms, k));
      // Eight sums abreast and more keep their registers if the same is a function of its own.
      if constexpr (requires { V::each; } && sizeof(V) >= 128) sum = join_registers<O, T>(sums);
      else sum = detail::joined_lanes<held, O.across_lanes, T, L>(detail::joined<O.across_registers>(sums));
    }
    if constexpr (O.rest == leftover::second_round && L > 1)
      if (k + L <= n) {
        V again = detail::first_lane<T, L>(sum);
        for (; k + L <= n; k += L) again = again + detail::vector_of_terms<L, T>(terms, k);
        sum = detail::joined_lanes<held, O.across_lanes, T, L>(again);
      }
  }
  if constexpr (held && step == 1) {
#pragma GCC unroll 2
    for (; k < n; ++k) sum = sum + single(k);
  } else
    for (; k < n; ++k) {
      sum = sum + single(k);
      if constexpr (step > 1 && std::is_floating_point_v<T>)
        keep_in_register(sum);  // few are left: no loop over registers
    }
  if constexpr (held) {
    T total;
    store_one(&total, sum);
    return total;
  } else return sum;
}

// The terms of N sums that go abreast.
template<class Terms, int N> struct terms_abreast {
  Terms each[N];
  auto one(int64_t k) const {
    abreast<decltype(each[0].one(k)), N> all;
    for (int i = 0; i < N; ++i) all.each[i] = each[i].one(k);
    return all;
  }
  template<int L> requires requires(const Terms& t) { t.template vector<L>(0); } auto vector(int64_t k) const {
    abreast<decltype(each[0].template vector<L>(k)), N> all;
    for (int i = 0; i < N; ++i) all.each[i] = each[i].template vector<L>(k);
    return all;
  }
};

// The usual terms of a dot product over two contiguous arrays: x_k * y_k, x conjugated on demand.
template<class T, bool Conjugate = false> struct products {
  const T *x, *y;
  int64_t terms_to_alignment() const { return lead_of(x); }
  T one(int64_t k) const { return conj_if<Conjugate>(x[k]) * y[k]; }
  template<int L> lanes<T, L> vector(int64_t k) const {
    if constexpr (!is_complex<T>) return load<lanes<T, L>>(x + k) * load<lanes<T, L>>(y + k);
    else if constexpr (L == lanes_per_register<T>) {
      using V = register_of<T>;
      V v = load<V>(x + k);
      if constexpr (Conjugate) v = conj_parts(v);
      return multiply<T>(v, load<V>(y + k));
    } else {
      lanes<T, L> v;
      for (int i = 0; i < L; ++i) set_lane<T, L>(v, i, one(k + i));
      return v;
    }
  }
};

}  // namespace qor
