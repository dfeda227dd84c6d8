// C := alpha op(A) op(B)' + conj(alpha) op(B) op(A)' + beta C on one triangle: for each diagonal block one product W,
// which enters the block as W + W', and two products for what lies beside it.
#include "blas/gemm/small_operands.h"
#include "qor_blas_symmetric.h"
#include "trans/tile.h"
#include "triangle_tools.h"

namespace qor::blas {

using namespace trans;
namespace {

// Arguments come by pointer, as Fortran callers pass them. S is the type of beta alone: real for
// the Hermitian updates, T for the symmetric ones.
#define ARGUMENTS(T, S)                                                                                \
  const char *uplo, const char *trans, const int64_t *n, const int64_t *k, const T *alpha, const T *a, \
      const int64_t *lda, const T *b, const int64_t *ldb, const S *beta, T *c, const int64_t *ldc
#define PASSED uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc

// Orders four to nine, in which decisions and calls would take as long as the products: the compiler knows the order,
// and the arguments pass through as they came.
template<class T, bool Hermitian> struct few_rows {
  static constexpr int most = std::is_same_v<T, float> ? 8 : 9;
  template<int N, class S> static void run(ARGUMENTS(T, S)) {
    (void)n;
    using V = register_of<T>;
    constexpr auto all = elements_of::rectangle;
    const int64_t depth = *k, ld = *ldc;
    const bool plain = same_letter(*trans, 'N');
    small_operand<T> x, y;
    alignas(16) T w[N * N + lanes_per_register<T>];
    if constexpr (is_complex<T>) {
      // Without N, what is laid out are the columns of A and B, not conjugated. The kernel
      // conjugates B's side and so sums conj(alpha) a conj(b); the ending conjugates this into
      // alpha conj(a) b. That is why alpha goes in conjugated.
      const bool turns = Hermitian && !plain;
      x.lay_out(plain, N, depth, a, *lda, scaled<T>(turns ? conj(*alpha) : *alpha));
      y.lay_out(plain, N, depth, b, *ldb, unchanged<T>{});
      // The zero beta makes the ending drop what w held, which was never set. All of W is needed,
      // since W' takes its numbers from the other triangle.
      small_part_of<Hermitian, N>(false, all, N, N, depth, +x, +y, w, N, small_ending<T>(T{}, false, turns));
    } else if constexpr (N > precision<T>.nr) {
      x.lay_out(plain, N, depth, a, *lda, scaled<T>(*alpha));
      y.lay_out(plain, N, depth, b, *ldb, unchanged<T>{});
      y.fill_depth(N, depth);
      small_part_of<false, N>(false, all, N, N, depth, +x, +y, w, N, [](const V&, const V& sum) { return sum; });
    } else {
      // Sums are straight, and alpha enters where a general product has it. Only a transposed A adds the first four
      // rows of the last column, if their number is odd, by lanes.
      constexpr bool panels = N >= precision<T>.nr;
      x.lay_out(plain, N, depth, a, *lda, scaled<T>(panels ? *alpha : 1));
      y.lay_out(plain, N, depth, b, *ldb, scaled<T>(plain && !panels ? *alpha : 1));
      // N is at most nr here, so alpha enters exactly once: with A if N equals nr, else with B if
      // plain, else by this factor, which is one in the other cases.
      const auto by = [f = broadcast(plain || panels ? 1 : *alpha)](const V&, const V& sum) { return V{} + f * sum; };
      small_product<false, adding::straight, N>(all, N, N, depth, +x, +y, w, N, by);
      if (N % 2 == 1 && !plain)
        small_product<false, adding::by_lanes, 1>(all, 4, 1, depth, +x, y + (N - 1), w + (N - 1) * N, N, by);
    }
    asm("" : "+m"(w));  // or the compiler keeps it in registers, of which there are too few
    const S keep = *beta;
    // With beta zero the old C doesn't enter the sum, so a NaN in it can't spread.
    const bool clears = is_zero(keep), stays = !is_complex<T> && is_one(keep);
    const auto add = [&](int i, int j) QOR_INLINE {
      T& to = c[i + j * ld];
      T old = clears ? T{} : stays ? to : keep * to;
      const T there = w[i + j * N], mirror = conj_if<Hermitian>(w[j + i * N]);
      // On the diagonal a number and its conjugate add up to twice the real part: 3+2i gives 6,
      // and the imaginary part is set to zero.
      if constexpr (Hermitian)
        if (i == j) return void(to = {old.re + (there.re + there.re), 0});
      // The order of these additions decides the rounding; many_rows adds in the same one.
      to = (old + there) + mirror;
    };
    const bool upper = triangle_of(*uplo) == triangle::upper;
#pragma GCC unroll 8
    // Here i never exceeds j. The lower triangle swaps them, so that the pair 1, 3 updates row 3
    // of column 1.
    for (int j = 0; j < N; ++j)
#pragma GCC unroll 8
      for (int i = 0; i <= j; ++i) upper ? add(i, j) : add(j, i);
  }
};

// Scales the triangle first, then goes down the diagonal: each block gets W + W' by way of the
// tile w, and the rectangle beside it gets two general products straight into C.
template<class T, bool Hermitian, class S>
__attribute__((noinline)) void many_rows(triangle half, bool plain, int64_t n, int64_t k, const T& alpha, const T* a,
    int64_t lda, const T* b, int64_t ldb, const S& beta, T* c, int64_t ldc) {
  if (n <= 0 || ((is_zero(alpha) || k == 0) && is_one(beta))) return;
  // From here on C stands for beta C, so whatever follows only adds to it.
  if (is_complex<T> || !is_one(beta)) scale_triangle<Hermitian>(half, n, beta, c, ldc);
  if (is_zero(alpha)) return;
  constexpr int64_t order = std::is_same_v<T, cdouble> ? 64 : 128;
  // A whole tile takes 64 KiB for these two: 64 * 64 * 16 or 128 * 128 * 4 bytes. The other types
  // would need twice that.
  constexpr bool on_stack = std::is_same_v<T, cdouble> || std::is_same_v<T, float>;
  const T second = conj_if<Hermitian>(alpha), one = widened<T>(1);
  const int64_t ld = std::min(n, order);
  const work_tile<T, on_stack ? order * order * sizeof(T) : 16 * 1024> w(ld * ld, std::is_same_v<T, double> ? "DSYR2K"
                                                                                  : Hermitian               ? "CHER2K"
                                                                                                            : "CSYR2K");
  // Without room for the tile the update is still done, column by column straight into C.
  if (!w) {
    const transposition op = plain       ? transposition::none
                             : Hermitian ? transposition::conjugated
                                         : transposition::transposed;
    const auto p = elements(a, lda, op), q = elements(b, ldb, op);
    // Element (l, column) of op(X)', read from op(X) with the indices exchanged. It keeps a
    // reference, so p and q must outlive it.
    const auto turned = [](const auto& x) {
      return [&x](int64_t l, int64_t column) { return conj_if<Hermitian>(x(column, l)); };
    };
    for_each_column(half, n, [&](int64_t j, int64_t from, int64_t to) {
      add_plain_product(from, to, j, k, alpha, p, turned(q), c, ldc);
      add_plain_product(from, to, j, k, second, q, turned(p), c, ldc);
      if constexpr (Hermitian) c[j + j * ldc].im = 0;
    });
    return;
  }

  const char turned = Hermitian ? 'C' : 'T', first_letter = plain ? 'N' : turned, second_letter = plain ? turned : 'N';
  // Where row i of op(X) begins: at an element of the first column if plain, else at column i of
  // X.
  const auto row = [plain](const T* x, int64_t ld, int64_t i) { return plain ? x + i : x + i * ld; };
  const auto product = [&](int64_t rows, int64_t columns, const T& factor, const T* x, int64_t ldx, const T* y,
                           int64_t ldy, const T& keep, T* to, int64_t ld) {
    gemm<T>(&first_letter, &second_letter, rows, columns, k, factor, x, ldx, y, ldy, keep, to, ld);
  };
  // With n = 300 and order 128 the blocks have 128, 128 and 44 rows, and the rectangles beside the
  // first two are 172 and 44 long.
  for (int64_t s = 0; s < n; s += order) {
    const int64_t nb = std::min(order, n - s), next = s + nb;
    // The zero factor overwrites what the block before left in w. Both triangles are computed,
    // because the loop below reads w at (i, j) and at (j, i).
    product(nb, nb, alpha, row(a, lda, s), lda, row(b, ldb, s), ldb, T{}, w, ld);
    for_each_column(half, nb, [&](int64_t j, int64_t from, int64_t to) {
      T* const column = c + s + (s + j) * ldc;
      for (int64_t i = from; i < to; ++i) {
        const T there = w[i + j * ld], mirror = conj_if<Hermitian>(w[j + i * ld]);
        if (Hermitian && i == j) column[i] = column[i] + widened<T>(real(there) + real(there));
        else column[i] = (column[i] + there) + mirror;
      }
    });
    if (next >= n) break;
    const bool upper = half == triangle::upper;
    // The upper triangle has its rectangle to the right of the block, the lower one below it.
    const int64_t i = upper ? s : next, j = upper ? next : s, rows = upper ? nb : n - next,
                  columns = upper ? n - next : nb;
    product(rows, columns, alpha, row(a, lda, i), lda, row(b, ldb, j), ldb, one, c + i + j * ldc, ldc);
    // Off the diagonal blocks W holds no mirror image to reuse, so the second term is a product of
    // its own, with alpha conjugated if Hermitian.
    product(rows, columns, second, row(b, ldb, i), ldb, row(a, lda, j), lda, one, c + i + j * ldc, ldc);
  }
}

template<class T, bool Hermitian, class S> void rank_2k(ARGUMENTS(T, S)) {
  const bool plain = same_letter(*trans, 'N');
  // Real orders four to seven with a depth of eight or more go to many_rows unless plain: n = 5, k
  // = 10 stays here with N but not with T.
  const bool few = small_operand<T>::fits(*n, *k) && *n <= few_rows<T, Hermitian>::most &&
                   (is_complex<T> || *n >= 8 || *k < 8 || plain);
  // few_rows reads A and B whatever alpha is; many_rows returns before it touches them if alpha is
  // zero.
  if (few && !is_zero(*alpha)) of_order<few_rows<T, Hermitian>, void(ARGUMENTS(T, S))> (*n)(PASSED);
  else many_rows<T, Hermitian>(triangle_of(*uplo), plain, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define UPDATE(name, T, S, Hermitian) \
  void qor_blas_ry4_##name(ARGUMENTS(T, S)) { rank_2k<T, Hermitian>(PASSED); }
#define SYR2K(p, T) UPDATE(x##p##syr2k, T, T, false)
// clang-format off
QOR_FOR_ALL(SYR2K)
UPDATE(xcher2k, cfloat, float, true) UPDATE(xzher2k, cdouble, double, true)

}  // namespace qor
