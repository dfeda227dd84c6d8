// Cholesky kernels against the plain loops that anyone would write instead,
// compiled with their order known only at run time.
#include "bench.h"

#include <cmath>

#include "qor_lapack_cholesky.h"

using namespace qor;

namespace {

// Column after column, each reduced by all before it.
__attribute__((noinline)) int64_t plain_potrf(int64_t n, double* a, int64_t lda) {
  for (int64_t j = 0; j < n; ++j) {
    double* const x = a + j * lda;
    for (int64_t k = 0; k < j; ++k) {
      // by is the element of row j in an earlier column. Rows above j are left alone, so the upper
      // triangle is never read or written.
      const double *const l = a + k * lda, by = l[j];
      for (int64_t i = j; i < n; ++i) x[i] = x[i] - l[i] * by;
    }
    // Written as a negation so that NaN stops here as well. The result counts from 1, which leaves
    // 0 to mean success.
    if (!(x[j] > 0)) return j + 1;
    // The root is stored first, and the one division then serves the whole column.
    const double reciprocal = 1 / (x[j] = std::sqrt(x[j]));
    for (int64_t i = j + 1; i < n; ++i) x[i] = x[i] * reciprocal;
  }
  return 0;
}

}  // namespace

BENCH(lapack_cholesky) {
  const struct {
    const char *name, *uplo;
    decltype(&qor_lapack_ps_ry4_dpotrf_small) kernel;
  } kernels[] = {{"potrf d L", "L", qor_lapack_ps_ry4_dpotrf_small}, {"potrf d U", "U", qor_lapack_ps_ry4_dpotrf_small},
      {"potrf_l d", "L", qor_lapack_ps_ry4_dpotrf_l_small}, {"potrf_u d", "U", qor_lapack_ps_ry4_dpotrf_u_small}};
  // The plain side factors the lower triangle even beside the kernels for U: the matrix is
  // symmetric, so the work is equal.
  for (const auto& k : kernels)
    for (const int64_t n : {2, 3, 4, 5, 6, 8, 16, 32, 64, 100, 200}) {
      std::vector<double> given(n * n, 0.5), a(n * n);
      // A step of n + 1 walks the diagonal. With n there and 0.5 elsewhere the matrix is positive
      // definite: for n = 4 a row has 4 against 1.5.
      for (int64_t i = 0; i < n; ++i) given[i * (n + 1)] = double(n);
      // Factoring overwrites its input, so both sides pay for a new copy in each call.
      const auto fresh = [&] { return std::copy(given.begin(), given.end(), a.begin()), a.data(); };
      int64_t info;
      const auto times = bench::side_by_side(
          [&] { k.kernel(k.uplo, &n, fresh(), &n, &info); }, [&] { info = plain_potrf(n, fresh(), n); });
      bench::row(
          k.name, "n = " + std::to_string(n), times, 1. / 3 * n * n * n, bench::unit::flops, bench::peak<double>());
    }
}
