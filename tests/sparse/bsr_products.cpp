// Products of matrices of blocks, row by row: columns and blocks in the order in which they appear, to the last bit
// where sums are short.
#include <set>

#include "awkward_blocks.h"
#include "qor_sparse_bsr_products.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

// One row of a matrix as a list of blocks in the order in which they appear. The order is part of
// what the tests compare, and a column may stand in it more than once.
template<class T, class Int> using blocks = std::vector<typename awkward_blocks<T, Int>::block>;

// to := to + x y, or a new block. Blocks by rows; `along`: x is stored so, but y by columns.
template<class T>
void add_product(std::vector<T>& to, const std::vector<T>& x, const std::vector<T>& y, int64_t size, bool along) {
  // An empty vector stands for a block not yet written, so the first product is told from the
  // later ones without a flag. For size 0 it stays empty, and the loops below don't run.
  const bool is_new = to.empty();
  if (is_new) to.resize(size * size);
  for (int64_t i = 0; i < size; ++i)
    for (int64_t j = 0; j < size; ++j) {
      const auto term = [&](int64_t k) { return x[i * size + k] * y[k * size + j]; };
      // The sum starts with the first product and not with zero, since 0 + -0 is 0 and would lose
      // the sign of a negative zero.
      T sum = term(0);
      for (int64_t k = 1; k < size; ++k) sum = sum + term(k);
      // Just the last column of odd sizes from 5 on takes this other order of additions: column 4
      // of blocks of 5, column 6 of blocks of 7. The plain sum above is then thrown away.
      if (std::is_same_v<T, cdouble> && along && size % 2 == 1 && size > 4 && j == size - 1)
        sum = naive_sum<T>({1, 4, 4, join::in_order}, size, term);
      // New blocks of 2 and 3 take the sum as it is. In other sizes it is added to the zero left
      // by resize, which turns -0 into 0. SignsOfZeros checks this difference by itself.
      to[i * size + j] = is_new && (size == 2 || size == 3) ? sum : to[i * size + j] + sum;
    }
}

// A row times a matrix, from a column on. The first row that it meets may come whole.
template<class T, class Int>
blocks<T, Int> times(
    const blocks<T, Int>& row, const awkward_blocks<T, Int>& b, int64_t from, bool first_whole, bool along = false) {
  blocks<T, Int> result;
  for (size_t p = 0; p < row.size(); ++p)
    for (const auto& [column, at] : b.row[row[p].column]) {
      // Symmetric results pass the row's own number as `from`, which leaves the diagonal block and
      // those right of it.
      if (column < from) continue;
      // the last one, where the first row repeats a column
      auto place = std::find_if(result.rbegin(), result.rend(), [&](const auto& x) { return x.column == column; });
      // With first_whole, each block of the first row met gets a place of its own, even if its
      // column is there already. If that row has columns 2, 5, 2 and the next row has a 2, the
      // result has three blocks and the new product joins the third, as the search runs from the
      // end. The push may move the blocks, so `place` is taken anew.
      if (place == result.rend() || (first_whole && p == 0)) result.push_back({column, {}}), place = result.rbegin();
      add_product(place->at, row[p].at, at, b.size, along);
    }
  return result;
}

template<class T, class Int> awkward_blocks<T, Int> transposed(const awkward_blocks<T, Int>& a) {
  auto t = a;
  std::swap(t.rows, t.cols);
  t.row.assign(t.rows, {});
  // Going through the rows of A in order gives each row of the result ascending columns, and
  // blocks that share a place keep their order. Complex numbers are not conjugated.
  for (int64_t i = 0; i < a.rows; ++i)
    for (const auto& [column, at] : a.row[i]) {
      auto turned = at;
      // Number k stands in row k / size and column k % size, and these change places. In a block
      // of 3, k = 5 is row 1, column 2, and goes to 2 * 3 + 1 = 7.
      for (int64_t k = 0; k < a.size * a.size; ++k) turned[k % a.size * a.size + k / a.size] = at[k];
      t.row[column].push_back({i, turned});
    }
  return t;
}

// run(with values alone, first row, end, starts, columns, values) must write `want`,
// whose rows are stored one after the other.
template<class T, class Int, class Run>
void check_rows(awkward_blocks<T, Int>& want, bool by_columns, const char* letters, const Run& run) {
  SCOPED_TRACE(std::string(letters) + ", blocks of " + std::to_string(want.size));
  want.store(by_columns);
  auto columns = want.columns;
  // Columns of -1 and values of NaN make any entry that the run fails to write show up in the
  // comparisons.
  std::fill(columns.begin(), columns.end(), Int(-1));
  std::vector<T> values(want.values.size(), not_a_number<T>()), again = values;
  run(false, want.row_ptr.data(), columns.data(), values.data());
  EXPECT_EQ(columns, want.columns);
  // Bits are compared for complex doubles of each size, for single complex blocks below 4 and for
  // the other types below 8. Larger blocks may differ by rounding, up to 500 * 16 = 8000 epsilon
  // for blocks of 16.
  if (want.size < (std::is_same_v<T, cfloat> ? 4 : 8) || std::is_same_v<T, cdouble>) {
    EXPECT_TRUE(same(values, want.values));
  } else {
    for (size_t k = 0; k < values.size(); ++k)
      ASSERT_LE(magnitude(values[k] - want.values[k]), 500 * want.size * epsilon<T>) << "value " << k;
  }
  // The second run finds the columns that the first one wrote, as values alone need a finished
  // pattern. It must leave them as they are and give the same bits as the full product, also where
  // that was compared with a tolerance.
  run(true, want.row_ptr.data(), columns.data(), again.data());
  EXPECT_EQ(columns, want.columns);
  EXPECT_TRUE(same(again, values)) << "values alone";
}

constexpr int64_t sizes[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 16, 17};

// A negative mark means that a column is free. The ranges of a run share one marker array, so a
// mark left behind by one range would mislead the next.
template<class Int> void expect_free(const std::vector<Int>& marker) {
  for (const Int mark : marker) EXPECT_LT(mark, 0);
}

// The three letters give the storage of A, B and C in this order: c for blocks by columns, r for
// blocks by rows.
template<class T, class Int, class Full, class Values>
void check_product(const char* letters, const Full& full, const Values& values_alone) {
  inputs in(51);
  for (const int64_t size : sizes) {
    // The two bases go through all four pairs as the size grows: 1 and 0 for size 1, 0 and 1 for
    // size 2, 1 and 1 for size 3, 0 and 0 for size 4.
    const int64_t m = 11, inner = 6, n = 7, b_base = size % 2, c_base = size / 2 % 2;
    awkward_blocks<T, Int> a(in, m, inner, size, 1), b(in, inner, n, size, b_base), c(in, m, n, size, c_base);
    a.store(letters[0] == 'c'), b.store(letters[1] == 'c');
    for (int64_t i = 0; i < m; ++i) c.row[i] = times(a.row[i], b, 0, true, letters == std::string("rcr"));
    // Columns of C are stored with its base, so the largest is n - 1 + c_base and the marker needs
    // that much room.
    std::vector<Int> marker(n + c_base, -1);
    check_rows(c, letters[2] == 'c', letters, [&](bool alone, const Int* starts, Int* columns, T* values) {
      const int64_t area = size * size;  // stored numbers address arrays as they are
      // The ranges come out of order and together cover each of the 11 rows once; {3, 3} and {3,
      // 1} are empty and must write nothing. A counts from one, so its columns and values are
      // passed one entry early. So are the row bounds of B, which are looked up by A's stored
      // columns: column 1 must find row_ptr[0].
      for (const auto& [first, end] : {std::pair{4, 11}, {0, 4}, {3, 3}, {3, 1}})
        (alone ? values_alone : full)(0, 0, first, end, marker.data(), a.row_ptr.data(), a.row_ptr.data() + 1,
            a.values.data() - area, a.columns.data() - 1, b.row_ptr.data() - 1, b.row_ptr.data(),
            b.columns.data() - b_base, b.values.data() - b_base * area, b_base, c_base, starts, values - c_base * area,
            columns - c_base, size);
      expect_free(marker);
    });
  }
}

// The end of a row is the start of the next, so the same array serves for both, one entry apart.
#define STORED(x) (x).base, (x).values.data(), (x).columns.data(), (x).row_ptr.data(), (x).row_ptr.data() + 1

// Checks A B times the transpose of A, of which just the diagonal and what lies right of it is
// formed. The first letter is the storage of A and its transpose, the second that of B and C.
template<class T, class Int, class Full, class Values>
void check_triple(const char* letters, const Full& full, const Values& values_alone) {
  inputs in(53);
  for (const int64_t size : sizes) {
    const int64_t m = 9, inner = 6;
    awkward_blocks<T, Int> a(in, m, inner, size, 1), b(in, inner, inner, size, 0), c(in, m, m, size, size % 2);
    auto t = transposed(a);
    // A product goes `along` where its left side is by rows and its right side by columns. For rc
    // that is A times B, for cr it is A B times the transpose.
    const bool first_along = letters == std::string("rc"), second_along = letters == std::string("cr");
    // The inner product keeps all columns, since each may contribute to any column of C. Only the
    // outer one is cut off at i.
    for (int64_t i = 0; i < m; ++i)
      c.row[i] = times(times(a.row[i], b, 0, false, first_along), t, i, false, second_along);
    a.store(letters[0] == 'c'), t.store(letters[0] == 'c'), b.store(letters[1] == 'c');
    std::vector<Int> marker(m, -1), between(inner);
    std::vector<T> between_values(inner * size * size, not_a_number<T>());
    check_rows(c, letters[1] == 'c', letters, [&](bool alone, const Int* starts, Int* columns, T* values) {
      // The cursor is cleared once for each run and then handed on from range to range, and the
      // ranges go upwards.
      std::vector<Int> cursor(inner);
      for (const auto& [first, end] : {std::pair{0, 4}, {3, 3}, {4, 9}})
        (alone ? values_alone : full)(marker.data(), between.data(), between_values.data(), cursor.data(), first, end,
            STORED(a), STORED(b), STORED(t), c.base, values, columns, starts, size);
      expect_free(marker);
    });
  }
}

// marks_a: columns of A that were visited are marked as free, too.
template<class T, class Int, class Full> void check_rank_k(const char* letters, const Full& full, bool marks_a) {
  inputs in(55);
  for (const int64_t size : sizes) {
    const int64_t m = 9, inner = 6;
    awkward_blocks<T, Int> a(in, m, inner, size, 1), c(in, m, m, size, size % 2);
    for (auto& row : a.row) {                        // no column twice
      // The stable sort puts equal columns side by side in their old order, so the first of them
      // survives. Reversing afterwards gives rows with descending columns, so the kernels can't
      // count on sorted input.
      std::stable_sort(row.begin(), row.end(), [](const auto& x, const auto& y) { return x.column < y.column; });
      row.erase(std::unique(row.begin(), row.end(), [](const auto& x, const auto& y) { return x.column == y.column; }),
          row.end());
      std::reverse(row.begin(), row.end());
    }
    auto t = transposed(a);
    for (int64_t i = 0; i < m; ++i) c.row[i] = times(a.row[i], t, i, false);
    a.store(letters[0] == 'c'), t.store(letters[0] == 'c');
    std::vector<Int> marker(m);
    // There is no kernel for values alone here, so the flag is ignored and the second run repeats
    // the full product over its own output.
    check_rows(c, letters[0] == 'c', letters, [&](bool, const Int* starts, Int* columns, T* values) {
      // Free marks start at -7 while the kernels free with -2, so the final marker tells which
      // columns were visited and not just that all are free.
      std::fill(marker.begin(), marker.end(), Int(-7));
      std::vector<Int> cursor(inner);
      for (const auto& [first, end] : {std::pair{0, 4}, {3, 3}, {4, 9}})
        full(marker.data(), cursor.data(), first, end, STORED(a), STORED(t), c.base, values, columns, starts, size);
      std::vector<Int> freed(m, -7);
      for (int64_t i = 0; i < m; ++i) {
        for (const auto& met : c.row[i]) freed[met.column] = -2;
        if (marks_a)
          for (const auto& met : a.row[i]) freed[met.column] = -2;
      }
      EXPECT_EQ(marker, freed);
    });
  }
}

TEST(BsrProducts, RowsOfBlocks) {
// The letters serve both as text and as part of the kernel's name, so the storage under test can't
// differ from the function called.
#define CHECK_ONE(letters, p, T, w, Int)                                                         \
  check_product<T, Int>(#letters, qor_sparse_##p##_bsr__g_n_spmm_notr_row_##letters##_##w##_ry4, \
      qor_sparse_##p##_bsr__g_n_spmm_notr_row_##letters##_values_##w##_ry4);
#define CHECK(p, T, w, Int) \
  CHECK_ONE(ccc, p, T, w, Int) CHECK_ONE(crr, p, T, w, Int) CHECK_ONE(rcr, p, T, w, Int) CHECK_ONE(rrr, p, T, w, Int)
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
#undef CHECK_ONE
}

TEST(BsrProducts, RowsOfTripleProducts) {
#define CHECK_ONE(letters, p, T, w, Int)                                                    \
  check_triple<T, Int>(#letters, qor_sparse_##p##_bsr__g_n_sypr_notr_##letters##_##w##_ry4, \
      qor_sparse_##p##_bsr__g_n_sypr_notr_##letters##_values_##w##_ry4);
#define CHECK(p, T, w, Int) \
  CHECK_ONE(rr, p, T, w, Int) CHECK_ONE(rc, p, T, w, Int) CHECK_ONE(cc, p, T, w, Int) CHECK_ONE(cr, p, T, w, Int)
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
#undef CHECK_ONE
}

TEST(BsrProducts, RowsTimesTheirTransposes) {
  // The prefix and the width are joined to one key, such as d and i4 to di4. Kernels listed here
  // also free the columns of A, the others just those of C.
  const std::set<std::string> marking_a = {"di4", "ci8", "zi4", "zi8"};
#define CHECK(p, T, w, Int)                                                                                \
  check_rank_k<T, Int>("rr", qor_sparse_##p##_bsr__g_n_syrk_notr_rr_##w##_ry4, marking_a.contains(#p #w)); \
  check_rank_k<T, Int>("cc", qor_sparse_##p##_bsr__g_n_syrk_notr_cc_##w##_ry4, marking_a.contains(#p #w));
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Small blocks are stored as they are summed, others join a cleared block: that shows in the sign of a zero.
TEST(BsrProducts, SignsOfZeros) {
  for (const int32_t size : {1, 2, 3, 4, 5}) {
    // Each product is -0 * 1 = -0, and sums of these stay -0. The 7 in C shows that old contents
    // don't take part.
    const std::vector<double> minus(size * size, -0.), ones(size * size, 1.);
    std::vector<double> c(size * size, 7.);
    const int32_t begin[] = {0, 1}, column[] = {0};
    int32_t marker[] = {-1}, c_column[] = {-1};
    qor_sparse_d_bsr__g_n_spmm_notr_row_rrr_i4_ry4(0, 0, 0, 1, marker, begin, begin + 1, minus.data(), column, begin,
        begin + 1, column, ones.data(), 0, 0, begin, c.data(), c_column, size);
    EXPECT_TRUE(same(c, std::vector<double>(size * size, size == 2 || size == 3 ? -0. : 0.))) << size;
  }
}

// Values of a pattern that lacks a column: whatever comes of it, no mark is left. Those of plain products stay inside
// their rows; triple products aren't told where a row ends.
template<class T, class Int> void check_short_patterns(const auto& product, const auto& triple) {
  for (const Int size : {1, 2, 4})
    for (const int missing : {0, 1, 2}) {
      // The first row of C has room for two of its three columns, the second for all. With missing
      // = 1 the stored columns are 0, 2 and then 0, 1, 2.
      const Int begin[] = {0, 3, 6}, columns[] = {0, 1, 2, 0, 1, 2}, c_begin[] = {0, 2, 5};
      std::vector<Int> c_columns{0, 1, 2, 0, 1, 2};
      c_columns.erase(c_columns.begin() + missing);
      const std::vector<T> ones(9 * size * size, T{1});
      const Int b_begin[] = {0, 3, 6, 9}, b_columns[] = {0, 1, 2, 0, 1, 2, 0, 1, 2};
      std::vector<Int> marker(3, -1), between(3), cursor(3);
      std::vector<T> values(5 * size * size, not_a_number<T>()), between_values(3 * size * size);
      product(0, 0, 0, 1, marker.data(), begin, begin + 1, ones.data(), columns, b_begin, b_begin + 1, b_columns,
          ones.data(), 0, 0, c_begin, values.data(), c_columns.data(), size);
      for (const Int mark : marker) EXPECT_LT(mark, 0) << "product";
      // Just row 0 is computed, so everything from the third block on belongs to row 1 and must
      // still be NaN.
      for (Int k = 2 * size * size; k < 5 * size * size; ++k) ASSERT_TRUE(same(values[k], not_a_number<T>()));
      triple(marker.data(), between.data(), between_values.data(), cursor.data(), 0, 1, 0, ones.data(), columns, begin,
          begin + 1, 0, ones.data(), b_columns, b_begin, b_begin + 1, 0, ones.data(), b_columns, b_begin, b_begin + 1,
          0, values.data(), c_columns.data(), c_begin, size);
      for (const Int mark : marker) EXPECT_LT(mark, 0) << "triple product";
    }
}
TEST(BsrProducts, ValuesOfShortPatterns) {
#define CHECK(p, T, w, Int)                                                                  \
  check_short_patterns<T, Int>(qor_sparse_##p##_bsr__g_n_spmm_notr_row_rrr_values_##w##_ry4, \
      qor_sparse_##p##_bsr__g_n_sypr_notr_cr_values_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Single complex blocks of other sizes sum even and odd terms apart, from where an operand stands on 16 bytes.
template<class Int, class Kernel> void check_order(const std::string& letters, const Kernel& multiply) {
  inputs in(57);
  for (const Int n : {1, 4, 5, 6, 7, 8, 9, 11, 13, 16, 17})
    for (const auto& [a_shift, b_shift] : {std::pair{0, 0}, {0, 8}, {8, 0}, {8, 8}, {4, 0}, {0, 4}}) {
      SCOPED_TRACE(letters + " " + std::to_string(n) + ", " + std::to_string(a_shift) + " " + std::to_string(b_shift));
      const auto given = in.vector<cfloat>(2 * n * n);
      // Each element of the room takes 16 bytes and a single complex number 8, so even for n = 1
      // there is space for a shift by 8.
      std::vector<cdouble> a_room(n * n), b_room(n * n);  // on 16 bytes
      cfloat *const a = (cfloat*)((char*)a_room.data() + a_shift), *const b = (cfloat*)((char*)b_room.data() + b_shift);
      std::memcpy(a, given.data(), n * n * sizeof *a), std::memcpy(b, given.data() + n * n, n * n * sizeof *b);

      const Int begin[] = {0, 1}, column[] = {0};
      // The column of C is right from the start, so one call fits both the full kernels and those
      // for values alone.
      Int marker[] = {-1}, c_column[] = {0};
      std::vector<cfloat> c(n * n, not_a_number<cfloat>()), want = c;
      multiply(0, 0, 0, 1, marker, begin, begin + 1, a, column, begin, begin + 1, column, b, 0, 0, begin, c.data(),
          c_column, n);

      const bool a_by_columns = letters[0] == 'c', b_by_columns = letters[1] == 'c', c_by_columns = letters[2] == 'c';
      for (Int i = 0; i < n; ++i)
        for (Int j = 0; j < n; ++j) {
          const bool alone = j == n - 1 && n % 2 == 1;
          // Columns of the result are summed in pairs, and the odd one of a pair decides for both:
          // with n = 5, columns 0 and 1 go by column 1 of B, 2 and 3 by column 3, and the last by
          // itself. That column 1 begins 40 bytes in, so it is off a 16-byte boundary even where B
          // is on one. In the remaining cases row i of A decides.
          const cfloat* const aligned =
              b_by_columns && (a_by_columns || alone) ? b + (alone ? j : j | 1) * n : a + i * n;
          sum_order order = alone ? sum_order{2, 1, 8} : sum_order{2, 1, 4};
          order.rest = alone ? leftover::second_round : leftover::one_by_one, order.peel = letters != "crr";
          want[c_by_columns ? j * n + i : i * n + j] = naive_sum<cfloat>(
              order, n,
              [&](int64_t k) {
                return a[a_by_columns ? k * n + i : i * n + k] * b[b_by_columns ? j * n + k : k * n + j];
              },
              {}, lead_of(aligned));
        }
      EXPECT_TRUE(same(c, want));
    }
}
TEST(BsrProducts, SingleComplexSumsGoByWhereOperandsStand) {
#define CHECK(letters, w, Int)                                                           \
  check_order<Int>(#letters, qor_sparse_c_bsr__g_n_spmm_notr_row_##letters##_##w##_ry4); \
  check_order<Int>(#letters, qor_sparse_c_bsr__g_n_spmm_notr_row_##letters##_values_##w##_ry4);
#define CHECK_ALL(w, Int) CHECK(ccc, w, Int) CHECK(crr, w, Int) CHECK(rcr, w, Int) CHECK(rrr, w, Int)
  CHECK_ALL(i4, int32_t)
  CHECK_ALL(i8, int64_t)
#undef CHECK_ALL
#undef CHECK
}

}  // namespace
}  // namespace qor
