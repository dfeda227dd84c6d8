// Matrices of blocks with dense operands, bit for bit against loops that add as each size and layout does.
#include "qor_sparse_bsr_dense.h"

#include "awkward_blocks.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

// What lies between rows or columns is NaN, and stays so.
template<class T> struct dense {
  bool by_columns;
  // Three more than one row or column needs. It is declared before values because that vector's
  // size is computed from it, and members are initialised in order of declaration.
  int64_t ld;
  std::vector<T> values;
  dense(inputs& in, int64_t rows, int64_t cols, bool by_columns)
      : by_columns(by_columns),
        ld((by_columns ? rows : cols) + 3),
        values(ld * (by_columns ? cols : rows), not_a_number<T>()) {
    // Elements are drawn row by row in both layouts, so the order of draws does not depend on
    // where they are stored.
    for (int64_t r = 0; r < rows; ++r)
      for (int64_t c = 0; c < cols; ++c) (*this)(r, c) = in.next<T>();
  }
  // For 10 rows and 2 columns, element (2, 1) is values[1 * 13 + 2] = values[15] by columns and
  // values[2 * 5 + 1] = values[11] by rows.
  T& operator()(int64_t r, int64_t c) { return values[by_columns ? c * ld + r : r * ld + c]; }
};

// Runs the kernel on block rows 1 to 3 of 5, so block rows 0 and 4 of c must come back untouched.
// The expected c is built in the same order of additions, since another order could round
// differently.
template<class T, class Int, class Kernel> void check_times_dense(const Kernel& kernel) {
  inputs in(1);
  constexpr int64_t rows = 5, cols = 4, start = 1, end = 4;
  for (const int64_t n : {1, 2, 3, 4, 5, 8, 9, 17})
    for (const int64_t columns : {1, 2, 3, 4, 7, 17})
      for (const Int block_layout : {0, 1, 2})
        for (const Int dense_layout : {0, 1, 2})
          for (const bool keeps_c : {false, true}) {
            // keeps_c doubles as the index base, so base 0 goes with a zero beta and base 1 with a
            // drawn one.
            awkward_blocks<T, Int> a(in, rows, cols, n, keeps_c);
            a.store(block_layout != 0);
            dense<T> b(in, cols * n, columns, dense_layout != 0), c(in, rows * n, columns, dense_layout != 0);
            // Without c to keep, beta is a negated zero, which the kernel has to treat as zero.
            const T alpha = in.next<T>(), beta = keeps_c ? in.next<T>() : -T{};
            if (!keeps_c) c.values.assign(c.values.size(), not_a_number<T>());
            auto want = c;

            // Layouts 1 and 2 store the blocks alike, but only code 1 for both operands, with a
            // real type, takes the order of all_by_columns.
            const bool small = n == 2 || n == 3,
                       all_by_columns = !is_complex<T> && block_layout == 1 && dense_layout == 1;
            for (int64_t i = start; i < end; ++i)
              for (int64_t r = 0; r < n; ++r)
                for (int64_t j = 0; j < columns; ++j) {
                  T& to = want(i * n + r, j);
                  const T own = keeps_c ? beta * to : T{};
                  // In this order beta * c is the first term and the products are added to it. In
                  // the others it joins last, so the final line of the loop must not add it again.
                  T sum = all_by_columns && !small ? own : T{};
                  for (const auto& block : a.row[i]) {
                    const auto entry = [&](int64_t k) { return block.at[r * n + k]; };
                    const auto other = [&](int64_t k) { return b(block.column * n + k, j); };
                    const auto plain = [&](int64_t k) { return entry(k) * other(k); };
                    // With three products p0, p1 and p2, this case adds (p0 + p2) + p1 in the
                    // first row of a block and (p1 + p2) + p0 in the other two.
                    const bool turned = std::is_same_v<T, cfloat> && n == 3 && dense_layout == 0 &&
                                        (columns == 1 || (columns == 3 && j == 2));
                    // The place of alpha affects rounding: it multiplies the finished row, the sum
                    // of one block, or a single factor. That factor is the block's entry when the
                    // dense operands lie by rows, and b's element otherwise.
                    if (all_by_columns && small) sum = naive_sum<T>({}, n, plain, sum);
                    else if (turned)
                      sum =
                          sum + alpha * (r == 0 ? (plain(0) + plain(2)) + plain(1) : (plain(1) + plain(2)) + plain(0));
                    else if (all_by_columns || small) sum = sum + alpha * naive_sum<T>({}, n, plain);
                    else
                      for (int64_t k = 0; k < n; ++k)
                        sum = sum + (dense_layout == 0 ? (alpha * entry(k)) * other(k) : entry(k) * (alpha * other(k)));
                  }
                  if (all_by_columns && small) sum = alpha * sum;
                  to = keeps_c && !(all_by_columns && !small) ? own + sum : sum;
                }

            EXPECT_EQ(0, kernel(start, end, -1, Int(columns), Int(n), block_layout, a.row_ptr.data(), a.columns.data(),
                             a.values.data(), alpha, dense_layout, b.values.data(), Int(b.ld), beta, c.values.data(),
                             Int(c.ld), Int(a.base)));
            // Whole vectors are compared, so a write into the gaps or outside the chosen rows
            // fails too.
            ASSERT_TRUE(same(c.values, want.values)) << "size " << n << ", " << columns << " columns, layouts "
                                                     << block_layout << " and " << dense_layout << ", beta " << keeps_c;
          }
}
TEST(BlocksWithDense, Times) {
#define CHECK(p, T, w, Int) check_times_dense<T, Int>(qor_sparse_##p##_bsr_ng_n_mm_rows_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Multiplies one block row of a by b and adds the result to n rows of c. The kernel for c by
// columns takes no beta, so scaling is expected only from the one for c by rows.
template<class T, class Int, class ByColumns, class ByRows>
void check_into_dense(const ByColumns& by_columns, const ByRows& by_rows) {
  inputs in(2);
  constexpr int64_t inner = 5, cols = 4;
  for (const int64_t n : {1, 2, 3, 4, 5, 8, 9, 17})
    for (const Int a_layout : {0, 1})
      for (const Int b_layout : {0, 2})
        for (const Int c_layout : {0, 1})
          for (const bool keeps_c : {false, true}) {
            // Only block row 1 of a is used, so its columns and values start at an offset into the
            // arrays.
            awkward_blocks<T, Int> a(in, 2, inner, n, 0), b(in, inner, cols, n, 0);
            a.store(a_layout != 0), b.store(b_layout != 0);
            b.row_ptr.push_back(0);
            dense<T> c(in, n, (cols + 1) * n, c_layout != 0);
            const T alpha = in.next<T>(), beta = keeps_c ? in.next<T>() : -T{};
            // first counts blocks but width counts elements. For n = 3, c has 15 columns and beta
            // meets columns 3 to 13, while products land in columns 0 to 11. Columns 0 to 2
            // therefore gather products without being scaled.
            const int64_t first = 1, width = cols * n - 1;  // what beta meets
            // NaN goes only where a zero beta must overwrite. Elsewhere c is added to or kept, so
            // it needs its drawn values.
            if (c_layout == 0 && !keeps_c)
              for (int64_t r = 0; r < n; ++r)
                for (int64_t j = first * n; j < first * n + width; ++j) c(r, j) = not_a_number<T>();
            // With a count of zero no product is added, but the kernel for c by rows still has to
            // apply beta.
            for (const int64_t count : {int64_t(a.row[1].size()), int64_t(0)}) {
              auto want = c, got = c;
              if (c_layout == 0)
                for (int64_t r = 0; r < n; ++r)
                  for (int64_t j = first * n; j < first * n + width; ++j) want(r, j) = keeps_c ? beta * c(r, j) : T{};
              for (int64_t p = 0; p < count; ++p)
                for (const auto& other : b.row[a.row[1][p].column])
                  for (int64_t r = 0; r < n; ++r)
                    for (int64_t s = 0; s < n; ++s) {
                      T& to = want(r, other.column * n + s);
                      to = to + alpha * naive_sum<T>({}, n,
                                            [&](int64_t k) { return a.row[1][p].at[r * n + k] * other.at[k * n + s]; });
                    }
              // Blocks of row 0 to step over: one entry each in columns and n * n in values, so 2
              // blocks of size 3 skip 18 values.
              const int64_t skipped = a.row_ptr[1];
              const Int *const columns = a.columns.data() + skipped, *const begin = b.row_ptr.data();
              const T* const values = a.values.data() + skipped * n * n;
              EXPECT_EQ(0,
                  c_layout != 0
                      ? by_columns(Int(count), columns, values, b.values.data(), begin, begin + 1, b.columns.data(),
                            got.values.data(), Int(c.ld), alpha, a_layout, b_layout, Int(n))
                      : by_rows(Int(count), columns, values, Int(width), Int(first), b.values.data(), begin, begin + 1,
                            b.columns.data(), got.values.data(), beta, alpha, a_layout, b_layout, Int(n), Int(c.ld)));
              ASSERT_TRUE(same(got.values, want.values)) << "size " << n << ", layouts " << a_layout << b_layout
                                                         << c_layout << ", beta " << keeps_c << ", blocks " << count;
            }
          }
}
TEST(BlocksWithDense, Into) {
#define CHECK(p, T, w, Int) \
  check_into_dense<T, Int>( \
      qor_sparse_##p##_bsr_ng_n_spmmd_f_ker_##w##_ry4, qor_sparse_##p##_bsr_ng_n_spmmd_c_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
