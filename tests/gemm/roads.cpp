/*
 * Compares gemm with reference results for real and complex element types. A product bundles
 * letters, extents, scalars and matrices; multiplies works out the expected C, lets run overwrite
 * the old one and compares the two. Shapes are partly random and partly fixed, and since rounding
 * depends on the order of additions, the comparison also tests that order. The last test makes an
 * allocation fail, a setting shared with the library, and puts it back to 0 before it checks the
 * result.
 */
#include "core/test_control.h"
#include "orders.h"
#include "qor_blas_gemm.h"
#include "support/stack_use.h"

namespace qor {
namespace {

using namespace test;

template<class T> void run(product<T>& p) {
  gemm(&p.ta, &p.tb, p.m, p.n, p.k, p.alpha, p.a.data(), p.lda, p.b.data(), p.ldb, p.beta, p.c.data(), p.ldc);
}

// Takes p by value, so the caller's C stays as it was and the same product can be tried again. The
// expected values must come first, because run overwrites the old C that beta scales.
template<class T>::testing::AssertionResult multiplies(product<T> p) {
  const std::vector<T> want = expected(p);
  run(p);
  const auto result = same(p.c, want);
  if (result) return result;
  return ::testing::AssertionFailure() << result.message() << " in " << char(letter_of<T>) << ' ' << p.ta << p.tb << ' '
                                       << p.m << " x " << p.n << " x " << p.k << ", alpha " << written(p.alpha)
                                       << ", beta " << written(p.beta);
}

template<class T> class GemmRoads : public ::testing::Test {};
using all_types = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(GemmRoads, all_types);

// Thousands of small shapes: every road and every border between them.
TYPED_TEST(GemmRoads, EveryShapeAddsInItsOrder) {
  using T = TypeParam;
  inputs in(1);
  const char letters[] = {'N', 'n', 'T', 'C', 'x'};
  const T scales[] = {T{1}, T{}, in.next<T>(), in.next<T>()};
  for (int round = 0; round < 6000; ++round) {
    const int64_t limit = round % 2 ? 12 : 45;
    const int64_t m = in.integer(1, limit), n = in.integer(1, limit), k = in.integer(0, limit);
    // The letter x is drawn for real types alone. For complex ones an unknown letter conjugates or
    // not depending on the size of the product, so one expectation would not fit all rounds.
    const char ta = letters[in.integer(0, is_complex<T> ? 3 : 4)], tb = letters[in.integer(0, is_complex<T> ? 3 : 4)];
    ASSERT_TRUE(multiplies(product<T>(in, ta, tb, m, n, k, scales[in.integer(0, 3)], scales[in.integer(0, 3)])));
  }
}

TYPED_TEST(GemmRoads, DepthBlocksMeetInC) {
  using T = TypeParam;
  inputs in(2);
  for (const int64_t k : {127, 128, 130, 255, 256, 257, 258, 511, 513, 1024, 1025})
    for (const char t : {'N', 'T'}) ASSERT_TRUE(multiplies(product<T>(in, t, t, 11, 13, k, in.next<T>(), T{1})));
  ASSERT_TRUE(multiplies(product<T>(in, 'N', 'T', 3, 1100, 130, in.next<T>(), T{1})));
  ASSERT_TRUE(multiplies(product<T>(in, 'T', 'N', 5, 1100, 130, in.next<T>(), T{})));
  ASSERT_TRUE(multiplies(product<T>(in, 'N', 'N', 1303, 9, 33, in.next<T>(), T{1})));
  ASSERT_TRUE(multiplies(product<T>(in, 'T', 'T', 1303, 6, 256, in.next<T>(), T{1})));      // rows in several pieces
  ASSERT_TRUE(multiplies(product<T>(in, 'C', 'T', 7, 5001, 8, in.next<T>(), T{1})));
  ASSERT_TRUE(multiplies(product<T>(in, 'N', 'N', 10301, 6, 6, in.next<T>(), T{1})));
}

// One extent next to nothing, the others too large for the second cache.
TYPED_TEST(GemmRoads, ThinShapesKeepTheirOrders) {
  using T = TypeParam;
  inputs in(5);
  for (int64_t thin = 2; thin <= 8; ++thin)
    for (const char t : {'N', 'T'}) {
      ASSERT_TRUE(multiplies(product<T>(in, t, 'N', thin, 1033, 263, in.next<T>(), T{1})));
      ASSERT_TRUE(multiplies(product<T>(in, t, 'T', thin, 1033, 263, in.next<T>(), T{})));
      ASSERT_TRUE(multiplies(product<T>(in, t, 'T', thin, 1033, 263, T{1}, T{1})));
      ASSERT_TRUE(multiplies(product<T>(in, 'N', t, 1033, thin, 263, in.next<T>(), T{1})));
      product<T> unscaled(in, 'N', t, 2103, thin, 263, T{1}, in.next<T>());
      ASSERT_TRUE(multiplies(unscaled));
      // (inf + yi)(1 + 0i) has the imaginary part inf * 0 + y, which is NaN, so the result shows
      // whether an alpha of one was multiplied in.
      reinterpret_cast<real_of<T>&>(unscaled.a[1000]) =
          std::numeric_limits<real_of<T>>::infinity();   // times alpha spoils a complex number
      ASSERT_TRUE(multiplies(unscaled));
      ASSERT_TRUE(multiplies(product<T>(in, 'T', t, 1033, thin, 263, T{1}, in.next<T>())));
      ASSERT_TRUE(multiplies(product<T>(in, 'N', t, 1033, 263, thin, in.next<T>(), T{1})));
      // Eight row counts in sequence, 64 to 71, leave each possible remainder by 8, 4 and 2.
      for (int64_t rows = 64; rows < 72; ++rows)
        ASSERT_TRUE(multiplies(product<T>(in, 'N', t, rows, thin, 45, T{1}, T{1})));
    }
  for (int64_t columns = is_complex<T> ? 4 : 8; columns <= 8; ++columns) // which meet a transposed A where it lies
    for (const char ta : {'T', 'C'})
      for (const char tb : {'N', 'T', 'C'})
        for (const T alpha : {T{1}, in.next<T>()}) {
          product<T> p(in, ta, tb, 135, columns, 263, alpha, T{1});
          ASSERT_TRUE(multiplies(p));
          reinterpret_cast<real_of<T>&>(p.a[1000]) = std::numeric_limits<real_of<T>>::infinity();
          ASSERT_TRUE(multiplies(p));
        }
  for (int64_t columns = 9; columns <= 17; ++columns)  // as many as meet A where it lies, and one more
    for (const int64_t rows : {64, 101})
      ASSERT_TRUE(multiplies(product<T>(in, 'N', 'N', rows, columns, 45, T{1}, T{1})));
  for (int64_t rows = 4; rows <= 17; ++rows)  // few rows meet B where it lies
    for (const int64_t depth : {16, 45, 263})
      ASSERT_TRUE(multiplies(product<T>(in, 'N', 'N', rows, 45, depth, in.next<T>(), T{1})));
}

TYPED_TEST(GemmRoads, BetaZeroForgetsAndAlphaZeroReadsNothing) {
  using T = TypeParam;
  inputs in(3);
  for (const int64_t n : {3, 20}) {
    product<T> p(in, 'N', 'N', n, n, n, T{1}, T{});
    p.c.assign(p.c.size(), not_a_number<T>());
    EXPECT_TRUE(multiplies(p));
    // p.c is still all NaN, since multiplies worked on a copy. Now A is NaN as well, so reading it
    // despite an alpha of zero would show.
    p.alpha = T{}, p.a.assign(p.a.size(), not_a_number<T>());
    EXPECT_TRUE(multiplies(p));
  }
  // With m = 0 the matrices may be null, and C keeps its 2 although beta is zero.
  T untouched{2};
  gemm<T>("N", "N", 0, 1, 1, T{1}, nullptr, 1, nullptr, 1, T{}, &untouched, 1);
  EXPECT_EQ(real(untouched), 2);
}

// Threads have as little as 128 KB.
TYPED_TEST(GemmRoads, ThinProductsNeedLittleStack) {
  using T = TypeParam;
  inputs in(6);
  for (int64_t m = 1; m <= 3; ++m)
    for (const char* letters : {"NN", "NT", "TN", "TT", "TC"})
      for (const int64_t k : {2, 300}) {
        product<T> p(in, letters[0], letters[1], m, 300, k, in.next<T>(), T{1});
        // The limit is 122880 bytes, 8 KB below the 128 KB of a small thread. The matrices of p
        // are built before the lambda, which holds just the call.
        EXPECT_LT(stack_use([&] { run(p); }), 120 << 10) << letters << ' ' << m << " x 300 x " << k;
      }
}

TYPED_TEST(GemmRoads, WithoutMemoryTheProductIsStillMade) {
  using T = TypeParam;
  inputs in(4);
  product<T> p(in, 'N', 'T', 70, 80, 90, in.next<T>(), in.next<T>());
  // When memory is refused, the sums are expected in the order of unpacked_element, not in that of
  // expected. The reference starts from the old C times beta and has to be ready before run
  // changes p.c.
  std::vector<T> want = p.c;
  for (int64_t j = 0; j < p.n; ++j)
    for (int64_t i = 0; i < p.m; ++i) want[i + j * p.ldc] = unpacked_element(p, i, j, want[i + j * p.ldc] * p.beta);
  core::qor_test_last_warning();
  const int64_t blocks = core::qor_test_blocks_in_use();
  core::qor_test_fail_allocation(1);
  run(p);
  core::qor_test_fail_allocation(0);
  EXPECT_TRUE(same(p.c, want));
  // Subtracting 32 turns a small ASCII letter into its capital: d, 100, becomes D, 68, and the
  // warning must then contain DGEMM.
  EXPECT_NE(std::string(core::qor_test_last_warning()).find(std::string(1, char(letter_of<T> - 32)) + "GEMM"),
      std::string::npos);
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);

  // Unlike the product above, this one must keep the usual order of expected even though an
  // allocation is refused.
  product<T> long_rows(in, 'T', 'T', 5, 3, 2000, in.next<T>(), T{1});  // a row of B that finds no room
  const std::vector<T> sums = expected(long_rows);
  core::qor_test_fail_allocation(1);
  run(long_rows);
  core::qor_test_fail_allocation(0);
  EXPECT_TRUE(same(long_rows.c, sums));
}

}  // namespace
}  // namespace qor
