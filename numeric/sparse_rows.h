// Sparse rows as kernels see them, and the elements of vectors that their columns name.
#pragma once
#include <algorithm>
#include <array>

#include "caches.h"
#include "registers.h"

namespace qor {

// Rows, columns or rows of blocks as they are stored; positions and column numbers count from `base`.
template<class T, class Int> struct stored_rows {
  int64_t base;
  const T* values;                            // may be missing
  const Int *columns, *begins, *ends;
  int64_t elements = 1;                       // of an entry

  int64_t begin(int64_t row) const { return begins[row] - base; }  // positions and columns from 0, from here on
  int64_t end(int64_t row) const { return ends[row] - base; }
  int64_t size(int64_t row) const { return int64_t(ends[row]) - begins[row]; }
  int64_t column(int64_t position) const { return columns[position] - base; }
  const T* entry(int64_t position) const { return values ? values + position * elements : nullptr; }

  // use(row, column, entry) for all entries of n rows, in order.
  template<class Use> void each(int64_t n, const Use& use) const {
    for (int64_t r = 0; r < n; ++r)
      for (int64_t p = begin(r); p < end(r); ++p) use(r, column(p), entry(p));
  }
};

// What products with many rows read: columns stay as they are stored.
template<class T, class Int> struct csr_matrix {
  struct row {
    const T* values;
    const Int* columns;
    int64_t size;
  };
  const T* values;
  const Int *columns, *begin, *end;           // positions count from begin[0]

  row operator[](int64_t r) const {           // r from 0
    const int64_t from = int64_t(begin[r]) - begin[0], size = int64_t(end[r]) - begin[r];
    return {values + from, columns + from, std::max<int64_t>(size, 0)};
  }
  // The same for loops over many short rows, with less to do for each: an empty row may have a negative size.
  auto rows() const {
    return [v = values - begin[0], c = columns - begin[0], begin = begin, end = end](
               int64_t r) { return row{v + begin[r], c + begin[r], int64_t(end[r]) - begin[r]}; };
  }
  csr_matrix from(int64_t r) const {
    return {values + (begin[r] - begin[0]), columns + (begin[r] - begin[0]), begin + r, end + r};
  }
  // Whether neighbouring rows often differ in length, so that processors can't predict where they end, and each begins
  // where the one before it ends: then entries behind a row may be read, as long as others follow.
  bool unpredictable(int64_t first, int64_t last) const {
    constexpr int64_t most_remembered = border(1 << 14, 40), samples = 32;
    if (last - first < most_remembered) return false;
    int64_t changes = 0;
    const int64_t step = (last - first) / samples;
    for (int64_t r = first; r + 2 < last; r += step) changes += end[r] - begin[r] != end[r + 1] - begin[r + 1];
    return changes > samples / 4 && (end == begin + 1 || std::equal(begin + first + 1, begin + last, end + first));
  }
};

// Rows of square blocks.
template<class T, class Int> struct block_rows {
  const T* values;
  const Int *columns, *begin, *end;
  int64_t size, base;  // of a block's side; what columns count from
  bool by_columns = false;  // inside a block
  int64_t first = base;  // what positions count from

  struct range {
    int64_t first, last;
  };
  range row(int64_t r) const { return {int64_t(begin[r]) - first, int64_t(end[r]) - first}; }
  const T* block(int64_t p) const { return values + p * size * size; }  // positions and columns from 0, from here on
  int64_t column(int64_t p) const { return int64_t(columns[p]) - base; }

  // use(block, its column) for each block of a row, in storage order.
  template<class Use> void each(int64_t r, const Use& use) const {
    for (auto [p, last] = row(r); p < last; ++p) use(block(p), column(p));
  }
};

// body(size as a constant) for the sizes that are compiled on their own, body(0) for all others.
template<int... Sizes, class Body> inline auto by_size(int64_t size, const Body& body) {
  using none = std::integral_constant<int, 0>;
  if constexpr (sizeof...(Sizes) == 0) return body(none());
  else
    return [&]<int First, int... Others>(std::integer_sequence<int, First, Others...>) {
      return size == First ? body(std::integral_constant<int, First>()) : by_size<Others...>(size, body);
    }(std::integer_sequence<int, Sizes...>());
}

// N column numbers that lie side by side. Products wait for loads before anything else: two narrow numbers take one.
template<int N, class Int> inline std::array<int64_t, N> neighbouring_columns(const Int* at) {
  std::array<int64_t, N> columns;
#pragma GCC unroll 8
  for (int i = 0; i < N; i += 2) {
    if (sizeof(Int) == 4 && i + 1 < N) {
      int64_t two = load<int64_t>(at + i);
      asm("" : "+r"(two));  // the compiler would load one of them once more
      columns[i] = int32_t(two), columns[i + 1] = two >> 32;
    } else {
      columns[i] = at[i];
      if (i + 1 < N) columns[i + 1] = at[i + 1];
    }
  }
  return columns;
}

// The elements of x that L neighbouring column numbers name.
template<int L, class T, class Int> inline lanes<T, L> gathered(const T* x, const Int* at) {
  using V = lanes<T, L>;
  const auto columns = neighbouring_columns<L>(at);
  if constexpr (L == 1) return load<V>(x + columns[0]);
  else if constexpr (sizeof(T) == 8 && L == 2)
    return (V)_mm_loadh_pd(_mm_load_sd((const double*)(x + columns[0])), (const double*)(x + columns[1]));
  else {
    V v;
#pragma GCC unroll 4
    for (int i = 0; i < L; ++i) set_lane<T, L>(v, i, x[columns[i]]);
    return v;
  }
}

}  // namespace qor
