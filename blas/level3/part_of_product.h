// Small square products whose sums are those of a general one, or only their lower triangles.
#pragma once
#include "blas/gemm/blocked.h"
#include "triangle_tools.h"

namespace qor {

// The depth that a general product takes at once: longer sums are added up by parts.
template<class T> int64_t depth_of_product(int64_t n, int64_t k) {
  if (k < 256) return k;
  gemm_kernel_desc d = own_descriptor<T>();
  d.get_blks_size(&n, &n, &k, &d);
  return d.k_blk;
}

enum class part { lower, square };

// Whole strips of a packed A meet the columns of a plain B where they lie: packing those, too, repays only for wide products.
// Floats need it, because no load spreads one over a register.
template<class T> bool meets_in_place(transposition tb, int64_t n) {
  return sizeof(real_of<T>) == 8 && tb == transposition::none && n % 4 == 0 && n <= 32;
}
template<class T>
void strips_times_columns(part wanted, int64_t n, int64_t depth, const T* panel, int64_t stride, const T* b, int64_t ldb, bool add, T* tile, int64_t ld) {
  using R = real_of<T>;
  using V = register_of<T>;
  constexpr int L = precision<T>.mr, parts = detail::parts<T>, columns = 4 / parts;
  for (int64_t j = 0; j < n; j += columns)
    for (int64_t i = wanted == part::lower ? j / (2 * L) * (2 * L) : 0; i < n; i += 2 * L) {
      const V *const x = reinterpret_cast<const V*>(panel + i / L * stride), *const y = reinterpret_cast<const V*>(panel + (i / L + 1) * stride);
      const R* number[4];
      for (int q = 0; q < 4; ++q) number[q] = reinterpret_cast<const R*>(b + (j + q / parts) * ldb) + q % parts;
      V sum[2][4] = {};
#pragma GCC unroll 4
      for (int64_t l = 0; l < depth; ++l) {
        const V first = x[l], next = y[l];
#pragma GCC unroll 4
        for (int q = 0; q < 4; ++q) {
          V f = broadcast(number[q][l * parts]);
          settle(f);                                   // or the compiler loads it again
          sum[0][q] += first * f, sum[1][q] += next * f;
        }
      }
#pragma GCC unroll 4
      for (int q = 0; q < columns; ++q)
#pragma GCC unroll 2
        for (int r = 0; r < 2; ++r) {
          T* const to = tile + i + r * L + (j + q) * ld;
          const V all = detail::column_of<T>(sum[r][q * parts], sum[r][(q + 1) * parts - 1]);
          store(to, add ? all + load<V>(to) : all);
        }
    }
}

// tile := alpha op(A) op(B), n x n, or its lower triangle and a little beyond. Every sum is that of a general product, but
// that takes longer to begin. op(A) is packed once; each strip of columns meets the rows that it needs.
// room: room_for_part(n, k) elements on 16 bytes.
template<class T> int64_t room_for_part(int64_t n, int64_t k) {
  const int64_t depth = round_up(depth_of_product<T>(n, k), depth_step);
  return (round_up(n, precision<T>.mr) + 64 / sizeof(T)) * depth;
}
template<class T>
void part_of_product(part wanted, transposition ta, transposition tb, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb,
                     T* tile, int64_t ld, T* room) {
  using enum transposition;
  constexpr int64_t mr = precision<T>.mr;
  const int64_t columns = wanted == part::square ? n : 4;
  const factor<T> by(alpha);
  const int64_t whole = depth_of_product<T>(n, k);
  for (int64_t l = 0; l < k; l += whole) {
    const int64_t depth = std::min(whole, k - l), stride = mr * round_up(depth, depth_step);
    if (ta == none) pack_a<T, none>(n, depth, a + l * lda, lda, room, stride, by);
    else if (ta == transposed) pack_a<T, transposed>(n, depth, a + l, lda, room, stride, by);
    else pack_a<T, conjugated>(n, depth, a + l, lda, room, stride, by);
    if (meets_in_place<T>(tb, n)) {
      strips_times_columns(wanted, n, depth, room, stride, b + l, ldb, l > 0, tile, ld);
      continue;
    }
    T* const scratch = room + round_up(n, mr) / mr * stride;
    const b_operand form = tb == none ? b_operand::plain : tb == conjugated && is_complex<T> ? b_operand::plain_conjugated : b_operand::plain_transposed;
    for (int64_t j = 0; j < n; j += columns) {
      const int64_t end = std::min(j + columns, n), from = wanted == part::lower ? j : 0;
      block_product<T>{n - from, end - j, depth, room + from / mr * stride, stride, tb == none ? b + l + j * ldb : b + j + l * ldb, ldb, form,
                       !std::is_same_v<T, float>, l > 0, tile + from + j * ld, ld, reinterpret_cast<real_of<T>*>(scratch)}.run();
    }
  }
}

}  // namespace qor
