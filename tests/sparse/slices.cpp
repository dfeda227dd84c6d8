// Products and solves on slices against loops over the rows that they hold.
#include "qor_sparse_slices.h"

#include "awkward_matrix.h"
#include "core/sparse_slices.h"
#include "numeric/in_double.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;
using core::own_slices, core::own_solve;

// Functions with a local vector called again hide this constant, which is why check_gauss_seidel
// spells out leftover::second_round.
constexpr leftover again = leftover::second_round;
// Rounding depends on the order in which terms are added, so expected dot products must add them
// in the order given here for each type. Types other than the three named take the default order.
template<class T> sum_order dot_order() {
  return std::is_same_v<T, float>    ? sum_order{4, 2, 8}
         : std::is_same_v<T, double> ? sum_order{2, 2, 8, join::pairs, join::halves, again}
         : std::is_same_v<T, cfloat> ? sum_order{2, 1, 4}
                                     : sum_order{};
}

// All entries of a matrix, or one side of it without the diagonal.
template<class T, class Int> auto entries_of(const awkward_matrix<T, Int>& a, int side = 0) {
  // The lambda holds a reference, so the matrix must outlive it. The sign of the product picks the
  // side: in row 3, column 5 gives 2 for side 1 and is used, but -2 for side -1 and is skipped.
  // The diagonal gives 0 and falls out of both sides.
  return [&a, side](int64_t r, const auto& use) {
    for (const auto& e : a.row[r])
      if (side == 0 || (e.column - r) * side > 0) use(e.column, e.value);
  };
}
// The places behind the last row hold NaN.
template<class T, class Int> void spoil(own_slices<T, Int>& slices, int64_t rows, int64_t height, int64_t last) {
  // Slices store their values column by column, height values to each. With 50 rows and height 8,
  // two rows are left, so places 2 to 7 of each column in slice last become NaN, and a kernel that
  // lets them into a sum shows it. The caller names the slice because backward solves number
  // theirs from the bottom.
  if (rows % height)
    for (int64_t k = slices.starts[last]; k < slices.starts[last + 1]; ++k)
      for (int64_t i = rows % height; i < height; ++i) slices.values[k * height + i] = not_a_number<T>();
}

// The first two kernels take the height as an argument and run for every height; the other pairs
// have it built in and run only at 8 and at 4.
template<class T, class Int, class Plain, class Dot, class Plain8, class Dot8, class Plain4, class Dot4>
void check_esb(const Plain& plain, const Dot& dot, const Plain8& plain8, const Dot8& dot8, const Plain4& plain4,
    const Dot4& dot4) {
  // The sizes give both a lone partial slice, as 7 rows at height 8, and slices that come out
  // even, as 96 rows at height 8.
  for (const int64_t height : {1, 3, 4, 8, 11, 32, 45})
    for (const int64_t rows : {7, 8, 50, 96})
      for (const bool clears : {false, true}) {
        inputs in(height);
        const awkward_matrix<T, Int> a(in, rows, rows, 0);
        own_slices<T, Int> slices;
        ASSERT_EQ(0, slices.form(rows, height, false, entries_of(a)));
        // The count rounds up and tail is 0 when the last slice is full: 50 rows at height 8 make
        // 7 slices with a tail of 2.
        const int64_t count = (rows + height - 1) / height, tail = rows % height;
        spoil(slices, rows, height, count - 1);
        std::vector<Int> places;
        // Scaled by the height, these count stored values and not columns of a slice. The shift by
        // 5 does no harm because the value and column pointers passed below already stand at the
        // first slice of the call.
        for (int64_t s = 0; s <= count; ++s) places.push_back(slices.starts[s] * height + 5);  // only differences count

        const auto x = in.vector<T>(rows), old = in.vector<T>(rows);
        const T alpha = in.next<T>(), beta = clears ? T{} : in.next<T>();
        // With more than two slices the call skips slice 0, so the rows before first_row must keep
        // their old values; want starts as a copy of old to check this.
        const int64_t first = count > 2 ? 1 : 0, first_row = first * height;  // of the call
        auto want = old, start = old;
        // When beta is zero the old y must not be read at all: multiplying NaN by zero would still
        // give NaN.
        if (clears) std::fill(start.begin() + first_row, start.end(), not_a_number<T>());
        for (int64_t r = first_row; r < rows; ++r) {
          T sum{};
          for (const auto& e : a.row[r]) sum = sum + e.value * x[e.column];
          want[r] = clears ? alpha * sum : beta * old[r] + alpha * sum;
        }
        // The running sum enters each slice as its start value, so slices are chained and not
        // summed apart. Kernels with a built-in height add a full slice in the default order and
        // use the other order just for a partial one.
        const auto want_dot = [&](bool known_height) {
          T sum{};
          for (int64_t s = first; s < count; ++s) {
            const int64_t r = s * height, n = std::min(height, rows - r);
            // For double the order also depends on whether beta is zero, hence the test of clears.
            const sum_order across = std::is_same_v<T, double> && clears ? sum_order{2, 4, 8} : dot_order<T>();
            sum = naive_sum<T>(
                known_height && n == height ? sum_order{} : across, n,
                [&](int64_t i) { return x[r + i] * want[r + i]; }, sum);
          }
          return sum;
        };
        const int64_t place = slices.starts[first] * height;
        // The height argument is a pack so that it can be empty for kernels with a built-in
        // height. The dot product starts as NaN because these kernels must overwrite it, unlike
        // those in check_products, which add to it.
        const auto check = [&](const auto& run, const auto& run_and_dot, bool known_height, auto... height_argument) {
          auto y = start, again = start;
          T got = not_a_number<T>();
          // Starts and ends of slices are two pointers into the same array, one element apart. x
          // is passed from its beginning, as column numbers count from row 0, while y is moved to
          // the first row of the call.
          run(height_argument..., Int(first), Int(count), Int(tail), nullptr, slices.values.get() + place,
              slices.columns.get() + place, places.data() + first, places.data() + first + 1, x.data(),
              y.data() + first_row, nullptr, alpha, beta);
          run_and_dot(height_argument..., Int(first), Int(count), Int(tail), nullptr, slices.values.get() + place,
              slices.columns.get() + place, places.data() + first, places.data() + first + 1, x.data(),
              again.data() + first_row, &got, nullptr, alpha, beta);
          EXPECT_TRUE(same(y, want)) << rows << " rows, height " << height;
          EXPECT_TRUE(same(again, want)) << rows << " rows, height " << height;
          EXPECT_TRUE(same(got, want_dot(known_height))) << rows << " rows, height " << height;
        };
        check(plain, dot, false, Int(height));
        if (height == 8) check(plain8, dot8, true);
        if (height == 4) check(plain4, dot4, true);
      }
}
// The macro pastes the type letter and index width into the kernel names. It is undefined after
// use because the later tests define their own CHECK.
TEST(SparseSlices, Esb) {
#define CHECK(p, T, w, Int)                                                                       \
  check_esb<T, Int>(qor_sparse_##p##_xESB_SpMV_##w##_ry4, qor_sparse_##p##_ESB_SpDOTMV_##w##_ry4, \
      qor_sparse_##p##_xESB_SpMV_8_##w##_ry4, qor_sparse_##p##_ESB_SpDOTMV_8_##w##_ry4,           \
      qor_sparse_##p##_xESB_SpMV_4_##w##_ry4, qor_sparse_##p##_ESB_SpDOTMV_4_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}
// A last slice with more rows than slices have is left alone, but not the dot product of those before it.
TEST(SparseSlices, EsbWithTooManyLastRows) {
  const double values[] = {2, 3}, x[] = {1, 5, 7};
  const int32_t columns[] = {0, 1}, places[] = {0, 1, 2};
  double y[] = {9, 9}, dot = 9;
  // Height is 1 but the tail claims 2 rows. Slice 0 gives 2 * 1 = 2 for y[0] and 1 * 2 = 2 for the
  // dot product; slice 1 would give 3 * 5 = 15, but y[1] stays 9 and adds nothing.
  qor_sparse_d_ESB_SpDOTMV_i4_ry4(1, 0, 2, 2, nullptr, values, columns, places, places + 1, x, y, &dot, nullptr, 1, 0);
  EXPECT_EQ(2, y[0]);
  EXPECT_EQ(9, y[1]);
  EXPECT_EQ(2, dot);
  // An empty range of slices still writes the dot product: the 2 from the call before becomes 0.
  qor_sparse_d_ESB_SpDOTMV_i4_ry4(1, 1, 1, 0, nullptr, values, columns, places, places, x, y, &dot, nullptr, 1, 0);
  EXPECT_EQ(0, dot);
}

// What products of both sides and the diagonal give, row by row: the upper side first.
template<class T, class Int>
std::vector<T> want_product(const awkward_matrix<T, Int>& a, const std::vector<T>& x, const std::vector<T>& diag) {
  std::vector<T> y(a.rows);
  for (int64_t r = 0; r < a.rows; ++r) {
    // Neither side passes on the matrix's own diagonal entry, so the diagonal comes from diag
    // alone. It is added last, and moving it would change the rounding.
    for (const int side : {1, -1}) entries_of(a, side)(r, [&](int64_t c, T v) { y[r] = y[r] + v * x[c]; });
    y[r] = y[r] + x[r] * diag[r];
  }
  return y;
}

// One call of all must give the same as fwd followed by bwd; dot does the work of all and adds a
// dot product of x and the result.
template<class T, class Int, class Fwd, class Bwd, class All, class Dot>
void check_products(const Fwd& fwd, const Bwd& bwd, const All& all, const Dot& dot) {
  for (const int64_t height : {1, 7, 8, 13, 40})
    for (const int64_t rows : {5, 40, 83}) {
      inputs in(height);
      const awkward_matrix<T, Int> a(in, rows, rows, 0);
      own_slices<T, Int> upper, lower;
      ASSERT_EQ(0, upper.form(rows, height, false, entries_of(a, 1)));
      ASSERT_EQ(0, lower.form(rows, height, false, entries_of(a, -1)));
      const int64_t count = (rows + height - 1) / height, tail = rows % height;
      spoil(upper, rows, height, count - 1), spoil(lower, rows, height, count - 1);
      const auto x = in.vector<T>(rows), diag = in.vector<T>(rows);
      const auto want = want_product(a, x, diag);
      const T start = in.next<T>();
      T want_dot{};
      // The sum runs on from slice to slice but begins at zero. What the caller had in the dot
      // product is added once at the end, not used as the first term.
      for (int64_t r = 0; r < rows; r += height)
        want_dot = naive_sum<T>(
            dot_order<T>(), std::min(height, rows - r), [&](int64_t i) { return x[r + i] * want[r + i]; }, want_dot);

      // Results start as NaN, so the first pass over them has to overwrite and not add.
      std::vector<T> y(rows, not_a_number<T>()), in_two = y, again = y;
      T got_dot = start;
      all(Int(height), Int(count), Int(tail), upper.columns.get(), upper.values.get(), upper.starts.get(),
          lower.columns.get(), lower.values.get(), lower.starts.get(), x.data(), y.data(), x.data(), diag.data());
      // The order of these two calls matters: fwd sets in_two from the upper side, then bwd adds
      // the lower side and the diagonal to it.
      fwd(Int(height), Int(count), Int(tail), upper.columns.get(), upper.values.get(), upper.starts.get(), x.data(),
          in_two.data());
      bwd(Int(height), Int(count), Int(tail), lower.columns.get(), lower.values.get(), lower.starts.get(), x.data(),
          in_two.data(), x.data(), diag.data());
      dot(Int(height), Int(count), Int(tail), upper.columns.get(), upper.values.get(), upper.starts.get(),
          lower.columns.get(), lower.values.get(), lower.starts.get(), x.data(), again.data(), x.data(), diag.data(),
          &got_dot);
      EXPECT_TRUE(same(y, want)) << rows << " rows, height " << height;
      EXPECT_TRUE(same(in_two, want)) << rows << " rows, height " << height;
      EXPECT_TRUE(same(again, want)) << rows << " rows, height " << height;
      EXPECT_TRUE(same(got_dot, want_dot + start)) << rows << " rows, height " << height;

      auto in_place = x, now = x;  // a slice meets the new values of those before it, but its own
      all(Int(height), Int(count), Int(tail), upper.columns.get(), upper.values.get(), upper.starts.get(),
          lower.columns.get(), lower.values.get(), lower.starts.get(), in_place.data(), in_place.data(),
          in_place.data(), diag.data());
      // The whole product is formed from now before the copy changes it, and just one slice of it
      // is kept. With 40 rows at height 13, rows 13 to 25 thus see new values in rows 0 to 12 and
      // old ones from row 13 on.
      for (int64_t r = 0; r < rows; r += height)
        std::copy_n(want_product(a, now, diag).begin() + r, std::min(height, rows - r), now.begin() + r);
      EXPECT_TRUE(same(in_place, now)) << rows << " rows, height " << height;
    }
}
TEST(SparseSlices, Products) {
#define CHECK(p, T, w, Int)                                                                            \
  check_products<T, Int>(qor_sparse_##p##_mv_fwd_ker_##w##_ry4, qor_sparse_##p##_mv_bwd_ker_##w##_ry4, \
      qor_sparse_##p##_mv_all_ker_##w##_ry4, qor_sparse_##p##_dotmv_all_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// This is the order for the entries that a solve keeps outside its slices. Whether the row lies in
// the partial last slice of a forward solve matters just for float with 8-byte indices, and for
// complex double the index width decides.
template<class T, class Int> sum_order list_order(bool last_forward) {
  constexpr auto one_by_one = leftover::one_by_one;
  constexpr bool wide = sizeof(Int) == 8;
  if (std::is_same_v<T, float> && wide && last_forward) return {4, 4, 16, join::pairs, join::halves, again, true};
  if (std::is_same_v<T, float>) return {4, 2, 8, join::pairs, join::halves, one_by_one, true};
  if (std::is_same_v<T, double>) return {2, 3, 8, join::in_order, join::halves, one_by_one, true};
  if (std::is_same_v<T, cfloat>) return {2, 1, 8, join::pairs, join::halves, again, true};
  return wide ? sum_order{1, 2, 4, join::pairs, join::halves, one_by_one, true} : sum_order{};
}

// The solves write x through one address and read it through another.
template<class T, class Int> struct solve_sample {
  // 83 is no multiple of the heights used, so each solve has a partial slice: tails of 3, 23 and
  // 19 rows at heights 8, 30 and 64.
  static constexpr int64_t rows = 83;
  // Members are initialised in the order of declaration, so height must stay ahead of slices and
  // tail, which are computed from it.
  int64_t height, slices = (rows + height - 1) / height, tail = rows % height;
  bool lower;
  own_solve<T, Int> matrix;
  std::vector<T> rhs, inv_diag;

  solve_sample(inputs& in, int64_t height, bool lower) : height(height), lower(lower) {
    awkward_matrix<T, Int> a(in, rows, rows, 0);
    // Each solved value feeds into later rows, so entries a tenth as large slow the growth of
    // values along the solve.
    for (auto& row : a.row)
      for (auto& e : row) e.value = e.value * real_of<T>(.1);
    EXPECT_EQ(0, matrix.form(rows, height, lower, entries_of(a)));
    // A backward solve numbers its slices from the bottom, so there the partial slice is slice 0.
    spoil(matrix.outer, rows, height, lower ? slices - 1 : 0);
    rhs = in.vector<T>(rows), inv_diag = in.vector<T>(rows);
  }
  // start + or - the row's entries: those in slices one by one, the others in their order.
  T sum(int64_t r, const std::vector<T>& x, T start) const {
    // A forward solve subtracts the entries from the right-hand side passed as start. A backward
    // one adds them up from zero, and check_backward subtracts the total afterwards.
    const real_of<T> sign = lower ? -1 : 1;
    // With 83 rows at height 30, row 70 is in block 2, which is slice 2 of a forward solve and
    // slice 0 of a backward one.
    const int64_t s = lower ? r / height : slices - 1 - r / height;
    for (int64_t k = matrix.outer.starts[s]; k < matrix.outer.starts[s + 1]; ++k) {
      const int64_t place = k * height + r % height;
      start = start + sign * (matrix.outer.values[place] * x[matrix.outer.columns[place]]);
    }
    // Entries outside the slices are listed row by row and indexed by the real row number,
    // whichever way the slices are numbered.
    const int64_t from = matrix.inner_starts[r];
    const bool last = tail > 0 && r / height == slices - 1;
    // The sum over the slice entries is the start value here, so these terms come after it. The
    // lead is taken from the pointer to the row's first inner value, so it is found anew for each
    // row.
    return naive_sum<T>(
        list_order<T, Int>(lower && last), matrix.inner_starts[r + 1] - from,
        [&](int64_t k) { return sign * (matrix.inner_values[from + k] * x[matrix.inner_columns[from + k]]); }, start,
        lead_of(matrix.inner_values.get() + from));
  }
};

// The four kernels share one solve and differ at its end: unit leaves out the inverse diagonal,
// kept also stores the reduced right-hand side, and corrected subtracts a correction before
// scaling.
template<class T, class Int, class Scaled, class Unit, class Kept, class Corrected>
void check_forward(const Scaled& scaled, const Unit& unit, const Kept& kept, const Corrected& corrected) {
  for (const int64_t height : {8, 30, 64}) {
    inputs in(height);
    const solve_sample<T, Int> a(in, height, true);
    // The binding goes by position, so it relies on the order of the members of own_solve.
    const auto& [outer, inner_starts, inner_columns, inner_values] = a.matrix;
    std::vector<Int> widths;
    // Forward kernels take the number of columns in each slice besides the starts; backward ones
    // do without.
    for (int64_t s = 0; s < a.slices; ++s) widths.push_back(outer.starts[s + 1] - outer.starts[s]);
    const auto correction = in.vector<T>(a.rows);
    const auto run = [&](const auto& kernel, std::vector<T>& x, auto... more) {
      kernel(Int(height), Int(a.slices), Int(a.tail), outer.columns.get(), outer.values.get(), outer.starts.get(),
          widths.data(), nullptr, inner_starts.get(), inner_columns.get(), inner_values.get(), a.rhs.data(), x.data(),
          x.data(), more...);
    };
    // Rows go upwards because each one reads the x of rows before it. The reduced values are an
    // output too, compared with what kept and corrected store.
    const auto solved = [&](bool is_unit, bool corrects, std::vector<T>& reduced) {
      std::vector<T> x(a.rows);
      for (int64_t r = 0; r < a.rows; ++r) {
        reduced[r] = a.sum(r, x, a.rhs[r]);
        // The correction goes into x but not into reduced: with a reduced value of 5, a correction
        // of 2 and an inverse diagonal of 0.5, x is 1.5 and 5 is stored.
        x[r] = corrects ? reduced[r] - correction[r] : reduced[r];
        if (!is_unit) x[r] = x[r] * a.inv_diag[r];
      }
      return x;
    };
    std::vector<T> x(a.rows), left(a.rows), want_left(a.rows);
    run(unit, x);
    EXPECT_TRUE(same(x, solved(true, false, want_left))) << "height " << height;
    run(scaled, x, a.inv_diag.data());
    EXPECT_TRUE(same(x, solved(false, false, want_left))) << "height " << height;
    run(kept, x, left.data(), a.inv_diag.data());
    EXPECT_TRUE(same(x, solved(false, false, want_left))) << "height " << height;
    EXPECT_TRUE(same(left, want_left)) << "height " << height;
    // The kernel gets a copy because it sets the correction to zero as it uses it, while solved
    // still needs the original values.
    auto pending = correction;
    run(corrected, x, left.data(), pending.data(), a.inv_diag.data());
    EXPECT_TRUE(same(x, solved(false, true, want_left))) << "height " << height;
    EXPECT_TRUE(same(left, want_left)) << "height " << height;
    EXPECT_TRUE(same(pending, std::vector<T>(a.rows)));
  }
}
template<class T, class Int, class Scaled, class Unit, class Kept>
void check_backward(const Scaled& scaled, const Unit& unit, const Kept& kept) {
  for (const int64_t height : {8, 30, 64}) {
    inputs in(height);
    const solve_sample<T, Int> a(in, height, false);
    const auto& [outer, inner_starts, inner_columns, inner_values] = a.matrix;
    // At height 30 top is 60. Pointers indexed by row are moved there, and lower slices are
    // reached at negative offsets from it.
    const int64_t top = (a.slices - 1) * height;  // the first row of the highest slice: rows are counted from it
    // The x that is read is not moved by top, since column numbers count from row 0; the x that is
    // written is.
    const auto run = [&](const auto& kernel, std::vector<T>& x, auto... more) {
      kernel(Int(height), Int(a.slices), Int(a.tail), outer.columns.get(), outer.values.get(), outer.starts.get(),
          nullptr, inner_starts.get() + top, inner_columns.get(), inner_values.get(), a.rhs.data() + top, x.data(),
          x.data() + top, more...);
    };
    std::vector<T> x(a.rows), sums(a.rows), want(a.rows), want_sums(a.rows);
    // The scaled round must come last: the check of kept after the loop uses the want and
    // want_sums that it leaves behind.
    for (const bool is_unit : {true, false}) {
      // Rows run from 82 down to 0, so a row finds the higher rows already solved in this round,
      // and values left by the round before are not used.
      for (int64_t r = a.rows; r-- > 0;) {
        // What is kept here is the sum of the entries alone, where the forward solve keeps the
        // right-hand side minus that sum.
        want_sums[r] = a.sum(r, want, T{});
        want[r] = a.rhs[r] - want_sums[r];
        if (!is_unit) want[r] = want[r] * a.inv_diag[r];
      }
      if (is_unit) run(unit, x);
      else run(scaled, x, a.inv_diag.data() + top);
      EXPECT_TRUE(same(x, want)) << "height " << height;
    }
    run(kept, x, sums.data() + top, a.inv_diag.data() + top);
    EXPECT_TRUE(same(x, want)) << "height " << height;
    EXPECT_TRUE(same(sums, want_sums)) << "height " << height;
  }
}
TEST(SparseSlices, Solves) {
#define CHECK(p, T, w, Int)                                                                                \
  check_forward<T, Int>(qor_sparse_##p##_sv_fwd_ker_n_##w##_ry4, qor_sparse_##p##_sv_fwd_ker_u_##w##_ry4,  \
      qor_sparse_##p##_sv_fwd_ker0_##w##_ry4, qor_sparse_##p##_sv_fwd_ker1_##w##_ry4);                     \
  check_backward<T, Int>(qor_sparse_##p##_sv_bwd_ker0_##w##_ry4, qor_sparse_##p##_sv_bwd_ker0_u_##w##_ry4, \
      qor_sparse_##p##_sv_bwd_ker1_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Two threads, whose blocks of rows are listed out of order; one of them is empty.
template<class T, class Int, class Plain, class Dot> void check_gauss_seidel(const Plain& plain, const Dot& dot) {
  // With upper and then lower, plain must build the same result as with all in one call, and dot
  // must add each thread's share of the dot product to what it is given.
  for (const int64_t height : {1, 4, 8, 11, 20}) {
    inputs in(height);
    constexpr int64_t rows = 70;
    const awkward_matrix<T, Int> a(in, rows, rows, 0);
    // The blocks hold rows 0 to 24, none, 25 to 55 and 56 to 69. Thread 0 takes the first three
    // places of the list, so rows 25 to 55 and then 0 to 24; thread 1 takes the last block.
    std::vector<Int> block_start{0, 25, 25, 56, 70}, thread_start{0, 3, 4}, order{2, 1, 0, 3}, first_slice{0, 0};
    // Slices are numbered along the listed blocks: a matrix with its rows in that
    // order, each block a whole number of slices.
    std::vector<int64_t> row_at;
    for (int i = 0; i < 4; ++i) {
      // Place 3 is the first of thread 1, and padding has made the size a multiple of the height.
      // At height 8, blocks of 31 and 25 rows fill 32 places each, so thread 1 starts at slice 8.
      if (i == 3) first_slice[1] = Int(int64_t(row_at.size()) / height);
      // Places that pad a block to whole slices are marked -1 and get no entries below.
      for (int64_t r = block_start[order[i]]; r < block_start[order[i] + 1]; ++r) row_at.push_back(r);
      while (int64_t(row_at.size()) % height) row_at.push_back(-1);
    }
    own_slices<T, Int> sides[2];
    for (const int side : {0, 1})
      ASSERT_EQ(0, sides[side].form(int64_t(row_at.size()), height, false, [&](int64_t place, const auto& use) {
        // Only the rows are reordered; column numbers stay those of the original matrix, so x is
        // read in its usual order.
        if (row_at[place] >= 0) entries_of(a, side ? 1 : -1)(row_at[place], use);
      }));
    auto diag = in.vector<T>(rows);
    // The record holds plain pointers, so the vectors and both sides must live until the last
    // kernel call.
    sparse_opt_slot2_data<Int> record{};
    record.slice_height = Int(height), record.block_start = block_start.data(), record.block_order = order.data();
    record.thread_block_start = thread_start.data(), record.thread_slice_start = first_slice.data();
    record.lower = {sides[0].starts.get(), sides[0].columns.get(), sides[0].values.get()};
    record.upper = {sides[1].starts.get(), sides[1].columns.get(), sides[1].values.get()};
    sparse_index_data<Int> index{};
    index.arrays[0] = diag.data();

    const auto x = in.vector<T>(rows);
    const auto want = want_product(a, x, diag);
    const sparse_matrix_descr upper{23, 41, 50}, lower{23, 40, 50}, neither{23, 42, 50}, all{21, 41, 50};
    std::vector<T> in_two(rows, not_a_number<T>()), whole = in_two, again = in_two;
    for (int thread = 0; thread < 2; ++thread) {
      // The upper call must come first, as it replaces the NaN that the lower call then adds to.
      // The call with neither must leave the result as it is.
      plain(&index, &record, &upper, x.data(), in_two.data(), thread);
      plain(&index, &record, &lower, x.data(), in_two.data(), thread);
      plain(&index, &record, &neither, x.data(), in_two.data(), thread);
      plain(&index, &record, &all, x.data(), whole.data(), thread);
      T got = in.next<T>(), want_dot = got;
      for (int i = thread_start[thread]; i < thread_start[thread + 1]; ++i) {
        T sum{};
        // Each block sums from zero, slice by slice, and its total is then added to the thread's.
        // At height 20 the block of 31 rows splits into 20 and 11, and the shorter piece may need
        // another order.
        for (int64_t r = block_start[order[i]]; r < block_start[order[i] + 1]; r += height) {
          const int64_t n = std::min<int64_t>(height, block_start[order[i] + 1] - r);
          const sum_order part = std::is_same_v<T, double> ? sum_order{2, 4, 8}
                                 : std::is_same_v<T, cfloat>
                                     ? sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round}
                                     : dot_order<T>();
          sum = naive_sum<T>(
              n == height ? dot_order<T>() : part, n, [&](int64_t k) { return x[r + k] * want[r + k]; }, sum);
        }
        want_dot = sum + want_dot;
      }
      // This call must not change got: want_dot accounts for just one dot product, that of the
      // call with all.
      dot(&index, &record, &lower, x.data(), again.data(), thread, &got);
      dot(&index, &record, &all, x.data(), again.data(), thread, &got);
      EXPECT_TRUE(same(got, want_dot)) << "height " << height << ", thread " << thread;
    }
    EXPECT_TRUE(same(in_two, want)) << "height " << height;
    EXPECT_TRUE(same(whole, want)) << "height " << height;
    EXPECT_TRUE(same(again, want)) << "height " << height;
  }
}

// Both kernel names must behave alike on a dense triangle stored in the record, whose layout and
// meaning depend on its order.
template<class T, class Int, class Kernel> void check_dense_triangle(const Kernel& kernel, const Kernel& other_name) {
  inputs in(9);
  // Moving x by 0 to 3 elements changes the address it starts at, on which the order of the sum
  // can depend.
  for (const Int n : {8, 64})
    for (int lead = 0; lead < 4; ++lead) {
      auto values = in.vector<T>(int64_t(n) * n);
      const auto storage = in.vector<T>(n + lead);
      const T* const x = storage.data() + lead;
      const auto old = in.vector<T>(n);
      sparse_opt_slot2_data<Int> record{};
      record.dense_order = n, record.dense_values = values.data();
      using sum = std::conditional_t<std::is_same_v<T, float>, double,
          std::conditional_t<std::is_same_v<T, cfloat>, cdouble, T>>;
      // Products are formed in the type of the matrix and widened after that, so single precision
      // rounds each product but adds in double. Widening the factors first would give other
      // results.
      const auto exact = [](const T& v) {
        if constexpr (sizeof(real_of<T>) == 4) return sum(widen(v));
        else return v;
      };
      const auto rounded = [](const sum& v) {
        if constexpr (is_complex<T>) return T{real_of<T>(v.re), real_of<T>(v.im)};
        else return T(v);
      };
      auto want = old;
      for (int64_t i = 0; i < n; ++i)
        if (n == 8) {
          // Order 8 is stored by columns and uses the entries right of the diagonal: row 5 reads
          // values[53] and values[61]. The result replaces y, and row 7, with no entries, becomes
          // 0.
          sum s{};
          for (int64_t j = i + 1; j < 8; ++j) s = s + exact(values[j * 8 + i] * x[j]);
          want[i] = rounded(s);
        } else {
          const sum_order order =
              std::is_same_v<T, float>    ? sum_order{2, 2, 8, join::pairs, join::halves, leftover::one_by_one, true}
              : std::is_same_v<T, double> ? sum_order{2, 3, 8, join::in_order, join::halves, leftover::one_by_one, true}
                                          : sum_order{};
          // Order 64 is stored by rows and includes the diagonal: row 2 reads values[128] to
          // values[130].
          const auto term = [&](int64_t k) { return exact(values[i * 64 + k] * x[k]); };
          // The old value is added to the finished sum in the wide type, so rounding to the result
          // type happens once.
          want[i] = rounded(exact(old[i]) + naive_sum<sum>(order, i + 1, term, {}, lead_of(x)));
        }
      for (const auto& run : {kernel, other_name})
        for (const int32_t mode : {40, 41}) {
          const sparse_matrix_descr descr{23, mode, 50};
          auto y = old;
          run(nullptr, &record, &descr, x, y.data());
          // Order 8 acts on mode 41 and order 64 on mode 40; with the other mode y must stay
          // unchanged.
          EXPECT_TRUE(same(y, mode == (n == 8 ? 41 : 40) ? want : old)) << "order " << n << ", mode " << mode;
        }
    }
}
TEST(SparseSlices, GaussSeidelProducts) {
#define CHECK(p, T, w, Int)                                                                                        \
  check_gauss_seidel<T, Int>(qor_sparse_##p##_mv_symgs_ker_##w##_ry4, qor_sparse_##p##_dotmv_symgs_ker_##w##_ry4); \
  check_dense_triangle<T, Int>(                                                                                    \
      qor_sparse_##p##_mv_symgs_ker_1thr_##w##_ry4, qor_sparse_##p##_dotmv_symgs_ker_1thr_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
