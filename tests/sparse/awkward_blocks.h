// A matrix of blocks as no program would store it: empty block rows, columns in any order, some of them twice, diagonal
// blocks that are missing.
#pragma once
#include "support/values.h"

namespace qor::test {

template<class T, class Int> struct awkward_blocks {
  struct block {
    int64_t column;  // from 0
    std::vector<T> at;  // by rows
  };
  int64_t rows, cols, size, base;
  std::vector<std::vector<block>> row;
  std::vector<T> values;
  std::vector<Int> columns, row_ptr;  // they count from base

  awkward_blocks(inputs& in, int64_t rows, int64_t cols, int64_t size, int64_t base)
      : rows(rows), cols(cols), size(size), base(base), row(rows) {
    for (int64_t i = 0; i < rows; ++i)
      if (i % 4 != 2) {
        for (int64_t n = in.integer(1, cols); n > 0; --n) add(in, i, in.integer(0, cols - 1));
        if (i % 4 == 1 && i < cols) add(in, i, i);
      }
  }
  void add(inputs& in, int64_t i, int64_t column) { row[i].push_back({column, in.vector<T>(size * size)}); }

  // Writes the arrays, with NaN for every element (block row, block column, r, c) that isn't to be read.
  template<class Reads> void store(bool by_columns, const Reads& reads) {
    values.clear(), columns.clear(), row_ptr.assign(1, Int(base));
    for (int64_t i = 0; i < rows; ++i) {
      for (const block& b : row[i]) {
        columns.push_back(Int(b.column + base));
        for (int64_t k = 0; k < size * size; ++k) {
          const int64_t r = by_columns ? k % size : k / size, c = by_columns ? k / size : k % size;
          values.push_back(reads(i, b.column, r, c) ? b.at[r * size + c] : not_a_number<T>());
        }
      }
      row_ptr.push_back(Int(columns.size() + base));
    }
  }
  void store(bool by_columns) {
    store(by_columns, [](int64_t, int64_t, int64_t, int64_t) { return true; });
  }
};

}  // namespace qor::test
