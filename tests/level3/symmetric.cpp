// SYRK, HERK, SYR2K, HER2K, SYMM, HEMM and GEMMT against plain sums in wider precision. What a routine may not read
// holds NaN, and what it may not write must keep it.
#include "core/test_control.h"
#include "qor_blas_gemm.h"
#include "qor_blas_symmetric.h"
#include "support/values.h"

namespace qor {
namespace {

// A column-major matrix with two more rows of storage than it uses. Everything starts as NaN and
// only the m by n part is then filled, so a routine that strays into the gap between columns
// spoils its result. With m = 3, ld is 5 and element (1, 2) is data[11].
template<class T> struct matrix {
  int64_t rows, ld;
  std::vector<T> data;
  // The data member uses ld for its size, so ld must stay declared before it. With n = 0 the
  // vector is empty, and with m = 0 ld is still 2, a valid leading dimension.
  matrix(test::inputs& in, int64_t m, int64_t n) : rows(m), ld(m + 2), data(ld * n, test::not_a_number<T>()) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) (*this)(i, j) = in.next<T>();
  }
  T& operator()(int64_t i, int64_t j) { return data[i + j * ld]; }
  const T& operator()(int64_t i, int64_t j) const { return data[i + j * ld]; }
};

// op(X)(i, j) in the wider precision.
template<class T> test::wider<T> element(const matrix<T>& x, char trans, int64_t i, int64_t j) {
  // For T and C the indices are swapped here, so callers pass the position in op(X), not the one
  // in storage.
  return test::widen(trans == 'N' ? x(i, j) : trans == 'T' ? x(j, i) : conj(x(j, i)));
}

// Drops the imaginary part, as a Hermitian routine must do with the diagonal it reads. Real values
// pass through unchanged.
template<class W> W real_only(W x) {
  if constexpr (is_complex<W>) x.im = 0;
  return x;
}

// Includes the empty matrix and sizes next to powers of two, such as 31, 32 and 33, where a split
// into blocks leaves nothing, one row or almost a whole block.
constexpr int64_t orders[] = {0, 1, 2, 3, 4, 5, 7, 8, 16, 17, 31, 32, 33, 64, 65, 97, 130, 260};

// Runs update(c) on a square matrix whose other triangle is NaN, and compares with want(i, j, old).
template<class T, class Update, class Want>
void check_triangle(char uplo, int64_t n, int64_t depth, bool hermitian, const std::string& name, const Update& update,
    const Want& want) {
  // C comes from a generator of its own, so its values don't depend on how many the caller has
  // drawn for A and B.
  test::inputs in{7};
  matrix<T> c(in, n, n);
  // The diagonal belongs to both triangles, so it is compared with want and never filled with NaN.
  const auto stored = [&](int64_t i, int64_t j) { return uplo == 'U' ? i <= j : i >= j; };
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (!stored(i, j)) c(i, j) = test::not_a_number<T>();
  // Copied after the NaNs are in place and before the update: want needs the old values, and the
  // untouched triangle is compared with this copy. That only works because test::same takes a NaN
  // as equal to a NaN.
  const matrix<T> old = c;
  update(c);
  // The error allowed grows with the number of products in an element. The 2 leaves room for the
  // scaling and the addition of C, and keeps the bound above zero when depth is 0: 32 epsilon
  // there, 176 epsilon for depth 9.
  const double bound = 16 * test::epsilon<T> * double(depth + 2);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) {
      // A failed assertion leaves only this function, so the caller's loops go on with their next
      // case.
      if (stored(i, j))
        ASSERT_TRUE(test::near(c(i, j), want(i, j, test::widen(old(i, j))), bound)) << name << " at " << i << ", " << j;
      else ASSERT_TRUE(test::same(c(i, j), old(i, j))) << name << ": wrote beyond its triangle";
      // Exactly zero, not merely near it: rounding must leave nothing in the imaginary part of a
      // Hermitian diagonal.
      ASSERT_TRUE(!hermitian || i != j || imag(c(i, j)) == 0) << name;
    }
}

template<class T> T some(double re, double im = 0.5) {
  if constexpr (is_complex<T>) return {real_of<T>(re), real_of<T>(im)};
  else return T(re);
}

// Labels a failure: "syrk", 'U', 'N', 5 and 9 give "syrk UN 5x9". The letters and numbers are
// whatever the caller finds useful, so some callers pass a position in place of sizes.
std::string name_of(const char* routine, char a, char b, int64_t n, int64_t k) {
  return std::string(routine) + ' ' + a + b + ' ' + std::to_string(n) + 'x' + std::to_string(k);
}

// S is the type of both scalars of the one-matrix update, and of beta in the two-matrix update.
// For Hermitian updates it is real while T is complex. The alpha of the two-matrix update is a T
// in both cases.
template<class T, bool Hermitian, class S, class Syrk, class Syr2k>
void check_rank_updates(const char* name, Syrk syrk, Syr2k syr2k) {
  using W = test::wider<T>;
  // The only letter besides N tried here: T for symmetric updates, C for Hermitian ones.
  // check_letters covers the other spelling.
  const char turned = Hermitian ? 'C' : 'T';
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', turned})
      for (const int64_t n : orders)
        for (const int64_t k : {0, 1, 4, 9, 100}) {
          // Orders 130 and 260 run with k = 9 alone, which limits the cost of the plain sums: they
          // take n * n * k steps for a full square.
          if (n > 100 && k != 9) continue;
          test::inputs in;
          // op(A) and op(B) are n by k, so the stored shape turns around with trans. B is drawn
          // after A from the same generator and so holds other values.
          const matrix<T> a = trans == 'N' ? matrix<T>(in, n, k) : matrix<T>(in, k, n),
                          b = trans == 'N' ? matrix<T>(in, n, k) : matrix<T>(in, k, n);
          // The right factor takes the opposite letter. For N, dot adds x(i, l) * y(j, l), with y
          // conjugated if Hermitian. Otherwise it adds x(l, i) * y(l, j), with x conjugated if
          // Hermitian.
          const char other = trans != 'N' ? 'N' : turned;
          const auto dot = [&](const matrix<T>& x, const matrix<T>& y, int64_t i, int64_t j) {
            W sum{};
            for (int64_t l = 0; l < k; ++l) sum += element(x, trans, i, l) * element(y, other, l, j);
            return sum;
          };
          for (const double beta_value : {0.0, 1.0, -0.75}) {
            // Zero and one get no imaginary part, so that they stay the special values they are
            // meant to be. With a complex S the third beta is -0.75 + 0.5i.
            const S alpha = some<S>(1.25),
                    beta = beta_value == 0 || beta_value == 1 ? some<S>(beta_value, 0) : some<S>(beta_value);
            // What is left of the old C before the products are added. The imaginary part of a
            // Hermitian diagonal doesn't count as input, though C is drawn with one. A zero beta
            // gives a plain zero without using the old value.
            const auto kept = [&](int64_t i, int64_t j, W old) {
              if (Hermitian && i == j && !(k == 0 && beta_value == 1)) old = real_only(old);
              return is_zero(beta) ? W{} : test::widen(beta) * old;
            };
            // With k = 0 and beta = 1 BLAS returns at once and leaves C as it was, including
            // imaginary parts on the diagonal. check_triangle would reject those for a Hermitian
            // update, so this case is left out.
            if (k || beta_value != 1)
              check_triangle<T>(
                  uplo, n, k, Hermitian, name_of(name, uplo, trans, n, k),
                  [&](matrix<T>& c) {
                    syrk(&uplo, &trans, &n, &k, &alpha, a.data.data(), &a.ld, &beta, c.data.data(), &c.ld);
                  },
                  [&](int64_t i, int64_t j, W old) { return kept(i, j, old) + test::widen(alpha) * dot(a, a, i, j); });
            // Complex even for the Hermitian update: the second product takes its conjugate. With
            // 1.25 + 0.5i on one and 1.25 - 0.5i on the other, the imaginary parts on the diagonal
            // cancel.
            const T factor = some<T>(1.25);
            if (k || beta_value != 1)
              check_triangle<T>(
                  uplo, n, 2 * k, Hermitian, name_of(name, uplo, trans, n, k) + " with two",
                  [&](matrix<T>& c) {
                    syr2k(&uplo, &trans, &n, &k, &factor, a.data.data(), &a.ld, b.data.data(), &b.ld, &beta,
                        c.data.data(), &c.ld);
                  },
                  [&](int64_t i, int64_t j, W old) {
                    return kept(i, j, old) + test::widen(factor) * dot(a, b, i, j) +
                           test::widen(conj_if<Hermitian>(factor)) * dot(b, a, i, j);
                  });
          }
        }
}

// A symmetric update conjugates nothing, and a Hermitian one always does: T and C mean the same there.
template<class T, class S, class Update> void check_letters(const char* name, Update update) {
  // Runs one update with T and with C on copies of the same C, so the letter is the only
  // difference between the two results.
  const int64_t n = 41, k = 7;
  const S alpha = some<S>(1.25), beta = some<S>(0.5);
  test::inputs in;
  // Both letters turn A, so it is stored as k by n.
  const matrix<T> a(in, k, n), c(in, n, n);
  for (const char* uplo : {"U", "L"}) {
    matrix<T> t = c, other = c;
    update(uplo, "T", &n, &k, &alpha, a.data.data(), &a.ld, &beta, t.data.data(), &t.ld);
    update(uplo, "C", &n, &k, &alpha, a.data.data(), &a.ld, &beta, other.data.data(), &other.ld);
    // Compares the whole storage, so the other triangle and the gaps between columns must agree
    // too.
    EXPECT_TRUE(test::same(t.data, other.data)) << name << uplo;
  }
}
TEST(Symmetric, TAndCMeanTheSame) {
// The prefix p is both pasted into the routine's name and turned into text for the failure
// message. Each type runs two routines, with S equal to T.
#define LETTERS(p, T) \
  check_letters<T, T>(#p "syrk", qor_blas_ry4_x##p##syrk), check_letters<T, T>(#p "block", qor_blas_ry4_##p##syrk_pst);
// The same for the Hermitian routines, whose alpha and beta are real.
#define HERMITIAN_LETTERS(p, T)                                     \
  check_letters<T, real_of<T>>(#p "herk", qor_blas_ry4_x##p##herk), \
      check_letters<T, real_of<T>>(#p "block", qor_blas_ry4_##p##herk_pst);
  // clang-format off
  QOR_FOR_ALL(LETTERS) QOR_FOR_COMPLEX(HERMITIAN_LETTERS)
  // clang-format on
}

template<class T>
void check_triangle_product(void (*gemmt)(const char*, const char*, const char*, const int64_t*, const int64_t*,
    const T*, const T*, const int64_t*, const T*, const int64_t*, const T*, T*, const int64_t*)) {
  using W = test::wider<T>;
  // All nine pairs of letters, as A and B are turned independently. The result has no symmetry
  // even when A and B have the same shape, so check_triangle is called with hermitian false and
  // the diagonal may be complex.
  for (const char uplo : {'U', 'L'})
    for (const char ta : {'N', 'T', 'C'})
      for (const char tb : {'N', 'T', 'C'})
        for (const int64_t n : {1, 5, 32, 33, 70}) {
          const int64_t k = 11;
          test::inputs in;
          // op(A) is n by k and op(B) is k by n, so N gives the two matrices opposite stored
          // shapes.
          const matrix<T> a = ta == 'N' ? matrix<T>(in, n, k) : matrix<T>(in, k, n),
                          b = tb == 'N' ? matrix<T>(in, k, n) : matrix<T>(in, n, k);
          const T alpha = some<T>(1.25), beta = some<T>(0.5);
          check_triangle<T>(
              uplo, n, k, false, name_of("gemmt", ta, tb, n, k),
              [&](matrix<T>& c) {
                gemmt(&uplo, &ta, &tb, &n, &k, &alpha, a.data.data(), &a.ld, b.data.data(), &b.ld, &beta, c.data.data(),
                    &c.ld);
              },
              [&](int64_t i, int64_t j, W old) {
                W sum{};
                for (int64_t l = 0; l < k; ++l) sum += element(a, ta, i, l) * element(b, tb, l, j);
                return test::widen(beta) * old + test::widen(alpha) * sum;
              });
        }
}

template<class T, bool Hermitian>
void check_symmetric_product(void (*symm)(const char*, const char*, const int64_t*, const int64_t*, const T*, const T*,
    const int64_t*, const T*, const int64_t*, const T*, T*, const int64_t*)) {
  using W = test::wider<T>;
  for (const char side : {'L', 'R'})
    for (const char uplo : {'U', 'L'})
      for (const auto& [m, n] : {std::pair<int64_t, int64_t>{1, 1}, {5, 3}, {130, 4}, {3, 140}, {300, 2}, {2, 270}}) {
        const int64_t order = side == 'L' ? m : n;
        test::inputs in;
        matrix<T> a(in, order, order), b(in, m, n), c(in, m, n);
        // The triangle that uplo doesn't name becomes NaN, so reading it spoils the product. The
        // diagonal keeps its imaginary part, which HEMM has to ignore.
        for (int64_t j = 0; j < order; ++j)
          for (int64_t i = 0; i < order; ++i)
            if (uplo == 'U' ? i > j : i < j) a(i, j) = test::not_a_number<T>();
        // Rebuilds the full A from its stored triangle. With uplo U, (3, 1) is taken from (1, 3),
        // conjugated for HEMM, and a Hermitian diagonal loses its imaginary part.
        const auto whole = [&](int64_t i, int64_t j) {
          const bool stored = uplo == 'U' ? i <= j : i >= j;
          const W x = test::widen(stored ? a(i, j) : conj_if<Hermitian>(a(j, i)));
          return Hermitian && i == j ? real_only(x) : x;
        };
        // Both passes start from the same C and must meet the same bound: without memory the
        // routine may warn, but it must still give the product.
        for (const bool failing : {false, true}) {
          const T alpha = some<T>(1.25), beta = some<T>(0.5);
          matrix<T> got = c;
          // Reading the warning has to clear it too, or one left by an earlier call would be taken
          // for this call's. The result is dropped here for that reason.
          core::qor_test_last_warning();
          if (failing) core::qor_test_fail_allocation(1);
          symm(&side, &uplo, &m, &n, &alpha, a.data.data(), &a.ld, b.data.data(), &b.ld, &beta, got.data.data(),
              &got.ld);
          // Disarmed whether or not the routine asked for memory, since a small problem leaves the
          // failure unused and the next call would meet it.
          core::qor_test_fail_allocation(0);
          const bool warned =
              std::string(core::qor_test_last_warning()).find(Hermitian ? "HEMM" : "SYMM") != std::string::npos;
          // The orders here are at most 5 or at least 130, so this pins a warning for the large
          // ones and silence for the small ones, not the exact size where memory is first needed.
          EXPECT_EQ(warned, failing && order > 5) << "small problems need no memory";
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) {
              W sum{};
              for (int64_t l = 0; l < order; ++l)
                sum += side == 'L' ? whole(i, l) * test::widen(b(l, j)) : test::widen(b(i, l)) * whole(l, j);
              ASSERT_TRUE(test::near(got(i, j), test::widen(beta) * test::widen(c(i, j)) + test::widen(alpha) * sum,
                  16 * test::epsilon<T> * double(order + 2)))
                  << name_of("symm", side, uplo, m, n) << " at " << i << ", " << j;
            }
        }
      }
}

TEST(Symmetric, RankUpdates) {
  check_rank_updates<float, false, float>("syrk", qor_blas_ry4_xssyrk, qor_blas_ry4_xssyr2k);
  check_rank_updates<double, false, double>("syrk", qor_blas_ry4_xdsyrk, qor_blas_ry4_xdsyr2k);
  check_rank_updates<cfloat, false, cfloat>("syrk", qor_blas_ry4_xcsyrk, qor_blas_ry4_xcsyr2k);
  check_rank_updates<cdouble, false, cdouble>("syrk", qor_blas_ry4_xzsyrk, qor_blas_ry4_xzsyr2k);
  check_rank_updates<cfloat, true, float>("herk", qor_blas_ry4_xcherk, qor_blas_ry4_xcher2k);
  check_rank_updates<cdouble, true, double>("herk", qor_blas_ry4_xzherk, qor_blas_ry4_xzher2k);
}

TEST(Symmetric, Products) {
  check_symmetric_product<float, false>(qor_blas_ry4_xssymm);
  check_symmetric_product<double, false>(qor_blas_ry4_xdsymm);
  check_symmetric_product<cfloat, false>(qor_blas_ry4_xcsymm);
  check_symmetric_product<cdouble, false>(qor_blas_ry4_xzsymm);
  check_symmetric_product<cfloat, true>(qor_blas_ry4_xchemm);
  check_symmetric_product<cdouble, true>(qor_blas_ry4_xzhemm);
}

TEST(Symmetric, TriangleOfAGeneralProduct) {
  check_triangle_product<float>(qor_blas_ry4_xsgemmt);
  check_triangle_product<double>(qor_blas_ry4_xdgemmt);
  check_triangle_product<cfloat>(qor_blas_ry4_xcgemmt);
  check_triangle_product<cdouble>(qor_blas_ry4_xzgemmt);
}

// The order of additions in a block of order 4: the first product, whole registers, the rest.
TEST(Symmetric, BlocksOfFourAddInTheirOrder) {
  // With k = 12, product 0 starts the sum, products 1 to 8 fill two registers of four lanes, and 9
  // to 11 are added singly.
  const int64_t four = 4, k = 12, lda = 4;
  test::inputs in;
  const auto a = in.vector<float>(4 * k);
  float c[16] = {};
  const float one = 1, zero = 0;
  qor_blas_ry4_ssyrk_4k("U", "N", &four, &k, &one, a.data(), &lda, &zero, c, &four);
  // The product of rows 1 and 2 in column l, for the element at row 1, column 2 of the upper
  // triangle.
  const auto p = [&](int64_t l) { return a[1 + 4 * l] * a[2 + 4 * l]; };
  float lane[4] = {};
  // Lane 0 collects products 1 and 5, lane 1 products 2 and 6, and so on. Floating-point addition
  // isn't associative, so the pairing of lanes below matters as well: 0 with 2, 1 with 3, then the
  // two halves.
  for (int64_t l = 1; l < 9; ++l) lane[(l - 1) % 4] += p(l);
  float want = p(0) + ((lane[0] + lane[2]) + (lane[1] + lane[3]));
  for (int64_t l = 9; l < k; ++l) want += p(l);
  EXPECT_TRUE(test::same(c[1 + 2 * 4], want));
}

// Where an element stands doesn't change its sum: with two kinds of rows in turn, there are four sums, two of them on
// the diagonal.
template<class T, class S, class Update> void check_places(Update update) {
  const char turned = std::is_same_v<S, T> ? 'T' : 'C';
  const S alpha = some<S>(1.25), beta = some<S>(.5);
  // Shapes with n below and at 8, and with short and long sums, so that elements are computed in
  // different positions of a block.
  for (const auto& [n, k] : {std::pair<int64_t, int64_t>{7, 7}, {7, 75}, {8, 32}, {8, 75}})
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', turned}) {
        test::inputs in;
        matrix<T> a = trans == 'N' ? matrix<T>(in, n, k) : matrix<T>(in, k, n), c(in, n, n);
        // C has one real value everywhere, so beta adds the same amount to each element and a
        // Hermitian diagonal is valid from the start.
        std::fill(c.data.begin(), c.data.end(), some<T>(3, 0));
        // From row 2 on, the rows of op(A) repeat rows 0 and 1. Those two are never overwritten,
        // as the loop starts at 2.
        for (int64_t i = 2; i < n; ++i)
          for (int64_t l = 0; l < k; ++l) trans == 'N' ? a(i, l) = a(i % 2, l) : a(l, i) = a(l, i % 2);
        update(&uplo, &trans, &n, &k, &alpha, a.data.data(), &a.ld, &beta, c.data.data(), &c.ld);
        // For i <= j this names a stored element in either triangle. Nothing is conjugated, since
        // both sides of the comparison come from the same triangle.
        const auto at = [&](int64_t i, int64_t j) { return uplo == 'U' ? c(i, j) : c(j, i); };
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i <= j; ++i)
            ASSERT_TRUE(test::same(at(i, j), i == j ? at(i % 2, i % 2) : at(i % 2, 2 + j % 2)))
                << name_of("place", uplo, trans, i, j);
      }
}
TEST(Symmetric, SumsAreTheSameInAllPlaces) {
  check_places<float, float>(qor_blas_ry4_xssyrk), check_places<double, double>(qor_blas_ry4_xdsyrk);
  check_places<cfloat, float>(qor_blas_ry4_xcherk), check_places<cdouble, double>(qor_blas_ry4_xzherk);
}

// Few rows take a road of their own, with the sums of a general product W:
// complex SYRK uses one half of it, SYR2K both.
template<class T, class S, class Gemm, class Syrk, class Syr2k>
void check_small_sums(Gemm gemm, Syrk syrk, Syr2k syr2k) {
  // Takes the kind of update from the scalar types: a real S beside a complex T means HERK and
  // HER2K.
  constexpr bool hermitian = !std::is_same_v<S, T>;
  const char turned = hermitian ? 'C' : 'T';
  const T none{};
  const S zero{};
  for (const char trans : {'N', turned})
    for (const char uplo : {'U', 'L'})
      for (const int64_t n : {4, 5, 7, 8, 9, 10, 11, 16, 19})
        for (const auto& [k, alpha, infinite] :
            {std::tuple<int64_t, T, bool>{4, some<T>(1.25), false}, {7, some<T>(1.25), false},
                {10, some<T>(1.25), false}, {32, some<T>(1.25), false}, {257, some<T>(1.25), false},
                {602, some<T>(1.25), false}, {602, some<T>(1, 0), false}, {602, some<T>(1, 0), true}}) {
          test::inputs in;
          matrix<T> a = trans == 'N' ? matrix<T>(in, n, k) : matrix<T>(in, k, n),
                    b = trans == 'N' ? matrix<T>(in, n, k) : matrix<T>(in, k, n);
          if (infinite)
            a(2, 2) = T{std::numeric_limits<real_of<T>>::infinity()};          // times one, it spreads to both parts
          const char other = trans == 'N' ? turned : 'N';
          const auto check = [&](const matrix<T>& right, const auto& update, const auto& want) {
            // C is copied before the general product overwrites w, so it starts with arbitrary
            // values that the zero beta must discard.
            matrix<T> w(in, n, n), c = w;
            gemm(&trans, &other, &n, &n, &k, &alpha, a.data.data(), &a.ld, right.data.data(), &right.ld, &none,
                w.data.data(), &w.ld);
            update(c);
            for (int64_t j = 0; j < n; ++j)
              for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i)
                ASSERT_TRUE(test::same(c(i, j), want(w, i, j)))
                    << name_of("sums", uplo, trans, n, k) << " at " << i << ", " << j;
          };
          check(
              b,
              [&](matrix<T>& c) {
                syr2k(&uplo, &trans, &n, &k, &alpha, a.data.data(), &a.ld, b.data.data(), &b.ld, &zero, c.data.data(),
                    &c.ld);
              },
              [&](const matrix<T>& w, int64_t i, int64_t j) {
                // The second product of SYR2K is the transpose of the first, conjugated for HER2K,
                // so one W gives both. On a Hermitian diagonal, 3 + 2i gives 6. The imaginary part
                // is set to zero instead of being subtracted, since infinity minus infinity would
                // be NaN.
                return hermitian && i == j ? real_only(w(i, i) + w(i, i)) : w(i, j) + conj_if<hermitian>(w(j, i));
              });
          if constexpr (is_complex<T> && !hermitian)
            check(
                a,
                [&](matrix<T>& c) {
                  syrk(&uplo, &trans, &n, &k, &alpha, a.data.data(), &a.ld, &zero, c.data.data(), &c.ld);
                },
                [](const matrix<T>& w, int64_t i, int64_t j) { return w(std::max(i, j), std::min(i, j)); });
        }
}
// What lies beside the diagonal blocks, which are of order four here, is a general product to the last bit.
template<class T, class S, class Gemm, class Update> void check_small_strips(Gemm gemm, Update update) {
  // Compares one block, rows 4 to 7 of columns 0 to 3, with a separate general product of just
  // those rows and columns.
  const int64_t n = 24, four = 4;
  const char turned = std::is_same_v<S, T> ? 'T' : 'C';
  const T one{1};
  const S keep = some<S>(1, 0);
  for (const char trans : {'N', turned})
    for (const auto& [k, value] : {std::pair<int64_t, double>{7, 1.25}, {32, 1.25}, {602, 1.25}, {602, 1}}) {
      // Alpha has no imaginary part, so that HERK's real factor and the complex one of the general
      // product mean the same.
      const T alpha = some<T>(value, 0);
      const S factor = some<S>(value, 0);
      test::inputs in;
      const matrix<T> a = trans == 'N' ? matrix<T>(in, n, k) : matrix<T>(in, k, n);
      const char other = trans == 'N' ? turned : 'N';
      matrix<T> c(in, n, n), want = c;
      update("L", &trans, &n, &k, &factor, a.data.data(), &a.ld, &keep, c.data.data(), &c.ld);
      // Row 4 of op(A) is a row of storage for N and a column otherwise. The right factor starts
      // at row 0. Beta is one and want is a copy of C, so both results include the same old
      // values.
      gemm(&trans, &other, &four, &four, &k, &alpha, trans == 'N' ? &a(4, 0) : &a(0, 4), &a.ld, &a(0, 0), &a.ld, &one,
          &want(4, 0), &want.ld);
      for (int64_t j = 0; j < 4; ++j)
        for (int64_t i = 4; i < 8; ++i)
          ASSERT_TRUE(test::same(c(i, j), want(i, j))) << name_of("strip", turned, trans, n, k);
    }
}
TEST(Symmetric, SmallUpdatesHaveTheSumsOfAGeneralProduct) {
#define SMALL_SUMS(p, T) \
  check_small_sums<T, T>(qor_blas_ry4_x##p##gemm, qor_blas_ry4_x##p##syrk, qor_blas_ry4_x##p##syr2k);
// Complex types only: the Hermitian sums, and then the strips for both SYRK and HERK.
#define SMALL_HERMITIAN_SUMS(p, T)                                                                             \
  check_small_sums<T, real_of<T>>(qor_blas_ry4_x##p##gemm, qor_blas_ry4_x##p##herk, qor_blas_ry4_x##p##her2k); \
  check_small_strips<T, T>(qor_blas_ry4_x##p##gemm, qor_blas_ry4_x##p##syrk),                                  \
      check_small_strips<T, real_of<T>>(qor_blas_ry4_x##p##gemm, qor_blas_ry4_x##p##herk);
  // clang-format off
  QOR_FOR_ALL(SMALL_SUMS) QOR_FOR_COMPLEX(SMALL_HERMITIAN_SUMS)
  // clang-format on
}

// So are one or two rows below a block of eight, or columns beside it.
TEST(Symmetric, ThinStripsHaveTheSumsOfAGeneralProduct) {
  const int64_t eight = 8;
  const double keep = 1;
  for (const char trans : {'N', 'C'})
    for (const char uplo : {'L', 'U'})
      for (const int64_t n : {9, 10, 11})
        for (const int64_t k : {4, 9, 15, 32})
          for (const double factor : {1.25, 1.}) {
            test::inputs in;
            const matrix<cdouble> a = trans == 'N' ? matrix<cdouble>(in, n, k) : matrix<cdouble>(in, k, n);
            matrix<cdouble> c(in, n, n), want = c;
            const char other = trans == 'N' ? 'C' : 'N';
            const cdouble alpha{factor, 0}, one{1, 0};
            // Orders 9, 10 and 11 leave 1, 2 and 3 rows or columns beside the block of eight.
            const int64_t rest = n - 8;
            const bool lower = uplo == 'L';
            // The two parts of op(A): its first eight rows, and those from row 8 on, which are
            // columns of storage when trans is C.
            const cdouble *const block = &a(0, 0), *const last = trans == 'N' ? &a(8, 0) : &a(0, 8);
            qor_blas_ry4_xzherk(&uplo, &trans, &n, &k, &factor, a.data.data(), &a.ld, &keep, c.data.data(), &c.ld);
            // For L the strip is rest by eight, the last rows times the block. For U it is eight
            // by rest with the factors exchanged, and starts at column 8.
            qor_blas_ry4_xzgemm(&trans, &other, lower ? &rest : &eight, lower ? &eight : &rest, &k, &alpha,
                lower ? last : block, &a.ld, lower ? block : last, &a.ld, &one, lower ? &want(8, 0) : &want(0, 8),
                &want.ld);
            // Here i runs over the strip and j over the block, so the indices are swapped for U.
            for (int64_t i = 8; i < n; ++i)
              for (int64_t j = 0; j < 8; ++j)
                ASSERT_TRUE(test::same(lower ? c(i, j) : c(j, i), lower ? want(i, j) : want(j, i)))
                    << name_of("strip", uplo, trans, n, k) << " at " << i << ", " << j;
          }
}

// Many rows of B against a small A on the right: a road of its own again, and the sums of a general product.
template<class T, class Gemm, class Symm> void check_tall_products(Gemm gemm, Symm symm) {
  const int64_t m = 301;
  const T alpha = some<T>(1.25), one{1};
  for (const int64_t n : {8, 17, 32, 33})
    for (const T beta : {T{}, some<T>(0.5)}) {
      test::inputs in;
      const matrix<T> a(in, n, n), b(in, m, n);
      matrix<T> whole(in, n, n), c(in, m, n), want = c;
      // Alpha is multiplied into A beforehand, and the general product runs with a factor of one.
      // Scaling the finished sums would round differently and fail the exact comparison. The
      // minimum and maximum pick the upper triangle, matching the U passed to symm.
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i) whole(i, j) = alpha * a(std::min(i, j), std::max(i, j));
      gemm("N", "N", &m, &n, &n, &one, b.data.data(), &b.ld, whole.data.data(), &whole.ld, &beta, want.data.data(),
          &want.ld);
      symm("R", "U", &m, &n, &alpha, a.data.data(), &a.ld, b.data.data(), &b.ld, &beta, c.data.data(), &c.ld);
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < m; ++i)
          ASSERT_TRUE(test::same(c(i, j), want(i, j))) << "n = " << n << " at " << i << ", " << j;
    }
}
TEST(Symmetric, TallProductsHaveTheSumsOfAGeneralProduct) {
#define TALL_PRODUCTS(p, T) check_tall_products<T>(qor_blas_ry4_x##p##gemm, qor_blas_ry4_x##p##symm);
  QOR_FOR_ALL(TALL_PRODUCTS)
}

// A block of up to 32 rows is a triangle of one general product, though only part of that is computed.
template<class T, class Gemm, class Gemmt> void check_triangle_of_block(Gemm gemm, Gemmt gemmt) {
  const T alpha = some<T>(1.25), zero{};
  for (const char ta : {'N', 'T'})
    for (const char tb : {'N', 'T'})
      for (const int64_t n : {15, 17, 19, 25, 31, 32})
        for (const int64_t k : {3, 11, 130}) {
          test::inputs in;
          const matrix<T> a = ta == 'N' ? matrix<T>(in, n, k) : matrix<T>(in, k, n),
                          b = tb == 'N' ? matrix<T>(in, k, n) : matrix<T>(in, n, k);
          // All three start from the same values, which the zero beta has to discard.
          matrix<T> whole(in, n, n), upper = whole, lower = whole;
          gemm(&ta, &tb, &n, &n, &k, &alpha, a.data.data(), &a.ld, b.data.data(), &b.ld, &zero, whole.data.data(),
              &whole.ld);
          gemmt("U", &ta, &tb, &n, &k, &alpha, a.data.data(), &a.ld, b.data.data(), &b.ld, &zero, upper.data.data(),
              &upper.ld);
          gemmt("L", &ta, &tb, &n, &k, &alpha, a.data.data(), &a.ld, b.data.data(), &b.ld, &zero, lower.data.data(),
              &lower.ld);
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < n; ++i)
              ASSERT_TRUE(test::same((i <= j ? upper : lower)(i, j), whole(i, j)))
                  << name_of("gemmt", ta, tb, n, k) << " at " << i << ", " << j;
        }
}
TEST(Symmetric, BlocksOfATriangleHaveTheSumsOfAGeneralProduct) {
#define TRIANGLE_OF_BLOCK(p, T) check_triangle_of_block<T>(qor_blas_ry4_x##p##gemm, qor_blas_ry4_x##p##gemmt);
  QOR_FOR_ALL(TRIANGLE_OF_BLOCK)
}

// An infinite value shows the complex beta that general products take.
template<class T, class Herk> void check_scaling(Herk herk) {
  const int64_t n = 24, k = 1;
  const real_of<T> zero = 0, two = 2;
  for (const char* uplo : {"U", "L"}) {
    // Each element is infinity with an imaginary part of zero. Alpha is zero, so A may be null and
    // only the scaling by beta remains.
    std::vector<T> c(n * n, T{std::numeric_limits<real_of<T>>::infinity(), 0});
    herk(uplo, "N", &n, &k, &zero, nullptr, &n, &two, c.data(), &n);
    const bool upper = *uplo == 'U';
    // Element 2 lies close to the diagonal and is scaled by a real 2: the imaginary part is 2 * 0
    // = 0. Element 12 is farther away and is multiplied by 2 + 0i: its imaginary part includes 0 *
    // infinity, which is NaN.
    EXPECT_EQ(c[upper ? 2 * n : 2].im, 0);
    EXPECT_TRUE(std::isnan(c[upper ? 12 * n : 12].im));
  }
}
TEST(Symmetric, BlocksOfHermitianMatricesAreScaledByARealBeta) {
  check_scaling<cfloat>(qor_blas_ry4_xcherk);
  check_scaling<cdouble>(qor_blas_ry4_xzherk);
}

// Sums begin at zero, as those of a general product: where nothing but zeros is added, C's negative ones don't stay.
template<class T, class Herk, class Hemm> void check_zeros(Herk herk, Hemm hemm) {
  const int64_t n = 21, k = 4, order = 1;
  const real_of<T> factor = 1.25, keep = 1;
  // A is all zeros and C all negative zeros. Since -0 + 0 is 0 while -0 + -0 stays -0, the sign of
  // the result shows whether the sum began at positive zero. Only rows 16 to 20 of the first
  // column are checked.
  const std::vector<T> a(n * n);
  for (const char* trans : {"N", "C"}) {
    std::vector<T> c(n * n, some<T>(-0., -0.));
    herk("L", trans, &n, &k, &factor, a.data(), &n, &keep, c.data(), &n);
    for (int64_t i = 16; i < n; ++i) EXPECT_TRUE(test::same(c[i], T{})) << trans << i;
  }
  // A diagonal counts with an imaginary part of zero, not its negative.
  const T one{1}, stored{1, 7}, b{-1, -0.};
  // The stored 1 + 7i must count as 1 + 0i. The imaginary part of the product is then 1 * -0 + 0 *
  // -1 = -0, and adding C's -0 keeps it. With a diagonal of 1 - 0i, -0 * -1 would be 0 and the
  // sign would be lost.
  T c{0, -0.};
  hemm("L", "U", &order, &order, &one, &stored, &order, &b, &order, &one, &c, &order);
  EXPECT_TRUE(test::same(c, b));
}
TEST(Symmetric, ZerosHaveTheSignsOfAGeneralProduct) {
  check_zeros<cfloat>(qor_blas_ry4_xcherk, qor_blas_ry4_xchemm);
  check_zeros<cdouble>(qor_blas_ry4_xzherk, qor_blas_ry4_xzhemm);
  const int64_t n = 4, k = 4;
  // An alpha of -1 can make the products negative zeros, and C holds them too, so a positive zero
  // can only come from the start of the sum.
  const double a[16] = {}, minus = -1, one = 1;
  std::vector<double> c(16, -0.);
  qor_blas_ry4_xdsyr2k("L", "T", &n, &k, &minus, a, &n, a, &n, &one, c.data(), &n);
  EXPECT_TRUE(test::same(c[1], 0.));

  // But a block of order 4 begins with its first product.
  const float single = 1, none = 0;
  float x[16], y[16];
  // Row 0 is zero and the other rows are -1, so y[1], row 1 times row 0, adds four products of -0.
  // It stays -0 only if no positive zero is added. y needs no values, as a zero beta means it
  // isn't read.
  for (int i = 0; i < 16; ++i) x[i] = i % 4 ? -1 : 0;
  qor_blas_ry4_xssyrk("L", "N", &n, &k, &single, x, &n, &none, y, &n);
  EXPECT_TRUE(test::same(y[1], -0.f));
}

TEST(Symmetric, NothingChangesWhenKIsNegative) {
  const int64_t n = 2, k = -1;
  const double two = 2;
  double c[4] = {1, 1, 1, 1};
  // Beta is 2, so scaling C would show as a 2 even when alpha is zero. A negative k has to stop
  // the call before that, and before the null matrices are read.
  for (const double alpha : {0., 1.}) {
    qor_blas_ry4_xdsyrk("L", "N", &n, &k, &alpha, nullptr, &n, &two, c, &n);
    qor_blas_ry4_xdgemmt("L", "N", "N", &n, &k, &alpha, nullptr, &n, nullptr, &n, &two, c, &n);
    EXPECT_EQ(c[0], 1) << alpha;
  }
}

TEST(Symmetric, NothingIsReadWhenAlphaIsZero) {
  const int64_t n = 3, k = 2;
  const double zero = 0, two = 2;
  double c[9] = {1, 1, 1, 1, 1, 1, 1, 1, 1};
  qor_blas_ry4_xdsyrk("L", "N", &n, &k, &zero, nullptr, &n, &two, c, &n);
  qor_blas_ry4_xdsymm("L", "L", &n, &n, &zero, nullptr, &n, nullptr, &n, &two, c, &n);
  // Element 2 is in the lower triangle and is doubled by both calls, 1 to 2 to 4. Element 3 is
  // above the diagonal, where only the SYMM call writes, so it ends at 2.
  EXPECT_EQ(c[2], 4);
  EXPECT_EQ(c[3], 2);

  // Nor with many rows, beta = 1, or without memory.
  const int64_t many = 300;
  const double one = 1;
  const cdouble none{}, keep{1, 0}, value{2, 3};
  for (const bool refused : {false, true})
    for (const char* uplo : {"U", "L"}) {
      std::vector<cdouble> x(many * many, value);
      const std::vector<cdouble> before = x;
      if (refused) core::qor_test_fail_allocation(1);
      // With alpha zero and beta one even the imaginary parts of the diagonal stay, though HERK
      // clears them when it really updates. This call and the next must leave x alone, as the last
      // one scales the original values.
      qor_blas_ry4_xzherk(uplo, "N", &many, &many, &zero, nullptr, &many, &one, x.data(), &many);
      EXPECT_TRUE(test::same(x, before));
      qor_blas_ry4_xzsyrk(uplo, "N", &many, &many, &none, nullptr, &many, &keep, x.data(), &many);
      EXPECT_TRUE(test::same(x, before));
      qor_blas_ry4_xzsyrk(uplo, "N", &many, &many, &none, nullptr, &many, &value, x.data(), &many);
      // The first element is on the diagonal, so it is stored for both U and L: (2 + 3i) * (2 +
      // 3i) = -5 + 12i.
      EXPECT_TRUE(test::same(x[0], value * value));
      core::qor_test_fail_allocation(0);
    }
}

}  // namespace
}  // namespace qor
