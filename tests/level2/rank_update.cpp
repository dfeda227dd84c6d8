/*
 * Checks the updates of a matrix by one or two vectors, general and triangular, by writing each
 * formula once more as plain loops and asking for the same results down to the rounding. Each
 * check is a template that takes the routine, draws its operands, runs the routine on one copy of
 * the array and the loops on another. Triangles are also held against wider precision, so that a
 * mistake shared by loops and routine still shows. The remaining tests cover columns left out for
 * a zero, NaN within a pair of columns, and an update done in pieces.
 */
#include "blas/level1/level1.h"
#include "oracle.h"
#include "qor_blas_level2.h"

namespace qor {
using namespace blas;

namespace {

using namespace test;

// Every element is made by one formula; complex products with a contiguous x join it as in AXPY.
template<class T, class Routine> void check_general(const char* name, const Routine& routine, bool conjugates) {
  inputs in(1);
  for (const int64_t m : {0, 1, 7, 20})
    for (const int64_t n : {0, 1, 6, 15})
      for (const int64_t incx : increments)
        for (const int64_t incy : increments) {
          const T alpha = in.next<T>();
          stored_vector<T> x(in, m, incx), y(in, n, incy);
          // Two rows of padding end every column. want starts as a copy of a and the whole arrays
          // are compared, so a write into the padding fails. It also keeps lda positive when m is
          // 0.
          const int64_t lda = m + 2;
          auto a = in.vector<T>(lda * n), want = a;
          // Only n = 15 reaches this. The expected loop still adds the zero products of column 9,
          // which for finite x changes no nonzero element, so a routine may leave the column out
          // or not.
          if (n > 9) y[9] = T{};
          for (int64_t j = 0; j < n; ++j) {
            const T t = alpha * (conjugates ? conj(y[j]) : y[j]);
            if (is_complex<T> && incx == 1) axpy(m, t, x.x, 1, want.data() + j * lda, 1);
            else
              for (int64_t i = 0; i < m; ++i) want[i + j * lda] = want[i + j * lda] + x[i] * t;
          }
          routine(&m, &n, &alpha, x.x, &incx, y.x, &incy, a.data(), &lda);
          ASSERT_TRUE(same(a, want)) << name << ", " << m << " x " << n << ", increments " << incx << ", " << incy;
        }
}

TEST(RankUpdate, General) {
  check_general<float>("sger", qor_blas_ry4_xsger, false);
  check_general<double>("dger", qor_blas_ry4_xdger, false);
  check_general<cfloat>("cgeru", qor_blas_ry4_xcgeru, false);
  check_general<cfloat>("cgerc", qor_blas_ry4_xcgerc, true);
  check_general<cdouble>("zgeru", qor_blas_ry4_xzgeru, false);
  check_general<cdouble>("zgerc", qor_blas_ry4_xzgerc, true);
}

// A zero in y leaves its column out, whatever x holds, among others and alone; only doubles take it like any number.
// So does a product with alpha that vanishes, where AXPY does the work.
template<class T, class Routine> void check_zero_columns(const Routine& routine, bool left_out) {
  const int64_t m = 1, inc = 1;
  // tiny is the smallest normal number, so tiny * tiny is zero after rounding although neither
  // factor is zero.
  const T one{1}, infinity{INFINITY}, tiny{std::numeric_limits<real_of<T>>::min()};
  for (const int64_t n : {2, 4, 8, 11}) {
    std::vector<T> a, y(n, T{1});
    y[n / 2] = T{};
    // Zero meets infinity once through x and once through alpha. Either way the product is NaN, so
    // the 5 in column n / 2 survives only if the column is left out.
    for (const auto& [alpha, x] : {std::pair{one, infinity}, {infinity, one}}) {
      a.assign(n, T{5});
      routine(&m, &n, &alpha, &x, &inc, y.data(), &inc, a.data(), &m);
      EXPECT_EQ(same(a[n / 2], T{5}), left_out);
      EXPECT_FALSE(same(a[0], T{5}));
    }
    a[0] = T{5}, y[0] = tiny;
    routine(&m, &n, &tiny, &infinity, &inc, y.data(), &inc, a.data(), &m);
    EXPECT_EQ(same(a[0], T{5}), left_out);
  }
}
TEST(RankUpdate, ZeroColumnsMeetInfinity) {
  check_zero_columns<float>(qor_blas_ry4_xsger, true);
  check_zero_columns<double>(qor_blas_ry4_xdger, false);
  check_zero_columns<cfloat>(qor_blas_ry4_xcgeru, true);
  check_zero_columns<cdouble>(qor_blas_ry4_xzgerc, true);
}

// Both updates of a triangle once more, an element at a time.
template<class T, class Scalar>
void update_once(const storage& s, int64_t n, Scalar alpha, stored_vector<T>& x, bool contiguous, std::vector<T>& a) {
  for (int64_t j = 0; j < n; ++j) {
    // The held rows of column j, read off the storage. With n = 5 and j = 2 the upper triangle
    // gives rows 0 to 2 (first 0, end 3), the lower one rows 2 to 4 (first 2, end 5).
    const int64_t first = s.holds(0, j) ? 0 : j, end = s.holds(n - 1, j) ? n : j + 1;
    const auto at = [&](int64_t i) -> T& { return a[s.offset(i, j)]; };
    const T t = alpha * conj(x[j]);
    const auto add = [&](int64_t from, int64_t to) {
      if (is_complex<T> && contiguous) axpy(to - from, t, x.x + from, 1, &at(from), 1);
      else
        for (int64_t i = from; i < to; ++i) at(i) = at(i) + x[i] * t;
    };
    if constexpr (!is_complex<T>) {
      if (!is_zero(x[j])) add(first, end);
    } else {
      // A Hermitian diagonal takes only the real part of its product, so the column is added in
      // two parts around it, one of which is empty in either triangle. The imaginary part is
      // cleared below even when x[j] is zero and nothing is added.
      if (!is_zero(x[j])) add(first, j), add(j + 1, end), at(j).re = (x[j] * t).re + at(j).re;
      at(j).im = 0;
    }
  }
}
template<class T>
void update_twice(const storage& s, bool upper, int64_t n, T alpha, stored_vector<T>& x, stored_vector<T>& y,
    bool contiguous, bool in_pairs, std::vector<T>& a) {
  // A column is passed over only if both x[j] and y[j] are zero. The bound on j lets callers ask
  // for the partner of the last column, which may not exist.
  const auto active = [&](int64_t j) { return j < n && (!is_zero(x[j]) || !is_zero(y[j])); };
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) {
      if (!s.holds(i, j)) continue;
      T& e = a[s.offset(i, j)];
      if constexpr (is_complex<T>)
        if (i == j) e.im = 0;
      if (!active(j)) continue;
      const T t = alpha * conj(y[j]), u = conj(alpha * x[j]);
      // j ^ 1 is the other column of the pair: 0 and 1, 2 and 3. An element is shared if its row
      // is held in both columns. That leaves out one diagonal element per pair: (1, 1) in the
      // upper triangle, since column 0 ends above it, and (0, 0) in the lower one, since column 1
      // begins beneath it.
      const bool shared = in_pairs && active(j ^ 1) && !(i == j && j % 2 == upper);  // by the two columns of a pair
      // The last column of an odd n has no partner, and in the lower triangle it is a diagonal
      // element alone. Its two equal products are made as one with 2 * alpha, which may round
      // unlike their sum.
      if (in_pairs && !upper && i == j && j % 2 == 0 && j + 1 == n) e += ((2 * alpha) * x[j]) * y[j];
      else
        e = (contiguous && !shared) || (is_complex<T> && i == j) ? e + x[i] * t + y[i] * u : e + (x[i] * t + y[i] * u);
      if constexpr (is_complex<T>)
        if (i == j) e.im = 0;
    }
}

// Rank one and two of a triangle, full and packed; what the other triangle holds stays.
template<class T, class Scalar, class One, class OnePacked, class Two, class TwoPacked>
void check_triangle(const One& one, const OnePacked& one_packed, const Two& two, const TwoPacked& two_packed) {
  inputs in(2);
  for (const char uplo : {'U', 'L'})
    for (int64_t n = 0; n <= 18; ++n)
      for (const int64_t incx : increments)
        for (const int64_t incy : {int64_t(1), int64_t(-2)}) {
          const triangle t = triangle_of(uplo);
          matrix<T> a(in, n, n);
          stored_vector<T> x(in, n, incx), y(in, n, incy);
          // Puts zeros at 3, 8 and 13, in odd and even columns, so that a pair can lose either of
          // its two columns.
          for (int64_t i = 3; i < n; i += 5) x[i] = y[i] = T{};
          const Scalar r = in.next<Scalar>();
          const T alpha = in.next<T>();
          const auto factor = [&] {
            if constexpr (is_complex<T>) return T{r, 0};
            else return r;
          }();
          for (const bool packed : {false, true}) {
            const storage s = packed ? storage::packed(t, n) : storage::full(t, n, n + 1);
            auto first = s.array(a), second = first;
            const auto old = first;
            packed ? one_packed(&uplo, &n, &r, x.x, &incx, first.data())
                   : one(&uplo, &n, &r, x.x, &incx, first.data(), &s.lda);
            packed ? two_packed(&uplo, &n, &alpha, x.x, &incx, y.x, &incy, second.data())
                   : two(&uplo, &n, &alpha, x.x, &incx, y.x, &incy, second.data(), &s.lda);
            auto once = old, twice = old;
            update_once(s, n, r, x, incx == 1, once);
            const bool contiguous = incx == 1 && incy == 1;
            // Only full real storage with both increments 1 is expected to go by pairs; elsewhere
            // update_twice treats every column by itself.
            update_twice(
                s, t == triangle::upper, n, alpha, x, y, contiguous, contiguous && !is_complex<T> && !packed, twice);
            ASSERT_TRUE(same(first, once) && same(second, twice)) << uplo << n << packed << incx << incy;
            std::vector<bool> touched(old.size());
            for (int64_t j = 0; j < n; ++j)
              for (int64_t i = 0; i < n; ++i) {
                if (!s.holds(i, j)) continue;
                touched[s.offset(i, j)] = true;
                // This second reference does not depend on any order of additions. It starts from
                // a itself, less the imaginary part of a Hermitian diagonal, and allows a few
                // units of rounding.
                wider<T> before = widen(a(i, j));
                if constexpr (is_complex<T>)
                  if (i == j) before.im = 0;
                const auto u = widen(x[i]), v = widen(y[i]), uj = conj(widen(x[j])), vj = conj(widen(y[j]));
                ASSERT_TRUE(near(first[s.offset(i, j)], before + widen(factor) * u * uj, 8 * epsilon<T>))
                    << uplo << n << packed;
                ASSERT_TRUE(near(second[s.offset(i, j)], before + widen(alpha) * u * vj + conj(widen(alpha)) * v * uj,
                    12 * epsilon<T>))
                    << uplo << n << packed;
                if constexpr (is_complex<T>)
                  if (i == j) { ASSERT_TRUE(first[s.offset(i, j)].im == 0 && second[s.offset(i, j)].im == 0); }
              }
            // Whatever no held element maps to, such as the other triangle, the padding and the
            // extra element at the end, must still be what array() put there.
            for (std::size_t i = 0; i < old.size(); ++i)
              if (!touched[i]) { ASSERT_TRUE(same(first[i], old[i]) && same(second[i], old[i])); }
          }
        }
}

TEST(RankUpdate, Triangles) {
  check_triangle<float, float>(qor_blas_ry4_xssyr, qor_blas_ry4_sspr, qor_blas_ry4_xssyr2, qor_blas_ry4_sspr2);
  check_triangle<double, double>(qor_blas_ry4_xdsyr, qor_blas_ry4_dspr, qor_blas_ry4_xdsyr2, qor_blas_ry4_dspr2);
  check_triangle<cfloat, float>(qor_blas_ry4_cher, qor_blas_ry4_chpr, qor_blas_ry4_cher2, qor_blas_ry4_chpr2);
  check_triangle<cdouble, double>(qor_blas_ry4_zher, qor_blas_ry4_zhpr, qor_blas_ry4_zher2, qor_blas_ry4_zhpr2);
}

// A column whose only number is a NaN counts as any other, so that its neighbour still takes its products as a sum.
template<class T, class Two> void check_pair_with_nan(const Two& two) {
  inputs in(4);
  const int64_t n = 12, inc = 1;
  const T alpha = in.next<T>();
  auto x = in.vector<T>(n), y = in.vector<T>(n), a = in.vector<T>(n * n), want = a;
  two("U", &n, &alpha, x.data(), &inc, y.data(), &inc, want.data(), &n);
  // Column 10 now has NaN in x and zero in y, and its partner is column 11. Were it taken for a
  // zero column, column 11 would add its products one after the other and could round differently.
  // Only rows 0 to 9 are compared, as row 10 takes in the NaN itself.
  x[n - 2] = not_a_number<T>(), y[n - 2] = 0;
  two("U", &n, &alpha, x.data(), &inc, y.data(), &inc, a.data(), &n);
  EXPECT_TRUE(same(&a[(n - 1) * n], &want[(n - 1) * n], n - 2));
}
TEST(RankUpdate, PairsHoldWithNaN) {
  check_pair_with_nan<float>(qor_blas_ry4_xssyr2);
  check_pair_with_nan<double>(qor_blas_ry4_xdsyr2);
}

// Pieces with an even number of columns give the bits of the whole update.
TEST(RankUpdate, PiecesMakeTheWhole) {
  inputs in(3);
  const int64_t n = 15, lda = 16, inc = 1;
  const double alpha = .7;
  const auto x = in.vector<double>(n), y = in.vector<double>(n), a = in.vector<double>(lda * n);
  for (const char uplo : {'U', 'L'}) {
    auto one = a, two = a, one_whole = a, two_whole = a;
    qor_blas_ry4_xdsyr(&uplo, &n, &alpha, x.data(), &inc, one_whole.data(), &lda);
    qor_blas_ry4_xdsyr2(&uplo, &n, &alpha, x.data(), &inc, y.data(), &inc, two_whole.data(), &lda);
    // The cuts fall on even columns, so no pair is split. The last piece has five columns, but its
    // odd one is also the odd one of the whole.
    for (const auto& [from, to] : {std::pair<int64_t, int64_t>{0, 4}, {4, 10}, {10, 15}}) {
      const bool upper = uplo == 'U';
      // An upper piece starts at row 0 and has `from` rows above its own triangle; a lower one
      // starts on the diagonal and has n - to rows beneath. Columns 4 to 9 thus give at = 64 and
      // outer = 4, or at = 68 and outer = 5, and x and y move along with the first row.
      const int64_t columns = to - from, outer = upper ? from : n - to, at = from * lda + (upper ? 0 : from),
                    start = upper ? 0 : from;
      qor_blas_ry4_xdsyr_in_thread(&uplo, &columns, &alpha, x.data() + start, &inc, one.data() + at, &lda, &outer);
      qor_blas_ry4_xdsyr2_in_thread(
          &uplo, &columns, &alpha, x.data() + start, &inc, y.data() + start, &inc, two.data() + at, &lda, &outer);
    }
    EXPECT_TRUE(same(one, one_whole));
    EXPECT_TRUE(same(two, two_whole));
  }
}

}  // namespace
}  // namespace qor
