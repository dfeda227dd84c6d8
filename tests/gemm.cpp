/*
 * Checks one column-major 2 by 2 product with beta 2: c[0] is 1*5 + 3*6 + 2*1 = 25.
 */
#include "blas/gemm/gemm.h"

#include "support/values.h"

namespace qor {
namespace {

TEST(Gemm, MultipliesAndScales) {
  const double a[4] = {1, 2, 3, 4}, b[4] = {5, 6, 7, 8};
  double c[4] = {1, 1, 1, 1};
  gemm("N", "N", 2, 2, 2, 1.0, a, 2, b, 2, 2.0, c, 2);
  EXPECT_EQ(c[0], 25);
  EXPECT_EQ(c[3], 48);
}

}  // namespace
}  // namespace qor
