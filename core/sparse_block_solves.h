// What solves and smoothers of block matrices need beside the matrix: positions, factors and inverses of the diagonal
// blocks, and lists of the others. The kernels that read them are in include/qor_sparse_bsr_solves.h.
#pragma once
#include "qor_core_lapack.h"
#include "sparse_rows.h"

namespace qor::core {

#define FACTOR(p, T)                                                                                      \
  inline void factor_block(int64_t n, T* a, int64_t* pivots) {                                            \
    int64_t info;                                                                                         \
    qor_lapack_##p##getrf(&n, &n, a, &n, pivots, &info);                                                  \
  }                                                                                                       \
  inline void solve_with_block(int64_t n, const T* factors, const int64_t* pivots, T* b, int64_t count) { \
    int64_t info;                                                                                         \
    qor_lapack_##p##getrs("N", &n, &count, factors, &n, pivots, b, &n, &info);                            \
  }
QOR_FOR_ALL(FACTOR)
#undef FACTOR

// Rows of square blocks; rows and columns from 0.
template<class T, class Int> struct block_reader {
  stored_rows<T, Int> lines;
  int64_t rows, size;
  bool by_columns;

  block_reader(const stored_rows<T, Int>& lines, int64_t rows, int64_t size, bool by_columns)
      : lines(lines), rows(rows), size(size), by_columns(by_columns) {
    this->lines.elements = size * size;
  }
  explicit block_reader(const sparse_csr_data<Int>& a)
      : block_reader(rows_of<T>(a), a.rows, a.block_size, a.block_layout != 0) {}

  template<class Use> void each(int64_t r, const Use& use) const {  // use(column, block, position)
    for (int64_t p = lines.begin(r); p < lines.end(r); ++p) use(lines.column(p), lines.values + p * size * size, p);
  }
  // Element by element, by rows or as columns.
  void copy(const T* block, bool as_columns, T* to) const {
    for (int64_t i = 0; i < size; ++i)
      for (int64_t k = 0; k < size; ++k)
        to[as_columns ? i + k * size : i * size + k] = block[by_columns ? i + k * size : i * size + k];
  }
};

// For triangular solves. Rows must have one diagonal block, with all blocks left of it before and all others behind it;
// else nothing is made.
template<class T, class Int> struct own_block_diagonal {
  scratch_array<Int> positions;
  scratch_array<T> reciprocals, factors;  // the latter of the blocks themselves, whatever their layout
  scratch_array<int64_t> pivots;

  int32_t form(const block_reader<T, Int>& a) {
    const int64_t n = a.size, area = n * n;
    auto found = take_scratch<Int>(a.rows);
    if (!found) return sparse_no_memory;
    for (int64_t r = 0; r < a.rows; ++r) {
      int64_t diagonal = -1;
      bool parted = true;
      a.each(r, [&](int64_t column, const T*, int64_t p) {
        parted &= diagonal < 0 ? column <= r : column > r;
        if (column == r) diagonal = p;
      });
      if (diagonal < 0 || !parted) return sparse_ok;
      found[r] = Int(diagonal);
    }
    reciprocals = take_scratch<T>(a.rows * n), factors = take_scratch<T>(a.rows * area);
    pivots = take_scratch<int64_t>(a.rows * n);
    if (!reciprocals || !factors || !pivots) return sparse_no_memory;
    for (int64_t r = 0; r < a.rows; ++r) {
      T* const block = factors.get() + r * area;
      a.copy(a.lines.values + found[r] * area, true, block);
      for (int64_t i = 0; i < n; ++i) reciprocals[r * n + i] = quotient(T{1}, block[i * (n + 1)]);
      factor_block(n, block, pivots.get() + r * n);
    }
    positions = std::move(found);
    return sparse_ok;
  }
};

// For smoothers: inverses of the diagonal blocks and the lists of fused sweeps, blocks by rows whatever the matrix has.
// Lists begin with the counts of all rows, then the columns from 0; those of the upper part come from the last row up.
// Without a diagonal block in each row nothing is made.
template<class T, class Int> struct own_block_smoother {
  scratch_array<T> inverse, values[2];  // lower, upper
  scratch_array<Int> lists[2];

  int32_t form(const block_reader<T, Int>& a) {
    const int64_t n = a.size, area = n * n;
    int64_t sizes[2] = {};
    for (int64_t r = 0; r < a.rows; ++r) {
      int64_t diagonals = 0;
      a.each(r, [&](int64_t column, const T*, int64_t) { column == r ? ++diagonals : ++sizes[column > r]; });
      if (diagonals != 1) return sparse_ok;
    }
    auto blocks = take_scratch<T>(a.rows * area), factors = take_scratch<T>(area);
    auto pivots = take_scratch<int64_t>(n);
    if (!blocks || !factors || !pivots) return sparse_no_memory;
    for (const bool upper : {false, true}) {
      auto& list = lists[upper] = take_scratch<Int>(a.rows + sizes[upper]);
      if (!list || !(values[upper] = take_scratch<T>(sizes[upper] * area))) return sparse_no_memory;
      Int* columns = list.get() + a.rows;
      T* to = values[upper].get();
      for (int64_t i = 0; i < a.rows; ++i) {
        const int64_t r = upper ? a.rows - 1 - i : i;
        list[r] = 0;
        a.each(r, [&](int64_t column, const T* block, int64_t) {
          if (upper ? column <= r : column >= r) return;
          ++list[r], *columns++ = Int(column);
          a.copy(block, false, to), to += area;
        });
      }
    }
    for (int64_t r = 0; r < a.rows; ++r) {
      a.each(r, [&](int64_t column, const T* block, int64_t) {
        if (column == r) a.copy(block, false, factors.get());  // its transpose, read by columns
      });
      T* const to = blocks.get() + r * area;
      for (int64_t k = 0; k < area; ++k) to[k] = k % (n + 1) == 0 ? T{1} : T{};
      factor_block(n, factors.get(), pivots.get());
      solve_with_block(n, factors.get(), pivots.get(), to, n);
    }
    inverse = std::move(blocks);
    return sparse_ok;
  }
};

}  // namespace qor::core
