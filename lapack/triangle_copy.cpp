// Sums of triangles: one matrix added to another, full or packed, and a packed symmetric matrix plus a product x x'.
#include "blas/level2/passes.h"
#include "qor_lapack_norms.h"

namespace qor::lapack {

using namespace blas;
namespace {

// to := beta to + alpha from
template<class T> void add_column(int64_t n, const factor<T>& alpha, const T* from, const factor<T>& beta, T* to) {
  constexpr int L = lanes_per_register<T>;
  // The target is loaded whatever beta is, so it has to hold initialised elements even for a beta
  // of zero.
  const auto rows = [&](auto count, int64_t i) {
    store_first<count>(to + i, beta * load_first<count>(to + i) + alpha * load_first<count>(from + i));
  };
  int64_t i = 0;
  // Whole registers first, then single elements: with four lanes and n = 11, i goes 0, 4, 8, 9,
  // 10. Nothing beyond element n is touched.
  for (; i + L <= n; i += L) rows(std::integral_constant<int, L>{}, i);
  for (; i < n; ++i) rows(std::integral_constant<int, 1>{}, i);
}

// The target's columns stand ldb apart; packed ones follow each other.
template<bool Packed, class T>
void add_triangle(char uplo, int64_t m, int64_t n, const T* a, int64_t lda, T alpha, T* b, int64_t ldb, T beta) {
  const bool upper = same_letter(uplo, 'U');
  // An unknown letter leaves the target as it is, without an error.
  if (!upper && !same_letter(uplo, 'L')) return;
  const factor<T> by_alpha(alpha), by_beta(beta);
  for (int64_t j = 0; j < n; ++j) {
    // With m = 3 and n = 5, the upper triangle has columns of 1, 2, 3, 3, 3 rows. The lower one
    // has 3, 2, 1 and then none, and as no later column can have any, the loop ends there.
    const int64_t first = upper ? 0 : j, rows = upper ? std::min(m, j + 1) : m - j;
    if (rows <= 0) return;
    add_column(rows, by_alpha, a + first + j * lda, by_beta, Packed ? b : b + first + j * ldb);
    // A packed target moves on by just the rows written, which is why its caller can pass 0 for
    // ldb.
    if (Packed) b += rows;
  }
}

// Both overloads give x from the given row on, so that add_square works for contiguous and strided
// vectors alike.
inline const cfloat* behind(const cfloat* x, int64_t rows) { return x + rows; }
inline auto behind(strided<const cfloat> x, int64_t rows) { return from(x, rows); }

template<triangle Stored, class X> void add_square(int64_t n, cfloat alpha, X x, cfloat* ap) {
  const packed_columns<cfloat> columns{ap, n, Stored};
  for (int64_t j = 0; j < n; ++j) {
    // A zero element leaves its whole column untouched, even where x holds infinities or NaNs in
    // other rows.
    if (is_zero(x[j])) continue;
    const int64_t first = columns.first(j);
    const X rows[1] = {behind(x, first)};
    // Column j of the product is x times alpha x[j], without conjugation; only the rows of the
    // stored triangle are updated.
    const cfloat by[1] = {alpha * x[j]};
    update(columns.end(j) - first, rows, by, contiguous<cfloat>{columns(j) + first});
  }
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

#define COPIES(p, T)                                                                                   \
  void qor_lapack_ps_ry4_##p##lacpy2(const char* uplo, const int64_t* m, const int64_t* n, const T* a, \
      const int64_t* lda, const T* alpha, T* b, const int64_t* ldb, const T* beta) {                   \
    lapack::add_triangle<false>(*uplo, *m, *n, a, *lda, *alpha, b, *ldb, *beta);                       \
  }                                                                                                    \
  void qor_lapack_ps_ry4_##p##lacpy3(const char* uplo, const int64_t* m, const int64_t* n, const T* a, \
      const int64_t* lda, const T* alpha, T* ap, const T* beta) {                                      \
    lapack::add_triangle<true>(*uplo, *m, *n, a, *lda, *alpha, ap, 0, *beta);                          \
  }
QOR_FOR_ALL(COPIES)

void qor_lapack_ps_ry4_cspr(
    const char* uplo, const int64_t* n, const cfloat* alpha, const cfloat* x, const int64_t* incx, cfloat* ap) {
  // With alpha zero neither x nor the matrix is read.
  if (*n <= 0 || is_zero(*alpha)) return;
  const auto add = [&](auto walk) {
    if (triangle_of(*uplo) == triangle::upper) lapack::add_square<triangle::upper>(*n, *alpha, walk, ap);
    else lapack::add_square<triangle::lower>(*n, *alpha, walk, ap);
  };
  *incx == 1 ? add(x) : add(standard_walk(x, *n, *incx));
}

}  // namespace qor
