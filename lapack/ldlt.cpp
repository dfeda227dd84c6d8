// Factorizations L D L' and U D U' of small symmetric matrices that need not be definite: Bunch and Kaufman's pivots,
// one or two columns a step.
#include "columns.h"
#include "qor_lapack_cholesky.h"
#include "scalars.h"

namespace qor::lapack {
namespace {

// The largest magnitude of some elements, 0 if none is a number.
template<class R> R largest_of(strided<const R> x, int64_t n) {
  R most = 0;
  for (int64_t k = 0; k < n; ++k) most = std::abs(x[k]) > most ? std::abs(x[k]) : most;
  return most;
}

template<triangle Stored, class R> struct elimination {
  static constexpr bool lower = Stored == triangle::lower;
  int64_t n;
  R* a;
  int64_t lda;
  int64_t* ipiv;

  R& at(int64_t i, int64_t j) const { return a[i + j * lda]; }

  // The largest magnitude beside the diagonal in row and column i, as far as they lie between it and column k.
  R largest_beside(int64_t i, int64_t k) const {
    const int64_t row = lower ? k : i + 1, row_end = lower ? i : k + 1, column = lower ? i + 1 : 0,
                  column_end = lower ? n : i;
    return std::max(
        largest_of<R>({&at(i, row), lda}, row_end - row), largest_of<R>({&at(column, i), 1}, column_end - column));
  }

  // Rows and columns k and m change places, k being the one that is eliminated first.
  void interchange(int64_t k, int64_t m) const {
    const int64_t first = std::min(k, m), second = std::max(k, m);
    if (lower) swap(n - 1 - second, &at(second, first) + 1, 1, &at(second, second) + 1, 1);
    else swap(first, &at(0, first), 1, &at(0, second), 1);
    if (lower) swap(second - first - 1, &at(first, first) + 1, 1, &at(second, first) + lda, lda);
    else swap(second - first - 1, &at(first, second) + 1, 1, &at(first, first) + lda, lda);
    std::swap(at(k, k), at(m, m));
  }

  void take(int64_t rows, const R* x, R factor, R* y) const {
    const R *columns[] = {x}, factors[] = {factor};
    update<minus>(rows, columns, factors, contiguous<R>{y});
  }

  // Column k leaves all that are not yet eliminated, then becomes multipliers. An element loses x_i (x_j / pivot);
  // above whole groups of columns in an upper triangle it is x_j (x_i / pivot), whose second factor is the multiplier.
  void one_column(int64_t k) const {
    const by_reciprocal over_pivot(at(k, k));
    R* const x = &at(0, k);
    if constexpr (lower) {
      for (int64_t j = k + 1; j < n; ++j) take(n - j, x + j, over_pivot(x[j]), &at(j, j));
      for (int64_t i = k + 1; i < n; ++i) x[i] = over_pivot(x[i]);
    } else {
      constexpr int64_t group = sizeof(R) == 8 ? 8 : 4;
      const int64_t grouped = k / group * group;
      for (int64_t j = grouped; j < k; ++j) take(j + 1, x, over_pivot(x[j]), &at(0, j));
      for (int64_t first = 0; first < grouped; first += group) {
        for (int64_t j = first; j < first + group; ++j) {
          take(first, x, x[j], &at(0, j));
          take(j + 1 - first, x + first, over_pivot(x[j]), &at(first, j));
        }
        for (int64_t i = first; i < first + group; ++i) x[i] = over_pivot(x[i]);
      }
      for (int64_t i = grouped; i < k; ++i) x[i] = over_pivot(x[i]);
    }
  }

  // The same for the block of rows and columns p and p + 1. What it needs of a row goes before the row's own step.
  void two_columns(int64_t p) const {
    const R b = lower ? at(p + 1, p) : at(p, p + 1), by_last = at(p + 1, p + 1) / b, by_first = at(p, p) / b;
    const by_reciprocal over_rest(at(p, p) * by_last - b);
    const auto take_pair = [&](int64_t j) {
      R &u = at(j, p), &v = at(j, p + 1);
      const R factors[] = {over_rest(by_last * u - v), over_rest(v * by_first - u)};
      const int64_t first = lower ? j : 0;
      const R* const columns[] = {&at(first, p), &at(first, p + 1)};
      update<minus>(lower ? n - j : j + 1, columns, factors, contiguous<R>{&at(first, j)});
      u = factors[0], v = factors[1];
    };
    if (lower)
      for (int64_t j = p + 2; j < n; ++j) take_pair(j);
    else
      for (int64_t j = p - 1; j >= 0; --j) take_pair(j);
  }

  // Eliminates column k, with its neighbour if it must be. Returns how many it were.
  int step(int64_t k, int64_t& info) const {
    constexpr R alpha = R(0.6403882032022076);  // (1 + sqrt(17)) / 8
    const R diagonal = std::abs(at(k, k));
    const int64_t first = lower ? k + 1 : 0, count = lower ? n - 1 - k : k;
    const int64_t m = first + (count > 0 ? first_largest(count, &at(first, k)) : 0);
    const R found = count > 0 ? std::abs(at(m, k)) : 0, most = found == found ? found : 0;
    if ((diagonal > most ? diagonal : most) == 0) {
      if (info == 0) info = k + 1;
      ipiv[k] = k + 1;
      return 1;
    }
    int size = 1;
    int64_t pivot = k;
    if (!(diagonal >= alpha * most)) {
      const R beside = largest_beside(m, k);
      if (!(diagonal >= alpha * most * (most / beside))) {
        pivot = m;
        if (!(std::abs(at(m, m)) >= alpha * beside)) size = 2;
      }
    }
    const int64_t inner = size == 1 ? k : lower ? k + 1 : k - 1;
    if (pivot != inner) {
      interchange(inner, pivot);
      if (size == 2) std::swap(at(inner, k), at(pivot, k));
    }
    ipiv[k] = ipiv[inner] = size == 1 ? pivot + 1 : -(pivot + 1);
    if (size == 1) one_column(k);
    else two_columns(std::min(k, inner));
    return size;
  }
};

template<triangle Stored, class R> void sytrf(int64_t n, R* a, int64_t lda, int64_t* ipiv, int64_t& info) {
  const elimination<Stored, R> of{n, a, lda, ipiv};
  if constexpr (Stored == triangle::lower)
    for (int64_t k = 0; k < n;) k += of.step(k, info);
  else
    for (int64_t k = n - 1; k >= 0;) k -= of.step(k, info);
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

#define INDEFINITE(p, T)                                                                       \
  void qor_lapack_ps_ry4_##p##sytrf_l_small(                                                   \
      const char*, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* info) { \
    lapack::sytrf<triangle::lower>(*n, a, *lda, ipiv, *info);                                  \
  }                                                                                            \
  void qor_lapack_ps_ry4_##p##sytrf_u_small(                                                   \
      const char*, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* info) { \
    lapack::sytrf<triangle::upper>(*n, a, *lda, ipiv, *info);                                  \
  }
QOR_FOR_REAL(INDEFINITE)

}  // namespace qor
