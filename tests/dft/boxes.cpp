// Planes and boxes that divide their work among threads themselves.
#include "backend_case.h"
#include "dft/dim_list.h"

namespace qor {
using namespace dft;

namespace {

using test::real_case;
using test::transform_case;

// Rank must equal the number of lengths in each shape, since the gap layout below indexes the
// lengths by it. The two scales differ, so a mix-up of directions would change the results.
template<class T, int Rank> void check_complex(const std::vector<std::vector<int64_t>>& shapes) {
  for (const auto& lengths : shapes)
    for (const bool in_place : {true, false})
      for (const int32_t threads : {1, 8}) {
        transform_case c{.lengths = lengths,
            .in_place = in_place,
            .forward_scale = 0.5,
            .backward_scale = 0.25,
            .threads = threads,
            .backends = test::only<complex_box<T, Rank>>};
        test::check<T>(c, test::named(c));
        // Gaps between rows, planes and transforms: some threads share what doesn't go round.
        const auto with_gaps = [&](int64_t gap) {
          // Each stride adds the gap to the extent below it. For {17, 9, 10} and a gap of 1 the
          // strides are 1, 18 and 163, the distance is 1631, and the data begins at element 1.
          test::layout l{{1}, 0, gap};
          for (int k = 1; k < Rank; ++k) l.strides.push_back(l.strides[k - 1] * lengths[k - 1] + gap);
          l.distance = l.strides[Rank - 1] * lengths[Rank - 1] + gap;
          return l;
        };
        // Three transforms don't divide evenly among 8 threads. The input has gaps of 1 and the
        // output gaps of 2, so the two sides differ in all strides but the first.
        c.howmany = threads == 1 ? 2 : 3, c.in = with_gaps(1), c.out = with_gaps(2);
        test::check<T>(c, test::named(c) + ", gaps");
      }
}

TEST(ComplexBoxes, AgreeWithDirectSums) {
  // 66 and 130 have plans for adjacent vectors; rows of 130 don't fit on the stack.
  check_complex<cdouble, 3>({{17, 9, 10}, {36, 20, 18}, {9, 66, 11}, {10, 9, 130}});
  check_complex<cfloat, 3>({{17, 9, 10}, {36, 20, 18}});
  check_complex<cdouble, 4>({{16, 9, 10, 11}}), check_complex<cfloat, 4>({{9, 10, 11, 16}});
}

template<class R, int Rank> void check_real(const std::vector<std::vector<int64_t>>& shapes) {
  for (const auto& lengths : shapes)
    for (const bool in_place : {true, false})
      for (const int32_t threads : {1, 8}) {
        // Planes keep both scales at 1 because the plane back end leaves scaled work to the
        // engine, as the "scaled" case below shows; boxes of three axes take scales.
        const real_case c{.lengths = lengths,
            .half = dft_as_complex,
            .in_place = in_place,
            .threads = threads,
            .forward_scale = Rank == 2 ? 1 : 0.5,
            .backward_scale = Rank == 2 ? 1 : 0.25,
            .backends = test::only<real_box<R, Rank>>};
        test::check<R>(c, test::name_of(c));
      }
}

TEST(RealBoxes, AgreeWithDirectSums) {
  // The first length is even in all of these shapes: the table below expects a plane with odd rows
  // to go to the engine.
  check_real<double, 2>({{16, 16}, {18, 17}, {22, 40}, {128, 130}}), check_real<float, 2>({{16, 16}, {250, 66}});
  check_real<double, 3>({{16, 9, 10}, {10, 16, 9}, {36, 20, 18}, {18, 11, 66}});
  check_real<float, 3>({{16, 9, 10}, {36, 20, 18}});
}

// Descriptors as an application makes them, who takes them, and the threads that are left of those allowed.
TEST(Boxes, TakeWhatIsTheirs) {
  using strides = std::vector<int64_t>;
  dft_backend* const engine = &dft_default_backend_d_c2c_md;
  dft_backend* const real_engine = &dft_default_backend_d_r2c_md;
  dft_backend *const box = &backend<complex_box<cdouble, 3>>::record,
                     *const box4 = &backend<complex_box<cdouble, 4>>::record,
                     *const plane = &backend<real_plane<double>>::record,
                     *const real = &backend<real_box<double, 3>>::record;
  // Who takes a shape depends on threads as well: {9, 16, 10} goes to the engine with one thread
  // and to the box with two. The threads left may be fewer than allowed: {12, 9, 20} keeps 9 of
  // 16. For real planes the strides decide which directions have room: 16 reals need rows at least
  // 16 apart, their half spectrum 16 / 2 + 1 = 9 complex values.
  const struct {
    const char* what;
    std::vector<int64_t> lengths;
    int32_t threads;
    dft_backend* taker;
    int32_t threads_left = 0;             // 0: not asked
    strides in = {}, out = {};
    int32_t half = dft_as_complex, packed = dft_ccs;
    bool in_place = false;
    double scale = 1;
  } cases[] = {
      {"short box", {9, 16, 10}, 1, engine},
      {"short box, threads", {9, 16, 10}, 2, box, 2},
      {"longer box", {17, 9, 9}, 1, box, 1},
      {"threads by lines", {12, 9, 20}, 16, box, 9},
      {"turned output", {17, 9, 10}, 1, engine, 0, {1, 17, 153}, {1, 170, 17}},
      {"eight", {32, 8, 32}, 8, engine},
      {"short, four axes", {9, 9, 9, 15}, 1, engine},
      {"four axes", {9, 16, 9, 9}, 1, box4, 1},
      {"four axes, threads", {9, 9, 9, 9}, 3, box4, 3},
      {"rows forward", {16, 20}, 8, plane, 1, {1, 16}, {1, 9}},
      {"rows backward", {16, 20}, 8, plane, 1, {1, 9}, {1, 16}},
      {"both ways", {16, 20}, 1, plane, 1, {1, 16}, {1, 16}},
      {"both but for an odd stride", {16, 20}, 1, real_engine, 0, {1, 17}, {1, 17}},
      {"rows too close", {16, 20}, 1, real_engine, 0, {1, 9}, {1, 15}},
      {"odd rows", {17, 20}, 1, real_engine, 0, {1, 17}, {1, 9}},
      {"scaled", {16, 20}, 1, real_engine, 0, {1, 16}, {1, 9}, dft_as_complex, dft_ccs, false, 2},
      {"in place", {16, 20}, 1, plane, 1, {1, 18}, {1, 9}, dft_as_complex, dft_ccs, true},
      {"large plane", {2048, 512}, 8, plane, 8, {1, 2048}, {1, 1025}},
      {"real box", {10, 9, 9}, 1, real_engine, 0, {1, 10, 90}, {1, 6, 54}},
      {"real box, threads", {10, 9, 9}, 16, real, 9, {1, 10, 90}, {1, 6, 54}},
      {"scaled box", {16, 9, 9}, 1, real, 1, {1, 16, 144}, {1, 9, 81}, dft_as_complex, dft_ccs, false, 2},
      {"half as reals", {16, 9, 9}, 1, real, 1, {1, 16, 144}, {1, 16, 144}, dft_as_reals},
  };
  for (const auto& c : cases) {
    test::descriptor d;
    // The table has no column for the domain; it follows from the expected taker, so a new real
    // back end has to be added here too.
    const bool real_data = c.taker == plane || c.taker == real || c.taker == real_engine;
    const transform_case settings{.lengths = c.lengths,
        .in_place = c.in_place,
        .conjugate_even = c.half,
        .packed = c.packed,
        .forward_scale = c.scale,
        .threads = c.threads};
    ASSERT_EQ(test::make<cdouble>(d, settings, real_data ? dft_real : dft_complex, test::filled({c.in, 0}, c.lengths),
                  test::filled({c.out, 0}, c.lengths)),
        0)
        << c.what;
    // The default engine's own marks differ.
    if (c.taker == engine || c.taker == real_engine) {
      // For the engine it is enough that none of the four box records was chosen.
      for (const dft_backend* other : {box, box4, plane, real}) EXPECT_NE(d->backend, other) << c.what;
    } else {
      EXPECT_EQ(d->backend, c.taker) << c.what;
    }
    // A 0 in the table means that the thread count is not checked.
    if (c.threads_left) { EXPECT_EQ(d->thread_count, c.threads_left) << c.what; }
    EXPECT_EQ(d->data_arg_count, c.in_place ? 1 : 2) << c.what;
  }
  // Nobody knows rows of rows of transforms but where storage is split.
  test::descriptor batches;
  const test::layout dense = test::filled({}, {20, 20, 20});
  ASSERT_EQ(test::make<cdouble>(batches, {.lengths = {20, 20, 20}}, dft_complex, dense, dense), 0);
  // Two cubes of 20 * 20 * 20 = 8000 elements make a row, and three rows begin 20000 apart, so
  // nothing overlaps. The refusal comes from having two batch dimensions and not from the
  // distances.
  dft_dim rows[] = {{2, 8000, 8000, 0, 0}, {3, 20000, 20000, 0, 0}};
  const dft_dim_list two{2, rows};
  ASSERT_EQ(dft_dim_list_copy(&batches->internal_batch, &two, 0, nullptr), 0);
  EXPECT_EQ(batches->param_ops->commit_prepared(batches.handle), dft_invalid);
  // In place, rows of both sides must begin together, or the engine's answer counts.
  test::descriptor d;
  const test::layout l = test::filled({}, {16, 9, 9});
  EXPECT_EQ(test::make<double>(d, {.lengths = {16, 9, 9}}, dft_real, l, l), dft_not_served);
}

TEST(RealBoxes, RefuseTheDirectionThatHasNoRoom) {
  test::descriptor d;
  const transform_case c{.lengths = {16, 20},
      .in_place = false,
      .conjugate_even = dft_as_complex,
      .backends = test::only<real_plane<double>>};
  // Real rows are 16 apart and rows of the half spectrum 9. Backward, the same strides would put
  // rows of 16 reals only 9 apart, where they would overwrite each other.
  ASSERT_EQ(test::make<double>(d, c, dft_real, {{1, 16}, 0}, {{1, 9}, 0}), 0);
  std::vector<double> x(400, 1), y(400, 5);
  EXPECT_EQ(qor_dft_dfticomputebackward(d.handle, x.data(), y.data()), dft_invalid);
  // The refused call must not have written to the output, which still holds its 5.
  EXPECT_EQ(y[0], 5);
  EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), nullptr), dft_invalid);
  EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), y.data()), 0);
  // Element 0 of the spectrum is the plain sum of the input: 16 * 20 ones give 320.
  EXPECT_EQ(y[0], 320);
}

// Where the half is stored as reals, a box writes complex values all the same, and counts in them.
TEST(RealBoxes, CountHalvesInComplexValues) {
  // The output strides 16 and 160 are the same for both kinds of storage. Counted in complex
  // values, the last one written is 8 + 9 * 16 + 8 * 160 = 1432, within the 1440 provided.
  const std::vector<int64_t> lengths{16, 10, 9};
  const test::layout reals = test::filled({}, lengths), half{{1, 16, 160}, 0};
  test::inputs random;
  auto x = random.vector<double>(16 * 90);
  std::vector<cdouble> results[2];
  for (const int32_t storage : {dft_as_complex, dft_as_reals}) {
    test::descriptor d;
    const transform_case c{
        .lengths = lengths, .in_place = false, .conjugate_even = storage, .backends = test::only<real_box<double, 3>>};
    ASSERT_EQ(test::make<double>(d, c, dft_real, reals, half), 0);
    // The comparison serves as an index: 0 for storage as complex values, 1 for storage as reals.
    // Both arrays start as zeros, so the places between rows compare equal as well.
    auto& y = results[storage == dft_as_reals];
    y.resize(16 * 90);
    ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), y.data()), 0);
  }
  EXPECT_TRUE(test::same(results[0], results[1]));
}

TEST(Boxes, SurviveEveryFailedAllocation) {
  // Each shape has an axis of 130, so that rows too long for the stack bring further requests for
  // memory, and 4 threads are allowed in all of them.
  const struct {
    transform_case c;
    int32_t domain;
  } settings[] = {{{.lengths = {17, 20, 130}, .threads = 4}, dft_complex},
      {{.lengths = {9, 130, 10, 11}, .threads = 4}, dft_complex},
      {{.lengths = {130, 200}, .in_place = false, .conjugate_even = dft_as_complex, .threads = 4}, dft_real},
      {{.lengths = {32, 20, 130}, .in_place = false, .conjugate_even = dft_as_complex, .threads = 4}, dft_real}};
  // 2^18 = 262144 values hold the largest shape, 9 * 130 * 10 * 11 = 128700. The complex cases use
  // the default placement, the real ones write their half spectrum to y.
  std::vector<cdouble> x(1 << 18, cdouble{1, 0}), y(1 << 18);
  for (const auto& [c, domain] : settings) {
    const test::layout l = test::filled({}, c.lengths);
    test::refuse_each_allocation(
        test::named(c),
        [&, &c = c, domain = domain](test::descriptor& d) { return test::make<cdouble>(d, c, domain, l, l); },
        [&](test::descriptor& d) { return qor_dft_dfticomputeforward(d.handle, x.data(), y.data()); });
  }
}

}  // namespace
}  // namespace qor
