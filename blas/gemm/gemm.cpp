#include "gemm.h"

#include "numeric/options.h"

namespace qor {

template<class T> void scale(int64_t m, int64_t n, const T& beta, T* c, int64_t ldc) {
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) c[i + j * ldc] = is_zero(beta) ? T{} : c[i + j * ldc] * beta;
}

template<class T>
void gemm_unpacked(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a,
                   int64_t lda, const T* b, int64_t ldb, T* c, int64_t ldc) {
  const auto element = [](transposition t, const T* x, int64_t ld, int64_t i, int64_t j) {
    return t == transposition::none ? x[i + j * ld] : t == transposition::transposed ? x[j + i * ld] : conj(x[j + i * ld]);
  };
  const transposition ta = transposition_of(*transa), tb = transposition_of(*transb);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t l = 0; l < k; ++l) {
      const T t = alpha * element(tb, b, ldb, l, j);
      for (int64_t i = 0; i < m; ++i) c[i + j * ldc] += element(ta, a, lda, i, l) * t;
    }
}

template<class T>
void gemm(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda,
          const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc) {
  if (!is_one(beta)) scale(m, n, beta, c, ldc);
  if (!is_zero(alpha)) gemm_unpacked(transa, transb, m, n, k, alpha, a, lda, b, ldb, c, ldc);
}

template<class T>
int gemm_blocked(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a,
                 int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc, int) {
  gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  return 0;
}

#define INSTANTIATE(p, T)                                                                                                     \
  template void scale(int64_t, int64_t, const T&, T*, int64_t);                                                               \
  template void gemm(const char*, const char*, int64_t, int64_t, int64_t, const T&, const T*, int64_t, const T*, int64_t,     \
                     const T&, T*, int64_t);                                                                                  \
  template void gemm_unpacked(const char*, const char*, int64_t, int64_t, int64_t, const T&, const T*, int64_t, const T*,     \
                              int64_t, T*, int64_t);                                                                          \
  template int gemm_blocked(const char*, const char*, int64_t, int64_t, int64_t, const T&, const T*, int64_t, const T*,       \
                            int64_t, const T&, T*, int64_t, int);
FOR_ALL(INSTANTIATE)

}  // namespace qor
