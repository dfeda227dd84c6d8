// Long vectors and those that nobody else takes.
#include "backend_case.h"

namespace qor {
using namespace dft;

namespace {

using test::only;
using test::real_case;
using test::transform_case;

template<class R> void check_half_length(std::vector<int64_t> lengths) {
  int k = 0;
  for (const int64_t n : lengths)
    for (const bool in_place : {true, false}) {
      // Designated initializers run in order, so .half raises k before .threads reads it. In the
      // first four rounds k = 1 to 4 gives complex, complex, reals, complex on 8, 1, 8, 1 threads;
      // every third round has the half spectrum as reals, and in place always goes with 8 threads.
      const real_case c{.lengths = {n},
          .half = ++k % 3 ? dft_as_complex : dft_as_reals,
          .in_place = in_place,
          .threads = k % 2 ? 8 : 1,
          .forward_scale = 0.5,
          .backward_scale = 0.25,
          .backends = only<half_length<R>>};
      test::check<R>(c, test::name_of(c));
    }
}

TEST(HalfLength, AgreesWithDirectSums) {
  check_half_length<double>({4098, 4100}), check_half_length<float>({8194, 8196, 8200});
}

// Several threads cut the step in other places: every bit stays, where the transform between has one thread too.
TEST(HalfLength, StepsOnThreads) {
  constexpr int64_t n = 2 * 65537;  // no four steps for a prime: one thread
  test::inputs random;
  const auto x = random.vector<float>(n);
  // Index 0 is the run on one thread, 1 the run on eight; a half spectrum has n / 2 + 1 = 65538
  // bins.
  std::vector<cfloat> spectrum[2];
  std::vector<float> reals[2];
  for (const bool many : {false, true}) {
    test::descriptor d;
    const transform_case c{
        .lengths = {n}, .in_place = false, .conjugate_even = dft_as_complex, .threads = many ? 8 : 1};
    const test::layout l = test::filled({}, c.lengths);
    ASSERT_EQ(test::make<float>(d, c, dft_real, l, l), 0);
    // The case names no backend, so the test makes sure that half_length is the one that took it.
    EXPECT_EQ(d->backend, &backend<half_length<float>>::record);
    // The count is set directly, so that the run doesn't depend on the number the commit settled
    // on.
    d->thread_count = many ? 8 : 1;
    spectrum[many].resize(n / 2 + 1), reals[many].resize(n);
    ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, const_cast<float*>(x.data()), spectrum[many].data()), 0);
    ASSERT_EQ(qor_dft_dfticomputebackward(d.handle, spectrum[many].data(), reals[many].data()), 0);
  }
  EXPECT_TRUE(test::same(spectrum[0], spectrum[1]));
  EXPECT_TRUE(test::same(reals[0], reals[1]));
}

template<class E> void check_chirp() {  // each record takes both kinds of data
  using R = real_of<E>;
  using T = complex_value<R>;
  // None of these lengths is a power of two; the chirp refuses 2 and 64, as a later test shows.
  for (const int64_t n : {3, 5, 6, 7, 9, 100, 127, 1000, 4095})
    for (const bool in_place : {true, false}) {
      const int64_t howmany = n < 1000 ? 3 : 1;
      // The offset of 1 and the distance of n + 3 leave elements around the vectors that must keep
      // their NaN.
      const test::layout l{{1}, n + 3, 1};
      const transform_case c{.lengths = {n},
          .howmany = howmany,
          .in = l,
          .out = l,
          .in_place = in_place,
          .forward_scale = 0.5,
          .backward_scale = 0.25,
          .threads = 8,
          .backends = only<chirp<E>>};
      // Complex and real data go to two overloads of check, chosen by the type of the case; the
      // backend record stays the same.
      test::check<T>(c, test::named(c));
      const real_case r{.lengths = {n},
          .half = dft_as_complex,
          .in_place = in_place,
          .howmany = howmany,
          .threads = 8,
          .forward_scale = 0.5,
          .backward_scale = 0.25,
          .backends = only<chirp<E>>};
      test::check<R>(r, test::name_of(r));
    }
}

TEST(Chirps, AgreeWithDirectSums) {
  check_chirp<cdouble>(), check_chirp<double>(), check_chirp<cfloat>(), check_chirp<float>();
}

TEST(LongVectors, GoToThoseWhoTakeThem) {
  // Status 0 means that the one backend allowed took the vector, 3 that it was turned down.
  // half_length<double> refuses 4096, the odd 4099, a batch of two and the perm and pack formats,
  // but takes 4098; chirp<double> refuses 2, 64 and a half spectrum as reals.
  const struct {
    int64_t n;
    dft_backend_list backends;
    int32_t status;
    int32_t half = dft_as_complex, packed = dft_ccs;
    int64_t howmany = 1;
  } cases[] = {{4096, only<half_length<double>>, 3}, {4098, only<half_length<double>>, 0},
      {4099, only<half_length<double>>, 3}, {8192, only<half_length<float>>, 3}, {8194, only<half_length<float>>, 0},
      {4098, only<half_length<double>>, 3, dft_as_reals, dft_perm},
      {4098, only<half_length<double>>, 3, dft_as_reals, dft_pack},
      {4098, only<half_length<double>>, 3, dft_as_complex, dft_ccs, 2}, {2, only<chirp<double>>, 3},
      {64, only<chirp<double>>, 3}, {3, only<chirp<double>>, 0}, {3, only<chirp<double>>, 3, dft_as_reals}};
  for (const auto& c : cases) {
    test::descriptor d;
    const transform_case settings{.lengths = {c.n},
        .howmany = c.howmany,
        .in_place = false,
        .conjugate_even = c.half,
        .packed = c.packed,
        .backends = c.backends};
    const test::layout l = test::filled({}, settings.lengths);
    EXPECT_EQ(test::make<double>(d, settings, dft_real, l, l), c.status) << c.n;
  }
}

TEST(LongVectors, SurviveEveryFailedAllocation) {
  std::vector<cdouble> x(1 << 16, cdouble{1, 0}), y(1 << 16);
  const auto check = [&](const transform_case& c, int32_t domain) {
    const test::layout l = test::filled({}, c.lengths);
    test::refuse_each_allocation(
        test::named(c), [&](test::descriptor& d) { return test::make<double>(d, c, domain, l, l); },
        [&](test::descriptor& d) { return qor_dft_dfticomputeforward(d.handle, x.data(), y.data()); });
  };
  check({.lengths = {9998}, .in_place = false, .conjugate_even = dft_as_complex, .threads = 4}, dft_real);
  check({.lengths = {9998}, .conjugate_even = dft_as_complex, .threads = 4}, dft_real);
  check({.lengths = {5003}, .threads = 4, .backends = only<chirp<cdouble>>}, dft_complex);
  // What the default engine has no memory for goes on to the chirp, with all threads that it was to have.
  int taken = 0;
  // Each round fails one request of the commit. Rounds that end in an error or with another
  // backend prove nothing here and are passed over; taken makes sure that at least one round did
  // reach the chirp.
  for (int64_t n = 1; n <= 20; ++n) {
    test::descriptor d;
    const test::layout l = test::filled({}, {5003});
    core::qor_test_fail_allocation(n);
    const int32_t status = test::make<cdouble>(d, {.lengths = {5003}, .threads = 4}, dft_complex, l, l);
    core::qor_test_fail_allocation(0);
    if (status || d->backend != &backend<chirp<cdouble>>::record) continue;
    ++taken;
    EXPECT_EQ(d->thread_count, 4);
  }
  EXPECT_GT(taken, 0);
}

// Several half spectra in place, with the distances of the other direction: results would run into what is to be read.
TEST(Chirps, RefuseDistancesOfTheOtherDirection) {
  test::descriptor d;
  const transform_case c{
      .lengths = {9}, .howmany = 2, .conjugate_even = dft_as_complex, .backends = only<chirp<double>>};
  // Forward, the reals stand 10 apart and the half spectra 5 complex elements, which is 10 reals
  // too, so each result stays with its own input. Backward, the same distances would set the
  // results 5 reals apart, less than the 9 each needs.
  ASSERT_EQ(test::make<double>(d, c, dft_real, {{1}, 10}, {{1}, 5}), 0);
  std::vector<double> x(20, 1);
  EXPECT_EQ(qor_dft_dfticomputebackward(d.handle, x.data()), dft_invalid);
  // The refused call must leave x as it was: nine ones still add up to 9 in bin 0 of both vectors,
  // the second at 2 * 5 = 10.
  EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, x.data()), 0);
  EXPECT_NEAR(x[0], 9, 1e-13);
  EXPECT_NEAR(x[10], 9, 1e-13);
}

}  // namespace
}  // namespace qor
