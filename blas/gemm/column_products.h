// Products of a matrix too large for the caches and a thin one. Memory is fastest by whole columns, some of them side
// by side, while the sums wait in the cache for the next ones.
#pragma once
#include "numeric/caches.h"
#include "tile_kernel.h"

namespace qor::blas {

// Sixteen columns x of the large matrix at a time, times up to sixteen numbers each. Everything is real: complex
// matrices take part as their parts.
template<class R> struct column_products {
  static constexpr int steps = 16, most = 16, twice = 8 / sizeof(R);
  using V = register_of<R>;
  static constexpr int L = lanes_per_register<R>;
  alignas(16) R number[steps][most * twice];
  // Columns whole pages apart compete for the same lines of the first cache, which holds only half of them then.
  static int at_once(int64_t ldx) { return ldx * sizeof(R) % border(4096, 64) == 0 ? steps / 2 : steps; }

  void set(int l, int i, R x) {
    for (int t = 0; t < twice; ++t) number[l][i * twice + t] = x;
  }
  // sums(r, i) += x(r, l) number(l, i), l = 0, 1, ... one by one. The rows fill registers.
  void add(int64_t rows, int depth, int count, const R* x, int64_t ldx, R* sums, int64_t lds) const {
    int64_t r = 0;
    const auto prefetch = [&] QOR_INLINE {  // or compilers take it for a call without effect
      const int64_t ahead = r + 512 / sizeof(R);
      const R* const next =
          ahead < rows ? x + ahead : x + (ahead - rows) + depth * ldx;  // at last where the next columns begin
      for (int l = 0; l < depth; ++l) __builtin_prefetch(next + l * ldx);
    };
    if (count == 1)
      for (; r + 4 * L <= rows; r += 4 * L) prefetch(), wide_tile(depth, x + r, ldx, sums + r);
    for (; r + 2 * L <= rows; r += 2 * L) {
      if (r % per_cache_line<R> == 0) prefetch();
      tiles(depth, count, x + r, ldx, sums + r, lds, L);
    }
    if (r < rows) tiles(depth, count, x + r, ldx, sums + r, lds, 0);
  }

private:
  // Two registers of rows, `next` apart: 0 if there is but one, which is then taken twice.
  template<int Count> void tile(int i, int depth, const R* x, int64_t ldx, R* to, int64_t lds, int64_t next) const {
    V s[Count], t[Count];
#pragma GCC unroll 6
    for (int q = 0; q < Count; ++q) s[q] = load<V>(to + q * lds), t[q] = load<V>(to + q * lds + next);
    const R* b = number[0] + i * twice;
    const auto step = [&] QOR_INLINE {
      asm("" : "+r"(x));  // or the compiler keeps a pointer for every column
      const V e = load<V>(x), f = load<V>(x + next);
#pragma GCC unroll 6
      for (int q = 0; q < Count - 1; ++q) detail::tile_part(e, f, b + q * twice, s[q], t[q]);
      detail::last_tile_part(e, f, b + (Count - 1) * twice, s[Count - 1], t[Count - 1]);
      x += ldx, b += most * twice;
    };
    int l = 0;
    for (; l + 4 <= depth; l += 4) step(), step(), step(), step();
    for (; l < depth; ++l) step();
#pragma GCC unroll 6
    for (int q = 0; q < Count; ++q) store(to + q * lds, s[q]), store(to + q * lds + next, t[q]);
  }
  // One number a step, for four registers of rows.
  void wide_tile(int depth, const R* x, int64_t ldx, R* to) const {
    V s0 = load<V>(to), s1 = load<V>(to + L), s2 = load<V>(to + 2 * L), s3 = load<V>(to + 3 * L);
    for (int l = 0; l < depth; ++l, x += ldx) {
      const V y = V(_mm_loaddup_pd(reinterpret_cast<const double*>(number[l])));
      s0 += load<V>(x) * y, s1 += load<V>(x + L) * y, s2 += load<V>(x + 2 * L) * y, s3 += load<V>(x + 3 * L) * y;
    }
    store(to, s0), store(to + L, s1), store(to + 2 * L, s2), store(to + 3 * L, s3);
  }
  void tiles(int depth, int count, const R* x, int64_t ldx, R* sums, int64_t lds, int64_t next) const {
    int i = 0;
    const auto some = [&]<int Count>() { tile<Count>(i, depth, x, ldx, sums + i * lds, lds, next), i += Count; };
    while (count - i > 6) some.template operator()<4>();
    switch (count - i) {
      case 1: return some.template operator()<1>();
      case 2: return some.template operator()<2>();
      case 3: return some.template operator()<3>();
      case 4: return some.template operator()<4>();
      case 5: return some.template operator()<5>();
      case 6: return some.template operator()<6>();
    }
  }
};

// The sums that wait: up to eight rows or columns of C, the parts of complex numbers apart.
template<class T> struct waiting_sums {
  using R = real_of<T>;
  static constexpr int parts = detail::parts<T>, most = 16;
  static constexpr int64_t length = on_stack / most / sizeof(R);  // reals of each
  static constexpr int64_t step = length + 128 / sizeof(R);  // or all would compete for the same lines of the cache
  alignas(16) R at[most][step];

  R* from(int i) { return reinterpret_cast<R*>(at) + i * step; }  // not of one row alone, as compilers take at[i]
  void clear(int count, int64_t reals) {
    for (int i = 0; i < count; ++i) std::fill_n(at[i], reals, R(0));
  }
  T element(int64_t q, int i) const {
    if constexpr (is_complex<T>) {
      const R *re = at[2 * i] + 2 * q, *im = at[2 * i + 1] + 2 * q;  // what the thin matrix's two parts have made
      return {re[0] - im[1], re[1] + im[0]};
    } else return at[i][q];
  }
};

// Adds up terms that alpha has scaled; each(use) then calls use(before, after) for all sums. A product by one changes
// nothing, and one by 1 + 0i only signs of zeros and values with an infinite part: that is formed if it could show, in
// a sum that starts at a negative zero or has no finite end. Short sums repay no such care.
template<class T, class Add, class Each>
inline QOR_INLINE void add_scaled(const T& alpha, int64_t depth, const Add& add, const Each& each) {
  if (is_one(alpha) && depth >= 32) {
    add(std::false_type());
    bool shows = false;
    if constexpr (is_complex<T>) {
      const auto check = [&](real_of<T> before, real_of<T> after) {
        shows |= (before == 0 && std::signbit(before)) || !std::isfinite(after);
      };
      each([&](T before, T after) { check(before.re, after.re), check(before.im, after.im); });
    }
    if (!shows) return;
  }
  add(std::true_type());
}

}  // namespace qor::blas
