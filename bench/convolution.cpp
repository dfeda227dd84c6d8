// Convolution and correlation: direct sums against the peak of multiplications and additions and a plain loop,
// transforms against those that they are made of.
#include "conv/problem.h"

#include "bench.h"
#include "qor_dfti.h"

using namespace qor;
using namespace qor::conv;

namespace {

const char* const names[] = {"d", "sd", "s", "z", "cz", "c"};

// A correlation of dense arrays, wherever x meets all of y's neighbourhood.
template<kind K> struct arrays {
  using E = typename types_of<K>::element;
  std::vector<E> x, y, z;
  problem p;
  double flops;

  arrays(std::vector<int64_t> nx, std::vector<int64_t> ny, bool whole = false) : p{job::correlation, int(nx.size())} {
    int64_t x_all = 1, y_all = 1, z_all = 1;
    for (std::size_t d = 0; d < nx.size(); ++d) {
      const int64_t nz = whole ? nx[d] + ny[d] - 1 : ny[d] - nx[d] + 1;
      p.x_axis[d] = {nx[d], x_all}, p.y_axis[d] = {ny[d], y_all}, p.z_axis[d] = {nz, z_all};
      p.start[d] = whole ? 1 - nx[d] : 0, p.decimation[d] = 1;
      x_all *= nx[d], y_all *= ny[d], z_all *= nz;
    }
    x.assign(x_all, E{1}), y.assign(y_all, E{2}), z.resize(z_all);
    p.x = x.data(), p.y = y.data(), p.z = z.data();
    flops = (is_complex<E> ? 8. : 2.) * double(x_all) * double(z_all);
  }
};

// What a compiler makes of the definition.
template<class E> void plain_loop(const E* x, int64_t nx, const E* y, E* z, int64_t nz) {
  for (int64_t k = 0; k < nz; ++k) {
    E sum{};
    for (int64_t j = 0; j < nx; ++j) sum = sum + x[j] * y[j + k];
    z[k] = sum;
  }
}

template<kind K> void one_axis() {
  arrays<K> a({64}, {100'000 + 63});
  const auto [direct, plain] = bench::side_by_side(
      [&] { direct_1d[K](a.p); }, [&] { plain_loop(a.x.data(), 64, a.y.data(), a.z.data(), int64_t(a.z.size())); });
  const double peak = bench::peak<typename types_of<K>::value>();
  bench::row(std::string("correlation ") + names[K], "64 by 100,000", direct, a.flops, bench::unit::flops, peak);
  bench::row("a plain loop", "", plain, a.flops, bench::unit::flops, peak);
}
template<kind K> void plane() {
  arrays<K> a({15, 15}, {512, 512});
  bench::row(std::string("correlation ") + names[K], "15 x 15 on 512 x 512", bench::seconds([&] { direct_nd[K](a.p); }),
      a.flops, bench::unit::flops, bench::peak<typename types_of<K>::value>());
}

std::string times(double a, double b) {
  char text[40];
  std::snprintf(text, sizeof text, "%.2f times the transforms", a / b);
  return text;
}

}  // namespace

BENCH(convolution_direct) {
  one_axis<kind_d>(), one_axis<kind_sd>(), one_axis<kind_s>(), one_axis<kind_z>(), one_axis<kind_cz>(),
      one_axis<kind_c>();
  plane<kind_d>(), plane<kind_sd>(), plane<kind_s>(), plane<kind_z>(), plane<kind_cz>(), plane<kind_c>();
}

BENCH(convolution_transforms) {
  arrays<kind_d> a({64, 64}, {512, 512}, true);
  const int64_t n = 1024, lengths[] = {n, n};
  std::vector<double> grid(n * n);
  std::vector<cdouble> spectrum(n * n);
  dft_descriptor* d = nullptr;
  qor_dft_dfticreatedescriptor_d_md(&d, dft_real, 2, lengths);
  qor_dft_dftisetvalue(d, dfti_placement, int32_t(dft_out_of_place));
  qor_dft_dftisetvalue(d, dfti_conjugate_even_storage, int32_t(dft_as_complex));
  qor_dft_dfticommitdescriptor(d);
  const auto [whole, transforms] = bench::side_by_side([&] { fft_nd[kind_d](a.p); },
      [&] {
        qor_dft_dfticomputeforward(d, grid.data(), spectrum.data());
        qor_dft_dfticomputeforward(d, grid.data(), spectrum.data());
        qor_dft_dfticomputebackward(d, spectrum.data(), grid.data());
      });
  qor_dft_dftifreedescriptor(&d);
  bench::row("by transforms d", "64 x 64 on 512 x 512", whole, a.flops, bench::unit::flops, a.flops / transforms,
      times(whole, transforms));

  // From which size of the smaller operand on they win.
  for (const int64_t n : {4, 8, 12, 16, 24, 32}) {
    arrays<kind_d> b({n, n}, {512, 512}, true);
    const auto [direct, transformed] =
        bench::side_by_side([&] { direct_nd[kind_d](b.p); }, [&] { fft_nd[kind_d](b.p); });
    const std::string size = std::to_string(n) + " x " + std::to_string(n) + " on 512 x 512";
    bench::row("direct d", size, direct, b.flops, bench::unit::flops, bench::peak<double>());
    bench::row("by transforms d", size, transformed, b.flops, bench::unit::flops, b.flops / direct,
        transformed < direct ? "wins" : "");
  }
  for (const int64_t n : {16, 64, 128, 256, 512}) {
    arrays<kind_d> b({n}, {100'000}, true);
    const auto [direct, transformed] =
        bench::side_by_side([&] { direct_1d[kind_d](b.p); }, [&] { fft_1d[kind_d](b.p); });
    const std::string size = std::to_string(n) + " on 100,000";
    bench::row("direct d", size, direct, b.flops, bench::unit::flops, bench::peak<double>());
    bench::row("by transforms d", size, transformed, b.flops, bench::unit::flops, b.flops / direct,
        transformed < direct ? "wins" : "");
  }
}
