// Convolution and correlation: direct sums against the peak of multiplications and additions, transforms against those
// that they are made of.
#include "conv/problem.h"

#include "bench.h"
#include "qor_dfti.h"

using namespace qor;
using namespace qor::conv;

namespace {

// Indexed by the kind K, so the order here must follow the values of that enumeration.
const char* const names[] = {"d", "sd", "s", "z", "cz", "c"};

// A correlation of dense arrays, wherever x meets all of y's neighbourhood.
template<kind K> struct arrays {
  using E = typename types_of<K>::element;
  // These own the storage that p points into. A copied object would carry a p that still points at
  // the vectors of its source.
  std::vector<E> x, y, z;
  problem p;
  double flops;

  // Without whole, z covers just the shifts where x lies entirely inside y, so ny must be at least
  // nx on every axis: 3 on 1002 gives 1000 sums from shift 0. With whole, partial overlaps count
  // too: 64 on 512 gives 575 sums from shift -63.
  arrays(std::vector<int64_t> nx, std::vector<int64_t> ny, bool whole = false) : p{job::correlation, int(nx.size())} {
    int64_t x_all = 1, y_all = 1, z_all = 1;
    for (std::size_t d = 0; d < nx.size(); ++d) {
      const int64_t nz = whole ? nx[d] + ny[d] - 1 : ny[d] - nx[d] + 1;
      // The running products are the strides of this axis and must be used before they are
      // multiplied below; the first axis is therefore contiguous.
      p.x_axis[d] = {nx[d], x_all}, p.y_axis[d] = {ny[d], y_all}, p.z_axis[d] = {nz, z_all};
      p.start[d] = whole ? 1 - nx[d] : 0, p.decimation[d] = 1;
      x_all *= nx[d], y_all *= ny[d], z_all *= nz;
    }
    x.assign(x_all, E{1}), y.assign(y_all, E{2}), z.resize(z_all);
    p.x = x.data(), p.y = y.data(), p.z = z.data();
    // Each element of z is charged a multiplication and an addition for every element of x,
    // complex ones as 8 operations. With whole this also charges the edges in full, where x only
    // partly overlaps y.
    flops = (is_complex<E> ? 8. : 2.) * double(x_all) * double(z_all);
  }
};

// A filter of Across x Down elements, beside the loop of someone who knows its size.
template<kind K, int Across, int Down> void correlation(int64_t across, int64_t down) {
  using V = typename types_of<K>::value;
  // y is larger than the result by the filter less one, so that z comes out as exactly across x
  // down. For Down == 1 the second axis is dropped, which suits the one-dimensional routine chosen
  // below.
  std::vector<int64_t> of_x{Across, Down}, of_y{across + Across - 1, down + Down - 1};
  if (Down == 1) of_x.pop_back(), of_y.pop_back();
  arrays<K> a(of_x, of_y);
  // Across and Down are compile-time constants here, so the compiler can unroll the inner loops.
  // The sum is kept in the value type V and converted to the element type once, when it is stored.
  const auto plain_loop = [&, x = a.x.data(), y = a.y.data(), z = a.z.data()] {
    for (int64_t j = 0; j < down; ++j)
      for (int64_t i = 0; i < across; ++i) {
        V sum{};
        for (int64_t l = 0; l < Down; ++l)
          for (int64_t k = 0; k < Across; ++k)
            sum = sum + converted<V>(x[k + l * Across]) * converted<V>(y[i + k + (j + l) * (across + Across - 1)]);
        z[i + j * across] = converted<typename types_of<K>::element>(sum);
      }
  };
  const auto size_of = [](int64_t m, int64_t n) {
    return std::to_string(m) + (Down == 1 ? "" : " x " + std::to_string(n));
  };
  bench::row(std::string("correlation ") + names[K], size_of(Across, Down) + " on " + size_of(across, down),
      bench::side_by_side([&] { (Down == 1 ? direct_1d : direct_nd)[K](a.p); }, plain_loop), a.flops,
      bench::unit::flops, bench::peak<V>());
}
template<int Across, int Down> void correlations(int64_t across, int64_t down) {
  correlation<kind_d, Across, Down>(across, down), correlation<kind_sd, Across, Down>(across, down);
  correlation<kind_s, Across, Down>(across, down), correlation<kind_z, Across, Down>(across, down);
  correlation<kind_cz, Across, Down>(across, down), correlation<kind_c, Across, Down>(across, down);
}

// a is the time of the whole convolution and b that of the bare transforms: 3 ms against 2 ms
// reads 1.50.
std::string times(double a, double b) {
  char text[40];
  std::snprintf(text, sizeof text, "%.2f times the transforms", a / b);
  return text;
}

}  // namespace

BENCH(convolution_direct) {
  correlations<3, 1>(1000, 1), correlations<64, 1>(100'000, 1);
  correlations<3, 3>(500, 500), correlations<15, 15>(500, 500);
}

BENCH(convolution_transforms) {
  arrays<kind_d> a({64, 64}, {512, 512}, true);
  // The full result has 64 + 512 - 1 = 575 elements along each axis, so a periodic grid of 1024
  // holds it without wrapping around.
  const int64_t n = 1024, lengths[] = {n, n};
  std::vector<double> grid(n * n);
  std::vector<cdouble> spectrum(n * n);
  dft_descriptor* d = nullptr;
  qor_dft_dfticreatedescriptor_d_md(&d, dft_real, 2, lengths);
  qor_dft_dftisetvalue(d, dfti_placement, int32_t(dft_out_of_place));
  qor_dft_dftisetvalue(d, dfti_conjugate_even_storage, int32_t(dft_as_complex));
  qor_dft_dfticommitdescriptor(d);
  // The yardstick is one forward transform for each operand and one backward for their product.
  // The grid is all zeros and stays so, hence repeated unscaled calls cannot make its values grow.
  const auto [whole, transforms] = bench::side_by_side([&] { fft_nd[kind_d](a.p); },
      [&] {
        qor_dft_dfticomputeforward(d, grid.data(), spectrum.data());
        qor_dft_dfticomputeforward(d, grid.data(), spectrum.data());
        qor_dft_dfticomputebackward(d, spectrum.data(), grid.data());
      });
  qor_dft_dftifreedescriptor(&d);
  // The limit is the rate that would be reached if the convolution took no longer than its three
  // transforms, so the share shows what the remaining work costs.
  bench::row("by transforms d", "64 x 64 on 512 x 512", whole, a.flops, bench::unit::flops, a.flops / transforms,
      times(whole, transforms));

  // From which size of the smaller operand on they win.
  for (const int64_t n : {4, 8, 12, 16, 24, 32}) {
    arrays<kind_d> b({n, n}, {512, 512}, true);
    const auto [direct, transformed] =
        bench::side_by_side([&] { direct_nd[kind_d](b.p); }, [&] { fft_nd[kind_d](b.p); });
    const std::string size = std::to_string(n) + " x " + std::to_string(n) + " on 512 x 512";
    bench::row("direct d", size, direct, b.flops, bench::unit::flops, bench::peak<double>());
    // Held against the speed of the direct sum instead of the machine's peak: a share above one
    // means that the transforms are faster. If direct takes 2 ms and transformed 1 ms, the share
    // is 2.
    bench::row("by transforms d", size, transformed, b.flops, bench::unit::flops, b.flops / direct,
        transformed < direct ? "wins" : "");
  }
  for (const int64_t n : {16, 64, 128, 256, 512}) {
    // The same comparison in one dimension, again with partial overlaps: 16 on 100,000 gives
    // 100,015 sums.
    arrays<kind_d> b({n}, {100'000}, true);
    const auto [direct, transformed] =
        bench::side_by_side([&] { direct_1d[kind_d](b.p); }, [&] { fft_1d[kind_d](b.p); });
    const std::string size = std::to_string(n) + " on 100,000";
    bench::row("direct d", size, direct, b.flops, bench::unit::flops, bench::peak<double>());
    bench::row("by transforms d", size, transformed, b.flops, bench::unit::flops, b.flops / direct,
        transformed < direct ? "wins" : "");
  }
}
