// Operations that the core shares among threads give what one thread gives.
#include "core/test_control.h"
#include "oracle.h"
#include "qor_blas_level2.h"
#include "qor_core_blas.h"

namespace qor {
namespace {

using namespace test;

// The order is odd and no multiple of 5 or 8, so 2, 5 and 8 threads cannot get equal shares. Each
// column has two rows of padding.
constexpr int64_t order = 1103, lda = 1105;

// The bound grows with the order because an element can be a sum of up to 1103 terms, which
// several threads may add in other groups. The size of got ends the loop, so want must be at least
// as long.
template<class T>::testing::AssertionResult close(const std::vector<T>& got, const std::vector<T>& want) {
  for (std::size_t i = 0; i < got.size(); ++i)
    if (const auto result = near(got[i], widen(want[i]), 4 * order * epsilon<T>); !result) return result;
  return ::testing::AssertionSuccess();
}

template<class Shared, class Whole, class Check>
void compare(const Shared& shared, const Whole& whole, const Check& check) {
  for (const int32_t threads : {1, 2, 5, 8}) {
    core::qor_test_set_threads(threads);
    core::qor_test_fail_allocation(threads == 5);      // one of them works without memory
    const auto got = shared();
    // Both settings go back before whole() is called, so that one thread with memory makes the
    // reference and later tests inherit nothing.
    core::qor_test_set_threads(1);
    core::qor_test_fail_allocation(0);
    EXPECT_TRUE(check(got, whole())) << threads << " threads";
  }
}

template<class T, class Shared, class Whole> void check_trmv(const Shared& shared, const Whole& whole) {
  inputs in(1);
  const auto a = in.vector<T>(lda * order);
  for (const char* letters : {"UNN", "LNU", "UTN", "LCN"})
    for (const int64_t inc : {int64_t{1}, int64_t{-2}}) {
      // An increment of -2 spans 1 + 1102 * 2 = 2205 elements, so 2206 suffice. With 1 the second
      // half is unused, but close compares it too, and a stray write there would show.
      const auto x = in.vector<T>(order * 2);
      const auto run = [&](const auto& call) {
        return [&] {
          auto result = x;
          call(letters, letters + 1, letters + 2, &order, a.data(), &lda, result.data(), &inc);
          return result;
        };
      };
      SCOPED_TRACE(letters);
      compare(run(shared), run(whole), close<T>);
    }
}

template<class T, class Symv, class WholeSymv, class Syr, class WholeSyr, class Syr2, class WholeSyr2>
void check_symmetric(const Symv& symv, const WholeSymv& whole_symv, const Syr& syr, const WholeSyr& whole_syr,
    const Syr2& syr2, const WholeSyr2& whole_syr2) {
  inputs in(2);
  const auto a = in.vector<T>(lda * order), x = in.vector<T>(order * 2), y = in.vector<T>(order * 2);
  const T alpha = T(.3), beta = T(.7);
  for (const char* uplo : {"U", "L"})
    for (const int64_t inc : {int64_t{1}, int64_t{-2}}) {
      SCOPED_TRACE(uplo);
      const auto product = [&](const auto& call) {
        return [&] {
          auto r = y;
          call(uplo, &order, &alpha, a.data(), &lda, x.data(), &inc, &beta, r.data(), &inc);
          return r;
        };
      };
      compare(product(symv), product(whole_symv), close<T>);
      const auto one = [&](const auto& call) {
        return [&] {
          auto r = a;
          call(uplo, &order, &alpha, x.data(), &inc, r.data(), &lda);
          return r;
        };
      };
      const auto same_all = [](const auto& got, const auto& want) { return same(got, want); };
      // An element of syr gets one term and one of syr2 two, so there is no long sum to split and
      // no tolerance, unlike for the product. The opposite triangle and the padding are compared
      // as well.
      compare(one(syr), one(whole_syr), same_all);
      const auto two = [&](const auto& call) {
        return [&] {
          auto r = a;
          call(uplo, &order, &alpha, x.data(), &inc, y.data(), &inc, r.data(), &lda);
          return r;
        };
      };
      compare(two(syr2), two(whole_syr2), same_all);
    }
}

TEST(SharedOperations, TriangularProducts) {
#define CHECK(p, T) check_trmv<T>(qor_blas_##p##trmv, qor_blas_ry4_x##p##trmv);
  QOR_FOR_ALL(CHECK)
#undef CHECK
}
TEST(SharedOperations, SymmetricProductsAndUpdates) {
#define CHECK(p, T)                                                                                          \
  check_symmetric<T>(qor_blas_##p##symv, qor_blas_ry4_x##p##symv, qor_blas_##p##syr, qor_blas_ry4_x##p##syr, \
      qor_blas_##p##syr2, qor_blas_ry4_x##p##syr2);
  QOR_FOR_REAL(CHECK)
}

// A piece of an update would carry it there.
TEST(SharedOperations, InfinityDoesNotReachTheColumnOfAZero) {
  const int64_t n = 2, one = 1;
  // Column 1 begins at a[2], and its factor x[1] is 0, so it must stay as it is. Multiplied out,
  // INFINITY * 0 would put a NaN where 5 stands.
  const double x[] = {INFINITY, 0}, alpha = 1;
  double a[] = {1, 1, 5, 7};
  qor_blas_dsyr("U", &n, &alpha, x, &one, a, &n);
  EXPECT_EQ(a[2], 5);
  EXPECT_EQ(a[3], 7);
}

TEST(SharedOperations, SymmetricProductsReadNothingWhenAlphaIsZero) {
  const double zero = 0, beta = 3;
  const int64_t one = 1;
  std::vector<double> y(order, 2);
  core::qor_test_set_threads(4);
  // Null stands for the matrix, so reading it would fault. Only beta is at work: 3 * 2 = 6, while
  // an element scaled twice would become 18.
  qor_blas_dsymv("U", &order, &zero, nullptr, &lda, y.data(), &one, &beta, y.data(), &one);
  core::qor_test_set_threads(1);
  EXPECT_EQ(y, std::vector<double>(order, 6));
}

}  // namespace
}  // namespace qor
