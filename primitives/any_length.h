// A complex transform of any length: by a kernel of its own, by passes over its factors, or, when these are too large, as a
// convolution with a chirp, for which a longer transform serves.
#pragma once
#include <algorithm>
#include <cstring>

#include "codelets.h"
#include "dft/fft/complex_plan.h"
#include "dft/small/complex_grid.h"
#include "dft/small/small_kernels.h"
#include "numeric/registers.h"
#include "qor_dft.h"

namespace qor {

template<class T> class any_length {
 public:
  static constexpr bool in_double = std::is_same_v<T, cdouble>;
  // Largest prime factors that passes are still faster for.
  static constexpr int largest_prime = in_double ? 90 : 50;

  void choose(int64_t n) {
    length = n;
    const bool own_kernel = has_codelet(n) || (in_double && has_small_kernel(n)) || find_grid_kernel<T>(n);
    chirped = !own_kernel && !plan.factor(n, largest_prime);
    if (chirped) plan.factor(convolution_length(2 * n - 1), 5);
    grid = find_grid_kernel<T>(chirped ? plan.length : n);
    planned = !own_kernel && !grid;
  }
  int64_t table_bytes() const { return (planned ? plan.table_bytes() : 0) + (chirped ? (length + plan.length) * int64_t(sizeof(T)) + 64 : 0); }
  int64_t buffer_length() const { return (planned ? plan.buffer_length() : 0) + (chirped ? plan.length + apart : 0); }

  // `at` holds table_bytes; `buffer`, of buffer_length elements, is only used meanwhile.
  void fill_tables(char* at, T* buffer) {
    if (planned) plan.fill_tables(at, buffer);
    if (!chirped) return;
    T* const c = reinterpret_cast<T*>(at + (planned ? (plan.table_bytes() + 63) / 64 * 64 : 0));
    T* const f = c + length;
    chirp = c, filter = f;
    std::fill(f, f + plan.length, T{});
    for (int64_t k = 0; k < length; ++k) {
      double sine, cosine;
      qor_serv_libm_sincospi(-double(k * k % (2 * length)) / double(length), &sine, &cosine);
      c[k] = {real_of<T>(cosine), real_of<T>(sine)};
      f[k] = f[k ? plan.length - k : 0] = conj(c[k]);
    }
    transform(f, f, buffer, false);
    for (int64_t k = 0; k < plan.length; ++k) f[k] = f[k] * real_of<T>(1.0 / plan.length);
  }

  void run(const T* in, T* out, T* buffer, bool inverse) const {
    if (has_codelet(length)) return codelet_of<real_of<T>>(length, codelet_complex + (inverse ? codelet_inverse : codelet_forward)).plain(&in->re, &out->re);
    if constexpr (in_double)
      if (has_small_kernel(length)) return dft_z_small_transforms[length - 2](in, out, 1, inverse ? backward : forward);
    if (!chirped) return transform(in, out, buffer, inverse);
    T *const x = buffer, *const rest = buffer + plan.length + apart;
    multiply_all(in, chirp, x, length, inverse, false);
    std::memset(x + length, 0, (plan.length - length) * sizeof(T));
    transform(x, x, rest, false);
    multiply_all(x, filter, x, plan.length, false, false);
    transform(x, x, rest, true);
    multiply_all(x, chirp, out, length, false, inverse);
  }

 private:
  // Columns of two arrays that begin a power of two apart would push each other out of the first cache.
  static constexpr int64_t apart = 1024 / sizeof(T);

  // to = a b, with the conjugates of a or of the results.
  static void multiply_all(const T* a, const T* b, T* to, int64_t n, bool conjugate_a, bool conjugate_results) {
    using V = register_of<T>;
    constexpr int W = lanes_per_register<T>;
    const auto product = [&](V x, const T* y) {
      if (conjugate_a) x = conj_parts(x);
      if constexpr (W == 1) x = factor<T>(*y) * x;
      else x = multiply<T>(load<V>(y), x);
      return conjugate_results ? conj_parts(x) : x;
    };
    int64_t k = 0;
#pragma GCC unroll 4
    for (; k + W <= n; k += W) store(to + k, product(load<V>(a + k), b + k));
    if (k < n) store_one(to + k, product(load_one(a + k), b + k));
  }

  // Of the length itself, or of the convolution.
  void transform(const T* in, T* out, T* buffer, bool inverse) const {
    grid ? grid(in, out, inverse ? backward : forward) : plan.run(in, out, buffer, inverse);
  }

  // The next length without larger factors than 5 that passes are quick for.
  static int64_t convolution_length(int64_t least) {
    int64_t power = 32;
    while (power < least) power *= 2;
    for (const int64_t parts : {18, 20, 21, 24, 25, 28})
      if (power / 32 * parts >= least) return power / 32 * parts;
    return power;
  }

  int64_t length;
  bool chirped, planned;           // neither: the length has a kernel of its own
  grid_kernel<T> grid;
  complex_plan<T> plan;
  const T *chirp, *filter;
};

}  // namespace qor
