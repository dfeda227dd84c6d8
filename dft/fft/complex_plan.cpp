/*
 * Computes complex transforms of mixed radix in passes that leave the results in natural order,
 * with no separate reordering. factor chooses the radices and their order, table_bytes tells how
 * much memory the tables need, fill_tables writes them, and run carries out the passes; they have
 * to be called in that order. The tables are laid out just as the passes read them, so a change to
 * the order of radices or to the grouping in a pass must be made in fill_tables too. Inverse
 * transforms use the same tables and read the input backwards.
 */
#include "complex_plan.h"

#include <algorithm>
#include <iterator>

#include "small_dft.h"

namespace qor {
namespace {

// Radices that have kernels, and what a pass over some thousand elements costs: the same in both precisions, but for a factor.
struct priced_radix { int radix, cost; };
// Has to stay in rising order of radix, because the search moves only forward through it and the
// chosen radices are expected to rise.
constexpr priced_radix kernels[] = {{2, 62},   {3, 66},   {4, 61},   {5, 88},   {6, 80},   {7, 109},  {8, 84},   {9, 130},
                                    {10, 106}, {11, 150}, {12, 100}, {13, 168}, {14, 127}, {15, 133}, {16, 106}, {22, 171}};
// Sizes the arrays of run_odd_pass: 75 pairs of opposite inputs, enough for radices up to 151. The
// largest_prime given to factor has to respect that.
constexpr int largest_own = 150;

constexpr bool has_kernel(int r) { return std::ranges::count(kernels, r, &priced_radix::radix); }

// One pass turns `groups` groups of `stride` neighbouring transforms of length R. Input j of group p stands
// j * groups rows further than input 0, a row having `stride` elements.
template<class T> struct pass {
  const T *in, *twiddles;
  T* out;
  int64_t groups, stride;
  bool last, reversed;
  const real_of<T>* roots;

  // Reversed, row 0 stays and row j becomes row length - j, so a length of 8 is read as 0, 7, 6
  // and so on down to 1. That turns a forward transform into an inverse one.
  const T* row(int64_t j) const { return in + (reversed && j ? length - j : j) * stride; }
  int64_t length;
};

// The lower half of a register holds the last transform of an odd number of single-precision ones.
template<class T, bool Half> ALWAYS_INLINE register_of<T> load_lanes(const T* from) {
  if constexpr (!Half) return load<register_of<T>>(from);
  else return _mm_loadl_pi(register_of<T>{}, reinterpret_cast<const __m64*>(from));
}
template<class T, bool Half> ALWAYS_INLINE void store_lanes(T* to, register_of<T> v) {
  if constexpr (!Half) store(to, v);
  else _mm_storel_pi(reinterpret_cast<__m64*>(to), v);
}

template<class T> ALWAYS_INLINE f32x4 two_values(const T* a, const T* b) {
  return _mm_loadh_pi(_mm_loadl_pi(f32x4{}, reinterpret_cast<const __m64*>(a)), reinterpret_cast<const __m64*>(b));
}

// A root of unity, split for multiplications.
template<class T> struct rotation {
  register_of<T> re, im;
  ALWAYS_INLINE void set(const T& w) { re = broadcast(w.re), im = broadcast(w.im); }
  // For w = c + id and v = a + ib the products are (ca, cb) and (db, da); subtracting in the first
  // place and adding in the second gives (ca - db, cb + da).
  ALWAYS_INLINE register_of<T> operator*(register_of<T> v) const { return subtract_add(re * v, im * swap_parts(v)); }
};

// Input 0 has its own pointer because in reversed order it need not lie on the line that step
// draws through the others. All inputs are loaded before the first store, which lets the last pass
// work in place.
template<int R, class T, bool Half, bool Last> ALWAYS_INLINE void transform_neighbours(const T* first, const T* in, int64_t step, T* out, int64_t stride, const rotation<T>* turn) {
  packed<T> x[R], y[R];
  x[0].v = load_lanes<T, Half>(first);
  each<R - 1>([&](auto k) { x[k + 1].v = load_lanes<T, Half>(in + step * (k + 1)); });
  quick_dft<R>(x, y);
  store_lanes<T, Half>(out, y[0].v);
  each<R - 1>([&](auto k) { store_lanes<T, Half>(out + stride * (k + 1), Last ? y[k + 1].v : turn[k] * y[k + 1].v); });
}

// Group g reads rows g, g + groups, g + 2 * groups and so on, and writes its R results as
// neighbouring rows from R * g. With radices 3 and 4, the first pass of length 12 takes inputs 1,
// 5, 9 to places 3, 4, 5.
template<int R, class T, bool Last> FLATTEN void run_groups(const pass<T>& p) {
  constexpr int W = lanes_per_register<T>;
  const int64_t s = p.stride, step = (p.reversed ? -s : s) * p.groups;
  const T* w = p.twiddles;
  for (int64_t g = 0; g < p.groups; ++g, w += R - 1) {
    rotation<T> turn[R];
    if constexpr (!Last) each<R - 1>([&](auto k) { turn[k].set(w[k]); });
    // Reversed input gets here only when a single pass does the whole transform, as run clears the
    // flag after the first pass.
    const T *first = p.row(g), *in = p.reversed ? p.in + (p.length - g) * s : first;
    T* out = p.out + R * g * s;
    int64_t q = 0;
    for (; q + W <= s; q += W) transform_neighbours<R, T, false, Last>(first + q, in + q, step, out + q, s, turn);
    if constexpr (W == 2)
      if (q < s) transform_neighbours<R, T, true, Last>(first + q, in + q, step, out + q, s, turn);
  }
}

// The first pass finds neighbours in different groups, each with its own rotations.
template<int R, class T> FLATTEN void run_first(const pass<T>& p) {
  constexpr bool pairs = lanes_per_register<T> == 2;
  const bool reversed = p.reversed;
  const int64_t groups = p.groups, step = reversed ? -groups : groups;
  const T *w = p.twiddles, *const end = p.in + p.length;
  int64_t g = 0;
  if constexpr (pairs) {
    for (; g + 2 <= groups; g += 2, w += 2 * (R - 1)) {
      packed<T> x[R], y[R];
      const T* const in = reversed ? end - g - 1 : p.in + g;
      // Reversed, groups g and g + 1 lie next to each other in falling order, so the halves are
      // exchanged after loading. Input 0 is gathered from two places, because row 0 does not move
      // to the far end.
      x[0].v = reversed ? two_values<T>(p.row(g), in) : load<f32x4>(in);
      each<R - 1>([&](auto k) {
        const f32x4 v = load<f32x4>(in + step * (k + 1));
        x[k + 1].v = reversed ? _mm_movelh_ps(upper_half(v), v) : v;
      });
      quick_dft<R>(x, y);
      // Each load takes the factors of both groups for one result, an order that fill_tables makes
      // for this loop.
      each<R - 1>([&](auto k) { y[k + 1].v = multiply<T>(load<f32x4>(w + 2 * k), y[k + 1].v); });
      T* const out = p.out + R * g;
      // A register holds the same result of two groups, but the output wants each group's results
      // together. Low halves go to group g and high halves to group g + 1; an odd radix leaves one
      // result over.
      each<R / 2>([&](auto i) {
        const f32x4 a = y[2 * i].v, b = y[2 * i + 1].v;
        store(out + 2 * i, _mm_movelh_ps(a, b)), store(out + R + 2 * i, _mm_movehl_ps(b, a));
      });
      if constexpr (R % 2) _mm_storel_pi(reinterpret_cast<__m64*>(out + R - 1), y[R - 1].v), _mm_storeh_pi(reinterpret_cast<__m64*>(out + 2 * R - 1), y[R - 1].v);
    }
  }
  // For single precision this is the last group of an odd number, whose factors are stored singly;
  // for double precision it is the whole pass.
  for (; g < groups; ++g, w += R - 1) {
    packed<T> x[R], y[R];
    const T* const in = reversed ? end - g : p.in + g;
    x[0].v = load_lanes<T, pairs>(p.row(g));
    each<R - 1>([&](auto k) { x[k + 1].v = load_lanes<T, pairs>(in + step * (k + 1)); });
    quick_dft<R>(x, y);
    store_lanes<T, pairs>(p.out + R * g, y[0].v);
    each<R - 1>([&](auto k) { store_lanes<T, pairs>(p.out + R * g + k + 1, multiply<T>(load_lanes<T, pairs>(w + k), y[k + 1].v)); });
  }
}

template<int R, class T> void run_pass(const pass<T>& p) {
  // Tested before the stride, since a plan of one pass has stride 1 and is also last, and a last
  // pass has no twiddles to read.
  if (p.last) run_groups<R, T, true>(p);
  else if (p.stride == 1) run_first<R, T>(p);
  else run_groups<R, T, false>(p);
}

// Any odd radix: sums and differences of opposite inputs meet cosines and sines. Four results at a time hide the
// latency of their additions.
template<class T> void run_odd_pass(int r, const pass<T>& p) {
  constexpr int together = 4;
  constexpr bool half = lanes_per_register<T> == 2;
  const int h = r / 2;
  const real_of<T> *const cosine = p.roots, *const sine = cosine + r;
  const T* w = p.twiddles;
  for (int64_t g = 0; g < p.groups; ++g, w += p.last ? 0 : r - 1)
    for (int64_t q = 0; q < p.stride; ++q) {
      packed<T> sum[largest_own / 2], difference[largest_own / 2];
      const packed<T> x0{load_lanes<T, half>(p.row(g) + q)};
      packed<T> all = x0;
      for (int j = 1; j <= h; ++j) {
        const packed<T> a{load_lanes<T, half>(p.row(g + j * p.groups) + q)}, b{load_lanes<T, half>(p.row(g + (r - j) * p.groups) + q)};
        sum[j - 1] = a + b, difference[j - 1] = a - b, all = all + sum[j - 1];
      }
      T* const out = p.out + r * g * p.stride + q;
      store_lanes<T, half>(out, all.v);
      for (int k = 1; k <= h; k += together) {
        packed<T> even[together], odd[together];
        int at[together];
        // at is the index j * (k + i) modulo r. Both summands are below r, so one subtraction is
        // enough: for r = 17 and result 5 it runs 5, 10, 15, 3, 8.
        for (int i = 0; i < together; ++i) even[i] = x0, odd[i] = packed<T>{}, at[i] = k + i;
        for (int j = 0; j < h; ++j)
          for (int i = 0; i < together; ++i) {
            even[i] = even[i] + cosine[at[i]] * sum[j], odd[i] = odd[i] + sine[at[i]] * difference[j];
            at[i] += k + i;
            if (at[i] >= r) at[i] -= r;
          }
        // The last round may compute more results than are left, and these are dropped. For r = 19
        // the rounds start at 1, 5 and 9, and of the third only result 9 and its mirror image 10
        // are stored.
        for (int i = 0; i < together && k + i <= h; ++i) {
          const packed<T> turned = odd[i].times_minus_i();
          register_of<T> low = (even[i] + turned).v, high = (even[i] - turned).v;
          if (!p.last) low = multiply<T>(load_lanes<T, half>(w + k + i - 1), low), high = multiply<T>(load_lanes<T, half>(w + r - k - i - 1), high);
          store_lanes<T, half>(out + (k + i) * p.stride, low), store_lanes<T, half>(out + (r - k - i) * p.stride, high);
        }
      }
    }
}

template<class T, std::size_t... I> void dispatch(int r, const pass<T>& p, std::index_sequence<I...>) {
  // The fold stops at the first radix that matches; what has no kernel goes to the general pass,
  // which needs an odd radix.
  if (!((r == kernels[I].radix && (run_pass<kernels[I].radix, T>(p), true)) || ...)) run_odd_pass(r, p);
}

// The cheapest radices with kernels for what is left of the length, in rising order.
template<class T> struct cheapest {
  int64_t length;
  int cost = INT32_MAX, count = 0;
  // The first descent takes the smallest radix again and again, so a length of 2^20 needs room for
  // 20 entries here even if the final plan has far fewer.
  int16_t radix[complex_plan<T>::most_passes], tried[complex_plan<T>::most_passes];

  void search(int64_t left, int from, int spent, int depth) {
    // Prices are positive, so a path that already costs as much as the best one can't beat it.
    // Among equals the one found first stays.
    if (spent >= cost) return;
    if (left == 1) cost = spent, count = depth, std::copy(tried, tried + depth, radix);
    for (int i = from; i < int(std::size(kernels)); ++i) {
      const auto [r, price] = kernels[i];
      // Rows that lie a multiple of 4 KB apart meet in one set of the cache, which has no room for more than eight.
      const bool crowded = r > 8 && length / r * sizeof(T) % 4096 == 0;
      // Starting again at i allows a radix to repeat but tries each combination in one order only.
      // For 8192 cfloat values, rows of radix 16 lie 8192 / 16 * 8 = 4096 bytes apart, so that
      // pass is priced at 212 instead of 106.
      if (left % r == 0) tried[depth] = int16_t(r), search(left / r, i, spent + (crowded ? 2 * price : price), depth + 1);
    }
  }
};

}  // namespace

// Returns false if a prime factor above largest_prime is left, and the plan must not be used then.
// The length has to fit in 32 bits.
template<class T> bool complex_plan<T>::factor(int64_t n, int largest_prime) {
  length = int32_t(n), passes = 0;
  int64_t left = n;
  for (const int p : {2, 3, 5, 7, 11, 13})
    while (left % p == 0) left /= p;
  const int64_t served = n / left;                   // by kernels
  for (int p = 17; p <= largest_prime; p += 2)
    for (; left % p == 0; left /= p) radix[passes++] = int16_t(p);
  if (left > 1) return false;
  cheapest<T> best{n};
  best.search(served, 0, 0, 0);
  std::copy(best.radix, best.radix + best.count, radix + passes), passes += best.count;
  std::sort(radix, radix + passes);
  if constexpr (lanes_per_register<T> == 2) {
    // The first pass finds its neighbours in other groups: the more it does the better. It makes all later rows even, if it can.
    const auto goes_first = [&](int r) { return r % 2 == 0 || length % 2; };
    const auto first = std::find_if(std::reverse_iterator(radix + passes), std::reverse_iterator(radix), goes_first);
    // Rotating keeps the others in rising order. For 1360 the radices 8, 10, 17 become 10, 8, 17,
    // and the later strides are 10 and 80. Nothing is found only if there are no passes, as for
    // length 1.
    if (first.base() != radix) std::rotate(radix, first.base() - 1, first.base());
  }
  return true;
}

// Must agree with what fill_tables writes. For cfloat and radices 10, 8, 17 it counts 136 * 9 + 17
// * 7 = 1343 twiddles and 34 roots: 10744 + 136 = 10880 bytes.
template<class T> int64_t complex_plan<T>::table_bytes() const {
  int64_t twiddle_count = 0, root_count = 0, left = length;
  for (int i = 0; i < passes; ++i) {
    left /= radix[i];
    if (left > 1) twiddle_count += left * (radix[i] - 1);
    if (!has_kernel(radix[i])) root_count += 2 * radix[i];
  }
  return twiddle_count * int64_t(sizeof(T)) + root_count * int64_t(sizeof(real_of<T>));
}

template<class T> void complex_plan<T>::fill_tables(void* at, T* buffer) {
  using R = real_of<T>;
  const circle<T> root(length, buffer);
  T* w = static_cast<T*>(at);
  // The plan keeps pointers into the caller's block, which has to outlive its use.
  twiddles = w;
  int64_t left = length;
  for (int i = 0; i < passes; ++i) {
    const int64_t whole = left;
    left /= radix[i];
    if (left == 1) break;
    // The first pass takes groups by registers.
    const int64_t abreast = i == 0 && has_kernel(radix[0]) ? lanes_per_register<T> : 1;
    for (int64_t g = 0; g < left;) {
      // Where the first pass works on two groups at once, their factors alternate; an odd group at
      // the end is stored singly.
      const int64_t now = left - g < abreast ? 1 : abreast;
      for (int k = 1; k < radix[i]; ++k)
        for (int64_t j = g; j < g + now; ++j) *w++ = root[j * k * (length / whole)];
      g += now;
    }
  }
  R* r = reinterpret_cast<R*>(w);
  roots = r;
  for (int i = 0; i < passes; ++i)
    if (const int n = radix[i]; !has_kernel(n)) {
      // First all cosines, then all sines, the latter as negated imaginary parts; run_odd_pass
      // finds them r places further on.
      for (int k = 0; k < n; ++k) r[k] = unit_root<T>(k, n).re, r[n + k] = -unit_root<T>(k, n).im;
      r += 2 * n;
    }
}

// The input may be the output too. With several passes the first writes to buffer, which must not
// overlap either and has to hold length elements; a single pass leaves buffer untouched.
template<class T> void complex_plan<T>::run(const T* in, T* out, T* buffer, bool inverse) const {
  pass<T> p{in, twiddles, nullptr, length, 1, false, inverse, roots, length};
  for (int i = 0; i < passes; ++i) {
    const int r = radix[i];
    p.groups /= r, p.last = p.groups == 1;
    // Three passes write to buffer, out and out. The third has one group, whose results go back to
    // the very rows it has read; earlier passes move their rows and need separate memory.
    p.out = i % 2 || p.last ? out : buffer;          // the last pass may work in place
    dispatch(r, p, std::make_index_sequence<std::size(kernels)>{});
    // Steps over the factors of this pass, one set of r - 1 for each group, as fill_tables laid
    // them out.
    if (!p.last) p.twiddles += p.groups * (r - 1);
    if (!has_kernel(r)) p.roots += 2 * r;
    p.in = p.out, p.stride *= r, p.reversed = false;
  }
}

template struct complex_plan<cdouble>;
template struct complex_plan<cfloat>;

}  // namespace qor
