// Products of a matrix in coordinates with a vector or with dense columns: every entry adds to the row that it names,
// in storage order, and where one triangle stands for both, to the row that its column names.
#pragma once
#include "copied_columns.h"
#include "kernel_name.h"

namespace qor::spblas {

template<class T, class Int> struct coo_matrix {
  const T* values;
  const Int *rows, *columns;
  int64_t size = 0;
};

template<kernel K, bool Dense, class Int, class X, class Y> struct coo_product {
  using T = value_of<K>;
  using E = typename Y::value;
  // Where alpha meets the operand first, and not the entry.
  static constexpr bool scales_operand = (K.wide && K.mirrors() && !(Dense && K.kind == kind::skew)) ||
                                         (K.kind == kind::triangular && K.unit && (K.wide || Dense));

  coo_matrix<T, Int> a;
  X x;                                        // both count rows from the index base
  Y y;
  T alpha;
  bool lower;

  T value(int64_t p) const { return conj_if<K.conjugated>(a.values[p]); }
  E scaled(const T& v, int64_t row) const { return (alpha * v) * x(row); }
  E off_diagonal(const T& v, int64_t row) const {
    if constexpr (scales_operand) return v * (alpha * x(row));
    else return scaled(v, row);
  }
  void add(int64_t row, const E& term) const { y.put(row, y(row) + term); }

  void add_entry(int64_t p) const {
    const int64_t r = a.rows[p], c = a.columns[p], side = lower ? r - c : c - r;
    const T v = value(p);
    if constexpr (K.kind == kind::general) add(r, scaled(v, c));
    else if constexpr (K.kind == kind::diagonal) {
      if (side == 0) add(r, scaled(v, r));
    } else if (side > 0) {
      add(r, off_diagonal(v, c));
      if constexpr (K.kind == kind::skew) y.put(c, y(c) - off_diagonal(v, r));
      else if constexpr (K.mirrors()) add(c, off_diagonal(conj_if<K.conjugates_mirrored()>(a.values[p]), r));
    } else if (side == 0 && K.counts_diagonal()) add(r, scaled(v, r));
  }
  // Neighbouring entries mostly share a row, which then stays in registers.
  void add_entries(int64_t first, int64_t last) const {
    if constexpr (K.mirrors() || K.kind == kind::diagonal)
      each_entry<E>(last - first, [&](int64_t k) { add_entry(first + k); });
    else {
      const auto counts = [&](int64_t r, int64_t c) {
        return K.kind != kind::triangular || (lower ? r - c : c - r) >= K.unit;
      };
      while (first < last && !counts(a.rows[first], a.columns[first])) ++first;  // others may name any row
      if (first >= last) return;
      int64_t at = a.rows[first];
      E sum = y(at);
      const auto join = [&](int64_t p) QOR_INLINE {
        const int64_t r = a.rows[p], c = a.columns[p];
        if (!counts(r, c)) return;
        if (r != at) y.put(at, sum), at = r, sum = y(r);
        sum = sum + off_diagonal(value(p), c);
      };
      for (; first + 2 <= last; first += 2) join(first), join(first + 1);  // each_entry would not be unrolled
      if (first < last) join(first);
      y.put(at, sum);
    }
  }

  // How two neighbouring entries of one row join it.
  enum class merge { second_first, together, scaled_together };
  template<merge How> void add_pairs() const {
    int64_t p = 0;
    for (; p + 2 <= a.size; p += 2) {
      const int64_t r = a.rows[p];
      if (r != a.rows[p + 1]) {
        add_entry(p), add_entry(p + 1);
        continue;
      }
      const T v1 = value(p), v2 = value(p + 1);
      const int64_t c1 = a.columns[p], c2 = a.columns[p + 1];
      if constexpr (How == merge::second_first) y.put(r, (y(r) + scaled(v2, c2)) + scaled(v1, c1));
      else if constexpr (How == merge::together) add(r, scaled(v1, c1) + scaled(v2, c2));
      else add(r, alpha * (v1 * x(c1) + v2 * x(c2)));
    }
    if (p < a.size) add_entry(p);
  }
};

// Products with a vector take a piece of the entries where a kind mirrors, and where a general matrix counts from 1;
// otherwise they take all. A diagonal of ones has none.
constexpr bool takes_pieces(const kernel& k) { return k.mirrors() || (k.kind == kind::general && k.base == 1); }
constexpr bool has_entries(const kernel& k) { return k.kind != kind::diagonal || !k.unit; }

// Adds the entries first .. last-1 to y, and m ones on the diagonal.
template<kernel K, class Int>
void coo_vector(int64_t first, int64_t last, int64_t m, value_of<K> alpha, const coo_matrix<value_of<K>, Int>& a,
    const value_of<K>* x, value_of<K>* y, bool lower) {
  using T = value_of<K>;
  using X = dense_view<const T, 1, false>;
  using Y = dense_view<T, 1, false>;
  const coo_product<K, false, Int, X, Y> product{a, X{x, 1}.shifted(K.base), Y{y, 1}.shifted(K.base), alpha, lower};
  if constexpr (has_entries(K)) product.add_entries(first, last);
  if constexpr (K.unit) add_rows(product.y, product.x, K.base, m, alpha);
}

// How many entries stand more than `distance` rows from the diagonal.
template<class T, class Int>
__attribute__((noinline)) int64_t entries_beyond(int64_t distance, const coo_matrix<T, Int>& a) {
  int64_t count = 0;
  for (int64_t p = 0; p < a.size; ++p) count += std::abs(int64_t(a.rows[p]) - a.columns[p]) > distance;
  return count;
}

// C := beta C + alpha op(A) B for row-major operands; `scaled` rows of C meet beta. Copies of its own, which no store
// can alter, stay in registers.
template<kernel K, class T, class Int>
__attribute__((noinline)) void coo_dense_rows(int64_t m, int64_t scaled, const T alpha, const coo_matrix<T, Int> a,
    const dense_operands<T> d, const T beta, bool lower) {
  // Flat: otherwise the addresses in x and y would be loaded again after each store.
  const auto add = [&](auto width, int64_t j, int64_t missing, int64_t from, int64_t to) __attribute__((flatten)) {
    using X = strip_view<const T, width, true>;
    using Y = strip_view<T, width, true>;
    coo_product<K, true, Int, X, Y>{a, {d.b + j, d.ldb, missing}, {d.c + j, d.ldc, missing}, alpha, lower}.add_entries(
        from, to);
  };
  scale_rows(d, scaled, beta);
  // A mirrored entry reads rows just written, and waits where halves of a strip overlap.
  if constexpr (has_entries(K)) over_strips<K.mirrors() ? 1 : 4>(d, scaled, a.size, add);
  if constexpr (K.unit) add_rows(d, m, alpha);
}

// C := beta C + alpha op(A) B for the dense columns first .. last.
template<kernel K, class Int>
void coo_dense(int64_t first, int64_t last, int64_t m, int64_t k, value_of<K> alpha,
    const coo_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc,
    value_of<K> beta, bool lower) {
  using T = value_of<K>;
  constexpr bool pairs_up = K.kind == kind::general && K.base == 1,
                 narrow_real = pairs_up && !K.wide && !K.is_complex();
  int64_t singles = 0;
  const int64_t scaled = K.kind == kind::triangular ? k : m;  // a triangle without ones on its diagonal gets no m
  const auto add = [&]<class X, class Y>(const X& x, const Y& y, bool beside_strips = false) {
    const coo_product<K, true, Int, X, Y> product{a, x.shifted(K.base), y.shifted(K.base), alpha, lower};
    using merge = typename decltype(product)::merge;
    scale_rows(y, 0, scaled, beta);
    if constexpr (pairs_up)
      if (a.size > 2 * m) {
        if constexpr (K.wide) return product.template add_pairs<merge::second_first>();
        // Columns beside the strips go in twos, of which the second one scales late.
        else if constexpr (narrow_real && std::is_same_v<typename Y::value, T>)
          if (beside_strips && singles++ % 2 == 1) return product.template add_pairs<merge::scaled_together>();
        return product.template add_pairs<merge::together>();
      }
    // Inline: otherwise the addresses in x and y would be loaded again after each store.
    const auto add_entries = [&]() __attribute__((flatten)) { product.add_entries(0, a.size); };
    if constexpr (has_entries(K)) add_entries();
    if constexpr (K.unit) add_rows(product.y, product.x, K.base, m, alpha);
  };
  if constexpr (K.row_major) {
    const dense_operands<T> d{last - first + 1, b + first - 1, ldb, c + first - 1, ldc};
    const auto many_beyond = [&](int64_t distance) {  // z: strips of two cache lines pay from one such entry a row on
      return entries_beyond(distance, a) > scaled * (K.type == 'z' ? 1 : 4);
    };
    const bool alone =
        K.kind != kind::diagonal && strips_take_turns(d, scaled) && strips_go_alone(d, scaled, many_beyond);
    const int64_t some = alone ? widest_strip<T> : d.columns;
    for (int64_t j = 0; j < d.columns; j += some)
      coo_dense_rows<K>(m, scaled, alpha, a,
          dense_operands<T>{std::min(some, d.columns - j), d.b + j, d.ldb, d.c + j, d.ldc}, beta, lower);
  } else {
    const auto rows = [&] {
      const int64_t order = std::max(m, scaled);
      operand_rows rows{order, order, a.size};
      if constexpr (K.kind == kind::general) {
        span_of<Int> columns;
        columns.add(a.columns, a.size);
        rows.b = columns.counted_from(K.base).end;
      } else if constexpr (K.kind == kind::triangular && !K.unit) {  // k may be less than what entries name
        const Int* const far = lower ? a.rows : a.columns;
        Int room = 0;  // negative if one lies beyond: a look at each that counts takes longer
        for (int64_t p = 0; p < a.size; ++p) room |= Int(k - far[p]);
        for (int64_t p = 0; p < a.size && room < 0; ++p) {
          const int64_t r = a.rows[p], c = a.columns[p];
          if (lower ? r >= c : r <= c) rows.b = std::max(rows.b, c), rows.c = std::max(rows.c, r);
        }
      }
      return rows;
    };
    constexpr int registers = K.kind == kind::diagonal ? 0 : K.type == 'z' ? 8 : narrow_real ? 2 : 4;
    by_copied_strips<registers, !narrow_real>(first, last, b, ldb, c, ldc, rows, add);
  }
}

// sum := sum + alpha A B for the columns first .. last, by way of row-major areas with `last` columns and as many rows
// as the larger side of A. The result comes back in `work`, column by column.
template<kernel K, class Int>
void coo_packed(int64_t first, int64_t last, int64_t m, int64_t k, value_of<K> alpha,
    const coo_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* work, value_of<K>* sum) {
  using T = value_of<K>;
  const int64_t rows = std::max(m, k), columns = last - first + 1;
  const auto transpose = [](int64_t rows, int64_t columns, const T* from, int64_t row, int64_t column, T* to,
                             int64_t to_row, int64_t to_column) {
    for (int64_t i = 0; i < rows; ++i)
      for (int64_t j = 0; j < columns; ++j) to[i * to_row + j * to_column] = from[i * row + j * column];
  };
  transpose(rows, last, b, 1, ldb, work, last, 1);
  // Neighbours in a row join it in turn, except in pieces of some widths, or only in the last of nine columns.
  const bool written_out = columns == 9 || (columns % 2 == 0 && columns <= 10);
  by_strips<T, 4>(
      last,
      [&](auto width, int64_t j) {
        using X = dense_view<const T, width, true>;
        using Y = dense_view<T, width, true>;
        const coo_product<K, true, Int, X, Y> product{
            a, X{work + j, last}.shifted(K.base), Y{sum + j, last}.shifted(K.base), alpha, true};
        const bool ninth = columns == 9 && j == last - 1;
        if (K.wide && (K.type == 'z' ? written_out : ninth))
          product.template add_pairs<decltype(product)::merge::second_first>();
        else product.add_entries(0, a.size);
      },
      first - 1);
  transpose(rows, last, sum, last, 1, work, 1, rows);
}

}  // namespace qor::spblas
