// Cholesky and L D L' factorizations against their plain loops, bit for bit, and what they leave after a failure.
#include "qor_lapack_cholesky.h"

#include "export.h"
#include "matrix.h"
#include "support/naive_sum.h"

namespace qor::test {
namespace {

// Runs small factorization kernels on random triangles and compares the overwritten matrix, the
// pivots and info with reference loops that copy the kernels' order of rounding. The references
// choose between groupings of the same arithmetic by kernel, triangle, order and precision,
// because the comparison is of bits. Where a large order leaves the order of additions open, a
// tolerance takes its place. The matrices are also spoilt on purpose with zeros, negative pivots,
// infinities and NaNs, so that the state after a failure is compared as well.
LAPACK_KERNEL(potrf_small)
LAPACK_KERNEL(potrf_l_small)
LAPACK_KERNEL(potrf_u_small)

enum class kernel { either, lower, upper };  // the triangle given by an argument, or by the name

// The named triangle as a lower one: an upper one is mirrored, and conjugated where that changes nothing.
template<class T> struct stored_triangle {
  matrix<T>& a;
  bool upper;
  // No conjugation is needed for an upper triangle: from A = U^H U follows that the mirror of U is
  // the lower factor of the mirrored A. The reference lets the loops write through to the stored
  // triangle.
  T& operator()(int64_t i, int64_t k) { return upper ? a(k, i) : a(i, k); }
};

// For real types the imaginary part is dropped, so callers can pass one without asking for the
// type.
template<class T> T from_real(real_of<T> x, real_of<T> im = 0) {
  if constexpr (is_complex<T>) return {x, im};
  else return x;
}

// Factors column by column in place and returns 0, or the one-based index of the first pivot that
// isn't positive. Columns behind that pivot are left as they came, since a column is updated when
// its turn comes.
template<class T> int64_t reference_potrf(matrix<T>& a, kernel which, bool upper) {
  using R = real_of<T>;
  // L is how many reals fit into 16 bytes, 4 floats or 2 doubles, which makes split {4, 2, 8} or
  // {2, 4, 8}.
  constexpr int L = 16 / sizeof(R);
  const sum_order split{L, 8 / L, 8};
  const int64_t n = a.n;
  const bool by_name = which != kernel::either;
  stored_triangle<T> l{a, upper};
  for (int64_t j = 0; j < n; ++j) {
    // Starting from the real part keeps the NaN that the tests put on the imaginary diagonal out
    // of the result.
    R d = real(l(j, j)), strange = 0;
    if constexpr (!is_complex<T>)
      d = naive_sum<R>(by_name ? sum_order{} : split, j, [&](int64_t k) { return -(l(j, k) * l(j, k)); }, d);
    else
      for (int64_t k = 0; k < j; ++k) {
        const T x = l(j, k);
        // Subtracting the two squares one after the other rounds twice on d, subtracting their sum
        // rounds once; which of these applies depends on the kernel and the order.
        if (!by_name && n <= 5) d = (d - x.re * x.re) - x.im * x.im;
        else d = d - (x.re * x.re + x.im * x.im);
        // The imaginary part of x times its conjugate is re * im - im * re: nothing for ordinary
        // numbers, but NaN once a part is infinite or NaN. It becomes visible if the pivot fails.
        if (!by_name && n > 5 && !(std::isfinite(x.re) && std::isfinite(x.im))) strange = NAN;
      }
    // Subtracts the finished columns before j from the part of column j below the diagonal.
    const auto reduce = [&] {
      for (int64_t i = j + 1; i < n; ++i) {
        T& v = l(i, j);
        if constexpr (!is_complex<T>) {
          const auto term = [&](int64_t k) { return -(l(i, k) * l(j, k)); };
          v = naive_sum<R>(by_name || !upper ? sum_order{} : split, j, term, v);
        } else
          for (int64_t k = 0; k < j; ++k) {
            // The three branches compute the same v - y * conj(x) and differ in grouping, hence in
            // rounding. They can't be merged without losing equality of bits.
            const T x = l(j, k), y = l(i, k);
            if (sizeof(T) == 16 || by_name || (n > 5 && upper))
              v = {v.re - (x.re * y.re + x.im * y.im), v.im - (x.re * y.im - x.im * y.re)};
            else if (n > 5) v = {(v.re - y.re * x.re) - y.im * x.im, (v.im - x.re * y.im) + y.re * x.im};
            else v = {(v.re - x.re * y.re) - x.im * y.im, (v.im + x.im * y.re) - x.re * y.im};
          }
      }
    };
    // The order decides what a failure leaves behind. Kernels with the triangle in their name
    // update the column before the pivot is tested, so it is already changed on return; the
    // general one tests first and leaves it as input.
    if (by_name) reduce();
    // Written as a negation so that a NaN fails too, along with zero and negative pivots. An
    // infinite one passes.
    if (!(d > 0)) {
      l(j, j) = from_real<T>(d, strange);
      return j + 1;
    }
    if (!by_name) reduce();
    const R s = std::sqrt(d);
    l(j, j) = from_real<T>(s);
    for (int64_t i = j + 1; i < n; ++i) {
      T& v = l(i, j);
      // Scaling by a real number and multiplying by a complex one with imaginary part -0 differ in
      // the signs of zeros and for infinite parts, so both forms are kept.
      if constexpr (is_complex<T>) v = by_name ? 1 / s * v : v * T{1 / s, -R(0)};
      else v = !by_name && n <= 5 && j == n - 2 ? v / s : v * (1 / s);
    }
  }
  return 0;
}

template<class T> struct Cholesky : ::testing::Test {
  inputs in;

  // A definite matrix in one triangle. Numbers that are none fill the other one and the imaginary diagonal.
  matrix<T> definite(int64_t n, bool upper) {
    matrix<T> a(n, n);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = j; i < n; ++i) {
        T& x = upper ? a(j, i) : a(i, j);
        x = i == j ? from_real<T>(real_of<T>(n) + in.next<real_of<T>>(), NAN) : in.next<T>();
      }
    return a;
  }
  // info comes in by value and goes back as the result, which shows whether the kernel wrote it.
  int64_t call(kernel which, bool upper, matrix<T>& a, int64_t info) {
    // The named kernels get a letter without meaning, since their triangle is fixed. For the
    // general one a small u must work, and X must count as lower.
    const char uplo = which != kernel::either ? '?' : upper ? 'u' : 'X';
    (which == kernel::either     ? potrf_small<T>
        : which == kernel::lower ? potrf_l_small<T>
                                 : potrf_u_small<T>)(&uplo, &a.n, a.data(), &a.lda, &info);
    return info;
  }
};
using all = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Cholesky, all);

const std::pair<kernel, bool> kernels[] = {
    {kernel::either, false}, {kernel::either, true}, {kernel::lower, false}, {kernel::upper, true}};

template<class T> bool is_free(kernel which, bool upper, int64_t n) {  // whether the order of additions is
  // For example, at order 49 this holds just for double complex, and at 50 for the others too,
  // except upper triangles of float.
  return which != kernel::either && n >= (sizeof(T) == 16 ? 40 : 50) && !(upper && sizeof(T) == 4);
}

TYPED_TEST(Cholesky, FactorsAndFailures) {
  using T = TypeParam;
  using R = real_of<T>;
  // The orders stop at 39, below the first one with a free order of additions, and include 5 and
  // 6, where the reference changes its grouping.
  for (const auto& [which, upper] : kernels)
    for (const int64_t n : {-1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 16, 17, 18, 19, 20, 39})
      for (int kind = 0; kind < 6; ++kind) {
        matrix<T> a = this->definite(n, upper);
        // Kind 0 leaves the matrix intact, 1 to 3 put 0, -1 or NaN on the diagonal, and 4 and 5
        // put infinity or NaN beside it. When both indices agree, the last two change nothing.
        const int64_t at = n > 0 ? this->in.integer(0, n - 1) : 0, other = n > 0 ? this->in.integer(0, n - 1) : 0;
        if (n > 0 && kind > 0 && kind < 4) a(at, at) = from_real<T>(kind == 1 ? R(0) : kind == 2 ? R(-1) : R(NAN));
        // Picks whichever of the two mirrored places lies in the stored triangle: upper with at <
        // other, or lower with at > other, takes row at and column other.
        if (n > 0 && kind > 3 && at != other)
          (upper == (at < other) ? a(at, other) : a(other, at)) = from_real<T>(kind == 4 ? R(INFINITY) : R(NAN));
        auto want = a;
        const int64_t failed = reference_potrf(want, which, upper);
        const int64_t info = this->call(which, upper, a, 77);
        // On success the general kernel must write 0, while the named ones must leave the 77
        // alone. After a failure both report the pivot.
        EXPECT_EQ(info, failed ? failed : which == kernel::either ? 0 : 77);
        ASSERT_TRUE(same(a, want)) << "kernel " << int(which) << " upper " << upper << " order " << n << " kind "
                                   << kind;
      }
}

TYPED_TEST(Cholesky, LargeTrianglesComeBackFromTheirFactors) {
  using T = TypeParam;
  for (const auto& [which, upper] : kernels)
    for (const int64_t n : {40, 49, 50, 71}) {
      matrix<T> a = this->definite(n, upper), want = a;
      const matrix<T> given = a;
      reference_potrf(want, which, upper);
      EXPECT_EQ(this->call(which, upper, a, 0), 0);
      if (!is_free<T>(which, upper, n)) ASSERT_TRUE(same(a, want)) << n << upper;
      else
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i)
            ASSERT_TRUE(near(a(i, j), widen(want(i, j)), 100 * epsilon<T> * std::sqrt(double(n)))) << n << upper;
    }
}

// What stands behind a failure: input, but for large double complex lower triangles, which are brought up to date.
TYPED_TEST(Cholesky, LargeTrianglesAfterAFailure) {
  using T = TypeParam;
  const int64_t n = 60;
  for (const bool upper : {false, true})
    for (const int64_t at : {0, 1, 30, 59}) {
      matrix<T> a = this->definite(n, upper);
      // The imaginary 5 must be gone afterwards, although the pivot is refused for its real part.
      a(at, at) = from_real<T>(-1, 5);
      const matrix<T> given = a;
      EXPECT_EQ(this->call(upper ? kernel::upper : kernel::lower, upper, a, 0), at + 1);
      EXPECT_EQ(imag(a(at, at)), 0);
      for (int64_t j = at + 1; j < n; ++j)
        for (int64_t i = j; i < n; ++i) {
          // With at == 0 there are no finished columns to subtract, so even the updated triangles
          // must still equal the input.
          if (upper || sizeof(T) < 16 || at == 0) {
            EXPECT_TRUE(same(upper ? a(j, i) : a(i, j), upper ? given(j, i) : given(i, j)));
            continue;
          }
          // Just the columns before the failed one are subtracted. The diagonal's imaginary part
          // is dropped first, since it is NaN in the input.
          auto left = widen(i == j ? from_real<T>(real(given(i, j))) : given(i, j));
          for (int64_t k = 0; k < at; ++k) left = left - widen(a(i, k)) * conj(widen(a(j, k)));
          ASSERT_TRUE(near(a(i, j), left, 1000 * epsilon<T>)) << i << " " << j;
        }
    }
}

template<class R> struct Indefinite : ::testing::Test {
  inputs in;
};
using reals = ::testing::Types<float, double>;
TYPED_TEST_SUITE(Indefinite, reals);

LAPACK_REAL_KERNEL(sytrf_l_small)
LAPACK_REAL_KERNEL(sytrf_u_small)

template<class R> void reference_sytrf(matrix<R>& a, bool upper, std::vector<int64_t>& pivots, int64_t& info) {
  const int64_t n = a.n, group = sizeof(R) == 8 ? 8 : 4;
  // The Bunch-Kaufman constant, about 0.6404, rounded once from long double.
  const R alpha = R((1 + std::sqrt(17.L)) / 8);
  const auto at = [&](int64_t i, int64_t j) -> R& { return upper == (i <= j) ? a(i, j) : a(j, i); };  // symmetric
  const auto size = [&](int64_t i, int64_t j) { return std::abs(at(i, j)); };
  // An upper triangle is eliminated from its last column to the first, a lower one from the first
  // to the last, in steps of one or two columns.
  for (int64_t k = upper ? n - 1 : 0; k >= 0 && k < n;) {
    const int64_t way = upper ? -1 : 1, from = upper ? 0 : k + 1, to = upper ? k : n;
    R most = 0, beside = 0;
    int64_t m = from;
    for (int64_t i = from; i < to; ++i)
      if (size(i, k) > most) most = size(i, k), m = i;
    // In an empty column nothing is eliminated, and info keeps the first such index. A NaN on the
    // diagonal loses this comparison, so with zeros beside it the column counts as empty too.
    if ((size(k, k) > most ? size(k, k) : most) == 0) {
      if (!info) info = k + 1;
      pivots[k] = k + 1, k += way;
      continue;
    }
    int64_t step = 1, pivot = k;
    // Negated so that a NaN pivot goes on to the search instead of being accepted.
    if (!(size(k, k) >= alpha * most)) {
      // Looks through the whole remaining part of row m, column k included, and leaves out its
      // diagonal.
      for (int64_t i = std::min(from, k); i < std::max(to, k + 1); ++i)
        if (i != m && size(i, m) > beside) beside = size(i, m);
      // Dividing most by beside first avoids squaring most, which could overflow.
      if (!(size(k, k) >= (alpha * most) * (most / beside))) {
        pivot = m;
        if (!(size(m, m) >= alpha * beside)) step = 2;
      }
    }
    const int64_t inner = step == 1 ? k : k + way;
    if (pivot != inner) {  // as a permutation of the whole remaining matrix
      const int64_t low = std::min({from, k}), high = std::max({to, k + 1});
      // Finished columns lie outside this range and aren't permuted. The element where inner and
      // pivot cross maps onto itself, and the two diagonal elements are swapped separately.
      for (int64_t i = low; i < high; ++i)
        if (i != inner && i != pivot) std::swap(at(i, inner), at(i, pivot));
      std::swap(at(inner, inner), at(pivot, pivot));
    }
    // One-based, and negative for both columns of a block of two: a lower block at 0 whose partner
    // came from row 3 stores -4 twice.
    pivots[k] = pivots[inner] = step == 1 ? pivot + 1 : -(pivot + 1);
    if (step == 1) {
      const R r = 1 / at(k, k);
      for (int64_t j = from; j < to; ++j)
        for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) {
          const R x = at(i, k), y = at(j, k);
          // Which factor meets the reciprocal first changes the rounding. With groups of 8 and k =
          // 21, column 13 uses the other order for rows 0 to 7.
          const bool other = upper && j < k / group * group && i < j / group * group;
          at(i, j) = at(i, j) - (other ? y * (x * r) : x * (r * y));
        }
      // This must follow the update, which reads the column unscaled.
      for (int64_t i = from; i < to; ++i) at(i, k) = at(i, k) * r;
    } else {
      const int64_t p = std::min(k, inner);
      // Solves with the block of two after dividing by its off-diagonal b. For a zero diagonal and
      // b = 2, t is -0.5, so u = 4 and v = 6 give w = 3 and z = 2.
      const R b = at(p, p + 1), ec = at(p + 1, p + 1) / b, ea = at(p, p) / b, t = 1 / (at(p, p) * ec - b);
      for (int64_t j = k + 2 * way; j >= 0 && j < n; j += way) {
        const R u = at(j, p), v = at(j, p + 1), w = (ec * u - v) * t, z = (v * ea - u) * t;
        for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i)
          at(i, j) = (at(i, j) - at(i, p) * w) - at(i, p + 1) * z;
        // Stored after column j is done, because the update still needs this row unscaled. The
        // columns that follow no longer read it.
        at(j, p) = w, at(j, p + 1) = z;
      }
    }
    k += step * way;
  }
}

TYPED_TEST(Indefinite, FactorsAndPivots) {
  using R = TypeParam;
  for (const bool upper : {false, true})
    for (const int64_t n : {-1, 0, 1, 2, 3, 4, 5, 7, 8, 9, 12, 16, 17, 21, 45, 60})
      for (int kind = 0; kind < 12; ++kind) {
        matrix<R> a(n, n);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = j; i < n; ++i) {
            R x = this->in.template next<R>();
            // Kinds come in fours: 0, 4 and 8 stay random, and 3 spoils the middle row with NaN
            // where 7 and 11 use infinity.
            if (kind % 4 == 1) x = R(this->in.integer(-1, 1));  // ties and zero columns
            if (kind % 4 == 2 && i == j) x = 0;                 // blocks of two
            if (kind % 4 == 3 && i == n / 2) x = this->in.integer(0, 3) ? x : kind == 3 ? R(NAN) : R(INFINITY);
            (upper ? a(j, i) : a(i, j)) = x;
          }
        auto want = a;
        // The spare last entry keeps its -99 unless a kernel writes too far.
        std::vector<int64_t> pivots(std::max<int64_t>(n, 0) + 1, -99), want_pivots = pivots;
        // Kind 5 starts with info already set, and zero columns found later must not replace it.
        int64_t info = kind == 5 ? 55 : 0, want_info = info;
        reference_sytrf(want, upper, want_pivots, want_info);
        (upper ? sytrf_u_small<R> : sytrf_l_small<R>)("?", &n, a.data(), &a.lda, pivots.data(), &info);
        EXPECT_EQ(pivots, want_pivots);
        EXPECT_EQ(info, want_info);
        ASSERT_TRUE(same(a, want)) << "upper " << upper << " order " << n << " kind " << kind;
      }
}

// Pivots whose reciprocals overflow, alone and in a pair, leave the rest of the matrix alone.
TYPED_TEST(Indefinite, TinyPivots) {
  using R = TypeParam;
  // A subnormal number: its reciprocal is 2^130 in float and 2^1026 in double, beyond both ranges.
  const R tiny = std::numeric_limits<R>::min() / 16;
  for (const bool upper : {false, true})
    for (const int pair : {0, 1})
      for (const int64_t n : {3, 12}) {
        matrix<R> a(n, n);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < n; ++i) a(i, j) = i == j ? R(i + 2) : 0;
        const int64_t first = upper ? n - 1 : 0, second = upper ? n - 2 : 1;
        a(first, first) = pair ? 0 : tiny;
        if (pair) a(second, second) = 0, a(first, second) = a(second, first) = tiny;
        // The input itself is wanted, not a reference run, whose products of zero and infinity
        // would be NaN. A kernel that multiplies them fails here, since NaN equals nothing.
        const auto want = a;
        std::vector<int64_t> pivots(n);
        int64_t info = 0;
        (upper ? sytrf_u_small<R> : sytrf_l_small<R>)("?", &n, a.data(), &a.lda, pivots.data(), &info);
        EXPECT_EQ(info, 0);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < n; ++i) ASSERT_EQ(a(i, j), want(i, j)) << "upper " << upper << " pair " << pair;
      }
}

}  // namespace
}  // namespace qor::test
