// Products of a few rows and columns: what counts is how little surrounds the arithmetic.
#include "bench.h"

#include "blas/gemm/gemm.h"

using namespace qor;
using namespace qor::blas;

namespace {

// Matrices lie column by column, so element (i, j) of c is c[i + j * ldc]. beta counts as zero or
// one and nothing between: zero clears the column first, so old contents can't leak in, and one
// simply adds to it.
template<class T>
__attribute__((noinline)) void plain_loops(char ta, char tb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,
    int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  for (int64_t j = 0; j < n; ++j) {
    if (is_zero(beta)) std::fill_n(c + j * ldc, m, T{});
    for (int64_t l = 0; l < k; ++l) {
      // Fixed for a whole column of A, so alpha and the choice of tb stay out of the innermost
      // loop.
      const T t = alpha * (tb == 'N' ? b[l + j * ldb] : b[j + l * ldb]);
      for (int64_t i = 0; i < m; ++i) c[i + j * ldc] += (ta == 'N' ? a[i + l * lda] : a[l + i * lda]) * t;
    }
  }
}

// The kernel adds into c and the plain loops into d, so with beta one each side piles up its own
// sums from call to call.
template<class T> void measure(char letter, char ta, char tb, int64_t n, T alpha, T beta) {
  const std::vector<T> a(n * n, T{1}), b(n * n, T{1});
  std::vector<T> c(n * n), d(n * n);
  const auto times =
      bench::side_by_side([&] { gemm(&ta, &tb, n, n, n, alpha, a.data(), n, b.data(), n, beta, c.data(), n); },
          [&] { plain_loops(ta, tb, n, n, n, alpha, a.data(), n, b.data(), n, beta, d.data(), n); });
  // A multiplication with its addition is 2 flops, or 8 when complex: real n = 4 gives 128.
  bench::row(
      std::string("gemm ") + letter + ' ' + ta + tb + (is_one(alpha) ? "" : " scaled") + (is_one(beta) ? " added" : ""),
      std::to_string(n) + " x " + std::to_string(n) + " x " + std::to_string(n), times,
      (is_complex<T> ? 8. : 2.) * n * n * n, bench::unit::flops, bench::peak<T>());
}

}  // namespace

// #p[0] is the first letter of the type's prefix as text.
#define EACH(p, T)                                       \
  for (const int64_t n : {2, 3, 4, 5, 6, 8, 10, 12, 16}) \
    for (const T beta : {T{}, T{1}}) {                   \
      measure<T>(#p[0], 'N', 'N', n, T{1}, beta);        \
      measure<T>(#p[0], 'N', 'N', n, T{2}, beta);        \
      measure<T>(#p[0], 'T', 'N', n, T{1}, beta);        \
      measure<T>(#p[0], 'T', 'T', n, T{1}, beta);        \
    }
BENCH(gemm_small) { QOR_FOR_ALL(EACH) }
