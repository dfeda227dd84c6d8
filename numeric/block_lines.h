// Lines of small blocks in registers: values side by side, or some way apart.
#pragma once
#include "neighbours.h"

namespace qor {

// What a matrix of blocks is multiplied with, and where the products go.
template<class T> struct dense_operands {
  int64_t columns;
  const T* b;
  int64_t ldb;
  T* c;
  int64_t ldc;
};

// Up to a register of values that stand `stride` apart, zeros behind them.
template<class T> inline register_of<T> load_apart(const T* at, int64_t stride, int count) {
  if constexpr (sizeof(T) == 16) return load<register_of<T>>(at);
  else if constexpr (sizeof(T) == 8)
    return (register_of<T>)f64x2{load<double>(at), count > 1 ? load<double>(at + stride) : 0};
  else return f32x4{at[0], count > 1 ? at[stride] : 0, count > 2 ? at[2 * stride] : 0, count > 3 ? at[3 * stride] : 0};
}

// body<Count>(first) for n neighbours: all at once where their number is known (Whole), else Most times L together,
// then half as many and so on, once each.
template<int Whole, int L, int Most, bool Once = false, class Body>
inline void in_groups(int64_t n, const Body& body, int64_t first = 0) {
  if constexpr (Whole > 0) body.template operator()<Whole>(0);
  else {
    while (first + Most * L <= n) {
      body.template operator()<Most * L>(first);
      first += Most * L;
      if constexpr (Once) break;
    }
    if constexpr (Most > 1) in_groups<0, L, Most / 2, true>(n, body, first);
    else if constexpr (L > 1) {
      const int64_t left = n - first;
      if constexpr (L == 4) {
        if (left == 3) body.template operator()<3>(first);
        if (left == 2) body.template operator()<2>(first);
      }
      if (left == 1) body.template operator()<1>(first);
    }
  }
}

// A line of N values; the last register may have more lanes than that.
template<class T, int N> struct short_line {
  static constexpr int L = lanes_per_register<T>;
  using type = neighbours<T, (N + L - 1) / L * L>;

  template<bool Apart> static type load_from(const T* at, int64_t stride) {
    return type::each([&](int i) {
      return Apart ? load_apart(at + i * L * stride, stride, N - i * L) : load_up_to(at + i * L, N - i * L);
    });
  }
  static void store_to(T* at, const type& x) {
    constexpr int whole = N / L, rest = N % L;
#pragma GCC unroll 4
    for (int i = 0; i < whole; ++i) store(at + i * L, x.part[i]);
    if constexpr (rest == 3) store_first<2>(at + whole * L, x.part[whole]), at[N - 1] = x.part[whole][2];
    else if constexpr (rest > 0) store_first<rest>(at + whole * L, x.part[whole]);
  }
};

}  // namespace qor
