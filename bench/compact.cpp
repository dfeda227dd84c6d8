// Groups of small matrices beside plain loops over the same matrices stored one by one.
#include "bench.h"
#include "qor_lapack_compact.h"

using namespace qor;

namespace {

// By columns, leading dimension n.
template<class T> __attribute__((noinline)) void plain_multiply(int64_t n, const T* a, const T* b, T* c) {
  for (int64_t j = 0; j < n; ++j)
    for (int64_t k = 0; k < n; ++k)
      for (int64_t i = 0; i < n; ++i) c[j * n + i] = c[j * n + i] + a[k * n + i] * b[j * n + k];
}
// Forward substitution in place: each b[k] is divided by its diagonal entry, then eliminated from
// the rows below. Only the lower triangle of a is read, and its diagonal must hold no zero.
template<class T> __attribute__((noinline)) void plain_solve(int64_t n, const T* a, T* b) {
  for (int64_t j = 0; j < n; ++j)
    for (int64_t k = 0; k < n; ++k) {
      b[j * n + k] = b[j * n + k] / a[k * n + k];
      for (int64_t i = k + 1; i < n; ++i) b[j * n + i] = b[j * n + i] - a[k * n + i] * b[j * n + k];
    }
}
// Elimination without row exchanges overwrites a with U on and above the diagonal and, below it,
// the multipliers of an L whose unit diagonal is not stored. No pivot may be zero, since its
// reciprocal scales the column.
template<class T> __attribute__((noinline)) void plain_lu(int64_t n, T* a) {
  for (int64_t k = 0; k < n; ++k) {
    const T p = 1 / a[k * n + k];
    for (int64_t i = k + 1; i < n; ++i) a[k * n + i] = a[k * n + i] * p;
    for (int64_t j = k + 1; j < n; ++j)
      for (int64_t i = k + 1; i < n; ++i) a[j * n + i] = a[j * n + i] - a[k * n + i] * a[j * n + k];
  }
}

template<class T> struct routines;
#define ROUTINES(p, T, R)                                                 \
  template<> struct routines<T> {                                         \
    static constexpr char letter = #p[0];                                 \
    static constexpr auto multiply = qor_blas_ry4_x##p##gemm_compact;     \
    static constexpr auto solve = qor_blas_ry4_x##p##trsm_compact;        \
    static constexpr auto lu = qor_lapack_ps_ry4_##p##getrfnp_compact_ps; \
  };
QOR_FOR_ALL_COMPACT(ROUTINES)

// Every matrix is the identity and every right-hand side stays as it is, however often it is computed.
template<class T> void measure(int64_t n) {
  using r = routines<T>;
  const int64_t nm = 256, size = nm * n * n;
  const int32_t layout = 102, format = 181;
  std::vector<T> a(size), b(size, T(1)), c(size), compact_a(size), compact_b(size, T(1)), compact_c(size);
  for (int64_t t = 0; t < nm; ++t)
    for (int64_t i = 0; i < n; ++i) a[(t * n + i) * n + i] = 1;
  // Compact storage keeps the same element of 16 / sizeof(T) matrices side by side, so e is
  // divided by that width first. For doubles and n = 4, e = 10 gives 5, and 5 % 16 % 5 == 0 puts a
  // one on the second diagonal place.
  for (int64_t e = 0; e < size; ++e) compact_a[e] = e / (16 / int64_t(sizeof(T))) % (n * n) % (n + 1) == 0;
  int64_t info;
  const auto each = [&](const auto& work) {
    for (int64_t t = 0; t < nm; ++t) work(t * n * n);
  };
  // The alternatives can share arrays because solving with the identity and factoring it give back
  // b and a unchanged. The products add one to each element of c per call.
  const auto times = bench::side_by_side([&] { each([&](int64_t at) { plain_multiply(n, &a[at], &b[at], &c[at]); }); },
      [&] {
        r::multiply(
            layout, 111, 111, n, n, n, 1, compact_a.data(), n, compact_b.data(), n, 1, compact_c.data(), n, format, nm);
      },
      [&] { each([&](int64_t at) { plain_solve(n, &a[at], &b[at]); }); },
      [&] { r::solve(layout, 141, 122, 111, 131, n, n, 1, compact_a.data(), n, compact_b.data(), n, format, nm); },
      [&] { each([&](int64_t at) { plain_lu(n, &a[at]); }); },
      [&] { r::lu(&layout, &n, &n, compact_a.data(), &n, &info, &format, &nm); });
  const char* names[] = {"compact product ", "compact solve ", "compact LU "};
  // Counts for all 256 matrices together. The LU count is the leading term alone: for n = 4 it
  // gives 42.7 a matrix, where plain_lu does 34 operations beside its reciprocals.
  const double operations[] = {2. * size * n, 1. * size * n, 2. / 3 * size * n};
  // Even places of times hold the plain loops and odd ones the compact routines; row wants ours
  // first, hence the swapped pair.
  for (int i = 0; i < 3; ++i)
    bench::row(names[i] + std::string(1, r::letter), "n = " + std::to_string(n), {times[2 * i + 1], times[2 * i]},
        operations[i], bench::unit::flops, bench::peak<T>());
}

}  // namespace

BENCH(compact) {
  for (const int64_t n : {4, 5, 6, 7, 8, 12, 16}) {
    measure<float>(n);
    measure<double>(n);
  }
}
