// Generators of rotations: promised values, and weights that once could keep them busy for ever.
#include "qor_blas_level1.h"
#include "support/values.h"

namespace qor {
namespace {

TEST(Rotg, GivesThePromisedValues) {
  // Compared with ==, so the long decimals carry the rounding of the method: -3 and 4 give just
  // under 5. In that row |b| > |a| and c is not 0, so z is 1 / c.
  const struct {
    double a, b, c, s, r, z;
  } cases[] = {{0, 2, 0, 1, 2, 1}, {3, 0, 1, 0, 3, 0}, {0, 0, 1, 0, 0, 0},
      {-3, 4, -0.6000000000000001, 0.8000000000000002, 4.999999999999999, 1 / -0.6000000000000001}};
  for (const auto& want : cases) {
    double a = want.a, b = want.b, c, s;
    qor_blas_ry4_drotg(&a, &b, &c, &s);
    EXPECT_TRUE(a == want.r && b == want.z && c == want.c && s == want.s)
        << want.a << ' ' << want.b << ": " << c << ' ' << s << ' ' << a << ' ' << b;
  }
}

TEST(Rotg, ComplexRotationsClearTheSecondValue) {
  test::inputs in;
  for (int round = 0; round < 100; ++round) {
    const cdouble a = in.next<cdouble>(), b = in.next<cdouble>();
    // The call replaces its first argument with r, so a is kept for the checks.
    cdouble r = a, s;
    double c;
    qor_blas_ry4_zrotg(&r, &b, &c, &s);
    EXPECT_LT(test::magnitude(c * a + s * b - r), 1e-14);
    EXPECT_LT(test::magnitude(c * b - conj(s) * a), 1e-14);
  }
  // A first value of zero, -0 included, must give c = 0, s = 1 and r = b unchanged.
  cfloat a{0, -0.f}, s;
  const cfloat b{3, 4};
  float c;
  qor_blas_ry4_crotg(&a, &b, &c, &s);
  EXPECT_TRUE(c == 0 && s == (cfloat{1, 0}) && a == b);
}

template<class R> struct modified {
  R d1, d2, x1, param[5];
};
modified<double> generate(double d1, double d2, double x1, double y1) {
  // The nines mark entries that the call leaves unwritten.
  modified<double> m{d1, d2, x1, {9, 9, 9, 9, 9}};
  qor_blas_ry4_drotmg(&m.d1, &m.d2, &m.x1, &y1, m.param);
  return m;
}
modified<float> generate(float d1, float d2, float x1, float y1) {
  modified<float> m{d1, d2, x1, {9, 9, 9, 9, 9}};
  qor_blas_ry4_srotmg(&m.d1, &m.d2, &m.x1, &y1, m.param);
  return m;
}

// H (x1, y1) = (new x1, 0), and H takes the old weights to the new ones.
template<class R> void check_modified() {
  test::inputs in;
  for (int round = 0; round < 300; ++round) {
    // Factors of up to 2^60 either way push many weights out of the bounds checked below, so they
    // have to be rescaled.
    const R d1 = std::ldexp(std::abs(in.next<R>()), int(in.integer(-60, 60))),
            d2 = std::ldexp(std::abs(in.next<R>()), int(in.integer(-60, 60)));
    const R x1 = in.next<R>(), y1 = in.next<R>();
    const auto m = generate(d1, d2, x1, y1);
    // Flags 0 and 1 leave the implied entries unwritten, so these are filled in here; otherwise
    // the nines would enter the products.
    const R flag = m.param[0], h11 = flag == 0 ? 1 : m.param[1], h21 = flag == 1 ? -1 : m.param[2],
            h12 = flag == 1 ? 1 : m.param[3], h22 = flag == 0 ? 1 : m.param[4];
    const double tolerance = 300 * test::epsilon<R>;            // the scaling factors are no exact powers of two
    EXPECT_NEAR(double(h11) * x1 + double(h12) * y1, m.x1, tolerance * std::abs(m.x1));
    // The expected value is 0, so the tolerance is scaled by one of the two terms that cancel.
    EXPECT_NEAR(double(h21) * x1 + double(h22) * y1, 0, tolerance * std::abs(double(h21) * x1));
    const double before = double(d1) * x1 * x1 + double(d2) * y1 * y1;
    // The weighted sum of squares is preserved, and as the second value is now 0, the first must
    // carry all of it.
    EXPECT_NEAR(double(m.d1) * m.x1 * m.x1 / before, 1, (std::is_same_v<R, float> ? 1e-3 : 1e-10));
    for (const R weight : {m.d1, m.d2}) EXPECT_TRUE(weight == 0 || (weight > R(5.9e-8) && weight < 16777216)) << weight;
  }
}

TEST(Rotmg, ClearsTheSecondValueAndKeepsWeightsWithinBounds) {
  check_modified<double>();
  check_modified<float>();
}

TEST(Rotmg, TellsWhatItWrote) {
  // A zero d2 leaves nothing to clear: flag -2, with weights and entries untouched.
  const auto nothing = generate(1., 0., 2., 3.);
  EXPECT_TRUE(nothing.param[0] == -2 && nothing.param[1] == 9 && nothing.d1 == 1);
  // 1 * 2 * 2 outweighs 1 * 1 * 1 in the first, which gives flag 0 and h21 = -1 / 2; in the second
  // y1 outweighs x1, which gives flag 1 and a written diagonal.
  const auto small = generate(1., 1., 2., 1.), large = generate(1., 1., 1., 2.);
  EXPECT_TRUE(small.param[0] == 0 && small.param[1] == 9 && small.param[2] == -0.5 && small.param[3] == 0.5 &&
              small.param[4] == 9);
  EXPECT_TRUE(large.param[0] == 1 && large.param[1] == 0.5 && large.param[2] == 9 && large.param[3] == 9 &&
              large.param[4] == 0.5);
}

TEST(Rotmg, EndsForEveryWeight) {
  const double tiny = 1e-200, inf = INFINITY;
  const struct {
    double d1, d2, x1, y1;
  } refused[] = {{-1, 1, 1, 1}, {1, -1, 1, 2}, {4, -1.9, 6, 8.7057150013201401}, {1, -tiny, 0, 1e-100}};
  for (const auto& w : refused) {
    const auto m = generate(w.d1, w.d2, w.x1, w.y1);
    EXPECT_TRUE(m.param[0] == -1 && m.param[1] == 0 && m.param[4] == 0 && m.d1 == 0 && m.d2 == 0 && m.x1 == 0)
        << w.d2 << ' ' << w.y1;
  }
  // No result is checked here; returning at all is the test. Infinity stays infinite however often
  // it is scaled down, so a loop that waits for it to come within bounds would not end.
  for (const double d1 : {0., 1., tiny, 1e300, inf, double(NAN)})
    for (const double d2 : {1., -1., tiny, -tiny, 1e300, inf, -inf, double(NAN)})
      for (const double x1 : {0., 1., 1e-200, 1e200, inf, double(NAN)}) {
        generate(d1, d2, x1, 1.);
        generate(float(d1), float(d2), float(x1), 1.f);
      }
}

TEST(Cabs1, AddsBothMagnitudes) {
  // The sum of the magnitudes, 3 + 4 = 7, not the modulus 5.
  const cfloat a{-3, 4};
  const cdouble b{-0., -2};
  EXPECT_EQ(qor_blas_ry4_scabs1(&a), 7);
  EXPECT_EQ(qor_blas_ry4_dcabs1(&b), 2);
}

}  // namespace
}  // namespace qor
