// Reflectors applied to small blocks and to a few vectors.
#include "blas/level2/level2.h"
#include "columns.h"
#include "numeric/options.h"
#include "qor_blas_level2.h"
#include "qor_lapack_rotations.h"

namespace qor::lapack {

using namespace blas;
namespace {

// A row of K elements loses tau times its product with v, times v'. v(1) is 1.
template<class T, int K> void reflect_rows(int64_t n, T* const (&x)[K], const T* tau, const T* const (&v)[K - 1]) {
  // With no rows, neither tau nor v is read. A tau of 0 has no such way out: the products are
  // formed all the same.
  if (n < 1) return;
  constexpr int L = lanes_per_register<T>;
  const factor<T> by_tau(*tau);
  factor<T> by[K - 1], back[K - 1];
  // The product with a row takes v as it stands, the update its conjugate. Both are prepared once,
  // before the loops.
  for (int c = 0; c < K - 1; ++c) by[c] = factor<T>(*v[c]), back[c] = factor<T>(conj(*v[c]));
  const auto rows = [&](int64_t i, auto count) {
    register_of<T> row[K];
    for (int c = 0; c < K; ++c) row[c] = load_first<count>(x[c] + i);
    // The first element enters without a factor, as v(1) is 1. The whole row has been loaded
    // before anything is stored, because the sum needs the old values.
    auto sum = by[0] * row[1] + row[0];
    if constexpr (K == 3) sum = sum + by[1] * row[2];
    sum = by_tau * sum;
    store_first<count>(x[0] + i, row[0] - sum);
    for (int c = 1; c < K; ++c) store_first<count>(x[c] + i, row[c] - back[c - 1] * sum);
  };
  int64_t i = 0;
#pragma GCC unroll 2  // a third less time for single ones
  for (; i + L <= n; i += L) rows(i, std::integral_constant<int, L>{});
  // The rows left over take the same steps singly: with two lanes and n = 5, registers take rows 0
  // to 3 and this loop row 4.
  for (; i < n; ++i) rows(i, std::integral_constant<int, 1>{});
}

// C := HC or CH for a reflector H of order K, which stays in registers: `lines` columns or rows of C lie `apart`, the K
// elements of one `step`.
template<int K, class T>
void reflect_lines(bool left, const T* v, T tau, int64_t lines, T* c, int64_t apart, int64_t step) {
  // On the left a column c loses tau v (v' c), on the right a row r loses tau (r v) v'. So `by`
  // forms the product and `back`, which includes tau, spreads it; the side decides which of the
  // two is conjugated.
  T by[K], back[K];
  for (int i = 0; i < K; ++i) {
    by[i] = left ? conj(v[i]) : v[i];
    back[i] = tau * (left ? v[i] : conj(v[i]));
  }
  // At order 1, H is a single number, which replaces the factor computed above. v(1) is read, not
  // taken as 1.
  if constexpr (K == 1) back[0] = T{1} - (tau * v[0]) * conj(v[0]);
  for (; lines > 0; --lines, c += apart) {
    if constexpr (K == 1) *c = back[0] * *c;
    else {
      // With v = (1, 2), tau = 0.4 and c = (3, 4) the sum is 11 and back is (0.4, 0.8), so c
      // becomes (-1.4, -4.8), still of length 5.
      T sum = by[0] * c[0];
      for (int i = 1; i < K; ++i) sum = sum + by[i] * c[i * step];
      for (int i = 0; i < K; ++i) c[i * step] = c[i * step] - back[i] * sum;
    }
  }
}

inline constexpr int64_t one = 1;
inline void rank_one(int64_t m, int64_t n, double alpha, const double* x, const double* y, double* a, int64_t lda) {
  qor_blas_ry4_xdger(&m, &n, &alpha, x, &one, y, &one, a, &lda);
}
// This one conjugates y, which reflect needs on either side: the row factor is work' = v' C on the
// left and v' on the right.
inline void rank_one(int64_t m, int64_t n, cfloat alpha, const cfloat* x, const cfloat* y, cfloat* a, int64_t lda) {
  qor_blas_ry4_xcgerc(&m, &n, &alpha, x, &one, y, &one, a, &lda);
}

// Orders up to MostLeft or MostRight are done here.
template<int MostLeft, int MostRight, class T>
void reflect(bool left, int64_t m, int64_t n, const T* v, T tau, T* c, int64_t ldc, T* work) {
  const auto done = [&](int64_t order, auto most, int64_t lines, int64_t apart, int64_t step) {
    return with_constant<most>(order, [&](auto k) { reflect_lines<k>(left, v, tau, lines, c, apart, step); });
  };
  // From the left, the order is m and the lines are columns, ldc apart with neighbouring elements;
  // from the right, the order is n and the lines are rows, where the two distances change places.
  // Work isn't touched on this path.
  if (left ? done(m, std::integral_constant<int, MostLeft>{}, n, ldc, 1)
           : done(n, std::integral_constant<int, MostRight>{}, m, 1, ldc))
    return;
  if (m <= 0 || n <= 0) return;
  // Work receives C' v, n elements, or C v, m elements. It must be complete before C changes,
  // since the update of rank one uses the old product.
  gemv(left ? transposition::conjugated : transposition::none, m, n, T{1}, c, ldc, v, 1, T{}, work, 1);
  left ? rank_one(m, n, -tau, v, work, c, ldc) : rank_one(m, n, -tau, work, v, c, ldc);
}

// Both reflectors in two passes over a block of rows: the products of its rows with them, then one update of rank two.
template<class T> void apply_two(T* a, const T* v, int64_t n, int64_t m, int64_t lda, int64_t ldv) {
  constexpr int block = 24;
  // p(0) and q(0) hold the two tau, and their places in the vectors count as 1. For n = 3, q
  // reaches columns 0 to 2 and p columns 1 to 3.
  const T *const p = v, *const q = v + ldv;  // p(k - 1) and q(k) belong to column k, from 0
  // This is p' q over the columns they share. It starts from q(1), where p has its implied 1, so n
  // must be at least 2.
  T overlap = q[1];
  for (int64_t k = 2; k < n; ++k) overlap = overlap + q[k] * conj(p[k - 1]);
  const T tau_p = -conj(p[0]), tau_q = -conj(q[0]);

  // The products of a block fit into two small local arrays; m = 50 gives blocks of 24, 24 and 2
  // rows.
  for (int64_t row = 0; row < m; row += block) {
    const int64_t rows = std::min<int64_t>(block, m - row);
    T* const x = a + row;
    const auto column = [&](int64_t k) { return contiguous<T>{x + k * lda}; };
    T with_p[block], with_q[block];
    // The copies are the terms of the implied ones: column 1 for p, column 0 for q.
    std::copy_n(x + lda, rows, with_p), std::copy_n(x, rows, with_q);
    add_columns(rows, n - 1, x + 2 * lda, lda, [=](int64_t k) { return p[1 + k]; }, with_p);
    add_columns(rows, n - 1, x + lda, lda, [=](int64_t k) { return q[1 + k]; }, with_q);
    for (int64_t i = 0; i < rows; ++i) {
      with_p[i] = tau_p * with_p[i];
      // The reflector p acts first, so q has to meet rows that p has already changed. Their
      // product with q is the old one plus overlap times the scaled with_p, which is why with_p is
      // scaled in the line before.
      with_q[i] = tau_q * (with_q[i] + overlap * with_p[i]);
      x[i] = x[i] + with_q[i];
      x[i + lda] = x[i + lda] + (with_q[i] * conj(q[1]) + with_p[i]);
    }
    const T* const both[2] = {with_p, with_q};
    for (int64_t k = 2; k < n; ++k) {
      const T t[2] = {conj(p[k - 1]), conj(q[k])};
      update<manner{.terms_first = true}>(rows, both, t, column(k));
    }
    // The last column lies beyond the end of q and takes the term of p alone.
    const T *const only[1] = {with_p}, t[1] = {conj(p[n - 1])};
    update(rows, only, t, column(n));
  }
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

// The distances between elements go unnamed and unused: x, y and z have to be contiguous.
#define SMALL(p, T)                                                                                                    \
  void qor_lapack_ps_ry4_##p##rot2(                                                                                    \
      const int64_t* n, T* x, const int64_t*, T* y, const int64_t*, const T* tau, const T* v2) {                       \
    lapack::reflect_rows<T, 2>(*n, {x, y}, tau, {v2});                                                                 \
  }                                                                                                                    \
  void qor_lapack_ps_ry4_##p##rot3(const int64_t* n, T* x, const int64_t*, T* y, const int64_t*, T* z, const int64_t*, \
      const T* tau, const T* v2, const T* v3) {                                                                        \
    lapack::reflect_rows<T, 3>(*n, {x, y, z}, tau, {v2, v3});                                                          \
  }
QOR_FOR_ALL(SMALL)

#define LARFX(p, T, most_left, most_right)                                                                          \
  void qor_lapack_ps_ry4_##p##larfx(const char* side, const int64_t* m, const int64_t* n, const T* v, const T* tau, \
      T* c, const int64_t* ldc, T* work) {                                                                          \
    if (!is_zero(*tau))                                                                                             \
      lapack::reflect<most_left, most_right>(side_of(*side) == side::left, *m, *n, v, *tau, c, *ldc, work);         \
  }
#define APPLY_2HV(p, T)                                                                               \
  void qor_lapack_ps_ry4_##p##apply_2hv(                                                              \
      T* a, const T* v, const int64_t* n, const int64_t* m, const int64_t* lda, const int64_t* ldv) { \
    lapack::apply_two(a, v, *n, *m, *lda, *ldv);                                                      \
  }
// clang-format off
LARFX(d, double, 8, 10) LARFX(c, cfloat, 10, 2) APPLY_2HV(d, double) APPLY_2HV(z, cdouble)
// clang-format on

}  // namespace qor
