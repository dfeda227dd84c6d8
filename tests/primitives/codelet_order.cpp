// Some codelets promise the order of their additions. Here it is spelled out.
#include "numeric/registers.h"
#include "primitives/codelets.h"
#include "support/values.h"

namespace qor {
using namespace primitives;

namespace {

// Cosines and sines of pi/4 (r), pi/8 (c1, s1), pi/16 (C1, S1) and 3 pi/16 (C3, S3). The functions
// below compute discrete Fourier transforms in a fixed sequence of operations, and the tests
// compare them with the library's codelets without a tolerance. Regrouping a sum or factoring out
// a constant, though equal in exact arithmetic, can therefore break a test. Larger transforms are
// built from smaller ones, so a change in one reaches its callers.
constexpr double r = 0.7071067811865476, c1 = 0.9238795325112867, s1 = 0.3826834323650898;
constexpr double C1 = 0.9807852804032304, S1 = 0.19509032201612825, C3 = 0.8314696123025452, S3 = 0.5555702330196022;

// Half spectra as the steps name them: R[k], I[k].
struct half {
  double R[17], I[17];
};

// The sums a lead to the even places and the differences b to the odd ones. inner says that this
// is the first half of a transform of 32, where r multiplies each value before the subtraction;
// alone, r multiplies the difference.
void forward_16(const double* x, half& h, bool inner) {
  double a[8], b[8], e[4], f[4];
  for (int k = 0; k < 8; ++k) a[k] = x[k] + x[k + 8], b[k] = x[k] - x[k + 8];
  for (int k = 0; k < 4; ++k) e[k] = a[k] + a[k + 4], f[k] = a[k] - a[k + 4];
  // Places 0, 4 and 8 come from e without any product.
  h.R[0] = (e[0] + e[2]) + (e[1] + e[3]), h.R[8] = (e[0] + e[2]) - (e[1] + e[3]), h.R[4] = e[0] - e[2],
  h.I[4] = e[3] - e[1];
  const double t = r * f[1] - r * f[3], u = -r * f[3] - r * f[1];
  h.R[2] = f[0] + t, h.R[6] = f[0] - t, h.I[2] = u - f[2], h.I[6] = f[2] + u;
  // The two forms differ in rounding alone: the first rounds two products and a difference, the
  // second a difference and one product.
  const double g = inner ? r * b[2] - r * b[6] : r * (b[2] - b[6]),
               i = inner ? -r * b[6] - r * b[2] : r * (-b[6] - b[2]);
  const double p0 = b[0] + g, p1 = b[0] - g, q0 = -b[4] + i, q1 = -b[4] - i;
  const double U = c1 * b[1] - s1 * b[5], V = s1 * b[3] - c1 * b[7], P = -s1 * b[1] - c1 * b[5],
               Q = -c1 * b[3] - s1 * b[7];
  // Places k and 8 - k share their terms and differ in sign, so they are written in pairs.
  h.R[1] = p0 + (U + V), h.R[7] = p0 - (U + V), h.R[3] = p1 - (P - Q), h.R[5] = p1 + (P - Q);
  h.I[1] = q0 + (P + Q), h.I[7] = (P + Q) - q0, h.I[3] = (V - U) - q1, h.I[5] = (V - U) + q1;
}

void forward_32(const double* x, half& h) {
  double a[16], b[16];
  for (int k = 0; k < 16; ++k) a[k] = x[k] + x[k + 16], b[k] = x[k] - x[k + 16];
  half even;
  // The sums of opposite halves give the even places: place k of 16 becomes place 2k of 32.
  forward_16(a, even, true);
  for (int k = 0; k <= 8; ++k) h.R[2 * k] = even.R[k], h.I[2 * k] = even.I[k];
  // The odd places use b in three groups: multiples of 4 here, then 2, 6, 10 and 14, then the odd
  // indices, which need the angles pi/16 and 3 pi/16.
  const double E1 = b[0] + r * (b[4] - b[12]), E3 = b[0] - r * (b[4] - b[12]), F1 = -b[8] + r * (-b[12] - b[4]),
               F3 = -b[8] - r * (-b[12] - b[4]);
  const double g = c1 * b[2] - s1 * b[10], g2 = s1 * b[6] - c1 * b[14], G1 = g + g2, G3 = g - g2;
  const double i = -s1 * b[2] - c1 * b[10], i2 = -c1 * b[6] - s1 * b[14], H1 = i + i2, H3 = i - i2;
  const double K1 = C1 * b[1] - S1 * b[9], K5 = S3 * b[5] - C3 * b[13], K3 = C3 * b[3] - S3 * b[11],
               K7 = S1 * b[7] - C1 * b[15];
  const double L1 = -S1 * b[1] - C1 * b[9], L5 = -C3 * b[5] - S3 * b[13], L3 = -S3 * b[3] - C3 * b[11],
               L7 = -C1 * b[7] - S1 * b[15];
  // First and fifth are added, then third and seventh, then the two sums. The parentheses are part
  // of the promise.
  const double K = (K1 + K5) + (K3 + K7), L = (L1 + L5) + (L3 + L7), Kd = (K1 + K5) - (K3 + K7),
               Ld = (L1 + L5) - (L3 + L7);
  h.R[1] = (E1 + G1) + K, h.R[15] = (E1 + G1) - K, h.I[1] = (F1 + H1) + L, h.I[15] = L - (F1 + H1);
  h.R[7] = (E1 - G1) - Ld, h.R[9] = (E1 - G1) + Ld, h.I[7] = -Kd - (F1 - H1), h.I[9] = -Kd + (F1 - H1);
  // The factor -r is applied to M and M2 separately, before they are combined.
  const double M = (K1 - K5) - (L3 - L7), M2 = (K3 - K7) + (L1 - L5), T = M * -r - M2 * -r, T2 = M * -r + M2 * -r;
  h.R[3] = (E3 - H3) - T, h.R[13] = (E3 - H3) + T, h.I[3] = T2 - (G3 + F3), h.I[13] = (G3 + F3) + T2;
  const double N = (K1 - K5) + (L3 - L7), N2 = (L1 - L5) - (K3 - K7), W = N * r + N2 * r, W2 = N2 * r - N * r;
  h.R[5] = (E3 + H3) + W, h.R[11] = (E3 + H3) - W, h.I[5] = (F3 - G3) + W2, h.I[11] = W2 - (F3 - G3);
}

// Unscaled, so forward and then inverse would give n times the data. step lets a larger inverse
// hand over its even places without a copy: from 32 it arrives as 4, and R[0], R[4] up to R[16]
// are read.
void inverse_8(const double* R, const double* I, double* x, int step) {
  const auto re = [&](int k) { return R[k * step]; };
  const auto im = [&](int k) { return I[k * step]; };
  const double p = re(0) + re(4), q = re(0) - re(4), m = re(2) + re(2), n = im(2) + im(2), A = re(1) + re(3),
               B = im(1) - im(3), C = re(1) - re(3), D = im(1) + im(3);
  // 2 * r is formed first and used as one factor. Doubling is exact, so this costs no extra
  // rounding.
  const double E = (C - D) * (2 * r), F = (C + D) * -(2 * r);
  x[0] = (p + m) + (A + A), x[4] = (p + m) - (A + A), x[2] = (p - m) - (B + B), x[6] = (p - m) + (B + B);
  x[1] = (q - n) + E, x[5] = (q - n) - E, x[3] = (q + n) + F, x[7] = (q + n) - F;
}

void inverse_16(const double* R, const double* I, double* x, int step) {
  const auto re = [&](int k) { return R[k * step]; };
  const auto im = [&](int k) { return I[k * step]; };
  double E[8];
  // Even places give E, which repeats after 8 values; odd places give O, which changes sign there.
  // So one half of each is enough.
  inverse_8(R, I, E, 2 * step);
  const double e1 = re(1) + re(7), e2 = re(5) + re(3), f1 = re(1) - re(7), f2 = re(5) - re(3), g1 = im(1) - im(7),
               g2 = im(5) - im(3), h1 = im(1) + im(7), h2 = im(5) + im(3);
  const double O[8] = {2 * (e1 + e2), 2 * (c1 * (f1 - h2) - s1 * (h1 + f2)), 2 * (r * ((e1 - e2) - (g1 - g2))),
      2 * (s1 * (h2 + f1) - c1 * (h1 - f2)), 2 * (g1 + g2), 2 * (c1 * (h1 + f2) + s1 * (f1 - h2)),
      2 * (r * ((e1 - e2) + (g1 - g2))), 2 * (s1 * (h1 - f2) + c1 * (h2 + f1))};
  // O[4] to O[7] hold their terms with the opposite sign, so from j = 4 on plus and minus change
  // places. For example, O[4] is 2 (g1 + g2) while x[4] needs it subtracted.
  for (int j = 0; j < 8; ++j) x[j] = j < 4 ? E[j] + O[j] : E[j] - O[j], x[j + 8] = j < 4 ? E[j] - O[j] : E[j] + O[j];
}

void inverse_32(const double* R, const double* I, double* x) {
  double E[16];
  inverse_16(R, I, E, 2);
  // Odd places are paired as k and 16 - k: sums and differences of the real parts here, of the
  // imaginary ones next.
  const double eA = R[1] + R[15], eB = R[9] + R[7], eC = R[3] + R[13], eD = R[11] + R[5], fA = R[1] - R[15],
               fB = R[9] - R[7], fC = R[3] - R[13], fD = R[11] - R[5];
  const double hA = I[1] + I[15], hB = I[9] + I[7], hC = I[3] + I[13], hD = I[11] + I[5], gA = I[1] - I[15],
               gB = I[9] - I[7], gC = I[3] - I[13], gD = I[11] - I[5];
  const double o1 = eA + eB, o2 = eC + eD, t1 = gA + gB, t2 = gC + gD, d1 = eA - eB, d2 = eC - eD, d3 = gA - gB,
               d4 = gC - gD;
  const double u1 = fA - hB, u2 = hA + fB, u3 = fC - hD, u4 = hC + fD, y1 = hB + fA, y2 = hA - fB, y3 = hD + fC,
               y4 = hC - fD;
  // Entry j of a, b, c and d belongs to output j; the loop below derives outputs j, j + 4, j + 8
  // and j + 12 from it.
  const double a[4] = {o1, C1 * u1 - S1 * u2, c1 * d1 - s1 * d3, C3 * y1 - S3 * y2},
               b[4] = {o2, C3 * u3 - S3 * u4, s1 * d2 - c1 * d4, -S1 * y3 - C1 * y4};
  const double c[4] = {t1, C1 * u2 + S1 * u1, c1 * d3 + s1 * d1, C3 * y2 + S3 * y1},
               d[4] = {t2, C3 * u4 + S3 * u3, s1 * d4 + c1 * d2, C1 * y3 - S1 * y4};
  double O[16];
  for (int j = 0; j < 4; ++j) {
    O[j] = 2 * (a[j] + b[j]), O[j + 8] = 2 * (c[j] - d[j]);
    O[j + 4] = ((a[j] - b[j]) - (c[j] + d[j])) * (2 * r), O[j + 12] = ((c[j] + d[j]) + (a[j] - b[j])) * -(2 * r);
  }
  for (int j = 0; j < 16; ++j) {
    // O[8] to O[11] are stored negated. O[12] to O[15] are not, since their factor -(2 * r)
    // already carries the sign.
    const bool minus = j >= 8 && j < 12;
    x[j] = minus ? E[j] - O[j] : E[j] + O[j], x[j + 16] = minus ? E[j] + O[j] : E[j] - O[j];
  }
}

TEST(Codelets, RealPowersOfTwoAddInThePromisedOrder) {
  test::inputs random;
  const auto entry = [](int group, int n) {
    // Each group has six entries, placed by the logarithm of n: 8 is at 3, 16 at 4 and 32 at 5.
    return pum_dft_codelet_table_pow2<double>[(codelet_real + group) * 6 + (n == 32 ? 5 : n == 16 ? 4 : 3)].plain;
  };
  for (int trial = 0; trial < 100; ++trial)
    for (const int n : {8, 16, 32}) {
      const auto x = random.vector<double>(n);
      std::vector<double> got(n), want(n);
      half h;
      for (int k = 0; k <= n / 2; ++k)
        h.R[k] = k == 0 ? x[0] : 2 * k == n ? x[1] : x[2 * k], h.I[k] = k == 0 || 2 * k == n ? 0 : x[2 * k + 1];
      entry(codelet_inverse, n)(x.data(), got.data());
      n == 8    ? inverse_8(h.R, h.I, want.data(), 1)
      : n == 16 ? inverse_16(h.R, h.I, want.data(), 1)
                : inverse_32(h.R, h.I, want.data());
      ASSERT_TRUE(test::same(got, want)) << "inverse, n = " << n;
      // Forward transforms are written out above for 16 and 32, not for 8.
      if (n == 8) continue;
      entry(codelet_forward, n)(x.data(), got.data());
      n == 16 ? forward_16(x.data(), h, false) : forward_32(x.data(), h);
      // Packs the result back in the same form, with R[n/2] in the second place.
      for (int k = 0; k < n / 2; ++k) want[2 * k] = h.R[k], want[2 * k + 1] = k ? h.I[k] : h.R[n / 2];
      ASSERT_TRUE(test::same(got, want)) << "forward, n = " << n;
    }
}

// Complex ones. T may be single or double precision.
template<class T> T minus_i(T z) { return {z.im, -z.re}; }
// Multiplies by cosine - i sine, the direction of a forward transform.
template<class T, class R = real_of<T>> T turned(T z, R cosine, R sine) {
  return {cosine * z.re + sine * z.im, cosine * z.im - sine * z.re};
}

template<class T> void block_4(const T* x, T* y) {
  const T p = x[0] + x[2], q = x[0] - x[2], s = x[1] + x[3], t = minus_i(x[1] - x[3]);
  y[0] = p + s, y[2] = p - s, y[1] = q + t, y[3] = q - t;
}

// Products before the difference, or after it.
template<class T> void block_8(const T* x, T* y, bool products_first) {
  using R = real_of<T>;
  T e[4], h[4], u[4];
  // The sums give the even outputs through block_4, the differences the odd ones.
  for (int k = 0; k < 4; ++k) e[k] = x[k] + x[k + 4], h[k] = x[k] - x[k + 4];
  block_4(e, u);
  for (int k = 0; k < 4; ++k) y[2 * k] = u[k];
  const T p = products_first ? R(r) * h[1] - R(r) * h[3] : R(r) * (h[1] - h[3]),
          q = products_first ? R(r) * h[1] + R(r) * h[3] : R(r) * (h[1] + h[3]);
  // Outputs 1 and 7, and 3 and 5, are mirror pairs: the same two terms, added and subtracted.
  y[1] = (h[0] + p) + minus_i(h[2] + q), y[7] = (h[0] + p) - minus_i(h[2] + q), y[3] = (h[0] - p) - minus_i(h[2] - q),
  y[5] = (h[0] - p) + minus_i(h[2] - q);
}

// Even inputs and odd ones apart.
template<class T> void in_time_8(const T* x, T* y) {
  using R = real_of<T>;
  const T even[4] = {x[0], x[2], x[4], x[6]}, odd[4] = {x[1], x[3], x[5], x[7]};
  T e[4], o[4];
  block_4(even, e), block_4(odd, o);
  // Turns by one, two and three eighths: r (1 - i), -i and -r (1 + i). Each sum is formed before
  // its product with r, unlike the products_first form of block_8.
  o[1] = R(r) * (o[1] + minus_i(o[1])), o[2] = minus_i(o[2]), o[3] = R(-r) * (o[3] - minus_i(o[3]));
  for (int k = 0; k < 4; ++k) y[k] = e[k] + o[k], y[k + 4] = e[k] - o[k];
}

void sums_16(const cdouble* x, cdouble* y) {
  cdouble a[8], b[8], u[8];
  for (int k = 0; k < 8; ++k) a[k] = x[k] + x[k + 8], b[k] = x[k] - x[k + 8];
  // Even outputs come from the sums through block_8, with its products first; what follows makes
  // the odd ones from the differences b.
  block_8(a, u, true);
  for (int k = 0; k < 8; ++k) y[2 * k] = u[k];
  const cdouble T = r * b[2] - r * b[6], T2 = r * b[2] + r * b[6], U1 = c1 * b[1] - s1 * b[5],
                V1 = s1 * b[1] + c1 * b[5], U3 = s1 * b[3] - c1 * b[7], V3 = c1 * b[3] + s1 * b[7];
  const cdouble P = b[0] + T, P2 = b[0] - T, Q = b[4] + T2, Q2 = b[4] - T2;
  // Writes outputs k and 16 - k from one cosine part and one sine part. Its calls with 1, 7, 3 and
  // 5 fill all eight odd places.
  const auto pair = [&](int k, cdouble C, cdouble S) { y[k] = C + minus_i(S), y[16 - k] = C - minus_i(S); };
  pair(1, P + (U1 + U3), Q + (V1 + V3)), pair(7, P - (U1 + U3), (V1 + V3) - Q), pair(3, P2 + (V1 - V3), (U1 - U3) - Q2),
      pair(5, P2 - (V1 - V3), Q2 + (U1 - U3));
}

// Fours first, then turns, each a full product but for multiples of a quarter, then blocks.
template<class T, class Block> void by_fours(const T* x, T* y, int n, const Block& block) {
  using R = real_of<T>;
  // Cosines of k thirty-seconds of a turn, up to a quarter.
  const double cosines[9] = {1, C1, c1, C3, r, S3, s1, S1, 0};
  const auto cosine = [&](int k) {
    // Folds any k from -32 up into that quarter. 20 becomes 12 and then -cosines[4], which is -r,
    // the cosine of 225 degrees.
    k = (k + 32) % 32;
    k = k > 16 ? 32 - k : k;
    return k > 8 ? -cosines[16 - k] : cosines[k];
  };
  const int m = n / 4;
  // Rows of 8 limit n to 32.
  T rows[4][8], u[4], out[8];
  for (int j = 0; j < m; ++j) {
    const T in[4] = {x[j], x[j + m], x[j + 2 * m], x[j + 3 * m]};
    block_4(in, u);
    for (int k = 0; k < 4; ++k) {
      const int at = j * k * (32 / n);
      // at counts thirty-seconds of a turn, so n = 16 steps by two. Its sine is the cosine a
      // quarter, or 8, earlier. At 0 and 8 no product is made; the diagonal at 4 gets the full
      // one.
      rows[k][j] = at == 0 ? u[k] : at == 8 ? minus_i(u[k]) : turned(u[k], R(cosine(at)), R(cosine(at - 8)));
    }
  }
  for (int k = 0; k < 4; ++k) {
    block(rows[k], out);
    // Row k supplies every fourth output from k on: with n = 32, out[2] of row 1 is y[9].
    for (int j = 0; j < m; ++j) y[k + 4 * j] = out[j];
  }
}

template<class T, class Steps> void check_order(int layout, int n, const Steps& steps) {
  using R = real_of<T>;
  test::inputs random;
  for (int trial = 0; trial < 100; ++trial) {
    const auto x = random.vector<T>(n);
    std::vector<T> got(n), want(n);
    const int group = layout + codelet_forward;
    // Two tables with different strides: powers of two have six entries a group, the other has 16
    // and holds length n at n - 1.
    const codelet<R> entry =
        n == 32 ? pum_dft_codelet_table_pow2<R>[group * 6 + 5] : pum_dft_codelet_table<R>[group * 16 + n - 1];
    if (layout == codelet_complex) entry.plain(&x[0].re, &got[0].re);
    else {
      std::vector<R> re(n), im(n);
      for (int k = 0; k < n; ++k) re[k] = x[k].re, im[k] = x[k].im;
      // Input and output are the same arrays, so split codelets are checked in place, while the
      // complex ones write elsewhere.
      entry.split(re.data(), im.data(), re.data(), im.data());
      for (int k = 0; k < n; ++k) got[k] = {re[k], im[k]};
    }
    steps(x.data(), want.data());
    ASSERT_TRUE(test::same(got, want)) << (sizeof(R) == 8 ? "double" : "single") << ", layout " << layout
                                       << ", n = " << n;
  }
}

// Pairs of opposite inputs, the lone one last or, in split arrays of five, second.
template<int N> auto by_pairs(const double (&cosine)[N / 2], const double (&sine)[N / 2], bool lone_second) {
  // The cosine and sine tables are captured by reference and must outlive the returned function;
  // the test keeps them static.
  return [&, lone_second](const cdouble* x, cdouble* y) {
    for (int k = 0; k <= N / 2; ++k) {
      cdouble even, odd{};
      for (int j = 1; j <= N / 2; ++j) {
        // Angles past the half turn are folded back, which keeps the cosine and negates the sine.
        // With N = 5, j = k = 2 gives at = 4 and m = 1: cosine[0] and -sine[0]. m = 0 means
        // factors 1 and 0.
        const int at = j * k % N, m = at > N / 2 ? N - at : at;
        const cdouble a = (m ? cosine[m - 1] : 1) * (x[j] + x[N - j]),
                      b = (m ? at == m ? sine[m - 1] : -sine[m - 1] : 0) * (x[j] - x[N - j]);
        even = j == 1 ? a : even + a, odd = j == 1 ? b : odd + b;
        // For five values this gives (a1 + x0) + a2, where the other order gives (a1 + a2) + x0.
        if (j == 1 && lone_second) even += x[0];
      }
      if (!lone_second) even += x[0];
      // Output 0 has no mirror; the others come as k and N - k from the same two sums.
      if (k == 0) y[0] = even;
      else y[k] = even + minus_i(odd), y[N - k] = even - minus_i(odd);
    }
  };
}

TEST(Codelets, ComplexOnesAddInThePromisedOrder) {
  // Entry m - 1 is the cosine or sine of 2 pi m / N, for m up to N / 2.
  static constexpr double c_3[] = {-0.5}, s_3[] = {0.8660254037844386},
                          c_5[] = {0.30901699437494745, -0.8090169943749473},
                          s_5[] = {0.9510565162951535, 0.5877852522924732};
  static constexpr double c_13[] = {0.8854560256532099, 0.5680647467311559, 0.120536680255323, -0.35460488704253545,
      -0.7485107481711012, -0.970941817426052};
  static constexpr double s_13[] = {0.4647231720437685, 0.8229838658936564, 0.992708874098054, 0.9350162426854148,
      0.6631226582407952, 0.23931566428755768};
  check_order<cdouble>(codelet_complex, 3, by_pairs<3>(c_3, s_3, false));
  check_order<cdouble>(codelet_complex, 5, by_pairs<5>(c_5, s_5, false));
  check_order<cdouble>(codelet_split, 5, by_pairs<5>(c_5, s_5, true));
  check_order<cdouble>(codelet_complex, 13, by_pairs<13>(c_13, s_13, false));
  const auto block = [](bool products_first) { return [=](const auto* x, auto* y) { block_8(x, y, products_first); }; };
  const auto in_time = [](const auto* x, auto* y) { in_time_8(x, y); };
  const auto of_4 = [](const auto* x, auto* y) { block_4(x, y); };
  for (const int layout : {codelet_complex, codelet_split}) {
    check_order<cdouble>(layout, 8, block(true));
    check_order<cdouble>(layout, 16, sums_16);
    check_order<cdouble>(layout, 32, [&](const cdouble* x, cdouble* y) { by_fours(x, y, 32, block(true)); });
    check_order<cfloat>(layout, 8, in_time);
    check_order<cfloat>(layout, 16, [&](const cfloat* x, cfloat* y) { by_fours(x, y, 16, of_4); });
  }
  // In single precision, length 32 differs by layout: the blocks of 8 multiply after the
  // difference in complex arrays and work in time in split ones.
  check_order<cfloat>(codelet_complex, 32, [&](const cfloat* x, cfloat* y) { by_fours(x, y, 32, block(false)); });
  check_order<cfloat>(codelet_split, 32, [&](const cfloat* x, cfloat* y) { by_fours(x, y, 32, in_time); });
}

}  // namespace
}  // namespace qor
