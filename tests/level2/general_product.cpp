// GEMV, GBMV and GEM2V against plain loops that add in the same order, bit for bit, and against wider precision.
#include "blas/level1/level1.h"
#include "oracle.h"
#include "qor_blas_level2.h"
#include "qor_core_blas.h"

namespace qor {
using namespace blas;

namespace {
using namespace test;

// Overloads that choose a routine by the type of their argument; its value is ignored, so callers
// write gemv_of(T{}). The last letter completes the name of the GEM2V routine: u for the real
// types, c for the complex ones, whose second product conjugates the matrix.
#define FUNCTIONS(p, T, c)                                      \
  constexpr auto gemv_of(T) { return qor_blas_ry4_x##p##gemv; } \
  constexpr auto core_gemv_of(T) { return qor_blas_##p##gemv; } \
  constexpr auto gbmv_of(T) { return qor_blas_ry4_##p##gbmv; }  \
  constexpr auto gem2v_of(T) { return qor_blas_ry4_##p##gem2v##c; }
FUNCTIONS(s, float, u)
FUNCTIONS(d, double, u)
FUNCTIONS(c, cfloat, c)
FUNCTIONS(z, cdouble, c)
#undef FUNCTIONS

template<class T> T term(transposition op, T a, T x) { return (op == transposition::conjugated ? conj(a) : a) * x; }
template<class T> void scale_old(T beta, stored_vector<T>& y) {
  // Zero and one are cases of their own, not shortcuts. NaN * 0 would stay NaN, and a complex
  // product with 1 can turn a negative zero into a positive one, which a comparison of bits would
  // notice.
  for (int64_t k = 0; k < y.n; ++k) y[k] = is_zero(beta) ? T{} : is_one(beta) ? y[k] : y[k] * beta;
}
// With beta = 0 the old y must not be read.
template<class T> stored_vector<T> old_y(inputs& in, int64_t n, int64_t inc, T beta) {
  stored_vector<T> y(in, n, inc);
  // Any result formed from an old element would then be NaN and differ from the expected one.
  if (is_zero(beta))
    for (int64_t k = 0; k < n; ++k) y[k] = not_a_number<T>();
  return y;
}

// alpha times the sum of column j and rows first .. end-1 of x; GEMV forms it before it adds it to y.
template<class T>
T scaled_dot(
    transposition op, const matrix<T>& a, int64_t j, int64_t first, int64_t end, T alpha, stored_vector<T>& x) {
  if constexpr (std::is_same_v<T, double>) {
    // Even and odd rows, counted from first, are summed apart, and each sum is multiplied by alpha
    // before the two meet. alpha * (even + odd) could round differently.
    double even = 0, odd = 0;
    for (int64_t i = first; i < end; ++i) ((i - first) % 2 ? odd : even) += a(i, j) * x[i];
    return alpha * even + alpha * odd;
  } else {
    // Four real sums; single precision keeps even and odd rows apart.
    using R = real_of<T>;
    const int lanes = std::is_same_v<R, float> ? 2 : 1;
    R rr[2] = {}, ir[2] = {}, ri[2] = {}, ii[2] = {};
    for (int64_t i = first; i < end; ++i) {
      const int l = int((i - first) % lanes);
      const T p = a(i, j), q = x[i];
      // The four kinds of real product are kept in sums of their own. Signs come in afterwards, so
      // the same sums serve the plain and the conjugated product.
      rr[l] += p.re * q.re, ir[l] += p.im * q.re, ri[l] += p.re * q.im, ii[l] += p.im * q.im;
    }
    T part[2];
    for (int l = 0; l < 2; ++l)
      part[l] = op == transposition::transposed ? T{rr[l] - ii[l], ir[l] + ri[l]} : T{rr[l] + ii[l], ri[l] - ir[l]};
    return alpha * (lanes == 2 ? part[0] + part[1] : part[0]);
  }
}

template<class T>
void expect_gemv(transposition op, const matrix<T>& a, T alpha, stored_vector<T> x, T beta, stored_vector<T> y,
    const stored_vector<T>& got) {
  // The vectors come by value: y is the state before the call and is turned into the expected
  // result here, while the caller's copy stays as it was.
  const bool unit = x.inc == 1 && y.inc == 1;
  scale_old(beta, y);
  if (op == transposition::none) {
    // Rows don't affect one another, so they can be taken one by one, whatever way the kernel goes
    // through the matrix. What counts is the order in which the columns reach a given y[i].
    for (int64_t i = 0; i < a.m; ++i) {
      if constexpr (std::is_same_v<T, cdouble>) {
        // Products with the real and the imaginary parts of x are summed apart in groups of 4, 2 and 1 columns.
        for (int64_t j = 0, size; j < a.n; j += size) {
          // Seven columns go as 4, 2 and 1, and y[i] is brought up to date after each group.
          size = a.n - j >= 4 ? 4 : a.n - j >= 2 ? 2 : 1;
          T p, q;
          for (int64_t c = j; c < j + size; ++c) {
            // by_re + by_im is e * t, split by the two parts of t. Alpha is multiplied into x
            // first, not into the finished sum.
            const T t = x[c] * alpha, e = a(i, c), by_re{e.re * t.re, e.im * t.re}, by_im{-e.im * t.im, e.re * t.im};
            // The first column of a group starts the sums; nothing is added to a zero.
            p = c == j ? by_re : p + by_re, q = c == j ? by_im : q + by_im;
          }
          // The old y joins the imaginary sums first in a group of four, but the real sums first
          // in the smaller groups.
          y[i] = size == 4 ? p + (q + y[i]) : (p + y[i]) + q;
        }
      } else
        for (int64_t j = 0; j < a.n; ++j) y[i] = y[i] + a(i, j) * (x[j] * alpha);
    }
  } else
    for (int64_t j = 0; j < a.n; ++j) {
      if constexpr (std::is_same_v<T, float>) {
        // Columns go in fours, and beside counts those left over. With n = 7, columns 0 to 3 are
        // among four, 4 stands by itself, 5 is second of a pair if y is contiguous, and 6 stands
        // by itself again.
        const int64_t beside = j - a.n / 4 * 4;
        const auto& order = beside < 0 ? among_four : y.inc == 1 && beside == 1 ? second_of_pair : by_itself;
        // The product of row 0 is handed over apart as the start of the sum, and the remaining m -
        // 1 follow in the given order. This needs at least one row.
        const float dot =
            naive_sum<float>(order.s, a.m - 1, [&](int64_t k) { return a(k + 1, j) * x[k + 1]; }, a(0, j) * x[0]);
        y[j] = dot * alpha + y[j];
      } else if (unit) y[j] = scaled_dot(op, a, j, 0, a.m, alpha, x) + y[j];
      else
        for (int64_t row = 0; row < a.m; row += 1000)
          y[j] = scaled_dot(op, a, j, row, std::min(a.m, row + 1000), alpha, x) + y[j];
    }
  EXPECT_TRUE(same(got.storage, y.storage))
      << "op " << int(op) << ", " << a.m << " x " << a.n << ", increments " << x.inc << ", " << y.inc;
}

template<class T> void check_gemv(inputs& in, int64_t m, int64_t n, int64_t incx, int64_t incy, T alpha, T beta) {
  const matrix<T> a(in, m, n);
  // The leading dimension is one or two more than m, so a routine that stepped from column to
  // column by m would read the wrong elements.
  const storage where = storage::general(m, n, m + 1 + (n & 1));
  const std::vector<T> array = where.array(a);
  // Lower case must work like upper case. The letter x stands for one that is neither N nor T, and
  // is expected to act as C does.
  for (const char letter : {'N', 'n', 'T', 't', 'C', 'x'}) {
    const transposition op = same_letter(letter, 'N')                     ? transposition::none
                             : same_letter(letter, 'T') || !is_complex<T> ? transposition::transposed
                                                                          : transposition::conjugated;
    const bool none = op == transposition::none;
    stored_vector<T> x(in, none ? n : m, incx), y = old_y(in, none ? m : n, incy, beta), got = y;
    gemv_of(T{})(&letter, &m, &n, &alpha, array.data(), &where.lda, x.x, &incx, &beta, got.x, &incy);
    expect_gemv(op, a, alpha, x, beta, y, got);
    // The comparison above fixes the order of the additions, this one the value itself, from the
    // definition and in wider precision. It is limited to beta = 1 because the old y enters
    // unscaled.
    if (is_one(beta))
      for (int64_t k = 0; k < y.n; ++k) {
        wide_sum<T> want;
        for (int64_t l = 0; l < x.n; ++l)
          want.add(none ? a(k, l) : op == transposition::conjugated ? conj(a(l, k)) : a(l, k), x[l]);
        EXPECT_TRUE(near(got[k], want.value * widen(alpha) + widen(y[k]), want.bound(alpha, x.n)));
      }
  }
}

template<class T> class GeneralProduct : public ::testing::Test {};
using precisions = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(GeneralProduct, precisions);

TYPED_TEST(GeneralProduct, FullAddsInItsOrder) {
  const same_bits_everywhere setting;
  using T = TypeParam;
  inputs in;
  // Contiguous vectors are tried at each size, other increments in about a third of the cases.
  // Beta is 1 unless m is a multiple of 3; then it is 0 for odd m, as at 3, and random for even m,
  // as at 6.
  for (int64_t m = 1; m <= 40; ++m)
    for (const int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 11, 13, 16, 27, 40})
      for (const int64_t incx : increments)
        for (const int64_t incy : increments)
          if ((m + n + incx + incy) % 3 == 0 || (incx == 1 && incy == 1))
            check_gemv<T>(in, m, n, incx, incy, in.next<T>(), m % 3 ? T{1} : m % 2 ? T{} : in.next<T>());
  // These sizes lie around the blocks of 1000 rows used for strided vectors: just under one,
  // exactly one, one row over, and two and a half.
  for (const int64_t m : {999, 1000, 1001, 2500})
    for (const int64_t inc : increments)
      check_gemv<T>(in, m, 5, inc, inc, in.next<T>(), T{1}), check_gemv<T>(in, 5, m, inc, 1, in.next<T>(), T{});
}

// GBMV, element by element. Rows and columns are counted from 0; the band of column j is first .. end-1.
template<class T>
void check_gbmv(
    inputs& in, char letter, int64_t m, int64_t n, int64_t kl, int64_t ku, int64_t incx, int64_t incy, T beta) {
  const matrix<T> a(in, m, n);
  // One place more per column than the kl + ku + 1 that the band needs, so that the leading
  // dimension can't be mistaken for the width.
  const storage band = storage::band(n, kl, ku, kl + ku + 2);
  const std::vector<T> array = band.array(a);
  const transposition op = same_letter(letter, 'N')                     ? transposition::none
                           : same_letter(letter, 'T') || !is_complex<T> ? transposition::transposed
                                                                        : transposition::conjugated;
  const bool none = op == transposition::none;
  const T alpha = in.next<T>();
  stored_vector<T> x(in, none ? n : m, incx), y = old_y(in, none ? m : n, incy, beta), got = y;
  gbmv_of(T{})(&letter, &m, &n, &kl, &ku, &alpha, array.data(), &band.lda, x.x, &incx, &beta, got.x, &incy);

  scale_old(beta, y);
  // With m = 5, kl = 1 and ku = 2, column 3 holds rows 1 to 4. Far to the right of a flat matrix
  // the end falls below the beginning: column 9 would run from 7 to 5, and holds nothing.
  const auto first = [&](int64_t j) { return std::max<int64_t>(0, j - ku); };
  const auto end = [&](int64_t j) { return std::min(m, j + kl + 1); };
  const auto product = [&](int64_t i, int64_t j) { return term(op, a(i, j), x[i]); };
  const auto add = [&](int64_t j, T dot) { y[j] = y[j] + dot * alpha; };
  const auto lone = [&](int64_t j) {
    // A complex element of 16 bytes is double precision; its conjugated columns have an order of
    // their own.
    const sum_order order = op == transposition::conjugated && sizeof(T) == 16 ? one_by_one : by_itself.of<T>();
    add(j, naive_sum<T>(order, end(j) - first(j), [&](int64_t k) { return product(first(j) + k, j); }));
  };
  // Columns before c1 may be cut off by the top of the matrix, those from c2 on by the bottom, and
  // those between hold the whole band. A 10 x 10 matrix with kl = 2 and ku = 3 has c1 = 3 and c2 =
  // 8: columns 3 to 7 have six rows each. The outer max keeps the ranges in order when the band is
  // too wide for a middle part.
  const int64_t c1 = std::min(n, ku), c2 = std::max(std::min(m, n) - kl, c1);
  if (none) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = first(j); i < end(j); ++i) y[i] = y[i] + a(i, j) * (x[j] * alpha);
  } else if (incx == 1 && incy == 1) {
    int64_t j = 0;
    // Pairs don't reach across the borders c1 and c2, so each of the three ranges may leave one
    // column over.
    for (const int64_t stop : {c1, c2, n}) {
      for (; j + 2 <= stop; j += 2) {
        // The pair shares the rows that both columns hold. For kl = 2 and ku = 3, columns 3 and 4
        // hold rows 0 to 5 and 1 to 6, so they share 1 to 5; row 0 is column 3's alone and row 6
        // column 4's. With a single diagonal nothing is shared, hence the max.
        const int64_t from = first(j + 1), common = std::max<int64_t>(0, end(j) - from);
        const bool above = first(j) < from && first(j) < end(j), below = end(j + 1) > end(j);
        // The extra row above starts the first column's sum, whereas the extra row below is added
        // last to the second's. The two places aren't interchangeable once rounding counts.
        add(j, naive_sum<T>(
                   first_of_pair.of<T>(), common, [&](int64_t k) { return product(from + k, j); },
                   above ? product(first(j), j) : T{}));
        const T dot = naive_sum<T>(second_of_pair.of<T>(), common, [&](int64_t k) { return product(from + k, j + 1); });
        add(j + 1, below ? dot + product(end(j), j + 1) : dot);
      }
      if (j < stop) lone(j++);
    }
  } else
    for (int64_t j = 0; j < n; ++j) {
      const int64_t rows = end(j) - first(j);
      if (j < c1 || j >= c2) lone(j);
      else {
        // In a whole column with strided vectors, neighbouring rows are added to each other first,
        // and those sums are then added up. A row left over at the end comes last.
        const T dot = naive_sum<T>(first_of_pair.of<T>(), rows / 2,
            [&](int64_t k) { return product(first(j) + 2 * k, j) + product(first(j) + 2 * k + 1, j); });
        add(j, rows % 2 ? dot + product(end(j) - 1, j) : dot);
      }
    }
  EXPECT_TRUE(same(got.storage, y.storage)) << letter << ", " << m << " x " << n << ", diagonals " << kl << " and "
                                            << ku << ", increments " << incx << ", " << incy;
}

TYPED_TEST(GeneralProduct, BandedAddsInItsOrder) {
  using T = TypeParam;
  inputs in;
  for (int round = 0; round < 6000; ++round) {
    // Every third round keeps to at most three diagonals on either side, as wide bands would
    // otherwise prevail among random shapes. The limit may exceed a small matrix, which is
    // allowed.
    const int64_t m = in.integer(1, 45), n = in.integer(1, 45), kl = in.integer(0, round % 3 ? m - 1 : 3),
                  ku = in.integer(0, round % 3 ? n - 1 : 3);
    // Odd rounds give both vectors the same increment; even rounds let them differ, through a
    // slower cycle for y.
    const int64_t incx = increments[round / 4 % 4], incy = round % 2 ? incx : increments[round / 16 % 4];
    check_gbmv<T>(in, "NntTcx"[round % 6], m, n, kl, ku, incx, incy,
        round % 5 == 0   ? T{}
        : round % 5 == 1 ? in.next<T>()
                         : T{1});
  }
}

// The increments stand in the order x1, x2, y1, y2. x1 and y2 have n elements, x2 and y1 have m.
template<class T> void check_gem2v(inputs& in, int64_t m, int64_t n, const int64_t (&inc)[4], T beta) {
  const matrix<T> a(in, m, n);
  const storage where = storage::general(m, n, m + 1);
  const std::vector<T> array = where.array(a);
  const T alpha = in.next<T>();
  stored_vector<T> x1(in, n, inc[0]), x2(in, m, inc[1]), y1 = old_y(in, m, inc[2], beta),
                                                         y2 = old_y(in, n, inc[3], beta), got1 = y1, got2 = y2;
  gem2v_of(T{})(
      &m, &n, &alpha, array.data(), &where.lda, x1.x, &inc[0], x2.x, &inc[1], &beta, got1.x, &inc[2], got2.x, &inc[3]);

  scale_old(beta, y1), scale_old(beta, y2);
  const bool unit = inc[0] == 1 && inc[1] == 1 && inc[2] == 1 && inc[3] == 1, complex = is_complex<T>;
  // Fused means that both products are formed in one pass over the matrix. Real types do so when
  // the four increments are 1; single complex does so below 200 columns, whatever the increments;
  // double complex doesn't.
  const bool fused = complex ? sizeof(T) == 8 && n < 200 : unit;
  for (int64_t j = 0; j < n; ++j) {
    const auto product = [&](int64_t i) { return conj(a(i, j)) * x2[i]; };
    const T t = alpha * x1[j];
    T sum;
    if (!fused) {
      // Without fusion, the result must equal that of a separate axpy and dot for each column, so
      // those kernels themselves give the expected bits.
      axpy(m, t, array.data() + j * where.lda, 1, y1.x, inc[2]);
      sum = dot<is_complex<T>>(m, array.data() + j * where.lda, 1, x2.x, inc[1]);
    } else {
      for (int64_t i = 0; i < m; ++i) y1[i] = y1[i] + t * a(i, j);
      // The last column of an odd number has no partner and adds in another order: with n = 5,
      // column 4 does so and columns 0 to 3 don't.
      if constexpr (is_complex<T>) sum = naive_sum<T>(j == n - 1 && n % 2 ? first_of_pair.c : among_four.c, m, product);
      else {
        // Rows that fill no register join its first lane.
        constexpr int lanes = 16 / sizeof(T);
        std::vector<T> part(lanes);
        // Single precision has four lanes, double two. With 7 rows in single precision, rows 0 to
        // 3 go to lanes 0 to 3, and rows 4, 5 and 6 join lane 0.
        for (int64_t i = 0; i < m; ++i) part[i < m / lanes * lanes ? i % lanes : 0] += product(i);
        sum = joined(join::pairs, part);
      }
    }
    y2[j] = y2[j] + sum * alpha;
  }
  EXPECT_TRUE(same(got1.storage, y1.storage)) << "y1, " << m << " x " << n << ", unit increments: " << unit;
  EXPECT_TRUE(same(got2.storage, y2.storage)) << "y2, " << m << " x " << n << ", unit increments: " << unit;
}

TYPED_TEST(GeneralProduct, TwoVectorsAddInTheirOrder) {
  using T = TypeParam;
  inputs in;
  for (int64_t m = 1; m <= 40; ++m)
    for (const int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 23})
      for (const int64_t inc : increments)
        check_gem2v<T>(in, m, n, {inc, inc, m % 2 ? inc : 1, inc}, m % 3 ? T{1} : m % 2 ? T{} : in.next<T>());
  // Single complex changes its manner at 200 columns, so one size on each side and the border
  // itself are tried, with contiguous and with mixed increments.
  for (const int64_t n : {199, 200, 201})
    check_gem2v<T>(in, 9, n, {1, 1, 1, 1}, T{1}), check_gem2v<T>(in, 9, n, {1, -1, 2, 1}, T{1});
}

// An increment of 0 makes one element of a vector, which takes all that the others would.
TYPED_TEST(GeneralProduct, OneElementTakesAllTerms) {
  using T = TypeParam;
  inputs in;
  const int64_t zero = 0, one = 1, m = 13, n = 11, below = 3, above = 4, ld = below + above + 1;
  const matrix<T> a(in, m, n);
  const auto full = storage::general(m, n, m).array(a), banded = storage::band(n, below, above, ld).array(a);
  const std::vector<T> x = in.vector<T>(m);
  const T alpha = in.next<T>(), beta{1};
  // The flag does two things: it transposes the band product, and it gives x2 an increment of 0 in
  // the other routine, so that x[0] stands for each of its elements.
  for (const bool transposed : {false, true}) {
    T of_band = in.next<T>(), by_columns = in.next<T>(), by_rows = in.next<T>();
    // The order of the additions isn't prescribed here, so the sums are formed in wider precision
    // and compared within a tolerance.
    wider<T> want = widen(of_band), all = widen(by_columns), others = widen(by_rows);
    gbmv_of(T{})(transposed ? "T" : "N", &m, &n, &below, &above, &alpha, banded.data(), &ld, x.data(), &one, &beta,
        &of_band, &zero);
    gem2v_of(T{})(&m, &n, &alpha, full.data(), &m, x.data(), &one, x.data(), transposed ? &zero : &one, &beta,
        &by_columns, &zero, &by_rows, &zero);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        const wider<T> e = widen(alpha) * widen(a(i, j));
        if (i >= j - above && i <= j + below) want += e * widen(x[transposed ? i : j]);
        all += e * widen(x[j]);
        // The second product conjugates the matrix. It runs over all rows and columns, because y2
        // is one element as well.
        others += widen(alpha) * widen(conj(a(i, j))) * widen(x[transposed ? 0 : i]);
      }
    EXPECT_TRUE(near(of_band, want, 200 * epsilon<T>)) << transposed;
    EXPECT_TRUE(near(by_columns, all, 500 * epsilon<T>));
    EXPECT_TRUE(near(by_rows, others, 500 * epsilon<T>));
  }
}

// Its factors are joined as those of eight neighbours would be.
TYPED_TEST(GeneralProduct, OneElementIsScaledInLanes) {
  using T = TypeParam;
  inputs in;
  const int64_t zero = 0, one = 1, n = 11;
  // With alpha zero, only the scaling by beta remains. The matrix and x aren't read, which is why
  // the single element unit can stand for both.
  const T start = in.next<T>(), beta = in.next<T>(), alpha{}, unit{1};
  const auto times = [beta](T v, int factors) {
    for (; factors > 0; --factors) v = v * beta;
    return v;
  };
  // Eleven factors of beta fall due in each case and just their grouping differs. In double
  // precision two lanes take four factors each, start * beta^4 and 1 * beta^4; their product has
  // eight, and the last three follow one by one.
  const T pair = times(start, 4) * times(unit, 4), four = times(unit, 2);
  // Single precision spreads eight factors over four lanes of two and adds three singly. Single
  // complex takes eight in two lanes, two more in two lanes, then one. Double complex multiplies
  // eleven times in a row.
  const T want = std::is_same_v<T, float>    ? times((times(start, 2) * four) * (four * four), 3)
                 : std::is_same_v<T, double> ? times(pair, 3)
                 : std::is_same_v<T, cfloat> ? times(times(pair, 1) * times(unit, 1), 1)
                                             : times(start, 11);
  T y = start;
  gbmv_of(T{})("N", &n, &n, &zero, &zero, &alpha, &unit, &one, &unit, &one, &beta, &y, &zero);
  EXPECT_TRUE(same(std::vector{y}, std::vector{want}));
}

// Two columns at a time, neighbouring rows add to it in lanes of their own.
TEST(SingleComplex, OneElementTakesRowsInLanes) {
  inputs in;
  const int64_t m = 5, n = 3, zero = 0, one = 1;
  const cfloat alpha{1, 0}, beta{1, 0};
  const matrix<cfloat> a(in, m, n);
  const auto x = in.vector<cfloat>(m);
  cfloat y = in.next<cfloat>(), others[3] = {}, want = y;
  // Columns 0 and 1 go together, and column 2 is left for a pass of its own.
  for (const int64_t j : {0, 2}) {
    const int64_t end = std::min(j + 2, n);
    // The old value travels in lane 0 with rows 0 and 2, while rows 1 and 3 gather in lane 1 from
    // zero. Row 4 has no neighbour and is added after the lanes are joined. The next pass starts
    // from that total.
    cfloat lanes[2] = {want, {}};
    for (int64_t i = 0; i < 4; ++i)
      for (int64_t c = j; c < end; ++c) lanes[i % 2] += x[c] * a(i, c);
    want = lanes[0] + lanes[1];
    for (int64_t c = j; c < end; ++c) want += x[c] * a(4, c);
  }
  qor_blas_ry4_cgem2vc(
      &m, &n, &alpha, a.element.data(), &m, x.data(), &one, x.data(), &one, &beta, &y, &zero, others, &one);
  EXPECT_TRUE(same(std::vector{y}, std::vector{want}));
}

// Matrices beyond the caches are read in another manner, to the same bits.
TYPED_TEST(GeneralProduct, LargeMatricesAddInTheSameOrder) {
  const same_bits_everywhere setting;
  using T = TypeParam;
  inputs in;
  // Just over 16 MiB of elements: 13983 rows of 150 doubles make 16779600 bytes. The 2 makes up
  // for the rows that the divisions round away.
  const int64_t n = 150, m = (16 << 20) / sizeof(T) / n + 2;
  check_gemv<T>(in, m, n, 1, 1, in.next<T>(), in.next<T>());
  check_gemv<T>(in, m, n, 2, -1, in.next<T>(), in.next<T>());
  check_gem2v<T>(in, m, n, {1, 1, 1, 1}, in.next<T>());
  // With m - 1 diagonals below and 3 above, the band holds nearly the whole matrix, so its storage
  // is as large as the full one's.
  for (const char letter : {'N', 'T', 'C'}) check_gbmv<T>(in, letter, m, n, m - 1, 3, 1, 1, in.next<T>());
}

// Nothing is read or written that the scalars make superfluous.
TYPED_TEST(GeneralProduct, ScalarsDecideWhatIsTouched) {
  using T = TypeParam;
  // Zero is negative here, since a routine must know it by value and not by its bits.
  const T nan = not_a_number<T>(), zero{-0.0f}, one{1}, two{2};
  const int64_t m = 3, none = 0, inc = 1, k = 1;
  // Each array of 9 serves as a 3 x 3 matrix, as band storage with one diagonal on either side,
  // and as x. Where it is filled with NaN, using an element would show in the result.
  const std::vector<T> untouched(9, nan), ones(9, one);
  const auto all = [&](int64_t n, const T& alpha, const T& beta, const std::vector<T>& given, const std::vector<T>& y) {
    std::vector<std::vector<T>> results(4, y);
    gemv_of(T{})("N", &m, &n, &alpha, given.data(), &m, given.data(), &inc, &beta, results[0].data(), &inc);
    gbmv_of(T{})("T", &m, &n, &k, &k, &alpha, given.data(), &m, given.data(), &inc, &beta, results[1].data(), &inc);
    gem2v_of(T{})(&m, &n, &alpha, given.data(), &m, given.data(), &inc, given.data(), &inc, &beta, results[2].data(),
        &inc, results[3].data(), &inc);
    return results;
  };
  for (const auto& y : all(none, one, zero, untouched, ones)) EXPECT_TRUE(same(y, ones));
  for (const auto& y : all(m, zero, one, untouched, ones)) EXPECT_TRUE(same(y, ones));
  // The vectors have three elements, so the other six show that nothing is scaled beyond their
  // end.
  for (const auto& y : all(m, zero, two, untouched, ones))
    EXPECT_TRUE(same(y, std::vector<T>{two, two, two, one, one, one, one, one, one}));
  for (const auto& y : all(m, zero, zero, untouched, untouched))
    EXPECT_TRUE(same(y, std::vector<T>{{}, {}, {}, nan, nan, nan, nan, nan, nan}));
  // An alpha of NaN isn't zero and must reach the result, even though the data are plain ones.
  for (const auto& y : all(m, nan, one, ones, ones)) EXPECT_TRUE(y[0] != y[0] && y[2] != y[2]);
  // With no rows or no columns, the routine must return before it looks at alpha, beta or an
  // array, since these pointers are null.
  T* const nowhere = nullptr;
  for (const char letter : {'N', 'T'})
    for (const int64_t diagonals : {0, 1, 9})  // on either side: each width has a way of its own
      for (const auto& [rows, columns] : {std::pair{none, m}, {m, none}})
        gbmv_of(T{})(&letter, &rows, &columns, &diagonals, &diagonals, nowhere, nowhere, &m, nowhere, &inc, nowhere,
            nowhere, &inc);
}

// Without a wish for the same bits everywhere, single precision lets its rounds begin on 16 bytes: of the last column
// that shares a pass, or of x. Rows of y before such a place take eight columns in two chains.
TEST(SinglePrecision, RoundsBeginOnAlignment) {
  inputs in(8);
  const int64_t inc = 1;
  const float alpha = in.next<float>(), one = 1;
  // Four floats fill 16 bytes, so four offsets bring the vector to every place between two
  // boundaries.
  for (int offset = 0; offset < 4; ++offset)
    for (const int64_t m : {1, 4, 5, 7, 8, 12, 13, 30})
      for (const int64_t n : {3, 7, 8, 13}) {
        // An odd n adds a row of padding, so that the columns' places relative to 16 bytes vary
        // too.
        const int64_t lda = m + n % 2;
        const auto a = in.vector<float>(lda * n), v = in.vector<float>(m + 4), w = in.vector<float>(n + 4);
        const float* const x = &v[offset];
        auto transposed = w, plain = v, want = w;
        qor_blas_ry4_xsgemv("T", &m, &n, &alpha, a.data(), &lda, x, &inc, &one, transposed.data(), &inc);
        for (int64_t j = 0; j < n; ++j) {
          const int64_t beside = j - n / 4 * 4;
          const bool alone = n % 4 == 1 || beside == 2;
          sum_order order = (beside < 0 ? among_four : beside == 1 && !alone ? second_of_pair : by_itself).s;
          order.peel = true;
          const float* const column = &a[j * lda];
          // The first product again stands apart, so alignment is judged one element further on.
          // Column 3 can speak for the later groups of four: four columns on is 4 * lda floats, a
          // multiple of 16 bytes, so the place within 16 bytes is the same.
          const float dot = naive_sum<float>(
              order, m - 1, [&](int64_t k) { return column[k + 1] * x[k + 1]; }, column[0] * x[0],
              lead_of(beside < 0 ? &a[3 * lda] + 1 : x + 1));
          want[j] = dot * alpha + want[j];
        }
        EXPECT_TRUE(same(transposed, want)) << m << " x " << n << ", offset " << offset;

        float* const y = &plain[offset];
        auto rows = v;
        // Rows are set apart only if at least four more follow them. With a lead of 3, five rows
        // are too few and go in plain order, while seven are enough.
        const int64_t lead = m < lead_of(y) + 4 ? 0 : lead_of(y);
        qor_blas_ry4_xsgemv("N", &m, &n, &alpha, a.data(), &lda, w.data(), &inc, &one, y, &inc);
        for (int64_t i = 0; i < m; ++i) {
          float& r = rows[offset + i];
          const auto term = [&](int64_t j) { return w[j] * alpha * a[i + j * lda]; };
          int64_t j = 0;
          // The first four terms are added to the row one after another; the next four are summed
          // among themselves and added as one. Columns beyond the last eight, and the rows after
          // the lead, go singly.
          for (; i < lead && j + 8 <= n; j += 8)
            r = r + term(j) + term(j + 1) + term(j + 2) + term(j + 3) +
                (term(j + 4) + term(j + 5) + term(j + 6) + term(j + 7));
          for (; j < n; ++j) r = r + term(j);
        }
        EXPECT_TRUE(same(plain, rows)) << m << " x " << n << ", offset " << offset;
      }
}
// Only its first rows are apart, however many follow and wherever x stands.
TEST(SinglePrecision, StridedFactorsGiveTheSameRows) {
  inputs in(9);
  const int64_t m = 1010, n = 137, inc = 1, two = 2;
  const float alpha = in.next<float>(), one = 1;
  const auto a = in.vector<float>(m * n), x = in.vector<float>(n), y = in.vector<float>(m + 1);
  std::vector<float> apart(2 * n);
  // The same factors two places apart, with zeros between them, so that a routine ignoring the
  // increment would give other rows.
  for (int64_t j = 0; j < n; ++j) apart[2 * j] = x[j];
  auto contiguous = y, strided = y;
  qor_blas_ry4_xsgemv("N", &m, &n, &alpha, a.data(), &m, x.data(), &inc, &one, &contiguous[1], &inc);
  qor_blas_ry4_xsgemv("N", &m, &n, &alpha, a.data(), &m, apart.data(), &two, &one, &strided[1], &inc);
  EXPECT_TRUE(same(strided, contiguous));
}

// Sums in double complex precision begin with the first product, so that a zero keeps its sign.
TEST(TransposedProduct, BeginsWithItsFirstTerm) {
  const int64_t one = 1;
  // The first products give an imaginary sum of -0, which alpha = 1 - 0i and the old y of -0
  // preserve. A sum begun at +0 would have ended in +0. The negative zero in alpha is needed as
  // well, since 0 * 0 added to -0 would lose the sign.
  const cdouble a{1, 0}, x{-0., -0.}, alpha{1, -0.}, beta{1, 0};
  cdouble y = x;
  qor_blas_ry4_xzgemv("T", &one, &one, &alpha, &a, &one, &x, &one, &beta, &y, &one);
  EXPECT_TRUE(same(y, cdouble{0, -0.}));
}

TYPED_TEST(GeneralProduct, IsReachedThroughTheCore) {
  using T = TypeParam;
  const std::vector<T> a{{1}, {2}, {3}, {4}, {5}, {6}}, x{{1}, {10}, {100}};
  std::vector<T> y{{7}, {8}};
  const int64_t m = 3, n = 2, inc = 1;
  const T alpha{-1}, beta{1};
  // This entry takes the length of the word as a last argument, 9 for "Transpose", whose first
  // letter decides. The columns give 1 + 20 + 300 = 321 and 4 + 50 + 600 = 654; such small
  // integers are exact in each precision, so the order of adding doesn't matter.
  core_gemv_of(T{})("Transpose", &m, &n, &alpha, a.data(), &m, x.data(), &inc, &beta, y.data(), &inc, 9);
  EXPECT_TRUE(same(y, std::vector<T>{{7 - 321}, {8 - 654}}));
}

}  // namespace
}  // namespace qor
