// Trigonometric transforms, each through one real Fourier transform of the same length. Passes before and after it turn
// or fold the data and its half spectrum with sines and cosines that the commit has tabulated.
#pragma once
#include <numbers>

#include "both_ends.h"
#include "messages.h"
#include "numeric/work_array.h"
#include "qor_dfti.h"

namespace qor::pde {

// Where the tables of a kind lie, from the address that kernels get; entries are those of k = 1, 2, ...
template<class R> struct trig_tables {
  const R* turn;  // cos(k pi/n), sin(k pi/n); for the sine transform sin(k pi/n) alone
  const R* half;  // sin((2k-1) pi/2n), up to n/2
  const R* fourth;  // sin((2k-1) pi/4n), up to n
  trig_tables(const R* first, int64_t n, int64_t kind)
      : turn(first), half(first + (kind < tt_staggered2_cosine ? n : 2 * n)), fourth(first + n) {}
  // Cosines and sines of k pi/2n, and for a register, whose k is even, of the next ones.
  template<class V> couple<V> angles(int64_t k, int64_t n) const {
    const auto sine = [=, this](int64_t k) { return k % 2 ? half[k / 2] : turn[k - 1]; };
    if constexpr (std::is_same_v<V, R>) return {sine(n - k), sine(k)};
    else {
      const R *const even = turn + k - 2, *const odd = half + k / 2,
                     *const far = n % 2 ? turn + n - k - 2 : half + (n - k) / 2 - 1;
      if constexpr (sizeof(R) == 8) return {V{even[0], far[0]}, V{even[1], odd[0]}};
      else return {V{even[0], far[0], even[2], far[-1 - n % 2]}, V{even[1], odd[0], even[3], odd[1]}};
    }
  }
  bool has_zero_half(int64_t n) const {
    int zeros = 0;  // all of them are counted: that takes registers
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

// The staggered transforms, for k = 0 .. n-1, with results multiplied by `scale`. Nothing but turns by the tables'
// angles stands around the Fourier transform, so that no digits are lost. A sine transform is the cosine one between a
// line in reverse and one whose odd elements have changed their signs.

// A line beside the caller's. Short ones lie on the stack.
template<class R> class line {
public:
  explicit line(int64_t n) : long_(n > room ? take_work<R>(n) : nullptr), start_(n > room ? long_.get() : short_) {}
  line(const line&) = delete;
  R* start() const { return start_; }  // null: there is no memory

private:
  static constexpr int64_t room = 8192 / sizeof(R);
  alignas(64) R short_[room];
  work_array<R> long_;
  R* const start_;
};

// Between x and a line v that holds its even elements in front and the odd ones behind them, in reverse.
template<bool Sine, bool Into, class R> void sort_by_parity(R* x, R* v, int64_t n) {
  each_place<R>(0, n / 2, [=]<class V>(int64_t j) QOR_INLINE {
    if constexpr (Into) {
      const auto [even, odd] = load_couples<V>(x + 2 * j);
      store(v + j, even), store_back(v + n - j, Sine ? -odd : odd);
    } else {
      const V odd = load_back<V>(v + n - j);
      store_couples(x + 2 * j, load<V>(v + j), Sine ? -odd : odd);
    }
  });
  if (n % 2) (Into ? v[n / 2] : x[n - 1]) = Into ? x[n - 1] : v[n / 2];
}

// Between the half spectrum v and x, whose elements k and n-k belong to pair k. The turn is its own inverse.
template<bool Sine, bool Into, class R>
void turn_spectrum(R* x, R* v, int64_t n, const trig_tables<R>& table, R scale) {
  const auto step = [=, &table]<class V>(int64_t k) QOR_INLINE {
    R *const up = x + k - Sine, *const end = x + n + 1 - k - Sine, *const pairs = v + 2 * k - n % 2;
    const auto [c, s] = table.template angles<V>(k, n);
    const auto turn = [&](V a, V b) { return couple<V>{scale * (c * a + s * b), scale * (s * a - c * b)}; };
    if constexpr (Into) {
      const V first = load<V>(up), last = load_back<V>(end);
      const auto [re, im] = Sine ? turn(last, first) : turn(first, last);
      store_couples(pairs, re, im);
    } else {
      const auto [re, im] = load_couples<V>(pairs);
      const auto [low, high] = turn(re, im);
      store(up, Sine ? high : low), store_back(end, Sine ? low : high);
    }
  };
  if (pairs_of(n)) step.template operator()<R>(1);
  each_place<R>(2, pairs_of(n) + 1, step);
  constexpr R root = std::numbers::sqrt2_v<R>;
  R& first = x[Sine ? n - 1 : 0];
  (Into ? v[0] : first) = scale * (Into ? first : v[0]);
  if (n % 2) return;
  R& middle = x[n / 2 - Sine];
  (Into ? v[1] : middle) = scale * (Into ? root * middle : root / 2 * v[1]);
}

// Forward x[k] = x_0 + 2 sum of x_j cos(pi j(2k+1) / 2n), or 2 sum over j < n-1 of x_j sin(pi (j+1)(2k+1) / 2n) +
// (-1)^k x_(n-1). Backward 2 sum of x_j cos(pi (2j+1)k / 2n) or sin(pi (2j+1)(k+1) / 2n).
template<bool Sine, class R>
int32_t staggered(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table, bool forward, R scale) {
  const line<R> work(n);
  R* const v = work.start();
  if (!v) return dft_no_memory;
  if (forward) turn_spectrum<Sine, true>(x, v, n, table, scale);
  else sort_by_parity<Sine, true>(x, v, n);
  if (const int32_t status = forward ? dft_backward(handle, v) : dft_forward(handle, v)) return status;
  if (forward) sort_by_parity<Sine, false>(x, v, n);
  else turn_spectrum<Sine, false>(x, v, n, table, 2 * scale);
  return 0;
}

// The last two kinds, for an even length. Elements 2j and n-1-2j become the parts of a number, which is turned. Of the
// Fourier transform of these n/2 numbers, turned again, each number has results 2k and n-1-2k for its parts. It is put
// together from the transform of their n parts.
template<bool Sine, class R> void form_numbers(const R* x, R* v, int64_t n, const R* fourth) {
  each_place<R>(0, (n + 2) / 4, [=]<class V>(int64_t j) QOR_INLINE {
    const auto number = [](V a, V b, V c, V s) {
      return Sine ? couple<V>{b * c + a * s, a * c - b * s} : couple<V>{a * c + b * s, b * c - a * s};
    };
    const auto [a, b] = load_couples<V>(x + 2 * j);
    const auto [p, q] = load_couples_back<V>(x + n - 2 * j);
    const auto [s, far_c] = load_couples<V>(fourth + 2 * j);
    const auto [far_s, c] = load_couples_back<V>(fourth + n - 2 * j);
    const auto [re, im] = number(a, q, c, s);
    const auto [far_re, far_im] = number(p, b, far_c, far_s);
    store_couples(v + 2 * j, re, im), store_couples_back(v + n - 2 * j, far_re, far_im);
  });
}
template<bool Sine, class R> void part_results(R* x, const R* v, int64_t n, const R* turn, R scale) {
  x[0] = scale * (v[0] + v[1]), x[n - 1] = scale * (Sine ? v[0] - v[1] : v[1] - v[0]);
  each_place<R>(1, n / 4 + 1, [=]<class V>(int64_t k) QOR_INLINE {
    const auto [c, s] = load_couples<V>(turn + 2 * k - 2);
    const auto [a, b] = load_couples<V>(v + 2 * k);
    const auto [p, q] = load_couples_back<V>(v + n + 2 - 2 * k);
    const V sum = scale * (c + s), rest = scale * (c - s), less = a - b, far_less = p - q, more = Sine ? -a - b : a + b,
            far_more = Sine ? -p - q : p + q;
    store_couples<V>(x + 2 * k - 1, sum * more + rest * far_more, rest * less + sum * far_less);
    store_couples_back<V>(x + n + 1 - 2 * k, sum * far_more - rest * more, sum * less - rest * far_less);
  });
}

// For an odd length. The angles of the elements are 1, 3, 5, ... 4n-th parts of a half turn. So are, but for signs,
// those of 1, 9, 17, ... parts: every fourth element upwards, then downwards, up and down again. In this order their
// sums are a Fourier transform, whose element 2k+1 is turned by 2k+1 parts.
template<bool Sine, class R> void sort_by_fours(const R* x, R* v, int64_t n) {
  const int64_t half = n / 2, fours = n / 4;
  each_place<R>(0, fours, [=]<class V>(int64_t t) QOR_INLINE {
    const auto [even, odd] = load_couples<V>(x + 4 * t);
    const auto [next_even, next_odd] = load_couples<V>(x + 4 * t + 2 * width_of<V, R>);
    const auto [a, c] = split(even, next_even);
    const auto [b, d] = split(odd, next_odd);
    store(v + t, a), store_back(v + half + 1 - t, Sine ? b : -b);
    store(v + half + 1 + t, V(-c)), store_back(v + n - t, Sine ? -d : d);
  });
  v[fours] = x[4 * fours];
  if (n % 4 == 3) v[fours + 1] = Sine ? x[n - 2] : -x[n - 2], v[n - 1 - fours] = -x[n - 1];
}
template<bool Sine, class R> void turn_parts(R* x, const R* v, int64_t n, const R* fourth, R scale) {
  const int64_t half = n / 2;
  const auto turn = [=]<class V>(int64_t k, V re, V im) QOR_INLINE {
    const V s = scale * load<V>(fourth + k), c = scale * load_back<V>(fourth + n - k), a = c * re + s * im,
            b = s * re - c * im;
    store_back(x + n - k, Sine ? a : b), store(x + k, Sine ? b : a);
  };
  turn(half, v[0], R(0));
  if (half) turn(0, v[1], v[2]);
  each_place<R>(1, (half + 1) / 2, [=]<class V>(int64_t t) QOR_INLINE {
    const auto [re, im] = load_couples<V>(v + 4 * t - 1);
    const auto [next_re, next_im] = load_couples<V>(v + 4 * t - 1 + 2 * width_of<V, R>);
    const auto [even_re, odd_re] = split(re, next_re);
    const auto [even_im, odd_im] = split(im, next_im);
    turn(half + t, even_re, even_im), turn(t, odd_re, odd_im);
  });
  if (half && half % 2 == 0) turn(half + half / 2, v[n - 2], v[n - 1]);
}

// In both directions x[k] = 2 sum of x_j cos or sin(pi (2j+1)(2k+1) / 4n).
template<bool Sine, class R>
int32_t staggered2(R* x, int64_t n, dft_descriptor** handle, const trig_tables<R>& table, R scale) {
  const line<R> work(n);
  R* const v = work.start();
  if (!v) return dft_no_memory;
  if (n % 2) sort_by_fours<Sine>(x, v, n);
  else form_numbers<Sine>(x, v, n, table.fourth);
  if (const int32_t status = dft_forward(handle, v)) return status;
  if (n % 2) turn_parts<Sine>(x, v, n, table.fourth, 2 * scale);
  else part_results<Sine>(x, v, n, table.turn, scale);
  return 0;
}

}  // namespace qor::pde
