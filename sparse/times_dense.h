// Sparse times dense: the loops are those of the classic sparse kernels, the orders of additions their own.
#pragma once
#include "spblas/general_rows.h"

namespace qor::sparse {

// Where rows begin 8 bytes off 16, the kernel for 32 single complex columns and wide indices gives column 0 its
// entries in pairs: alpha (a b + a' b').
template<class T, class Int>
T first_of_32(const typename csr_matrix<T, Int>::row& row, const T& alpha, const T* b, const T& beta, const T& old) {
  // The 32 dense columns lie side by side, so column number 3 reads b[96]. The caller has already
  // moved b back by the index base.
  const auto product = [&](int64_t k) { return row.values[k] * b[row.columns[k] * 32]; };
  // With beta zero the old value is left out of the sum, so a NaN in c can't spread.
  T sum = is_zero(beta) ? T{} : beta * old;
  int64_t k = 0;
  for (; k + 2 <= row.size; k += 2) sum = sum + alpha * (product(k) + product(k + 1));
  // The last entry of an odd row has no partner, and alpha meets the entry before b does. Five
  // entries go as (0, 1), (2, 3), 4.
  if (k < row.size) sum = sum + (alpha * row.values[k]) * b[row.columns[k] * 32];
  return sum;
}

template<class T, class Int>
Int multiply_dense_rows(int64_t start, int64_t end, int64_t n, const T& alpha, const T* values, const Int* col_indx,
    const Int* rows_start, const T* b, int64_t ldb, T* c, int64_t ldc, const T& beta, Int base) {
  if (start >= end) return 0;
  // Nothing is written here, so c isn't even scaled by beta.
  if (n <= 0) return std::is_same_v<T, float> && n == 0 ? 5 : 0;
  // Complex rows are taken to lie n apart, whatever the caller passed. This has to come before b
  // and c are moved by these distances.
  if (is_complex<T>) ldb = ldc = n;
  const int64_t rows = end - start, first = int64_t(rows_start[start]) - base;
  // Each row ends where the next begins, so rows_start needs an element at end, and rows can't
  // have gaps between them.
  const csr_matrix<T, Int> a{values + first, col_indx + first, rows_start + start, rows_start + start + 1};
  // With base 1, column number 1 then lands on the first row of b.
  b -= base * ldb, c += start * ldc;
  const auto multiply = [&](int64_t from, int64_t to) {
    spblas::rows_times_dense_rows(from, to, n, alpha, a, b, ldb, beta, c, ldc);
  };
  if constexpr (std::is_same_v<T, cfloat> && sizeof(Int) == 8)
    if (n == 32 && lead_of(c) == 1) {
      for (int64_t r = 0; r < rows; ++r) {
        // Taken before multiply overwrites c[r * n], whose old value beta still needs. It replaces
        // the kernel's result afterwards.
        const T first_column = first_of_32<T, Int>(a[r], alpha, b, beta, c[r * n]);
        multiply(r, r + 1);
        c[r * n] = first_column;
      }
      return 0;
    }
  multiply(0, rows);
  return 0;
}

// Columns go in fours, then what is left. Long rows take several sums: the last two columns and a last one more.
template<class T, class Int> struct column_orders {
  static constexpr bool c = std::is_same_v<T, cfloat>, z = std::is_same_v<T, cdouble>;
  static constexpr sum_order again(int lanes, int registers, int round) {
    return {lanes, registers, round, join::pairs, join::halves, leftover::second_round};
  }
  static constexpr sum_order many = z ? sum_order{1, 2, 2} : sum_order{2, 1, 2};
  // Where this holds, both columns of a leftover pair are summed in the same order. Other real
  // types give the first of them two registers and the second one.
  static constexpr bool alike = c || (sizeof(T) == 4 && sizeof(Int) == 4);
  static constexpr sum_order first_of_two = z ? many : alike ? again(2, 1, 4) : again(2, 2, 8);
  static constexpr sum_order second_of_two = z ? many : alike ? again(2, 1, 4) : again(2, 1, 8);
  static constexpr sum_order last = z ? many : c ? again(2, 1, 8) : again(2, 4, 8);
};

template<class T, class Int>
Int multiply_dense_columns(int64_t start, int64_t end, int64_t n, const T& alpha, const T* values, const Int* col_indx,
    const Int* rows_start, const Int* rows_end, const T* b, int64_t ldb, T* c, int64_t ldc, const T& beta, Int base) {
  if (start >= end || n <= 0) return 0;
  using orders = column_orders<T, Int>;
  const int64_t rows = end - start, first = int64_t(rows_start[start]) - base;
  const csr_matrix<T, Int> a{values + first, col_indx + first, rows_start + start, rows_end + start};
  // More than 8 entries a row on average; the base cancels out. Four rows that span 33 entries are
  // long, with 32 they aren't. The early return above keeps rows from being zero.
  const bool long_rows = double(int64_t(rows_end[end - 1]) - rows_start[start]) / double(rows) > 8;
  c += start;
  const auto columns = [&]<sum_order O>(std::integral_constant<sum_order, O>, int64_t from, int64_t count) {
    spblas::rows_times_dense_columns<O>(rows, count, alpha, a, b + from * ldb, ldb, beta, c + from * ldc, ldc);
  };
  const auto column = [&]<sum_order O>(std::integral_constant<sum_order, O>, int64_t j) {
    spblas::rows_times_vector<O>(0, rows, alpha, a, b + j * ldb, beta, c + j * ldc);
  };
  if (!long_rows) columns(std::integral_constant<sum_order, sum_order{}>(), 0, n);
  else {
    // Three leftover columns stay with the fours: n = 7 goes in one call, n = 6 leaves columns 4
    // and 5, and n = 5 leaves column 4.
    const int64_t left = n % 4 == 3 ? 0 : n % 4;
    if (n > left) columns(std::integral_constant<sum_order, orders::many>(), 0, n - left);
    if (left == 1) column(std::integral_constant<sum_order, orders::last>(), n - 1);
    if (left == 2) {
      column(std::integral_constant<sum_order, orders::first_of_two>(), n - 2);
      column(std::integral_constant<sum_order, orders::second_of_two>(), n - 1);
    }
  }
  return 0;
}

}  // namespace qor::sparse
