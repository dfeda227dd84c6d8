// Products with described matrices of blocks. What happens to the stored blocks follows from the codes as for rows
// (case_table.h), but what doesn't count isn't read. Diagonal blocks count whole, by a triangle or by their diagonal.
#pragma once
#include "blocks_times_vector.h"
#include "described_product.h"

namespace qor::sparse {

// Each form adds up a block's products for one element and joins them to it: at once for small blocks, one by one
// else. Long rows may take other sums, which don't wait for the block before: real ones two by rows, double precision
// one of the block's own by columns, single complex ones always that.
template<class T, class Int> constexpr block_rule described_rule(int size, bool by_columns, bool general) {
  const bool small = size == 2 || size == 3, single = std::is_same_v<T, float>;
  const bool in_pairs = !is_complex<T> && !small && !by_columns && !(single && size > 0);
  const bool own_sum = general && size == 0 && (std::is_same_v<T, cfloat> || (by_columns && std::is_same_v<T, double>));
  return {in_pairs ? sum_order{2, 1, 2} : sum_order{}, alpha_at::row_sum, small || own_sum,
      single && sizeof(Int) == 4 && size == 3 && general};
}

// Single precision forms the terms of conjugated entries in double, even where there is nothing to conjugate.
template<class T> inline constexpr bool widens = sizeof(real_of<T>) == 4;
template<bool Conjugate, class T> inline auto exact_product(const T& entry, const T& x) {
  using Sum = joined_by<T, Conjugate>;
  return conj_if<Conjugate>(widened<Sum>(entry)) * widened<Sum>(x);
}

// The part of op(A) that the triangle of a diagonal block stands for.
struct triangle_use {
  bool lower, unit;                           // as stored
  bool left, right;                           // which sides of op(A)'s diagonal it gives
  bool conj_left, conj_right, conj_diagonal;  // and how
  bool hermitian, triangular;                 // the matrix, whose sums have orders of their own
  bool narrow;                                // so have those of single complex values with 32-bit indices

  triangle_use(const mv_case& how, int32_t type, bool narrow)
      : lower(how.kept == part::lower),
        unit(how.unit),
        left(how.how == form::mirror || lower == (how.how == form::gather)),
        right(how.how == form::mirror || !left),
        conj_left(lower || how.how != form::mirror ? how.conj_own : how.conj_other),
        conj_right(lower || how.how != form::mirror ? how.conj_other : how.conj_own),
        conj_diagonal(how.conj_own && how.conj_other),
        hermitian(type == sparse_hermitian),
        triangular(type == sparse_triangular),
        narrow(narrow) {}

  // sum + row r of op(A) times x.
  template<bool Small, bool ByColumns, class T>
  T add_row(T sum, const T* block, int64_t n, int64_t r, const T* x) const {
    const auto entry = [&](int64_t k) {
      const int64_t row = lower ? std::max(r, k) : std::min(r, k), column = r + k - row;
      return block[ByColumns ? column * n + row : row * n + column];
    };
    const auto add = [&](bool conjugate, T to, int64_t from, int64_t end) {
      const auto one_by_one = [&]<bool Conjugate>() {
        using Sum = joined_by<T, Conjugate>;
        Sum all = to;
        for (int64_t k = from; k < end; ++k) all = all + Sum(exact_product<Conjugate>(entry(k), x[k]));
        return T(all);
      };
      return conjugate ? one_by_one.template operator()<true>() : one_by_one.template operator()<false>();
    };
    if (Small && !unit) return add_short_row(sum, n, r, entry, x);
    if (left) sum = add(conj_left, sum, 0, r);
    sum = unit ? sum + x[r] : add(conj_diagonal, sum, r, r + 1);
    if (!right || r + 1 == n) return sum;
    constexpr bool single = std::is_same_v<T, float>;
    const bool through_double = widens<T> && conj_right && (single || !narrow),
               at_once = !left || through_double || (hermitian && single);
    return at_once ? add(conj_right, sum, r + 1, n) : sum + add(conj_right, T{}, r + 1, n);
  }

private:
  // All products first. Plain ones have a sum of their own, but for real ones that follow others formed in double.
  template<class T, class Entry>
  T add_short_row(const T& sum, int64_t n, int64_t r, const Entry& entry, const T* x) const {
    const int64_t from = left ? 0 : r, end = right ? n : r + 1;
    const auto conjugated = [&](int64_t k) { return k < r ? conj_left : k > r ? conj_right : conj_diagonal; };
    const auto product = [&](int64_t k) { return (conjugated(k) ? conj(entry(k)) : entry(k)) * x[k]; };
    const auto exact = [&](int64_t k) { return widens<T> && conjugated(k); };
    int64_t plain = 0;
    T products{};
    if (is_complex<T> || !exact(from))
      for (int64_t k = from; k < end; ++k)
        if (!exact(k)) products = plain++ == 0 ? product(k) : products + product(k);
    if (plain == end - from) {
      if (r == 2 && left && (triangular || !conj_left)) products = (product(0) + product(2)) + product(1);
      return sum + products;
    }
    if constexpr (widens<T>) {
      using Sum = in_double<T>;
      auto all = widened<Sum>(sum);
      if (plain > 0) all = all + widened<Sum>(products);
      for (int64_t k = from; k < end; ++k)
        if (exact(k)) all = all + exact_product<true>(entry(k), x[k]);
        else if (plain == 0) all = all + widened<Sum>(product(k));
      return Sum(all);
    }
    return sum;
  }
};

// y += op(block) x, where ByColumns tells whether op(block)'s columns are contiguous.
template<int Size, bool ByColumns, bool Conjugate, class T> void add_block(const T* a, int64_t n, const T* x, T* y) {
  constexpr bool small = Size == 2 || Size == 3;
  each_rows<Size, ByColumns, T>(n, [&]<int W>(int64_t r) {
    const T* const first = a + (ByColumns ? r : r * n);
    T* const to = y + r;
    if constexpr (Conjugate && widens<T>) {
      using Sum = in_double<T>;
      const auto product = [&](int q, int64_t k) {
        return exact_product<true>(first[ByColumns ? k * n + q : q * n + k], x[k]);
      };
      if constexpr (small)
        for (int q = 0; q < W; ++q) {
          auto all = widened<Sum>(to[q]);
          for (int64_t k = 0; k < n; ++k) all = all + product(q, k);
          to[q] = Sum(all);
        }
      else {
        T sums[W];
        std::copy_n(to, W, sums);
        for (int64_t k = 0; k < n; ++k)
          for (int q = 0; q < W; ++q) sums[q] = Sum(sums[q]) + Sum(product(q, k));
        std::copy_n(sums, W, to);
      }
    } else {
      constexpr block_rule rule{{}, alpha_at::row_sum, small};
      using joined = joined_rows<rule, W, ByColumns, T, Conjugate>;
      joined::store_to(to, joined::add(joined::load_from(to), first, n, x, T{}));
    }
  });
}

enum class use { none, plain, conjugated };
template<class T, class Int> struct described_blocks {
  int64_t start, end;
  const block_rows<T, Int>& a;
  const T &alpha, &beta;
  const T* x;
  T* y;

  T scaled(int64_t e) const { return is_zero(beta) ? T{} : beta * y[e]; }

  // y := beta y + alpha A x
  template<bool ByColumns> void gather(const kept_blocks& kept, const triangle_use& triangle) const {
    const auto with = [&]<bool General>(auto size) {
      constexpr block_rule rule = described_rule<T, Int>(size, ByColumns, General);
      const auto cut_row = [&](T sum, const T* block, int64_t r, const T* from) {
        return triangle.add_row<rule.apart, ByColumns>(sum, block, a.size, r, from);
      };
      block_row_product<rule, size, ByColumns, General, T, Int, decltype(cut_row)>{a, alpha, beta, x, y, kept, cut_row}
          .run(start, end);
    };
    const auto multiply = [&](auto size) {
      if (kept.left && kept.diagonal && kept.right) with.template operator()<true>(size);
      else with.template operator()<false>(size);
    };
    if constexpr (std::is_same_v<T, float>) by_size<2, 3, 4, 5, 6, 7>(a.size, multiply);
    else by_size<2, 3, 4, 5, 6>(a.size, multiply);
  }

  // y += op(A) x, where blocks meet their own rows (Own), the rows that their columns name (Other), or both.
  template<bool ByColumns, use Own, use Other> void add(const kept_blocks& kept, const triangle_use& triangle) const {
    by_size<2, 3>(a.size, [&](auto size) {
      const int64_t n = size > 0 ? int64_t(size) : a.size;
      for (int64_t i = start; i < end; ++i) {
        const T* const own_x = x + i * n;
        T* const own_y = y + i * n;
        bool met = false;
        a.each(i, [&](const T* block, int64_t column) {
          if (!kept(column, i)) return;
          if (kept.cut && column == i) {
            for (int64_t r = 0; r < n; ++r)
              own_y[r] = triangle.add_row < size != 0, ByColumns > (own_y[r], block, n, r, own_x);
            met = true;
            return;
          }
          if constexpr (Own != use::none)
            add_block<size, ByColumns, Own == use::conjugated>(block, n, x + column * n, own_y);
          add_block<size, !ByColumns, Other == use::conjugated>(block, n, own_x, y + column * n);
        });
        if (kept.unit && !met)
          for (int64_t r = 0; r < n; ++r) own_y[r] = own_y[r] + own_x[r];
      }
    });
  }
  template<bool ByColumns> void add(const mv_case& how, const kept_blocks& kept, const triangle_use& triangle) const {
    using enum use;
    if (how.how == form::scatter)
      how.conj_other ? add<ByColumns, none, conjugated>(kept, triangle) : add<ByColumns, none, plain>(kept, triangle);
    else if (how.conj_own)
      how.conj_other ? add<ByColumns, conjugated, conjugated>(kept, triangle)
                     : add<ByColumns, conjugated, plain>(kept, triangle);
    else
      how.conj_other ? add<ByColumns, plain, conjugated>(kept, triangle) : add<ByColumns, plain, plain>(kept, triangle);
  }

  void identity() const {
    for (int64_t e = start * a.size; e < end * a.size; ++e)
      y[e] = is_zero(beta) ? alpha * x[e] : beta * y[e] + alpha * x[e];
  }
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
  const bool cut = descr.type == sparse_triangular || how.how == form::mirror;
  const kept_blocks kept{how.kept != part::upper, cut || !how.unit, how.kept != part::lower, cut, how.unit};
  const triangle_use triangle(how, descr.type, sizeof(Int) == 4);
  switch (how.how) {
    case form::nothing: break;
    case form::identity: product.identity(); break;
    case form::gather:
      a.by_columns ? product.template gather<true>(kept, triangle) : product.template gather<false>(kept, triangle);
      break;
    case form::scatter:
    case form::mirror:
      a.by_columns ? product.template add<true>(how, kept, triangle) : product.template add<false>(how, kept, triangle);
      break;
    case form::diagonal:
      if (descr.type == sparse_diagonal)
        how.conj_own ? product.template diagonal<true>() : product.template diagonal<false>();
      else if (operation == sparse_plain)
        a.by_columns ? product.template diagonal_blocks<true, false>()
                     : product.template diagonal_blocks<false, false>();
      else if (operation == sparse_transposed)
        a.by_columns ? product.template diagonal_blocks<false, false>()
                     : product.template diagonal_blocks<true, false>();
      else
        a.by_columns ? product.template diagonal_blocks<false, true>() : product.template diagonal_blocks<true, true>();
  }
  return 0;
}

}  // namespace qor::sparse
