// Back ends one by one: each computes through a list of its own.
#include "dft/backends/lists.h"

#include "backend_case.h"
#include "dft/backends/threads.h"
#include "dft/dim_list.h"
#include "dft/inner.h"
#include "primitives/pum_dft.h"

namespace qor {
using namespace dft;
using namespace primitives;

namespace {

using test::named;
using test::only;
using test::real_case;
using test::transform_case;

// The callback gets half-open ranges [k, end) and raises one counter per item, so a skipped item
// would stay at 0 and one handed out twice would reach 2. The counters are atomic because shares
// may run on several threads at once.
TEST(Backends, ShareEachItemOnceAndTellAFailure) {
  test::descriptor d;
  const test::layout l = test::filled({}, {64});
  ASSERT_EQ(test::make<cdouble>(d, {.lengths = {64}, .threads = 8}, dft_complex, l, l), 0);
  // The sizes cover no work at all, a single item, fewer items than threads (5 on 8) and many more
  // items than threads.
  for (const int64_t n : {0, 1, 5, 1000})
    for (const int64_t threads : {1, 8}) {
      std::vector<std::atomic<int>> runs(n);
      // Just the range that ends at n reports a failure; the others return dft_ok. The caller must
      // still get the failure, and the counters must show that the other shares ran as well.
      const auto count = [&](int64_t k, int64_t end) {
        for (; k < end; ++k) ++runs[k];
        return int32_t(end == n ? dft_not_served : dft_ok);
      };
      // With n = 0 the answer must be dft_ok. A callback run on an empty range would see end == n
      // and return dft_not_served, so in_shares must not pass on such a call.
      EXPECT_EQ(in_shares(d.handle, threads, n, count), n ? dft_not_served : dft_ok);
      for (const auto& r : runs) EXPECT_EQ(r, 1) << n << " items on " << threads;
    }
}

TEST(Backends, HaveDescriptorsOfTheirOwn) {
  // Nothing is computed through this descriptor. It is made first for what making it leaves in
  // place, and the inner descriptor below is built afterwards.
  test::descriptor fills_the_thread_services;
  const test::layout l = test::filled({}, {12});
  ASSERT_EQ(test::make<cdouble>(fills_the_thread_services, {.lengths = {12}}, dft_complex, l, l), 0);
  dft_descriptor* d = nullptr;
  // Forward and backward sums one after the other multiply the data by the length. With 12
  // elements the backward scale of 1/12 takes that out again, so z can be compared with x
  // directly.
  ASSERT_EQ(make_inner<double>(&d, {.length = 12, .backward_scale = 1 / 12., .name = "R2C_1D_E|f"}), 0);
  // The name has exactly ten characters. The string is built from a pointer and a count, so the
  // comparison needs no terminator after them.
  EXPECT_EQ(std::string(d->name, 10), "R2C_1D_E|f");
  test::inputs random;
  const auto x = random.vector<cdouble>(12);
  std::vector<cdouble> y = x, z(12);
  EXPECT_EQ(inner_kernel<forward>(y.data(), y.data(), d, nullptr), 0);   // out of place, and yet one array
  // This call reads the forward result from y and writes to a second array, so the same inner
  // descriptor is used once on one array and once on two.
  EXPECT_EQ(inner_kernel<backward>(y.data(), z.data(), d, nullptr), 0);
  for (int k = 0; k < 12; ++k) EXPECT_NEAR(z[k].re, x[k].re, 1e-15);
  // The inner descriptor is held by a plain pointer, not by a test::descriptor, so it has to be
  // released by hand.
  release_inner(d);
}

// ---- each of them alone

template<class T, int Rank> void check_small_grids() {
  using R = real_of<T>;
  // Edge lengths run from 1 to 16 and then jump straight to 32: at n == 16 the step yields 32, and
  // 33 ends the loop.
  for (int64_t n = 1; n <= 32; n = n == 16 ? 32 : n + 1)
    for (const bool in_place : {true, false}) {
      const std::vector<int64_t> lengths(Rank, n);
      // Rows lie apart, and the data begins 2 elements into the array. In a plane with n = 4 the
      // strides are 1 and 7 and the distance is 4 * 7 = 28; in a cube they are 1, 5 and 25 with a
      // distance of 100. The distance has to follow the last stride, or transforms would run into
      // each other.
      const test::layout wide{
          Rank == 2 ? std::vector{int64_t(1), n + 3} : std::vector{int64_t(1), n + 1, n * n + n + 5},
          Rank == 2 ? n * n + 3 * n : n * n * n + n * n + 5 * n, 2};
      for (const bool gaps : {false, true}) {
        transform_case c{.lengths = lengths, .in_place = in_place, .backends = only<small_grid<T, Rank>>};
        // Three transforms are offered to 8 threads, so there are more threads than transforms.
        // The output differs from the input in distance and offset, which shows whether each side
        // is addressed by its own layout.
        if (gaps) c.howmany = 3, c.threads = 8, c.in = wide, c.out = {wide.strides, wide.distance + 1, 1};
        // A complex descriptor drops axes of length 1.
        if (n > 1) test::check<T>(c, named(c));
      }
      // One transform runs on a single thread, three run with 8 allowed. Both scales stay 1 for
      // the real grids.
      for (const int32_t howmany : {1, 3}) {
        const real_case c{.lengths = lengths,
            .half = dft_as_complex,
            .in_place = in_place,
            .howmany = howmany,
            .threads = howmany == 1 ? 1 : 8,
            .forward_scale = 1,
            .backward_scale = 1,
            .backends = only<small_grid<R, Rank>>};
        test::check<R>(c, test::name_of(c));
      }
    }
}

TEST(SmallGrids, AgreeWithDirectSums) {
  // The comma joins two separate calls, one for planes and one for cubes; both run, from left to
  // right.
  check_small_grids<cdouble, 2>(), check_small_grids<cdouble, 3>();
  check_small_grids<cfloat, 2>(), check_small_grids<cfloat, 3>();
}

template<class T> void check_vectors() {
  using R = real_of<T>;
  for (const int64_t n : {1, 2, 12, 31, 64, 127, 360}) {
    // 1/n in one direction, or 1/sqrt(n) in both, makes a round trip give back its input; the pair
    // {1, 1} leaves both sums unscaled.
    const double by_n = 1 / double(n), by_root = 1 / std::sqrt(double(n));
    const std::pair<double, double> scales[] = {{1, 1}, {by_n, 1}, {1, by_n}, {by_root, by_root}};
    for (const bool in_place : {true, false})
      for (const int64_t howmany : {1, 5}) {
        // The pair is picked by remainder so that the loops needn't grow fourfold. For n = 64 in
        // place with one vector, (64 + 1 + 1) % 4 = 2 gives {1, 1/n}; out of place it is 1 and
        // gives {1/n, 1}. Counts of 1 and 5 leave the same remainder and so share a pair. Taken
        // over the whole list of lengths, all four pairs occur.
        const auto [fwd, bwd] = scales[(n + howmany + in_place) % 4];
        const std::vector<int64_t> one{1};
        // The distances leave 3 free elements between input vectors and 2 between output vectors,
        // so a mix-up of the two sides changes which elements are read or written.
        const transform_case c{.lengths = {n},
            .howmany = howmany,
            .in = {one, n + 3},
            .out = {one, n + 2},
            .in_place = in_place,
            .forward_scale = fwd,
            .backward_scale = bwd,
            .threads = 8,
            .backends = only<vectors<T>>};
        test::check<T>(c, named(c));
        for (const int32_t half : {dft_as_complex, dft_as_reals}) {
          // The real case takes the same pair of scales, once for each way of storing the half
          // spectrum. It names no thread count and keeps the default of real_case.
          const real_case r{.lengths = {n},
              .half = half,
              .in_place = in_place,
              .howmany = howmany,
              .forward_scale = fwd,
              .backward_scale = bwd,
              .backends = only<vectors<R>>};
          test::check<R>(r, test::name_of(r));
        }
      }
  }
}

TEST(Vectors, AgreeWithDirectSums) {
  check_vectors<cdouble>(), check_vectors<cfloat>();
  // 4096 is the last length that this back end takes: the table in AreTriedInOrder expects 4097 to
  // go elsewhere.
  test::check<cdouble>(
      transform_case{.lengths = {4096}, .in_place = false, .backends = only<vectors<cdouble>>}, "the longest");
}

// Callers who bring their own memory bring a workspace, too: it holds what the primitive layer asks for, and not a byte
// more. What others pass there is theirs.
TEST(Vectors, KeepWithinTheCallersWorkspace) {
  test::descriptor d;
  // The two transforms of 4096 elements lie one behind the other and match the 8192 random values
  // made below.
  const test::layout l = test::filled({}, {4096});
  ASSERT_EQ(test::make<cdouble>(d, {.lengths = {4096}, .howmany = 2}, dft_complex, l, l), 0);
  pum_dft_spec* spec;
  int32_t bytes;
  ASSERT_EQ(pum_dft_z_init(&spec, 4096, pum_unscaled, 0) | pum_dft_z_get_buffer_size(spec, &bytes), 0);
  // The specification was needed just for the size it reports. It is freed here, while `bytes`
  // stays in use as the bound for the checks below.
  pum_dft_z_free(spec);
  test::inputs random;
  const auto x = random.vector<cdouble>(8192);
  std::vector<cdouble> own = x, given = x;
  // Each byte holds 7, and there are 8192 more than the primitive layer asks for, so that a write
  // past the end changes a known pattern and still lands in memory the test owns.
  std::vector<char> workspace(bytes + 8192, 7);
  const std::vector<char> untouched = workspace;
  // No create_config has been set yet, so the last argument counts as the caller's own business:
  // the results must be right and the workspace must keep all its bytes.
  ASSERT_EQ(d->compute_forward(d.handle, own.data(), nullptr, nullptr, nullptr, workspace.data()), 0);
  EXPECT_EQ(workspace, untouched);
  dft_create_config brings_memory{};
  d->create_config = &brings_memory;
  // The counter is read after the first computation, so that only requests made by the second one
  // can change it. With a create_config in place that call must get by without a single
  // allocation.
  const int64_t requests = core::qor_test_allocations();
  ASSERT_EQ(d->compute_forward(d.handle, given.data(), nullptr, nullptr, nullptr, workspace.data()), 0);
  EXPECT_EQ(core::qor_test_allocations(), requests);
  EXPECT_TRUE(test::same(given, own));
  // The 64 bytes directly behind `bytes` are left out of the check; the 8128 after them must all
  // still be 7.
  EXPECT_TRUE(std::all_of(workspace.begin() + bytes + 64, workspace.end(), [](char c) { return c == 7; }));
}

// Parts apart, any strides, scales and threads.
template<class T> void check_split() {
  // Layouts read as strides, distance and offset. In the second case 70 vectors stand side by side
  // at distance 1 under a stride of 71, so each row has one free place, and the input begins at
  // element 3. The last case has an axis of length 1 between longer ones.
  const transform_case cases[] = {{.lengths = {100}, .howmany = 40, .forward_scale = 0.01, .threads = 8},
      {.lengths = {17}, .howmany = 70, .in = {{71}, 1, 3}, .out = {{1}, 19, 2}, .in_place = false, .forward_scale = 2},
      {.lengths = {16}, .howmany = 9, .in = {{1}, 18}, .out = {{3}, 49}, .in_place = false, .backward_scale = 0.5},
      {.lengths = {12, 9}, .in = {{2, 25}, 300}, .forward_scale = 0.25},
      {.lengths = {12, 9}, .howmany = 5, .out = {{50, 5}, 1}, .in_place = false, .backward_scale = 1 / 12.},
      {.lengths = {40, 41}, .howmany = 6, .threads = 8},
      {.lengths = {5, 6, 7}, .howmany = 2, .in = {{1, 8, 50}, 360, 1}, .threads = 8},
      {.lengths = {7, 1, 8, 3}, .in_place = false, .forward_scale = 3, .backward_scale = 4}};
  for (transform_case c : cases) {
    c.complex_storage = dft_split;
    // The number of lengths as written decides which back end is asked for: one axis goes to
    // split_vectors, several go to split_axes.
    c.backends = c.lengths.size() == 1 ? only<split_vectors<real_of<T>>> : only<split_axes>;
    test::check<T>(c, named(c) + ", split");
  }
}
TEST(SplitStorage, AgreesWithDirectSums) { check_split<cdouble>(), check_split<cfloat>(); }

// Callers may describe more than one row of transforms, and commit that as it stands.
TEST(SplitStorage, TakesRowsOfRowsOfTransforms) {
  for (const bool in_place : {true, false}) {
    test::descriptor d;
    const test::layout l = test::filled({}, {6});
    ASSERT_EQ(
        test::make<cdouble>(d, {.lengths = {6}, .in_place = in_place, .complex_storage = dft_split}, dft_complex, l, l),
        0);
    // Each entry gives a count, an input stride and an output stride: 3 transforms side by side,
    // in 4 rows. In place both strides must agree. The last input element is 2 * 7 + 3 * 30 + 5 =
    // 109, which fits into the 120 allocated.
    dft_dim batch[] = {{3, 7, in_place ? 7 : 6, 0, 0}, {4, 30, in_place ? 30 : 20, 0, 0}};
    const dft_dim_list two{2, batch};
    // The batch is replaced after the descriptor has been made, so it must be committed again
    // before computing; commit_prepared does so with the batch as it stands.
    ASSERT_EQ(dft_dim_list_copy(&d->internal_batch, &two, 0, nullptr), 0);
    ASSERT_EQ(d->param_ops->commit_prepared(d.handle), 0);
    test::inputs random;
    const auto re = random.vector<double>(120), im = random.vector<double>(120);
    std::vector<double> x = re, y = im, to_x(120), to_y(120);
    ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), y.data(), to_x.data(), to_y.data()), 0);
    for (int64_t i = 0; i < 12; ++i) {
      // The remainder walks along a row and the quotient picks the row. Transform 7 is number 1 of
      // row 2: it begins at 7 + 60 = 67 in the input and, out of place, at 6 + 40 = 46 in the
      // output.
      const int64_t from = i % 3 * batch[0].input_stride + i / 3 * batch[1].input_stride,
                    to = i % 3 * batch[0].output_stride + i / 3 * batch[1].output_stride;
      std::vector<test::value> want(6);
      for (int k = 0; k < 6; ++k) want[k] = {re[from + k], im[from + k]};
      // The sign -1 in the exponent is that of the forward direction. The expected values come
      // from `re` and `im`, which stay intact even when x and y are overwritten.
      want = test::direct_transform(want, {6}, -1);
      for (int k = 0; k < 6; ++k) {
        // In place the results stand in x and y, and the two output arrays passed to the call are
        // not looked at.
        ASSERT_NEAR((in_place ? x : to_x)[to + k], double(want[k].real()), 1e-13) << i;
        ASSERT_NEAR((in_place ? y : to_y)[to + k], double(want[k].imag()), 1e-13) << i;
      }
    }
  }
}

// ---- who takes what

struct taker {
  const char* what;
  int32_t domain;
  transform_case c;
  const dft_backend* record;  // null: nobody, and the status is `threads`
  int32_t threads;  // afterwards
  test::layout in = {}, out = {};
};

TEST(Backends, AreTriedInOrder) {
  // A lambda's template argument is awkward to name in a call, so the type travels in an empty
  // std::type_identity value, from which the lambda deduces B and returns the address of that back
  // end's record.
  const auto record = []<class B>(std::type_identity<B>) { return &backend<B>::record; };
#define BY(...) record(std::type_identity<__VA_ARGS__>{})
  // The last number is the thread count left after the commit, not the one allowed. With 8
  // allowed, 12 vectors of 64 are left with 1 thread and 100 vectors of 4096 with all 8, while
  // three small planes get 3, one for each. A scale of 0.01 is 1/100 for length 100: the vector
  // back end takes it in one direction but not in both.
  const taker takers[] = {
      {"short vector", dft_complex, {.lengths = {4096}, .threads = 8}, BY(vectors<cdouble>), 1},
      {"many of them", dft_complex, {.lengths = {64}, .howmany = 12, .threads = 8}, BY(vectors<cdouble>), 1},
      {"more of them", dft_complex, {.lengths = {256}, .howmany = 5, .threads = 8}, BY(vectors<cdouble>), 1},
      {"very many", dft_complex, {.lengths = {4096}, .howmany = 100, .threads = 8}, BY(vectors<cdouble>), 8},
      {"scales of a specification", dft_complex, {.lengths = {100}, .forward_scale = 0.01}, BY(vectors<cdouble>), 1},
      {"other scales", dft_complex, {.lengths = {100}, .forward_scale = 0.01, .backward_scale = 0.01}, nullptr, 0},
      {"long vector", dft_complex, {.lengths = {4097}}, nullptr, 0},
      {"strides", dft_complex, {.lengths = {100}}, nullptr, 0, {{2}, 200}, {{2}, 200}},
      {"offset", dft_complex, {.lengths = {100}}, nullptr, 0, {{1}, 100, 1}, {{1}, 100}},
      {"real vector", dft_real, {.lengths = {4096}, .threads = 8}, BY(vectors<double>), 1},
      {"real vectors, one thread", dft_real, {.lengths = {30}, .howmany = 8}, BY(vectors<double>), 1},
      {"real vectors, more threads", dft_real, {.lengths = {30}, .howmany = 8, .threads = 2}, nullptr, 0},
      {"PERM order", dft_real, {.lengths = {30}, .packed = dft_perm}, nullptr, 0},
      {"small plane", dft_complex, {.lengths = {32, 32}, .threads = 8}, BY(small_plane<cdouble>), 1},
      {"three small planes", dft_complex, {.lengths = {5, 5}, .howmany = 3, .threads = 8}, BY(small_plane<cdouble>), 3},
      {"an axis of length 1", dft_complex, {.lengths = {8, 1, 8}}, BY(small_plane<cdouble>), 1},
      {"unequal plane", dft_complex, {.lengths = {16, 17}}, nullptr, 0},
      {"plane of 20", dft_complex, {.lengths = {20, 20}}, nullptr, 0},
      {"scaled plane", dft_complex, {.lengths = {8, 8}, .forward_scale = 0.5}, BY(small_plane<cdouble>), 1},
      {"small cube", dft_complex, {.lengths = {15, 15, 15}, .threads = 8}, BY(small_cube<cdouble>), 1},
      {"cube of 16, one thread", dft_complex, {.lengths = {16, 16, 16}}, BY(small_cube<cdouble>), 1},
      {"two of them", dft_complex, {.lengths = {16, 16, 16}, .howmany = 2, .threads = 8}, BY(small_cube<cdouble>), 2},
      {"split vectors", dft_complex, {.lengths = {5000}, .complex_storage = dft_split, .threads = 3},
          BY(split_vectors<double>), 3},
      {"split plane", dft_complex, {.lengths = {8, 8}, .complex_storage = dft_split, .threads = 3}, BY(split_axes), 3},
      {"split, one axis in truth", dft_complex, {.lengths = {1, 8}, .complex_storage = dft_split},
          BY(split_vectors<double>), 1},
  };
#undef BY
  for (const taker& t : takers) {
    test::descriptor d;
    ASSERT_EQ(
        test::make<cdouble>(d, t.c, t.domain, test::filled(t.in, t.c.lengths), test::filled(t.out, t.c.lengths)), 0)
        << t.what;
    const bool split = t.c.complex_storage == dft_split;
    // Where no record is named, the test asks only that the chosen back end, if there is one, has
    // no release function; thread and argument counts are not compared for these rows.
    if (!t.record) EXPECT_FALSE(d->backend && d->backend->release) << t.what;  // the default engine
    else {
      EXPECT_EQ(d->backend, t.record) << t.what;
      EXPECT_EQ(d->thread_count, t.threads) << t.what;
      // Split storage has one array for real and one for imaginary parts, so even in place it
      // needs two data arguments.
      EXPECT_EQ(d->data_arg_count, split ? 2 : 1) << t.what;
      EXPECT_EQ(d->next_node, nullptr) << t.what;
    }
  }
}

// One array for both sides: only where results overwrite nothing that is still to be read.
TEST(Backends, ComputeOnOneArrayOnlyWhereItServes) {
  // With three transforms, an output offset of 27 = 3 * 9 begins just behind the input. At 26 the
  // first result would overwrite element 26, the last one of the third vector, before that is
  // read. For real data one complex value covers two reals: distance 5 matches 10 reals, whereas
  // distance 6 puts the second result at reals 12 to 21, across the third input, which begins at
  // 20.
  const struct {
    const char* what;
    int32_t domain;
    std::vector<int64_t> lengths;
    test::layout in, out;
    bool serves;
  } all[] = {{"alike", dft_complex, {9}, {{1}, 9}, {{1}, 9}, true},
      {"other distances", dft_complex, {9}, {{1}, 9}, {{1}, 10}, false},
      {"other strides in as much room", dft_complex, {9}, {{2}, 20}, {{1}, 20}, true},
      {"other strides among each other", dft_complex, {9}, {{3}, 1}, {{4}, 1}, false},
      {"one behind the other", dft_complex, {9}, {{1}, 9}, {{1}, 9, 27}, true},
      {"the last one first", dft_complex, {9}, {{1}, -9, 18}, {{1}, -9, 18}, true},
      {"not quite behind", dft_complex, {9}, {{1}, 9}, {{1}, 9, 26}, false},
      {"plane of codelets", dft_complex, {8, 8}, {{1, 8}, 64}, {{1, 8}, 64}, true},
      {"its rows apart", dft_complex, {8, 8}, {{1, 8}, 72}, {{1, 9}, 72}, false},
      {"box", dft_complex, {17, 9, 10}, {{1, 17, 153}, 1530}, {{1, 17, 153}, 1530}, true},
      {"its planes apart", dft_complex, {17, 9, 10}, {{1, 17, 153}, 1540}, {{1, 17, 154}, 1540}, false},
      {"half spectrum", dft_real, {9}, {{1}, 10}, {{1}, 5}, true},
      {"with a gap", dft_real, {9}, {{1}, 10}, {{1}, 6}, false},
      {"real plane", dft_real, {20, 20}, {{1, 22}, 440}, {{1, 11}, 220}, true},
      {"as if it had no gaps", dft_real, {20, 20}, {{1, 20}, 400}, {{1, 11}, 220}, false}};
  for (const auto& [what, domain, lengths, in, out, serves] : all) {
    test::descriptor d;
    // The descriptor is committed as out of place, so it is the compute call that must notice
    // equal pointers and decide whether the layouts allow them.
    const transform_case c{.lengths = lengths, .howmany = 3, .in_place = false, .conjugate_even = dft_as_complex};
    ASSERT_EQ(test::make<cdouble>(d, c, domain, in, out), 0) << what;
    // All three arrays begin alike. Elements that the transform doesn't write keep the same values
    // in `one` and `two`, so comparing the arrays as a whole also shows stray writes.
    std::vector<cdouble> one = test::inputs().vector<cdouble>(5000), two = one;
    std::vector<cdouble> x = one;
    ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), two.data()), 0) << what;
    EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, one.data(), one.data()), serves ? dft_ok : dft_invalid) << what;
    double error = 0;
    // Where the call is refused, the loop doesn't run and the error stays 0, so the check below
    // passes without comparing anything.
    for (std::size_t k = 0; k < x.size() && serves; ++k)
      error = std::max({error, std::abs(one[k].re - two[k].re), std::abs(one[k].im - two[k].im)});
    EXPECT_LT(error, 1e-12) << what;
  }
}

// Some take no array for results as one for both sides.
TEST(Backends, AnswerAMissingArray) {
  // The array holds the largest case, 16 * 9 * 9 * 10 = 12960 values. Calls that take it for both
  // sides leave their results in it, which does no harm because only statuses are compared.
  std::vector<cdouble> x(20000, cdouble{1, 0});
  const struct {
    int32_t domain;
    std::vector<int64_t> lengths;
    int32_t status;
  } all[] = {{dft_complex, {9}, dft_ok}, {dft_complex, {8, 8}, dft_invalid}, {dft_complex, {20, 20}, dft_invalid},
      {dft_complex, {17, 9, 10}, dft_ok}, {dft_complex, {16, 9, 9, 10}, dft_ok}, {dft_real, {9}, dft_ok},
      {dft_real, {5000}, dft_invalid}, {dft_real, {20, 20}, dft_invalid}};
  for (const auto& [domain, lengths, status] : all) {
    test::descriptor d;
    const transform_case c{.lengths = lengths, .in_place = false};
    const test::layout l = test::filled({}, lengths);
    ASSERT_EQ(test::make<cdouble>(d, c, domain, l, l), 0) << named(c);
    cdouble* const none = nullptr;
    EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, x.data(), none), status) << named(c);
    // A missing input is refused in each case, also by those that accept a missing output.
    EXPECT_EQ(qor_dft_dfticomputeforward(d.handle, none, x.data()), dft_invalid) << named(c);
  }
}

// ---- when memory runs out

TEST(Backends, SurviveEveryFailedAllocation) {
  const std::pair<int32_t, transform_case> all[] = {
      {dft_complex, {.lengths = {3000}, .howmany = 4, .backends = only<vectors<cdouble>>}},
      {dft_real, {.lengths = {4096}, .backends = only<vectors<double>>}},
      {dft_complex, {.lengths = {3000}, .complex_storage = dft_split, .backends = only<split_vectors<double>>}},
      {dft_complex, {.lengths = {60, 50}, .complex_storage = dft_split, .threads = 8, .backends = only<split_axes>}}};
  // 12000 is four vectors of 3000. For the split cases the second array holds the imaginary parts.
  std::vector<cdouble> data(12000), other(12000);
  for (const auto& [domain, c] : all) {
    const test::layout l = test::filled({}, c.lengths);
    // The first function commits and the second computes. Both hand back the library's status, so
    // a refused allocation can be reported from either step.
    test::refuse_each_allocation(
        named(c), [&](test::descriptor& d) { return test::make<cdouble>(d, c, domain, l, l); },
        [&](test::descriptor& d) { return qor_dft_dfticomputeforward(d.handle, data.data(), other.data()); });
  }
}

// No other back end computes them: a commit that succeeds has found its memory.
TEST(SplitStorage, OfSeveralAxesIsLeftToNobodyElse) {
  std::vector<double> re(3000, 1), im(3000, 1);
  const test::layout l = test::filled({}, {60, 50});
  int refused = 0;
  for (int64_t n = 1; n <= 20; ++n) {
    test::descriptor d;
    // The n-th allocation from here on is made to fail, and 0 switches that off again. It is
    // switched off before computing, so the computation can't fail for want of memory because of
    // the test.
    core::qor_test_fail_allocation(n);
    const int32_t status =
        test::make<cdouble>(d, {.lengths = {60, 50}, .complex_storage = dft_split}, dft_complex, l, l);
    core::qor_test_fail_allocation(0);
    refused += status == dft_no_memory;
    // After a failed commit the status is compared with itself and nothing is computed. After a
    // successful one status is 0, so the computation must return 0 too.
    EXPECT_EQ(status ? status : qor_dft_dfticomputeforward(d.handle, re.data(), im.data()), status) << n;
  }
  // At least one commit must have run out of memory, or the loop would have shown nothing about
  // refusals.
  EXPECT_GT(refused, 0);
}

TEST(SplitStorage, SaysThatAxesWithoutElementsAreNotServed) {
  test::descriptor d;
  // The layout is written out in full instead of being derived from the lengths, one of which is
  // 0. The refusal is expected from the commit itself.
  const test::layout l{{1, 1}, 8};
  EXPECT_EQ(test::make<cdouble>(d, {.lengths = {0, 8}, .complex_storage = dft_split}, dft_complex, l, l), dft_internal);
}

}  // namespace
}  // namespace qor
