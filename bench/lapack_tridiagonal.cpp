// Tridiagonal solves beside plain loops: one right-hand side waits for every element, several hide that behind each
// other.
#include "bench.h"
#include "qor_lapack_tridiagonal.h"

using namespace qor;

namespace {

// With the factors of a dominant matrix, which was eliminated from both ends.
__attribute__((noinline)) void plain_dominant(
    int64_t n, int64_t nrhs, const double* dl, const double* d, const double* du, double* b) {
  // Right-hand sides lie n apart and are solved one at a time, in place.
  for (; nrhs > 0; --nrhs, b += n) {
    // Just the first half goes down here. The second half was eliminated from the other end, so
    // its dl is applied last, after the way back up.
    for (int64_t i = 0; i < n / 2; ++i) b[i + 1] -= dl[i] * b[i];
    // d is multiplied by, so it has to hold reciprocals already. plain_general divides by its d.
    b[n - 1] *= d[n - 1];
    for (int64_t i = n - 2; i >= 0; --i) b[i] = d[i] * (b[i] - du[i] * b[i + 1]);
    for (int64_t i = n / 2; i < n - 1; ++i) b[i + 1] -= dl[i] * b[i];
  }
}
// Row swaps push elements out to a second band above the diagonal, which is du2. n must be at
// least 2, since the last two rows are solved outside the loop.
__attribute__((noinline)) void plain_general(int64_t n, int64_t nrhs, const double* dl, const double* d,
    const double* du, const double* du2, const int64_t* pivots, double* b) {
  for (; nrhs > 0; --nrhs, b += n) {
    for (int64_t i = 0; i < n - 1; ++i) {
      // A pivot counts from 1 and is either the row itself or the next one, so one comparison
      // settles the swap.
      if (pivots[i] != i + 1) std::swap(b[i], b[i + 1]);
      b[i + 1] -= dl[i] * b[i];
    }
    // These rows have no element two places to the right, so du2 isn't read for them.
    b[n - 1] /= d[n - 1], b[n - 2] = (b[n - 2] - du[n - 2] * b[n - 1]) / d[n - 2];
    for (int64_t i = n - 3; i >= 0; --i) b[i] = (b[i] - du[i] * b[i + 1] - du2[i] * b[i + 2]) / d[i];
  }
}

}  // namespace

BENCH(lapack_tridiagonal) {
  const int64_t n = 1000, plain = 0;
  // The bands are made up and used directly as factors. They are only read, so dl can stand in for
  // du2 as well.
  const std::vector<double> dl(n, 0.25), d(n, 0.5), du(n, 0.25);
  std::vector<double> b(16 * n, 1);
  std::vector<int64_t> pivots(n);
  // One row in three swaps: i = 1 gets 3, its next row counted from 1. The last, i = 999, keeps
  // its own, so no pivot points past the end.
  for (int64_t i = 0; i < n; ++i) pivots[i] = i + 1 + (i % 3 == 1);
  for (const int64_t columns : {1, 2, 4, 8, 16}) {
    int64_t info;
    // The parameter plain hides the zero of that name outside, whose address dgtts2 is given
    // below.
    const auto show = [&](const char* name, int operations, const auto& call, const auto& plain) {
      bench::row(name, "n = 1000, nrhs = " + std::to_string(columns), bench::side_by_side(call, plain),
          double(operations) * n * columns, bench::unit::flops, bench::peak<double>());
    };
    // Five operations an element: two with dl, two with du, one with d.
    show(
        "dttrsb d", 5,
        [&] { qor_lapack_ps_ry4_xddttrsb("N", &n, &columns, dl.data(), d.data(), du.data(), b.data(), &n, &info); },
        [&] { plain_dominant(n, columns, dl.data(), d.data(), du.data(), b.data()); });
    // Seven here: du2 adds a multiplication and a subtraction.
    show(
        "gtts2 d", 7,
        [&] {
          qor_lapack_ps_ry4_dgtts2(
              &plain, &n, &columns, dl.data(), d.data(), du.data(), dl.data(), pivots.data(), b.data(), &n);
        },
        [&] { plain_general(n, columns, dl.data(), d.data(), du.data(), dl.data(), pivots.data(), b.data()); });
  }
}
