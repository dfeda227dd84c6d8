// Small products where they differ from all others: how letters are read, what alpha = 1 leaves out, and
// operands that end where their last element does.
#include "orders.h"
#include "blas/gemm/rank_one.h"

namespace qor {
using namespace blas;

namespace {

using namespace test;

// Works on its own copy and returns the new C, so one product can serve for several calls that all
// start from the same old C.
template<class T> std::vector<T> multiplied(product<T> p) {
  gemm(&p.ta, &p.tb, p.m, p.n, p.k, p.alpha, p.a.data(), p.lda, p.b.data(), p.ldb, p.beta, p.c.data(), p.ldc);
  return p.c;
}

template<class T> class SmallGemm : public ::testing::Test {};
using all_types = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(SmallGemm, all_types);

TYPED_TEST(SmallGemm, EveryDepthLetterAndCorner) {
  using T = TypeParam;
  inputs in(21);
  for (int64_t k = 1; k <= 10; ++k)
    for (int64_t m = 1; m <= 10; ++m)
      for (const int64_t n : {1, 3, 4, 9, 10})
        for (const char ta : {'N', 'T', 'c'})
          for (const char tb : {'n', 't', 'C'})
            for (const T alpha : {T{1}, in.next<T>()}) {
              const product<T> p(in, ta, tb, m, n, k, alpha, T{1});
              ASSERT_TRUE(same(multiplied(p), expected(p)))
                  << ta << tb << ' ' << m << ' ' << n << ' ' << k << ' ' << written(alpha);
            }
}

// Whatever reads or writes beside an operand runs off its storage here, where the sanitizer sees it.
TYPED_TEST(SmallGemm, OperandsWithoutGaps) {
  using T = TypeParam;
  inputs in(22);
  for (const int64_t k : {1, 2, 3, 7, 10, 13})
    for (int64_t m = 1; m <= 11; ++m)
      for (const int64_t n : {1, 2, 3, 7, 11, 18})
        for (const char ta : {'N', 'T'})
          for (const char tb : {'N', 'T'}) {
            const product<T> loose(in, ta, tb, m, n, k, in.next<T>(), T{1});
            const int64_t lda = ta == 'N' ? m : k, ldb = tb == 'N' ? k : n;
            std::vector<T> a, b, c;
            // Copies the first rows elements of each column and drops the gap up to ld: with rows
            // = 2 and ld = 5 it takes elements 0, 1, 5, 6 and so on. Spare capacity is given back
            // at the end, because an access that stays inside the allocation is harder to notice.
            const auto tighten = [](std::vector<T>& to, const std::vector<T>& from, int64_t rows, int64_t ld) {
              for (std::size_t at = 0; at < from.size(); at += ld)
                to.insert(to.end(), from.begin() + at, from.begin() + at + rows);
              to.shrink_to_fit();
            };
            tighten(a, loose.a, lda, loose.lda), tighten(b, loose.b, ldb, loose.ldb), tighten(c, loose.c, m, loose.ldc);
            gemm(&ta, &tb, m, n, k, loose.alpha, a.data(), lda, b.data(), ldb, T{1}, c.data(), m);
            std::vector<T> want;
            // The reference is gemm itself on the loose operands, so this checks that leading
            // dimensions do not change a single result. Whether the values are right is left to
            // the tests that use expected.
            tighten(want, multiplied(loose), m, loose.ldc);
            ASSERT_TRUE(same(c, want)) << ta << tb << ' ' << m << ' ' << n << ' ' << k;
          }
}

// Small products take an unknown letter for a transposition, all others also conjugate.
TEST(SmallComplexGemm, UnknownLettersDependOnTheRoad) {
  inputs in(23);
  // Depth 4 counts as small and 15 does not. The reference is therefore made with T for the first
  // and with C for the second, before both letters are replaced by unknown ones.
  for (const int64_t k : {4, 15}) {
    product<cdouble> p(in, 'T', 'T', 3, 3, k, {2, 1}, {1, 0});
    if (k == 15) p.ta = p.tb = 'C';
    const auto want = multiplied(p);
    p.ta = 'x', p.tb = ' ';
    EXPECT_TRUE(same(multiplied(p), want)) << k;
  }
}

TEST(SmallComplexGemm, NegativeZeroIsStillOneAndNothingIsMultipliedByIt) {
  const double infinity = std::numeric_limits<double>::infinity();
  inputs in(24);
  // -0 compares equal to 0, so 1 - 0i has to pass for one and leave the infinite real part alone.
  // Had it been multiplied in, 0 times infinity would have made that part NaN, as it does for
  // alpha = 2.
  for (const cdouble alpha : {cdouble{1, 0}, cdouble{1, -0.}, cdouble{2, 0}}) {
    product<cdouble> p(in, 'N', 'N', 3, 3, 2, alpha, {1, 0});
    for (cdouble& x : p.a) x = {infinity, 1};
    for (cdouble& x : p.b) x = {1, 1};                    // (inf - 1, inf + 1): both parts infinite
    const double re = multiplied(p)[0].re;
    EXPECT_TRUE(alpha.re == 1 ? re == infinity : std::isnan(re)) << re;   // 2 inf - 0 inf
  }
}

TEST(RankOne, RealLettersAreNeverRead) {
  const double x[] = {1, 2}, y[] = {3};
  double c[] = {1, 1};
  // Null letters would crash if they were read. The results are 1 + 2 * 1 * 3 = 7 and 1 + 2 * 2 *
  // 3 = 13.
  rank_one<double>(nullptr, nullptr, 2, 1, 2, x, 1, y, 1, 1, c, 2);
  EXPECT_EQ(c[0], 7);
  EXPECT_EQ(c[1], 13);
}

}  // namespace
}  // namespace qor
