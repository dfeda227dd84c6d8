#include "bench.h"

#include "blas/level2/level2.h"
#include "qor_blas_level2.h"

using namespace qor;

namespace {

// Beside general products of the same order, and beside a plain loop.
template<class T, class Symv, class Spmv, class Ger, class Gemv>
void measure(const std::string& letter, const Symv& symv, const Spmv& spmv, const Ger& ger, const Gemv& gemv) {
  const int64_t inc = 1;
  const T one{1}, zero{};
  const double peak = std::is_same_v<real_of<T>, float> ? bench::machine().flops_single : bench::machine().flops_double, flops = is_complex<T> ? 8 : 2;
  for (const int64_t n : {4, 8, 32, 100, 300, 1000, 4000}) {
    const std::vector<T> a(n * n, T{1}), x(n, T{1});
    std::vector<T> y(n), z(n), b(n * n), c(n * n);
    char remark[64];
    const auto general = [&] { gemv("N", &n, &n, &one, a.data(), &n, x.data(), &inc, &zero, z.data(), &inc); };
    const auto show = [&](const char* name, const std::array<double, 2>& times) {
      std::snprintf(remark, sizeof remark, "%.2f of GEMV", times[1] / times[0]);
      bench::row(letter + name, "n = " + std::to_string(n), times[0], flops * n * n, bench::unit::flops, peak, remark);
    };
    show(" symmetric U", bench::side_by_side([&] { symv("U", &n, &one, a.data(), &n, x.data(), &inc, &zero, y.data(), &inc); }, general));
    show(" symmetric L", bench::side_by_side([&] { symv("L", &n, &one, a.data(), &n, x.data(), &inc, &zero, y.data(), &inc); }, general));
    show(" packed U", bench::side_by_side([&] { spmv("U", &n, &one, a.data(), x.data(), &inc, &zero, y.data(), &inc); }, general));
    show(" packed L", bench::side_by_side([&] { spmv("L", &n, &one, a.data(), x.data(), &inc, &zero, y.data(), &inc); }, general));
    const auto [update, loop] = bench::side_by_side([&] { ger(&n, &n, &one, x.data(), &inc, x.data(), &inc, b.data(), &n); }, [&] {
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i) c[i + j * n] = c[i + j * n] + x[i] * x[j];
    });
    std::snprintf(remark, sizeof remark, "%.2f of a plain loop", loop / update);
    bench::row(letter + " update", "n = " + std::to_string(n), update, 2. * sizeof(T) * n * n, bench::unit::bytes, bench::machine().copy, remark);
  }
}

}  // namespace

BENCH(symmetric_vector) {
  measure<float>("s", qor_blas_ry4_xssymv, qor_blas_ry4_sspmv, qor_blas_ry4_xsger, qor_blas_ry4_xsgemv);
  measure<double>("d", qor_blas_ry4_xdsymv, qor_blas_ry4_dspmv, qor_blas_ry4_xdger, qor_blas_ry4_xdgemv);
  measure<cfloat>("c", qor_blas_ry4_chemv, qor_blas_ry4_chpmv, qor_blas_ry4_xcgeru, qor_blas_ry4_xcgemv);
  measure<cdouble>("z", qor_blas_ry4_zhemv, qor_blas_ry4_zhpmv, qor_blas_ry4_xzgeru, qor_blas_ry4_xzgemv);
}
