#include "oracle.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {

using namespace test;

// The product against a wide sum; the solution, multiplied again, against the right-hand side.
template<class T, class Multiply, class Solve> void check(const Multiply& multiply, const Solve& solve) {
  inputs in(1);
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', 'T', 'C'})
      for (const char diag : {'N', 'U'})
        for (const int64_t n : {0, 1, 2, 5, 8, 19, 40, 70, 140, 300})
          for (const int64_t k : {0, 1, 2, 9, 24})
            for (const int64_t incx : n > 100 ? std::vector<int64_t>{1, -2} : std::vector<int64_t>(std::begin(increments), std::end(increments))) {
              const triangle t = triangle_of(uplo);
              matrix<T> a(in, n, n);
              for (int64_t j = 0; j < n; ++j)
                for (int64_t i = 0; i < n; ++i) a(i, j) = i == j ? T{1} + a(i, j) * real_of<T>(.3) : a(i, j) * real_of<T>(.5 / (k + 1));
              const storage s = t == triangle::upper ? storage::band(n, 0, k, k + 2) : storage::band(n, k, 0, k + 2);
              const auto array = s.array(a, diag == 'U');
              const auto op = [&](int64_t i, int64_t j) -> wider<T> {
                if (i == j && diag == 'U') return wider<T>{1};
                const int64_t r = trans == 'N' ? i : j, c = trans == 'N' ? j : i;
                if (!s.holds(r, c)) return {};
                return trans == 'C' ? conj(widen(a(r, c))) : widen(a(r, c));
              };
              stored_vector<T> x(in, n, incx), product = x, solution = x;
              multiply(&uplo, &trans, &diag, &n, &k, array.data(), &s.lda, product.x, &incx);
              solve(&uplo, &trans, &diag, &n, &k, array.data(), &s.lda, solution.x, &incx);
              for (int64_t i = 0; i < n; ++i) {
                wider<T> sum{}, again{};
                for (int64_t j = std::max<int64_t>(0, i - k); j < std::min(n, i + k + 1); ++j) sum += op(i, j) * widen(x[j]), again += op(i, j) * widen(solution[j]);
                const auto where = [&] { return std::string{uplo, trans, diag} + " n = " + std::to_string(n) + ", k = " + std::to_string(k) + ", row " + std::to_string(i); };
                ASSERT_TRUE(near(product[i], sum, 20 * epsilon<T>)) << "product " << where() << ", " << incx;
                ASSERT_TRUE(near(T{}, again - widen(x[i]), 60 * epsilon<T>)) << "solution " << where() << ", " << incx;
              }
            }
}

TEST(TriangularBand, Single) { check<float>(qor_blas_ry4_stbmv, qor_blas_ry4_stbsv); }
TEST(TriangularBand, Double) { check<double>(qor_blas_ry4_dtbmv, qor_blas_ry4_dtbsv); }
TEST(TriangularBand, SingleComplex) { check<cfloat>(qor_blas_ry4_ctbmv, qor_blas_ry4_ctbsv); }
TEST(TriangularBand, DoubleComplex) { check<cdouble>(qor_blas_ry4_ztbmv, qor_blas_ry4_ztbsv); }

}  // namespace
}  // namespace qor
