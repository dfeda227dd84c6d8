// Rotations and reflectors against the loops that define them, to the last bit where that is promised.
#include "qor_lapack_rotations.h"

#include "core/test_control.h"
#include "matrix.h"

namespace qor::test {
namespace {

// The cosines and sines are real even where T is complex, and all scalars go by pointer.
template<class T>
using sequence = void (*)(const int64_t*, const int64_t*, const real_of<T>*, const real_of<T>*, T*, const int64_t*);
// The pivot letter and the direction must describe the routine beside them, because
// check_sequences derives its expected planes and order from these two fields alone.
template<class T> struct named_sequence {
  sequence<T> routine;
  char pivot;
  bool forward;
};
// Makes one table of six kernels for each scalar type. The last two letters of a kernel's name
// repeat its pivot and direction, so a row that pairs them wrongly would hold a kernel against the
// loop of another one.
#define SEQUENCES(p, T)                                                                            \
  const named_sequence<T> sequences_##p[] = {{qor_lapack_ps_ry4_##p##lasr_lvf, 'v', true},         \
      {qor_lapack_ps_ry4_##p##lasr_lvb, 'v', false}, {qor_lapack_ps_ry4_##p##lasr_ltf, 't', true}, \
      {qor_lapack_ps_ry4_##p##lasr_ltb, 't', false}, {qor_lapack_ps_ry4_##p##lasr_lbf, 'b', true}, \
      {qor_lapack_ps_ry4_##p##lasr_lbb, 'b', false}};
QOR_FOR_ALL(SEQUENCES)

template<class T> void check_sequences(const named_sequence<T> (&all)[6]) {
  inputs in(1);
  for (const auto& each : all)
    for (const int64_t m : {-1, 0, 1, 2, 3, 4, 5, 8, 14, 33})
      for (const int64_t n : {0, 1, 2, 3, 5, 8, 16, 23}) {
        // For m = -1 the kernel still gets the negative order, while the matrix has no rows and
        // the loop below makes no turn, so the call must do nothing.
        const int64_t rows = std::max<int64_t>(m, 0);
        matrix<T> a(in, rows, n);
        if (m > 4 && n > 1) a(2, 1) = not_a_number<T>();
        auto want = a;
        auto c = in.vector<real_of<T>>(rows), s = in.vector<real_of<T>>(rows);
        // The rotation k = 1 is the identity, but 0 * NaN is NaN. With pivot 'v' it turns rows 1
        // and 2, so the NaN of row 2 reaches row 1. A kernel that skips identity rotations would
        // leave row 1 finite and fail here.
        if (m > 4) c[1] = 1, s[1] = 0;                       // spreads the NaN all the same
        for (int64_t turn = 0; turn < m - 1; ++turn) {
          // Rotation k turns the rows p and q: neighbours for 'v', the first row and k + 1 for
          // 't', k and the last row for 'b'. For m = 5 going backward, the first turn has k = 3
          // and the pairs (3, 4), (0, 4) and (3, 4). The order matters, since successive rotations
          // share rows.
          const int64_t k = each.forward ? turn : m - 2 - turn, p = each.pivot == 't' ? 0 : k,
                        q = each.pivot == 'b' ? m - 1 : k + 1;
          for (int64_t j = 0; j < n; ++j) {
            // Both old values are read before either is written, because each new one depends on
            // both.
            const T above = want(p, j), below = want(q, j);
            want(q, j) = c[k] * below - s[k] * above;
            want(p, j) = s[k] * below + c[k] * above;
          }
        }
        each.routine(&m, &n, c.data(), s.data(), a.data(), &a.lda);
        ASSERT_TRUE(same(a, want)) << each.pivot << each.forward << ' ' << m << ' ' << n;
      }
}
TEST(Rotations, Sequences) {
  check_sequences(sequences_s);
  check_sequences(sequences_d);
  check_sequences(sequences_c);
  check_sequences(sequences_z);
}

template<class T, class Lartv, class Rot2, class Rot3>
void check_vectors(const Lartv& lartv, const Rot2& rot2, const Rot3& rot3) {
  using R = real_of<T>;
  inputs in(2);
  // The kernels rot2 and rot3 get this increment and null pointers for the others, while the
  // expected loop walks in steps of one. A kernel that followed the 5 would change other elements
  // and fail, and one that read the null increments would crash.
  const int64_t unread = 5;
  for (const int64_t n : {-2, 0, 1, 2, 5, 11})
    for (const auto& [incx, incy, incc] :
        {std::array{1, 1, 1}, std::array{1, 1, 2}, std::array{-2, 3, 1}, std::array{1, -1, 1}}) {
      // Element i lies at middle + i * increment for either sign, so the pointer names the first
      // element handled and not the lowest address, as BLAS has it for negative increments. With
      // at most 11 elements, -2 reaches down to index 20 and 3 up to 70, both inside the 80.
      const int64_t ix = incx, iy = incy, ic = incc, middle = 40;
      auto x = in.vector<T>(80), y = in.vector<T>(80), want_x = x, want_y = y;
      const auto c = in.vector<R>(30);
      const auto s = in.vector<T>(30);
      for (int64_t i = 0; i < n; ++i) {
        T &xi = want_x[middle + i * ix], &yi = want_y[middle + i * iy];
        // The formula for y needs x as it was, and xi is a reference that is overwritten first.
        const T old = xi;
        xi = c[i * ic] * xi + s[i * ic] * yi, yi = c[i * ic] * yi - conj(s[i * ic]) * old;
      }
      lartv(&n, &x[middle], &ix, &y[middle], &iy, c.data(), s.data(), &ic);
      EXPECT_TRUE(same(x, want_x)) << n << ' ' << ix;
      EXPECT_TRUE(same(y, want_y)) << n << ' ' << iy;

      // The pair runs first and the triple goes on from its results, so x and y carry over while z
      // is drawn anew.
      for (const bool three : {false, true}) {
        auto z = in.vector<T>(80), want_z = z;
        const T tau = in.next<T>(), v = in.next<T>(), w = in.next<T>();
        want_x = x, want_y = y;
        for (int64_t i = 0; i < n; ++i) {
          // A reflector with the vector (1, v, w) and the factor tau: the leading 1 is implied, so
          // x enters the sum without a product. The sum is finished and scaled before any of the
          // vectors changes.
          T t = v * want_y[i] + want_x[i];
          if (three) t = t + w * want_z[i];
          t = tau * t;
          want_x[i] = want_x[i] - t, want_y[i] = want_y[i] - conj(v) * t;
          if (three) want_z[i] = want_z[i] - conj(w) * t;
        }
        if (three) rot3(&n, x.data(), &unread, y.data(), nullptr, z.data(), nullptr, &tau, &v, &w);
        else rot2(&n, x.data(), &unread, y.data(), nullptr, &tau, &v);
        EXPECT_TRUE(same(x, want_x)) << n;
        EXPECT_TRUE(same(y, want_y)) << n;
        EXPECT_TRUE(same(z, want_z)) << n;
      }
    }
}
TEST(Rotations, PairsAndTriples) {
#define CHECK(p, T) \
  check_vectors<T>(qor_lapack_ps_ry4_##p##lartv, qor_lapack_ps_ry4_##p##rot2, qor_lapack_ps_ry4_##p##rot3);
  QOR_FOR_ALL(CHECK)
}

// The two limits are the largest orders, from the left and from the right, for which the result
// must agree bit for bit. Beyond them only closeness is asked for, and the kernel is expected to
// use its workspace.
template<class T, class Routine> void check_larfx(const Routine& routine, int64_t most_left, int64_t most_right) {
  inputs in(3);
  // Lower case 'l' counts as left, and a letter that is neither, such as 'x', counts as right.
  for (const char side : {'L', 'l', 'R', 'x'})
    for (const int64_t order : {1, 2, 3, 7, 8, 9, 10, 11, 16})
      for (const int64_t lines : {0, 1, 2, 5}) {
        const bool left = side == 'L' || side == 'l';
        const int64_t m = left ? order : lines, n = left ? lines : order;
        matrix<T> c(in, m, n);
        auto want = c;
        const auto v = in.vector<T>(order);
        const T tau = in.next<T>();
        const bool exact = order <= (left ? most_left : most_right);
        for (int64_t line = 0; line < lines; ++line) {
          // Gives both sides one loop: i runs along the reflector, down a column from the left or
          // along a row from the right.
          const auto at = [&](int64_t i) -> T& { return left ? want(i, line) : want(line, i); };
          // Order 1 is a single scaling by 1 - tau * v * conj(v). The general loop would give the
          // same value in exact arithmetic but round differently, which the exact comparison would
          // catch.
          if (order == 1) {
            at(0) = (T{1} - (tau * v[0]) * conj(v[0])) * at(0);
            continue;
          }
          // From the left the sum takes conj(v), from the right v itself, and the update takes the
          // conjugate of whichever was used. The grouping (tau * conj(factor)) * sum is part of
          // the expected rounding.
          const auto factor = [&](int64_t i) { return left ? conj(v[i]) : v[i]; };
          T sum = factor(0) * at(0);
          for (int64_t i = 1; i < order; ++i) sum = sum + factor(i) * at(i);
          for (int64_t i = 0; i < order; ++i) at(i) = at(i) - (tau * conj(factor(i))) * sum;
        }
        // One element more than there are lines. The 7 at the end guards against writing too far,
        // the one in front shows whether the workspace was used at all.
        std::vector<T> work(lines + 1, T{7});
        const T none{};
        // A tau of zero makes the reflector the identity. Any change this call made to c would
        // spoil the comparison after the next one.
        routine(&side, &m, &n, v.data(), &none, c.data(), &c.lda, work.data());
        routine(&side, &m, &n, v.data(), &tau, c.data(), &c.lda, work.data());
        if (exact) { ASSERT_TRUE(same(c, want)) << side << m << ' ' << n; }
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i)
            ASSERT_TRUE(near(c(i, j), widen(want(i, j)), 200 * epsilon<T>)) << side << m << ' ' << n;
        // Tested in both directions: up to the limit the workspace stays untouched, beyond it the
        // first element must have changed, unless there are no lines to work on.
        EXPECT_EQ(same_bits(work[0], T{7}), exact || lines == 0);
        EXPECT_TRUE(same(work[lines], T{7}));
      }
}
TEST(Reflectors, OneOnAMatrix) {
  check_larfx<double>(qor_lapack_ps_ry4_dlarfx, 8, 10);
  check_larfx<cfloat>(qor_lapack_ps_ry4_clarfx, 10, 2);
}

// A H1' H2' in wider precision, a reflector after the other.
template<class T, class Routine> void check_two(const Routine& routine) {
  inputs in(4);
  for (const int64_t m : {0, 1, 4, 13, 24, 47})
    for (const int64_t n : {2, 3, 4, 8, 15}) {
      // Two reflectors of length n, one column apart, cover n + 1 columns. Column r of v holds
      // reflector r, with its factor in row 0 where the leading 1 would stand.
      matrix<T> a(in, m, n + 1), v(in, n, 2);
      const auto given = a;
      routine(a.data(), v.data(), &n, &m, &a.lda, &v.lda);
      for (int64_t i = 0; i < m; ++i) {
        std::vector<wider<T>> row;
        for (int64_t k = 0; k <= n; ++k) row.push_back(widen(given(i, k)));
        for (const int r : {0, 1}) {                         // the first one begins a column later
          // Row 0 of v holds the factor, so the implied 1 has to be put in its place.
          const auto u = [&](int64_t k) { return k == 0 ? widen(T{1}) : widen(v(k, r)); };
          wider<T> sum{};
          // Reflector 0 acts on columns 1 to n, reflector 1 on columns 0 to n - 1. For n = 2 the
          // first changes entries 1 and 2 of the row, the second entries 0 and 1, so entry 1
          // depends on the order.
          for (int64_t k = 0; k < n; ++k) sum = sum + row[k + 1 - r] * u(k);
          for (int64_t k = 0; k < n; ++k) row[k + 1 - r] = row[k + 1 - r] - conj(widen(v(0, r))) * sum * conj(u(k));
        }
        for (int64_t k = 0; k <= n; ++k)
          ASSERT_TRUE(near(a(i, k), row[k], 100 * n * n * epsilon<T>)) << m << ' ' << n << ' ' << k;
      }
    }
}
TEST(Reflectors, TwoThatOverlap) {
  check_two<double>(qor_lapack_ps_ry4_dapply_2hv);
  check_two<cdouble>(qor_lapack_ps_ry4_zapply_2hv);
}

// Holds no state and only carries the real type to the tests.
template<class R> struct Merge : ::testing::Test {};
using reals = ::testing::Types<float, double>;
TYPED_TEST_SUITE(Merge, reals);

// Picks the kernel by the size of the real type at compile time, so R has to be named at the call.
template<class R, class... Arguments> void lasd4(const Arguments&... all) {
  if constexpr (sizeof(R) == 4) qor_lapack_ps_ry4_slasd4(all...);
  else qor_lapack_ps_ry4_dlasd4(all...);
}
template<class R, class... Arguments> void lasd3(const Arguments&... all) {
  if constexpr (sizeof(R) == 4) qor_lapack_ps_ry4_slasd3(all...);
  else qor_lapack_ps_ry4_dlasd3(all...);
}

// Poles from 0 on: spread, almost meeting, or growing by powers; z with all sizes.
template<class R> void fill(inputs& in, int kind, std::vector<R>& pole, std::vector<R>& z) {
  for (size_t j = 0; j < pole.size(); ++j) {
    // For kind 1 the poles lie 64 epsilon apart, from the second one on: 0, 1 + 64 eps, 1 + 128
    // eps. Kind 2 ignores the step and takes powers of two, 2^-11 for j = 1. In all kinds the
    // poles ascend strictly.
    const R step = kind == 1 ? 64 * std::numeric_limits<R>::epsilon() : R(0.1) + std::abs(in.next<R>());
    pole[j] = j == 0 ? 0 : kind == 2 ? std::ldexp(R(1), int(j) - 12) : std::max(pole[j - 1], R(j == 1)) + step;
    // In kind 1 every other weight shrinks by the root of epsilon, so that its square is about
    // epsilon beside the others.
    z[j] = in.next<R>() * (kind == 1 && j % 2 ? std::sqrt(std::numeric_limits<R>::epsilon()) : R(1));
    // A weight of nearly nothing would take its pole out of the equation, so it is replaced by 1.
    if (std::abs(z[j]) < std::numeric_limits<R>::epsilon()) z[j] = 1;
  }
}

TYPED_TEST(Merge, RootsOfTheSecularEquation) {
  using R = TypeParam;
  inputs in(5);
  for (const int64_t n : {1, 2, 3, 4, 9, 25})
    for (const int kind : {0, 1, 2}) {
      std::vector<R> d(n), z(n), delta(n), work(n);
      fill(in, kind, d, z);
      // The only pole would be 0 otherwise. With 2 and a normalised z the root is sqrt(4 + 0.7),
      // about 2.168.
      if (n == 1) d[0] = 2;
      R length = 0;
      for (const R x : z) length += x * x;
      for (R& x : z) x /= std::sqrt(length);
      const R rho = 0.7;
      for (int64_t i = 1; i <= n; ++i) {
        R sigma = -1;
        int64_t info = 7;
        lasd4<R>(&n, &i, d.data(), z.data(), delta.data(), &rho, &sigma, work.data(), &info);
        ASSERT_EQ(info, 0) << n << ' ' << i << ' ' << kind;
        if (n == 1) {
          EXPECT_FLOAT_EQ(sigma, std::sqrt(4 + rho * z[0] * z[0]));
          EXPECT_EQ(delta[0], 1);
          continue;
        }
        EXPECT_GE(sigma, d[i - 1]);
        // Root i lies between its pole and the next. The last has no next pole, but with z of
        // length 1 its square is at most d * d + 0.7, which is below (d + 1) squared.
        EXPECT_LE(sigma, i < n ? d[i] : d[n - 1] + 1);
        // The secular equation divided by rho, in wider precision. Each denominator is delta *
        // work, standing for d * d - sigma * sigma. Forming it from the rounded sigma would lose
        // the digits that matter when a root almost meets its pole. The sum of magnitudes in size
        // sets the scale for the remaining error.
        wider<R> f = 1 / wider<R>(rho), size = f;
        for (int64_t j = 0; j < n; ++j) {
          const wider<R> term = wider<R>(z[j]) * z[j] / (wider<R>(delta[j]) * work[j]);
          f += term, size += std::abs(term) * (j + 8);
          EXPECT_TRUE(near(R(delta[j] + work[j]), 2 * wider<R>(d[j]), 8 * epsilon<R> * (d[j] + sigma)));
        }
        EXPECT_LE(std::abs(f), 16 * epsilon<R> * size) << n << ' ' << i << ' ' << kind;
      }
    }
}

TYPED_TEST(Merge, GivesTheProductOfTheHalves) {
  using R = TypeParam;
  inputs in(6);
  // The first three counts are the columns that hold something only above, only below, or in both
  // parts. Together with column 0 they make k, so {2, 2, 1, 0} gives 6 and {0, 0, 0, 0} gives 1.
  const int64_t groups[][4] = {
      {2, 2, 1, 0}, {0, 3, 2, 0}, {3, 0, 2, 0}, {2, 3, 0, 0}, {0, 4, 0, 0}, {0, 0, 0, 0}, {1, 0, 0, 0}};
  for (const auto& ctot : groups)
    for (const int kind : {0, 1, 2})
      for (const int64_t sqre : {0, 1}) {
        const int64_t nl = 5, nr = 6, n = nl + nr + 1, m = n + sqre, k = 1 + ctot[0] + ctot[1] + ctot[2];
        std::vector<R> pole(k), z(k), d(k);
        fill(in, kind, pole, z);
        std::vector<int64_t> idxc(k);
        // A permutation counted from one that reverses all but the first: for k = 4 it is 0, 4, 3,
        // 2. An order other than the natural one shows whether the kernel applies it.
        for (int64_t j = 0; j < k; ++j) idxc[j] = j == 0 ? 0 : k + 1 - j;
        // Which group a column of u2 or a row of vt2 belongs to says where it holds something.
        matrix<R> u2(n, n), vt2(m, m), u(n, n), vt(m, m), q(k, k);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < n; ++i) u2(i, j) = 0;
        for (int64_t j = 0; j < m; ++j)
          for (int64_t i = 0; i < m; ++i) vt2(i, j) = 0;
        for (int64_t j = 0; j < k; ++j) {
          // With {2, 2, 1, 0} columns 1 and 2 are above only, 3 and 4 below only, and 5 is both.
          // Column 0 of u2 is the unit vector for row nl, the row between the halves, which is
          // zero in the other columns.
          const bool above = j <= ctot[0] || j > ctot[0] + ctot[1], below = j == 0 || j > ctot[0];
          for (int64_t i = 0; i < n; ++i)
            if (j == 0 ? i == nl : i < nl ? above : i > nl && below) u2(i, j) = j == 0 ? R(1) : in.next<R>();
          for (int64_t i = 0; i < m; ++i)
            if (i <= nl ? above : below) vt2(j, i) = in.next<R>();
        }
        // Copies of what goes in, because the expected product is formed after the call, which may
        // overwrite its arguments.
        const auto right = vt2;
        const auto given = z, poles = pole;
        int64_t info = 9;
        lasd3<R>(&nl, &nr, &sqre, &k, d.data(), q.data(), &q.lda, pole.data(), u.data(), &u.lda, u2.data(), &u2.lda,
            vt.data(), &vt.lda, vt2.data(), &vt2.lda, idxc.data(), ctot, z.data(), &info);
        ASSERT_EQ(info, 0);
        // The middle matrix has z in its first row and the poles on the diagonal, with rows and
        // columns taken through idxc. For k = 4, element(1, 1) is poles[3] and element(0, 1) is
        // given[3].
        const auto element = [&](int64_t i, int64_t j) {     // of the middle matrix
          const int64_t r = i == 0 ? 0 : idxc[i] - 1, c = j == 0 ? 0 : idxc[j] - 1;
          return r == 0 ? given[c] : r == c ? poles[r] : R(0);
        };
        const double bound = 100 * k * epsilon<R> * (poles[k - 1] + 3);
        for (int64_t i = 0; i < n; ++i)
          for (int64_t j = 0; j < m; ++j) {
            // Compares whole products, since singular vectors are fixed only up to sign and a
            // comparison of the factors would be too strict.
            wider<R> got = 0, want = 0;
            for (int64_t a = 0; a < k; ++a) {
              got += wider<R>(u(i, a)) * d[a] * vt(a, j);
              for (int64_t b = 0; b < k; ++b) want += wider<R>(u2(i, a)) * element(a, b) * right(b, j);
            }
            ASSERT_NEAR(double(got), double(want), bound)
                << "k = " << k << ", kind " << kind << " at " << i << ' ' << j;
          }
      }
}

TYPED_TEST(Merge, ReportsBadArguments) {
  using R = TypeParam;
  const struct {
    int64_t nl, nr, sqre, k, ldq, ldu, ldu2, ldvt, ldvt2, position;
  } cases[] = {{0, 2, 0, 2, 2, 4, 4, 4, 4, 1}, {2, 0, 0, 2, 2, 4, 4, 4, 4, 2}, {2, 2, 2, 2, 2, 9, 9, 9, 9, 3},
      {0, 2, 0, 9, 2, 4, 4, 4, 4, 4}, {2, 2, 0, 3, 2, 5, 5, 5, 5, 7}, {2, 2, 0, 3, 3, 4, 5, 5, 5, 10},
      {2, 2, 0, 3, 3, 5, 4, 5, 5, 12}, {2, 2, 1, 3, 3, 5, 5, 5, 6, 14}, {2, 2, 1, 3, 3, 5, 5, 6, 5, 16}};
  for (const auto& c : cases) {
    int64_t info = 0;
    // Null arrays show that the arguments are checked before any array is touched.
    R* const none = nullptr;
    const int64_t* const nothing = nullptr;
    lasd3<R>(&c.nl, &c.nr, &c.sqre, &c.k, none, none, &c.ldq, none, none, &c.ldu, none, &c.ldu2, none, &c.ldvt, none,
        &c.ldvt2, nothing, nothing, none, &info);
    EXPECT_EQ(info, -c.position);
    const std::string name = sizeof(R) == 4 ? "SLASD3" : "DLASD3";
    EXPECT_EQ(
        core::qor_test_last_warning(), name + ": argument " + std::to_string(c.position) + " has an illegal value");
  }
}

// A search among numbers that are none, or infinite, ends all the same.
TYPED_TEST(Merge, EndsForAnyInput) {
  using R = TypeParam;
  inputs in(7);
  const int64_t n = 7;
  for (const R bad : {std::numeric_limits<R>::quiet_NaN(), std::numeric_limits<R>::infinity()})
    for (int64_t at = 0; at < 2 * n; ++at)
      for (int64_t i = 1; i <= n; ++i) {
        // One element more than n in both, holding 7, so that their sum of 14 at the end shows
        // that nothing was written behind the vectors.
        std::vector<R> d(n), z(n), delta(n + 1, R(7)), work(n + 1, R(7));
        // The bad value takes each place of d and then of z: at = 9 puts it into z[2].
        fill(in, 0, d, z);
        (at < n ? d : z)[at % n] = bad;
        const R rho = 1;
        R sigma;
        int64_t info = 7;
        lasd4<R>(&n, &i, d.data(), z.data(), delta.data(), &rho, &sigma, work.data(), &info);
        // Either outcome is accepted, since no root is defined here; what counts is that the call
        // returns.
        EXPECT_TRUE(info == 0 || info == 1);
        EXPECT_EQ(delta[n] + work[n], 14);
      }
}

}  // namespace
}  // namespace qor::test
