// Sums of two sparse matrices in compressed rows.
#pragma once
#include "one_based_rows.h"

namespace qor::spblas {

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

}  // namespace qor::spblas
