// Small symmetric and Hermitian updates and products against the plain loops that anyone would write instead, called in
// the same way.
#include "bench.h"

#include "numeric/complex.h"
#include "qor_blas_symmetric.h"

using namespace qor;

namespace {

// C := alpha op(A) op(B)' + beta C with B = A, or with conj(alpha) op(B) op(A)' added, on one triangle.
template<bool Hermitian, bool Two, class T, class S, class R>
__attribute__((noipa)) void plain_update(const char* uplo, const char* trans, const int64_t* order,
    const int64_t* depth, const S* factor, const T* a, const int64_t* lda, const T* b, const int64_t* ldb,
    const R* scale, T* c, const int64_t* ldc) {
  // Every argument comes by address, as in the library. The noipa attribute keeps the compiler
  // from building a version for the constant letters and factors of the caller, so the loops
  // decide on them at run time too.
  const int64_t n = *order, k = *depth, la = *lda, lb = *ldb, lc = *ldc;
  const S alpha = *factor, second = conj_if<Hermitian>(alpha);
  const R beta = *scale;
  // The conjugate for a Hermitian update, the value itself for a symmetric one; this lets one body
  // serve both.
  const auto turned = [](const T& x) { return conj_if<Hermitian>(x); };
  for (int64_t j = 0; j < n; ++j) {
    // Rows of column j in the chosen triangle, with to excluded. For n = 4 and j = 2 these are 0
    // to 2 in the upper and 2 to 3 in the lower; the other triangle of C is left as it is.
    const int64_t from = *uplo == 'U' ? 0 : j, to = *uplo == 'U' ? j + 1 : n;
    if (*trans == 'N') {
      if (!is_one(beta))
        for (int64_t i = from; i < to; ++i) c[i + j * lc] = beta * c[i + j * lc];
      for (int64_t l = 0; l < k; ++l) {
        // Without transposition A and B are n by k, and each l adds a multiple of a whole column.
        // t and u depend only on j and l, so they are formed outside the loop over rows.
        const T t = alpha * turned(b[j + l * lb]), u = second * turned(a[j + l * la]);
        for (int64_t i = from; i < to; ++i)
          c[i + j * lc] += Two ? t * a[i + l * la] + u * b[i + l * lb] : t * a[i + l * la];
      }
    } else
      for (int64_t i = from; i < to; ++i) {
        // Transposed, A and B are k by n and each entry of C is a dot product down two columns. It
        // is complete before C is touched, so beta and the sum go in with a single write.
        T sum{}, other{};
        for (int64_t l = 0; l < k; ++l) {
          sum += turned(a[l + i * la]) * b[l + j * lb];
          if (Two) other += turned(b[l + i * lb]) * a[l + j * la];
        }
        c[i + j * lc] = beta * c[i + j * lc] + (Two ? alpha * sum + second * other : alpha * sum);
      }
  }
}

// C := alpha A B + beta C or alpha B A + beta C, A being the symmetric or Hermitian matrix of its upper triangle.
template<bool Hermitian, class T>
__attribute__((noipa)) void plain_product(const char* side, const char* uplo, const int64_t* rows,
    const int64_t* columns, const T* factor, const T* a, const int64_t* lda, const T* b, const int64_t* ldb,
    const T* scale, T* c, const int64_t* ldc) {
  const int64_t m = *rows, n = *columns, la = *lda, lb = *ldb, lc = *ldc;
  const T alpha = *factor, beta = *scale;
  const bool upper = *uplo == 'U';
  for (int64_t j = 0; j < n; ++j) {
    // Beta has to be applied to the whole column first, as everything below only adds to it.
    if (!is_one(beta))
      for (int64_t i = 0; i < m; ++i) c[i + j * lc] = beta * c[i + j * lc];
    if (*side == 'L')
      for (int64_t l = 0; l < m; ++l) {
        const T t = alpha * b[l + j * lb];
        T sum{};
        // One pass over the stored part of column l serves both halves of A: t carries it into the
        // other rows, and sum gathers the mirrored half, conjugated if Hermitian, for row l. With
        // upper A = [1 2; . 3], b = (1, 1), alpha 1 and c at zero, l = 0 gives (1, 0) and l = 1
        // gives (3, 5).
        for (int64_t i = upper ? 0 : l + 1, end = upper ? l : m; i < end; ++i)
          c[i + j * lc] += t * a[i + l * la], sum += conj_if<Hermitian>(a[i + l * la]) * b[i + j * lb];
        c[l + j * lc] += t * a[l + l * la] + alpha * sum;
      }
    else
      for (int64_t l = 0; l < n; ++l) {
        // t holds alpha times A(l, j). In the upper case that element is stored for l <= j;
        // otherwise its mirror image is read and, if Hermitian, conjugated.
        const T t = alpha * ((l <= j) == upper ? a[l + j * la] : conj_if<Hermitian>(a[j + l * la]));
        for (int64_t i = 0; i < m; ++i) c[i + j * lc] += t * b[i + l * lb];
      }
  }
}

template<class T, class Routine, class Plain>
void measure(const std::string& name, const char* letter, double products, const Routine& routine, const Plain& plain) {
  for (const int64_t n : {4, 5, 8, 16, 32}) {
    const std::vector<T> a(n * n, T{real_of<T>(.5)}), b = a;
    // c and d are separate, so neither side adds to the other's result. Beta is 1 in the calls
    // below, so C grows from run to run: a rank-k update with n = 4 adds 4 * .25 = 1 to an entry
    // each time.
    std::vector<T> c(n * n), d = c;
    const auto [ours, loops] = bench::side_by_side(
        [&] { routine(n, a.data(), b.data(), c.data()); }, [&] { plain(n, a.data(), b.data(), d.data()); });
    char remark[64];
    std::snprintf(remark, sizeof remark, "%.2f times the speed of plain loops", loops / ours);
    bench::row(name + ' ' + letter, "n = " + std::to_string(n), ours,
        products * (is_complex<T> ? 4 : 1) * n * n * (n + 1), bench::unit::flops, bench::peak<T>(), remark);
  }
}

}  // namespace

// The parameter one is a pointer to the factor 1 in the type that the rank-k routine expects. It
// also serves as beta for the rank-2k routine, whose alpha keeps the type T. The macro takes alpha
// from the block around it. The plain rank-k loop gets A again in place of B, which it does not
// use when Two is false.
#define UPDATES(p, T, Hermitian, turned, one, rank_k, rank_2k)                                 \
  for (const char* trans : {"N", turned}) {                                                    \
    measure<T>(                                                                                \
        #p #rank_k, trans, 1,                                                                  \
        [&](const int64_t& n, const T* a, const T*, T* c) {                                    \
          qor_blas_ry4_x##p##rank_k("U", trans, &n, &n, one, a, &n, one, c, &n);               \
        },                                                                                     \
        [&](const int64_t& n, const T* a, const T*, T* c) {                                    \
          plain_update<Hermitian, false>("U", trans, &n, &n, one, a, &n, a, &n, one, c, &n);   \
        });                                                                                    \
    measure<T>(                                                                                \
        #p #rank_2k, trans, 2,                                                                 \
        [&](const int64_t& n, const T* a, const T* b, T* c) {                                  \
          qor_blas_ry4_x##p##rank_2k("U", trans, &n, &n, &alpha, a, &n, b, &n, one, c, &n);    \
        },                                                                                     \
        [&](const int64_t& n, const T* a, const T* b, T* c) {                                  \
          plain_update<Hermitian, true>("U", trans, &n, &n, &alpha, a, &n, b, &n, one, c, &n); \
        });                                                                                    \
  }
// alpha is passed for beta as well, since both are 1 and of type T.
#define PRODUCTS(p, T, Hermitian, routine)                                                    \
  for (const char* side : {"L", "R"})                                                         \
    measure<T>(                                                                               \
        #p #routine, side, 2,                                                                 \
        [&](const int64_t& n, const T* a, const T* b, T* c) {                                 \
          qor_blas_ry4_x##p##routine(side, "U", &n, &n, &alpha, a, &n, b, &n, &alpha, c, &n); \
        },                                                                                    \
        [&](const int64_t& n, const T* a, const T* b, T* c) {                                 \
          plain_product<Hermitian>(side, "U", &n, &n, &alpha, a, &n, b, &n, &alpha, c, &n);   \
        });
// The braces give each type an alpha of its own, so several expansions can follow one another in
// the same function.
#define SYMMETRIC(p, T)                            \
  {                                                \
    const T alpha{1};                              \
    UPDATES(p, T, false, "T", &alpha, syrk, syr2k) \
    PRODUCTS(p, T, false, symm)                    \
  }
// Rank-k factors and beta are real in a Hermitian update, hence the address of alpha.re. It needs
// a type with a real part to point to, so this macro is applied only to the complex types.
#define HERMITIAN(p, T)                              \
  {                                                  \
    const T alpha{1};                                \
    UPDATES(p, T, true, "C", &alpha.re, herk, her2k) \
    PRODUCTS(p, T, true, hemm)                       \
  }
BENCH(small_updates) {
  QOR_FOR_ALL(SYMMETRIC)
  QOR_FOR_COMPLEX(HERMITIAN)
}
