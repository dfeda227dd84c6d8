// P A = L U of small square blocks, as LAPACK stores it: columns of the factors, pivots from 1.
#pragma once
#include <utility>

#include "complex.h"
#include "options.h"

namespace qor {

// Some columns, or rows, side by side: element (i, j) stands at i * down + j * across.
template<class T> struct right_sides {
  T* at;
  int64_t down, across, count;
};

// b := op(A)^-1 b; trans N, T or C. Elements of a right side are added in the same order, however it is stored.
template<class T>
void solve_with_factors(char trans, int64_t n, const T* factors, int64_t ld, const int64_t* pivots, right_sides<T> b) {
  const bool plain = same_letter(trans, 'N'), conjugated = same_letter(trans, 'C');
  const int64_t down = plain ? 1 : ld, across = plain ? ld : 1;
  const auto factor = [&](int64_t i, int64_t k) {  // of op(A)
    const T f = factors[i * down + k * across];
    return conjugated ? conj(f) : f;
  };
  const auto row = [&](int64_t i) { return b.at + i * b.down; };
  const auto each = [&](const auto& use) {
    for (int64_t j = 0; j < b.count; ++j) use(j * b.across);
  };
  const auto take = [&](int64_t i, int64_t k) {    // from row i what row k stands for
    const T f = factor(i, k);
    T *const to = row(i), *const from = row(k);
    each([&](int64_t j) { to[j] = to[j] - f * from[j]; });
  };
  const auto divide = [&](int64_t i) {
    const T d = factor(i, i);
    each([&, to = row(i)](int64_t j) { to[j] = quotient(to[j], d); });
  };
  const auto exchange = [&](int64_t i) {
    if (T *const one = row(i), *const other = row(pivots[i] - 1); one != other)
      each([&](int64_t j) { std::swap(one[j], other[j]); });
  };
  if (plain)
    for (int64_t i = 0; i < n; ++i) exchange(i);
  for (int64_t k = 0; k < n; ++k) {
    if (!plain) divide(k);
    for (int64_t i = k + 1; i < n; ++i) take(i, k);
  }
  for (int64_t k = n - 1; k >= 0; --k) {
    if (plain) divide(k);
    for (int64_t i = 0; i < k; ++i) take(i, k);
  }
  if (!plain)
    for (int64_t i = n - 1; i >= 0; --i) exchange(i);
}

}  // namespace qor
