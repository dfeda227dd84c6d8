// Strided vectors to contiguous rows and back: element i of vector j stands at array[j * distance + i * stride]
// and at rows[j * pitch + i]. Kernels see unit stride only.
#pragma once
#include "numeric/registers.h"

namespace qor {

namespace detail {

template<bool Gather, class E>
inline void move_vectors(int64_t length, int64_t count, E* rows, int64_t pitch, E* array, int64_t stride, int64_t distance) {
  constexpr int W = 16 / sizeof(E);
  const auto one = [&](int64_t i, int64_t j) {
    if constexpr (Gather) rows[j * pitch + i] = array[j * distance + i * stride];
    else array[j * distance + i * stride] = rows[j * pitch + i];
  };
  if (distance != 1 || count < W) {
    for (int64_t j = 0; j < count; ++j)
      for (int64_t i = 0; i < length; ++i) one(i, j);
    return;
  }
  // Adjacent vectors: squares of registers, whole cache lines of the array at a time. No hardware fetches lines ahead
  // that lie so far apart.
  constexpr int64_t ahead = 16, line = 64 / sizeof(E);
  const bool far = length * stride * int64_t(sizeof(E)) > 1 << 20;
  const int64_t whole = count - count % W;
  int64_t i = 0;
  for (; i + W <= length; i += W) {
    if (far && i + ahead + W <= length)
      for (int k = 0; k < W; ++k)
        for (int64_t j = 0; j < count; j += line) __builtin_prefetch(array + (i + ahead + k) * stride + j, 0, 2);   // to the second cache
    for (int64_t j = 0; j < whole; j += W) {
      f32x4 square[W];
      for (int k = 0; k < W; ++k) square[k] = load<f32x4>(Gather ? array + (i + k) * stride + j : rows + (j + k) * pitch + i);
      transpose_square<W>(square);
      for (int k = 0; k < W; ++k) store(Gather ? rows + (j + k) * pitch + i : array + (i + k) * stride + j, square[k]);
    }
  }
  for (; i < length; ++i)
    for (int64_t j = 0; j < whole; ++j) one(i, j);
  for (int64_t j = whole; j < count; ++j)
    for (i = 0; i < length; ++i) one(i, j);
}

}  // namespace detail

template<class E> inline void dft_gather(int64_t length, int64_t count, E* rows, int64_t pitch, const E* array, int64_t stride, int64_t distance) {
  detail::move_vectors<true>(length, count, rows, pitch, const_cast<E*>(array), stride, distance);
}
template<class E> inline void dft_scatter(int64_t length, int64_t count, const E* rows, int64_t pitch, E* array, int64_t stride, int64_t distance) {
  detail::move_vectors<false>(length, count, const_cast<E*>(rows), pitch, array, stride, distance);
}

}  // namespace qor
