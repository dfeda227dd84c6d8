// One vector through the primitive layer. Speeds count 5 n log2 n operations, half of that for reals.
#include <bit>
#include <cmath>

#include "bench.h"
#include "numeric/complex.h"
#include "primitives/pum_dft.h"

using namespace qor;
using namespace qor::primitives;

namespace {

// The logarithm is not rounded, so sizes between powers of two count in proportion. For n = 8 this
// is 5 * 8 * 3 = 120.
double operations(int64_t n) { return 5.0 * double(n) * std::log2(double(n)); }

template<class T> struct calls;
// Ties a complex type to the complex and the real transforms of the same precision: c and r are
// their letters in the function names and in the row titles.
#define CALLS(T, c, r)                                                                                \
  template<> struct calls<T> {                                                                        \
    static constexpr auto init = pum_dft_##c##_init, real_init = pum_dft_##r##_init;                  \
    static constexpr auto free = pum_dft_##c##_free, real_free = pum_dft_##r##_free;                  \
    static constexpr auto forward = pum_dft_##c##_fwd, inverse = pum_dft_##c##_inv;                   \
    static constexpr auto real_forward = pum_dft_##r##_fwd_ccs, real_inverse = pum_dft_##r##_inv_ccs; \
    static constexpr const char *name = "transform " #c, *real_name = "transform " #r;                \
  };
// clang-format off
CALLS(cdouble, z, d) CALLS(cfloat, c, s)
// clang-format on

template<class T> struct transforms {
  using R = real_of<T>;
  // Made by the constructor and freed by the destructor. A copy of the object would hold the same
  // pointers and free them again, so it is used in place.
  pum_dft_spec *whole, *reals;
  // Real transforms use these vectors too, as 2n + 4 real numbers; the n / 2 + 1 complex values of
  // half a spectrum take n + 2 of them for even n.
  std::vector<T> x, y, work;
  explicit transforms(int32_t n) : x(n + 2, T{1, 2}), y(n + 2), work(12 * n + 100) {
    calls<T>::init(&whole, n, pum_unscaled, 0), calls<T>::real_init(&reals, n, pum_unscaled, 0);
  }
  ~transforms() { calls<T>::free(whole), calls<T>::real_free(reals); }
  void forward() { calls<T>::forward(x.data(), y.data(), whole, work.data()); }
  void inverse() { calls<T>::inverse(x.data(), y.data(), whole, work.data()); }
  // The address of the first real part stands for the whole vector as real numbers, which relies
  // on re and im lying next to each other.
  void real_forward() { calls<T>::real_forward(&x[0].re, &y[0].re, reals, work.data()); }
  void real_inverse() { calls<T>::real_inverse(&x[0].re, &y[0].re, reals, work.data()); }
};

std::string times(double factor) {
  char text[16];
  std::snprintf(text, sizeof text, "%.2f times", factor);
  return text;
}

template<class T> void rows(int32_t n) {
  const double limit = bench::peak<T>();
  // The next power of two, or n itself if it is one: 1009 gives 1024 and 65537 gives 131072.
  const int32_t power = int32_t(std::bit_ceil(uint32_t(n)));
  // Not a test for primes: it holds for odd sizes above 1000, which in the list below are just
  // 1009 and 65537. Another odd size there would be reported as prime.
  const bool prime = n > 1000 && n % 2;
  // For other sizes the reference is a transform of length 1, whose time is not used.
  transforms<T> t(n), next(prime ? power : 1);
  const auto [forward, inverse, real_forward, real_inverse, reference] = bench::side_by_side([&] { t.forward(); },
      [&] { t.inverse(); }, [&] { t.real_forward(); }, [&] { t.real_inverse(); }, [&] { next.forward(); });
  const std::string size = "n = " + std::to_string(n);
  bench::row(calls<T>::name, size, forward, operations(n), bench::unit::flops, limit,
      prime ? times(forward / reference) + " as long as n = " + std::to_string(power) : "");
  // A real transform counts half the operations, so 2.00 times as fast as complex means equal
  // speed in the flops column.
  bench::row(calls<T>::real_name, size, real_forward, operations(n) / 2, bench::unit::flops, limit,
      n % 2 ? "" : times(forward / real_forward) + " as fast as complex, back " + times(inverse / real_inverse));
}

}  // namespace

BENCH(transforms) {
  for (const int32_t n :
      {8, 12, 16, 32, 64, 100, 128, 240, 256, 360, 512, 720, 1000, 1024, 4096, 1 << 16, 1 << 20, 2 * 1009, 1009, 65537})
    rows<cdouble>(n), rows<cfloat>(n);
}
