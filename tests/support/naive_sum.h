// An order of additions written out the slow way: every partial sum is a number of its own.
#pragma once
#include "numeric/ordered_sum.h"
#include "values.h"

namespace qor::test {

template<class T> T joined(join how, std::vector<T> part) {
  while (part.size() > 1) {
    std::vector<T> next;
    const std::size_t n = part.size();
    if (how == join::in_order) {
      next.push_back(part[0] + part[1]);
      next.insert(next.end(), part.begin() + 2, part.end());
    } else
      for (std::size_t i = 0; i < n / 2; ++i)
        next.push_back(how == join::pairs ? part[2 * i] + part[2 * i + 1] : part[i] + part[i + n / 2]);
    part = next;
  }
  return part[0];
}

// The same order at run time, so that one loop of a test can go through a table of them. With `peel`, `lead` terms come
// before the first whole round.
template<class T, class Term>
T naive_sum(const sum_order& order, int64_t n, const Term& term, T start = {}, int64_t lead = 0) {
  const int L = order.lanes, R = order.registers;
  int64_t k = 0;
  T sum = start;
  const auto one_by_one = [&](int64_t end) {
    for (; k < end; ++k) sum = sum + term(k);
    return sum;
  };
  if (order.peel) {
    if (n - order.block < lead) return one_by_one(n);
    one_by_one(lead);
  }
  // Lane l of register r takes the terms of its places in each round.
  const auto collect = [&](int registers, int64_t end, bool all) {
    std::vector<std::vector<T>> sums(L, std::vector<T>(registers));  // [lane][register]
    sums[0][0] = sum;
    const auto add = [&](int64_t until, auto register_of) {
      for (const int64_t first = k; k < until; ++k) {
        T& part = sums[(k - first) % L][register_of(k - first)];
        part = part + term(k);
      }
    };
    add(end, [&](int64_t place) { return place % order.block / L % registers; });
    if (order.rest == leftover::first_register || all) add(all ? n : k + (n - k) / L * L, [](int64_t) { return 0; });
    std::vector<T> across;
    for (auto& lane : sums) across.push_back(joined(order.across_registers, lane));
    if (order.rest == leftover::joined_register)
      for (const int64_t first = k, whole = k + (n - k) / L * L; k < whole; ++k)
        across[(k - first) % L] = across[(k - first) % L] + term(k);
    sum = joined(order.across_lanes, across);
  };
  if (L * R > 1) {
    const int64_t left = n - k, whole = k + left / order.block * order.block;
    if (order.rest == leftover::joined_register) {
      collect(R, whole, false);
      T last{};
      for (; k < n; ++k) last = last + term(k);
      return sum + last;
    }
    const bool all = order.rest == leftover::into_first;
    if (left >= (all ? 1 : order.rest == leftover::first_register ? L : order.block)) collect(R, whole, all);
    if (order.rest == leftover::second_round && n - k >= L && L > 1) collect(1, k + (n - k) / L * L, false);
  }
  return one_by_one(n);
}

}  // namespace qor::test
