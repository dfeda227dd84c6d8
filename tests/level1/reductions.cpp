// Dot products, sums of magnitudes and norms, bit for bit against loops that spell out every partial sum.
#include "qor_blas_level1.h"
#include "support/stored_vector.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using enum join;
using enum leftover;
using test::naive_sum;
using test::stored_vector;

// The second run spans 128 and 160, multiples of the 32 elements that a full round takes in the
// complex float dot and in the float norms below.
template<class Check> void for_lengths(const Check& check) {
  for (int64_t n = -1; n <= 70; ++n) check(n);
  for (int64_t n = 126; n <= 163; ++n) check(n);
}
constexpr int64_t increments[] = {1, 2, -1, -3, 0};

// contiguous applies only where every increment is 1; -1 and 0 count as strided.
struct orders {
  sum_order contiguous, strided;
};

template<class T, class Kernel> void check_dot(const char* name, orders o, const Kernel& kernel) {
  test::inputs in;
  for (const int64_t incx : increments)
    for (const int64_t incy : increments)
      for_lengths([&](int64_t n) {
        stored_vector<T> x(in, n, incx), y(in, n, incy, 2);
        const T want =
            naive_sum<T>(incx == 1 && incy == 1 ? o.contiguous : o.strided, n, [&](int64_t k) { return x[k] * y[k]; });
        ASSERT_TRUE(test::same(kernel(&n, x.x, &incx, y.x, &incy), want))
            << name << ", n = " << n << ", increments " << incx << ' ' << incy;
      });
}

TEST(Dot, AddsRealProductsInTheirOrder) {
  check_dot<float>("sdot", {{4, 4, 64, pairs, pairs, first_register}, {}}, qor_blas_ry4_xsdot);
  // Doubles have a strided order of their own, while the empty braces above leave that of singles
  // at its defaults.
  check_dot<double>("ddot", {{2, 4, 32, pairs, pairs, first_register}, {2, 4, 8, pairs, pairs}}, qor_blas_ry4_xddot);
}

TEST(Dot, AddsSinglesInDouble) {
  test::inputs in;
  for (const int64_t incx : increments)
    for (const int64_t incy : increments)
      for_lengths([&](int64_t n) {
        stored_vector<float> x(in, n, incx), y(in, n, incy);
        const float start = in.next<float>();
        // The start value enters the sum at its beginning. Adding it to a finished sum would round
        // differently, and the result is rounded to float only once, at the end.
        const auto sum = [&](double from) {
          return naive_sum<double>({2, 4, 8, pairs, pairs}, n, [&](int64_t k) { return double(x[k]) * y[k]; }, from);
        };
        ASSERT_TRUE(test::same(qor_blas_ry4_xdsdot(&n, x.x, &incx, y.x, &incy), sum(0))) << n;
        ASSERT_TRUE(test::same(qor_blas_ry4_xsdsdot(&n, &start, x.x, &incx, y.x, &incy), float(sum(start)))) << n;
      });
}

// Unit stride: each part of each product has a sum of its own, by the place of its element.
template<class T> T contiguous_complex_dot(int64_t n, stored_vector<T>& x, stored_vector<T>& y, bool conjugate) {
  using R = real_of<T>;
  const bool single = std::is_same_v<T, cfloat>;
  R straight[2][4] = {}, crossed[2][4] = {};         // [set][lane]
  for (int64_t k = 0; k < n; ++k) {
    // In full rounds of 32, singles change sets every two elements and lanes every one: k = 5 goes
    // to set 0, lane 2, and k = 6 to set 1, lane 0. The rest after the last full round uses set 0
    // only, so for n = 40 that is k = 32 to 39. Doubles alternate between the sets and leave lanes
    // 2 and 3 at zero.
    const int set = single ? (k < n / 32 * 32 ? k / 2 % 2 : 0) : k % 2, lane = single ? k % 2 * 2 : 0;
    straight[set][lane] += x[k].re * y[k].re;
    straight[set][lane + 1] += x[k].im * y[k].im;
    crossed[set][lane] += x[k].im * y[k].re;
    crossed[set][lane + 1] += x[k].re * y[k].im;
  }
  R s[4], w[4];
  // Sets are joined before lanes; the other way round would round differently.
  for (int i = 0; i < 4; ++i) s[i] = straight[0][i] + straight[1][i], w[i] = crossed[0][i] + crossed[1][i];
  const R re = s[0] + s[2], im = s[1] + s[3], im_re = w[0] + w[2], re_im = w[1] + w[3];
  // Conjugation only changes how the four sums are combined, so the loop above serves both kinds.
  return conjugate ? T{re + im, re_im - im_re} : T{re - im, im_re + re_im};
}

template<class T, class Kernel> void check_complex_dot(bool conjugate, const Kernel& kernel) {
  test::inputs in;
  for (const int64_t incx : increments)
    for (const int64_t incy : increments)
      for_lengths([&](int64_t n) {
        stored_vector<T> x(in, n, incx), y(in, n, incy);
        // got starts as NaN, so a kernel that returns early for n < 1 without storing a zero
        // fails.
        T got = test::not_a_number<T>(), want{};
        kernel(&got, &n, x.x, &incx, y.x, &incy);
        if (incx == 1 && incy == 1) want = contiguous_complex_dot(n, x, y, conjugate);
        else
          for (int64_t k = 0; k < n; ++k) {
            const T a = conjugate ? conj(x[k]) : x[k], b = y[k];
            // One running sum in element order: the first product joins it before the second,
            // which is not the same as adding a finished complex product.
            want = {(a.re * b.re + want.re) - a.im * b.im, (a.re * b.im + want.im) + a.im * b.re};
          }
        ASSERT_TRUE(test::same(got, want))
            << "conjugate " << conjugate << ", n = " << n << ", increments " << incx << ' ' << incy;
      });
}

TEST(Dot, AddsComplexProductsPartByPart) {
  check_complex_dot<cfloat>(true, qor_blas_ry4_xcdotc);
  check_complex_dot<cfloat>(false, qor_blas_ry4_xcdotu);
  check_complex_dot<cdouble>(true, qor_blas_ry4_xzdotc);
  check_complex_dot<cdouble>(false, qor_blas_ry4_xzdotu);
}

template<class T, class Kernel> void check_asum(const char* name, orders o, const Kernel& kernel) {
  test::inputs in;
  for (const int64_t inc : increments)
    for_lengths([&](int64_t n) {
      stored_vector<T> x(in, n, inc);
      using R = real_of<T>;
      const auto* part = reinterpret_cast<const R*>(x.x);
      // At unit stride a complex vector counts as twice as many reals, so 3 elements give 6 terms.
      // At other strides the two magnitudes of an element are added first and enter the sum as one
      // term.
      const R want =
          inc == 1 ? naive_sum<R>(
                         o.contiguous, n * int64_t(sizeof(T) / sizeof(R)), [&](int64_t k) { return std::abs(part[k]); })
                   : naive_sum<R>(o.strided, n, [&](int64_t k) { return std::abs(real(x[k])) + std::abs(imag(x[k])); });
      ASSERT_TRUE(test::same(kernel(&n, x.x, &inc), want)) << name << ", n = " << n << ", increment " << inc;
    });
}

TEST(Asum, AddsInItsOrder) {
  const sum_order singles{4, 4, 32, pairs, pairs, first_register}, doubles{2, 4, 16, pairs, pairs, first_register};
  check_asum<float>("sasum", {singles, {}}, qor_blas_ry4_xsasum);
  check_asum<double>("dasum", {doubles, {}}, qor_blas_ry4_xdasum);
  check_asum<cfloat>("scasum", {singles, {4, 2, 8, pairs, halves}}, qor_blas_ry4_xscasum);
  check_asum<cdouble>("dzasum", {doubles, {2, 4, 8, pairs, pairs, second_round}}, qor_blas_ry4_xdzasum);
}

// Sixteen sums in double, dealt as a vector loop deals them; the address decides where its rounds begin.
class dealt_squares {
public:
  // A lone value goes to lane 0 of its sum, while a pair fills both lanes. The squares are exact
  // in double, so only the additions and the root round.
  void one(int sum, float v) { at[sum][0] += double(v) * v; }
  void pair(int sum, const float* v) { one(sum, v[0]), at[sum][1] += double(v[1]) * v[1]; }
  float root() const {
    double lane[2];
    for (int i = 0; i < 2; ++i)
      lane[i] = ((at[0][i] + at[1][i]) + (at[2][i] + at[3][i])) + ((at[4][i] + at[5][i]) + (at[6][i] + at[7][i]));
    return float(std::sqrt(lane[0] + lane[1]));
  }

private:
  double at[8][2] = {};
};

float naive_norm(int64_t n, stored_vector<float>& x, int64_t inc) {
  dealt_squares sums;
  int64_t k = 0;
  if (std::abs(inc) == 1) {
    // Increment -1 also walks upwards through memory here, not in the order of x[k].
    const float* v = x.x;
    while (k < n && reinterpret_cast<uintptr_t>(v + k) % 16) sums.one(0, v[k++]);
    // Sixteen pairs over eight sums: pairs 0 and 8 both go to sum 0.
    for (; n - k >= 32; k += 32)
      for (int j = 0; j < 16; ++j) sums.pair(j % 8, v + k + 2 * j);
    // Each smaller group starts again at sum 0; 30 leftover floats are taken as 16, 8, 4 and 2.
    for (int group = 16; group >= 2; group /= 2)
      if (n - k >= group) {
        for (int j = 0; j < group / 2; ++j) sums.pair(j, v + k + 2 * j);
        k += group;
      }
    if (k < n) sums.one(0, v[k]);
  } else {
    // Strided values use lane 0 only and four sums in turn; with increment 0 everything goes to
    // sum 0. For n = 7, elements 4 and 5 go to sums 0 and 1, and element 6 to sum 0.
    for (; k < n / 4 * 4; ++k) sums.one(inc ? k % 4 : 0, x[k]);
    if (n - k >= 2) sums.one(0, x[k]), sums.one(inc ? 1 : 0, x[k + 1]), k += 2;
    if (k < n) sums.one(0, x[k]);
  }
  return sums.root();
}

float naive_norm(int64_t n, stored_vector<cfloat>& x, int64_t inc) {
  dealt_squares sums;
  int64_t k = 0;
  // A complex element is one pair, its real part in lane 0. Every call begins again at sum 0, so
  // the sizes of the groups decide the result.
  const auto deal = [&](int group) {
    for (int j = 0; j < group; ++j, ++k) sums.pair(inc ? j % 8 : 0, std::abs(inc) == 1 ? &x.x[k].re : &x[k].re);
  };
  const auto address = reinterpret_cast<uintptr_t>(x.x);
  if (std::abs(inc) == 1) {
    // An element takes 8 bytes, so one of them is enough to reach a multiple of 16. Testing n
    // keeps an empty vector from being read.
    if (address % 16 == 8 && n > 0) deal(1);
    while (n - k >= 32) deal(32);
    for (const int group : {16, 8, 4})
      if (n - k >= group) deal(group);
  } else
    while (n - k >= 4) deal(4);
  if (n - k >= 2) deal(2);
  if (k < n) deal(1);
  return sums.root();
}

// One running scale and sum; both walks go forwards.
template<class T> double naive_norm(int64_t n, stored_vector<T>& x, int64_t inc) {
  if (n == 1 && !is_complex<T>) return std::abs(real(x[0]));
  double scale = 0, ssq = 1;
  for (int64_t k = 0; k < n; ++k)
    for (const double v : {real(x.x[k * std::abs(inc)]), imag(x.x[k * std::abs(inc)])}) {
      const double a = std::abs(v);
      // While scale is still 0, a zero would be divided by zero and turn the sum into NaN.
      if (a == 0) continue;
      // The norm so far is scale * sqrt(ssq). For 3 and 4, ssq is 1 at scale 3, then 0.75 * 0.75 +
      // 1 = 1.5625 at scale 4, which gives 4 * 1.25 = 5. A NaN fails the comparison and reaches
      // ssq through the other branch.
      if (a > scale) ssq = (ssq * (scale / a)) * (scale / a) + 1, scale = a;
      else ssq = ssq + (a / scale) * (a / scale);
    }
  return scale * std::sqrt(ssq);
}

template<class T, class Kernel> void check_norm(const char* name, const Kernel& kernel) {
  test::inputs in;
  for (const int64_t inc : increments)
    for (int offset = 0; offset < 4; ++offset)
      for_lengths([&](int64_t n) {
        stored_vector<T> x(in, n, inc, offset);
        if (n > 5) x[3] = T{};                       // zeros change nothing
        ASSERT_TRUE(test::same(kernel(&n, x.x, &inc), naive_norm(n, x, inc)))
            << name << ", n = " << n << ", increment " << inc << ", offset " << offset;
      });
}

TEST(Norm, AddsInItsOrder) {
  check_norm<float>("snrm2", qor_blas_ry4_xsnrm2);
  check_norm<double>("dnrm2", qor_blas_ry4_xdnrm2);
  check_norm<cfloat>("scnrm2", qor_blas_ry4_xscnrm2);
  check_norm<cdouble>("dznrm2", qor_blas_ry4_xdznrm2);
}

// Long vectors go another way wherever that leaves every bit alone: values that lie between two roundings,
// that raise the scale late, or that are no numbers must not change it.
TEST(Norm, LongVectorsAddUpLikeShortOnes) {
  // The late values stand at 39000 of 40001, after a long run of ordinary ones. Factors of 1e200
  // and 1e-170 have squares beyond the range of double, so plain squares cannot be summed there.
  double (*const kinds[])(int64_t k, double random) = {[](int64_t, double v) { return v; },
      [](int64_t, double) { return 0.7; }, [](int64_t, double v) { return std::round(v * 64) / 64; },
      [](int64_t k, double v) { return k ? v : 1024.; },
      [](int64_t k, double v) { return v * std::exp2(double(k) / 4096); },
      [](int64_t k, double v) { return k == 39000 ? 3. : v; }, [](int64_t k, double v) { return k == 39000 ? NAN : v; },
      [](int64_t k, double v) { return k == 39000 ? INFINITY : v; }, [](int64_t, double v) { return v * 1e200; },
      [](int64_t k, double v) { return k ? v * 1e-170 : 1e-150; }};
  test::inputs in;
  for (const auto& kind : kinds) {
    stored_vector<double> x(in, 40001, 1);
    for (int64_t k = 0; k < x.n; ++k) x[k] = kind(k, x[k]);
    EXPECT_TRUE(test::same(qor_blas_ry4_xdnrm2(&x.n, x.x, &x.inc), naive_norm(x.n, x, 1))) << "kind " << &kind - kinds;
    // The odd last value is left out, so 20000 complex elements cover 40000 reals. Both are walked
    // part by part in the same order, so the real loop also gives the complex norm.
    const int64_t pairs = x.n / 2, all = 2 * pairs;
    EXPECT_TRUE(
        test::same(qor_blas_ry4_xdznrm2(&pairs, reinterpret_cast<const cdouble*>(x.x), &x.inc), naive_norm(all, x, 1)));
  }
}

}  // namespace
}  // namespace qor
