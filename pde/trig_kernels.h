// Trigonometric transforms, each through one real Fourier transform of the same length, in place and unscaled. Passes
// before and after it fold the data and its half spectrum with sines and cosines that the commit has tabulated.
#pragma once
#include <utility>

#include "messages.h"
#include "qor_dfti.h"

namespace qor::poisson {

// Where the tables of a kind lie, from the address that kernels get; entries are those of k = 1, 2, ...
template<class R> struct trig_tables {
  const R* turn;   // cos(k pi/n), sin(k pi/n); for the sine transform sin(k pi/n) alone
  const R* half;   // sin((2k-1) pi/2n), up to n/2
  const R* fourth; // sin((2k-1) pi/4n), up to n
  trig_tables(const R* first, int64_t n, int64_t kind)
      : turn(first), half(first + (kind < tt_staggered2_cosine ? n : 2 * n)), fourth(first + n) {}
};

// The half spectrum lies over the data: the real parts of elements 0 and, for even n, n/2 in front, then pairs.
constexpr int64_t pairs_of(int64_t n) { return (n - 1) / 2; }

template<class R> int32_t dft_forward(dft_descriptor** handle, R* x) {
  if constexpr (sizeof(R) == 4) return qor_dft_dfti_compute_forward_s(handle, x);
  else return qor_dft_dfti_compute_forward_d(handle, x);
}
template<class R> int32_t dft_backward(dft_descriptor** handle, R* x) {
  if constexpr (sizeof(R) == 4) return qor_dft_dfti_compute_backward_s(handle, x);
  else return qor_dft_dfti_compute_backward_d(handle, x);
}

// x[k] = 2 sum of x_j sin(pi jk/n), k = 1 .. n-1; x[0] becomes 0.
template<class R> int32_t sine(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table) {
  x[0] = 0;
  for (int64_t k = 1; k <= n / 2; ++k) {
    const R a = x[k], b = x[n - k], t = 2 * table.turn[k - 1] * (a + b), d = a - b;
    x[k] = d + t, x[n - k] = t - d;
  }
  if (const int32_t status = dft_forward(handle, x)) return status;
  const int64_t odd = n % 2;
  R sum = R(0.5) * x[0];
  x[0] = 0;
  for (int64_t j = 1; j <= pairs_of(n); ++j) {
    const R re = x[2 * j - odd], im = x[2 * j + 1 - odd];
    x[2 * j - 1] = sum, x[2 * j] = -im;
    sum += re;
  }
  if (!odd) x[n - 1] = sum;
  return 0;
}

// x[k] = x_0 + (-1)^k x_n + 2 sum of x_j cos(pi jk/n), k = 0 .. n.
template<class R> int32_t cosine(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table) {
  R sum = x[0] - x[n];
  x[0] += x[n];
  for (int64_t k = n / 2; k >= 1; --k) {
    const R a = x[k], b = x[n - k], e = 2 * (a - b), w = table.turn[2 * k - 1] * e;
    sum += table.turn[2 * k - 2] * e;
    x[k] = a + b - w, x[n - k] = a + b + w;
  }
  if (const int32_t status = dft_forward(handle, x)) return status;
  const int64_t odd = n % 2, pairs = pairs_of(n);
  const R middle = x[1];
  for (int64_t j = 1; j <= pairs; ++j) {
    const R re = x[2 * j - odd], im = x[2 * j + 1 - odd];
    x[2 * j - 1] = sum, x[2 * j] = re;
    sum -= im;
  }
  x[2 * pairs + 1] = sum;
  if (!odd) x[n] = middle;
  return 0;
}

// The staggered transforms. Cosines and sines differ in the symmetry by which they fold, and in which places of the
// result are running sums.

// Turns each pair of the spectrum back by its angle: places 2j-1 and 2j take the odd and the even part.
template<class R> void turn_pairs(R* x, int64_t n, const R* turn) {
  const int64_t odd = n % 2;
  for (int64_t j = 1; j <= pairs_of(n); ++j) {
    const R c = turn[2 * j - 2], s = turn[2 * j - 1], re = x[2 * j - odd], im = x[2 * j + 1 - odd];
    x[2 * j - 1] = s * re - c * im, x[2 * j] = c * re + s * im;
  }
}
// And forward again. `sign` is that of the imaginary parts.
template<class R> void form_pairs(R* x, int64_t n, const R* turn, R sign) {
  const int64_t odd = n % 2;
  for (int64_t j = pairs_of(n); j >= 1; --j) {
    const R c = turn[2 * j - 2], s = turn[2 * j - 1], v = x[2 * j - 1], u = x[2 * j];
    x[2 * j - odd] = c * u + s * v, x[2 * j + 1 - odd] = sign * (s * u - c * v);
  }
}

// x[k] = 2 sum of x_j cos(pi (2j+1)k / 2n), k = 0 .. n-1.
template<class R>
int32_t backward_staggered_cosine(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table) {
  for (int64_t i = 0; i < n / 2; ++i) {
    const R b = x[i], a = x[n - 1 - i], t = 2 * table.half[i] * (b - a);
    x[i] = a + b + t, x[n - 1 - i] = a + b - t;
  }
  if (n % 2) x[n / 2] *= 2;
  if (const int32_t status = dft_forward(handle, x)) return status;
  const R middle = x[1];
  turn_pairs(x, n, table.turn);
  R sum = n % 2 ? 0 : R(0.5) * middle;
  if (n % 2 == 0) x[n - 1] = sum;
  for (int64_t j = pairs_of(n); j >= 1; --j) x[2 * j - 1] = sum += x[2 * j - 1];
  return 0;
}

// x[k] = 2 sum of x_j sin(pi (2j+1)(k+1) / 2n), k = 0 .. n-1.
template<class R>
int32_t backward_staggered_sine(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table) {
  for (int64_t i = 0; i < n / 2; ++i) {
    const R b = x[i], a = x[n - 1 - i], t = 2 * table.half[i] * (a + b);
    x[i] = (b - a) + t, x[n - 1 - i] = t - (b - a);
  }
  if (n % 2) x[n / 2] *= 4;
  if (const int32_t status = dft_forward(handle, x)) return status;
  const R middle = x[1];
  turn_pairs(x, n, table.turn);
  R sum = x[0] *= R(0.5);
  for (int64_t j = 1; j <= pairs_of(n); ++j) x[2 * j] = sum += x[2 * j];
  if (n % 2 == 0) x[n - 1] = middle;
  return 0;
}

// The forward kernels divide by the table of halves, and stop at a zero in it: this many pairs can be formed.
template<class R> int64_t pairs_with_divisor(const R* half, int64_t n) {
  int64_t count = 0;
  while (count < n / 2 && half[count] != 0) ++count;
  return count;
}
inline constexpr int32_t zero_divisor = INT32_MIN;   // no status of a DFT

// x[k] = x_0 + 2 sum of x_j cos(pi j(2k+1) / 2n), k = 0 .. n-1, times 2 `mean`.
template<class R>
int32_t forward_staggered_cosine(
    R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table, R mean = R(0.5)) {
  const R middle = 2 * x[n - 1];
  for (int64_t j = 1; 2 * j + 1 < n; ++j) x[2 * j - 1] -= x[2 * j + 1];
  form_pairs(x, n, table.turn, R(-1));
  if (n % 2 == 0) x[1] = middle;
  if (const int32_t status = dft_backward(handle, x)) return status;
  const int64_t pairs = pairs_with_divisor(table.half, n);
  R b = x[0];
  for (int64_t j = 0; j < pairs; ++j) {
    const R a = x[j + 1], next = x[n - 1 - j], m = (a + b) * mean, d = (b - a) * (mean / 2) / table.half[j];
    x[j] = m + d, x[n - 1 - j] = m - d;
    b = next;
  }
  if (pairs < n / 2) return zero_divisor;
  if (n % 2) x[n / 2] = b * (2 * mean);
  return 0;
}

// x[k] = 2 sum over j < n-1 of x_j sin(pi (j+1)(2k+1) / 2n) + (-1)^k x_(n-1), k = 0 .. n-1, times 2 `mean`.
template<class R>
int32_t forward_staggered_sine(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table, R mean = R(0.5)) {
  const R middle = x[n - 1];
  for (int64_t j = pairs_of(n); j >= 1; --j) x[2 * j] -= x[2 * j - 2];
  x[0] *= 2;
  form_pairs(x, n, table.turn, R(1));
  if (n % 2 == 0) x[1] = middle;
  if (const int32_t status = dft_backward(handle, x)) return status;
  if (n % 2) x[n / 2] *= mean;
  const int64_t pairs = pairs_with_divisor(table.half, n);
  for (int64_t i = 0; i < pairs; ++i) {
    const R u = x[i], v = x[n - 1 - i], e = (u - v) * mean, t = (u + v) * (mean / 2) / table.half[i];
    x[i] = e + t, x[n - 1 - i] = t - e;
  }
  return pairs < n / 2 ? zero_divisor : 0;
}

// x[k] = 2 sum of x_j cos or sin(pi (2j+1)(2k+1) / 4n), k = 0 .. n-1, in both directions: the other staggered
// transform between products with, or quotients by, the table of fourths and sums, or differences, of neighbours.
template<class R>
int32_t backward_staggered2(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table, bool is_cosine) {
  for (int64_t i = 0; i < n; ++i) x[i] *= table.fourth[i];
  if (const int32_t status =
          (is_cosine ? backward_staggered_sine<R> : backward_staggered_cosine<R>)(x, n, handle, table))
    return status;
  R sum = is_cosine ? x[n - 1] : x[0];
  if (is_cosine)
    for (int64_t k = n - 2; k >= 0; --k) x[k] = sum += 2 * x[k];
  else
    for (int64_t k = 1; k < n; ++k) x[k] = sum += 2 * x[k];
  return 0;
}
template<class R>
int32_t forward_staggered2(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table, bool is_cosine) {
  if (is_cosine) {
    for (int64_t i = 0; i < n - 1; ++i) x[i] -= x[i + 1];
    x[n - 1] *= 2;
  } else {
    for (int64_t i = n - 1; i >= 1; --i) x[i] -= x[i - 1];
    x[0] *= 2;
  }
  if (const int32_t status =
          (is_cosine ? forward_staggered_sine<R> : forward_staggered_cosine<R>)(x, n, handle, table, 1))
    return status;
  for (int64_t i = 0; i < n; ++i) x[i] /= 4 * table.fourth[i];
  return 0;
}

}  // namespace qor::poisson
