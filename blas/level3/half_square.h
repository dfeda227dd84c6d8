// Half of op(A) op(A)' for complex symmetric updates. Every sum is that of a general product, which would take as long
// again for the other half.
#pragma once
#include "blas/gemm/blocked.h"
#include "trans/tile.h"

namespace qor::blas {

using namespace trans;

// The depth that a general product takes at once: longer sums are added up by parts.
template<class T> int64_t depth_of_product(int64_t n, int64_t k) {
  if (k < 256) return k;
  gemm_kernel_desc d = own_descriptor<T>();
  d.get_blks_size(&n, &n, &k, &d);
  return d.k_blk;
}

// What half_square() needs beside its result: elements on 16 bytes.
template<class T> int64_t room_for_half_square(int64_t n, int64_t k) {
  return (round_up(n, precision<T>.mr) + per_cache_line<T>)*round_up(depth_of_product<T>(n, k), depth_step);
}

// The steps that long sums go on with: asked for line by line while what lies before them is added up.
template<class T> class columns_ahead {
public:
  columns_ahead(int64_t count, int64_t depth, const T* a, int64_t lda)
      : bytes(depth * sizeof(T)),
        count(count),
        step(lda * sizeof(T)),
        first(reinterpret_cast<const char*>(a + depth)) {}
  void prefetch() {
    __builtin_prefetch(first + column * step + done);
    if ((done += 64) >= bytes) done = 0, column = column + 1 < count ? column + 1 : 0;
  }

private:
  int64_t bytes, count, step, column = 0, done = 0;
  const char* first;
};

// As the tile's step, but the second strip is the first with its parts exchanged, and all numbers but the last are
// loaded twice.
#define PAIR_NUMBER(i)                                                                                             \
  "movddup %[b" #i "], %[x]\n movddup %[b" #i "], %[y]\n mulps %[e], %[x]\n mulps %[f], %[y]\n addps %[x], %[s" #i \
  "]\n addps %[y], %[t" #i "]\n"
inline void pair_step(
    const f32x4& a, const float* b0, const float* b1, const float* b2, const float* b3, detail::tile_sums<f32x4>& sum) {
  f32x4 e, f, x, y;
  asm("movaps %[a], %[e]\n pshufd $0xb1, %[e], %[f]\n"
      // clang-format off
      PAIR_NUMBER(0) PAIR_NUMBER(1) PAIR_NUMBER(2)
      // clang-format on
      "movddup %[b3], %[x]\n mulps %[x], %[e]\n mulps %[x], %[f]\n addps %[e], %[s3]\n addps %[f], %[t3]"
      : [s0] "+x"(sum.s0), [s1] "+x"(sum.s1), [s2] "+x"(sum.s2), [s3] "+x"(sum.s3), [t0] "+x"(sum.t0),
      [t1] "+x"(sum.t1), [t2] "+x"(sum.t2), [t3] "+x"(sum.t3), [e] "=&x"(e), [f] "=&x"(f), [x] "=&x"(x), [y] "=&x"(y)
      : [a] "m"(a), [b0] "m"(*(const f32x4*)b0), [b1] "m"(*(const f32x4*)b1), [b2] "m"(*(const f32x4*)b2),
      [b3] "m"(*(const f32x4*)b3));
}
#undef PAIR_NUMBER

// put(row, column, register of sums) for pairs of rows, which lie side by side in a panel, times the columns of A where
// these are. A function of its own has enough registers.
template<class T, class Put>
__attribute__((noinline)) void rows_times_columns(
    int64_t n, int64_t depth, const T* panel, int64_t stride, const T* a, int64_t lda, const Put& put) {
  using R = real_of<T>;
  using V = register_of<T>;
  constexpr int L = lanes_per_register<T>, columns = 2 * L;
  columns_ahead<T> ahead(n, depth, a, lda);
  for (int64_t j = 0; j < n; j += columns)
    for (int64_t i = j; i < n; i += 2) {
      const V *x = reinterpret_cast<const V*>(panel + i / L * stride),
              *y = reinterpret_cast<const V*>(panel + (i + 1) / L * stride);
      const R* number[columns];
      for (int q = 0; q < columns; ++q) number[q] = reinterpret_cast<const R*>(a + (j + q) * lda);
      detail::tile_sums<V> sums;
      const auto steps = [&](auto some) QOR_INLINE {
        constexpr int count = decltype(some)::value;
#pragma GCC unroll 8
        for (int l = 0; l < count; ++l) {
          const auto b = [&](int q) { return number[q * L / 2] + q % (2 / L) + 2 * l; };
          if constexpr (L == 2) pair_step(x[l], b(0), b(1), b(2), b(3), sums);
          else detail::tile_step(x[l], y[l], b(0), b(1), b(2), b(3), sums);
        }
        x += count, y += count;
        for (const R*& from : number) from += 2 * count;
      };
      int64_t l = depth;
      for (; l >= 8; l -= 8) steps(std::integral_constant<int, 8>()), ahead.prefetch();
      for (; l > 0; --l) steps(std::integral_constant<int, 1>());
      const V sum[2][4] = {{sums.s0, sums.s1, sums.s2, sums.s3}, {sums.t0, sums.t1, sums.t2, sums.t3}};
      if constexpr (L == 2)
#pragma GCC unroll 4
        for (int q = 0; q < 4; ++q) {
          const V &s = sum[0][q], &t = sum[1][q];
          put(i, j + q, subtract_add(V{s[0], t[0], s[2], t[2]}, V{s[1], t[1], s[3], t[3]}));
        }
      else
#pragma GCC unroll 4
        for (int q = 0; q < 4; ++q)
          put(i + q % 2, j + q / 2, detail::column_of<T>(sum[q % 2][q / 2 * 2], sum[q % 2][q / 2 * 2 + 1]));
    }
}

// The same as half_square() for few columns, whose products are all: packing them would take half as long again.
template<class T>
void half_square_in_place(int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, T* tile, T* room) {
  using V = register_of<T>;
  constexpr int L = lanes_per_register<T>;
  const int64_t whole = depth_of_product<T>(n, k);
  // Times one, only numbers change that aren't finite: then all is done again.
  for (bool scales = !is_one(alpha);; scales = true) {
    V trouble{};
    for (int64_t l = 0; l < k; l += whole) {
      const int64_t depth = std::min(whole, k - l);
      const bool stays = L == 1 && !scales && reinterpret_cast<uintptr_t>(a) % 16 == 0;
      const int64_t stride = stays ? lda : L * round_up(depth, depth_step);
      const auto lay_out = [&](const auto& change) {
        for (int64_t i = 0; i < n; i += L)
          transpose_tile(L, depth, change, a + l + i * lda, lda, room + i / L * stride, L);
      };
      if (scales) lay_out(scaled<T>(alpha));
      else if (!stays) lay_out(unchanged<T>());
      rows_times_columns(
          n, depth, stays ? a + l : room, stride, a + l, lda, [&](int64_t row, int64_t column, const V& sum) {
            T* const to = tile + row + column * n;
            const V all = l > 0 ? V(sum + load<V>(to)) : sum;
            store(to, all), trouble += all - all;
          });
    }
    if (scales || _mm_movemask_ps(f32x4(trouble == V{})) == 15) return;
  }
}

// tile := the lower triangle of alpha op(A) op(A)', n x n, and a little beyond. op(A) is packed once; each strip of
// columns meets the rows that it needs.
template<class T>
void half_square(bool plain, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, T* tile, T* room) {
  using enum transposition;
  constexpr int64_t mr = precision<T>.mr, columns = 4;
  if (!plain && n % 4 == 0 && n <= 32) return half_square_in_place(n, k, alpha, a, lda, tile, room);
  const factor<T> by(alpha);
  const int64_t whole = depth_of_product<T>(n, k);
  for (int64_t l = 0; l < k; l += whole) {
    const int64_t depth = std::min(whole, k - l), stride = mr * round_up(depth, depth_step);
    const T* const from = a + (plain ? l * lda : l);
    plain ? pack_a<T, none>(n, depth, from, lda, room, stride, by)
          : pack_a<T, transposed>(n, depth, from, lda, room, stride, by);
    T* const scratch = room + round_up(n, mr) / mr * stride;
    for (int64_t j = 0; j < n; j += columns)
      block_product<T>{n - j, std::min(columns, n - j), depth, room + j / mr * stride, stride,
          from + (plain ? j : j * lda), lda, plain ? b_operand::plain_transposed : b_operand::plain, true, l > 0,
          tile + j + j * n, n, reinterpret_cast<real_of<T>*>(scratch)}
          .run();
  }
}

}  // namespace qor::blas
