// What ./dev bench shows unless asked for more: each family, mostly in double, called as the core calls it.
#include <cmath>

#include "bench.h"
#include "qor_blas_gemm.h"
#include "qor_blas_level1.h"
#include "qor_blas_level2.h"
#include "qor_blas_symmetric.h"
#include "qor_blas_triangular.h"
#include "qor_dfti.h"
#include "qor_spblas_csr.h"
#include "qor_trans.h"
#include "sparse_matrices.h"

using namespace qor;
using namespace qor::bench;

namespace {

constexpr int64_t inc = 1;
constexpr double one = 1, zero = 0;

std::string order(int64_t n) { return "n = " + std::to_string(n); }

void vectors() {
  const struct {
    const char* place;
    int64_t n;
    double limit;
  } places[] = {{", first cache", 1000, machine().load}, {", memory", 16 << 20, machine().read}};
  for (const auto& [place, n, limit] : places) {
    const std::vector<double> x(n + 4096, 1.0), y = x;
    row("dot", order(n) + place, seconds([&] { qor_blas_ry4_xddot(&n, x.data(), &inc, y.data(), &inc); }), 16. * n,
        unit::bytes, limit);
  }
}

void matrix_and_vector() {
  const int64_t n = 5000;
  std::vector<double> a(n * n, 1e-6), x(n, 1.0), y(n);
  for (int64_t i = 0; i < n; ++i) a[i * n + i] = 1;
  const auto show = [&](const char* name, double share, const auto& call) {
    row(name, order(n), seconds(call), share * 8 * n * n, unit::bytes, machine().read);
  };
  show("gemv", 1, [&] { qor_blas_ry4_xdgemv("N", &n, &n, &one, a.data(), &n, x.data(), &inc, &zero, y.data(), &inc); });
  show("symv", 0.5, [&] { qor_blas_ry4_xdsymv("L", &n, &one, a.data(), &n, x.data(), &inc, &zero, y.data(), &inc); });
  show("trsv", 0.5, [&] { qor_blas_ry4_xdtrsv("L", "N", "N", &n, a.data(), &n, x.data(), &inc); });
}

template<class T, class Gemm> void products(const char* name, const Gemm& gemm) {
  for (const int64_t n : {32, 200, 1000}) {
    const std::vector<T> a(n * n, T{1});
    std::vector<T> c(n * n);
    const T alpha{1}, beta{};
    row(name, order(n),
        seconds([&] { gemm("N", "N", &n, &n, &n, &alpha, a.data(), &n, a.data(), &n, &beta, c.data(), &n); }),
        (is_complex<T> ? 8. : 2.) * n * n * n, unit::flops, peak<T>());
  }
}

void triangles_of_matrices() {
  for (const int64_t n : {200, 1000}) {
    std::vector<double> a(n * n, 1e-6), b(n * n, 1.0);
    for (int64_t i = 0; i < n; ++i) a[i * n + i] = 1;
    const auto show = [&](const char* name, double flops, const auto& call) {
      row(name, order(n), seconds(call), flops * n * n * n, unit::flops, peak<double>());
    };
    show("symm", 2,
        [&] { qor_blas_ry4_xdsymm("L", "L", &n, &n, &one, a.data(), &n, a.data(), &n, &zero, b.data(), &n); });
    show("syrk", 1, [&] { qor_blas_ry4_xdsyrk("L", "N", &n, &n, &one, a.data(), &n, &zero, b.data(), &n); });
    show("trmm", 1, [&] { qor_blas_ry4_xdtrmm("L", "L", "N", "N", &n, &n, &one, a.data(), &n, b.data(), &n); });
    show("trsm", 1, [&] { qor_blas_ry4_xdtrsm("L", "L", "N", "N", &n, &n, &one, a.data(), &n, b.data(), &n); });
  }
}

void transposition() {
  const uint64_t n = 2000;
  const std::vector<double> a(n * n, 1.0);
  std::vector<double> b(n * n);
  row("transpose", order(n),
      seconds([&] { qor_trans_ry4_qor_domatcopy('R', 'T', n, n, one, a.data(), n, b.data(), n); }), 16. * n * n,
      unit::bytes, machine().copy);
}

void transforms() {
  for (const std::vector<int64_t>& lengths :
      std::vector<std::vector<int64_t>>{{64}, {1000}, {4096}, {1 << 20}, {1000, 1000}, {128, 128, 128}}) {
    double n = 1;
    std::string size;
    for (const int64_t length : lengths)
      n *= double(length), size += (size.empty() ? "" : " x ") + std::to_string(length);
    std::vector<cdouble> x(int64_t(n), cdouble{});
    dft_descriptor* d;
    qor_dft_dfticreatedescriptor_d_md(&d, dft_complex, int32_t(lengths.size()), lengths.data());
    qor_dft_dfticommitdescriptor(d);
    row("Fourier transform", size, seconds([&] { qor_dft_dfticomputeforward(d, x.data()); }), 5 * n * std::log2(n),
        unit::flops, peak<double>());
    qor_dft_dftifreedescriptor(&d);
  }
}

void sparse() {
  const auto a = band<double, int64_t>(10'000'000);
  const int64_t first = 1, n = 8;
  std::vector<double> x(a.rows * n, 1.0), y(a.rows * n);
  const double entries = double(a.entries()), bytes = 16 * entries + 24. * a.rows;
  row("sparse x vector", a.name, seconds([&] {
    qor_spblas_ry4_dcsr0ng__c__mvout_par(&first, &a.rows, &a.rows, &a.rows, &one, a.values.data(), a.columns.data(),
        a.begin.data(), a.end(), x.data(), y.data(), &zero);
  }),
      bytes, unit::bytes, machine().read);
  row("sparse x 8 columns", a.name, seconds([&] {
    qor_spblas_ry4_dcsr0ng__c__mmout_par(&first, &a.rows, &a.rows, &n, &a.rows, &one, a.values.data(), a.columns.data(),
        a.begin.data(), a.end(), x.data(), &n, y.data(), &n, &zero);
  }),
      2 * entries * n, unit::flops, peak<double>());
}

}  // namespace

BENCH(overview) {
  vectors();
  matrix_and_vector();
  products<float>("gemm, single", qor_blas_ry4_xsgemm), products<double>("gemm, double", qor_blas_ry4_xdgemm);
  products<cfloat>("gemm, single complex", qor_blas_ry4_xcgemm),
      products<cdouble>("gemm, double complex", qor_blas_ry4_xzgemm);
  triangles_of_matrices();
  transposition();
  transforms();
  sparse();
}
