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

template<transposition Op, triangle Stored, class T, class X> using full_walk = triangular_walk<Op, Stored, full_columns<const T>, X>;
template<transposition Op, triangle Stored, class T, class X> full_walk<Op, Stored, T, X> on_diagonal(int64_t n, const T* a, int64_t lda, bool unit, X x) {
  return {{a, lda, n, Stored}, n, unit, x};
}

// x := op(A) x for one block on the diagonal
template<transposition Op, triangle Stored, class T, class X> void multiply_block(const full_walk<Op, Stored, T, X>& walk) {
  constexpr bool unit_stride = std::is_same_v<X, contiguous<T>>, upper = walk.upper;
  if constexpr (Op == transposition::none) {
    constexpr product_order in_pairs{{0, 1, 2, 3}, {0, 1, 2}, true};
    constexpr product_order of_stored = is_complex<T> ? (upper ? outwards : diagonal_last) : std::is_same_v<T, float> && upper && unit_stride ? in_pairs : outwards;
    constexpr product_order of_unit = is_complex<T> && (upper || is_wide<T> || !unit_stride) ? diagonal_last : outwards;
    walk.template multiply_by_columns<manner{}, of_stored, of_unit>(true, false);
  } else if constexpr (is_complex<T> || unit_stride) walk.template multiply_by_rows<running, outwards, outwards>();
  else
    for (int64_t s = 0; s < walk.n; ++s) walk.template multiply_by_row<alone<T>>(walk.template columns_from<1>(upper ? walk.n - 1 - s : s));
}

// The solution of op(A) x = b for one block on the diagonal
template<transposition Op, triangle Stored, class T, class X> void solve_block(const full_walk<Op, Stored, T, X>& walk) {
  constexpr bool unit_stride = std::is_same_v<X, contiguous<T>>, upper = walk.upper;
  if constexpr (Op == transposition::none) {
    if constexpr (!is_wide<T>) walk.template solve_by_columns<as_solved, as_solved>(false);
    else walk.template solve_by_columns<upper && unit_stride ? as_solved : first_one_last, upper || !unit_stride ? as_solved : first_one_last>(true);
  } else if constexpr (is_wide<T>) walk.template solve_by_rows<running, !upper && !unit_stride>();
  else {
    const int64_t n = walk.n;
    const X x = walk.x;
    int64_t s = 0;
    if constexpr (unit_stride)                         // two results share a pass over what is solved
      for (; s + 2 <= n; s += 2) {
        constexpr int leader = upper ? 0 : 1, trailer = 1 - leader;
        const auto g = walk.template columns_from<2>(upper ? s : n - 2 - s);
        T t[2] = {x[g.j], x[g.j + 1]};
        walk.template collect<true, false, upper ? leading<T> : trailing<T>, upper ? trailing<T> : leading<T>>(g, t);
        if (!walk.unit) t[leader] = quotient(t[leader], g(leader, leader));
        t[trailer] = t[trailer] - g(trailer, leader) * t[leader];
        if (!walk.unit) t[trailer] = quotient(t[trailer], g(trailer, trailer));
        x[g.j] = t[0], x[g.j + 1] = t[1];
      }
    for (; s < n; ++s) walk.template solve_by_row<alone<T>, !upper && !unit_stride>(walk.template columns_from<1>(upper ? s : n - 1 - s));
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
      with_walk(size, result(s, e), incx, [&](auto part) { multiply_block(on_diagonal<Op, Stored>(size, a + s * (lda + 1), lda, o.unit, part)); });
    });
    if (!plain) outside();
  }
  if (beside == 0 || npart == 0) return;
  const T* const k = panel + (triangle_first ? npart * (plain ? lda : 1) : 0);
  const T* const rest = given(triangle_first ? npart : 0, triangle_first ? n : beside);
  gemv(o.op, plain ? npart : beside, plain ? beside : npart, one, k, lda, rest, inc_old, one, x, incx);
}

// Solved blocks leave the elements that are still to be solved, at once or (transposed) when these have their turn.
template<class T> void trsv(const triangular_options& o, int64_t n, const T* a, int64_t lda, T* x, int64_t incx) {
  constexpr T one{1}, minus_one{-1};
  constexpr int64_t block = 32;
  const bool plain = o.op == transposition::none, upper = o.stored == triangle::upper, ascending = plain != upper;
  const segments<T> part{x, n, incx};
  for (int64_t done = 0; done < n; done += block) {
    const int64_t size = std::min(block, n - done), s = ascending ? done : n - done - size, e = s + size;
    const int64_t first = upper ? 0 : e, end = upper ? s : n;              // the rows outside the block
    const T* const rectangle = a + first + s * lda;
    if (!plain && first < end) gemv(o.op, end - first, size, minus_one, rectangle, lda, part(first, end), incx, one, part(s, e), incx);
    with_case<T>(o, [&]<transposition Op, triangle Stored>() {
      with_walk(size, part(s, e), incx, [&](auto x) { solve_block(on_diagonal<Op, Stored>(size, a + s * (lda + 1), lda, o.unit, x)); });
    });
    if (plain && first < end) gemv(o.op, end - first, size, minus_one, rectangle, lda, part(s, e), incx, one, part(first, end), incx);
  }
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
  }                                                                                                                                 \
  void qor_blas_ry4_x##p##trsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a, const int64_t* lda, T* x, \
                               const int64_t* incx) {                                                                               \
    trsv({*uplo, *trans, *diag}, *n, a, *lda, x, *incx);                                                                            \
  }
FOR_ALL(FULL)

}  // namespace qor
