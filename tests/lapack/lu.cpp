// LU factorizations, solves and inverses against their plain loops, bit for bit.
#include "qor_lapack_lu.h"

#include "core/test_control.h"
#include "lapack/scalars.h"
#include "export.h"
#include "matrix.h"
#include "numeric/options.h"
#include "support/naive_sum.h"

namespace qor::test {
namespace {

using namespace lapack;

// Compares the exported LU kernels for four element types with plain loops written out here. The
// references work on copies of the kernel's input and repeat its order of operations, because
// another order would round differently and most results must agree exactly. The `Lu` fixture
// draws matrices whose pivots tie, vanish or are not numbers. Solves and inverses take random
// triangles and pivots directly instead of a factorization's output, and a tolerance is used just
// where the grouping of sums is left open.
LAPACK_KERNEL(getrf_small)
LAPACK_KERNEL(getrfnp_small)
LAPACK_KERNEL(getrs_small)
LAPACK_KERNEL(getri_small)
LAPACK_KERNEL(getrinp_small)
LAPACK_KERNEL(getc2)

template<class T> T number(double x) {
  T value{};
  reinterpret_cast<real_of<T>&>(value) = real_of<T>(x);
  return value;
}

template<class T> T wide_quotient(T x, T d) {
  if constexpr (std::is_same_v<T, cdouble>) return quotient<quotient_by::one_reciprocal>(x, d);
  else return quotient(x, d);
}

// pivots counts rows from 1; info is 0 or the first column, also from 1, whose pivot is zero.
struct factors {
  std::vector<int64_t> pivots;
  int64_t info;
};

// One column after the other: search, interchange, scale, update all that is left.
template<class T> factors reference_getrf(matrix<T>& a) {
  const int64_t m = a.m, n = a.n, k = std::min(m, n);
  factors f{std::vector<int64_t>(std::max<int64_t>(k, 0)), 0};
  for (int64_t j = 0; j < k; ++j) {
    int64_t p = j;
    auto most = abs1(a(j, j));
    // Only a strictly larger entry takes over, so the first of equals wins. A NaN compares false:
    // on the diagonal it stays the pivot, below it is passed over.
    for (int64_t i = j + 1; i < m; ++i)
      if (abs1(a(i, j)) > most) p = i, most = abs1(a(i, j));
    f.pivots[j] = p + 1;
    // A zero pivot skips interchange and scaling but not the update below, through which a NaN in
    // the column still spreads.
    if (is_zero(a(p, j))) f.info = f.info ? f.info : j + 1;
    else {
      for (int64_t c = 0; c < n; ++c) std::swap(a(j, c), a(p, c));
      const T d = a(j, j);
      // Real square matrices of order 2 to 4 divide directly in the next to last column, which has
      // one entry below the diagonal: a(2, 1) for n = 3. Elsewhere the reciprocal is multiplied
      // in, unless the pivot is so small that it could overflow.
      const bool quotients = !is_complex<T> && m == n && n >= 2 && n <= 4 && j == n - 2;
      for (int64_t i = j + 1; i < m; ++i)
        a(i, j) = abs1(d) > std::numeric_limits<real_of<T>>::min() && !quotients
                      ? a(i, j) * wide_quotient(number<T>(1), d)
                      : wide_quotient(a(i, j), d);
    }
    for (int64_t c = j + 1; c < n; ++c)
      for (int64_t i = j + 1; i < m; ++i) a(i, c) = a(i, c) - a(i, j) * a(j, c);
  }
  return f;
}

template<class T> int64_t reference_getrfnp(matrix<T>& a) {
  int64_t info = 0;
  const bool two = a.m == 2 && a.n == 2;
  for (int64_t j = 0; j < std::min(a.m, a.n); ++j) {
    if (!is_zero(a(j, j)))
      for (int64_t i = j + 1; i < a.m; ++i) a(i, j) = smith_quotient(a(i, j), a(j, j));
    else if (!info) info = j + 1;
    // A 2 by 2 matrix with a zero first pivot stops before the update, so a(1, 1) stays as given.
    if (two && info == 1) break;
    for (int64_t c = j + 1; c < a.n; ++c)
      for (int64_t i = j + 1; i < a.m; ++i) {
        const T l = a(i, j), u = a(j, c), y = a(i, c);
        if constexpr (is_complex<T>)
          if (two) {
            // Takes the products off one after the other; y - l * u forms the whole product first
            // and can end in other bits.
            a(i, c) = {(y.re - l.re * u.re) + l.im * u.im, (y.im - l.re * u.im) - l.im * u.re};
            continue;
          }
        a(i, c) = y - l * u;
      }
  }
  return info;
}

template<class T> struct Lu : ::testing::Test {
  inputs in;

  // Entries of few values and zeros, so that pivots tie and vanish; one shape in three gets a NaN.
  matrix<T> any_matrix(int64_t m, int64_t n, int kind) {
    // Kind 0 keeps the random entries, 1 takes small whole numbers, 2 adds a NaN at any place, 3
    // an infinity in the first column. Orders may be negative or zero, hence the guards.
    matrix<T> a(in, m, n);
    if (kind == 0) return a;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        a(i, j) = number<T>(in.integer(-2, 2));
        if constexpr (is_complex<T>) a(i, j).im = in.integer(-1, 1);
      }
    if (kind == 2 && m > 0 && n > 0) a(in.integer(0, m - 1), in.integer(0, n - 1)) = not_a_number<T>();
    if (kind == 3 && m > 0 && n > 0) a(in.integer(0, m - 1), 0) = number<T>(INFINITY);
    return a;
  }
};
using all = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Lu, all);

TYPED_TEST(Lu, FactorsOfEveryShape) {
  using T = TypeParam;
  const int64_t shapes[][2] = {{0, 0}, {0, 5}, {3, -1}, {-2, -2}, {5, 3}, {3, 5}, {2, 3}, {8, 7}, {7, 8}, {9, 9},
      {16, 16}, {17, 17}, {18, 18}, {40, 13}, {13, 40}, {35, 35}, {70, 67}};
  std::vector<std::pair<int64_t, int64_t>> all_shapes;
  for (int64_t n = 1; n <= 9; ++n) all_shapes.push_back({n, n});
  for (const auto& [m, n] : shapes) all_shapes.push_back({m, n});
  for (const auto& [m, n] : all_shapes)
    for (int round = 0; round < 24; ++round) {
      auto a = this->any_matrix(m, n, round % 4), want = a, b = a, want_np = a;
      const factors f = reference_getrf(want);
      std::vector<int64_t> pivots(f.pivots.size() + 1, -7);
      int64_t info = -1;
      getrf_small<T>(&m, &n, a.data(), &a.lda, pivots.data(), &info);
      ASSERT_TRUE(same(a, want)) << "round " << round;
      EXPECT_EQ(info, f.info);
      EXPECT_EQ(pivots.back(), -7);
      pivots.pop_back();
      EXPECT_EQ(pivots, f.pivots);

      const int64_t info_np = reference_getrfnp(want_np);
      // Cleared first, because without interchanges the kernel can leave info as it was.
      info = 0;
      getrfnp_small<T>(&m, &n, b.data(), &b.lda, &info);
      ASSERT_TRUE(same(b, want_np)) << "round " << round;
      EXPECT_EQ(info, info_np);
    }
}

TYPED_TEST(Lu, TinyPivotsDivide) {
  using T = TypeParam;
  using R = real_of<T>;
  constexpr R least = safe_minimum<R>;
  for (const int64_t n : {2, 3, 6, 9})
    for (const R pivot : {least, std::nextafter(least, R(1)), R(1) / least}) {
      matrix<T> a(this->in, n, n);
      // A quarter of the pivot's scale keeps a(0, 0) the largest, so the search does not replace
      // it.
      for (int64_t i = 0; i < n; ++i) a(i, 0) = a(i, 0) * (pivot / 4);
      a(0, 0) = number<T>(pivot);
      auto want = a;
      reference_getrf(want);
      std::vector<int64_t> pivots(n);
      int64_t info;
      getrf_small<T>(&n, &n, a.data(), &a.lda, pivots.data(), &info);
      EXPECT_TRUE(same(a, want)) << n << " " << pivot;
    }
}

TYPED_TEST(Lu, WithoutInterchangesInfoStaysUnlessAPivotIsZero) {
  using T = TypeParam;
  for (const int64_t n : {1, 3, 6}) {
    matrix<T> a(this->in, n, n);
    int64_t info = 9;
    getrfnp_small<T>(&n, &n, a.data(), &a.lda, &info);
    EXPECT_EQ(info, n == 1 ? 0 : 9);
  }
}

template<class T> T naive_reduced(const sum_order& order, int64_t terms, T start, auto term) {
  return naive_sum<T>(order, terms, [&](int64_t k) { return -term(k); }, start);
}

template<class T> void reference_getrs(char trans, const matrix<T>& a, const int64_t* pivots, matrix<T>& b) {
  constexpr int L = 16 / sizeof(T);
  // The grouping of a sum decides its rounding; these orders serve n above 7. With L elements in
  // 16 bytes, float gets {4, 2, 8} and double {2, 4, 8}, and for cdouble conjugation changes the
  // order.
  const sum_order long_order = sizeof(T) == 16 ? (trans == 'C' ? sum_order{} : sum_order{1, 4, 4, join::in_order})
                               : is_complex<T> ? sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round}
                                               : sum_order{L, 8 / L, 8};
  const int64_t n = a.n;
  const auto f = [&](int64_t i, int64_t j) { return trans == 'C' ? conj(a(i, j)) : a(i, j); };
  for (int64_t c = 0; c < b.n; ++c) {
    const auto swap_rows = [&](int64_t i) { std::swap(b(i, c), b(pivots[i] - 1, c)); };
    if (trans == 'N') {
      // Rows are exchanged in rising order, then L is solved with its diagonal taken as 1, then U
      // from the last row up, dividing by its diagonal.
      for (int64_t i = 0; i < n; ++i) swap_rows(i);
      for (int64_t k = 0; k < n; ++k)
        for (int64_t i = k + 1; i < n; ++i) b(i, c) = b(i, c) - f(i, k) * b(k, c);
      for (int64_t k = n - 1; k >= 0; --k) {
        b(k, c) = wide_quotient(b(k, c), f(k, k));
        for (int64_t i = 0; i < k; ++i) b(i, c) = b(i, c) - f(i, k) * b(k, c);
      }
      continue;
    }
    const auto reduce = [&](int64_t to, int64_t first, int64_t terms) {
      const auto t = [&](int64_t k) { return f(first + k - 1, to) * b(first + k - 1, c); };  // from 1
      const T v = b(to, c), zero{};
      // Orders up to 7 leave at most 6 terms, so the last return is the case of 6. Odd and even
      // terms are summed apart; with 4 or 6 terms v joins last, with 5 it opens the odd group.
      if (n <= 7 && std::is_same_v<T, cfloat> && terms >= 4) {
        if (terms == 4) return v + (((zero - t(1)) - t(3)) + ((zero - t(2)) - t(4)));
        if (terms == 5) return (((v - t(1)) - t(3)) + ((zero - t(2)) - t(4))) - t(5);
        return v + ((((zero - t(1)) - t(3)) - t(5)) + (((zero - t(2)) - t(4)) - t(6)));
      }
      return naive_reduced(n <= 7 ? sum_order{} : long_order, terms, v, [&](int64_t k) { return t(k + 1); });
    };
    // The transposed system runs the other way: U' downwards with division, L' upwards with its
    // diagonal of 1, then the exchanges from last to first. Row n - 1 has no terms in L', hence
    // the start at n - 2.
    for (int64_t j = 0; j < n; ++j) b(j, c) = wide_quotient(reduce(j, 0, j), f(j, j));
    for (int64_t i = n - 2; i >= 0; --i) b(i, c) = reduce(i, i + 1, n - 1 - i);
    for (int64_t i = n - 1; i >= 0; --i) swap_rows(i);
  }
}

TYPED_TEST(Lu, Solves) {
  using T = TypeParam;
  for (int64_t n = 1; n <= 18; ++n)
    for (const char trans : {'N', 'T', 'C'}) {
      matrix<T> a(this->in, n, n), b(this->in, n, 3), want = b;
      std::vector<int64_t> pivots(n);
      for (int64_t i = 0; i < n; ++i) pivots[i] = this->in.integer(i + 1, n), a(i, i) = a(i, i) + number<T>(2);
      reference_getrs(trans, a, pivots.data(), want);
      const char small = char(trans | 0x20);
      const int64_t columns = 3;
      int64_t info = 5;
      getrs_small<T>(&small, &n, &columns, a.data(), &a.lda, pivots.data(), b.data(), &b.lda, &info);
      ASSERT_TRUE(same(b, want)) << n << trans;
      EXPECT_EQ(info, 0);
    }
}

TYPED_TEST(Lu, SolvesReportBadArguments) {
  using T = TypeParam;
  // The lowest bad argument is the one reported, and lda must be at least 1 even for order 0. bad
  // = 0 marks accepted calls; their n or nrhs is 0, so single elements suffice for a and b.
  const struct {
    char trans;
    int64_t n, nrhs, lda, ldb, bad;
  } cases[] = {{'X', -1, 1, 1, 1, 1}, {'N', -1, -1, 1, 1, 2}, {'T', 2, -1, 2, 2, 3}, {'C', 3, 1, 2, 2, 5},
      {'N', 3, 1, 3, 2, 8}, {'N', 0, 1, 0, 1, 5}, {'n', 0, 1, 1, 1, 0}, {'t', 3, 0, 3, 3, 0}};
  for (const auto& c : cases) {
    T a{}, b{};
    int64_t info = 99, pivot = 1;
    // Read and dropped, so that a report from an earlier case is not taken for this one.
    core::qor_test_last_warning();
    getrs_small<T>(&c.trans, &c.n, &c.nrhs, &a, &c.lda, &pivot, &b, &c.ldb, &info);
    EXPECT_EQ(info, -c.bad);
    const std::string report = core::qor_test_last_warning();
    EXPECT_EQ(report.empty(), c.bad == 0);
    EXPECT_TRUE(report.find("GETRS: argument " + std::to_string(c.bad)) != std::string::npos || !c.bad) << report;
  }
}

// The steps as they are told; `np` has no interchanges and, up to order 6, no +0 to begin with.
template<class T> void reference_inverse(matrix<T>& a, const int64_t* pivots, std::vector<T>& work) {
  const int64_t n = a.n;
  const bool np = !pivots;
  // Inverts U in place: the columns before j already hold the inverse and are applied to column j,
  // which is then scaled by minus its new diagonal. With rows (2, 4) and (0, 4), a(0, 1) becomes 4
  // * 0.5 = 2, then 2 * -0.25 = -0.5.
  for (int64_t j = 0; j < n; ++j) {
    a(j, j) = np ? smith_reciprocal(a(j, j)) : smith_quotient(number<T>(1), a(j, j));
    for (int64_t k = 0; k < j; ++k) {
      const T t = a(k, j);
      for (int64_t i = 0; i < k; ++i) a(i, j) = a(i, j) + a(i, k) * t;
      a(k, j) = a(k, j) * a(k, k);
    }
    for (int64_t i = 0; i < j; ++i) a(i, j) = a(i, j) * -a(j, j);
  }
  std::vector<T> l(n);
  for (int64_t j = n - 1; j >= 0; --j) {
    // Multiplies by the inverse of L from the right, last column first, since column j needs the
    // finished columns after it. The multipliers move to l because their places become part of the
    // result.
    for (int64_t i = j + 1; i < n; ++i) l[i] = a(i, j), a(i, j) = T{};
    for (int64_t k = j + 1; k < n; ++k)
      for (int64_t i = 0; i < n; ++i) {
        const T term = a(i, k) * -l[k];
        // Adding -0 to +0 gives +0, so storing the first term instead keeps its sign.
        a(i, j) = np && n <= 6 && i > j && k == j + 1 ? term : a(i, j) + term;
      }
  }
  // Column 0 is handled last, so above order 6 the workspace ends with the multipliers of that
  // column.
  if (n > 6) std::copy(l.begin() + 1, l.end(), work.begin() + 1);
  work[0] = number<T>(n);
  // Row exchanges of the factorization become column exchanges of the inverse, applied from the
  // last; the final pivot is not read.
  for (int64_t j = n - 2; j >= 0 && !np; --j)
    for (int64_t i = 0; i < n; ++i) std::swap(a(i, j), a(i, pivots[j] - 1));
}

TYPED_TEST(Lu, Inverses) {
  using T = TypeParam;
  const int64_t run = 0;
  for (const int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 16, 17, 18, 35})
    for (int kind = 0; kind < 8; ++kind) {
      matrix<T> a = this->any_matrix(n, n, kind % 2);
      std::vector<int64_t> pivots(n);
      for (int64_t i = 0; i < n; ++i) {
        pivots[i] = this->in.integer(i + 1, n);
        if (is_zero(a(i, i))) a(i, i) = number<T>(-2);
      }
      pivots[n - 1] = INT64_MAX;  // nobody reads it
      for (const bool interchanges : {true, false}) {
        auto got = a, want = a;
        std::vector<T> work(n + 1, number<T>(7)), want_work = work;
        reference_inverse(want, interchanges ? pivots.data() : nullptr, want_work);
        int64_t info = -1;
        if (interchanges) getri_small<T>(&n, got.data(), &a.lda, pivots.data(), work.data(), &run, &info);
        else getrinp_small<T>(&n, got.data(), &a.lda, work.data(), &run, &info);
        if (!interchanges && n <= 6 && kind % 2 == 0) {  // where the grouping is free
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < n; ++i)
              EXPECT_TRUE(near(got(i, j), widen(want(i, j)), 1000 * epsilon<T> * (1 + double(magnitude(want(i, j))))));
        } else ASSERT_TRUE(same(got, want)) << n << interchanges;
        EXPECT_TRUE(same(work, want_work));
        EXPECT_EQ(info, 0);
      }
    }
}

TYPED_TEST(Lu, InversesOfSingularMatricesAndQueries) {
  using T = TypeParam;
  // lwork -1 asks for the size, the larger of n and 1, and leaves info at -9, as order 0 does;
  // order -3 with lwork 0 sets info to 0.
  const struct {
    int64_t n, lwork, info, size;
  } cases[] = {{10, -1, -9, 10}, {-5, -1, -9, 1}, {0, 0, -9, 1}, {-3, 0, 0, 1}, {5, 0, 3, 5}, {8, 0, 3, 8}};
  for (const auto& c : cases)
    for (const bool interchanges : {true, false}) {
      matrix<T> a(this->in, std::max<int64_t>(c.n, 0), c.n);
      // A negative zero counts as zero too. They stand at 2, 4 and so on, and info names the
      // first, counted from 1: 3.
      for (int64_t i = 2; i < c.n; i += 2) a(i, i) = -T{};
      const auto before = a;
      std::vector<T> work(11, number<T>(7));
      std::vector<int64_t> pivots(11, 1);
      int64_t info = -9;
      if (interchanges) getri_small<T>(&c.n, a.data(), &a.lda, pivots.data(), work.data(), &c.lwork, &info);
      else getrinp_small<T>(&c.n, a.data(), &a.lda, work.data(), &c.lwork, &info);
      EXPECT_EQ(info, c.info);
      EXPECT_TRUE(same(a, before));
      EXPECT_TRUE(same(work[0], number<T>(c.size)));
      EXPECT_TRUE(same(work[1], number<T>(7)));
    }
}

TYPED_TEST(Lu, CompletePivoting) {
  using T = TypeParam;
  using R = real_of<T>;
  const R precision = std::numeric_limits<R>::epsilon(), small = std::numeric_limits<R>::min() / precision;
  for (const int64_t n : {0, 1, 2, 3, 7, 12})
    for (int kind = 0; kind < 16; ++kind) {
      auto a = this->any_matrix(n, n, kind % 4), want = a;
      std::vector<int64_t> rows(n + 1, -7), columns(n + 1, -7), want_rows = rows, want_columns = rows;
      int64_t info = -1, want_info = 0;
      R least = small;
      const auto raise = [&](int64_t i, R size) {
        // A pivot below the threshold is replaced by it, and info keeps the last such place, not
        // the first as in reference_getrf. A NaN compares false and stays.
        if (least > size) want(i, i) = number<T>(least), want_info = i + 1;
      };
      for (int64_t i = 0; i < n; ++i) {
        int64_t row = i, column = i;
        R most = 0;
        // With >= the last of equals in column order wins, and a block of zeros yields its last
        // row and column.
        for (int64_t j = i; j < n; ++j)
          for (int64_t k = i; k < n; ++k)
            if (abs1(want(k, j)) >= most) most = abs1(want(k, j)), row = k, column = j;
        // Set once, from the largest entry of the whole matrix; order 1 keeps the fixed `small`.
        if (i == 0 && n > 1 && precision * most > small) least = precision * most;
        for (int64_t j = 0; j < n; ++j) std::swap(want(i, j), want(row, j));
        for (int64_t k = 0; k < n; ++k) std::swap(want(k, i), want(k, column));
        want_rows[i] = row + 1, want_columns[i] = column + 1;
        raise(i, n == 1 ? modulus(want(0, 0)) : abs1(want(i, i)));
        for (int64_t k = i + 1; k < n; ++k) want(k, i) = quotient(want(k, i), want(i, i));
        for (int64_t j = i + 1; j < n; ++j)
          for (int64_t k = i + 1; k < n; ++k) want(k, j) = want(k, j) - want(k, i) * want(i, j);
      }
      getc2<T>(&n, a.data(), &a.lda, rows.data(), columns.data(), &info);
      EXPECT_TRUE(same(a, want)) << "kind " << kind;
      EXPECT_EQ(rows, want_rows);
      EXPECT_EQ(columns, want_columns);
      EXPECT_EQ(info, want_info);
    }
  if constexpr (is_complex<T>) {  // alone it is compared by its modulus
    // The parts add up to 1.2 small, but the modulus is about 0.85 small, below the threshold, so
    // the pivot is raised.
    T a{R(0.6) * small, R(0.6) * small};
    int64_t one = 1, row, column, info;
    getc2<T>(&one, &a, &one, &row, &column, &info);
    EXPECT_TRUE(same(a, number<T>(small)));
    EXPECT_EQ(info, 1);

    constexpr R large =
        std::numeric_limits<R>::max() / 4 * 3;  // the sum of two such parts is infinite: no pivot is enough
    T square[] = {{1, 0}, {1, 0}, {1, 0}, {large, large}};
    int64_t two = 2, rows[2], columns[2];
    // The large entry becomes the first pivot and makes the threshold infinite. Infinity is not
    // greater than infinity, so that pivot stays; the second, about 1, is replaced by infinity and
    // info is 2.
    getc2<T>(&two, square, &two, rows, columns, &info);
    EXPECT_TRUE(same(square[3], T{std::numeric_limits<R>::infinity(), 0}));
    EXPECT_EQ(info, 2);
  }
}

}  // namespace
}  // namespace qor::test
