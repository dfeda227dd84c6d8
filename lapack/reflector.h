// Householder reflectors, as QR and the Hessenberg reduction generate and apply them.
#pragma once
#include "blas/level2/passes.h"
#include "scalars.h"

namespace qor::lapack {

using namespace blas;

namespace detail {
// The length of n elements of one column. Double complex numbers square the ratio of two sizes first.
template<class T> real_of<T> column_length(int64_t n, const T* x) {
  using R = real_of<T>;
  if constexpr (std::is_same_v<T, double>) return nrm2(n, x, 1);
  constexpr bool square_first = is_complex<T> && sizeof(R) == 8;
  scaled_squares<R> sum;
  for (int64_t k = 0; k < n; ++k) {
    sum.template add<square_first>(real(x[k]));
    if constexpr (is_complex<T>) sum.template add<square_first>(x[k].im);
  }
  return sum.root();
}
}  // namespace detail

// H = I - tau v v' with v(1) = 1: its conjugate transpose turns the n elements (alpha, x) into (beta, 0), beta real.
// beta replaces alpha, the rest of v replaces x; the result is tau, 0 where nothing is to do. A complex alpha alone is
// turned into a real one. Real elements are divided, or ByReciprocal multiplied; complex ones always the latter.
template<bool ByReciprocal, class T> T make_reflector(int64_t n, T& alpha, T* x) {
  using R = real_of<T>;
  constexpr R least = safe_minimum<R> / relative_precision<R>;
  if (!is_complex<T> && n <= 1) return T{};
  R rest = detail::column_length(n - 1, x);
  if (rest == 0 && imag(alpha) == 0) return T{};

  const auto new_diagonal = [&] {
    const R length = is_complex<T> ? hypotenuse(real(alpha), imag(alpha), rest) : hypotenuse(real(alpha), rest);
    return real(alpha) >= 0 ? -length : length;
  };
  R beta = new_diagonal();
  const bool tiny = std::abs(beta) < least;  // once is enough
  if (tiny) {
    for (int64_t k = 0; k < n - 1; ++k) x[k] = x[k] * (1 / least);
    alpha = alpha * (1 / least);
    rest = detail::column_length(n - 1, x), beta = new_diagonal();
  }

  T tau, pivot = alpha;
  if constexpr (is_complex<T>) tau = {(beta - alpha.re) / beta, -alpha.im / beta}, pivot.re = alpha.re - beta;
  else tau = (beta - alpha) / beta, pivot = alpha - beta;
  if constexpr (ByReciprocal || is_complex<T>) {
    const T factor = smith_reciprocal(pivot);
    for (int64_t k = 0; k < n - 1; ++k) x[k] = x[k] * factor;
  } else
    for (int64_t k = 0; k < n - 1; ++k) x[k] = x[k] / pivot;
  alpha = T{};
  if (tiny) beta = beta * least;
  if constexpr (is_complex<T>) alpha.re = beta;
  else alpha = beta;
  return tau;
}

namespace detail {
// conj(column) * v for K columns. The order is promised; sums that go abreast don't wait for each other.
template<class T, int K> void project(int64_t rows, const T* const (&column)[K], const T* v, T* to) {
  T s[K] = {};
  if constexpr (!is_complex<T>) sums<std::is_same_v<T, double> ? alone<T> : running>(rows, column, v, s);
  else {
    constexpr int L = lanes_per_register<T>;
    register_of<T> sum[K] = {};
    for (int64_t r = 0; r < rows; ++r)
      for (int c = 0; c < K; ++c) sum[c] = factor<T>(conj(column[c][r])).add_by_parts(sum[c], load_one(v + r));
    for (int c = 0; c < K; ++c) s[c] = lane<T, L>(sum[c], 0);
  }
  std::copy_n(s, K, to);
}
}  // namespace detail

// The columns of C lose tau' v (v' C): with tau = 0, too, which spreads a NaN.
template<class T> void apply_reflector(int64_t rows, int64_t columns, const T* v, T tau, T* c, int64_t ldc, T* work) {
  int64_t j = 0;
  const auto next = [&](auto count) {
    const T* column[count];
    for (int q = 0; q < count; ++q) column[q] = c + (j + q) * ldc;
    detail::project(rows, column, v, work + j);
    j += count;
  };
  while (j + 4 <= columns) next(std::integral_constant<int, 4>{});
  while (j < columns) next(std::integral_constant<int, 1>{});
  for (j = 0; j < columns; ++j) {
    const T by[1] = {conj(work[j]) * -conj(tau)}, *const from[1] = {v};
    update(rows, from, by, contiguous<T>{c + j * ldc});
  }
}

}  // namespace qor::lapack
