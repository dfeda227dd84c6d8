// Matrices of square blocks in compressed rows, as kernels behind handles get them.
#pragma once
#include <type_traits>

#include "numeric/complex.h"

namespace qor::sparse {

template<class T, class Int> struct block_rows {
  const T* values;
  const Int *columns, *begin, *end;  // block rows from 0; positions and columns count from `base`
  int64_t size, base;                // size: of a block's side
  bool by_columns;                   // inside a block

  struct range {
    int64_t first, last;
  };
  range row(int64_t r) const { return {int64_t(begin[r]) - base, int64_t(end[r]) - base}; }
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

}  // namespace qor::sparse
