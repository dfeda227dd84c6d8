// How blocks join the sums of their rows: some neighbouring rows at once, whose sums stay in registers from block to
// block. Products, solves and sweeps give them their orders of additions.
#pragma once
#include <algorithm>

#include "numeric/block_lines.h"
#include "numeric/ordered_sum.h"
#include "numeric/sparse_rows.h"

namespace qor::sparse {

enum class alpha_at {
  x,          // y := beta y at first, then each product joins it
  block_sum,  // the same for a block's sum
  row_sum     // the row's sum joins beta y at the end
};
struct block_rule {
  sum_order order;  // within a block
  alpha_at alpha;
  bool apart;  // a block's products are summed first
  bool first_row_turned = false;  // row 0 of a block of 3 sums (1+2)+0 then
};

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
  static constexpr bool scaled = R.alpha == alpha_at::x && !Subtracted,
                        in_registers = ByColumns || is_complex<T> || (std::is_same_v<T, double> && W <= 3 && R.apart);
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
  static value multiple_of(const T& by, const T* at) {  // to start from
    if constexpr (in_registers || four_in_pairs) return by * load_from(at);
    else {
      value all;
#pragma GCC unroll 8
      for (int q = 0; q < W; ++q) all.each[q] = by * at[q];
      return all;
    }
  }
  static value made_of(const T* each) {  // values just formed: a load would wait for their stores
    if constexpr (in_registers)
      return value::each([&](int i) {
        constexpr int L = lanes_per_register<T>;
        register_of<T> v{};
#pragma GCC unroll 4
        for (int l = 0; l < L; ++l)
          if (i * L + l < W) set_lane<T, L>(v, l, each[i * L + l]);
        return v;
      });
    else if constexpr (four_in_pairs) return f32x4{each[0], each[1], each[2], each[3]};
    else {
      value all;
      for (int q = 0; q < W; ++q) all.each[q] = each[q];
      return all;
    }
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
        if constexpr (in_registers) products.part[0][0] = turned.part[0][0];
        else products.each[0] = turned.each[0];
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
  constexpr bool in_registers = ByColumns || is_complex<T>;
  in_groups<Size, in_registers ? lanes_per_register<T> : 1, in_registers ? 8 : 4>(n, body);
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

  template<class Row> static void each(int64_t n,
      const Row& row) {  // row(its order as a constant, r)
    int64_t r = 0;
    for (; r + 2 <= n; r += 2) {
      row(std::integral_constant<sum_order, first>(), r);
      row(std::integral_constant<sum_order, second>(), r + 1);
    }
    if (r < n) row(std::integral_constant<sum_order, last>(), r);
  }
};
}  // namespace qor::sparse
