// C := alpha op(A) op(B) + beta C where only a triangle of C is wanted: it is halved until a diagonal block is small
// enough to compute most of the square and use one triangle of it.
#include "blas/gemm/gemm.h"
#include "blas/gemm/precision_table.h"
#include "qor_blas_symmetric.h"
#include "triangle_tools.h"

namespace qor::blas {
namespace {

constexpr int64_t leaf_order = 32;

template<class T> struct triangle_product {
  triangle half;
  const char *transa, *transb;
  int64_t k;
  const T& alpha;
  int64_t lda, ldb, ldc;

  const T* row(const T* a, int64_t i) const { return same_letter(*transa, 'N') ? a + i : a + i * lda; }
  const T* column(const T* b, int64_t j) const { return same_letter(*transb, 'N') ? b + j * ldb : b + j; }

  void add(int64_t n, const T* a, const T* b, T* c, T* work) const {
    if (n <= leaf_order) {
      // Half of the other triangle is left out, where the columns of a general product part: every sum is one of it.
      constexpr int64_t strip = precision<T>.nr;
      const int64_t middle = n < 16 ? 0 : n / 2 / strip * strip;
      const auto columns = [&](int64_t j, int64_t end) {
        const int64_t from = half == triangle::upper ? 0 : j, to = half == triangle::upper ? end : n;
        gemm<T>(transa, transb, to - from, end - j, k, alpha, row(a, from), lda, column(b, j), ldb, T{},
            work + from + j * n, n);
      };
      if (middle) columns(0, middle);
      columns(middle, n);
      for_each_column(half, n, [&](int64_t j, int64_t from, int64_t to) {
        for (int64_t i = from; i < to; ++i) c[i + j * ldc] += work[i + j * n];
      });
      return;
    }
    const int64_t h = (n + 1) / 2, r = n - h;
    const T one = widened<T>(1);
    add(h, a, b, c, work);
    if (half == triangle::upper)
      gemm<T>(transa, transb, h, r, k, alpha, a, lda, column(b, h), ldb, one, c + h * ldc, ldc);
    else gemm<T>(transa, transb, r, h, k, alpha, row(a, h), lda, b, ldb, one, c + h, ldc);
    add(r, row(a, h), column(b, h), c + h * (ldc + 1), work);
  }
};

template<class T>
void gemmt(triangle half, const char* transa, const char* transb, int64_t n, int64_t k, const T& alpha, const T* a,
    int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc) {
  if (n <= 0) return;
  if (!is_one(beta) && k >= 0) scale_triangle<false>(half, n, beta, c, ldc);
  if (k == 0 || is_zero(alpha)) return;
  T work[leaf_order * leaf_order];  // 16 KB at most
  triangle_product<T>{half, transa, transb, k, alpha, lda, ldb, ldc}.add(n, a, b, c, work);
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define GEMMT(p, T)                                                                                                    \
  void qor_blas_ry4_x##p##gemmt(const char* uplo, const char* transa, const char* transb, const int64_t* n,            \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, \
      T* c, const int64_t* ldc) {                                                                                      \
    gemmt(triangle_of(*uplo), transa, transb, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                       \
  }
QOR_FOR_ALL(GEMMT)

}  // namespace qor
