// A matrix in compressed rows as no program would store it: rows of many lengths, some of them empty, with columns in
// any order and some of them twice; on demand gaps between rows, where NaN waits for those who read them.
#pragma once
#include "support/values.h"

namespace qor::test {

template<class T, class Int> struct awkward_matrix {
  struct entry {
    int64_t column;                                  // from 0
    T value;
  };
  int64_t rows, cols, base;
  std::vector<T> values;
  std::vector<Int> columns, begin, end;              // they count from base
  std::vector<std::vector<entry>> row;

  // `lead` moves the first value against the 16 bytes on which the storage begins.
  awkward_matrix(inputs& in, int64_t rows, int64_t cols, int64_t base, bool gaps = true, int lead = 0)
      : rows(rows), cols(cols), base(base), row(rows) {
    for (int64_t r = 0; r < rows; ++r)
      if (cols > 0 && r % 5 != 3)
        for (int64_t n = r % 7 == 1 ? cols + 9 : in.integer(1, cols / 2 + 1); n > 0; --n)
          row[r].push_back({in.integer(0, cols - 1), in.next<T>()});
    store(gaps, lead);
  }
  // Writes the arrays anew, after a test has changed the rows.
  void store(bool gaps = true, int lead = 0) {
    values.assign(lead, not_a_number<T>()), columns.assign(lead, Int(base));
    begin.clear(), end.clear();
    for (int64_t r = 0; r < rows; ++r) {
      begin.push_back(Int(columns.size() - lead + base));
      for (const entry& e : row[r]) values.push_back(e.value), columns.push_back(Int(e.column + base));
      end.push_back(Int(columns.size() - lead + base));
      for (int64_t gap = gaps ? r % 3 : 0; gap > 0; --gap)
        values.push_back(not_a_number<T>()), columns.push_back(Int(base));
    }
    if (!gaps) begin.push_back(Int(columns.size() - lead + base));
    first = lead;
  }
  const T* value_array() const { return values.data() + first; }
  const Int* column_array() const { return columns.data() + first; }

private:
  int first = 0;
};

}  // namespace qor::test
