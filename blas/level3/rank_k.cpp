// C := alpha op(A) op(A)' + beta C on one triangle. It is cut twice into blocks along the diagonal, which have kernels
// of their own; what lies beside them is a general product.
#include <iterator>
#include <limits>

#include "diagonal_blocks.h"
#include "qor_blas_symmetric.h"

namespace qor::blas {
namespace {

using namespace rank_k_update;

enum level { outer, inner };

constexpr int64_t any = std::numeric_limits<int64_t>::max();
// Largest orders that make 1, 2, ... 5 blocks; above them there are 6. [precision][level][lower][transposed]
constexpr int64_t block_limits[2][2][2][2][5] = {
    {{{{199, 512, 799, 1999, any}, {128, 512, 800, 3999, any}},
         {{100, 300, 600, 999, 4999}, {100, 400, 900, 1999, 4000}}},
        {{{63, 127, 127, 256, 600}, {32, 99, 127, 256, 748}}, {{64, 100, 100, 200, 600}, {63, 99, 127, 200, 600}}}},
    {{{{100, 399, 600, 2000, any}, {99, 399, 899, 2048, any}},
         {{96, 499, 800, 2048, 4999}, {64, 299, 600, 2000, 3999}}},
        {{{47, 100, 127, 168, 200}, {47, 71, 127, 199, 247}}, {{55, 128, 128, 247, 247}, {49, 64, 127, 199, 247}}}}};

// The size of all blocks but the last, and their number; one block: the whole triangle goes on as it is.
struct cut {
  int64_t size, count;
};

template<class T, bool Hermitian> cut cut_of(const update<T, Hermitian>& u, level at) {
  int64_t count = 5;
  if constexpr (!is_complex<T>) {
    const auto& limits = block_limits[std::is_same_v<T, double>][at][u.half() == triangle::lower][!u.plain()];
    count = 1 + std::count_if(std::begin(limits), std::end(limits), [&](int64_t limit) { return u.n > limit; });
  } else if (at == inner) return u.n < 96 ? cut{u.n, 1} : cut{96, (u.n + 95) / 96};
  return u.n < 4 * count ? cut{u.n, 1} : cut{u.n / count / 4 * 4, count};
}

template<level At, class T, bool Hermitian> void split(const update<T, Hermitian>& u) {
  const auto next_level = [](const update<T, Hermitian>& block) {
    if constexpr (At == outer) split<inner>(block);
    else diagonal_block(block);
  };
  const auto last_block = [&](const update<T, Hermitian>& block) {
    if (block.n != 4) return next_level(block);
    if constexpr (is_complex<T>) diagonal_block(block);
    else diagonal_four(block);
  };
  const auto [size, count] = cut_of(u, At);
  if (count == 1) return last_block(u);
  const bool lower = u.half() == triangle::lower;
  // Double precision updates whole panels beside a block, except in the outer cut of an upper triangle.
  const bool panels = std::is_same_v<T, double> && (lower || At == inner);
  for (int64_t i = 0; i + 1 < count; ++i) {
    const int64_t from = i * size, to = from + size, following = i + 2 < count ? size : u.n - to;
    next_level(u.block(from, size));
    if (panels)
      lower ? u.rectangle(to, from, u.n - to, size, u.widen(u.beta))
            : u.rectangle(from, to, size, u.n - to, u.widen(u.beta));
    else
      lower ? u.rectangle(to, 0, following, to, u.widen(u.beta)) : u.rectangle(0, to, to, following, u.widen(u.beta));
  }
  const int64_t done = (count - 1) * size;
  last_block(u.block(done, u.n - done));
}

// beta C + alpha sum.
template<class T> struct real_ending {
  using V = register_of<T>;
  V alpha, beta;
  bool overwrites;
  real_ending(T alpha, T beta) : alpha(broadcast(alpha)), beta(broadcast(beta)), overwrites(beta == 0) {}
  V operator()(const V& c, const V& sum) const { return overwrites ? alpha * sum : beta * c + alpha * sum; }
};

// Few complex rows of little depth are laid out once for all blocks.
template<class T, bool Hermitian> void small_rank_k(update<T, Hermitian>& u) {
  small_operand<T> rows, scaled;
  if (Hermitian && u.n <= panel_columns<T>) rows.lay_out(u.plain(), u.n, u.k, u.a, u.lda, unchanged<T>{});
  else rows.lay_out(u.plain(), u.n, u.k, u.a, u.lda, u.widen(u.alpha), scaled);
  u.rows = rows, u.scaled = scaled;
  cut_of(u, outer).count == 1 ? diagonal_block(u) : split<outer>(u);
}

#define ARGUMENTS(T, S)                                                                                \
  const char *uplo, const char *trans, const int64_t *n, const int64_t *k, const S *alpha, const T *a, \
      const int64_t *lda, const S *beta, T *c, const int64_t *ldc
#define PASSED uplo, trans, n, k, alpha, a, lda, beta, c, ldc

template<class T, bool Hermitian, class S> __attribute__((noinline)) void many_rows(ARGUMENTS(T, S)) {
  update<T, Hermitian> u{*uplo, *trans, *n, *k, *alpha, a, *lda, *beta, c, *ldc};
  if (u.k < 0) return;
  const bool scales = is_zero(u.alpha);  // then A isn't read and may be missing
  if (u.k == 0 || (scales && !Hermitian)) return diagonal_block(u);
  if (scales) u.a = c, u.lda = *ldc;  // beside the blocks a general product scales, by a complex beta
  else if constexpr (is_complex<T>)
    if (small_operand<T>::fits(u.n, u.k)) return small_rank_k(u);
  split<outer>(u);
}

// Up to nine rows, for which decisions and calls would take as long as the products: the compiler knows the order and
// the triangle, and the arguments pass through as they came.
template<class T, bool Hermitian, elements_of Which> struct few_rows {
  static constexpr int most = Hermitian ? std::min<int>(9, panel_columns<T>) : 9;
  template<int N, class S> static void run(ARGUMENTS(T, S)) {
    (void)uplo, (void)n;
    const int64_t depth = *k, ld = *ldc;
    const bool plain = same_letter(*trans, 'N');
    small_operand<T> rows;
    if constexpr (!is_complex<T>) {
      rows.lay_out(plain, N, depth, a, *lda, unchanged<T>{});
      small_product<false, N == 4 ? adding::first_apart : adding::by_lanes, N>(
          Which, N, N, depth, +rows, +rows, c, ld, real_ending<T>(*alpha, *beta));
    } else if constexpr (Hermitian) {
      using V = register_of<T>;
      rows.lay_out(plain, N, depth, a, *lda, unchanged<T>{});
      const V real = broadcast(*alpha), by = plain ? real : conj_parts(real), keep = broadcast(*beta);
      const auto ending = [=, clears = *beta == 0](
                              const V& old, const V& sum) { return (clears ? V{} : keep * old) + by * sum; };
      small_product<true, adding::straight, N>(Which, N, N, depth, +rows, +rows, c, ld, ending);
#pragma GCC unroll 8
      for (int i = 0; i < N; ++i) c[i * (ld + 1)].im = 0;
    } else {
      small_operand<T> scaled;
      rows.lay_out(plain, N, depth, a, *lda, *alpha, scaled);
      small_part_of<false, N>(Which == elements_of::upper, Which, N, N, depth, +scaled, +rows, c, ld,
          small_ending<T>(*beta, is_one(*beta) && plain, false));
    }
  }
};

// Three ways by size: few rows in registers, complex ones of little depth from one copy for all blocks, others by
// blocks.
template<class T, bool Hermitian, class S> void rank_k(ARGUMENTS(T, S)) {
  using enum elements_of;
  using routine = void(ARGUMENTS(T, S));
  routine* run = many_rows<T, Hermitian>;
  if (*n <= few_rows<T, Hermitian, upper>::most && small_operand<T>::fits(*n, *k) && !is_zero(*alpha))
    run = triangle_of(*uplo) == triangle::upper ? of_order<few_rows<T, Hermitian, upper>, routine>(*n)
                                                : of_order<few_rows<T, Hermitian, lower>, routine>(*n);
  run(PASSED);
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define ENTRY(name, T, S, ...) \
  void qor_blas_ry4_##name(ARGUMENTS(T, S)) { __VA_ARGS__; }
#define BLOCK(name, T, S, Hermitian, run) \
  ENTRY(name, T, S, run(update<T, Hermitian>{*uplo, *trans, *n, *k, *alpha, a, *lda, *beta, c, *ldc}))
#define SYRK(p, T) ENTRY(x##p##syrk, T, T, rank_k<T, false>(PASSED)) BLOCK(p##syrk_pst, T, T, false, diagonal_block)
// clang-format off
QOR_FOR_ALL(SYRK)
BLOCK(ssyrk_4k, float, float, false, diagonal_four) BLOCK(dsyrk_4k, double, double, false, diagonal_four)
// clang-format on
#define HERK(p, T) \
  ENTRY(x##p##herk, T, real_of<T>, rank_k<T, true>(PASSED)) BLOCK(p##herk_pst, T, real_of<T>, true, diagonal_block)
QOR_FOR_COMPLEX(HERK)

}  // namespace qor
