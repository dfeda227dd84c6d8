// B := alpha op(A) B or alpha B op(A) with A triangular: leaves multiply by the blocks on the diagonal, general
// products by what lies beside them.
#include <cassert>

#include "few_by_few.h"
#include "triangular_products.h"
#include "qor_blas_triangular.h"

namespace qor::blas {
namespace {

// A column of B beside a transposed triangle, whose rows lie as columns of A.
template<class R> struct rows_along_columns {
  using number_type = R;
  using value = R;
  static constexpr bool alone = true;
  const turned_triangle<R> e;
  const R* x;
  int64_t order() const { return e.order; }
  bool lower() const { return e.lower; }
  bool unit() const { return e.unit; }
  R old(int64_t s) const { return x[s * e.along]; }
  // With a unit diagonal this takes the old element as it is and doesn't read the diagonal of A.
  R own(int64_t s) const { return e.unit ? old(s) : term(s, s); }
  R term(int64_t s, int64_t q) const { return e(s, q) * old(q); }
  // Terms are added in rising memory order on either triangle. A reversed one counts down from the
  // last element, so its last term has the lowest address: at order 5, terms 1 to 3 start at x[4 -
  // 3] = x[1] and end at x[3].
  template<sum_order O> R add(R sum, int64_t s, range terms, bool backwards) const {
    assert(backwards == !e.lower);                 // by place
    const int64_t first = backwards ? terms.end - 1 : terms.begin;
    return ordered_sum<O, R>(terms.size(), products<R>{e.a + s * e.down + first * e.along, x + first * e.along}, sum);
  }
};
template<class R, class Rule>
__attribute__((noinline)) void multiply_by_columns(const triangular<R>& e, const panel<R>& b, const Rule& rule) {
  // Holds one column, so the order may be 64 at most. The caller keeps to that with its test
  // against blocks[0], which is 64 for double and 16 for float.
  R x[64];
  const int64_t corner = e.lower ? 0 : e.order - 1;
  const rows_along_columns<R> rows{turned_triangle<R>(e), x + corner};
  for (int64_t j = 0; j < b.free; ++j) {
    R* const to = b.b + j * b.ld;
    std::copy_n(to, e.order, x);
    // Each row reads the old values from the copy x, so overwriting the column here can't spoil a
    // later row. No alpha is applied: trmm has already scaled B wherever this path is taken.
    for (int64_t s = 0; s < e.order; ++s) to[corner + s * rows.e.along] = rule(rows, s);
  }
}

// The outer sizes steer the walk over the whole triangle in trmm, the inner ones the splitting
// within multiply_leaf.
template<class T>
constexpr block_sizes left_blocks = is_complex<T>  ? block_sizes{{256, 32}, {8}}
                                    : is_double<T> ? block_sizes{{256, 128, 64}, {64}}
                                                   : block_sizes{{256, 64}, {16}};
template<class T>
constexpr block_sizes right_blocks = is_complex<T> ? block_sizes{{256, 32}, {8}} : block_sizes{{256, 64, 16}, {16}};

// Calls use(rule) with the order in which a leaf adds up. Small: the whole triangle has eight rows at most. Few: this
// block of it has.
template<bool Small, bool Few, class T, class Use> void with_rule(const triangular<T>& e, bool right, const Use& use) {
  // The right side and small double triangles add their diagonal term by an own_ rule. Where Few
  // holds, the test for more than eight rows drops out at compile time.
  if (right || (Small && is_double<T>)) {
    if constexpr (!Few && !is_complex<T>)
      if (e.order > 8) return use(own_first{.outwards = e.as_stored});
    use(own_in_place{});
  } else if constexpr (!is_double<T>) transposes(e, right) ? use(pairs_by_place{}) : use(pair_by_pair{});
  else if constexpr (!Small) use(product_in_fours{transposes(e, right)});
}

// Tries the special shapes first: few values are split further and come back here, then what fits
// in registers, then columns left over from groups of four. The remainder goes through the first
// cache.
template<bool Small, class T> void multiply_leaf(const triangular<T>& e, const panel<T>& b, const T& alpha) {
  const bool right = b.right;
  const int* const blocks = right ? right_blocks<T>.inner : left_blocks<T>.inner;
  if (few_values(e, b, blocks))
    return walk<task::multiply>(
        e, b, blocks,
        [&](const triangular<T>& block, const panel<T>& rows) { multiply_leaf<Small>(block, rows, alpha); },
        general_products<task::multiply, T>());
  // few_by_few receives no alpha, so this way is open only when alpha is one.
  if constexpr (Small || !is_double<T>)
    if (fit_registers(e, b) && is_one(alpha))
      return with_rule<Small, true>(e, right, [&](const auto& rule) { few_by_few<task::multiply>(e, b, rule); });
  // Takes off the columns beyond a multiple of four. Of 7 columns, 4 to 6 go one at a time and 0
  // to 3 call this function again, where nothing is left over. Of 3 columns, fours is 0 and all
  // are done here.
  if constexpr (!is_complex<T> && !(Small && is_double<T>))
    if (const int64_t fours = b.free / 4 * 4;
        fours < b.free && !right && transposes(e, right) && e.order <= blocks[0]) {
      const panel<T> alone = b.columns({fours, b.free});
      // These are the rules that with_rule picks for a transposed triangle on the left. Both
      // places must agree, or a column's rounding would depend on its position in B.
      if constexpr (is_float<T>) multiply_by_columns(e, alone, pairs_by_place{});
      else multiply_by_columns(e, alone, product_in_fours{true});
      return fours > 0 ? multiply_leaf<Small>(e, b.columns({0, fours}), alpha) : void();
    }
  in_first_cache_at_once<task::multiply, 64>(
      e, b, alpha, blocks, [&](const triangular<T>& block, const panel<T>& rows) {
        with_rule<Small, Small>(block, right, [&](const auto& rule) {
          work_on_rows<task::multiply>(turned_triangle<T>(block), rows.b, rows.ld, rows.free, rule);
        });
      });
}

template<class T>
void trmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda,
    T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  const bool left = same_letter(side, 'L');
  const char ones = left || same_letter(diag, 'N') ? diag : 'U';  // what an unknown letter means on the right side
  const triangular<T> e = triangle_of_call(left, uplo, transa, ones, left ? m : n, a, lda);
  const panel<T> all{b, ldb, left ? n : m, !left};
  // On the left, B usually takes alpha before the walk and everything after works with one. Double
  // triangles up to order 8 and all calls on the right pass alpha on instead: order 8 in double
  // with alpha 2 leaves B unscaled here and gives by = 2.
  const bool small = e.order <= 8, scales = left && !(is_double<T> && small);  // or E meets alpha
  if (scales && !is_one(alpha)) scale(m, n, alpha, b, ldb);
  const T by = scales ? T{1} : alpha;
  if (small) return multiply_leaf<true>(e, all, by);
  constexpr int finest[] = {256, 32, 8, 0};        // of complex triangles that meet alpha; 1 - 0i shows in zeros
  // 1 - 0i compares equal to one, yet multiplying by it can change the sign of a zero, hence the
  // extra look at the sign bit.
  const bool meets_alpha = is_complex<T> && (!is_one(by) || std::signbit(imag(by)));
  const int* const blocks = left ? left_blocks<T>.outer : meets_alpha ? finest : right_blocks<T>.outer;
  const auto multiply = [&](const panel<T>& part) {
    walk<task::multiply>(
        e, part, blocks,
        [&](const triangular<T>& block, const panel<T>& rows) { multiply_leaf<false>(block, rows, by); },
        general_products<task::multiply, T>{by});
  };
  // The columns of B on the left, and its rows on the right, don't depend on each other, so B can
  // be cut along them without touching the order of the triangle.
  left ? by_panels(all, 1000, multiply) : by_pieces(all, rows_at_once(n, m), multiply);
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define TRMM(p, T)                                                        \
  void qor_blas_ry4_x##p##trmm(QOR_TRIANGULAR_ARGUMENTS(T)) {             \
    trmm(*side, *uplo, *transa, *diag, *m, *n, *alpha, a, *lda, b, *ldb); \
  }
QOR_FOR_ALL(TRMM)

}  // namespace qor
