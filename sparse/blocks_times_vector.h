// Rows of blocks times a vector. Some lines of a block row go through all its blocks with their sums in registers, so
// that y is read and written once.
#pragma once
#include <algorithm>

#include "block_rows.h"
#include "numeric/block_lines.h"
#include "numeric/caches.h"
#include "numeric/ordered_sum.h"
#include "sparse_matrix.h"

namespace qor::sparse {

enum class alpha_at {
  x,          // y := beta y at first, then each product joins it
  block_sum,  // the same for a block's sum
  row_sum     // the row's sum joins beta y at the end
};
struct block_rule {
  sum_order order;  // within a block
  alpha_at alpha;
  bool apart;                     // a block's products are summed first
  bool first_row_turned = false;  // row 0 of a block of 3 sums (1+2)+0 then
};

// Size 0 stands for all sizes that aren't compiled on their own.
template<class T, class Int> constexpr block_rule product_rule(int size, bool by_columns, bool general) {
  constexpr sum_order one_by_one{}, in_pairs{2, 1, 2};
  constexpr bool real = !is_complex<T>;
  if (by_columns && general && real) return {one_by_one, alpha_at::row_sum, size == 0};
  if (size == 2 || size == 3) return {one_by_one, alpha_at::row_sum, true};
  if (by_columns) return {one_by_one, alpha_at::x, false};
  if (std::is_same_v<T, cfloat> && sizeof(Int) == 4 && size == 5) return {one_by_one, alpha_at::block_sum, true};
  return {real && size != 5 ? in_pairs : one_by_one, alpha_at::x, false};
}

// Entries of W neighbouring rows of a block by rows, times (alpha) x: the terms of as many sums, or what leaves them.
template<class T, int W, bool Scaled, bool Subtracted = false> struct terms_of_rows {
  const T* a;
  int64_t size;
  const T* x;
  T alpha;

  abreast<T, W> one(int64_t k) const {
    const T v = Scaled ? alpha * x[k] : x[k];
    abreast<T, W> all;
#pragma GCC unroll 8
    for (int q = 0; q < W; ++q) all.each[q] = signed_term(a[q * size + k] * v);
    return all;
  }
  template<int L> abreast<lanes<T, L>, W> vector(int64_t k) const {
    auto v = load<lanes<T, L>>(x + k);
    if constexpr (Scaled) v = alpha * v;
    abreast<lanes<T, L>, W> all;
#pragma GCC unroll 8
    for (int q = 0; q < W; ++q) all.each[q] = signed_term(load<lanes<T, L>>(a + q * size + k) * v);
    return all;
  }
  template<class V> static V signed_term(const V& product) { return Subtracted ? -product : product; }
};
// The same in registers, the rows side by side: for entries that lie so, and for complex ones anyway. The last register
// may be filled in part.
template<class T, int W, bool ByColumns, bool Scaled, bool Conjugate, bool Subtracted = false>
struct terms_in_registers {
  using rows = short_line<T, W>;
  const T* a;
  int64_t size;
  const T* x;
  T alpha;
  typename rows::type one(int64_t k) const {
    auto entries = rows::template load_from<!ByColumns>(a + (ByColumns ? k * size : k), size);
    if constexpr (Conjugate) entries = conj(entries);
    const auto products = factor<T>(Scaled ? alpha * x[k] : x[k]) * entries;
    if constexpr (Subtracted) return -products;
    else return products;
  }
};

// Four rows by themselves in single precision, each summed in pairs: two rows fill a register.
struct four_rows_in_pairs {
  const float* a;
  int64_t size;
  const float* x;
  float alpha;
  f32x4 add_to(f32x4 y) const {
    f32x4 sums[] = {_mm_unpacklo_ps(y, f32x4{}), _mm_unpackhi_ps(y, f32x4{})};
    int64_t k = 0;
    for (; k + 2 <= size; k += 2) {
      const f32x4 with = alpha * f32x4(broadcast(load<double>(x + k)));
      for (int i = 0; i < 2; ++i) {
        const float* const row = a + 2 * i * size + k;
        sums[i] = sums[i] + f32x4(f64x2{load<double>(row), load<double>(row + size)}) * with;
      }
    }
    y = _mm_hadd_ps(sums[0], sums[1]);
    if (k < size) y = y + f32x4{a[k], a[size + k], a[2 * size + k], a[3 * size + k]} * (alpha * x[k]);
    return y;
  }
};

// How a block joins the sums of W of its rows, or leaves them: without alpha then. `a` begins with the first of them.
template<block_rule R, int W, bool ByColumns, class T, bool Conjugate = false, bool Subtracted = false>
struct joined_rows {
  static constexpr bool scaled = R.alpha == alpha_at::x && !Subtracted, in_registers = ByColumns || is_complex<T>;
  static constexpr bool terms_subtracted = Subtracted && !R.apart;
  static constexpr bool four_in_pairs = W == 4 && !in_registers && std::is_same_v<T, float> && R.order.lanes == 2;
  using terms =
      std::conditional_t<in_registers, terms_in_registers<T, W, ByColumns, scaled, Conjugate, terms_subtracted>,
          terms_of_rows<T, W, scaled, terms_subtracted>>;
  using value = std::conditional_t<four_in_pairs, f32x4, decltype(std::declval<terms>().one(0))>;

  static value load_from(const T* at) {
    if constexpr (in_registers) return short_line<T, W>::template load_from<false>(at, 1);
    else return load<value>(at);
  }
  static void store_to(T* at, const value& sums) {
    if constexpr (in_registers) short_line<T, W>::store_to(at, sums);
    else store(at, sums);
  }
  static QOR_INLINE value add(const value& sums, const T* a, int64_t n, const T* x, const T& alpha = {}) {
    const terms given{a, n, x, alpha};
    if constexpr (four_in_pairs) return four_rows_in_pairs{a, n, x, scaled ? alpha : Subtracted ? -1 : 1}.add_to(sums);
    else if constexpr (R.apart) {
      value products = given.one(0);
      for (int64_t k = 1; k < n; ++k) products = products + given.one(k);
      if constexpr (R.first_row_turned) {
        const value turned = (given.one(1) + given.one(2)) + given.one(0);
        std::memcpy(&products, &turned, sizeof(T));
      }
      if constexpr (R.alpha == alpha_at::block_sum) products = alpha * products;
      if constexpr (!Subtracted) return sums + products;
      else if constexpr (in_registers) return sums - products;
      else {
        value rest;
        for (int q = 0; q < W; ++q) rest.each[q] = sums.each[q] - products.each[q];
        return rest;
      }
    } else if constexpr (ByColumns && !Conjugate && W % lanes_per_register<T> == 0) {  // products need no room
      value all = sums;
      for (int64_t k = 0; k < n; ++k)
        all = all + multiple<T, Subtracted>{factor<T>(scaled ? alpha * x[k] : x[k]), a + k * n};
      return all;
    } else return ordered_sum<R.order, value>(n, given, sums);
  }
};

// body<W>(r) for all rows of a block: as many together as registers hold.
template<int Size, bool ByColumns, class T, class Body> void each_rows(int64_t n, const Body& body) {
  if constexpr (Size > 0) body.template operator()<Size>(0);
  else {
    constexpr bool in_registers = ByColumns || is_complex<T>;
    constexpr int L = in_registers ? lanes_per_register<T> : 1;
    int64_t r = 0;
    if constexpr (in_registers)
      for (; r + 8 * L <= n; r += 8 * L) body.template operator()<8 * L>(r);
    for (; r + 4 * L <= n; r += 4 * L) body.template operator()<4 * L>(r);
    if (r + 2 * L <= n) body.template operator()<2 * L>(r), r += 2 * L;
    if (r + L <= n) body.template operator()<L>(r), r += L;
    if constexpr (L == 4) {
      if (n - r == 3) body.template operator()<3>(r);
      if (n - r == 2) body.template operator()<2>(r);
    }
    if (L > 1 && n - r == 1) body.template operator()<1>(r);
  }
}

// Which blocks of a row count, by their columns.
struct kept_blocks {
  bool left = true, diagonal = true, right = true;
  bool cut = false;  // only a triangle of the diagonal block does
  bool unit = false;  // x joins a row that had no diagonal block
  bool operator()(int64_t column, int64_t row) const { return column < row ? left : column > row ? right : diagonal; }
};

// Block rows times x, with a rule for each size. cut_row(sum, block, r, x): the sum after row r of a diagonal block of
// which only a triangle counts.
template<block_rule R, int Size, bool ByColumns, bool General, class T, class Int, class CutRow>
struct block_row_product {
  const block_rows<T, Int>& a;
  const T& alpha;
  const T& beta;
  const T* x;
  T* y;
  kept_blocks kept;
  CutRow cut_row;

  // W rows of block row i, from its row r on.
  template<int W> QOR_INLINE void rows(int64_t i, int64_t r) const {
    using joined = joined_rows<R, W, ByColumns, T>;
    const int64_t n = Size > 0 ? Size : a.size;
    T* const out = y + i * n + r;
    T sum[W] = {};
    if (R.alpha != alpha_at::row_sum && !is_zero(beta))
      for (int q = 0; q < W; ++q) sum[q] = beta * out[q];
    auto all = joined::load_from(sum);
    bool met = false;
    for (auto [p, last] = a.row(i); p < last; ++p) {
      const int64_t column = a.column(p);
      const T *const block = a.values + p * n * n, *const from = x + column * n;
      if constexpr (!General) {
        if (!kept(column, i)) continue;
        if (kept.cut && column == i) {
          joined::store_to(sum, all);
          for (int q = 0; q < W; ++q) sum[q] = cut_row(sum[q], block, r + q, from);
          all = joined::load_from(sum), met = true;
          continue;
        }
      }
      if (r == 0 && (W < n || n * n * sizeof(T) >= 1024))  // let all of the next block come, for other rows too
        for (int64_t k = 0; k < n * n; k += per_cache_line<T>) __builtin_prefetch(block + n * n + k);
      all = joined::add(all, block + (ByColumns ? r : r * n), n, from, alpha);
    }
    joined::store_to(sum, all);
    if (!General && kept.unit && !met)
      for (int q = 0; q < W; ++q) sum[q] = sum[q] + x[i * n + r + q];
    if constexpr (R.alpha == alpha_at::row_sum)
      for (int q = 0; q < W; ++q) out[q] = is_zero(beta) ? alpha * sum[q] : beta * out[q] + alpha * sum[q];
    else std::copy_n(sum, W, out);
  }
  void run(int64_t start, int64_t end) const {
    for (int64_t i = start; i < end; ++i)
      each_rows<Size, ByColumns, T>(a.size, [&]<int W>(int64_t r) { rows<W>(i, r); });
  }
};

template<bool ByColumns, bool General, class T, class Int>
void multiply_kept_blocks(int64_t start, int64_t end, const block_rows<T, Int>& a, const T& beta, const T& alpha, T* y,
    const T* x, const kept_blocks& kept) {
  const auto multiply = [&](auto size) {
    constexpr block_rule rule = product_rule<T, Int>(size, ByColumns, General);
    const auto cut_row = [&](T sum, const T* block, int64_t r, const T* from) {
      const int64_t n = a.size, end = kept.left ? r + 1 : n;
      int64_t k = kept.left ? 0 : r;
      const auto entry = [&](int64_t k) { return block[ByColumns ? k * n + r : r * n + k]; };
      if constexpr (rule.apart && rule.alpha == alpha_at::row_sum) {
        T products = entry(k) * from[k];
        while (++k < end) products = products + entry(k) * from[k];
        return sum + products;
      }
      for (; k < end; ++k) sum = sum + entry(k) * (alpha * from[k]);
      return sum;
    };
    block_row_product<rule, size, ByColumns, General, T, Int, decltype(cut_row)>{a, alpha, beta, x, y, kept, cut_row}
        .run(start, end);
  };
  if constexpr (General) by_size<2, 3, 4, 5, 6>(a.size, multiply);
  else by_size<2, 3, 5>(a.size, multiply);
}

template<bool ByColumns, class T, class Int>
void multiply_blocks(int64_t start, int64_t end, int64_t size, int64_t base, const T& beta, const T& alpha, T* y,
    const T* x, const T* values, const Int* rows_ptr, const Int* col_indx) {
  multiply_kept_blocks<ByColumns, true, T, Int>(
      start, end, {values, col_indx, rows_ptr, rows_ptr + 1, size, base, ByColumns}, beta, alpha, y, x, {});
}

template<bool ByColumns, class T, class Int>
void multiply_triangle(int64_t start, int64_t end, int64_t size, int64_t base, const T& beta, const T& alpha, T* y,
    const T* x, const T* values, const Int* rows_ptr, const Int* col_indx, const sparse_matrix_descr* descr) {
  if (start >= end || descr->type != sparse_triangular) return;
  const bool lower = descr->mode == sparse_lower;
  multiply_kept_blocks<ByColumns, false, T, Int>(start, end,
      {values, col_indx, rows_ptr, rows_ptr + 1, size, base, ByColumns}, beta, alpha, y, x,
      {lower, true, !lower, true});
}

template<bool ByColumns, class T, class Int>
void multiply_triangle_of_blocks(int64_t start, int64_t end, int64_t size, int64_t base, const T& beta, const T& alpha,
    T* y, const T* x, const T* values, const Int* rows_ptr, const Int* col_indx, const sparse_matrix_descr* descr) {
  if (start >= end || (descr->type != sparse_block_triangular && descr->type != sparse_block_diagonal)) return;
  const bool triangle = descr->type == sparse_block_triangular, lower = descr->mode == sparse_lower;
  multiply_kept_blocks<ByColumns, false, T, Int>(start, end,
      {values, col_indx, rows_ptr, rows_ptr + 1, size, base, ByColumns}, beta, alpha, y, x,
      {triangle && lower, true, triangle && !lower, false});
}

template<class... Given> int64_t multiply_all_blocks(int64_t layout, const Given&... given) {
  layout == 0 ? multiply_blocks<false>(given...) : multiply_blocks<true>(given...);
  return 0;
}

// Residuals of long rows: two rows share an order each, a last single one has its own.
template<class T> struct residual_orders {
  static constexpr sum_order aligned(int lanes, int registers, join across) {
    return {lanes, registers, 8, across, join::halves, leftover::one_by_one, true};
  }
  static constexpr bool single = sizeof(T) == 4;
  static constexpr sum_order first = single ? aligned(4, 2, join::pairs) : aligned(2, 2, join::pairs);
  static constexpr sum_order second = single ? aligned(4, 1, join::pairs) : aligned(2, 1, join::pairs);
  static constexpr sum_order last = single ? first : aligned(2, 3, join::in_order);

  template<class Row> static void each(int64_t n, const Row& row) {  // row(its order as a constant, r)
    int64_t r = 0;
    for (; r + 2 <= n; r += 2) {
      row(std::integral_constant<sum_order, first>(), r);
      row(std::integral_constant<sum_order, second>(), r + 1);
    }
    if (r < n) row(std::integral_constant<sum_order, last>(), r);
  }
};
template<class T> struct subtracted_products : products<T> {
  int64_t terms_to_alignment() const { return lead_of(this->x); }
  T one(int64_t k) const { return -products<T>::one(k); }
  template<int L> lanes<T, L> vector(int64_t k) const { return -products<T>::template vector<L>(k); }
};

template<class T>
int64_t add_block_residual(int64_t start, int64_t end, int64_t size, const T* diag, const T* x, const T* b, T* z) {
  constexpr block_rule one_by_one{{}, alpha_at::x, false};
  by_size<2, 3, 4, 5>(size, [&](auto known) {
    const int64_t n = known > 0 ? int64_t(known) : size;
    const bool in_turn = std::is_same_v<T, cdouble> && n % 2 == 1 && n >= 5;  // the last row
    for (int64_t i = start; i < end; ++i) {
      const T *const block = diag + i * n * n, *const own = x + i * n, *const from = b + i * n;
      T* const to = z + i * n;
      const auto row = [&]<sum_order O>(std::integral_constant<sum_order, O>, int64_t r) {
        to[r] = ordered_sum<O, T>(n, subtracted_products<T>{{own, block + r * n}}, from[r]) + to[r];
      };
      if constexpr (!is_complex<T> && known == 0)
        if (n - 8 >= lead_of(own)) {  // there is a whole round
          residual_orders<T>::each(n, row);
          continue;
        }
      const T last = in_turn ? to[n - 1] : T{};
      each_rows<known, false, T>(n, [&]<int W>(int64_t r) {
        using joined = joined_rows<one_by_one, W, false, T, false, true>;
        const auto rest = joined::add(joined::load_from(from + r), block + r * n, n, own);
        joined::store_to(to + r, rest + joined::load_from(to + r));
      });
      if (in_turn) {
        to[n - 1] = last;
        row(std::integral_constant<sum_order, sum_order{1, 4, 4, join::in_order}>(), n - 1);
      }
    }
  });
  return 0;
}

}  // namespace qor::sparse
