// B := alpha op(A) B or alpha B op(A) with A triangular: leaves multiply by the blocks on the diagonal, general
// products by what lies beside them.
#include "blas/gemm/unpacked.h"
#include "column_leaf.h"
#include "strip_of_rows.h"
#include "qor_blas_triangular.h"

namespace qor {
namespace {

template<multiply_rule R, class T, int64_t limit> void multiply(const leaf_triangle<T, limit>& e, const panel<T>& b) {
  constexpr int L = lanes_per_register<T>;
  by_cachefuls<limit>(b, e.order, [&](T* rows, auto step, int64_t count) {
    if constexpr (!is_complex<T> && R.order.lanes == 1 && !R.skips_zeros) {
      const int64_t done =
          e.unit ? multiply_by_pairs<R, true>(e, rows, step, count) : multiply_by_pairs<R, false>(e, rows, step, count);
      rows += done, count -= done;
    }
    if constexpr (L > 1) multiply_strips<R, 8 * L, 2 * L, L, 1>(e, rows, step, count);
    else multiply_strips<R, 8, 2, 1>(e, rows, step, count);
  });
}

constexpr multiply_rule in_place{.diagonal_first = false}, outwards{.away = true},
    by_pairs{.away = true, .pairs = true}, by_position{};
constexpr multiply_rule plain{.away = true, .skips_zeros = true}, plain_transposed{.order = {2, 4, 8}};

// Columns of B that fill no group, on the left side of a transposed real triangle: each value is a column of A times
// one of B. In single precision rows go in pairs, as in column_leaf.
template<class R> __attribute__((noinline)) void multiply_by_columns(const triangular<R>& e, const panel<R>& b) {
  constexpr bool single = std::is_same_v<R, float>;
  R x[64];
  for (int64_t j = 0; j < b.free; ++j) {
    R* const to = b.b + j * b.ld;
    std::copy_n(to, e.order, x);
    for (int64_t i = 0; i < e.order; ++i) {
      const R *const column = e.a + i * e.ld, own = e.unit ? x[i] : column[i] * x[i];
      const int64_t others = e.lower ? i : e.order - 1 - i, partner = single && (e.order - others) % 2,
                    n = others - partner, first = e.lower ? 0 : e.order - n;
      const bool own_last = single && e.lower && !e.unit;
      const products<R> terms{column + first, x + first};
      if (n < 0) {
        to[i] = own;
        continue;
      }
      R sum = own_last ? 0 : own;
      if (!e.lower && partner) sum += column[i + 1] * x[i + 1];
      if constexpr (!single) sum = ordered_sum<sum_order{2, 4, 8}, R>(n, terms, sum);
      else
        sum = partner != e.lower ? ordered_sum<sum_order{4, 2, 8}, R>(n, terms, sum)
                                 : ordered_sum<sum_order{4, 1, 8}, R>(n, terms, sum);
      if (e.lower && partner) sum += column[i - 1] * x[i - 1];
      to[i] = own_last ? sum + own : sum;
    }
  }
}

// Double precision on the left: rows in groups of four, what is left of rows and columns by plain loops.
void left_leaf(const triangular<double>& e, const panel<double>& b, bool transposes, char letter) {
  constexpr int64_t limit = 64;
  const auto plainly = [&](range rows, const panel<double>& part) {
    const leaf_triangle<double, limit> t(e.block(rows));
    if (transposes) multiply<plain_transposed>(t, part.rows(rows));
    else multiply<plain>(t, part.rows(rows));
  };
  const int64_t fours = e.order / 4 * 4, columns = fours > 0 ? b.free / 4 * 4 : 0;
  const panel<double> grouped = b.columns({0, columns});
  const range first = e.lower ? range{e.order - fours, e.order} : range{0, fours};
  const range rest = e.lower ? range{0, e.order - fours} : range{fours, e.order};
  if (columns > 0) {
    multiply<by_pairs>(leaf_triangle<double, limit>(e.block(first)), grouped.rows(first));
    if (rest.size() > 0) {
      const range rows = e.as_stored ? first : rest, across = e.as_stored ? rest : first;
      gemm_unpacked(transposition_of(letter), transposition::none, first.size(), columns, rest.size(), 1.,
          e.a + rows.begin + across.begin * e.ld, e.ld, grouped.rows(rest).b, b.ld, 1., grouped.rows(first).b, b.ld);
      plainly(rest, grouped);
    }
  }
  if (columns == b.free) return;
  const panel<double> alone = b.columns({columns, b.free});
  transposes ? multiply_by_columns(e, alone) : plainly({0, e.order}, alone);
}
template<class T> void left_leaf(const triangular<T>& e, const panel<T>& b, bool transposes, char letter) {
  constexpr int L = lanes_per_register<T>;
  constexpr int64_t fine = is_complex<T> ? 8 : 16, limit = 4 * fine;
  if (e.order > fine && !blocks_add_up(e, b, fine)) {
    constexpr int blocks[] = {fine, 0};
    return walk<task::multiply>(
        e, b, T{1}, letter, blocks, [&](const triangular<T>& block, const panel<T>& rows, const T&) {
          left_leaf(block, rows, transposes, letter);
        });
  }
  const auto by_position = [=]<class Rows>(const Rows& rows) {
    if constexpr (!Rows::alone || L == 1) rows.template multiply_by_position<sum_order{L, 1, L}>();
    else rows.template multiply_by_position<sum_order{L, L / 2, 2 * L}, sum_order{L, 1, 2 * L}>();
  };
  if (fit_registers(e, b))
    return few_by_few<(L == 1 ? 4 : L)>(
        e, b, b.free / 4 * 4, [=](const auto& rows) { transposes ? by_position(rows) : rows.multiply_by_pairs(); });
  if constexpr (std::is_same_v<T, float>)
    if (const int64_t grouped = b.free / 4 * 4; transposes && e.order <= fine && grouped < b.free) {
      multiply_by_columns(e, b.columns({grouped, b.free}));
      if (grouped > 0) left_leaf(e, b.columns({0, grouped}), transposes, letter);
      return;
    }
  if (!transposes)
    return by_columns<task::multiply, fine, limit, 8 * L>(e, b, [](const auto& leaf) { leaf.multiply_by_pairs(); });
  by_columns<task::multiply, fine, limit, std::max(8, 4 * L)>(e, b, by_position);
}

template<class T> void right_leaf(const triangular<T>& e, const T& alpha, const panel<T>& b) {
  if constexpr (is_complex<T>) {
    if (is_one(alpha)) {
      const int64_t whole = whole_strips(b);
      if (whole < b.free) by_strips_of_rows<task::multiply>(e, b.columns({whole, b.free}));
      if (whole > 0) multiply<in_place>(leaf_triangle<T, 16>(e), b.columns({0, whole}));
      return;
    }
  } else if (b.free <= most_for_strips && is_one(alpha)) {
    const bool large = e.order > 8, own_last = !large && e.lower, backwards = !e.lower || e.as_stored;
    return by_strips_of_rows<task::multiply>(e, b, [=](auto& rows) { rows.multiply_real(own_last, backwards); });
  }
  const leaf_triangle<T, 16> t(e, alpha);
  if (e.order <= 8) multiply<in_place>(t, b);
  else if (e.lower && e.as_stored) multiply<outwards>(t, b);
  else multiply<by_position>(t, b);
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
    if (fit_strips(e, all) && is_one(alpha)) return by_strips_of_rows<task::multiply>(e, all);
  if (fit_registers(e, all) && is_one(alpha)) {
    if (is_double && left) return few_by_few<lanes_per_register<T>>(e, all, n, [](auto& rows) { rows.multiply(); });
    return left ? left_leaf(e, all, transposes, letter) : right_leaf(e, alpha, all);
  }
  if (is_double && left && m <= 8) return multiply<in_place>(leaf_triangle<T, 8>(e, alpha), all);
  if (!left && !is_complex<T> && n <= 16) return right_leaf(e, alpha, all);
  if (!left)
    return by_pieces(all, rows_at_once(n, m), [&](const panel<T>& piece) {
      walk<task::multiply>(e, piece, alpha, letter, blocks,
          [](const triangular<T>& block, const panel<T>& rows, const T& f) { right_leaf(block, f, rows); });
    });
  if (!is_one(alpha)) scale(m, n, alpha, b, ldb);
  const auto leaf = [&](const triangular<T>& block, const panel<T>& rows, const T&) {
    left_leaf(block, rows, transposes, letter);
  };
  for (int64_t j = 0; j < n; j += 1000)
    walk<task::multiply>(e, all.columns({j, std::min(n, j + 1000)}), T{1}, letter, blocks, leaf);
}

}  // namespace

#define TRMM(p, T)                                                        \
  void qor_blas_ry4_x##p##trmm(TRIANGULAR_ARGUMENTS(T)) {                 \
    trmm(*side, *uplo, *transa, *diag, *m, *n, *alpha, a, *lda, b, *ldb); \
  }
FOR_ALL(TRMM)

}  // namespace qor
