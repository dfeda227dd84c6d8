// Slices: rows side by side. Loops run across them, so that registers hold neighbouring rows and each row adds its
// entries one after the other. Tall slices go 32 rows at a time.
#pragma once
#include <algorithm>

#include "numeric/block_lines.h"
#include "numeric/caches.h"
#include "numeric/ordered_sum.h"
#include "numeric/sparse_rows.h"

namespace qor::sparse {

inline constexpr int64_t rows_at_once = border(32, 8);

template<class T, class Int> inline register_of<T> gathered_up_to(const T* x, const Int* at, int count) {
  constexpr int L = lanes_per_register<T>;
  if (count == L) return gathered<L>(x, at);
  if constexpr (L == 4)
    if (count > 1) return f32x4{x[at[0]], x[at[1]], count > 2 ? x[at[2]] : 0};
  return load_one(x + at[0]);
}

struct slice_run {                            // what one call gets
  int64_t height, count, tail;                // the last slice has `tail` rows, if that is above 0

  int64_t full() const { return std::max<int64_t>(tail > 0 ? count - 1 : count, 0); }
};

// The entries of some slices: slice s has starts[s+1] - starts[s] columns.
template<class T, class Int> struct slice_set {
  const Int* starts;
  const Int* columns;
  const T* values;

  int64_t width(int64_t s) const { return std::max<int64_t>(int64_t(starts[s + 1]) - starts[s], 0); }
  void skip(int64_t entries) { columns += entries, values += entries; }
};

// body<N>(r) for the rows r .. r+N-1 of a slice: eight, as the core builds them, then what is left.
template<class Body> inline QOR_INLINE void each_strip(int64_t rows, const Body& body) {
  int64_t r = 0;
  for (; r + 8 <= rows; r += 8) body.template operator()<8>(r);
  [&]<int... Less>(std::integer_sequence<int, Less...>) QOR_INLINE {
    (void)((rows - r == Less + 1 && (body.template operator()<Less + 1>(r), true)) || ...);
  }(std::make_integer_sequence<int, 7>());
}

// Sums of N rows before the first product. (`{}` would clear memory, and read it.)
template<int N, class T> inline typename short_line<T, N>::type no_sums() {
  return short_line<T, N>::type::each([](int) { return register_of<T>{}; });
}
// sums += the products of N neighbouring rows with x; or -=.
template<int N, bool Taken = false, class T, class Int>
inline void add_strip(typename short_line<T, N>::type& sums, const T* values, const Int* columns, int64_t height,
    int64_t width, const T* x) {
  constexpr int L = lanes_per_register<T>;
  for (; width > 0; --width, values += height, columns += height)
#pragma GCC unroll 8
    for (int i = 0; i < sums.registers; ++i) {
      const int count = std::min(N - i * L, L);
      const auto product = multiply<T>(load_up_to(values + i * L, count), gathered_up_to(x, columns + i * L, count));
      sums.part[i] = Taken ? sums.part[i] - product : sums.part[i] + product;
    }
}
// The same for any number of rows: total := start + their products, or start - them.
template<bool Taken, class T, class Int>
void sum_slice(const T* values, const Int* columns, int64_t height, int64_t width, int64_t rows, const T* x,
    const std::type_identity_t<T>* start, T* total) {
  each_strip(rows, [&]<int N>(int64_t r) {
    using strip = short_line<T, N>;
    auto sums = no_sums<N, T>();
    if (start) sums = strip::template load_from<false>(start + r, 1);
    add_strip<N, Taken>(sums, values + r, columns + r, height, width, x);
    strip::store_to(total + r, sums);
  });
}

}  // namespace qor::sparse
