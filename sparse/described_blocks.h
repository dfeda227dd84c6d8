// Products with described matrices of blocks. What happens to the stored blocks follows from the codes as for rows
// (case_table.h), but what doesn't count isn't read. Diagonal blocks count whole, by a triangle or by their diagonal.
#pragma once
#include "blocks_times_vector.h"
#include "described_product.h"

namespace qor::sparse {

// Each form adds up a block's products for one element and joins them to it: at once for small blocks, one by one else.
// Long rows may take other sums, which don't wait for the block before: real ones two by rows, double precision one of
// the block's own by columns, single complex ones always that.
template<class T, class Int> constexpr block_rule described_rule(int size, bool by_columns, bool general) {
  const bool small = size == 2 || size == 3, single = std::is_same_v<T, float>;
  const bool in_pairs = !is_complex<T> && !small && !by_columns && !(single && size > 0);
  const bool own_sum =
      general && size % 7 == 0 && (std::is_same_v<T, cfloat> || (by_columns && std::is_same_v<T, double>));
  return {in_pairs ? sum_order{2, 1, 2} : sum_order{}, alpha_at::row_sum, small || own_sum,
      single && sizeof(Int) == 4 && size == 3 && general};
}

// Single precision forms the terms of conjugated entries in double, even where there is nothing to conjugate.
template<class T> inline constexpr bool widens = sizeof(real_of<T>) == 4;
template<class T> inline constexpr bool conjugates = widens<T> || is_complex<T>;
template<bool Conjugate, class T> inline auto exact_product(const T& entry, const T& x) {
  using Sum = joined_by<T, Conjugate>;
  return conj_if<Conjugate>(widened<Sum>(entry)) * widened<Sum>(x);
}

// What the triangle of a diagonal block stands for in op(A).
struct triangle_rule {
  bool left, right;  // the sides of the diagonal that it gives
  bool conj_left = false, conj_right = false;

  constexpr bool conjugated(int64_t r, int64_t k) const {
    return k < r ? conj_left : k > r ? conj_right : conj_left && conj_right;
  }
};

// Rows of op(A) as a triangle gives them, added to their sums. An upper triangle is read as a lower one that lies by
// columns where it lies by rows.
template<triangle_rule R, int Size, bool ByColumns, class T, class Int> struct triangle_in_block {
  int64_t size;
  bool unit;

  template<int W> QOR_INLINE void add(T (&sum)[W], const T* block, int64_t first, const T* x) const {
    constexpr bool small = Size == 2 || Size == 3;
    if (small && !unit) {
      [&]<int... Row>(std::integer_sequence<int, Row...>) { ((sum[Row] = short_row<Row>(sum[Row], block, x)), ...); }(
          std::make_integer_sequence<int, small ? Size : 0>());
    } else
      for (int q = 0; q < W; ++q) sum[q] = row(sum[q], block, first + q, x);
  }

  void add_all(T* y, const T* block, const T* x) const {
    if constexpr (Size > 0) add(*reinterpret_cast<T(*)[Size]>(y), block, 0, x);
    else
      for (int64_t r = 0; r < size; ++r) y[r] = row(y[r], block, r, x);
  }

private:
  T entry(const T* block, int64_t r, int64_t k) const {
    const int64_t n = Size > 0 ? Size : size, row = std::max(r, k), column = std::min(r, k);
    return block[ByColumns ? column * n + row : row * n + column];
  }
  template<bool Conjugate> T one_by_one(T to, const T* block, int64_t r, int64_t from, int64_t end, const T* x) const {
    using Sum = joined_by<T, Conjugate>;
    Sum all = to;
    for (int64_t k = from; k < end; ++k) all = all + Sum(exact_product<Conjugate>(entry(block, r, k), x[k]));
    return T(all);
  }
  T row(T sum, const T* block, int64_t r, const T* x) const {
    const int64_t n = Size > 0 ? Size : size;
    if (R.left) sum = one_by_one<R.conj_left>(sum, block, r, 0, r, x);
    sum = unit ? sum + x[r] : one_by_one<R.conjugated(0, 0)>(sum, block, r, r, r + 1, x);
    if (!R.right || r + 1 == n) return sum;
    constexpr bool single = std::is_same_v<T, float>, hermitian = R.conj_left != R.conj_right;
    constexpr bool through_double = widens<T> && R.conj_right && (single || sizeof(Int) == 8);
    if (!R.left || through_double || (hermitian && single)) return one_by_one<R.conj_right>(sum, block, r, r + 1, n, x);
    return sum + one_by_one<R.conj_right>(T{}, block, r, r + 1, n, x);
  }

  // All products first. Plain ones have a sum of their own, but for real ones that follow others formed in double.
  template<int Row> QOR_INLINE T short_row(const T& sum, const T* block, const T* x) const {
    constexpr int from = R.left ? 0 : Row, end = R.right ? Size : Row + 1;
    constexpr auto exact = [](int k) { return widens<T> && R.conjugated(Row, k); };
    constexpr int plain = [&] {
      int count = 0;
      if (is_complex<T> || !exact(from))
        for (int k = from; k < end; ++k) count += !exact(k);
      return count;
    }();
    const auto product = [&](int k) {
      const T e = entry(block, Row, k);
      return (R.conjugated(Row, k) ? conj(e) : e) * x[k];
    };
    if constexpr (plain == end - from && Row == 2 && R.left && !(R.right && R.conj_left))
      return sum + ((product(0) + product(2)) + product(1));
    T products{};
    bool first = true;
#pragma GCC unroll 3
    for (int k = from; k < end; ++k)
      if (plain > 0 && !exact(k)) products = first ? product(k) : products + product(k), first = false;
    if constexpr (plain == end - from) return sum + products;
    else {
      using Sum = in_double<T>;
      auto all = widened<Sum>(sum);
      if (plain > 0) all = all + widened<Sum>(products);
#pragma GCC unroll 3
      for (int k = from; k < end; ++k)
        if (exact(k)) all = all + exact_product<true>(entry(block, Row, k), x[k]);
        else if (plain == 0) all = all + widened<Sum>(product(k));
      return Sum(all);
    }
  }
};

// W rows of op(block) times x join their sums. ByColumns: op(block)'s columns are contiguous.
template<int Size, int W, bool ByColumns, class T> struct rows_in_double {  // with every step rounded from double
  using value = abreast<T, W>;
  static value load_from(const T* at) { return load<value>(at); }
  static value made_of(const T* each) { return load<value>(each); }
  static void store_to(T* at, const value& sums) { store(at, sums); }
  static value add(value sums, const T* a, int64_t n, const T* x) {
    using Sum = in_double<T>;
    const auto product = [&](int q, int64_t k) {
      return exact_product<true>(a[ByColumns ? k * n + q : q * n + k], x[k]);
    };
    if constexpr (Size == 2 || Size == 3)
      for (int q = 0; q < W; ++q) {
        auto all = widened<Sum>(sums.each[q]);
        for (int64_t k = 0; k < n; ++k) all = all + product(q, k);
        sums.each[q] = Sum(all);
      }
    else
      for (int64_t k = 0; k < n; ++k)
        for (int q = 0; q < W; ++q) sums.each[q] = Sum(sums.each[q]) + Sum(product(q, k));
    return sums;
  }
};
template<int Size, int W, bool ByColumns, bool Conjugate, class T>
using rows_of_block = std::conditional_t<Conjugate && widens<T>, rows_in_double<Size, W, ByColumns, T>,
    joined_rows<block_rule{{}, alpha_at::row_sum, Size == 2 || Size == 3}, W, ByColumns, T, Conjugate>>;

// y += op(block) x
template<int Size, bool ByColumns, bool Conjugate, class T> void add_block(const T* a, int64_t size, const T* x, T* y) {
  const int64_t n = Size > 0 ? Size : size;
  each_rows<Size, ByColumns, T>(n, [&]<int W>(int64_t r) {
    using rows = rows_of_block<Size, W, ByColumns, Conjugate, T>;
    rows::store_to(y + r, rows::add(rows::load_from(y + r), a + (ByColumns ? r : r * n), n, x));
  });
}

// body<flags...>()
template<bool... Known, class Body> void by_flags(const Body& body) { body.template operator()<Known...>(); }
template<bool... Known, class Body, class... Others> void by_flags(const Body& body, bool flag, Others... others) {
  flag ? by_flags<Known..., true>(body, others...) : by_flags<Known..., false>(body, others...);
}

template<class T, class Int> struct described_blocks {
  int64_t start, end;
  const block_rows<T, Int>& a;
  const T &alpha, &beta;
  const T* x;
  T* y;

  T scaled(int64_t e) const { return is_zero(beta) ? T{} : beta * y[e]; }

  // y := beta y + alpha A x
  template<bool ByColumns> void gather(const kept_blocks& kept, bool cut) const {
    const auto multiply = [&](auto size) {
      const auto with = [&](const auto& counted, const auto& triangle) {
        constexpr bool all = std::is_same_v<std::decay_t<decltype(counted)>, all_blocks>;
        constexpr block_rule rule = described_rule<T, Int>(size, ByColumns, all);
        sum_block_rows<rule, size, ByColumns>(start, end, a, alpha, beta, x, y, counted, triangle);
      };
      using lower = triangle_in_block<triangle_rule{true, false}, size, ByColumns, T, Int>;
      using upper = triangle_in_block<triangle_rule{false, true}, size, !ByColumns, T, Int>;
      if (cut && kept.left) with(kept, lower{a.size, kept.unit});
      else if (cut) with(kept, upper{a.size, kept.unit});
      else if (kept.left && kept.diagonal && kept.right) with(all_blocks(), whole_blocks());
      else with(kept, whole_blocks());
    };
    by_size<1, 2, 3, 4, 5, 6, 7>(a.size, multiply);
  }

  // y += op(A) x, where blocks meet the rows that their columns name, and in a mirror their own too.
  template<bool ByColumns, bool Mirror, bool Lower, bool ConjOwn, bool ConjOther>
  void add(const kept_blocks& kept, bool cut) const {
    constexpr triangle_rule rule{
        Mirror || !Lower, Mirror || Lower, Lower ? ConjOwn : ConjOther, Lower ? ConjOther : ConjOwn};
    const auto run = [&](auto size) {
      constexpr int few = size;
      constexpr bool held = Mirror && size > 0;  // in registers: what a row gets from its own blocks
      using own_rows = rows_of_block<size, std::max<int>(size, 1), ByColumns, ConjOwn, T>;
      const int64_t n = size > 0 ? int64_t(size) : a.size;
      const block_rows<T, Int> rows{a.values, a.columns, a.begin, a.end, n, a.base, ByColumns};
      const triangle_in_block<rule, size, ByColumns == Lower, T, Int> triangle{n, kept.unit};
      for (int64_t i = start; i < end; ++i) {
        const T* const own_x = x + i * n;
        T* const own_y = y + i * n;
        typename own_rows::value own{};
        if (held) own = own_rows::load_from(own_y);
        bool met = false;
        rows.each(i, [&](const T* block, int64_t column) {
          if (!kept(column, i)) return;
          if (cut && column == i) {
            if constexpr (held) {
              T sums[few];
              own_rows::store_to(sums, own), triangle.add(sums, block, 0, own_x), own = own_rows::made_of(sums);
            } else triangle.add_all(own_y, block, own_x);
            met = true;
            return;
          }
          if constexpr (held) own = own_rows::add(own, block, n, x + column * n);
          else if constexpr (Mirror) add_block<size, ByColumns, ConjOwn>(block, n, x + column * n, own_y);
          add_block<size, !ByColumns, ConjOther>(block, n, own_x, y + column * n);
        });
        if (held) own_rows::store_to(own_y, own);
        if (kept.unit && !met)
          for (int64_t r = 0; r < n; ++r) own_y[r] = own_y[r] + own_x[r];
      }
    };
    if constexpr (widens<T> && (ConjOwn || ConjOther)) by_size<2, 3>(a.size, run);  // steps in double take their time
    else by_size<1, 2, 3, 4, 5>(a.size, run);
  }

  void identity() const { add_multiple((end - start) * a.size, alpha, beta, x + start * a.size, y + start * a.size); }
  // body(block, first element) for each row's first diagonal block. Rows without one are scaled.
  template<class Body> void each_diagonal_block(const Body& body) const {
    for (int64_t i = start; i < end; ++i) {
      auto [p, last] = a.row(i);
      while (p < last && a.column(p) != i) ++p;
      if (p < last) body(a.block(p), i * a.size);
      else
        for (int64_t r = 0; r < a.size; ++r) y[i * a.size + r] = scaled(i * a.size + r);
    }
  }
  template<bool Conjugate> void diagonal() const {
    using Sum = joined_by<T, Conjugate>;
    each_diagonal_block([&](const T* block, int64_t first) {
      for (int64_t r = 0; r < a.size; ++r) {
        const T d = block[r * (a.size + 1)], own_x = x[first + r];
        T& to = y[first + r];
        const Sum product = Conjugate ? Sum((widened<Sum>(alpha) * widened<Sum>(own_x)) * widened<Sum>(conj(d)))
                                      : Sum(widened<Sum>((alpha * d) * own_x));
        to = is_zero(beta) ? T(product) : T(Sum(T(beta * to)) + product);
      }
    });
  }
  // op(D) has its rows side by side (ByColumns) or one after the other.
  template<bool ByColumns, bool Conjugate> void diagonal_blocks() const {
    using Sum = joined_by<T, Conjugate>;
    each_diagonal_block([&](const T* block, int64_t first) {
      const int64_t n = a.size;
      T* const to = y + first;
      if constexpr (ByColumns)
        for (int64_t k = 0; k < n; ++k) {
          const auto with = widened<Sum>(alpha) * widened<Sum>(x[first + k]);
          for (int64_t r = 0; r < n; ++r) {
            const Sum product = with * widened<Sum>(conj_if<Conjugate>(block[k * n + r]));
            if (k > 0) to[r] = Sum(to[r]) + product;
            else to[r] = is_zero(beta) ? product : Sum(T(beta * to[r])) + product;
          }
        }
      else
        for (int64_t r = 0; r < n; ++r) {
          Sum sum{T{}};
          for (int64_t k = 0; k < n; ++k) sum = sum + Sum(exact_product<Conjugate>(block[r * n + k], x[first + k]));
          to[r] = is_zero(beta) ? alpha * T(sum) : beta * to[r] + alpha * T(sum);
        }
    });
  }
};

template<class T, class Int>
int64_t multiply_described_blocks(int64_t start, int64_t end, const block_rows<T, Int>& a, const T& alpha,
    const T& beta, const T* x, T* y, int32_t operation, const sparse_matrix_descr& descr) {
  const mv_case how = case_of(descr.type, operation, descr.mode, descr.diag, false);
  const described_blocks<T, Int> product{start, end, a, alpha, beta, x, y};
  const bool mirror = how.how == form::mirror, cut = descr.type == sparse_triangular || mirror;
  const kept_blocks kept{how.kept != part::upper, cut || !how.unit, how.kept != part::lower, how.unit};
  switch (how.how) {
    case form::nothing: break;
    case form::identity: product.identity(); break;
    case form::gather:
      by_flags([&]<bool ByColumns>() { product.template gather<ByColumns>(kept, cut); }, a.by_columns);
      break;
    case form::scatter:
    case form::mirror:
      by_flags(
          [&]<bool ByColumns, bool Mirror, bool Lower, bool Own, bool Other>() {
            if constexpr (std::is_same_v<T, double> ? !Own && !Other : Mirror || Own == Other)
              product.template add<ByColumns, Mirror, Lower, Own, Other>(kept, cut);
          },
          a.by_columns, mirror, how.kept == part::lower, conjugates<T> && how.conj_own,
          conjugates<T> && how.conj_other);
      break;
    case form::diagonal:
      by_flags(
          [&]<bool Whole, bool AcrossRows, bool Conjugate>() {
            if constexpr (Whole) product.template diagonal_blocks<AcrossRows, Conjugate>();
            else product.template diagonal<Conjugate>();
          },
          descr.type != sparse_diagonal, a.by_columns == (operation == sparse_plain),
          descr.type == sparse_diagonal ? how.conj_own : operation != sparse_plain && operation != sparse_transposed);
  }
  return 0;
}

}  // namespace qor::sparse
