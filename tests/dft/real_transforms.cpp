// Real transforms of every format, layout and rank through the core's interface.
#include "dft/backends/lists.h"
#include "qor_dft_compute.h"
#include "real_check.h"

namespace qor {
using namespace dft;

namespace {

using test::transform_case;

using test::real_case;

// Runs real transforms through the core's interface and holds them to sums worked out directly, to
// a second run, or to an expected status. The first test fills a table of cases over placement,
// gap, lengths, storage format and threads, and hands each one to `check` in double and in single
// precision. The others describe a case in place, let `test::make` create, set and commit the
// descriptor, and then compute on small arrays to look at one property: layouts that differ, one
// array given twice, the place behind the reals, or a refusal. A nonzero status from `make` ends a
// test before it computes, except where the status itself is what is asked for.
TEST(RealTransforms, AgreeWithDirectSums) {
  std::vector<real_case> cases;
  for (const bool in_place : {true, false})
    for (const int64_t gap : {1, 3})
      for (const int64_t n0 : {1, 2, 3, 8, 9, 20})
        for (const int64_t n1 : {0, 1, 2, 5, 6}) {
          // An n1 of 0 stands for rank one: with n0 = 8 it gives {8}, while n1 = 1 gives {8, 1}, a
          // plane of a single row.
          const std::vector<int64_t> lengths = n1 ? std::vector{n0, n1} : std::vector{n0};
          // Complex half spectra come once and packed reals once per format, so these loops give 2
          // * 2 * 6 * 5 * 4 = 480 cases.
          cases.push_back({lengths, dft_as_complex, dft_ccs, in_place, 2, gap});
          for (const int32_t format : {dft_ccs, dft_pack, dft_perm})
            cases.push_back({lengths, dft_as_reals, format, in_place, 2, gap});
        }
  for (const bool in_place : {true, false})
    for (const int32_t threads : {1, 8}) {
      cases.push_back({{10, 9}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{64, 60}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{2, 400}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{6, 5, 4}, dft_as_complex, dft_ccs, in_place, 2, 1, threads});
      cases.push_back({{24, 23, 22}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{4, 3, 5, 2}, dft_as_complex, dft_ccs, in_place, 1, 2, threads});
      cases.push_back({{12, 10, 8, 9}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{30}, dft_as_reals, dft_perm, in_place, 40, 1, threads});
      // An even length has a real bin in the middle, n / 2, that an odd one lacks, so rows of 50
      // and 51 are packed differently.
      for (const int32_t packed : {dft_ccs, dft_pack, dft_perm})
        for (const int64_t n0 : {50, 51}) cases.push_back({{n0, 60}, dft_as_reals, packed, in_place, 1, 3, threads});
      cases.push_back({{30}, dft_as_reals, dft_ccs, in_place, 21, 1, threads, true});
      for (const std::vector<int64_t>& lengths : std::vector<std::vector<int64_t>>{{30}, {10, 9}, {9, 10}, {6, 5, 4}})
        cases.push_back({lengths, dft_as_complex, dft_ccs, in_place, 33, 1, threads, true});
    }
  for (const real_case& c : cases) {
    check<double>(c, name_of(c));
    check<float>(c, name_of(c) + ", single");
  }
}

// In place adjacent half spectra may become reals that lie apart.
TEST(RealTransforms, NeedNotBeAdjacentOnBothSides) {
  constexpr int64_t n = 6, howmany = 4;  // and as many bins
  const std::vector<int64_t> lengths{n, n};
  test::descriptor d;
  // Steps count bins on the side of the spectra, {24, 4} and 1, and doubles on the side of the
  // reals, {48, 8} and 2. Real (a, b) of vector t therefore lies at double 48a + 8b + 2t, the real
  // part of element 24a + 4b + t, where the bin of the same indices stood.
  ASSERT_EQ((test::make<double>(d, {.lengths = lengths, .howmany = howmany, .conjugate_even = dft_as_complex}, dft_real,
                {{n * howmany, howmany}, 1}, {{2 * n * howmany, 2 * howmany}, 2})),
      0);
  // The reals need 6 * 24 = 144 elements, while the four bins of each row fill only the first 96.
  std::vector<cdouble> x(n * n * howmany);
  for (int64_t t = 0; t < howmany; ++t) x[t] = {double(t + 1), 0};  // spectra of constants
  ASSERT_EQ(qor_dft_dfticomputebackward(d.handle, x.data()), 0);
  // A spectrum with nothing but its zero bin t + 1 becomes 36 reals of that value, and i % 4 gives
  // t back because neighbouring vectors lie one element apart.
  for (int64_t i = 0; i < n * n * howmany; ++i) ASSERT_NEAR(x[i].re, double(i % howmany + 1), 1e-14) << i;
}

TEST(RealTransforms, OutOfPlaceMayGetOneArrayTwice) {
  for (const int64_t n0 : {50, 51})
    for (const int32_t packed : {dft_ccs, dft_pack, dft_perm})
      for (const int32_t threads : {1, 8})
        for (const auto compute : {qor_dft_dfticomputeforward, qor_dft_dfticomputebackward}) {
          test::descriptor d;
          // A row in ccs takes 2 * (n0 / 2 + 1) reals, 52 for 50 as well as for 51. Its columns
          // take 60 + 2 places, hence the 62 rows allotted below.
          const test::layout l{{1, 52}, 0};
          ASSERT_EQ(
              (test::make<double>(
                  d, {.lengths = {n0, 60}, .in_place = false, .packed = packed, .threads = threads}, dft_real, l, l)),
              0);
          test::inputs random;
          const auto x = random.vector<double>(52 * 62);
          std::vector<double> from = x, apart = x, over = x;
          // Both statuses are joined, so the result is 0 only if both calls succeeded.
          ASSERT_EQ(compute(d.handle, from.data(), apart.data()) | compute(d.handle, over.data(), over.data()), 0);
          // Only the first n0 places of 60 rows are compared; with n0 = 50, places 50 and 51 of
          // each row are passed over.
          for (int64_t i = 0; i < 52 * 60; ++i)
            ASSERT_TRUE(i % 52 >= n0 || over[i] == apart[i])
                << n0 << " format " << packed << " threads " << threads << " at " << i;
        }
}

// Backwards the columns of a packed plane go first, over elements that are still to be read.
TEST(RealTransforms, OfPackedPlanesGoBackOnOneArrayOnlyWhereElementsLieAlike) {
  for (const int64_t step : {1, 2}) {
    test::descriptor d;
    // The commit succeeds for either step, as it knows of no arrays yet. Only the compute call
    // sees that both pointers are the same, so the refusal comes from there.
    ASSERT_EQ((test::make<double>(d, {.lengths = {4, 4}, .in_place = false, .packed = dft_perm}, dft_real, {{1, 8}, 0},
                  {{step, 8}, 0})),
        0);
    std::vector<double> x(32);
    EXPECT_EQ(qor_dft_dfticomputebackward(d.handle, x.data(), x.data()), step == 1 ? dft_ok : dft_invalid);
  }
}

TEST(RealTransforms, ByEntriesForOneArrayLieAsTheirInput) {
  std::vector<double> results[2];
  for (const bool in_place : {false, true}) {
    test::descriptor d;
    ASSERT_EQ((test::make<double>(
                  d, {.lengths = {20}, .in_place = in_place, .packed = dft_perm}, dft_real, {{2}, 0}, {{1}, 0})),
        0);
    // A new generator for each placement lets both runs start from the same numbers, on which the
    // last comparison rests.
    auto& x = results[in_place] = test::inputs().vector<double>(40);
    const work_area work(d->max_workspace_bytes);
    // This entry gets one pointer and its workspace from the caller. The descriptor committed out
    // of place names an output stride of 1, yet has to write at the input's stride of 2 to match
    // the one in place.
    ASSERT_EQ(qor_dft_ry4_xdforward(d.handle, x.data(), 1, work.get()), 0);
  }
  EXPECT_TRUE(test::same(results[0], results[1]));
}

// In place the half spectrum takes more room than the reals.
TEST(RealTransforms, LeaveAZeroBehindTheirReals) {
  for (const int32_t half : {dft_as_reals, dft_as_complex})
    for (const int64_t n : {100, 101}) {
      // Static, because the descriptor keeps the pointer to this list; the null ends it.
      static dft_backend* const engine[] = {&dft_default_backend_d_r2c_1d, nullptr};
      test::descriptor d;
      ASSERT_EQ((test::make<double>(d, {.lengths = {n}, .conjugate_even = half, .backends = engine}, dft_real,
                    test::filled({}, {n}), test::filled({}, {n}))),
          0);
      std::vector<double> x(n + 2, 1);
      ASSERT_EQ(qor_dft_dfticomputebackward(d.handle, x.data()), 0);
      // Each place held 1 before the call, so a zero here was written by it.
      EXPECT_EQ(x[n], 0) << n;
    }
}

TEST(RealTransforms, RefuseWhatTheyCannotStore) {
  const auto status = [](std::vector<int64_t> lengths, int32_t half, int32_t packed, test::layout out = {}) {
    test::descriptor d;
    const transform_case c{.lengths = lengths, .conjugate_even = half, .packed = packed};
    return test::make<double>(d, c, dft_real, test::filled({}, lengths), test::filled(out, lengths));
  };
  EXPECT_EQ(status({8, 2}, dft_as_reals, 57), dft_not_served);
  // With complex bins of rank one the packed format is not used for the layout, so a value refused
  // above for packed reals passes here.
  EXPECT_EQ(status({8}, dft_as_complex, 57), 0);
  EXPECT_EQ(status({4, 4, 4}, dft_as_reals, dft_ccs), dft_not_served);
  // Both sides get strides {1, 4}, which puts rows 4 reals apart on one side and 4 bins, or 8
  // reals, apart on the other.
  EXPECT_EQ(status({4, 4}, dft_as_complex, dft_ccs), dft_invalid);   // rows of both sides must stand 2 : 1
}

}  // namespace
}  // namespace qor
