// c := alpha op(a) + beta op(b), for every pair of operations. Both products are always formed, whatever the
// scalars: an infinity or NaN under a zero scalar reaches the sum.
#pragma once
#include <array>

#include "copy.h"
#include "numeric/caches.h"

namespace qor::trans {

enum class operation { plain, transposed, conjugated, both };      // both: transposed and conjugated
constexpr bool transposes(operation op) { return op == operation::transposed || op == operation::both; }
constexpr bool conjugates(operation op) { return op == operation::conjugated || op == operation::both; }

// The products of one addend, alpha op(x), block by block: height lines of them, and as many elements a line as the
// sum takes at once. A matrix that is read across is transposed into a buffer first, so that each of its cache
// lines is read once.
template<class T, operation Op> class addend {
public:
  static constexpr uint64_t height = per_cache_line<T>, length_across = 512 / sizeof(T);
  addend(T alpha, const T* x, uint64_t ld) : x(x), ld(ld), change(alpha) {}

  // Short lines end before the hardware sees a pattern: the block below is fetched meanwhile.
  void enter(uint64_t i, uint64_t j, uint64_t lines, uint64_t length) {
    if constexpr (transposes(Op)) {
      const T* from = x + j * ld + i;
      T* to = products;
      for (; lines == height && length >= height; length -= height, from += height * ld, to += height) {
        for (uint64_t k = 0; k < height; ++k) _mm_prefetch(from + k * ld + height, _MM_HINT_T1);
        transpose_tile(height, height, change, from, ld, to, length_across);
      }
      transpose_tile(length, lines, change, from, ld, to, length_across);
    } else {
      block = x + i * ld + j;
      if (length <= length_across)
        for (uint64_t k = height; k < 2 * height; ++k)
          for (uint64_t l = 0; l < length; l += height) _mm_prefetch(block + k * ld + l, _MM_HINT_T1);
    }
  }
  inline QOR_INLINE register_of<T> vector(uint64_t i, uint64_t j) const {
    if constexpr (transposes(Op)) return load<register_of<T>>(products + i * length_across + j);
    else return change(load<register_of<T>>(block + i * ld + j));
  }
  inline QOR_INLINE register_of<T> one(uint64_t i, uint64_t j) const {
    if constexpr (transposes(Op)) return load_one(products + i * length_across + j);
    else return change(load_one(block + i * ld + j));
  }

private:
  const T* x;
  uint64_t ld;
  element_change<T, conjugates(Op) && is_complex<T>, false> change;
  const T* block = nullptr;
  alignas(64) T products[transposes(Op) ? height * length_across : 1];
};

// c may be the array of an addend that is not transposed.
template<class T, operation OpA, operation OpB>
void add(
    uint64_t m, uint64_t n, T alpha, const T* a, uint64_t lda, T beta, const T* b, uint64_t ldb, T* c, uint64_t ldc) {
  addend<T, OpA> first(alpha, a, lda);
  addend<T, OpB> second(beta, b, ldb);
  constexpr bool across = transposes(OpA) || transposes(OpB);
  const bool streaming = c != a && c != b && goes_past_the_caches(m * n, c, next_reader::later);
  const uint64_t height = first.height, longest = across ? first.length_across : n;
  const uint64_t to_a_cache_line = streaming && across ? longest - height + elements_to_boundary(c, 64) : longest;
  uint64_t length = std::min(n, to_a_cache_line);
  for (uint64_t j = 0; j < n; j += length, length = std::min(longest, n - j))
    for (uint64_t i = 0; i < m; i += height) {
      const uint64_t lines = std::min(height, m - i);
      first.enter(i, j, lines, length), second.enter(i, j, lines, length);
      for (uint64_t k = 0; k < lines; ++k)
        write_line(
            c + (i + k) * ldc + j, length, streaming,
            [&](uint64_t l) { return first.vector(k, l) + second.vector(k, l); },
            [&](uint64_t l) { return first.one(k, l) + second.one(k, l); });
    }
  if (streaming) _mm_sfence();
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

}  // namespace qor::trans
