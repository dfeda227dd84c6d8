// x := op(A) x and the solution of op(A) x = b for a full triangle. The triangle is cut into blocks on the diagonal,
// which are worked off in place, and the rectangles between them, which are general products.
#include "level2.h"
#include "numeric/caches.h"
#include "qor_blas_level2.h"
#include "triangular_fours.h"

namespace qor::blas {
namespace {

template<transposition Op, triangle Stored, class T, class X>
using full_walk = triangular_walk<Op, Stored, full_columns<const T>, X>;

// x := op(A) x for one block on the diagonal
template<transposition Op, triangle Stored, class T, class X>
void multiply_block(const full_walk<Op, Stored, T, X>& walk) {
  constexpr bool unit_stride = std::is_same_v<X, contiguous<T>>, upper = Stored == triangle::upper;
  if constexpr (Op == transposition::none) {
    constexpr product_order in_pairs{{0, 1, 2, 3}, {0, 1, 2}, true};
    constexpr bool pairs = std::is_same_v<T, float> && upper && unit_stride;
    constexpr product_order of_stored = pairs ? in_pairs : is_complex<T> && !upper ? diagonal_last : outwards;
    constexpr product_order of_unit = is_complex<T> && (upper || is_wide<T> || !unit_stride) ? diagonal_last : outwards;
    walk.template multiply_by_columns<of_stored, of_unit>();
  } else if constexpr (is_complex<T> || unit_stride) walk.template multiply_by_rows<running, outwards, outwards>();
  else
    for (int64_t s = 0; s < walk.n; ++s)
      walk.template multiply_by_row<alone<T>>(walk.template columns_from<1>(upper ? walk.n - 1 - s : s));
}

// The solution of A^T x = b for an upper triangle, as far as its results make whole rounds: returns how many. Each
// takes the newest rows one by one after the rounds before them, so those of a round are solved in registers.
template<class T>
__attribute__((noinline)) int64_t solve_by_rounds(int64_t n, const T* a, int64_t lda, T* x, bool unit) {
  constexpr int round = leading<T>.block;
  const full_walk<transposition::transposed, triangle::upper, T, contiguous<T>> walk{
      {a, lda, n, triangle::upper}, n, unit, {x}};
  int64_t s = 0;
  for (; s + round <= n; s += round) {
    const auto g = walk.template columns_from<round>(s);
    T t[round];
    repeat<round / 4>([&](auto q) QOR_INLINE {
      const T* const columns[4] = {g.outside(q * 4), g.outside(q * 4 + 1), g.outside(q * 4 + 2), g.outside(q * 4 + 3)};
      T four[4] = {x[s + q * 4], x[s + q * 4 + 1], x[s + q * 4 + 2], x[s + q * 4 + 3]};
      sums_here<manner{.minus = true}, leading<T>, trailing<T>, leading<T>, trailing<T>>(s, columns, walk.x, four);
      repeat<4>([&](auto c) QOR_INLINE { t[q * 4 + c] = four[c]; });
    });
    repeat<round>([&](auto k) QOR_INLINE {
      if (!unit) t[k] = over_diagonal(t[k], g(k, k));
      repeat<round - 1 - k>([&](auto i) QOR_INLINE { t[k + 1 + i] = t[k + 1 + i] - g(k + 1 + i, k) * t[k]; });
    });
    repeat<round / 4>(
        [&](auto q) QOR_INLINE { walk.store_group(s + q * 4, {t[q * 4], t[q * 4 + 1], t[q * 4 + 2], t[q * 4 + 3]}); });
  }
  return s;
}

// The solution of op(A) x = b for one block on the diagonal
template<transposition Op, triangle Stored, class T, class X>
void solve_block(const full_walk<Op, Stored, T, X>& walk) {
  constexpr bool unit_stride = std::is_same_v<X, contiguous<T>>, upper = Stored == triangle::upper;
  if constexpr (Op == transposition::none) {
    constexpr solution_order of_stored = !is_wide<T>            ? as_solved
                                         : upper && unit_stride ? first_one_first
                                                                : first_one_last;
    constexpr solution_order of_unit = !is_wide<T>             ? as_solved
                                       : upper || !unit_stride ? first_one_first
                                                               : first_one_last;
    walk.template solve_by_columns<of_stored, of_unit>();
  } else if constexpr (is_wide<T>) walk.template solve_by_rows<running, !upper && !unit_stride>();
  else {
    const int64_t n = walk.n;
    const X x = walk.x;
    int64_t s = 0;
    if constexpr (unit_stride && upper && !is_complex<T>)
      if (n >= leading<T>.block) s = solve_by_rounds(n, walk.a.a, walk.a.lda, x.at, walk.unit);
    if constexpr (unit_stride)  // two results share a pass over what is solved
      for (; s + 2 <= n; s += 2) {
        constexpr int leader = upper ? 0 : 1, trailer = 1 - leader;
        const auto g = walk.template columns_from<2>(upper ? s : n - 2 - s);
        T t[2] = {x[g.j], x[g.j + 1]};
        walk.template collect<true, false, upper ? leading<T> : trailing<T>, upper ? trailing<T> : leading<T>>(g, t);
        if (!walk.unit) t[leader] = over_diagonal(t[leader], g(leader, leader));
        t[trailer] = t[trailer] - g(trailer, leader) * t[leader];
        if (!walk.unit) t[trailer] = over_diagonal(t[trailer], g(trailer, trailer));
        x[g.j] = t[0], x[g.j + 1] = t[1];
      }
    for (; s < n; ++s)
      walk.template solve_by_row<alone<T>, !upper && !unit_stride>(
          walk.template columns_from<1>(upper ? s : n - 1 - s));
  }
}

// One function for each case, with no more arguments than go in registers: small
// triangles spend much of their time in calls.
template<bool Solves, transposition Op, triangle Stored, class T, class X>
__attribute__((noinline)) void block(int64_t n, const T* a, int64_t lda, X x, bool unit) {
  const full_walk<Op, Stored, T, X> walk{{a, lda, n, Stored}, n, unit, x};
  if constexpr (Solves) solve_block(walk);
  else multiply_block(walk);
}
template<bool Solves, class T>
inline QOR_INLINE void on_diagonal(
    const triangular_options& o, int64_t n, const T* a, int64_t lda, T* x, int64_t incx) {
  with_case<T>(o, [&]<transposition Op, triangle Stored>() QOR_INLINE {
    with_walk(n, x, incx, [&](auto x) QOR_INLINE { block<Solves, Op, Stored>(n, a, lda, x, o.unit); });
  });
}

// Elements s .. e-1 of a vector, as a vector of their own in the form that a routine is given.
template<class T> struct segments {
  T* x;
  int64_t n, inc;
  T* operator()(int64_t s, int64_t e) const { return x + (inc > 0 ? s * inc : (e - n) * inc); }
};

// The order of the blocks keeps alive what the rectangles read: solved elements, or those that x had before. `old` is x
// itself or a copy.
template<bool Solves, class T> inline constexpr int64_t block_size = Solves || is_wide<T> || sizeof(T) == 4 ? 32 : 64;
template<bool Solves, class T>
__attribute__((noinline)) void by_blocks(
    triangular_options o, int64_t n, const T* a, int64_t lda, T* x, int64_t incx, const T* old, int64_t inc_old) {
  constexpr int64_t block = block_size<Solves, T>;
  const bool from_memory = beyond_caches<T>(n * n / 2);
  constexpr T one{1}, factor{Solves ? -1 : 1};
  const bool plain = o.op == transposition::none, upper = o.stored == triangle::upper,
             ascending = (plain == upper) != Solves;
  const segments<T> result{x, n, incx};
  const segments<const T> given{old, n, inc_old};
  for (int64_t done = 0; done < n; done += block) {
    const int64_t size = std::min(block, n - done), s = ascending ? done : n - done - size, e = s + size;
    const int64_t first = upper ? 0 : e, end = upper ? s : n;  // the rows outside the block
    const T* const corner = a + first + s * lda;
    const auto rectangle = [&] {
      if (first == end) return;
      if (plain)
        gemv(o.op, end - first, size, factor, corner, lda, given(s, e), inc_old, one, result(first, end), incx,
            from_memory);
      else
        gemv(o.op, end - first, size, factor, corner, lda, given(first, end), inc_old, one, result(s, e), incx,
            from_memory);
    };
    // Columns ask for those behind them, so on the way back nothing has asked for the
    // first ones of a rectangle: up to 40 % faster.
    if (from_memory && !ascending)
      for (int64_t c = 0; c < std::min<int64_t>(size, 8); ++c)
        for (int64_t i = 0; i < std::min<int64_t>(end - first, 2048 / sizeof(T)); i += per_cache_line<T>)
          __builtin_prefetch(corner + c * lda + i);
    if (plain != Solves) rectangle();
    on_diagonal<Solves>(o, size, a + s * (lda + 1), lda, result(s, e), incx);
    if (plain == Solves) rectangle();
  }
}

template<bool Solves, class T>
inline QOR_INLINE void triangular(const triangular_options& o, int64_t n, const T* a, int64_t lda, T* x, int64_t incx) {
  if (n <= block_size<Solves, T>) on_diagonal<Solves>(o, n, a, lda, x, incx);
  else by_blocks<Solves>(o, n, a, lda, x, incx, x, incx);
}

// The first or last npart of n results. The panel holds their triangle and the rectangle beside it that brings in the
// other elements of `old`.
template<class T>
void trmv_piece(const triangular_options& o, int64_t n, const T* panel, int64_t lda, T* x, int64_t incx, int64_t npart,
    const T* old) {
  if (n <= 0) return;
  const bool plain = o.op == transposition::none, triangle_first = plain == (o.stored == triangle::upper);
  const int64_t others = n - npart, next = plain ? lda : 1;  // the step from one element of `old` to the next
  const int64_t own = triangle_first ? 0 : others, beside = triangle_first ? npart : 0;
  by_blocks<false>(o, npart, panel + own * next, lda, x, incx, old + own, 1);
  constexpr T one{1};
  gemv(o.op, plain ? npart : others, plain ? others : npart, one, panel + beside * next, lda, old + beside, 1, one, x,
      incx);
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define FULL(p, T)                                                                                                  \
  void qor_blas_ry4_x##p##trmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a, \
      const int64_t* lda, T* x, const int64_t* incx) {                                                              \
    triangular<false>({*uplo, *trans, *diag}, *n, a, *lda, x, *incx);                                               \
  }                                                                                                                 \
  void qor_blas_ry4_x##p##trmv_in_thread(const char* uplo, const char* trans, const char* diag, const int64_t* n,   \
      const T* a, const int64_t* lda, T* x, const int64_t* incx, const int64_t* npart, const T* xorig) {            \
    trmv_piece({*uplo, *trans, *diag}, *n, a, *lda, x, *incx, *npart, xorig);                                       \
  }                                                                                                                 \
  void qor_blas_ry4_x##p##trsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a, \
      const int64_t* lda, T* x, const int64_t* incx) {                                                              \
    triangular<true>({*uplo, *trans, *diag}, *n, a, *lda, x, *incx);                                                \
  }
QOR_FOR_ALL(FULL)

}  // namespace qor
