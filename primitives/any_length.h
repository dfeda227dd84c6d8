// A complex transform of any length: by a kernel of its own, by passes over its factors, or, when these are too large,
// as a convolution with a chirp. That takes a spectrum of twice the length at least, whose even and odd bins are apart
// from beginning to end: two transforms of some longer length each way serve.
#pragma once
#include <algorithm>
#include <cstring>

#include "codelets.h"
#include "dft/fft/complex_plan.h"
#include "dft/fft/roots.h"
#include "dft/small/complex_grid.h"
#include "dft/small/small_kernels.h"
#include "numeric/registers.h"
#include "qor_dft.h"

namespace qor {

template<class T> class any_length {
public:
  static constexpr bool in_double = std::is_same_v<T, cdouble>;
  // Largest prime factor that passes are still faster for: one transform alone can't use its registers as well as
  // several.
  static constexpr int largest_prime(int64_t n) { return !in_double && n < 90 ? 73 : 90; }

  // False for lengths whose convolution would be too long.
  bool choose(int64_t n) {
    const bool too_long = n >= int64_t(1) << (in_double ? 25 : 26);
    length = n;
    const bool own_kernel = has_codelet(n) || quick_kernel(n) || grid_for(n);
    chirped = !own_kernel && !plan.factor(n, too_long ? 150 : largest_prime(n));
    if (chirped) plan.factor(convolution_length(n), 7);
    grid = grid_for(chirped ? plan.length : n);
    planned = !own_kernel && !grid;
    spread = !in_double && chirped && plan.length <= 1024;
    return !too_long || passes_serve(n);
  }
  int64_t table_bytes() const {
    return (planned ? plan.table_bytes() : 0) + (chirped ? (1 + spread) * multipliers() * int64_t(sizeof(T)) + 64 : 0);
  }
  int64_t buffer_length() const { return (planned ? plan.length : 0) + (chirped ? 2 * (plan.length + apart) : 0); }

  // `at` holds table_bytes; `buffer`, of buffer_length elements, is only used meanwhile.
  void fill_tables(char* at, T* buffer) {
    if (planned) plan.fill_tables(at, buffer);
    if (!chirped) return;
    const int64_t m = plan.length;
    T *const c = reinterpret_cast<T*>(at + (planned ? (plan.table_bytes() + 63) / 64 * 64 : 0)),
             *const w = c + chirp_length(), *const f = w + chirp_length();
    chirp = c;
    c[chirp_length() - 1] = w[chirp_length() - 1] = {};                      // beside the last of an odd length
    for (int64_t k = 0; k < length; ++k) {
      double sine, cosine;
      qor_serv_libm_sincospi(-double(k * k % (2 * length)) / double(length), &sine, &cosine);
      c[k] = {real_of<T>(cosine), real_of<T>(sine)}, w[k] = unit_root<T>(k, 2 * m);
    }
    const real_of<T> scale = real_of<T>(0.5 / double(m));
    for (int64_t k = 0; k < m; ++k) {
      const T near = k < length ? scale * conj(c[k]) : T{}, far = m - k < length ? scale * conj(c[m - k]) : T{};
      f[k] = near + far, f[m + k] = (near - far) * (k < length ? w[k] : unit_root<T>(k, 2 * m));
    }
    for (T* const half : {f, f + m}) transform(half, half, buffer, false);
    if constexpr (!in_double)
      for (int64_t i = spread ? multipliers() / 2 : 0; i-- > 0;) {
        const V pair = load<V>(c + 2 * i);
        factor<T>& to = reinterpret_cast<factor<T>*>(c)[i];
        to.re = real_twice(pair), to.im = imag_twice(pair);
      }
  }

  void run(const T* in, T* out, T* buffer, bool inverse) const {
    if (has_codelet(length))
      return codelet_of<real_of<T>>(length, codelet_complex + (inverse ? codelet_inverse : codelet_forward))
          .plain(&in->re, &out->re);
    if constexpr (in_double)
      if (quick_kernel(length)) return dft_z_small_transforms[length - 2](in, out, 1, inverse ? backward : forward);
    if (!chirped) return transform(in, out, buffer, inverse);
    if constexpr (!in_double)
      if (spread) return convolve<factor<T>>(in, out, buffer, inverse);
    convolve<T>(in, out, buffer, inverse);
  }

private:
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
  static grid_kernel grid_for(int64_t n) { return in_double ? nullptr : find_grid_kernel(n); }
  // Columns of two arrays that begin a power of two apart would push each other out of the first cache.
  static constexpr int64_t apart = 1024 / sizeof(T);

  // The chirp, the turns between both halves of the spectrum, and the filters of these.
  int64_t chirp_length() const { return (length + 1) & -2; }
  int64_t multipliers() const { return 2 * (chirp_length() + plan.length); }
  static V product(const T* a, int64_t k, V x) {
    if constexpr (W == 1) return factor<T>(a[k]) * x;                          // split by its loads
    else return multiply<T>(load<V>(a + k), x);
  }
  static V product(const factor<T>* a, int64_t k, V x) { return a[k / W] * x; }

  // Multipliers are T, or factors for registers: these take half the shuffles, and twice the memory.
  template<class Multiplier> void convolve(const T* in, T* out, T* buffer, bool inverse) const {
    constexpr int together = std::is_same_v<Multiplier, T> ? 1 : W;
    const int64_t m = plan.length;
    const auto *const c = reinterpret_cast<const Multiplier*>(chirp), *const w = c + chirp_length() / together,
                      *const f = w + chirp_length() / together;
    T *const even = buffer, *const odd = even + m + apart, *const rest = odd + m + apart;
    by_registers(length, [&](int64_t k, auto get, auto put) {
      const V x = get(in + k), a = product(c, k, inverse ? conj_parts(x) : x);
      put(even + k, a), put(odd + k, product(w, k, a));
    });
    for (T* const half : {even, odd}) {
      std::memset(half + length, 0, (m - length) * sizeof(T));
      transform(half, half, rest, false);
      const Multiplier* const filter = half == even ? f : f + m / together;
      by_registers(m, [&](int64_t k, auto get, auto put) { put(half + k, product(filter, k, get(half + k))); });
      transform(half, half, rest, true);
    }
    by_registers(length, [&](int64_t k, auto get, auto put) {
      const V turned_back = conj_parts(product(w, k, conj_parts(get(odd + k)))),
              a = product(c, k, get(even + k) + turned_back);
      put(out + k, inverse ? conj_parts(a) : a);
    });
  }

  // body(k, get, put) for elements k, k+1, ... of a register.
  template<class Body> static void by_registers(int64_t n, const Body& body) {
    int64_t k = 0;
#pragma GCC unroll 4
    for (; k + W <= n; k += W) body(k, [](const T* at) { return load<V>(at); }, [](T* at, V v) { store(at, v); });
    if (k < n) body(k, [](const T* at) { return load_one(at); }, [](T* at, V v) { store_one(at, v); });
  }

  // Of the length itself, or of the convolution.
  void transform(const T* in, T* out, T* buffer, bool inverse) const {
    if constexpr (!in_double)
      if (grid) return grid(in, out, inverse ? backward : forward);
    plan.run(in, out, buffer, inverse);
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
  bool chirped, planned;           // neither: the length has a kernel of its own
  bool spread;                     // the multipliers lie as registers need them
  grid_kernel grid;
  complex_plan<T> plan;
  const T* chirp;
};

}  // namespace qor
