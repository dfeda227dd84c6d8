// Sparse rows that the core makes, for itself or for a caller.
#pragma once
#include <algorithm>
#include <limits>
#include <utility>

#include "numeric/sparse_rows.h"
#include "numeric/work_array.h"
#include "sparse_matrix.h"

namespace qor::core {

// A record's rows, columns or rows of blocks, as they are stored.
template<class T, class Int> stored_rows<T, Int> rows_of(const sparse_csr_data<Int>& a) {
  return {a.index_base, static_cast<const T*>(a.values), a.col_index, a.row_begin, a.row_end,
      int64_t(a.block_size) * a.block_size};
}

// Whether n rows have entries, but no values: where only a structure was given.
template<class T, class Int> bool lacks_values(const stored_rows<T, Int>& a, int64_t n) {
  return !a.values && !std::equal(a.begins, a.begins + n, a.ends);
}

template<class T, class Int> struct own_rows {
  scratch_array<Int> starts, columns;
  scratch_array<T> values;
  int64_t base = 0, elements = 1;

  // Sorts entries into rows, in the order in which they come: each(use) calls use(row, column, make) for all of them,
  // twice; make(T*) writes what the entry holds.
  template<class Each>
  int32_t form(int64_t rows, int64_t index_base, int64_t entry_size, bool with_values, const Each& each) {
    base = index_base, elements = entry_size;
    if (!(starts = take_scratch<Int>(rows + 1))) return sparse_no_memory;
    std::fill_n(starts.get(), rows + 1, 0);
    int64_t total = 0;
    each([&total, count = starts.get()](int64_t row, int64_t, const auto&) { ++count[row], ++total; });
    if (total > std::numeric_limits<Int>::max() - base) return sparse_invalid;
    columns = take_scratch<Int>(total);
    int64_t size;
    if (__builtin_mul_overflow(total, elements, &size)) return sparse_no_memory;
    if (with_values) values = take_scratch<T>(size);
    if (!columns || (with_values && !values)) return sparse_no_memory;
    for (int64_t r = 0, next = 0; r <= rows; ++r) next += std::exchange(starts[r], Int(next));
    each([=, next = starts.get(), columns = columns.get(), values = values.get()](
             int64_t row, int64_t column, const auto& make) {
      const int64_t place = next[row]++;
      columns[place] = Int(column + index_base);
      if (values) make(values + place * entry_size);
    });
    for (int64_t r = rows; r > 0; --r) starts[r] = Int(starts[r - 1] + base);
    starts[0] = Int(base);
    return sparse_ok;
  }
  stored_rows<T, Int> read() const {
    return {base, values.get(), columns.get(), starts.get(), starts.get() + 1, elements};
  }

  // From now on they belong to a record.
  void move_to(sparse_csr_data<Int>& record, int64_t rows) {
    record.nnz = Int(starts[rows] - base);
    record.row_begin = starts.release(), record.row_end = record.row_begin + 1;
    record.col_index = columns.release(), record.values = values.release();
    record.owns_arrays = record.three_array = 1;
  }
};

}  // namespace qor::core
