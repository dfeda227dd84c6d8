// Matrices for kernels that are known by their names.
#pragma once
#include "spblas/kernel_name.h"
#include "support/values.h"

namespace qor::test {

using spblas::kernel, spblas::kind, spblas::parse, spblas::half;

// A matrix with empty rows, repeated and unsorted entries in both triangles, positions that start at 7.
template<class T, class Int> struct sample {
  int64_t rows, columns;
  std::vector<T> values;
  std::vector<Int> column, begin, end;
  std::vector<int64_t> row_of;

  sample(inputs& in, int64_t rows, int64_t columns, int base, bool distinct) : rows(rows), columns(columns) {
    for (int64_t r = 0; r < rows; ++r) {
      begin.push_back(values.size() + 7);
      std::vector<int64_t> used;
      const int64_t size = r % 5 == 3 ? 0 : r % 7 == 1 ? columns : in.integer(1, columns / 2);
      for (int64_t i = 0; i < size; ++i) {
        const int64_t c = in.integer(0, columns - 1);
        if (distinct && std::find(used.begin(), used.end(), c) != used.end()) continue;
        used.push_back(c), values.push_back(in.next<T>()), column.push_back(c + base), row_of.push_back(r);
      }
      end.push_back(values.size() + 7 - (size == 0 ? r % 2 : 0));  // an end before its start is an empty row too
    }
  }

  // Of a solvable system: every row in ascending order, with a diagonal that outweighs it; one place in a few is
  // filled.
  sample(inputs& in, int64_t order, int base, int64_t few = 3) : rows(order), columns(order) {
    for (int64_t r = 0; r < order; ++r) {
      begin.push_back(values.size() + 7);
      for (int64_t c = 0; c < order; ++c)
        if (c == r || in.integer(1, few) == 1) {
          const T v = in.next<T>();
          values.push_back(c == r ? T{2} + v * real_of<T>(.5) : v * real_of<T>(.1)), column.push_back(c + base),
              row_of.push_back(r);
        }
      end.push_back(values.size() + 7);
    }
  }

  // The dense matrix that a kernel means, in the wider precision: op applied, triangles mirrored.
  std::vector<wider<T>> meant(const kernel& k) const {
    std::vector<wider<T>> d(rows * columns);  // the kind's matrix, row-major
    const auto conj_wide = [](wider<T> v) { return conj(v); };
    const bool lower = (k.triangle == half::lower) !=
                       (k.kind == kind::skew && k.transposed);  // a skew kind names the triangle of op(A)
    for (std::size_t i = 0; i < values.size(); ++i) {
      const int64_t r = row_of[i], c = column[i] - k.base, side = lower ? r - c : c - r;
      const wider<T> v = widen(values[i]);
      if (k.kind == kind::diagonal
              ? r != c || k.unit
              : k.kind != kind::general && (side < 0 || (side == 0 && (k.unit || k.kind == kind::skew))))
        continue;
      d[r * columns + c] += v;
      if (side > 0 && k.kind == kind::symmetric) d[c * columns + r] += v;
      if (side > 0 && k.kind == kind::hermitian) d[c * columns + r] += conj_wide(v);
      if (side > 0 && k.kind == kind::skew) d[c * columns + r] += -v;
    }
    if (k.unit)
      for (int64_t r = 0; r < rows; ++r) d[r * columns + r] += wider<T>{1};
    // Where a triangle is mirrored, c of a symmetric or skew matrix and t of a Hermitian one conjugate it.
    std::vector<wider<T>> op(rows * columns);
    for (int64_t r = 0; r < rows; ++r)
      for (int64_t c = 0; c < columns; ++c) {
        wider<T> v = d[r * columns + c];
        if (k.conjugated) v = conj_wide(v);
        op[k.transposed ? c * rows + r : r * columns + c] = v;
      }
    return op;
  }
};

// got = beta old + alpha (row of op) x, where x has an element every `step`.
template<class T>
::testing::AssertionResult close(T got, const std::vector<wider<T>>& op, int64_t row, int64_t columns, T alpha,
    const T* x, int64_t step, T beta, T old) {
  wider<T> sum{};
  for (int64_t c = 0; c < columns; ++c) sum += op[row * columns + c] * widen(x[c * step]);
  return near(got, widen(alpha) * sum + (is_zero(beta) ? wider<T>{} : widen(beta) * widen(old)), 400 * epsilon<T>);
}

// check(name, kernel, ...) in both widths of integers.
#define BOTH_WIDTHS(check, T, name, ...)                                      \
  check<T, int64_t>(#name, qor_spblas_ry4_##name __VA_OPT__(, ) __VA_ARGS__); \
  check<T, int32_t>(#name, qor_spblas_lp64_ry4_##name __VA_OPT__(, ) __VA_ARGS__);
// The same, where call(T, Int, kernel) makes one signature of them all.
#define IN_BOTH_WIDTHS(check, T, name, call)                                \
  {                                                                         \
    check<T, int64_t>(#name, call(T, int64_t, qor_spblas_ry4_##name));      \
    check<T, int32_t>(#name, call(T, int32_t, qor_spblas_lp64_ry4_##name)); \
  }

}  // namespace qor::test
