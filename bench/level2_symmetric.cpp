#include "bench.h"

#include "blas/level2/level2.h"
#include "qor_blas_level2.h"

using namespace qor;

// Beside general products of the same order, and beside a plain loop.
BENCH(symmetric_vector) {
  const int64_t inc = 1;
  const double one = 1, zero = 0;
  for (const int64_t n : {8, 32, 100, 300, 4000}) {
    const std::vector<double> a(n * n, 1), x(n, 1);
    std::vector<double> y(n), z(n), b(n * n), c(n * n);
    const auto [symv, gemv] = bench::side_by_side([&] { qor_blas_ry4_xdsymv("U", &n, &one, a.data(), &n, x.data(), &inc, &zero, y.data(), &inc); },
                                                  [&] { qor_blas_ry4_xdgemv("N", &n, &n, &one, a.data(), &n, x.data(), &inc, &zero, z.data(), &inc); });
    char remark[64];
    std::snprintf(remark, sizeof remark, "%.2f of GEMV", gemv / symv);
    bench::row("dsymv", "n = " + std::to_string(n), symv, 2. * n * n, bench::unit::flops, bench::machine().flops_double, remark);
    const auto [ger, loop] = bench::side_by_side([&] { qor_blas_ry4_xdger(&n, &n, &one, x.data(), &inc, y.data(), &inc, b.data(), &n); }, [&] {
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i) c[i + j * n] += x[i] * y[j];
    });
    std::snprintf(remark, sizeof remark, "%.2f of a plain loop", loop / ger);
    bench::row("dger", "n = " + std::to_string(n), ger, 16. * n * n, bench::unit::bytes, bench::machine().copy, remark);
  }
}
