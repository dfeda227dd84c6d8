// Trigonometric transforms, each through one real Fourier transform of the same length, in place and unscaled. Passes
// before and after it fold the data and its half spectrum with sines and cosines that the commit has tabulated.
#pragma once
#include <utility>

#include "messages.h"
#include "numeric/registers.h"
#include "qor_dfti.h"

namespace qor::pde {

// Where the tables of a kind lie, from the address that kernels get; entries are those of k = 1, 2, ...
template<class R> struct trig_tables {
  const R* turn;   // cos(k pi/n), sin(k pi/n); for the sine transform sin(k pi/n) alone
  const R* half;   // sin((2k-1) pi/2n), up to n/2
  const R* fourth; // sin((2k-1) pi/4n), up to n
  trig_tables(const R* first, int64_t n, int64_t kind)
      : turn(first), half(first + (kind < tt_staggered2_cosine ? n : 2 * n)), fourth(first + n) {}
  bool has_zero_half(int64_t n) const {
    int zeros = 0;                                   // all of them are counted: that takes registers
    for (int64_t k = 0; k < n / 2; ++k) zeros += half[k] == 0;
    return zeros;
  }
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
// And forward again, from the last pair down, so that results go where nothing is left to read. Before that, odd parts
// lose the next one for a cosine, even parts the one before for a sine.
template<bool Cosine, class R> void form_pairs(R* x, int64_t n, const R* turn) {
  using T = complex_value<R>;
  using V = register_of<T>;
  constexpr int width = lanes_per_register<T>;
  V above = in_first_lane<T, width>({n % 2 ? 0 : x[n - 1], 0});
  const auto form = [x, n, turn, &above]<int Count>(int64_t j) QOR_INLINE {
    const auto pairs_at = [](const R* from) { return load_first<Count>(reinterpret_cast<const T*>(from)); };
    const V angles = pairs_at(turn + 2 * j - 2), pairs = pairs_at(x + 2 * j - 1);
    V v = real_twice(pairs), u = imag_twice(pairs);
    if (!Cosine) u -= real_twice(pairs_at(x + 2 * j - 2));
    else v -= real_twice(Count < width ? above : (V)_mm_alignr_epi8((__m128i)above, (__m128i)pairs, sizeof(T)));
    const V by_u = angles * u, by_v = swap_parts(angles) * v;
    store_first<Count>(
        reinterpret_cast<T*>(x + 2 * j - n % 2), Cosine ? conj_parts(by_u) + by_v : by_u + conj_parts(by_v));
    above = pairs;
  };
  int64_t left = pairs_of(n);
  if (left % width) form.template operator()<1>(left--);
#pragma GCC unroll 2  // a loop this short can take half as long again where it crosses a cache line of code
  for (; left; left -= width) form.template operator()<width>(left - width + 1);
}

// Elements i and n-1-i become combine(both, divisor[i]), from the ends to the middle, as far as no divisor is zero.
// Returns whether none was. With `Shift` 1 they are made of elements i+1 and n-i, where n stands for 0.
template<int Shift, class R, class Combine>
bool combine_ends(R* x, int64_t n, const R* divisor, const Combine& combine) {
  using V = register_of<R>;
  constexpr int width = lanes_per_register<R>;
  const auto reversed = [](V v) {
    if constexpr (width == 2) return swap_parts(v);
    else return __builtin_shufflevector(v, v, 3, 2, 1, 0);
  };
  int64_t i = 0;
  V before = broadcast(x[0]);
  for (; i + width <= n / 2; i += width) {
    const V d = load<V>(divisor + i), low = load<V>(x + i + Shift), high = reversed(load<V>(x + n - width - i));
    if (_mm_movemask_epi8((__m128i)(d == V{}))) break;
    const V shifted = (V)_mm_alignr_epi8((__m128i)high, (__m128i)before, 16 - sizeof(R));
    const auto [first, last] = combine(low, Shift ? shifted : high, d);
    store(x + i, first), store(x + n - width - i, reversed(last));
    before = high;
  }
  for (R one_before = before[width - 1]; i < n / 2; ++i) {
    if (divisor[i] == 0) return false;
    const R high = x[n - 1 - i];
    const auto [first, last] = combine(x[i + Shift], Shift ? one_before : high, divisor[i]);
    x[i] = first, x[n - 1 - i] = last, one_before = high;
  }
  return true;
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

inline constexpr int32_t zero_divisor = INT32_MIN;   // no status of a DFT

// x[k] = x_0 + 2 sum of x_j cos(pi j(2k+1) / 2n), k = 0 .. n-1.
template<class R>
int32_t forward_staggered_cosine(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table) {
  // In single precision the last term goes by itself. A large one, as at a fixed side, would give large values that
  // cancel again, and quotients of what they leave.
  const R last = sizeof(R) == 4 ? std::exchange(x[n - 1], 0) : 0, middle = 2 * x[n - 1];
  form_pairs<true>(x, n, table.turn);
  if (n % 2 == 0) x[1] = middle;
  if (const int32_t status = dft_backward(handle, x)) return status;
  const R centre = x[(n + 1) / 2 % n];
  if (!combine_ends<1>(x, n, table.half, [](auto a, auto b, auto half) {
        const auto m = (a + b) * R(0.5), d = (b - a) * R(0.25) / half;
        return std::pair(m + d, m - d);
      }))
    return zero_divisor;
  if (n % 2) x[n / 2] = centre;
  if (last != 0) {
    for (int64_t k = 0; k < n / 2; ++k) {
      const R part = (k % 2 ? -2 : 2) * last * table.half[k];
      x[k] += part, x[n - 1 - k] += n % 2 ? part : -part;
    }
    if (n % 2) x[n / 2] += (n / 2 % 2 ? -2 : 2) * last;
  }
  return 0;
}

// x[k] = 2 sum over j < n-1 of x_j sin(pi (j+1)(2k+1) / 2n) + (-1)^k x_(n-1), k = 0 .. n-1.
template<class R>
int32_t forward_staggered_sine(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table) {
  const R middle = x[n - 1];
  form_pairs<false>(x, n, table.turn);
  x[0] *= 2;
  if (n % 2 == 0) x[1] = middle;
  if (const int32_t status = dft_backward(handle, x)) return status;
  if (n % 2) x[n / 2] *= R(0.5);
  const bool finished = combine_ends<0>(x, n, table.half, [](auto u, auto v, auto half) {
    const auto e = (u - v) * R(0.5), t = (u + v) * R(0.25) / half;
    return std::pair(e + t, t - e);
  });
  return finished ? 0 : zero_divisor;
}

// x[k] = 2 sum of x_j cos or sin(pi (2j+1)(2k+1) / 4n), k = 0 .. n-1, in both directions: the other staggered
// transform of products with the table of fourths gives half the differences of neighbours. Adding them up multiplies
// by `scale`, too.
template<class R>
int32_t staggered2(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table, bool is_cosine, R scale) {
  for (int64_t i = 0; i < n; ++i) x[i] *= table.fourth[i];
  if (const int32_t status =
          (is_cosine ? backward_staggered_sine<R> : backward_staggered_cosine<R>)(x, n, handle, table))
    return status;
  const int64_t first = is_cosine ? n - 1 : 0, step = is_cosine ? -1 : 1;
  R sum = x[first];
  x[first] *= scale;
  for (int64_t i = 1, k = first + step; i < n; ++i, k += step) x[k] = scale * (sum += 2 * x[k]);
  return 0;
}

}  // namespace qor::pde
