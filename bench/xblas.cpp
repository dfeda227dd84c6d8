// Products whose sums are pairs of doubles, beside a plain loop of the same operations, row by row.
#include "bench.h"
#include "qor_xblas.h"
#include "xblas/double_double.h"

using namespace qor;
using namespace qor::xblas;

namespace {

// The elements are stored by columns, so a row is read in steps of n. Each exact product joins a
// sum of two doubles, of which just the head is kept; noinline keeps the loop a separate call.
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
    // operations counts those for one matrix element: the last call below, with 2 for a
    // multiplication and an addition, counts 200 at n = 10.
    const auto show = [&](const char* name, int32_t trans, int32_t prec, double operations) {
      const auto times =
          bench::side_by_side([&] { run(trans, prec); }, [&] { plain_rows(n, a.data(), x.data(), y.data()); });
      bench::row(
          name, "n = " + std::to_string(n), times, operations * n * n, bench::unit::flops, bench::peak<double>());
    };
    // 111 and 112 select the plain and the transposed matrix, 214 extended and 212 double
    // precision inside the sums.
    show("extended dgemv N", 111, 214, 33), show("extended dgemv T", 112, 214, 33);
    show("dgemv_x in double N", 111, 212, 2);
  }
}
