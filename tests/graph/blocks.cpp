// Sparse dot products and block rows, from their parts to whole products.
#include "core/test_control.h"
#include "core/threads.h"
#include "sample.h"

namespace qor {
namespace {

using namespace test;

// Products are added to a sum of integers, which cuts it each time.
template<class V> i32 stepped(i32 sum, V a, V b) {
  // Each step depends on the sum cut before it. Two products of 0.5 leave 0, as both steps are
  // cut, where adding them first would give 1. A reference must therefore take the products one by
  // one, in the order of the kernel.
  if constexpr (std::is_floating_point_v<V>) return converted<i32>(V(V(sum) + V(a * b)));
  else return added(sum, converted<i32>(multiplied(a, b)));
}

TEST(GraphDots, RowsThatTheVectorHas) {
  inputs in;
  rows_of_indices a;
  for (i64 r = 0; r < 300; ++r) a.add(ascending(in, r % 6 == 5 ? 0 : r == 3 ? 290 : in.integer(0, 30), 300));
  // Row 299 is empty, since 299 % 6 is 5, so its end now lies one before its start. A kernel that
  // waits for both to be equal would run on through the arrays, one that asks for less stops at
  // once.
  --a.positions[300];  // the last row ends before it begins
  const auto check = [&]<class R, class I, class V>(
                         i64 (*kernel)(i64, const I*, const V*, const R*, const I*, const V*, i32*)) {
    const auto positions = as<R>(a.positions);
    const auto columns = as<I>(a.indices);
    const auto values = any_values<V>(in, std::ssize(columns), 20);
    for (const i64 n : {0, 1, 5, 100, 300}) {
      const auto list = ascending(in, n, 300);
      const auto x = any_values<V>(in, n, 20);
      // list names the rows to compute and also the places of the elements of x. The extra element
      // at the end of y must keep its -7, while a row without a match must become 0.
      std::vector<i32> y(n + 1, -7), want = y;
      for (i64 i = 0; i < n; ++i) {
        want[i] = 0;
        for (i64 p = a.positions[list[i]]; p < a.positions[list[i] + 1]; ++p)
          for (i64 q = 0; q < n; ++q)
            if (list[q] == a.indices[p]) want[i] = stepped(want[i], values[p], x[q]);
      }
      const auto of_i = as<I>(list);
      EXPECT_EQ(kernel(n, of_i.data(), x.data(), positions.data(), columns.data(), values.data(), y.data()), 0);
      ASSERT_TRUE(equal(y, want)) << n << " elements, sizes " << sizeof(R) << sizeof(I) << sizeof(V);
    }
  };
// The types are deduced from the signature of each kernel, so the other macro parameters are not
// needed.
#define CHECK(routine, parameters, Out, R, I, V) check(QOR_GRAPH_NAME(routine, R, I, V));
  QOR_GRAPH_DOTS(CHECK)
#undef CHECK
}

rows_of_indices rows(const std::vector<std::vector<i64>>& of) {
  rows_of_indices m;
  for (const auto& row : of) m.add(row);
  return m;
}

// With n block rows the first three vectors have n + 1 entries. columns and values are running
// totals of the widths and of height times width, so block k owns the entries from [k] up to [k +
// 1].
struct block_form {
  std::vector<i64> start, columns, values;  // where each block row begins
  std::vector<i64> most;  // size, width, height
  friend bool operator==(const block_form&, const block_form&) = default;
};
template<class R, class I, class Find, class Measure>
block_form measured(const rows_of_indices& m, i64 tolerance, const Find& find, const Measure& measure, i64 result = 0) {
  const auto positions = as<R>(m.positions);
  const auto columns = as<I>(m.indices);
  // A block row holds at least one row, so rows + 1 starts are enough for any result, and the
  // vector is cut to the count that find reports. Everything starts as -7, which lets a caller see
  // what a failed measure left alone.
  std::vector<R> start(m.rows() + 1, -7);
  i64 count = -7, most[3] = {-7, -7, -7};
  EXPECT_EQ(find(m.rows(), positions.data(), columns.data(), start.data(), &count, tolerance), 0);
  start.resize(count + 1);
  std::vector<R> at(count + 1, -7), values = at;
  EXPECT_EQ(measure(m.rows(), positions.data(), columns.data(), start.data(), count, tolerance, at.data(),
                values.data(), most, most + 1, most + 2),
      result);
  return {as<i64>(start), as<i64>(at), as<i64>(values), {most, most + 3}};
}

TEST(GraphBlockRows, FoundAndMeasured) {
  // In the first case the empty row 0 is skipped. Rows 1 to 3 share the columns 2, 3, 5, 6, 7 and
  // 8, which makes 6 * 3 = 18 values; rows 4 and 5 form a block without columns, and row 6 adds 2
  // values. Equal rows stay apart with a tolerance of 0 and are joined with 1.
  const struct {
    std::vector<std::vector<i64>> rows;
    i64 tolerance;
    block_form want;
  } cases[] = {{{{}, {2, 5, 7}, {2, 6, 7}, {3, 5, 8}, {}, {}, {10, 11}}, 2,
                   {{1, 4, 6, 7}, {0, 6, 6, 8}, {0, 18, 18, 20}, {18, 6, 3}}},
      {{}, 3, {{0}, {0}, {0}, {0, 0, 0}}}, {{{}, {}}, 3, {{2}, {0}, {0}, {0, 0, 0}}},
      {{{}, {}, {1}}, 1, {{2, 3}, {0, 1}, {0, 1}, {1, 1, 1}}},
      {{{1}, {}, {}}, 0, {{0, 1, 3}, {0, 1, 1}, {0, 1, 1}, {1, 1, 2}}},
      {{{1, 2}, {1, 2}}, 0, {{0, 1, 2}, {0, 2, 4}, {0, 2, 4}, {2, 2, 1}}},
      {{{1, 2}, {1, 2}}, 1, {{0, 2}, {0, 2}, {0, 4}, {4, 2, 2}}},
      {{{10, 20}, {11, 20}, {12, 20}, {13, 20}}, 2, {{0, 2, 4}, {0, 3, 6}, {0, 6, 12}, {6, 3, 2}}},
      // a union that is longer than the longest row and twice the tolerance
      {{{1, 2, 9}, {1, 3, 9}, {1, 4, 9}, {1, 5, 9}, {1, 6, 9}, {1, 7, 9}}, 1, {{0, 6}, {0, 8}, {0, 48}, {48, 8, 6}}},
      {{{1, 2}, {1, 3}}, -100, {{0, 1, 2}, {0, 2, 4}, {0, 2, 4}, {2, 2, 1}}}};
  const auto check = [&]<class R, class I>(auto find, auto measure, R, I) {
    for (const auto& c : cases)
      EXPECT_TRUE((measured<R, I>(rows(c.rows), c.tolerance, find, measure) == c.want)) << c.rows.size() << " rows";
  };
#define CHECK(routine, parameters, Out, R, I, V) \
  check(QOR_GRAPH_NAME(routine, R, I, V), QOR_GRAPH_NAME(vbsr_compute_ia_arrays, R, I, V), R(), I());
  QOR_GRAPH_BLOCKINGS(CHECK)
#undef CHECK
}

TEST(GraphBlockRows, RefusedMemoryAndPositionsThatDoNotFit) {
  const auto blocks = core::qor_test_blocks_in_use();
  const std::vector<i64> untouched{-7, -7, -7};
  const auto m = rows({{1, 2}, {1, 3}, {1, 4}});
  const auto measure = qor_graph_vbsr_compute_ia_arrays_def_i32_i64_fp32_ry4;
  // Finding the blocks must succeed in spite of the refused allocation, as measured expects 0 from
  // it. Measuring then returns 1 and leaves all its results at -7.
  for (const int nth : {1, 2}) {
    core::qor_test_fail_allocation(nth);
    const auto got = measured<i32, i64>(m, 3, qor_graph_vbsr_compute_row_blocking_def_i32_i64_fp32_ry4, measure, 1);
    EXPECT_EQ(got.most, untouched);
    EXPECT_EQ(got.columns, std::vector<i64>(got.start.size(), -7));
    EXPECT_EQ(got.values, got.columns);
  }
  core::qor_test_fail_allocation(0);
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);

  // One long row and many empty ones in a block row of the caller's: 2^31 values, or one row less.
  constexpr i32 entries = 1 << 16, rows = 1 << 15;
  std::vector<i32> positions(rows + 1, entries), columns(entries), at(2), values(2);
  positions[0] = 0;
  for (i32 k = 0; k < entries; ++k) columns[k] = k;
  i64 most[3];
  // 65536 columns times 32768 rows are 2^31 values, one more than an i32 position can hold, so the
  // call returns 1. One row less gives 2147418112, which fits.
  for (const i32 height : {rows, rows - 1}) {
    const i32 start[] = {0, height};
    EXPECT_EQ(qor_graph_vbsr_compute_ia_arrays_def_i32_i32_bl_ry4(rows, positions.data(), columns.data(), start, 1, 1,
                  at.data(), values.data(), most, most + 1, most + 2),
        height == rows);
  }
  EXPECT_EQ(values[1], entries * i64(rows - 1));
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
}

// C := B A' on a pattern, with B as block rows: several threads find, fill and multiply, each with its own work arrays.
TEST(GraphBlockRows, FromRowsToProducts) {
  inputs in;
  constexpr i64 n = 150;
  rows_of_indices a, b, c;
  std::vector<i64> leading;
  for (i64 r = 0; r < n; ++r) {
    a.add(ascending(in, r % 7 == 6 ? 0 : in.integer(0, 60), n));
    if (r % 25 == 0) leading = ascending(in, in.integer(1, 40), n);
    // The new second column lies strictly between its neighbours: 4, 7, 10 may become 4, 5, 10.
    // Rows of one group of 25 therefore stay similar enough to be joined.
    auto row = leading;  // neighbours differ in one column
    if (row.size() > 3)
      row[1] = in.integer(row[0] + 1, row[2] - 1 > row[0] ? row[2] - 1 : row[1]), std::sort(row.begin(), row.end()),
      row.erase(std::unique(row.begin(), row.end()), row.end());
    b.add(r % 50 > 45 || r == 0 ? std::vector<i64>{} : row);
    c.add(ascending(in, 70, n));
  }
  const auto check = [&]<class R, class I, class V>(auto find, auto measure,
                         i64 (*fill)(i64, i64, const R*, const I*, const V*, I*, I*, I*, V*), auto multiply) {
    const auto pa = as<R>(a.positions), pb = as<R>(b.positions), pc = as<R>(c.positions);
    const auto ca = as<I>(a.indices), cb = as<I>(b.indices), cc = as<I>(c.indices);
    const auto va = any_values<V>(in, std::ssize(ca), 30), vb = any_values<V>(in, std::ssize(cb), 30);
    const block_form form = measured<R, I>(b, 4, find, measure);
    const i64 blocks = std::ssize(form.start) - 1;
    EXPECT_GT(form.most[2], 12);
    std::vector<I> columns(form.columns.back());
    // Filled with 99, so a zero that fill forgets to write is noticed.
    std::vector<V> values(form.values.back(), V(99));
    std::vector<i32> got(cc.size(), -7), want = got;
    core::run_parts(4, [&](i32 part, i32 parts) {
      std::vector<I> work_a(form.most[1]), work_b(form.most[1]), cursors(form.most[2]);
      std::vector<i32> sums(form.most[2]);
      // Part 1 of 4 takes blocks 1, 5, 9 and so on. Blocks own separate ranges of columns, values
      // and rows of C, so the threads need no lock. Work arrays are sized for the widest and
      // tallest block and serve one thread for all its blocks.
      for (i64 k = part; k < blocks; k += parts) {
        const i64 first = form.start[k], height = form.start[k + 1] - first,
                  width = form.columns[k + 1] - form.columns[k];
        I* const list = columns.data() + form.columns[k];
        V* const panel = values.data() + form.values[k];
        // Has to come before multiply, which reads the list and panel written here. Just the row
        // positions are moved on to the first row of the block; they count from the start of the
        // whole arrays, so cb, cc and got are passed unmoved.
        EXPECT_EQ(
            fill(height, width, pb.data() + first, cb.data(), vb.data(), work_a.data(), work_b.data(), list, panel), 0);
        EXPECT_EQ(multiply(width, height, list, panel, pa.data(), ca.data(), va.data(), cursors.data(), sums.data(),
                      pc.data() + first, cc.data(), got.data()),
            0);
      }
    });
    for (i64 k = 0; k < blocks; ++k) {
      const i64 height = form.start[k + 1] - form.start[k];
      for (i64 i = 0; i < height; ++i) {
        std::vector<V> row(n);
        std::vector<bool> listed(n);
        for (i64 q = form.columns[k]; q < form.columns[k + 1]; ++q) listed[columns[q]] = true;
        const i64 r = form.start[k] + i;
        for (i64 p = b.positions[r]; p < b.positions[r + 1]; ++p) {
          row[b.indices[p]] = vb[p];
          ASSERT_TRUE(listed[b.indices[p]]);
        }
        // The panel is stored column by column: with a height of 3, row 1 of column 2 is element
        // 7. Comparing bytes also tells 0 from -0.
        for (i64 q = 0; q < form.columns[k + 1] - form.columns[k]; ++q)  // zeros included
          ASSERT_EQ(
              std::memcmp(&values[form.values[k] + q * height + i], &row[columns[form.columns[k] + q]], sizeof(V)), 0);
        for (i64 at = c.positions[r]; at < c.positions[r + 1]; ++at) {
          const i64 j = c.indices[at];
          // An element keeps its -7 if its column is not listed in the block or if that row of A
          // is empty. Otherwise it starts from 0, even if this row of B has nothing to add,
          // because the list belongs to the whole block.
          if (!listed[j] || a.size(j) == 0) continue;
          want[at] = 0;
          for (i64 p = a.positions[j]; p < a.positions[j + 1]; ++p)
            if (listed[a.indices[p]]) want[at] = stepped(want[at], va[p], row[a.indices[p]]);
        }
      }
    }
    ASSERT_TRUE(equal(got, want)) << "sizes " << sizeof(R) << sizeof(I) << sizeof(V);
  };
#define CHECK(routine, parameters, Out, R, I, V)                                                             \
  check(QOR_GRAPH_NAME(vbsr_compute_row_blocking, R, I, V), QOR_GRAPH_NAME(vbsr_compute_ia_arrays, R, I, V), \
      QOR_GRAPH_NAME(vbsr_fill_block, R, I, V), QOR_GRAPH_NAME(routine, R, I, V));
  QOR_GRAPH_BLOCK_DOTS(CHECK)
#undef CHECK
}

// Rows of C need no order: a column is looked for from the last one found on.
TEST(GraphBlockRows, WorkedExamples) {
  const i32 pa[] = {0, 2, 2, 5, 6}, ca[] = {0, 1, 0, 2, 3, 3}, va[] = {1, 2, 3, 4, 5, 6}, list[] = {0, 1, 2, 3},
            panel[] = {10, 20, 30, 40, 50, 60, 70, 80}, pc[] = {0, 4, 7}, cc[] = {0, 1, 2, 3, 3, 2, 0};
  std::vector<i32> c(7, -7), cursors(2, 9), sums(2, 9);
  // A height of 0 must leave the work arrays as they are, hence the nines below.
  qor_graph_plus_times_int32_vbsr_sparse_dot_def_i32_i32_i32_ry4(
      4, 0, list, panel, pa, ca, va, cursors.data(), sums.data(), pc, cc, c.data());
  EXPECT_EQ(cursors, (std::vector<i32>{9, 9}));
  qor_graph_plus_times_int32_vbsr_sparse_dot_def_i32_i32_i32_ry4(
      4, 2, list, panel, pa, ca, va, cursors.data(), sums.data(), pc, cc, c.data());
  // The first row of the panel is 10, 30, 50, 70, so C starts with 1 * 10 + 2 * 30 = 70. Row 1 of
  // A is empty and leaves -7, then come 30 + 200 + 350 = 580 and 6 * 70 = 420. In the second row,
  // 3, 2, 0, column 0 is found at the end and gives 20 + 80 = 100; 2 and 3 lie before it and are
  // missed.
  EXPECT_EQ(c, (std::vector<i32>{70, -7, 580, 420, -7, -7, 100}));
  // Cursors count from the start of their own row and end at its length. The sums are left from
  // column 3, 6 * 70 and 6 * 80, though the second was not stored.
  EXPECT_EQ(cursors, (std::vector<i32>{4, 3}));
  EXPECT_EQ(sums, (std::vector<i32>{420, 480}));

  // A block of one row reads one position and leaves the work arrays alone.
  const i32 position = 1;
  i32 columns[2];
  i32 values[2];
  // The row starts at position 1 and the width says how many entries follow: columns 1 and 0 with
  // the values 2 and 3.
  qor_graph_vbsr_fill_block_def_i32_i32_i32_ry4(1, 2, &position, ca, va, nullptr, nullptr, columns, values);
  EXPECT_EQ(columns[0] + values[1], 1 + 3);
}

}  // namespace
}  // namespace qor
