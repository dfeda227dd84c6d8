// Solves op(A) X = alpha B or X op(A) = alpha B with A triangular, and puts X where B was: leaves solve the blocks on
// the diagonal, general products take what lies beside them.
#include <cfloat>

#include "blas/gemm/unpacked.h"
#include "column_leaf.h"
#include "strip_of_rows.h"
#include "qor_blas_triangular.h"

namespace qor {
namespace {

// A column's sum of a transposed triangle, where plain loops would run along it.
template<class T>
constexpr sum_order plain_sums =
    std::is_same_v<T, float>    ? sum_order{4, 2, 8}
    : std::is_same_v<T, double> ? sum_order{2, 4, 8}
    : std::is_same_v<T, cfloat> ? sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round}
                                : sum_order{1, 4, 4, join::in_order};

// Quotients take long: four at a time hide it. Where more complex ones follow,
// the leaves for larger triangles are ahead.
constexpr int side_by_side = 4;

template<solve_rule R, class T, int64_t limit> void solve(const leaf_triangle<T, limit>& e, const panel<T>& b) {
  constexpr int L = lanes_per_register<T>;
  by_cachefuls<limit>(b, e.order, [&](T* rows, auto step, int64_t count) {
    if constexpr (R.order.lanes == 1 && !is_complex<T> && !R.neighbour_first)
      if (e.lower || !R.ascending) {
        const int64_t done =
            e.unit ? solve_by_pairs<R, true>(e, rows, step, count) : solve_by_pairs<R, false>(e, rows, step, count);
        rows += done, count -= done;
      }
    if constexpr (L > 1) solve_strips<R, 8 * L, 2 * L, L, 1>(e, rows, step, count);
    else solve_strips<R, 4, 1>(e, rows, step, count);
  });
}

// Without blocks, reciprocals or buffers: what is left over, and everything when there is no memory.
template<class T, int64_t limit>
void solve_plainly(const leaf_triangle<T, limit>& e, bool transposes, bool conjugates, const panel<T>& b) {
  if (b.right == transposes) solve<solve_rule{}>(e, b);
  else if (b.right || (std::is_same_v<T, cdouble> && conjugates)) solve<solve_rule{.ascending = true}>(e, b);
  else solve<solve_rule{.order = plain_sums<T>, .ascending = true}>(e, b);
}

// A reciprocal of these would overflow, or vanish where the caller flushes subnormal numbers.
template<class R> bool troubles(R x) {
  constexpr R least = std::numeric_limits<R>::min();
  const R size = std::abs(x);
  if (size >= least && size <= 1 / least) [[likely]]
    return false;
  return size > 0 && size <= std::numeric_limits<R>::max();
}
template<class T> bool troubles(const triangular<T>& e) {
  if (e.unit) return false;
  for (const T *at = e.a, *const end = at + e.order * (e.ld + 1); at != end; at += e.ld + 1)
    if (troubles(real(*at)) || (is_complex<T> && troubles(imag(*at)))) return true;
  return false;
}

void solve_leaf(const triangular<double>& e, const panel<double>& b, bool transposes, char letter) {
  constexpr int64_t limit = 32;
  constexpr solve_rule rule{.from_zero = true, .reciprocal = true};
  if (troubles(e)) return solve_plainly(leaf_triangle<double, limit>(e), transposes, false, b);
  if (b.right) {
    const int64_t fours = b.free / 4 * 4;
    if (e.order <= 16 && b.free <= most_for_strips) {
      const bool backwards = !e.lower && !transposes;
      const auto groups = [](auto& rows) { rows.solve_real(true, true, false); };
      const auto others = [=](auto& rows) { rows.solve_real(false, false, backwards); };
      if (fours < b.free)
        by_strips_of_rows<task::solve>(e, b.columns({fours, b.free}), others);  // first: quotients wait for each other
      if (fours > 0) by_strips_of_rows<task::solve>(e, b.columns({0, fours}), groups);
      return;
    }
    leaf_triangle<double, limit> t(e);
    solve_plainly(t, transposes, false, b.columns({fours, b.free}));
    t.invert_diagonal();
    return solve<rule>(t, b.columns({0, fours}));
  }
  const int64_t fours = e.order / 4 * 4, columns = b.free / 4 * 4;
  const panel<double> grouped = b.columns({0, columns});
  if (fit_registers(e, b)) {
    const few_values<side_by_side, double> values(e, b);
    values.by_registers({columns, b.free}, [=](auto& rows) { rows.solve(transposes); });
    if (transposes) values.by_registers({0, columns}, [](auto& rows) { rows.template solve_in_fours<true>(); });
    else values.by_registers({0, columns}, [](auto& rows) { rows.template solve_in_fours<false>(); });
    return;
  }
  const range first = e.lower ? range{0, fours} : range{e.order - fours, e.order};  // in the order of the solution
  const range rest = e.lower ? range{fours, e.order} : range{0, e.order - fours};
  if (columns > 0) {
    if (first.size() > 0) {
      leaf_triangle<double, limit> t(e.block(first));
      t.invert_diagonal();
      solve<rule>(t, grouped.rows(first));
    }
    if (rest.size() > 0) {
      if (first.size() > 0) {
        const range rows = e.as_stored ? rest : first, across = e.as_stored ? first : rest;
        gemm_unpacked(transposition_of(letter), transposition::none, rest.size(), columns, first.size(), -1.,
            e.a + rows.begin + across.begin * e.ld, e.ld, grouped.rows(first).b, b.ld, 1., grouped.rows(rest).b, b.ld);
      }
      solve_plainly(leaf_triangle<double, limit>(e.block(rest)), transposes, false, grouped.rows(rest));
    }
  }
  if (columns < b.free) solve_plainly(leaf_triangle<double, limit>(e), transposes, false, b.columns({columns, b.free}));
}

template<class T> void solve_on_the_left(const triangular<T>& e, const panel<T>& b, bool transposes, char letter) {
  constexpr int L = lanes_per_register<T>;
  constexpr int64_t fine = std::is_same_v<T, cfloat> ? 8 : 16, limit = 4 * fine;
  constexpr sum_order in_register{L, 1, L}, plain{};
  const bool troubled = troubles(e), blocks = !troubled && blocks_add_up(e, b, fine);
  if (e.order > fine && !blocks) {
    constexpr int blocks[] = {fine, 0};
    return walk<task::solve>(
        e, b, T{1}, letter, blocks, [&](const triangular<T>& block, const panel<T>& rows, const T&) {
          solve_on_the_left(block, rows, transposes, letter);
        });
  }
  if (troubled) {
    if (transposes) scale(e.order, b.free, T{1}, b.b, b.ld);  // changes some complex zeros and infinities
    return solve_plainly(leaf_triangle<T, fine>(e), transposes, e.conjugates, b);
  }
  const bool rounds = !(e.unit && !e.lower) && !(std::is_same_v<T, cdouble> && e.conjugates);
  const auto by_position = [=]<class Rows>(Rows& rows, int64_t order) {
    const bool short_pairs = std::is_same_v<T, cfloat> && order >= 6;
    if constexpr (!Rows::alone) rows.template solve_by_position<in_register, in_register>();
    else if (short_pairs)
      rounds ? rows.template solve_by_position<plain, plain_sums<T>>()
             : rows.template solve_by_position<plain, plain>();
    else
      rounds ? rows.template solve_by_position<in_register, plain_sums<T>>()
             : rows.template solve_by_position<in_register, plain>();
  };
  if (fit_registers(e, b))
    return few_by_few<side_by_side>(
        e, b, b.free / 4 * 4, [&](auto& rows) { transposes ? by_position(rows, e.order) : rows.solve_in_turn(); });
  if (!transposes)
    return by_columns<task::solve, fine, limit, 8 * L>(e, b, [](const auto& leaf) { leaf.solve_in_turn(); });
  by_columns<task::solve, fine, limit, std::max(8, 4 * L)>(e, b, [&](const auto& leaf) { by_position(leaf, leaf.m); });
}

template<class T> void solve_leaf(const triangular<T>& e, const panel<T>& b, bool transposes, char letter) {
  constexpr int64_t limit = 16;
  if (!b.right) return solve_on_the_left(e, b, transposes, letter);
  const bool troubled = troubles(e);
  if constexpr (is_complex<T>) {
    if (troubled) return solve_plainly(leaf_triangle<T, limit>(e), transposes, e.conjugates, b);
    const int64_t whole = whole_strips(b);
    if (whole > 0) {
      const leaf_triangle<T, limit> t(e);
      const panel<T> strips = b.columns({0, whole});
      if (std::is_same_v<T, cdouble> && e.unit && e.lower && e.order >= 4)
        solve<solve_rule{.neighbour_first = true}>(t, strips);
      else solve<solve_rule{}>(t, strips);
    }
    if (whole < b.free) by_strips_of_rows<task::solve>(e, b.columns({whole, b.free}));
  } else {
    if (b.free <= most_for_strips && !troubled) {
      const bool large = e.order > 8, backwards = large && !e.lower && !transposes;
      return by_strips_of_rows<task::solve>(e, b, [=](auto& rows) { rows.solve_real(false, large, backwards); });
    }
    leaf_triangle<T, limit> t(e);
    if (troubled) return solve_plainly(t, transposes, false, b);
    if (e.order <= 8) return solve<solve_rule{}>(t, b);
    t.invert_diagonal();
    if (!e.lower && !transposes) solve<solve_rule{.reciprocal = true, .ascending = true}>(t, b);
    else solve<solve_rule{.reciprocal = true}>(t, b);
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
  const char letter = e.conjugates ? 'C' : transposes ? 'T' : 'N';
  if constexpr (is_complex<T>)
    if (fit_strips(e, all) && !troubles(e)) return by_strips_of_rows<task::solve>(e, all);
  if (fit_registers(e, all) || (!left && !is_complex<T> && n <= 16)) return solve_leaf(e, all, transposes, letter);
  int blocks[5];
  std::copy_n(left ? left_blocks<T> : right_blocks<T>, left ? 4 : 5, blocks);
  if (blocks[0] == coarse) blocks[0] = n < 2000 ? 128 : 256;
  const auto leaf = [&](const triangular<T>& block, const panel<T>& rows, const T&) {
    solve_leaf(block, rows, transposes, letter);
  };
  if (!left && !std::is_same_v<T, double>)
    return by_pieces(all, rows_at_once(n, m),
        [&](const panel<T>& piece) { walk<task::solve>(e, piece, T{1}, letter, blocks, leaf); });
  const int64_t width = left ? 1000 : 512;
  for (int64_t j = 0; j < all.free; j += width)
    walk<task::solve>(e, all.columns({j, std::min(all.free, j + width)}), T{1}, letter, blocks, leaf);
}

}  // namespace

#define TRSM(p, T)                                                        \
  void qor_blas_ry4_x##p##trsm(TRIANGULAR_ARGUMENTS(T)) {                 \
    trsm(*side, *uplo, *transa, *diag, *m, *n, *alpha, a, *lda, b, *ldb); \
  }
FOR_ALL(TRSM)

}  // namespace qor
