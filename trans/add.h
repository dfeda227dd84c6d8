// c := alpha op(a) + beta op(b), for every pair of operations. Both products are always formed, whatever the
// scalars: an infinity or NaN under a zero scalar reaches the sum.
#pragma once
#include <algorithm>
#include <array>

#include "tile.h"

namespace qor {

enum class operation { plain, transposed, conjugated, both };      // both: transposed and conjugated
constexpr bool transposes(operation op) { return op == operation::transposed || op == operation::both; }
constexpr bool conjugates(operation op) { return op == operation::conjugated || op == operation::both; }

// alpha op(x), read as if it stood there: element (i, j) of the sum meets element (i, j) of this.
template<class T, operation Op> struct addend {
  const T* x;
  uint64_t ld;
  element_change<T, conjugates(Op) && is_complex<T>, false> change;

  const T* at(uint64_t i, uint64_t j) const { return transposes(Op) ? x + j * ld + i : x + i * ld + j; }
  QOR_INLINE register_tile<T> tile(uint64_t i, uint64_t j) const {
    const auto t = register_tile<T>::load(at(i, j), ld).changed(change);
    if constexpr (transposes(Op)) return t.transposed();
    else return t;
  }
  QOR_INLINE register_of<T> one(uint64_t i, uint64_t j) const { return change(load_one(at(i, j))); }
};

// c may be the array of an addend that is not transposed.
template<class T, operation OpA, operation OpB>
void add(uint64_t m, uint64_t n, T alpha, const T* a, uint64_t lda, T beta, const T* b, uint64_t ldb, T* c, uint64_t ldc) {
  const addend<T, OpA> first{a, lda, element_change<T, conjugates(OpA) && is_complex<T>, false>(alpha)};
  const addend<T, OpB> second{b, ldb, element_change<T, conjugates(OpB) && is_complex<T>, false>(beta)};
  // Lines that are read across are read one cache line at a time.
  constexpr uint64_t height = 64 / sizeof(T), width = transposes(OpA) || transposes(OpB) ? height : 2048 / sizeof(T);
  for (uint64_t i0 = 0; i0 < m; i0 += height)
    for (uint64_t j0 = 0; j0 < n; j0 += width)
      for_each_tile<T>(std::min(height, m - i0), std::min(width, n - j0),
        [&](uint64_t i, uint64_t j) {
          const auto x = first.tile(i0 + i, j0 + j), y = second.tile(i0 + i, j0 + j);
          for (uint64_t k = 0; k < register_tile<T>::side; ++k) store(c + (i0 + i + k) * ldc + j0 + j, x.line[k] + y.line[k]);
        },
        [&](uint64_t i, uint64_t j) { store_one(c + (i0 + i) * ldc + j0 + j, first.one(i0 + i, j0 + j) + second.one(i0 + i, j0 + j)); });
}

template<class T> using adder = decltype(&add<T, operation::plain, operation::plain>);

// One for each pair of operations. Real data has no conjugates.
template<class T> adder<T> adder_for(operation a, operation b) {
  static constexpr auto all = []<int... Pair>(std::integer_sequence<int, Pair...>) {
    constexpr int kinds = is_complex<T> ? 4 : 2;
    return std::array<adder<T>, sizeof...(Pair)>{&add<T, operation(Pair / 4 % kinds), operation(Pair % kinds)>...};
  }(std::make_integer_sequence<int, 16>{});
  return all[int(a) * 4 + int(b)];
}

}  // namespace qor
