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

// The columns that a long sum goes on with: asked for line by line while what lies before them is added up.
template<class T> class columns_ahead {
 public:
  columns_ahead(int64_t count, int64_t depth, const T* a, int64_t lda, const T* b, int64_t ldb)
      : bytes(depth * sizeof(T)), count(count), left(count), at{line_of(a + depth), lda * int64_t(sizeof(T))}, other{line_of(b + depth), ldb * int64_t(sizeof(T))} {}
  void ask() {
    __builtin_prefetch(at.column + done);
    if ((done += 64) < bytes) return;
    done = 0, at.column += at.step;
    if (--left == 0) left = count, at.column -= count * at.step, std::swap(at, other);
  }

 private:
  struct columns { const char* column; int64_t step; };
  static const char* line_of(const T* x) { return reinterpret_cast<const char*>(x); }
  int64_t bytes, count, left, done = 0;
  columns at, other;
};

// Whole strips of a packed A meet the columns of a plain B where they lie: packing those, too, repays only for wide products.
// Single precision takes two numbers of B at once, as a complex one has them; real columns are packed for it.
template<class T> bool meets_in_place(transposition tb, int64_t n) {
  return tb == transposition::none && n % (std::is_same_v<T, float> ? 8 : 4) == 0 && n <= 32;
}
inline void pair_step(const f32x4& a, const float* b0, const float* b1, const float* b2, const float* b3, detail::tile_sums<f32x4>& sum) {
  const f32x4 crossed = swapped_copy(a);
  detail::tile_part(a, crossed, b0, sum.s0, sum.t0);
  detail::tile_part(a, crossed, b1, sum.s1, sum.t1);
  detail::tile_part(a, crossed, b2, sum.s2, sum.t2);
  detail::last_tile_part(a, crossed, b3, sum.s3, sum.t3);
}
template<class T>
void strips_times_columns(part wanted, int64_t n, int64_t depth, const T* panel, int64_t stride, const T* b, int64_t ldb, bool add, T* tile, int64_t ld,
                          columns_ahead<T>& ahead) {
  using R = real_of<T>;
  using V = register_of<T>;
  constexpr bool pairs = sizeof(R) == 4, real_pairs = std::is_same_v<T, float>;
  constexpr int L = precision<T>.mr, parts = detail::parts<T>, columns = (pairs ? 8 : 4) / parts, strips = pairs ? 1 : 2, rows = strips * L;
  constexpr int step = real_pairs ? L : parts, groups = real_pairs || std::is_same_v<T, cdouble> ? 2 : 4;     // of numbers that lie together
  for (int64_t j = 0; j < n; j += columns)
    for (int64_t i = wanted == part::lower ? j / rows * rows : 0; i < n; i += rows) {
      const V *x = reinterpret_cast<const V*>(panel + i / L * stride), *y = reinterpret_cast<const V*>(panel + (i / L + strips - 1) * stride);
      const R* number[groups];
      for (int g = 0; g < groups; ++g) number[g] = reinterpret_cast<const R*>(b + (j / (real_pairs ? L : 1) + g) * ldb);
      detail::tile_sums<V> sums;
      const auto steps = [&](auto some) __attribute__((always_inline)) {
        constexpr int count = decltype(some)::value, at[] = {0, groups == 4 ? 0 : real_pairs ? 2 : 1};
#pragma GCC unroll 8
        for (int l = 0; l < count; ++l) {
          const auto b = [&](int q) { return number[q * groups / 4] + at[q % (4 / groups)] + l * step; };
          if constexpr (pairs) pair_step(x[l], b(0), b(1), b(2), b(3), sums);
          else detail::tile_step(x[l], y[l], b(0), b(1), b(2), b(3), sums);
        }
        x += count, y += count;
        for (const R*& from : number) from += count * step;
      };
      int64_t l = depth;
      for (; l >= 8; l -= 8) {
        steps(std::integral_constant<int, 8>());
        for (int q = 0; q < 2 / parts; ++q) ahead.ask();
      }
      for (; l > 0; --l) steps(std::integral_constant<int, 1>());
      const V sum[2][4] = {{sums.s0, sums.s1, sums.s2, sums.s3}, {sums.t0, sums.t1, sums.t2, sums.t3}};
      const auto put = [&](int64_t row, int64_t column, const V& all) {
        T* const to = tile + row + column * ld;
        store(to, add ? all + load<V>(to) : all);
      };
#pragma GCC unroll 4
      for (int q = 0; q < 4; ++q) {
        const V &s = sum[0][q], &t = sum[1][q];
        if constexpr (real_pairs) {                     // rows and columns lie in the order 0, 2, 1, 3
          const int64_t column = j + q / 2 * L + q % 2;
          put(i, column, _mm_shuffle_ps(s, t, 0x88)), put(i, column + 2, _mm_shuffle_ps(t, s, 0xdd));
        } else if constexpr (pairs) put(i, j + q, subtract_add(V{s[0], t[0], s[2], t[2]}, V{s[1], t[1], s[3], t[3]}));
        else if (q % parts == 0)
          for (int r = 0; r < 2; ++r) put(i + r * L, j + q / parts, detail::column_of<T>(sum[r][q], sum[r][q + parts - 1]));
      }
    }
}

// tile := alpha op(A) op(B), n x n, or its lower triangle and a little beyond. Every sum is that of a general product, but
// that takes longer to begin. op(A) is packed once; each strip of columns meets the rows that it needs.
// room: room_for_part(n, k) elements on 16 bytes.
template<class T> int64_t room_for_part(int64_t n, int64_t k) {
  const int64_t depth = round_up(depth_of_product<T>(n, k), depth_step);
  return (round_up(n, precision<T>.mr) + std::max<int64_t>(64 / sizeof(T), std::is_same_v<T, float> && n <= 32 ? n : 0)) * depth;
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
      columns_ahead<T> ahead(n, depth, a + l, lda, b + l, ldb);
      if constexpr (std::is_same_v<T, float>) {
        float* const columns = room + n / mr * stride;
        pack_a<T, transposed>(n, depth, b + l, ldb, columns, stride, unscaled());
        strips_times_columns(wanted, n, depth, room, stride, columns, stride, l > 0, tile, ld, ahead);
      } else strips_times_columns(wanted, n, depth, room, stride, b + l, ldb, l > 0, tile, ld, ahead);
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
