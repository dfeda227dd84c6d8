// Every entry of the codelet tables.
#include "primitives/codelets.h"

#include "support/exact_transform.h"

namespace qor {
using namespace primitives;

namespace {

using test::error_meter, test::exact_bins;

// These are the first group numbers of the three layouts. check_tables() adds a direction and
// scaling variant to get the group that indexes a table.
constexpr int groups[] = {codelet_complex, codelet_split, codelet_real};

// Runs an entry on n complex values, or n reals, in one shape of arguments: values one after another, or parts apart.
template<class R>
std::vector<R> run(
    codelet<R> entry, int layout, bool scaled, int n, const std::vector<R>& x, R scale, bool in_place, int offset = 0) {
  // x holds 2 * n values, but a real entry reads and writes n of them, so one x serves any layout.
  const int count = layout == codelet_real ? n : 2 * n;
  // Both buffers start as NaN with four spare values on either side of the data, so a stray write
  // next to the results shows and a stray read spoils them. With offset 1 the margins are five and
  // three.
  std::vector<R> from(count + 8, test::not_a_number<R>()), to = from;
  R *const in = from.data() + 4 + offset, *const out = in_place ? in : to.data() + 4 + offset;
  std::copy_n(x.begin(), count, in);
  if (layout == codelet_split) {
    if (scaled) entry.split_scaled(in, in + n, out, out + n, scale);
    else entry.split(in, in + n, out, out + n);
  } else if (scaled) entry.scaled(in, out, scale);
  else entry.plain(in, out);
  // The margin is NaN before the call in either buffer, so this holds in place too.
  EXPECT_TRUE(std::isnan(out[-1]) && std::isnan(out[count])) << "wrote beyond its " << count << " results";
  return {out, out + count};
}

template<class R> std::vector<complex_value<R>> joined(const std::vector<R>& x, int layout, int n) {
  std::vector<complex_value<R>> z(n);
  for (int k = 0; k < n; ++k)
    z[k] = layout == codelet_split ? complex_value<R>{x[k], x[n + k]} : complex_value<R>{x[2 * k], x[2 * k + 1]};
  return z;
}
// The whole spectrum behind PERM order.
template<class R> std::vector<complex_value<R>> from_perm(const std::vector<R>& x) {
  // For even n, places 0 and 1 hold the real bins 0 and n / 2, and pairs start at 2; odd n has no
  // middle bin and pairs start at 1. For n = 4, bin 1 is {x[2], x[3]}; for n = 5, bin 2 is {x[3],
  // x[4]}.
  const int n = int(x.size());
  std::vector<complex_value<R>> z(n);
  z[0] = {x[0], 0};
  if (n % 2 == 0) z[n / 2] = {x[1], 0};
  for (int k = 1; 2 * k < n; ++k)
    z[k] = {x[n % 2 ? 2 * k - 1 : 2 * k], x[n % 2 ? 2 * k : 2 * k + 1]}, z[n - k] = conj(z[k]);
  return z;
}

template<class R> void check_entry(codelet<R> plain, codelet<R> scaled, int layout, bool inverse, int n) {
  using T = complex_value<R>;
  SCOPED_TRACE(std::string(sizeof(R) == 8 ? "double" : "single") + ", layout " + std::to_string(layout) +
               (inverse ? ", inverse" : ", forward") + ", n = " + std::to_string(n));
  test::inputs random(n);
  const auto x = random.vector<R>(2 * n);
  const auto y = run(plain, layout, false, n, x, R(1), false);
  EXPECT_TRUE(test::same(run(plain, layout, false, n, x, R(1), true), y)) << "in place";
  EXPECT_TRUE(test::same(run(plain, layout, false, n, x, R(1), false, 1), y)) << "unaligned";
  EXPECT_TRUE(test::same(run(scaled, layout, true, n, x, R(1), false), y)) << "scaled by one";
  // Multiplying by 0.25 changes just the exponent, so a codelet may scale at any step inside and
  // still agree with scaling y afterwards.
  EXPECT_TRUE(test::same(run(scaled, layout, true, n, x, R(0.25), true),
      [&] {
        auto z = y;
        for (R& v : z) v *= R(0.25);
        return z;
      }()))
      << "scaled by a power of two";

  error_meter error, scaled_error;
  // A third isn't a binary fraction, so scaling by it rounds, which is why scaled_error has the
  // wider limit. The wanted value is multiplied by the same rounded third, which keeps the error
  // of the constant out of the reading.
  const R third = R(1) / 3;
  const auto z = run(scaled, layout, true, n, x, third, false);
  const auto add = [&](T got, T got_scaled, test::wide want) {
    error.add(got, want), scaled_error.add(got_scaled, test::wide{want.re * third, want.im * third});
  };
  if (layout != codelet_real) {
    for (const auto& [k, want] : exact_bins(joined(x, layout, n), inverse ? 1 : -1))
      add(joined(y, layout, n)[k], joined(z, layout, n)[k], want);
  } else if (!inverse) {
    std::vector<T> reals(n);
    for (int k = 0; k < n; ++k) reals[k] = {x[k], 0};
    for (const auto& [k, want] : exact_bins(reals, -1)) add(from_perm(y)[k], from_perm(z)[k], want);
  } else {
    // The inverse real entry takes the first n values of x as a spectrum in PERM order. With its
    // conjugate half added the exact results are real, hence the zero imaginary parts.
    for (const auto& [k, want] : exact_bins(from_perm(std::vector<R>(x.begin(), x.begin() + n)), 1))
      add(T{y[k], 0}, T{z[k], 0}, want);
  }
  EXPECT_LT(error.reading(test::epsilon<R>, n), 1);
  EXPECT_LT(scaled_error.reading(test::epsilon<R>, n), 1.5);
}

template<class R> void check_tables() {
  const auto& all = pum_dft_codelet_table<R>;
  const auto& powers = pum_dft_codelet_table_pow2<R>;
  for (const int layout : groups)
    for (const bool inverse : {false, true}) {
      // In the full table a group has 16 entries and length n is at n - 1. In the table of powers
      // it has 6 and 2^k is at k, so 32 is at 5.
      const int plain = layout + (inverse ? codelet_inverse : codelet_forward),
                scaled = layout + (inverse ? codelet_inverse_scaled : codelet_forward_scaled);
      for (int n = 1; n <= 16; ++n) check_entry(all[plain * 16 + n - 1], all[scaled * 16 + n - 1], layout, inverse, n);
      check_entry(powers[plain * 6 + 5], powers[scaled * 6 + 5], layout, inverse, 32);
      // Shorter powers must be the very functions of the full table, so comparing pointers is
      // enough: length 8 is at 3 here and at 7 there.
      for (int log2 = 0; log2 < 5; ++log2)
        for (const int group : {plain, scaled})
          EXPECT_EQ(powers[group * 6 + log2].plain, all[group * 16 + (1 << log2) - 1].plain);
      // The factors of lengths 1 and 2 are 1 and -1, which conjugation leaves alone, so both
      // directions share one function.
      for (int n = 1; n <= 2; ++n)
        EXPECT_EQ(all[plain * 16 + n - 1].plain, all[(layout + codelet_forward) * 16 + n - 1].plain) << "no direction";
    }
}

TEST(Codelets, EveryEntryIsExactToTheLastPlaces) { check_tables<double>(), check_tables<float>(); }

// Relations that hold to the last bit.
template<class R> void check_relations() {
  const auto entry = [](int group, int n) {
    return n == 32 ? pum_dft_codelet_table_pow2<R>[group * 6 + 5] : pum_dft_codelet_table<R>[group * 16 + n - 1];
  };
  for (const int n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 32}) {
    SCOPED_TRACE(std::string(sizeof(R) == 8 ? "double" : "single") + ", n = " + std::to_string(n));
    test::inputs random(n);
    const auto x = random.vector<R>(2 * n);
    std::vector<R> conjugate = x, apart(2 * n), impulse(2 * n), ones(2 * n);
    for (int k = 0; k < n; ++k)
      conjugate[2 * k + 1] = -x[2 * k + 1], apart[k] = x[2 * k], apart[n + k] = x[2 * k + 1], ones[2 * k] = 1;
    impulse[0] = 1;
    const auto forward = entry(codelet_complex + codelet_forward, n),
               inverse = entry(codelet_complex + codelet_inverse, n);
    const auto y = run(forward, codelet_complex, false, n, x, R(1), false);

    // conj(inverse(conj(x))) equals forward(x) in exact arithmetic. Here it must hold after
    // rounding too, so the two directions have to round alike.
    auto mirrored = run(inverse, codelet_complex, false, n, conjugate, R(1), false);
    for (int k = 0; k < n; ++k) mirrored[2 * k + 1] = -mirrored[2 * k + 1];
    EXPECT_TRUE(test::same(mirrored, y)) << "backwards is forwards between two conjugations";

    const auto responses = run(forward, codelet_complex, false, n, impulse, R(1), false);
    for (int k = 0; k < n; ++k) EXPECT_TRUE(responses[2 * k] == 1 && responses[2 * k + 1] == 0);
    // A constant input sums to n in bin 0 and cancels elsewhere. k counts values, not bins, so k =
    // 0 is the real part of bin 0. Lengths with a factor of 5, 7, 11 or 13 are left out, as exact
    // cancelling isn't asked of them.
    if (n % 5 && n % 7 && n % 11 && n % 13) {
      const auto sums = run(forward, codelet_complex, false, n, ones, R(1), false);
      for (int k = 0; k < 2 * n; ++k) EXPECT_EQ(sums[k], k ? 0 : n);
    }

    // At these lengths split and interleaved codelets must agree exactly; at the others
    // check_entry() holds them to the error limit alone.
    if (std::is_same_v<R, double> ? n == 3 || n == 4 || n == 8 || n == 16 || n == 32 : n == 4 || n == 8 || n == 16) {
      EXPECT_TRUE(
          test::same(joined(run(entry(codelet_split + codelet_forward, n), codelet_split, false, n, apart, R(1), false),
                         codelet_split, n),
              joined(y, codelet_complex, n)));
      if (n == 8 || (std::is_same_v<R, double> && n > 8)) {
        EXPECT_TRUE(test::same(
            joined(run(entry(codelet_split + codelet_forward_scaled, n), codelet_split, true, n, apart, R(0.3), false),
                codelet_split, n),
            joined(run(entry(codelet_complex + codelet_forward_scaled, n), codelet_complex, true, n, x, R(0.3), false),
                codelet_complex, n)));
      }
    }
  }
  // A NaN with extra payload bits and a negative zero show any arithmetic on the way. memcmp is
  // needed since NaN is unequal to itself and -0 equals 0. The real layout copies one value, so
  // there the NaN alone is compared.
  std::vector<R> odd_bits{std::numeric_limits<R>::quiet_NaN(), R(-0.)};
  auto payload = std::bit_cast<std::conditional_t<sizeof(R) == 8, uint64_t, uint32_t>>(odd_bits[0]) + 12345;
  std::memcpy(&odd_bits[0], &payload, sizeof payload);
  for (const int layout : groups) {
    const auto copy = run(entry(layout + codelet_forward, 1), layout, false, 1, odd_bits, R(1), false);
    EXPECT_EQ(std::memcmp(copy.data(), odd_bits.data(), copy.size() * sizeof(R)), 0) << "length 1 copies bits";
  }
}

TEST(Codelets, KeepTheirRelationsBitForBit) { check_relations<double>(), check_relations<float>(); }

}  // namespace
}  // namespace qor
