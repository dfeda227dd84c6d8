// Sums and products of two sparse matrices in compressed rows. Positions and columns count from 1.
//
// A sparse result is formed by request: 0 in one pass, within a capacity; or 1, which leaves the size of row r
// in ic[r], and then, once positions are made of the sizes, 2, which fills the rows.
#pragma once
#include <bit>
#include <limits>
#include <numeric>
#include <utility>

#include "numeric/complex.h"
#include "numeric/partition_sort.h"
#include "numeric/work_array.h"

namespace qor::sparse {

constexpr int one_pass = 0, count_only = 1, fill = 2;
constexpr int64_t no_limit = std::numeric_limits<int64_t>::max();

template<class T, class Int> struct one_based_rows {
  struct row {
    const T* values;
    const Int* columns;
    int64_t from, size;
    bool conjugated;
    Int column(int64_t k) const { return columns[from + k]; }
    T value(int64_t k) const { return conjugated ? conj(values[from + k]) : values[from + k]; }
  };
  const T* values;                            // counting reads none
  const Int *columns, *positions;
  bool conjugated = false;

  row operator[](int64_t r) const {           // r from 1
    return {values, columns, int64_t(positions[r - 1]) - 1, int64_t(positions[r]) - positions[r - 1], conjugated};
  }
};

// Sorts entries lo to hi by column.
template<class T, class Int> void sort_entries(Int* columns, T* values, int64_t lo, int64_t hi) {
  partition_sort<partition_rule>(hi - lo + 1, columns + lo, values + lo);
}

// Rows first to last. Positions count from 0 if those of row 1 are seen to.
template<class T, class Int> void sortrow(int64_t first, int64_t last, const Int* ia, Int* ja, T* val) {
  if (last < first) return;
  const int64_t base = first == 1 && ia[0] == 0 ? 0 : 1;
  for (int64_t r = first; r <= last; ++r) sort_entries(ja, val, ia[r - 1] - base, ia[r] - base - 1);
}

// Where the entries of a result go: into a count, or into storage. Values are computed only to be stored.
struct entry_count {
  int64_t next = 0;
  bool has_room(int64_t) const { return true; }
  template<class Int, class Value> void put(Int, const Value&) { ++next; }
};
template<class T, class Int> struct entry_store {
  T* values;
  Int* columns;
  int64_t next, capacity;
  bool has_room(int64_t entries) const { return next + entries <= capacity; }
  template<class Value> void put(Int column, const Value& value) { columns[next] = column, values[next++] = value(); }
};

// a + beta b, each in the order in which it is stored. What one row has left over is stored as a whole or not at all.
template<class Row, class T, class Entries> bool merge_rows(const Row& a, const Row& b, T beta, Entries& out) {
  int64_t p = 0, q = 0;
  const auto from_a = [&] { return a.value(p); };
  const auto from_b = [&] { return b.value(q) * beta; };
  while (p < a.size && q < b.size) {
    if (!out.has_room(1)) return false;
    const auto column_a = a.column(p), column_b = b.column(q);
    if (column_a < column_b) out.put(column_a, from_a), ++p;
    else if (column_b < column_a) out.put(column_b, from_b), ++q;
    else out.put(column_b, [&] { return from_b() + from_a(); }), ++p, ++q;
  }
  if (!out.has_room(std::max<int64_t>(a.size - p, 0) + std::max<int64_t>(b.size - q, 0))) return false;
  for (; p < a.size; ++p) out.put(a.column(p), from_a);
  for (; q < b.size; ++q) out.put(b.column(q), from_b);
  return true;
}

// C := A + beta B. All positions begin with the first row of the call. `sort`: 1 sorts the rows of A, 2 those of B, 3
// both, before they are counted or, in one pass, added.
template<class T, class Int>
void mcsradd_notr(int64_t first, int64_t last, int64_t request, int64_t sort, T* a, Int* ja, const Int* ia,
    const T* beta, T* b, Int* jb, const Int* ib, T* c, Int* jc, Int* ic, const Int* nzmax, Int& info) {
  const one_based_rows<T, Int> rows_a{a, ja, ia}, rows_b{b, jb, ib};
  info = 0;
  if (request != one_pass && request != count_only && request != fill) return;
  if (request == one_pass) ic[0] = 1;
  for (int64_t r = 1; r <= last - first + 1; ++r) {
    if (request != fill && (sort == 1 || sort == 3)) sort_entries(ja, a, ia[r - 1] - 1, ia[r] - 2);
    if (request != fill && (sort == 2 || sort == 3)) sort_entries(jb, b, ib[r - 1] - 1, ib[r] - 2);
    if (request == count_only) {
      entry_count size;
      merge_rows(rows_a[r], rows_b[r], T{}, size);
      ic[r] = size.next;
      continue;
    }
    entry_store<T, Int> out{c, jc, ic[r - 1] - 1, request == fill ? no_limit : *nzmax};
    if (!merge_rows(rows_a[r], rows_b[r], *beta, out)) {
      info = r;
      return;
    }
    if (request == one_pass) ic[r] = out.next + 1;
  }
}

// The transpose of `row_count` rows: `column_count` rows, whose entries come in the order of the rows before. Entries
// in further columns stay out. The rows need no order.
template<class T, class Int> struct transposed_rows {
  work_array<Int> positions, columns;
  work_array<T> values;

  transposed_rows(int64_t row_count, int64_t column_count, const one_based_rows<T, Int>& rows, bool with_values)
      : positions(take_cleared_work<Int>(column_count + 2)) {
    if (!positions) return;
    const auto each = [&](const auto& visit) {
      for (int64_t r = 1; r <= row_count; ++r) {
        const auto row = rows[r];
        for (int64_t k = 0; k < row.size; ++k)
          if (const int64_t q = row.column(k); q >= 1 && q <= column_count) visit(q, r, row, k);
      }
    };
    // positions[q] is where row q begins, until its entries have moved it to where row q + 1 does.
    each([&](int64_t q, auto&&...) { ++positions[q + 1]; });
    positions[0] = positions[1] = 1;
    for (int64_t q = 1; q <= column_count; ++q) positions[q + 1] += positions[q];
    const int64_t entries = column_count > 0 ? positions[column_count + 1] - 1 : 0;
    columns = take_work<Int>(entries);
    if (with_values) values = take_work<T>(entries);
    if (!columns || (with_values && !values)) return;
    each([&](int64_t q, int64_t r, const auto& row, int64_t k) {
      const int64_t at = positions[q]++ - 1;
      columns[at] = r;
      if (with_values) values[at] = row.value(k);
    });
  }
  bool complete(bool with_values) const { return positions && columns && (values || !with_values); }
  one_based_rows<T, Int> rows() const { return {values.get(), columns.get(), positions.get()}; }
};

// The flag of complex kernels; real ones do not read it.
template<class T, class Int> bool conjugates(const Int* flag) { return is_complex<T> && *flag != 0; }

// C := A + beta op(B)', where A has m rows and B has n. To callers this goes by blocks of rows, each sorted before it
// is added: where room runs out, the rest of the block is still to be sorted.
template<class T, class Int>
void mcsradd_tr(const Int* conjugate, int64_t m, int64_t n, int64_t request, int64_t sort, T* a, Int* ja, const Int* ia,
    const T* beta, T* b, Int* jb, const Int* ib, T* c, Int* jc, Int* ic, const Int* nzmax, const Int* block,
    Int& info) {
  const bool sorts_a = sort == 1 || sort == 3;
  if ((request == one_pass || request == count_only) && (sort == 2 || sort == 3)) sortrow(1, n, ib, jb, b);
  const bool with_values = request != count_only;
  const transposed_rows<T, Int> t(
      n, std::max<int64_t>(m, 0), {b, jb, ib, with_values && conjugates<T>(conjugate)}, with_values);
  if (t.complete(with_values))
    mcsradd_notr(1, m, request, sorts_a, a, ja, ia, beta, t.values.get(), t.columns.get(), t.positions.get(), c, jc, ic,
        nzmax, info);
  else info = -1;
  if (sorts_a && info > 0) {
    const int64_t size = std::clamp<int64_t>(*block, 1, m);
    sortrow(info + 1, std::min((info + size - 1) / size * size, m), ia, ja, a);
  }
}

// Rows first to last of A B, which has n columns. The entries of a row come in the order in which its columns
// are first met; `before` of them stand before the first row, when all is done in one pass.
template<class T, class Int>
void multiply_rows(int64_t first, int64_t last, int64_t n, int64_t request, const one_based_rows<T, Int>& a,
    const one_based_rows<T, Int>& b, T* c, Int* jc, Int* ic, int64_t capacity, int64_t before, Int& info) {
  const auto met = take_cleared_work<Int>(n);  // by column: the row that counted it last, or its last position
  info = met ? 0 : -1;
  if (!met) return;
  if (request == one_pass) ic[0] = before + 1;
  int64_t next = before;
  for (int64_t r = first; r <= last; ++r) {
    const auto row = a[r];
    if (request == count_only) {
      Int size = 0;
      for (int64_t k = 0; k < row.size; ++k) {
        const auto other = b[row.column(k)];
        for (int64_t l = 0; l < other.size; ++l)
          if (Int& at = met[other.column(l) - 1]; at != r) at = r, ++size;
      }
      ic[r] = size;
      continue;
    }
    if (request != one_pass) next = ic[r - 1] - 1;
    const int64_t begin = next;
    for (int64_t k = 0; k < row.size; ++k) {
      const auto other = b[row.column(k)];
      const T alpha = row.value(k);
      for (int64_t l = 0; l < other.size; ++l) {
        const Int column = other.column(l);
        const T product = alpha * other.value(l);
        if (Int& at = met[column - 1]; at > begin) c[at - 1] = c[at - 1] + product;
        else if (next >= capacity) {
          info = r;
          return;
        } else c[next] = product, jc[next] = column, at = ++next;
      }
    }
    if (request == one_pass) ic[r] = next + 1;
  }
}

// C := A B. A missing nzmax leaves no room.
template<class T, class Int>
void mcsr_notr(int64_t first, int64_t last, int64_t n, int64_t request, const T* a, const Int* ja, const Int* ia,
    const T* b, const Int* jb, const Int* ib, T* c, Int* jc, Int* ic, const Int* nzmax, const Int* base, Int& info) {
  const bool limited = request == one_pass;
  multiply_rows<T, Int>(first, last, n, request, {a, ja, ia}, {b, jb, ib}, c, jc, ic,
      !limited ? no_limit
      : nzmax  ? *nzmax
               : 0,
      limited ? *base : 0, info);
}

template<class Int> void sizes_to_positions(int64_t rows, Int* ic) {
  ic[0] = 1;
  for (int64_t r = 1; r <= rows; ++r) ic[r] += ic[r - 1];
}

// C := op(A)' B without its zeros, by ascending columns; n rows of k columns. Counting counts the zeros too.
template<class T, class Int>
void multcsr_tr(const Int* conjugate, int64_t m, int64_t n, int64_t k, int64_t request, const T* a, const Int* ja,
    const Int* ia, const T* b, const Int* jb, const Int* ib, T* c, Int* jc, Int* ic, const Int* nzmax, Int& info) {
  const bool with_values = request == one_pass || request == fill;
  const one_based_rows<T, Int> rows_b{b, jb, ib};
  const transposed_rows<T, Int> t(m, n, {a, ja, ia, with_values && conjugates<T>(conjugate)}, with_values);
  info = -1;
  if (!t.complete(with_values)) return;
  if (!with_values) {
    multiply_rows<T, Int>(1, n, k, count_only, t.rows(), rows_b, c, jc, ic, 0, 0, info);
    if (info == 0) sizes_to_positions(n, ic);
    return;
  }
  const int64_t capacity = request == fill ? no_limit : nzmax ? *nzmax : 0, words = (k + 63) / 64;
  const auto sums = take_cleared_work<T>(k);
  const auto reached = take_cleared_work<uint64_t>(words);  // a bit a column
  const auto met = take_work<Int>(words + 1);  // the words that have any, and one place more
  if (!sums || !reached || !met) return;
  info = 0;
  ic[0] = 1;
  int64_t next = 0;
  for (int64_t r = 1; r <= n; ++r) {
    const auto row = t.rows()[r];
    Int* met_end = met.get();
    for (int64_t p = 0; p < row.size; ++p) {
      const auto other = rows_b[row.column(p)];
      const T alpha = row.value(p);
      for (int64_t q = 0; q < other.size; ++q) {
        const int64_t j = other.column(q) - 1;
        sums[j] = sums[j] + alpha * other.value(q);
        uint64_t& word = reached[j / 64];
        *met_end = j / 64, met_end += word == 0;  // no branch: none could be predicted
        word |= uint64_t(1) << j % 64;
      }
    }
    if (met_end - met.get() > words / 8) met_end = met.get() + words, std::iota(met.get(), met_end, 0);
    else std::sort(met.get(), met_end);
    for (const Int* word = met.get(); word < met_end; ++word)
      for (uint64_t bits = std::exchange(reached[*word], 0); bits; bits &= bits - 1) {
        const int64_t j = int64_t(*word) * 64 + std::countr_zero(bits);
        const T sum = std::exchange(sums[j], T{});
        if (is_zero(sum)) continue;
        if (next >= capacity) {
          info = r + (sizeof(Int) == 4);  // callers with 32-bit integers expect the row after
          return;
        }
        c[next] = sum, jc[next++] = j + 1;
      }
    ic[r] = next + 1;
  }
}

// C := op(A)' B; n rows of k columns, sorted if `sort` is 0 to 3. To callers C is formed in blocks of rows, the last
// of which takes the remainder: `hint` comes back as their number if it is more.
template<class T, class Int>
void multcsr_trom(const Int* conjugate, int64_t m, int64_t n, int64_t k, int64_t request, int64_t sort, int64_t block,
    const T* a, const Int* ja, const Int* ia, const T* b, const Int* jb, const Int* ib, T* c, Int* jc, Int* ic,
    const Int* nzmax, Int& hint, Int& info) {
  const bool with_values = request != count_only;
  const transposed_rows<T, Int> t(
      m, n, {a, ja, ia, with_values && conjugates<T>(conjugate) && *conjugate == 1}, with_values);
  info = t.complete(with_values) ? 0 : t.complete(false) ? -3 : -1;
  if (info) return;
  block = std::max<int64_t>(block, 1);
  const int64_t blocks = std::max<int64_t>(n / block, 1);
  hint = std::min<int64_t>(hint, blocks);
  ic[0] = 1;
  if (request != one_pass && request != count_only && request != fill) return;
  const bool many_blocks = hint >= 4 && m > 8000;  // for these a missing nzmax is no limit
  const int64_t capacity = request != one_pass ? no_limit : nzmax ? *nzmax : many_blocks ? no_limit : 0;
  multiply_rows<T, Int>(1, n, k, request, t.rows(), {b, jb, ib}, c, jc, ic, capacity, 0, info);
  if (info < 0) return;
  if (request == count_only) return sizes_to_positions(n, ic);
  int64_t finished = n;  // rows of whole blocks
  if (info > 0) {
    finished = std::min((info - 1) / block, blocks - 1) * block;
    if (sizeof(Int) == 4) info -= finished;  // callers with 32-bit integers expect the row within its block
  }
  if (sort >= 0 && sort <= 3) sortrow(1, finished, ic, jc, c);
}

template<class T> void clear_rows(int64_t first, int64_t last, int64_t columns, T* c, int64_t ldc) {
  for (int64_t j = 0; j < columns && first <= last; ++j) std::fill(c + j * ldc + first - 1, c + j * ldc + last, T{});
}
// Row r of C += alpha times a sparse row.
template<class Row, class T> void add_scaled_row(const Row& row, T alpha, int64_t r, T* c, int64_t ldc) {
  for (int64_t k = 0; k < row.size; ++k) {
    T& sum = c[(row.column(k) - 1) * ldc + r - 1];
    sum = sum + alpha * row.value(k);
  }
}

// Rows first to last of a dense C := op(A) B, by columns.
template<class T, class Int>
void csrmultd_ker(const Int* conjugate, int64_t first, int64_t last, int64_t k, const T* a, const Int* ja,
    const Int* ia, const T* b, const Int* jb, const Int* ib, T* c, int64_t ldc) {
  const one_based_rows<T, Int> rows_a{a, ja, ia, conjugates<T>(conjugate)}, rows_b{b, jb, ib};
  clear_rows(first, last, k, c, ldc);
  for (int64_t r = first; r <= last; ++r) {
    const auto row = rows_a[r];
    for (int64_t p = 0; p < row.size; ++p) add_scaled_row(rows_b[row.column(p)], row.value(p), r, c, ldc);
  }
}

// A dense C := op(A)' B of n rows and k columns; A and B have m rows.
template<class T, class Int>
void csrmultd_ker_t(const Int* conjugate, int64_t m, int64_t n, int64_t k, const T* a, const Int* ja, const Int* ia,
    const T* b, const Int* jb, const Int* ib, T* c, int64_t ldc) {
  const one_based_rows<T, Int> rows_a{a, ja, ia, conjugates<T>(conjugate)}, rows_b{b, jb, ib};
  clear_rows(1, n, k, c, ldc);
  for (int64_t i = 1; i <= m; ++i) {
    const auto row = rows_a[i];
    for (int64_t p = 0; p < row.size; ++p) add_scaled_row(rows_b[i], row.value(p), row.column(p), c, ldc);
  }
}

}  // namespace qor::sparse
