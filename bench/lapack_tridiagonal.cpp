// Tridiagonal solves: one right-hand side waits for every element, several hide that behind each other.
#include "bench.h"

#include <cstdio>

#include "qor_lapack_tridiagonal.h"

using namespace qor;

BENCH(lapack_tridiagonal) {
  const int64_t n = 1000;
  std::vector<double> dl(n, 0.25), d(n, 0.5), du(n, 0.25), b(16 * n, 1);
  const std::vector<int64_t> pivots(n);
  int64_t info;
  const auto report = [&](const char* name, int64_t columns, double together, double alone, int operations) {
    char remark[60];
    std::snprintf(remark, sizeof remark, "%.2f of the time of %d calls", together / (alone * columns), int(columns));
    bench::row(name, "n = 1000, nrhs = " + std::to_string(columns), together, double(operations) * n * columns,
        bench::unit::flops, bench::peak<double>(), remark);
  };
  for (const int64_t columns : {1, 2, 4, 8, 16}) {
    const auto dttrsb = [&](int64_t nrhs) {
      qor_lapack_ps_ry4_xddttrsb("N", &n, &nrhs, dl.data(), d.data(), du.data(), b.data(), &n, &info);
    };
    const auto [together, alone] = bench::side_by_side([&] { dttrsb(columns); }, [&] { dttrsb(1); });
    report("dttrsb d", columns, together, alone, 5);
  }
  for (const int64_t columns : {1, 3, 4, 8, 16}) {
    const int64_t plain = 0;
    const auto gtts2 = [&](int64_t nrhs) {
      qor_lapack_ps_ry4_dgtts2(
          &plain, &n, &nrhs, dl.data(), d.data(), du.data(), dl.data(), pivots.data(), b.data(), &n);
    };
    const auto [together, alone] = bench::side_by_side([&] { gtts2(columns); }, [&] { gtts2(1); });
    report("gtts2 d", columns, together, alone, 7);
  }
}
