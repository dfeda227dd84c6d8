// Partial vectors joined with the output, bit for bit: the order in which
// values meet shows in roundings, NaN and zeros.
#include "sample.h"

namespace qor {
namespace {

using namespace test;

// Equal or unordered operands give b: lesser(0, -0) is -0, lesser(NaN, 1) is 1 and lesser(1, NaN)
// is NaN. The order of operands below therefore matters.
template<class V> V lesser(V a, V b) { return a < b ? a : b; }

template<class V> V merged(const std::string& name, V x, const std::vector<V>& p) {
  const i64 n = std::ssize(p);
  if (name == "merge_any") {
    // The last nonzero value wins, and NaN counts as nonzero.
    for (const V& v : p)
      if (v != 0) x = v;
  } else if (std::is_same_v<V, bl>) {
    bool all = x, any = x;
    for (const V& v : p) all &= v != 0, any |= v != 0;
    x = name == "merge_min" ? all : any;
  } else if (name == "merge_plus") {
    // These counts are summed before x joins; with others x takes the vectors one by one. For x =
    // 1 and two values of 2^-24 in fp32, the first way gives 1 + 2^-23, the second 1.
    if (n < 8 || n == 9) {
      V sum = p[0];
      for (i64 k = 1; k < n; ++k) sum = added(sum, p[k]);
      x = added(x, sum);
    } else
      for (const V& v : p) x = added(x, v);
  } else if (std::is_same_v<V, fp32>) {
    const i64 whole = n / 8 * 8;
    if (whole) {
      // Four minima, each starting from x, take turns over whole eights. For n = 11 the last three
      // vectors follow singly.
      V a[] = {x, x, x, x};
      for (i64 k = 0; k < whole; ++k) a[k % 4] = lesser(a[k % 4], p[k]);
      x = lesser(lesser(a[0], a[2]), lesser(a[1], a[3]));
    }
    for (i64 k = whole; k < n; ++k) x = lesser(x, p[k]);
  } else if (std::is_same_v<V, fp64>) {
    const i64 whole = n / 8 * 8, pairs = n / 2 * 2;
    // For n = 13 the ranges are 0 to 7 and 8 to 11, the second starting from the result of the
    // first; vector 12 comes last.
    for (const auto& [from, end] : {std::pair(i64(0), whole), std::pair(whole, pairs)}) {
      if (from == end) continue;
      V a[] = {x, x};
      for (i64 k = from; k < end; ++k) a[k % 2] = lesser(a[k % 2], p[k]);
      x = lesser(a[0], a[1]);
    }
    if (n % 2) x = lesser(x, p[n - 1]);
  } else
    for (const V& v : p) x = lesser(x, v);
  return x;
}

TEST(GraphMerges, EachElementThroughAllVectors) {
  inputs in;
  const auto check = [&]<class V>(const char* name, i64 (*merge)(i64, i64, i64, i32, const V*, V*)) {
    // Vector k begins at k * step. Elements before start and from end on must keep their values.
    constexpr i64 start = 3, end = 150, step = 153;
    for (i32 count = -1; count <= 17; ++count) {
      auto partials = any_values<V>(in, step * std::max(count, 1), 9);
      for (V& v : partials)  // zeros of both signs, and too few others to hide them
        if (in.integer(0, 2) == 0) v = in.integer(0, 1) ? V(0) : V(-V(0));
      auto y = any_values<V>(in, step, 9), want = y;
      for (i64 i = start; count > 0 && i < end; ++i) {
        std::vector<V> p;
        for (i64 k = 0; k < count; ++k) p.push_back(partials[k * step + i]);
        want[i] = merged<V>(name, want[i], p);
      }
      EXPECT_EQ(merge(end, start, step, count, nullptr, nullptr), 0);
      EXPECT_EQ(merge(start, end, step, count, partials.data(), y.data()), 0);
      ASSERT_TRUE(equal(y, want)) << name << " of " << count << ", size " << sizeof(V);
    }
  };
#define CHECK(routine, parameters, Out, R, I, V) check(#routine, QOR_GRAPH_NAME(routine, R, I, V));
  QOR_GRAPH_MERGES(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
