// Small orders against the plain loops that anyone would write instead: real
// functions for all letters, called in the same way.
#include "bench.h"

#include "numeric/complex.h"
#include "numeric/options.h"
#include "qor_blas_triangular.h"

using namespace qor;

namespace {

// What both know about the triangle.
template<class T> struct letters {
  bool left, upper, plain, conjugates, unit;
  const T* a;
  int64_t lda;
  letters(char side, char uplo, char transa, char diag, const T* a, int64_t lda)
      : left(same_letter(side, 'L')),
        upper(same_letter(uplo, 'U')),
        plain(same_letter(transa, 'N')),
        conjugates(same_letter(transa, 'C')),
        unit(same_letter(diag, 'U')),
        a(a),
        lda(lda) {}
  // Element (i, k) of op(A), taken from the mirrored place when A is transposed. It does not check
  // the triangle, so callers must ask only for elements in the stored one.
  T op(int64_t i, int64_t k) const {
    const T x = plain ? a[i + k * lda] : a[k + i * lda];
    return conjugates ? conj(x) : x;
  }
};

// Columns of A as they lie: a column is added to another, or multiplied with it.
template<class T> __attribute__((noinline)) void plain_trmm(QOR_TRIANGULAR_ARGUMENTS(T)) {
  const letters<T> e(*side, *uplo, *transa, *diag, a, *lda);
  const int64_t rows = *m, columns = *n, ld = *lda;
  const T f = *alpha;
  if (e.left)
    for (int64_t j = 0; j < columns; ++j) {
      T* const x = b + j * *ldb;
      for (int64_t s = 0; s < rows; ++s) {
        // The order makes the product work in place: x[k] is reached while the elements it still
        // needs are old. A plain upper triangle goes upwards, since column k changes only rows
        // above k; transposing or taking the lower triangle reverses that. from and to bound the
        // stored column without its diagonal. With U = [1 2; 0 3] and x = (1, 1), k = 0 leaves 1,
        // then k = 1 makes x = (3, 3).
        const int64_t k = e.upper == e.plain ? s : rows - 1 - s, from = e.upper ? 0 : k + 1, to = e.upper ? k : rows;
        const T* const column = a + k * ld;
        if (e.plain) {
          const T t = f * x[k];
          for (int64_t i = from; i < to; ++i) x[i] += t * column[i];
          x[k] = e.unit ? t : t * column[k];
        } else {
          T sum = e.unit ? x[k] : e.op(k, k) * x[k];
          if (e.conjugates)
            for (int64_t i = from; i < to; ++i) sum += conj(column[i]) * x[i];
          else
            for (int64_t i = from; i < to; ++i) sum += column[i] * x[i];
          x[k] = f * sum;
        }
      }
    }
  else
    for (int64_t s = 0; s < columns; ++s) {
      // True when op(A) is upper triangular, stored so or as a transposed lower one. Column j then
      // needs the columns before it unchanged, so the last is done first.
      const bool last_first = e.upper == e.plain;
      const int64_t j = last_first ? columns - 1 - s : s;
      T *const x = b + j * *ldb, own = e.unit ? f : f * e.op(j, j);
      // Column j is scaled by its own diagonal element before the others are added, or they would
      // be scaled too.
      for (int64_t i = 0; i < rows; ++i) x[i] = own * x[i];
      for (int64_t k = last_first ? 0 : j + 1; k < (last_first ? j : columns); ++k) {
        const T t = f * e.op(k, j), *const y = b + k * *ldb;
        for (int64_t i = 0; i < rows; ++i) x[i] += t * y[i];
      }
    }
}
template<class T> __attribute__((noinline)) void plain_trsm(QOR_TRIANGULAR_ARGUMENTS(T)) {
  const letters<T> e(*side, *uplo, *transa, *diag, a, *lda);
  const int64_t rows = *m, columns = *n, ld = *lda;
  // With alpha applied to all of B beforehand, the substitution below can ignore it.
  if (!is_one(*alpha))
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < rows; ++i) b[i + j * *ldb] = *alpha * b[i + j * *ldb];
  if (e.left)
    for (int64_t j = 0; j < columns; ++j) {
      T* const x = b + j * *ldb;
      for (int64_t s = 0; s < rows; ++s) {
        // The reverse of the order in plain_trmm, since here x[k] needs elements already solved.
        // For U = [1 2; 0 3] and x = (3, 3), k = 1 gives 1 and takes 2 from x[0], which leaves (1,
        // 1).
        const int64_t k = e.upper == e.plain ? rows - 1 - s : s, from = e.upper ? 0 : k + 1, to = e.upper ? k : rows;
        const T* const column = a + k * ld;
        T t = x[k];
        // Transposed, the solved elements are gathered into t before the division; plain, the
        // finished x[k] is spread over the remaining rows after it.
        if (!e.plain) {
          if (e.conjugates)
            for (int64_t i = from; i < to; ++i) t -= conj(column[i]) * x[i];
          else
            for (int64_t i = from; i < to; ++i) t -= column[i] * x[i];
        }
        x[k] = t = e.unit ? t : quotient(t, e.op(k, k));
        if (e.plain)
          for (int64_t i = from; i < to; ++i) x[i] -= t * column[i];
      }
    }
  else
    for (int64_t s = 0; s < columns; ++s) {
      // When op(A) is upper triangular, column j depends on the columns before it, so the first is
      // solved first. Each solved column is subtracted before the division by the diagonal.
      const bool first_first = e.upper == e.plain;
      const int64_t j = first_first ? s : columns - 1 - s;
      T* const x = b + j * *ldb;
      for (int64_t k = first_first ? 0 : j + 1; k < (first_first ? j : columns); ++k) {
        const T t = e.op(k, j), *const y = b + k * *ldb;
        for (int64_t i = 0; i < rows; ++i) x[i] -= t * y[i];
      }
      if (e.unit) continue;
      const T own = e.op(j, j);
      for (int64_t i = 0; i < rows; ++i) x[i] = quotient(x[i], own);
    }
}

template<class T, class Routine>
void measure(const char* name, const char* letters, int64_t n, const Routine& mine, const Routine& plain) {
  // B keeps its size however often a triangle meets it.
  T one{1}, near_zero{real_of<T>(1e-9)};
  const T alpha{1};
  // .6 + .8i has modulus 1, so a complex diagonal turns the elements of B without enlarging them.
  if constexpr (is_complex<T>) one = {real_of<T>(.6), real_of<T>(.8)}, near_zero = one * near_zero;
  // b and c start equal but stay apart, as each routine overwrites its own on every run.
  std::vector<T> a(n * n, near_zero), b(n * n, one), c = b;
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = one;
  const auto call = [&](const Routine& routine, std::vector<T>& b) {
    // The four letters are passed as addresses within one string: "RLNU" gives side R, uplo L,
    // transa N and diag U.
    routine(letters, letters + 1, letters + 2, letters + 3, &n, &n, &alpha, a.data(), &n, b.data(), &n);
  };
  const auto [ours, loops] = bench::side_by_side([&] { call(mine, b); }, [&] { call(plain, c); });
  char remark[64];
  std::snprintf(remark, sizeof remark, "%.2f times the speed of plain loops", loops / ours);
  bench::row(std::string(name) + ' ' + letters, "n = " + std::to_string(n), ours, (is_complex<T> ? 4. : 1.) * n * n * n,
      bench::unit::flops, bench::peak<T>(), remark);
}

}  // namespace

// For each type this makes 7 orders times 4 sets of letters times 2 routines, 56 rows.
#define EACH(p, T)                                                               \
  for (const int64_t n : {4, 5, 8, 9, 13, 16, 32})                               \
    for (const char* letters : {"LUNN", "LUTN", "RUNN", "RLNU"}) {               \
      measure<T>(#p "trmm", letters, n, qor_blas_ry4_x##p##trmm, plain_trmm<T>); \
      measure<T>(#p "trsm", letters, n, qor_blas_ry4_x##p##trsm, plain_trsm<T>); \
    }
BENCH(small_orders) { QOR_FOR_ALL(EACH) }
