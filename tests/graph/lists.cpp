// Rows divided among threads, searches and sorts, under all their names.
#include "qor_graph.h"
#include "support/values.h"

namespace qor {
namespace {

using namespace test;

// A case lists the rows, the threads, the entries of the rows and the row at which each thread
// starts, with the row count last. Lengths {0, 3, 0, 1} for two threads give {0, 1, 4}: the first
// thread takes the empty row 0, the second the four entries of rows 1 to 3. With 0 or -2 threads a
// single 0 is written.
TEST(GraphLists, ThreadsGetRowsWithAsManyEntries) {
  const std::vector<i64> ones(120, 1), nothing(120, 0);
  auto long_first = ones;
  long_first[0] = 1000;
  const struct {
    i64 rows;
    i32 threads;
    std::vector<i64> lengths, split;
  } cases[] = {{10, 4, ones, {0, 1, 3, 5, 10}}, {80, 4, ones, {0, 19, 38, 58, 80}},
      {100, 4, ones, {0, 25, 50, 75, 100}}, {40, 2, ones, {0, 19, 40}}, {41, 2, ones, {0, 20, 41}},
      {3, 8, ones, {0, 0, 1, 3, 3, 3, 3, 3, 3}}, {3, 3, ones, {0, 0, 1, 3}}, {5, 2, nothing, {0, 0, 5}},
      {100, 2, long_first, {0, 0, 100}}, {100, 3, nothing, {0, 100, 100, 100}}, {0, 3, {}, {0, 0, 0, 0}},
      {0, 1, {}, {0, 0}}, {7, 1, ones, {0, 7}}, {7, 0, ones, {0}}, {7, -2, ones, {0}}, {4, 2, {0, 3, 0, 1}, {0, 1, 4}}};
  const auto check = [&]<class R>(auto balance, R) {
    for (const auto& c : cases) {
      std::vector<R> positions{0};
      for (i64 r = 0; r < c.rows; ++r) positions.push_back(R(positions[r] + c.lengths[r]));
      // The extra -7 behind the expected boundaries must survive, or the routine wrote too far.
      std::vector<i64> split(c.split.size() + 1, -7), want = c.split;
      want.push_back(-7);
      i64 empty = -1;
      EXPECT_EQ(balance(c.rows, c.threads, positions.data(), split.data(), nullptr), 0);
      EXPECT_EQ(split, want) << c.rows << " rows, " << c.threads << " threads";
      balance(c.rows, c.threads, positions.data(), split.data(), &empty);
      // The lengths may go on beyond the rows of the case, so counting stops at c.rows.
      EXPECT_EQ(empty, std::count(c.lengths.begin(), c.lengths.begin() + c.rows, 0));
    }
  };
#define CHECK(routine, parameters, Out, R, I, V) check(QOR_GRAPH_NAME(routine, R, I, V), R());
  QOR_GRAPH_BALANCING(CHECK)
#undef CHECK

  for (const i64 rows : {4, 100}) {  // counts beyond 32 bits, on both roads
    std::vector<i64> positions;
    for (i64 r = 0; r <= rows; ++r) positions.push_back(r << 32);
    i64 split[3];
    qor_graph_compute_work_balancing_def_i64_i32_bl_ry4(rows, 2, positions.data(), split, nullptr);
    EXPECT_EQ(split[1], rows == 4 ? 1 : 50);
  }
}

TEST(GraphLists, SearchesTellHowManyNumbersToPass) {
  const struct {
    std::vector<i64> list;
    // A hit gives the place just after the match that was met, not after the last of its equals:
    // for 3 in {1, 3, 3, 3, 7} that is 3, though index 3 holds a 3 too. A miss gives how many
    // numbers are smaller, as 4 for key 5.
    i64 key, position, found;
  } cases[] = {{{1, 3, 3, 3, 7}, 3, 3, 1}, {{1, 3, 3, 3, 7}, 1, 1, 1}, {{1, 3, 3, 3, 7}, 5, 4, 0},
      {{1, 3, 3, 3, 7}, 0, 0, 0}, {{1, 3, 3, 3, 7}, 8, 5, 0}, {{3, 3, 3, 3}, 3, 2, 1}, {{}, 4, 0, 0},
      {{-5, -1, 0}, -1, 2, 1}};
  const auto check = [&]<class I>(auto search, I) {
    for (const auto& c : cases) {
      const std::vector<I> list(c.list.begin(), c.list.end());
      I position = -9;
      EXPECT_EQ(search(I(c.key), I(list.size()), list.data(), &position), c.found);
      EXPECT_EQ(position, c.position);
    }
    // A negative length counts as an empty list: the list may be null, and position is still set
    // to 0.
    I position = -9;
    EXPECT_EQ(search(I(4), I(-3), nullptr, &position), 0);
    EXPECT_EQ(position, 0);
  };
#define CHECK(routine, parameters, Out, R, I, V) check(QOR_GRAPH_NAME(routine, R, I, V), I());
  QOR_GRAPH_SEARCHES(CHECK)
#undef CHECK
}

template<class I, class V> struct pairs {
  std::vector<I> keys;
  std::vector<V> companions;
};

template<class I, class V> void exchange(pairs<I, V>& p, i64 i, i64 j) {
  std::swap(p.keys[i], p.keys[j]);
  std::swap(p.companions[i], p.companions[j]);
}
// Where equal keys end up is part of the result: here are the steps that callers rely on.
template<class I, class V> void sort_by_steps(pairs<I, V>& p, i64 first, i64 n, i64 exchanged_below) {
  if (n <= 0) return;
  // The pivot is a copy, because the exchanges below can move it to another place.
  const I pivot = p.keys[first + n / 2];
  if (n < exchanged_below) {
    // Passes repeat until one exchanges nothing. Only a strictly greater left neighbour moves, so
    // equal keys keep their order here, unlike in the partition below.
    for (bool again = true; again;) {
      again = false;
      for (i64 j = first; j + 1 < first + n; ++j)
        if (p.keys[j] > p.keys[j + 1]) exchange(p, j, j + 1), again = true;
    }
    return;
  }
  // Both scans stop at keys equal to the pivot. That keeps them within the range without a check
  // of bounds, but it also makes equal keys change places.
  i64 i = first, j = first + n - 1;
  do {
    while (p.keys[i] < pivot) ++i;
    while (pivot < p.keys[j]) --j;
    if (i <= j) exchange(p, i++, j--);
  } while (i <= j);
  // Now j < i. A key left between them equals the pivot and is in its final place, so neither part
  // includes it.
  if (j > first) sort_by_steps(p, first, j - first + 1, exchanged_below);
  if (i < first + n) sort_by_steps(p, i, first + n - i, exchanged_below);
}

TEST(GraphLists, SortsMoveCompanionsAlong) {
  inputs in;
  const auto random_keys = [&]<class I>(i64 n, I) {
    std::vector<I> keys(n);
    const i64 distinct = in.integer(1, 2 * n + 1);
    for (I& key : keys) key = I(in.integer(-distinct, distinct));
    return keys;
  };
  const auto check = [&]<class I>(auto sort, I) {
    EXPECT_EQ(sort(-3, nullptr), 0);
    for (i64 n = 0; n < 40; ++n) {
      auto keys = random_keys(n + 1, I()), want = keys;  // the last one isn't sorted
      std::sort(want.begin(), want.end() - 1);
      EXPECT_EQ(sort(n, keys.data()), 0);
      EXPECT_EQ(keys, want);
    }
  };
#define CHECK(routine, parameters, Out, R, I, V) check(QOR_GRAPH_NAME(routine, R, I, V), I());
  QOR_GRAPH_SORTS(CHECK)
#undef CHECK

  const auto check_pairs = [&]<class I, class V>(auto sort, bool insertion, I, V) {
    EXPECT_EQ(sort(-3, nullptr, nullptr), 0);
    for (i64 n = 0; n < 150; n += 1 + n / 9) {
      pairs<I, V> p{random_keys(n + 1, I()), std::vector<V>(n + 1)};
      for (i64 k = 0; k <= n; ++k) p.companions[k] = V(k);
      auto want = p;
      // A limit of n + 1 sends the whole list through the neighbour exchanges, which gives the
      // order of a stable sort. With 5, longer lists are partitioned first.
      sort_by_steps(want, 0, n, insertion ? n + 1 : 5);
      EXPECT_EQ(sort(n, p.keys.data(), p.companions.data()), 0);
      EXPECT_EQ(p.keys, want.keys);
      EXPECT_EQ(p.companions, want.companions) << n << " keys";
    }
  };
#define CHECK(routine, parameters, Out, R, I, V) \
  check_pairs(QOR_GRAPH_NAME(routine, R, I, V), std::string(#routine) == "insertion_sort2", I(), V());
  QOR_GRAPH_PAIR_SORTS(CHECK)
#undef CHECK

  i32 keys[] = {3, 1, 3, 1, 3};
  fp32 values[] = {0, 1, 2, std::numeric_limits<fp32>::signaling_NaN(), 4};
  // The pivot is 3. Exchanging places 0 and 4, then 2 and 3, gives keys 3 1 1 3 3 with companions
  // 4 1 [NaN] 2 0; the first three are then put in order by neighbour exchanges.
  const fp32 want[] = {1, values[3], 4, 2, 0};
  qor_graph_sort2_def_i32_i32_fp32_ry4(5, keys, values);
  EXPECT_EQ(std::memcmp(values, want, sizeof want), 0);
}

}  // namespace
}  // namespace qor
