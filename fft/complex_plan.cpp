#include "complex_plan.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <iterator>

#include "fft/small/small_kernels.h"
#include "passes.h"

namespace qor::fft {
namespace {

using namespace passes;

// Radices that have kernels, and what a pass over some thousand elements costs: the same in both precisions, but for a
// factor.
struct priced_radix {
  int radix, cost;
};
constexpr priced_radix kernels[] = {{2, 62}, {3, 66}, {4, 61}, {5, 88}, {6, 80}, {7, 109}, {8, 84}, {9, 130}, {10, 106},
    {11, 150}, {12, 100}, {13, 168}, {14, 127}, {15, 133}, {16, 106}, {17, 200}, {19, 220}, {21, 155}, {22, 171},
    {26, 205}, {30, 160}};
constexpr int largest_own = 150;

constexpr bool has_kernel(int r) { return std::ranges::count(kernels, r, &priced_radix::radix); }

// Where transform i of a pass of radix r finds and leaves its values.
template<class T> struct place {
  const T *first, *others, *turns;
  T* results;
  int64_t step, out_row;
  place(const pass<T>& p, int r, int64_t i) : step((p.reversed ? -p.in_row : p.in_row) * p.groups), out_row(p.out_row) {
    const int64_t g = i / p.stride, q = i % p.stride;
    first = p.row(g) + q, others = p.reversed ? p.in + (p.length - g) * p.in_row + q : first;
    turns = p.last ? nullptr : p.twiddles + g * (r - 1) - 1, results = p.out + g * r * out_row + q;
  }
  const T* in(int j) const { return others + j * step; }       // but for j = 0
  T* out(int k) const { return results + k * out_row; }
};

// The transforms that share a register: two in single precision. One in double, or that is alone: then `b` is `a`.
template<class T, bool Alone> struct shared_places {
  using V = register_of<T>;
  static constexpr bool pair = lanes_per_register<T> == 2;
  place<T> a, b;
  shared_places(const pass<T>& p, int r, int64_t i) : a(p, r, i), b(pair && !Alone ? place<T>(p, r, i + 1) : a) {}
  static V both(const T* x, const T* y) {
    if constexpr (pair) return two_values(x, y);
    else return load<V>(x);
  }
  static V input(const T* x, const T* y) {
    return Alone ? (V)_mm_loaddup_pd(reinterpret_cast<const double*>(x)) : both(x, y);
  }
  V first() const { return input(a.first, b.first); }
  V get(int j) const { return input(a.in(j), b.in(j)); }
  void put_first(V v) const {
    store_one(a.results, v);
    if constexpr (pair) store_one(b.results, upper_half(v));
  }
  void put(int k, int l, V v) const {                          // result k of `a` and l of `b`
    if (a.turns) v = multiply<T>(both(a.turns + k, b.turns + l), v);
    store_one(a.out(k), v);
    if constexpr (pair) store_one(b.out(l), upper_half(v));
  }
};

// Any odd radix: sums and differences of opposite inputs meet cosines and sines. Four registers of results at a time
// hide the latency of their additions, and find their factors side by side: one for all lanes, which single precision
// stores twice, or, where a transform is alone in its registers, one for each of two results.
constexpr int results_abreast = 8;
template<class T, bool Alone> void transform_odd(int r, const double* factors, const shared_places<T, Alone>& at) {
  using V = register_of<T>;
  constexpr int together = Alone ? 2 : 1;
  const auto factor = [](const double* from) { return (V)(Alone ? load<f64x2>(from) : _mm_loaddup_pd(from)); };
  const int h = r / 2;
  V sum[largest_own / 2], difference[largest_own / 2];
  const V x0 = at.first();
  V all = x0;
  for (int j = 1; j <= h; ++j) {
    const V x = at.get(j), y = at.get(r - j);
    sum[j - 1] = x + y, difference[j - 1] = x - y, all = all + sum[j - 1];
  }
  at.put_first(all);
  const auto find = [&](auto registers, int k) {             // results k + 1 and on
    const double* f = factors + k / results_abreast * results_abreast * 2 * h + k % results_abreast;
    V even[registers], odd[registers]{};
    for (V& v : even) v = x0;
#pragma GCC unroll 2
    for (int j = 0; j < h; ++j, f += 2 * results_abreast)
      for (int i = 0; i < registers; ++i)
        even[i] = even[i] + factor(f + together * i) * sum[j],
        odd[i] = odd[i] + factor(f + results_abreast + together * i) * difference[j];
    for (int i = 0, low = k + 1; i < registers && low <= h; ++i, low += together) {
      const int high = low + together - 1;
      const V turned = packed<T>{odd[i]}.times_minus_i().v;
      at.put(low, high, even[i] + turned), at.put(r - low, r - high, even[i] - turned);
    }
  };
  int k = 0;
  for (; k + 2 * together < h; k += 4 * together) find(std::integral_constant<int, 4>{}, k);
  if (k < h) find(std::integral_constant<int, 2>{}, k);
}

// Kernels of longer primes, which there are in double precision, take up to half the time. That of 53 is quick only on
// its own.
template<class T> constexpr bool by_kernel(int r) {
  return std::is_same_v<T, cdouble> && r > 23 && r != 53 && has_quick_kernel(r);
}
inline void transform_by_kernel(int r, const place<cdouble>& a) {
  f64x2 x[64];
  cdouble* const values = reinterpret_cast<cdouble*>(x);
  x[0] = load<f64x2>(a.first);
  for (int j = 1; j < r; ++j) x[j] = load<f64x2>(a.in(j));
  dft_z_small_transforms[r - 2](values, values, 1, forward);
  store(a.out(0), x[0]);
  for (int k = 1; k < r; ++k) store(a.out(k), a.turns ? multiply<cdouble>(load<f64x2>(a.turns + k), x[k]) : x[k]);
}

template<class T> void run_odd_pass(int r, const pass<T>& p) {
  const int64_t count = p.groups * p.stride;
  if constexpr (std::is_same_v<T, cdouble>)
    if (by_kernel<T>(r)) {
      for (int64_t i = 0; i < count; ++i) transform_by_kernel(r, {p, r, i});
      return;
    }
  constexpr int W = lanes_per_register<T>;
  int64_t i = 0;
  for (; i + W <= count; i += W) transform_odd<T, false>(r, p.factors, {p, r, i});
  if constexpr (W == 2)
    if (i < count) transform_odd<T, true>(r, p.factors, {p, r, i});
}

// Cosines and sines of all pairs of a result and an input.
template<class T> int64_t factor_count(int r) {
  return has_kernel(r) || by_kernel<T>(r)
             ? 0
             : (r / 2 + results_abreast - 1) / results_abreast * results_abreast * (r / 2) * 2;
}

template<class T> void dispatch(int r, const pass<T>& p) {
  [&]<std::size_t... I>(std::index_sequence<I...>) {
    if (!((r == kernels[I].radix && (run_pass<kernels[I].radix, T>(p), true)) || ...)) run_odd_pass(r, p);
  }(std::make_index_sequence<std::size(kernels)>{});
}

// The cheapest radices with kernels for what is left of the length, in rising order.
template<class T> struct cheapest {
  int64_t length, stride;
  int cost = INT32_MAX, count = 0;
  int16_t radix[complex_plan<T>::most_passes], tried[complex_plan<T>::most_passes];

  void search(int64_t left, int from, int spent, int depth) {
    if (spent >= cost) return;
    if (left == 1) cost = spent, count = depth, std::copy(tried, tried + depth, radix);
    for (int i = from; i < int(std::size(kernels)); ++i) {
      const auto [r, price] = kernels[i];
      // Rows that lie a multiple of 4 KB apart meet in one set of the cache, which has no room for more than eight.
      const bool crowded = r * std::gcd(length / r * stride * int64_t(sizeof(T)), int64_t(4096)) > 8 * 4096;
      if (left % r == 0)
        tried[depth] = int16_t(r), search(left / r, i, spent + (crowded ? 2 * price : price), depth + 1);
    }
  }
};

}  // namespace

template<class T> bool complex_plan<T>::factor(int64_t n, int largest_prime, int64_t stride) {
  length = int32_t(n), passes = 0;
  int64_t left = n;
  for (const int p : {2, 3, 5, 7, 11, 13, 17, 19})
    while (left % p == 0) left /= p;
  const int64_t served = n / left;  // by kernels
  for (int p = 23; p <= largest_prime; p += 2)
    for (; left % p == 0; left /= p) radix[passes++] = int16_t(p);
  if (left > 1) return false;
  cheapest<T> best{n, stride};
  best.search(served, 0, 0, 0);
  std::copy(best.radix, best.radix + best.count, radix + passes), passes += best.count;
  std::sort(radix, radix + passes);
  // First comes a large radix, but none that outgrows the registers, and an even one if it can be: all later rows are
  // even then. In single precision 21 is a little quicker there than 7.
  const auto merit = [&](int r) {
    return r % 2 > length % 2 || !has_kernel(r) ? 0 : r <= 16 ? r : r == 21 && lanes_per_register<T> == 2 ? 8 : 6;
  };
  int16_t* const first = std::max_element(radix, radix + passes, [&](int a, int b) { return merit(a) < merit(b); });
  std::rotate(radix, first, first + 1);
  return true;
}

template<class T> int64_t complex_plan<T>::table_bytes() const {
  int64_t bytes = 0, left = length;
  for (int i = 0; i < passes; ++i) {
    left /= radix[i];
    if (left > 1) bytes += left * (radix[i] - 1) * int64_t(sizeof(T));
    bytes += factor_count<T>(radix[i]) * int64_t(sizeof(double));
  }
  return bytes;
}

template<class T> void complex_plan<T>::fill_tables(void* at, T* buffer, bool for_adjacent) {
  adjacent = for_adjacent;
  using R = real_of<T>;
  const circle<T> root(length, buffer);
  T* w = static_cast<T*>(at);
  twiddles = w;
  int64_t left = length;
  for (int i = 0; i < passes; ++i) {
    const int64_t whole = left;
    left /= radix[i];
    if (left == 1) break;
    // The first pass of a lone vector takes groups by registers.
    const int64_t abreast = i == 0 && !adjacent && has_kernel(radix[0]) ? lanes_per_register<T> : 1;
    for (int64_t g = 0; g < left;) {
      const int64_t now = left - g < abreast ? 1 : abreast;
      for (int k = 1; k < radix[i]; ++k)
        for (int64_t j = g; j < g + now; ++j) *w++ = root[j * k * (length / whole)];
      g += now;
    }
  }
  double* to = reinterpret_cast<double*>(w);
  factors = to;
  const auto put = [&](R x) {
    const R both[]{x, x};
    std::memcpy(to++, both, sizeof *to);
  };
  for (int i = 0; i < passes; ++i)
    if (const int r = radix[i]; factor_count<T>(r)) {
      for (int k = 0; k < r; ++k) buffer[k] = unit_root<T>(k, r);
      for (int k = 1; k <= r / 2; k += results_abreast)
        for (int j = 1; j <= r / 2; ++j) {
          for (int abreast = 0; abreast < results_abreast; ++abreast) put(buffer[(k + abreast) * j % r].re);
          for (int abreast = 0; abreast < results_abreast; ++abreast) put(-buffer[(k + abreast) * j % r].im);
        }
    }
  assert(reinterpret_cast<char*>(to) - static_cast<char*>(at) <= table_bytes());
}

// The passes from `in`, whose rows lie in_stride apart, to dense rows that take the two buffers in turn. last(p) does
// the last one.
template<class T>
template<class Last>
void complex_plan<T>::run_passes(
    const T* in, int64_t in_stride, int64_t count, T* even, T* odd, direction way, const Last& last) const {
  pass<T> p{in, twiddles, nullptr, length, count, in_stride, count, !adjacent, false, way == backward, factors, length};
  for (int i = 0; i < passes; ++i) {
    const int r = radix[i];
    p.groups /= r;
    if (p.groups == 1) return p.last = true, last(r, p);
    p.out = i % 2 ? odd : even;
    dispatch(r, p);
    p.twiddles += p.groups * (r - 1), p.factors += factor_count<T>(r);
    p.in = p.out, p.stride *= r, p.in_row = p.out_row = p.stride;
    p.first_of_one = p.reversed = false;
  }
}

template<class T> void complex_plan<T>::run(const T* in, T* out, T* buffer, direction way) const {
  // The last pass may work in place.
  run_passes(in, 1, 1, buffer, out, way, [&](int r, pass<T>& p) { p.out = out, dispatch(r, p); });
}

template<class T> int64_t complex_plan<T>::buffer_length(int64_t count) const {
  return std::min(passes - 1, 2) * length * count;
}

template<class T>
void complex_plan<T>::run_adjacent(
    const T* in, int64_t in_stride, T* out, int64_t out_stride, int64_t count, T* buffer, direction way) const {
  run_passes(in, in_stride, count, buffer, buffer + length * count, way, [&](int r, pass<T>& p) {
    // Its results leave rows of `count` neighbours between them, which lie apart in `out`.
    const int64_t runs = length / r;
    p.stride = count, p.out_row = runs * out_stride;
    for (int64_t i = 0; i < runs; ++i, p.in += count) p.out = out + i * out_stride, dispatch(r, p);
  });
}

template struct complex_plan<cdouble>;
template struct complex_plan<cfloat>;

}  // namespace qor::fft
