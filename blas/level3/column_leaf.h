// Small triangles on the left side, alone or a few along one diagonal. Columns of B are brought together in groups of
// four or more; the last few add up one by one, in orders of their own.
#pragma once
#include "blas/gemm/tile_kernel.h"
#include "triangular_leaf.h"

namespace qor {

// Some neighbouring rows of a triangle and what they give to the others: E's values as the tile kernel takes them, four
// real numbers a depth step.
template<class T, int64_t fine, int64_t limit> struct block_of_rows {
  using R = real_of<T>;
  static constexpr int spread = 8 / sizeof(R), parts = detail::parts<T>;
  leaf_triangle<T, fine> own;
  range r, rest;
  alignas(16) R beside[fine * (limit - fine) * parts * spread];

  void lay_out(const triangular<T>& e, bool negative, range own_rows, range others) {
    using V = detail::raw<T>;
    constexpr int wide = 4 / parts, registers = 4 * sizeof(R) / 16;
    r = own_rows, rest = others, own.lay_out(e.block(r));
    if (rest.size() <= 0) return;
    const R minus = negative ? -0. : 0., minus_im = negative != e.conjugates ? -0. : 0.;
    V signs = broadcast(minus);
    if constexpr (is_complex<T>)
      for (int q = 1; q < 16 / int(sizeof(R)); q += 2) signs[q] = minus_im;
    R* to = beside;
    for (int64_t i = rest.begin; i < rest.end; i += wide) {
      alignas(16) T some[fine * wide];  // row by row of r
      if (e.as_stored)
        for (int64_t k = 0; k < r.size(); ++k) std::copy_n(e.a + i + (r.begin + k) * e.ld, wide, some + k * wide);
      else transpose_tile(wide, r.size(), unchanged<T>{}, e.a + r.begin + i * e.ld, e.ld, some, wide);
      for (int64_t k = 0; k < r.size() * registers; ++k) {
        V v = change_signs(load<V>(reinterpret_cast<const R*>(some) + k * 16 / sizeof(R)), signs);
        if constexpr (is_complex<T>) v = v + swap_parts(v) * V{};  // as products with 1 or -1 leave infinite values
        if constexpr (spread == 2)
          store(to, V(_mm_unpacklo_ps(v, v))), store(to + 4, V(_mm_unpackhi_ps(v, v))), to += 8;
        else store(to, v), to += 2;
      }
    }
  }
  static f32x4 change_signs(f32x4 v, f32x4 signs) { return _mm_xor_ps(v, signs); }
  static f64x2 change_signs(f64x2 v, f64x2 signs) { return _mm_xor_pd(v, signs); }

  // B(rest) += beside B(r): sums that start at zero and take term after term, as in a general product.
  void give(T* b, int64_t step, int64_t columns) const {
    using V = detail::raw<T>;
    constexpr int L = lanes_per_register<T>;
    const R* e = beside;
    for (int64_t i = rest.begin; i < rest.end; i += 4 / parts, e += r.size() * 4 * spread)
      for (int64_t c = 0; c < columns; c += 2 * L) {
        detail::tile_sums<V> tile;
        const T* x = b + r.begin * step + c;
        const R* numbers = e;
#pragma GCC unroll 4
        for (int64_t k = r.begin; k < r.end; ++k, x += step, numbers += 4 * spread)
          detail::tile_step(*reinterpret_cast<const V*>(x), *reinterpret_cast<const V*>(x + L), numbers,
              numbers + spread, numbers + 2 * spread, numbers + 3 * spread, tile);
        const V sum[2][4] = {{tile.s0, tile.s1, tile.s2, tile.s3}, {tile.t0, tile.t1, tile.t2, tile.t3}};
#pragma GCC unroll 4
        for (int q = 0; q < 4 / parts; ++q)
          for (int s = 0; s < 2; ++s) {
            T* const to = b + (i + q) * step + c + s * L;
            V all = sum[s][q * parts];
            if constexpr (is_complex<T>) all = subtract_add(all, swap_parts(sum[s][q * parts + 1]));
            store(to, all + load<V>(to));
          }
      }
  }
};

// A triangle of `fine` rows or, in several such blocks, up to `limit`: columns of B are brought together once for all of
// them.
template<task What, int64_t fine, int64_t limit, int Group, class T, class Rule>
void by_columns(const triangular<T>& e, const panel<T>& b, const Rule& rule) {
  constexpr int64_t tile = std::max(4, 2 * lanes_per_register<T>);
  block_of_rows<T, fine, limit> blocks[limit / fine];
  int count = 0;
  for_each_block<What>(e, fine, [&](range r, range rest) { blocks[count++].lay_out(e, What == task::solve, r, rest); });
  by_cachefuls<limit>(b, e.order, [&](T* rows, int64_t pitch, int64_t columns) {
    const int64_t grouped = columns / 4 * 4, padded = (columns + tile - 1) / tile * tile;
    if (count > 1 && padded > columns)
      for (int64_t i = 0; i < e.order; ++i) std::fill(rows + i * pitch + columns, rows + i * pitch + padded, T{});
    for (int q = 0; q < count; ++q) {
      if (What == task::multiply) blocks[q].give(rows, pitch, padded);
      T* const own = rows + blocks[q].r.begin * pitch;
      work_on_rows<What, Group, 8, 4>(blocks[q].own, own, pitch, grouped, rule);
      work_on_rows<What, 1>(blocks[q].own, own + grouped, pitch, columns - grouped, rule);
      if (What == task::solve) blocks[q].give(rows, pitch, padded);
    }
  });
}

// Whether the general products between those blocks add up as by_columns does: they have no odd rows and aren't tiny.
// Double complex ones go block by block: they gain nothing.
template<class T> bool blocks_add_up(const triangular<T>& e, const panel<T>& b, int64_t fine) {
  return !std::is_same_v<T, cdouble> && b.free > 10 && e.order % (4 / detail::parts<T>) == 0 &&
         (e.order % fine == 0 || e.order % fine >= 4);
}

}  // namespace qor
