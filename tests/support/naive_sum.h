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

// The same order at run time, so that one loop of a test can go through a table of them.
template<class T, class Term> T naive_sum(const sum_order& order, int64_t n, const Term& term, T start = {}) {
  const int L = order.lanes, R = order.registers;
  int64_t k = 0;
  T sum = start;
  const auto collect = [&](int registers, int64_t end, bool all) {
    std::vector<std::vector<T>> sums(L, std::vector<T>(registers));       // [lane][register]
    sums[0][0] = sum;
    for (int64_t first = k; k < end; ++k)
      sums[(k - first) % L][(k - first) / L % registers] = sums[(k - first) % L][(k - first) / L % registers] + term(k);
    if (order.rest == leftover::first_register || all)
      for (const int64_t vectors = all ? n : k + (n - k) / L * L, first = k; k < vectors; ++k)
        sums[(k - first) % L][0] = sums[(k - first) % L][0] + term(k);
    std::vector<T> across;
    for (auto& lane : sums) across.push_back(joined(order.across_registers, lane));
    sum = joined(order.across_lanes, across);
  };
  if (L * R > 1) {
    const bool all = order.rest == leftover::into_first;
    if (n >= (all ? 1 : order.rest == leftover::first_register ? L : order.block))
      collect(R, n / order.block * order.block, all);
    if (order.rest == leftover::second_round && n - k >= L && L > 1) collect(1, k + (n - k) / L * L, false);
  }
  for (; k < n; ++k) sum = sum + term(k);
  return sum;
}

}  // namespace qor::test
