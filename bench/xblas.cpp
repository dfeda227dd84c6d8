// Products whose sums are pairs of doubles, beside a plain loop of the same operations, row by row.
#include <cstdio>

#include "bench.h"
#include "qor_xblas.h"
#include "xblas/double_double.h"

using namespace qor;
using namespace qor::xblas;

namespace {

__attribute__((noinline)) void plain_rows(int64_t n, const double* a, const double* x, double* y) {
  for (int64_t i = 0; i < n; ++i) {
    double_double<double> sum{};
    for (int64_t k = 0; k < n; ++k) sum = sum + exact_product(a[k * n + i], x[k]);
    y[i] = sum.head;
  }
}

}  // namespace

BENCH(xblas) {
  for (const int64_t n : {10, 100, 300, 1000}) {
    std::vector<double> a(n * n, 1.1), x(n, 1), y(n);
    const double one = 1, zero = 0;
    const int64_t inc = 1;
    const auto run = [&](int32_t trans, int32_t prec) {
      qor_xblas_ry4_blas_dgemv_x(&trans, &n, &n, &one, a.data(), &n, x.data(), &inc, &zero, y.data(), &inc, &prec);
    };
    const auto times = bench::side_by_side([&] { plain_rows(n, a.data(), x.data(), y.data()); }, [&] { run(111, 214); },
        [&] { run(112, 214); }, [&] { run(111, 212); });
    const char* names[] = {"", "extended dgemv N", "extended dgemv T", "dgemv_x in double N"};
    const double operations[] = {0, 33, 33, 2};
    for (int i = 1; i < 4; ++i) {
      char remark[40];
      std::snprintf(remark, sizeof remark, "%.2f times a plain loop", times[0] / times[i]);
      bench::row(names[i], "n = " + std::to_string(n), times[i], operations[i] * n * n, bench::unit::flops,
          bench::peak<double>(), remark);
    }
  }
}
