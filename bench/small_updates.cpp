// Small symmetric and Hermitian updates against the plain loops that anyone would write instead, called in the same way.
#include "bench.h"

#include "numeric/complex.h"
#include "qor_blas_symmetric.h"

using namespace qor;

namespace {

// C := alpha op(A) op(B)' + beta C with B = A, or with conj(alpha) op(B) op(A)' added, on one triangle.
template<bool Hermitian, bool Two, class T, class S, class R>
__attribute__((noipa)) void plain_update(const char* uplo, const char* trans, const int64_t* order, const int64_t* depth, const S* factor, const T* a, const int64_t* lda,
                                            const T* b, const int64_t* ldb, const R* scale, T* c, const int64_t* ldc) {
  const int64_t n = *order, k = *depth, la = *lda, lb = *ldb, lc = *ldc;
  const S alpha = *factor, second = conj_if<Hermitian>(alpha);
  const R beta = *scale;
  const auto turned = [](const T& x) { return conj_if<Hermitian>(x); };
  for (int64_t j = 0; j < n; ++j) {
    const int64_t from = *uplo == 'U' ? 0 : j, to = *uplo == 'U' ? j + 1 : n;
    if (*trans == 'N') {
      if (!is_one(beta))
        for (int64_t i = from; i < to; ++i) c[i + j * lc] = beta * c[i + j * lc];
      for (int64_t l = 0; l < k; ++l) {
        const T t = alpha * turned(b[j + l * lb]), u = second * turned(a[j + l * la]);
        for (int64_t i = from; i < to; ++i) c[i + j * lc] += Two ? t * a[i + l * la] + u * b[i + l * lb] : t * a[i + l * la];
      }
    } else
      for (int64_t i = from; i < to; ++i) {
        T sum{}, other{};
        for (int64_t l = 0; l < k; ++l) {
          sum += turned(a[l + i * la]) * b[l + j * lb];
          if (Two) other += turned(b[l + i * lb]) * a[l + j * la];
        }
        c[i + j * lc] = beta * c[i + j * lc] + (Two ? alpha * sum + second * other : alpha * sum);
      }
  }
}

template<class T, class Routine, class Plain> void measure(const std::string& name, const char* trans, double products, const Routine& routine, const Plain& plain) {
  for (const int64_t n : {4, 5, 8, 16, 32}) {
    const std::vector<T> a(n * n, T{real_of<T>(.5)}), b = a;
    std::vector<T> c(n * n), d = c;
    const auto [ours, loops] = bench::side_by_side([&] { routine(n, a.data(), b.data(), c.data()); }, [&] { plain(n, a.data(), b.data(), d.data()); });
    char remark[64];
    std::snprintf(remark, sizeof remark, "%.2f times the speed of plain loops", loops / ours);
    bench::row(name + ' ' + trans, "n = " + std::to_string(n), ours, products * (is_complex<T> ? 4 : 1) * n * n * (n + 1), bench::unit::flops, bench::peak<T>(), remark);
  }
}

}  // namespace

#define UPDATES(p, T, Hermitian, turned, one, rank_k, rank_2k)                                                                                \
  for (const char* trans : {"N", turned}) {                                                                                                   \
    measure<T>(#p #rank_k, trans, 1, [&](const int64_t& n, const T* a, const T*, T* c) { qor_blas_ry4_x##p##rank_k("U", trans, &n, &n, one, a, &n, one, c, &n); }, \
               [&](const int64_t& n, const T* a, const T*, T* c) { plain_update<Hermitian, false>("U", trans, &n, &n, one, a, &n, a, &n, one, c, &n); }); \
    measure<T>(#p #rank_2k, trans, 2, [&](const int64_t& n, const T* a, const T* b, T* c) { qor_blas_ry4_x##p##rank_2k("U", trans, &n, &n, &alpha, a, &n, b, &n, one, c, &n); }, \
               [&](const int64_t& n, const T* a, const T* b, T* c) { plain_update<Hermitian, true>("U", trans, &n, &n, &alpha, a, &n, b, &n, one, c, &n); }); \
  }
#define SYMMETRIC(p, T) { const T alpha{1}; UPDATES(p, T, false, "T", &alpha, syrk, syr2k) }
#define HERMITIAN(p, T) { const T alpha{1}; UPDATES(p, T, true, "C", &alpha.re, herk, her2k) }
BENCH(small_updates) { FOR_ALL(SYMMETRIC) FOR_COMPLEX(HERMITIAN) }
