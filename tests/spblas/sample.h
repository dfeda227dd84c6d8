// Matrices for kernels that are known by their names.
#pragma once
#include "spblas/kernel_name.h"
#include "support/values.h"

namespace qor::test {

using sparse::kernel;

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

  // Of a solvable system: every row in ascending order, with a diagonal that
  // outweighs it; one place in a few is filled.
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
    const bool lower =
        (k.fill == 'l') != (k.kind == 'a' && k.operation == 't');  // a skew kind names the triangle of op(A)
    for (std::size_t i = 0; i < values.size(); ++i) {
      const int64_t r = row_of[i], c = column[i] - k.base, side = lower ? r - c : c - r;
      const wider<T> v = widen(values[i]);
      if (k.kind == 'd' ? r != c || k.unit()
                        : k.kind != 'g' && (side < 0 || (side == 0 && (k.unit() || k.kind == 'a'))))
        continue;
      d[r * columns + c] += v;
      if (side > 0 && k.kind == 's') d[c * columns + r] += v;
      if (side > 0 && k.kind == 'h') d[c * columns + r] += conj_wide(v);
      if (side > 0 && k.kind == 'a') d[c * columns + r] += -v;
    }
    if (k.unit())
      for (int64_t r = 0; r < rows; ++r) d[r * columns + r] += wider<T>{1};
    // Where a triangle is mirrored, c of a symmetric or skew matrix and t of a Hermitian one conjugate it.
    const bool mirrored = k.mirrors(), transposes = mirrored ? k.kind == 'a' && k.operation == 't' : k.transposes();
    std::vector<wider<T>> op(rows * columns);
    for (int64_t r = 0; r < rows; ++r)
      for (int64_t c = 0; c < columns; ++c) {
        wider<T> v = d[r * columns + c];
        if (k.conjugates() || (k.kind == 'h' && k.operation == 't')) v = conj_wide(v);
        op[transposes ? c * rows + r : r * columns + c] = v;
      }
    return op;
  }
};

template<class Int> kernel named(const char* name) {
  const std::string_view n(name);
  return {n[0], n[4] - '0', n[5], n[6], n[7], n[8], n[9], sizeof(Int) == 8};
}

// Checks a name in both widths; call(T, Int, kernel) makes one signature of them all.
#define IN_BOTH_WIDTHS(check, T, name, call)                                \
  {                                                                         \
    check<T, int64_t>(#name, call(T, int64_t, qor_spblas_ry4_##name));      \
    check<T, int32_t>(#name, call(T, int32_t, qor_spblas_lp64_ry4_##name)); \
  }

}  // namespace qor::test
