// Vector kernels beside the loop that anybody would write: short vectors, both caches, memory.
#include "bench.h"

#include <cmath>

#include "blas/level1/level1.h"
#include "qor_blas_level1.h"

using namespace qor;
using namespace qor::blas;

namespace {

enum class traffic { reads, writes };                // which limit of the memory binds
// The bytes are those of all vectors touched together. 256 bytes shared by two vectors of double
// leave n = 16.
const struct {
  const char* name;
  int64_t bytes;
} places[] = {{"short", 256}, {"L1", 16 << 10}, {"L2", 512 << 10}, {"memory", 256 << 20}};

// Complex numbers get the same real and imaginary part, so neither half of the arithmetic works on
// zeros.
template<class T> T value(double part) {
  if constexpr (is_complex<T>) return {real_of<T>(part), real_of<T>(part)};
  else return T(part);
}

// Times kernel(n, x, y) and plain(n, x, y) on the same vectors, `vectors` of which (1 or 2) are touched.
// `passes` counts vectors read and written; `additions` an element: given where these bind in the first cache.
template<class T, class Kernel, class Plain>
void compare(const std::string& name, int vectors, int passes, traffic kind, double additions, const Kernel& kernel,
    const Plain& plain) {
  // x and y are made anew for each size but kept over the calls of one timing, so what a kernel
  // writes is the input of the next call.
  for (const auto& place : places) {
    const int64_t n = place.bytes / vectors / int64_t(sizeof(T));
    const int64_t apart = 4096;  // vectors a power of two apart would meet in the same banks of memory
    // The extra elements are never touched. They just shift where y comes to lie.
    std::vector<T> x(n + apart, value<T>(0.25)), y(n + apart, value<T>(1));
    const auto times = bench::side_by_side(
        [&] { kernel(n, x.data(), y.data()); }, [&]() __attribute__((noinline)) { plain(n, x.data(), y.data()); });
    const auto& limits = bench::machine();
    // 100 MB lies between the second cache's 512 KB and the 256 MB of the last place, which alone
    // counts as memory.
    const bool from_memory = place.bytes > 100 << 20;
    const std::string size = std::string(place.name) + ", n = " + std::to_string(n);
    // Zero additions means that loading is what binds. The kernel is then measured in bytes, as
    // any kernel is once it runs from memory.
    if (!from_memory && additions) {
      const double limit = std::is_same_v<real_of<T>, float> ? limits.additions_single : limits.additions_double;
      bench::row(name, size, times, additions * double(n), bench::unit::flops, limit);
    } else
      bench::row(name, size, times, double(passes * n * int64_t(sizeof(T))), bench::unit::bytes,
          !from_memory              ? limits.load
          : kind == traffic::writes ? limits.copy
                                    : limits.read);
  }
}

// The empty assembly takes the address of v and claims to touch memory, so the compiler must have
// the value ready and can't drop the loop that computed it.
template<class V> void keep_value(V v) { asm volatile("" : : "g"(&v) : "memory"); }

// Single precision adds squares in double; double precision keeps to a scale.
template<class T> real_of<T> plain_norm(int64_t n, const T* x) {
  double scale = 0, sum = 1;
  if constexpr (std::is_same_v<real_of<T>, float>) {
    for (int64_t k = 0; k < n; ++k) sum += double(real(x[k])) * real(x[k]) + double(imag(x[k])) * imag(x[k]);
    return float(std::sqrt(sum));
  } else {
    // The squares so far always add up to scale^2 * sum. After 3 and 4, scale is 4 and sum is 1 +
    // 9/16 = 1.5625, so the result is 4 * 1.25 = 5. Ratios stay at most 1, so no square overflows.
    // The test for zero avoids 0 / 0 while scale is still 0.
    for (int64_t k = 0; k < n; ++k)
      for (const double v : {std::abs(real(x[k])), std::abs(imag(x[k]))})
        if (v > scale) sum = 1 + sum * (scale / v) * (scale / v), scale = v;
        else if (v != 0) sum += (v / scale) * (v / scale);
    return scale * std::sqrt(sum);
  }
}

// amax and rot come in as arguments because their entry points have the type in their name. The
// other kernels are called by one name for all types.
template<class T, class Largest, class Rotate>
void compare_all(const std::string& p, const Largest& largest, const Rotate& rotate) {
  constexpr int64_t one = 1;
  using R = real_of<T>;
  // With c = 0.6 and s = 0.8 the squares add up to 1, so rotating the same vectors again and again
  // keeps their size. In axpby the factor 0.25 on y makes it settle at 2/3 of x.
  const T alpha = T{R(0.5)}, beta = T{R(0.25)}, s = T{R(0.8)};
  const R c = R(0.6);
  compare<T>(
      p + "dot", 2, 2, traffic::reads, 0, [](int64_t n, const T* x, const T* y) { keep_value(dot(n, x, 1, y, 1)); },
      [](int64_t n, const T* x, const T* y) {
        T sum{};
        for (int64_t k = 0; k < n; ++k) sum = sum + x[k] * y[k];
        keep_value(sum);
      });
  // One addition for a real element, two for the two parts of a complex one. In the caches this
  // count is used and the single pass is ignored.
  compare<T>(
      p + "asum", 1, 1, traffic::reads, is_complex<T> ? 2 : 1,
      [](int64_t n, const T* x, T*) { keep_value(asum(n, x, 1)); },
      [](int64_t n, const T* x, T*) {
        R sum{};
        for (int64_t k = 0; k < n; ++k) sum += std::abs(real(x[k])) + std::abs(imag(x[k]));
        keep_value(sum);
      });
  compare<T>(
      p + "nrm2", 1, 1, traffic::reads, 0, [](int64_t n, const T* x, T*) { keep_value(nrm2(n, x, 1)); },
      [](int64_t n, const T* x, T*) { keep_value(plain_norm(n, x)); });
  compare<T>(
      "i" + p + "amax", 1, 1, traffic::reads, 0, [=](int64_t n, const T* x, T*) { keep_value(largest(&n, x, &one)); },
      [](int64_t n, const T* x, T*) {
        // The strict comparison keeps the first of equal elements. All are equal here, so the loop
        // never moves on from 0.
        int64_t at = 0;
        for (int64_t k = 1; k < n; ++k)
          if (abs1(x[k]) > abs1(x[at])) at = k;
        keep_value(at);
      });
  // x is read, y read and written: three passes over two vectors.
  compare<T>(
      p + "axpy", 2, 3, traffic::writes, 0, [=](int64_t n, const T* x, T* y) { axpy(n, alpha, x, 1, y, 1); },
      [=](int64_t n, const T* x, T* y) {
        for (int64_t k = 0; k < n; ++k) y[k] += alpha * x[k];
      });
  compare<T>(
      p + "axpby", 2, 3, traffic::writes, 0, [=](int64_t n, const T* x, T* y) { axpby(n, alpha, x, 1, beta, y, 1); },
      [=](int64_t n, const T* x, T* y) {
        for (int64_t k = 0; k < n; ++k) y[k] = alpha * x[k] + beta * y[k];
      });
  // A factor of -1 only flips signs, so x neither fades to zero nor overflows over many calls.
  const T minus_one = T{R(-1)};
  compare<T>(
      p + "scal", 1, 2, traffic::writes, 0, [=](int64_t n, T* x, T*) { scal(n, minus_one, x, 1); },
      [=](int64_t n, T* x, T*) {
        for (int64_t k = 0; k < n; ++k) x[k] = minus_one * x[k];
      });
  // Two passes, one read and one written. y isn't read, so its old contents don't count.
  compare<T>(
      p + "copy", 2, 2, traffic::writes, 0, [](int64_t n, const T* x, T* y) { copy(n, x, 1, y, 1); },
      [](int64_t n, const T* x, T* y) {
        for (int64_t k = 0; k < n; ++k) y[k] = x[k];
      });
  // Both vectors are read and written, which makes four passes, as for rot below.
  compare<T>(
      p + "swap", 2, 4, traffic::writes, 0, [](int64_t n, T* x, T* y) { swap(n, x, 1, y, 1); },
      [](int64_t n, T* x, T* y) {
        for (int64_t k = 0; k < n; ++k) std::swap(x[k], y[k]);
      });
  compare<T>(
      p + "rot", 2, 4, traffic::writes, 0, [=](int64_t n, T* x, T* y) { rotate(&n, x, &one, y, &one, &c, &s); },
      [=](int64_t n, T* x, T* y) {
        for (int64_t k = 0; k < n; ++k) {
          // The new y needs x as it was before the line below overwrites it.
          const T old = x[k];
          x[k] = c * x[k] + s * y[k];
          y[k] = c * y[k] - conj(s) * old;
        }
      });
}

}  // namespace

// p is pasted into both entry points and also turned into text for the row names, so one list of
// types drives it all.
#define COMPARE(p, T) compare_all<T>(#p, qor_blas_ry4_xi##p##amax, qor_blas_ry4_x##p##rot);
BENCH(level1) { QOR_FOR_ALL(COMPARE) }
