// One row of alpha A + B. An entry is a square block of values: one of them in plain compressed rows.
#pragma once
#include "numeric/complex.h"

namespace qor::sparse {

template<class T, class Int> struct row_of_blocks {
  Int base, layout;                                // layout 0: blocks by rows
  const Int *begin, *end, *columns;                // the ends give the number of entries; arrays stand at the first
  const T* values;
  int64_t size() const { return int64_t(*end) - *begin; }
  int64_t column(int64_t k) const { return int64_t(columns[k]) - base; }
};

// use(p, q) for each element of a block: its place in the result and in a block whose elements may be turned around.
template<class Size, class Use> void each_element(Size size, bool turned, const Use& use) {
  if (size == 1) use(0, 0);
  else if (!turned)
    for (int64_t p = 0; p < size * size; ++p) use(p, p);
  else
    for (int64_t i = 0; i < size; ++i)
      for (int64_t j = 0; j < size; ++j) use(i * size + j, j * size + i);
}

// Both rows sorted: so is the result. Size: a number, or a constant for single values.
template<class Size, class T, class Int>
void merge_rows(Size size, const row_of_blocks<T, Int>& a, const row_of_blocks<T, Int>& b, int64_t c_base, Int c_layout,
    Int* c_columns, T* c_values, T alpha) {
  const int64_t elements = size * size, m = a.size(), n = b.size();
  const bool turns_a = a.layout != c_layout, turns_b = b.layout != c_layout, differ = a.layout != b.layout,
             by_b = differ && b.layout == 0;
  int64_t i = 0, j = 0;
  const auto put = [&](int64_t column, bool turned, const auto& make) {
    *c_columns++ = Int(column + c_base);
    each_element(size, turned, make);
    c_values += elements;
  };
  const auto put_a = [&] {
    const T* const x = a.values + i * elements;
    put(a.column(i++), turns_a, [&](int64_t p, int64_t q) { c_values[p] = alpha * x[q]; });
  };
  const auto put_b = [&] {
    const T* const y = b.values + j * elements;
    put(b.column(j++), turns_b, [&](int64_t p, int64_t q) { c_values[p] = y[q]; });
  };
  while (i < m && j < n) {
    const int64_t u = a.column(i), v = b.column(j);
    if (u < v) put_a();
    else if (v < u) put_b();
    else {  // by rows where the operands' layouts differ
      const T *const x = a.values + i++ * elements, *const y = b.values + j++ * elements;
      if (by_b) put(u, true, [&](int64_t p, int64_t q) { c_values[p] = alpha * x[q] + y[p]; });
      else put(u, differ, [&](int64_t p, int64_t q) { c_values[p] = alpha * x[p] + y[q]; });
    }
  }
  while (i < m) put_a();
  while (j < n) put_b();
}

template<class T, class Int>
void add_sorted(int64_t size, const row_of_blocks<T, Int>& a, const row_of_blocks<T, Int>& b, Int c_base, Int c_layout,
    Int* c_columns, T* c_values, T alpha) {
  if (size == 1) merge_rows(std::integral_constant<int64_t, 1>(), a, b, c_base, c_layout, c_columns, c_values, alpha);
  else merge_rows(size, a, b, c_base, c_layout, c_columns, c_values, alpha);
}

// In any order: first A's entries, then those of B whose column A doesn't have. The marker is 0 before and after.
template<class T, class Int>
void add_unsorted(int64_t size, const row_of_blocks<T, Int>& a, const row_of_blocks<T, Int>& b, Int c_base,
    Int c_layout, Int* c_columns, T* c_values, T alpha, Int* marker) {
  const int64_t elements = size * size, own = std::max<int64_t>(a.size(), 0);
  for (int64_t i = 0; i < own; ++i) {
    const T* const x = a.values + i * elements;
    T* const z = c_values + i * elements;
    each_element(size, a.layout != c_layout, [&](int64_t p, int64_t q) { z[p] = alpha * x[q]; });
    c_columns[i] = Int(a.column(i) + c_base);
    marker[a.column(i)] = Int(i + 1);
  }
  int64_t next = own;
  for (int64_t j = 0; j < b.size(); ++j) {
    const int64_t place = marker[b.column(j)];
    const T* const y = b.values + j * elements;
    T* const z = c_values + (place ? place - 1 : next) * elements;
    if (place) each_element(size, b.layout != c_layout, [&](int64_t p, int64_t q) { z[p] = z[p] + y[q]; });
    else {
      each_element(size, b.layout != c_layout, [&](int64_t p, int64_t q) { z[p] = y[q]; });
      c_columns[next++] = Int(b.column(j) + c_base);
    }
  }
  for (int64_t i = 0; i < own; ++i) marker[a.column(i)] = 0;
}

}  // namespace qor::sparse
