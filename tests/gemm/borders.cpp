// Products of matrices that end, or begin, beside memory that isn't there.
#include "qor_blas_gemm.h"
#include "support/guarded_array.h"

namespace qor {
namespace {

using namespace test;

// Overloads on a value of the element type, so that gemm_of(T{}) picks the matching entry point
// inside a typed test.
#define GEMM_OF(p, T) \
  constexpr auto gemm_of(T) { return qor_blas_ry4_x##p##gemm; }
QOR_FOR_ALL(GEMM_OF)

template<class T> class GemmBorders : public ::testing::Test {};
using all_types = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(GemmBorders, all_types);

TYPED_TEST(GemmBorders, NothingBeyondTheOperandsIsTouched) {
  using T = TypeParam;
  inputs in;
  // Fifteen extents in three directions and four pairs of letters make 13500 products for each
  // type.
  const int64_t extents[] = {1, 2, 3, 4, 5, 7, 8, 9, 11, 16, 17, 32, 33, 64, 67};
  for (const int64_t m : extents)
    for (const int64_t n : extents)
      for (const int64_t k : extents)
        for (const char* letters : {"NN", "NT", "TN", "CC"}) {
          const bool plain_a = letters[0] == 'N', plain_b = letters[1] == 'N';
          // The leading dimensions leave no gap between columns, so the operands end exactly where
          // their vectors do.
          const int64_t lda = plain_a ? m : k, ldb = plain_b ? k : n;
          // The sum of the extents varies the scalars: 1, 1, 1 gives a random alpha with beta one,
          // 2, 2, 2 a random alpha with beta zero.
          const T alpha = (m + n + k) % 3 ? T{1} : in.next<T>(), beta = (m + n + k) % 2 ? T{1} : T{};
          const auto call = [&](const T* a, const T* b, T* c) {
            gemm_of(T{})(letters, letters + 1, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &m);
          };
          ASSERT_TRUE(stays_inside(call, in.vector<T>(m * k), in.vector<T>(k * n), in.vector<T>(m * n)))
              << letters << ' ' << m << " x " << n << " x " << k;
        }
}

}  // namespace
}  // namespace qor
