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
template<int K, int... Smaller, class Work> inline __attribute__((always_inline)) void in_groups(int64_t j, int64_t n, const Work& work) {
  for (; j + K <= n; j += K) work(j, std::integral_constant<int, K>{});
  if constexpr (sizeof...(Smaller) > 0) in_groups<Smaller...>(j, n, work);
}

// Rows of a vector that are gathered at a time.
constexpr int64_t chunk = 1000;

// y += alpha A x, y contiguous
template<bool Far, class T, class X> void add_columns(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, X x, T* y) {
  const auto group = [=](int64_t j, auto k) __attribute__((always_inline)) {
    const T* columns[k];
    T t[k];
    for (int c = 0; c < k; ++c) columns[c] = a + (j + c) * lda, t[c] = x[j + c] * alpha;
    update<manner{.apart = is_wide<T>, .far = Far}>(m, columns, t, contiguous<T>{y});
  };
  if constexpr (is_complex<T>) in_groups<4, 2, 1>(0, n, group);
  else in_groups<8, 4, 2, 1>(0, n, group);
}
// Eight real columns side by side keep the memory busy; four complex ones must be asked for ahead.
template<class T, class X, class Y> void add_product(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, X x, Y y, bool far) {
  if (is_complex<T> && step(y) == 1 && far) return add_columns<is_complex<T>>(m, n, alpha, a, lda, x, &y[0]);
  if (step(y) == 1) return add_columns<false>(m, n, alpha, a, lda, x, &y[0]);
  for (int64_t row = 0; row < m; row += chunk) {
    T part[chunk];
    const int64_t rows = std::min(chunk, m - row);
    gather(rows, from(y, row), part);
    add_columns<false>(rows, n, alpha, a + row, lda, x, part);
    scatter(rows, part, from(y, row));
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

// y += alpha A^T x, or A^H. In single precision every sum starts at the product of row 0 and x is read where it
// stands; the columns beside the groups go in pairs when y is contiguous.
template<class X, class Y> void add_dots(int64_t m, int64_t n, float alpha, const float* a, int64_t lda, X x, Y y) {
  const auto group = [=]<sum_order... O>(int64_t j, auto k) __attribute__((always_inline)) {
    const float* columns[k];
    float dots[k];
    for (int c = 0; c < k; ++c) columns[c] = a + (j + c) * lda + 1, dots[c] = a[(j + c) * lda] * x[0];
    sums<O...>(m - 1, columns, from(x, 1), dots);
    for (int c = 0; c < k; ++c) y[j + c] = dots[c] * alpha + y[j + c];
  };
  const int64_t fours = n / 4 * 4;
  in_groups<8, 4>(0, fours, [=](int64_t j, auto k) __attribute__((always_inline)) { group.template operator()<of_four<float>>(j, k); });
  int64_t j = fours;
  if (step(y) == 1 && j + 2 <= n) group.template operator()<leading<float>, trailing<float>>(j, std::integral_constant<int, 2>{}), j += 2;
  for (; j < n; ++j) group.template operator()<leading<float>>(j, std::integral_constant<int, 1>{});
}

// The other precisions multiply open sums by alpha. A strided x is gathered, and each chunk of it adds a sum of its own.
template<bool Conjugate, bool Far, class T, class Y> void add_open_sums(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, Y y) {
  const auto group = [=](int64_t j, auto k) __attribute__((always_inline)) {
    const T* columns[k];
    open_sum<T> dots[k];
    for (int c = 0; c < k; ++c) columns[c] = a + (j + c) * lda;
    sums<manner{.far = Far}>(m, columns, contiguous<const T>{x}, dots);
    for (int c = 0; c < k; ++c) y[j + c] = scaled<Conjugate>(alpha, dots[c]) + y[j + c];
  };
  if constexpr (is_complex<T>) in_groups<4, 2, 1>(0, n, group);
  else in_groups<8, 4, 2, 1>(0, n, group);
}
template<bool Conjugate, class T, class X, class Y> void add_transposed(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, X x, Y y, bool far) {
  if constexpr (std::is_same_v<T, float>) add_dots(m, n, alpha, a, lda, x, y);
  else if constexpr (std::is_same_v<X, contiguous<const T>>) {
    if (is_complex<T> && far) add_open_sums<Conjugate, is_complex<T>>(m, n, alpha, a, lda, x.at, y);
    else add_open_sums<Conjugate, false>(m, n, alpha, a, lda, x.at, y);
  } else
    for (int64_t row = 0; row < m; row += chunk) {
      T part[chunk];
      const int64_t rows = std::min(chunk, m - row);
      gather(rows, from(x, row), part);
      add_open_sums<Conjugate, false>(rows, n, alpha, a + row, lda, part, y);
    }
}

template<class T> inline bool nothing_to_do(int64_t m, int64_t n, T alpha, T beta) { return m <= 0 || n <= 0 || (is_zero(alpha) && is_one(beta)); }

// y += alpha A x for a band: columns share a pass over the rows that all of them hold.
template<class T, class X, class Y> void add_band(int64_t n, T alpha, const band_columns<const T>& a, X x, Y y) {
  const auto group = [=](int64_t j, auto k) __attribute__((always_inline)) {
    const int64_t first = a.first(j + k - 1), end = a.end(j);
    const T* columns[k];
    T t[k];
    const auto rows_of_one = [&](int c, int64_t first, int64_t end) __attribute__((always_inline)) {
      if (first < end) update(end - first, {a(j + c) + first}, {t[c]}, from(y, first));
    };
    for (int c = 0; c < k; ++c) columns[c] = a(j + c) + first, t[c] = x[j + c] * alpha;
    if (end - first < lanes_per_register<T>)
      for (int c = 0; c < k; ++c) rows_of_one(c, a.first(j + c), a.end(j + c));
    else {
      for (int c = 0; c < k - 1; ++c) rows_of_one(c, a.first(j + c), first);
      update(end - first, columns, t, from(y, first));
      for (int c = 1; c < k; ++c) rows_of_one(c, end, a.end(j + c));
    }
  };
  if constexpr (is_complex<T>) in_groups<2, 1>(0, n, group);
  else in_groups<4, 1>(0, n, group);
}

// y += alpha A^T x, or A^H, for a band. Three ranges of columns are summed apart: those that begin at row 0, those
// that hold the whole band, and the rest.
template<bool Conjugate, class T, class X, class Y> void add_band_dots(int64_t n, T alpha, const band_columns<const T>& a, X x, Y y) {
  constexpr manner how{.conjugate = Conjugate};
  constexpr sum_order lone = Conjugate && is_wide<T> ? running : alone<T>;
  const auto product = [=](int64_t i, int64_t j) { return conj_if<Conjugate>(a(j)[i]) * x[i]; };
  const auto single = [=](int64_t j) {
    const int64_t first = a.first(j);
    T dot[1] = {};
    sums<how, lone>(a.end(j) - first, {a(j) + first}, from(x, first), dot);
    y[j] = dot[0] * alpha + y[j];
  };
  // Contiguous vectors: two columns share a pass. The row above it belongs to the first, the row below to the second.
  const auto pair = [=](int64_t j) {
    const int64_t first = a.first(j + 1), end = a.end(j);
    T dots[2] = {};
    if (a.first(j) < std::min(first, end)) dots[0] = product(a.first(j), j);
    sums<how, leading<T>, trailing<T>>(end - first, {a(j) + first, a(j + 1) + first}, from(x, first), dots);
    if (a.end(j + 1) > end) dots[1] += product(end, j + 1);
    for (int c = 0; c < 2; ++c) y[j + c] = dots[c] * alpha + y[j + c];
  };
  // Strided ones: a column that holds the whole band adds its products in twos first.
  const auto in_twos = [=](int64_t j) {
    const int64_t first = a.first(j), rows = a.end(j) - first;
    T dot = ordered_sum<leading<T>, T>(rows / 2, [=](int64_t k) { return product(first + 2 * k, j) + product(first + 2 * k + 1, j); });
    if (rows % 2) dot += product(first + rows - 1, j);
    y[j] = dot * alpha + y[j];
  };
  const int64_t whole = std::min(n, a.above), rest = std::max(std::min(a.rows, n) - a.below, whole);
  int64_t j = 0;
  for (const int64_t end : {whole, rest, n}) {
    if constexpr (std::is_same_v<X, contiguous<const T>>) {
      for (; j + 2 <= end; j += 2) pair(j);
      for (; j < end; ++j) single(j);
    } else
      for (; j < end; ++j) j >= whole && j < rest ? in_twos(j) : single(j);
  }
}

template<class T>
void gbmv(transposition op, int64_t m, int64_t n, int64_t kl, int64_t ku, const T& alpha, const T* a, int64_t lda, const T* x, int64_t incx,
          const T& beta, T* y, int64_t incy) {
  if (nothing_to_do(m, n, alpha, beta)) return;
  const band_columns<const T> band{a, lda, m, kl, ku};
  const bool transposed = op != transposition::none;
  const int64_t lenx = transposed ? m : n, leny = transposed ? n : m;
  with_walks(lenx, x, incx, leny, y, incy, [&](auto x, auto y) __attribute__((always_inline)) {
    scale(leny, beta, y);
    if (is_zero(alpha)) return;
    if (!transposed) add_band(n, alpha, band, x, y);
    else if (is_complex<T> && op == transposition::conjugated) add_band_dots<is_complex<T>>(n, alpha, band, x, y);
    else add_band_dots<false>(n, alpha, band, x, y);
  });
}

// y1 += alpha A x1 and y2 += alpha A^H x2 in one pass over A. Real columns beside the groups of four go singly.
template<bool Far, class T, class X, class Y> void add_both_products(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, X x1, X x2, Y y1, Y y2) {
  const auto group = [=](int64_t j, auto k) __attribute__((always_inline)) {
    constexpr manner how{.conjugate = true, .far = Far};
    const T* columns[k];
    T t[k], dots[k] = {};
    for (int c = 0; c < k; ++c) columns[c] = a + (j + c) * lda, t[c] = x1[j + c] * alpha;
    if constexpr (!is_complex<T>) {
      open_sum<T> open[k];
      update_and_sum<how>(m, columns, t, y1, x2, open);
      for (int c = 0; c < k; ++c) dots[c] = join_lanes<join::pairs, T, lanes_per_register<T>>(open[c].lanes);
    } else if constexpr (k == 1) update_and_sum<how, leading<T>>(m, columns, t, y1, x2, dots);
    else update_and_sum<how, of_four<T>>(m, columns, t, y1, x2, dots);
    for (int c = 0; c < k; ++c) y2[j + c] = dots[c] * alpha + y2[j + c];
  };
  if constexpr (is_complex<T>) in_groups<4, 2, 1>(0, n, group);
  else in_groups<4, 1>(0, n, group);
}

template<class T>
void gem2v(int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda, const T* x1, int64_t incx1, const T* x2, int64_t incx2, const T& beta,
           T* y1, int64_t incy1, T* y2, int64_t incy2) {
  if (nothing_to_do(m, n, alpha, beta)) return;
  const auto from_x1 = standard_walk(x1, n, incx1);
  const auto to_y1 = standard_walk(y1, m, incy1), to_y2 = standard_walk(y2, n, incy2);
  scale(m, beta, to_y1), scale(n, beta, to_y2);
  if (is_zero(alpha)) return;
  const bool all_contiguous = incx1 == 1 && incx2 == 1 && incy1 == 1 && incy2 == 1;
  if constexpr (!is_wide<T>)
    if (all_contiguous && (!is_complex<T> || n < 200)) {
      const auto products = is_far<T>(m * n) ? add_both_products<true, T, contiguous<const T>, contiguous<T>>
                                             : add_both_products<false, T, contiguous<const T>, contiguous<T>>;
      return products(m, n, alpha, a, lda, {x1}, {x2}, {y1}, {y2});
    }
  if constexpr (is_complex<T> && !is_wide<T>)
    if (n < 200) return add_both_products<false>(m, n, alpha, a, lda, from_x1, standard_walk(x2, m, incx2), to_y1, to_y2);
  for (int64_t j = 0; j < n; ++j) {                    // everything else: the second product finds the column in cache
    axpy(m, from_x1[j] * alpha, a + j * lda, 1, y1, incy1);
    to_y2[j] = dot<is_complex<T>>(m, a + j * lda, 1, x2, incx2) * alpha + to_y2[j];
  }
}

}  // namespace

template<class T>
void gemv(transposition op, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda, const T* x, int64_t incx, const T& beta, T* y,
          int64_t incy, bool far) {
  if (nothing_to_do(m, n, alpha, beta)) return;
  far = far || is_far<T>(m * n);
  const bool transposed = op != transposition::none;
  const int64_t lenx = transposed ? m : n, leny = transposed ? n : m;
  with_walks(lenx, x, incx, leny, y, incy, [&](auto x, auto y) __attribute__((always_inline)) {
    scale(leny, beta, y);
    if (is_zero(alpha)) return;
    if (!transposed) add_product(m, n, alpha, a, lda, x, y, far);
    else if (is_complex<T> && op == transposition::conjugated) add_transposed<is_complex<T>>(m, n, alpha, a, lda, x, y, far);
    else add_transposed<false>(m, n, alpha, a, lda, x, y, far);
  });
}

#define GENERAL(p, T)                                                                                                               \
  template void gemv(transposition, int64_t, int64_t, const T&, const T*, int64_t, const T*, int64_t, const T&, T*, int64_t, bool); \
  void qor_blas_ry4_x##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
                               const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {                         \
    gemv(transposition_of(*trans), *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                                             \
  }                                                                                                                                 \
  void qor_blas_ry4_##p##gbmv(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl, const int64_t* ku,          \
                              const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, \
                              const int64_t* incy) {                                                                                \
    gbmv(transposition_of(*trans), *m, *n, *kl, *ku, *alpha, a, *lda, x, *incx, *beta, y, *incy);                                   \
  }
FOR_ALL(GENERAL)

#define GEM2V(name, T)                                                                                                              \
  void qor_blas_ry4_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const T* x1,         \
                           const int64_t* incx1, const T* x2, const int64_t* incx2, const T* beta, T* y1, const int64_t* incy1,     \
                           T* y2, const int64_t* incy2) {                                                                           \
    gem2v(*m, *n, *alpha, a, *lda, x1, *incx1, x2, *incx2, *beta, y1, *incy1, y2, *incy2);                                          \
  }
GEM2V(sgem2vu, float)
GEM2V(dgem2vu, double)
GEM2V(cgem2vc, cfloat)
GEM2V(zgem2vc, cdouble)

}  // namespace qor
