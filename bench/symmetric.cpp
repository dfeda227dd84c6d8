/*
 * Times BLAS routines that read or fill one triangle of a square matrix, each against gemm at the
 * same order. The macros wrap a routine in a lambda of one common signature; measure runs it in
 * turn with gemm and prints its speed and how that compares. BENCH expands them for the element
 * types, and for the complex ones again with the Hermitian routines.
 */
#include "bench.h"

#include "blas/gemm/gemm.h"
#include "qor_blas_symmetric.h"

using namespace qor;
using namespace qor::blas;

namespace {

// Beside a general product of the same order, in turn. `share`: useful operations, the general product doing 1.
template<class T, class Routine>
void measure(const std::string& name, int64_t n, double share, const Routine& routine) {
  // Ones suit both families: the matrix is symmetric and, its imaginary parts being zero, also
  // Hermitian.
  const std::vector<T> a(n * n, T{1}), b = a;
  std::vector<T> c(n * n), d(n * n);
  const auto [mine, general] = bench::side_by_side([&] { routine(n, a.data(), b.data(), c.data()); },
      [&] { gemm("N", "N", n, n, n, T{1}, a.data(), n, b.data(), n, T{}, d.data(), n); });
  char remark[64];
  // This compares speeds, not times: with share .5, a routine that takes 1 ms where gemm takes 2
  // ms shows 1.00.
  std::snprintf(remark, sizeof remark, "%.2f of a general product", share * general / mine);
  // A complex multiplication and addition make 8 real operations, a real pair 2. For n = 100 and
  // share .5 a real routine counts 1,000,000.
  bench::row(name, "n = " + std::to_string(n), mine, share * (is_complex<T> ? 8. : 2.) * n * n * n, bench::unit::flops,
      bench::peak<T>(), remark);
}

}  // namespace

#define PRODUCT(routine, T)                                                                                    \
  for (const char* side : {"L", "R"})                                                                          \
    measure<T>(#routine + std::string(" ") + side, n, 1, [&](const int64_t& n, const T* a, const T* b, T* c) { \
      qor_blas_ry4_x##routine(side, "U", &n, &n, &one, a, &n, b, &n, &zero, c, &n);                            \
    });
// The scalars come in as pointers because herk takes real ones where syrk takes them of type T.
#define RANK_K(routine, T, one, zero)                                                                          \
  for (const char* trans : {"N", "C"})                                                                         \
    measure<T>(#routine + std::string(" ") + trans, n, .5, [&](const int64_t& n, const T* a, const T*, T* c) { \
      qor_blas_ry4_x##routine("L", trans, &n, &n, one, a, &n, zero, c, &n);                                    \
    });
// syr2k sums two products over one triangle, which makes a full share; gemmt forms one, which
// makes half. PRODUCT relies on the names n, one and zero declared here.
#define EACH(p, T)                                                                       \
  for (const int64_t n : {8, 32, 100, 200, 1000}) {                                      \
    const T one{1}, zero{};                                                              \
    PRODUCT(p##symm, T)                                                                  \
    RANK_K(p##syrk, T, &one, &zero)                                                      \
    measure<T>(#p "syr2k", n, 1, [&](const int64_t& n, const T* a, const T* b, T* c) {   \
      qor_blas_ry4_x##p##syr2k("L", "N", &n, &n, &one, a, &n, b, &n, &zero, c, &n);      \
    });                                                                                  \
    measure<T>(#p "gemmt", n, .5, [&](const int64_t& n, const T* a, const T* b, T* c) {  \
      qor_blas_ry4_x##p##gemmt("L", "N", "N", &n, &n, &one, a, &n, b, &n, &zero, c, &n); \
    });                                                                                  \
  }
#define EACH_HERMITIAN(p, T)                        \
  for (const int64_t n : {8, 32, 100, 200, 1000}) { \
    const T one{1}, zero{};                         \
    PRODUCT(p##hemm, T)                             \
    RANK_K(p##herk, T, &one.re, &zero.re)           \
  }
BENCH(symmetric_matrix) {
  QOR_FOR_ALL(EACH)
  QOR_FOR_COMPLEX(EACH_HERMITIAN)
}
