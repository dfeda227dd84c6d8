// Few rows of single precision meet columns of B where these lie, along the depth. A load of eight bytes spreads two
// steps over a register: with every second row a step ahead of the others, no number needs a shuffle.
#pragma once
#include "numeric/caches.h"
#include "tile_kernel.h"

namespace qor::blas::detail {

class few_single_rows {
  using V = f32x4;
  static constexpr int mr = 4;

public:
  static constexpr int64_t most_steps = 256, most_rows = 16;
  // A lone strip repays its copy only with many columns.
  static bool worthwhile(int64_t rows, int64_t columns, int64_t depth) {
    return rows >= mr && rows <= most_rows && columns >= (rows % 8 == 0 ? 8 : 32) && depth >= 16 && depth <= most_steps;
  }

  few_single_rows(int64_t rows, int64_t depth, const float* a, int64_t a_stride)
      : strips(int(rows / mr)), depth(depth) {
    for (int s = 0; s < strips; ++s) {
      const V* const from = reinterpret_cast<const V*>(a + s * a_stride);
      for (int64_t l = 0; l < depth; ++l)
        strip[s][l] = ahead(from[l], from[l + 1 < depth ? l + 1 : 0]);     // the first step comes last
    }
  }

  // The rows of up to eight columns of C.
  template<bool Add> void multiply(int columns, const float* b, int64_t ldb, float* c, int64_t ldc) const {
    int s = 0;
    for (; s + 2 <= strips; s += 2)
      for (int j = 0; j < columns; j += 4)
        tile<Add, 2, 4>(s, std::min(4, columns - j), b + j * ldb, ldb, c + s * mr + j * ldc, ldc);
    if (s < strips) tile<Add, 1, 8>(s, columns, b, ldb, c + s * mr, ldc);
  }

private:
  int strips;
  int64_t depth;
  alignas(64) V strip[most_rows / mr][most_steps + 4];  // or all would compete for the same lines of the cache

  static V ahead(V now, V next) { return _mm_blend_ps(now, next, 0b1010); }

  template<bool Add, int Strips, int Columns>
  void tile(int s, int columns, const float* b, int64_t ldb, float* c, int64_t ldc) const {
    const float* number[Columns];
    for (int q = 0; q < Columns; ++q) number[q] = b + std::min(q, columns - 1) * ldb;
    const V *const first = strip[s], *const next = strip[s + Strips - 1];
    tile_sums<V> sum;
    // The first products of the rows ahead, and the last ones of the others.
    const auto at_ends = [&](int i) {
      const float* const x = number[i % Columns];
      return (i < Columns ? first : next)[depth - 1] * V{x[depth - 1], x[0], x[depth - 1], x[0]};
    };
    sum.each([&](V& v, int i) { v += ahead(V{}, at_ends(i)); });
    const auto step = [&](int64_t l) QOR_INLINE {
      if constexpr (Strips == 2)
        tile_step(first[l], next[l], number[0] + l, number[1] + l, number[2] + l, number[3] + l, sum);
      else {
        const V a = first[l];
        sum.each([&](V& v, int i) QOR_INLINE { lone_tile_part(a, number[i] + l, v); });
      }
    };
    const prefetcher<float, Columns> prefetches(0, depth, ldb);
    int64_t l = 0;
    for (; l + 8 < depth; l += 8) {
      for (int q = 0; q < Columns; ++q)
        if (l % prefetches.line == 0) __builtin_prefetch(number[q] + prefetches.of(l));
#pragma GCC unroll 8
      for (int i = 0; i < 8; ++i) step(l + i);
    }
    for (; l + 1 < depth; ++l) step(l);
    sum.each([&](V& v, int i) { v += ahead(at_ends(i), V{}); });
    sum.each([&](V& v, int i) {
      if (const int q = i % Columns; q < columns)
        put_column<float, Add>(column_of<float>(v, v), c + i / Columns * mr + q * ldc);
    });
  }
};

}  // namespace qor::blas::detail
