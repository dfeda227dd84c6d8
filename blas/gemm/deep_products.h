// A transposed matrix times eight columns of numbers, straight from where it lies: its own columns run along the depth,
// and some of them at a time meet the numbers of a step together. Everything is real: complex matrices take part as
// their parts.
#pragma once
#include "numeric/caches.h"
#include "tile_kernel.h"

namespace qor::blas {

template<class T> class deep_products {
  using R = real_of<T>;
  using V = detail::raw<T>;
  static constexpr int L = lanes_per_register<T>, parts = detail::parts<T>, twice = 8 / sizeof(R);

public:
  static constexpr int width = 8;  // numbers a step
  static constexpr int64_t most_steps = 256;

  deep_products(const T& alpha, bool conjugated) : by(alpha), scaled(!is_one(alpha)), conjugated(conjugated) {}

  // The numbers: value(l, i).
  template<class Value> void set(int64_t steps, const Value& value) {
    depth = steps;
    for (int64_t l = 0; l < depth; ++l)
      for (int i = 0; i < width; ++i) {
        const R x = value(l, i);
        for (int t = 0; t < twice; ++t) number[l][i * twice + t] = x;
      }
  }

  // C := the products with alpha op(x), or what is added to it.
  void multiply(int64_t columns, const T* x, int64_t ldx, bool add, T* c, int64_t ldc) const {
    for (int64_t i = 0; i < columns; i += L, x += L * ldx, c += L) {
      V sum[width];
      bool changed = scaled;
      if (!changed) {
        sum_up<false>(x, ldx, sum);
        if constexpr (is_complex<T>) {  // a product by 1 + 0i shows where numbers aren't finite
          V all{};
          for (const V& v : sum) all += v - v;
          changed = !_mm_test_all_ones((__m128i)(all == V{}));
        }
      }
      if (changed) sum_up<true>(x, ldx, sum);
      for (int q = 0; q < width; q += parts) {
        T* const to = c + q / parts * ldc;
        V column = sum[q];
        if constexpr (is_complex<T>) {
          const V other = swap_parts(sum[q + 1]);
          column = conjugated && !changed ? conj_parts(column) + other : subtract_add(column, other);
        }
        store(to, add ? column + load<V>(to) : column);
      }
    }
  }

private:
  factor<T> by;
  bool scaled, conjugated;
  int64_t depth = 0;
  alignas(64) R number[most_steps][width * twice];

  // Written out, or compilers keep the sums in memory.
  template<bool Changed> QOR_INLINE void step(V v, const R* b, detail::tile_sums<V>& sum) const {
    if constexpr (Changed) v = by * (conjugated ? conj_register<T, true>(v) : v);
    detail::lone_tile_part(v, b, sum.s0), detail::lone_tile_part(v, b + twice, sum.s1);
    detail::lone_tile_part(v, b + 2 * twice, sum.s2), detail::lone_tile_part(v, b + 3 * twice, sum.s3);
    detail::lone_tile_part(v, b + 4 * twice, sum.t0), detail::lone_tile_part(v, b + 5 * twice, sum.t1);
    detail::lone_tile_part(v, b + 6 * twice, sum.t2), detail::lone_tile_part(v, b + 7 * twice, sum.t3);
  }
  template<bool Changed> __attribute__((noinline)) void sum_up(const T* x, int64_t ldx, V (&sums)[width]) const {
    detail::tile_sums<V> sum;
    const prefetcher<T, L> ahead(0, depth, ldx);
    int64_t l = 0;
    for (; l + L <= depth; l += L) {
      if (l % ahead.line == 0)
        for (int q = 0; q < L; ++q) __builtin_prefetch(x + ahead.of(l) + q * ldx);
      V v[L];
#pragma GCC unroll 4
      for (int q = 0; q < L; ++q) v[q] = load_whole<V>(x + l + q * ldx);
      transpose_square<L>(v);
#pragma GCC unroll 4
      for (int s = 0; s < L; ++s) step<Changed>(v[s], number[l + s], sum);
    }
    for (; l < depth; ++l) {
      V v;
      for (int q = 0; q < L; ++q) set_lane<T, L>(v, q, x[l + q * ldx]);
      step<Changed>(v, number[l], sum);
    }
    sums[0] = sum.s0, sums[1] = sum.s1, sums[2] = sum.s2, sums[3] = sum.s3;
    sums[4] = sum.t0, sums[5] = sum.t1, sums[6] = sum.t2, sums[7] = sum.t3;
  }
};

}  // namespace qor::blas
