// Row solves, dense blocks, Gauss-Seidel steps, smoothers and bands against loops that follow their order of additions.
#include "qor_sparse_solves.h"

#include "awkward_matrix.h"
#include "core/test_control.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

// a / d as the types divide: single complex in double, double complex by one reciprocal.
template<class T> T naive_quotient(T a, T d, bool one_reciprocal = std::is_same_v<T, cdouble>) {
  if constexpr (!is_complex<T>) return a / d;
  else {
    using R = real_of<T>;
    const auto x = widen(a), y = widen(d);
    // This is a times the conjugate of d, over |d| squared. For a = 1+2i and d = 3+4i, square is
    // 25, re is 11 and im is 2, so the quotient is 0.44+0.08i.
    const auto square = y.re * y.re + y.im * y.im, re = x.re * y.re + x.im * y.im, im = x.im * y.re - x.re * y.im;
    // Rounding 1 / square first and then multiplying can differ in the last bits from dividing
    // twice, so the two forms aren't interchangeable here.
    if (one_reciprocal) return {R(re * (1 / square)), R(im * (1 / square))};
    return {R(re / square), R(im / square)};
  }
}

// The order of additions that the row kernels follow for T, handed to naive_sum so that its
// rounding matches theirs. Double complex falls through to a value-initialized sum_order.
template<class T> sum_order row_order() {
  if (std::is_same_v<T, float>) return {4, 2, 8, join::pairs, join::halves, leftover::one_by_one, true};
  if (std::is_same_v<T, double>) return {2, 3, 8, join::in_order, join::halves, leftover::one_by_one, true};
  if (std::is_same_v<T, cfloat>) return {2, 1, 8, join::pairs, join::halves, leftover::second_round, true};
  return {};
}

// One row between NaNs, with every count of entries on both sides of its diagonal, on every place in 16 bytes.
template<class T, class Int, class Lower, class Upper> void check_rows(const Lower& lower, const Upper& upper) {
  inputs in(1);
  // With up to 25 entries a side, the lower ones reach down to column 0 and the upper ones up to
  // column 50, both inside the 60 columns.
  constexpr int64_t size = 60, r = 25;
  const auto rhs = in.vector<T>(size);
  const T alpha = in.next<T>();
  for (int64_t count = 0; count <= r; ++count)
    for (int lead = 0; lead < 4; ++lead)
      for (const bool stored : {true, false})
        for (const Int base : {0, 1}) {
          // A row without a stored diagonal is solved as a unit triangle, with 1 as its divisor.
          const int64_t unit = !stored;
          // The NaNs in front shift the row by lead elements, and reading one of them would spoil
          // the sum.
          std::vector<T> values(lead, not_a_number<T>());
          std::vector<Int> columns(lead, Int(r + base));  // what lies outside the row looks like its diagonal
          const auto add = [&](int64_t column, T v) { columns.push_back(Int(column + base)), values.push_back(v); };
          for (int64_t k = 0; k < count; ++k) add(r - count + k, in.next<T>());
          // Without a stored diagonal this is the index of whatever comes next, the first upper
          // entry or the closing NaN, so a kernel told unit must not divide by it.
          const auto diagonal = Int(values.size());
          if (stored) add(r, T{2} + in.next<T>());
          const auto from = int64_t(values.size());
          for (int64_t k = 0; k < count; ++k) add(r + 1 + k, in.next<T>());
          const auto end = Int(values.size());
          add(r, not_a_number<T>());

          // Row 25 is reached through order[3], as the kernels get place 3 and not the row. The
          // bounds carry the base but diag_pos doesn't: with lead 2, count 3, a stored diagonal
          // and base 1, start_of is 3, diag_pos is 5 and end_of is 10.
          std::vector<Int> start_of(size), end_of(size), order(size), diag_pos(size);
          order[3] = r, start_of[r] = lead + base, end_of[r] = end + base, diag_pos[r] = diagonal;
          const auto solved = in.vector<T>(size);
          // Runs one kernel on a copy of solved and compares it with the plain loop. The lower
          // kernel is given the row's start and the upper one its end; the other limit of its
          // entries has to come from diag_pos.
          const auto check = [&](const auto& kernel, int64_t first, const std::vector<Int>& bounds, const char* side) {
            auto x = solved, want = solved;
            EXPECT_EQ(0, kernel(Int(unit), 3, as_scalar(alpha), values.data(), columns.data(), bounds.data(),
                             order.data(), diag_pos.data(), rhs.data(), x.data(), base));
            // The sum starts from alpha * rhs[r] and adds negated products, so it is the
            // right-hand side minus the row's known part.
            const T rest = naive_sum<T>(
                row_order<T>(), count,
                [&](int64_t k) { return -(values[first + k] * solved[columns[first + k] - base]); }, alpha * rhs[r],
                lead_of(values.data() + first));
            // Just x[r] may change. Comparing whole vectors also catches a write to another
            // element.
            want[r] = naive_quotient(rest, unit ? T{1} : values[diagonal]);
            EXPECT_TRUE(same(x, want)) << side << ", " << count << " entries, lead " << lead << ", stored " << stored;
          };
          check(lower, lead, start_of, "lower");
          check(upper, from, end_of, "upper");
        }
}
TEST(SparseSolves, RowsOfTriangles) {
// p and w are pasted into the kernels' names, while T and Int choose the matching types for the
// check.
#define CHECK(p, T, w, Int) \
  check_rows<T, Int>(qor_sparse_##p##_csr_ntl_sv_ker_##w##_ry4, qor_sparse_##p##_csr_ntu_sv_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Divides a single right-hand side by its diagonal entry, plain and conjugated. The two null
// pointers show that neither kernel needs more of the matrix than values and diag_pos.
template<class T, class Int, class Plain, class Conjugated>
void check_diagonal(const Plain& plain, const Conjugated& conjugated) {
  inputs in(2);
  const T alpha = in.next<T>(), values[] = {not_a_number<T>(), T{2} + in.next<T>()}, rhs[] = {{}, in.next<T>()};
  // Entry 0 holds a position before the array and values[0] is NaN, so reading the wrong row or
  // value would show.
  const Int diag_pos[] = {-1, 1};
  for (const Int unit : {0, 1}) {
    T x[] = {{}, T{7}};
    const T divisor = unit ? T{1} : values[1];
    EXPECT_EQ(0, plain(unit, 1, as_scalar(alpha), values, nullptr, nullptr, diag_pos, rhs, x));
    EXPECT_TRUE(same(x[1], naive_quotient(alpha * rhs[1], divisor)));
    x[1] = T{7};
    EXPECT_EQ(0, conjugated(unit, 1, as_scalar(alpha), values, nullptr, nullptr, diag_pos, rhs, x));
    // For real types the conjugated kernel returns 0 and leaves x alone, hence the 7 put back
    // above. For complex types it divides by the conjugate through one reciprocal, in single
    // precision too, unlike the plain kernel.
    EXPECT_TRUE(same(x[1], is_complex<T> ? naive_quotient(alpha * rhs[1], conj(divisor), true) : T{7}));
  }
}
TEST(SparseSolves, RowsOfDiagonals) {
#define CHECK(p, T, w, Int) \
  check_diagonal<T, Int>(qor_sparse_##p##_csr_ntd_sv_ker_##w##_ry4, qor_sparse_##p##_csr_ctd_sv_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Substitution in an n by n block stored by columns, with element (r, c) at c * n + r. The
// diagonal comes as inverses in a separate array, so the solve multiplies where the row kernels
// divide.
template<class T, class Kernel> void check_dense(const Kernel& kernel, int64_t n, bool lower) {
  inputs in(3);
  auto block = in.vector<T>(n * n), inv_diag = in.vector<T>(n), x = in.vector<T>(n);
  // Smaller values off the diagonal slow the growth of the results over up to 64 steps of
  // substitution.
  for (T& v : block) v = v * real_of<T>(.2);
  for (int64_t c = 0; c < n; ++c)
    for (int64_t r = 0; r < n; ++r)
      if (lower ? r <= c : r >= c) block[c * n + r] = not_a_number<T>();
  const auto rhs = x;
  std::vector<T> want(n), apart(n);
  for (int64_t step = 0; step < n; ++step) {
    const int64_t r = lower ? step : n - 1 - step;
    T rest = rhs[r];
    // Solved unknowns are subtracted in the order they were found. In the upper block of 8, step 2
    // solves row 5 and subtracts column 7, then column 6.
    for (int64_t k = 0; k < step; ++k) {
      const int64_t c = lower ? k : n - 1 - k;
      rest = rest - block[c * n + r] * want[c];
    }
    want[r] = rest * inv_diag[r];
  }
  // The right-hand side and the result may be the same array; the second call keeps them apart and
  // must give equal values.
  kernel(block.data(), x.data(), x.data(), inv_diag.data());
  kernel(block.data(), rhs.data(), apart.data(), inv_diag.data());
  EXPECT_TRUE(same(x, want)) << n << " in place";
  EXPECT_TRUE(same(apart, want)) << n;
}
TEST(SparseSolves, DenseBlocks) {
#define CHECK(p, T, w, Int)                                             \
  check_dense<T>(qor_sparse_##p##_dense_l_sv8x8_##w##_ry4, 8, true);    \
  check_dense<T>(qor_sparse_##p##_dense_u_sv8x8_##w##_ry4, 8, false);   \
  check_dense<T>(qor_sparse_##p##_dense_l_sv64x64_##w##_ry4, 64, true); \
  check_dense<T>(qor_sparse_##p##_dense_u_sv64x64_##w##_ry4, 64, false);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// A diagonal that outweighs its row, stored twice: the last one counts. NaN fills the triangle that isn't named.
template<class T, class Int> awkward_matrix<T, Int> half_stored(inputs& in, int64_t n, int64_t base, bool lower) {
  awkward_matrix<T, Int> a(in, n, n, base);
  for (int64_t r = 0; r < n; ++r) {
    auto& row = a.row[r];
    // Diagonal entries that the matrix came with go first, so that exactly the two added below
    // remain.
    std::erase_if(row, [&](const auto& e) { return e.column == r; });
    for (auto& e : row) e.value = lower == (e.column < r) ? e.value * real_of<T>(.05) : not_a_number<T>();
    // The NaN goes to the front and the usable diagonal somewhere behind it, so a kernel that
    // stops at the first diagonal entry it meets gets NaN.
    row.insert(row.begin(), {r, not_a_number<T>()});
    row.insert(row.begin() + 1 + in.integer(0, int64_t(row.size()) - 1), {r, T{2} + in.next<T>()});
  }
  a.store();
  return a;
}

// One symmetric Gauss-Seidel step on a symmetric matrix of which one triangle is stored: mode 40
// uses the lower one, 41 and 42 the upper. With diagonal {2, 2}, 1 off the diagonal, rhs {1, 1},
// alpha 1 and start {1, 1}, the forward sweep gives {0, 0.5}, the backward one {0.25, 0.5}, and
// the product is {1, 1.25}.
template<class T, class Int, class Step, class StepAndProduct>
void check_gauss_seidel(const Step& step, const StepAndProduct& step_and_product) {
  inputs in(4);
  for (const int64_t n : {0, 1, 2, 23})
    for (const int32_t mode : {40, 41, 42})
      for (const Int base : {0, 1}) {
        const bool lower = mode == 40;
        const auto a = half_stored<T, Int>(in, n, base, lower);
        const auto rhs = in.vector<T>(n), start = in.vector<T>(n);
        const T alpha = in.next<T>();
        const sparse_matrix_descr descr{0, mode, 0};

        std::vector<T> x(n), diag(n), total(n), y(n);
        // Visits the named triangle without the diagonal, in stored order, so the NaNs of the
        // other side stay out of the reference.
        const auto entries = [&](int64_t r, const auto& visit) {
          for (const auto& e : a.row[r])
            if (lower ? e.column < r : e.column > r) visit(e.column, e.value);
        };
        // gather multiplies the stored triangle by x row by row; spread multiplies its transpose,
        // the half that isn't stored, by sending x[r] to the columns of row r.
        const auto gather = [&](std::vector<T>& to) {
          for (int64_t r = 0; r < n; ++r) entries(r, [&](int64_t c, T v) { to[r] = v * x[c] + to[r]; });
        };
        const auto spread = [&](std::vector<T>& to) {
          for (int64_t r = 0; r < n; ++r) entries(r, [&](int64_t c, T v) { to[c] = x[r] * v + to[c]; });
        };
        for (int64_t r = 0; r < n; ++r) {
          x[r] = alpha * start[r];
          // No break here: a later diagonal entry overwrites an earlier one, which makes the last
          // one count.
          for (const auto& e : a.row[r])
            if (e.column == r) diag[r] = e.value;
        }
        for (const bool forward : {true, false}) {
          std::fill(total.begin(), total.end(), T{});
          // The half of the matrix that this sweep doesn't solve with is applied to the old x.
          // This has to finish before the next loop overwrites x with the right-hand side.
          forward == lower ? spread(total) : gather(total);
          for (int64_t r = 0; r < n; ++r) x[r] = rhs[r] - total[r];
          for (int64_t k = 0; k < n; ++k) {
            const int64_t r = forward ? k : n - 1 - k;
            // When the sweep's direction suits the stored triangle, row r holds the unknowns
            // already solved, and they are subtracted before the division.
            if (forward == lower) entries(r, [&](int64_t c, T v) { x[r] = x[r] - v * x[c]; });
            x[r] = naive_quotient(x[r], diag[r]);
            // Otherwise the row holds the unknowns still to come, so the fresh x[r] is subtracted
            // from them right after the division.
            if (forward != lower) entries(r, [&](int64_t c, T v) { x[c] = x[c] - x[r] * v; });
          }
        }
        for (int64_t r = 0; r < n; ++r) {
          T sum{};
          entries(r, [&](int64_t c, T v) {
            // Real types collect the row's own products in a separate sum and join it to y[r] at
            // the end, while complex types add straight into y[r]. The results are equal but for
            // rounding, which the comparison follows.
            T& own = is_complex<T> ? y[r] : sum;
            own = own + x[c] * v;
            y[c] = y[c] + x[r] * v;
          });
          y[r] = (is_complex<T> ? y[r] : sum + y[r]) + x[r] * diag[r];
        }

        auto got = start, again = start;
        // Starting from NaN shows that the product is written anew and not added to what was
        // there.
        std::vector<T> product(n, not_a_number<T>());
        EXPECT_EQ(0, step(Int(n), base, a.value_array(), a.begin.data(), a.end.data(), a.column_array(),
                         as_scalar(alpha), rhs.data(), got.data(), &descr));
        EXPECT_EQ(0, step_and_product(Int(n), base, a.value_array(), a.begin.data(), a.end.data(), a.column_array(),
                         as_scalar(alpha), rhs.data(), again.data(), product.data(), &descr));
        EXPECT_TRUE(same(got, x)) << "order " << n << ", mode " << mode;
        EXPECT_TRUE(same(again, x)) << "order " << n << ", mode " << mode;
        EXPECT_TRUE(same(product, y)) << "order " << n << ", mode " << mode;
      }
}
TEST(SparseSolves, GaussSeidelSteps) {
#define CHECK(p, T, w, Int)   \
  check_gauss_seidel<T, Int>( \
      qor_sparse_##p##_csr__g_n_symgs_def_##w##_ry4, qor_sparse_##p##_csr__g_n_symgs_mv_def_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Without memory nothing changes; a row without a diagonal is noticed when those before it, and x there, are scaled.
TEST(SparseSolves, GaussSeidelStepsThatFail) {
  // Row 1 holds a single entry, in column 0, and thus has no diagonal. The other two rows have
  // theirs.
  const double values[] = {2, 1, 2}, rhs[] = {1, 1, 1};
  const int32_t begin[] = {0, 1, 2}, end[] = {1, 2, 3}, columns[] = {0, 0, 2};
  const sparse_matrix_descr descr{21, 40, 50};
  const auto run = [&](std::vector<double>& x) {
    return qor_sparse_d_csr__g_n_symgs_def_i4_ry4(3, 0, values, begin, end, columns, 3, rhs, x.data(), &descr);
  };
  std::vector<double> x{1, 1, 1};
  const int64_t blocks = core::qor_test_blocks_in_use();
  // Either failed request must give status 2 with x as it was, so both requests have to come
  // before x is scaled.
  for (const int request : {1, 2}) {
    core::qor_test_fail_allocation(request);
    EXPECT_EQ(2, run(x));
    EXPECT_EQ((std::vector<double>{1, 1, 1}), x);
  }
  core::qor_test_fail_allocation(0);
  EXPECT_EQ(3, run(x));
  // With alpha 3, x[0] and x[1] are already scaled when row 1 is found to lack its diagonal; x[2]
  // isn't reached.
  EXPECT_EQ((std::vector<double>{3, 3, 1}), x);
  // The count taken before the failures must be back, so no path that returns early may keep a
  // block.
  EXPECT_EQ(blocks, core::qor_test_blocks_in_use());
}

template<class T, class Int, class Kernel> void check_plain_smoother(const Kernel& kernel) {
  inputs in(5);
  constexpr int64_t n = 30;
  const awkward_matrix<T, Int> a(in, n, n, 0, false);
  const auto rhs = in.vector<T>(n);
  auto diag = in.vector<T>(n), x = in.vector<T>(n), want = x;
  for (T& d : diag) d = d + T{9};
  // Solves row r in place from the current want, so rows done earlier in the sweep count with
  // their new values. Entries in column r are subtracted like the others, as the divisor comes
  // from diag.
  const auto solve = [&](int64_t r) {
    const auto term = [&](int64_t k) { return -(a.row[r][k].value * want[a.row[r][k].column]); };
    want[r] = naive_quotient(naive_sum<T>({1, 2, 2}, int64_t(a.row[r].size()), term, rhs[r]), diag[r]);
  };
  for (int64_t r = 0; r < n; ++r) solve(r);
  for (int64_t r = n; r-- > 0;) solve(r);
  // The range 5 to 35 names 30 rows, but the arrays begin with the first of them, so the kernel
  // must index from the start of the range.
  EXPECT_EQ(0,
      kernel(5, 5 + n, nullptr, diag.data(), a.values.data(), a.begin.data(), a.columns.data(), x.data(), rhs.data()));
  EXPECT_TRUE(same(x, want));
}

// Rows here have two parts, near and far, with their counts in bytes and their columns as 16-bit
// offsets. The sweep runs forward and then backward, updating x in place.
template<class T, class Int, class Kernel> void check_compact_smoother(const Kernel& kernel) {
  inputs in(6);
  constexpr int64_t n = 40, behind = 5;  // values that only far entries read
  std::vector<uint8_t> near(n), far(n);
  std::vector<int16_t> offsets;
  std::vector<int64_t> column;
  for (int64_t r = 0; r < n; ++r) {
    // Row 7 has 200 near and 55 far entries, a count beyond the signed byte range and a total of
    // 255.
    near[r] = uint8_t(r == 7 ? 200 : in.integer(0, 20)), far[r] = uint8_t(r == 7 ? 55 : in.integer(0, 20));
    for (int k = 0; k < near[r] + far[r]; ++k) {
      column.push_back(in.integer(0, k < near[r] ? n - 1 : n + behind - 1));
      // Near offsets count from the row and far ones from n. In row 12, near column 5 is stored as
      // -7; far column 43 is stored as 3 in any row.
      offsets.push_back(int16_t(column.back() - (k < near[r] ? r : n)));
    }
  }
  const auto values = in.vector<T>(int64_t(column.size())), rhs = in.vector<T>(n);
  auto diag = in.vector<T>(n), x = in.vector<T>(n + behind), want = x;
  for (T& d : diag) d = d + T{99};

  constexpr int sums = is_complex<T> ? 4 : 8;
  int64_t first = 0;
  const auto solve = [&](int64_t r) {
    T rest = rhs[r];
    int64_t from = first;
    // The near part is subtracted in full before the far part, and rest carries over from one to
    // the other.
    for (const int64_t size : {near[r], far[r]}) {
      const auto term = [&](int64_t k) { return -(values[from + k] * want[column[from + k]]); };
      const int64_t whole = size / sums * sums;
      rest = naive_sum<T>({1, sums, sums, join::in_order}, whole, term, rest);
      // What doesn't fill a round is subtracted one by one, upwards for complex types and
      // downwards for real ones. With 11 entries, complex types take 8, 9, 10 and real types 10,
      // 9, 8.
      for (int64_t k = 0; k < size - whole; ++k) rest = rest + term(is_complex<T> ? whole + k : size - 1 - k);
      from += size;
    }
    want[r] = naive_quotient(rest, diag[r]);
  };
  for (int64_t r = 0; r < n; ++r) solve(r), first += near[r] + far[r];
  // first must point at the row's first entry when solve runs. The forward sweep therefore moves
  // it after solving, and the backward one, starting from the end of all entries, before.
  for (int64_t r = n; r-- > 0;) first -= near[r] + far[r], solve(r);
  EXPECT_EQ(0, kernel(n, 0, near.data(), far.data(), offsets.data(), values.data(), diag.data(), x.data(), rhs.data()));
  EXPECT_TRUE(same(x, want));
}
TEST(SparseSolves, Smoothers) {
#define CHECK(p, T, w, Int)                                                         \
  check_plain_smoother<T, Int>(qor_sparse_##p##_csr_lu_smoother_def_ker_##w##_ry4); \
  check_compact_smoother<T, Int>(qor_sparse_##p##_csr_lu_smoother_opt_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Checks y = alpha * A * x + beta * y for a matrix cut into blocks of 8 rows. A piece is 8 values
// along a diagonal: value i belongs to row i of the block and column first_col + i.
template<class T, class Int, class Kernel> void check_bands(const Kernel& kernel) {
  inputs in(7);
  for (const int64_t cols : {3, 8, 21})
    for (const int64_t last_rows : {0, 3, 7})
      for (const T beta : {T{}, in.next<T>()}) {
        const int64_t blocks = 3, rows = blocks * 8 + last_rows;
        // Counting starts at 40, so a kernel has to subtract pieces[0] to find its place in
        // first_col and values.
        std::vector<Int> pieces{40}, first_col;
        for (int64_t b = 0; b < blocks + (last_rows > 0); ++b) {
          // Block 1 has no pieces, yet its rows must still be written, as zero sums or scaled by
          // beta.
          const int64_t count = b == 1 ? 0 : 6;
          // Pieces may hang over either edge or miss the matrix altogether: one that starts at -9
          // ends at column -2.
          for (int64_t k = 0; k < count; ++k) first_col.push_back(Int(in.integer(-9, cols + 1)));
          pieces.push_back(pieces.back() + Int(count));
        }
        auto values = in.vector<T>(int64_t(first_col.size()) * 8);
        const auto x = in.vector<T>(cols);
        const T alpha = in.next<T>();
        // With beta zero the old y is NaN and must be overwritten without being read.
        auto y = is_zero(beta) ? std::vector<T>(rows, not_a_number<T>()) : in.vector<T>(rows);
        y.push_back(T{5});  // belongs to nobody
        auto want = y;
        for (int64_t r = 0, e = 0; r < rows; ++r) {
          // The pieces run 40, 46, 46, 52, so block 2 starts at piece 6. Its row 18 takes value 2
          // of each piece, which is column 0 if the piece starts at -2.
          if (r % 8 == 0) e = pieces[r / 8] - pieces[0];
          T sum{};
          for (int64_t k = e; k < e + pieces[r / 8 + 1] - pieces[r / 8]; ++k)
            if (const int64_t c = first_col[k] + r % 8; c >= 0 && c < cols) sum = sum + values[k * 8 + r % 8] * x[c];
            else values[k * 8 + r % 8] = not_a_number<T>();
          want[r] = is_zero(beta) ? alpha * sum : alpha * sum + beta * y[r];
        }
        kernel(Int(blocks), Int(last_rows), Int(cols), pieces.data(), first_col.data(), values.data(), as_scalar(alpha),
            as_scalar(beta), x.data(), y.data());
        EXPECT_TRUE(same(y, want)) << cols << " columns, " << last_rows << " last rows";
      }
}
TEST(SparseSolves, Bands) {
#define CHECK(p, T, w, Int) check_bands<T, Int>(qor_sparse_##p##_dia_mv_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
