#include "blas/gemm/gemm.h"
#include "numeric/options.h"
#include "triangular_routines.h"

namespace qor {
namespace {

using namespace test;

template<class T> class Triangular : public ::testing::Test {};
TYPED_TEST_SUITE(Triangular, all_types);

// The product against a plain sum; the solution, multiplied again, against the right-hand side. What the letters
// exclude holds NaN.
template<class T> void check(inputs& in, char side, char uplo, char trans, char diag, int64_t m, int64_t n, T alpha) {
  const bool left = side == 'L', upper = uplo == 'U', unit = diag == 'U';
  const int64_t order = left ? m : n, lda = order + 1, ldb = m + 3;
  auto a = in.vector<T>(lda * order);
  for (int64_t j = 0; j < order; ++j)
    for (int64_t i = 0; i < order; ++i) {
      T& x = a[i + j * lda];
      if (i == j ? unit : upper ? i > j : i < j) x = not_a_number<T>();
      else x = i == j ? T{2} + x * real_of<T>(.5) : x * real_of<T>(1. / order);
    }
  const auto op = [&](int64_t i, int64_t j) -> wider<T> {
    if (i == j && unit) return wider<T>{1};
    const bool stored = trans == 'N';
    const int64_t r = stored ? i : j, c = stored ? j : i;
    if (upper ? r > c : r < c) return {};
    const wider<T> x = widen(a[r + c * lda]);
    return trans == 'C' ? conj(x) : x;
  };
  const auto times = [&](const std::vector<T>& b, int64_t i, int64_t j) {
    wider<T> sum{};
    for (int64_t k = 0; k < order; ++k) {
      const wider<T> e = left ? op(i, k) : op(k, j);
      if (!is_zero(e)) sum += e * widen(left ? b[k + j * ldb] : b[i + k * ldb]);
    }
    return sum;
  };
  const auto b = in.vector<T>(ldb * n);
  auto product = b, solution = b;
  const auto where = [&] {
    return std::string{side, uplo, trans, diag, ' '} + std::to_string(m) + " x " + std::to_string(n);
  };
  routines<T>::trmm(&side, &uplo, &trans, &diag, &m, &n, &alpha, a.data(), &lda, product.data(), &ldb);
  routines<T>::trsm(&side, &uplo, &trans, &diag, &m, &n, &alpha, a.data(), &lda, solution.data(), &ldb);
  const int64_t rows = m > 80 ? 7 : 1, columns = n > 80 ? 7 : 1;
  for (int64_t j = 0; j < n; j += columns)
    for (int64_t i = 0; i < m; i += rows) {
      ASSERT_TRUE(near(product[i + j * ldb], widen(alpha) * times(b, i, j), 40 * epsilon<T>))
          << "product " << where() << " at " << i << ", " << j;
      ASSERT_TRUE(near(T{}, times(solution, i, j) - widen(alpha) * widen(b[i + j * ldb]), 60 * epsilon<T>))
          << "solution " << where() << " at " << i << ", " << j;
    }
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = m; i < ldb; ++i)
      ASSERT_TRUE(same(product[i + j * ldb], b[i + j * ldb]) && same(solution[i + j * ldb], b[i + j * ldb])) << where();
}

TYPED_TEST(Triangular, EveryLetterAndBorder) {
  using T = TypeParam;
  inputs in(1);
  for (const char side : {'L', 'R'})
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', 'T', 'C'})
        for (const char diag : {'N', 'U'}) {
          for (int64_t order = 1; order <= 20; ++order)
            for (const int64_t free : {1, 7, 18})
              check<T>(
                  in, side, uplo, trans, diag, side == 'L' ? order : free, side == 'L' ? free : order, in.next<T>());
          for (const int64_t order : {31, 33, 64, 65, 129, 257})
            check<T>(in, side, uplo, trans, diag, side == 'L' ? order : 21, side == 'L' ? 21 : order, T{1});
        }
  check<T>(in, 'L', 'U', 'N', 'N', 40, 1100, T{1});
  check<T>(in, 'R', 'L', 'T', 'N', 1100, 40, T{1});
}

// The sizes of the blocks into which a solution on the left side is cut are part of its result: what one gives to the
// rows below is a general product of that depth.
TYPED_TEST(Triangular, SolutionsGoOnBlockByBlock) {
  using T = TypeParam;
  inputs in;
  const int64_t block = std::is_same_v<T, double> ? 128 : 256, rest = 70, order = block + rest, n = 12;
  std::vector<T> a = in.vector<T>(order * order);
  for (int64_t i = 0; i < order * order; ++i) a[i] = i % (order + 1) ? real_of<T>(0.05) * a[i] : T{1};
  const T one{1};
  std::vector<T> b = in.vector<T>(order * n), by_blocks = b;
  routines<T>::trsm("L", "L", "N", "N", &order, &n, &one, a.data(), &order, b.data(), &order);
  routines<T>::trsm("L", "L", "N", "N", &block, &n, &one, a.data(), &order, by_blocks.data(), &order);
  gemm_blocked("N", "N", rest, n, block, T{-1}, a.data() + block, order, by_blocks.data(), order, one,
      by_blocks.data() + block, order, is_complex<T> ? 2 : 4);
  routines<T>::trsm(
      "L", "L", "N", "N", &rest, &n, &one, a.data() + block * (order + 1), &order, by_blocks.data() + block, &order);
  EXPECT_TRUE(same(b, by_blocks));
}

TYPED_TEST(Triangular, AlphaZeroReadsNothing) {
  using T = TypeParam;
  const int64_t m = 2, n = 2;
  const T zero{};
  for (const auto routine : {routines<T>::trmm, routines<T>::trsm}) {
    std::vector<T> b(4, not_a_number<T>());
    routine("L", "U", "N", "N", &m, &n, &zero, nullptr, &m, b.data(), &m);
    EXPECT_TRUE(same(b, std::vector<T>(4)));
  }
}

}  // namespace
}  // namespace qor
