// Rows of blocks times a vector. Some lines of a block row go through all its blocks with their sums in registers, so
// that y is read and written once.
#pragma once
#include "block_sums.h"
#include "numeric/caches.h"
#include "sparse_matrix.h"

namespace qor::sparse {

// Size 0 stands for all sizes that aren't compiled on their own.
template<class T, class Int> constexpr block_rule product_rule(int size, bool by_columns, bool general) {
  constexpr sum_order one_by_one{}, in_pairs{2, 1, 2};
  constexpr bool real = !is_complex<T>;
  if (by_columns && general && real) return {one_by_one, alpha_at::row_sum, size == 0 || size == 7};
  if (size == 2 || size == 3) return {one_by_one, alpha_at::row_sum, true};
  if (by_columns) return {one_by_one, alpha_at::x, false};
  if (std::is_same_v<T, cfloat> && sizeof(Int) == 4 && size == 5) return {one_by_one, alpha_at::block_sum, true};
  return {real && size != 5 ? in_pairs : one_by_one, alpha_at::x, false};
}

// Which blocks of a row count: all, those on some sides of the diagonal, or these with a triangle of the diagonal
// block.
struct all_blocks {};
struct kept_blocks {
  bool left = true, diagonal = true, right = true;
  bool unit = false;  // x joins a row that had no diagonal block
  bool operator()(int64_t column, int64_t row) const { return column < row ? left : column > row ? right : diagonal; }
};
struct kept_triangle : kept_blocks {};
struct whole_blocks {};

// Block rows times x, with a rule for each size. A triangle, if there is one, adds what counts of a diagonal block:
// triangle.add(sums of W rows, block, the first of them, x).
template<block_rule R, int Size, bool ByColumns, class T, class Int, class Kept, class Triangle>
void sum_block_rows(int64_t start, int64_t end, const block_rows<T, Int>& a, const T& given_alpha, const T& given_beta,
    const T* x, T* y, const Kept& kept, const Triangle& triangle) {
  constexpr bool all_count = std::is_same_v<Kept, all_blocks>, cut = !std::is_same_v<Triangle, whole_blocks>;
  const int64_t n = Size > 0 ? Size : a.size;
  const T alpha = given_alpha, beta = given_beta;
  const bool clears = is_zero(beta);
  // W rows of block row i, from its row r on.
  const auto rows = [&]<int W>(int64_t i, int64_t r) QOR_INLINE {
    using joined = joined_rows<R, W, ByColumns, T>;
    T* const out = y + i * n + r;
    T sum[W] = {};
    if (R.alpha != alpha_at::row_sum && !clears)
      for (int q = 0; q < W; ++q) sum[q] = beta * out[q];
    // Measured: blocks of a size that is compiled on its own, and rows of real ones, run faster with a load.
    auto all = Size == 0 && joined::in_registers ? joined::made_of(sum) : joined::load_from(sum);
    bool met = false;
    for (auto [p, last] = a.row(i); p < last; ++p) {
      const int64_t column = a.column(p);
      const T *const block = a.values + p * n * n, *const from = x + column * n;
      if constexpr (!all_count)
        if (!kept(column, i)) continue;
      if constexpr (cut)
        if (column == i) {
          joined::store_to(sum, all);
          triangle.template add<W>(sum, block, r, from);
          all = joined::made_of(sum), met = true;
          continue;
        }
      if (r == 0 && (W < n || n * n * sizeof(T) >= 1024))  // let all of the next block come, for other rows too
        for (int64_t k = 0; k < n * n; k += per_cache_line<T>) __builtin_prefetch(block + n * n + k);
      all = joined::add(all, block + (ByColumns ? r : r * n), n, from, alpha);
    }
    joined::store_to(sum, all);
    if constexpr (!all_count)
      if (kept.unit && !met)
        for (int q = 0; q < W; ++q) sum[q] = sum[q] + x[i * n + r + q];
    if constexpr (R.alpha == alpha_at::row_sum)
      for (int q = 0; q < W; ++q) out[q] = clears ? alpha * sum[q] : beta * out[q] + alpha * sum[q];
    else std::copy_n(sum, W, out);
  };
  for (int64_t i = start; i < end; ++i)
    each_rows<Size, ByColumns, T>(n, [&]<int W>(int64_t r) { rows.template operator()<W>(i, r); });
}

// One triangle of a diagonal block: its products with alpha x, or in blocks of 2 and 3 with x, summed apart.
template<block_rule R, int Size, bool ByColumns, class T> struct triangle_of_block {
  int64_t size;
  bool lower;
  T alpha;
  template<int W> void add(T (&sum)[W], const T* block, int64_t first, const T* x) const {
    const int64_t n = Size > 0 ? Size : size;
    if constexpr (is_complex<T> && Size == 0) {  // by columns: no sum waits for itself. Real blocks lose by it.
      for (int64_t k = lower ? 0 : first, last = lower ? first + W : n; k < last; ++k) {
        const T scaled = alpha * x[k];
        const int64_t from = lower ? std::max(k, first) : first, end = lower ? last : std::min(k + 1, first + W);
        for (int64_t r = from; r < end; ++r)
          sum[r - first] = sum[r - first] + block[ByColumns ? k * n + r : r * n + k] * scaled;
      }
      return;
    }
#pragma GCC unroll 8
    for (int q = 0; q < W; ++q) {
      const int64_t r = first + q, end = lower ? r + 1 : n;
      const auto entry = [&](int64_t k) { return block[ByColumns ? k * n + r : r * n + k]; };
      int64_t k = lower ? 0 : r;
      if constexpr (R.apart && R.alpha == alpha_at::row_sum) {
        T products = entry(k) * x[k];
        while (++k < end) products = products + entry(k) * x[k];
        sum[q] = sum[q] + products;
      } else
        for (; k < end; ++k) sum[q] = sum[q] + entry(k) * (alpha * x[k]);
    }
  }
};

template<bool ByColumns, class T, class Int, class Kept>
void multiply_kept_blocks(int64_t start, int64_t end, const block_rows<T, Int>& a, const T& beta, const T& alpha, T* y,
    const T* x, const Kept& kept) {
  by_size<1, 2, 3, 4, 5, 6, 7>(a.size, [&](auto size) {
    constexpr block_rule rule = product_rule<T, Int>(size, ByColumns, std::is_same_v<Kept, all_blocks>);
    const auto multiply = [&](const auto& triangle) {
      sum_block_rows<rule, size, ByColumns>(start, end, a, alpha, beta, x, y, kept, triangle);
    };
    if constexpr (std::is_same_v<Kept, kept_triangle>)
      multiply(triangle_of_block<rule, size, ByColumns, T>{a.size, kept.left, alpha});
    else multiply(whole_blocks());
  });
}

template<bool ByColumns, class T, class Int>
void multiply_blocks(int64_t start, int64_t end, int64_t size, int64_t base, const T& beta, const T& alpha, T* y,
    const T* x, const T* values, const Int* rows_ptr, const Int* col_indx) {
  const block_rows<T, Int> a{values, col_indx, rows_ptr, rows_ptr + 1, size, base, ByColumns};
  multiply_kept_blocks<ByColumns>(start, end, a, beta, alpha, y, x, all_blocks());
}

template<bool ByColumns, class T, class Int>
void multiply_triangle(int64_t start, int64_t end, int64_t size, int64_t base, const T& beta, const T& alpha, T* y,
    const T* x, const T* values, const Int* rows_ptr, const Int* col_indx, const sparse_matrix_descr* descr) {
  if (start >= end || descr->type != sparse_triangular) return;
  const bool lower = descr->mode == sparse_lower;
  const block_rows<T, Int> a{values, col_indx, rows_ptr, rows_ptr + 1, size, base, ByColumns};
  multiply_kept_blocks<ByColumns>(start, end, a, beta, alpha, y, x, kept_triangle{{lower, true, !lower}});
}

template<bool ByColumns, class T, class Int>
void multiply_triangle_of_blocks(int64_t start, int64_t end, int64_t size, int64_t base, const T& beta, const T& alpha,
    T* y, const T* x, const T* values, const Int* rows_ptr, const Int* col_indx, const sparse_matrix_descr* descr) {
  if (start >= end || (descr->type != sparse_block_triangular && descr->type != sparse_block_diagonal)) return;
  const bool triangle = descr->type == sparse_block_triangular, lower = descr->mode == sparse_lower;
  const block_rows<T, Int> a{values, col_indx, rows_ptr, rows_ptr + 1, size, base, ByColumns};
  multiply_kept_blocks<ByColumns>(
      start, end, a, beta, alpha, y, x, kept_blocks{triangle && lower, true, triangle && !lower});
}

template<class... Given> int64_t multiply_all_blocks(int64_t layout, const Given&... given) {
  layout == 0 ? multiply_blocks<false>(given...) : multiply_blocks<true>(given...);
  return 0;
}

template<class T> struct subtracted_products : products<T> {
  T one(int64_t k) const { return -products<T>::one(k); }
  template<int L> lanes<T, L> vector(int64_t k) const { return -products<T>::template vector<L>(k); }
};

// Size 0 again stands for all others.
template<int Size, class T>
void add_block_residuals(int64_t start, int64_t end, int64_t size, const T* diag, const T* x, const T* b, T* z) {
  constexpr block_rule one_by_one{{}, alpha_at::x, false};
  const int64_t n = Size > 0 ? Size : size;
  const bool in_turn = std::is_same_v<T, cdouble> && n % 2 == 1 && n >= 5;  // the last row
  for (int64_t i = start; i < end; ++i) {
    const T *const block = diag + i * n * n, *const own = x + i * n, *const from = b + i * n;
    T* const to = z + i * n;
    const auto row = [&]<sum_order O>(std::integral_constant<sum_order, O>, int64_t r) {
      to[r] = ordered_sum<O, T>(n, subtracted_products<T>{{own, block + r * n}}, from[r]) + to[r];
    };
    if constexpr (!is_complex<T> && Size == 0)
      if (n - 8 >= lead_of(own)) {  // there is a whole round
        residual_orders<T>::each(n, row);
        continue;
      }
    const T last = in_turn ? to[n - 1] : T{};
    each_rows<Size, false, T>(n, [&]<int W>(int64_t r) {
      using joined = joined_rows<one_by_one, W, false, T, false, true>;
      const auto rest = joined::add(joined::load_from(from + r), block + r * n, n, own);
      joined::store_to(to + r, rest + joined::load_from(to + r));
    });
    if (in_turn) {
      to[n - 1] = last;
      row(std::integral_constant<sum_order, sum_order{1, 4, 4, join::in_order}>(), n - 1);
    }
  }
}
template<class T>
int64_t add_block_residual(int64_t start, int64_t end, int64_t size, const T* diag, const T* x, const T* b, T* z) {
  by_size<1, 2, 3, 4, 5>(size, [&](auto known) { add_block_residuals<known>(start, end, size, diag, x, b, z); });
  return 0;
}

}  // namespace qor::sparse
