// Matrix-vector operations. What kernels call back stays on the calling thread, since their blocks are done before
// another would start. Operations on triangles are cut into ranges of columns or results with equally much work.
#include <algorithm>
#include <cmath>

#include "kernels.h"
#include "numeric/caches.h"
#include "numeric/options.h"
#include "numeric/work_array.h"
#include "qor_blas_level2.h"
#include "qor_core_blas.h"
#include "threads.h"

namespace qor {
namespace {

using namespace core;

// Half open and counted from 0; first == last is an empty range.
struct range {
  int64_t first, last;
  int64_t size() const { return last - first; }
};

// A part's share of a triangle's n lines, in steps of 4. Line i has i + 1 elements where they grow, else n - i.
range triangle_share(int64_t n, bool growing, int32_t part, int32_t parts) {
  // The lines before a growing triangle's line b hold about b * b / 2 elements, hence the root.
  // With n = 100 and 4 parts the growing shares begin at 0, 48, 68 and 84 and hold 1176, 1170,
  // 1224 and 1480 elements; the shrinking ones begin at 0, 12, 28 and 48.
  const auto begin = [&](int32_t p) {
    const double share = growing ? std::sqrt(double(p) / parts) : 1 - std::sqrt(1 - double(p) / parts);
    // The last part ends at n itself, whatever the rounding did. Neighbours compute their common
    // border from the same p, so no line is lost or done twice, though a part may come out empty
    // when n is small.
    return p == parts ? n : std::min(n, int64_t(share * n) / 4 * 4);
  };
  return {begin(part), begin(part + 1)};
}

// Lines enough to be worth waking a thread for.
int32_t parts_for(int64_t n) {
  // n * n stands for the work. Where the quotient is 0 the clamp makes it 1, which the entries
  // below take as the sign to call the kernel for the whole operation.
  return int32_t(std::clamp<int64_t>(n * n / border(1 << 17, 1 << 10), 1, thread_count()));
}

// Elements first .. last-1 of a vector of n, as a kernel takes them: where the lowest address stands.
template<class T> T* section(T* x, int64_t n, int64_t inc, range r) {
  // With a negative increment element 0 has the highest address, and x is the lowest. For n = 5,
  // inc = -2 and elements 1 and 2 this gives x + 4: element 2 stands there and element 1 at x + 6.
  return x + (inc > 0 ? r.first * inc : (r.last - n) * inc);
}

// Room for `lines` vectors, the first of which is x; without memory there is none.
template<class T> scratch_array<T> copied(const T* x, int64_t n, int64_t inc, int64_t lines = 1) {
  auto copy = take_scratch<T>(n * lines);
  // The copy is dense and in logical order whatever the increment, so the pieces can read it with
  // a step of 1. Only the first n places are filled; further lines are left for the caller to
  // clear.
  for (int64_t i = 0; i < n && copy; ++i) copy[i] = *section(x, n, inc, {i, i + 1});
  return copy;
}

// Every thread adds up a vector of its own. False without memory for them: nothing is done then.
template<class T, class Piece>
bool share_symv(const Piece& piece, char uplo, int64_t n, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  const int32_t parts = parts_for(n);
  // One allocation holds x and behind it a vector of n sums for each part.
  const auto from = copied(x, n, incx, 1 + parts);
  // y hasn't been touched yet, so the caller can still run the whole operation in one kernel.
  if (!from) return false;
  T* const sums = from.get() + n;
  run_parts(parts, [&](int32_t part, int32_t parts) {
    const range columns = triangle_share(n, same_letter(uplo, 'U'), part, parts);
    // The kernel gets its columns counted from 1 with the last one included: the range 48 to 68
    // goes out as 49 and 68.
    const int64_t first = columns.first + 1, clear = 0;
    T* const own = sums + part * n;
    // A stored element off the diagonal counts for two results, its row's and its column's, so
    // threads with different columns meet in the same results. That is why each has a vector of
    // its own, and it must be cleared over its full length.
    std::fill_n(own, n, T{});
    piece(&first, &columns.last, from.get(), &clear, own);
  });
  for (int64_t i = 0; i < n; ++i) {
    T sum = sums[i];
    for (int32_t part = 1; part < parts; ++part) sum += sums[part * n + i];
    T& to = *section(y, n, incy, {i, i + 1});
    // With beta 0 the old y isn't read, so a NaN or unset memory in it can't reach the result.
    to = beta == 0 ? sum : beta * to + sum;
  }
  return true;
}

// piece(columns, what they lie behind, their place in A, the elements of the vectors that they need)
template<class Piece> void share_update(const Piece& piece, char uplo, int64_t n, int64_t lda) {
  const bool upper = same_letter(uplo, 'U');
  run_parts(parts_for(n), [&](int32_t part, int32_t parts) {
    // Each part writes columns of its own, so nothing has to be added up afterwards. In a lower
    // triangle with n = 100 the range 12 to 28 means 16 columns with 72 behind them, beginning at
    // the diagonal element 12 * (lda + 1) and needing the vector elements 12 to 99. In an upper
    // one, columns begin at row 0 and need the elements from 0 to their own end.
    const range r = triangle_share(n, upper, part, parts);
    if (upper) piece(r.size(), r.first, r.first * lda, range{0, r.last});
    else piece(r.size(), n - r.last, r.first * (lda + 1), range{r.first, n});
  });
}

template<class T, class Piece>
bool share_trmv(const Piece& piece, const char* uplo, const char* trans, const char* diag, int64_t n, const T* a,
    const int64_t* lda, T* x, const int64_t* incx) {
  // Result i of a plain lower product needs elements 0 to i, so the work grows with i; for a plain
  // upper one it is i to n - 1 and shrinks. Transposing swaps the two.
  const bool upper = same_letter(*uplo, 'U'), plain = same_letter(*trans, 'N'), growing = upper != plain;
  // The results overwrite x while other threads still need its old elements, so the pieces read
  // from this copy.
  const auto from = copied(x, n, *incx);
  if (!from) return false;
  run_parts(parts_for(n), [&](int32_t part, int32_t parts) {
    const range r = triangle_share(n, growing, part, parts);
    // order is the number of source elements a part needs, and start the first of them. A plain
    // lower product with n = 100 and results 48 to 67 needs elements 0 to 67: order 68, start 0.
    const int64_t order = growing ? r.last : n - r.first, results = r.size(), start = growing ? 0 : r.first;
    // Results run along the rows of A when plain and along its columns when transposed, and the
    // sources along the other direction. In the example above the piece begins at row 48, column
    // 0.
    const int64_t row = plain ? r.first : start, column = plain ? start : r.first;
    piece(uplo, trans, diag, &order, a + row + column * *lda, lda, section(x, n, *incx, r), incx, &results,
        from.get() + start);
  });
  return true;
}

}  // namespace

// The unnamed last argument is not passed on to the kernel.
#define GEMV(p, T)                                                                                              \
  void qor_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a,    \
      const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy, int64_t) { \
    KERNEL(qor_blas_ry4_x##p##gemv)(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);                        \
  }
QOR_FOR_ALL(GEMV)

#define TRMV(p, T)                                                                                             \
  void qor_blas_##p##trmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* a, \
      const int64_t* lda, T* x, const int64_t* incx) {                                                         \
    if (parts_for(*n) == 1 ||                                                                                  \
        !share_trmv(KERNEL(qor_blas_ry4_x##p##trmv_in_thread), uplo, trans, diag, *n, a, lda, x, incx))        \
      KERNEL(qor_blas_ry4_x##p##trmv)(uplo, trans, diag, n, a, lda, x, incx);                                  \
  }
QOR_FOR_ALL(TRMV)

#define SYMMETRIC(p, T)                                                                                                \
  void qor_blas_##p##symv(const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda,          \
      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {                                     \
    const auto kernel = KERNEL(qor_blas_ry4_x##p##symv_kernel);                                                        \
    const auto piece = [=](const int64_t* first, const int64_t* last, const T* x, const int64_t* clear, T* y) {        \
      kernel(uplo, n, first, last, alpha, a, lda, x, clear, y);                                                        \
    };                                                                                                                 \
    if (parts_for(*n) == 1 || *alpha == 0 || !share_symv(piece, *uplo, *n, x, *incx, *beta, y, *incy))                 \
      KERNEL(qor_blas_ry4_x##p##symv)(uplo, n, alpha, a, lda, x, incx, beta, y, incy);                                 \
  }                                                                                                                    \
  void qor_blas_##p##syr(                                                                                              \
      const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* a, const int64_t* lda) { \
    if (parts_for(*n) == 1) return KERNEL(qor_blas_ry4_x##p##syr)(uplo, n, alpha, x, incx, a, lda);                    \
    const auto kernel = KERNEL(qor_blas_ry4_x##p##syr_in_thread);                                                      \
    share_update([=](int64_t columns, int64_t outer, int64_t at,                                                       \
                     range r) { kernel(uplo, &columns, alpha, section(x, *n, *incx, r), incx, a + at, lda, &outer); }, \
        *uplo, *n, *lda);                                                                                              \
  }                                                                                                                    \
  void qor_blas_##p##syr2(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx,         \
      const T* y, const int64_t* incy, T* a, const int64_t* lda) {                                                     \
    if (parts_for(*n) == 1) return KERNEL(qor_blas_ry4_x##p##syr2)(uplo, n, alpha, x, incx, y, incy, a, lda);          \
    const auto kernel = KERNEL(qor_blas_ry4_x##p##syr2_in_thread);                                                     \
    share_update(                                                                                                      \
        [=](int64_t columns, int64_t outer, int64_t at, range r) {                                                     \
          kernel(uplo, &columns, alpha, section(x, *n, *incx, r), incx, section(y, *n, *incy, r), incy, a + at, lda,   \
              &outer);                                                                                                 \
        },                                                                                                             \
        *uplo, *n, *lda);                                                                                              \
  }
QOR_FOR_REAL(SYMMETRIC)

}  // namespace qor
