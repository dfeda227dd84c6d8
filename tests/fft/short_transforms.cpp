// The networks of short transforms over every kind of value, against the exact transform.
#include "fft/small_dft.h"
#include "support/exact_transform.h"

namespace qor {
using namespace fft;

namespace {

using test::error_meter, test::exact_bins;

// Carries one complex number into the value type C: a type with a re member is filled from the two
// parts, any other goes through load_one_packed.
template<class C, class T> C value(T x) {
  if constexpr (requires(C c) { c.re; }) return {x.re, x.im};
  else return load_one_packed(&x);
}
// The way back from value, with the choice now made by whether C itself has a re member.
template<class T, class C> T stored(C x) {
  if constexpr (requires { x.re; }) return {x.re, x.im};
  else {
    T y;
    store_one_packed(&y, x);
    return y;
  }
}

template<int N, class C, class T> FLATTEN void transform(const T* x, T* y) {
  C in[N], out[N];
  for (int k = 0; k < N; ++k) in[k] = value<C>(x[k]);
  dft<N>(in, out);
  for (int k = 0; k < N; ++k) y[k] = stored<T>(out[k]);
}

template<int N, class T> void check() {
  using R = real_of<T>;
  test::inputs random(N);
  const auto x = random.vector<T>(N);
  std::vector<T> with_packed(N), with_planar(N), reals(N);
  transform<N, packed<T>>(x.data(), with_packed.data());
  transform<N, planar<R>>(x.data(), with_planar.data());
  error_meter packed_error, planar_error, real_error, real_form_error, inverse_error;
  for (const auto& [k, want] : exact_bins(x, -1))
    packed_error.add(with_packed[k], want), planar_error.add(with_planar[k], want);

  // Real coefficients: of real data, and of complex data with i at the end.
  R r[N], re[N / 2 + 1], im[N / 2 + 1], back[N];
  packed<T> z[N];
  for (int k = 0; k < N; ++k) r[k] = x[k].re, reals[k] = {r[k], 0}, z[k] = load_one_packed(&x[k]);
  half_spectrum<N, R> X;
  half_spectrum<N, packed<T>> Z;
  // Both calls yield cosine sums c and sine sums s, from which a coefficient is c - i s. For real
  // data that means re = c and im = -s, while for complex data the product with -i has to be
  // carried out.
  real_dft<N>(r, X), real_dft<N>(z, Z);
  // Half of the bins determine the rest for real data: N = 5 keeps k = 0 to 2, N = 8 keeps 0 to 4.
  // The same expression fills re and im, which the inverse below reads.
  for (const auto& [k, want] : exact_bins(reals, -1))
    if (2 * k <= N) real_error.add(T{re[k] = X.c[k], im[k] = -X.s[k]}, want);
  for (const auto& [k, want] : exact_bins(x, -1))
    if (2 * k <= N) real_form_error.add(stored<T>(Z.c[k] + Z.s[k].times_minus_i()), want);
  // The inverse does not divide by N, so r[k] * N is expected back.
  real_inverse_dft<N>(re, im, back);
  for (int k = 0; k < N; ++k) inverse_error.add(T{back[k], 0}, {static_cast<long double>(r[k]) * N, 0});
  for (const error_meter* const e : {&packed_error, &planar_error, &real_error, &real_form_error, &inverse_error})
    EXPECT_LT(e->reading(test::epsilon<T>, N), 1)
        << N << " in " << (sizeof(R) == 8 ? "double" : "single") << ", value type " << e - &packed_error;
}

template<int... N> void check_all() { (check<N, cdouble>(), ...), (check<N, cfloat>(), ...); }

TEST(ShortTransforms, AreExactToTheLastPlacesOverEveryValueType) { check_all<5, 8, 12, 16, 17, 25, 32>(); }

TEST(ShortTransforms, RootsAreSymmetricAndExactWhereTheyCanBe) {
  for (int n = 1; n <= 64; ++n)
    for (int k = 0; k < n; ++k) {
      // For k = 0 this asks for root(n, n), so a full turn must be accepted as well.
      EXPECT_EQ(root(k, n).cosine, root(n - k, n).cosine);
      EXPECT_EQ(root(k, n).sine, -root(n - k, n).sine);
      EXPECT_NEAR(root(k, n).cosine, double(test::unit(k, n).re), 1e-15);
      EXPECT_NEAR(root(k, n).sine, double(test::unit(k, n).im), 1e-15);
    }
  EXPECT_EQ(root(2, 5).cosine, -0.8090169943749473);           // of the rounded angle
  EXPECT_EQ(root(1, 32).sine, 0.19509032201612825);
  EXPECT_EQ(root(1, 6).cosine, 0.5);
  // 8/32 is a quarter turn, where the cosine of a rounded angle would leave a tiny remainder
  // instead of zero.
  EXPECT_EQ(root(8, 32).cosine, 0);
}

}  // namespace
}  // namespace qor
