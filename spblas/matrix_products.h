// Products of two sparse matrices in compressed rows, sparse or dense.
#pragma once
#include <bit>
#include <numeric>
#include <utility>

#include "one_based_rows.h"

namespace qor::spblas {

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

}  // namespace qor::spblas
