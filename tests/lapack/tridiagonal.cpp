// Tridiagonal solvers against the steps for one column, bit for bit.
#include "qor_lapack_tridiagonal.h"

#include "core/test_control.h"
#include "export.h"
#include "lapack/scalars.h"
#include "matrix.h"

namespace qor::test {
namespace {

using lapack::over;

LAPACK_KERNEL(dttrfb)
LAPACK_KERNEL(dtsvb)
LAPACK_KERNEL(gtts2)
template<class T>
const auto dttrsb = [] {
  // The lambda runs once for each type, and the discarded branches let it return function pointers
  // of different types.
  if constexpr (std::is_same_v<T, float>) return qor_lapack_ps_ry4_xsdttrsb;
  else if constexpr (std::is_same_v<T, double>) return qor_lapack_ps_ry4_xddttrsb;
  else if constexpr (std::is_same_v<T, cfloat>) return qor_lapack_ps_ry4_xcdttrsb;
  else return qor_lapack_ps_ry4_xzdttrsb;
}();

// For order n, d has n elements and the two others n - 1. The factorization below overwrites d
// with reciprocals of the pivots and dl with multipliers, and leaves du as it was.
template<class T> struct diagonals {
  std::vector<T> dl, d, du;
};

template<class T> struct Tridiagonal : ::testing::Test {
  inputs in;
  diagonals<T> dominant(int64_t n) {
    diagonals<T> a{
        in.vector<T>(std::max<int64_t>(n - 1, 0)), in.vector<T>(n), in.vector<T>(std::max<int64_t>(n - 1, 0))};
    // Adds 3 to the real part only, for complex types too.
    for (T& x : a.d) x = x + real_of<T>(3) * T{1};
    return a;
  }
};
using all = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Tridiagonal, all);

// A number differs from itself only if it is NaN, so this catches zero and NaN in either part,
// while an infinite pivot passes.
template<class T> bool bad(T p) { return is_zero(p) || real(p) != real(p) || imag(p) != imag(p); }

// Rows 1, n, 2, n-1, ...; x, if there is one, is reduced along the way.
template<class T> int64_t reference_factor(diagonals<T>& a, T* x) {
  // Elimination works from both ends to the middle, and h counts the full turns. For n = 5 the
  // rows go 0, 4, 1, 3 and then 2; for n = 6 they go 0, 5, 1, 4, then 2 by the extra step from the
  // top, then 3. A failure returns the row counted from one and leaves all earlier steps in place.
  const int64_t n = a.d.size(), h = (n - 1) / 2, k = n / 2;
  if (n == 0) return 0;
  const auto top = [&](int64_t i) {
    if (bad(a.d[i])) return false;
    // The multiplier needs the reciprocal, and the next pivot needs the multiplier, so these steps
    // can't change places.
    a.d[i] = over(T{1}, a.d[i]), a.dl[i] = a.dl[i] * a.d[i];
    a.d[i + 1] = a.d[i + 1] - a.dl[i] * a.du[i];
    if (x) x[i + 1] = x[i + 1] - a.dl[i] * x[i];
    return true;
  };
  for (int64_t s = 0; s < h; ++s) {
    if (!top(s)) return s + 1;
    const int64_t t = n - 1 - s;
    if (bad(a.d[t])) return t + 1;
    a.d[t] = over(T{1}, a.d[t]), a.dl[t - 1] = a.dl[t - 1] * a.d[t];
    a.d[t - 1] = a.d[t - 1] - a.dl[t - 1] * a.du[t - 1];
    // From below, x[t] is scaled at once, because the row above subtracts the finished value. Rows
    // taken from the top keep their unscaled x until the solution comes back up.
    if (x) x[t] = a.d[t] * x[t], x[t - 1] = x[t - 1] - a.du[t - 1] * x[t];
  }
  if (n % 2 == 0 && !top(h)) return h + 1;
  // The middle pivot can be judged only now, after its neighbours have changed it.
  if (bad(a.d[k])) return k + 1;
  a.d[k] = over(T{1}, a.d[k]);
  return 0;
}

template<class T> void reference_interleaved(const diagonals<T>& a, T* b) {
  // Both halves are reduced in one loop toward the middle and solved in another going outward.
  // This gives the sums of reference_sweeps, but for even n from 4 on, row n / 2 subtracts the
  // term from below before the one from above, so the last bits can differ. For n = 4, row 2 takes
  // du[2] * b[3] in turn 0 and dl[1] * b[1] in turn 1.
  const int64_t n = a.d.size(), k = n / 2;
  for (int64_t j = 0; j < k; ++j) {
    b[j + 1] = b[j + 1] - a.dl[j] * b[j];
    // In the last turn for even n this scales the very row that the line before has just reduced,
    // so that line must come first.
    b[n - 1 - j] = a.d[n - 1 - j] * b[n - 1 - j];
    b[n - 2 - j] = b[n - 2 - j] - a.du[n - 2 - j] * b[n - 1 - j];
  }
  // The row where the halves meet is finished here: row 2 for n = 5, row 1 for n = 4. The second
  // loop starts from it in both directions.
  b[n - 1 - k] = a.d[n - 1 - k] * b[n - 1 - k];
  for (int64_t j = 0; j <= n - k - 2; ++j) {
    b[k + 1 + j] = b[k + 1 + j] - a.dl[k + j] * b[k + j];
    const int64_t i = n - k - 2 - j;
    b[i] = a.d[i] * (b[i] - a.du[i] * b[i + 1]);
  }
}
template<class T> void reference_sweeps(const diagonals<T>& a, T* b) {
  // Down to the middle, up through all rows, then down from the middle. The upward sweep
  // eliminates in the lower half and already substitutes back in the upper one, where the values
  // are then final.
  const int64_t n = a.d.size(), k = n / 2;
  for (int64_t j = 0; j < k; ++j) b[j + 1] = b[j + 1] - a.dl[j] * b[j];
  b[n - 1] = a.d[n - 1] * b[n - 1];
  for (int64_t i = n - 2; i >= 0; --i) b[i] = a.d[i] * (b[i] - a.du[i] * b[i + 1]);
  for (int64_t j = k; j < n - 1; ++j) b[j + 1] = b[j + 1] - a.dl[j] * b[j];
}

// Odd and even orders both matter, since the even ones take an extra step from the top.
const int64_t orders[] = {1, 2, 3, 4, 5, 6, 7, 8, 17, 18};

TYPED_TEST(Tridiagonal, DominantSystems) {
  using T = TypeParam;
  for (const int64_t n : orders)
    for (int64_t nrhs = 0; nrhs <= 17; ++nrhs) {
      const diagonals<T> given = this->dominant(n);
      diagonals<T> want = given, got = given, driven = given;
      EXPECT_EQ(reference_factor<T>(want, nullptr), 0);
      int64_t info = -1;
      dttrfb<T>(&n, got.dl.data(), got.d.data(), got.du.data(), &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(same(got.dl, want.dl) && same(got.d, want.d) && same(got.du, given.du));

      matrix<T> b(this->in, n, nrhs), x = b, solved = b;
      // Full groups of eight columns follow the sweeps, and so do four to seven left over; one to
      // three left over are interleaved. With 11 columns the last three are interleaved, with 12
      // none is. The two references round differently, so the choice has to match the kernel's.
      for (int64_t j = 0; j < nrhs; ++j)
        j >= nrhs / 8 * 8 && nrhs % 8 <= 3 ? reference_interleaved(want, &x(0, j)) : reference_sweeps(want, &x(0, j));
      info = -1;
      dttrsb<T>("no", &n, &nrhs, got.dl.data(), got.d.data(), got.du.data(), b.data(), &b.lda, &info);
      EXPECT_EQ(info, 0);
      ASSERT_TRUE(same(b, x)) << n << " " << nrhs;
      dtsvb<T>(&n, &nrhs, driven.dl.data(), driven.d.data(), driven.du.data(), solved.data(), &solved.lda, &info);
      EXPECT_EQ(info, 0);
      ASSERT_TRUE(same(solved, x)) << n << " " << nrhs;
      // Without right-hand sides the driver returns before it factors anything, so the diagonal is
      // still the given one.
      EXPECT_TRUE(same(driven.d, nrhs ? want.d : given.d));
    }
}

// With the off-diagonals in each other's place the transposed systems come out.
TYPED_TEST(Tridiagonal, TransposedDominantSystems) {
  using T = TypeParam;
  for (const int64_t n : orders)
    for (const char trans : {'t', 'C', 'x'}) {
      const diagonals<T> given = this->dominant(n);
      diagonals<T> f = given;
      reference_factor<T>(f, nullptr);
      const int64_t nrhs = 11;
      matrix<T> b(this->in, n, nrhs);
      const matrix<T> before = b;
      int64_t info = -1;
      dttrsb<T>(&trans, &n, &nrhs, f.du.data(), f.d.data(), f.dl.data(), b.data(), &b.lda, &info);
      EXPECT_EQ(info, 0);
      // A letter that names no operation is no error: info is 0 and b stays untouched.
      if (trans == 'x') {
        EXPECT_TRUE(same(b, before));
        continue;
      }
      const auto a = [&](const std::vector<T>& diagonal, int64_t i) {
        return widen(trans == 'C' ? conj(diagonal[i]) : diagonal[i]);
      };
      for (int64_t j = 0; j < nrhs; ++j)
        for (int64_t i = 0; i < n; ++i) {
          // Puts the solution back into the transposed system, where du stands below the diagonal
          // and dl above it. This is done in wider precision and only to a tolerance, as no
          // reference loop is followed here.
          auto sum = a(given.d, i) * widen(b(i, j));
          if (i > 0) sum = sum + a(given.du, i - 1) * widen(b(i - 1, j));
          if (i < n - 1) sum = sum + a(given.dl, i) * widen(b(i + 1, j));
          EXPECT_TRUE(near(before(i, j), sum, 30 * epsilon<T>)) << n << trans;
        }
    }
}

TYPED_TEST(Tridiagonal, BadPivotsEndTheEliminationWhereTheyStand) {
  using T = TypeParam;
  for (const int64_t n : {1, 2, 5, 6})
    for (int64_t row = 0; row < n; ++row)
      for (const T pivot : {T{}, -T{}, not_a_number<T>()})
        for (const int64_t nrhs : {1, 2}) {
          diagonals<T> got = this->dominant(n);
          got.d[row] = pivot;
          if (row > 0) got.dl[row - 1] = T{};  // so that nothing changes it on the way
          // The same for a row reached from below, whose pivot is reduced by dl[row] * du[row].
          if (row < n - 1) got.dl[row] = T{};
          diagonals<T> want = got;
          matrix<T> b(this->in, n, nrhs), x = b;
          // A single column is reduced along with the matrix, so a failure leaves it half done.
          // With two columns the driver factors first, and b is expected back unchanged.
          const int64_t failed = reference_factor(want, nrhs == 1 ? x.data() : nullptr);
          EXPECT_EQ(failed, row + 1);
          int64_t info = -1;
          dtsvb<T>(&n, &nrhs, got.dl.data(), got.d.data(), got.du.data(), b.data(), &b.lda, &info);
          EXPECT_EQ(info, failed);
          EXPECT_TRUE(same(got.dl, want.dl) && same(got.d, want.d) && same(got.du, want.du));
          EXPECT_TRUE(same(b, x));
        }
}

TYPED_TEST(Tridiagonal, TheDriverTellsWhatItDidInVerboseModeOne) {
  using T = TypeParam;
  // The index is 0 for float, 1 for double, 2 for cfloat and 3 for cdouble.
  const std::string letter(1, "SDCZ"[2 * is_complex<T> + (sizeof(real_of<T>) == 8)]);
  for (const T pivot : {T{1}, T{}})
    for (const int64_t n : {0, 1}) {
      T d = pivot, b = T{1};
      // A leading dimension of 7 for a single row is easy to recognise in the line.
      const int64_t nrhs = 1, ldb = 7;
      int64_t info;
      core::qor_test_set_verbose(1);
      dtsvb<T>(&n, &nrhs, nullptr, &d, nullptr, &b, &ldb, &info);
      core::qor_test_set_verbose(2);
      const std::string line = core::qor_test_last_verbose_line();
      const int64_t none = 0;
      // Mode 2 must leave the last line as it was. After a first call with n = 1 a new line would
      // begin with order 0 and show the difference.
      dtsvb<T>(&none, &nrhs, nullptr, &d, nullptr, &b, &ldb, &info);
      // The mode outlives the call, so it is put back for the tests that follow.
      core::qor_test_set_verbose(0);
      EXPECT_EQ(line, core::qor_test_last_verbose_line());
      const bool failed = n == 1 && is_zero(pivot);
      EXPECT_TRUE(line.starts_with(letter + "DTSVB(" + std::to_string(n) + ",1,")) << line;
      EXPECT_TRUE(line.ends_with(failed ? ",7,1)" : ",7,0)")) << line;
    }
}

// One column, dividing by d or multiplying by its reciprocals; `quotient_row` divides all the same.
template<class T>
void reference_gtts2(int64_t itrans, bool reciprocals, int64_t quotient_row, const diagonals<T>& f,
    const std::vector<T>& du2, const std::vector<int64_t>& pivots, T* b) {
  const int64_t n = f.d.size();
  // Any itrans other than 0 and 1 means the conjugate transpose, which is why the tests also pass
  // -1.
  const auto c = [&](T x) { return itrans != 0 && itrans != 1 ? conj(x) : x; };
  const auto divided = [&](T x, int64_t i) {
    // x * (1 / d) rounds twice and x / d once, so the reference has to know which of them the
    // kernel uses in which row.
    if (reciprocals && i != quotient_row) return x * quotient(T{1}, c(f.d[i]));
    return quotient(x, c(f.d[i]));
  };
  if (itrans == 0) {
    for (int64_t i = 0; i < n - 1; ++i) {
      // Pivots count from one: i + 1 keeps the row, anything else swaps it with the next. The swap
      // comes before the elimination, which uses the row that was moved up.
      if (pivots[i] != i + 1) std::swap(b[i], b[i + 1]);
      b[i + 1] = b[i + 1] - f.dl[i] * b[i];
    }
    for (int64_t i = n - 1; i >= 0; --i) {
      if (i < n - 1) b[i] = b[i] - f.du[i] * b[i + 1];
      if (i < n - 2) b[i] = b[i] - du2[i] * b[i + 2];
      b[i] = divided(b[i], i);
    }
    return;
  }
  // Transposed, the factors change their order: first U forward, then L backward. Below, each swap
  // follows its subtraction, undoing the steps of the other branch in reverse.
  for (int64_t i = 0; i < n; ++i) {
    if (i > 0) b[i] = b[i] - c(f.du[i - 1]) * b[i - 1];
    if (i > 1) b[i] = b[i] - c(du2[i - 2]) * b[i - 2];
    b[i] = divided(b[i], i);
  }
  for (int64_t i = n - 2; i >= 0; --i) {
    b[i] = b[i] - c(f.dl[i]) * b[i + 1];
    if (pivots[i] != i + 1) std::swap(b[i], b[i + 1]);
  }
}

TYPED_TEST(Tridiagonal, GeneralFactors) {
  using T = TypeParam;
  for (const int64_t n : {0, 1, 2, 3, 4, 7, 16})
    for (const int64_t itrans : {0, 1, 2, -1})
      for (int64_t nrhs = -1; nrhs <= 12; ++nrhs)
        for (const bool refused : {false, true}) {
          const diagonals<T> f = this->dominant(n);
          const auto du2 = this->in.template vector<T>(std::max<int64_t>(n - 2, 0));
          std::vector<int64_t> pivots(std::max<int64_t>(n - 1, 0));
          for (int64_t i = 0; i < n - 1; ++i) pivots[i] = this->in.integer(i + 1, i + 2);
          matrix<T> b(this->in, n, nrhs), x = b;
          // Reciprocals pay for their memory from four columns on. When the allocation is refused,
          // the kernel has to divide and still give a result.
          const bool reciprocals = nrhs >= 4 && !refused;
          for (int64_t j = 0; j < nrhs && n > 0; ++j) {
            // Complex columns beyond the full groups of four divide in row n - 2 even when the
            // other rows multiply. With 6 columns this concerns columns 4 and 5. For n = 1 the row
            // is -1, which matches none.
            const bool alone = is_complex<T> && itrans == 0 && j >= nrhs / 4 * 4;
            reference_gtts2(itrans, reciprocals, alone ? n - 2 : -1, f, du2, pivots, &x(0, j));
          }
          const int64_t blocks = core::qor_test_blocks_in_use(), requests = core::qor_test_allocations();
          if (refused) core::qor_test_fail_allocation(1);
          gtts2<T>(
              &itrans, &n, &nrhs, f.dl.data(), f.d.data(), f.du.data(), du2.data(), pivots.data(), b.data(), &b.lda);
          core::qor_test_fail_allocation(0);
          // A refused request counts as well, so the number is one with or without the refusal.
          // Below four columns, or for an empty system, no memory is asked for.
          EXPECT_EQ(core::qor_test_allocations() - requests, n > 0 && nrhs >= 4);
          EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
          ASSERT_TRUE(same(b, x)) << "order " << n << " itrans " << itrans << " columns " << nrhs;
        }
}

LAPACK_KERNEL(ptts2)
template<class T>
void solve_definite(int64_t iuplo, int64_t n, int64_t nrhs, const real_of<T>* d, const T* e, matrix<T>& b) {
  // Only the complex kernels take iuplo; for real types it is dropped.
  if constexpr (is_complex<T>) ptts2<T>(&iuplo, &n, &nrhs, d, e, b.data(), &b.lda);
  else ptts2<T>(&n, &nrhs, d, e, b.data(), &b.lda);
}

TYPED_TEST(Tridiagonal, DefiniteFactors) {
  using T = TypeParam;
  using R = real_of<T>;
  for (const int64_t n : {-1, 0, 1, 2, 3, 4, 7, 16})
    for (const int64_t iuplo : {1, 0, 2})
      for (int64_t nrhs = 0; nrhs <= 11; ++nrhs)
        for (const bool refused : {false, true}) {
          const auto e = this->in.template vector<T>(std::max<int64_t>(n - 1, 0));
          auto d = this->in.template vector<R>(std::max<int64_t>(n, 0));
          for (R& x : d) x += 2;
          matrix<T> b(this->in, std::max<int64_t>(n, 0), nrhs), x = b;
          // Only 1 means upper, so 0 and 2 must give the same result. The choice decides which of
          // the two sweeps conjugates e.
          const bool upper = is_complex<T> && iuplo == 1;
          for (int64_t j = 0; j < nrhs; ++j) {
            const auto divided = [&](int64_t i) {
              // Order 1 multiplies by the reciprocal for any number of columns and needs no memory
              // for it; larger orders do so only from four columns on and when the memory was
              // granted.
              if (n == 1 || (nrhs >= 4 && !refused)) return x(i, j) * (1 / d[i]);
              // The pivot is real, so each part is divided by itself, without the rounding of a
              // complex division.
              if constexpr (is_complex<T>) return T{x(i, j).re / d[i], x(i, j).im / d[i]};
              else return x(i, j) / d[i];
            };
            for (int64_t i = 1; i < n; ++i) x(i, j) = x(i, j) - x(i - 1, j) * (upper ? conj(e[i - 1]) : e[i - 1]);
            for (int64_t i = n - 1; i >= 0; --i)
              x(i, j) = i == n - 1 ? divided(i) : divided(i) - x(i + 1, j) * (upper ? e[i] : conj(e[i]));
          }
          if (refused) core::qor_test_fail_allocation(1);
          solve_definite<T>(iuplo, n, nrhs, d.data(), e.data(), b);
          core::qor_test_fail_allocation(0);
          ASSERT_TRUE(same(b, x)) << "order " << n << " iuplo " << iuplo << " columns " << nrhs;
        }
}

// A pivot whose reciprocal overflows: any number of columns is divided by it.
TYPED_TEST(Tridiagonal, TinyPivots) {
  using T = TypeParam;
  using R = real_of<T>;
  // A subnormal number: for float it is 2^-130, whose reciprocal 2^130 is beyond the largest
  // float. The right-hand side 8 * tiny is still exact, and dividing gives 8, where multiplying by
  // the reciprocal would give infinity.
  const R tiny = std::numeric_limits<R>::min() / 16;
  const int64_t ipiv[] = {1}, lower = 0;
  for (const int64_t n : {1, 2})
    for (const int64_t nrhs : {3, 4, 5}) {
      // With zero off-diagonals and no interchange each row stands alone, so all values of itrans
      // share one solution. The null pointer for du2 is possible because an order of at most 2 has
      // no second superdiagonal.
      const std::vector<T> nothing(1), pivots{T{tiny}, T{2}};
      const std::vector<R> real_pivots{tiny, 2};
      matrix<T> b(n, nrhs), want(n, nrhs);
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = 0; j < nrhs; ++j) b(i, j) = i ? T{6} : T{tiny * 8}, want(i, j) = i ? T{3} : T{8};
      matrix<T> x = b;
      for (const int64_t itrans : {0, 1, 2}) {
        x = b;
        gtts2<T>(&itrans, &n, &nrhs, nothing.data(), pivots.data(), nothing.data(), nullptr, ipiv, x.data(), &x.lda);
        EXPECT_TRUE(same(x, want)) << itrans << ", columns " << nrhs;
      }
      solve_definite<T>(lower, n, nrhs, real_pivots.data(), nothing.data(), b);
      EXPECT_TRUE(same(b, want)) << "definite, columns " << nrhs;
    }
}

template<class R> struct GeneralTridiagonal : ::testing::Test {
  inputs in;
};
using reals = ::testing::Types<float, double>;
TYPED_TEST_SUITE(GeneralTridiagonal, reals);

LAPACK_REAL_KERNEL(gtsv_small)

template<class R> int64_t reference_gtsv(diagonals<R>& a, matrix<R>& b) {
  // Overwrites a with the factor U: d is its diagonal, du the first superdiagonal and dl the
  // second, which interchanges fill. For d = (1, 3), dl = 2, du = 4 the rows are swapped, f = 0.5,
  // and d becomes (2, 2.5) with du = 3.
  const int64_t n = a.d.size();
  for (int64_t i = 0; i < n - 1; ++i) {
    const bool fills = i < n - 2;
    // A tie keeps the rows as they are. A NaN in either makes the comparison false and leads to
    // the interchange.
    if (std::abs(a.d[i]) >= std::abs(a.dl[i])) {
      // A zero that is at least as large as dl means that both are zero, so no pivot is left in
      // this column.
      if (a.d[i] == 0) return i + 1;
      const R f = a.dl[i] / a.d[i];
      a.d[i + 1] = a.d[i + 1] - f * a.du[i];
      for (int64_t j = 0; j < b.n; ++j) b(i + 1, j) = b(i + 1, j) - f * b(i, j);
      // The last step has no second superdiagonal to store, so dl[n - 2] keeps its old value, and
      // the test compares that too.
      if (fills) a.dl[i] = 0;
    } else {
      const R f = a.d[i] / a.dl[i], t = a.d[i + 1];
      a.d[i] = a.dl[i], a.d[i + 1] = a.du[i] - f * t;
      // The row that moves up brings its du along, two places right of the diagonal. It has to be
      // saved in dl before du[i + 1] is overwritten, and only after dl[i] has served as the pivot.
      if (fills) a.dl[i] = a.du[i + 1], a.du[i + 1] = -(f * a.dl[i]);
      a.du[i] = t;
      for (int64_t j = 0; j < b.n; ++j) std::swap(b(i, j), b(i + 1, j)), b(i + 1, j) = b(i + 1, j) - f * b(i, j);
    }
  }
  if (n == 0) return 0;
  // The last pivot has no row below to swap with. On failure b stays reduced but unsolved.
  if (a.d[n - 1] == 0) return n;
  for (int64_t j = 0; j < b.n; ++j)
    for (int64_t i = n - 1; i >= 0; --i) {
      if (i < n - 1) b(i, j) = b(i, j) - a.du[i] * b(i + 1, j);
      if (i < n - 2) b(i, j) = b(i, j) - a.dl[i] * b(i + 2, j);
      b(i, j) = b(i, j) / a.d[i];
    }
  return 0;
}

TYPED_TEST(GeneralTridiagonal, EliminatesWithInterchanges) {
  using R = TypeParam;
  for (const int64_t n : {0, 1, 2, 3, 4, 9, 16})
    for (int64_t nrhs = 0; nrhs <= 13; ++nrhs)
      for (int kind = 0; kind < 6; ++kind) {
        const auto numbers = [&](int64_t count) {
          std::vector<R> x(std::max<int64_t>(count, 0));
          for (R& v : x) v = kind % 2 ? R(this->in.integer(-1, 1)) : this->in.template next<R>();  // ties and zeros
          // Each diagonal gets its NaN in the middle, so the comparisons of pivots meet it along
          // the way.
          if (kind == 4 && !x.empty()) x[x.size() / 2] = NAN;
          return x;
        };
        diagonals<R> a{numbers(n - 1), numbers(n), numbers(n - 1)}, want = a;
        matrix<R> b(this->in, n, nrhs), x = b;
        // Singular systems do occur with the small integers, so the expected info may be positive,
        // and the half-finished arrays are compared all the same.
        const int64_t want_info = reference_gtsv(want, x);
        int64_t info = -1;
        gtsv_small<R>(&n, &nrhs, a.dl.data(), a.d.data(), a.du.data(), b.data(), &b.lda, &info);
        EXPECT_EQ(info, want_info);
        EXPECT_TRUE(same(a.dl, want.dl) && same(a.d, want.d) && same(a.du, want.du));
        ASSERT_TRUE(same(b, x)) << "order " << n << " columns " << nrhs;
      }
}

}  // namespace
}  // namespace qor::test
