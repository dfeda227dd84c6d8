// Few rows of a panel of A against a transposed B too large for the second cache: lanes run along the columns of B, as
// long as they are, while the sums wait in the cache.
#pragma once
#include "column_products.h"
#include "numeric/caches.h"

namespace qor::blas::detail {

template<class T> struct few_long_rows {
  using R = real_of<T>;
  static constexpr int mr = precision<T>.mr, parts = detail::parts<T>;
  int m;
  int64_t k;
  const T* a;
  int64_t a_stride;
  const T* b;
  int64_t b_stride;
  bool add;
  T* c;
  int64_t ldc;

  // Odd real rows that add up without padding need a whole number of rounds.
  static bool pays(int64_t m, int64_t n, int64_t k, bool pads) {
    constexpr int64_t large =
        in_second_cache / (mr == 4 ? 4 : 1);  // single numbers straight from a matrix need a shuffle each
    return m <= 8 && n * k * int64_t(sizeof(T)) > large && (m % mr == 0 || is_complex<T> || pads || k % mr == 0);
  }

  // The first columns of C, a multiple of four.
  __attribute__((noinline)) void multiply(int64_t columns) const {  // its sums take much of the stack
    waiting_sums<T> sums;
    constexpr int64_t piece = sums.length;
    const int whole = m / mr * mr, odd = m - whole;
    // An odd row has a sum for each lane of its order.
    const auto value = [&](int64_t l, int i) {
      return a + i / mr * a_stride + l * mr + (mr == 4 && i < whole ? i % 4 / 2 + i % 2 * 2 : i % mr);
    };
    column_products<R> products;
    const int at_once = products.at_once(b_stride * parts);
    const int64_t together = at_once * (odd > 0 && !is_complex<T> ? mr : 1);  // so that each lane gets as many
    for (int64_t j = 0; j < columns; j += piece / parts) {
      const int64_t width = std::min(piece / parts, columns - j) * parts;
      sums.clear(whole * parts + odd * (is_complex<T> ? 1 : mr), width);
      for (int64_t l0 = 0; l0 < k; l0 += together) {
        const int64_t end = std::min(k, l0 + together);
        const R* const first = reinterpret_cast<const R*>(b + j + l0 * b_stride);
        for (int64_t l = l0; l < end; l += at_once) {
          const int steps = std::min<int64_t>(at_once, end - l);
          for (int s = 0; s < steps; ++s)
            for (int i = 0; i < whole * parts; ++i)
              products.set(s, i, reinterpret_cast<const R*>(value(l + s, i / parts))[i % parts]);
          if (whole > 0)
            products.add(width, steps, whole * parts, first + (l - l0) * b_stride * parts, b_stride * parts,
                sums.from(0), sums.step);
          if constexpr (std::is_same_v<T, cfloat>)
            if (odd > 0)
              add_odd_row(width / parts, steps, value(l, whole), b + j + l * b_stride,
                  reinterpret_cast<T*>(sums.at[whole * parts]));
        }
        if constexpr (!is_complex<T>)
          for (int r = 0; r < mr && odd > 0 && l0 + r < end; ++r) {
            const int share = (end - l0 - r + mr - 1) / mr;
            for (int s = 0; s < share; ++s)
              for (int q = 0; q < odd; ++q) products.set(s, q, *value(l0 + r + s * mr, whole + q));
            products.add(width, share, odd, first + r * b_stride, mr * b_stride, sums.from(whole + r * odd), sums.step);
          }
      }
      for (int64_t q = 0; q < width / parts; ++q) {
        T* const to = c + (j + q) * ldc;
        const auto put = [&](int i, T sum) { to[i] = add ? sum + to[i] : sum; };
        for (int i = 0; i < whole; ++i) put(i, sums.element(q, i));
        if constexpr (std::is_same_v<T, cfloat>)
          if (odd > 0) put(whole, reinterpret_cast<const T*>(sums.at[whole * parts])[q]);
        if constexpr (!is_complex<T>)
          for (int i = 0; i < odd; ++i) {
            const auto lane = [&](int r) { return sums.at[whole + r * odd + i][q]; };
            if constexpr (mr == 4) put(whole + i, (lane(0) + lane(2)) + (lane(1) + lane(3)));
            else put(whole + i, lane(0) + lane(1));
          }
      }
    }
  }

private:
  // The odd row of complex numbers, times `columns` of B, a multiple of four: both
  // parts take each step's products at once.
  __attribute__((noinline)) void add_odd_row(int64_t columns, int steps, const T* row, const T* from, T* sums) const {
    constexpr int abreast = 4, L = lanes_per_register<T>;
    using V = register_of<T>;
    const auto some = [&]<int Registers>(int64_t q) {
      V sum[Registers];
#pragma GCC unroll 4
      for (int r = 0; r < Registers; ++r) sum[r] = load<V>(sums + q + r * L);
      for (int l = 0; l < steps; ++l) {
        const factor<T> t(row[l * mr]);
#pragma GCC unroll 4
        for (int r = 0; r < Registers; ++r) sum[r] = t.add_by_parts(sum[r], load<V>(from + l * b_stride + q + r * L));
      }
#pragma GCC unroll 4
      for (int r = 0; r < Registers; ++r) store(sums + q + r * L, sum[r]);
    };
    int64_t q = 0;
    for (; q + abreast * L <= columns; q += abreast * L) some.template operator()<abreast>(q);
    if (q < columns) some.template operator()<abreast / 2>(q);
  }
};

}  // namespace qor::blas::detail
