// x := op(A) x and the solution of op(A) x = b for a full triangle. The triangle is cut into blocks on the diagonal,
// which are worked off in place, and the rectangles between them, which are general products.
#include "level2.h"
#include "qor_blas_level2.h"
#include "triangular_fours.h"

namespace qor {
namespace {

// Elements s .. e-1 of a vector, as a vector of their own in the form that a routine is given.
template<class T> struct segments {
  T* x;
  int64_t n, inc;
  T* operator()(int64_t s, int64_t e) const { return x + (inc > 0 ? s * inc : (e - n) * inc); }
};

template<class T> constexpr int64_t product_block = is_wide<T> || sizeof(T) == 4 ? 32 : 64;

// x := op(A) x for one block on the diagonal
template<transposition Op, triangle Stored, class T, class X> void multiply_block(int64_t n, const T* a, int64_t lda, bool unit, X x) {
  constexpr bool unit_stride = std::is_same_v<X, contiguous<T>>;
  const triangular_walk<Op, Stored, full_columns<const T>, X> walk{{a, lda, n, Stored}, n, unit, x};
  constexpr bool upper = walk.upper;
  const auto columns_of = [&](int64_t j, const T* (&columns)[4], bool ascending) {
    for (int c = 0; c < 4; ++c) columns[c] = a + (j + (ascending ? c : 3 - c)) * lda + walk.first(j, 4);
  };
  if constexpr (Op == transposition::none) {
    const bool late = is_complex<T> && (upper ? unit : !unit || is_wide<T> || !unit_stride);
    const chain& order = late ? diagonal_last : outwards;
    walk.in_fours(upper, true,
        [&](int64_t j) {
          const T t[4] = {x[j], x[j + 1], x[j + 2], x[j + 3]}, back[4] = {t[3], t[2], t[1], t[0]};
          const T* columns[4];
          columns_of(j, columns, upper);
          update(walk.rows(j, 4), columns, upper ? t : back, from(x, walk.first(j, 4)));
          for (int i = 0; i < 4; ++i) x[j + i] = walk.own(j, i, t, order);
          if constexpr (std::is_same_v<T, float> && upper && unit_stride)
            if (!unit) x[j] = (walk.entry(j, 0, 0) * t[0] + walk.entry(j, 0, 1) * t[1]) + (walk.entry(j, 0, 2) * t[2] + walk.entry(j, 0, 3) * t[3]);
        },
        [&](int64_t j) {
          const T t[1] = {x[j]};
          const T* const column[1] = {a + j * lda + walk.first(j, 1)};
          update(walk.rows(j, 1), column, t, from(x, walk.first(j, 1)));
          if (!unit) x[j] = walk.entry(j, 0, 0) * t[0];
        });
  } else {
    constexpr manner how{.conjugate = Op == transposition::conjugated};
    const auto single = [&]<sum_order O>(int64_t j) {
      T sum[1] = {unit ? x[j] : walk.entry(j, 0, 0) * x[j]};
      const T* const column[1] = {a + j * lda + walk.first(j, 1)};
      sums<how, O>(walk.rows(j, 1), column, from(x, walk.first(j, 1)), sum);
      x[j] = sum[0];
    };
    if constexpr (!is_complex<T> && !unit_stride) {
      for (int64_t s = 0; s < n; ++s) single.template operator()<alone<T>>(upper ? n - 1 - s : s);
    } else
      walk.in_fours(!upper, false,
          [&](int64_t j) {
            const T t[4] = {x[j], x[j + 1], x[j + 2], x[j + 3]};
            T sum[4];
            for (int i = 0; i < 4; ++i) sum[i] = walk.own(j, i, t, outwards);
            const T* columns[4];
            columns_of(j, columns, true);
            sums<how, of_four<T>>(walk.rows(j, 4), columns, from(x, walk.first(j, 4)), sum);
            for (int i = 0; i < 4; ++i) x[j + i] = sum[i];
          },
          [&](int64_t j) { single.template operator()<running>(j); });
  }
}

// The first or last npart of n results. The panel holds their triangle and, beside it, the rectangle that brings in the
// other n - npart elements. `old` are the n elements as they were; where they are x itself, the order of the blocks
// keeps alive what is still needed.
template<class T> void trmv(const triangular_options& o, int64_t n, const T* panel, int64_t lda, T* x, int64_t incx, int64_t npart, const T* old, int64_t inc_old) {
  if (n <= 0) return;
  constexpr T one{1};
  constexpr int64_t block = product_block<T>;
  const bool plain = o.op == transposition::none, upper = o.stored == triangle::upper, triangle_first = plain == upper;
  const int64_t beside = n - npart, shift = triangle_first ? 0 : beside;
  const T* const a = panel + shift * (plain ? lda : 1);
  const segments<T> result{x, npart, incx};
  const segments<const T> given{old, n, inc_old};

  // Rows first .. end-1 of columns s .. e-1, all counted in the triangle.
  const auto rectangle = [&](int64_t first, int64_t end, int64_t s, int64_t e) {
    if (first >= end) return;
    const T* const k = a + first + s * lda;
    if (plain) gemv(o.op, end - first, e - s, one, k, lda, given(shift + s, shift + e), inc_old, one, result(first, end), incx);
    else gemv(o.op, end - first, e - s, one, k, lda, given(shift + first, shift + end), inc_old, one, result(s, e), incx);
  };
  for (int64_t done = 0; done < npart; done += block) {
    const int64_t size = std::min(block, npart - done), s = triangle_first ? done : npart - done - size, e = s + size;
    const auto outside = [&] { upper ? rectangle(0, s, s, e) : rectangle(e, npart, s, e); };
    if (plain) outside();
    with_case<T>(o, [&]<transposition Op, triangle Stored>() {
      with_walk(size, result(s, e), incx, [&](auto part) { multiply_block<Op, Stored>(size, a + s + s * lda, lda, o.unit, part); });
    });
    if (!plain) outside();
  }
  if (beside == 0 || npart == 0) return;
  const T* const k = panel + (triangle_first ? npart * (plain ? lda : 1) : 0);
  const T* const rest = given(triangle_first ? npart : 0, triangle_first ? n : beside);
  gemv(o.op, plain ? npart : beside, plain ? beside : npart, one, k, lda, rest, inc_old, one, x, incx);
}

}  // namespace

#define FULL(p, T)                                                                                                                  \
  void qor_blas_ry4_x##p##trmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a, const int64_t* lda, T* x, \
                               const int64_t* incx) {                                                                               \
    trmv({*uplo, *trans, *diag}, *n, a, *lda, x, *incx, *n, x, *incx);                                                              \
  }                                                                                                                                 \
  void qor_blas_ry4_x##p##trmv_in_thread(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a,       \
                                         const int64_t* lda, T* x, const int64_t* incx, const int64_t* npart, const T* xorig) {     \
    trmv({*uplo, *trans, *diag}, *n, a, *lda, x, *incx, *npart, xorig, 1);                                                          \
  }
FOR_ALL(FULL)

}  // namespace qor
