/*
 * Times blocked updates, symmetric and Hermitian products and norms, all on matrices of ones
 * stored by columns. Each template takes the routine as an argument, so one body serves the four
 * element types, and the BENCH blocks pair routine with type. The update is measured in flops
 * against the peak, while products and norms run over 64 MB and are measured in bytes against
 * reading from memory.
 */
#include "bench.h"
#include "qor_lapack_norms.h"
#include "qor_lapack_panels.h"

namespace qor {
namespace {

using namespace bench;

template<class T, class Routine> void rank_2k(const char* name, const Routine& routine) {
  const int64_t n = 256, k = 32;
  std::vector<T> a(n * k, T{1}), b(n * k, T{1}), c(n * n);
  for (const char* uplo : {"U", "L"}) {
    const double t = seconds(
        [&] { routine(uplo, nullptr, &n, &k, &n, nullptr, a.data(), &n, b.data(), &n, nullptr, c.data(), &n); });
    // A triangle has n (n + 1) / 2 elements, each taking 2 k multiplications and additions, so 4 k
    // flops: 4,210,688 in all for real types, four times that for complex ones.
    row(name, std::string("n = 256, k = 32, ") + uplo, t, (is_complex<T> ? 4. : 1.) * n * (n + 1) * 2 * k, unit::flops,
        peak<T>());
  }
}
BENCH(lapack_rank_2k) {
  rank_2k<float>("syr2k_nb s", qor_lapack_ps_ry4_ssyr2k_nb);
  rank_2k<double>("syr2k_nb d", qor_lapack_ps_ry4_dsyr2k_nb);
  rank_2k<cfloat>("her2k_nb c", qor_lapack_ps_ry4_cher2k_nb);
  rank_2k<cdouble>("her2k_nb z", qor_lapack_ps_ry4_zher2k_nb);
}

template<class T, class Routine> void product(const char* name, const Routine& routine) {
  // The full square takes about 128 MB, of which one triangle, 64 MB, is counted. For double n is
  // 4000; for float 5656. The division and multiplication by 4 round n down to a multiple of 4.
  const int64_t n = int64_t(std::sqrt(128e6 / sizeof(T))) / 4 * 4;
  std::vector<T> a(n * n, T{1}), x(n, T{1}), y(n);
  const T alpha{1}, beta{1};
  for (const char* uplo : {"U", "L"}) {
    // beta is one, so y goes on growing over the calls.
    const double t = seconds([&] { routine(uplo, &n, &n, &alpha, a.data(), &n, x.data(), nullptr, &beta, y.data()); });
    row(std::string(name) + ' ' + uplo, "64 MB", t, double(n) * n / 2 * sizeof(T), unit::bytes, machine().read);
  }
}
template<class T, class Norm> void norm(const char* name, const Norm& routine) {
  // Rows stay at 2000 and the columns make up the 64 MB: 4000 for double, 8000 for float, 2000 for
  // cdouble.
  const int64_t n = 64000000 / sizeof(T) / 2000, m = 2000;
  std::vector<T> a(m * n, T{1});
  // One real number a row, which the "I" norm needs for its row sums. It is real for complex
  // matrices too.
  std::vector<real_of<T>> work(m);
  for (const char* letter : {"M", "1", "I", "F"}) {
    const double t = seconds([&] { routine(letter, &m, &n, a.data(), &m, work.data()); });
    row(std::string(name) + ' ' + letter, "64 MB", t, double(m) * n * sizeof(T), unit::bytes, machine().read);
  }
}
BENCH(lapack_from_memory) {
  product<double>("symv_nb d", qor_lapack_ps_ry4_dsymv_nb);
  product<float>("symv_nb s", qor_lapack_ps_ry4_ssymv_nb);
  product<cfloat>("hemv_nb c", qor_lapack_ps_ry4_chemv_nb);
  product<cdouble>("hemv_nb z", qor_lapack_ps_ry4_zhemv_nb);
  norm<float>("lange s", qor_lapack_ps_ry4_xslange);
  norm<double>("lange d", qor_lapack_ps_ry4_xdlange);
  norm<cfloat>("lange c", qor_lapack_ps_ry4_xclange);
  norm<cdouble>("lange z", qor_lapack_ps_ry4_xzlange);
}

}  // namespace
}  // namespace qor
