// A block of C from two panels. In every precision a depth step of A is one register and a full strip of B
// four items of 16 bytes, so one loop serves all: each item times the register and times its reverse.
// Real and complex values only part ways when the sums are written back.
#pragma once
#include "numeric/ordered_sum.h"
#include "panels.h"

namespace qor {

namespace detail {

template<class T> using raw = std::conditional_t<std::is_same_v<real_of<T>, float>, f32x4, f64x2>;
inline f64x2 reversed(f64x2 v) { return _mm_shuffle_pd(v, v, 1); }
inline f32x4 reversed(f32x4 v) { return _mm_shuffle_ps(v, v, 0x1B); }

// Multiplies straight from memory: the compiler would hold the item in a register, which costs 5 %.
inline f64x2 times(f64x2 v, const f64x2& item) { asm("mulpd %1, %0" : "+x"(v) : "m"(item)); return v; }
inline f32x4 times(f32x4 v, const f32x4& item) { asm("mulps %1, %0" : "+x"(v) : "m"(item)); return v; }

template<int Items, class V>
inline __attribute__((always_inline)) void accumulate(const V* a, const V* b, int64_t depth, V (&straight)[Items], V (&crossed)[Items]) {
#pragma GCC unroll 4
  for (int64_t l = 0; l < depth; ++l) {
    const V e = a[l], r = reversed(e);
#pragma GCC unroll 4
    for (int i = 0; i < Items; ++i) {
      const V& item = b[l * Items + i];
      const V s = times(e, item), x = times(r, item);
      straight[i] += s, crossed[i] += x;
    }
  }
}

// The rows of the tile, column by column: a register for each column of the item.
template<class T> inline auto columns_of(raw<T> s, raw<T> x) {
  struct { raw<T> of[is_complex<T> ? 1 : 2]; } column;
  if constexpr (std::is_same_v<T, double>) column.of[0] = _mm_unpacklo_pd(s, x), column.of[1] = _mm_unpackhi_pd(x, s);
  else if constexpr (std::is_same_v<T, float>) {
    const f32x4 even = _mm_shuffle_ps(s, x, _MM_SHUFFLE(0, 2, 2, 0)), odd = _mm_shuffle_ps(x, s, _MM_SHUFFLE(3, 1, 1, 3));
    column.of[0] = even, column.of[1] = odd;
  } else if constexpr (std::is_same_v<T, cdouble>) {
    column.of[0] = _mm_unpacklo_pd(_mm_hsub_pd(s, s), _mm_hadd_pd(x, x));
  } else {                                    // s: products of row 0, then of row 1; x: of row 1, then of row 0
    const f32x4 re = _mm_hsub_ps(s, s), im = _mm_hadd_ps(x, x);
    column.of[0] = _mm_unpacklo_ps(re, reversed(im));
  }
  return column;
}

// 1 to mr - 1 rows left at the bottom. They add in orders of their own: by depth modulo 2, 4 or 8.
template<class T, int Items>
void leftover_rows(int rows, int64_t depth, const raw<T>* a, const raw<T>* b, const column_strip& s, bool add, T* c, int64_t ldc) {
  using V = raw<T>;
  const bool last = s.columns < 4;
  const auto put = [&](int i, int j, T sum) {
    T& to = c[i + (s.first + j) * ldc];
    to = add ? sum + to : sum;
  };
  for (int p = 0; p < Items; ++p) {
    if constexpr (std::is_same_v<T, double>) {
      const auto terms = [&](int64_t l) { return V(_mm_movedup_pd(a[l])) * b[l * Items + p]; };
      const V sum = last ? ordered_sum<sum_order{2, 4, 8}, V>(depth, terms, V{}) : ordered_sum<sum_order{2, 1, 2}, V>(depth, terms, V{});
      for (int j = 0; j < 2 && 2 * p + j < s.columns; ++j) put(0, 2 * p + j, sum[j]);
    } else if constexpr (std::is_same_v<T, float>) {
      for (int i = 0; i < rows; i += 2) {     // two rows by two columns
        const auto terms = [&](int64_t l) { return V(i == 0 ? _mm_unpacklo_ps(a[l], a[l]) : _mm_unpackhi_ps(a[l], a[l])) * b[l * Items + p]; };
        V sum;
        if (!last) sum = ordered_sum<sum_order{4, 1, 4}, V>(depth, terms, V{});
        else {
          sum = ordered_sum<sum_order{4, 1, 8}, V>(depth, terms, V{});
          if (rows < 3) sum = _mm_shuffle_ps(ordered_sum<sum_order{4, 2, 8}, V>(depth, terms, V{}), sum, _MM_SHUFFLE(3, 2, 1, 0));
        }
        for (int r = 0; r < 2 && i + r < rows; ++r)
          for (int j = 0; j < 2 && 2 * p + j < s.columns; ++j) put(i + r, 2 * p + j, sum[2 * r + j]);
      }
    } else if constexpr (std::is_same_v<T, cfloat>) {   // both parts take each step's products at once
      const auto step = [&](V sum, int64_t l) {
        const V x = b[l * Items + p];
        return subtract_add(sum + V(_mm_shuffle_ps(a[l], a[l], 0)) * x, V(_mm_shuffle_ps(a[l], a[l], 0x55)) * swap_parts(x));
      };
      V sum[4] = {};
      int64_t l = 0;
      if (last && depth >= 4) {
        for (; l + 4 <= depth; l += 4)
          for (int t = 0; t < 4; ++t) sum[t] = step(sum[t], l + t);
        sum[0] = (sum[0] + sum[2]) + (sum[1] + sum[3]);
      }
      for (; l < depth; ++l) sum[0] = step(sum[0], l);
      put(0, p, {sum[0][0], sum[0][1]});
    }
  }
}

template<class T, int Items, bool Add, bool Whole>
void multiply_strip(int64_t m, int64_t depth, int64_t leftover_depth, const T* a, int64_t a_stride, const raw<T>* b, const column_strip& s, T* c, int64_t ldc) {
  using V = raw<T>;
  constexpr int mr = precision<T>.mr, per_item = is_complex<T> ? 1 : 2;
  int64_t i = 0;
  T* const first = c + s.first * ldc;
  for (; i + mr <= m; i += mr, a += a_stride) {
    V straight[Items] = {}, crossed[Items] = {};
    accumulate<Items>(reinterpret_cast<const V*>(a), b, depth, straight, crossed);
    T* to = first + i;
#pragma GCC unroll 4
    for (int p = 0; p < Items; ++p) {
      const auto column = columns_of<T>(straight[p], crossed[p]);
#pragma GCC unroll 2
      for (int j = 0; j < per_item; ++j, to += ldc)
        if (Whole || p * per_item + j < s.columns) store(to, Add ? column.of[j] + load<V>(to) : column.of[j]);
    }
  }
  if constexpr (mr > 1)
    if (i < m) leftover_rows<T, Items>(m - i, leftover_depth, reinterpret_cast<const V*>(a), b, s, Add, c + i, ldc);
}

// Items of single precision hold their 8 bytes twice. Their source may be the upper half of the room they
// end up in: they are spread forwards.
inline void double_up(void* items, const void* source, int64_t count) {
  f32x4* to = static_cast<f32x4*>(items);
  const char* from = static_cast<const char*>(source);
  for (; count > 1; count -= 2, from += 16, to += 2) {
    const f32x4 two = load<f32x4>(from);
    to[0] = _mm_movelh_ps(two, two), to[1] = _mm_movehl_ps(two, two);
  }
  if (count > 0) to[0] = _mm_castpd_ps(_mm_loaddup_pd(reinterpret_cast<const double*>(from)));
}

}  // namespace detail

// C := A B, or C + A B when add is set. A is a panel; B is one too, or a plain matrix of which each strip
// is packed into the scratch as it comes up. k: for a panel the padded depth.
enum class b_operand { panel, plain, plain_transposed, plain_conjugated };
template<class T>
void multiply_block(int64_t m, int64_t n, int64_t k, const T* a, int64_t a_stride, const T* b, int64_t b_stride, b_operand form, bool add,
                    T* c, int64_t ldc, void* scratch) {
  using V = detail::raw<T>;
  constexpr int mr = precision<T>.mr;
  constexpr bool doubled = std::is_same_v<real_of<T>, float>;
  const int64_t depth = round_up(k, depth_step);
  // All strips pass over as many rows of A as the second cache holds beside them.
  const int64_t piece = std::max<int64_t>(64, (640 * 1024) / (depth * int64_t(sizeof(T))) / 16 * 16);
  for (int64_t i = 0; i < m; i += piece, a += piece / mr * a_stride, c += piece) {
    const int64_t rows = std::min(piece, m - i);
    for_each_strip<T>(n, b_stride, depth, [&](const column_strip& s) {
      const int64_t bytes = s.width * depth * sizeof(T);
      T* packed = reinterpret_cast<T*>(static_cast<char*>(scratch) + (doubled ? bytes : 0));
      switch (form) {
        case b_operand::panel: break;
        case b_operand::plain: pack_strip<T, transposition::none>(s, k, b, b_stride, packed); break;
        case b_operand::plain_transposed: pack_strip<T, transposition::transposed>(s, k, b, b_stride, packed); break;
        case b_operand::plain_conjugated: pack_strip<T, transposition::conjugated>(s, k, b, b_stride, packed); break;
      }
      const T* strip = form == b_operand::panel ? b + s.offset : packed;
      if constexpr (doubled) detail::double_up(scratch, strip, bytes / 8);
      const V* items = static_cast<const V*>(doubled ? scratch : static_cast<const void*>(strip));
      const auto run = [&](auto count) {
        constexpr int Items = decltype(count)::value;
        constexpr bool whole = is_complex<T> || Items == 4;
        if (add) detail::multiply_strip<T, Items, true, whole>(rows, depth, k, a, a_stride, items, s, c, ldc);
        else detail::multiply_strip<T, Items, false, whole>(rows, depth, k, a, a_stride, items, s, c, ldc);
      };
      switch (is_complex<T> ? s.width : s.width / 2) {
        case 4: run(std::integral_constant<int, 4>()); break;
        case 3: if constexpr (is_complex<T>) run(std::integral_constant<int, 3>()); break;
        case 2: run(std::integral_constant<int, 2>()); break;
        default: run(std::integral_constant<int, 1>());
      }
    });
  }
}

}  // namespace qor
