// One row of alpha A + B. An entry is a square block of values: one of them in plain compressed rows.
#pragma once
#include "numeric/complex.h"

namespace qor::executor {

template<class T, class Int> struct row_of_blocks {
  Int base, layout;                                // layout 0: blocks by rows
  const Int *begin, *end, *columns;                // the ends give the number of entries; arrays stand at the first
  const T* values;
  int64_t size() const { return int64_t(*end) - *begin; }
  int64_t column(int64_t k) const { return int64_t(columns[k]) - base; }
};

// use(p, q) for each element of a block: its place in the result and in a block whose elements may be turned around.
template<class Use> void each_element(int64_t size, bool turned, const Use& use) {
  if (!turned)
    for (int64_t p = 0; p < size * size; ++p) use(p, p);
  else
    for (int64_t i = 0; i < size; ++i)
      for (int64_t j = 0; j < size; ++j) use(i * size + j, j * size + i);
}

// Both rows sorted: so is the result. `beyond` lies above all columns.
template<class T, class Int>
void add_sorted(int64_t size, int64_t beyond, const row_of_blocks<T, Int>& a, const row_of_blocks<T, Int>& b,
    Int c_base, Int c_layout, Int* c_columns, T* c_values, T alpha) {
  const int64_t elements = size * size;
  for (int64_t i = 0, j = 0; i < a.size() || j < b.size(); c_values += elements) {
    const int64_t u = i < a.size() ? a.column(i) : beyond, v = j < b.size() ? b.column(j) : beyond;
    const T *const x = a.values + i * elements, *const y = b.values + j * elements;
    if (u == v) {                                  // by rows where the operands' layouts differ
      if (a.layout == b.layout || b.layout != 0)
        each_element(size, a.layout != b.layout, [&](int64_t p, int64_t q) { c_values[p] = alpha * x[p] + y[q]; });
      else each_element(size, true, [&](int64_t p, int64_t q) { c_values[p] = alpha * x[q] + y[p]; });
    } else if (u < v)
      each_element(size, a.layout != c_layout, [&](int64_t p, int64_t q) { c_values[p] = alpha * x[q]; });
    else each_element(size, b.layout != c_layout, [&](int64_t p, int64_t q) { c_values[p] = y[q]; });
    *c_columns++ = Int(std::min(u, v) + c_base);
    i += u <= v, j += v <= u;
  }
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

}  // namespace qor::executor
