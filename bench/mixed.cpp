// Products of a real and a complex operand: four operations for each pair of numbers.
#include "bench.h"
#include "qor_blas_mixed.h"

using namespace qor;

namespace {

// The matrix a is real, while b, c and both scalars are complex. Leading dimensions follow the
// operation: a transposed a is stored k by m, so its columns are k long.
template<class R, class Gemm> void products(const char* name, const Gemm& gemm) {
  using T = complex_value<R>;
  const auto measure = [&](char ta, char tb, int64_t m, int64_t n, int64_t k) {
    const std::vector<R> a(m * k, 1);
    const std::vector<T> b(k * n, T{1, 1});
    std::vector<T> c(m * n);
    const T alpha{1, 1}, beta{1};
    const double t = bench::seconds([&] {
      gemm(&ta, &tb, &m, &n, &k, &alpha, a.data(), ta == 'N' ? &m : &k, b.data(), tb == 'N' ? &k : &n, &beta, c.data(),
          &m);
    });
    // A real number times a complex one takes two multiplications, and adding the product two
    // additions: 5e8 operations for 500 x 500 x 500.
    bench::row(std::string(name) + "gemm " + ta + tb,
        std::to_string(m) + " x " + std::to_string(n) + " x " + std::to_string(k), t, 4. * m * n * k,
        bench::unit::flops, bench::peak<R>());
  };
  for (const int64_t n : {8, 32, 100, 500, 1000, 2000}) measure('N', 'N', n, n, n);
  measure('N', 'T', 500, 500, 500), measure('T', 'N', 500, 500, 500), measure('T', 'C', 500, 500, 500);
  // The pair differs by one row: 1000000 is a multiple of eight, 1000001 leaves a row over.
  measure('N', 'N', 1000000, 8, 8), measure('N', 'N', 1000001, 8, 8);
}

template<class R, class Gemv> void vectors(const char* name, const Gemv& gemv) {
  using T = complex_value<R>;
  for (const char trans : {'N', 'T'})
    for (const auto& [m, n] :
        {std::pair<int64_t, int64_t>{100, 100}, {500, 500}, {6000, 6000}, {1000000, 40}, {40, 1000000}}) {
      const std::vector<R> a(m * n, 1);
      // Both vectors get the longer dimension, so they fit either operation.
      const std::vector<T> x(std::max(m, n), T{1, 1});
      std::vector<T> y(std::max(m, n));
      const T alpha{1, 1}, beta{};
      const int64_t inc = 1;
      const double t =
          bench::seconds([&] { gemv(&trans, &m, &n, &alpha, a.data(), &m, x.data(), &inc, &beta, y.data(), &inc); });
      // Below 1 MiB the matrix is held against the load rate. At 500 x 500 that splits the
      // precisions: floats take 1000000 bytes and stay below, doubles take twice that and are held
      // against memory.
      const bool cached = m * n * sizeof(R) < (1 << 20);
      bench::row(std::string(name) + "gemv " + trans, std::to_string(m) + " x " + std::to_string(n), t,
          double(m) * n * sizeof(R), bench::unit::bytes, cached ? bench::machine().load : bench::machine().read);
    }
}

}  // namespace

BENCH(mixed_gemm) { products<double>("dz", qor_blas_ry4_xdzgemm), products<float>("sc", qor_blas_ry4_xscgemm); }
BENCH(mixed_gemv) { vectors<double>("dz", qor_blas_ry4_dzgemv), vectors<float>("sc", qor_blas_ry4_scgemv); }
