// C := alpha A B + beta C or alpha B A + beta C with A symmetric or Hermitian: each diagonal block of A is written out
// as a full tile; what the triangle stores beside it serves twice, as it is and turned over.
#include "blas/gemm/gemm.h"
#include "blas/gemm/small.h"
#include "numeric/caches.h"
#include "numeric/registers.h"
#include "qor_blas_symmetric.h"
#include "triangle_tools.h"

namespace qor::blas {
namespace {

template<class T, bool Hermitian>
constexpr const char* name = std::is_same_v<T, float>    ? "SSYMM"
                             : std::is_same_v<T, double> ? "DSYMM"
                             : std::is_same_v<T, cfloat> ? (Hermitian ? "CHEMM" : "CSYMM")
                             : Hermitian                 ? "ZHEMM"
                                                         : "ZSYMM";

template<class T> struct operands {
  bool left;
  triangle half;
  int64_t m, n;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  // Of C the part that belongs to [from, from + count).
  void scale_part(int64_t from, int64_t count) const {
    if (is_one(beta)) return;
    if (left) scale(m, count, beta, c + from * ldc, ldc);
    else scale(count, n, beta, c + from, ldc);
  }
  // C += alpha P B or alpha B P: P has rows x columns and begins at (i, k) of A's order; `letter` turns it over.
  // B's part along the inner order begins at k, C's at i; [from, from + count) are the columns or rows of B in use.
  void multiply(const T& factor, char letter, const T* p, int64_t ldp, int64_t i, int64_t k, int64_t outer,
      int64_t inner, int64_t from, int64_t count, const T& keep = T{1}) const {
    const char plain = 'N';
    if (left)
      gemm<T>(
          &letter, &plain, outer, count, inner, factor, p, ldp, b + k + from * ldb, ldb, keep, c + i + from * ldc, ldc);
    else
      gemm<T>(
          &plain, &letter, count, outer, inner, factor, b + from + k * ldb, ldb, p, ldp, keep, c + from + i * ldc, ldc);
  }
};

// From column to column of a written-out block.
template<class T> constexpr int64_t pitch(int64_t order) { return odd_lines<T>(order + 2 * per_cache_line<T>); }

// Chunk by chunk of B, and for each block of A all that it contributes.
template<class T> void multiply_symmetric(const operands<T>& o, T* tile) {
  const int64_t order = o.left ? o.m : o.n, across = o.left ? o.n : o.m;
  const int64_t block = std::is_same_v<T, cdouble> && !o.left ? 128 : 256;
  const bool upper = o.half == triangle::upper;
  const int64_t chunk = std::is_same_v<T, double> && o.left && upper ? 1000 : 5000;
  // On the right the same element of A stands at exchanged places of the product.
  const bool as_stored_above = upper == o.left;
  for (int64_t from = 0; from < across; from += chunk) {
    const int64_t count = std::min(chunk, across - from);
    if (order > block) o.scale_part(from, count);
    for (int64_t l = 0; l < order; l += block) {
      const int64_t nb = std::min(block, order - l), next = l + nb;
      const auto beside = [&](int64_t i, int64_t length, bool as_stored) {
        if (length <= 0) return;
        // The rectangle between block l and rows i..: rows i and columns l of the upper or lower triangle, as stored.
        const bool in_column = upper == (i < l);
        const T* const p = in_column ? o.a + i + l * o.lda : o.a + l + i * o.lda;
        o.multiply(o.alpha, as_stored ? 'N' : 'T', p, o.lda, i, l, length, nb, from, count);
      };
      beside(0, l, as_stored_above);
      expand<false>(o.half, nb, o.alpha, o.a + l + l * o.lda, o.lda, tile, pitch<T>(nb));
      o.multiply(T{1}, 'N', tile, pitch<T>(nb), l, l, nb, nb, from, count, order > block ? T{1} : o.beta);
      beside(next, order - next, !as_stored_above);
    }
  }
}

template<class T> void multiply_hermitian(const operands<T>& o, T* tile) {
  constexpr int64_t block = 128;
  const int64_t order = o.left ? o.m : o.n, across = o.left ? o.n : o.m;
  const bool upper = o.half == triangle::upper;
  if (order > block) o.scale_part(0, across);
  for (int64_t l = 0; l < order; l += block) {
    const int64_t nb = std::min(block, order - l);
    expand<true>(o.half, nb, o.alpha, o.a + l + l * o.lda, o.lda, tile, pitch<T>(block));
    o.multiply(o.alpha, 'N', tile, pitch<T>(block), l, l, nb, nb, 0, across, order > block ? T{1} : o.beta);
    if (!l) continue;
    // What lies before the block: above it or left of it. First as stored, then turned over.
    const T* const before = upper ? o.a + l * o.lda : o.a + l;
    const bool to_before = upper == o.left;  // as stored, it leads from the block to what lies before
    if (to_before) {
      o.multiply(o.alpha, 'N', before, o.lda, 0, l, l, nb, 0, across);
      o.multiply(o.alpha, 'C', before, o.lda, l, 0, nb, l, 0, across);
    } else {
      o.multiply(o.alpha, 'N', before, o.lda, l, 0, nb, l, 0, across);
      o.multiply(o.alpha, 'C', before, o.lda, 0, l, l, nb, 0, across);
    }
  }
}

template<bool Hermitian, class T> void multiply_without_memory(const operands<T>& o) {
  const auto a = [&](int64_t i, int64_t j) {
    const bool stored = o.half == triangle::upper ? i <= j : i >= j;
    const T x = stored ? o.a[i + j * o.lda] : conj_if<Hermitian>(o.a[j + i * o.lda]);
    return Hermitian && i == j ? widened<T>(real(x)) : x;
  };
  const auto b = elements(o.b, o.ldb, transposition::none);
  for (int64_t j = 0; j < o.n; ++j) {
    if (o.left) add_plain_product(0, o.m, j, o.m, o.alpha, a, b, o.c, o.ldc);
    else add_plain_product(0, o.m, j, o.n, o.alpha, b, a, o.c, o.ldc);
  }
}

template<bool Hermitian, class T> __attribute__((noinline)) void large_product(operands<T> o) {
  const int64_t order = std::min<int64_t>(o.left ? o.m : o.n, Hermitian ? 128 : 256);
  const work_tile<T> tile(pitch<T>(Hermitian ? 128 : order) * order, name<T, Hermitian>);
  if (!tile) o.scale_part(0, o.left ? o.n : o.m), multiply_without_memory<Hermitian>(o);
  else if constexpr (Hermitian) multiply_hermitian<T>(o, tile);
  else multiply_symmetric<T>(o, tile);
}

template<bool Hermitian, class T> void symmetric_product(const operands<T>& o) {
  if (o.m <= 0 || o.n <= 0) return;
  const int64_t order = o.left ? o.m : o.n, across = o.left ? o.n : o.m;
  if (is_zero(o.alpha)) return o.scale_part(0, across);  // A and B may hold anything then
  if (std::max(o.m, o.n) > small_limit) return large_product<Hermitian>(o);
  o.scale_part(0, across);  // or these small sums would add up in another order
  T tile[small_limit * small_limit];
  expand<Hermitian>(o.half, order, o.alpha, o.a, o.lda, tile, order);
  o.multiply(Hermitian ? o.alpha : T{1}, 'N', tile, order, 0, 0, order, order, 0, across);
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define PRODUCT(routine, T, Hermitian)                                                                                \
  void qor_blas_ry4_##routine(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const T* alpha, \
      const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {      \
    symmetric_product<Hermitian>(operands<T>{                                                                         \
        side_of(*side) == side::left, triangle_of(*uplo), *m, *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc});         \
  }
#define SYMM(p, T) PRODUCT(x##p##symm, T, false)
#define HEMM(p, T) PRODUCT(x##p##hemm, T, true)
// clang-format off
QOR_FOR_ALL(SYMM) QOR_FOR_COMPLEX(HEMM)

}  // namespace qor
