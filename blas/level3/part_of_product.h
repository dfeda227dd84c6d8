// Small square products whose sums are those of a general one, or only their lower triangles.
#pragma once
#include "blas/gemm/blocked.h"
#include "numeric/caches.h"
#include "trans/tile.h"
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

// The columns that a long sum goes on with: asked for line by line while what lies before them is added up.
template<class T> class columns_ahead {
public:
  columns_ahead(int64_t count, int64_t depth, const T* a, int64_t lda, const T* b, int64_t ldb)
      : bytes(depth * sizeof(T)),
        count(count),
        left(count),
        at{line_of(a + depth), lda * int64_t(sizeof(T))},
        other{line_of(b + depth), ldb * int64_t(sizeof(T))} {}
  void prefetch() {
    __builtin_prefetch(at.column + done);
    if ((done += 64) < bytes) return;
    done = 0, at.column += at.step;
    if (--left == 0) left = count, at.column -= count * at.step, std::swap(at, other);
  }

private:
  struct columns {
    const char* column;
    int64_t step;
  };
  static const char* line_of(const T* x) { return reinterpret_cast<const char*>(x); }
  int64_t bytes, count, left, done = 0;
  columns at, other;
};

// Whole columns of both operands meet where they lie: packing B, too, repays only for wide products. Registers take as
// many rows of op(A) as they hold, for which columns of A are laid out side by side; a double complex one fills a
// register by itself.
template<class T> bool meets_in_place(transposition tb, int64_t n) {
  return tb == transposition::none && n % (std::is_same_v<T, float> ? 8 : 4) == 0 && n <= 32;
}
template<class T> int64_t depth_of_panel(int64_t depth) {
  return round_up(depth + std::is_same_v<T, float>, depth_step);
}
template<class T, class Change>
void lay_out_columns(int64_t n, int64_t depth, const Change& change, const T* a, int64_t lda, T* to, int64_t stride) {
  constexpr int64_t L = lanes_per_register<T>;
  for (int64_t i = 0; i < n; i += L) transpose_tile(L, depth, change, a + i * lda, lda, to + i / L * stride, L);
}
// Single precision loads two numbers of a column of B at once and spreads them over a register. So every other column
// of A is a step ahead; the first line serves only those, and the last one the others.
template<class Change>
void lay_out_columns_ahead(
    int64_t n, int64_t depth, const Change& change, const float* a, int64_t lda, float* to, int64_t stride) {
  for (int64_t i = 0; i < n; i += 4, a += 4 * lda, to += stride) {
    const auto line = [&](int64_t at, int64_t l, int64_t next) {
      store(to + 4 * at, change(f32x4{a[l], a[lda + next], a[2 * lda + l], a[3 * lda + next]}));
    };
    line(0, 0, 0), line(depth, depth - 1, depth - 1);
    for (int64_t l = 0; l < depth - 1 && depth <= 4; ++l) line(l + 1, l, l + 1);
    for (int64_t next = 0; next < depth - 1 && depth > 4; next += 4) {
      const int64_t l = std::min(next, depth - 5);
      f32x4 v[] = {load<f32x4>(a + l), load<f32x4>(a + l + 1 + lda), load<f32x4>(a + l + 2 * lda),
          load<f32x4>(a + l + 1 + 3 * lda)};
      transpose_square<4>(v);
#pragma GCC unroll 4
      for (int q = 0; q < 4; ++q) store(to + 4 * (l + 1 + q), change(v[q]));
    }
  }
}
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
// The first or last line, of which only some lanes count.
template<int Lanes>
inline void add_line(const f32x4& a, const f32x4& next, const float* const (&b)[4], detail::tile_sums<f32x4>& sum) {
  const auto add = [](f32x4& sum, const f32x4& a, const float* b) {
    sum += f32x4(_mm_blend_ps(f32x4{}, a * broadcast(*b), Lanes));
  };
  add(sum.s0, a, b[0]), add(sum.s1, a, b[1]), add(sum.s2, a, b[2]), add(sum.s3, a, b[3]);
  add(sum.t0, next, b[0]), add(sum.t1, next, b[1]), add(sum.t2, next, b[2]), add(sum.t3, next, b[3]);
}
// put(row, column, register of sums). With `conjugates`, A's numbers count as conjugated. A function of its own has
// enough registers.
template<class T, class Put>
__attribute__((noinline)) void strips_times_columns(part wanted, int64_t n, int64_t depth, const T* panel,
    int64_t stride, const T* b, int64_t ldb, bool conjugates, columns_ahead<T>& ahead, const Put& put) {
  using R = real_of<T>;
  using V = register_of<T>;
  constexpr bool pairs = std::is_same_v<T, cfloat>, ahead_by_one = std::is_same_v<T, float>;
  constexpr int L = precision<T>.mr, parts = detail::parts<T>, columns = pairs ? 4 : 4 / parts, strips = pairs ? 1 : 2,
                rows = strips * L;
  constexpr int groups = std::is_same_v<T, cdouble> ? 2 : 4;     // of numbers that lie together
  for (int64_t j = 0; j < n; j += columns)
    for (int64_t i = wanted == part::lower ? j / rows * rows : 0; i < n; i += rows) {
      const V *x = reinterpret_cast<const V*>(panel + i / L * stride),
              *y = reinterpret_cast<const V*>(panel + (i / L + strips - 1) * stride);
      const R* number[groups];
      for (int g = 0; g < groups; ++g) number[g] = reinterpret_cast<const R*>(b + (j + g) * ldb);
      detail::tile_sums<V> sums;
      const auto steps = [&](auto some) __attribute__((always_inline)) {
        constexpr int count = decltype(some)::value;
#pragma GCC unroll 8
        for (int l = 0; l < count; ++l) {
          const auto b = [&](int q) { return number[q * groups / 4] + q % (4 / groups) + l * parts; };
          if constexpr (pairs) pair_step(x[l], b(0), b(1), b(2), b(3), sums);
          else detail::tile_step(x[l], y[l], b(0), b(1), b(2), b(3), sums);
        }
        x += count, y += count;
        for (const R*& from : number) from += count * parts;
      };
      int64_t l = depth;
      if constexpr (ahead_by_one) add_line<0b1010>(*x++, *y++, number, sums), --l;
      for (; l >= 8; l -= 8) {
        steps(std::integral_constant<int, 8>());
        for (int q = 0; q < 2 / parts; ++q) ahead.prefetch();
      }
      for (; l > 0; --l) steps(std::integral_constant<int, 1>());
      if constexpr (ahead_by_one) add_line<0b0101>(*x, *y, number, sums);
      const V sum[2][4] = {{sums.s0, sums.s1, sums.s2, sums.s3}, {sums.t0, sums.t1, sums.t2, sums.t3}};
      const auto turned = [=](const V& v) { return conjugates ? conj_parts(v) : v; };
#pragma GCC unroll 4
      for (int q = 0; q < 4; ++q) {
        const V &s = sum[0][q], &t = sum[1][q];
        if constexpr (pairs) {
          const V re = {s[0], t[0], s[2], t[2]}, im = {s[1], t[1], s[3], t[3]};
          put(i, j + q, conjugates ? V(conj_parts(re) + im) : subtract_add(re, im));
        } else if constexpr (!is_complex<T>) put(i, j + q, s), put(i + L, j + q, t);
        else if (q % 2 == 0)
          for (int r = 0; r < 2; ++r)
            put(i + r, j + q / 2, detail::column_of<T>(turned(sum[r][q]), turned(sum[r][q + 1])));
      }
    }
}

// tile := alpha A' B, or with the conjugated A, both k x n.
template<class T>
void columns_in_place(part wanted, bool conjugates, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda,
    const T* b, int64_t ldb, T* tile, int64_t ld, T* room) {
  using V = register_of<T>;
  const int64_t whole = depth_of_product<T>(n, k);
  // Times one, only numbers change that aren't finite: then all is done again.
  for (bool scales = !is_one(alpha);; scales = true) {
    V trouble{};
    for (int64_t l = 0; l < k; l += whole) {
      const int64_t depth = std::min(whole, k - l), wide = precision<T>.mr * depth_of_panel<T>(depth);
      const bool stays = std::is_same_v<T, cdouble> && !scales && reinterpret_cast<uintptr_t>(a) % 16 == 0;
      const int64_t stride = stays ? lda : wide;
      if constexpr (std::is_same_v<T, float>) {
        if (scales) lay_out_columns_ahead(n, depth, scaled<T>(alpha), a + l, lda, room, stride);
        else lay_out_columns_ahead(n, depth, unchanged<T>(), a + l, lda, room, stride);
      } else if (scales && conjugates)
        lay_out_columns(n, depth, element_change<T, true, false>(alpha), a + l, lda, room, stride);
      else if (scales) lay_out_columns(n, depth, scaled<T>(alpha), a + l, lda, room, stride);
      else if (!stays) lay_out_columns(n, depth, unchanged<T>(), a + l, lda, room, stride);
      columns_ahead<T> ahead(n, depth, a + l, lda, b + l, ldb);
      strips_times_columns(wanted, n, depth, stays ? a + l : room, stride, b + l, ldb, conjugates && !scales, ahead,
          [&](int64_t row, int64_t column, const V& sum) {
            T* const to = tile + row + column * ld;
            const V all = l > 0 ? V(sum + load<V>(to)) : sum;
            store(to, all), trouble += all - all;
          });
    }
    if (!is_complex<T> || scales || _mm_movemask_ps(f32x4(trouble == V{})) == 15) return;
  }
}

// tile := alpha op(A) op(B), n x n, or its lower triangle and a little beyond. Every sum is that of a general product,
// but that takes longer to begin. op(A) is packed once; each strip of columns meets the rows that it needs. room:
// room_for_part(n, k) elements on 16 bytes.
template<class T> int64_t room_for_part(int64_t n, int64_t k) {
  return depth_of_panel<T>(depth_of_product<T>(n, k)) * (round_up(n, precision<T>.mr) + per_cache_line<T>);
}
template<class T>
void part_of_product(part wanted, transposition ta, transposition tb, int64_t n, int64_t k, const T& alpha, const T* a,
    int64_t lda, const T* b, int64_t ldb, T* tile, int64_t ld, T* room) {
  using enum transposition;
  constexpr int64_t mr = precision<T>.mr;
  const int64_t columns = wanted == part::square ? n : 4;
  const factor<T> by(alpha);
  if (meets_in_place<T>(tb, n))
    return columns_in_place(wanted, ta == conjugated, n, k, alpha, a, lda, b, ldb, tile, ld, room);
  const int64_t whole = depth_of_product<T>(n, k);
  for (int64_t l = 0; l < k; l += whole) {
    const int64_t depth = std::min(whole, k - l), stride = mr * round_up(depth, depth_step);
    if (ta == none) pack_a<T, none>(n, depth, a + l * lda, lda, room, stride, by);
    else if (ta == transposed) pack_a<T, transposed>(n, depth, a + l, lda, room, stride, by);
    else pack_a<T, conjugated>(n, depth, a + l, lda, room, stride, by);
    T* const scratch = room + round_up(n, mr) / mr * stride;
    const b_operand form = tb == none                          ? b_operand::plain
                           : tb == conjugated && is_complex<T> ? b_operand::plain_conjugated
                                                               : b_operand::plain_transposed;
    for (int64_t j = 0; j < n; j += columns) {
      const int64_t end = std::min(j + columns, n), from = wanted == part::lower ? j : 0;
      block_product<T>{n - from, end - j, depth, room + from / mr * stride, stride,
          tb == none ? b + l + j * ldb : b + j + l * ldb, ldb, form, !std::is_same_v<T, float>, l > 0,
          tile + from + j * ld, ld, reinterpret_cast<real_of<T>*>(scratch)}
          .run();
    }
  }
}

}  // namespace qor
