/*
 * Times products of a symmetric or Hermitian matrix and a vector, with the triangle stored in full
 * or packed form. For each order and triangle, measure() runs both routines, a general product of
 * the same order and two plain loops side by side, then prints a row for each form. The plain
 * loops share plain_columns and differ only in the column type that locates an element. Each row
 * is held against memory or arithmetic, whichever allows less speed.
 */
#include "bench.h"

#include "blas/level2/columns.h"
#include "blas/level2/vectors.h"
#include "qor_blas_level2.h"

using namespace qor;
using namespace qor::blas;

namespace {

// y := alpha A x + beta y column by column, as anyone would write it, with the arguments of the routines. A column's
// element `column(j)[i]` is that of row i.
template<class T, class Columns>
inline void plain_columns(
    int64_t n, const T& alpha, const Columns& column, const T* x, int64_t incx, const T& beta, T* y, int64_t incy) {
  with_walks(n, x, incx, n, y, incy, [=, upper = column.stored == triangle::upper](auto x, auto y) {
    if (!is_one(beta))
      for (int64_t i = 0; i < n; ++i) y[i] = is_zero(beta) ? T{} : beta * y[i];
    for (int64_t j = 0; j < n; ++j) {
      const T t = alpha * x[j], *const a = column(j);
      T sum{};
      // Each stored element serves twice: as itself for row i, and conjugated as its mirror image
      // for row j. With n = 4 and j = 2 the upper triangle gives rows 0 and 1, the lower one row
      // 3.
      for (int64_t i = upper ? 0 : j + 1, end = upper ? j : n; i < end; ++i) y[i] += t * a[i], sum += conj(a[i]) * x[i];
      // Only the real part of the diagonal counts, as in a Hermitian matrix. The loop above leaves
      // out row j, so its sum can be added here in one step.
      y[j] = y[j] + real(a[j]) * t + alpha * sum;
    }
  });
}
template<class T>
__attribute__((noinline)) void plain_full(const char* uplo, const int64_t* n, const T* alpha, const T* a,
    const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {
  plain_columns(*n, *alpha, full_columns<const T>{a, *lda, *n, triangle_of(*uplo)}, x, *incx, *beta, y, *incy);
}
template<class T>
__attribute__((noinline)) void plain_packed(const char* uplo, const int64_t* n, const T* alpha, const T* ap, const T* x,
    const int64_t* incx, const T* beta, T* y, const int64_t* incy) {
  plain_columns(*n, *alpha, packed_columns<const T>{ap, *n, triangle_of(*uplo)}, x, *incx, *beta, y, *incy);
}

// Beside general products of the same order, which count as many operations, and beside plain loops.
template<class T, class Symv, class Spmv, class Gemv>
void measure(const std::string& letter, const Symv& symv, const Spmv& spmv, const Gemv& gemv) {
  const int64_t inc = 1;
  const T one{1}, zero{};
  const double peak = bench::peak<T>(), flops = is_complex<T> ? 8 : 2;
  for (const int64_t n : {4, 8, 15, 16, 32, 100, 300, 1000, 4000}) {
    // As all elements are equal, the first n (n + 1) / 2 of them serve as the packed triangle too,
    // upper or lower.
    const std::vector<T> a(n * n, T{1}), x(n, T{1});
    std::vector<T> y(n), z(n);
    char remark[64];
    const auto general = [&] { gemv("N", &n, &n, &one, a.data(), &n, x.data(), &inc, &zero, z.data(), &inc); };
    for (const char* uplo : {"U", "L"}) {
      const auto full = [&](auto routine) {
        return [&, routine] { routine(uplo, &n, &one, a.data(), &n, x.data(), &inc, &zero, y.data(), &inc); };
      };
      const auto packed = [&](auto routine) {
        return [&, routine] { routine(uplo, &n, &one, a.data(), x.data(), &inc, &zero, y.data(), &inc); };
      };
      const auto times =
          bench::side_by_side(full(symv), packed(spmv), general, full(plain_full<T>), packed(plain_packed<T>));
      const double bytes = n * (n + 1) / 2 * sizeof(T);
      for (const int packed : {0, 1}) {
        // Index 2 is the general product; 3 and 4 are the plain loops for full and packed storage,
        // so 3 + packed finds the right one.
        std::snprintf(remark, sizeof remark, "%.2f of GEMV, plain loop: %.2f times as long", times[2] / times[packed],
            times[3 + packed] / times[packed]);
        const std::string name = letter + (packed ? " packed " : " symmetric ") + uplo,
                          size = "n = " + std::to_string(n);
        // Memory is the limit only if reading the triangle takes longer than the arithmetic at its
        // peak. Floats at n = 4000 just pass the first test with 32.008 MB. The operations count n
        // * n elements, because those off the diagonal are used twice.
        if (bytes > 32e6 && bytes / bench::machine().read > flops * n * n / peak)
          bench::row(name, size, times[packed], bytes, bench::unit::bytes, bench::machine().read, remark);
        else bench::row(name, size, times[packed], flops * n * n, bench::unit::flops, peak, remark);
      }
    }
  }
}

}  // namespace

BENCH(symmetric_vector) {
  measure<float>("s", qor_blas_ry4_xssymv, qor_blas_ry4_sspmv, qor_blas_ry4_xsgemv);
  measure<double>("d", qor_blas_ry4_xdsymv, qor_blas_ry4_dspmv, qor_blas_ry4_xdgemv);
  measure<cfloat>("c", qor_blas_ry4_chemv, qor_blas_ry4_chpmv, qor_blas_ry4_xcgemv);
  measure<cdouble>("z", qor_blas_ry4_zhemv, qor_blas_ry4_zhpmv, qor_blas_ry4_xzgemv);
}
