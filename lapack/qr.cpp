// QR factorization of small matrices: one reflector a column, applied at once to the columns on its right.
#include "blas/level2/passes.h"
#include "qor_lapack_qr_svd.h"
#include "reflector.h"

namespace qor::lapack {
namespace {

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

// The columns of C lose tau' v (v' C): with tau = 0, too, which spreads a NaN.
template<class T> void apply_reflector(int64_t rows, int64_t columns, const T* v, T tau, T* c, int64_t ldc, T* work) {
  int64_t j = 0;
  const auto next = [&](auto count) {
    const T* column[count];
    for (int q = 0; q < count; ++q) column[q] = c + (j + q) * ldc;
    project(rows, column, v, work + j);
    j += count;
  };
  while (j + 4 <= columns) next(std::integral_constant<int, 4>{});
  while (j < columns) next(std::integral_constant<int, 1>{});
  for (j = 0; j < columns; ++j) {
    const T by[1] = {conj(work[j]) * -conj(tau)}, *const from[1] = {v};
    update(rows, from, by, contiguous<T>{c + j * ldc});
  }
}

template<class T>
void factorize_qr(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork, int64_t* info) {
  *info = 0;
  if (lwork != -1) {
    if (m == n && n <= 0) return;
    for (int64_t i = 0; i < std::min(m, n); ++i) {
      T* const column = a + i + i * lda;
      tau[i] = make_reflector<false>(m - i, *column, column + 1);
      const T diagonal = *column;
      *column = T{1};
      apply_reflector(m - i, n - 1 - i, column, tau[i], column + lda, lda, work);
      *column = diagonal;
    }
  }
  *work = T{real_of<T>(std::max<int64_t>(1, n))};
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

#define DEFINE(p, T)                                                                                            \
  void qor_lapack_ps_ry4_##p##geqrf_small(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, \
      T* work, const int64_t* lwork, int64_t* info) {                                                           \
    lapack::factorize_qr(*m, *n, a, *lda, tau, work, *lwork, info);                                             \
  }
FOR_ALL(DEFINE)

}  // namespace qor
