// Where matrices lie in a group, and that packing moves them there and back.
#include "routines.h"

namespace qor::test {
namespace {

// Packs small matrices into a group and compares its storage with places worked out by hand or by
// compact_group, then unpacks it and compares with the sources. Spare places hold -1 or NaN
// beforehand, so that stray writes show. The last test asks that formats just outside 181 to 183
// change neither side.
TEST(CompactLayout, PutsNeighboursSideBySide) {
  // Row-major 2 x 3, leading dimension 4: element (1, 2) of matrix 3 stands at 29.
  std::vector<double> group(32, -1);
  // A pack holds two doubles side by side, 2 * 4 * 2 = 16 numbers in all. Matrix 3 is the second
  // of the second pack, so its element lies at 16 + (1 * 4 + 2) * 2 + 1 = 29. The sources have
  // leading dimension 3, hence index 5. Four times six elements fill 24 of 32 places; 8 keep their
  // -1.
  double matrix[4][6] = {};
  matrix[3][5] = 7;
  const double* each[] = {matrix[0], matrix[1], matrix[2], matrix[3]};
  qor_blas_ry4_xdgepack_compact(101, 2, 3, each, 3, group.data(), 4, 181, 4);
  EXPECT_EQ(group[29], 7);
  EXPECT_EQ(std::count(group.begin(), group.end(), -1), 8);

  const cdouble one[] = {{1, 2}}, other[] = {{3, 4}};
  const cdouble* both[] = {one, other};
  double pack[4];
  // Both real parts come first, then both imaginary ones.
  qor_blas_ry4_xzgepack_compact(102, 1, 1, both, 1, pack, 1, 181, 2);
  EXPECT_TRUE(same(pack, std::data({1., 3., 2., 4.}), 4));
}

// Whole and partial packs, with lines that end in the middle of a register; places that are left take identities.
template<class T> void pack_and_unpack(int32_t layout, int32_t format, int64_t m, int64_t n, int64_t nm) {
  using r = compact_routines<T>;
  inputs in;
  const bool by_columns = layout == 102;
  const int64_t lda = (by_columns ? m : n) + 2, lines = by_columns ? n : m;
  std::vector<std::vector<T>> matrices, back;
  std::vector<T*> from, to;
  for (int64_t t = 0; t < nm; ++t) {
    matrices.push_back(in.vector<T>(lda * lines));
    back.emplace_back(lda * lines, not_a_number<T>());
  }
  for (int64_t t = 0; t < nm; ++t) from.push_back(matrices[t].data()), to.push_back(back[t].data());

  // Copied before any element is set, so places between the lines are equal in both, and pack must
  // leave them so.
  compact_group<T> want(layout, m, n, format, nm), got = want;
  want.each(
      [&](int64_t t, int64_t i, int64_t j) { want.set(t, i, j, matrices[t][by_columns ? j * lda + i : i * lda + j]); });
  // With 21 matrices in packs of 4, places 21 to 23 expect a one on the diagonal and zeros
  // elsewhere.
  for (int64_t t = nm; t < want.packs() * want.width; ++t)
    for (int64_t i = 0; i < m; ++i)
      for (int64_t j = 0; j < n; ++j) want.set(t, i, j, {real_of<T>(i == j)});
  r::pack(layout, m, n, from.data(), lda, got.data(), got.ld, format, nm);
  EXPECT_TRUE(same(got.storage, want.storage)) << layout << ' ' << format << ' ' << m << ' ' << n << ' ' << nm;

  r::unpack(layout, m, n, to.data(), lda, got.data(), got.ld, format, nm);
  for (int64_t t = 0; t < nm; ++t)
    for (int64_t line = 0; line < lines; ++line) {
      EXPECT_TRUE(same(&back[t][line * lda], &matrices[t][line * lda], lda - 2));
      // The last of the two spare places must keep its NaN.
      EXPECT_TRUE(same(back[t][line * lda + lda - 1], not_a_number<T>()));
    }
}

TYPED_TEST(Compact, PacksAndUnpacks) {
  // Layout 100 is expected to act as row-major: only 102 means columns here.
  for (const int32_t layout : {101, 102, 100})
    for (const int32_t format : {181, 182, 183})
      for (const auto& [m, n] : {std::pair{1, 1}, {3, 2}, {2, 9}, {8, 8}, {0, 3}})
        for (const int64_t nm : {0, 1, 3, 8, 21}) pack_and_unpack<TypeParam>(layout, format, m, n, nm);
}

TYPED_TEST(Compact, MovesNothingInUnknownFormats) {
  using r = compact_routines<TypeParam>;
  inputs in;
  auto matrix = in.vector<TypeParam>(4);
  auto group = in.vector<real_of<TypeParam>>(64);
  const auto before = matrix;
  const auto group_before = group;
  TypeParam* each[] = {matrix.data()};
  for (const int32_t format : {180, 184}) {
    r::pack(102, 2, 2, each, 2, group.data(), 2, format, 1);
    r::unpack(102, 2, 2, each, 2, group.data(), 2, format, 1);
  }
  EXPECT_TRUE(same(matrix, before) && same(group, group_before));
}

}  // namespace
}  // namespace qor::test
