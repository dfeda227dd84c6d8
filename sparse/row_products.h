// Rows of products of sparse matrices. A marker, one number a column, tells which columns a row has already and where
// they stand: each product costs one look, and nothing is ever cleared as a whole.
//
// Columns stand in the order in which they first appear. Counting kernels leave row numbers in the marker, filling ones
// negative numbers.
#pragma once
#include <algorithm>

#include "numeric/sparse_rows.h"

namespace qor::sparse {

// What an entry stands for: one value here, a block elsewhere. What `left` gives
// is kept while it meets a row of entries.
template<class T> struct entries {
  T left(const T* a, int64_t i) const { return a[i]; }
  void set_product(T* c, int64_t k, const T& a, const T* b, int64_t j) const { c[k] = a * b[j]; }
  void add_product(T* c, int64_t k, const T& a, const T* b, int64_t j) const { c[k] = c[k] + a * b[j]; }
};

enum class filling { all, columns, values };  // what a kernel writes; the other one stands there or follows later

// Whoever writes columns alone gets no values.
template<class T> T* place_in(T* values, int64_t place) { return values ? values + place : nullptr; }

// A row while it grows. Marked are places in the row; `shift` is what stored columns have more than marked ones. Where
// its columns are known, or counted, it gets no more than `most` entries.
template<filling What, class Entry, class T, class Int> struct growing_row {
  Entry entry;
  Int* marker;
  Int* columns;
  T* values;
  int64_t shift, most;
  int64_t size = 0;
  bool strayed = false;  // from the columns that it should have

  auto left(const T* a, int64_t i) const {
    if constexpr (What == filling::columns) return nullptr;
    else return entry.left(a, i);
  }
  // The product of two entries joins the row at this column.
  void add(int64_t column, const auto& a, const T* b, int64_t j) {
    const int64_t place = marker[column];
    if (place < 0) append(column, a, b, j);
    else if constexpr (What != filling::columns) entry.add_product(values, place, a, b, j);
  }
  void append(int64_t column, const auto& a, const T* b, int64_t j) {  // without a look
    if (What != filling::all && size == most) return;
    if constexpr (What != filling::values) columns[size] = Int(column + shift);
    else strayed |= columns[size] != column + shift;
    if constexpr (What != filling::columns) entry.set_product(values, size, a, b, j);
    marker[column] = Int(size++);
  }
  bool is_done() const { return What == filling::columns && size == most; }
  void forget(Int absent) {
    for (int64_t k = 0; k < size; ++k) marker[columns[k] - shift] = absent;
  }
};

// The rows start .. end-1 of A B. Positions and columns are used as they stand, except that C counts from another base:
// c_shift. Columns of the first row of B that a row of A reaches are taken over as they are, repeated ones too.
template<filling What, class T, class Int, class Entry = entries<T>>
void multiply_rows(int64_t start, int64_t end, Int* marker, const stored_rows<T, Int>& a, const stored_rows<T, Int>& b,
    int64_t c_shift, const Int* c_begins, T* c_values, Int* c_columns, int64_t entry_size = 1, Entry entry = {}) {
  for (int64_t r = start; r < end; ++r) {
    const int64_t first = c_begins[r], last = a.ends[r];
    int64_t p = a.begins[r];
    if (p >= last) continue;
    growing_row<What, Entry, T, Int> row{
        entry, marker, c_columns + first, place_in(c_values, first * entry_size), c_shift, c_begins[r + 1] - first};
    const auto each = [&](const auto& use) {
      const int64_t k = a.columns[p], end = b.ends[k];
      const auto left = row.left(a.values, p);
      for (int64_t q = b.begins[k]; q < end && !row.is_done(); ++q) use(b.columns[q], left, q);
    };
    each([&](int64_t column, const auto& left, int64_t q) { row.append(column, left, b.values, q); });
    for (++p; p < last && !row.is_done(); ++p)
      each([&](int64_t column, const auto& left, int64_t q) { row.add(column, left, b.values, q); });
    row.forget(-1);
    if (row.strayed)
      for (p = a.begins[r]; p < last; ++p) each([&](int64_t column, const auto&, int64_t) { marker[column] = -1; });
  }
}

// The same for single values. Sums without a term from the first row of B that a row of A reaches begin with 0 on
// demand, not with their first term: none of them is -0 then.
template<filling What, class T, class Int>
void multiply_value_rows(bool from_zero, int64_t start, int64_t end, Int* marker, const stored_rows<T, Int>& a,
    const stored_rows<T, Int>& b, int64_t c_shift, const Int* c_begins, T* c_values, Int* c_columns) {
  multiply_rows<What>(start, end, marker, a, b, c_shift, c_begins, c_values, c_columns);
  if (What == filling::columns || !from_zero) return;
  for (int64_t r = start; r < end; ++r)
    if (a.size(r) > 0)
      for (int64_t k = c_begins[r] + b.size(a.columns[a.begins[r]]); k < c_begins[r + 1]; ++k)
        c_values[k] = c_values[k] + T{};
}

// counts[r+1] := the entries of row r. Marks fall from row to row, so that they look absent to kernels that fill.
template<class T, class Int>
void count_rows(
    int64_t start, int64_t end, Int* marker, const stored_rows<T, Int>& a, const stored_rows<T, Int>& b, Int* counts) {
  for (int64_t r = start; r < end; ++r) {
    const Int mark = Int(-r - 2);
    int64_t count = 0, p = a.begins[r];
    const int64_t last = a.ends[r];
    const auto each = [&](const auto& use) {
      const int64_t k = a.columns[p], end = b.ends[k];
      for (int64_t q = b.begins[k]; q < end; ++q) use(marker[b.columns[q]]);
    };
    if (p < last) {
      count = b.size(a.columns[p]);
      each([&](Int& marked) { marked = mark; });
    }
    for (++p; p < last; ++p)
      each([&](Int& marked) {
        if (marked > mark) marked = mark, ++count;
      });
    counts[r + 1] = Int(count);
  }
}

}  // namespace qor::sparse
