// The scalars and reflectors of this domain, and what the core does for it.
#include "lapack/reflector.h"

#include "core/test_control.h"
#include "lapack/work_size.h"
#include "qor_core_lapack.h"
#include "support/values.h"

namespace qor::test {
namespace {

using namespace lapack;

// Tests scalar helpers, the building of reflectors and two secular-equation routines of the core.
// Typed fixtures repeat the tests for several precisions, real ones for the scalars and complex
// ones too for the reflectors. Results with one right answer are compared directly; rounded ones
// are put back into their defining equation in a wider type and held to a bound in units of
// epsilon.
template<class R> struct LapackScalars : ::testing::Test {};
using reals = ::testing::Types<float, double>;
TYPED_TEST_SUITE(LapackScalars, reals);

TYPED_TEST(LapackScalars, SignsAndSizes) {
  using R = TypeParam;
  // The size of a takes the sign of b, so -3 with 2 gives 3. A zero a comes back unchanged, and a
  // b of -0 or NaN counts as positive.
  const R cases[][3] = {{3, -2, -3}, {-3, 2, 3}, {0, -1, 0}, {-0., 1, -0.}, {5, -0., 5}, {5, NAN, 5}};
  for (const auto& [a, b, want] : cases) EXPECT_TRUE(same(sign(a, b), want));
  constexpr int digits = std::numeric_limits<R>::digits;
  // The first count that R cannot hold is exact + 1: for float, 16777217 becomes 16777218, since
  // rounding down would report too little workspace.
  const int64_t exact = int64_t(1) << digits, most = INT64_MAX;
  EXPECT_EQ(work_size<R>(0), 0);
  EXPECT_EQ(work_size<R>(exact), R(exact));
  EXPECT_EQ(work_size<R>(exact + 1), R(exact + 2));
  // The largest R below 2^63, for float 2^63 - 2^39. Rounding up from here would give 2^63, which
  // no int64_t holds.
  const R largest = R(0x1p63) - R(int64_t(1) << (63 - digits));
  EXPECT_EQ(work_size<R>(most), largest);
  EXPECT_EQ(work_size<R>(int64_t(largest) + 1), largest);
}

TYPED_TEST(LapackScalars, RescaleStaysInRange) {
  using R = TypeParam;
  // For float the quotient low / high is 2^-208 and underflows, so no single factor can do it. The
  // sevens lie between the columns of length 2 and must stay.
  constexpr int top = std::numeric_limits<R>::max_exponent - 24;
  const R high = std::ldexp(R(1), top), low = std::ldexp(R(1), -top);
  R a[] = {high, -high, 7, 3 * high, 0, 7};
  rescale(high, low, 2, 2, a, 3);
  const R want[] = {low, -low, 7, 3 * low, 0, 7};
  EXPECT_TRUE(same(a, want, 6));
}

TYPED_TEST(LapackScalars, ThePivotIsTheFirstLargestAndNeverANumberThatIsNone) {
  using R = TypeParam;
  using C = complex_value<R>;
  for (const int64_t n : {3, 7, 8, 40}) {
    std::vector<R> x(n, 0);
    EXPECT_EQ(first_largest(n, x.data()), 0);
    // A leading NaN must not block the search, and of -2 and 2 the earlier wins.
    x[0] = NAN, x[1] = -2, x[2] = 2;
    EXPECT_EQ(first_largest(n, x.data()), 1);
    std::fill(x.begin(), x.end(), R(NAN));
    EXPECT_EQ(first_largest(n, x.data()), 0);
    std::vector<C> z(n, C{1, 1});
    z[1] = {0, -3}, z[2] = {2, 1};
    EXPECT_EQ(first_largest(n, z.data()), 1);
  }
}

template<class T> struct Reflectors : ::testing::Test {};
using all = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Reflectors, all);

TYPED_TEST(Reflectors, TurnAColumnIntoOneRealNumber) {
  using T = TypeParam;
  using R = real_of<T>;
  using W = wider<T>;
  inputs in;
  for (const int64_t n : {1, 2, 5, 17})
    for (const R size : {R(1), safe_minimum<R>, R(1) / safe_minimum<R> / 64}) {
      const auto given = in.vector<T>(n);
      std::vector<T> x(n);
      for (int64_t k = 0; k < n; ++k) x[k] = given[k] * size;
      // Kept because the call overwrites x with the real result and the tail of v. The first
      // element of v is an implied 1, hence the bare column[0] below.
      const std::vector<T> column = x;
      const T tau = make_reflector<false>(n, x[0], x.data() + 1);
      EXPECT_EQ(imag(x[0]), 0);
      // conj(H) (alpha, x) = (alpha, x) - conj(tau) v (v' (alpha, x))
      W projection = widen(column[0]);
      for (int64_t k = 1; k < n; ++k) projection = projection + conj(widen(x[k])) * widen(column[k]);
      projection = conj(widen(tau)) * projection;
      const double bound = 8 * epsilon<T> * double(size) * n;
      EXPECT_TRUE(near(x[0], widen(column[0]) - projection, bound));
      for (int64_t k = 1; k < n; ++k) EXPECT_TRUE(near(T{}, widen(column[k]) - widen(x[k]) * projection, bound));
    }
  T alpha{}, x[2] = {};
  EXPECT_TRUE(same(make_reflector<false>(3, alpha, x), T{}));
}

TYPED_TEST(LapackScalars, TheCoreSolvesSecularEquations) {
  using R = TypeParam;
  using W = wider<R>;
  inputs in;
  constexpr double eps = epsilon<R>;
  const auto lasd5 = [](auto... a) {
    if constexpr (sizeof(R) == 4) qor_lapack_slasd5(a...);
    else qor_lapack_dlasd5(a...);
  };
  const auto laed6 = [](auto... a) {
    if constexpr (sizeof(R) == 4) qor_lapack_slaed6(a...);
    else qor_lapack_dlaed6(a...);
  };
  for (int round = 0; round < 300; ++round) {
    const auto positive = [&] { return std::abs(in.next<R>()) * (round % 3 == 1 ? R(0.001) : R(1)) + R(1e-4); };
    const R d[2] = {round % 5 ? positive() : 0, d[0] + positive()}, z[2] = {positive(), positive()}, rho = positive();
    for (const int64_t i : {1, 2}) {
      R delta[2], sigma, work[2];
      lasd5(&i, d, z, delta, &rho, &sigma, work);
      EXPECT_TRUE(i == 1 ? d[0] <= sigma && sigma <= d[1] : sigma >= d[1]) << d[0] << " " << d[1] << " " << sigma;
      W f = 1 / W(rho), size = f;
      for (int j = 0; j < 2; ++j) {
        // delta and work stand for d - sigma and d + sigma, so the product is d^2 - sigma^2
        // without fresh cancellation. At a root the terms cancel 1 / rho, hence a bound relative
        // to the sum of sizes.
        const W term = W(z[j]) * z[j] / (W(delta[j]) * work[j]);
        f += term, size += std::abs(term);
        EXPECT_TRUE(near(delta[j], W(d[j]) - sigma, 4 * eps * d[1] + 4 * eps * sigma));
      }
      EXPECT_LE(std::abs(f), 40 * eps * size);
    }

    const R width = positive(), before = positive(), after = positive();
    const int64_t orgati = round % 2, count = 2;
    const R at = std::abs(in.next<R>()) * width;  // where x = 0 lies in the interval
    // With width 1, at 0.25 and before 0.5, orgati 1 gives -0.75, -0.25, 0.75: the root lies
    // between poles orgati and orgati + 1.
    const R dd[3] = {orgati ? -at - before : -at, orgati ? -at : width - at, orgati ? width - at : width - at + after};
    const R zz[3] = {positive(), positive(), positive()}, c = in.next<R>();
    if (dd[0] == 0 || dd[1] == 0 || dd[2] == 0) continue;
    const R w = c + zz[0] / dd[0] + zz[1] / dd[1] + zz[2] / dd[2];
    R eta;
    int64_t info = -1;
    laed6(&count, &orgati, &c, dd, zz, &w, &eta, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(dd[orgati] < eta && eta < dd[orgati + 1]);
    W f = w, size = std::abs(w);
    for (int j = 0; j < 3; ++j) {
      // Starting from w, the value at 0, each pole adds z / (d - eta) - z / d, which is this term;
      // c drops out. The allowance grows as eta nears a pole.
      const W term = zz[j] * W(eta) / (dd[j] * (W(dd[j]) - eta));
      f += term, size += std::abs(term) + std::abs(term * eta / (W(dd[j]) - eta));
    }
    EXPECT_LE(std::abs(f), 8 * eps * size);
  }
  const int64_t orgati = 0;
  // The iteration cannot converge on a NaN, so info must change from 0.
  const R dd[3] = {-1, 1, 2}, zz[3] = {1, R(NAN), 1}, w = 1;
  R eta;
  int64_t info = 0;
  laed6(&orgati, &orgati, &w, dd, zz, &w, &eta, &info);
  EXPECT_NE(info, 0);
}

}  // namespace
}  // namespace qor::test
