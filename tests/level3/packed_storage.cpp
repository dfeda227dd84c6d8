/*
 * Checks the packed triangular product against the full-storage one, for float and double. One
 * random triangle is written to both layouts at once, both routines multiply copies of the same B,
 * and the results must agree within a bound that grows with the order. Orders up to 300 run a
 * second time with the allocation hook switched on around the packed call.
 */
#include "core/test_control.h"
#include "numeric/options.h"
#include "qor_blas_triangular.h"
#include "support/values.h"

namespace qor {
namespace {

using namespace test;

// The packed triangle multiplies like the same one in full storage.
template<class T, class Packed, class Full> void check(const Packed& packed, const Full& full) {
  inputs in(1);
  for (const char side : {'L', 'R'})
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', 'T'})
        for (const char diag : {'N', 'U'})
          for (const auto& [order, free] :
              {std::pair<int64_t, int64_t>{3, 9}, {7, 2}, {40, 30}, {128, 5}, {300, 11}, {1200, 4}, {2300, 4}}) {
            const int64_t m = side == 'L' ? order : free, n = side == 'L' ? free : order, ldb = m + 1;
            // Whatever the routines must not read is NaN in full storage: the other triangle and,
            // for a unit diagonal, the diagonal, which is NaN in ap too. A stray read would spread
            // into the result.
            std::vector<T> ap, a(order * order, not_a_number<T>());
            for (int64_t j = 0; j < order; ++j)
              for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : order); ++i) {
                const T x = i == j && diag == 'U' ? not_a_number<T>() : in.next<T>();
                ap.push_back(x), a[i + j * order] = x;
              }
            const T alpha = in.next<T>();
            auto b = in.vector<T>(ldb * n), want = b;
            for (const bool short_of_memory : {false, true}) {
              if (short_of_memory && order > 300) continue;
              auto c = b, w = want;
              full(&side, &uplo, &trans, &diag, &m, &n, &alpha, a.data(), &order, w.data(), &ldb);
              if (short_of_memory) core::qor_test_fail_allocation(1);
              packed(&side, &uplo, &trans, &diag, &m, &n, &alpha, ap.data(), c.data(), &ldb);
              // The hook is reset before the assertions, since a failing one returns at once and
              // would leave it set for later tests.
              core::qor_test_fail_allocation(0);
              // The comparison runs over the spare row of ldb = m + 1 too.
              for (std::size_t i = 0; i < c.size(); ++i)
                ASSERT_TRUE(near(c[i], widen(w[i]), 4 * order * epsilon<T>))
                    << side << uplo << trans << diag << order << " element " << i;
            }
          }
}

TEST(PackedStorage, MultipliesLikeFullStorage) {
  check<float>(qor_blas_ry4_xsptrmm, qor_blas_ry4_xstrmm);
  check<double>(qor_blas_ry4_xdptrmm, qor_blas_ry4_xdtrmm);
}

}  // namespace
}  // namespace qor
