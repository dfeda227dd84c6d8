// Solves op(A) X = alpha B or X op(A) = alpha B with A triangular, and puts X where B was: leaves solve the blocks on
// the diagonal, general products take what lies beside them.
#include <bit>

#include "column_leaf.h"
#include "few_by_few.h"
#include "strip_of_rows.h"
#include "qor_blas_triangular.h"

namespace qor {
namespace {

// Quotients take long: four at a time hide it. Where more complex ones follow,
// the leaves for larger triangles are ahead.
constexpr int side_by_side = 4;

template<class T, int64_t limit, class Rule>
void solve(const leaf_triangle<T, limit>& e, const panel<T>& b, const Rule& rule, int64_t reciprocals = 0) {
  constexpr int L = lanes_per_register<T>;
  by_cachefuls<limit>(b, e.order, [&](T* rows, int64_t step, int64_t count) {
    if constexpr (L > 1) solve_rows<8 * L, 2 * L, L, 1>(e, rows, step, count, rule, reciprocals);
    else solve_rows<4, 1>(e, rows, step, count, rule, reciprocals);
  });
}

// Without blocks, reciprocals or buffers: what is left over, and everything when there is no memory.
template<class T, int64_t limit>
void solve_plainly(const leaf_triangle<T, limit>& e, bool transposes, bool conjugates, const panel<T>& b) {
  if (b.right == transposes) solve(e, b, one_by_one{});
  else if (b.right || (std::is_same_v<T, cdouble> && conjugates)) solve(e, b, one_by_one{.by_place = true});
  else solve(e, b, in_rounds{});
}

// Subnormal numbers, also where the caller has them flushed: their reciprocals overflow.
template<class R> bool troubles(R x) {
  using bits = std::conditional_t<sizeof(R) == 8, uint64_t, uint32_t>;
  constexpr bits least = std::bit_cast<bits>(std::numeric_limits<R>::min());
  return std::bit_cast<bits>(std::abs(x)) - 1 < least - 1;
}
template<class T> bool troubles(const triangular<T>& e) {
  if (e.unit) return false;
  for (const T *at = e.a, *const end = at + e.order * (e.ld + 1); at != end; at += e.ld + 1)
    if (troubles(real(*at)) || (is_complex<T> && troubles(imag(*at)))) return true;
  return false;
}

void solve_leaf(const triangular<double>& e, const panel<double>& b, bool transposes) {
  constexpr int64_t limit = 32;
  if (troubles(e)) return solve_plainly(leaf_triangle<double, limit>(e), transposes, false, b);
  // Groups of four values add up in another order than those that are left over. These come first: quotients wait for
  // each other.
  const int64_t fours = b.free / 4 * 4;
  const panel<double> grouped = b.columns({0, fours}), others = b.columns({fours, b.free});
  const auto each = [&](const auto& work) {
    if (others.free > 0) {
      if (b.right) work(others, one_by_one{.by_place = !transposes}, 0);
      else transposes ? work(others, in_rounds{}, 0) : work(others, one_by_one{}, 0);
    }
    if (fours > 0)
      b.right ? work(grouped, all_at_once{}, e.order) : work(grouped, in_fours{transposes}, e.order / 4 * 4);
  };
  if (fit_registers(e, b))
    each([&](const panel<double>& part, const auto& rule, int64_t reciprocals) {
      few_by_few<task::solve, 4, 2>(e, part, part.free, rule, reciprocals);
    });
  else if (fit_strips(e, b))
    each([&](const panel<double>& part, const auto& rule, int64_t reciprocals) {
      by_strips_of_rows<task::solve>(e, part, rule, reciprocals);
    });
  else {
    const leaf_triangle<double, limit> t(e);
    each([&](const panel<double>& part, const auto& rule, int64_t reciprocals) { solve(t, part, rule, reciprocals); });
  }
}

template<class T, class Rule>
void solve_on_the_left(const triangular<T>& e, const panel<T>& b, const Rule& rule, bool transposes, char letter) {
  constexpr int L = lanes_per_register<T>;
  constexpr int64_t fine = std::is_same_v<T, cfloat> ? 8 : 16, limit = 4 * fine;
  const bool troubled = troubles(e);
  if (e.order > fine && (troubled || !blocks_add_up(e, b, fine))) {
    constexpr int blocks[] = {fine, 0};
    return walk<task::solve>(
        e, b, blocks,
        [&](const triangular<T>& block, const panel<T>& rows) {
          solve_on_the_left(block, rows, rule, transposes, letter);
        },
        general_products<task::solve, T>{T{1}, letter});
  }
  if (troubled) {
    if (transposes) scale(e.order, b.free, T{1}, b.b, b.ld);  // changes some complex zeros and infinities
    return solve_plainly(leaf_triangle<T, fine>(e), transposes, e.conjugates, b);
  }
  if (fit_registers(e, b)) return few_by_few<task::solve, 4>(e, b, b.free / 4 * 4, rule);
  by_columns<task::solve, fine, limit, std::max(8, 4 * L)>(e, b, rule);
}

template<class T> void solve_leaf(const triangular<T>& e, const panel<T>& b, bool transposes) {
  constexpr int64_t limit = 16;
  if (!b.right) {
    const char letter = e.conjugates ? 'C' : transposes ? 'T' : 'N';
    return transposes ? solve_on_the_left(e, b, partner_last{e.conjugates}, transposes, letter)
                      : solve_on_the_left(e, b, far_pairs_turned{}, transposes, letter);
  }
  if (troubles(e)) return solve_plainly(leaf_triangle<T, limit>(e), transposes, e.conjugates, b);
  if constexpr (is_complex<T>) {
    const int64_t whole = whole_strips(b);
    if (whole > 0) solve(leaf_triangle<T, limit>(e), b.columns({0, whole}), neighbour_first{});
    if (whole < b.free) by_strips_of_rows<task::solve>(e, b.columns({whole, b.free}), neighbour_first{});
  } else {
    const bool large = e.order > 8;
    const one_by_one rule{.by_place = large && !transposes};
    if (fit_registers(e, b)) few_by_few<task::solve, 4>(e, b, b.free, rule);
    else if (fit_strips(e, b)) by_strips_of_rows<task::solve>(e, b, rule, large ? e.order : 0);
    else solve(leaf_triangle<T, limit>(e), b, rule, large ? e.order : 0);
  }
}

// Sizes of the blocks on the diagonal, from coarse to fine. They are part of the result: a block gives to the other
// rows by a general product of its depth.
constexpr int coarse = -1;  // 128 columns, 256 from order 2000 on
template<class T> constexpr int left_blocks[4] = {256, 64, 0};
template<> constexpr int left_blocks<double>[4] = {128, 32, 0};
template<> constexpr int left_blocks<cfloat>[4] = {256, 32, 0};
template<class T> constexpr int right_blocks[5] = {coarse, 64, 16, 0};
template<> constexpr int right_blocks<double>[5] = {coarse, 32, 0};
template<> constexpr int right_blocks<cfloat>[5] = {coarse, 64, 16, 8, 0};
template<> constexpr int right_blocks<cdouble>[5] = {coarse, 32, 8, 0};
template<class T>
void trsm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda,
    T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (!is_one(alpha)) scale(m, n, alpha, b, ldb);
  if (is_zero(alpha)) return;
  const bool left = same_letter(side, 'L'), transposes = !same_letter(transa, 'N');
  const triangular<T> e = triangle_of_call(left, uplo, transa, diag, left ? m : n, a, lda);
  const panel<T> all{b, ldb, left ? n : m, !left};
  if constexpr (is_complex<T>)
    if (fit_strips(e, all) && !troubles(e)) return by_strips_of_rows<task::solve>(e, all, neighbour_first{});
  if (fit_registers(e, all) || (!left && !is_complex<T> && n <= 16)) return solve_leaf(e, all, transposes);
  int blocks[5];
  std::copy_n(left ? left_blocks<T> : right_blocks<T>, left ? 4 : 5, blocks);
  if (blocks[0] == coarse) blocks[0] = n < 2000 ? 128 : 256;
  const auto leaf = [&](const triangular<T>& block, const panel<T>& rows) { solve_leaf(block, rows, transposes); };
  const general_products<task::solve, T> products{T{1}, e.conjugates ? 'C' : transposes ? 'T' : 'N'};
  if (!left && !std::is_same_v<T, double>)
    return by_pieces(
        all, rows_at_once(n, m), [&](const panel<T>& piece) { walk<task::solve>(e, piece, blocks, leaf, products); });
  const int64_t width = left ? 1000 : 512;
  for (int64_t j = 0; j < all.free; j += width)
    walk<task::solve>(e, all.columns({j, std::min(all.free, j + width)}), blocks, leaf, products);
}

}  // namespace

#define TRSM(p, T)                                                        \
  void qor_blas_ry4_x##p##trsm(TRIANGULAR_ARGUMENTS(T)) {                 \
    trsm(*side, *uplo, *transa, *diag, *m, *n, *alpha, a, *lda, b, *ldb); \
  }
FOR_ALL(TRSM)

}  // namespace qor
