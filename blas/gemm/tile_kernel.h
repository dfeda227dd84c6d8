// A block of C from two panels. In every precision a depth step of a strip of A is one register. Two strips
// meet four real numbers of B at a time, each spread over a register: eight sums that need no shuffling.
// Complex numbers of B come as their two parts, and only part ways when the sums are written back.
#pragma once
#include "numeric/ordered_sum.h"
#include "panels.h"

namespace qor {

namespace detail {

template<class T> using raw = std::conditional_t<std::is_same_v<real_of<T>, float>, f32x4, f64x2>;
template<class T> inline constexpr int parts = is_complex<T> ? 2 : 1;

// The numbers of B for a tile: Count of them a depth step, Step reals apart. Doubles are spread over a register
// by the load itself, from the strip that they lie in; floats have been spread into the scratch.
template<class R, int Step, int Count> struct b_numbers {
  const R* first;
  const R* at(int64_t l, int i) const { return first + l * Step + i % Count * (std::is_same_v<R, float> ? 4 : 1); }
};

// The sums of a tile: of the first strip with each number, and of the second.
template<class V> struct tile_sums { V s0{}, s1{}, s2{}, s3{}, t0{}, t1{}, t2{}, t3{}; };

// A depth step of the tile: 25 instructions for 16 operations, which the processor starts in little more
// than four cycles. Compilers order the sums so that it takes half as long again.
#define TILE_NUMBER(spread, p, i)                                                                                             \
  spread " %[b" #i "], %[x]\n movap" p " %[x], %[y]\n"                                                                        \
  "mulp" p " %[e], %[x]\n mulp" p " %[f], %[y]\n addp" p " %[x], %[s" #i "]\n addp" p " %[y], %[t" #i "]\n"
#define TILE_STEP(R, V, spread, p, last)                                                                                      \
  inline void tile_step(const V& a, const V& next, const R* b0, const R* b1, const R* b2, const R* b3, tile_sums<V>& sum) {   \
    V e, f, x, y;                                                                                                             \
    asm("movap" p " %[a], %[e]\n movap" p " %[next], %[f]\n"                                                                  \
        TILE_NUMBER(spread, p, 0) TILE_NUMBER(spread, p, 1) TILE_NUMBER(spread, p, 2)                                         \
        last "\n addp" p " %[e], %[s3]\n addp" p " %[f], %[t3]"                                                               \
        : [s0] "+x"(sum.s0), [s1] "+x"(sum.s1), [s2] "+x"(sum.s2), [s3] "+x"(sum.s3), [t0] "+x"(sum.t0), [t1] "+x"(sum.t1),   \
          [t2] "+x"(sum.t2), [t3] "+x"(sum.t3), [e] "=&x"(e), [f] "=&x"(f), [x] "=&x"(x), [y] "=&x"(y)                        \
        : [a] "m"(a), [next] "m"(next), [b0] "m"(*(const V*)b0), [b1] "m"(*(const V*)b1), [b2] "m"(*(const V*)b2),            \
          [b3] "m"(*(const V*)b3));                                                                                           \
  }
TILE_STEP(double, f64x2, "movddup", "d", "movddup %[b3], %[x]\n mulpd %[x], %[e]\n mulpd %[x], %[f]")
TILE_STEP(float, f32x4, "movaps", "s", "mulps %[b3], %[e]\n mulps %[b3], %[f]")
#undef TILE_STEP
#undef TILE_NUMBER

template<int Steps, class V, class Numbers> inline void tile_steps(int64_t l, const V* a, const V* next, const Numbers& b, tile_sums<V>& sum) {
#pragma GCC unroll 8
  for (int64_t q = l; q < l + Steps; ++q) tile_step(a[q], next[q], b.at(q, 0), b.at(q, 1), b.at(q, 2), b.at(q, 3), sum);
}

// The rows of one strip in a column of C, from the sums with the first and the last part of its numbers in B.
template<class T> inline raw<T> column_of(raw<T> first, raw<T> last) {
  if constexpr (std::is_same_v<T, double>) return first;
  else if constexpr (std::is_same_v<T, float>) return __builtin_shuffle(first, (int __attribute__((vector_size(16)))){0, 2, 1, 3});
  else return subtract_add(first, swap_parts(last));
}

// 1 to mr - 1 rows left at the bottom, times a strip of B. They add in orders of their own: by depth modulo 2,
// 4 or 8, and in the last columns, fewer than four, in another than in the rest. Lanes are columns.
template<class T> void leftover_rows(int rows, int64_t depth, const T* a, const T* b, const column_strip& s, bool add, T* c, int64_t ldc) {
  using V = raw<T>;
  constexpr int mr = precision<T>.mr, L = sizeof(V) / sizeof(T);
  const bool last = s.columns < 4;
  const auto columns = [=](int64_t l, int j) { return s.width - j >= L ? load<V>(b + l * s.width + j) : V(load_one((const cfloat*)(b + l * s.width + j))); };
  const auto put = [&](int i, int j, V sum) {
    for (int q = 0; q < L && j + q < s.columns; ++q) {
      T& to = c[i + (s.first + j + q) * ldc];
      const T value = lane<T, L>(sum, q);
      to = add ? value + to : value;
    }
  };
  if constexpr (is_complex<T>) {              // both parts take each step's products at once
    const auto step = [&](V sum, int64_t l, int j) {
      const V x = columns(l, j);
      return subtract_add(sum + broadcast(a[l * mr].re) * x, broadcast(a[l * mr].im) * swap_parts(x));
    };
    for (int j = 0; j < s.columns; j += last ? L : 2 * L) {
      V sum[4] = {};
      int64_t l = 0;
      if (last && depth >= 4) {
        for (; l + 4 <= depth; l += 4)
          for (int t = 0; t < 4; ++t) sum[t] = step(sum[t], l + t, j);
        sum[0] = (sum[0] + sum[2]) + (sum[1] + sum[3]);
      }
      if (last) for (; l < depth; ++l) sum[0] = step(sum[0], l, j);
      else for (; l < depth; ++l) sum[0] = step(sum[0], l, j), sum[1] = step(sum[1], l, j + L);
      put(0, j, sum[0]);
      if (!last) put(0, j + L, sum[1]);
    }
  } else {
    // Some rows times some registers of columns side by side, to hide the latency of the additions.
    const auto sums = [&]<sum_order O, int Rows, int Registers>(int i, int j) {
      using group = lane_group<V, Rows * Registers>;
      const group sum = ordered_sum<O, group>(depth, [&](int64_t l) {
        group products;
#pragma GCC unroll 4
        for (int p = 0; p < Rows * Registers; ++p) products.at[p] = broadcast(a[l * mr + i + p % Rows]) * columns(l, j + p / Rows * L);
        return products;
      }, group{});
      for (int p = 0; p < Rows * Registers; ++p) put(i + p % Rows, j + p / Rows * L, sum.at[p]);
    };
    constexpr bool single = std::is_same_v<T, float>;
    if (!last) {
      const auto all = [&]<int Rows, int Registers>() {
        for (int j = 0; j < s.columns; j += Registers * L) sums.template operator()<single ? sum_order{4, 1, 4} : sum_order{2, 1, 2}, Rows, Registers>(0, j);
      };
      if (single && rows == 3) all.template operator()<3, 1>();
      else if (single && rows == 2) all.template operator()<2, 1>();
      else if (s.columns == 8) all.template operator()<1, 8 / L>();
      else all.template operator()<1, 4 / L>();
    } else
      for (int i = 0; i < rows; ++i)
        for (int j = 0; j < s.columns; j += L)
          if (single && (i > 0 || rows == 3)) sums.template operator()<sum_order{4, 1, 8}, 1, 1>(i, j);
          else sums.template operator()<single ? sum_order{4, 2, 8} : sum_order{2, 4, 8}, 1, 1>(i, j);
  }
}

// All whole strips of A times a tile's columns.
template<class T, bool Add, class Numbers>
void multiply_columns(int64_t m, int64_t depth, const T* a, int64_t a_stride, const Numbers& b, int columns, T* c, int64_t ldc) {
  using V = raw<T>;
  constexpr int mr = precision<T>.mr;
  const auto strip = [=](int64_t row) { return reinterpret_cast<const V*>(a + row / mr * a_stride); };
  for (int64_t i = 0; i + mr <= m; i += 2 * mr) {
    const int strips = i + 2 * mr <= m ? 2 : 1;                  // a single one is taken twice
    if (depth > 64)
      for (int j = 0; j < columns; ++j) __builtin_prefetch(c + i + 2 * mr + j * ldc, 1);
    const V *first = strip(i), *next = strip(i + (strips - 1) * mr);
    tile_sums<V> tile;
    int64_t l = 0;
    for (; l + 8 <= depth; l += 8) tile_steps<8>(l, first, next, b, tile);
    if (l < depth) tile_steps<4>(l, first, next, b, tile);
    const V sum[2][4] = {{tile.s0, tile.s1, tile.s2, tile.s3}, {tile.t0, tile.t1, tile.t2, tile.t3}};
    for (int j = 0; j < columns; ++j)
      for (int s = 0; s < strips; ++s) {
        T* to = c + i + s * mr + j * ldc;
        const V column = column_of<T>(sum[s][j * parts<T>], sum[s][(j + 1) * parts<T> - 1]);
        store(to, Add ? column + load<V>(to) : column);
      }
  }
}

// Up to four numbers a row, each in all lanes of a register.
inline void spread_rows(const float* row, int pitch, int count, int64_t depth, float* to) {
  for (; depth > 0; --depth, row += pitch, to += 16) {
    const f32x4 v = count == 4 ? load<f32x4>(row) : load_one(reinterpret_cast<const cfloat*>(row));
    store(to, f32x4(_mm_shuffle_ps(v, v, 0))), store(to + 4, f32x4(_mm_shuffle_ps(v, v, 0x55)));
    store(to + 8, f32x4(_mm_shuffle_ps(v, v, 0xAA))), store(to + 12, f32x4(_mm_shuffle_ps(v, v, 0xFF)));
  }
}

}  // namespace detail

// C := A B, or C + A B when add is set. A is a panel; B is one too, or a plain matrix of which each strip
// is packed into the scratch as it comes up. k: for a panel the padded depth.
enum class b_operand { panel, plain, plain_transposed, plain_conjugated };
template<class T>
void multiply_block(int64_t m, int64_t n, int64_t k, const T* a, int64_t a_stride, const T* b, int64_t b_stride, b_operand form, bool add,
                    T* c, int64_t ldc, void* scratch) {
  using R = real_of<T>;
  constexpr int mr = precision<T>.mr, parts = detail::parts<T>;
  const int64_t depth = round_up(k, depth_step);
  R* const room = static_cast<R*>(scratch);
  const auto pack = [&](const column_strip& s, int64_t l, int64_t steps, R* to) {
    using enum transposition;
    T* const packed = reinterpret_cast<T*>(to);
    switch (form) {
      case b_operand::panel: break;
      case b_operand::plain: return pack_strip<T, none>(s, steps, b + l, b_stride, packed);
      case b_operand::plain_transposed: return pack_strip<T, transposed>(s, steps, b + l * b_stride, b_stride, packed);
      case b_operand::plain_conjugated: return pack_strip<T, conjugated>(s, steps, b + l * b_stride, b_stride, packed);
    }
  };
  // All strips pass over as many rows of A as half of the second cache holds.
  const int64_t whole = m / mr * mr, piece = std::max<int64_t>(64, (512 * 1024) / (depth * int64_t(sizeof(T))) / 16 * 16);
  for (int64_t i = 0; i < whole; i += piece) {
    const int64_t rows = std::min(piece, whole - i);
    for_each_strip<T>(n, b_stride, depth, [&](const column_strip& s) {
      const R* strip = reinterpret_cast<const R*>(b + s.offset);
      const int width = s.width * parts;                       // in reals, of which a tile takes four
      const auto multiply = [&](int v, auto numbers) {
        const int columns = std::min(4 / parts, s.columns - v / parts);
        const auto into = [&](auto adds) {
          detail::multiply_columns<T, decltype(adds)::value>(rows, depth, a + i / mr * a_stride, a_stride, numbers, columns, c + i + (s.first + v / parts) * ldc, ldc);
        };
        add ? into(std::true_type()) : into(std::false_type());
      };
      if constexpr (std::is_same_v<R, float>) {
        for (int v = 0; v < width; v += 4) {
          const int count = std::min(4, width - v);
          if (form == b_operand::panel) detail::spread_rows(strip + v, width, count, depth, room);
          else
            for (int64_t l = 0, steps; l < k; l += steps) {
              alignas(16) R packed[4 * 64];
              steps = std::min<int64_t>(64, k - l);
              pack({s.first + v / parts, 0, std::min(count / parts, s.columns - v / parts), count / parts}, l, steps, packed);
              detail::spread_rows(packed, count, count, round_up(steps, depth_step), room + 16 * l);
            }
          multiply(v, detail::b_numbers<R, 16, 4>{room});
        }
      } else {
        if (form != b_operand::panel) pack(s, 0, k, room), strip = room;
        switch (width) {
          case 8: multiply(0, detail::b_numbers<R, 8, 4>{strip}), multiply(4, detail::b_numbers<R, 8, 4>{strip + 4}); break;
          case 6: if constexpr (is_complex<T>) multiply(0, detail::b_numbers<R, 6, 4>{strip}), multiply(4, detail::b_numbers<R, 6, 2>{strip + 4}); break;
          case 4: multiply(0, detail::b_numbers<R, 4, 4>{strip}); break;
          default: multiply(0, detail::b_numbers<R, 2, 2>{strip});
        }
      }
    });
  }
  if constexpr (mr > 1)
    if (whole < m)
      for_each_strip<T>(n, b_stride, depth, [&](const column_strip& s) {
        const T* strip = b + s.offset;
        if (form != b_operand::panel) pack(s, 0, k, room), strip = reinterpret_cast<T*>(room);
        detail::leftover_rows(m - whole, k, a + whole / mr * a_stride, strip, s, add, c + whole, ldc);
      });
}

}  // namespace qor
