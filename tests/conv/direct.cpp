// Direct sums, bit for bit against slow ones whose orders are written out here.
#include "support/naive_sum.h"
#include "task_case.h"

namespace qor {
namespace {

using namespace test;

// Runs convolutions and correlations by direct sums and compares every output bit for bit with a
// slow model. The model copies both operands into dense arrays, turns a convolution into a
// correlation, and adds each output's products in the order that orders_of picks from the types
// and from whether the operands have steps of 1. Outputs in whole groups of four first add the
// products that all four share, then their own. The fixture builds the windows, and the two tests
// go through shapes, strides and decimations.
constexpr sum_order in_turn{}, two_lanes{2, 1, 2}, blocks_of_16{2, 8, 16};
constexpr sum_order again(int lanes, int registers, int block) {
  return {lanes, registers, block, join::pairs, join::halves, leftover::second_round};
}

// How exactly four products join. For the floats 2^24, 1, -2^24, 1 the pairs give 2^24 + (1 -
// 2^24) = 1, while the halves give 0 + 2 = 2.
enum class four { in_order, pairs, halves };
struct orders {
  sum_order common;                                  // of four outputs along one axis
  // For more than four products; the fields below are for exactly four.
  sum_order long_sums_1d, long_sums_nd;
  four of_four_1d = four::in_order, of_four_nd = four::in_order;
};
// `contiguous`: the operands reach the sums with steps of 1.
template<class K> orders orders_of(bool contiguous) {
  using E = typename K::element;
  using V = typename K::value;
  // Elements are tested before values: double elements also have double values and would otherwise
  // fall into the next branch. Only float values and the last branch look at `contiguous`.
  if constexpr (std::is_same_v<E, double>) return {two_lanes, blocks_of_16, blocks_of_16};
  else if constexpr (std::is_same_v<V, double>) return {two_lanes, again(2, 8, 16), again(2, 8, 16)};
  else if constexpr (std::is_same_v<V, float>) {
    // 4 lanes in 8 registers make 32 partial sums, against eight single ones joined in order when
    // a step is not 1.
    const sum_order long_sums = contiguous ? again(4, 8, 32) : sum_order{1, 8, 8, join::in_order};
    return {{4, 1, 4}, long_sums, long_sums, contiguous ? four::pairs : four::in_order};
  } else if constexpr (std::is_same_v<E, cdouble>) return {in_turn, in_turn, {1, 4, 4, join::in_order}};
  else if constexpr (std::is_same_v<V, cdouble>) return {two_lanes, in_turn, in_turn};
  else {
    const four of_four = contiguous ? four::in_order : four::halves;
    return {two_lanes, again(2, 1, 16), again(2, 1, 16), of_four, of_four};
  }
}

template<class V, class Term> V four_terms(four how, const Term& p) {
  // in_order would come out as halves here, so callers must deal with it first.
  return how == four::pairs ? (p(0) + p(1)) + (p(2) + p(3)) : (p(0) + p(2)) + (p(1) + p(3));
}
// A sum of its own begins with its first product, up to four of them.
template<class V, class Term> V single_sum(const orders& o, int64_t n, const Term& p) {
  if (n <= 0) return {};
  if (n == 4 && o.of_four_1d != four::in_order) return four_terms<V>(o.of_four_1d, p);
  if (n > 4) return naive_sum<V>(o.long_sums_1d, n, p);
  // Starting from the first product and not from zero keeps a lone -0, which +0 + -0 would lose.
  V sum = p(0);
  for (int64_t k = 1; k < n; ++k) sum = sum + p(k);
  return sum;
}
template<class V, class Term> V with_row(const orders& o, V sum, int64_t n, const Term& p) {
  // Four products are joined first and then added to the running sum; otherwise the running sum is
  // where the adding starts.
  if (n == 4 && o.of_four_nd != four::in_order) return sum + four_terms<V>(o.of_four_nd, p);
  return naive_sum<V>(n > 4 ? o.long_sums_nd : in_turn, n, p, sum);
}

// The problem as a correlation of arrays in V: a meets b at lags start + decimation i.
template<class K> struct slow {
  using V = typename K::value;
  extents na, nb, start;
  std::vector<V> a, b;
  // Held by reference, so the case must outlive this object.
  const task_case& c;
  bool contiguous;

  slow(const task_case& c, strided_array<typename K::element>& x, strided_array<typename K::element>& y)
      : na(c.xshape), nb(c.yshape), start(c.start), a(dense(x)), b(dense(y)), c(c) {
    const int rank = c.rank();
    const double nx = double(count(na)), ny = double(count(nb)), nz = double(count(c.zshape));
    const auto strided = [&](const extents& shape, const extents& stride) {
      const extents packed = strided_array<V>::dense(shape);
      // Begins at axis 1 when there are several, because the step along axis 0 is asked for
      // separately below.
      for (int d = rank > 1; d < rank; ++d)
        if (stride[d] != packed[d]) return true;
      return false;
    };
    const bool x_strided = strided(c.xshape, c.xstride), y_strided = strided(c.yshape, c.ystride);
    if (c.job == conv_convolution) {
      const bool swaps = nx > ny;
      // The operand with fewer elements becomes a; at equal counts x stays a.
      if (swaps) std::swap(na, nb), std::swap(a, b);
      // Reversing the flat array reverses every axis at once. Moving the start back by na - 1
      // makes up for it: with na = 3 and start 0 the lag is -2, and only the reversed a[2], once
      // a[0], meets b[0].
      std::reverse(a.begin(), a.end());
      for (int d = 0; d < rank; ++d) start[d] -= na[d] - 1;
      // Together with the condition for correlations below, this has to match the choice made by
      // the code under test, since the order of adding hangs on it. Only b's layout counts here.
      const bool copies = (swaps ? x_strided : y_strided) && double(a.size()) * nz > 2 * double(b.size());
      contiguous = copies || (swaps ? c.xstride : c.ystride)[0] == 1;
      if (rank == 1 && std::is_same_v<V, float>) contiguous = true;
    } else {
      // With 3 and 9 elements and 11 outputs neither 18 > 33 nor 6 > 99 holds, so strided operands
      // count as copied; with a single output 18 > 3 does, and their own steps decide.
      const bool in_place = 2 * ny > nx * nz || 2 * nx > ny * nz;
      contiguous = ((!in_place && x_strided) || c.xstride[0] == 1) && ((!in_place && y_strided) || c.ystride[0] == 1);
    }
  }
  static std::vector<V> dense(strided_array<typename K::element>& from) {
    std::vector<V> all;
    extents index(from.shape.size());
    // Takes an element before it tests for the end, so no shape may be empty. Axis 0 runs fastest,
    // as the index sums in along_planes expect.
    do all.push_back(as<V>(from[index]));
    while (advance(index, from.shape));
    return all;
  }

  struct range {
    int64_t first, last;
  };
  // The k for which both a[k] and b[k + lag] exist; first > last means none. With 5 and 9
  // elements, lag -2 gives 2 to 4 and lag 7 gives 0 to 1.
  range overlap(int d, int64_t i) const {
    const int64_t lag = lag_of(d, i);
    return {std::max<int64_t>(0, -lag), std::min<int64_t>(na[d] - 1, nb[d] - 1 - lag)};
  }
  int64_t lag_of(int d, int64_t i) const { return start[d] + i * c.decimation[d]; }

  V value(const extents& i) const { return c.rank() == 1 ? along_one_axis(i[0]) : along_planes(i); }

  V along_one_axis(int64_t i) const {
    const orders o = orders_of<K>(contiguous);
    const int64_t lag = lag_of(0, i), group = i / 4 * 4;
    const auto from = [&](int64_t first) { return [=, this](int64_t k) { return a[first + k] * b[first + k + lag]; }; };
    const auto sum = [&](int64_t first, int64_t last) { return single_sum<V>(o, last - first + 1, from(first)); };
    const range own = overlap(0, i);
    if (group + 3 < c.zshape[0]) {
      // Both ends of the overlap fall or stay as the lag grows, so the shared range begins where
      // the first output's does and ends where the last one's does. For 5 and 9 elements and lags
      // -4 to -1 that is k = 4 alone; the fourth output adds 1 to 3 before it and nothing after.
      const int64_t first = overlap(0, group).first, last = overlap(0, group + 3).last;
      if (first <= last)
        return (sum(own.first, first - 1) + naive_sum<V>(o.common, last - first + 1, from(first))) +
               sum(last + 1, own.last);
    }
    // Reached by outputs left over after whole groups (the last of 13) and by groups that share no
    // product.
    return sum(own.first, own.last);
  }

  // Up to three axes.
  V along_planes(const extents& i) const {
    const orders o = orders_of<K>(contiguous);
    const bool deep = c.rank() == 3;
    // Two axes are treated as three with a single plane.
    const range x = overlap(0, i[0]), y = overlap(1, i[1]), z = deep ? overlap(2, i[2]) : range{0, 0};
    const auto row = [&](int64_t j1, int64_t j2) {
      const int64_t in_a = na[0] * (j1 + int64_t(na[1]) * j2) + x.first;
      const int64_t in_b =
          nb[0] * (j1 + lag_of(1, i[1]) + nb[1] * (deep ? j2 + lag_of(2, i[2]) : 0)) + x.first + lag_of(0, i[0]);
      return [=, this](int64_t k) { return a[in_a + k] * b[in_b + k]; };
    };
    const int64_t n = x.last - x.first + 1;
    const auto with_planes = [&](V sum, int64_t first, int64_t last) {
      if (first > last) return sum;
      for (int64_t j2 = z.first; j2 <= z.last; ++j2) {
        V plane{};
        // Every plane has a sum of its own from zero, which joins the total only when complete.
        for (int64_t j1 = first; j1 <= last; ++j1) plane = with_row(o, plane, n, row(j1, j2));
        sum = sum + plane;
      }
      return sum;
    };
    // With several axes the groups of four run along axis 1, not axis 0.
    const int64_t group = i[1] / 4 * 4;
    if (group + 3 < c.zshape[1]) {
      const int64_t first = overlap(1, group).first, last = overlap(1, group + 3).last;
      if (first <= last) {
        V sum{};
        for (int64_t j2 = z.first; j2 <= z.last; ++j2)
          for (int64_t j1 = first; j1 <= last; ++j1) sum = naive_sum<V>(in_turn, n, row(j1, j2), sum);
        return with_planes(with_planes(sum, y.first, first - 1), last + 1, y.last);
      }
    }
    return with_planes({}, y.first, y.last);
  }
};

template<class K> struct DirectSums : ::testing::Test {
  inputs in;
  void compare(const task_case& c) {
    using E = typename K::element;
    strided_array<E> x(c.xshape, c.xstride), y(c.yshape, c.ystride), z(c.zshape, c.zstride);
    x.fill(in), y.fill(in);
    // A fatal failure leaves only this function, so the loops in the tests ask HasFatalFailure and
    // stop.
    ASSERT_EQ(c.run(K::code, x, y, z), 0) << c.name();
    const slow<K> want(c, x, y);
    extents i(c.rank());
    do
      ASSERT_TRUE(same(z[i], as<E>(want.value(i))))
          << c.name() << ", output " << i[0] << ' ' << (c.rank() > 1 ? i[1] : 0);
    while (advance(i, c.zshape));
  }
  // The window from `start` on with as many outputs as there are, or `most`.
  static void set_window(task_case& c, int d, int32_t from_first, int32_t decimation, int32_t most = 1000) {
    // All places where the operands touch: for 3 and 9 elements 0 to 10 in a convolution, -2 to 8
    // in a correlation.
    const int32_t first = c.job == conv_convolution ? 0 : 1 - c.xshape[d], last = first + c.xshape[d] + c.yshape[d] - 2;
    // Clipped so that at least one output remains. The values are appended, so axes must be set in
    // rising order from 0.
    c.start.push_back(std::min(first + from_first, last));
    c.decimation.push_back(decimation);
    c.zshape.push_back(std::min(most, (last - c.start[d]) / decimation + 1));
  }
};
TYPED_TEST_SUITE(DirectSums, task_kinds);

TYPED_TEST(DirectSums, AddInTheirOrderAlongOneAxis) {
  for (const int32_t job : {conv_convolution, conv_correlation})
    for (const auto& [nx, ny] : {std::pair{1, 1}, {3, 9}, {4, 16}, {5, 40}, {5, 5}, {17, 40}, {70, 90}, {90, 36}})
      for (const int32_t xstride : {1, 2, -1, 0})
        for (const int32_t ystride : {1, -2, 0})
          for (const int32_t decimation : {1, 3, 40})
            for (const int32_t from : {0, nx - 1, nx + ny - 3})
              for (const int32_t most : {1000, 1, 5}) {
                // `most` = 1 never fills a group of four, while 5 can leave one output alone after
                // a group.
                task_case c{job};
                c.xshape = {nx}, c.yshape = {ny}, c.xstride = {xstride}, c.ystride = {ystride};
                // For two single elements nx + ny - 3 is -1, hence the maximum.
                this->set_window(c, 0, std::max(from, 0), decimation, most);
                c.zstride = {from ? 2 : -1};
                this->compare(c);
                if (this->HasFatalFailure()) return;
              }
}

TYPED_TEST(DirectSums, AddInTheirOrderInPlanes) {
  const std::pair<extents, extents> shapes[] = {{{3, 3}, {9, 11}}, {{4, 2}, {30, 9}}, {{17, 5}, {40, 7}},
      {{40, 4}, {36, 2}}, {{9, 9}, {5, 6}}, {{1, 1}, {1, 5}}, {{4, 3, 2}, {12, 8, 3}}, {{18, 1, 3}, {5, 6, 2}}};
  for (const int32_t job : {conv_convolution, conv_correlation})
    for (const auto& [xshape, yshape] : shapes)
      for (const int32_t step : {1, 2})
        for (const int32_t sign : {1, -1})
          for (const int32_t decimation : {1, 3})
            for (const int32_t most : {1000, 2}) {
              task_case c{job};
              c.xshape = xshape, c.yshape = yshape;
              c.xstride = strided_array<float>::dense(xshape, step), c.ystride = strided_array<float>::dense(yshape);
              c.ystride[1] *= sign, c.xstride[0] *= sign;
              // Must precede the strides of z, which are derived from the shape set here. With
              // `most` = 2 no group of four forms along axis 1, so only the sums by planes are
              // used.
              for (int d = 0; d < c.rank(); ++d)
                this->set_window(c, d, most == 2 ? xshape[d] - 1 : 0, decimation, most);
              c.zstride = strided_array<float>::dense(c.zshape, step);
              c.zstride[1] *= sign;
              this->compare(c);
              if (this->HasFatalFailure()) return;
            }
}

}  // namespace
}  // namespace qor
