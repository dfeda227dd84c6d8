// Searches for the largest and smallest magnitude: the first of equals, and a NaN before everything.
#include <cfenv>

#include "qor_blas_level1.h"
#include "support/stored_vector.h"

namespace qor {
namespace {

template<class T> int64_t naive_index(test::stored_vector<T>& x, bool largest) {
  // A first pass of its own lets a NaN in either part win over larger or smaller values that stand
  // before it.
  for (int64_t k = 0; k < x.n; ++k)
    if (std::isnan(real(x[k])) || std::isnan(imag(x[k]))) return k + 1;
  int64_t at = 0;
  // Strict comparisons keep the first of equals: 3, 4, -4 gives 2 for the largest, counted from 1.
  for (int64_t k = 1; k < x.n; ++k)
    if (largest ? abs1(x[k]) > abs1(x[at]) : abs1(x[k]) < abs1(x[at])) at = k;
  return at + 1;
}

template<class T, class Largest, class Smallest>
void check(const char* name, const Largest& largest, const Smallest& smallest) {
  test::inputs in;
  const auto few_values = [&] {                      // so that many magnitudes are equal
    const auto part = [&] { return real_of<T>(in.integer(-4, 4)); };
    if constexpr (is_complex<T>) return T{part(), part()};
    else return part();
  };
  for (const int64_t inc : {1, 3})
    for (int round = 0; round < 1500; ++round) {
      const int64_t n = in.integer(1, round % 2 ? 12 : 400);
      test::stored_vector<T> x(in, n, inc, round % 4);
      if (round % 3)
        for (int64_t k = 0; k < n; ++k) x[k] = few_values();
      // A draw of zero or less adds no NaN, so many vectors stay free of them. Complex elements
      // get theirs in the imaginary part only, which a look at the real part alone would miss.
      for (int64_t nans = in.integer(-6, 2); nans > 0; --nans) {
        T& at = x[in.integer(0, n - 1)];
        if constexpr (is_complex<T>) at.im = NAN;
        else at = -NAN;
      }
      ASSERT_EQ(largest(&n, x.x, &inc), naive_index(x, true)) << name << "amax, n = " << n << ", increment " << inc;
      ASSERT_EQ(smallest(&n, x.x, &inc), naive_index(x, false)) << name << "amin, n = " << n << ", increment " << inc;
    }
  // No elements or an increment below 1 gives 0, even for n = 1, and the null pointer demands that
  // the vector is not touched.
  for (const auto& [n, inc] : {std::pair<int64_t, int64_t>{0, 1}, {-1, 1}, {4, 0}, {1, 0}, {4, -1}})
    EXPECT_EQ(largest(&n, nullptr, &inc), 0);
}

TEST(ExtremeIndex, IsTheFirstOfItsKind) {
  check<float>("is", qor_blas_ry4_xisamax, qor_blas_ry4_xisamin);
  check<double>("id", qor_blas_ry4_xidamax, qor_blas_ry4_xidamin);
  check<cfloat>("ic", qor_blas_ry4_xicamax, qor_blas_ry4_xicamin);
  check<cdouble>("iz", qor_blas_ry4_xizamax, qor_blas_ry4_xizamin);
}

TEST(ExtremeIndex, RaisesInvalidForNaNOnlyAndKeepsTheCallersFlags) {
  const int64_t inc = 1;
  for (const auto& [n, nan] : {std::pair<int64_t, int64_t>{2, 0}, {3, 2}, {300, 200}}) {
    std::vector<float> x(n, 1);
    std::feclearexcept(FE_ALL_EXCEPT);
    // Raised beforehand to show that the search neither clears nor hides a flag of the caller.
    std::feraiseexcept(FE_DIVBYZERO);
    // The search without NaN must come first: flags stay raised once set, so FE_INVALID could not
    // be shown absent afterwards.
    qor_blas_ry4_xisamax(&n, x.data(), &inc);
    EXPECT_EQ(std::fetestexcept(FE_DIVBYZERO | FE_INVALID), FE_DIVBYZERO);
    x[nan] = NAN;
    EXPECT_EQ(qor_blas_ry4_xisamin(&n, x.data(), &inc), nan + 1);
    EXPECT_EQ(std::fetestexcept(FE_DIVBYZERO | FE_INVALID), FE_DIVBYZERO | FE_INVALID);
  }
}

}  // namespace
}  // namespace qor
