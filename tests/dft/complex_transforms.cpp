// Complex transforms of any rank and layout through the core's interface.
#include "complex_check.h"

namespace qor {
namespace {

using test::transform_case;

using test::check;

// A layout holds the strides of the axes, the distance from one transform to the next and an
// offset. Thus {{21}, 1} with howmany = 21 puts element j of vector t at 21 * j + t, and {{2, 13},
// 70, 1} puts element (i, j) of plane t at 1 + 2 * i + 13 * j + 70 * t. Cases are in place unless
// they say otherwise.
const std::pair<const char*, transform_case> cases[] = {
    {"one vector", {.lengths = {12}}},
    {"one vector, out of place, scaled",
        {.lengths = {30}, .in_place = false, .forward_scale = 0.5, .backward_scale = 1 / 30.}},
    {"stride 3 with an offset", {.lengths = {16}, .in = {{3}, 48, 5}}},
    {"strides on the input only",
        {.lengths = {20}, .howmany = 3, .in = {{2}, 41}, .out = {{1}, 20}, .in_place = false}},
    {"strides on the output only",
        {.lengths = {20}, .howmany = 3, .in = {{1}, 20}, .out = {{2}, 41}, .in_place = false}},
    {"adjacent vectors", {.lengths = {15}, .howmany = 21, .in = {{21}, 1}}},
    {"adjacent vectors, out of place",
        {.lengths = {15}, .howmany = 21, .in = {{21}, 1}, .out = {{23}, 1}, .in_place = false}},
    {"adjacent vectors with a batch plan, scaled",
        {.lengths = {100}, .howmany = 37, .in = {{37}, 1}, .out = {{39}, 1}, .in_place = false, .forward_scale = 0.5}},
    {"two adjacent vectors", {.lengths = {100}, .howmany = 2, .in = {{2}, 1}}},
    {"eight threads: adjacent vectors", {.lengths = {100}, .howmany = 37, .in = {{37}, 1}, .threads = 8}},
    {"plane", {.lengths = {12, 10}}},
    {"plane, out of place", {.lengths = {8, 9}, .in_place = false}},
    {"plane with gaps", {.lengths = {6, 5}, .howmany = 2, .in = {{2, 13}, 70, 1}}},
    {"plane, axes in the other order", {.lengths = {6, 5}, .in = {{5, 1}, 30}}},
    {"interleaved planes",
        {.lengths = {6, 5}, .howmany = 4, .in = {{4, 24}, 1}, .out = {{4, 28}, 1}, .in_place = false}},
    {"interleaved planes with batch plans", {.lengths = {66, 70}, .howmany = 3, .in = {{3, 198}, 1}}},
    {"plane with a batch plan", {.lengths = {37, 100}}},
    {"plane with a batch plan, out of place, scaled",
        {.lengths = {10, 96}, .out = {{1, 13}, 1300}, .in_place = false, .forward_scale = 0.25, .backward_scale = 3}},
    {"three axes, one with a batch plan", {.lengths = {7, 66, 3}}},
    {"three axes", {.lengths = {6, 5, 4}}},
    {"three axes out of place, scattered", {.lengths = {6, 5, 4}, .out = {{1, 7, 40}, 200}, .in_place = false}},
    {"seven axes", {.lengths = {3, 2, 2, 3, 2, 2, 2}}},
    {"axes of length 1", {.lengths = {1, 5, 1, 4}}},
    {"split", {.lengths = {18}, .howmany = 2, .complex_storage = dft_split}},
    {"split, strided, out of place", {.lengths = {18},
                                         .howmany = 2,
                                         .in = {{2}, 40},
                                         .out = {{3}, 60},
                                         .in_place = false,
                                         .complex_storage = dft_split}},
    {"eight threads: batch", {.lengths = {40}, .howmany = 100, .threads = 8}},
    {"eight threads: plane", {.lengths = {40, 41}, .threads = 8}},
    {"eight threads: plane with a batch plan", {.lengths = {96, 100}, .threads = 8}},
    {"eight threads: plane out of place", {.lengths = {41, 40}, .in_place = false, .threads = 8}},
    {"eight threads: three axes", {.lengths = {18, 17, 16}, .threads = 8}},
    {"eight threads: four axes out of place", {.lengths = {9, 8, 7, 10}, .in_place = false, .threads = 8}},
};

TEST(ComplexTransforms, AgreeWithDirectSums) {
  for (const auto& [name, c] : cases) {
    check<cdouble>(c, name);
    check<cfloat>(c, std::string(name) + ", single");
  }
}

// Which planes have a plan for their columns: by length, stride, and in single precision the share of a thread.
template<class T> bool has_batch_plan(int64_t first, int64_t second, int32_t threads = 1) {
  // The columns have second elements that stand first apart, so the pair gives the column length
  // and its stride.
  const transform_case c{.lengths = {first, second}, .threads = threads};
  const test::layout l = test::filled({}, c.lengths);
  test::descriptor d;
  EXPECT_EQ(test::make<T>(d, c, dft_complex, l, l), 0);
  // The plan of the columns hangs on the node after the first one; without a plan its data stays
  // null.
  return d->next_node->backend_data != nullptr;
}
TEST(ComplexTransforms, GiveColumnsBatchPlansWhereTheyPay) {
  EXPECT_TRUE(has_batch_plan<cdouble>(8, 100) && has_batch_plan<cfloat>(8, 100));
  EXPECT_FALSE(has_batch_plan<cdouble>(8, 97) || has_batch_plan<cfloat>(8, 97));
  EXPECT_FALSE(has_batch_plan<cdouble>(8, 128) || has_batch_plan<cfloat>(8, 128));
  EXPECT_FALSE(has_batch_plan<cdouble>(256, 100) || has_batch_plan<cfloat>(256, 100));
  // The two precisions part here: length 50 has a plan in single only, length 196 in double only.
  EXPECT_TRUE(!has_batch_plan<cdouble>(8, 50) && has_batch_plan<cfloat>(8, 50));
  EXPECT_TRUE(has_batch_plan<cdouble>(8, 196) && !has_batch_plan<cfloat>(8, 196));
  // On four threads 96 columns make 24 for each, while the 100 columns below make 25.
  EXPECT_TRUE(has_batch_plan<cfloat>(96, 100, 4));
  EXPECT_FALSE(has_batch_plan<cfloat>(100, 96, 4));
}

// Adjacent vectors are the same to the last bit, however many threads share them.
TEST(ComplexTransforms, DontDependOnTheNumberOfThreads) {
  // Neither 402 nor 4002 divides by 4 or 8, so on those counts the threads can't have equal
  // shares. Distance 1 and a stride equal to the number of vectors leave no gaps, so the whole
  // array is data.
  const transform_case cases[] = {
      {.lengths = {60}, .howmany = 402, .in = {{402}, 1}}, {.lengths = {100}, .howmany = 4002, .in = {{4002}, 1}}};
  for (const transform_case& each : cases) {
    const test::layout l = test::filled(each.in, each.lengths);
    const auto x = test::inputs().vector<cfloat>(test::extent(l, each.lengths, each.howmany));
    std::vector<cfloat> want;
    // One thread has to come first, as its result is what the others are compared with.
    for (const int32_t threads : {1, 2, 3, 4, 8}) {
      transform_case c = each;
      c.threads = threads;
      test::descriptor d;
      ASSERT_EQ(test::make<cfloat>(d, c, dft_complex, l, l), 0);
      // The transform is in place, so each thread count starts from a fresh copy of x.
      std::vector<cfloat> got = x;
      ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, got.data()), 0);
      if (threads == 1) want = got;
      EXPECT_TRUE(test::same(got, want)) << each.lengths[0] << " on " << threads;
    }
  }
}

// The four-step method takes long vectors when the application wants no work buffers, and on several threads.
TEST(ComplexTransforms, FourStepsAgreeWithOneTransform) {
  struct {
    int32_t workspace, threads;
  } const settings[] = {{dft_avoid, 1}, {dft_avoid, 8}, {dft_allow, 8}};
  for (const auto& [workspace, threads] : settings)
    for (const int64_t n : {int64_t(1) << 16, int64_t(1) << 17, int64_t(3) << 15, int64_t(257) * 259,
             int64_t(3) * 257 * 257, int64_t(1) << 22})
      for (const bool in_place : {true, false}) {
        // The longest vector, 4194304 elements, runs only out of place and with dft_avoid, on one
        // and on eight threads.
        if (n > 1 << 20 && (in_place || workspace == dft_allow)) continue;
        const std::string what = std::to_string(n) + (in_place ? " in place, " : ", ") + std::to_string(threads) +
                                 (workspace == dft_avoid ? " threads, avoid" : " threads");
        const transform_case c{
            .lengths = {n}, .in_place = in_place, .forward_scale = 0.5, .backward_scale = 2.0 / double(n)};
        const test::layout l = test::filled({}, c.lengths);
        test::descriptor d;
        ASSERT_EQ(test::make<cdouble>(d, c, dft_complex, l, l), 0);
        // make has already committed once; the changed workspace and thread setting take effect
        // through the second commit. The thread setting goes back to 1 straight after it, so it
        // doesn't reach the next case.
        d->workspace = workspace;
        core::qor_test_set_threads(threads);
        ASSERT_EQ(qor_dft_dfticommitdescriptor(d.handle), 0);
        core::qor_test_set_threads(1);
        // Without this a fallback to another method would pass unnoticed, as its results would
        // agree as well.
        ASSERT_NE(d->four_step_plan, nullptr);
        // A sum of three waves has three peaks.
        std::vector<cdouble> x(n), y(n);
        const int64_t peaks[] = {1, n / 3, n - 5};
        // Reducing j * k modulo n lets one table of n roots serve all three waves, with no angle
        // beyond one turn. The product stays below 2^44 for the longest vector, well inside
        // int64_t.
        std::vector<cdouble> roots(n);
        for (int64_t k = 0; k < n; ++k) {
          const long double angle = 2 * 3.14159265358979323846264338327950288L * k / n;
          roots[k] = {double(std::cos(angle)), double(std::sin(angle))};
        }
        for (int64_t j = 0; j < n; ++j)
          for (const int64_t k : peaks) x[j] += roots[j * k % n];
        const std::vector<cdouble> before = x;
        ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), y.data()), 0);
        if (!in_place) { ASSERT_TRUE(test::same(x, before)) << what; }
        std::vector<cdouble>& spectrum = in_place ? x : y;
        for (int64_t k = 0; k < n; ++k) {
          // A forward transform turns a wave of n unit elements into n at its own bin and zero
          // elsewhere, and the scale halves it: 32768 at bins 1, 21845 and 65531 for n = 65536.
          const double want = std::count(std::begin(peaks), std::end(peaks), k) * 0.5 * double(n);
          ASSERT_NEAR(spectrum[k].re, want, 1e-8) << what << ' ' << k;
          ASSERT_NEAR(spectrum[k].im, 0, 1e-8) << what << ' ' << k;
        }
        // Forward and backward scales multiply to 1 / n, which cancels the factor n of the round
        // trip, so the input comes back. Out of place, x is overwritten here, and before holds the
        // values to compare with.
        ASSERT_EQ(qor_dft_dfticomputebackward(d.handle, spectrum.data(), x.data()), 0);
        for (int64_t j = 0; j < n; ++j) ASSERT_NEAR(x[j].re, before[j].re, 1e-11) << what;
      }
}

// A run without failures counts the requests for memory, then runs follow in which one request is
// made to fail. Each must report a status it is allowed to and end with as many blocks in use as
// before; the computed numbers aren't looked at.
TEST(ComplexTransforms, SurviveEveryFailedAllocation) {
  struct {
    transform_case c;
    int32_t workspace;
  } const settings[] = {{{.lengths = {60, 50}, .in = {{2, 121}, 6050}}, dft_allow}, {{.lengths = {100, 96}}, dft_allow},
      {{.lengths = {1 << 16}, .threads = 8}, dft_allow}, {{.lengths = {1 << 17}}, dft_avoid},
      {{.lengths = {1 << 17}, .in_place = false}, dft_avoid}};
  std::vector<cdouble> data(1 << 17), other(1 << 17);
  for (const auto& [c, workspace] : settings) {
    const test::layout l = test::filled(c.in, c.lengths);
    // Commits and computes; the n-th request from the start or from the computation on fails.
    const auto status_with = [&](int64_t n, bool while_computing) {
      test::descriptor d;
      // The count starts either here, before the descriptor is made, or at the second call below,
      // just before the computation, when the setup is complete. Zero lets every request through.
      if (!while_computing) core::qor_test_fail_allocation(n);
      int32_t status = test::make<cdouble>(d, c, dft_complex, l, l);
      if (!status && workspace == dft_avoid) {
        d->workspace = workspace;
        status = qor_dft_dfticommitdescriptor(d.handle);
      }
      if (while_computing) core::qor_test_fail_allocation(n);
      if (!status) status = qor_dft_dfticomputeforward(d.handle, data.data(), other.data());
      // Failures are turned off before d is destroyed, which happens on return; the caller
      // therefore counts blocks after the release.
      core::qor_test_fail_allocation(0);
      return status;
    };
    const int64_t before = core::qor_test_blocks_in_use(), first = core::qor_test_allocations();
    ASSERT_EQ(status_with(0, false), 0);
    const int64_t requests = core::qor_test_allocations() - first;
    // The requests of the computation alone aren't counted, so the total, capped at 20, is the
    // limit; an n beyond the last request lets the run succeed.
    for (const bool while_computing : {false, true})
      for (int64_t n = 1; n <= (while_computing ? std::min<int64_t>(requests, 20) : requests); ++n) {
        const int32_t status = status_with(n, while_computing);
        const bool refused =
            !while_computing && c.lengths.size() == 1 && status == dft_invalid;   // the last backend's word counts
        EXPECT_TRUE(status == dft_ok || status == dft_no_memory || refused) << status;
        EXPECT_EQ(core::qor_test_blocks_in_use(), before) << n;
      }
  }
}

}  // namespace
}  // namespace qor
