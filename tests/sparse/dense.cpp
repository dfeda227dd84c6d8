// Sparse times dense and sparse times sparse into dense, in the order in which they add.
#include "qor_sparse_dense.h"

#include "awkward_matrix.h"
#include "support/guarded_array.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

// Three of the types must agree bit for bit. For cdouble a distance of 99 epsilon is allowed, and
// an element whose bits agree passes even where near refuses it.
template<class T>::testing::AssertionResult as_promised(const std::vector<T>& got, const std::vector<T>& want) {
  if constexpr (!std::is_same_v<T, cdouble>) return same(got, want);
  else {  // the order of additions is free
    for (std::size_t i = 0; i < got.size(); ++i)
      if (const auto close = near(got[i], widen(want[i]), 99 * epsilon<T>); !close && !same_bits(got[i], want[i]))
        return close;
    return ::testing::AssertionSuccess();
  }
}

// Columns go in fours; the last one or two of long rows have orders of their own.
template<class T, class Int> sum_order column_order(int64_t n, int64_t column, bool long_rows) {
  const auto again = [](int registers, int round) {
    return sum_order{2, registers, round, join::pairs, join::halves, leftover::second_round};
  };
  // place is negative for columns within the fours and counts from 0 in the rest: with n = 6,
  // column 3 has place -1 and column 4 has place 0.
  const int64_t left = n % 4, place = column - (n - left);
  if (!long_rows) return {};
  // Three columns left over add in the same order as the fours do.
  if (place < 0 || left == 3) return {2, 1, 2};
  const bool complex = is_complex<T>, narrow_single = std::is_same_v<T, float> && sizeof(Int) == 4;
  if (left == 1) return complex ? again(1, 8) : again(4, 8);
  if (complex || narrow_single) return again(1, 4);
  return place == 0 ? again(2, 8) : again(1, 8);
}

template<class T, class Int, class Kernel> void check_times_dense(const Kernel& kernel, bool row_major) {
  for (const int64_t cols : {9, 30})                  // short and long rows
    for (const int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 16, 19, 21, 24, 32, 33, 50})
      for (const bool clears : {false, true}) {
        inputs in(n);
        const Int base = n % 2, first = 2, last = 19;
        const awkward_matrix<T, Int> a(in, 20, cols, base, !row_major);
        // This is the span of the 17 rows divided by their number. Above 8 the rows count as long,
        // which changes the order that column_order returns.
        const double average = double(a.end[last - 1] - a.begin[first]) / double(last - first);
        // Complex rows stand n apart; the addresses say something else.
        const bool packed = row_major && is_complex<T>;
        // Where rows are not packed, the distances exceed what is needed, so a kernel that
        // confuses them with n or cols goes wrong.
        const int64_t ldb = packed ? n : row_major ? n + 3 : cols + 2, ldc = packed ? n : row_major ? n + 1 : 22;
        const auto b = in.vector<T>(row_major ? cols * ldb : n * ldb);
        const T alpha = in.next<T>(), beta = clears ? T{} : in.next<T>();
        // Two elements more than the layout needs leave room for the offset of 0 or 1.
        std::vector<T> storage = in.vector<T>((row_major ? 20 * ldc : n * ldc) + 2);
        const int offset = n == 32 && lead_of(storage.data()) != 1;  // rows that begin 8 bytes off 16
        const auto c_at = [&](int64_t r, int64_t j) { return offset + (row_major ? r * ldc + j : j * ldc + r); };
        // NaNs go just where the kernel writes. The padding and the rows outside 2 to 18 keep
        // their numbers, and as_promised compares them too.
        if (clears)
          for (int64_t r = first; r < last; ++r)
            for (int64_t j = 0; j < n; ++j) storage[c_at(r, j)] = not_a_number<T>();
        auto want = storage;
        for (int64_t r = first; r < last; ++r)
          for (int64_t j = 0; j < n; ++j) {
            T& c = want[c_at(r, j)];
            const auto& row = a.row[r];
            const auto element = [&](int64_t k) {
              return b[row_major ? row[k].column * ldb + j : j * ldb + row[k].column];
            };
            const auto size = int64_t(row.size());
            if (row_major && is_complex<T>) {
              // Complex types by rows add each term straight to c, so beta comes first and alpha
              // goes into the value of A. The other cases form a sum of their own and scale it by
              // alpha once.
              c = clears ? T{} : beta * c;
              int64_t k = 0;
              // In this one column two products are added before alpha is applied. A row of 5
              // elements gives two such pairs, and the loop below takes the fifth alone.
              if (std::is_same_v<T, cfloat> && sizeof(Int) == 8 && n == 32 && j == 0)
                for (; k + 2 <= size; k += 2)
                  c = c + alpha * (row[k].value * element(k) + row[k + 1].value * element(k + 1));
              for (; k < size; ++k) c = c + (alpha * row[k].value) * element(k);
            } else {
              const sum_order order = row_major ? sum_order{} : column_order<T, Int>(n, j, average > 8);
              const T sum = alpha * naive_sum<T>(order, size, [&](int64_t k) { return row[k].value * element(k); });
              c = clears ? sum : beta * c + sum;
            }
          }
        // For packed rows both distances are passed as 999, while want is laid out n apart; a
        // kernel that believed the arguments would write elsewhere.
        const bool ignored = packed;
        const guarded_array<Int> begin({a.begin.begin() + first, a.begin.end()}, edge::first);  // no row before `first`
        // By rows there is no array of ends, so a row's end can only come from the start of the
        // next one. By columns b is handed over moved back by base, so that the stored column
        // numbers index it directly; by rows it is not moved.
        EXPECT_EQ(
            0, kernel(first, last, Int(n), as_scalar(alpha), a.value_array(), a.column_array(), begin.data() - first,
                   row_major ? nullptr : a.end.data(), row_major ? b.data() : b.data() - base, Int(ignored ? 999 : ldb),
                   storage.data() + offset, Int(ignored ? 999 : ldc), as_scalar(beta), base));
        EXPECT_TRUE(as_promised(storage, want)) << n << (row_major ? " columns by rows, " : " columns, ") << average;
      }
}
TEST(SparseDense, TimesDense) {
#define CHECK(p, T, w, Int)                                                      \
  check_times_dense<T, Int>(qor_sparse_##p##_csr_ng_n_mm_c_ker_##w##_ry4, true); \
  check_times_dense<T, Int>(qor_sparse_##p##_csr_ng_n_mm_f_ker_##w##_ry4, false);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}
TEST(SparseDense, SingleRowsWithoutColumnsAreRefused) {
  const int32_t begin[] = {0, 0};
  // The arrays of values and columns are null in both calls. One row is refused with 5, while an
  // empty range of rows succeeds.
  const auto run = [&](int32_t rows) {
    return qor_sparse_s_csr_ng_n_mm_c_ker_i4_ry4(
        0, rows, 0, 1, nullptr, nullptr, begin, nullptr, nullptr, 0, nullptr, 0, 0, 0);
  };
  EXPECT_EQ(5, run(1));
  EXPECT_EQ(0, run(0));
}

// Rows of B name columns twice; one of them ends before it begins.
template<class T, class Int, class F, class AlphaF, class C, class AlphaC>
void check_into_dense(const F& f, const AlphaF& alpha_f, const C& c, const AlphaC& alpha_c) {
  inputs in(1);
  constexpr int64_t cols = 14;
  for (const Int base : {0, 1}) {
    awkward_matrix<T, Int> b(in, 12, cols, base);
    // Row 3 gets a length of -1. A loop that ran until its index equals the end would not stop
    // there.
    b.end[3] = b.begin[3] - 1;
    const awkward_matrix<T, Int> a(in, 1, 12, base);
    const auto count = Int(a.row[0].size());
    const T alpha = in.next<T>();
    // Elements of A are taken in their order, and each adds its whole row of B before the next. A
    // column that is named twice is therefore added to twice, in turn. Alpha multiplies the value
    // of A first, not the product.
    const auto want_from = [&](std::vector<T> row, const T* factor) {
      for (const auto& e : a.row[0])
        for (const auto& to : b.row[e.column])
          row[to.column] = row[to.column] + to.value * (factor ? *factor * e.value : e.value);
      return row;
    };
    // The pointers into B are moved back by base, so that numbers counted from base index them as
    // they stand: with base 1, begin[1] is the first row. The arrays of A are not moved.
    const Int *const columns = a.column_array(), *const begin = b.begin.data() - base, *const end = b.end.data() - base,
                     *const b_columns = b.column_array() - base;
    const T *const values = a.value_array(), *const b_values = b.value_array() - base;

    const int64_t ldc = 3;
    const auto start = in.vector<T>(cols);
    for (const bool scaled : {false, true}) {
      // The result has a stride of 3 with NaNs between its elements; a kernel that read one of
      // them would carry it into the result.
      std::vector<T> spread(cols * ldc, not_a_number<T>());
      for (int64_t j = 0; j < cols; ++j) spread[j * ldc] = start[j];
      T* const row = spread.data() - base * ldc;
      EXPECT_EQ(0, scaled ? alpha_f(count, columns, values, b_values, begin, end, b_columns, row, ldc, as_scalar(alpha))
                          : f(count, columns, values, b_values, begin, end, b_columns, row, ldc));
      const auto want = want_from(start, scaled ? &alpha : nullptr);
      for (int64_t j = 0; j < cols; ++j) EXPECT_TRUE(same(spread[j * ldc], want[j])) << "column " << j;

      // These kernels also apply beta, and do so before any product is added. With beta zero the
      // row starts as NaNs and must come out as if it had been cleared.
      for (const T beta : {T{}, in.next<T>()}) {
        auto got = is_zero(beta) ? std::vector<T>(cols, not_a_number<T>()) : start, prepared = start;
        for (T& v : prepared) v = is_zero(beta) ? T{} : beta * v;
        T* const at = got.data() - base;
        EXPECT_EQ(0, scaled
                         ? alpha_c(count, columns, values, cols, base, b_values, begin, end, b_columns, at,
                               as_scalar(beta), as_scalar(alpha))
                         : c(count, columns, values, cols, base, b_values, begin, end, b_columns, at, as_scalar(beta)));
        EXPECT_TRUE(same(got, want_from(prepared, scaled ? &alpha : nullptr)));
      }
    }
  }
}
TEST(SparseDense, SparseTimesSparse) {
#define CHECK(p, T, w, Int)                                                                                 \
  check_into_dense<T, Int>(qor_sparse_##p##_csr_ng_n_spmmd_f_ker_##w##_ry4,                                 \
      qor_sparse_##p##_csr_ng_n_spmmd_alf_f_ker_##w##_ry4, qor_sparse_##p##_csr_ng_n_spmmd_c_ker_##w##_ry4, \
      qor_sparse_##p##_csr_ng_n_spmmd_alf_c_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
