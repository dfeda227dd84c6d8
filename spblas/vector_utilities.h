// Scalars, vectors and dense blocks as the drivers of sparse products need them: set, cleared, tested,
// and put together from the partial results of several threads.
#pragma once
#include <algorithm>

#include "numeric/ordered_sum.h"

namespace qor::spblas {

template<class T> void ones(T& x) { x = T{1}; }
template<class T> void neones(T& x) { x = -x; }
template<class T, class Int> void zerocheck(const T& x, Int& nonzero) { nonzero = !is_zero(x); }
template<class T> void zeros(T* x, int64_t n) { std::fill_n(x, std::max<int64_t>(n, 0), T{}); }

template<class T> void matcopy(int64_t m, int64_t n, T* c, int64_t ldc, const T* b, int64_t ldb, T beta) {
  for (int64_t j = 0; j < n; ++j, c += ldc, b += ldb)
    if (is_zero(beta)) std::copy_n(b, std::max<int64_t>(m, 0), c);
    else
      for (int64_t i = 0; i < m; ++i) c[i] = c[i] * beta + b[i];
}

// y[i] + slice(0)[i] + slice(1)[i] + ..., one after another: four slices at a time, then one.
template<int Together = 4, class T, class Slice>
void add_in_order(int64_t n, int64_t first, int64_t count, const Slice& slice, T* y) {
  int64_t k = first;
  for (; k + Together <= count; k += Together) {
    const T* x[Together];
    for (int t = 0; t < Together; ++t) x[t] = slice(k + t);
    for (int64_t i = 0; i < n; ++i) {
      T sum = y[i];
#pragma GCC unroll 4
      for (int t = 0; t < Together; ++t) sum = sum + x[t][i];
      y[i] = sum;
    }
  }
  if constexpr (Together > 1) add_in_order<1>(n, k, count, slice, y);
}

// The same sums; short blocks, and what is left of long ones after whole groups of four, add in order O. With less than
// a round of slices that is one after another, too.
template<sum_order O, class T, class Slice> void add_block(int64_t n, int64_t count, const Slice& slice, T* y) {
  if (n < 1) return;  // there may be no buffers then
  const int64_t grouped = count < O.block ? n : n >= 100 ? n / 4 * 4 : 0;
  add_in_order(grouped, 0, count, slice, y);
  for (int64_t i = grouped; i < n; ++i) y[i] = ordered_sum<O>(count, [&](int64_t k) { return slice(k)[i]; }, y[i]);
}

template<class T> void split_par(int64_t first, int64_t last, int64_t nparts, int64_t ld, const T* partials, T* y) {
  add_in_order(
      last - first + 1, 0, nparts - 1, [=](int64_t k) { return partials + k * ld + first - 1; }, y + first - 1);
}

// One block of y from the same place of every buffer.
template<class T> void split_syml_par(int64_t upper, int64_t n, int64_t part, const T* const* buffers, T* y) {
  constexpr sum_order order = is_complex<T>              ? sum_order{2, 1, 8}
                              : std::is_same_v<T, float> ? sum_order{4, 4, 16}
                                                         : sum_order{2, 4, 8};
  add_block<order>(n, upper - part, [=](int64_t k) { return buffers[part - 1 + k] + (part - 1) * n; }, y);
}

// One block of y from buffers that each begin one block later than the one before.
template<class T> void split_symu_par(int64_t n, int64_t stride, int64_t count, const T* const* buffers, T* y) {
  constexpr sum_order order = is_complex<T> ? sum_order{2, 1, 8} : sum_order{1, 4, 4, join::in_order};
  add_block<order>(n, count, [=](int64_t k) { return buffers[1 + k] + (count - 1 - k) * stride; }, y);
}

}  // namespace qor::spblas
