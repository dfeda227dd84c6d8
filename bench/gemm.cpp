#include "bench.h"

#include "blas/gemm/gemm.h"
#include "qor_blas_gemm.h"

using namespace qor;

namespace {

// Bytes a second that are read and written when a large array is updated in place.
double update_rate() {
  static const double rate = [] {
    std::vector<float> data(32 << 20);
    return 2. * sizeof(float) * data.size() / bench::seconds([&] { for (float& x : data) x += 1; });
  }();
  return rate;
}

// The share is of the peak, or for thin shapes of what binds them: arithmetic, or memory that is read or written.
template<class T> void measure(char letter, char ta, char tb, int64_t m, int64_t n, int64_t k, bool thin = false) {
  const std::vector<T> a(m * k, T{1}), b(k * n, T{1});
  std::vector<T> c(m * n);
  const T one{1};
  const double t = bench::seconds([&] { gemm(&ta, &tb, m, n, k, one, a.data(), ta == 'N' ? m : k, b.data(), tb == 'N' ? k : n, one, c.data(), m); });
  const bench::limits& limits = bench::machine();
  const double flops = (is_complex<T> ? 8. : 2.) * m * n * k, computing = flops / bench::peak<T>();
  const double moving = thin ? sizeof(T) * (double(m * k + k * n) / limits.read + 2. * m * n / update_rate()) : 0;
  const bool by_memory = moving > computing;
  bench::row(std::string("gemm ") + letter + ' ' + ta + tb, std::to_string(m) + " x " + std::to_string(n) + " x " + std::to_string(k), t, flops,
             bench::unit::flops, flops / (by_memory ? moving : computing), !thin ? "" : by_memory ? "of memory's speed" : "of the peak");
}

}  // namespace

#define EACH(p, T) for (const int64_t n : {16, 32, 35, 39, 47, 64, 128, 512, 1000, 2000}) measure<T>(#p[0], 'N', 'N', n, n, n);
BENCH(gemm_square) { FOR_ALL(EACH) }
#undef EACH

#define EACH(p, T) for (const char ta : {'N', 'T', 'C'}) for (const char tb : {'N', 'T', 'C'}) for (const int64_t n : {35, 39, 500}) measure<T>(#p[0], ta, tb, n, n, n);
BENCH(gemm_letters) { FOR_ALL(EACH) }
#undef EACH

#define EACH(p, T) for (const int64_t k : {1, 4, 8, 16, 32}) measure<T>(#p[0], 'N', 'N', 1024, 1024, k);
BENCH(gemm_shallow) { FOR_ALL(EACH) }
#undef EACH

// One extent next to nothing, the large operand beyond the caches and as it lies or transposed.
#define EACH(p, T)                                                                                                             \
  for (const char t : {'N', 'T'})                                                                                              \
    for (const int64_t thin : {1, 2, 4, 6, 8})                                                                                 \
      measure<T>(#p[0], 'N', t, thin, 3000, 3000, true), measure<T>(#p[0], t, 'N', 3000, thin, 3000, true), measure<T>(#p[0], t, 'N', 3000, 3000, thin, true);
BENCH(gemm_thin) { FOR_ALL(EACH) }
#undef EACH

// Against the plain complex product, whose operations they are counted by.
#define EACH(p, T)                                                                                                             \
  for (const int64_t n : {32, 100, 500, 1500}) {                                                                               \
    const std::vector<T> a(n * n, T{1, 1});                                                                                    \
    std::vector<T> c(n * n);                                                                                                   \
    const T one{1};                                                                                                            \
    const auto [plain, three] = bench::side_by_side([&] { gemm("N", "N", n, n, n, one, a.data(), n, a.data(), n, one, c.data(), n); }, \
        [&] { qor_blas_ry4_x##p##gemm3m("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &one, c.data(), &n); });       \
    char remark[64];                                                                                                           \
    std::snprintf(remark, sizeof remark, "%.2f times the plain speed", plain / three);                                         \
    bench::row("gemm3m " #p, "n = " + std::to_string(n), three, 8. * n * n * n, bench::unit::flops, bench::peak<T>(), remark);        \
  }
BENCH(gemm_by_three) { FOR_COMPLEX(EACH) }
