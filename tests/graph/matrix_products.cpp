// Products of two sparse matrices: on the pattern of a mask by dot products, and row by row.
#include <chrono>
#include <map>

#include "core/threads.h"
#include "sample.h"

namespace qor {
namespace {

using namespace test;

// Rows and columns of different lengths, some empty; rows as long as the tables of common columns change their way for.
rows_of_indices sample(inputs& in, i64 rows, i64 columns, i64 most) {
  rows_of_indices m;
  for (i64 r = 0; r < rows; ++r) m.add(ascending(in, r % 6 == 5 ? 0 : in.integer(0, most), columns));
  return m;
}

// The flag tells a sum without terms from terms that add up to zero: pruning drops the first and
// keeps the second.
template<class Out> struct sum_of_terms {
  Out value{};
  bool empty = true;
};
// Row r of A times row j of B, by ascending columns.
template<class Out, class V>
sum_of_terms<Out> dot(const rows_of_indices& a, const V* va, i64 r, const rows_of_indices& b, const V* vb, i64 j) {
  sum_of_terms<Out> sum;
  // Both rows ascend, so q never goes back and one joint pass finds the common columns.
  i64 q = b.positions[j];
  for (i64 p = a.positions[r]; p < a.positions[r + 1]; ++p) {
    while (q < b.positions[j + 1] && b.indices[q] < a.indices[p]) ++q;
    if (q == b.positions[j + 1] || b.indices[q] != a.indices[p]) continue;
    // Null values stand for ones, so without both the sum counts the common columns. Factors are
    // converted before they are multiplied, since converting the product could round or overflow
    // differently.
    const Out x = va ? converted<Out>(va[p]) : Out(1), y = vb ? converted<Out>(vb[q]) : Out(1);
    sum.value = added(sum.value, Out(multiplied(x, y))), sum.empty = false;
  }
  return sum;
}

// Kernels get rows first to end - 1 instead of the whole matrix, which shows whether they start at
// the right positions.
constexpr i64 size = 60, first = 4, end = 57;

TEST(GraphMaskedProducts, OnThePatternOfA) {
  inputs in;
  const rows_of_indices a = sample(in, size, size, 40), b = sample(in, size, size, 50);
  const i64 before = a.positions[first], entries = a.positions[end] - before;
  const auto check = [&]<class Out, class R, class I, class V>(
                         const std::string& name, i64 (*kernel)(I, I, const R*, const I*, const V*, const R*, const I*,
                                                      const V*, I*, Out*, i32)) {
    // Kernels named nomatval get null for the values of both matrices. Those named nomaskval must
    // not drop entries for the zeros that the output holds beforehand.
    const bool matrix_values = name.find("nomatval") == name.npos, mask_values = name.find("nomaskval") == name.npos;
    const auto pa = as<R>(a.positions), pb = as<R>(b.positions);
    const auto ca = as<I>(a.indices), cb = as<I>(b.indices);
    const auto va = any_values<V>(in, std::ssize(ca), 9), vb = any_values<V>(in, std::ssize(cb), 9);
    const V *const x = matrix_values ? va.data() : nullptr, *const y = matrix_values ? vb.data() : nullptr;
    for (const i32 prune : {0, 1, -5}) {
      // The result begins with row first at index 0, not at positions[first], so at counts from
      // zero while A keeps its own positions. The last element of both arrays is a guard.
      std::vector<I> columns(ca.begin() + before, ca.begin() + before + entries);
      columns.push_back(77);
      std::vector<Out> values(entries + 1);
      for (Out& v : values) v = in.integer(-1, 1);
      auto want_columns = columns;
      auto want = values;
      i64 dropped = 0, at = 0;
      for (i64 r = first; r < end; ++r)
        for (i64 k = a.positions[r]; k < a.positions[r + 1]; ++k, ++at) {
          // The old value acts as the mask: a zero drops the entry before any product is formed,
          // and stays. Otherwise the sum replaces it, and pruning drops the entry if the two rows
          // share no column.
          bool drops = prune && mask_values && want[at] == 0;
          if (!drops) {
            const auto sum = dot<Out>(a, x, r, b, y, a.indices[k]);
            want[at] = sum.value, drops = prune && sum.empty;
          }
          // A dropped column c becomes -c - 1 and not -c, so that column 0 can be marked too, as
          // -1. The same formula gives c back.
          if (drops) want_columns[at] = -want_columns[at] - 1, ++dropped;
        }
      EXPECT_EQ(
          kernel(first, end, pa.data(), ca.data(), x, pb.data(), cb.data(), y, columns.data(), values.data(), prune),
          dropped);
      ASSERT_TRUE(equal(values, want)) << name << ", sizes " << sizeof(R) << sizeof(I) << sizeof(V);
      EXPECT_EQ(columns, want_columns);
    }
    EXPECT_EQ(kernel(5, 4, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 1), 0);
  };
#define CHECK(routine, parameters, Out, R, I, V) check(#routine, QOR_GRAPH_NAME(routine, R, I, V));
  QOR_GRAPH_ALIASED_PRODUCTS(CHECK)
#undef CHECK
}

TEST(GraphMaskedProducts, OnAPatternOfItsOwn) {
  inputs in;
  const rows_of_indices a = sample(in, size, size, 40), b = sample(in, size, size, 50),
                        mask = sample(in, size, size, 20);
  const auto check = [&]<class Out, class R, class I, class V>(
                         const char* name, i64 (*kernel)(i64, i64, const void*, const R*, const I*, const V*, const R*,
                                               const I*, const V*, const R*, I*, Out*, i32)) {
    const auto pa = as<R>(a.positions), pb = as<R>(b.positions), pc = as<R>(mask.positions);
    const auto ca = as<I>(a.indices), cb = as<I>(b.indices);
    const auto va = any_values<V>(in, std::ssize(ca), 9), vb = any_values<V>(in, std::ssize(cb), 9);
    for (int given = 0; given < 16; ++given) {  // a bit each: A's values, B's, the mask's, whether to prune
      const V *const x = given & 1 ? va.data() : nullptr, *const y = given & 2 ? vb.data() : nullptr;
      const bool mask_values = given & 4, prune = given & 8;
      // Here the result has the layout of the whole mask, so k is a position in the mask, and rows
      // outside first to end must come back unchanged.
      auto columns = as<I>(mask.indices), want_columns = columns;
      std::vector<Out> values(columns.size());
      for (Out& v : values) v = in.integer(-1, 1);
      // -0.f equals 0 and drops its entry when mask values are pruned by; NaN doesn't equal 0, so
      // its entry gets a product.
      if constexpr (std::is_floating_point_v<Out>)
        values[mask.positions[first]] = -0.f, values[mask.positions[first] + 1] = NAN;
      auto want = values;
      i64 dropped = 0;
      for (i64 r = first; r < end; ++r)
        for (i64 k = mask.positions[r]; k < mask.positions[r + 1]; ++k) {
          bool drops = prune && mask_values && want[k] == 0;
          if (!drops) {
            const auto sum = dot<Out>(a, x, r, b, y, mask.indices[k]);
            want[k] = sum.value, drops = prune && sum.empty;
          }
          if (drops) want_columns[k] = -want_columns[k] - 1, ++dropped;
        }
      // The third argument tells by being null or not whether the mask has values, so an unrelated
      // address serves. The mask values themselves are in the output array.
      EXPECT_EQ(kernel(first, end, mask_values ? &in : nullptr, pa.data(), ca.data(), x, pb.data(), cb.data(), y,
                    pc.data(), columns.data(), values.data(), prune),
          dropped);
      ASSERT_TRUE(equal(values, want)) << name << ", sizes " << sizeof(R) << sizeof(I) << sizeof(V) << ", given "
                                       << given;
      EXPECT_EQ(columns, want_columns);
    }
  };
#define CHECK(routine, parameters, Out, R, I, V) check(#routine, QOR_GRAPH_NAME(routine, R, I, V));
  QOR_GRAPH_FALLBACK_PRODUCTS(CHECK)
#undef CHECK
}

// Long and short rows meet in each order, whichever way their common columns are found.
TEST(GraphMaskedProducts, RowsOfUnlikeLengths) {
  inputs in;
  const i64 lengths[] = {1, 3, 4, 8, 30, 127, 900, 9000};
  rows_of_indices m;
  for (const i64 n : lengths) m.add(ascending(in, n, 12000));
  const auto values = any_values<fp32>(in, std::ssize(m.indices), 0);
  rows_of_indices mask;
  // With columns 0 to 7 in all eight rows the mask asks for every pair of rows, so the row of 1
  // entry meets that of 9000 from either side.
  for (i64 r = 0; r < m.rows(); ++r) mask.add({0, 1, 2, 3, 4, 5, 6, 7});
  const auto check = [&]<class I>(auto kernel, I) {
    const auto columns = as<I>(m.indices);
    for (const fp32* v : {values.data(), (const fp32*)nullptr}) {
      auto c = as<I>(mask.indices);
      std::vector<fp32> got(c.size()), want;
      for (i64 r = 0; r < m.rows(); ++r)
        for (i64 j = 0; j < m.rows(); ++j) want.push_back(dot<fp32>(m, v, r, m, v, j).value);
      kernel(0, m.rows(), nullptr, m.positions.data(), columns.data(), v, m.positions.data(), columns.data(), v,
          mask.positions.data(), c.data(), got.data(), 0);
      EXPECT_TRUE(same(got, want));
    }
  };
  check(qor_graph_mxm_dot_fallback_phase2_plus_times_fp32_def_i64_i32_fp32_ry4, i32());
  check(qor_graph_mxm_dot_fallback_phase2_plus_times_fp32_def_i64_i64_fp32_ry4, i64());
}

// A sum of ones in single precision goes no further than this: callers compare results with earlier ones.
TEST(GraphMaskedProducts, LargeCounts) {
  // From 2^24 on fp32 can't hold odd integers: 2^24 + 1 rounds back to 2^24, and adding ones stops
  // there although 16777219 columns are common. Adding in several partial sums could get further
  // and change the result.
  constexpr i32 n = (1 << 24) + 3;
  std::vector<i32> columns(n);
  for (i32 k = 0; k < n; ++k) columns[k] = k;
  const i32 positions[] = {0, n}, one_entry[] = {0, 1};
  i32 column = 0;
  fp32 single = 0;
  i64 whole = 0;
  qor_graph_mxm_dot_fallback_phase2_plus_times_fp32_def_i32_i32_bl_ry4(0, 1, nullptr, positions, columns.data(),
      nullptr, positions, columns.data(), nullptr, one_entry, &column, &single, 1);
  qor_graph_mxm_dot_fallback_phase2_plus_times_i64_def_i32_i32_bl_ry4(0, 1, nullptr, positions, columns.data(), nullptr,
      positions, columns.data(), nullptr, one_entry, &column, &whole, 1);
  EXPECT_EQ(single, 1 << 24);
  EXPECT_EQ(whole, n);
}

TEST(GraphMaskedProducts, WorkedExample) {
  const i32 pa[] = {0, 3, 4, 4, 6}, ca[] = {0, 2, 3, 1, 0, 3}, pb[] = {0, 2, 2, 4, 5}, cb[] = {0, 3, 1, 2, 4};
  const i64 va[] = {2, 3, -1, 4, 5, 6}, vb[] = {7, 1, 2, 0, 9};
  // Row 0 of A is {0: 2, 2: 3, 3: -1}. With row 0 of B, {0: 7, 3: 1}, it gives 2 * 7 - 1 * 1 = 13.
  // With row 2, {1: 2, 2: 0}, it gives 3 * 0 = 0, which stays because there was a term. Row 3 has
  // just column 4, so that entry is dropped and its column 3 becomes -4.
  const struct {
    bool mask_values;
    i32 start, prune;
    i64 result;
    std::vector<i64> values;
    std::vector<i32> columns;
  } cases[] = {{false, 0, 1, 3, {13, 0, 0, 0, 41, 0}, {0, 2, -4, -2, 0, -4}},
      {false, 0, 0, 0, {13, 0, 0, 0, 41, 0}, {0, 2, 3, 1, 0, 3}}, {false, 1, 7, 2, {0, 41, 0}, {-2, 0, -4}},
      {true, 0, 1, 4, {13, 0, 0, 0, 41, 0}, {0, -3, -4, -2, 0, -4}}};
  for (const auto& c : cases) {
    std::vector<i32> columns(ca + pa[c.start], ca + 6);
    // Where mask values count, the 0 in second place drops column 2 as -3 and raises the result
    // from 3 to 4.
    std::vector<i64> values{5, 0, 7, 9, 1, 1};
    values.resize(columns.size());
    const auto kernel = c.mask_values ? qor_graph_mxm_dot_aliased_phase2_plus_times_i64_def_i32_i32_i64_ry4
                                      : qor_graph_mxm_dot_aliased_phase2_plus_times_i64_nomaskval_def_i32_i32_i64_ry4;
    EXPECT_EQ(kernel(c.start, 4, pa, ca, va, pb, cb, vb, columns.data(), values.data(), c.prune), c.result);
    EXPECT_EQ(values, c.values);
    EXPECT_EQ(columns, c.columns);
  }
}

// Row by row.
template<class Out> using result_row = std::map<i64, Out>;

template<class Out, class V>
std::vector<result_row<Out>> product(const std::string& name, const rows_of_indices& a, const std::vector<V>& va,
    const rows_of_indices& b, const std::vector<V>& vb) {
  // A map for each row puts the columns of C in ascending order, whatever the order in A and B.
  std::vector<result_row<Out>> c(a.rows());
  for (i64 r = 0; r < a.rows(); ++r)
    for (i64 p = a.positions[r]; p < a.positions[r + 1]; ++p)
      for (i64 q = b.positions[a.indices[p]]; q < b.positions[a.indices[p] + 1]; ++q) {
        const Out x = converted<Out>(va[p]), y = converted<Out>(vb[q]);
        const Out term = name.find("pair") != name.npos     ? Out(1)
                         : name.find("first") != name.npos  ? x
                         : name.find("second") != name.npos ? y
                                                            : Out(multiplied(x, y));
        // The first term is stored as it is, since adding it to a zero would turn -0 into 0. For
        // later terms the order of operands can decide which NaN comes out. With pair the value
        // stays 1 however many terms meet.
        const auto [at, fresh] = c[r].try_emplace(b.indices[q], term);
        if (!fresh && name.find("pair") == name.npos) at->second = added(term, at->second);
      }
  return c;
}

TEST(GraphRowByRow, CountedAndFilledWithOneMarkerAThread) {
  inputs in;
  constexpr i64 columns = 3000;
  rows_of_indices a, b;  // rows of C are short, long, and longer than what is sorted at once
  for (i64 r = 0; r < 60; ++r) {
    // Row 50 of A is long enough to join many rows of B, and row 20 names row 4 twice, so those
    // terms count twice. The shuffled rows show that A needn't be ascending.
    auto row = ascending(in, r % 7 == 3 ? 0 : r == 50 ? 60 : in.integer(1, 5), 60);
    if (r % 5 == 0) std::shuffle(row.begin(), row.end(), std::mt19937(1));
    if (r == 20) row = {4, 4, 9};
    a.add(row);
    auto of_b = ascending(in, r % 8 == 2 ? 0 : r == 30 ? 900 : in.integer(1, 60), columns);
    if (r % 3 == 0) std::shuffle(of_b.begin(), of_b.end(), std::mt19937(1));
    b.add(of_b);
  }
  // The phases depend on each other: count yields the lengths of the rows, the caller turns them
  // into positions, and fill needs these to know where a row begins.
  const auto check = [&]<class Out, class R, class I, class V>(const char* name,
                         i64 (*fill)(i64, i64, const R*, const I*, const V*, const R*, const I*, const V*, const R*, I*,
                             Out*, i64*, i64),
                         i64 (*count)(i64, i64, const R*, const I*, const R*, const I*, R*, i64*)) {
    const auto pa = as<R>(a.positions), pb = as<R>(b.positions);
    const auto ca = as<I>(a.indices), cb = as<I>(b.indices);
    const auto va = any_values<V>(in, std::ssize(ca), 9), vb = any_values<V>(in, std::ssize(cb), 9);
    const auto want = product<Out>(name, a, va, b, vb);
    constexpr int parts = 3;
    // A marker has one element for each column of C. Parts that run at once can't share one, as
    // their marks would mix. It goes from count to fill without being cleared.
    std::vector<i64> markers[parts];
    for (auto& marker : markers) marker.resize(columns);
    // For 60 rows and 3 parts the bounds are 0, 20, 40 and 60, so the parts write to different
    // rows of C.
    const auto share = [&](int part) { return a.rows() * part / parts; };
    std::vector<R> pc(a.rows() + 1, -1);
    core::run_parts(parts, [&](i32 part, i32) {
      count(share(part), share(part + 1), pa.data(), ca.data(), pb.data(), cb.data(), pc.data(), markers[part].data());
    });
    // The length of row r goes to pc[r + 1], and pc[0] is left to the caller. The running sum has
    // to wait for all parts; it turns lengths 3, 0, 2 into positions 0, 3, 3, 5.
    EXPECT_EQ(pc[0], -1);
    pc[0] = 0;
    for (i64 r = 0; r < a.rows(); ++r) {
      ASSERT_EQ(pc[r + 1], std::ssize(want[r])) << "row " << r;
      pc[r + 1] += pc[r];
    }
    std::vector<I> cc(pc.back());
    std::vector<Out> vc(pc.back());
    // The last argument is the base of the marks: a mark below it means that the column hasn't
    // been met. It must therefore lie above what counting left in the marker.
    core::run_parts(parts, [&](i32 part, i32) {
      EXPECT_EQ(fill(share(part), share(part + 1), pa.data(), ca.data(), va.data(), pb.data(), cb.data(), vb.data(),
                    pc.data(), cc.data(), vc.data(), markers[part].data(), a.rows() + 1),
          0);
    });
    std::vector<I> want_columns;
    std::vector<Out> want_values;
    for (const auto& row : want)
      for (const auto& [column, value] : row) want_columns.push_back(I(column)), want_values.push_back(value);
    EXPECT_EQ(cc, want_columns);
    ASSERT_TRUE(equal(vc, want_values)) << name << ", sizes " << sizeof(R) << sizeof(I) << sizeof(V);
    EXPECT_EQ(
        fill(3, 2, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0), 0);
  };
#define CHECK(routine, parameters, Out, R, I, V) \
  check(#routine, QOR_GRAPH_NAME(routine, R, I, V), QOR_GRAPH_NAME(mxm_gus_phase1, R, I, V));
  QOR_GRAPH_FILLS(CHECK)
#undef CHECK
}

// Rows that begin as two ascending ones, the second between the first, of which two columns may have changed places:
// sorts whose pivots come from the middle take minutes for them.
TEST(GraphRowByRow, LongRowsFromInterleavedOnes) {
  constexpr i64 half = 200'000;
  // One row of A joins the even and the odd columns. With half = 3 they would stand as 0 2 4 1 3
  // 5, where the middle element 1 is the second smallest, so as a pivot it splits off next to
  // nothing.
  const i64 pa[] = {0, 2}, ca[] = {0, 1}, pb[] = {0, half, 2 * half}, pc[] = {0, 2 * half};
  std::vector<i64> cb(2 * half), cc(2 * half);
  std::vector<fp64> ones(2 * half, 1);
  for (i64 k = 0; k < half; ++k) cb[k] = 2 * k, cb[half + k] = 2 * k + 1;
  std::vector<i64> vc(2 * half);
  for (const bool exchanged : {false, true}) {
    // The row now begins 2, 0, 4, so merging two ascending halves is no longer enough to sort it.
    if (exchanged) std::swap(cb[0], cb[1]);
    // With base 0 the first stored place has mark 0, so a marker of zeros would claim that columns
    // were met already.
    std::vector<i64> marker(2 * half, -1);
    const auto start = std::chrono::steady_clock::now();
    qor_graph_mxm_gus_phase2_plus_times_i64_def_i64_i64_fp64_ry4(
        0, 1, pa, ca, ones.data(), pb, cb.data(), ones.data(), pc, cc.data(), vc.data(), marker.data(), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    for (i64 k = 0; k < 2 * half; ++k) ASSERT_EQ(cc[k], k);
  }
}

// A column that is met once keeps its value: a zero its sign, a NaN its bits. Markers tell where columns were stored.
TEST(GraphRowByRow, FirstProductsAreStoredAndMarkersTellWhere) {
  const i32 pa[] = {0, 2}, ca[] = {0, 1}, pb[] = {0, 2, 4}, cb[] = {3, 1, 0, 3}, pc[] = {0, 3};
  const fp32 nan = std::numeric_limits<fp32>::signaling_NaN(), va[] = {1, 1}, vb[] = {2, -0.f, nan, 5},
             want[] = {nan, -0.f, 7};
  i32 cc[3];
  fp32 vc[3];
  // The base is 10. Columns 3 and 1 of the first row go to places 0 and 1 whatever their old
  // marks, even 99. Column 0 has -9, below 10, and is new at place 2. Column 3 is then found by
  // its mark 10 and grows to 2 + 5 = 7.
  i64 marker[4] = {-9, 99, 9, -1};
  qor_graph_mxm_gus_phase2_plus_second_fp32_def_i32_i32_fp32_ry4(0, 1, pa, ca, va, pb, cb, vb, pc, cc, vc, marker, 10);
  EXPECT_EQ(std::memcmp(vc, want, sizeof vc), 0);
  // Marks are the base plus the place before sorting: column 0 has 12 though it ends up first.
  // Column 2 doesn't occur and keeps its 9.
  EXPECT_EQ((std::vector<i64>(marker, marker + 4)), (std::vector<i64>{12, 11, 9, 10}));
}

// A column that the first row of B holds twice is stored twice, and grows in its later place. Sorting leaves the two as
// sort2 does.
TEST(GraphRowByRow, ColumnsTwiceInTheFirstRow) {
  const i32 pa[] = {0, 2}, ca[] = {0, 1}, pb[] = {0, 6, 7}, cb[] = {1, 2, 3, 3, 4, 5, 3};
  const fp32 va[] = {1, 10}, vb[7] = {};
  i32 pc[] = {0, -1}, cc[6];
  i64 marker[6] = {};
  qor_graph_mxm_gus_phase1_def_i32_i32_fp32_ry4(0, 1, pa, ca, pb, cb, pc, marker);
  EXPECT_EQ(pc[1], 6);
  fp32 vc[6];
  // Column 3 is at places 2 and 3, and the 10 of the second row makes the later one 11. Sorting
  // six keys around the pivot 3 exchanges the two, so 11 ends up at place 2.
  qor_graph_mxm_gus_phase2_plus_first_fp32_def_i32_i32_fp32_ry4(0, 1, pa, ca, va, pb, cb, vb, pc, cc, vc, marker, 2);
  EXPECT_EQ((std::vector<i32>(cc, cc + 6)), (std::vector<i32>{1, 2, 3, 3, 4, 5}));
  EXPECT_EQ((std::vector<fp32>(vc, vc + 6)), (std::vector<fp32>{1, 1, 11, 1, 1, 1}));
}

// Without values nobody sees which of them is which, however many there are.
TEST(GraphRowByRow, TwoColumnsAThousandTimes) {
  // p gives the positions of both B and C: repeats within the first row are all stored, so C needs
  // the same 2000 places.
  const i32 pa[] = {0, 1}, ca[] = {0}, p[] = {0, 2000};
  std::vector<i32> cb(2000, 5), cc(2000);
  for (int k = 0; k < 1000; ++k) cb[2 * k] = 7;
  std::vector<bl> vc(2000);
  i64 marker[8] = {};
  qor_graph_mxm_gus_phase2_any_pair_bl_def_i32_i32_bl_ry4(
      0, 1, pa, ca, nullptr, p, cb.data(), nullptr, p, cc.data(), vc.data(), marker, 1);
  std::sort(cb.begin(), cb.end());
  EXPECT_EQ(cc, cb);
}

// Positions that were made for other matrices: nothing is written past a row, and what is there keeps growing.
TEST(GraphRowByRow, RowsWithoutRoom) {
  // Columns 1 and 2 fill the two places, 3 and 4 find none, and then 2 and 1 of the second row
  // still add to what is stored, giving 2 each. The third elements are guards.
  const i32 pa[] = {0, 2}, ca[] = {0, 1}, pb[] = {0, 3, 6}, cb[] = {1, 2, 3, 4, 2, 1}, pc[] = {0, 2};
  const i32 ones[] = {1, 1, 1, 1, 1, 1};
  i32 cc[] = {-7, -7, -7}, vc[] = {-7, -7, -7};
  i64 marker[5] = {};
  qor_graph_mxm_gus_phase2_plus_times_i32_def_i32_i32_i32_ry4(0, 1, pa, ca, ones, pb, cb, ones, pc, cc, vc, marker, 1);
  EXPECT_EQ((std::vector<i32>(cc, cc + 3)), (std::vector<i32>{1, 2, -7}));
  EXPECT_EQ((std::vector<i32>(vc, vc + 3)), (std::vector<i32>{2, 2, -7}));
  // Columns 3 and 4 must stay unmarked, as a mark would point later products to a place they never
  // got.
  EXPECT_EQ(marker[3] + marker[4], 0);
}

}  // namespace
}  // namespace qor
