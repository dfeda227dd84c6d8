// The upper triangle of A B A' and of A A', row by row, sparse or dense. A' is given as T, its rows sorted; complex
// matrices come conjugated in it, but for the dense kernels that read A alone.
#pragma once
#include "numeric/in_double.h"
#include "row_products.h"

namespace qor::sparse {

// Where the rows of T reach the current column. Rows come in rising order: what was passed once stays behind.
template<class T, class Int> struct row_cursor {
  const stored_rows<T, Int>& rows;
  Int* passed;                                     // entries of each row of T

  // use(position) for the entries of row k from column `from` on, as long as it answers true.
  template<class Use> void each_from(int64_t k, int64_t from, const Use& use) const {
    int64_t q = rows.begin(k) + passed[k];
    const int64_t end = rows.end(k);
    for (; q < end && rows.column(q) < from; ++q) ++passed[k];
    for (; q < end; ++q)
      if (!use(q)) return;
  }
  // The same where each row visits k once for each of its entries: no column is looked at.
  template<class Use> void each_left(int64_t k, const Use& use) const {
    const int64_t begin = rows.begin(k) + passed[k]++, end = rows.end(k);
    for (int64_t q = begin; q < end; ++q) use(q);
  }
};

// Rows of A B T from the diagonal on. `between` holds a row of A B, which `first_entry` forms and `entry` reads.
template<filling What, class T, class Int, class Entry = entries<T>, class FirstEntry = Entry>
void triple_product_rows(int64_t start, int64_t end, Int* marker, Int* between_columns, T* between_values, Int* passed,
    const stored_rows<T, Int>& a, const stored_rows<T, Int>& b, const stored_rows<T, Int>& t, int64_t c_base,
    T* c_values, Int* c_columns, const Int* c_begins, int64_t entry_size = 1, Entry entry = {},
    FirstEntry first_entry = {}) {
  constexpr filling first_half = What == filling::columns ? filling::columns : filling::all;
  const row_cursor<T, Int> cursor{t, passed};
  for (int64_t r = start; r < end; ++r) {
    if (a.begins[r] >= a.ends[r]) continue;
    growing_row<first_half, FirstEntry, T, Int> between{first_entry, marker, between_columns, between_values, 0, -1};
    for (int64_t p = a.begin(r); p < a.end(r); ++p) {
      const int64_t k = a.column(p), end = b.end(k);
      const auto left = between.left(a.values, p);
      for (int64_t q = b.begin(k); q < end; ++q) between.add(b.column(q), left, b.values, q);
    }
    between.forget(-2);

    const int64_t first = c_begins[r] - c_base;
    const int64_t most = What == filling::columns ? int64_t(c_begins[r + 1]) - c_begins[r] : -1;  // else not given
    growing_row<What, Entry, T, Int> row{
        entry, marker, c_columns + first, place_in(c_values, first * entry_size), c_base, most};
    for (int64_t i = 0; i < between.size && !row.is_done(); ++i)
      cursor.each_from(between_columns[i], r, [&, left = row.left(between_values, i)](int64_t q) {
        row.add(t.column(q), left, t.values, q);
        return !row.is_done();
      });
    row.forget(-2);
    for (int64_t i = 0; i < between.size && row.strayed; ++i)
      cursor.each_from(between_columns[i], r, [&](int64_t q) {
        marker[t.column(q)] = -2;
        return true;
      });
  }
}

// Adds to counts[r+1] the entries of row r, and to products[r+1] what they cost.
template<class T, class Int>
void count_triple_product(int64_t start, int64_t end, Int* marker, Int* between, Int* passed,
    const stored_rows<T, Int>& a, const stored_rows<T, Int>& b, const stored_rows<T, Int>& t, Int* counts,
    int64_t* products) {
  const row_cursor<T, Int> cursor{t, passed};
  for (int64_t r = start; r < end; ++r) {
    if (a.begins[r] >= a.ends[r]) continue;
    int64_t size = 0, count = 0, cost = 0;
    for (int64_t p = a.begin(r); p < a.end(r); ++p) {
      const int64_t k = a.column(p);
      cost += b.size(k);
      for (int64_t q = b.begin(k); q < b.end(k); ++q) {
        Int& marked = marker[b.column(q)];
        if (marked < r) between[size++] = Int(b.column(q));
        marked = Int(r);
      }
    }
    for (int64_t i = 0; i < size; ++i) marker[between[i]] = -2;
    for (int64_t i = 0; i < size; ++i)
      cursor.each_from(between[i], r, [&](int64_t q) {
        Int& marked = marker[t.column(q)];
        count += marked < r, ++cost;
        marked = Int(r);
        return true;
      });
    counts[r + 1] += Int(count), products[r + 1] += cost;
  }
}

// Rows of A T from the diagonal on.
template<class T, class Int, class Entry = entries<T>>
void rank_k_rows(int64_t start, int64_t end, Int* marker, Int* passed, const stored_rows<T, Int>& a,
    const stored_rows<T, Int>& t, int64_t c_base, T* c_values, Int* c_columns, const Int* c_begins,
    int64_t entry_size = 1, Entry entry = {}) {
  const row_cursor<T, Int> cursor{t, passed};
  for (int64_t r = start; r < end; ++r) {
    const int64_t first = c_begins[r] - c_base;
    growing_row<filling::all, Entry, T, Int> row{
        entry, marker, c_columns + first, place_in(c_values, first * entry_size), c_base, -1};
    for (int64_t p = a.begin(r); p < a.end(r); ++p)
      cursor.each_left(
          a.column(p), [&, left = row.left(a.values, p)](int64_t q) { row.add(t.column(q), left, t.values, q); });
    row.forget(-2);
  }
}

template<class T, class Int>
void count_rank_k(int64_t start, int64_t end, Int* marker, Int* passed, const stored_rows<T, Int>& a,
    const stored_rows<T, Int>& t, Int* counts, int64_t* products) {
  const row_cursor<T, Int> cursor{t, passed};
  for (int64_t r = start; r < end; ++r)
    for (int64_t p = a.begin(r); p < a.end(r); ++p)
      cursor.each_left(a.column(p), [&](int64_t q) {
        Int& marked = marker[t.column(q)];
        counts[r + 1] += marked < r, ++products[r + 1];
        marked = Int(r);
      });
}

// Dense matrices, of which the upper triangle counts.
template<class T, bool ByRows> struct dense_matrix {
  T* at;
  int64_t ld;
  T& operator()(int64_t i, int64_t j) const { return at[ByRows ? i * ld + j : i + j * ld]; }
};

// Sums that single precision forms in double and rounds once.
template<class T> constexpr T sum_in_double(T sum, wide<T> term) {
  if constexpr (std::is_same_v<T, wide<T>>) return sum + term;
  else return in_double<T>(to_double(sum)) + in_double<T>(term);
}

// C := beta C + alpha A B A' (A' conjugated), with B symmetric (Hermitian); `work` holds a row of alpha A B.
template<bool ByRows, class T, class Int>
void dense_triple_product(int64_t start, int64_t end, int64_t n, int64_t m, const stored_rows<T, Int>& a,
    const dense_matrix<const T, ByRows>& b, T alpha, T beta, const dense_matrix<T, ByRows>& c, T* work) {
  for (int64_t r = start; r < end; ++r) {
    std::fill_n(work, std::max<int64_t>(m, 0), T{});
    for (int64_t p = a.begin(r); p < a.end(r); ++p) {
      const int64_t k = a.column(p);
      const T v = a.values[p] * alpha;
      const auto mirrored = to_double(v);
      for (int64_t l = 0; l < k; ++l) work[l] = sum_in_double(work[l], to_double(conj(b(l, k))) * mirrored);
      for (int64_t l = k; l < m; ++l) work[l] = work[l] + b(k, l) * v;
    }
    for (int64_t j = r; j < n; ++j) {
      T sum = is_zero(beta) ? T{} : beta * c(r, j);
      for (int64_t p = a.begin(j); p < a.end(j); ++p) sum = sum + conj(a.values[p]) * work[a.column(p)];
      c(r, j) = sum;
    }
  }
}

// C := beta C + alpha A T, row by row: beta always multiplies.
template<bool Scaled, bool ByRows, class T, class Int>
void dense_rank_k(int64_t start, int64_t end, int64_t n, const stored_rows<T, Int>& a, const stored_rows<T, Int>& t,
    Int* passed, T alpha, T beta, const dense_matrix<T, ByRows>& c) {
  const row_cursor<T, Int> cursor{t, passed};
  for (int64_t r = start; r < end; ++r) {
    for (int64_t j = r; j < n; ++j) c(r, j) = beta * c(r, j);
    for (int64_t p = a.begin(r); p < a.end(r); ++p) {
      const T v = Scaled ? alpha * a.values[p] : a.values[p];
      cursor.each_left(a.column(p), [&](int64_t q) {
        T& sum = c(r, t.column(q));
        sum = sum + t.values[q] * v;
      });
    }
  }
}

// C := beta C + alpha A' A (A' conjugated). Each call scales the whole triangle; the other one takes the mirrored sums.
template<bool Scaled, bool ByRows, class T, class Int>
void dense_rank_k_transposed(int64_t start, int64_t end, int64_t n, const stored_rows<T, Int>& a, T alpha, T beta,
    const dense_matrix<T, ByRows>& c) {
  for (int64_t i = 0; i < n; ++i)  // rows from their diagonal, columns up to theirs
    for (int64_t j = ByRows ? i : 0; j < (ByRows ? n : i + 1); ++j) {
      T& x = ByRows ? c(i, j) : c(j, i);
      x = is_zero(beta) ? T{} : beta * x;
    }
  for (int64_t r = start; r < end; ++r)
    for (int64_t p = a.begin(r); p < a.end(r); ++p) {
      const int64_t i = a.column(p);
      const auto own = to_double(conj(a.values[p])), v = Scaled ? to_double(alpha) * own : own;
      for (int64_t q = a.begin(r); q < a.end(r); ++q) {
        T& sum = c(i, a.column(q));
        sum = sum_in_double(sum, to_double(a.values[q]) * v);
      }
    }
}

}  // namespace qor::sparse
