// Back ends one by one: each computes through a list of its own.
#include "dft/backends/lists.h"

#include "backend_case.h"
#include "dft/backends/threads.h"

namespace qor {
namespace {

using test::named;
using test::only;
using test::real_case;
using test::transform_case;

TEST(Backends, WaitForTheirThreads) {
  test::descriptor d;
  const test::layout l = test::filled({}, {64});
  ASSERT_EQ(test::make<cdouble>(d, {.lengths = {64}, .threads = 8}, dft_complex, l, l), 0);
  d->thread_count = 8;
  std::vector<int64_t> counted(8);
  std::atomic<int64_t> wrong{0};
  const int32_t status = together(d.handle, 1 << 20, [&](const team& t) -> int32_t {
    for (int64_t round = 1; round <= 1000; ++round) {
      counted[t.index] = round;
      t.wait();
      for (int64_t other = 0; other < t.count; ++other) wrong += counted[other] != round;
      t.wait();
    }
    return t.index == t.count - 1 ? dft_not_served : dft_ok;
  });
  EXPECT_EQ(status, dft_not_served);
  EXPECT_EQ(wrong, 0);
}

TEST(Backends, HaveDescriptorsOfTheirOwn) {
  dft_descriptor* d = nullptr;
  ASSERT_EQ(make_inner<double>(&d, {.length = 12, .backward_scale = 1 / 12., .name = "R2C_1D_E|f"}), 0);
  EXPECT_EQ(std::string(d->name, 10), "R2C_1D_E|f");
  test::inputs random;
  const auto x = random.vector<cdouble>(12);
  std::vector<cdouble> y = x, z(12);
  EXPECT_EQ(inner_kernel<forward>(y.data(), y.data(), d, nullptr), 0);   // out of place, and yet one array
  EXPECT_EQ(inner_kernel<backward>(y.data(), z.data(), d, nullptr), 0);
  for (int k = 0; k < 12; ++k) EXPECT_NEAR(z[k].re, x[k].re, 1e-15);
  release_inner(d);
}

// ---- each of them alone

template<class T, int Rank> void check_small_grids() {
  using R = real_of<T>;
  for (int64_t n = 1; n <= 32; n = n == 16 ? 32 : n + 1)
    for (const bool in_place : {true, false}) {
      const std::vector<int64_t> lengths(Rank, n);
      const test::layout wide{
          Rank == 2 ? std::vector{int64_t(1), n + 3} : std::vector{int64_t(1), n + 1, n * n + n + 5},
          Rank == 2 ? n * n + 3 * n : n * n * n + n * n + 5 * n, 2};
      for (const bool gaps : {false, true}) {
        transform_case c{.lengths = lengths, .in_place = in_place, .backends = only<small_grid<T, Rank>>};
        if (gaps) c.howmany = 3, c.threads = 8, c.in = wide, c.out = {wide.strides, wide.distance + 1, 1};
        // A complex descriptor drops axes of length 1.
        if (n > 1) test::check<T>(c, named(c));
      }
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
  check_small_grids<cdouble, 2>(), check_small_grids<cdouble, 3>();
  check_small_grids<cfloat, 2>(), check_small_grids<cfloat, 3>();
}

template<class T> void check_vectors() {
  using R = real_of<T>;
  for (const int64_t n : {1, 2, 12, 31, 64, 127, 360}) {
    const double by_n = 1 / double(n), by_root = 1 / std::sqrt(double(n));
    const std::pair<double, double> scales[] = {{1, 1}, {by_n, 1}, {1, by_n}, {by_root, by_root}};
    for (const bool in_place : {true, false})
      for (const int64_t howmany : {1, 5}) {
        const auto [fwd, bwd] = scales[(n + howmany + in_place) % 4];
        const std::vector<int64_t> one{1};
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
  test::check<cdouble>(
      transform_case{.lengths = {4096}, .in_place = false, .backends = only<vectors<cdouble>>}, "the longest");
}

}  // namespace
}  // namespace qor
