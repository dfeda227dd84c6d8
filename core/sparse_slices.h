// Builds slices: `height` rows side by side, column after column, each row filled up with zeros to the longest. Kernels
// of sparse handles read them (include/qor_sparse_slices.h).
#pragma once
#include <algorithm>
#include <limits>

#include "numeric/complex.h"
#include "numeric/work_array.h"
#include "sparse_matrix.h"

namespace qor::core {

template<class T, class Int> struct own_slices {
  scratch_array<Int> starts;  // of each slice, in columns
  scratch_array<Int> columns;
  scratch_array<T> values;

  // entries(r, use) calls use(column, value) for those of row r; it is asked twice. A zero stands for a column that its
  // row names anyway, or at least its slice. Backward solves want the highest slice first.
  template<class Entries> int32_t form(int64_t rows, int64_t height, bool highest_first, const Entries& entries) {
    const int64_t slices = (rows + height - 1) / height;
    if (!(starts = take_scratch<Int>(slices + 1))) return sparse_no_memory;
    const auto first_row = [&](int64_t s) { return (highest_first ? slices - 1 - s : s) * height; };
    int64_t total = 0;
    for (int64_t s = 0; s < slices; ++s) {
      starts[s] = Int(total);
      int64_t longest = 0;
      for (int64_t r = first_row(s); r < std::min(rows, first_row(s) + height); ++r) {
        int64_t size = 0;
        entries(r, [&](int64_t, const T&) { ++size; });
        longest = std::max(longest, size);
      }
      total += longest;
      if (total > std::numeric_limits<Int>::max() / height) return sparse_invalid;
    }
    starts[slices] = Int(total);
    columns = take_scratch<Int>(total * height), values = take_scratch<T>(total * height);
    if (!columns || !values) return sparse_no_memory;
    std::fill_n(values.get(), total * height, T{});
    for (int64_t s = 0; s < slices; ++s) {
      const int64_t begin = starts[s] * height, end = starts[s + 1] * height;
      Int any = -1;
      std::fill(columns.get() + begin, columns.get() + end, any);
      for (int64_t r = first_row(s); r < std::min(rows, first_row(s) + height); ++r) {
        int64_t place = begin + r - first_row(s);
        entries(r, [&](int64_t column, const T& value) {
          columns[place] = any = Int(column), values[place] = value;
          place += height;
        });
        if (place > begin + r - first_row(s))
          for (; place < end; place += height) columns[place] = columns[place - height];
      }
      std::replace(columns.get() + begin, columns.get() + end, Int(-1), any);
    }
    return sparse_ok;
  }
  void move_to(sparse_slices<Int>& record) { record = {starts.release(), columns.release(), values.release()}; }
};

// A triangle for scheduled solves. Entries that meet rows of other slices stand in slices, those that meet rows of the
// same one in lists of their own; the diagonal stands apart, inverted.
template<class T, class Int> struct own_solve {
  own_slices<T, Int> outer;
  scratch_array<Int> inner_starts, inner_columns;
  scratch_array<T> inner_values;

  template<class Entries> int32_t form(int64_t rows, int64_t height, bool lower, const Entries& entries) {
    const auto strict = [&](int64_t r, bool same_slice, const auto& use) {
      entries(r, [&](int64_t c, const T& v) {
        if ((lower ? c < r : c > r) && (c / height == r / height) == same_slice) use(c, v);
      });
    };
    if (const int32_t status =
            outer.form(rows, height, !lower, [&](int64_t r, const auto& use) { strict(r, false, use); }))
      return status;
    if (!(inner_starts = take_scratch<Int>(rows + 1))) return sparse_no_memory;
    inner_starts[0] = 0;
    for (int64_t r = 0; r < rows; ++r) {
      inner_starts[r + 1] = inner_starts[r];
      strict(r, true, [&](int64_t, const T&) { ++inner_starts[r + 1]; });
    }
    inner_columns = take_scratch<Int>(inner_starts[rows]), inner_values = take_scratch<T>(inner_starts[rows]);
    if (!inner_columns || !inner_values) return sparse_no_memory;
    int64_t place = 0;
    for (int64_t r = 0; r < rows; ++r)
      strict(r, true, [&](int64_t c, const T& v) { inner_columns[place] = Int(c), inner_values[place++] = v; });
    return sparse_ok;
  }
};

}  // namespace qor::core
