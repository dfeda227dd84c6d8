// Small triangles on the left side, alone or a few along one diagonal, in single and complex precisions. Rows go in
// pairs, which decides in which order terms are added. Columns of B go in groups of four or more, and the last few one
// by one: those have orders of their own.
#pragma once
#include "blas/gemm/tile_kernel.h"
#include "numeric/caches.h"
#include "triangular_leaf.h"

namespace qor {

// `count` columns of B, a row of them each `step` values, W at a time, and E beside them.
template<int W, int64_t step, class T, int64_t limit> struct column_leaf {
  using E = detail::strip_value<T, W>;
  static constexpr bool alone = W == 1, single = std::is_same_v<T, float>, wide = std::is_same_v<T, cdouble>;
  const leaf_triangle<T, limit>& e;
  T* const b;
  const int64_t count, m = e.order;

  struct strip {
    const column_leaf& all;
    T* const b;
    E row(int64_t i) const { return detail::row_at<W>(b + i * step); }
    void put(int64_t i, const E& x) const { detail::put_row<W>(b + i * step, x); }
    inline __attribute__((always_inline)) auto plus(int64_t i, int64_t k) const {
      return detail::times_row<W>(all.e, i, k, b + k * step);
    }
    auto minus(int64_t i, int64_t k) const { return detail::times_row<W, true>(all.e, i, k, b + k * step); }
    E by_diagonal(int64_t i) const { return all.e.unit ? row(i) : E(all.e(i, i) * row(i)); }
  };
  template<class Body> inline __attribute__((always_inline)) void each_strip(const Body& body) const {
    for (T *at = b, *const end = b + count; at < end; at += W) body(strip{*this, at});
  }

  template<class Sum> inline __attribute__((always_inline)) void solve_row(int64_t i, const Sum& sum) const {
    const divisor<T> by(e.unit ? T{1} : e(i, i));
    each_strip([&](const strip& b) __attribute__((always_inline)) {
      const E x = sum(b);
      e.unit ? b.put(i, x) : put_quotients<W>(b.b + i * step, x, by);
    });
  }

  // A triangle as it is stored: terms in the order of the solution, but whole groups of rows of a unit upper one take
  // those of a far pair the other way round.
  void solve_in_turn() const {
    constexpr int together = alone || wide ? 0 : lanes_per_register<T>;
    for (int64_t s = 0; s < m; ++s) {
      const int64_t i = e.lower ? s : m - 1 - s;
      int64_t turned = 0;
      if constexpr (together > 0)
        if (!e.lower && e.unit) turned = std::max<int64_t>(0, m - (i / together + 1) * together) / 2 * 2;
      solve_row(i, [&](const strip& b) __attribute__((always_inline)) {
        const auto term = [&](int64_t q) { return b.minus(i, e.lower ? q : m - 1 - q); };
        E x = b.row(i);
        for (int64_t q = 0; q < turned; q += 2) x = (x + term(q + 1)) + term(q);
        return sum_of_rows<sum_order{}, E>(s - turned, [&](int64_t q) { return term(turned + q); }, x);
      });
    }
  }

  // A transposed one: by position, the partner's term last; a last row without a partner by rounds of its own.
  template<sum_order Pairs, sum_order Last> void solve_by_position() const {
    for (int64_t s = 0; s < m; ++s) {
      const int64_t i = e.lower ? s : m - 1 - s, others = s / 2 * 2, first = e.lower ? 0 : m - others;
      solve_row(i, [&](const strip& b) __attribute__((always_inline)) {
        const auto term = [&](int64_t q) { return b.minus(i, first + q); };
        if (s + 1 == m && s % 2 == 0) return sum_of_rows<Last, E>(others, term, b.row(i));
        const E x = sum_of_rows<Pairs, E>(others, term, b.row(i));
        return s % 2 ? E(x + b.minus(i, e.lower ? i - 1 : i + 1)) : x;
      });
    }
  }

  // A triangle as it is stored: the partner's term, then pair by pair away from the diagonal.
  void multiply_by_pairs() const {
    const int64_t away = e.lower ? -1 : 1, first = alone || e.lower == e.unit ? 0 : away, second = away - first;
    for (int64_t others = m - 1; others >= 0; --others) {
      const int64_t i = e.lower ? others : m - 1 - others;
      // Some pairs are added up first: in single precision those that no whole register of rows meets.
      const bool joins = !alone && (wide ? e.lower : single && (e.lower ? i >= m - 2 : i % 4 < 2));
      const int64_t between = joins && e.lower ? single : m;
      each_strip([&](const strip& b) __attribute__((always_inline)) {
        E x = b.by_diagonal(i);
        int64_t k = i + away, left = others;
        if ((m - left) % 2 && left) x = x + b.plus(i, k), k += away, --left;
        while (left >= 2) {
          if (joins) x = x + (b.plus(i, k) + b.plus(i, k + away)), left -= 2, k += 2 * away;
          for (const int64_t end = std::max(left % 2, left - 2 * between); left > end; left -= 2, k += 2 * away)
            x = (x + b.plus(i, k + first)) + b.plus(i, k + second);
        }
        b.put(i, left ? x + b.plus(i, k) : x);
      });
    }
  }

  // A transposed one: a pair's sums run over the rows of other pairs by position; the terms of its own rows come before
  // or after them.
  template<sum_order Low, sum_order High = Low> void multiply_by_position() const {
    const E nothing = wide ? -E{} : E{};  // a product of -0 stays one in the widest precision only
    const bool diagonal_last = e.lower && !e.unit;
    for (int64_t others = m - 1; others >= 0; --others) {
      const int64_t i = e.lower ? others : m - 1 - others;
      const bool partner = (m - others) % 2, low = partner != e.lower;
      const int64_t n = others - partner, begin = e.lower ? 0 : m - n;
      each_strip([&](const strip& b) __attribute__((always_inline)) {
        if (n < 0) {  // a last row has none
          if (!e.unit) b.put(i, single && !alone && e.lower ? b.by_diagonal(i) + E{} : b.by_diagonal(i));
          return;
        }
        const auto term = [&](int64_t q) { return b.plus(i, begin + q); };
        E x = diagonal_last ? nothing : b.by_diagonal(i);
        if (!e.lower && partner) x = x + b.plus(i, i + 1);
        x = low ? sum_of_rows<Low, E>(n, term, x) : sum_of_rows<High, E>(n, term, x);
        if (e.lower && partner) x = x + b.plus(i, i - 1);
        b.put(i, diagonal_last ? x + b.by_diagonal(i) : x);
      });
    }
  }
};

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
  template<int64_t step> void give(T* b, int64_t columns) const {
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

// A triangle of `fine` rows or, in several such blocks, up to `limit`: columns of B are brought together once for all
// of them. body(leaf) does a block.
template<task What, int64_t fine, int64_t limit, int Group, class T, class Body>
void by_columns(const triangular<T>& e, const panel<T>& b, const Body& body) {
  constexpr int64_t most = in_first_cache / sizeof(T) / limit,
                    pitch = most + per_cache_line<T>;  // rows apart in the cache too
  constexpr int64_t tile = std::max(4, 2 * lanes_per_register<T>);
  block_of_rows<T, fine, limit> blocks[limit / fine];
  int count = 0;
  for_each_block<What>(e, fine, [&](range r, range rest) { blocks[count++].lay_out(e, What == task::solve, r, rest); });
  alignas(64) T rows[limit * pitch];
  for (int64_t j = 0; j < b.free; j += most) {
    const int64_t columns = std::min(most, b.free - j), grouped = columns / 4 * 4,
                  padded = (columns + tile - 1) / tile * tile;
    T* const from = b.b + j * b.ld;
    // The last few columns pass by themselves: as part of whole registers they would hold up those who read them.
    transpose_tile(grouped, e.order, unchanged<T>{}, from, b.ld, rows, pitch);
    transpose_tile(columns - grouped, e.order, unchanged<T>{}, from + grouped * b.ld, b.ld, rows + grouped, pitch);
    if (count > 1 && padded > columns)
      for (int64_t i = 0; i < e.order; ++i) std::fill(rows + i * pitch + columns, rows + i * pitch + padded, T{});
    for (int q = 0; q < count; ++q) {
      if (What == task::multiply) blocks[q].template give<pitch>(rows, padded);
      const auto& own = blocks[q].own;
      T* const at = rows + blocks[q].r.begin * pitch;
      int64_t done = 0;
      const auto strips = [&]<int W>(int64_t end) __attribute__((always_inline)) {
        if (done < end / W * W)
          body(column_leaf<W, pitch, T, fine>{own, at + done, end / W * W - done}), done = end / W * W;
      };
      strips.template operator()<Group>(grouped);
      if constexpr (Group > 8) strips.template operator()<8>(grouped);
      if constexpr (Group > 4) strips.template operator()<4>(grouped);
      strips.template operator()<1>(columns);
      if (What == task::solve) blocks[q].template give<pitch>(rows, padded);
    }
    transpose_tile(e.order, grouped, unchanged<T>{}, rows, pitch, from, b.ld);
    transpose_tile(e.order, columns - grouped, unchanged<T>{}, rows + grouped, pitch, from + grouped * b.ld, b.ld);
  }
}

// Whether the general products between those blocks add up as by_columns does: they have no odd rows and aren't tiny.
// Double complex ones go block by block: they gain nothing.
template<class T> bool blocks_add_up(const triangular<T>& e, const panel<T>& b, int64_t fine) {
  return !std::is_same_v<T, cdouble> && b.free > 10 && e.order % (4 / detail::parts<T>) == 0 &&
         (e.order % fine == 0 || e.order % fine >= 4);
}

}  // namespace qor
