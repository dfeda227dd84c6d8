/*
 * Times small QR factorizations, singular value decompositions and eigenvalue solves on random
 * square matrices of order 4, 16 and 64. The routines overwrite their input, so each timed call
 * first restores b from a, which is never changed. The work is an estimate in n^3 and is held
 * against the peak of the element type.
 */
#include <random>

#include "bench.h"
#include "qor_lapack_eigen.h"
#include "qor_lapack_qr_svd.h"

namespace qor {
namespace {

using namespace bench;

// The fixed seed gives the same matrix in each run, so times can be compared. Complex matrices get
// real parts only.
template<class T> std::vector<T> random_matrix(int64_t n) {
  std::mt19937 engine(1);
  std::uniform_real_distribution<double> range(-1, 1);
  std::vector<T> a(n * n);
  for (T& each : a) each = T{real_of<T>(range(engine))};
  return a;
}

// The matrix is copied before each call: that belongs to the time.
template<class T, class Routine> void qr(const char* name, const Routine& routine) {
  for (const int64_t n : {4, 16, 64}) {
    const auto a = random_matrix<T>(n);
    auto b = a;
    std::vector<T> tau(n), work(n);
    const int64_t lwork = n;
    int64_t info;
    // b already has the size of a, so the assignment copies elements and allocates nothing. The
    // comma makes sure that it comes before the call.
    const double t = seconds([&] { b = a, routine(&n, &n, b.data(), &n, tau.data(), work.data(), &lwork, &info); });
    // 4/3 n^3 for real types, about 85 flops at n = 4, so the copy weighs most there. Complex
    // arithmetic counts four times.
    row(name, "n = " + std::to_string(n), t, (is_complex<T> ? 4. : 1.) * 4 / 3 * n * n * n, unit::flops, peak<T>());
  }
}
BENCH(lapack_qr) {
  qr<float>("geqrf_small s", qor_lapack_ps_ry4_sgeqrf_small);
  qr<double>("geqrf_small d", qor_lapack_ps_ry4_dgeqrf_small);
  qr<cfloat>("geqrf_small c", qor_lapack_ps_ry4_cgeqrf_small);
  qr<cdouble>("geqrf_small z", qor_lapack_ps_ry4_zgeqrf_small);
}

// Flops by rule of thumb: 21 n^3 for values and both kinds of vectors, as many
// sweeps as these matrices take for the SVD.
BENCH(lapack_svd_eigen) {
  for (const int64_t n : {4, 16, 64}) {
    const std::string size = "n = " + std::to_string(n);
    const double cube = double(n) * n * n;
    const auto a = random_matrix<double>(n);
    // u and vt take just their size from a, as the routines fill them with vectors.
    auto b = a, u = a, vt = a;
    // s holds the singular values first and later the real parts of the eigenvalues, with wi for
    // the imaginary ones. 4 n is the least work that LAPACK's geev asks for with vectors.
    std::vector<double> s(n), wi(n), work(4 * n);
    const int64_t lwork = 4 * n;
    int64_t info;
    const double svd = seconds([&] {
      b = a;
      qor_lapack_ps_ry4_dgesvd_square_small(
          "Y", "Y", &n, &n, b.data(), &n, s.data(), &n, u.data(), &n, &n, vt.data(), &n, nullptr, nullptr, &info);
    });
    row("gesvd_square_small d", size, svd, 7 * 12 * cube, unit::flops, peak<double>());
    const double eigen = seconds([&] {
      b = a;
      qor_lapack_ps_ry4_dgeev_small(
          "V", "V", &n, b.data(), &n, s.data(), wi.data(), u.data(), &n, vt.data(), &n, work.data(), &lwork, &info);
    });
    row("geev_small d", size, eigen, 27 * cube, unit::flops, peak<double>());
  }
}

}  // namespace
}  // namespace qor
