#include "bench.h"

#include <utility>

#include "blas/gemm/gemm.h"
#include "numeric/registers.h"
#include "qor_blas_gemm.h"

using namespace qor;
using namespace qor::blas;

namespace {

// The least that can be done with an array from memory: a register at a time is read once, or updated in place, in
// order, and memory is asked ahead.
template<bool Updates> __attribute__((noinline)) void pass(float* data, int64_t count) {
  constexpr int64_t line = 16, ahead = 4096;
  f32x4 all[4] = {};
  for (int64_t i = 0; i + line <= count; i += line) {
    __builtin_prefetch(data + i + ahead, Updates);
#pragma GCC unroll 4
    for (int q = 0; q < 4; ++q) {
      all[q] += load<f32x4>(data + i + 4 * q);
      if constexpr (Updates) store(data + i + 4 * q, std::exchange(all[q], f32x4{}));
    }
  }
  asm volatile("" : : "x"(all[0] + all[1] + all[2] + all[3]));
}

// The share is of the peak, or for thin shapes of what binds them: arithmetic, or memory as fast as a bare pass over
// the large matrix is in the same moments.
template<class T> void measure(char letter, char ta, char tb, int64_t m, int64_t n, int64_t k, bool thin = false) {
  std::vector<T> a(m * k, T{1}), b(k * n, T{1}), c(m * n);
  const T one{1};
  const auto product = [&] {
    gemm(&ta, &tb, m, n, k, one, a.data(), ta == 'N' ? m : k, b.data(), tb == 'N' ? k : n, one, c.data(), m);
  };
  const double flops = (is_complex<T> ? 8. : 2.) * m * n * k;
  double computing = flops / bench::peak<T>(), moving = 0, t;
  if (thin) {
    const bool updates = k < std::min(m, n);
    std::vector<T>& large = updates ? c : m < n ? b : a;
    const int64_t count = large.size() * sizeof(T) / sizeof(float);
    float* const data = reinterpret_cast<float*>(large.data());
    const auto times =
        bench::side_by_side(product, [&] { updates ? pass<true>(data, count) : pass<false>(data, count); });
    t = times[0], moving = times[1];
    // Complex products that join a sum one by one need a shuffle beside two multiplications and two additions, once for
    // each register of the large matrix. It takes the place of one of them.
    if (is_complex<T> && !updates && (m < 2 || n < 4)) computing *= 1 + .25 / std::min(m, n);
  } else t = bench::seconds(product);
  const bool by_memory = moving > computing;
  bench::row(std::string("gemm ") + letter + ' ' + ta + tb,
      std::to_string(m) + " x " + std::to_string(n) + " x " + std::to_string(k), t, flops, bench::unit::flops,
      flops / (by_memory ? moving : computing),
      !thin       ? ""
      : by_memory ? "of memory's speed"
                  : "of the peak");
}

}  // namespace

#define EACH(p, T) \
  for (const int64_t n : {16, 32, 35, 39, 47, 64, 128, 512, 1000, 2000}) measure<T>(#p[0], 'N', 'N', n, n, n);
BENCH(gemm_square) { QOR_FOR_ALL(EACH) }
#undef EACH

#define EACH(p, T)                        \
  for (const char ta : {'N', 'T', 'C'})   \
    for (const char tb : {'N', 'T', 'C'}) \
      for (const int64_t n : {35, 39, 500}) measure<T>(#p[0], ta, tb, n, n, n);
BENCH(gemm_letters) { QOR_FOR_ALL(EACH) }
#undef EACH

#define EACH(p, T) \
  for (const int64_t k : {1, 4, 8, 16, 32}) measure<T>(#p[0], 'N', 'N', 1024, 1024, k);
BENCH(gemm_shallow) { QOR_FOR_ALL(EACH) }
#undef EACH

// One extent next to nothing, the large operand beyond the caches and as it lies or transposed.
#define EACH(p, T)                                                                                          \
  for (const char t : {'N', 'T'})                                                                           \
    for (const int64_t thin : {1, 2, 4, 6, 8})                                                              \
      measure<T>(#p[0], 'N', t, thin, 3000, 3000, true), measure<T>(#p[0], t, 'N', 3000, thin, 3000, true), \
          measure<T>(#p[0], t, 'N', 3000, 3000, thin, true);
BENCH(gemm_thin) { QOR_FOR_ALL(EACH) }
#undef EACH

// Against the plain complex product, whose operations they are counted by.
#define EACH(p, T)                                                                                                    \
  for (const int64_t n : {32, 100, 500, 1500}) {                                                                      \
    const std::vector<T> a(n* n, T{1, 1});                                                                            \
    std::vector<T> c(n* n);                                                                                           \
    const T one{1};                                                                                                   \
    const auto [plain, three] =                                                                                       \
        bench::side_by_side([&] { gemm("N", "N", n, n, n, one, a.data(), n, a.data(), n, one, c.data(), n); },        \
            [&] {                                                                                                     \
              qor_blas_ry4_x##p##gemm3m("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &one, c.data(), &n);  \
            });                                                                                                       \
    char remark[64];                                                                                                  \
    std::snprintf(remark, sizeof remark, "%.2f times the plain speed", plain / three);                                \
    bench::row("gemm3m " #p, "n = " + std::to_string(n), three, 8. * n * n * n, bench::unit::flops, bench::peak<T>(), \
        remark);                                                                                                      \
  }
BENCH(gemm_by_three) { QOR_FOR_COMPLEX(EACH) }
