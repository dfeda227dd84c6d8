// B := alpha op(A) B or alpha B op(A) with A triangular: leaves multiply by the blocks on the diagonal, general
// products by what lies beside them.
#include <cassert>

#include "column_leaf.h"
#include "few_by_few.h"
#include "strip_of_rows.h"
#include "qor_blas_triangular.h"

namespace qor {
namespace {

template<class T, int64_t limit, class Rule>
void multiply(const leaf_triangle<T, limit>& e, const panel<T>& b, const Rule& rule) {
  constexpr int L = lanes_per_register<T>;
  by_cachefuls<limit>(b, e.order, [&](T* rows, int64_t step, int64_t count) {
    if constexpr (L > 1) multiply_rows<8 * L, 2 * L, L, 1>(e, rows, step, count, rule);
    else multiply_rows<8, 2, 1>(e, rows, step, count, rule);
  });
}

// A column of B beside a transposed triangle, whose rows lie as columns of A.
template<class R> struct rows_along_columns {
  using number = R;
  using value = R;
  static constexpr bool alone = true;
  const turned_triangle<R> e;
  const R* x;
  int64_t order() const { return e.order; }
  bool lower() const { return e.lower; }
  bool unit() const { return e.unit; }
  R old(int64_t s) const { return x[s * e.along]; }
  R own(int64_t s) const { return e.unit ? old(s) : term(s, s); }
  R term(int64_t s, int64_t q) const { return e(s, q) * old(q); }
  template<sum_order O> R add(R sum, int64_t s, range terms, bool backwards) const {
    assert(backwards == !e.lower);                 // by place
    const int64_t first = backwards ? terms.end - 1 : terms.begin;
    return ordered_sum<O, R>(terms.size(), products<R>{e.a + s * e.down + first * e.along, x + first * e.along}, sum);
  }
};
template<class R, class Rule>
__attribute__((noinline)) void multiply_by_columns(const triangular<R>& e, const panel<R>& b, const Rule& rule) {
  R x[64];
  const int64_t corner = e.lower ? 0 : e.order - 1;
  const rows_along_columns<R> rows{turned_triangle<R>(e), x + corner};
  for (int64_t j = 0; j < b.free; ++j) {
    R* const to = b.b + j * b.ld;
    std::copy_n(to, e.order, x);
    for (int64_t s = 0; s < e.order; ++s) to[corner + s * rows.e.along] = rule(rows, s);
  }
}

void left_leaf(const triangular<double>& e, const panel<double>& b, bool transposes, char) {
  const int64_t fours = b.free / 4 * 4;
  const panel<double> grouped = b.columns({0, fours}), others = b.columns({fours, b.free});
  if (transposes) multiply_by_columns(e, others, own_then_rounds{});
  if (transposes && fours == 0) return;
  const leaf_triangle<double, 64> t(e);
  if (fours > 0) multiply(t, grouped, product_in_fours{transposes});
  if (!transposes) multiply(t, others, skipping_zeros{});
}
template<class T> void left_leaf(const triangular<T>& e, const panel<T>& b, bool transposes, char letter) {
  constexpr int L = lanes_per_register<T>;
  constexpr int64_t fine = is_complex<T> ? 8 : 16, limit = 4 * fine;
  if (e.order > fine && !blocks_add_up(e, b, fine)) {
    constexpr int blocks[] = {fine, 0};
    return walk<task::multiply>(
        e, b, blocks,
        [&](const triangular<T>& block, const panel<T>& rows) { left_leaf(block, rows, transposes, letter); },
        general_products<task::multiply, T>{T{1}, letter});
  }
  if (fit_registers(e, b)) {
    constexpr int wide = L == 1 ? 2 : L;
    const int64_t grouped = b.free / 4 * 4;
    return transposes ? few_by_few<task::multiply, wide>(e, b, grouped, pairs_by_place{})
                      : few_by_few<task::multiply, wide>(e, b, grouped, pair_by_pair{});
  }
  if constexpr (std::is_same_v<T, float>)
    if (const int64_t grouped = b.free / 4 * 4; transposes && e.order <= fine && grouped < b.free) {
      multiply_by_columns(e, b.columns({grouped, b.free}), pairs_by_place{});
      if (grouped > 0) left_leaf(e, b.columns({0, grouped}), transposes, letter);
      return;
    }
  transposes ? by_columns<task::multiply, fine, limit, std::max(8, 4 * L)>(e, b, pairs_by_place{})
             : by_columns<task::multiply, fine, limit, 8 * L>(e, b, pair_by_pair{});
}

template<class T> void right_leaf(const triangular<T>& e, const T& alpha, const panel<T>& b) {
  if constexpr (is_complex<T>) {
    if (is_one(alpha)) {
      const int64_t whole = whole_strips(b);
      if (whole < b.free) by_strips_of_rows<task::multiply>(e, b.columns({whole, b.free}), own_in_place{});
      if (whole > 0) multiply(leaf_triangle<T, 16>(e), b.columns({0, whole}), own_in_place{});
    } else multiply(leaf_triangle<T, 16>(e, alpha), b, own_in_place{});
  } else {
    const auto by = [&](const auto& rule) {
      if (b.free <= most_for_strips && is_one(alpha)) by_strips_of_rows<task::multiply>(e, b, rule);
      else multiply(leaf_triangle<T, 16>(e, alpha), b, rule);
    };
    e.order <= 8 ? by(own_in_place{}) : by(own_first{.outwards = e.as_stored});
  }
}

// On the left side the leaves cut their triangles once more.
constexpr int fine_blocks[] = {256, 64, 16, 0}, double_blocks[] = {256, 128, 64, 0}, complex_blocks[] = {256, 32, 8, 0};
constexpr int left_fine_blocks[] = {256, 64, 0}, left_complex_blocks[] = {256, 32, 0};

template<class T>
void trmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda,
    T* b, int64_t ldb) {
  if (m < 1 || n < 1) return;
  if (is_zero(alpha)) return scale(m, n, alpha, b, ldb);
  constexpr bool is_double = std::is_same_v<T, double>;
  const bool left = same_letter(side, 'L'), transposes = !same_letter(transa, 'N');
  const triangular<T> e = triangle_of_call(left, uplo, transa, diag, left ? m : n, a, lda);
  const panel<T> all{b, ldb, left ? n : m, !left};
  const char letter = e.conjugates ? 'C' : transposes ? 'T' : 'N';
  const int* const blocks = left            ? (is_complex<T>  ? left_complex_blocks
                                                  : is_double ? double_blocks
                                                              : left_fine_blocks)
                            : is_complex<T> ? complex_blocks
                                            : fine_blocks;
  if constexpr (is_complex<T>)
    if (fit_strips(e, all) && is_one(alpha)) return by_strips_of_rows<task::multiply>(e, all, own_in_place{});
  if (fit_registers(e, all) && is_one(alpha)) {
    if (is_double || !left) return few_by_few<task::multiply, lanes_per_register<T>>(e, all, all.free, own_in_place{});
    return left_leaf(e, all, transposes, letter);
  }
  if (is_double && left && m <= 8) return multiply(leaf_triangle<T, 8>(e, alpha), all, own_in_place{});
  if (!left && !is_complex<T> && n <= 16) return right_leaf(e, alpha, all);
  if (!left)
    return by_pieces(all, rows_at_once(n, m), [&](const panel<T>& piece) {
      walk<task::multiply>(
          e, piece, blocks, [&](const triangular<T>& block, const panel<T>& rows) { right_leaf(block, alpha, rows); },
          general_products<task::multiply, T>{alpha, letter});
    });
  if (!is_one(alpha)) scale(m, n, alpha, b, ldb);
  const auto leaf = [&](const triangular<T>& block, const panel<T>& rows) {
    left_leaf(block, rows, transposes, letter);
  };
  for (int64_t j = 0; j < n; j += 1000)
    walk<task::multiply>(
        e, all.columns({j, std::min(n, j + 1000)}), blocks, leaf, general_products<task::multiply, T>{T{1}, letter});
}

}  // namespace

#define TRMM(p, T)                                                        \
  void qor_blas_ry4_x##p##trmm(TRIANGULAR_ARGUMENTS(T)) {                 \
    trmm(*side, *uplo, *transa, *diag, *m, *n, *alpha, a, *lda, b, *ldb); \
  }
FOR_ALL(TRMM)

}  // namespace qor
