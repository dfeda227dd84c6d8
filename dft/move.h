// Strided vectors to contiguous rows and back: element i of vector j stands at array[j * distance + i * stride]
// and at rows[j * pitch + i]. Kernels see unit stride only.
#pragma once
#include "numeric/caches.h"
#include "numeric/registers.h"

namespace qor::dft {

struct as_it_is {
  template<class V> V operator()(V v, int64_t, int64_t) const { return v; }
};

namespace detail {

enum class move { gather, scatter, scatter_past_caches };

template<move Way, class E, class Change = as_it_is>
inline void move_vectors(int64_t length, int64_t count, E* rows, int64_t pitch, E* array, int64_t stride,
    int64_t distance, Change change = {}) {
  constexpr bool gathers = Way == move::gather;
  constexpr int W = 16 / sizeof(E);
  const auto one = [&](int64_t i, int64_t j) {
    if constexpr (gathers) store_one(rows + j * pitch + i, change(load_one(array + j * distance + i * stride), i, j));
    else array[j * distance + i * stride] = rows[j * pitch + i];
  };
  if (distance != 1 || count < (W == 1 ? 4 : W)) {
    for (int64_t j = 0; j < count; ++j)
      for (int64_t i = 0; i < length; ++i) one(i, j);
    return;
  }
  // Adjacent vectors: squares of registers, whole cache lines of the array at a time. No hardware fetches lines ahead
  // that lie so far apart. Of what is written past the caches one line is fetched, and its page with it.
  constexpr int64_t ahead = 12, line = per_cache_line<E>;
  const int64_t fetched = Way == move::scatter_past_caches                               ? 1
                          : length * stride * int64_t(sizeof(E)) > border(1 << 20, 4096) ? count
                                                                                         : 0;
  const int64_t whole = count - count % W;
  int64_t i = 0;
  for (; i + W <= length; i += W) {
    if (fetched && i + ahead + W <= length)
      for (int k = 0; k < W; ++k)
        for (int64_t j = 0; j < fetched; j += line)
          __builtin_prefetch(array + (i + ahead + k) * stride + j, 0, 2);  // to the second cache
#pragma GCC unroll 4
    for (int64_t j = 0; j < whole; j += W) {
      f32x4 square[W];
      for (int k = 0; k < W; ++k) {
        if constexpr (gathers) square[k] = (f32x4)change(load<register_of<E>>(array + (i + k) * stride + j), i + k, j);
        else square[k] = load<f32x4>(rows + (j + k) * pitch + i);
      }
      transpose_square<W>(square);
      for (int k = 0; k < W; ++k) {
        if constexpr (Way == move::scatter_past_caches)
          _mm_stream_ps(reinterpret_cast<float*>(array + (i + k) * stride + j), square[k]);
        else store(gathers ? rows + (j + k) * pitch + i : array + (i + k) * stride + j, square[k]);
      }
    }
  }
  for (; i < length; ++i)
    for (int64_t j = 0; j < whole; ++j) one(i, j);
  for (int64_t j = whole; j < count; ++j)
    for (i = 0; i < length; ++i) one(i, j);
  if constexpr (Way == move::scatter_past_caches) _mm_sfence();
}

}  // namespace detail

// On their way elements may become change(register, i, j), the register beginning with element i of vector j.
template<class E, class Change = as_it_is>
inline void dft_gather(int64_t length, int64_t count, E* rows, int64_t pitch, const E* array, int64_t stride,
    int64_t distance, Change change = {}) {
  detail::move_vectors<detail::move::gather>(
      length, count, rows, pitch, const_cast<E*>(array), stride, distance, change);
}
template<class E>
inline void dft_scatter(
    int64_t length, int64_t count, const E* rows, int64_t pitch, E* array, int64_t stride, int64_t distance) {
  // What no cache will hold until it is read again needn't be fetched to be overwritten.
  const int64_t pace = stride * int64_t(sizeof(E));
  const bool past = length * pace > 4 * beyond_all_caches && (reinterpret_cast<intptr_t>(array) | pace) % 16 == 0;
  E* const from = const_cast<E*>(rows);
  if (past)
    detail::move_vectors<detail::move::scatter_past_caches>(length, count, from, pitch, array, stride, distance);
  else detail::move_vectors<detail::move::scatter>(length, count, from, pitch, array, stride, distance);
}

}  // namespace qor::dft
