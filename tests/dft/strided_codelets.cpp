// Columns of small single-precision grids: every bit of them is promised. Here are their steps written out plainly,
// each sum from left to right.
#include "fft/small/strided.h"

#include "support/values.h"

namespace qor {
using namespace fft;

namespace {

using line = std::vector<cfloat>;

// Works out small single-precision transforms in a fixed order of operations and compares the
// strided codelets with them bit by bit. `steps::run` chooses by length: a written-out form for 2,
// 4, 8 and 16, sums over pairs for odd primes, or a split into two factors whose parts come back
// to `run`. The direction enters only through `j`, which the other steps call wherever they turn
// by a quarter. Floating-point sums depend on their grouping, so brackets and the order of
// operands belong to the expected result and must not be tidied. The test gives each column of a
// random grid to `run` and looks for the same bits in the codelet's output, out of place and in
// place.
constexpr long double pi = 3.14159265358979323846264338327950288L;
// The angle is first brought within one turn, m = 12 and n = 5 giving 2 / 5, and worked out in
// long double, so that the float is rounded only at the end.
float cosine(int64_t m, int64_t n) { return float(std::cos(2 * pi * (m % n) / n)); }
float sine(int64_t m, int64_t n) { return float(std::sin(2 * pi * (m % n) / n)); }

struct steps {
  bool forward;

  cfloat j(cfloat z) const { return forward ? cfloat{z.im, -z.re} : cfloat{-z.im, z.re}; }  // times -i or i
  // Multiplies by the e-th power of the n-th root of unity as cos * z + sin * j(z); the sign of
  // the direction is already in `j`.
  cfloat turned(cfloat z, int64_t e, int64_t n) const { return cosine(e, n) * z + sine(e, n) * j(z); }

  // Odd primes.
  line pairs(const line& x) const {
    // Elements k and n - k are taken together, for n = 5 the pairs (1, 4) and (2, 3). The sums
    // start with term 1, so n must be at least 3.
    const int64_t n = int64_t(x.size()), h = n / 2;
    line y(n);
    const auto sum = [&](const auto& term) {
      cfloat s = term(1);
      for (int64_t k = 2; k <= h; ++k) s = s + term(k);
      return s;
    };
    // x[0] joins after the pairs are summed; adding it first would round differently.
    y[0] = sum([&](int64_t k) { return x[k] + x[n - k]; }) + x[0];
    for (int64_t m = 1; m <= h; ++m) {
      const cfloat r = sum([&](int64_t k) { return cosine(m * k, n) * (x[k] + x[n - k]); }) + x[0],
                   t = j(sum([&](int64_t k) { return sine(m * k, n) * (x[k] - x[n - k]); }));
      // Bins m and n - m differ only in the sign of the sine part, so one r and one t serve both.
      y[m] = r + t, y[n - m] = r - t;
    }
    return y;
  }
  line four(const line& x) const {
    const cfloat a = x[0] + x[2], b = x[0] - x[2], c = x[1] + x[3], d = j(x[1] - x[3]);
    return {a + c, b + d, a - c, b - d};
  }
  line eight(const line& x) const {
    line s(4), t(4);
    for (int r = 0; r < 4; ++r) s[r] = x[r] + x[r + 4], t[r] = x[r] - x[r + 4];
    const float c = cosine(1, 8);
    // `e` is not written as a negated t[2] - (u + v), because that would turn the sign of a zero.
    const cfloat u = c * t[1], v = c * t[3], a = t[0] + (u - v), b = t[2] + (u + v), d = t[0] - (u - v),
                 e = (u + v) - t[2];
    const line even = four(s);
    return {even[0], a + j(b), even[1], d + j(e), even[2], d - j(e), even[3], a - j(b)};
  }
  line sixteen(const line& x) const {
    cfloat s[4], t[4], b[4], d[4];
    for (int r = 0; r < 4; ++r)
      s[r] = (x[r] + x[r + 8]) + (x[r + 4] + x[r + 12]), t[r] = (x[r] + x[r + 8]) - (x[r + 4] + x[r + 12]),
      b[r] = x[r] - x[r + 8], d[r] = x[r + 4] - x[r + 12];
    const float c4 = cosine(1, 8), c8 = cosine(1, 16), s8 = sine(1, 16);
    const cfloat p = c4 * t[1], q = c4 * t[3], e = c4 * b[2] - c4 * d[2], f = c4 * b[2] + c4 * d[2],
                 p1 = c8 * b[1] - s8 * d[1], q1 = s8 * b[1] + c8 * d[1], p3 = s8 * b[3] - c8 * d[3],
                 q3 = c8 * b[3] + s8 * d[3];
    line y(16);
    y[0] = (s[0] + s[2]) + (s[1] + s[3]), y[8] = (s[0] + s[2]) - (s[1] + s[3]);
    // Each call fills two bins, so 9 also gives 7 and 13 also gives 3. Seven calls fill the
    // fourteen bins that are left beside 0 and 8.
    const auto both = [&](int k, cfloat u, cfloat v) { y[k] = u + j(v), y[16 - k] = u - j(v); };
    both(4, s[0] - s[2], s[1] - s[3]);
    both(2, t[0] + (p - q), t[2] + (p + q)), both(6, t[0] - (p - q), (p + q) - t[2]);
    both(1, (b[0] + e) + (p1 + p3), (d[0] + f) + (q1 + q3)), both(9, (b[0] + e) - (p1 + p3), (d[0] + f) - (q1 + q3));
    both(5, (b[0] - e) - (q1 - q3), (d[0] - f) + (p1 - p3)), both(13, (b[0] - e) + (q1 - q3), (d[0] - f) - (p1 - p3));
    return y;
  }
  // Factors without a common one: no turns between the steps.
  line coprime(const line& x, int64_t first, int64_t second) const {
    const int64_t n = first * second;
    std::vector<line> group(second, line(first));
    for (int64_t g = 0; g < second; ++g) {
      // For 3 * 2 the groups take elements 0, 2, 4 and 3, 5, 1. This order is what makes turns
      // between the steps unnecessary.
      for (int64_t m = 0; m < first; ++m) group[g][m] = x[(first * g + second * m) % n];
      group[g] = run(group[g]);
    }
    line y(n);
    for (int64_t q = 0; q < first; ++q) {
      line across(second);
      for (int64_t g = 0; g < second; ++g) across[g] = group[g][q];
      across = run(across);
      // A bin is found by its two remainders: for n = 6, bin 5 comes from q = 2 and across[1].
      for (int64_t k = 0; k < n; ++k)
        if (k % first == q) y[k] = across[k % second];
    }
    return y;
  }
  line with_turns(const line& x, int64_t first, int64_t second) const {
    const int64_t n = first * second;
    std::vector<line> group(second, line(first));
    for (int64_t g = 0; g < second; ++g) {
      for (int64_t m = 0; m < first; ++m) group[g][m] = x[g + second * m];
      group[g] = run(group[g]);
      for (int64_t q = 0; q < first; ++q)
        if (g * q * 4 == n) group[g][q] = j(group[g][q]);
        else if (g && q) group[g][q] = turned(group[g][q], g * q, n);
    }
    line y(n);
    for (int64_t q = 0; q < first; ++q) {
      line across(second);
      for (int64_t g = 0; g < second; ++g) across[g] = group[g][q];
      across = run(across);
      for (int64_t p = 0; p < second; ++p) y[q + first * p] = across[p];
    }
    return y;
  }
  line run(const line& x) const {
    // The order of the factors counts too: 12 does its threes before its fours, and the other way
    // round would round differently. Of the lengths tested, 3, 5, 7, 11 and 13 reach the default.
    switch (x.size()) {
      case 1: return x;
      case 2: return {x[0] + x[1], x[0] - x[1]};
      case 4: return four(x);
      case 6: return coprime(x, 3, 2);
      case 8: return eight(x);
      case 9: return with_turns(x, 3, 3);
      case 10: return coprime(x, 5, 2);
      case 12: return coprime(x, 3, 4);
      case 14: return coprime(x, 7, 2);
      case 15: return coprime(x, 5, 3);
      case 16: return sixteen(x);
      case 32: return with_turns(x, 4, 8);
      default: return pairs(x);
    }
  }
};

TEST(StridedCodelets, KeepEveryBit) {
  test::inputs random;
  constexpr int64_t in_stride = 5, out_stride = 7;
  // Runs through 1 to 16, then 32; the step after that gives 33 and ends the loop.
  for (int64_t n = 1; n <= 32; n = n == 16 ? 32 : n + 1)
    for (const direction way : {forward, backward})
      for (const int64_t count : {1, 2, 3}) {
        const line x = random.vector<cfloat>(n * in_stride);
        // The output starts as not-a-number, so that a write beside the requested columns shows.
        line y(n * out_stride, test::not_a_number<cfloat>()), in_place = x;
        strided_codelets<cfloat>::table[int(way)][n](x.data(), in_stride, y.data(), out_stride, count);
        strided_codelets<cfloat>::table[int(way)][n](in_place.data(), in_stride, in_place.data(), in_stride, count);
        // Goes over all 7 output columns, including those past `count`. The input has only 5, so c
        // % 5 keeps the reading inside x; for the columns beyond `count` the computed `want` is
        // not used.
        for (int64_t c = 0; c < out_stride; ++c) {
          line column(n);
          for (int64_t k = 0; k < n; ++k) column[k] = x[k * in_stride + c % in_stride];
          const line want = steps{way == forward}.run(column);
          for (int64_t k = 0; k < n; ++k) {
            const cfloat got = y[k * out_stride + c];
            if (c >= count) {
              ASSERT_TRUE(got.re != got.re) << "written beside the columns: " << n;
              continue;
            }
            ASSERT_TRUE(test::same(got, want[k]))
                << n << (way == forward ? " forward " : " backward ") << k << " of " << c;
            ASSERT_TRUE(test::same(in_place[k * in_stride + c], want[k])) << n << " in place";
          }
        }
      }
}

}  // namespace
}  // namespace qor
