// A row of a sparse matrix times another one, added to a dense row.
#pragma once
#include "numeric/complex.h"

namespace qor::sparse {

// n elements of a row, c[offset] on: cleared, or multiplied by beta. Returns c.
template<class T> T* scaled_row(int64_t n, const T& beta, T* c, int64_t offset) {
  for (int64_t i = offset; i < offset + n; ++i) c[i] = is_zero(beta) ? T{} : beta * c[i];
  return c;
}

// One entry after the other: a row of B may name a column twice.
template<bool Alpha, class T, class Int>
Int add_row_product(int64_t count, const Int* a_columns, const T* a_values, const T& alpha, const T* b_values,
    const Int* b_begin, const Int* b_end, const Int* b_columns, T* c, int64_t step) {
  for (int64_t i = 0; i < count; ++i) {
    const T a = Alpha ? alpha * a_values[i] : a_values[i];
    const int64_t r = a_columns[i], end = b_end[r];
    for (int64_t k = b_begin[r]; k < end; ++k) {
      T& sum = c[b_columns[k] * step];
      sum = sum + b_values[k] * a;
    }
  }
  return 0;
}

}  // namespace qor::sparse
