// Matrices of blocks times a vector, bit for bit against loops that add as each size and layout does.
#include "qor_sparse_bsr_vector.h"

#include "awkward_blocks.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

constexpr int64_t sizes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 16, 17};
// A triangle cuts through the blocks on the diagonal; a triangle of blocks reads those whole.
enum class kind { general, triangle, triangle_of_blocks };

// One element of y after block row i.
template<class T, class Int, class Reads>
T expected(const awkward_blocks<T, Int>& a, int64_t i, int64_t r, bool by_columns, kind what, const Reads& reads,
    const T& alpha, const std::vector<T>& x, const T& beta, const T& old) {
  const int64_t n = a.size;
  // In these two cases plain products are added up and alpha comes in once, at the end. The others
  // start from beta * old and carry alpha in every term or block.
  const bool real = !is_complex<T>, small = n == 2 || n == 3, whole_row = real && by_columns && what == kind::general;
  // With beta zero the old element stays out of the sum, as it may be a NaN and zero times NaN is
  // NaN.
  const T own = is_zero(beta) ? T{} : beta * old;
  T sum = small || whole_row ? T{} : own;
  for (const auto& block : a.row[i]) {
    // A block that isn't read must add nothing at all: even an empty sum of +0 would turn a
    // running -0 into +0, and results are compared by bits.
    if (!reads(i, block.column, 0, 0) && !reads(i, block.column, n - 1, 0) && !reads(i, block.column, 0, n - 1))
      continue;
    std::vector<int64_t> c;
    // In a cut block a row keeps part of its columns: for a lower triangle, n = 4 and r = 2, c
    // becomes 0, 1, 2.
    for (int64_t k = 0; k < n; ++k)
      if (reads(i, block.column, r, k)) c.push_back(k);
    const auto terms = int64_t(c.size());
    const auto entry = [&](int64_t k) { return block.at[r * n + c[k]]; };
    const auto with = [&](int64_t k) { return x[block.column * n + c[k]]; };
    const auto plain = [&](int64_t k) { return entry(k) * with(k); };
    // Alpha meets x before the entry does; another order of the products would round differently.
    const auto scaled = [&](int64_t k) { return entry(k) * (alpha * with(k)); };
    const bool on_diagonal = what == kind::triangle && block.column == i;
    // The order of these tests matters, as n of 2 or 3 is small and can be a whole row too. The
    // first branch adds term by term to the running sum; the second sums the block's row from zero
    // and then adds it, which rounds differently. Cut blocks on the diagonal add in the same order
    // in both layouts.
    if (whole_row && n >= 2 && n <= 6) sum = naive_sum<T>({}, terms, plain, sum);
    else if (small || whole_row) sum = sum + naive_sum<T>({}, terms, plain);
    else if (by_columns || on_diagonal) sum = naive_sum<T>({}, terms, scaled, sum);
    else if (std::is_same_v<T, cfloat> && sizeof(Int) == 4 && n == 5)
      sum = sum + alpha * naive_sum<T>({}, terms, plain);
    else sum = naive_sum<T>(real && n != 5 ? sum_order{1, 2, 2} : sum_order{}, terms, scaled, sum);
  }
  // Adding own when beta is zero would turn a result of -0 into +0.
  if (small || whole_row) return is_zero(beta) ? alpha * sum : own + alpha * sum;
  return sum;
}

template<class T, class Int, class Kernel>
void check_product(const Kernel& kernel, bool by_columns, kind what, const sparse_matrix_descr& descr = {}) {
  inputs in(1);
  // Both a.store and expected ask this, so they agree on what a kernel may read. Every mode but
  // sparse_lower counts as upper, sparse_full included.
  const auto reads = [&](int64_t i, int64_t j, int64_t r, int64_t c) {
    if (what == kind::general) return true;
    if (descr.type == sparse_block_diagonal) return i == j;
    const bool lower = descr.mode == sparse_lower;
    return i != j ? (j < i) == lower : what != kind::triangle || (lower ? c <= r : c >= r);
  };
  for (const int64_t n : sizes)
    for (const int64_t base : {0, 1})
      for (const bool keeps_y : {false, true}) {
        awkward_blocks<T, Int> a(in, 6, 7, n, base);
        a.store(by_columns, reads);
        const auto x = in.vector<T>(a.cols * n);
        // Minus zero has to count as zero too. y then holds NaNs, which would reach the result if
        // the kernel multiplied them by beta.
        const T alpha = in.next<T>(), beta = keeps_y ? in.next<T>() : -T{};
        auto y = keeps_y ? in.vector<T>(a.rows * n) : std::vector<T>(a.rows * n, not_a_number<T>());
        auto want = y;
        for (int64_t i = 1; i < 5; ++i)  // 0 and 5 belong to others
          for (int64_t r = 0; r < n; ++r)
            want[i * n + r] = expected(a, i, r, by_columns, what, reads, alpha, x, beta, y[i * n + r]);
        // Two calls, for rows 1 and 2 and then 3 and 4, have to join up. All of y is compared, so
        // a write to row 0 or 5 shows.
        for (const Int start : {1, 3})
          kernel(start, start + 2, Int(n), Int(base), beta, alpha, y.data(), x.data(), a.values.data(),
              a.row_ptr.data(), a.columns.data());
        EXPECT_TRUE(same(y, want)) << "size " << n << ", base " << base << ", columns " << by_columns << ", kind "
                                   << int(what) << ", type " << descr.type << ", mode " << descr.mode;
      }
}
template<class T, class Int, class Kernel> void check_described(const Kernel& kernel, bool by_columns, kind what) {
  // Kernels for triangles take the descriptor as one more argument at the end. Adding it here lets
  // check_product call them like the general ones.
  const auto with = [&](const sparse_matrix_descr& descr) { return [&](auto... given) { kernel(given..., &descr); }; };
  const int32_t type = what == kind::triangle ? sparse_triangular : sparse_block_triangular;
  // Nothing in expected looks at the unit flag, so the stored diagonal must be used under
  // sparse_unit as well.
  for (const sparse_matrix_descr descr : {sparse_matrix_descr{type, sparse_lower, sparse_unit},
           {type, sparse_upper, sparse_non_unit}, {type, sparse_full, sparse_unit}})
    check_product<T, Int>(with(descr), by_columns, what, descr);
  if (what == kind::triangle_of_blocks) {
    const sparse_matrix_descr diagonal{sparse_block_diagonal, sparse_lower, sparse_unit};
    check_product<T, Int>(with(diagonal), by_columns, what, diagonal);
  }
  const sparse_matrix_descr other{sparse_general, sparse_lower, sparse_non_unit};  // does nothing
  const Int row_ptr[] = {0, 0};
  T y[] = {not_a_number<T>(), {}};
  // The row has no blocks and beta is zero, so a kernel that went to work would clear y[0]. The
  // NaN that remains shows that it returned first.
  kernel(0, 1, 2, 0, T{}, T{}, y, y, y, row_ptr, row_ptr, &other);
  EXPECT_TRUE(same(y[0], not_a_number<T>()));
}

TEST(BlocksTimesVector, General) {
#define CHECK(p, T, w, Int)                                                                \
  check_product<T, Int>(qor_sparse_##p##_bsr0ng_n_mv_ker_##w##_ry4, false, kind::general); \
  check_product<T, Int>(qor_sparse_##p##_bsr1ng_n_mv_ker_##w##_ry4, true, kind::general);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}
TEST(BlocksTimesVector, Triangles) {
#define CHECK(p, T, w, Int)                                                                   \
  check_described<T, Int>(qor_sparse_##p##_bsr0nt_n_mv_ker_##w##_ry4, false, kind::triangle); \
  check_described<T, Int>(qor_sparse_##p##_bsr1nt_n_mv_ker_##w##_ry4, true, kind::triangle);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}
TEST(BlocksTimesVector, TrianglesOfBlocks) {
#define CHECK(p, T, w, Int)                                                                               \
  check_described<T, Int>(qor_sparse_##p##_bsr0nblt_n_mv_ker_##w##_ry4, false, kind::triangle_of_blocks); \
  check_described<T, Int>(qor_sparse_##p##_bsr1nblt_n_mv_ker_##w##_ry4, true, kind::triangle_of_blocks);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

template<class T, class Int, class Whole, class Kernel>
void check_whole(const Whole& whole, const Kernel& by_rows, const Kernel& by_columns) {
  inputs in(2);
  awkward_blocks<T, Int> a(in, 5, 5, 4, 1);
  // The blocks are written by rows once, and layouts 1 and 7 read the same array by columns. That
  // is enough, as two kernels are compared with each other and not with a product formed apart.
  a.store(false);
  const auto x = in.vector<T>(20), y = in.vector<T>(20);
  const T alpha = in.next<T>(), beta = in.next<T>();
  for (const Int layout : {0, 1, 7}) {
    auto got = y, want = y;
    EXPECT_EQ(0, whole(5, -1, 4, a.row_ptr.data(), a.columns.data(), a.values.data(), alpha, x.data(), beta, got.data(),
                     1, layout));
    (layout == 0 ? by_rows : by_columns)(
        0, 5, 4, 1, beta, alpha, want.data(), x.data(), a.values.data(), a.row_ptr.data(), a.columns.data());
    EXPECT_TRUE(same(got, want)) << layout;
  }
}
TEST(BlocksTimesVector, WholeMatrix) {
#define CHECK(p, T, w, Int)                                                                                       \
  check_whole<T, Int>(qor_sparse_##p##_bsr_ng_avx512_sp_mv_##w##_ry4, qor_sparse_##p##_bsr0ng_n_mv_ker_##w##_ry4, \
      qor_sparse_##p##_bsr1ng_n_mv_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// z += b - D x. Long rows of real types go by twos, on places in 16 bytes that the elements of x have.
template<class T, class Int, class Kernel> void check_residual(const Kernel& kernel) {
  inputs in(3);
  const bool single = std::is_same_v<T, float>;
  const auto aligned = [](int lanes, int registers, join across) {
    return sum_order{lanes, registers, 8, across, join::halves, leftover::one_by_one, true};
  };
  const sum_order first = single ? aligned(4, 2, join::pairs) : aligned(2, 2, join::pairs);
  const sum_order second = single ? aligned(4, 1, join::pairs) : aligned(2, 1, join::pairs);
  const sum_order last = single ? first : aligned(2, 3, join::in_order);
  // Moving x by 0 to 3 elements tries its rows at different distances from a 16-byte boundary.
  for (const int64_t n : sizes)
    for (int lead = 0; lead < 4; ++lead) {
      const auto diag = in.vector<T>(4 * n * n), x = in.vector<T>(lead + 4 * n), b = in.vector<T>(4 * n);
      auto z = in.vector<T>(4 * n), want = z;
      for (int64_t i = 1; i < 3; ++i)
        for (int64_t r = 0; r < n; ++r) {
          const T* const own = x.data() + lead + i * n;
          sum_order order;
          // From n = 8 on, odd rows take second and even ones first. If n is odd, the last row has
          // no partner and takes last: for n = 9 that is r = 8.
          if (!is_complex<T> && n >= 8) order = r % 2 == 1 ? second : r == n - 1 ? last : first;
          if (std::is_same_v<T, cdouble> && n >= 5 && n % 2 == 1 && r == n - 1) order = {1, 4, 4, join::in_order};
          // Negated products are added to b, and z joins at the very end; starting from b + z
          // would round differently.
          const auto term = [&](int64_t k) { return -(diag[i * n * n + r * n + k] * own[k]); };
          want[i * n + r] = naive_sum<T>(order, n, term, b[i * n + r], lead_of(own)) + z[i * n + r];
        }
      EXPECT_EQ(0, kernel(1, 3, Int(n), diag.data(), x.data() + lead, b.data(), z.data()));
      EXPECT_TRUE(same(z, want)) << n << ", lead " << lead;
    }
}
TEST(BlocksTimesVector, Residuals) {
#define CHECK(p, T, w, Int) check_residual<T, Int>(qor_sparse_##p##_block_diag_mv_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
