// A hundred thousand rows against order 16. The limit is what binds: bringing the same matrices through memory once,
// which is timed in turn with the routine, or arithmetic. That counts the multiplications, of which there are more than
// additions, and the exact quotients of complex solves, as fast as a solve of order 1 forms them.
#include "bench.h"

#include <cstring>

#include "numeric/registers.h"
#include "qor_blas_symmetric.h"
#include "qor_blas_triangular.h"

using namespace qor;

namespace {

enum class traffic { rewrites_b, writes_c, reads_b, reads_both };

template<class T> void pass(traffic t, std::vector<T>& b, std::vector<T>& c) {
  const auto read = [](const std::vector<T>& v) {
    f32x4 all{};
    const char* const at = reinterpret_cast<const char*>(v.data());
    for (size_t i = 0; i + 64 <= v.size() * sizeof(T); i += 64)
      for (int q = 0; q < 64; q += 16) all = _mm_or_ps(all, load<f32x4>(at + i + q));
    asm volatile("" : : "x"(all));
  };
  if (t == traffic::writes_c) std::memcpy(c.data(), b.data(), b.size() * sizeof(T));
  else if (t != traffic::rewrites_b) read(b), t == traffic::reads_both ? read(c) : void();
  else
    for (char *at = reinterpret_cast<char*>(b.data()), *const end = at + b.size() * sizeof(T); at < end; at += 16) {
      f32x4 v = load<f32x4>(at);
      asm volatile("" : "+x"(v));
      store(at, v);
    }
}

// The time of a quotient by a complex diagonal element: a solution of order 1.
template<class T, class Solve> double quotient_time(const Solve& solve) {
  if constexpr (!is_complex<T>) return 0;
  else {
    const int64_t rows = 1024, order = 1;
    const T one{1}, diagonal = {real_of<T>(.6), real_of<T>(.8)};
    std::vector<T> b(rows, diagonal);
    return bench::seconds([&] { solve("R", "U", "N", "N", &rows, &order, &one, &diagonal, &order, b.data(), &rows); }) /
           rows;
  }
}

// flops: multiplications and additions of real numbers for each row and pair of columns, in pairs. needed: the same,
// but as many pairs as there are multiplications.
template<class T, class Routine>
void measure(
    const std::string& name, double flops, double needed, traffic moves, const Routine& routine, double quotient = 0) {
  const int64_t m = 100000, n = 16;
  T one{1};
  if constexpr (is_complex<T>) one = {real_of<T>(.6), real_of<T>(.8)};
  std::vector<T> a(n * n), b(m * n, one), c(m * n);
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = one;
  const auto [mine, memory] =
      bench::side_by_side([&] { routine(m, n, a.data(), b.data(), c.data()); }, [&] { pass(moves, b, c); });
  const double products = (is_complex<T> ? 4. : 1.) * m * n * n, amount = flops * products;
  const double arithmetic = needed * products / bench::peak<T>() + quotient * m * n;
  bench::row(name, "100000 x 16", mine, amount, bench::unit::flops, amount / std::max(memory, arithmetic),
      memory > arithmetic ? "of the limit by memory" : "of the limit by arithmetic");
}

constexpr double with_diagonal = 17. / 16;  // of the square of 16, twice the elements of a triangle
template<class T>
constexpr double scaling = is_complex<T> ? 2. / 16 : 0;  // an operand times alpha: 1 changes infinite complex values

}  // namespace

#define TRIANGLE(routine, T, quotient)                                               \
  for (const char* trans : {"N", "T"})                                               \
    measure<T>(                                                                      \
        #routine + std::string(" R") + trans, 1, with_diagonal, traffic::rewrites_b, \
        [&](const int64_t& m, const int64_t& n, const T* a, T* b, T*) {              \
          qor_blas_ry4_x##routine("R", "U", trans, "N", &m, &n, &one, a, &n, b, &m); \
        },                                                                           \
        quotient);
#define EACH(p, T)                                                                       \
  {                                                                                      \
    const T one{1}, zero{};                                                              \
    const double quotient = quotient_time<T>(qor_blas_ry4_x##p##trsm);                   \
    TRIANGLE(p##trmm, T, 0)                                                              \
    TRIANGLE(p##trsm, T, quotient)                                                       \
    measure<T>(#p "symm R", 2, 2 + scaling<T>, traffic::writes_c,                        \
        [&](const int64_t& m, const int64_t& n, const T* a, const T* b, T* c) {          \
          qor_blas_ry4_x##p##symm("R", "U", &m, &n, &one, a, &n, b, &m, &zero, c, &m);   \
        });                                                                              \
    measure<T>(#p "syrk T", with_diagonal, with_diagonal + scaling<T>, traffic::reads_b, \
        [&](const int64_t& m, const int64_t& n, T* a, const T* b, T*) {                  \
          qor_blas_ry4_x##p##syrk("U", "T", &n, &m, &one, b, &m, &zero, a, &n);          \
        });                                                                              \
    measure<T>(#p "syr2k T", 2, 2 + scaling<T>, traffic::reads_both,                     \
        [&](const int64_t& m, const int64_t& n, T* a, const T* b, const T* c) {          \
          qor_blas_ry4_x##p##syr2k("U", "T", &n, &m, &one, b, &m, c, &m, &zero, a, &n);  \
        });                                                                              \
  }
#define HERMITIAN(p, T)                                                       \
  measure<T>(#p "herk C", with_diagonal, with_diagonal, traffic::reads_b,     \
      [&](const int64_t& m, const int64_t& n, T* a, const T* b, T*) {         \
        const real_of<T> one = 1, zero = 0;                                   \
        qor_blas_ry4_x##p##herk("U", "C", &n, &m, &one, b, &m, &zero, a, &n); \
      });
BENCH(tall) {
  QOR_FOR_ALL(EACH)
  QOR_FOR_COMPLEX(HERMITIAN)
}
