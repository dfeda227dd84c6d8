// Complex products by three real ones: with T1 = Xr Yr, T2 = Xi Yi and T3 = (Xr + Xi)(Yr + Yi) the product is
// (T1 - T2) + i (T3 - T1 - T2).
#include <algorithm>

#include "gemm.h"
#include "numeric/options.h"
#include "numeric/registers.h"
#include "numeric/work_array.h"
#include "qor_blas_gemm.h"
#include "qor_core.h"

namespace qor::blas {
namespace {

// Multiplies complex matrices through three real gemm calls for each block. C is worked through in
// strips of at most 1000 rows. For each strip the depth is cut into layers, op(A) and op(B) are
// split into real, imaginary and summed parts, and the three products accumulate over all layers
// before alpha and beta bring them into C. All the parts share one work buffer, and C stays
// unwritten until a strip's products are complete.
template<class R>
using split_fn = void(int64_t rows, int64_t columns, const complex_value<R>* x, int64_t ld, int64_t row, int64_t column,
    R* re, R* im, R* sum);

// A block of op(X) as three real matrices without gaps.
template<class R, transposition Op>
void split(int64_t rows, int64_t columns, const complex_value<R>* x, int64_t ld, int64_t row, int64_t column, R* re,
    R* im, R* sum) {
  constexpr bool plain = Op == transposition::none;
  // Element (row, column) of op(X) lies at (column, row) of X when op transposes, so the start of
  // the block swaps its offsets too.
  x += plain ? row + column * ld : column + row * ld;
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = 0; i < rows; ++i, ++re, ++im, ++sum) {
      // Conjugation comes before the sum: 1 + 2i is stored as 1, -2 and -1. The real products can
      // then take both operands as "n".
      const auto value = conj_if<(Op == transposition::conjugated)>(plain ? x[i + j * ld] : x[j + i * ld]);
      *re = value.re, *im = value.im, *sum = value.re + value.im;
    }
}

constexpr int64_t block = 1000, depth = 128;

template<class R> struct parts {                       // three real matrices of equal size, side by side
  R* of[3];
  // Moves the caller's pointer past the three matrices, so parts declared one after another divide
  // a single buffer. They own nothing.
  parts(R*& memory, int64_t count) : of{memory, memory + count, memory + 2 * count} { memory += 3 * count; }
};

template<class R>
void gemm_by_three(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k,
    const complex_value<R>& alpha_at, const complex_value<R>* a, int64_t lda, const complex_value<R>* b, int64_t ldb,
    const complex_value<R>& beta_at, complex_value<R>* c, int64_t ldc, const char* name) {
  if (m <= 0 || n <= 0) return;
  // Copies, since either may lie in C, which is overwritten strip by strip.
  const complex_value<R> alpha = alpha_at, beta = beta_at;
  if (k == 0 || is_zero(alpha)) return scale(m, n, beta, c, ldc);
  const auto plainly = [&] { gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
  if (m <= 8 || n <= 8 || k <= 8) return plainly();

  using enum transposition;
  const auto splitter = [](char letter) -> split_fn<R>* {
    return same_letter(letter, 'N')   ? split<R, none>
           : same_letter(letter, 'T') ? split<R, transposed>
           : same_letter(letter, 'C') ? split<R, conjugated>
                                      : nullptr;
  };
  split_fn<R>*const split_a = splitter(*transa), *const split_b = splitter(*transb);
  if (!split_a || !split_b) return;
  const auto in_parts = [&] {
    const int64_t strip = std::min(m, block), layer = std::min(k, depth);
    // The products span all n columns, so their share grows with n: m = 2500, n = 1500, k = 300
    // gives 128000, 128000 and 1500000 reals, each needed three times.
    const int64_t a_size = strip * layer, b_size = layer * std::min(n, block), c_size = strip * n;
    const work_array<R> memory = take_work<R>(3 * (a_size + b_size + c_size));
    // Fails before C is touched, so the plain product can still start from the old C and apply
    // beta once.
    if (qor_serv_check_ptr_and_warn(memory.get(), name)) return false;
    R* next = memory.get();
    const parts<R> x(next, a_size), y(next, b_size), t(next, c_size);
    for (int64_t i = 0; i < m; i += block) {
      const int64_t rows = std::min(block, m - i);
      for (int64_t l = 0; l < k; l += depth) {
        const int64_t steps = std::min(depth, k - l);
        split_a(rows, steps, a, lda, i, l, x.of[0], x.of[1], x.of[2]);
        for (int64_t j = 0; j < n; j += block) {
          const int64_t columns = std::min(block, n - j);
          // Each block of columns overwrites the last one in y, so B is split anew for every strip
          // and layer.
          split_b(steps, columns, b, ldb, l, j, y.of[0], y.of[1], y.of[2]);
          for (int p = 0; p < 3; ++p)
            gemm("n", "n", rows, columns, steps, R(1), x.of[p], rows, y.of[p], steps, R(l > 0), t.of[p] + rows * j,
                rows);
        }
      }
      // With a zero beta C is not read, so a NaN in it cannot reach the result.
      const bool fresh = is_zero(beta);
      for (int64_t j = 0; j < n; ++j) {
        const R *t1 = t.of[0] + rows * j, *t2 = t.of[1] + rows * j, *t3 = t.of[2] + rows * j;
        complex_value<R>* to = c + i + j * ldc;
        for (int64_t r = 0; r < rows; ++r) {
          // For (1 + 2i)(3 + 4i) the products are 3, 8 and 21, giving -5 and 10.
          const R re = t1[r] - t2[r], im = (t3[r] - t1[r]) - t2[r];
          if (fresh) to[r] = {re * alpha.re - im * alpha.im, alpha.re * im + re * alpha.im};
          else {
            const complex_value<R> old = beta * to[r];
            to[r] = {(old.re + re * alpha.re) - im * alpha.im, (old.im + alpha.re * im) + re * alpha.im};
          }
        }
      }
    }
    return true;
  };
  if (!in_parts()) plainly();
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define SPLIT(name, R, op)                                                                                    \
  void qor_blas_ry4_##name(int64_t rows, int64_t columns, const complex_value<R>* x, int64_t ld, int64_t row, \
      int64_t column, R* re, R* im, R* sum) {                                                                 \
    split<R, transposition::op>(rows, columns, x, ld, row, column, re, im, sum);                              \
  }
// For p = c this defines qor_blas_ry4_xcgemm3m and six splitters such as
// qor_blas_ry4_cgemm3m_copyan; those for a and b do the same work.
#define THREE_PRODUCTS(p, T, R, name)                                                             \
  void qor_blas_ry4_x##p##gemm3m(QOR_GEMM_ARGUMENTS(T)) {                                         \
    gemm_by_three<R>(transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc, name); \
  }                                                                                               \
  SPLIT(p##gemm3m_copyan, R, none)                                                                \
  SPLIT(p##gemm3m_copyat, R, transposed)                                                          \
  SPLIT(p##gemm3m_copyac, R, conjugated)                                                          \
  SPLIT(p##gemm3m_copybn, R, none) SPLIT(p##gemm3m_copybt, R, transposed) SPLIT(p##gemm3m_copybc, R, conjugated)
// clang-format off
THREE_PRODUCTS(c, cfloat, float, "CGEMM3M") THREE_PRODUCTS(z, cdouble, double, "ZGEMM3M")

}  // namespace qor
