// LU factors of small blocks and solves with them, for kernels that ask the core.
#include "numeric/lu_factors.h"

#include <algorithm>

#include "qor_core_lapack.h"

namespace qor {
namespace {

// Eliminates in place, column by column with row exchanges: the multipliers end up below the
// diagonal, without the ones of L, and U on and above it. The result is 0 or the one-based number
// of the first column whose pivot is zero.
template<class T> int64_t factor(int64_t m, int64_t n, T* a, int64_t ld, int64_t* pivots) {
  int64_t first_zero = 0;
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    T* const column = a + k * ld;
    int64_t p = k;
    for (int64_t i = k + 1; i < m; ++i)
      if (abs1(column[i]) > abs1(column[p])) p = i;
    // Counted from one, as LAPACK does. Column 0 with 0, 2, -4 gives p = 2 and pivots[0] = 3; of
    // equals the first stays.
    pivots[k] = p + 1;
    // The largest candidate is zero, so the rest are too: nothing to eliminate, and later columns
    // still get factored.
    if (is_zero(column[p])) {
      if (first_zero == 0) first_zero = k + 1;
      continue;
    }
    // Whole rows move, earlier multipliers included, so that a solve can apply all exchanges
    // before it starts on L.
    if (p != k)
      for (int64_t j = 0; j < n; ++j) std::swap(a[k + j * ld], a[p + j * ld]);
    for (int64_t i = k + 1; i < m; ++i) column[i] = quotient(column[i], column[k]);
    for (int64_t j = k + 1; j < n; ++j)
      for (int64_t i = k + 1; i < m; ++i) a[i + j * ld] = a[i + j * ld] - column[i] * a[k + j * ld];
  }
  return first_zero;
}

}  // namespace

#define FACTORS(p, T)                                                                                                  \
  void qor_lapack_##p##getrf(                                                                                          \
      const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* info) {                    \
    *info = factor(*m, *n, a, *lda, ipiv);                                                                             \
  }                                                                                                                    \
  void qor_lapack_##p##getrs(const char* trans, const int64_t* n, const int64_t* nrhs, const T* a, const int64_t* lda, \
      const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info) {                                                  \
    solve_with_factors<T>(*trans, *n, a, *lda, ipiv, {b, 1, *ldb, *nrhs});                                             \
    *info = 0;                                                                                                         \
  }
QOR_FOR_ALL(FACTORS)

}  // namespace qor
