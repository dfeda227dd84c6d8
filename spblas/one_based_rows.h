// Sparse matrices as the tools get them: compressed rows whose positions and columns count from 1, sorted and
// transposed.
#pragma once
#include <limits>

#include "numeric/complex.h"
#include "numeric/partition_sort.h"
#include "numeric/work_array.h"

namespace qor::spblas {

// How a sparse result is formed.
constexpr int one_pass = 0, count_only = 1, fill = 2;
constexpr int64_t no_limit = std::numeric_limits<int64_t>::max();

template<class T, class Int> struct one_based_rows {
  struct row {
    const T* values;
    const Int* columns;
    int64_t from, size;
    bool conjugated;
    Int column(int64_t k) const { return columns[from + k]; }
    T value(int64_t k) const { return conjugated ? conj(values[from + k]) : values[from + k]; }
  };
  const T* values;                            // counting reads none
  const Int *columns, *positions;
  bool conjugated = false;

  row operator[](int64_t r) const {           // r from 1
    return {values, columns, int64_t(positions[r - 1]) - 1, int64_t(positions[r]) - positions[r - 1], conjugated};
  }
};

// Sorts entries lo to hi by column.
template<class T, class Int> void sort_entries(Int* columns, T* values, int64_t lo, int64_t hi) {
  partition_sort<partition_rule>(hi - lo + 1, columns + lo, values + lo);
}

// Rows first to last. Positions count from 0 if those of row 1 are seen to.
template<class T, class Int> void sortrow(int64_t first, int64_t last, const Int* ia, Int* ja, T* val) {
  if (last < first) return;
  const int64_t base = first == 1 && ia[0] == 0 ? 0 : 1;
  for (int64_t r = first; r <= last; ++r) sort_entries(ja, val, ia[r - 1] - base, ia[r] - base - 1);
}

// The transpose of `row_count` rows: `column_count` rows, whose entries come in the order of the rows before. Entries
// in further columns stay out. The rows need no order.
template<class T, class Int> struct transposed_rows {
  work_array<Int> positions, columns;
  work_array<T> values;

  transposed_rows(int64_t row_count, int64_t column_count, const one_based_rows<T, Int>& rows, bool with_values)
      : positions(take_cleared_work<Int>(column_count + 2)) {
    if (!positions) return;
    const auto each = [&](const auto& visit) {
      for (int64_t r = 1; r <= row_count; ++r) {
        const auto row = rows[r];
        for (int64_t k = 0; k < row.size; ++k)
          if (const int64_t q = row.column(k); q >= 1 && q <= column_count) visit(q, r, row, k);
      }
    };
    // positions[q] is where row q begins, until its entries have moved it to where row q + 1 does.
    each([&](int64_t q, auto&&...) { ++positions[q + 1]; });
    positions[0] = positions[1] = 1;
    for (int64_t q = 1; q <= column_count; ++q) positions[q + 1] += positions[q];
    const int64_t entries = column_count > 0 ? positions[column_count + 1] - 1 : 0;
    columns = take_work<Int>(entries);
    if (with_values) values = take_work<T>(entries);
    if (!columns || (with_values && !values)) return;
    each([&](int64_t q, int64_t r, const auto& row, int64_t k) {
      const int64_t at = positions[q]++ - 1;
      columns[at] = r;
      if (with_values) values[at] = row.value(k);
    });
  }
  bool complete(bool with_values) const { return positions && columns && (values || !with_values); }
  one_based_rows<T, Int> rows() const { return {values.get(), columns.get(), positions.get()}; }
};

// The flag of complex kernels; real ones do not read it.
template<class T, class Int> bool conjugates(const Int* flag) { return is_complex<T> && *flag != 0; }

}  // namespace qor::spblas
