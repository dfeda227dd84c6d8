// A transposed matrix times few columns, straight from where both lie: its own columns run along
// the depth, and some of them at a time meet the numbers of a step, up to eight together.
// Everything is real: complex matrices take part as their parts.
#pragma once
#include "numeric/caches.h"
#include "tile_kernel.h"

namespace qor {

template<class T> class deep_products {
  using R = real_of<T>;
  using V = detail::raw<T>;
  static constexpr int L = lanes_per_register<T>, parts = detail::parts<T>, twice = 8 / sizeof(R);

public:
  static constexpr int width = 8, most = 16;  // numbers a step: together, and in two groups
  static constexpr int64_t most_steps = 256;

  // count: of the numbers, 8 or an even one above. A group of six takes as long as one of eight.
  deep_products(const T& alpha, bool conjugated, int count)
      : by(alpha), scaled(!is_one(alpha)), conjugated(conjugated), count(count), first(count == 10 ? 6 : width) {}

  // The numbers: value(l, i).
  template<class Value> void set(int64_t steps, const Value& value) {
    depth = steps;
    for (int64_t l = 0; l < depth; ++l)
      for (int i = 0; i < count; ++i) {
        const R x = value(l, i);
        for (int t = 0; t < twice; ++t)
          (i < first ? number[0][l][i * twice + t] : number[1][l][(i - first) * twice + t]) = x;
      }
  }

  // C := the products with alpha op(x), or what is added to it.
  void multiply(int64_t columns, const T* x, int64_t ldx, bool add, T* c, int64_t ldc) const {
    for (int64_t i = 0; i < columns; i += L, x += L * ldx) {
      some(first, number[0], x, ldx, add, c + i, ldc);
      if (first < count) some(count - first, number[1], x, ldx, add, c + i + first / parts * ldc, ldc);
    }
  }

private:
  factor<T> by;
  bool scaled, conjugated;
  int count, first;
  int64_t depth = 0;
  alignas(64) R number[2][most_steps][width * twice];

  void some(int numbers, const R (*b)[width * twice], const T* x, int64_t ldx, bool add, T* c, int64_t ldc) const {
    V sum[width];
    bool changed = scaled;
    if (!changed) {
      sum_up<false>(numbers, b[0], x, ldx, sum);
      if constexpr (is_complex<T>) {  // a product by 1 + 0i shows where numbers aren't finite
        V all{};
        for (int q = 0; q < numbers; ++q) all += sum[q] - sum[q];
        changed = !_mm_test_all_ones((__m128i)(all == V{}));
      }
    }
    if (changed) sum_up<true>(numbers, b[0], x, ldx, sum);
    for (int q = 0; q < numbers; q += parts) {
      T* const to = c + q / parts * ldc;
      V column = sum[q];
      if constexpr (is_complex<T>) {
        const V other = swap_parts(sum[q + 1]);
        column = conjugated && !changed ? conj_parts(column) + other : subtract_add(column, other);
      }
      store(to, add ? column + load<V>(to) : column);
    }
  }
  template<bool Changed, int Numbers>
  __attribute__((always_inline)) void step(V v, const R* b, detail::tile_sums<V>& sum) const {
    if constexpr (Changed) v = by * (conjugated ? conj_register<T, true>(v) : v);
    detail::lone_tile_part(v, b, sum.s0), detail::lone_tile_part(v, b + twice, sum.s1);
    detail::lone_tile_part(v, b + 2 * twice, sum.s2), detail::lone_tile_part(v, b + 3 * twice, sum.s3);
    if constexpr (Numbers > 4)
      detail::lone_tile_part(v, b + 4 * twice, sum.t0), detail::lone_tile_part(v, b + 5 * twice, sum.t1);
    if constexpr (Numbers > 6)
      detail::lone_tile_part(v, b + 6 * twice, sum.t2), detail::lone_tile_part(v, b + 7 * twice, sum.t3);
  }
  template<bool Changed> void sum_up(int numbers, const R* b, const T* x, int64_t ldx, V (&sums)[width]) const {
    if (numbers == 8) sum_up<Changed, 8>(b, x, ldx, sums);
    else if (numbers == 6) sum_up<Changed, 6>(b, x, ldx, sums);
    else sum_up<Changed, 4>(b, x, ldx, sums);
  }
  template<bool Changed, int Numbers>
  __attribute__((noinline)) void sum_up(const R* b, const T* x, int64_t ldx, V (&sums)[width]) const {
    constexpr int line = per_cache_line<T>;
    detail::tile_sums<V> sum;
    const prefetcher<T, L> ahead(0, depth, ldx);
    int64_t l = 0;
    for (; l + L <= depth; l += L, b += L * width * twice) {
      if (l % line == 0)
        for (int q = 0; q < L; ++q) __builtin_prefetch(x + ahead.of(l) + q * ldx);
      V v[L];
#pragma GCC unroll 4
      for (int q = 0; q < L; ++q) v[q] = load_whole<V>(x + l + q * ldx);
      transpose_square<L>(v);
#pragma GCC unroll 4
      for (int s = 0; s < L; ++s) step<Changed, Numbers>(v[s], b + s * width * twice, sum);
    }
    for (; l < depth; ++l, b += width * twice) {
      V v;
      for (int q = 0; q < L; ++q) set_lane<T, L>(v, q, x[l + q * ldx]);
      step<Changed, Numbers>(v, b, sum);
    }
    sums[0] = sum.s0, sums[1] = sum.s1, sums[2] = sum.s2, sums[3] = sum.s3, sums[4] = sum.t0, sums[5] = sum.t1,
    sums[6] = sum.t2, sums[7] = sum.t3;
  }
};

}  // namespace qor
