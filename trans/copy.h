// Copies of m lines of n elements, each element changed on its way. In place too: lines that move to lower
// addresses are copied forwards, lines that move to higher ones backwards.
#pragma once
#include "numeric/caches.h"
#include "tile.h"

namespace qor::trans {

// Who reads a result next. One that is larger than the caches goes past them when nobody waits for it.
enum class next_reader { at_once, later };

template<class T> uint64_t elements_to_boundary(const T* at, uint64_t bytes) {
  return -reinterpret_cast<uintptr_t>(at) % bytes / sizeof(T);
}

// Streaming stores win from some 4 MB on. They need elements that stand on multiples of their size.
template<class T> bool goes_past_the_caches(uint64_t elements, const T* to, next_reader reader) {
  return reader == next_reader::later && elements * sizeof(T) > beyond_own_caches &&
         reinterpret_cast<uintptr_t>(to) % sizeof(T) == 0;
}

template<class T> inline QOR_INLINE void stream(T* to, const register_of<T>& v) {
  _mm_stream_ps(reinterpret_cast<float*>(to), (f32x4)v);
}

// Writes n elements, of which vector(j) gives a register and one(j) a single one.
template<class T, class Vector, class One>
inline QOR_INLINE void write_line(T* to, uint64_t n, bool streaming, const Vector& vector, const One& one) {
  constexpr uint64_t width = lanes_per_register<T>, cache_line = per_cache_line<T>;
  uint64_t j = 0;
  if (streaming) {
    for (const uint64_t lead = std::min(n, elements_to_boundary(to, 64)); j < lead; ++j) store_one(to + j, one(j));
    for (; j + cache_line <= n; j += cache_line)
#pragma GCC unroll 4
      for (uint64_t k = j; k < j + cache_line; k += width) stream(to + k, vector(k));
  }
  for (; j + 4 * width <= n; j += 4 * width)
#pragma GCC unroll 4
    for (uint64_t k = j; k < j + 4 * width; k += width) store(to + k, vector(k));
  for (; j + width <= n; j += width) store(to + j, vector(j));
  for (; j < n; ++j) store_one(to + j, one(j));
}

template<class T, class Change>
void copy_lines(
    uint64_t m, uint64_t n, Change change, const T* a, uint64_t lda, T* b, uint64_t ldb, next_reader reader) {
  if (n == lda && n == ldb) n *= m, m = m != 0;         // one long line
  const bool streaming = goes_past_the_caches(m * n, b, reader);
  for (uint64_t i = 0; i < m; ++i, a += lda, b += ldb)
    write_line(
        b, n, streaming, [&](uint64_t j) { return change(load<register_of<T>>(a + j)); },
        [&](uint64_t j) { return change(load_one(a + j)); });
  if (streaming) _mm_sfence();
}

template<class T, class Change>
void copy_lines_backwards(uint64_t m, uint64_t n, const Change& change, const T* a, uint64_t lda, T* b, uint64_t ldb) {
  constexpr uint64_t width = lanes_per_register<T>;
  for (uint64_t i = m; i-- > 0;) {
    const T* const from = a + i * lda;
    T* const to = b + i * ldb;
    uint64_t j = n;
    for (; j >= width; j -= width) store(to + j - width, change(load<register_of<T>>(from + j - width)));
    while (j-- > 0) move_one(change, from + j, to + j);
  }
}

// Elements with steps between them, on both sides: along b's lines, or square by square where a's run across them.
// A line of a square is unrolled whole: from memory that is up to 1.7 times as fast. So are lines of up to three
// elements, which take less time than a loop over them.
template<class T, class Change>
void copy_steps(uint64_t m, uint64_t n, const Change& change, const T* a, uint64_t lda, uint64_t stepa, T* b,
    uint64_t ldb, uint64_t stepb) {
  if (stepb > ldb) return copy_steps(n, m, change, a, stepa, lda, b, stepb, ldb);
  const auto short_lines = [&]<uint64_t N>(std::integral_constant<uint64_t, N>) {
    for (uint64_t i = 0; i < m; ++i)
#pragma GCC unroll 3
      for (uint64_t j = 0; j < N; ++j) move_one(change, a + i * lda + j * stepa, b + i * ldb + j * stepb);
  };
  if (n == 1) return short_lines(std::integral_constant<uint64_t, 1>());
  if (n == 2) return short_lines(std::integral_constant<uint64_t, 2>());
  if (n == 3) return short_lines(std::integral_constant<uint64_t, 3>());
  const uint64_t side = 16, width = stepa > lda ? side : n;
  for (uint64_t i0 = 0; i0 < m; i0 += side)
    for (uint64_t j0 = 0; j0 < n; j0 += width)
      for (uint64_t i = i0; i < m && i < i0 + side; ++i)
#pragma GCC unroll 16
        for (uint64_t j = j0, end = std::min(n, j0 + width); j < end; ++j)
          move_one(change, a + i * lda + j * stepa, b + i * ldb + j * stepb);
}

}  // namespace qor::trans
