// C + alpha op(A) op(B) where no extent is over ten: the depth is written out, nothing is set up.
#pragma once
#include <algorithm>
#include <array>

#include "numeric/options.h"
#include "numeric/registers.h"

namespace qor {

inline constexpr int64_t small_limit = 10;

namespace detail {

template<class T> inline register_of<T> load_some(const T* from, int count) {
  register_of<T> v{};
  for (int i = 0; i < count; ++i) set_lane<T, lanes_per_register<T>>(v, i, from[i]);
  return v;
}

template<class T, int K>
void small_product(transposition ta, transposition tb, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb, T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>;
  using V = register_of<T>;
  const bool unit = is_one(alpha);
  const factor<T> scale(alpha);
  V rows[(small_limit + L - 1) / L][K];                // op(A), a register of rows after another
  for (int64_t i = 0; i < m; i += L)
    for (int l = 0; l < K; ++l) {
      const int count = std::min<int64_t>(L, m - i);
      V v{};
      if (ta == transposition::none) v = count == L ? load<V>(a + i + l * lda) : load_some(a + i + l * lda, count);
      else for (int r = 0; r < count; ++r) set_lane<T, L>(v, r, a[l + (i + r) * lda]);
      if constexpr (is_complex<T>) v = ta == transposition::conjugated ? conj_parts(v) : v;
      rows[i / L][l] = v;
    }
  for (int64_t j = 0; j < n; ++j) {
    const auto value = [&](int l) {
      const T x = tb == transposition::none ? b[l + j * ldb] : b[j + l * ldb];
      return factor<T>(K == 1 && !unit ? alpha * (tb == transposition::conjugated ? conj(x) : x) : tb == transposition::conjugated ? conj(x) : x);
    };
    const auto column = [&]<int... l>(std::integer_sequence<int, l...>) {
      const factor<T> t[K] = {value(l)...};
      for (int64_t i = 0; i < m; i += L) {
        const V* x = rows[i / L];
        T* to = c + i + j * ldc;
        const int count = std::min<int64_t>(L, m - i);
        V sum = count == L ? load<V>(to) : load_some(to, count);
        if (unit || K == 1) ((sum = sum + t[l] * x[l]), ...);
        else {
          V products = t[0] * x[0];
          ((products = l == 0 ? products : products + t[l] * x[l]), ...);
          if constexpr (std::is_same_v<T, float> && K >= 4)
            if (count < L && !(ta == transposition::none && tb != transposition::none)) {
              // Single rows at the bottom add their first four products in pairs.
              V paired = (t[0] * x[0] + t[1] * x[1]) + (t[2] * x[2] + t[3] * x[3]);
              for (int q = 4; q < K; ++q) paired = paired + t[q] * x[q];
              const bool by_twos = K == 4 && ta != transposition::none && j == n - 1 && n % 2 == 1;
              products = by_twos && count > 1 ? V(_mm_shuffle_ps(products, paired, _MM_SHUFFLE(3, 2, 1, 0))) : paired;
            }
          sum = sum + scale * products;
        }
        if (count == L) store(to, sum);
        else for (int r = 0; r < count; ++r) to[r] = lane<T, L>(sum, r);
      }
    };
    column(std::make_integer_sequence<int, K>());
  }
}

}  // namespace detail

template<class T>
void gemm_small(char transa, char transb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb, T* c, int64_t ldc) {
  if (is_zero(alpha)) return;
  const auto form = [](char letter) {                  // anything unknown transposes
    return same_letter(letter, 'N') ? transposition::none : is_complex<T> && same_letter(letter, 'C') ? transposition::conjugated : transposition::transposed;
  };
  using product = void(transposition, transposition, int64_t, int64_t, const T&, const T*, int64_t, const T*, int64_t, T*, int64_t);
  static constexpr auto by_depth = []<int... K>(std::integer_sequence<int, K...>) {
    return std::array<product*, small_limit>{detail::small_product<T, K + 1>...};
  }(std::make_integer_sequence<int, small_limit>());
  by_depth[k - 1](form(transa), form(transb), m, n, alpha, a, lda, b, ldb, c, ldc);
}

}  // namespace qor
