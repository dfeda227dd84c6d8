// LU kernels against the plain loops that anyone would write instead, compiled with their order known only at run time.
#include "bench.h"

#include <cmath>

#include "qor_lapack_lu.h"

using namespace qor;

namespace {

// Finds the largest element of a column, swaps its row up, divides by it and reduces all columns
// to the right. L, without its unit diagonal, and U share the place of a.
__attribute__((noinline)) void plain_getrf(int64_t n, double* a, int64_t lda, int64_t* pivots) {
  for (int64_t j = 0; j < n; ++j) {
    int64_t p = j;
    auto most = std::abs(a[j + j * lda]);
    for (int64_t i = j + 1; i < n; ++i)
      if (const auto size = std::abs(a[i + j * lda]); size > most) most = size, p = i;
    // Counted from 1, as LAPACK does. plain_getri takes the 1 off again.
    pivots[j] = p + 1;
    // Whole rows are swapped, the finished columns of L on the left included, so that L matches
    // the final order of rows.
    if (p != j)
      for (int64_t c = 0; c < n; ++c) std::swap(a[j + c * lda], a[p + c * lda]);
    const double d = a[j + j * lda], reciprocal = 1 / d;
    for (int64_t i = j + 1; i < n; ++i) a[i + j * lda] = a[i + j * lda] * reciprocal;
    for (int64_t c = j + 1; c < n; ++c) {
      const double u = a[j + c * lda], *const l = a + j * lda;
      double* const y = a + c * lda;
      for (int64_t i = j + 1; i < n; ++i) y[i] = y[i] - l[i] * u;
    }
  }
}

// Takes what plain_getrf leaves: first U is inverted in place, then L is worked in from the right,
// then the row swaps are undone as column swaps. l is scratch for n elements.
__attribute__((noinline)) void plain_getri(int64_t n, double* a, int64_t lda, const int64_t* pivots, double* l) {
  for (int64_t j = 0; j < n; ++j) {
    double* const x = a + j * lda;
    // Columns before j already hold the inverse, and the new one is multiplied by them. For U with
    // 2, 1 above 0, 4 the second column becomes 0.25 on the diagonal and 1 * 0.5 * -0.25 = -0.125
    // above.
    x[j] = 1 / x[j];
    for (int64_t k = 0; k < j; ++k) {
      const double t = x[k];
      for (int64_t i = 0; i < k; ++i) x[i] = x[i] + a[i + k * lda] * t;
      x[k] = x[k] * a[k + k * lda];
    }
    for (int64_t i = 0; i < j; ++i) x[i] = x[i] * -x[j];
  }
  // Starts at n - 2, as the last column of L is a bare unit. The part below the diagonal is saved
  // and zeroed first because the inverse takes its place.
  for (int64_t j = n - 2; j >= 0; --j) {
    double* const x = a + j * lda;
    for (int64_t i = j + 1; i < n; ++i) l[i] = x[i], x[i] = 0;
    for (int64_t k = j + 1; k < n; ++k)
      for (int64_t i = 0; i < n; ++i) x[i] = x[i] + a[i + k * lda] * -l[k];
  }
  // In reverse, the last swap being undone first.
  for (int64_t j = n - 2; j >= 0; --j)
    for (int64_t i = 0, p = pivots[j] - 1; i < n; ++i) std::swap(a[i + j * lda], a[i + p * lda]);
}

// Many matrices, so that no jump learns their pivots by heart. Each call works on a fresh copy.
struct matrices {
  // Declared before the member n, so the constructor works it out from its parameter n.
  const int64_t count;
  int64_t n, next = 0;
  std::vector<double> given, copy, work;
  std::vector<int64_t> pivots;
  explicit matrices(int64_t n)
      : count(n <= 32 ? 4096 : 64), n(n), given(n * n * count), copy(n * n), work(n), pivots(n) {
    uint64_t seed = 1;
    // The multiplication wraps modulo 2^64. Read as signed and scaled by 2^-63 the numbers lie
    // between -1 and 1, the same in each run.
    for (double& x : given) x = double(int64_t(seed = seed * 6364136223846793005 + 1442695040888963407)) * 0x1p-63;
  }
  // Goes round the given matrices and returns the same buffer each time, so a call ends the life
  // of the previous copy.
  double* fresh() {
    const double* const from = &given[next++ % count * n * n];
    std::copy(from, from + n * n, copy.data());
    return copy.data();
  }
};

void against_plain(const char* name, int64_t n, double flops, const std::array<double, 2>& times) {
  bench::row(name, "n = " + std::to_string(n), times, flops, bench::unit::flops, bench::peak<double>());
}

}  // namespace

BENCH(lapack_lu) {
  int64_t info;
  for (const int64_t n : {2, 3, 4, 5, 6, 8, 10, 16, 32, 64, 100, 200}) {
    matrices m(n);
    const auto times =
        bench::side_by_side([&] { qor_lapack_ps_ry4_dgetrf_small(&n, &n, m.fresh(), &n, m.pivots.data(), &info); },
            [&] { plain_getrf(n, m.fresh(), n, m.pivots.data()); });
    against_plain("getrf d", n, 2. / 3 * n * n * n, times);
  }
  const int64_t run = 0;
  for (const int64_t n : {2, 3, 4, 5, 6, 16, 64}) {
    matrices m(n);
    // Pivots of n make each step but the last a real swap: for n = 3, column 2 with 3, then 1 with
    // 3. The random matrices stand in for factors and aren't factored first.
    std::fill(m.pivots.begin(), m.pivots.end(), n);
    const auto times = bench::side_by_side(
        [&] { qor_lapack_ps_ry4_dgetri_small(&n, m.fresh(), &n, m.pivots.data(), m.work.data(), &run, &info); },
        [&] { plain_getri(n, m.fresh(), n, m.pivots.data(), m.work.data()); });
    against_plain("getri d", n, 4. / 3 * n * n * n, times);
  }
}
