// Small orders against the plain loops that anyone would write instead, called across the same boundary.
#include "bench.h"

#include "numeric/complex.h"
#include "qor_blas_triangular.h"

using namespace qor;

namespace {

#define PLAIN template<class T> __attribute__((noinline)) void
// Upper triangles, nothing transposed, columns as they lie.
PLAIN plain_trmm_l(int64_t n, const T* a, T* b) {
  for (int64_t j = 0; j < n; ++j)
    for (int64_t k = 0; k < n; ++k) {
      const T t = b[k + j * n];
      for (int64_t i = 0; i < k; ++i) b[i + j * n] += t * a[i + k * n];
      b[k + j * n] = t * a[k + k * n];
    }
}
PLAIN plain_trmm_r(int64_t n, const T* a, T* b) {
  for (int64_t j = n - 1; j >= 0; --j)
    for (int64_t k = j; k >= 0; --k)
      for (int64_t i = 0; i < n; ++i) b[i + j * n] = k == j ? a[j + j * n] * b[i + j * n] : b[i + j * n] + a[k + j * n] * b[i + k * n];
}
PLAIN plain_trsm_l(int64_t n, const T* a, T* b) {
  for (int64_t j = 0; j < n; ++j)
    for (int64_t k = n - 1; k >= 0; --k) {
      const T t = b[k + j * n] = quotient(b[k + j * n], a[k + k * n]);
      for (int64_t i = 0; i < k; ++i) b[i + j * n] -= t * a[i + k * n];
    }
}
PLAIN plain_trsm_r(int64_t n, const T* a, T* b) {
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t k = 0; k < j; ++k)
      for (int64_t i = 0; i < n; ++i) b[i + j * n] -= a[k + j * n] * b[i + k * n];
    for (int64_t i = 0; i < n; ++i) b[i + j * n] = quotient(b[i + j * n], a[j + j * n]);
  }
}
#undef PLAIN

template<class T, class Mine, class Plain> void measure(const std::string& name, int64_t n, const Mine& mine, const Plain& plain) {
  // B keeps its size however often a triangle meets it.
  T one{1}, near_zero{real_of<T>(1e-9)};
  if constexpr (is_complex<T>) one = {real_of<T>(.6), real_of<T>(.8)}, near_zero = one * near_zero;
  std::vector<T> a(n * n, near_zero), b(n * n, one), c = b;
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = one;
  const auto [ours, loops] = bench::side_by_side([&] { mine(n, a.data(), b.data()); }, [&] { plain(n, a.data(), c.data()); });
  char remark[64];
  std::snprintf(remark, sizeof remark, "%.2f times the speed of plain loops", loops / ours);
  bench::row(name, "n = " + std::to_string(n), ours, (is_complex<T> ? 4. : 1.) * n * n * n, bench::unit::flops, bench::peak<T>(), remark);
}

}  // namespace

#define TRIANGLE(routine, T, side, plain) \
  measure<T>(#routine " " side, n, [&](const int64_t& n, const T* a, T* b) { qor_blas_ry4_x##routine(side, "U", "N", "N", &n, &n, &one, a, &n, b, &n); }, plain<T>);
#define EACH(p, T)                                                                                                             \
  for (const int64_t n : {4, 5, 8, 16, 32}) {                                                                                  \
    const T one{1};                                                                                                            \
    TRIANGLE(p##trmm, T, "L", plain_trmm_l) TRIANGLE(p##trmm, T, "R", plain_trmm_r)                                            \
    TRIANGLE(p##trsm, T, "L", plain_trsm_l) TRIANGLE(p##trsm, T, "R", plain_trsm_r)                                            \
  }
BENCH(small_orders) { FOR_ALL(EACH) }
