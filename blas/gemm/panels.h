// The layouts that the tile kernel reads. A panel of A holds 16 bytes a depth step: as many rows as fit.
// A panel of B holds strips of up to nr columns, a row of them a depth step.
#pragma once
#include <algorithm>

#include "numeric/caches.h"
#include "numeric/options.h"
#include "numeric/registers.h"
#include "precision_table.h"

namespace qor::blas {

// Bytes that the sums or copies of a product may take of the stack: some threads have no more than 128 KB.
inline constexpr int64_t on_stack = border(64 << 10, 16 << 10);

// The columns of a panel of B: whole strips, then narrower ones back to back. A strip of real columns is
// 8, 4 or 2 wide, with a zero column where one is missing; complex ones are as wide as they need.
struct column_strip {
  int64_t first, offset;
  int columns, width;
};
template<class T, class Each> inline void for_each_strip(int64_t n, int64_t stride, int64_t depth, const Each& each) {
  constexpr int nr = precision<T>.nr;
  int64_t j = 0, offset = 0;
  for (; j + nr <= n; j += nr, offset += stride) each(column_strip{j, offset, nr, nr});
  if constexpr (!is_complex<T>)
    if (n - j >= 4) each(column_strip{j, offset, 4, 4}), j += 4, offset += 4 * depth;
  if (const int left = n - j; left > 0) each(column_strip{j, offset, left, is_complex<T> ? left : left == 3 ? 4 : 2});
}

// A register on its way into a square that is transposed: compilers would rather
// load its halves apart, in twice as many loads.
template<class V> inline V load_whole(const void* from) {
  V v = load<V>(from);
  keep_in_register(v);
  return v;
}

// One strip of op(B), depth steps k .. round_up(k) - 1 zero.
template<class T, transposition Op> void pack_strip(const column_strip& s, int64_t k, const T* b, int64_t ldb, T* to) {
  constexpr bool conjugate = Op == transposition::conjugated;
  constexpr int L = lanes_per_register<T>;
  using V = register_of<T>;
  int64_t l = 0;
  const auto whole = [&](auto columns) {
    constexpr int w = decltype(columns)::value;
    if constexpr (Op != transposition::none)
      for (; l < k; ++l)
        for (int q = 0; q < w; q += L)
          store(to + l * w + q, conj_register<T, conjugate>(load<V>(b + s.first + q + l * ldb)));
    else
      for (; l + L <= k; l += L)
        for (int q = 0; q < w; q += L) {
          V v[L];
          for (int i = 0; i < L; ++i) v[i] = load_whole<V>(b + l + (s.first + q + i) * ldb);
          transpose_square<L>(v);
          for (int i = 0; i < L; ++i) store(to + (l + i) * w + q, v[i]);
        }
  };
  if (s.columns == precision<T>.nr) whole(std::integral_constant<int, precision<T>.nr>());
  else if (s.columns == 4) whole(std::integral_constant<int, 4>());
  for (; l < k; ++l)
    for (int q = 0; q < s.width; ++q)
      to[l * s.width + q] = q >= s.columns ? T{}
                                           : conj_if<conjugate>(Op == transposition::none ? b[l + (s.first + q) * ldb]
                                                                                          : b[s.first + q + l * ldb]);
  for (int64_t i = k * s.width; i < round_up(k, depth_step) * s.width; ++i) to[i] = T{};
}

template<class T, transposition Op>
void pack_b(int64_t k, int64_t n, const T* b, int64_t ldb, T* panel, int64_t stride) {
  if (k > 0)
    for_each_strip<T>(n, stride, round_up(k, depth_step),
        [&](const column_strip& s) { pack_strip<T, Op>(s, k, b, ldb, panel + s.offset); });
}

// op(A), each value times alpha. A whole group of four single-precision rows stands in the order 0, 2, 1, 3;
// a short last group keeps its order, zeros behind it.
struct unscaled {                             // in the place of alpha: values are copied
  template<class V> friend V operator*(unscaled, V v) { return v; }
};
template<class T, transposition Op, class Alpha>
void pack_a(int64_t m, int64_t k, const T* a, int64_t lda, T* panel, int64_t stride, const Alpha& alpha) {
  constexpr bool conjugate = Op == transposition::conjugated, plain = Op == transposition::none;
  constexpr int mr = precision<T>.mr;
  using V = register_of<T>;
  static_assert(mr == lanes_per_register<T>);
  if (m <= 0 || k <= 0) return;
  const auto put = [&](T* to, V rows) {
    if constexpr (mr == 4) rows = __builtin_shufflevector(rows, rows, 0, 2, 1, 3);
    store(to, alpha * conj_register<T, conjugate>(rows));
  };
  const int64_t whole = m / mr, depth = round_up(k, depth_step);
  if constexpr (plain) {
    int64_t l = 0;
    for (; l + 4 <= k; l += 4)                // four columns side by side: each store fills a cache line
      for (int64_t g = 0; g < whole; ++g) {
        if (g % 4 == 0)
          for (int i = 0; i < 4; ++i) __builtin_prefetch(a + g * mr + (l + i) * lda + 512 / sizeof(T));
        for (int i = 0; i < 4; ++i) put(panel + g * stride + (l + i) * mr, load<V>(a + g * mr + (l + i) * lda));
      }
    for (; l < k; ++l)
      for (int64_t g = 0; g < whole; ++g) put(panel + g * stride + l * mr, load<V>(a + g * mr + l * lda));
  } else
    for (int64_t g = 0; g < whole; ++g) {
      const T* from = a + g * mr * lda;
      T* to = panel + g * stride;
      int64_t l = 0;
      for (; l + mr <= k; l += mr) {
        if (l % per_cache_line<T> == 0)
          for (int i = 0; i < mr; ++i) __builtin_prefetch(from + l + (mr + i) * lda);
        V v[mr];
        for (int i = 0; i < mr; ++i) v[i] = load_whole<V>(from + l + i * lda);
        transpose_square<mr>(v);
        for (int i = 0; i < mr; ++i) put(to + (l + i) * mr, v[i]);
      }
      for (; l < k; ++l) {
        V v;
        for (int i = 0; i < mr; ++i) set_lane<T, mr>(v, i, from[l + i * lda]);
        put(to + l * mr, v);
      }
    }
  for (int64_t g = 0; g < whole; ++g)
    for (int64_t i = k * mr; i < depth * mr; ++i) panel[g * stride + i] = T{};
  const auto last_group = [&](auto count) {
    constexpr int rows = decltype(count)::value;
    const T* from = plain ? a + whole * mr : a + whole * mr * lda;
    T* to = panel + whole * stride;
    for (int64_t l = 0; l < k; ++l, to += mr) {
      V v{};
#pragma GCC unroll 3
      for (int i = 0; i < rows; ++i) set_lane<T, mr>(v, i, plain ? from[i + l * lda] : from[l + i * lda]);
      v = alpha * conj_register<T, conjugate>(v);
#pragma GCC unroll 3
      for (int i = rows; i < mr; ++i) set_lane<T, mr>(v, i, T{});         // whatever alpha made of the zeros
      store(to, v);
    }
    std::fill_n(to, (depth - k) * mr, T{});
  };
  switch (m % mr) {
    case 1:
      if constexpr (mr > 1) last_group(std::integral_constant<int, 1>());
      break;
    case 2:
      if constexpr (mr > 2) last_group(std::integral_constant<int, 2>());
      break;
    case 3:
      if constexpr (mr > 3) last_group(std::integral_constant<int, 3>());
      break;
  }
}

}  // namespace qor::blas
