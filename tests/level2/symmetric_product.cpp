/*
 * Checks products of a symmetric or Hermitian matrix with a vector, for full, packed and banded
 * storage. The first test compares every storage with a sum in wider precision, which holds
 * whatever the order of additions. Those after it rebuild the order in which blocks, pairs and
 * long sums are added, and ask for the same results down to the rounding. Some orders depend on
 * where y stands in memory and on the core's setting for reproducible bits; that setting outlives
 * a call, so the tests that change it put it back to 1. The last test adds up the products of
 * separate ranges of columns.
 */
#include "oracle.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {

using namespace test;

// Every storage against a wide sum. A Hermitian diagonal holds imaginary parts that must not count.
template<class T, class Call> void check(const char* name, const Call& call, int kind) {
  inputs in(kind);
  for (const char uplo : {'U', 'l'})
    for (const int64_t n : {0, 1, 2, 3, 4, 5, 7, 8, 9, 10, 13, 16, 19, 26, 39})
      for (const int64_t k : kind == 2 ? std::vector<int64_t>{0, 1, 2, 5, 12, 50} : std::vector<int64_t>{n})
        for (const int64_t incx : increments)
          for (const int64_t incy : {1, -2, 0}) {
            const triangle t = triangle_of(uplo);
            const matrix<T> a(in, n, n);
            // A band needs k + 1 rows, so k + 2 leaves one row that must not be read. Full storage
            // has such a row as well.
            const storage s = kind == 0              ? storage::full(t, n, n + 1)
                              : kind == 1            ? storage::packed(t, n)
                              : t == triangle::upper ? storage::band(n, 0, k, k + 2)
                                                     : storage::band(n, k, 0, k + 2);
            const auto array = s.array(a);
            stored_vector<T> x(in, n, incx), y(in, n, incy), old = y;
            // beta goes through zero, one and a drawn number as n grows. Where it is zero, y is
            // filled with NaN first, which would show in the result if the routine read y instead
            // of overwriting it.
            const T alpha = in.next<T>(), beta = n % 3 == 0 ? T{} : n % 3 == 1 ? T{1} : in.next<T>();
            if (is_zero(beta))
              for (int64_t i = 0; i < n; ++i) y[i] = not_a_number<T>();
            call(&uplo, &n, &k, &alpha, array.data(), &s.lda, x.x, &incx, &beta, y.x, &incy);
            wider<T> all{};  // what goes to a single element, if the increment is 0
            for (int64_t i = 0; i < n; ++i) {
              wider<T> sum{};
              for (int64_t j = 0; j < n; ++j) {
                // An element outside the held triangle is taken from its mirror image, conjugated
                // if complex. If neither place is held, the element lies outside the band and
                // counts as zero.
                const bool mirror = !s.holds(i, j);
                if (mirror && !s.holds(j, i)) continue;
                wider<T> e = widen(mirror ? a(j, i) : a(i, j));
                if constexpr (is_complex<T>) {
                  if (mirror) e = conj(e);
                  if (i == j) e.im = 0;
                }
                sum += e * widen(x[j]);
              }
              if (incy == 0) {
                all += widen(alpha) * sum;
                continue;
              }
              const wider<T> want = widen(alpha) * sum + (is_zero(beta) ? wider<T>{} : widen(beta) * widen(old[i]));
              ASSERT_TRUE(near(y[i], want, (n + 10) * epsilon<T>))
                  << name << ' ' << uplo << " n = " << n << ", k = " << k << ", row " << i << ", " << incx << ' '
                  << incy;
            }
            // From here on y is a single element that takes the products of all rows. With n = 0
            // there is no element to look at.
            if (incy != 0 || n == 0) continue;
            // Each row scales that same element, so beta goes in n times: for n = 5 the old value
            // is multiplied by beta to the fifth power. The bound below grows with n * n because n
            // sums of n products meet here.
            for (int64_t i = 0; i < n; ++i) old[0] = is_zero(beta) ? T{} : old[0] * beta;
            all += widen(old[0]);
            ASSERT_TRUE(near(y[0], all, (n * n + 10) * epsilon<T> * (1 + double(magnitude(all)))))
                << name << ' ' << uplo << n << ' ' << k;
          }
}

// Runs check on the three storages of one type, kinds 0, 1 and 2. The lambdas give full and packed
// routines the banded list of arguments and drop k, and for packed ones lda too; a banded routine
// fits as it is. The macro ends in a semicolon, so its uses have none.
#define CHECK(full, packed, banded, T)                                                                             \
  check<T>(                                                                                                        \
      #full,                                                                                                       \
      [](const char* u, const int64_t* n, const int64_t*, const T* al, const T* a, const int64_t* lda, const T* x, \
          const int64_t* ix, const T* be, T* y,                                                                    \
          const int64_t* iy) { qor_blas_ry4_##full(u, n, al, a, lda, x, ix, be, y, iy); },                         \
      0);                                                                                                          \
  check<T>(                                                                                                        \
      #packed,                                                                                                     \
      [](const char* u, const int64_t* n, const int64_t*, const T* al, const T* a, const int64_t*, const T* x,     \
          const int64_t* ix, const T* be, T* y,                                                                    \
          const int64_t* iy) { qor_blas_ry4_##packed(u, n, al, a, x, ix, be, y, iy); },                            \
      1);                                                                                                          \
  check<T>(#banded, qor_blas_ry4_##banded, 2);

TEST(SymmetricProduct, EveryStorage) {
  CHECK(xssymv, sspmv, ssbmv, float)
  CHECK(xdsymv, dspmv, dsbmv, double)
  CHECK(chemv, chpmv, chbmv, cfloat)
  CHECK(zhemv, zhpmv, zhbmv, cdouble)
}

// Full storage goes by four columns, the last ones singly: the long sums, where they begin and how they join. Long
// columns on 16 bytes may take another road. With `peel` rounds begin where y stands on 16 bytes.
template<class T, class Routine>
void check_order(const Routine& routine, const sum_order& block, const sum_order& lone, int offset = 0) {
  inputs in(9);
  for (const char uplo : {'U', 'L'})
    for (const int64_t n : {4, 9, 17, 22, 31, 50, 55, 64, 148}) {
      const bool upper = uplo == 'U';
      const matrix<T> a(in, n, n);
      const auto array = storage::full(triangle_of(uplo), n, n).array(a);
      // The extra elements in front move y away from the start of its array. For float, offsets 0
      // to 3 are the four places an element can have within 16 bytes. They are compared too, so
      // nothing may be written before y.
      const auto x = in.vector<T>(n), old = in.vector<T>(n + offset);
      auto y = old, all = old;
      T* const want = &all[offset];
      const T alpha = in.next<T>(), one{1};
      const int64_t inc = 1;
      routine(&uplo, &n, &alpha, array.data(), &n, x.data(), &inc, &one, &y[offset], &inc);
      for (int64_t j = 0, end; j < n; j = end) {
        // With n = 9 the columns go 0 to 3, 4 to 7, and then 8 alone.
        end = j + 4 <= n ? j + 4 : j + 1;
        // The rows of these columns outside the block on the diagonal: those above it in the upper
        // triangle, those beneath it in the lower.
        const int64_t first = upper ? 0 : end, rows = upper ? j : n - end;
        // Products that go down a column have alpha in them from the start, while mirrored ones
        // are summed first and the sum is multiplied by alpha. Moving alpha would change the
        // rounding.
        const auto product = [&](int64_t r, int64_t c) { return (alpha * x[c]) * a(r, c); };
        const auto mirrored = [&](int64_t r, int64_t c) { return conj(a(r, c)) * x[r]; };
        for (int64_t c = j; c < end; ++c)
          for (int64_t r = first; r < first + rows; ++r) want[r] = want[r] + product(r, c);
        for (int64_t r = j; r < end; ++r) {
          // Within the block a row takes its diagonal first, then its other held elements from
          // left to right, and its mirrored sum last.
          want[r] = want[r] + real(a(r, r)) * (alpha * x[r]);
          for (int64_t c = upper ? r + 1 : j; c < (upper ? end : r); ++c) want[r] = want[r] + product(r, c);
          T start{};
          const int64_t begin = upper ? j : r + 1;
          // The mirrored elements inside the block are the start of the long sum. The first is
          // assigned, not added to zero, since that would turn a negative zero into a positive
          // one.
          for (int64_t q = begin; q < (upper ? r : end); ++q)
            start = q == begin ? mirrored(q, r) : start + mirrored(q, r);
          want[r] = want[r] + alpha * naive_sum(
                                          end - j == 4 ? block : lone, rows,
                                          [&](int64_t q) { return mirrored(first + q, r); }, start,
                                          lead_of(&y[offset] + first));
        }
      }
      EXPECT_TRUE(same(y, all)) << uplo << n << ", offset " << offset;
    }
}
TEST(SymmetricProduct, SumsInOrder) {
  for (const int offset : {0, 1, 2, 3}) {
    sum_order block{4, 1, 4}, lone{4, 2, 8};
    {
      // Lives only to the end of this inner block. The check after it needs the usual setting
      // back, where rounds begin on alignment.
      const same_bits_everywhere setting;
      check_order<float>(qor_blas_ry4_xssymv, block, lone, offset);
    }
    block.peel = lone.peel = true;
    check_order<float>(qor_blas_ry4_xssymv, block, lone, offset);
  }
  check_order<double>(qor_blas_ry4_xdsymv, {2, 1, 2}, {2, 2, 8});
  check_order<cfloat>(qor_blas_ry4_chemv, {2, 1, 2}, {2, 1, 4});
  check_order<cdouble>(qor_blas_ry4_zhemv, {}, {});
}

// The sum of a banded column, all others being zero: after `apart` rows its rounds begin where y stands on 16 bytes,
// unless the core asks for the same bits everywhere.
template<class T, class Routine> void check_band(const Routine& routine, sum_order order, int64_t apart) {
  inputs in(12);
  const int64_t k = 13, n = 39, ld = k + 1, inc = 1;
  const T alpha = in.next<T>(), zero{};
  // From column k on, a column has all its k elements above the diagonal, so every sum here has
  // the same length.
  for (int64_t j = k; j < n; j += 2)
    for (const bool anywhere : {false, true}) {
      core::qor_test_set_reproducibility(anywhere ? 2 : 1);
      order.peel = !anywhere;
      std::vector<T> a(ld * n), y(n);
      auto x = in.vector<T>(n);
      for (int64_t i = 0; i < k; ++i) a[i + j * ld] = in.next<T>();
      // With x[j] zero, column j adds nothing to the rows above it, and its diagonal was left zero
      // too. All that reaches y[j] is the mirrored sum.
      x[j] = zero;
      routine("U", &n, &k, &alpha, a.data(), &ld, x.data(), &inc, &zero, y.data(), &inc);
      const auto product = [&](int64_t i) { return conj(a[i + j * ld]) * x[j - k + i]; };
      // Element i of the band column belongs to row j - k + i. With apart = 1, the product of row
      // j - 13 is the start and the other 12 form the long sum, whose rounds depend on where y[j -
      // 12] stands.
      const T sum = naive_sum<T>(
          order, k - apart, [&](int64_t i) { return product(apart + i); }, apart ? product(0) : zero,
          lead_of(&y[j - k + apart]));
      EXPECT_TRUE(same(y[j], alpha * sum)) << j << anywhere;
    }
  core::qor_test_set_reproducibility(1);
}
TEST(SymmetricProduct, BandedSumsBeginOnAlignment) {
  check_band<double>(qor_blas_ry4_dsbmv, {2, 1, 2}, 1);
  check_band<cfloat>(qor_blas_ry4_chbmv, {2, 1, 4}, 0);
}

// Packed real matrices go by pairs of columns, whatever else shares the work.
template<class T, class Routine>
void check_packed_pairs(const Routine& routine, const sum_order& pair, const sum_order& lone) {
  inputs in(10);
  for (const bool upper : {true, false})
    for (int64_t n = 1; n < 24; ++n) {
      const matrix<T> a(in, n, n);
      const auto array = storage::packed(upper ? triangle::upper : triangle::lower, n).array(a);
      const auto x = in.vector<T>(n), old = in.vector<T>(n);
      auto y = old, want = old;
      const T alpha = in.next<T>(), one{1};
      const int64_t inc = 1;
      routine(upper ? "U" : "L", &n, &alpha, array.data(), x.data(), &inc, &one, y.data(), &inc);
      for (int64_t j = 0; j + 2 <= n; j += 2) {
        // c is the column whose product is added first: the left one of the pair in the upper
        // triangle, the right one in the lower.
        const int64_t k = j + 1, first = upper ? 0 : j + 2, rows = upper ? j : n - first, c = upper ? j : k,
                      d = upper ? k : j;
        const T inner = upper ? a(j, k) : a(k, j), tj = alpha * x[j], tk = alpha * x[k], tc = alpha * x[c],
                td = alpha * x[d];
        const auto sum = [&](int64_t column, T start) {
          return naive_sum(pair, rows, [&](int64_t r) { return a(first + r, column) * x[first + r]; }, start);
        };
        // The element between the two diagonals starts one of the sums: that of the right column
        // in the upper triangle, that of the left column in the lower. The other sum starts from
        // zero.
        const T sj = sum(j, upper ? T{} : x[k] * inner), sk = sum(k, upper ? x[j] * inner : T{});
        for (int64_t r = first; r < first + rows; ++r)
          want[r] = r < first + rows / pair.block * pair.block ? (want[r] + tc * a(r, c)) + td * a(r, d)
                                                               : (tc * a(r, c) + td * a(r, d)) + want[r];
        // In the upper triangle the inner product joins row j after its diagonal and y have met;
        // in the lower one it joins the diagonal of row k before y does.
        want[j] = upper ? ((a(j, j) * tj + want[j]) + inner * tk) + alpha * sj : (a(j, j) * tj + want[j]) + alpha * sj;
        want[k] = upper ? (a(k, k) * tk + want[k]) + alpha * sk : ((a(k, k) * tk + inner * tj) + want[k]) + alpha * sk;
      }
      // An odd n leaves its last column alone. In the upper triangle it still has all rows above
      // it, in the lower one nothing but its diagonal.
      if (const int64_t j = n - 1; n % 2) {
        const T t = alpha * x[j];
        if (upper)
          for (int64_t r = 0; r < j; ++r) want[r] = want[r] + t * a(r, j);
        want[j] = a(j, j) * t + want[j];
        if (upper) want[j] = want[j] + alpha * naive_sum(lone, j, [&](int64_t r) { return a(r, j) * x[r]; }, T{});
      }
      EXPECT_TRUE(same(y, want)) << (upper ? 'U' : 'L') << n;
    }
}
TEST(SymmetricProduct, PackedPairsAddInOrder) {
  check_packed_pairs<float>(qor_blas_ry4_sspmv, {4, 1, 4}, {4, 2, 8});
  check_packed_pairs<double>(qor_blas_ry4_dspmv, {2, 1, 2}, {2, 2, 8});

  // The last of an odd number of columns has no sum below the diagonal: none that an infinite alpha would spoil.
  const double infinite = std::numeric_limits<double>::infinity(), a = 2, x = 3, zero = 0;
  // The only product is 2 * (infinity * 3), which is infinite. Adding alpha times an empty sum
  // would be infinity * 0 and make y NaN.
  const int64_t n = 1, inc = 1;
  double y = 1;
  qor_blas_ry4_dspmv("L", &n, &infinite, &a, &x, &inc, &zero, &y, &inc);
  EXPECT_EQ(y, infinite);
}

// One block of a packed Hermitian matrix: how each row and each mirrored sum adds up.
template<class T, class Routine>
void check_packed_block(const Routine& routine, int64_t inc, char uplo, const auto& rows) {
  inputs in(11);
  const int64_t n = 4;
  const matrix<T> a(in, n, n);
  const auto array = storage::packed(triangle_of(uplo), n).array(a);
  stored_vector<T> x(in, n, inc), y(in, n, inc), old = y;
  const T alpha = in.next<T>(), one{1};
  routine(&uplo, &n, &alpha, array.data(), x.x, &inc, &one, y.x, &inc);
  T t[4], d[4], zero{};
  for (int i = 0; i < 4; ++i) t[i] = alpha * x[i], d[i] = a(i, i).re * t[i];
  // p(r, c) is the product of a held element for its own row r. i(r, c) is the mirrored product of
  // the same element and belongs to row c, without alpha, which the formulas apply to the whole
  // sum.
  const auto p = [&](int r, int c) { return t[c] * a(r, c); };
  const auto i = [&](int r, int c) { return conj(a(r, c)) * x[r]; };
  // The caller's formula gives one row at a time, with brackets in the order of additions. It gets
  // a typed zero as well, because a sum with nothing in it is still multiplied by alpha and added.
  const T want[4] = {rows(0, old[0], d, p, i, alpha, zero), rows(1, old[1], d, p, i, alpha, zero),
      rows(2, old[2], d, p, i, alpha, zero), rows(3, old[3], d, p, i, alpha, zero)};
  for (int r = 0; r < 4; ++r) EXPECT_TRUE(same(T(y[r]), want[r])) << uplo << " row " << r << " increment " << inc;
}
TEST(SymmetricProduct, PackedHermitianBlocksAddInOrder) {
  check_packed_block<cfloat>(
      qor_blas_ry4_chpmv, 1, 'U', [](int r, auto y, auto d, auto p, auto i, auto alpha, auto zero) {
        if (r == 0) return ((((y + p(0, 1)) + p(0, 2)) + p(0, 3)) + d[0]) + alpha * zero;
        if (r == 1) return (((y + d[1]) + p(1, 2)) + p(1, 3)) + alpha * (zero + i(0, 1));
        if (r == 2) return ((y + d[2]) + p(2, 3)) + alpha * ((i(1, 2) + i(0, 2)) + zero);
        return (y + d[3]) + alpha * (((i(1, 3) + i(2, 3)) + i(0, 3)) + zero);
      });
  check_packed_block<cdouble>(
      qor_blas_ry4_zhpmv, 1, 'L', [](int r, auto y, auto d, auto p, auto i, auto alpha, auto zero) {
        if (r == 0) return (y + d[0]) + alpha * ((i(1, 0) + i(2, 0)) + i(3, 0));
        if (r == 1) return ((y + d[1]) + p(1, 0)) + alpha * (i(2, 1) + i(3, 1));
        if (r == 2) return (((y + p(2, 1)) + p(2, 0)) + d[2]) + alpha * i(3, 2);
        return ((((y + p(3, 1)) + p(3, 0)) + p(3, 2)) + d[3]) + alpha * zero;
      });
  check_packed_block<cdouble>(
      qor_blas_ry4_zhpmv, 2, 'L', [](int r, auto y, auto d, auto p, auto i, auto alpha, auto zero) {
        // With increment 2, rows 2 and 3 join the products of columns 0 and 1 before y comes in;
        // the contiguous case above adds them to y singly, column 1 first. Each name is used only
        // for its own row.
        const auto first = (p(2, 0) + p(2, 1)) + y, second = (p(3, 0) + p(3, 1)) + y;
        if (r == 0) return (y + d[0]) + alpha * ((i(1, 0) + i(2, 0)) + i(3, 0));
        if (r == 1) return ((d[1] + p(1, 0)) + y) + alpha * ((zero + i(2, 1)) + i(3, 1));
        if (r == 2) return (first + d[2]) + alpha * i(3, 2);
        return ((d[3] + p(3, 2)) + second) + alpha * zero;
      });
}

TEST(SymmetricProduct, PiecesAddUp) {
  inputs in(5);
  const int64_t n = 21, inc = 1;
  const matrix<double> a(in, n, n);
  const auto x = in.vector<double>(n);
  const double alpha = .3, zero = 0;
  for (const char uplo : {'U', 'L'}) {
    const auto array = storage::full(triangle_of(uplo), n, n).array(a);
    std::vector<double> whole(n), sum(n), part(n);
    qor_blas_ry4_xdsymv(&uplo, &n, &alpha, array.data(), &n, x.data(), &inc, &zero, whole.data(), &inc);
    // Ranges count from 1 and include their last column. The middle one, 10 to 9, is empty and
    // must add nothing, so the other two cover all 21 columns once.
    for (const auto& [first, last] : {std::pair<int64_t, int64_t>{1, 9}, {10, 9}, {10, 21}}) {
      const int64_t clear = 1;
      part.assign(n, 0);
      qor_blas_ry4_xdsymv_kernel(&uplo, &n, &first, &last, &alpha, array.data(), &n, x.data(), &clear, part.data());
      for (int64_t i = 0; i < n; ++i) sum[i] += part[i];
    }
    // Adding the pieces rounds in another order than the whole does, so they need only be near
    // each other.
    for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(near(sum[i], whole[i], 20 * epsilon<double>));
  }
}

}  // namespace
}  // namespace qor
