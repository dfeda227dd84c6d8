// Small triangles on the right side, bit for bit: each row of B against its sums written out one term at a time. And
// diagonals whose reciprocals overflow, on both sides.
#include "numeric/options.h"
#include "qor_blas_triangular.h"
#include "support/values.h"

namespace qor {
namespace {

using namespace test;

// There is no general definition, so a type without a specialization below fails to compile.
template<class T> struct routines;
#define ROUTINES(p, T) template<> struct routines<T> { static constexpr auto trmm = qor_blas_ry4_x##p##trmm, trsm = qor_blas_ry4_x##p##trsm; };
FOR_ALL(ROUTINES)

template<class T> class RightSide : public ::testing::Test {};
using all_types = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(RightSide, all_types);

// Calls f(uplo, trans, diag, op(A)) with a random triangle; op(j, k) is the coefficient of old column k in column j.
template<class T, class F> void for_each_triangle(int64_t n, const F& f) {
  // The seed is the order, so all letters share one matrix. The triangle that a routine must
  // ignore holds random values as well, as does the diagonal when diag is 'U'.
  inputs in{unsigned(n)};
  auto a = in.vector<T>(n * n);
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = T{2} + a[i * (n + 1)];
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', 'T', 'C'})
      for (const char diag : {'N', 'U'})
        f(uplo, trans, diag, a, [&, trans](int64_t j, int64_t k) { return trans == 'N' ? a[k + j * n] : trans == 'T' ? a[j + k * n] : conj(a[j + k * n]); });
}

TYPED_TEST(RightSide, SolvesTermByTerm) {
  using T = TypeParam;
  if (std::is_same_v<T, double>) return;                  // it solves in groups of four rows, by other rules
  for (int64_t n = 1; n <= 8; ++n)
    for_each_triangle<T>(n, [&](char uplo, char trans, char diag, const std::vector<T>& a, const auto& op) {
      // Column 0 depends on no other column for an upper triangle as it stands or a lower one
      // transposed. Otherwise the last column comes first.
      const bool forward = (uplo == 'U') == (trans == 'N');
      for (const int64_t m : {1, 2, 5, 18, 19}) {
        inputs in{unsigned(m)};
        auto b = in.vector<T>(m * n), want = b;
        for (int64_t i = 0; i < m; ++i)
          for (int64_t s = 0; s < n; ++s) {
            // At step s = 2 of a backward solution with n = 4, j is 1 and solved is {3, 2}. The
            // subtractions follow that order, because another order may round differently.
            const int64_t j = forward ? s : n - 1 - s;
            std::vector<int64_t> solved;
            for (int64_t q = 0; q < s; ++q) solved.push_back(forward ? q : n - 1 - q);
            // A row is alone when no second row shares its register: any cdouble row, or the last
            // cfloat row of an odd m.
            const bool alone = std::is_same_v<T, cdouble> || (std::is_same_v<T, cfloat> && m % 2 && i == m - 1);
            // The column solved last moves to the front: for n = 4, {0, 1, 2} becomes {2, 0, 1}.
            if (forward && diag == 'U' && alone && n >= 4 && s == n - 1) std::rotate(solved.begin(), solved.end() - 1, solved.end());
            T x = want[i + j * m];
            for (const int64_t k : solved) x = x - op(j, k) * want[i + k * m];
            want[i + j * m] = diag == 'U' ? x : quotient(x, op(j, j));
          }
        const T alpha{1};
        routines<T>::trsm("R", &uplo, &trans, &diag, &m, &n, &alpha, a.data(), &n, b.data(), &m);
        ASSERT_TRUE(same(b, want)) << uplo << trans << diag << ' ' << m << " x " << n;
      }
    });
}

TYPED_TEST(RightSide, MultipliesInAscendingOrder) {
  using T = TypeParam;
  for (int64_t n = 1; n <= 8; ++n)
    for_each_triangle<T>(n, [&](char uplo, char trans, char diag, const std::vector<T>& a, const auto& op) {
      // Column j of the product takes old columns 0 to j if this holds, and j to n - 1 if not.
      // Reading them from b while writing to want keeps them old.
      const bool from_before = (uplo == 'U') == (trans == 'N');
      for (const int64_t m : {1, 2, 5, 19}) {
        inputs in{unsigned(m)};
        const T alpha = in.next<T>();
        auto b = in.vector<T>(m * n), want = b;
        for (int64_t i = 0; i < m; ++i)
          for (int64_t j = 0; j < n; ++j) {
            const int64_t first = from_before ? 0 : j, last = from_before ? j : n - 1;
            T sum{};
            for (int64_t k = first; k <= last; ++k) {
              // alpha meets the coefficient before the value of B, which fixes the rounding. The
              // first term is assigned and not added to zero, since +0 plus -0 would lose the
              // sign.
              const T term = (k == j && diag == 'U' ? alpha : alpha * op(j, k)) * b[i + k * m];
              sum = k == first ? term : sum + term;
            }
            want[i + j * m] = sum;
          }
        routines<T>::trmm("R", &uplo, &trans, &diag, &m, &n, &alpha, a.data(), &n, b.data(), &m);
        ASSERT_TRUE(same(b, want)) << uplo << trans << diag << ' ' << m << " x " << n;
      }
    });
}

TYPED_TEST(RightSide, SubnormalDiagonalsAreDividedBy) {
  using T = TypeParam;
  using R = real_of<T>;
  // For float, tiny is 2^-145, whose reciprocal 2^145 overflows, while small / tiny is 2^-126 /
  // 2^-145 = 2^19 exactly. Multiplying by a reciprocal would give infinity, so only a true
  // division passes.
  const R tiny = std::numeric_limits<R>::denorm_min() * 16, small = std::numeric_limits<R>::min();
  constexpr int64_t n = 12;
  const T alpha{1};
  for (const char* side : {"L", "R"})
    for (const char* uplo : {"U", "L"})
      for (const char* trans : {"N", "T", "C"}) {
        // With zeros off the diagonal the unknowns are independent, and one quotient is the answer
        // everywhere.
        std::vector<T> a(n * n, T{}), b(n * n, T{small});
        for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = T{tiny};
        routines<T>::trsm(side, uplo, trans, "N", &n, &n, &alpha, a.data(), &n, b.data(), &n);
        ASSERT_TRUE(same(b, std::vector<T>(n * n, T{small / tiny}))) << side << uplo << trans;
      }
}

}  // namespace
}  // namespace qor
