// Sums of columns times factors, a few columns a pass. An element still takes its
// terms one at a time, in ascending order.
#pragma once
#include "blas/level2/passes.h"

namespace qor::lapack {

using namespace blas;

inline constexpr manner minus{.minus = true};

// y += a(0) factor(0) + a(1) factor(1) + ...: `count` columns that begin at `a`.
template<manner M = manner{}, int Width = 4, class T, class Factor>
void add_columns(int64_t rows, int64_t count, const T* a, int64_t lda, const Factor& factor, T* y) {
  int64_t first = 0;
  const auto next = [&](auto width) {
    const T* columns[width];
    T by[width];
    for (int k = 0; k < width; ++k) columns[k] = a + (first + k) * lda, by[k] = factor(first + k);
    update<M>(rows, columns, by, contiguous<T>{y});
    first += width;
  };
  while (first + Width <= count) next(std::integral_constant<int, Width>{});
  with_constant<Width - 1>(count - first, next);
}

}  // namespace qor::lapack
