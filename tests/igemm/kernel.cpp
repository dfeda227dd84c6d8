// Panels and the kernel that reads them.
#include "blas/igemm/kernel.h"

#include "model.h"

namespace qor::blas::igemm {
namespace {

using namespace test;

template<class Kind> class IntegerKernel : public ::testing::Test {};
using kinds = ::testing::Types<s16s16, s8u8>;
TYPED_TEST_SUITE(IntegerKernel, kinds);

// Where panels put value l of line r: after all earlier lines, in its group.
int64_t place(int64_t depth, int64_t lines, int widest, int group, int64_t r, int64_t l) {
  // Goes from panel to panel until one holds line r. All panels before it take up `first` *
  // `depth` values, whatever their widths.
  int64_t first = 0, width;
  while (first + (width = panel_width(lines - first, widest)) <= r) first += width;
  int64_t at = first * depth, done = 0;
  // Whole groups come first. When fewer values than a group remain, the group is halved, from 4 to
  // 2 to 1, so a depth of 7 is laid down as 4 + 2 + 1 for each line of the panel.
  while (done + group <= l || depth - done < group) {
    if (depth - done < group) group /= 2;
    else at += group * width, done += group;
  }
  return at + (r - first) * group + l - done;
}

template<int Widest, class Element> void check_panels(inputs& in) {
  // A group fills four bytes: two 16-bit values or four single bytes.
  constexpr int group = 4 / sizeof(Element);
  EXPECT_EQ(place(7, 16, 16, 4, 3, 4), 64 + 2 * 3);                  // as one would count it by hand
  for (const int64_t lines : {0, 1, 2, 3, 15, 16, 31, 45})
    for (const int64_t depth : {0, 1, 2, 3, 4, 5, 7, 8, 15, 16, 17, 35, 67}) {
      // One `ld` serves both layouts, so it is made from the longer side; the 3 more leave gaps
      // whose random values must not get into a panel.
      const int64_t ld = std::max(lines, depth) + 3, end = lines * depth;
      const auto line_by_line = integers<Element>(in, ld * std::max(lines, depth));
      // The eight values of 77 behind the panels, and the one behind the sums, must still be there
      // afterwards.
      std::vector<Element> across = line_by_line, want(end + 8, 77);
      std::vector<int32_t> sums(lines + 1, 77), none = sums;
      for (int64_t r = 0; r < lines; ++r) {
        sums[r] = 0;
        for (int64_t l = 0; l < depth; ++l) {
          // `across` holds the same matrix with its lines woven together, so both layouts must
          // give the same panels and sums.
          const Element x = line_by_line[l + r * ld];
          across[r + l * ld] = x, sums[r] += x, want[place(depth, lines, Widest, group, r, l)] = x;
        }
      }
      for (const bool contiguous : {true, false}) {
        std::vector<Element> got(end + 8, 77);
        std::vector<int32_t> got_sums = none;
        const Element* from = contiguous ? line_by_line.data() : across.data();
        // The block ends where its matrix does: nothing may be read behind it.
        const int64_t size =
            lines && depth ? (contiguous ? lines - 1 : depth - 1) * ld + (contiguous ? depth : lines) : 0;
        // Holds just what the block spans, without the gap after its last line. Two contiguous
        // lines of depth 3 with an `ld` of 6 take 1 * 6 + 3 = 9 values.
        const std::vector<Element> exact(from, from + size);
        // The two steps lead along a line and from line to line, so exchanging 1 and `ld` changes
        // the layout.
        pack<Widest>(depth, lines, exact.data(), contiguous ? 1 : ld, contiguous ? ld : 1, got.data(), got_sums.data());
        ASSERT_EQ(got, want) << lines << " lines, depth " << depth << (contiguous ? "" : ", woven");
        ASSERT_EQ(got_sums, sums);
        got.assign(end + 8, 77);
        // The sums may be left out, and the panels must not depend on it.
        pack<Widest>(depth, lines, exact.data(), contiguous ? 1 : ld, contiguous ? ld : 1, got.data(), nullptr);
        ASSERT_EQ(got, want);
      }
    }
}
TYPED_TEST(IntegerKernel, PanelsHoldGroupsLineByLine) {
  inputs in(1);
  check_panels<16, typename TypeParam::a>(in), check_panels<2, typename TypeParam::b>(in);
}

TEST(IntegerPanels, SumsOfLongLinesWrap) {
  const int64_t depth = 70000;
  const std::vector<int16_t> from(depth, INT16_MIN);
  std::vector<int16_t> panel(depth);
  for (const int64_t down : {1, 0}) {
    int32_t sum;
    pack<16>(depth, 1, from.data(), down, 1 - down, panel.data(), &sum);
    // 70000 * -32768 is -2293760000, below the range of 32 bits, and wraps to 2001207296. All
    // values are equal, so a step of 0 along the line, which reads the first one again and again,
    // gives the same sum.
    EXPECT_EQ(sum, int32_t(uint32_t(depth * INT16_MIN)));
  }
}

TYPED_TEST(IntegerKernel, AddsProductsAndTerms) {
  using Kind = TypeParam;
  using A = typename Kind::a;
  using B = typename Kind::b;
  inputs in(2);
  for (const int64_t m : {1, 2, 3, 4, 15, 16, 29, 47})
    for (const int64_t n : {1, 2, 5})
      for (const int64_t depth : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 36, 255, 256, 257, 259, 511, 512, 515, 1031})
        for (const bool add : {false, true}) {
          const auto a = integers<A>(in, m * depth);                 // line by line
          const auto b = integers<B>(in, n * depth);
          std::vector<A> a_panels(m * depth);
          std::vector<B> b_panels(n * depth);
          // Panels have up to 16 lines for A and up to 2 for B. The kernel reads them in these
          // widths, so both must be packed as here.
          pack<16>(depth, m, a.data(), 1, depth, a_panels.data(), nullptr);
          pack<2>(depth, n, b.data(), 1, depth, b_panels.data(), nullptr);
          const auto rows = integers<int32_t>(in, m), columns = integers<int32_t>(in, n);
          // One spare element after each column: `want` keeps its old value, so a write below row
          // m is noticed.
          const int64_t ldc = m + 1;
          std::vector<int32_t> c = integers<int32_t>(in, ldc * n), want = c;
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i)
              want[i + j * ldc] = int32_t(
                  sum_of_products<Kind>(
                      depth, [&](int64_t l) { return a[l + i * depth]; }, [&](int64_t l) { return b[l + j * depth]; }) +
                  rows[i] + columns[j] + (add ? want[i + j * ldc] : 0));
          multiply<Kind>(
              m, n, depth, a_panels.data(), b_panels.data(), add, c.data(), ldc, rows.data(), columns.data());
          ASSERT_EQ(c, want) << m << " x " << n << " x " << depth;
        }
}

TEST(IntegerRounding, GoesAwayFromZeroAndStaysInRange) {
  // 0.49999999999999994 becomes 1 because adding a half rounds up to 1.0 in double before the cut.
  // 2147483646.5 plus a half is just INT32_MAX; beyond the range the nearest limit is taken, and
  // NaN gives the lowest.
  const struct {
    double from;
    int32_t to;
  } cases[] = {{2.5, 3}, {-2.5, -3}, {-0.4, 0}, {0.49999999999999994, 1}, {2147483646.5, INT32_MAX}, {1e300, INT32_MAX},
      {-2147483647.5, INT32_MIN}, {-1e300, INT32_MIN}, {NAN, INT32_MIN}, {-0.0, 0}};
  for (const auto& [from, to] : cases) EXPECT_EQ(rounded(from), to) << from;
}

}  // namespace
}  // namespace qor::blas::igemm
