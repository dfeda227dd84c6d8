// Products with a vector as callers make them: rows shared out by their entries, or columns into partial vectors that
// are merged; each against a dense product.
#include "core/threads.h"
#include "sample.h"

namespace qor {
namespace {

using namespace test;

constexpr i64 n = 500;
constexpr i32 threads = 4;

TEST(GraphThreads, ProductsInShares) {
  inputs in;
  rows_of_indices m;
  // The rows with r % 9 == 4 are empty: 4, 13, up to 499, which makes the 56 expected below. The
  // first twenty rows hold 3600 entries, so shares of equal row counts would give the first thread
  // over half of the work.
  for (i64 r = 0; r < n; ++r) m.add(ascending(in, r % 9 == 4 ? 0 : r < 20 ? 200 : in.integer(1, 20), n));
  const auto positions = as<i32>(m.positions), indices = as<i32>(m.indices);
  const auto x = any_values<i32>(in, n, 0), a = any_values<i32>(in, std::ssize(indices), 0);
  std::vector<i64> split(threads + 1);
  i64 empty = 0;
  qor_graph_compute_work_balancing_def_i32_i32_i32_ry4(n, threads, positions.data(), split.data(), &empty);
  EXPECT_EQ(empty, 56);

  std::vector<i32> by_rows(n), sums(n), least(n, INT32_MAX), want_rows(n), want_sums(n), want_least(n, INT32_MAX);
  for (i64 r = 0; r < n; ++r)
    for (i64 k = m.positions[r]; k < m.positions[r + 1]; ++k) {
      const i64 i = m.indices[k];
      // One matrix is read in two ways. For `want_rows` r is a row and x is taken at the index;
      // for the other two r is a column, so x is taken at r and the result stands at the index.
      want_rows[r] += a[k] * x[i], want_sums[i] += a[k] * x[r], want_least[i] = std::min(want_least[i], a[k] + x[r]);
    }
  // Columns of different shares meet in the same results, so each part writes its own stretch of
  // n. The stretches start with 0 and INT32_MAX, which change neither a sum nor a minimum.
  std::vector<i32> partial_sums(threads * n), partial_least(threads * n, INT32_MAX);
  core::run_parts(threads, [&](i32 part, i32) {
    // Values and indices are passed from the share's first entry on, but its positions still count
    // from the start of the matrix. A kernel must therefore measure from the first position it is
    // given.
    const i64 first = split[part], end = split[part + 1], from = positions[first];
    EXPECT_LT(positions[end] - from, std::ssize(indices) / 2);
    qor_graph_mxv_plus_times_i32_def_i32_i32_i32_ry4(
        first, end, &by_rows[first], x.data(), a.data() + from, positions.data() + first, indices.data() + from);
    qor_graph_mxv_csc_plus_times_i32_def_i32_i32_i32_ry4(first, end, &partial_sums[part * n], x.data() + first,
        a.data() + from, positions.data() + first, indices.data() + from);
    qor_graph_mxv_csc_min_plus_i32_def_i32_i32_i32_ry4(first, end, &partial_least[part * n], x.data() + first,
        a.data() + from, positions.data() + first, indices.data() + from);
  });
  // Merging needs the partial vectors of all parts, so it waits for the first run to end. Here the
  // results are shared out evenly: 0 to 125, 125 to 250 and so on.
  core::run_parts(threads, [&](i32 part, i32) {
    const i64 first = part * n / threads, end = (part + 1) * n / threads;
    qor_graph_merge_plus_def_i32_i32_i32_ry4(first, end, n, threads, partial_sums.data(), sums.data());
    qor_graph_merge_min_def_i32_i32_i32_ry4(first, end, n, threads, partial_least.data(), least.data());
  });
  EXPECT_EQ(by_rows, want_rows);
  EXPECT_EQ(sums, want_sums);
  EXPECT_EQ(least, want_least);
}

}  // namespace
}  // namespace qor
