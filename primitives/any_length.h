// A complex transform of any length: by a kernel of its own, by passes over its factors, or, when these are too large,
// as a convolution with a chirp. That takes a spectrum of twice the length at least, whose even and odd bins are apart
// from beginning to end: two transforms of some longer length each way serve.
#pragma once
#include <algorithm>
#include <cstring>

#include "codelets.h"
#include "fft/complex_plan.h"
#include "fft/roots.h"
#include "fft/small/complex_grid.h"
#include "fft/small/small_kernels.h"
#include "numeric/registers.h"
#include "pum_dft.h"
#include "qor_dft.h"

namespace qor::primitives {

using namespace fft;

// x times the elements from a[k] on, which may lie as registers need them.
template<class T> register_of<T> product(const T* a, int64_t k, register_of<T> x) {
  if constexpr (lanes_per_register<T> == 1) return factor<T>(a[k]) * x;  // split by its loads
  else return multiply<T>(load<register_of<T>>(a + k), x);
}
template<class T> register_of<T> product(const factor<T>* a, int64_t k, register_of<T> x) {
  return a[k / lanes_per_register<T>] * x;
}

template<class T> class any_length {
public:
  static constexpr bool in_double = std::is_same_v<T, cdouble>;
  // Largest prime factor that passes are still faster for: one transform alone can't use its registers as well as
  // several.
  static constexpr int largest_prime(int64_t n) { return !in_double && n < 90 ? 73 : 90; }

  // Takes the quickest road whose tables and buffer have room.
  int32_t choose(int64_t n, int64_t table_room = INT32_MAX, int64_t buffer_room = INT32_MAX) {
    length = n;
    if (leads(road::own_kernel)) return pum_ok;
    if (n >= int64_t(1) << (in_double ? 25 : 26) && !passes_serve(n)) return pum_bad_size;
    const auto fits = [&] {
      return table_bytes() <= table_room && buffer_length() * int64_t(sizeof(T)) <= buffer_room;
    };
    for (const road next : {road::passes, road::chirp, road::passes_of_long_primes, road::chirp_by_short_tables})
      if (leads(next) && fits()) return pum_ok;
    for (taken = road::halves; n % 2 == 0;)
      if (plan.factor(n /= 2, longest_prime) && fits()) return pum_ok;
    return pum_no_memory;
  }
  int64_t table_bytes() const {
    const int64_t m = plan.length, beside = taken == road::chirp ? (1 + spread) * 2 * (chirp_length() + m)
                                            : taken == road::chirp_by_short_tables
                                                ? chirp_length() + 2 * m + short_circle<T>::size(2 * m)
                                            : taken == road::halves ? short_circle<T>::size(length)
                                                                    : 0;
    return (planned ? plan.table_bytes() : 0) + (beside ? beside * int64_t(sizeof(T)) + 64 : 0);
  }
  int64_t buffer_length() const {
    if (taken == road::halves) return length / 2;
    return (planned ? plan.length : 0) + (chirped() ? 2 * (plan.length + apart) : 0);
  }

  // `at` holds table_bytes; `buffer`, of buffer_length elements, is only used meanwhile.
  void fill_tables(char* at, T* buffer) {
    if (planned) plan.fill_tables(at, buffer);
    T* const c = reinterpret_cast<T*>(at + (planned ? (plan.table_bytes() + 63) / 64 * 64 : 0));
    if (taken == road::halves) roots.fill(length, c);
    if (!chirped()) return;
    const int64_t m = plan.length;
    T *const w = taken == road::chirp ? c + chirp_length() : nullptr, *const f = (w ? w : c) + chirp_length();
    chirp = c;
    c[chirp_length() - 1] = {};                                              // beside the last of an odd length
    if (w) w[chirp_length() - 1] = {};
    else roots.fill(2 * m, f + 2 * m);
    const circle<T> halves(4 * length, buffer), turns(2 * m, buffer + length / 2 + 1);
    for (int64_t k = 0, square = 0; k < length; ++k, square = (square + 2 * k - 1) % (2 * length)) {
      c[k] = halves[2 * square];
      if (w) w[k] = turns[k];
    }
    const real_of<T> scale = real_of<T>(0.5 / double(m));
    for (int64_t k = 0; k < m; ++k) {
      const T near = k < length ? scale * conj(c[k]) : T{}, far = m - k < length ? scale * conj(c[m - k]) : T{};
      f[k] = near + far, f[m + k] = (near - far) * turns[k];
    }
    for (T* const half : {f, f + m}) transform(half, half, buffer, forward);
    if constexpr (!in_double)
      for (int64_t i = spread ? chirp_length() + m : 0; i-- > 0;) {
        const V pair = load<V>(c + 2 * i);
        factor<T>& to = reinterpret_cast<factor<T>*>(c)[i];
        to.re = real_twice(pair), to.im = imag_twice(pair);
      }
  }

  void run(const T* in, T* out, T* buffer, direction way) const {
    if (has_codelet(length))
      return codelet_of<real_of<T>>(length, codelet_complex + (way == forward ? codelet_forward : codelet_inverse))
          .plain(&in->re, &out->re);
    if constexpr (in_double)
      if (quick_kernel(length)) return dft_z_small_transforms[length - 2](in, out, 1, way);
    if (taken == road::halves) {
      for (int64_t k = 0; in != out && k < length; ++k) out[k] = in[k];
      return run_by_halves(length, out, buffer, way);
    }
    if (!chirped()) return transform(in, out, buffer, way);
    if constexpr (!in_double)
      if (spread) return convolve<factor<T>>(in, out, buffer, way);
    taken == road::chirp ? convolve<T>(in, out, buffer, way) : convolve<T, true>(in, out, buffer, way);
  }

private:
  // In the order of their speed. The last three serve lengths that find no room on the others.
  enum class road { own_kernel, passes, chirp, passes_of_long_primes, chirp_by_short_tables, halves };
  static constexpr int longest_prime = 150;

  // Takes a road if it leads to this length.
  bool leads(road next) {
    const int64_t n = length;
    taken = next, grid = find_grid_kernel<T>(n), planned = next != road::own_kernel;
    if (!planned) return has_codelet(n) || quick_kernel(n) || grid;
    if (!chirped()) return plan.factor(n, next == road::passes ? largest_prime(n) : longest_prime);
    plan.factor(convolution_length(n), 7);
    grid = find_grid_kernel<T>(plan.length), planned = !grid, spread = !in_double && plan.length <= 1024;
    return true;
  }
  bool chirped() const { return taken == road::chirp || taken == road::chirp_by_short_tables; }

  // Whether passes alone serve a length: besides small prime factors it may have one of up to 150 if it is even, in
  // single precision a multiple of four.
  static bool passes_serve(int64_t n) {
    int64_t left = n;
    for (int p = 2; p <= (in_double ? 90 : 50); ++p)
      while (left % p == 0) left /= p;
    return left == 1 || (left <= 150 && n % (in_double ? 2 : 4) == 0);
  }

  using V = register_of<T>;
  static constexpr int W = lanes_per_register<T>;
  static constexpr bool quick_kernel(int64_t n) { return in_double && has_quick_kernel(n); }
  // Columns of two arrays that begin a power of two apart would push each other out of the first cache.
  static constexpr int64_t apart = 1024 / sizeof(T);

  // The chirp, the turns between both halves of the spectrum, and the filters of these follow each other.
  int64_t chirp_length() const { return (length + 1) & -2; }

  // Multipliers are T, or factors for registers: these take half the shuffles, and twice the memory. The turns have a
  // table of their own, or come from two short ones.
  template<class Multiplier, bool ShortTables = false>
  void convolve(const T* in, T* out, T* buffer, direction way) const {
    constexpr int together = std::is_same_v<Multiplier, T> ? 1 : W;
    const int64_t m = plan.length;
    const auto *const c = reinterpret_cast<const Multiplier*>(chirp), *const w = c + chirp_length() / together,
                      *const f = ShortTables ? w : w + chirp_length() / together;
    const auto turned = [&](int64_t k, V x) {
      if constexpr (ShortTables) return factor<T>(roots.first_of(k)) * product(roots.rest_of(k), 0, x);
      else return product(w, k, x);
    };
    T *const even = buffer, *const odd = even + m + apart, *const rest = odd + m + apart;
    by_registers(length, [&](int64_t k, auto get, auto put) {
      const V x = get(in + k), a = product(c, k, way == backward ? conj_parts(x) : x);
      put(even + k, a), put(odd + k, turned(k, a));
    });
    for (T* const half : {even, odd}) {
      std::memset(half + length, 0, (m - length) * sizeof(T));
      transform(half, half, rest, forward);
      const Multiplier* const filter = half == even ? f : f + m / together;
      by_registers(m, [&](int64_t k, auto get, auto put) { put(half + k, product(filter, k, get(half + k))); });
      transform(half, half, rest, backward);
    }
    by_registers(length, [&](int64_t k, auto get, auto put) {
      const V turned_back = conj_parts(turned(k, conj_parts(get(odd + k)))),
              a = product(c, k, get(even + k) + turned_back);
      put(out + k, way == backward ? conj_parts(a) : a);
    });
  }

  // n elements by transforms of the plan's length: sums and turned differences of both halves are transformed by
  // themselves, and their results interleaved.
  void run_by_halves(int64_t n, T* x, T* buffer, direction way) const {
    if (n == plan.length) return plan.run(x, x, buffer, way);
    const int64_t h = n / 2;
    for (int64_t k = 0; k < h; ++k) {
      const T a = x[k], b = x[h + k], w = roots[k * (length / n)];
      x[k] = a + b, x[h + k] = (way == backward ? conj(w) : w) * (a - b);
    }
    for (T* const half : {x, x + h}) run_by_halves(h, half, buffer, way);
    for (int64_t k = 0; k < h; ++k) buffer[k] = x[h + k];
    for (int64_t k = h; k-- > 0;) x[2 * k + 1] = buffer[k], x[2 * k] = x[k];
  }

  // body(k, get, put) for elements k, k+1, ... of a register.
  template<class Body> static void by_registers(int64_t n, const Body& body) {
    int64_t k = 0;
#pragma GCC unroll 4
    for (; k + W <= n; k += W) body(k, [](const T* at) { return load<V>(at); }, [](T* at, V v) { store(at, v); });
    if (k < n) body(k, [](const T* at) { return load_one(at); }, [](T* at, V v) { store_one(at, v); });
  }

  // Of the length itself, or of the convolution.
  void transform(const T* in, T* out, T* buffer, direction way) const {
    if (grid) return grid(in, out, way);
    plan.run(in, out, buffer, way);
  }

  // The next length without larger factors than 7 that passes are quick for.
  static int64_t convolution_length(int64_t least) {
    int64_t power = 32;
    while (power < least) power *= 2;
    for (const int64_t parts : {18, 20, 21, 24, 25, 28})
      if (power / 32 * parts >= least) return power / 32 * parts;
    return power;
  }

  int64_t length;
  road taken;
  bool planned;  // else a grid serves, or a kernel
  bool spread;  // the multipliers of a short chirp lie as registers need them
  grid_kernel<T> grid;
  complex_plan<T> plan;
  short_circle<T> roots;
  const T* chirp;
};

}  // namespace qor::primitives
