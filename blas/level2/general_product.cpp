// Products of a general matrix and a vector: full (GEMV), banded (GBMV), and two products that read the matrix
// once (GEM2V). Without transposition every element of y takes its terms in the order of the columns, whatever
// the grouping; transposed, each column is one long sum in an order of its own.
#include "blas/level1/level1.h"
#include "columns.h"
#include "level2.h"
#include "passes.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {

// Calls work(j, K) for groups of K columns from j on: as many of the first size as there are, then of the next.
template<int K, int... Smaller, class Work> inline void in_groups(int64_t j, int64_t n, const Work& work) {
  for (; j + K <= n; j += K) work(j, std::integral_constant<int, K>{});
  if constexpr (sizeof...(Smaller) > 0) in_groups<Smaller...>(j, n, work);
}

template<int K, class T, class Columns> inline void columns_from(int64_t j, int64_t row, const Columns& column, const T* (&a)[K]) {
  for (int c = 0; c < K; ++c) a[c] = column(j + c) + row;
}
template<int K, class T, class X> inline void factors_from(int64_t j, T alpha, X x, T (&t)[K]) {
  for (int c = 0; c < K; ++c) t[c] = x[j + c] * alpha;
}

// Rows that are worked on together: their part of y, or of x, stays in the first cache for all columns.
constexpr int64_t chunk = 1000;

// y += alpha A x
template<class T, class X, class Y> void add_product(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, X x, Y y) {
  const auto column = [=](int64_t j) { return a + j * lda; };
  const auto add_columns = [&](int64_t row, int64_t rows, T* part) {
    const auto group = [&](int64_t j, auto k) {
      const T* columns[k];
      T t[k];
      columns_from(j, row, column, columns), factors_from(j, alpha, x, t);
      update<manner{.apart = is_wide<T>}>(rows, columns, t, contiguous<T>{part});
    };
    if constexpr (is_complex<T>) in_groups<4, 2, 1>(0, n, group);
    else in_groups<8, 4, 2, 1>(0, n, group);
  };
  for (int64_t row = 0; row < m; row += chunk) {
    const int64_t rows = std::min(chunk, m - row);
    if (step(y) == 1) add_columns(row, rows, &y[row]);
    else {
      T part[chunk];
      const auto there = from(y, row);
      gather(rows, there, part);
      add_columns(row, rows, part);
      scatter(rows, part, there);
    }
  }
}

// alpha times an open sum of column and x, the column conjugated on demand.
template<bool Conjugate, class T> inline T scaled(T alpha, const open_sum<T>& sum) {
  constexpr int L = lanes_per_register<T>;
  if constexpr (!is_complex<T>) return join_lanes<join::halves, T, L>(alpha * sum.lanes);
  else {
    const auto by_im = swap_parts(sum.by_im);
    return alpha * join_lanes<join::halves, T, L>(Conjugate ? conj_parts(sum.by_re) + by_im : subtract_add(sum.by_re, by_im));
  }
}

// y += alpha A^T x, or A^H
template<bool Conjugate, class T, class X, class Y> void add_transposed(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, X x, Y y) {
  const auto column = [=](int64_t j) { return a + j * lda; };
  if constexpr (std::is_same_v<T, float>) {
    // Every sum starts at the product of row 0. The columns beside the groups go in pairs when y is contiguous.
    const auto group = [&]<sum_order... O>(int64_t j, auto k) {
      const T* columns[k];
      T dots[k];
      columns_from(j, 0, column, columns);
      for (int c = 0; c < k; ++c) dots[c] = *columns[c]++ * x[0];
      sums<O...>(m - 1, columns, from(x, 1), dots);
      for (int c = 0; c < k; ++c) y[j + c] = dots[c] * alpha + y[j + c];
    };
    const int64_t fours = n / 4 * 4;
    in_groups<8, 4>(0, fours, [&](int64_t j, auto k) { group.template operator()<of_four<T>>(j, k); });
    int64_t j = fours;
    if (step(y) == 1 && j + 2 <= n) group.template operator()<leading<T>, trailing<T>>(j, std::integral_constant<int, 2>{}), j += 2;
    for (; j < n; ++j) group.template operator()<leading<T>>(j, std::integral_constant<int, 1>{});
  } else {
    const auto add_rows = [&](int64_t row, int64_t rows, const T* part) {
      const auto group = [&](int64_t j, auto k) {
        const T* columns[k];
        open_sum<T> dots[k];
        columns_from(j, row, column, columns);
        sums(rows, columns, contiguous<const T>{part}, dots);
        for (int c = 0; c < k; ++c) y[j + c] = scaled<Conjugate>(alpha, dots[c]) + y[j + c];
      };
      if constexpr (is_complex<T>) in_groups<4, 2, 1>(0, n, group);
      else in_groups<8, 4, 2, 1>(0, n, group);
    };
    if constexpr (std::is_same_v<X, contiguous<const T>>) add_rows(0, m, x.at);
    else
      for (int64_t row = 0; row < m; row += chunk) {            // each chunk adds a sum of its own
        T part[chunk];
        const int64_t rows = std::min(chunk, m - row);
        gather(rows, from(x, row), part);
        add_rows(row, rows, part);
      }
  }
}

// What every product begins with: true when nothing is left to do but what it has done.
template<class T, class Y> inline bool finished_by_scaling(int64_t n, T alpha, T beta, Y y) {
  scale(n, beta, y);
  return is_zero(alpha);
}
template<class T> inline bool nothing_to_do(int64_t m, int64_t n, T alpha, T beta) { return m <= 0 || n <= 0 || (is_zero(alpha) && is_one(beta)); }

}  // namespace

template<class T>
void gemv(transposition op, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  if (nothing_to_do(m, n, alpha, beta)) return;
  const bool transposed = op != transposition::none;
  const int64_t lenx = transposed ? m : n, leny = transposed ? n : m;
  const auto work = [&](auto x, auto y) {
    if (finished_by_scaling(leny, alpha, beta, y)) return;
    if (!transposed) add_product(m, n, alpha, a, lda, x, y);
    else if (is_complex<T> && op == transposition::conjugated) add_transposed<is_complex<T>>(m, n, alpha, a, lda, x, y);
    else add_transposed<false>(m, n, alpha, a, lda, x, y);
  };
  with_walks(lenx, x, incx, leny, y, incy, work);
}

#define GEMV(p, T)                                                                                                                  \
  template void gemv(transposition, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, T*, int64_t);                     \
  void qor_blas_ry4_x##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
                               const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {                        \
    gemv(transposition_of(*trans), *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                                            \
  }
FOR_ALL(GEMV)

}  // namespace qor
