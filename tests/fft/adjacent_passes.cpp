// Radices that no plan needs as passes of their own: a pass with turns, then a last one, over adjacent vectors.
#include "fft/passes.h"
#include "support/exact_transform.h"

namespace qor {
using namespace fft;

namespace {

// Checks large radices in passes over three adjacent vectors. The vectors, of length 2R, go
// through a radix-R pass with turns into `between` and from there through a last pass of radix 2;
// then a radix-R pass runs alone as the last one. Bins are compared with exact ones, and the error
// must stay below half of the meter's limit. The test at the end runs this for five radices in
// both precisions.
template<int R, class T> void check_radix() {
  constexpr int64_t count = 3, n = 2 * R, places = n * count;
  test::inputs random;
  const std::vector<T> x = random.vector<T>(places);
  std::vector<T> between(places), y(places), turns(n);
  for (int g = 0; g < 2; ++g)
    for (int k = 1; k < R; ++k) turns[g * (R - 1) + k - 1] = unit_root<T>(g * k, n);
  // The factor for k = 0 is one and is not stored, so each group has R - 1 entries. For R = 20,
  // group 1 starts at entry 19 with the first root of order 40.
  passes::pass<T> p{x.data(), turns.data(), between.data(), 2, count, count, count, false, false, false, nullptr, n};
  passes::run_groups<R, T, false>(p);
  p = {between.data(), nullptr, y.data(), 1, R * count, R * count, R * count, false, true, false, nullptr, 2};
  passes::run_groups<2, T, true>(p);
  test::error_meter errors;
  for (int64_t j = 0; j < count; ++j) {
    std::vector<T> one(n);
    // Element k of vector j lies at k * 3 + j, as the vectors are interleaved.
    for (int64_t k = 0; k < n; ++k) one[k] = x[k * count + j];
    for (const auto& [k, want] : test::exact_bins(one, -1)) errors.add(y[k * count + j], want);
  }
  EXPECT_LT(errors.reading(test::epsilon<T>, n), 0.5) << R;

  // The same radix as the only and last pass.
  p = {x.data(), nullptr, y.data(), 1, count, count, count, false, true, false, nullptr, R};
  passes::run_groups<R, T, true>(p);
  test::error_meter alone;
  std::vector<T> one(R);
  // Here only the first of the three vectors is compared.
  for (int64_t k = 0; k < R; ++k) one[k] = x[k * count];
  for (const auto& [k, want] : test::exact_bins(one, -1)) alone.add(y[k * count], want);
  EXPECT_LT(alone.reading(test::epsilon<T>, R), 0.5) << R;
}

TEST(AdjacentPasses, ServeLargeRadices) {
  check_radix<20, cdouble>(), check_radix<25, cdouble>(), check_radix<32, cdouble>(), check_radix<64, cdouble>();
  check_radix<128, cdouble>();
  check_radix<20, cfloat>(), check_radix<25, cfloat>(), check_radix<32, cfloat>(), check_radix<64, cfloat>();
  check_radix<128, cfloat>();
}

}  // namespace
}  // namespace qor
