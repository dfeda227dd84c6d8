// A hundred thousand rows against order 16: whatever binds, memory or arithmetic, is the limit.
#include "bench.h"

#include "numeric/complex.h"
#include "qor_blas_symmetric.h"
#include "qor_blas_triangular.h"

using namespace qor;

namespace {

// flops: of real numbers, a multiplication and an addition for each; moved: matrices of m x n read or written.
template<class T, class Routine> void measure(const std::string& name, double flops, int moved, const Routine& routine) {
  const int64_t m = 100000, n = 16;
  std::vector<T> a(n * n), b(m * n, T{1}), c(m * n);
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = T{1};
  const double t = bench::seconds([&] { routine(m, n, a.data(), b.data(), c.data()); });
  const auto& limit = bench::machine();
  const double peak = std::is_same_v<real_of<T>, float> ? limit.flops_single : limit.flops_double;
  const double amount = (is_complex<T> ? 4 : 1) * flops * m * n * n, bytes = sizeof(T) * double(moved * m * n);
  const double by_arithmetic = amount / peak, by_memory = bytes / (moved == 1 ? limit.read : limit.copy);
  char remark[64];
  std::snprintf(remark, sizeof remark, "of the limit by %s", by_memory > by_arithmetic ? "memory" : "arithmetic");
  bench::row(name, "100000 x 16", t, amount, bench::unit::flops, amount / std::max(by_memory, by_arithmetic), remark);
}

}  // namespace

#define SOLVE(routine, T) \
  for (const char* trans : {"N", "T"}) \
    measure<T>(#routine + std::string(" R") + trans, 1, 2, [&](const int64_t& m, const int64_t& n, const T* a, T* b, T*) { \
      qor_blas_ry4_x##routine("R", "U", trans, "N", &m, &n, &one, a, &n, b, &m); \
    });
#define EACH(p, T)                                                                                                               \
  {                                                                                                                              \
    const T one{1}, zero{};                                                                                                      \
    SOLVE(p##trmm, T) SOLVE(p##trsm, T)                                                                                          \
    measure<T>(#p "symm R", 2, 3, [&](const int64_t& m, const int64_t& n, const T* a, T* b, T* c) {                              \
      qor_blas_ry4_x##p##symm("R", "U", &m, &n, &one, a, &n, b, &m, &zero, c, &m);                                               \
    });                                                                                                                          \
    measure<T>(#p "syrk T", 1, 1, [&](const int64_t& m, const int64_t& n, T* a, const T* b, T*) {                                \
      qor_blas_ry4_x##p##syrk("U", "T", &n, &m, &one, b, &m, &zero, a, &n);                                                      \
    });                                                                                                                          \
    measure<T>(#p "syr2k T", 2, 2, [&](const int64_t& m, const int64_t& n, T* a, const T* b, const T* c) {                       \
      qor_blas_ry4_x##p##syr2k("U", "T", &n, &m, &one, b, &m, c, &m, &zero, a, &n);                                              \
    });                                                                                                                          \
  }
BENCH(tall) { FOR_ALL(EACH) }
