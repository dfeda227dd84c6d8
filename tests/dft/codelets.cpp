// Every kernel of short lengths that a descriptor may hold.
#include "dft/codelets.h"

#include "support/exact_transform.h"

namespace qor {
using namespace dft;

namespace {

using test::error_meter, test::exact_bins;

// Each kernel runs out of place and in place for both directions. Its results are then checked
// against an exact reference and against three inputs whose spectra are known beforehand.
TEST(SmallKernels, TransformEveryLengthFrom2To64) {
  // Length n sits at index n - 2, so 64 is at index 62 and index 63 holds the null entry behind
  // it.
  EXPECT_EQ(dft_z_small_fwd_table[63], nullptr);
  EXPECT_EQ(dft_z_small_bwd_table[63], nullptr);
  dft_descriptor node{};
  for (int n = 2; n <= 64; ++n)
    for (const bool inverse : {false, true}) {
      SCOPED_TRACE("n = " + std::to_string(n) + (inverse ? ", backward" : ", forward"));
      const dft_node_kernel kernel = (inverse ? dft_z_small_bwd_table : dft_z_small_fwd_table)[n - 2];
      const auto transformed = [&](std::vector<cdouble> x, double scale) {
        // The scale of the other direction is set to 1e9, so a kernel that reads the wrong field
        // misses by many orders of magnitude.
        node.forward_scale = inverse ? 1e9 : scale, node.backward_scale = inverse ? scale : 1e9;
        // The extra element starts as NaN and must still be NaN afterwards, which shows that the
        // kernel writes nothing at y[n].
        std::vector<cdouble> y(n + 1, test::not_a_number<cdouble>());
        EXPECT_EQ(kernel(x.data(), y.data(), &node, nullptr), 0);
        EXPECT_TRUE(std::isnan(y[n].re));
        y.pop_back();
        // This overwrites only the lambda's own copy of x, so the caller can go on using its
        // input.
        EXPECT_EQ(kernel(x.data(), x.data(), &node, nullptr), 0);
        EXPECT_TRUE(test::same(x, y)) << "in place";
        return y;
      };
      test::inputs random(n);
      auto x = random.vector<cdouble>(n);
      error_meter error;
      const auto y = transformed(x, 0.5);
      // The reference is unscaled, so it is halved to match the scale 0.5 passed above.
      for (const auto& [k, want] : exact_bins(x, inverse ? 1 : -1))
        error.add(y[k], test::wide{want.re / 2, want.im / 2});
      EXPECT_LT(error.reading(test::epsilon<double>, n), 1);

      // The node still holds the scale 0.5 from the last call, so this block has to come before
      // those with other scales.
      if (n == 30 || n == 32) {                            // even bins are those of the sums of opposite inputs
        const int half = n / 2, step = n == 30 ? 2 : 1;   // its inputs are taken two apart
        std::vector<cdouble> sums(half), bins(half);
        // For n = 30 the sums are taken in the order 0, 2, 4 and so on modulo 15, which permutes
        // the bins too: y[2k] is bins[2k % 15], so y[16] equals bins[1].
        for (int j = 0; j < half; ++j) sums[j] = x[step * j % n] + x[(step * j + half) % n];
        (inverse ? dft_z_small_bwd_table : dft_z_small_fwd_table)[half - 2](sums.data(), bins.data(), &node, nullptr);
        for (int k = 0; k < half; ++k) EXPECT_EQ(y[2 * k], bins[step * k % half]) << k;
      }
      for (cdouble& v : x) v.im = 0;
      const auto of_reals = transformed(x, 0.3);
      // The outer modulo maps bin 0 to itself, so bin 0, and bin n/2 for even n, must have a zero
      // imaginary part.
      for (int k = 0; k < n; ++k)
        EXPECT_EQ(of_reals[k], conj(of_reals[(n - k) % n])) << "real data, exactly mirrored: " << k;

      std::vector<cdouble> impulse(n), constant(n, cdouble{1, 1});
      // An impulse at index 0 meets only the factor 1, so every bin equals the scale in both
      // directions.
      impulse[0] = {1, 0};
      for (const cdouble v : transformed(impulse, 0.3)) EXPECT_EQ(v, (cdouble{0.3, 0}));
      const auto sums = transformed(constant, 1);
      // For these lengths the bins must cancel to exactly zero; the others may be off by 1e-14 *
      // n, which is 1e-13 for n = 10.
      const bool exact = n == 32 || n == 48 || (n >= 50 && n <= 52) || n == 60 || n == 64;
      for (int k = 0; k < n; ++k)
        EXPECT_LE(test::magnitude(sums[k] - (k ? cdouble{} : cdouble{double(n), double(n)})), exact ? 0 : 1e-14 * n)
            << k;
    }
}

// Places of R_k and I_k in the packed formats; -1: not stored.
int place(int format, int n, int k, bool imaginary) {
  // Bins 0 and n/2 of real data are their own conjugates and have no imaginary part worth storing.
  const bool lone = k == 0 || 2 * k == n;
  if (format == dft_ccs || format == 57) return 2 * k + imaginary;
  if (lone && imaginary) return -1;
  // With n = 8, R_1 and I_1 go to 1 and 2, and R_4 goes to 7.
  if (format == dft_pack) return k ? 2 * k - 1 + imaginary : 0;
  // R_{n/2} takes place 1 beside R_0; with n = 8, R_3 and I_3 go to 6 and 7.
  return k == 0 ? 0 : lone ? 1 : 2 * k + imaginary;
}

// The forward kernel is compared with the exact bins of the same data as complex numbers, and its
// output is then fed to the backward kernel.
template<class R> void check_real_codelet(dft_node_kernel forward, dft_node_kernel backward, int n) {
  test::inputs random(n);
  const auto x = random.vector<R>(n);
  std::vector<complex_value<R>> reals(n);
  for (int k = 0; k < n; ++k) reals[k] = {x[k], 0};
  dft_descriptor node{};
  for (const int format : {int(dft_ccs), int(dft_pack), int(dft_perm), 57})
    for (const double scale : {1., 0.5}) {
      SCOPED_TRACE("n = " + std::to_string(n) + ", format " + std::to_string(format));
      node.packed_format = format;
      // The two scales multiply to 1, so a round trip multiplies the data by n alone. Both
      // precisions are set because R may be either.
      node.forward_scale = scale, node.forward_scale_f = float(scale), node.backward_scale = 1 / scale,
      node.backward_scale_f = float(1 / scale);
      const int count = format == dft_pack || format == dft_perm ? n : n + 2;
      // The value 77 marks elements behind the result; y has n + 3 elements so that y[count]
      // exists even when count is n + 2.
      std::vector<R> y(n + 3, R(77)), back(n + 1, R(77)), in_place(y);
      ASSERT_EQ(forward(const_cast<R*>(x.data()), y.data(), &node, nullptr), 0);
      std::copy(x.begin(), x.end(), in_place.begin());
      ASSERT_EQ(forward(in_place.data(), in_place.data(), &node, nullptr), 0);
      EXPECT_TRUE(test::same(in_place.data(), y.data(), count));
      EXPECT_EQ(y[count], 77);
      error_meter error;
      for (const auto& [k, want] : exact_bins(reals, -1)) {
        // Bins above n/2 are conjugates of stored ones and have no place of their own.
        if (2 * k > n) continue;
        const int im = place(format, n, int(k), true);
        error.add(complex_value<R>{y[place(format, n, int(k), false)], im < 0 ? 0 : y[im]},
            test::wide{want.re * scale, want.im * scale});
      }
      EXPECT_LT(error.reading(test::epsilon<R>, n), 1);
      if (count > n) {
        EXPECT_TRUE(test::same(y[1], R(0)) && test::same(y[n + 1], R(0)));
        // A NaN would spread into the output and fail the comparison below.
        y[1] = y[n + 1] = test::not_a_number<R>();                   // must not be read
      }
      ASSERT_EQ(backward(y.data(), back.data(), &node, nullptr), 0);
      for (int k = 0; k < n; ++k) EXPECT_NEAR(back[k], n * x[k], 8 * n * test::epsilon<R>);
      EXPECT_EQ(back[n], 77);
    }
  // A node may say that its input comes in PERM order after all.
  node.packed_format = dft_perm;
  std::vector<R> y(n + 2), want(n), got(n);
  forward(const_cast<R*>(x.data()), y.data(), &node, nullptr), backward(y.data(), want.data(), &node, nullptr);
  // The same PERM data is now read by a node whose format says CCS; the flag must win, and the
  // result must match to the bit.
  node.packed_format = dft_ccs, node.bwd_input_perm = 1;
  backward(y.data(), got.data(), &node, nullptr);
  EXPECT_TRUE(test::same(got, want));
}

TEST(RealCodelets, ServeEveryPackedFormat){
#define CHECK(p, R, n) check_real_codelet<R>(dft_##p##_r2c_codelet_fwd_n##n, dft_##p##_r2c_codelet_bwd_n##n, n);
    FOR_DFT_REAL_CODELETS(CHECK)
#undef CHECK
}

TEST(ComplexCodelets, ScaleTheirInputs) {
  dft_descriptor node{};
  node.forward_scale_f = 0.25f, node.backward_scale_f = 3;
  // An impulse at index 1 gives the powers of -i forward and of i backward, times the scale.
  cfloat x[4] = {{0, 0}, {1, 0}, {0, 0}, {0, 0}}, y[4];
  dft_s_c2c_codelet_fwd_n4(x, y, &node, nullptr);
  EXPECT_TRUE(y[0] == (cfloat{0.25f, 0}) && y[1] == (cfloat{0, -0.25f}) && y[2] == (cfloat{-0.25f, 0}) &&
              y[3] == (cfloat{0, 0.25f}));
  dft_s_c2c_codelet_bwd_n4(x, x, &node, nullptr);
  EXPECT_TRUE(x[0] == (cfloat{3, 0}) && x[1] == (cfloat{0, 3}) && x[2] == (cfloat{-3, 0}) && x[3] == (cfloat{0, -3}));
  // The sum is (4, 7) and the difference (-2, -3); times 0.25 and times 3 these give values that
  // float holds exactly, hence the plain comparisons.
  cfloat z[2] = {{1, 2}, {3, 5}};
  dft_s_c2c_codelet_fwd_n2(z, y, &node, nullptr);
  EXPECT_TRUE(y[0] == (cfloat{1, 1.75f}) && y[1] == (cfloat{-0.5f, -0.75f}));
  dft_s_c2c_codelet_bwd_n2(z, z, &node, nullptr);
  EXPECT_TRUE(z[0] == (cfloat{12, 21}) && z[1] == (cfloat{-6, -9}));
}

}  // namespace
}  // namespace qor
