// One vector through the primitive layer. Speeds count 5 n log2 n operations, half of that for reals.
#include <cmath>

#include "bench.h"
#include "numeric/complex.h"
#include "primitives/pum_dft.h"

using namespace qor;

namespace {

std::string length(int64_t n) { return "n = " + std::to_string(n); }
double operations(int64_t n) { return 5.0 * double(n) * std::log2(double(n)); }

struct transforms {
  pum_dft_spec *z, *c, *d, *s;
  std::vector<cdouble> x, y, work;
  explicit transforms(int32_t n) : x(n, cdouble{1, 2}), y(n), work(12 * n + 100) {
    pum_dft_z_init(&z, n, pum_unscaled, 0), pum_dft_c_init(&c, n, pum_unscaled, 0);
    pum_dft_d_init(&d, n, pum_unscaled, 0), pum_dft_s_init(&s, n, pum_unscaled, 0);
  }
  ~transforms() { pum_dft_z_free(z), pum_dft_c_free(c), pum_dft_d_free(d), pum_dft_s_free(s); }
};

}  // namespace

BENCH(transforms) {
  for (const int32_t n : {8, 16, 32, 64, 100, 120, 256, 1000, 1024, 4096, 1 << 16, 1 << 20, 1009, 65537}) {
    transforms t(n);
    const auto times = bench::side_by_side([&] { pum_dft_z_fwd(t.x.data(), t.y.data(), t.z, t.work.data()); },
                                           [&] { pum_dft_c_fwd(reinterpret_cast<cfloat*>(t.x.data()), reinterpret_cast<cfloat*>(t.y.data()), t.c, t.work.data()); },
                                           [&] { pum_dft_d_fwd_perm(&t.x[0].re, &t.y[0].re, t.d, t.work.data()); },
                                           [&] { pum_dft_s_fwd_perm(reinterpret_cast<float*>(t.x.data()), reinterpret_cast<float*>(t.y.data()), t.s, t.work.data()); });
    const double flops[4] = {operations(n), operations(n), operations(n) / 2, operations(n) / 2};
    const char* const names[4] = {"transform z", "transform c", "transform d", "transform s"};
    for (int i = 0; i < 4; ++i)
      bench::row(names[i], length(n), times[i], flops[i], bench::unit::flops, i % 2 ? bench::machine().flops_single : bench::machine().flops_double);
  }
}
