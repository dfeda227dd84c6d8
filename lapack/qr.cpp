// QR factorization of small matrices: one reflector a column, applied at once to the columns on its right.
#include "qor_lapack_qr_svd.h"
#include "reflector.h"

namespace qor::lapack {
namespace {

template<class T>
void factorize_qr(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* work, int64_t lwork, int64_t* info) {
  *info = 0;
  // With lwork of -1 the matrix and tau stay untouched and only the size max(1, n) is reported in
  // work[0]. After a factorization the same value replaces what the scratch space held there.
  if (lwork != -1) {
    if (m == n && n <= 0) return;
    for (int64_t i = 0; i < std::min(m, n); ++i) {
      T* const column = a + i + i * lda;
      tau[i] = make_reflector<false>(m - i, *column, column + 1);
      // The column doubles as the reflector's vector, whose leading 1 isn't stored. It stands in
      // the diagonal's place only while the reflector is applied; then the element of R returns.
      const T diagonal = *column;
      *column = T{1};
      // For m = 5, n = 3 and i = 1 this changes four rows of one column.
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
QOR_FOR_ALL(DEFINE)

}  // namespace qor
