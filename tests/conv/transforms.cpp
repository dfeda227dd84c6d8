// The method by transforms against plain sums in wider precision.
#include "conv/problem.h"
#include "core/test_control.h"
#include "task_case.h"

namespace qor {
namespace {

using namespace test;

template<class K> struct Transforms : ::testing::Test {
  using E = typename K::element;
  using V = typename K::value;
  inputs in;

  // Goes through every element of x and finds its partner in y. For k = 2 in one dimension, a
  // convolution pairs x[0], x[1], x[2] with y[2], y[1], y[0], and a correlation pairs them with
  // y[2], y[3], y[4]. Partners outside y add nothing.
  wider<V> plain_sum(const task_case& c, strided_array<E>& x, strided_array<E>& y, const extents& i) {
    wider<V> sum{};
    extents j(c.rank()), other(c.rank());
    do {
      bool meets = true;
      for (int d = 0; d < c.rank(); ++d) {
        const int32_t k = c.start[d] + i[d] * c.decimation[d];
        other[d] = c.job == conv_convolution ? k - j[d] : k + j[d];
        meets &= 0 <= other[d] && other[d] < c.yshape[d];
      }
      if (meets) sum = sum + widen(as<V>(x[j])) * widen(as<V>(y[other]));
    } while (advance(j, c.xshape));
    return sum;
  }
  void compare(const task_case& c) {
    strided_array<E> x(c.xshape, c.xstride), y(c.yshape, c.ystride), z(c.zshape, c.zstride);
    x.fill(in), y.fill(in);
    ASSERT_EQ(c.run(K::code, x, y, z), 0) << c.name();
    // No result has more products than the smaller operand has elements. The bound grows with that
    // number in the precision of the arithmetic, and with its root in that of the stored elements.
    const double terms = double(std::min(count(c.xshape), count(c.yshape)));
    const double bound = (20 + 4 * terms) * epsilon<V> + 4 * epsilon<E> * std::sqrt(terms);
    extents i(c.rank());
    do ASSERT_TRUE(near(z[i], wider<E>(as<wider<E>>(plain_sum(c, x, y, i))), bound)) << c.name();
    while (advance(i, c.zshape));
  }
};
TYPED_TEST_SUITE(Transforms, task_kinds);

TYPED_TEST(Transforms, AgreeWithPlainSumsInEveryRank) {
  const std::pair<extents, extents> shapes[] = {{{1}, {1}}, {{5}, {9}}, {{60}, {70}}, {{300}, {33}}, {{3, 4}, {7, 5}},
      {{1, 6}, {9, 1}}, {{3, 4, 2}, {5, 2, 3}}, {{2, 1, 3, 2}, {3, 4, 1, 2}}, {{2, 1, 2, 1, 3}, {1, 3, 2, 2, 1}},
      {{2, 1, 2, 1, 1, 2}, {1, 3, 2, 1, 2, 2}}, {{2, 1, 2, 1, 1, 1, 2}, {1, 2, 2, 1, 2, 1, 2}}};
  for (const auto& [xshape, yshape] : shapes)
    for (const int32_t job : {conv_convolution, conv_correlation})
      for (const int32_t step : {1, 2, -1})
        for (const bool whole : {true, false}) {
          task_case c{job, 0, xshape, yshape};
          for (int d = 0; d < c.rank(); ++d) {
            // For extents 3 and 7 there are 9 results, from 0 for a convolution and from -2 for a
            // correlation. The partial window skips 9 / 2 = 4 of them and takes every second one
            // after that: (9 - 4 - 1) / 2 + 1 = 3 results, the last of which is the end of the
            // window.
            const int32_t first = job == conv_convolution ? 0 : 1 - xshape[d], all = xshape[d] + yshape[d] - 1;
            c.start.push_back(whole ? first : first + all / 2);
            c.decimation.push_back(whole ? 1 : 2);
            c.zshape.push_back(whole ? all : (all - all / 2 - 1) / 2 + 1);
          }
          // dense() doesn't depend on the element type, so float serves for all kinds.
          c.xstride = strided_array<float>::dense(xshape, std::abs(step));
          c.ystride = strided_array<float>::dense(yshape);
          c.zstride = strided_array<float>::dense(c.zshape, whole ? 1 : std::abs(step));
          // The commas put all three changes under the condition. A step of -1 turns x and z round
          // along axis 0 and y along its last axis.
          if (step < 0) c.xstride[0] = -c.xstride[0], c.ystride.back() *= -1, c.zstride[0] *= -1;
          this->compare(c);
          // A failed ASSERT leaves compare() but not this test, so the loops have to be ended
          // here.
          if (this->HasFatalFailure()) return;
        }
}

TEST(Transforms, ServeSeveralThreads) {
  core::qor_test_set_threads(4);
  // The start is 1 minus the extent of x on each axis and z has room for every result, for example
  // 9 + 4 - 1 = 12 on axis 0.
  task_case c{
      conv_correlation, 0, {9, 8, 7, 2}, {4, 5, 6, 3}, {12, 12, 12, 4}, {}, {}, {}, {-8, -7, -6, -1}, {1, 1, 1, 1}};
  c.xstride = strided_array<float>::dense(c.xshape), c.ystride = strided_array<float>::dense(c.yshape);
  c.zstride = strided_array<float>::dense(c.zshape);
  inputs in;
  strided_array<double> x(c.xshape, c.xstride), y(c.yshape, c.ystride), z(c.zshape, c.zstride), direct = z;
  x.fill(in), y.fill(in);
  ASSERT_EQ(c.run({1, conv_double, conv_double}, x, y, z), 0);
  c.method = conv_direct;
  ASSERT_EQ(c.run({1, conv_double, conv_double}, x, y, direct), 0);
  // The arrays are dense, so this loop meets no gaps. A result that was not written is still NaN
  // and fails the comparison.
  for (std::size_t i = 0; i < z.storage.size(); ++i) ASSERT_NEAR(z.storage[i], direct.storage[i], 1e-12);
  core::qor_test_set_threads(1);
}

}  // namespace
}  // namespace qor
