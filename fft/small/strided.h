// Transforms of the lengths 1 to 16 and 32 of adjacent columns, one element of each in a row: natural order,
// unnormalised. All of a column is read before any of it is written. Neither sums nor their order change: whoever has
// compared single-precision results of small grids finds the same bits.
#pragma once
#include "fft/small_dft.h"

namespace qor::fft {

// Element k of column j stands at in + k * in_stride + j.
template<class T>
using columns_codelet = void (*)(const T* in, int64_t in_stride, T* out, int64_t out_stride, int64_t count);

template<class T> struct strided_codelets {
  static const columns_codelet<T> table[2][33];  // by direction and length; null from 17 to 31
};

template<int N, direction D, class T>
FLATTEN void transform_columns(const T* in, int64_t in_stride, T* out, int64_t out_stride, int64_t count) {
  constexpr int W = lanes_per_register<T>;
  packed<T, D> x[N], y[N];
  for (; count >= W; count -= W, in += W, out += W) {
    each<N>([&](auto k) { x[k] = load_packed<D>(in + k * in_stride); });
    quick_dft<N>(x, y);
    each<N>([&](auto k) { store_packed(out + k * out_stride, y[k]); });
  }
  if constexpr (W > 1) {
    if (count <= 0) return;
    each<N>([&](auto k) { x[k] = load_one_packed<D>(in + k * in_stride); });
    quick_dft<N>(x, y);
    each<N>([&](auto k) { store_one_packed(out + k * out_stride, y[k]); });
  }
}

// clang-format off
#define STRIDED_CODELETS(T)                                                                              \
  template<> const columns_codelet<T> strided_codelets<T>::table[2][33] = {                             \
      STRIDED_CODELETS_OF(T, backward), STRIDED_CODELETS_OF(T, forward)};
#define STRIDED_CODELETS_OF(T, D)                                                                        \
  {nullptr, transform_columns<1, D, T>, transform_columns<2, D, T>, transform_columns<3, D, T>,          \
   transform_columns<4, D, T>, transform_columns<5, D, T>, transform_columns<6, D, T>,                   \
   transform_columns<7, D, T>, transform_columns<8, D, T>, transform_columns<9, D, T>,                   \
   transform_columns<10, D, T>, transform_columns<11, D, T>, transform_columns<12, D, T>,                \
   transform_columns<13, D, T>, transform_columns<14, D, T>, transform_columns<15, D, T>,                \
   transform_columns<16, D, T>, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,  \
   nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, transform_columns<32, D, T>}
// clang-format on

}  // namespace qor::fft
