// A real matrix times a complex vector: two real products, of op(A) with either part of alpha x.
#include <algorithm>

#include "blas/complex_parts.h"
#include "blas/level2/level2.h"
#include "blas/level2/passes.h"
#include "blas/level2/vectors.h"
#include "numeric/caches.h"
#include "numeric/ordered_sum.h"
#include "numeric/work_array.h"
#include "qor_blas_mixed.h"

namespace qor::blas {
namespace {

// So few rows that their elements of y, or of x, stay in registers. Inlined, this would slow down the loops below.
template<int Rows, class R, class X, class Y>
__attribute__((noinline)) void add_few_rows(
    bool plain, int64_t n, complex_value<R> alpha, const R* a, int64_t lda, X x, Y y) {
  using T = complex_value<R>;
  const factor<T> by_alpha(alpha);
  register_of<T> rows[Rows];
  for (int i = 0; i < Rows; ++i) rows[i] = load_one<T>(plain ? &y[i] : &x[i]);
  for (int64_t j = 0; j < n; ++j, a += lda) {
    if (plain) {
      const register_of<T> t = by_alpha * load_one(&x[j]);
      for (int i = 0; i < Rows; ++i) rows[i] = rows[i] + broadcast(a[i]) * t;
    } else {
      register_of<T> sum{};
      for (int i = 0; i < Rows; ++i) sum = sum + broadcast(a[i]) * rows[i];
      store_one(&y[j], load_one(&y[j]) + by_alpha * sum);
    }
  }
  for (int i = 0; plain && i < Rows; ++i) store_one(&y[i], rows[i]);
}

// With next to no columns, or without memory for the parts.
template<class R, class X, class Y>
void add_directly(bool plain, int64_t m, int64_t n, complex_value<R> alpha, const R* a, int64_t lda, X x, Y y) {
  for (int64_t j = 0; j < n; ++j, a += lda) {
    if (plain) {
      const complex_value<R> t = alpha * x[j];
      for (int64_t i = 0; i < m; ++i) y[i] += a[i] * t;
    } else {
      complex_value<R> sum{};
      for (int64_t i = 0; i < m; ++i) sum += a[i] * x[i];
      y[j] += alpha * sum;
    }
  }
}

// Both parts meet as much of A as the second cache holds before the next piece: memory gives it only once. Rows are cut
// only where every result takes its terms one by one, and on 16 bytes of y: those before a border can add up in another
// order. Columns are cut into eights, by which products add them anyway.
template<class R>
void add_by_parts(bool plain, int64_t m, int64_t n, const R* a, int64_t lda, const R* const (&x)[2], R* const (&y)[2]) {
  constexpr int64_t cached = in_second_cache / 2 / sizeof(R), most_rows = cached / 16;
  const transposition op = plain ? transposition::none : transposition::transposed;
  const int64_t row_step = plain ? std::min(m, most_rows) : m,
                column_step = std::max<int64_t>(cached / row_step / 8 * 8, 8);
  const bool from_memory = m * n > 8 * cached;
  const auto cut = [&](int64_t i, int part) { return i == 0 ? 0 : std::min(m, i + (plain ? lead_of(y[part]) : 0)); };
  for (int64_t i = 0; i < m; i += row_step)
    for (int64_t j = 0; j < n; j += column_step)
      for (int part = 0; part < 2; ++part) {
        const int64_t first = cut(i, part), rows = cut(i + row_step, part) - first;
        gemv<R>(op, rows, std::min(column_step, n - j), 1, a + first + j * lda, lda, x[part] + (plain ? j : first), 1,
            1, y[part] + (plain ? first : j), 1, from_memory && part == 0);
      }
}

template<class R>
void multiply(const char* name, char trans, int64_t m, int64_t n, complex_value<R> alpha, const R* a, int64_t lda,
    const complex_value<R>* x, int64_t incx, complex_value<R> beta, complex_value<R>* y, int64_t incy) {
  using T = complex_value<R>;
  if (m == 0 || n == 0) return;
  const bool plain = same_letter(trans, 'N');
  const int64_t terms = plain ? n : m, results = plain ? m : n;
  with_walks(terms, x, incx, results, y, incy, [&](auto x, auto y) {
    scale<T>(results, beta, y);
    if (is_zero(alpha)) return;
    if (with_constant<3>(m, [&](auto rows) { add_few_rows<rows>(plain, n, alpha, a, lda, x, y); })) return;
    constexpr int64_t on_stack = border(1024, 64), lanes = lanes_per_register<R>;
    alignas(16) R small[on_stack];
    work_array<R> memory;
    const int64_t before_y = (2 * terms + lanes - 1) / lanes * lanes,  // y's real parts begin on 16 bytes
        size = before_y + 2 * results;
    const bool splits = n >= 4;
    if (splits && size > on_stack) {
      memory = take_work<R>(size);
      qor_serv_check_ptr_and_warn(memory.get(), name);
    }
    if (!splits || (size > on_stack && !memory)) return add_directly(plain, m, n, alpha, a, lda, x, y);

    R* const parts = memory ? memory.get() : small;
    const R* const of_x[] = {parts, parts + terms};
    R* const of_y[] = {parts + before_y, parts + before_y + results};
    const bool multiplies = !is_one(alpha);
    for (int64_t i = 0; i < terms; ++i) {
      const T v = multiplies ? alpha * x[i] : x[i];
      parts[i] = v.re, parts[terms + i] = v.im;
    }
    for (int64_t i = 0; i < results; ++i) of_y[0][i] = y[i].re, of_y[1][i] = y[i].im;
    add_by_parts(plain, m, n, a, lda, of_x, of_y);
    for (int64_t i = 0; i < results; ++i) y[i] = {of_y[0][i], of_y[1][i]};
  });
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define EXPORTS(p, name, R)                                                                                         \
  void qor_blas_ry4_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const complex_value<R>* alpha, \
      const R* a, const int64_t* lda, const complex_value<R>* x, const int64_t* incx, const complex_value<R>* beta, \
      complex_value<R>* y, const int64_t* incy) {                                                                   \
    multiply(name, *trans, *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                                     \
  }
EXPORTS(dz, "DZGEMV", double)
EXPORTS(sc, "SCGEMV", float)

}  // namespace qor
