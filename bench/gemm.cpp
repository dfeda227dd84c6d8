#include "bench.h"

#include "blas/gemm/gemm.h"

using namespace qor;

BENCH(gemm) {
  for (const int64_t n : {64, 512}) {
    const std::vector<double> a(n * n, 1), b(n * n, 1);
    std::vector<double> c(n * n);
    const double t = bench::seconds([&] { gemm("N", "N", n, n, n, 1.0, a.data(), n, b.data(), n, 0.0, c.data(), n); });
    bench::row("gemm d NN", "n = " + std::to_string(n), t, 2.0 * n * n * n, bench::unit::flops, bench::machine().flops_double);
  }
}
