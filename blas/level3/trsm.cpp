// Solves op(A) X = alpha B or X op(A) = alpha B with A triangular, and puts X where B was: leaves solve the blocks on
// the diagonal, general products take what lies beside them.
#include <bit>

#include "few_by_few.h"
#include "triangular_products.h"
#include "qor_blas_triangular.h"

namespace qor::blas {
namespace {

// Subnormal numbers, also where the caller has them flushed: their reciprocals overflow.
template<class R> bool troubles(R x) {
  using bits = std::conditional_t<sizeof(R) == 8, uint64_t, uint32_t>;
  constexpr bits least = std::bit_cast<bits>(std::numeric_limits<R>::min());
  // Works on integers, so flushing can't hide a subnormal. Zero wraps round to the largest integer
  // and fails the test, as do normal numbers: in float, least is 0x00800000, so bit patterns 1 to
  // 0x007fffff pass and 0x00800000 doesn't.
  return std::bit_cast<bits>(std::abs(x)) - 1 < least - 1;
}
template<class T> bool troubles(const triangular<T>& e) {
  // A unit diagonal is never divided by, and its stored elements may hold anything, so they aren't
  // read.
  if (e.unit) return false;
  // One step of ld + 1 leads down the diagonal: with order 3 and ld 5 it visits a[0], a[6] and
  // a[12] and stops at a[18].
  for (const T *at = e.a, *const end = at + e.order * (e.ld + 1); at != end; at += e.ld + 1)
    if (troubles(real(*at)) || (is_complex<T> && troubles(imag(*at)))) return true;
  return false;
}

// A mark, not a size: trsm must replace it before the blocks reach walk.
constexpr int coarse = -1;  // 128 columns, 256 from order 2000 on
template<class T> constexpr block_sizes left_blocks{{256, 64}, {16}};
template<> constexpr block_sizes left_blocks<double>{{128, 32}, {32}};
template<> constexpr block_sizes left_blocks<cfloat>{{256, 32}, {8}};
template<class T> constexpr block_sizes right_blocks{{coarse, 64, 16}, {16}};
template<> constexpr block_sizes right_blocks<double>{{coarse, 32}, {32}};
template<> constexpr block_sizes right_blocks<cfloat>{{coarse, 64}, {16, 8}};
template<> constexpr block_sizes right_blocks<cdouble>{{coarse, 32}, {8}};

// Calls use(rule) with the order in which a leaf adds up.
template<class T, class Use> void with_rule(const triangular<T>& e, bool right, const Use& use) {
  // The rule depends on side, type and direction together. Float on the right also looks at the
  // order: 8 uses neither option, 9 uses reciprocals, and adds by place only if not turned.
  const bool turned = transposes(e, right);
  if constexpr (is_double<T>) right ? use(all_at_once{turned}) : use(solution_in_fours{turned});
  else if (!right) turned ? use(partner_last{e.conjugates}) : use(far_pairs_turned{});
  else if constexpr (is_complex<T>) use(neighbour_first{});
  else use(one_by_one{.by_place = e.order > 8 && !turned, .reciprocals = e.order > 8});
}

// Alpha is already in B when a leaf is reached, so the products and the copying below work with
// one.
template<class T> void solve_leaf(const triangular<T>& e, const panel<T>& b) {
  const bool right = b.right;
  const int* const blocks = right ? right_blocks<T>.inner : left_blocks<T>.inner;
  if (few_values(e, b, blocks))
    return walk<task::solve>(e, b, blocks, solve_leaf<T>, general_products<task::solve, T>());
  // A troublesome diagonal is kept away from the register code and goes on to the slower path
  // below.
  if (fit_registers(e, b) && !troubles(e))
    return with_rule(e, right, [&](const auto& rule) { few_by_few<task::solve>(e, b, rule); });
  in_first_cache_at_once<task::solve, 64>(e, b, T{1}, blocks, [&](const triangular<T>& block, const panel<T>& rows) {
    const turned_triangle<T> own(block);
    // Asked again for each block: one subnormal element sends only its own block to the strips,
    // while the others keep the fast rule.
    if (!troubles(block))
      return with_rule(
          block, right, [&](const auto& rule) { work_on_rows<task::solve>(own, rows.b, rows.ld, rows.free, rule); });
    const auto by = [&](const auto& rule) { work_on_strips<task::solve, 1>(own, rows.b, rows.ld, rows.free, rule); };
    const bool turned = transposes(e, right);
    if (!right && turned) scale(rows.free, block.order, T{1}, rows.b, rows.ld);  // which complex numbers show
    // Equal means right and turned, or left and not turned. The next case takes the right side not
    // turned, and conjugated cdouble on the left. What remains for in_rounds is the turned left
    // side otherwise.
    if (right == turned) by(one_by_one{});
    else if (right || (is_cdouble<T> && e.conjugates)) by(one_by_one{.by_place = true});
    else by(in_rounds{});
  });
}

template<class T>
void trsm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda,
    T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  // Scaling comes before the test for zero, because with alpha zero the scaled B is already the
  // answer and A needn't be read.
  if (!is_one(alpha)) scale(m, n, alpha, b, ldb);
  if (is_zero(alpha)) return;
  const bool left = same_letter(side, 'L');
  const triangular<T> e = triangle_of_call(left, uplo, transa, diag, left ? m : n, a, lda);
  const panel<T> all{b, ldb, left ? n : m, !left};
  if (fit_registers(e, all)) return solve_leaf(e, all);
  int blocks[4];
  std::copy_n(left ? left_blocks<T>.outer : right_blocks<T>.outer, 4, blocks);
  // Only lists for the right side hold the mark, and there n is the order of the triangle: 1999
  // gives 128, 2000 gives 256.
  if (blocks[0] == coarse) blocks[0] = n < 2000 ? 128 : 256;
  const auto solve = [&](const panel<T>& part) {
    walk<task::solve>(e, part, blocks, solve_leaf<T>, general_products<task::solve, T>());
  };
  // Right-hand sides are independent of each other, so each part is solved completely by its own
  // walk over the triangle.
  if (left) by_panels(all, 1000, solve);
  else if (is_double<T>) by_panels(all, 512, solve);
  else by_pieces(all, rows_at_once(n, m), solve);
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define TRSM(p, T)                                                        \
  void qor_blas_ry4_x##p##trsm(QOR_TRIANGULAR_ARGUMENTS(T)) {             \
    trsm(*side, *uplo, *transa, *diag, *m, *n, *alpha, a, *lda, b, *ldb); \
  }
QOR_FOR_ALL(TRSM)

}  // namespace qor
