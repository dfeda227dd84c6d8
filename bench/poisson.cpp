// Poisson solvers and trigonometric transforms against the Fourier transforms that they are made of.
#include <cmath>

#include "bench.h"
#include "qor_dfti.h"
#include "qor_pde.h"

using namespace qor;

namespace {

dft_descriptor* real_transform(int64_t n) {
  dft_descriptor* d = nullptr;
  qor_dft_dfticreatedescriptor_d_1d(&d, dft_real, n);
  // The format has to be set before the commit, as a descriptor needs another commit after a
  // change of settings. The caller owns the result and frees it.
  qor_dft_dftisetvalue(d, dfti_packed_format, int32_t(dft_perm));
  qor_dft_dfticommitdescriptor(d);
  return d;
}

// Both arguments are times, so 3 and 2 seconds give "1.50 times the transforms" and a smaller
// number is better.
std::string times(double a, double b) {
  char text[40];
  std::snprintf(text, sizeof text, "%.2f times the transforms", a / b);
  return text;
}

}  // namespace

BENCH(trig_transforms) {
  const int64_t n = 1024;
  std::vector<double> x(n + 1), dpar(3 * n), f(n + 1);
  dft_descriptor* const d = real_transform(n);
  for (int64_t kind = 0; kind < 6; ++kind) {
    // Each kind starts from cleared parameters and a null handle; init, commit, the timed calls
    // and free then follow in that order.
    int64_t ipar[pde_tt_ipar::entries] = {}, stat;
    dft_descriptor* handle = nullptr;
    qor_pdett_ry4_d_init_trig_transform(&n, &kind, ipar, dpar.data(), &stat);
    qor_pdett_ry4_d_commit_trig_transform(f.data(), &handle, ipar, dpar.data(), &stat);
    const auto [dft, forward, backward] = bench::side_by_side([&] { qor_dft_dfticomputeforward(d, x.data()); },
        [&] { qor_pdett_ry4_d_forward_trig_transform(f.data(), &handle, ipar, dpar.data(), &stat); },
        [&] { qor_pdett_ry4_d_backward_trig_transform(f.data(), &handle, ipar, dpar.data(), &stat); });
    qor_pdett_ry4_free_trig_transform(&handle, ipar, &stat);
    // Half the usual 5 n log2 n of a complex transform, since the data are real: 2.5 * 1024 * 10 =
    // 25600. The same count over the time of the plain transform gives the speed to compare with.
    const double flops = 2.5 * double(n) * std::log2(double(n));
    const std::string name = "kind " + std::to_string(kind);
    bench::row(name + " forward", "n = 1024", forward, flops, bench::unit::flops, flops / dft, times(forward, dft));
    bench::row(name + " backward", "n = 1024", backward, flops, bench::unit::flops, flops / dft, times(backward, dft));
  }
  // The free routine takes the address of the handle, which d, being const, cannot offer.
  dft_descriptor* done = d;
  qor_dft_dftifreedescriptor(&done);
}

BENCH(poisson) {
  const int64_t n = 1024, line = n + 1;
  const double zero = 0, one = 1;
  std::vector<double> f(line * line), side(line), dpar(6 * n);
  dft_descriptor* d = real_transform(n);
  for (const char* conditions : {"DDDD", "NNDD", "DNDD", "PPPP"}) {
    int64_t ipar[pde_ipar::entries] = {}, stat;
    dft_descriptor* handle = nullptr;
    qor_pdepl_ry4_d_init_helmholtz_2d(&zero, &one, &zero, &one, &n, &n, conditions, &one, ipar, dpar.data(), &stat);
    qor_pdepl_ry4_d_commit_helmholtz_2d(
        f.data(), side.data(), side.data(), side.data(), side.data(), &handle, ipar, dpar.data(), &stat);
    const auto [transforms, solve] = bench::side_by_side(
        [&] {
          // i / 2 is an integer division, so each of the 1025 lines is transformed twice: i = 0
          // and 1 start at 0, i = 2 and 3 at 1025.
          for (int64_t i = 0; i < 2 * line; ++i) qor_dft_dfticomputeforward(d, &f[i / 2 * line]);
          // Unscaled forward transforms enlarge the data on each run. Refilling stops them from
          // growing until they overflow; its time counts with the transforms.
          std::fill(f.begin(), f.end(), 1.);
        },
        [&] {
          qor_pdepl_ry4_d_helmholtz_2d(
              f.data(), side.data(), side.data(), side.data(), side.data(), &handle, ipar, dpar.data(), &stat);
        });
    qor_pdepl_ry4_free_helmholtz_2d(&handle, ipar, &stat);
    const double bytes = 8. * double(line * line);
    bench::row(std::string("solve ") + conditions, "1024 x 1024", solve, bytes, bench::unit::bytes, bytes / transforms,
        times(solve, transforms));
  }
  qor_dft_dftifreedescriptor(&d);
}
