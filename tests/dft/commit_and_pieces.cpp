// What a commit decides, the line that describes a descriptor, pieces called as a driver would call them, and many
// threads at once.
#include <cfenv>
#include <cstdlib>
#include <memory>
#include <thread>

#include "dft/backends/lists.h"
#include "dft/dim_list.h"
#include "qor_dft_compute.h"
#include "transform_case.h"

namespace qor {
using namespace dft;

namespace {

using test::transform_case;

// Builds and commits a transform with the given number of threads on offer, then returns the
// number that the commit settled on. Complex transforms are in place and real ones out of place.
int32_t threads_for(
    std::vector<int64_t> lengths, int32_t domain, int32_t threads, int64_t howmany = 1, int32_t user_threads = 1) {
  test::descriptor d;
  const transform_case c{.lengths = lengths,
      .howmany = howmany,
      .in_place = domain == dft_complex,
      .conjugate_even = dft_as_complex,
      .threads = threads};
  const test::layout l = test::filled({}, lengths);
  test::make<cdouble>(d, c, domain, l, l);
  // The setting is written straight into the descriptor after it was made, so a second commit is
  // needed for it to count. The number of threads on offer is raised for that commit and put back
  // to 1.
  if (user_threads > 1) {
    d->user_threads = user_threads;
    core::qor_test_set_threads(threads);
    qor_dft_dfticommitdescriptor(d.handle);
    core::qor_test_set_threads(1);
  }
  return d->thread_count;
}

// The expectations come in contrasts: 4096 points alone get one thread but a hundred such
// transforms get all eight, and the same 512 by 512 plane drops from eight to one once
// user_threads is 2.
TEST(Commit, GivesATransformTheThreadsItIsWorth) {
  EXPECT_EQ(threads_for({1 << 20}, dft_complex, 8), 8);
  EXPECT_EQ(threads_for({1 << 12}, dft_complex, 8), 1);            // done before others are awake
  EXPECT_EQ(threads_for({1 << 20}, dft_complex, 8, 1, 2), 1);
  EXPECT_EQ(threads_for({65537}, dft_complex, 8), 1);              // has no factors
  EXPECT_EQ(threads_for({24, 24}, dft_complex, 8), 1);
  EXPECT_EQ(threads_for({512, 512}, dft_complex, 8), 8);
  EXPECT_EQ(threads_for({32, 32}, dft_real, 8), 1);
  EXPECT_EQ(threads_for({512, 512}, dft_complex, 8, 1, 2), 1);     // the application has threads of its own
  EXPECT_EQ(threads_for({4096}, dft_complex, 8, 100), 8);
}

// The tables of a transform that is committed meanwhile serve for long.
TEST(Commit, FindsItsAnglesHoweverThreadsRound) {
  for (const int mode : {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO}) {
    double most = 0;
    for (int k = -100; k < 1000; ++k) {
      // The arguments run from -100/240 to 999/240, so negative angles and more than two full
      // turns are covered.
      const double x = k / 240.;
      double sine, cosine;
      // Only the call under test runs in the changed mode. The reference and the differences are
      // computed with rounding to nearest, since the mode would otherwise distort them too.
      std::fesetround(mode);
      qor_serv_libm_sincospi(x, &sine, &cosine);
      std::fesetround(FE_TONEAREST);
      const long double angle = 3.14159265358979323846264338327950288L * x;
      most = std::max({most, double(std::abs(sine - std::sin(angle))), double(std::abs(cosine - std::cos(angle)))});
    }
    // The bound is slightly more than 2^-52, about 2.22e-16, the spacing of doubles just above 1.
    EXPECT_LT(most, 2.3e-16) << mode;
  }
}

// The setting takes every number but 0.
TEST(Commit, MakesNothingOfFewerTransformsThanOne) {
  for (const int32_t domain : {dft_complex, dft_real}) {
    test::descriptor d;
    ASSERT_EQ(qor_dft_dfticreatedescriptor_d_1d(&d.handle, domain, 5001), 0);
    ASSERT_EQ(d->param_ops->set_number_of_transforms(d.handle, -1), 0);
    // Several threads are on offer during the commit, so dividing the work must cope with a
    // negative number of transforms as well.
    core::qor_test_set_threads(4);
    ASSERT_EQ(qor_dft_dfticommitdescriptor(d.handle), 0);
    core::qor_test_set_threads(1);
    // 5001 complex numbers take 10002 doubles, so the array is large enough for both domains. The
    // sevens must all survive a call that reports success.
    std::vector<double> x(10004, 7);
    EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, x.data()), 0);
    EXPECT_EQ(x, std::vector<double>(10004, 7));
  }
}

// A computation after it would take its arrays for something else.
TEST(Commit, EndsWithAChangedSetting) {
  // One setting is changed per round, each to a value other than the one committed.
  const std::pair<int32_t, int32_t> changes[] = {{dfti_placement, dft_in_place},
      {dfti_conjugate_even_storage, dft_as_complex}, {dfti_packed_format, dft_perm}, {dfti_user_threads, 2}};
  for (const auto& [setting, value] : changes) {
    test::descriptor d;
    const test::layout l{{1}, 12};
    ASSERT_EQ(test::make<double>(d, {.lengths = {10}, .in_place = false}, dft_real, l, l), 0);
    std::vector<double> x(12, 1), y(12);
    // Setting the value that is already in force must leave the commit valid, so the next
    // computation succeeds.
    ASSERT_EQ(qor_dft_dftisetvalue(d.handle, dfti_placement, dft_out_of_place), 0);
    EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), y.data()), 0) << "nothing has changed";
    ASSERT_EQ(qor_dft_dftisetvalue(d.handle, setting, value), 0);
    // The refused call must leave x as it is, because the computation after the new commit uses it
    // as input again.
    EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), y.data()), dft_invalid) << setting;
    ASSERT_EQ(qor_dft_dfticommitdescriptor(d.handle), 0);
    EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), y.data()), 0);
    // The input is ten ones, so bin 0 is 10, and it comes first in each of these formats. After
    // the change of placement the result lies in x instead of y.
    EXPECT_NEAR((setting == dfti_placement ? x : y)[0], 10, 1e-14) << setting;
  }
}

TEST(Commit, TellsTooLongFromUnservable) {
  // Creates a one-dimensional complex transform, gives input and output the same stride, and
  // returns the status of the commit. The descriptor is freed whether or not the commit succeeds.
  const auto status = [](int64_t n, int64_t stride, int32_t precision) {
    dft_descriptor* d;
    if (precision == dft_double) qor_dft_dfticreatedescriptor_d_1d(&d, dft_complex, n);
    else qor_dft_dfticreatedescriptor_s_1d(&d, dft_complex, n);
    // The first entry is the offset of the data, the second the distance between neighbouring
    // elements.
    const int64_t strides[] = {0, stride};
    d->param_ops->set_input_strides(d, strides), d->param_ops->set_output_strides(d, strides);
    const int32_t result = qor_dft_dfticommitdescriptor(d);
    qor_dft_dftifreedescriptor(&d);
    return result;
  };
  // This length is 2 * 3 * 2796203, so it has a very large prime factor, unlike the power of two
  // below.
  EXPECT_EQ(status((int64_t(1) << 24) + 2, 2, dft_double), dft_too_long);
  EXPECT_EQ(status((int64_t(1) << 27), 2, dft_double), dft_too_long);
  EXPECT_EQ(status((int64_t(1) << 28), 2, dft_single), dft_invalid);
  // The size in bytes of such an array does not fit 64 bits, so the refusal cannot depend on
  // multiplying it out.
  EXPECT_EQ(status(INT64_MAX - 2, 1, dft_double), dft_invalid);  // at once
}

TEST(Commit, MakesASpecificationForEveryLengthInDouble) {
  // A list with a single backend, closed by a null pointer, keeps the commit from choosing another
  // one.
  static dft_backend* const engine[] = {&dft_default_backend_d_c2c_1d, nullptr};
  // The lengths include powers of two, a composite, the primes 3 and 47, and 65, which lies just
  // beyond 64.
  for (const int64_t n : {3, 8, 12, 47, 63, 65}) {
    test::descriptor d;
    ASSERT_EQ(test::make<cdouble>(d, {.lengths = {n}, .backends = engine}, dft_complex, {{1}, n}, {{1}, n}), 0);
    EXPECT_EQ(d->uses_pum_spec, 1) << n;
    EXPECT_NE(d->spec_z, nullptr) << n;
  }
}

// What drivers find on the nodes of a plane: kernels that need no specification for short powers of two, the primitive
// layer's entries for the format, and an entry for a whole plane.
TEST(Commit, LeavesEntriesForDrivers) {
  static dft_backend* const real_engine[] = {&dft_default_backend_d_r2c_md, nullptr};
  static dft_backend* const complex_engine[] = {&dft_default_backend_d_c2c_md, nullptr};
  for (const int32_t format : {dft_ccs, dft_pack, dft_perm})
    for (const int64_t n : {16, 32, 64, 128}) {
      test::descriptor d;
      const transform_case c{.lengths = {n, n}, .packed = format, .backends = real_engine};
      // Each row has n + 2 doubles, room for the n / 2 + 1 complex bins of n real values.
      const test::layout rows{{1, n + 2}, (n + 2) * (n + 2)};
      ASSERT_EQ(test::make<double>(d, c, dft_real, rows, rows), 0);
      for (dft_descriptor* node = d.handle; node; node = node->next_node) {
        // The limit lies between 64 and 128: only nodes of length 128 carry a specification here,
        // and the others skip the calls below.
        EXPECT_EQ(node->uses_pum_spec, n > 64) << n;
        EXPECT_EQ(node->spec_d != nullptr, n > 64) << n;
        if (!node->spec_d) continue;
        using entry = int32_t (*)(const double*, double*, void* spec, void* work);
        // The workspace is given in bytes and the vector holds doubles; the eight extra elements
        // also cover the remainder of the division.
        std::vector<double> x(n), half(n + 2), work(d->max_workspace_bytes / 8 + 8);
        x[1] = 1;
        ASSERT_EQ(reinterpret_cast<entry>(node->pum_entry_d_fwd)(x.data(), half.data(), node->spec_d, work.data()), 0);
        // An impulse at index 1 has the value -1 at the frequency n/2. For n = 128 that real part
        // lies at 128 in CCS, at 127 in PACK and at 1 in PERM.
        EXPECT_NEAR(half[format == dft_ccs ? n : format == dft_pack ? n - 1 : 1], -1, 1e-15);
        ASSERT_EQ(reinterpret_cast<entry>(node->pum_entry_d_inv)(half.data(), x.data(), node->spec_d, work.data()), 0);
        // Neither entry scales, so the round trip returns the impulse multiplied by n.
        for (int64_t k = 0; k < n; ++k) EXPECT_NEAR(x[k], k == 1 ? n : 0, 1e-12);
      }
    }

  test::descriptor d;
  const transform_case c{.lengths = {6, 5}, .in_place = false, .backends = complex_engine};
  // Input rows hold 6 elements at a pitch of 7, and output rows hold them two apart at a pitch of
  // 12, so both arrays have gaps.
  const test::layout in{{1, 7}, 35}, out{{2, 12}, 60};
  ASSERT_EQ(test::make<cdouble>(d, c, dft_complex, in, out), 0);
  const auto x = test::inputs().vector<cdouble>(35);
  std::vector<cdouble> from = x, to(60), want(60);
  std::vector<char> work(d->max_workspace_bytes + 1);
  dft_descriptor* const next = d->next_node;
  using plane = int32_t (*)(void*, void*, const int64_t*, const int64_t*, const int64_t*, const int64_t*,
      dft_node_kernel, dft_node_kernel, dft_descriptor*, void*);
  // The strides and kernels of both dimensions are passed explicitly, as a driver would take them
  // from the two nodes. The comparison with the ordinary computation covers all 60 elements,
  // including the gaps.
  ASSERT_EQ(reinterpret_cast<plane>(d->kernel_2d_z)(from.data(), to.data(), &d->input_stride, &next->input_stride,
                &d->output_stride, &next->output_stride, d->kernel_z_fwd, next->kernel_z_fwd, d.handle, work.data()),
      0);
  ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, from.data(), want.data()), 0);
  EXPECT_TRUE(test::same(to, want));
}

// Returns the descriptor's verbose line up to "tLim=". If that text is absent, find gives npos and
// the whole line comes back, so the comparison fails visibly.
std::string described(const transform_case& c, int32_t domain, const test::layout& in, const test::layout& out) {
  test::descriptor d;
  test::make<cdouble>(d, c, domain, in, out);
  core::qor_test_set_verbose(1);
  // The printed text is captured and dropped to keep it out of the test output; the line itself is
  // fetched from the library below.
  testing::internal::CaptureStdout();
  qor_dft_ry4_dfti_verbose(d.handle);
  testing::internal::GetCapturedStdout();
  core::qor_test_set_verbose(0);
  const std::string line = core::qor_test_last_verbose_line();
  return line.substr(0, line.find("tLim="));
}

TEST(Verbose, NamesLayoutAndOptions) {
  // Builds a layout without gaps from the lengths, with an optional distance between transforms.
  const auto natural = [](std::vector<int64_t> n, int64_t d = 0) { return test::filled({{}, d}, n); };
  EXPECT_EQ(described({.lengths = {1024}, .in_place = false}, dft_real, natural({1024}), natural({1024})),
      "FFT(dro1024,pack=ccs,");
  // The lengths are printed from last to first, so {4, 5, 6} appears as 6x5x4.
  EXPECT_EQ(described({.lengths = {4, 5, 6}, .howmany = 8}, dft_complex, natural({4, 5, 6}), natural({4, 5, 6})),
      "FFT(dci6x5x4*8,");
  // Here the eight transforms are interleaved: the distance is 1 and the first stride is 8. That
  // is written as v8, whereas transforms that follow one another are written as *8.
  EXPECT_EQ(described({.lengths = {4, 5}, .howmany = 8}, dft_complex, {{8, 32}, 1}, {{8, 32}, 1}), "FFT(dci5x4v8,");
  // Rows of 4 elements at a pitch of 7 have gaps, so each length is followed by its input and
  // output stride.
  EXPECT_EQ(described({.lengths = {4, 5}, .forward_scale = 0.5}, dft_complex, {{1, 7}, 35}, {{1, 7}, 35}),
      "FFT(dci5:7:7x4:1:1,fScale=0.5,");
  // Ten reals have 6 complex bins, so a spectrum row is 6 complex numbers long, the same space as
  // the 12 doubles of a real row.
  EXPECT_EQ(described({.lengths = {10, 6}, .conjugate_even = dft_as_complex}, dft_real, {{1, 12}, 72}, {{1, 6}, 36}),
      "FFT(dri6x10,");
}

// A packed plane computed by pieces equals the plane computed at once.
TEST(Pieces, BuildAPackedPlane) {
  const std::vector<int64_t> lengths{10, 7};
  const int64_t row = 12, n1 = 7;
  test::descriptor d;
  const transform_case c{.lengths = lengths, .packed = dft_perm};
  // The arrays have nine rows though the transform uses seven, so the comparison at the end also
  // covers two rows behind the plane.
  const test::layout l{{1, row}, row * 9};
  ASSERT_EQ(test::make<cdouble>(d, c, dft_real, l, l), 0);
  test::inputs random;
  const auto x = random.vector<double>(row * 9);
  std::vector<double> whole = x, pieces = x;
  const int64_t one = 1;
  ASSERT_EQ(qor_dft_ry4_xdzdft2d(whole.data(), whole.data(), &one, &row, &one, &row, d.handle, nullptr), 0);

  dft_descriptor* const next = d->next_node;
  // The start value is not 0, so the first check passes only if the piece writes a status.
  int32_t status = 99;
  // The seven rows are transformed in shares of 4 and 3. All of them must be done before the
  // columns, which read their results.
  for (int64_t begin = 0; begin < n1; begin += 4) {
    const int64_t count = std::min<int64_t>(4, n1 - begin);
    qor_dft_ry4_dz2_c_dft(pieces.data() + begin * row, &one, &row, &count, d->kernel_d_fwd, d.handle, &status, nullptr);
    ASSERT_EQ(status, 0);
  }
  // In PERM order places 0 and 1 of each row hold R_0 and R_5. Both are real, so each of these
  // columns gets a real transform of length 7.
  for (const int64_t column : {0, 1}) {                            // the two real ones
    qor_dft_ry4_dz2_c_dft(pieces.data() + column, &row, &one, &one, next->kernel_d_fwd, next, &status, nullptr);
    ASSERT_EQ(status, 0);
  }
  // The remaining places pair up as real and imaginary parts of bins 1 to 4, so each pair is one
  // complex column; its stride of 12 still counts doubles.
  for (const int64_t column : {2, 4, 6, 8}) {
    qor_dft_ry4_dz2_r_dft(pieces.data() + column, &one, &row, &one, next->kernel_z_fwd, d.handle, &status, nullptr);
    ASSERT_EQ(status, 0);
  }
  EXPECT_TRUE(test::same(pieces, whole));
}

// A driver may call the entry of a descriptor in place with two arrays, of any strides.
template<class R> void expect_plane_from_elsewhere(const decltype(&qor_dft_ry4_xzzddft2d) plane) {
  // With these numbers half is 4, the input pitch is 9 complex numbers and the output pitch 8
  // reals. The input strides differ from those committed, and the entry has to follow the ones it
  // is given.
  constexpr int64_t n0 = 6, n1 = 5, half = n0 / 2 + 1, in_b = 2 * half + 1, two = 2, one = 1, out_b = 2 * half;
  test::descriptor d;
  const transform_case c{.lengths = {n0, n1}, .conjugate_even = dft_as_complex};
  ASSERT_EQ(test::make<R>(d, c, dft_real, {{1, half}, 0}, {{1, out_b}, 0}), 0);
  using T = complex_value<R>;
  std::vector<T> in(in_b * n1);
  in[2] = {1, 2};  // X_1, and with it X_5
  // The descriptor is in place, yet the entry receives two arrays; the copy shows that it leaves
  // its input unchanged.
  const std::vector<T> before = in;
  std::vector<R> out(out_b * n1);
  std::vector<char> work(d->max_workspace_bytes + 1);
  ASSERT_EQ(plane(in.data(), out.data(), &two, &in_b, &one, &out_b, d.handle, work.data()), 0);
  EXPECT_TRUE(test::same(in, before));
  for (int64_t i = 0; i < n0 * n1; ++i) {
    // Bin 1 and its conjugate add up to 2 cos(t) - 4 sin(t), for example 2 at i = 0 and -2 at i =
    // 3. Only frequency 0 of the other dimension is set, so all five rows are alike.
    const double turn = 2 * M_PI * double(i % n0) / n0;
    EXPECT_NEAR(out[i % n0 + i / n0 * out_b], 2 * std::cos(turn) - 4 * std::sin(turn), 1e-5) << i;
  }
}
TEST(Pieces, LeaveTheInputOfAPlaneAlone) {
  expect_plane_from_elsewhere<double>(qor_dft_ry4_xzzddft2d);
  expect_plane_from_elsewhere<float>(qor_dft_ry4_xccsdft2d);
}

// Half spectra of planes wait in PERM order between the passes of a backward
// transform out of place, and kernels read that.
TEST(Commit, GivesPlanesKernelsForWhatWaitsBetweenPasses) {
  for (const int64_t n : {8, 12, 64})
    for (const int32_t half : {dft_as_reals, dft_as_complex})
      for (const bool in_place : {true, false}) {
        test::descriptor d;
        static dft_backend* const engine[] = {&dft_default_backend_d_r2c_md, nullptr};
        // The spectrum is described once as reals and once as complex numbers; the kernels of the
        // nodes must expect the same order in both cases.
        const transform_case c{.lengths = {n, n}, .in_place = in_place, .conjugate_even = half, .backends = engine};
        const test::layout spectrum{{1, n / 2 + 1}, 0}, reals{{1, n + 2}, 0};
        ASSERT_EQ(test::make<double>(d, c, dft_real, half == dft_as_complex ? spectrum : reals, reals), 0);
        std::vector<double> x(n + 2), work(d->max_workspace_bytes / 8 + 8);
        // In place the kernels read R_{n/2} at place n, as in CCS; out of place they read it at
        // place 1, as in PERM. Either way the result must alternate between 1 and -1.
        x[in_place ? n : 1] = 1;                                     // the Nyquist frequency
        for (dft_descriptor* node = d.handle; node; node = node->next_node) {
          std::vector<double> y(n + 2);
          ASSERT_EQ(node->kernel_d_bwd(x.data(), y.data(), node, work.data()), 0);
          for (int64_t k = 0; k < n; ++k) ASSERT_NEAR(y[k], k % 2 ? -1 : 1, 1e-14) << n << ' ' << in_place;
        }
      }
}

// A vector that its kernel fails on is the last one that a piece touches; those before it are complete.
TEST(Pieces, EndWithTheFirstFailure) {
  static constexpr int64_t n = 6, count = 5, third = 2;
  static constexpr dft_node_kernel kernel = [](void* in, void* out, dft_descriptor* node, void*) -> int32_t {
    cdouble *const x = static_cast<cdouble*>(in), *const y = static_cast<cdouble*>(out);
    if (x[0].re == third) return 55;
    for (int64_t k = 0; k < node->length; ++k) y[k] = -x[k];
    return 0;
  };
  test::descriptor d;
  const transform_case c{.lengths = {n}};
  ASSERT_EQ(test::make<cdouble>(d, c, dft_complex, {{1}, n}, {{1}, n}), 0);
  for (const int64_t stride : {int64_t(1), int64_t(2), count}) {
    // With a stride of 5 the vectors are interleaved and element k of vector j lies at j + 5k.
    // Otherwise each vector follows the one before it, at a distance of 6 or 12.
    const int64_t distance = stride == count ? 1 : n * stride;
    std::vector<cdouble> x(count * n * 2);
    const auto at = [&](int64_t vector, int64_t k) -> cdouble& { return x[vector * distance + k * stride]; };
    // The real part names the vector, and the imaginary part shows by its sign whether the kernel
    // has written it.
    for (int64_t j = 0; j < count; ++j)
      for (int64_t k = 0; k < n; ++k) at(j, k) = {double(j), 1};
    int32_t status = 0;
    qor_dft_ry4_z2_c_dft(x.data(), &stride, &distance, &count, kernel, d.handle, &status, nullptr);
    EXPECT_EQ(status, 55);
    // Vectors 0 and 1 must be negated, while vectors 2, 3 and 4 keep an imaginary part of 1.
    for (int64_t j = 0; j < count; ++j)
      for (int64_t k = 0; k < n; ++k) EXPECT_EQ(at(j, k).im, j < third ? -1 : 1) << stride << ' ' << j;
  }
}

// A driver may cut columns into shares as it likes, also those that don't lie side by side.
TEST(Pieces, GiveAColumnTheSameBitsInEveryShare) {
  constexpr int64_t n0 = 8, n1 = 100;
  static dft_backend* const engine[] = {&dft_default_backend_s_c2c_md, nullptr};
  test::descriptor d;
  ASSERT_EQ(
      test::make<cfloat>(d, {.lengths = {n0, n1}, .backends = engine}, dft_complex, {{1, n0}, 0}, {{1, n0}, 0}), 0);
  const dft_node_kernel kernel = d->next_node->kernel_c_bwd;
  std::vector<char> work(d->max_workspace_bytes + 1);
  // First the columns lie side by side, then with an unused element between them.
  for (const int64_t between : {1, 2}) {
    const int64_t row = n0 * between;
    const auto x = test::inputs().vector<cfloat>(row * n1);
    std::vector<cfloat> whole = x, shares = x;
    int32_t status;
    qor_dft_ry4_c2_r_dft(whole.data(), &between, &row, &n0, kernel, d.handle, &status, work.data());
    // The shares of 5, 2 and 1 columns cover all eight. Rounding must not depend on how many
    // columns are handled together, as the results are compared bit by bit.
    for (const auto& [begin, count] : std::vector<std::pair<int64_t, int64_t>>{{0, 5}, {5, 2}, {7, 1}})
      qor_dft_ry4_c2_r_dft(
          shares.data() + begin * between, &between, &row, &count, kernel, d.handle, &status, work.data());
    EXPECT_TRUE(test::same(shares, whole)) << between;
  }
}

// A long vector computed by pieces, in each of the three layouts that they know.
template<class T>
void expect_long_vector(
    const decltype(&qor_dft_ry4_xz_4step_1_2) columns, const auto rows, dft_node_kernel dft_descriptor::* kernel) {
  constexpr int64_t n = 1 << 16, n1 = 256;
  test::descriptor d;
  const transform_case c{.lengths = {n}, .in_place = false, .forward_scale = 0.5};
  const test::layout l = test::filled({}, c.lengths);
  ASSERT_EQ(test::make<T>(d, c, dft_complex, l, l), 0);
  // The setting changes what the commit prepares, so the descriptor is committed again before its
  // plan is read.
  d->workspace = dft_avoid;
  ASSERT_EQ(qor_dft_dfticommitdescriptor(d.handle), 0);
  test::inputs random;
  const auto x = random.vector<T>(n);
  std::vector<T> input = x, whole(n);
  ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, input.data(), whole.data()), 0);

  // This is a copy, so changing workspace_mode below leaves the descriptor's own plan alone.
  dft_four_step_plan plan = *static_cast<dft_four_step_plan*>(d->four_step_plan);
  // The first 64 bytes are skipped: 4 elements in double and 8 in single. They make room for
  // negative indices, such as the -3 checked next.
  const T* const roots = static_cast<const T*>(plan.twiddles) + 64 / sizeof(T);  // exp(-i pi k^2 / 2n), from 0 on
  for (const int64_t k : {-3, 0, 3, 300}) {
    EXPECT_NEAR(roots[k].re, std::cos(M_PI * double(k * k) / (2 * n)), 1e-7) << k;
    EXPECT_NEAR(roots[k].im, -std::sin(M_PI * double(k * k) / (2 * n)), 1e-7) << k;
  }
  const dft_node_kernel k = plan.inner1->*kernel;
  std::vector<char> work(plan.inner1->workspace_bytes + 1);
  enum { through_matrix, to_rows, in_rows };
  // In the first layout the columns go through a padded matrix, in the second they are written as
  // rows, and in the third they already lie in rows and are transformed in place.
  for (const int layout : {through_matrix, to_rows, in_rows}) {
    std::vector<T> from = x, to(n1 * plan.ld2);
    if (layout == in_rows)                                         // columns that lie in rows already
      for (int64_t i = 0; i < n; ++i) from[i] = x[i % n1 * n1 + i / n1];
    plan.workspace_mode = layout != through_matrix;
    d->placement = layout == in_rows ? dft_in_place : dft_out_of_place;
    const int64_t in_step = layout == in_rows ? n1 : 1, out_step = layout == through_matrix ? 1 : n1;
    // The 256 columns are done in shares of 100, 100 and 56. Each call also gets the index of its
    // first column, because the roots it multiplies by depend on that index.
    for (int64_t begin = 0; begin < n1; begin += 100) {
      const int64_t count = std::min<int64_t>(100, n1 - begin);
      ASSERT_EQ(columns(d.handle, n1, n1, from.data() + begin * in_step, to.data() + begin * out_step, k, count,
                    work.data(), &plan, begin, 1),
          0);
    }
    // The in-place layout leaves its results in the input array, so the second pass has to work
    // there.
    std::vector<T>& between = layout == in_rows ? from : to;
    if (layout == through_matrix) {
      // The matrix has a pitch of ld2 and is transposed into the array it came from, so a copy is
      // needed to keep elements from being overwritten before they are read.
      const std::vector<T> matrix = to;
      for (int64_t i = 0; i < n; ++i) to[i] = matrix[i % n1 * plan.ld2 + i / n1];
    }
    // Only this pass is given the scale 0.5, the forward scale of the descriptor; applying it in
    // both passes would give 0.25.
    for (int64_t begin = 0; begin < n1; begin += 100)
      ASSERT_EQ(rows(between.data() + begin, n1, n1, plan.ld2, k, std::min<int64_t>(100, n1 - begin), plan.inner2,
                    work.data(), 0.5),
          0);
    // Cuts off whatever the padding left behind the n results, so the sizes agree for the
    // comparison.
    between.resize(n);
    EXPECT_TRUE(test::same(between, whole)) << layout;
  }
}

TEST(Pieces, BuildALongVector) {
  dft_descriptor* first;  // brings the memory hooks of the library under test
  ASSERT_EQ(qor_dft_ry4_dfti_create_dc1d(&first, 4, nullptr), 0);
  first->release(first);
  expect_long_vector<cdouble>(qor_dft_ry4_xz_4step_1_2, qor_dft_ry4_xz_4step_3, &dft_descriptor::kernel_z_fwd);
  expect_long_vector<cfloat>(qor_dft_ry4_xc_4step_1_2, qor_dft_ry4_xc_4step_3, &dft_descriptor::kernel_c_fwd);
}

TEST(Pieces, LeaveAColumnWithoutGapsAlone) {
  test::descriptor d;
  ASSERT_EQ(qor_dft_dfticreatedescriptor_d_1d(&d.handle, dft_complex, 12), 0);
  // The descriptor is never committed here, so the fields are filled in by hand before the plan is
  // built directly.
  d->length = 12, d->placement = dft_out_of_place;
  ASSERT_EQ(qor_dft_ry4_xz_init_data_1d_via_2d(d.handle, d.handle), 0);
  dft_four_step_plan plan = *static_cast<dft_four_step_plan*>(d->four_step_plan);
  std::vector<char> work(plan.inner1->workspace_bytes + 1);
  // The plan's own field serves as the counter, so both workspace modes, 0 and 1, are tried.
  for (plan.workspace_mode = 0; plan.workspace_mode < 2; ++plan.workspace_mode) {
    // The column is one contiguous vector whose bin 0 is 1 + 2 + 4 = 7. Being column 0, it is
    // multiplied by roots equal to 1.
    cdouble column[] = {{1, 0}, {2, 0}, {4, 0}}, result[32];
    ASSERT_EQ(qor_dft_ry4_xz_4step_1_2(
                  d.handle, plan.len1, 1, column, result, plan.inner1->kernel_z_fwd, 1, work.data(), &plan, 0, 1),
        0);
    EXPECT_EQ(result[0].re, 7);
    EXPECT_EQ(column[0].re, 1);
  }
}

// No kernel here waits for others, but the record of services offers it.
TEST(Threads, MayWaitForEachOther) {
  test::descriptor d;
  ASSERT_EQ(qor_dft_dfticreatedescriptor_d_1d(&d.handle, dft_complex, 8), 0);
  int64_t met = 0;
  const auto meet = [](dft_spin_barrier* barrier, int64_t index, int64_t n, void* met) -> int32_t {
    const std::atomic_ref arrivals(barrier->arrivals);
    // Each member arrives and then waits for the rest, so this ends only if all four run at the
    // same time; run one after another, the first would wait forever.
    for (++arrivals; arrivals < n;) std::this_thread::yield();
    // A single member writes the result, so the plain integer needs no synchronization among them.
    if (index == 0) *static_cast<int64_t*>(met) = n;
    // Only the last member fails, and its status must still come back from run_together.
    return index == n - 1 ? dft_not_served : dft_ok;
  };
  EXPECT_EQ(d->thread_services->run_together(4, meet, &met), dft_not_served);
  EXPECT_EQ(met, 4);
}

TEST(Threads, MayCommitAndComputeAtOnce) {
  test::descriptor shared;
  const transform_case c{.lengths = {60, 50}};
  const test::layout l = test::filled({}, c.lengths);
  ASSERT_EQ(test::make<cdouble>(shared, c, dft_complex, l, l), 0);
  test::inputs random;
  const auto x = random.vector<cdouble>(3000);
  std::vector<cdouble> want = x;
  qor_dft_dfticomputeforward(shared.handle, want.data());
  std::vector<std::thread> threads;
  std::atomic<int> wrong{0};
  // Threads with an even number share one committed descriptor, while those with an odd number
  // create, commit and free their own in each round.
  for (int t = 0; t < 8; ++t)
    threads.emplace_back([&, t] {
      for (int round = 0; round < 20; ++round) {
        dft_descriptor* own = shared.handle;
        if (t % 2) {
          // This call takes the lengths slowest first, the transform case fastest first, so {50,
          // 60} is the same transform as {60, 50} above and must give the same bits.
          const int64_t lengths[] = {50, 60};
          qor_dft_dfticreatedescriptor_d_md(&own, dft_complex, 2, lengths);
          qor_dft_dfticommitdescriptor(own);
        }
        std::vector<cdouble> y = x;
        // A failed computation or a wrong result adds one to the atomic counter, so the threads
        // need no assertions of their own.
        wrong += qor_dft_dfticomputeforward(own, y.data()) != 0 || !test::same(y, want);
        if (t % 2) qor_dft_dftifreedescriptor(&own);
      }
    });
  for (std::thread& t : threads) t.join();
  EXPECT_EQ(wrong, 0);
}

// Rows that lie far apart are written past the caches, where they stand on 16
// bytes. Pages that nobody touches cost nothing.
TEST(Pieces, ScatterOverMoreThanTheCachesHold) {
  // An element takes 8 bytes, so rows that are 2^22 elements apart lie 32 MiB apart.
  constexpr int64_t length = 5, count = 11, pitch = 8, far = 1 << 22;
  test::inputs random;
  const auto rows = random.vector<cfloat>(count * pitch);
  const std::unique_ptr<cfloat, void (*)(void*)> array(
      static_cast<cfloat*>(std::calloc(length * (far + 1) + 2, sizeof(cfloat))), std::free);
  ASSERT_NE(array, nullptr);
  // The odd stride moves each row another 8 bytes, so successive rows alternate between standing
  // on 16 bytes and not. The two starts choose which kind comes first.
  for (const int64_t stride : {far, far + 1})
    for (const int64_t begins : {1, 2}) {
      cfloat* const to = array.get() + begins;
      // Element i of vector j goes to place j of row i. The vectors are 8 apart but only 5 long,
      // so three elements of each must not be copied.
      qor_dft_ry4_scatter_c_c(length, count, rows.data(), pitch, to, stride, 1);
      for (int64_t i = 0; i < length; ++i) {
        for (int64_t j = 0; j < count; ++j)
          ASSERT_TRUE(test::same(to[i * stride + j], rows[j * pitch + i]))
              << stride << ' ' << begins << ' ' << i << ' ' << j;
        // For row 0 this reads to[-1], which exists because the start is at least 1.
        ASSERT_TRUE(test::same(to[i * stride - 1], cfloat{})) << "before row " << i;
        ASSERT_TRUE(test::same(to[i * stride + count], cfloat{})) << "after row " << i;
        // The next start or stride may use neighbouring places, and the checks beside the rows
        // rely on finding zeros there.
        std::fill_n(to + i * stride, count, cfloat{});
      }
    }
}

}  // namespace
}  // namespace qor
