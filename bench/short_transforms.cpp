// Transforms short enough to be one straight sequence of operations.
#include <cmath>

#include "bench.h"
#include "dft/codelets.h"
#include "numeric/complex.h"
#include "primitives/codelets.h"

using namespace qor;
using namespace qor::dft;
using namespace qor::primitives;

namespace {

template<class R, class Work> void row(const char* name, int n, double share, const Work& work) {
  // A share of 1 stands for complex data and 0.5 for real: at n = 8 that is 5 * 8 * 3 = 120
  // operations or 60.
  bench::row(name, "n = " + std::to_string(n), bench::seconds(work), share * 5 * n * std::log2(double(n)),
      bench::unit::flops, bench::peak<R>());
}

template<class R> void codelets(const char* interleaved, const char* split, const char* real) {
  // 64 reals hold the longest case, 32 complex numbers. In split form the real parts take the
  // first n places and the imaginary parts the next n.
  std::vector<R> x(64, R(1)), y(64);
  for (const int n : {3, 4, 5, 8, 12, 15, 16, 32}) {
    // The codelet is looked up once, when the lambda is made, so the search is not part of the
    // time.
    row<R>(interleaved, n, 1,
        [&, run = codelet_of<R>(n, codelet_complex + codelet_forward).plain] { run(x.data(), y.data()); });
    row<R>(split, n, 1, [&, run = codelet_of<R>(n, codelet_split + codelet_forward).split] {
      run(x.data(), x.data() + n, y.data(), y.data() + n);
    });
    row<R>(
        real, n, 0.5, [&, run = codelet_of<R>(n, codelet_real + codelet_forward).plain] { run(x.data(), y.data()); });
  }
}

}  // namespace

BENCH(codelets) {
  codelets<double>("codelet z", "codelet z split", "codelet d");
  codelets<float>("codelet c", "codelet c split", "codelet s");
}

BENCH(small_kernels) {
  dft_descriptor node{};
  node.forward_scale = 1;
  std::vector<cdouble> x(64, cdouble{1, 2}), y(64);
  // The table starts at length 2, hence n - 2. No length may exceed the 64 elements of x and y.
  for (const int n : {8, 12, 13, 15, 16, 17, 20, 24, 25, 30, 31, 32, 36, 47, 48, 49, 50, 53, 59, 60, 61, 64})
    row<double>(
        "small kernel z", n, 1, [&, run = dft_z_small_fwd_table[n - 2]] { run(x.data(), y.data(), &node, nullptr); });
}
