// y := alpha A x + beta y for a matrix in blocks of 8 rows. A block lists pieces of diagonals: the column where its
// first row meets the diagonal, and 8 values.
#pragma once
#include <algorithm>

#include "numeric/registers.h"

namespace qor::sparse {

template<class T, class Int>
void multiply_bands(int64_t full_blocks, int64_t last_rows, int64_t cols, const Int* piece_ptr, const Int* first_col,
    const T* values, const T& alpha, const T& beta, const T* x, T* y) {
  using V = register_of<T>;
  constexpr int L = lanes_per_register<T>, height = 8;
  const factor<T> by_alpha(alpha), by_beta(beta);
  const int64_t blocks = std::max<int64_t>(full_blocks, 0) + (last_rows > 0);
  for (int64_t b = 0; b < blocks; ++b) {
    V sums[height / L] = {};
    for (int64_t pieces = int64_t(piece_ptr[b + 1]) - piece_ptr[b]; pieces > 0; --pieces, values += height) {
      const int64_t column = *first_col++;
      const T *v = values, *elements = x + column;
      T inside[height], there[height];
      if (column < 0 || column > cols - height) {  // it leaves the matrix: zeros stand for what isn't there
        const int64_t from = std::clamp<int64_t>(-column, 0, height), to = std::min<int64_t>(cols - column, height);
        std::fill_n(inside, height, T{}), std::fill_n(there, height, T{});
        for (int64_t r = from; r < to; ++r) inside[r] = values[r], there[r] = x[column + r];
        v = inside, elements = there;
      }
#pragma GCC unroll 8
      for (int i = 0; i < height / L; ++i)
        sums[i] = sums[i] + multiply<T>(load<V>(v + i * L), load<V>(elements + i * L));
    }
    T scaled[height];
    for (int i = 0; i < height / L; ++i) store(scaled + i * L, by_alpha * sums[i]);
    const int64_t rows = b < full_blocks ? height : last_rows;
    if (is_zero(beta)) std::copy_n(scaled, rows, y);
    else
      for (int64_t r = 0; r < rows; ++r) y[r] = scaled[r] + beta * y[r];
    y += height;
  }
}

}  // namespace qor::sparse
