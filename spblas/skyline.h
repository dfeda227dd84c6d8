// Products and solves with a matrix in skyline storage. L stands for the lower triangle whose rows are the stored
// segments: every kernel works with L, its transpose, or both.
#pragma once
#include "dense_view.h"
#include "numeric/ordered_sum.h"
#include "numeric/sparse_rows.h"

namespace qor::spblas {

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

// Any order of additions will do. Most segments are short, and a call would cost them more than it gains.
constexpr int64_t short_segment = 8;
template<class T> __attribute__((noinline)) T long_sum(int64_t n, const T* v, const T* x) {
  constexpr int width = lanes_per_register<T>;
  return ordered_sum<sum_order{width, 4, 4 * width, join::pairs, join::halves, leftover::first_register}, T>(
      n, products<T>{v, x});
}
template<class T> inline T sum_of_products(int64_t n, const T* v, const T* x) {
  if (n >= short_segment) return long_sum(n, v, x);
  T sum{};
  for (int64_t k = 0; k < n; ++k) {
    sum = sum + v[k] * x[k];
    if constexpr (!is_complex<T>) keep_in_register(sum);  // no loop over registers for so few
  }
  return sum;
}
template<class T> inline void add_multiple(int64_t n, const T& scale, const T* v, T* y) {
  constexpr int lanes = lanes_per_register<T>;
  const factor<T> s(scale);
  int64_t k = 0;
  for (; k <= n - lanes; k += lanes) store(y + k, load<register_of<T>>(y + k) + s * load<register_of<T>>(v + k));
  for (; k < n; ++k) y[k] = y[k] + scale * v[k];
}

// C := C + (by_rows L + by_columns L^T) B. Each may be left out, or leave out the diagonal.
template<class T> struct skyline_part {
  T scale;
  bool used = true, diagonal = false;
  bool empty_rows = true;                     // these too add scale * 0, which makes 0 of -0
};
template<class T, class Int>
void skyline_product(const skyline_part<T>& by_rows, const skyline_part<T>& by_columns, int64_t m, int64_t n,
    const skyline_matrix<T, Int>& a, const T* b, int64_t ldb, T* c, int64_t ldc) {
  // Columns that lie so many bytes apart share few places in the cache, which hold four of each operand.
  const auto crowded = [](int64_t ld) { return ld * int64_t(sizeof(T)) % 1024 == 0; };
  if (n > 4 && (crowded(ldb) || crowded(ldc))) {
    for (int64_t j = 0; j < n; j += 4)
      skyline_product(by_rows, by_columns, m, std::min<int64_t>(4, n - j), a, b + j * ldb, ldb, c + j * ldc, ldc);
    return;
  }
  const auto product = [=]<bool Rows, bool Columns>(auto n) {
    for (int64_t i = 0; i < m; ++i) {
      const auto row = a[i];
      const int64_t entries = row.size - !by_rows.diagonal;
      const T* x = b;
      T* y = c;
      for (int64_t j = 0; j < n; ++j, x += ldb, y += ldc) {
        if (Rows && (entries > 0 || by_rows.empty_rows))
          y[i] = y[i] + by_rows.scale * sum_of_products(entries, row.values, x + row.first);
        if (Columns) add_multiple(row.size - !by_columns.diagonal, by_columns.scale * x[i], row.values, y + row.first);
      }
    }
  };
  const auto products = [&](auto n) {
    if (!by_columns.used) product.template operator()<true, false>(n);
    else if (!by_rows.used) product.template operator()<false, true>(n);
    else product.template operator()<true, true>(n);
  };
  n == 1 ? products(std::integral_constant<int64_t, 1>{}) : products(n);
}

template<class T, class Int> void skyline_solve(bool transposed, bool unit, int64_t m, skyline_matrix<T, Int> a, T* x) {
  const auto solved = [&](const T& value, const auto& row) { return unit ? value : divided(value, row.diagonal()); };
  if (transposed)
    for (int64_t i = m - 1; i >= 0; --i) {
      const auto row = a[i];
      x[i] = solved(x[i], row);
      add_multiple(row.size - 1, -x[i], row.values, x + row.first);
    }
  else {
    T newest{};  // comes last and needn't come back from memory: nothing else waits for it
    for (int64_t i = 0; i < m; ++i) {
      const auto row = a[i];
      const int64_t solved_before = row.size - 1;
      T rest = x[i];
      if (solved_before > 0)
        rest = rest - sum_of_products(solved_before - 1, row.values, x + row.first) -
               row.values[solved_before - 1] * newest;
      x[i] = newest = solved(rest, row);
    }
  }
}

}  // namespace qor::spblas
