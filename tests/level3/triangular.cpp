/*
 * Checks triangular products and solutions in four element types, first by value and then bit for
 * bit. The value check runs both routines on copies of one right-hand side and compares them with
 * sums in a wider type, so that neither needs a second implementation. The bit checks repeat one
 * call as several smaller ones, joined by general products where blocks meet, and thereby fix
 * block sizes, panel widths and the handling of alpha, which a tolerance would hide. The last
 * tests cover unusual letters and a zero alpha.
 */
#include "blas/gemm/gemm.h"
#include "numeric/options.h"
#include "triangular_routines.h"

namespace qor {
using namespace blas;

namespace {

using namespace test;

template<class T> class Triangular : public ::testing::Test {};
TYPED_TEST_SUITE(Triangular, all_types);

// The product against a plain sum; the solution, multiplied again, against the right-hand side. What the letters
// exclude holds NaN.
template<class T> void check(inputs& in, char side, char uplo, char trans, char diag, int64_t m, int64_t n, T alpha) {
  const bool left = side == 'L', upper = uplo == 'U', unit = diag == 'U';
  // A has one spare row per column and B has three. A routine that confuses an order with a stride
  // reads wrong elements, and writes below row m are found at the end.
  const int64_t order = left ? m : n, lda = order + 1, ldb = m + 3;
  auto a = in.vector<T>(lda * order);
  for (int64_t j = 0; j < order; ++j)
    for (int64_t i = 0; i < order; ++i) {
      T& x = a[i + j * lda];
      // On the diagonal NaN goes in only for a unit triangle; elsewhere it fills the side that
      // uplo excludes. A single read of it would spread into the results.
      if (i == j ? unit : upper ? i > j : i < j) x = not_a_number<T>();
      else x = i == j ? T{2} + x * real_of<T>(.5) : x * real_of<T>(1. / order);
    }
  // Gives an element of op(A). The triangle is tested at the stored place, after the swap for 'T'
  // and 'C', and before the read, so NaN is never fetched. With uplo 'U' and trans 'T', (2, 0)
  // reads row 0, column 2, while (0, 2) is zero.
  const auto op = [&](int64_t i, int64_t j) -> wider<T> {
    if (i == j && unit) return wider<T>{1};
    const bool stored = trans == 'N';
    const int64_t r = stored ? i : j, c = stored ? j : i;
    if (upper ? r > c : r < c) return {};
    const wider<T> x = widen(a[r + c * lda]);
    return trans == 'C' ? conj(x) : x;
  };
  // One element of op(A) b or b op(A), without alpha. It serves both checks: applied to the old B
  // it gives the product, applied to the solution it should give back alpha B.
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
  // Each reference element costs a sum over the whole order, so large extents are sampled: of 257
  // rows, 0, 7, 14 and so on up to 252 are compared.
  const int64_t rows = m > 80 ? 7 : 1, columns = n > 80 ? 7 : 1;
  for (int64_t j = 0; j < n; j += columns)
    for (int64_t i = 0; i < m; i += rows) {
      ASSERT_TRUE(near(product[i + j * ldb], widen(alpha) * times(b, i, j), 40 * epsilon<T>))
          << "product " << where() << " at " << i << ", " << j;
      // This bounds the residual op(A) X - alpha B, not the error of X, so no exact solution has
      // to be known.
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
          // These orders lie at or next to powers of two that occur as block sizes below, so that
          // a triangle is cut with a remainder of one as well as evenly.
          for (const int64_t order : {31, 33, 64, 65, 129, 257})
            check<T>(in, side, uplo, trans, diag, side == 'L' ? order : 21, side == 'L' ? 21 : order, T{1});
        }
  check<T>(in, 'L', 'U', 'N', 'N', 40, 1100, T{1});
  check<T>(in, 'R', 'L', 'T', 'N', 1100, 40, T{1});
}

// The sizes of the blocks into which a triangle is cut are part of the results: what one gives to the others is a
// general product of its depth. Each size, from coarse to fine, with half a block more of its rows.
template<class T> const std::vector<int64_t>& block_sizes(bool solves, char side) {
  static const std::vector<int64_t> solutions[4][2] = {{{256, 64, 16}, {128, 64, 16}}, {{128, 32}, {128, 32}},
      {{256, 32, 8}, {128, 64, 16, 8}}, {{256, 64, 16}, {128, 32, 8}}};
  static const std::vector<int64_t> products[4][2] = {{{256, 64, 16}, {256, 64, 16}}, {{256, 128, 64}, {256, 64, 16}},
      {{256, 32, 8}, {256, 32, 8}}, {{256, 32, 8}, {256, 32, 8}}};
  // The first index is 0 for float, 1 for double, 2 for cfloat and 3 for cdouble; the second is 1
  // on the right side. A cdouble solution on the right thus takes solutions[3][1], which is 128,
  // 32, 8. The tables are static because a reference to an entry is returned.
  return (solves ? solutions : products)[is_complex<T> * 2 + std::is_same_v<real_of<T>, double>][side == 'R'];
}

TYPED_TEST(Triangular, BlockSizesShowInResults) {
  using T = TypeParam;
  inputs in;
  const T one{1};
  const int64_t free = 12;
  for (const bool solves : {false, true})
    for (const char side : {'L', 'R'})
      for (const int64_t block : block_sizes<T>(solves, side)) {
        // A solution begins with the first rows, a product with the last ones; a short block comes last.
        const bool left = side == 'L';
        // For a block of 64 the order is 96: a solution is cut into 64 and 32, a product into 32
        // and 64.
        const int64_t order = block + block / 2, first = solves ? block : order - block, second = order - first,
                      m = left ? order : free, n = left ? free : order;
        // With these letters the first part contributes to the second on either side, so one
        // sequence of steps serves both.
        const char uplo = left ? 'L' : 'U';
        std::vector<T> a = in.vector<T>(order * order);
        for (int64_t i = 0; i < order * order; ++i) a[i] = i % (order + 1) ? real_of<T>(0.05) * a[i] : T{1};
        std::vector<T> b = in.vector<T>(m * n), by_blocks = b;
        const auto routine = solves ? routines<T>::trsm : routines<T>::trmm;
        // Applies the routine to the diagonal square that starts at the given row and column of a
        // triangle of order "of", and to the matching rows or columns of x.
        const auto triangle = [&](int64_t at, int64_t size, int64_t of, std::vector<T>& x) {
          const int64_t rows = left ? size : free, columns = left ? free : size;
          routine(&side, &uplo, "N", "N", &rows, &columns, &one, &a[at * (of + 1)], &of, &x[at * (left ? 1 : m)], &m);
        };
        triangle(0, order, order, b);
        // A product must finish its last part first, because the general product then needs the
        // first part as it was. A solution needs the first part solved before it is subtracted
        // from the rest.
        triangle(solves ? 0 : first, solves ? first : second, order, by_blocks);
        T *const from = by_blocks.data(), *const to = &by_blocks[first * (left ? 1 : m)];
        const T* const x = left ? &a[first] : from;
        const T* const y = left ? from : &a[first * order];
        const int64_t rows = left ? second : free, columns = left ? free : second, ldx = left ? order : m,
                      ldy = left ? m : order;
        if (solves)
          gemm_blocked("N", "N", rows, columns, first, -one, x, ldx, y, ldy, one, to, m, is_complex<T> ? 2 : 4);
        else gemm("N", "N", rows, columns, first, one, x, ldx, y, ldy, one, to, m);
        triangle(solves ? first : 0, solves ? second : first, order, by_blocks);
        EXPECT_TRUE(same(b, by_blocks)) << (solves ? "solution " : "product ") << side << ", blocks of " << block;
      }
}

// On the right side general products take alpha as it is: 1 - 0i shows in the signs of zeros.
template<class T> void check_alpha(const T& alpha) {
  const int64_t m = 1, n = 9, rest = 8;
  const T one{1};
  // A is zero except for the signs in its first row, and its unit diagonal isn't read from
  // storage. Column 0 of by_blocks is never written after the copy, so the whole call must also
  // leave that column as it was.
  std::vector<T> a(n * n), b(n, T{-1, -0.});
  for (int64_t j = 1; j < n; ++j) a[j * n] = {0, -0.}, b[j] = {-0., -0.};
  std::vector<T> by_blocks = b;
  routines<T>::trmm("R", "U", "N", "U", &m, &n, &alpha, a.data(), &n, b.data(), &m);
  routines<T>::trmm("R", "U", "N", "U", &m, &rest, &alpha, &a[n + 1], &n, &by_blocks[1], &m);
  gemm("N", "N", m, rest, 1, alpha, by_blocks.data(), m, &a[n], n, one, &by_blocks[1], m);
  EXPECT_TRUE(same(b, by_blocks));
}
TEST(TriangularProducts, BetweenBlocksMeetAlphaAsItIs) { check_alpha(cfloat{1, -0.f}), check_alpha(cdouble{1, -0.}); }

// On the left side columns pass in panels of 1,000: the next one is alone in general products, which may add up
// otherwise.
TYPED_TEST(Triangular, ColumnsPassInPanels) {
  using T = TypeParam;
  inputs in;
  const int64_t m = 319, n = 1001, panel = 1000, last = 1;
  const T one{1};
  std::vector<T> a = in.vector<T>(m * m);
  for (int64_t i = 0; i < m * m; ++i) a[i] = i % (m + 1) ? real_of<T>(0.05) * a[i] : T{1};
  for (const auto routine : {routines<T>::trmm, routines<T>::trsm}) {
    std::vector<T> b = in.vector<T>(m * n), by_panels = b;
    routine("L", "L", "T", "N", &m, &n, &one, a.data(), &m, b.data(), &m);
    routine("L", "L", "T", "N", &m, &panel, &one, a.data(), &m, by_panels.data(), &m);
    // The 1001st column starts at element 319 * 1000 and is computed alone.
    routine("L", "L", "T", "N", &m, &last, &one, a.data(), &m, &by_panels[m * panel], &m);
    EXPECT_TRUE(same(b, by_panels));
  }
}

// Nobody refuses another letter: it means one of the others.
TYPED_TEST(Triangular, OtherLettersHaveAMeaning) {
  using T = TypeParam;
  inputs in;
  const int64_t n = 11;
  const T alpha = in.next<T>();
  std::vector<T> a = in.vector<T>(n * n), b = in.vector<T>(n * n);
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] += T{3};
  const char turned = is_complex<T> ? 'C' : 'T';
  const auto check = [&](const auto& routine, const std::string& given, const std::string& meant) {
    std::vector<T> got = b, want = b;
    routine(&given[0], &given[1], &given[2], &given[3], &n, &n, &alpha, a.data(), &n, got.data(), &n);
    routine(&meant[0], &meant[1], &meant[2], &meant[3], &n, &n, &alpha, a.data(), &n, want.data(), &n);
    EXPECT_TRUE(same(got, want)) << given;
  };
  for (const auto routine : {routines<T>::trmm, routines<T>::trsm}) {
    check(routine, "lunu", "LUNU");
    // An unknown side means right, an unknown uplo means lower, and an unknown trans means 'C' for
    // complex types and 'T' for real ones.
    check(routine, "XXXN", {'R', 'L', turned, 'N'});
  }
  // An unknown diag is read in opposite ways: products take the diagonal as unit, solutions use
  // the stored one.
  check(routines<T>::trmm, "RUNX", "RUNU");
  check(routines<T>::trsm, "RUNX", "RUNN");
}

TYPED_TEST(Triangular, AlphaZeroReadsNothing) {
  using T = TypeParam;
  const int64_t m = 2, n = 2;
  const T zero{};
  for (const auto routine : {routines<T>::trmm, routines<T>::trsm}) {
    std::vector<T> b(4, not_a_number<T>());
    // A is a null pointer and B is full of NaN. Zeros come out only if B is overwritten, since NaN
    // times zero would stay NaN.
    routine("L", "U", "N", "N", &m, &n, &zero, nullptr, &m, b.data(), &m);
    EXPECT_TRUE(same(b, std::vector<T>(4)));
  }
}

}  // namespace
}  // namespace qor
