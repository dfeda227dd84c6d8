/*
 * Checks products and solutions with triangular bands in four precisions. One check measures them
 * against sums in wider precision; another rebuilds each result through band_by_terms, addition by
 * addition, and demands the same bits. A product is rebuilt from the untouched vector, whereas a
 * solution is rebuilt in place and must follow the order of solving, because each result reads
 * earlier ones. Bands too large for the caches are compared with a small part of themselves, and a
 * vector with increment 0 has a test of its own.
 */
#include "oracle.h"
#include "qor_blas_level1.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {

using namespace test;

// The product against a wide sum; the solution, multiplied again, against the right-hand side.
template<class T, class Multiply, class Solve> void check(const Multiply& multiply, const Solve& solve) {
  inputs in(1);
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', 'T', 'C'})
      for (const char diag : {'N', 'U'})
        for (const int64_t n : {0, 1, 2, 5, 8, 19, 40, 70, 140, 300})
          for (const int64_t k : {0, 1, 2, 9, 24})
            for (const int64_t incx : n > 100 ? std::vector<int64_t>{1, -2}
                                              : std::vector<int64_t>(std::begin(increments), std::end(increments))) {
              const triangle t = triangle_of(uplo);
              matrix<T> a(in, n, n);
              // A row has at most k elements beside the diagonal, each scaled by .5 / (k + 1), so
              // the factors add up to less than .5 and solutions stay small. For k = 9 they come
              // to 9 * .05 = .45.
              for (int64_t j = 0; j < n; ++j)
                for (int64_t i = 0; i < n; ++i)
                  a(i, j) = i == j ? T{1} + a(i, j) * real_of<T>(.3) : a(i, j) * real_of<T>(.5 / (k + 1));
              // The leading dimension is one more than the k + 1 rows that a band needs, so the
              // two cannot be confused unnoticed.
              const storage s = t == triangle::upper ? storage::band(n, 0, k, k + 2) : storage::band(n, k, 0, k + 2);
              const auto array = s.array(a, diag == 'U');
              // With no diagonals beside a unit one there is nothing to read, and null makes a
              // read fault.
              const T* const stored = k == 0 && diag == 'U' ? nullptr : array.data();
              // Gives zero outside the band and in the opposite triangle, so the sums below can
              // run over i - k to i + k for either letter.
              const auto op = [&](int64_t i, int64_t j) -> wider<T> {
                if (i == j && diag == 'U') return wider<T>{1};
                const int64_t r = trans == 'N' ? i : j, c = trans == 'N' ? j : i;
                if (!s.holds(r, c)) return {};
                return trans == 'C' ? conj(widen(a(r, c))) : widen(a(r, c));
              };
              stored_vector<T> x(in, n, incx), product = x, solution = x;
              multiply(&uplo, &trans, &diag, &n, &k, stored, &s.lda, product.x, &incx);
              solve(&uplo, &trans, &diag, &n, &k, stored, &s.lda, solution.x, &incx);
              for (int64_t i = 0; i < n; ++i) {
                wider<T> sum{}, again{};
                for (int64_t j = std::max<int64_t>(0, i - k); j < std::min(n, i + k + 1); ++j)
                  sum += op(i, j) * widen(x[j]), again += op(i, j) * widen(solution[j]);
                const auto where = [&] {
                  return std::string{uplo, trans, diag} + " n = " + std::to_string(n) + ", k = " + std::to_string(k) +
                         ", row " + std::to_string(i);
                };
                ASSERT_TRUE(near(product[i], sum, 20 * epsilon<T>)) << "product " << where() << ", " << incx;
                ASSERT_TRUE(near(T{}, again - widen(x[i]), 60 * epsilon<T>)) << "solution " << where() << ", " << incx;
              }
            }
}

// Chosen by the type of the argument. There are none for real types, so calls must stay inside if
// constexpr.
constexpr auto dotu_of(cfloat) { return qor_blas_ry4_xcdotu; }
constexpr auto dotu_of(cdouble) { return qor_blas_ry4_xzdotu; }
constexpr auto dotc_of(cfloat) { return qor_blas_ry4_xcdotc; }
constexpr auto dotc_of(cdouble) { return qor_blas_ry4_xzdotc; }

// Every result once more, term by term in its order. Rows beside the diagonal are numbered as in the matrix.
template<class T> struct band_by_terms {
  char uplo, trans, diag;
  int64_t n, k;
  // Both are references: the caller's matrix and vector must outlive the object, and in a solution
  // x is the very vector being filled.
  const matrix<T>& a;
  stored_vector<T>& x;  // old elements of a product; of a solution, those solved already
  bool solves;

  static constexpr bool single = std::is_same_v<real_of<T>, float>;
  bool up() const { return uplo == 'U'; }
  bool plain() const { return trans == 'N'; }
  T at(int64_t i, int64_t j) const { return trans == 'C' ? conj(a(i, j)) : a(i, j); }
  // The rows of column j beside the diagonal, end excluded, cut off at the matrix. For n = 10 and
  // k = 3, column 1 of an upper band has only row 0, and column 8 of a lower one only row 9.
  int64_t first(int64_t j) const { return up() ? std::max<int64_t>(0, j - k) : j + 1; }
  int64_t end(int64_t j) const { return up() ? j : std::min(n, j + k + 1); }

  // Long complex bands take a column at a time through operations on vectors.
  bool by_vectors() const {
    // These limits must match those of the routines, because the two ways round differently. The
    // complex sizes in check_order lie on both sides of them: 63 and 64, 127 and 128, 255 and 256,
    // and around 1000 with 500.
    const bool vast = n > 1000 && k > 500;
    if (!is_complex<T>) return false;
    if (solves) return n >= 64 && !vast && !(single && plain() && n < 256);
    return single ? !up() && !vast && (!plain() || n >= 64) : n >= 128 && !(up() && plain());
  }

  T result(int64_t i) const {
    // In a solution x[i] is still the right-hand side, from which the terms are taken before the
    // division. In a product this is the diagonal term.
    const T own = diag == 'U' || solves ? x[i] : at(i, i) * x[i];
    const T sum = plain() ? row(i, own) : column(i, own);
    return solves && diag == 'N' ? quotient(sum, at(i, i)) : sum;
  }
  // The index into x is given apart from the element, since a transposed result takes element (r,
  // i) with x[r].
  T signed_term(int64_t i, int64_t j, int64_t of) const { return solves ? -(at(i, j) * x[of]) : at(i, j) * x[of]; }

  // The columns reach row i in the order of the sweep; in a lower product the
  // lower-numbered of two whole columns is first.
  T row(int64_t i, T sum) const {
    // A product starts beside the diagonal and moves away; a solution starts with the farthest
    // column, which is solved first.
    const int64_t step = solves ? up() ? -1 : 1
                         : up() ? 1
                                : -1,
                  near = up() ? i + 1 : i - 1, far = up() ? std::min(n - 1, i + k) : std::max<int64_t>(0, i - k);
    std::vector<int64_t> columns;
    for (int64_t j = solves ? far : near; up() ? j > i && j <= far : j < i && j >= far; j += step) columns.push_back(j);
    // Pairs of whole columns are counted down from n - k - 1. For n = 10, k = 3 and i = 7 the
    // columns 6, 5, 4 become 5, 6, 4; for i = 6 the columns 5, 4, 3 become 5, 3, 4. The extra step
    // of c keeps a swapped column from being swapped again.
    if (!solves && !up() && x.inc == 1 && !by_vectors())
      for (std::size_t c = 0; c + 1 < columns.size(); ++c)
        if (columns[c] < n - k && (n - k - 1 - columns[c]) % 2 == 0) std::swap(columns[c], columns[c + 1]), ++c;
    for (const int64_t j : columns)
      sum = by_vectors() ? one_part_after_the_other(sum, i, j) : sum + signed_term(i, j, j);
    return sum;
  }
  T one_part_after_the_other(T y, int64_t i, int64_t j) const {
    if constexpr (is_complex<T>) {
      // Real and imaginary products join y one by one, so each addition is rounded by itself, and
      // the increment decides which imaginary one is first.
      const T t = solves ? -x[j] : x[j], e = a(i, j);
      // The last row of a column with an odd number of rows is left over and gets an ordinary
      // complex product.
      if (x.inc == 1 && single && i == end(j) - 1 && (end(j) - first(j)) % 2) return y + t * e;
      const auto re = (y.re + t.re * e.re) - t.im * e.im;
      return {re, x.inc == 1 ? (y.im + t.re * e.im) + t.im * e.re : (y.im + t.im * e.re) + t.re * e.im};
    }
    // Real types never take this way, but the function is compiled for them too.
    return y;
  }

  T column(int64_t i, T own) const {
    const int64_t from = first(i), to = end(i), rows = to - from;
    const auto sum = [&](const sum_order& order, int64_t from, int64_t to, T start) {
      return naive_sum<T>(order, to - from, [&](int64_t q) { return signed_term(from + q, i, from + q); }, start);
    };
    if constexpr (is_complex<T>)
      if (by_vectors()) {
        T dot;
        // The dot product wants the lowest address, which with a negative increment belongs to the
        // last row. An empty column passes x.x instead, as from can be n, past the last element.
        const int64_t one = 1, lowest = x.inc > 0 || rows == 0 ? from : to - 1;
        const T *const band = a.element.data() + from + i * n, *const segment = rows ? &x[lowest] : x.x;
        (trans == 'C' ? dotc_of(T{}) : dotu_of(T{}))(&dot, &rows, band, &one, segment, &x.inc);
        return solves ? own - dot : dot + own;
      }
    const sum_order lone = is_complex<T> && !single && (trans == 'C' || x.inc != 1) ? one_by_one : by_itself.of<T>();
    if (x.inc != 1) {  // away from the diagonal in a product, towards it in a solution
      const auto term = [&](int64_t q) {
        const int64_t r = up() != solves ? to - 1 - q : from + q;
        return signed_term(r, i, r);
      };
      if (!is_complex<T> || solves) return naive_sum<T>(lone, rows, term, own);
      // Two neighbouring terms are added before they join the sum, and an odd one comes last: with
      // 5 rows the order is 0 + 1, 2 + 3, then 4.
      const T twos = naive_sum<T>(
          single ? sum_order{1, 2, 4} : one_by_one, rows / 2, [&](int64_t q) { return term(2 * q) + term(2 * q + 1); },
          own);
      return rows % 2 ? twos + term(rows - 1) : twos;
    }
    // Columns that hold the whole band go in pairs, from the first one that the sweep meets.
    const int64_t whole = std::max<int64_t>(0, n - k), turn = solves ? up() ? i - std::min(n, k) : whole - 1 - i
                                                              : up() ? n - 1 - i
                                                                     : i;
    if (turn < 0 || turn >= whole / 2 * 2 || k == 0) return sum(lone, from, to, own);
    const sum_order& order = (turn % 2 ? second_of_pair : first_of_pair).of<T>();
    if (!solves) return sum(order, from, to, own);
    // Two columns of a pair share k - 1 rows, and each has one row to itself. For k = 3 in an
    // upper band, columns 3 and 4 have rows 0 to 2 and 1 to 3. Row 3 is the first solution of the
    // pair, so the second takes it last.
    if (turn % 2)
      return up() ? sum(one_by_one, to - 1, to, sum(order, from, to - 1, own))
                  : sum(one_by_one, from, from + 1, sum(order, from + 1, to, own));
    // The first of the pair has its farthest row to itself: an upper band adds it after the shared
    // rows, a lower one before them.
    return up() ? sum(one_by_one, from, from + 1, sum(order, from + 1, to, own))
                : sum(order, from, to - 1, sum(one_by_one, to - 1, to, own));
  }
};

template<class T, class Multiply, class Solve> void check_order(const Multiply& multiply, const Solve& solve) {
  inputs in(2);
  // Some bands are wider than the matrix, such as {3, 5}, and n - k is odd in some and even in
  // others, so that whole columns pair off with and without a rest.
  std::vector<std::pair<int64_t, int64_t>> sizes{{1, 0}, {2, 1}, {3, 5}, {7, 0}, {7, 1}, {8, 2}, {9, 2}, {2, 3}, {4, 3},
      {10, 3}, {11, 3}, {5, 4}, {13, 4}, {12, 5}, {13, 5}, {9, 6}, {16, 6}, {6, 7}, {15, 7}, {16, 7}, {20, 9}, {27, 10},
      {40, 17}, {40, 40}};
  if (is_complex<T>)
    sizes.insert(sizes.end(), {{63, 9}, {64, 9}, {65, 1}, {129, 2}, {130, 3}, {127, 12}, {128, 13}, {255, 6}, {256, 6},
                                  {1000, 501}, {1001, 500}, {1001, 501}});
  for (const auto& [n, k] : sizes) {
    matrix<T> a(in, n, n);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i)
        a(i, j) = i == j ? T{1} + a(i, j) * real_of<T>(.3) : a(i, j) * real_of<T>(.5 / (k + 1));
    for (const char uplo : {'U', 'L'})
      for (const char diag : {'N', 'U'}) {
        const storage s = uplo == 'U' ? storage::band(n, 0, k, k + 1) : storage::band(n, k, 0, k + 1);
        const auto array = s.array(a, diag == 'U');
        for (const char trans : {'N', 'T', 'C'})
          for (const int64_t incx : increments) {
            // The largest orders run only with a stored diagonal and without the increments -1 and
            // 2, to save time.
            if (n > 300 && (diag == 'U' || incx == -1 || incx == 2)) continue;
            stored_vector<T> x(in, n, incx), product = x, solution = x, multiplied = x, solved = x;
            multiply(&uplo, &trans, &diag, &n, &k, array.data(), &s.lda, product.x, &incx);
            solve(&uplo, &trans, &diag, &n, &k, array.data(), &s.lda, solution.x, &incx);
            for (int64_t i = 0; i < n; ++i)
              multiplied[i] = band_by_terms<T>{uplo, trans, diag, n, k, a, x, false}.result(i);
            // An upper plain band and a lower transposed one are solved from the end, the others
            // from the start, so that result finds its earlier solutions in place. Products need
            // no such order, as x does not change.
            for (int64_t q = 0; q < n; ++q) {
              const int64_t i = (uplo == 'U') == (trans == 'N') ? n - 1 - q : q;
              solved[i] = band_by_terms<T>{uplo, trans, diag, n, k, a, solved, true}.result(i);
            }
            const std::string where = std::string{uplo, trans, diag} + " n = " + std::to_string(n) +
                                      ", k = " + std::to_string(k) + ", incx = " + std::to_string(incx);
            ASSERT_TRUE(same(product.storage, multiplied.storage)) << "product " << where;
            ASSERT_TRUE(same(solution.storage, solved.storage)) << "solution " << where;
          }
      }
  }
}

TEST(TriangularBand, Single) { check<float>(qor_blas_ry4_stbmv, qor_blas_ry4_stbsv); }
TEST(TriangularBand, Double) { check<double>(qor_blas_ry4_dtbmv, qor_blas_ry4_dtbsv); }
TEST(TriangularBand, SingleComplex) { check<cfloat>(qor_blas_ry4_ctbmv, qor_blas_ry4_ctbsv); }
TEST(TriangularBand, DoubleComplex) { check<cdouble>(qor_blas_ry4_ztbmv, qor_blas_ry4_ztbsv); }

// A band that no cache holds is read in another manner, to the same bits: where the sweep begins, a part of it gives
// the same results.
template<class T, class Multiply, class Solve> void check_far(const Multiply& multiply, const Solve& solve) {
  inputs in(3);
  // n makes the band just larger than 16 MiB: for double 2097152 / 70 + 2 = 29961 columns of 71
  // elements. The part has 280 columns.
  const int64_t k = 70, lda = k + 1, n = (16 << 20) / sizeof(T) / k + 2, part = 4 * k, one = 1;
  std::vector<T> a = in.vector<T>(n * lda);
  for (T& v : a) v = v * real_of<T>(.5 / k);
  const std::vector<T> x = in.vector<T>(n);
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', 'T', 'C'})
      for (const bool solves : {false, true}) {
        // The direction in which the routine sweeps; a solution goes against the product with the
        // same letters.
        const bool ascending = (trans == 'N') == ((uplo == 'U') != solves);
        const int64_t skipped = ascending ? 0 : n - part;
        // The part lies where the sweep begins, at the last 280 columns when it goes down, so both
        // runs start on the same elements.
        std::vector<T> whole = x, small(x.begin() + skipped, x.begin() + skipped + part);
        const auto run = [&](const auto& routine) {
          routine(&uplo, &trans, "U", &n, &k, a.data(), &lda, whole.data(), &one);
          routine(&uplo, &trans, "U", &part, &k, a.data() + skipped * lda, &lda, small.data(), &one);
        };
        solves ? run(solve) : run(multiply);
        // Near the cut a product of the part lacks terms from beyond it, so the k + 1 = 71 results
        // there are left out and 209 are compared.
        const int64_t first = ascending ? 0 : k + 1, count = part - k - 1;
        ASSERT_TRUE(same(std::vector<T>(small.begin() + first, small.begin() + first + count),
            std::vector<T>(whole.begin() + skipped + first, whole.begin() + skipped + first + count)))
            << uplo << trans << (solves ? " solution" : " product");
      }
}

TEST(TriangularBand, FromMemory) {
#define CHECK(p, T) check_far<T>(qor_blas_ry4_##p##tbmv, qor_blas_ry4_##p##tbsv);
  QOR_FOR_ALL(CHECK)
#undef CHECK
}

// An increment of 0 makes one element of the vector, which every diagonal element divides.
TEST(TriangularBand, OneElementIsDividedByTheWholeDiagonal) {
  const int64_t n = 5, none = 0, lda = 1;
  // The five divisors multiply to 2 * 4 * 2i * 8 * -2i = 256, and 512 + 256i divided by that is 2
  // + i. They are powers of two, apart from sign and i, so either direction of the sweep gives the
  // exact value.
  const cdouble a[] = {{2, 0}, {4, 0}, {0, 2}, {8, 0}, {0, -2}};
  for (const char* letters : {"UNN", "LNN", "UTN", "LTN"}) {
    cdouble x = {512, 256};
    qor_blas_ry4_ztbsv(letters, letters + 1, letters + 2, &n, &none, a, &lda, &x, &none);
    EXPECT_TRUE(x == (cdouble{2, 1})) << letters;
  }
}

TEST(TriangularBand, EveryTermHasItsTurn) {
#define CHECK(p, T) check_order<T>(qor_blas_ry4_##p##tbmv, qor_blas_ry4_##p##tbsv);
  QOR_FOR_ALL(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
