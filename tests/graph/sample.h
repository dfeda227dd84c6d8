// Matrices, values and arithmetic for the tests of graph kernels. What a value becomes is told here once more, slowly.
#pragma once
#include "qor_graph.h"
#include "support/values.h"

namespace qor::test {

// Floating values are cut; out of range and NaN give the most negative integer. Integers wrap.
template<class Out, class In> Out converted(In v) {
  // `limit` is one past the largest Out, 2^31 for i32, and long double holds it exactly. The cut
  // comes before the comparison, so 2147483647.5 still fits, while 2^31 itself does not. NaN fails
  // both comparisons and so takes the last branch.
  if constexpr (std::is_integral_v<Out> && std::is_floating_point_v<In>) {
    const long double limit = std::ldexp(1.L, 8 * sizeof(Out) - 1), whole = std::trunc((long double)v);
    return whole >= -limit && whole < limit ? Out(whole) : std::numeric_limits<Out>::min();
  } else return Out(v);
}
template<class T> auto multiplied(T a, T b) {
  // One-byte factors give an i32, which holds their whole product. Wider integers multiply in 128
  // bits and are then narrowed, since overflow in T itself would be undefined.
  if constexpr (std::is_floating_point_v<T>) return T(a * b);
  else if constexpr (sizeof(T) == 1) return i32(a) * i32(b);
  else return T((__int128)a * b);
}
template<class T> T added(T a, T b) {
  if constexpr (std::is_floating_point_v<T>) return a + b;
  else return T((__int128)a + b);
}

// `wild` values don't fit their results, or aren't numbers.
template<class V> V any_value(inputs& in, bool wild) {
  // Both ends of `in.integer` can be drawn, hence size - 1. Among the 64-bit values, 2^32 + 5
  // becomes 5 in an i32. 2^53 + 2^29 + 1 becomes 2^53 + 2^30 as fp32, but 2^53 if it is rounded to
  // fp64 on the way.
  const auto pick = [&](std::initializer_list<V> from) { return from.begin()[in.integer(0, i64(from.size()) - 1)]; };
  if constexpr (std::is_floating_point_v<V>) {
    constexpr V inf = std::numeric_limits<V>::infinity(), nan = std::numeric_limits<V>::quiet_NaN();
    // 16777217 is 2^24 + 1, which fp32 cannot hold. Adding 2^-24 + 2^-49 to 1 in fp64 and then
    // narrowing gives 1 + 2^-23; narrowing it first gives 1.
    return wild ? pick({nan, inf, -inf, V(3e9), V(-1e19), V(-0.), V(16777217), V(0x1p-24 + 0x1p-49)})
                : V(in.next<double>() * 3);
  } else if constexpr (sizeof(V) == 1) return wild ? in.integer(0, 255) : in.integer(0, 1);
  else if (sizeof(V) == 4) return wild ? pick({INT32_MAX, INT32_MIN, 65536, 16777217}) : in.integer(-9, 9);
  else
    return wild ? pick({V(INT64_MAX), V(INT64_MIN), V((i64(1) << 32) + 5), V((i64(1) << 53) + (1 << 29) + 1),
                      V(INT32_MAX)})
                : in.integer(-9, 9);
}
template<class V> std::vector<V> any_values(inputs& in, i64 n, int wild_one_in) {
  std::vector<V> values(n);
  // With `wild_one_in` 0 there are no wild values, and nothing is drawn to decide it.
  for (V& v : values) v = any_value<V>(in, wild_one_in && in.integer(1, wild_one_in) == 1);
  return values;
}

template<class To, class From> std::vector<To> as(const std::vector<From>& from, i64 shift = 0) {
  std::vector<To> to;
  // The shift is added before the cast, so with i64 input the sum is made in 64 bits and wraps
  // only when To is narrower.
  for (const From& v : from) to.push_back(To(v + shift));
  return to;
}

struct rows_of_indices {
  // Row r has the indices from positions[r] up to positions[r + 1]. The leading 0 keeps one more
  // position than rows, and an empty row repeats the last position.
  std::vector<i64> positions{0}, indices;

  i64 rows() const { return std::ssize(positions) - 1; }
  i64 size(i64 r) const { return positions[r + 1] - positions[r]; }
  void add(const std::vector<i64>& row) {
    indices.insert(indices.end(), row.begin(), row.end());
    positions.push_back(std::ssize(indices));
  }
};

// Ascending numbers below `most`, each once.
inline std::vector<i64> ascending(inputs& in, i64 n, i64 most) {
  std::vector<i64> all;
  // Takes i with the chance left / (most - i). Once as many numbers remain as are wanted, each is
  // certain, so exactly min(n, most) come out. For n = 2 and most = 3, skipping 0 forces 1 and 2.
  for (i64 left = n, i = 0; left > 0 && i < most; ++i)
    if (in.integer(1, most - i) <= left) all.push_back(i), --left;
  return all;
}

template<class T>::testing::AssertionResult equal(const std::vector<T>& got, const std::vector<T>& want) {
  if constexpr (std::is_floating_point_v<T>) return same(got, want);
  else {
    for (std::size_t i = 0; i < std::max(got.size(), want.size()); ++i)
      if (i >= got.size() || i >= want.size() || got[i] != want[i])
        return ::testing::AssertionFailure()
               << "element " << i << " of " << want.size() << ": got " << i64(got[i]) << ", want " << i64(want[i]);
    return ::testing::AssertionSuccess();
  }
}

}  // namespace qor::test
