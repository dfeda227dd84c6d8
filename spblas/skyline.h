// Products and solves with a matrix in skyline storage. L stands for the lower triangle whose rows are the stored
// segments: every kernel works with L, its transpose, or both.
#pragma once
#include "csr_solve.h"

namespace qor::sparse {

template<class T, class Int> struct skyline_matrix {
  struct segment {                            // of row i: columns first .. i, the diagonal last
    const T* values;
    int64_t size, first;
    const T& diagonal() const { return values[size - 1]; }
  };
  const T* values;
  const Int* begin;

  segment operator[](int64_t i) const {       // i from 0
    const int64_t size = int64_t(begin[i + 1]) - begin[i];
    return {values + (int64_t(begin[i]) - begin[0]), size, i + 1 - size};
  }
};

template<class T> T sum_of_products(int64_t n, const T* v, const T* x) {
  constexpr int width = lanes_per_register<T>;
  return ordered_sum<sum_order{.lanes = width, .registers = 4, .block = 4 * width}, T>(n, products<T>{v, x});
}
template<class T> void add_multiple(int64_t n, const T& scale, const T* v, T* y) {
  constexpr int lanes = lanes_per_register<T>;
  const factor<T> s(scale);
  int64_t k = 0;
  for (; k + lanes <= n; k += lanes) store(y + k, load<register_of<T>>(y + k) + s * load<register_of<T>>(v + k));
  for (; k < n; ++k) y[k] = y[k] + scale * v[k];
}

// C := C + (by_rows L + by_columns L^T) B. Each may leave the diagonal out, or be left out itself.
template<class T> struct skyline_part {
  T scale{};
  bool used = false, diagonal = false;
};
template<class T, class Int>
void skyline_product(const skyline_part<T>& by_rows, const skyline_part<T>& by_columns, int64_t m, int64_t n, const skyline_matrix<T, Int>& a, const T* b, int64_t ldb,
                     T* c, int64_t ldc) {
  for (int64_t i = 0; i < m; ++i) {
    const auto row = a[i];
    const auto length = [&](const skyline_part<T>& part) { return part.used ? row.size - !part.diagonal : 0; };
    const int64_t summed = length(by_rows), spread = length(by_columns);
    for (int64_t j = 0; j < n; ++j) {
      const T* x = b + j * ldb;
      T* y = c + j * ldc;
      if (summed > 0) y[i] = y[i] + by_rows.scale * sum_of_products(summed, row.values, x + row.first);
      if (spread > 0) add_multiple(spread, by_columns.scale * x[i], row.values, y + row.first);
    }
  }
}

template<class T, class Int> void skyline_solve(bool transposed, bool unit, int64_t m, const skyline_matrix<T, Int>& a, T* x) {
  const auto solved = [&](const T& value, const auto& row) { return unit ? value : divided(value, row.diagonal()); };
  if (transposed)
    for (int64_t i = m - 1; i >= 0; --i) {
      const auto row = a[i];
      x[i] = solved(x[i], row);
      add_multiple(row.size - 1, -x[i], row.values, x + row.first);
    }
  else
    for (int64_t i = 0; i < m; ++i) {
      const auto row = a[i];
      x[i] = solved(x[i] - sum_of_products(row.size - 1, row.values, x + row.first), row);
    }
}

}  // namespace qor::sparse
