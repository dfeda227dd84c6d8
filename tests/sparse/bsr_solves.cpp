// Solves with triangles of blocks, and smoother sweeps, against loops that follow their order of additions. NaN stands
// in all that must not be read.
#include "awkward_blocks.h"
#include "core/sparse_block_solves.h"
#include "core/test_control.h"
#include "numeric/lu_factors.h"
#include "qor_gemm_objects.h"
#include "qor_sparse_bsr_solves.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

constexpr int64_t sizes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 16, 17};

// Equal bits pass first, so a NaN that neither side has touched counts as agreement. The negated
// comparison makes a NaN on just one side fail, which a plain "greater than" would let through.
template<class T>::testing::AssertionResult agree(const std::vector<T>& got, const std::vector<T>& want, bool exactly) {
  if (exactly) return same(got, want);
  for (size_t k = 0; k < got.size(); ++k)
    if (!same_bits(got[k], want[k]) && !(magnitude(got[k] - want[k]) <= 200 * epsilon<T> * (1 + magnitude(want[k]))))
      return ::testing::AssertionFailure() << "element " << k << ": " << written(got[k]) << ", " << written(want[k]);
  return ::testing::AssertionSuccess();
}

// Each row has blocks left of the diagonal one, some twice, then that one, which
// outweighs the others, then those right of it.
template<class T, class Int> struct solvable_blocks : awkward_blocks<T, Int> {
  using base_type = awkward_blocks<T, Int>;
  // The blocks that the base class made are dropped and the rows built anew. The first row gets
  // none on the left and the last none on the right, as `from` exceeds `to` there.
  solvable_blocks(inputs& in, int64_t rows, int64_t size, int64_t base) : base_type(in, rows, rows, size, base) {
    for (int64_t i = 0; i < rows; ++i) {
      this->row[i].clear();
      const auto add = [&](int64_t from, int64_t to) {
        for (int64_t n = from > to ? 0 : in.integer(0, 4); n > 0; --n) this->add(in, i, in.integer(from, to));
      };
      add(0, i - 1), this->add(in, i, i), add(i + 1, rows - 1);
      // Numbers k that are multiples of size + 1 lie on the diagonal of a block: 0, 4 and 8 for
      // blocks of 3. In the diagonal block these grow by 2, while all others shrink by .1 / size,
      // which keeps the solves well conditioned.
      for (auto& [column, at] : this->row[i])
        for (int64_t k = 0; k < size * size; ++k)
          at[k] = column == i && k % (size + 1) == 0 ? T{2} + at[k] : at[k] * real_of<T>(.1 / double(size));
    }
  }
  // The reader points into this object's arrays, so what is derived from it must be formed before
  // the next store changes them.
  core::block_reader<T, Int> read(bool by_columns) const {
    return {{this->base, this->values.data(), this->columns.data(), this->row_ptr.data(), this->row_ptr.data() + 1},
        this->rows, this->size, by_columns};
  }
};

// s := s - the block times z.
template<class T> void take(T* s, const std::vector<T>& block, const T* z, int64_t n, bool by_columns, bool derived) {
  // With derived data, blocks of 2 and 3 sum their products first and change s once. Otherwise s
  // is the start of the sum and takes the products in turn, which rounds differently.
  const bool single_sums = derived && (n == 2 || n == 3);
  const sum_order order = by_columns || n == 5 || single_sums || std::is_same_v<T, cfloat> ? sum_order{}
                          : is_complex<T> ? sum_order{1, 4, 4, join::in_order}
                                          : sum_order{2, 1, 2};
  for (int64_t r = 0; r < n; ++r) {
    // The products are negated, so that one summing function serves for a subtraction.
    const auto term = [&](int64_t k) { return -(block[r * n + k] * z[k]); };
    s[r] = single_sums ? s[r] + naive_sum<T>(
                                    order, n - 1, [&](int64_t k) { return term(k + 1); }, term(0))
                       : naive_sum<T>(order, n, term, s[r]);
  }
}
// Single complex blocks by rows, of 4 and of more than 5, are compared with a tolerance, since
// `take` doesn't follow their order of additions.
template<class T> bool is_free(int64_t n, bool by_columns) {
  return std::is_same_v<T, cfloat> && !by_columns && n > 3 && n != 5;
}

// The diagonal owns the arrays and the record just borrows their pointers, so the record may be
// used only while this object lives. The order of the three slots is fixed: reciprocals, factors,
// pivots.
template<class T, class Int> struct derived_data {
  core::own_block_diagonal<T, Int> diagonal;
  sparse_diagonal_record<T, Int> record{};
  explicit derived_data(const core::block_reader<T, Int>& a) {
    EXPECT_EQ(diagonal.form(a), sparse_ok);
    EXPECT_TRUE(diagonal.positions);
    void** const arrays = diagonal_arrays(record);
    arrays[0] = diagonal.reciprocals.get(), arrays[1] = diagonal.factors.get(), arrays[2] = diagonal.pivots.get();
  }
};

template<class T, class Int, class Lower, class Upper, class Whole>
void check_triangles(const Lower& lower_kernel, const Upper& upper_kernel, const Whole& whole) {
  inputs in(61);
  constexpr int64_t rows = 7;
  for (const int64_t n : sizes)
    for (int flags = 0; flags < 32; ++flags) {
      const bool by_columns = flags & 1, upper = flags & 2, unit = flags & 4, triangle = flags & 8, turned = flags & 16;
      SCOPED_TRACE("blocks of " + std::to_string(n) + ", case " + std::to_string(flags));
      solvable_blocks<T, Int> a(in, rows, n, n % 2);
      a.store(by_columns);
      const derived_data<T, Int> data(a.read(by_columns));
      const auto& record = data.record;
      // Stored again with just the numbers that a kernel may read, after the derived data were
      // taken from the whole matrix. Of a diagonal block that is the strict triangle for type 23,
      // whose diagonal comes from the reciprocals, and nothing for type 25, which uses the
      // factors. a.row keeps all numbers for the loops below.
      a.store(by_columns, [&](int64_t i, int64_t column, int64_t r, int64_t c) {
        return column == i ? triangle && (upper ? c > r : c < r) : upper == (column > i);
      });
      const Int* const diag_pos = data.diagonal.positions.get();
      const auto x = in.vector<T>(rows * n);
      const T alpha = in.next<T>();
      // Rows not yet solved are NaN, so a kernel that uses one too early spoils its result.
      std::vector<T> y(rows * n, not_a_number<T>());
      std::vector<Int> order;
      // Lower triangles are solved from the first row on, upper ones from the last: 6, 5, ... 0.
      // Each row then meets only unknowns that are already found.
      for (int64_t s = 0; s < rows; ++s) order.push_back(Int(upper ? rows - 1 - s : s));
      for (int64_t s = 0; s < rows; ++s) {
        const int64_t i = order[s];
        // The expected result starts from what the kernel has written so far, so rounding doesn't
        // pile up from row to row. As the whole of y is compared after each step, a write outside
        // row i shows as well.
        auto want = y;
        T* const own = want.data() + i * n;
        for (int64_t r = 0; r < n; ++r) own[r] = alpha * x[i * n + r];
        const std::vector<T>* diagonal = nullptr;
        for (const auto& [column, at] : a.row[i])
          if (column == i) diagonal = &at;
          else if (upper == (column > i)) take(own, at, want.data() + column * n, n, by_columns, true);
        // Type 23 substitutes inside the block, type 25 uses its factors, and a unit block of type
        // 25 needs nothing more. The letter for the factors is T by rows and N by columns, and
        // `turned` swaps them.
        if (triangle)
          for (int64_t k = 0; k < n; ++k) {
            const int64_t r = upper ? n - 1 - k : k;
            // Just the unknowns of this block that are already solved: those below r for a lower
            // triangle, those above r for an upper one.
            for (int64_t c = upper ? r + 1 : 0; c < (upper ? n : r); ++c)
              own[r] = own[r] - (*diagonal)[r * n + c] * own[c];
            if (!unit) own[r] = own[r] * data.diagonal.reciprocals[i * n + r];
          }
        else if (!unit)
          solve_with_factors<T>("TNNT"[2 * by_columns + turned], n, data.diagonal.factors.get() + i * n * n, n,
              data.diagonal.pivots.get() + i * n, {own, 1, n, 1});
        // A lower solve needs the start of each row and an upper one its end. The position of the
        // diagonal block is the other limit of the blocks to subtract.
        const Int* const bounds = a.row_ptr.data() + upper;
        // Without a triangle, odd steps pass 26 and even ones 25, and both must give the same
        // result. A unit solve gets no record at all, so it can't depend on derived data.
        EXPECT_EQ(0, (upper ? upper_kernel : lower_kernel)(unit, Int(s), n, by_columns, alpha, a.values.data(),
                         a.columns.data(), bounds, order.data(), diag_pos, x.data(), y.data(), a.base,
                         unit ? nullptr : &record, triangle ? 23 : 25 + (s & 1), turned));
        ASSERT_TRUE(agree(y, want, !is_free<T>(n, by_columns)));
      }

      // Blocks on the diagonal are taken whole here: the same as type 25 where that solves with the block itself.
      if (triangle || (!unit && turned == by_columns)) continue;
      // What gets here is unit or has the letter N above: by rows and turned, or by columns and
      // not turned. The diagonal block is now kept whole, since this solver gets no derived data,
      // unless it is unit and must not be read.
      a.store(by_columns,
          [&](int64_t i, int64_t column, int64_t, int64_t) { return column == i ? !unit : upper == (column > i); });
      std::vector<T> at_once(rows * n, not_a_number<T>());
      const auto solve = [&] {
        return whole(rows, n, by_columns, alpha, a.values.data(), a.columns.data(), a.row_ptr.data(),
            a.row_ptr.data() + 1, x.data(), at_once.data(), 50 + unit, a.base, upper ? 'U' : 'L');
      };
      // The first and then the second allocation fails. Each time the solver must return 2 and
      // leave the result untouched, so it has to get all its memory before it writes.
      for (const int request : {1, 2}) {
        core::qor_test_fail_allocation(request);
        EXPECT_EQ(2, solve());
        core::qor_test_fail_allocation(0);
        EXPECT_TRUE(same(at_once, std::vector<T>(rows * n, not_a_number<T>())));
      }
      EXPECT_EQ(0, solve());
      // Bits can agree only where no diagonal block is factored and both add in the same order.
      // Blocks of 2 and 3 are left out because the row kernels sum their products apart.
      EXPECT_TRUE(agree(at_once, y, unit && n != 2 && n != 3 && !is_free<T>(n, by_columns)));
    }
}
TEST(BsrSolves, Triangles) {
#define CHECK(p, T, w, Int)                                                                                     \
  check_triangles<T, Int>(qor_sparse_##p##_bsr_ntl_sv_ker_##w##_ry4, qor_sparse_##p##_bsr_ntu_sv_ker_##w##_ry4, \
      qor_sparse_##p##_bsr_nt_sv_noopt_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

TEST(BsrSolves, WithoutDerivedDataRowsNeedNoOrder) {
  // Two diagonal blocks, of which the last counts, between others; a row without one; an unknown letter.
  const double values[] = {9, 2, 3, 4, 5}, x[] = {8, 8, 8};
  // Row 0 holds 9 and 2, both in column 0. Row 1 holds just 3 in column 0. Row 2 holds its
  // diagonal 4 before the 5 in column 1, so the columns don't ascend.
  const int32_t columns[] = {0, 0, 0, 2, 1}, begin[] = {0, 2, 3}, end[] = {2, 3, 5};
  double y[3];
  const auto solve = [&](char uplo) {
    EXPECT_EQ(0, qor_sparse_d_bsr_nt_sv_noopt_i4_ry4(3, 1, 0, 1, values, columns, begin, end, x, y, 50, 0, uplo));
    return std::vector<double>(y, y + 3);
  };
  // The later diagonal block counts: 8 / 2 = 4. Row 1 has none and isn't divided: 8 - 12 = -4. Row
  // 2 gives (8 + 20) / 4 = 7.
  EXPECT_EQ(solve('L'), (std::vector<double>{4, 8 - 3 * 4, (8 - 5 * -4) / 4.}));
  // No row has a block right of its diagonal, so each is just 8 divided by its diagonal, if there
  // is one.
  EXPECT_EQ(solve('U'), (std::vector<double>{4, 8, 2}));
  // A small l is not taken for L: the result is that of the upper triangle.
  EXPECT_EQ(solve('l'), (std::vector<double>{4, 8, 2}));
}

TEST(BsrSolves, ProductsThatCancelLeaveNegativeZeros) {
  const int32_t columns[] = {0}, begin[] = {0, 0}, order[] = {1}, diag_pos[] = {0, 1};
  for (const int32_t layout : {0, 1}) {
    // Row 1 gets -0 - (1 * 1 + 1 * -1) = -0 - 0 = -0. Adding negated products instead would give
    // -0 + 0 = 0.
    const double ones[] = {1, 1, 1, 1}, x[] = {0, 0, -0., -0.};
    double y[] = {1, -1, 7, 7};
    qor_sparse_d_bsr_ntl_sv_ker_i4_ry4(
        1, 0, 2, layout, 1, ones, columns, begin, order, diag_pos, x, y, 0, nullptr, 25, 0);
    EXPECT_TRUE(same(y + 2, x + 2, 2)) << layout;
  }
  // The square of 1 + i is 2i, whose real part 1 - 1 is 0. Subtracted as a whole it leaves -0,
  // while subtracting its two parts in turn would end in 0.
  const cdouble one = {1, 0}, block = {1, 1}, x[] = {{}, {-0., 0}};
  cdouble y[] = {{1, 1}, {7, 7}};
  qor_sparse_z_bsr_ntl_sv_ker_i4_ry4(1, 0, 1, 1, one, &block, columns, begin, order, diag_pos, x, y, 0, nullptr, 25, 0);
  EXPECT_TRUE(same_bits(y[1], cdouble{-0., -2}));
}

template<class T, class Int, class One, class Several> void check_diagonal(const One& one, const Several& several) {
  inputs in(63);
  // The leading dimension is one block longer than a column, which leaves a gap that the kernels
  // must not touch.
  constexpr int64_t rows = 4, count = 5, ld = rows + 1;
  for (const int64_t n : sizes) {
    solvable_blocks<T, Int> a(in, rows, n, 0);
    a.store(false);
    const derived_data<T, Int> data(a.read(false));
    const T alpha = in.next<T>();
    const auto x = in.vector<T>(ld * n * count);
    // The results start as a copy of x, so the gap between the columns can be compared with x at
    // the end.
    auto columns = x, by_rows = std::vector<T>(rows * n * count), across = by_rows;
    for (int64_t j = 0; j < count; ++j)
      for (int64_t r = 0; r < rows * n; ++r) by_rows[r * count + j] = x[j * ld * n + r];
    for (int64_t i = 0; i < rows; ++i) {
      // The same right-hand sides are solved by columns with 102 and by rows with 101, and both
      // are compared with the single solves below.
      several(i, ld, n, 102, count, alpha, x.data(), columns.data(), &data.record);
      several(i, ld, n, 101, count, alpha, by_rows.data(), across.data(), &data.record);
    }
    for (int64_t j = 0; j < count; ++j)
      for (const char trans : {'T', 'C', 'N'}) {
        std::vector<T> y(rows * n), got(columns.begin() + j * ld * n, columns.begin() + j * ld * n + rows * n);
        for (int64_t i = 0; i < rows; ++i) {
          // Odd rows pass a capital letter and even ones a small letter, since setting bit 0x20
          // turns T into t. Both must be understood.
          one(i % 2 ? trans : char(trans | 0x20), i, n, alpha, 0, x.data() + j * ld * n, y.data(), &data.record);
          // The solution is checked by multiplying it with the block, its transpose or its
          // conjugate transpose, which must give back alpha x. Blocks off the diagonal fail the
          // condition of the loop at once.
          for (const auto& [column, at] : a.row[i])
            for (int64_t r = 0; column == i && r < n; ++r) {
              T sum{};
              for (int64_t k = 0; k < n; ++k)
                sum = sum + (trans == 'N'      ? at[r * n + k]
                                : trans == 'T' ? at[k * n + r]
                                               : conj(at[k * n + r])) *
                                y[i * n + k];
              ASSERT_LE(magnitude(sum - alpha * x[j * ld * n + i * n + r]), 100 * epsilon<T>) << trans << n;
            }
        }
        // The kernel for several columns takes no letter, so it is compared with N alone. There
        // the bits must agree, not just the residual.
        if (trans != 'N') continue;
        EXPECT_TRUE(same(got, y)) << "columns, blocks of " << n;
        for (int64_t r = 0; r < rows * n; ++r) got[r] = across[r * count + j];
        EXPECT_TRUE(same(got, y)) << "rows, blocks of " << n;
      }
    EXPECT_TRUE(same(columns.data() + rows * n, x.data() + rows * n, n)) << "between the columns";
  }
}
TEST(BsrSolves, DiagonalBlocks) {
#define CHECK(p, T, w, Int) \
  check_diagonal<T, Int>(qor_sparse_##p##_bsr_ntd_sv_ker_##w##_ry4, qor_sparse_##p##_bsr_ntd_sm_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Row r of a block times x, as sweeps sum it.
enum class sweep { smoother, smoother_correction, fused };
// Real double sums begin with their first product, the others with a zero, and that shows in the
// sign of a zero sum. lead_of(x) makes the order depend on where x stands in memory.
template<class T> T row_times(int64_t n, const T* block, const T* x, int64_t r, sweep kind) {
  const bool single = std::is_same_v<T, float>, fused = kind == sweep::fused;
  sum_order order{};
  if (single && fused && n == 4) order = {1, 4, 4, join::pairs};
  if (single && fused && n >= 8) order = {4, r % 2 ? 1 : 2, 8, join::pairs, join::halves, leftover::one_by_one, true};
  if (std::is_same_v<T, cdouble> && (kind == sweep::smoother_correction || (n % 2 == 1 && r == n - 1)))
    order = {1, 4, 4, join::in_order};
  const auto term = [&](int64_t k) { return block[r * n + k] * x[k]; };
  if (std::is_same_v<T, double>) return naive_sum<T>(order, n - 1, [&](int64_t k) { return term(k + 1); }, term(0));
  return naive_sum<T>(order, n, term, T{}, lead_of(x));
}
// Tells where row_times follows the kernels to the last bit. A tolerance remains for real blocks
// from 8 on, except in fused single sweeps, and for single complex ones other than fused blocks of
// 4.
template<class T> bool is_exact(int64_t n, sweep kind) {
  const bool fused = kind == sweep::fused;
  if (std::is_same_v<T, cfloat>) return fused && n == 4;
  return std::is_same_v<T, cdouble> || n < 8 || (std::is_same_v<T, float> && fused);
}

// Both sweeps of a range, written out. Fused ones of complex types leave x alone on the way down.
template<class T, class Int> struct naive_sweeps {
  const solvable_blocks<T, Int>& a;
  const T* inverse;
  sweep kind;
  // Upward sweeps leave out columns from `limit` on. By default that is the number of rows, so
  // none is left out.
  int64_t n = a.size, limit = a.rows;

  void lower(int64_t start, int64_t end, std::vector<T>& y, std::vector<T>& x) const {
    // x of a row is the inverse of its diagonal block times y, so it may be set only once all
    // products are subtracted from that y.
    const auto set = [&](int64_t i) {
      if (kind == sweep::fused && is_complex<T>) return;
      for (int64_t r = 0; r < n; ++r) x[i * n + r] = row_times(n, inverse + i * n * n, y.data() + i * n, r, kind);
    };
    set(0);
    // Row 0 has nothing on its left, so its x is set before the loop whatever the range, even for
    // an empty one. For rows 2 to 5, row 1 keeps the x that it was given.
    for (int64_t i = start; i < end; ++i) {
      for (const auto& [column, at] : a.row[i])
        for (int64_t r = 0; column < i && r < n; ++r)
          y[i * n + r] = y[i * n + r] - row_times(n, at.data(), x.data() + column * n, r, kind);
      set(i);
    }
  }
  void upper(int64_t start, int64_t end, std::vector<T>& x, std::vector<T>& sum) const {
    const std::vector<T> zeros(n + 2);
    // Rows go from the last to the first, because each one needs the corrected x of the rows after
    // it.
    for (int64_t i = end - 1; i >= start; --i) {
      auto storage = zeros;
      T* const work = storage.data();
      // A row without blocks to the right keeps x as it is. Subtracting a product with a cleared
      // sum could turn -0 into 0, as -0 - (-0) is 0.
      bool any = false;
      for (const auto& [column, at] : a.row[i])
        if (column > i && column < limit) {
          any = true;
          for (int64_t r = 0; r < n; ++r) work[r] = work[r] + row_times(n, at.data(), x.data() + column * n, r, kind);
        }
      const sweep with = kind == sweep::fused ? kind : sweep::smoother_correction;
      for (int64_t r = 0; r < n; ++r) {
        if (any) x[i * n + r] = x[i * n + r] - row_times(n, inverse + i * n * n, work, r, with);
        // The corrected x is added to the running sum for each row of the range, also where there
        // was nothing to correct.
        sum[i * n + r] = sum[i * n + r] + x[i * n + r];
      }
    }
  }
};

// The inverse of a real fused sweep: any object with a kernel will do.
template<class T> void naive_object(const gemm_jit_object<T>* object, const T* a, const T* b, T* c) {
  // The result overwrites c and is not added to it. The block is square, so m is both the number
  // of rows and the length of a row.
  for (int64_t r = 0; r < object->m; ++r) c[r] = row_times(object->m, a, b, r, sweep::fused);
}

template<class T, class Int, class Lower, class Upper, class FusedLower, class FusedUpper>
void check_sweeps(
    const Lower& lower, const Upper& upper, const FusedLower& fused_lower, const FusedUpper& fused_upper) {
  inputs in(67);
  constexpr int64_t rows = 8;
  for (const int64_t n : sizes)
    for (const auto& [start, end] : {std::pair<Int, Int>{0, rows}, {2, 6}, {3, 3}, {5, 2}}) {
      SCOPED_TRACE("blocks of " + std::to_string(n) + ", rows from " + std::to_string(start));
      solvable_blocks<T, Int> a(in, rows, n, n % 2);
      a.store(false);
      // The inverses and the lists of the fused sweeps are formed from the whole matrix, so this
      // must come before `only` stores it with one side alone.
      core::own_block_smoother<T, Int> data;
      ASSERT_EQ(data.form(a.read(false)), sparse_ok);
      const T* const inverse = data.inverse.get();
      const auto y = in.vector<T>(rows * n), x = in.vector<T>(rows * n);
      auto got_y = y, got_x = x, want_y = y, want_x = x;
      // Leaves just the blocks that the sweep may read. On the right the last column is left out
      // as well, to match the limit of rows - 1 passed to the upper smoother.
      const auto only = [&](bool right) {
        a.store(false, [&](int64_t i, int64_t column, int64_t, int64_t) {
          return right ? column > i && column < rows - 1 : column < i;
        });
      };
      // After each comparison both pairs of vectors go back to the starting values, so no sweep
      // builds on the result of another.
      const auto check = [&](sweep kind, const char* what) {
        EXPECT_TRUE(agree(got_x, want_x, is_exact<T>(n, kind))) << what;
        EXPECT_TRUE(agree(got_y, want_y, is_exact<T>(n, kind))) << what;
        got_y = want_y = y, got_x = want_x = x;
      };
      const naive_sweeps<T, Int> smoother{a, inverse, sweep::smoother, n, rows - 1};
      only(false), smoother.lower(start, end, want_y, want_x);
      EXPECT_EQ(0, lower(start, end, inverse, n, 0, a.values.data(), a.row_ptr.data(), a.columns.data(), got_y.data(),
                       got_x.data()));
      check(sweep::smoother, "lower");
      only(true), smoother.upper(start, end, want_x, want_y);
      EXPECT_EQ(0, upper(start, end, rows - 1, inverse, n, 0, a.values.data(), a.row_ptr.data(), a.columns.data(),
                       got_x.data(), got_y.data()));
      check(sweep::smoother, "upper");

      const naive_sweeps<T, Int> fused{a, inverse, sweep::fused};
      fused.lower(start, end, want_y, want_x);
      // The lists begin where the sweep does.
      const auto run = [&](bool right, const auto& kernel, auto& first, auto& second, auto... more) {
        const Int* const counts = data.lists[right].get();
        int64_t before = 0;
        // Counts the blocks to skip before the sweep's first row. Downward lists begin with row 0,
        // upward ones with the last row: for rows 2 to 5 of 8 those are the blocks of rows 0 and
        // 1, or of rows 7 and 6.
        for (int64_t i = 0; i < rows; ++i) before += (right ? i >= end : i < start) ? counts[i] : 0;
        EXPECT_EQ(0, kernel(start, end, inverse, n, 0, 0, data.values[right].get() + before * n * n, counts,
                         counts + rows + before, first.data(), second.data(), more...));
      };
      std::vector<T> work(2 * n);
      // Complex kernels take no record. Real ones need one with a gemm object, and as the record
      // only points to it, both of their sweeps run inside the block where it lives.
      if constexpr (is_complex<T>) run(false, fused_lower, got_y, got_x);
      else {
        gemm_jit_object<T> object{'C', 'T', 'N', n, 1, n, n, n, n, 1, 0, naive_object<T>};
        sparse_jit_solve_data<Int> record{};
        record.gemm = &object;
        run(false, fused_lower, got_y, got_x, &record);
        check(sweep::fused, "fused lower");
        fused.upper(start, end, want_x, want_y);
        run(true, fused_upper, got_x, got_y, work.data(), &record);
      }
      if constexpr (is_complex<T>) {
        check(sweep::fused, "fused lower");
        fused.upper(start, end, want_x, want_y);
        run(true, fused_upper, got_x, got_y, work.data());
      }
      check(sweep::fused, "fused upper");
      // The upward sweep collects its sums in the first n numbers of the work array. It gets them
      // cleared and must hand them back cleared.
      EXPECT_TRUE(same(work.data(), std::vector<T>(n).data(), n));
    }
}
TEST(BsrSolves, Sweeps) {
#define CHECK(p, T, w, Int)                                                           \
  check_sweeps<T, Int>(qor_sparse_##p##_bsr_ng_lu_smoother_lower_solve_def_##w##_ry4, \
      qor_sparse_##p##_bsr_ng_lu_smoother_upper_solve_def_##w##_ry4,                  \
      qor_sparse_##p##_bsr_ng_fused_lower_solve_##w##_ry4, qor_sparse_##p##_bsr_ng_fused_upper_solve_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// -0 - (-0) is 0: no zero stands before the products.
template<class T, class Kernel, class... More> void check_negative_sums(const Kernel& sweep_down, const More&... more) {
  // Each product is -0 * 1 = -0 and so is their sum, which makes y equal to -0 - (-0) = 0. A sum
  // that starts from zero would be 0 and leave y at -0. The same block serves as inverse and as
  // value, since just y is compared.
  const std::vector<T> block(16, T{-0.f}), x(4, T{1});
  auto y = std::vector<T>(4, T{-0.f}), own_x = x;
  const int32_t count = 1, column = 0;
  sweep_down(0, 1, block.data(), 4, 0, 0, block.data(), &count, &column, y.data(), own_x.data(), more...);
  EXPECT_TRUE(same(y, std::vector<T>(4)));
}
TEST(BsrSolves, FusedSweepsOfBlocksOfFourBeginWithAProduct) {
  gemm_jit_object<float> object{'C', 'T', 'N', 4, 1, 4, 4, 4, 4, 1, 0, naive_object<float>};
  sparse_jit_solve_data<int32_t> record{};
  record.gemm = &object;
  check_negative_sums<float>(qor_sparse_s_bsr_ng_fused_lower_solve_i4_ry4, &record);
  check_negative_sums<cfloat>(qor_sparse_c_bsr_ng_fused_lower_solve_i4_ry4);
  check_negative_sums<cdouble>(qor_sparse_z_bsr_ng_fused_lower_solve_i4_ry4);
}

TEST(BsrSolves, UpperSmootherWithoutMemoryChangesNothing) {
  constexpr int32_t n = 2;
  const std::vector<double> block(n * n, 1.);
  // The only row has no blocks, so x isn't corrected and the sum just grows by it.
  const int32_t rows_ptr[] = {0, 0};
  std::vector<double> x(n, 2.), sum(n, 3.);
  const auto smooth = [&] {
    return qor_sparse_d_bsr_ng_lu_smoother_upper_solve_def_i4_ry4(
        0, 1, 1, block.data(), n, 0, block.data(), rows_ptr, rows_ptr, x.data(), sum.data());
  };
  // The failed call must return 2 with the sum still 3. The same call with memory then gives 3 + 2
  // = 5, which a partial first update would have spoiled.
  core::qor_test_fail_allocation(1);
  EXPECT_EQ(2, smooth());
  core::qor_test_fail_allocation(0);
  EXPECT_EQ(sum[0], 3);
  EXPECT_EQ(0, smooth());
  EXPECT_EQ(sum[n - 1], 5);
}

}  // namespace
}  // namespace qor
