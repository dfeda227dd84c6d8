// Products of depth one, with vectors of any increment in the place of matrices.
#pragma once
#include "gemm.h"
#include "numeric/options.h"
#include "numeric/registers.h"

namespace qor::blas {

// C := alpha x y' + beta C. Elements are x[i * incx], whatever the sign of the increment. For complex values
// letters other than N and T conjugate their vector; for real ones they aren't read.
template<class T>
void rank_one(const char* transx, const char* transy, int64_t m, int64_t n, const T& alpha_at, const T* x, int64_t incx,
    const T* y, int64_t incy, const T& beta_at, T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>;
  using V = register_of<T>;
  if (m <= 0 || n <= 0) return;
  const T alpha = alpha_at, beta = beta_at;                    // either may lie in C
  if (is_zero(alpha)) {
    if (!is_one(beta)) scale(m, n, beta, c, ldc);
    return;
  }
  const auto conjugates = [](const char* letter) {
    return is_complex<T> && transposition_of(*letter) == transposition::conjugated;
  };
  const bool conj_x = conjugates(transx), conj_y = conjugates(transy);
  const auto update = [&](const auto& joined) {                // with what stood in C
    for (int64_t j = 0; j < n; ++j) {
      const factor<T> t(alpha * (conj_y ? conj(y[j * incy]) : y[j * incy]));
      T* const to = c + j * ldc;
      const auto product = [&](V v) {
        if constexpr (is_complex<T>) v = conj_x ? conj_parts(v) : v;
        return t * v;
      };
      int64_t i = 0;
      if (incx == 1)
        for (; i + L <= m; i += L)
          store(to + i, joined(to + i, product(load<V>(x + i)), [](const T* from) { return load<V>(from); }));
      for (; i < m; ++i)
        store_one(
            to + i, joined(to + i, product(load_one(x + i * incx)), [](const T* from) { return load_one(from); }));
    }
  };
  const factor<T> old(beta);
  if (is_zero(beta)) update([](const T*, V product, const auto&) { return product; });
  else if (is_one(beta)) update([](const T* to, V product, const auto& read) { return read(to) + product; });
  else update([&](const T* to, V product, const auto& read) { return old * read(to) + product; });
}

}  // namespace qor::blas
