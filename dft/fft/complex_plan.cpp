#include "complex_plan.h"

#include <algorithm>
#include <iterator>

#include "small_dft.h"

namespace qor {
namespace {

constexpr int table_radices[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 13, 15, 16};   // that have kernels
constexpr int largest_own = 150;

constexpr bool has_kernel(int r) { return std::find(std::begin(table_radices), std::end(table_radices), r) != std::end(table_radices); }

// One pass turns `groups` groups of `stride` neighbouring transforms of length R. Input j of group p stands
// j * groups rows further than input 0, a row having `stride` elements.
template<class T> struct pass {
  const T *in, *twiddles;
  T* out;
  int64_t groups, stride;
  bool last, reversed;
  const real_of<T>* roots;

  const T* row(int64_t j) const { return in + (reversed && j ? length - j : j) * stride; }
  int64_t length;
};

template<class T> using vector_of = register_of<T>;

// The lower half of a register holds the last transform of an odd number of single-precision ones.
template<class T, bool Half> ALWAYS_INLINE vector_of<T> load_lanes(const T* from) {
  if constexpr (!Half) return load<vector_of<T>>(from);
  else return _mm_loadl_pi(vector_of<T>{}, reinterpret_cast<const __m64*>(from));
}
template<class T, bool Half> ALWAYS_INLINE void store_lanes(T* to, vector_of<T> v) {
  if constexpr (!Half) store(to, v);
  else _mm_storel_pi(reinterpret_cast<__m64*>(to), v);
}

template<class T> ALWAYS_INLINE f32x4 two_values(const T* a, const T* b) {
  return _mm_loadh_pi(_mm_loadl_pi(f32x4{}, reinterpret_cast<const __m64*>(a)), reinterpret_cast<const __m64*>(b));
}

// A root of unity, split for multiplications.
template<class T> struct rotation {
  vector_of<T> re, im;
  ALWAYS_INLINE void set(const T& w) { re = broadcast(w.re), im = broadcast(w.im); }
  ALWAYS_INLINE vector_of<T> operator*(vector_of<T> v) const { return subtract_add(re * v, im * swap_parts(v)); }
};

template<int R, class T, bool Half, bool Last> ALWAYS_INLINE void transform_neighbours(const T* first, const T* in, int64_t step, T* out, int64_t stride, const rotation<T>* turn) {
  packed<T> x[R], y[R];
  x[0].v = load_lanes<T, Half>(first);
  each<R - 1>([&](auto k) { x[k + 1].v = load_lanes<T, Half>(in + step * (k + 1)); });
  dft<R>(x, y);
  store_lanes<T, Half>(out, y[0].v);
  each<R - 1>([&](auto k) { store_lanes<T, Half>(out + stride * (k + 1), Last ? y[k + 1].v : turn[k] * y[k + 1].v); });
}

template<int R, class T, bool Last> FLATTEN void run_groups(const pass<T>& p) {
  constexpr int W = lanes_per_register<T>;
  const int64_t s = p.stride, step = (p.reversed ? -s : s) * p.groups;
  const T* w = p.twiddles;
  for (int64_t g = 0; g < p.groups; ++g, w += R - 1) {
    rotation<T> turn[R];
    if constexpr (!Last) each<R - 1>([&](auto k) { turn[k].set(w[k]); });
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
  const T* w = p.twiddles;
  int64_t g = 0;
  if constexpr (lanes_per_register<T> == 2) {
    for (; g + 2 <= p.groups; g += 2, w += 2 * (R - 1)) {
      packed<T> x[R], y[R];
      each<R>([&](auto k) {
        const int64_t j = g + k * p.groups;
        x[k].v = p.reversed ? two_values<T>(p.row(j), p.row(j + 1)) : load<f32x4>(p.row(j));
      });
      dft<R>(x, y);
      each<R - 1>([&](auto k) { y[k + 1].v = multiply<T>(load<f32x4>(w + 2 * k), y[k + 1].v); });
      T* const out = p.out + R * g;
      each<R / 2>([&](auto i) {
        const f32x4 a = y[2 * i].v, b = y[2 * i + 1].v;
        store(out + 2 * i, _mm_movelh_ps(a, b)), store(out + R + 2 * i, _mm_movehl_ps(b, a));
      });
      if constexpr (R % 2) _mm_storel_pi(reinterpret_cast<__m64*>(out + R - 1), y[R - 1].v), _mm_storeh_pi(reinterpret_cast<__m64*>(out + 2 * R - 1), y[R - 1].v);
    }
  }
  for (; g < p.groups; ++g, w += R - 1) {
    constexpr bool half = lanes_per_register<T> == 2;
    packed<T> x[R], y[R];
    each<R>([&](auto k) { x[k].v = load_lanes<T, half>(p.row(g + k * p.groups)); });
    dft<R>(x, y);
    store_lanes<T, half>(p.out + R * g, y[0].v);
    each<R - 1>([&](auto k) { store_lanes<T, half>(p.out + R * g + k + 1, multiply<T>(load_lanes<T, half>(w + k), y[k + 1].v)); });
  }
}

template<int R, class T> void run_pass(const pass<T>& p) {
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
        for (int i = 0; i < together; ++i) even[i] = x0, odd[i] = packed<T>{}, at[i] = k + i;
        for (int j = 0; j < h; ++j)
          for (int i = 0; i < together; ++i) {
            even[i] = even[i] + cosine[at[i]] * sum[j], odd[i] = odd[i] + sine[at[i]] * difference[j];
            at[i] += k + i;
            if (at[i] >= r) at[i] -= r;
          }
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
  if (!((r == table_radices[I] && (run_pass<table_radices[I], T>(p), true)) || ...)) run_odd_pass(r, p);
}

}  // namespace

// The longest grid for the last pass, or 1. It walks over the whole vector, which has to fit the first cache, by whole
// registers. Two or three walks make up for a pass less only if the grid is neither too long nor a multiple of 32.
template<class T> int64_t complex_plan<T>::grid_length(int64_t n) const {
  if (n * sizeof(T) >= 32768) return 1;
  for (int64_t m = std::min<int64_t>(n / 2, 256); m >= 36; --m)
    if (n % m == 0 && n / m % lanes_per_register<T> == 0 && (n / m > 3 || (m <= 225 && m % 32)) && find_strided_grid_kernel<T>(m)) return m;
  return 1;
}

template<class T> bool complex_plan<T>::needs_roots(int pass) const { return !has_kernel(radix[pass]) && !(grid && pass == passes - 1); }

template<class T> bool complex_plan<T>::factor(int64_t n, int largest_prime) {
  length = int32_t(n), passes = 0;
  constexpr bool pairs = lanes_per_register<T> == 2;
  const int64_t in_grid = grid_length(n);
  grid = find_strided_grid_kernel<T>(in_grid);
  n /= in_grid;
  int twos = 0, threes_and_fives = 0;
  const auto take = [&](int r) { radix[passes++] = int16_t(r); };
  for (; n % 2 == 0; n /= 2) ++twos;
  // Rows of odd length end in half a register: the longer the first ones the better.
  const bool halves = pairs && length % 2;
  if (halves)
    for (const int r : {15, 9})
      for (; n % r == 0; n /= r) take(r);
  for (int p = 3; n > 1; p += 2)
    for (; n % p == 0; n /= p) {
      if (p > largest_prime) return false;
      take(p), threes_and_fives += p <= 5;
    }
  // Fewer and larger radices: 6 and 10 take the twos, unless a lone one would be left. Rows that lie a multiple of 4 KB
  // apart meet in one set of the cache, though, which has no room for so many, least of all for ten.
  const bool crowded = !pairs && length % (length % 5 ? 1024 : 512) == 0;
  int joined = crowded ? 0 : std::min(twos, threes_and_fives);
  if (joined && twos - joined == 1) --joined;
  twos -= joined;
  for (int i = 0; i < joined; ++i) radix[i] *= 2;
  if (pairs && !joined && twos >= 6 && length <= 2048) take(16), twos -= 4;
  if (twos == 1) take(2), twos = 0;
  if (twos % 2) take(8), twos -= 3;
  for (; twos; twos -= 2) take(4);
  if (!passes) take(1);
  std::sort(radix, radix + passes);
  if constexpr (pairs) {
    // The first pass finds its neighbours in other groups: the more it does the better. It makes all later rows even.
    const auto goes_first = [&](int r) { return r % 2 == 0 || (halves && passes > 2); };
    const auto first = std::find_if(std::reverse_iterator(radix + passes), std::reverse_iterator(radix), goes_first);
    if (first.base() != radix) std::rotate(radix, first.base() - 1, first.base());
  }
  if (grid) take(int(in_grid));
  return true;
}

template<class T> int64_t complex_plan<T>::table_bytes() const {
  int64_t twiddle_count = 0, root_count = 0, left = length;
  for (int i = 0; i < passes; ++i) {
    left /= radix[i];
    if (left > 1) twiddle_count += left * (radix[i] - 1);
    if (needs_roots(i)) root_count += 2 * radix[i];
  }
  return twiddle_count * int64_t(sizeof(T)) + root_count * int64_t(sizeof(real_of<T>));
}

template<class T> void complex_plan<T>::fill_tables(void* at) {
  using R = real_of<T>;
  T* w = static_cast<T*>(at);
  twiddles = w;
  int64_t left = length;
  for (int i = 0; i < passes; ++i) {
    const int64_t whole = left;
    left /= radix[i];
    if (left == 1) break;
    // The first pass takes groups by registers.
    const int64_t abreast = i == 0 && has_kernel(radix[0]) ? lanes_per_register<T> : 1;
    for (int64_t g = 0; g < left;) {
      const int64_t now = left - g < abreast ? 1 : abreast;
      for (int k = 1; k < radix[i]; ++k)
        for (int64_t j = g; j < g + now; ++j) *w++ = unit_root<T>(j * k, whole);
      g += now;
    }
  }
  R* r = reinterpret_cast<R*>(w);
  roots = r;
  for (int i = 0; i < passes; ++i)
    if (const int n = radix[i]; needs_roots(i)) {
      for (int k = 0; k < n; ++k) r[k] = unit_root<T>(k, n).re, r[n + k] = -unit_root<T>(k, n).im;
      r += 2 * n;
    }
}

template<class T> void complex_plan<T>::run(const T* in, T* out, T* buffer, bool inverse) const {
  // The last pass ends in `out`, the one before in the buffer, and so on. In place an odd number of passes would
  // begin by writing over its input.
  T* first = nullptr;
  if (in == out && passes % 2) {
    if (passes > 1 && buffer_length() > length) first = buffer + length;
    else in = std::copy(in, in + length, buffer) - length;
  }
  pass<T> p{in, twiddles, nullptr, length, 1, false, inverse, roots, length};
  for (int i = 0; i < passes; ++i) {
    const int r = radix[i];
    p.groups /= r, p.last = p.groups == 1;
    p.out = i == 0 && first ? first : (passes - i) % 2 ? out : buffer;
    if (grid && p.last)
      for (int64_t q = 0; q < p.stride; q += lanes_per_register<T>) grid(p.in + q, p.out + q, p.stride);
    else dispatch(r, p, std::make_index_sequence<std::size(table_radices)>{});
    if (!p.last) p.twiddles += p.groups * (r - 1);
    if (needs_roots(i)) p.roots += 2 * r;
    p.in = p.out, p.stride *= r, p.reversed = false;
  }
}

template struct complex_plan<cdouble>;
template struct complex_plan<cfloat>;

}  // namespace qor
