// Rows of a CSR matrix of which a triangle counts, where they meet dense columns: whole rows are added first, with
// alpha in each entry, and what lies outside is taken back.
#pragma once
#include "csr_triangles.h"

namespace qor::spblas {

template<kernel K, class Int, class X, class Y> struct csr_dense_triangles : csr_triangles<K, Int, X, Y> {
  using triangles = csr_triangles<K, Int, X, Y>;
  using typename triangles::T, typename triangles::E, typename triangles::row, typename triangles::column_range;
  using triangles::one_column, triangles::own, triangles::counted_triangle, triangles::strict_triangle;
  using triangles::a, triangles::x, triangles::y, triangles::alpha, triangles::beta, triangles::lower;

  struct scaled_entries {
    const csr_dense_triangles& p;
    const row& entries;
    E operator()(int64_t k) const {
      const T* const value = entries.values + k;
      if constexpr (K.type != 'z' || one_column) return (p.alpha * own(*value)) * p.x(entries.columns[k]);
      else {  // loads spread the row's parts for nothing
        const auto v = factor<T>(p.alpha) * conj_register<T, K.conjugated>(load_one(value)), other = swapped_copy(v);
        return E::each([&](int i) {
          const T* const x = p.x.place(entries.columns[k], i);
          return subtract_add(v * broadcast(x->re), other * broadcast(x->im));
        });
      }
    }
  };
  void add_whole_row(int64_t r) const {
    const row entries = a[r];
    const int64_t at = r + K.base;
    if (entries.size > 0)
      y.put(
          at, ordered_sum<order_of(K, step::dense_whole_row), E>(entries.size, scaled_entries{*this, entries}, y(at)));
  }
  template<sum_order Whole> QOR_INLINE void add_triangle_row(const row& entries, int64_t at) const {
    constexpr sum_order O = order_of(K, step::dense_taken_back);
    const column_range inside = counted_triangle(at);
    const scaled_entries term{*this, entries};
    E back{};
    const auto either = [&](int64_t k) {  // what is taken back one by one is formed only once
      const E v = term(k);
      if (O.lanes == 1 && !inside.holds(entries.columns[k])) back = back + v;
      return v;
    };
    const E whole = ordered_sum<Whole, E>(entries.size, either, scaled(y, at, beta));
    if constexpr (O.lanes > 1)
      back =
          ordered_sum<O, E>(entries.size, [&](int64_t k) { return inside.holds(entries.columns[k]) ? E{} : term(k); });
    y.put(at, (K.unit ? whole + alpha * x(at) : whole) - back);
  }
  // For double complex columns, which would lack registers if this were inlined before all else.
  template<sum_order Whole> void add_row_of_large(const row& entries, int64_t at) const {
    add_triangle_row<Whole>(entries, at);
  }
  QOR_INLINE void dense_triangle(int64_t m) const {
    constexpr sum_order O = order_of(K, step::dense_whole_row);
    constexpr int at_once = column_registers(O) * lanes_per_register<T>;
    for (int64_t r = 0; r < m; ++r) {
      const row entries = a[r];
      // Rows too short for partial sums take all columns at once, others as many as leave room for the sums.
      if constexpr (sizeof(E) / sizeof(T) > at_once) {
        if (entries.size < O.block) add_triangle_row<sum_order{}>(entries, r + K.base);
        else
          for (int j = 0; j < int(sizeof(E) / sizeof(T)); j += at_once) {
            using strip = csr_dense_triangles<K, Int, decltype(x.template strip<at_once>(j)),
                decltype(y.template strip<at_once>(j))>;
            strip{a, x.template strip<at_once>(j), y.template strip<at_once>(j), alpha, beta, lower}
                .template add_triangle_row<O>(entries, r + K.base);
          }
      } else if constexpr (K.type == 'z') add_row_of_large<O>(entries, r + K.base);
      else add_triangle_row<O>(entries, r + K.base);
    }
  }
  // Inline: otherwise the addresses in x and y would be loaded again after each store.
  QOR_INLINE void dense_skew(int64_t m) const {
    for (int64_t r = 0; r < m; ++r) add_whole_row(r);
    for (int64_t r = 0; r < m; ++r) {
      const row entries = a[r];
      const int64_t at = r + K.base;
      const column_range inside = strict_triangle(at);
      const scaled_entries term{*this, entries};
      const E value = x(at);
      E back{};
      each_entry<E>(entries.size, [&](int64_t k) {
        const int64_t column = entries.columns[k];
        if (inside.holds(column)) y.put(column, y(column) - (alpha * own(entries.values[k])) * value);
        else back = back + term(k);
      });
      y.put(at, y(at) - back);
    }
  }
  QOR_INLINE void dense_triangle_transposed(int64_t m) const {
    for (int64_t r = 0; r < m; ++r) {
      const row entries = a[r];
      const int64_t at = r + K.base;
      const column_range inside = counted_triangle(at);
      const E value = x(at), t = alpha * value;
      each_entry<E>(entries.size,
          [&](int64_t k) { y.put(entries.columns[k], y(entries.columns[k]) + own(entries.values[k]) * t); });
      each_entry<E>(entries.size, [&](int64_t k) {
        if (inside.holds(entries.columns[k])) return;
        const T v = own(entries.values[k]);
        y.put(entries.columns[k], y(entries.columns[k]) - (K.wide ? v * t : (alpha * v) * value));
      });
      if (K.unit) y.put(at, y(at) + t);
    }
  }
};

}  // namespace qor::spblas
