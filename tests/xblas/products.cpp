// Every routine against the steps of its precision on single numbers, bit for bit. What must not be read is NaN.
#include "qor_xblas.h"
#include "sequences.h"
#include "support/guarded_array.h"
#include "support/stored_vector.h"

namespace qor::test {
namespace {

// The order counts: of >= kind::symmetric is the test for a matrix stored as one triangle, so a
// new kind has to go on the right side of symmetric.
enum class kind { general, band, symmetric, hermitian };

// The routine names for an element type, for call::run to pick from. The hermitian ones are absent
// because they exist for complex types alone; run names them itself.
template<class T> struct routines;
#define ROUTINES(p, T)                                             \
  template<> struct routines<T> {                                  \
    static constexpr auto gemv = qor_xblas_ry4_blas_##p##gemv_x;   \
    static constexpr auto gemv2 = qor_xblas_ry4_blas_##p##gemv2_x; \
    static constexpr auto gbmv = qor_xblas_ry4_blas_##p##gbmv_x;   \
    static constexpr auto gbmv2 = qor_xblas_ry4_blas_##p##gbmv2_x; \
    static constexpr auto symv = qor_xblas_ry4_blas_##p##symv_x;   \
    static constexpr auto symv2 = qor_xblas_ry4_blas_##p##symv2_x; \
  };
QOR_FOR_ALL(ROUTINES)

// A call: the matrix as it is stored, and as it multiplies.
template<class T> struct call {
  // The fields stand in the order in which the tests list them in braces, so moving one changes
  // the meaning of those lists.
  kind of;
  int32_t option, prec;                              // trans or uplo
  int64_t m, n, kl, ku, lda;
  T alpha, beta;
  int64_t incx = 1, incy = 1;
  std::vector<T> a{};

  // Any option other than 111 counts as transposed, as the general routines have it. Mirrored
  // kinds keep a triangle code in option, hence the second test.
  bool plain() const { return option == 111 || of >= kind::symmetric; }
  int64_t rows() const { return plain() ? m : n; }
  int64_t columns() const { return plain() ? n : m; }
  // For a band this is a question of distance to the diagonal: with kl = 1 and ku = 0 it holds for
  // (2, 1) and (2, 2), not for (1, 2). For a triangle, 121 is the upper one and anything else the
  // lower.
  bool stored(int64_t i, int64_t j) const {          // element (i, j) of A
    if (of == kind::band) return i - j <= kl && j - i <= ku;
    return of == kind::general || (option == 121 ? i <= j : i >= j);
  }
  // A band column has its diagonal element in row ku. With ku = 1 and lda = 3, element (0, 1) is
  // at 1 + 0 - 1 + 3 = 3 and (2, 1) at 5. The index means nothing for elements outside the band,
  // so ask stored or has first.
  T& at(int64_t i, int64_t j) { return a[of == kind::band ? ku + i - j + j * lda : i + j * lda]; }
  // Whatever is not stored stays NaN: the other triangle, the corners of a band, the rows between
  // m and lda. A routine that computes with one of them spoils its result and fails the comparison
  // in check.
  void fill(inputs& in) {
    a.assign(lda * n, not_a_number<T>());
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i)
        if (stored(i, j)) at(i, j) = in.next<T>();
    // The diagonal of a hermitian matrix counts as real whatever its imaginary parts hold. They
    // become NaN here, and element uses real_product on the diagonal to match.
    if constexpr (is_complex<T>)
      if (of == kind::hermitian)
        for (int64_t i = 0; i < n; ++i) at(i, i).im = not_a_number<real_of<T>>();
  }
  // Element (i, j) of op(A).
  T operator()(int64_t i, int64_t j) {
    // Reads the stored triangle alone: an element of the other one comes from its mirror image,
    // conjugated if hermitian.
    if (of >= kind::symmetric) return stored(i, j) ? at(i, j) : of == kind::hermitian ? conj(at(j, i)) : at(j, i);
    return plain() ? at(i, j) : option == 113 ? conj(at(j, i)) : at(j, i);
  }
  // Under a transposition the band is mirrored too, so (i, j) of op(A) is there when (j, i) of A
  // is stored.
  bool has(int64_t i, int64_t j) const { return of != kind::band || (plain() ? stored(i, j) : stored(j, i)); }

  // A tail that is not null selects the routine with two vectors, which multiplies by the sum of x
  // and tail. Both vectors share incx.
  void run(const T* x, const T* tail, T* y) const {
    using r = routines<T>;
    if (of == kind::general) {
      if (tail) r::gemv2(&option, &m, &n, &alpha, a.data(), &lda, x, tail, &incx, &beta, y, &incy, &prec);
      else r::gemv(&option, &m, &n, &alpha, a.data(), &lda, x, &incx, &beta, y, &incy, &prec);
    } else if (of == kind::band) {
      if (tail) r::gbmv2(&option, &m, &n, &kl, &ku, &alpha, a.data(), &lda, x, tail, &incx, &beta, y, &incy, &prec);
      else r::gbmv(&option, &m, &n, &kl, &ku, &alpha, a.data(), &lda, x, &incx, &beta, y, &incy, &prec);
    } else if (of == kind::symmetric) {
      if (tail) r::symv2(&option, &n, &alpha, a.data(), &lda, x, tail, &incx, &beta, y, &incy, &prec);
      else r::symv(&option, &n, &alpha, a.data(), &lda, x, &incx, &beta, y, &incy, &prec);
    } else if constexpr (is_complex<T>) {
      // Chosen by if constexpr, as the two names have different types. For real T this branch does
      // not exist, and a hermitian call returns without touching y.
      constexpr bool c = std::is_same_v<T, cfloat>;
      constexpr auto one = [] {
        if constexpr (c) return qor_xblas_ry4_blas_chemv_x;
        else return qor_xblas_ry4_blas_zhemv_x;
      }();
      constexpr auto two = [] {
        if constexpr (c) return qor_xblas_ry4_blas_chemv2_x;
        else return qor_xblas_ry4_blas_zhemv2_x;
      }();
      if (tail) two(&option, &n, &alpha, a.data(), &lda, x, tail, &incx, &beta, y, &incy, &prec);
      else one(&option, &n, &alpha, a.data(), &lda, x, &incx, &beta, y, &incy, &prec);
    }
  }
};

// The new y_i. Each family has its own idea of which scalars are special.
template<class Sums, class T> T element(call<T>& c, int64_t i, stored_vector<T>& x, stored_vector<T>* tail, T y) {
  using sum = typename Sums::sum;
  // These flags pick the steps. They must match the routines exactly, since a product with one or
  // a sum with zero can change bits, such as the sign of a zero.
  const bool zero = is_zero(c.alpha), one = is_one(c.alpha), clears = is_zero(c.beta), full = c.of == kind::band;
  const bool mirrored = c.of >= kind::symmetric;
  // With alpha zero the matrix is not looked at, except for a band and for a mirrored matrix with
  // two vectors, which go through all their steps.
  if (zero && !full && !(mirrored && tail)) {
    // A general matrix then gives a plain zero without reading y. A mirrored one still forms beta
    // * y, so a NaN in y would survive a beta of zero.
    if (!mirrored && clears) return T{};
    return Sums::rounded(Sums::product(c.beta, y));
  }
  // Row i of op(A) times v, from the first column to the last. Each addition rounds, so another
  // order would give other bits.
  const auto over = [&](stored_vector<T>& v) {
    sum s{};
    for (int64_t j = 0; j < c.columns(); ++j)
      if (c.has(i, j))
        s = Sums::add(
            s, c.of == kind::hermitian && i == j ? Sums::real_product(c(i, j), v[j]) : Sums::product(c(i, j), v[j]));
    return s;
  };
  const auto scaled = [&](sum s) { return Sums::scaled(s, c.alpha); };
  const auto with_y = [&](sum s) { return Sums::rounded(Sums::add(s, Sums::product(c.beta, y))); };
  const sum s = over(x);
  if (mirrored) {
    // Here the two sums are joined first and multiplied by alpha once. The other kinds multiply
    // each sum and then add, which rounds differently.
    if (tail) return with_y(scaled(Sums::add(s, over(*tail))));
    // A zero beta drops y only if alpha is one as well. With alpha 2 and beta 0 the product 0 * y
    // is still added.
    return one && clears ? Sums::rounded(s) : with_y(one ? s : scaled(s));
  }
  if (!tail) {
    // A band takes no short cut: it multiplies by an alpha of one and adds y under a beta of zero.
    if (full || !clears) return with_y(scaled(s));
    return Sums::rounded(one ? s : scaled(s));
  }
  const sum both = one && !full ? Sums::add(s, over(*tail)) : Sums::add(scaled(s), scaled(over(*tail)));
  return full || !clears ? with_y(both) : Sums::rounded(both);
}

// The call is taken by value because fill writes its matrix.
template<class T> void check(call<T> c) {
  inputs in;
  c.fill(in);
  const bool reads_y = c.of == kind::band || !is_zero(c.beta);
  for (const bool two : {false, true}) {
    stored_vector<T> x(in, c.columns(), c.incx), tail(in, c.columns(), c.incx), y(in, c.rows(), c.incy);
    // The cases in which element never uses y. Their y is NaN before the call, so a routine that
    // reads it is found out.
    const bool unread = !reads_y && (c.of == kind::general || (is_one(c.alpha) && !two));
    for (int64_t i = 0; i < y.n; ++i)
      if (unread) y[i] = not_a_number<T>();
    stored_vector<T> want = y;
    // This loop has to finish before the call below, which overwrites the y it reads.
    for (int64_t i = 0; i < want.n; ++i) {
      using R = real_of<T>;
      auto* const second = two ? &tail : nullptr;
      // 214 computes in pairs, 211 in the precision of T itself, and 212 and 213 both in double.
      want[i] = c.prec == 214   ? element<paired_sums<T>>(c, i, x, second, y[i])
                : c.prec == 211 ? element<plain_sums<T, R>>(c, i, x, second, y[i])
                                : element<plain_sums<T, double>>(c, i, x, second, y[i]);
    }
    c.run(x.x, two ? tail.x : nullptr, y.x);
    // Comparing the storage as a whole also shows a changed value between the elements when incy
    // is not 1.
    EXPECT_TRUE(same(y.storage, want.storage))
        << "matrix " << int(c.of) << ", option " << c.option << ", " << c.m << " x " << c.n << ", prec " << c.prec
        << (two ? ", two vectors" : "") << ", alpha " << written(c.alpha) << ", beta " << written(c.beta);
  }
}

template<class T> class ExtendedProducts : public testing::Test {};
using precisions = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(ExtendedProducts, precisions);

TYPED_TEST(ExtendedProducts, FollowTheirSteps) {
  using T = TypeParam;
  inputs in(3);
  const T alpha = in.next<T>(), beta = in.next<T>();
  // General values, zero and one for alpha, against beta zero, one or neither: together they lead
  // into the branches of element.
  const std::pair<T, T> scalars[] = {
      {alpha, beta}, {alpha, {0}}, {{1}, beta}, {{1}, {-0.}}, {{0}, beta}, {{0}, {0}}, {{1}, {1}}, {alpha, {1}}};
  int turn = 0;
  const auto increments = [&](call<T> c) {
    // turn runs on over all calls, so neighbouring cases get different increments. Both are taken
    // from one row, because the first use leaves turn alone and the second moves it.
    const int64_t steps[][2] = {{1, 1}, {-1, 2}, {3, -1}};
    c.incx = steps[turn % 3][0], c.incy = steps[turn++ % 3][1];
    check(c);
  };
  for (const int32_t prec : {211, 212, 213, 214})
    for (const auto& [by, keep] : scalars) {
      for (const int32_t trans : {111, 112, 113})
        for (const auto& [m, n] : {std::pair{1, 1}, {4, 3}, {3, 9}, {13, 6}}) {
          // An lda of m + 1 leaves one row of NaN below the matrix.
          increments({kind::general, trans, prec, m, n, 0, 0, m + 1, by, keep});
          // For 4 x 3 the pairs (kl, ku) are (0, 0), (3, 2), (2, 1) and (1, 2): the diagonal
          // alone, everything, and two parts. The minimum keeps kl below m when m is 1. A band
          // needs kl + ku + 1 rows, and lda has one more.
          for (const auto& [kl, ku] : {std::pair{0, 0}, {m - 1, n - 1}, {m / 2, n / 3}, {std::min(1, m - 1), n - 1}})
            increments({kind::band, trans, prec, m, n, kl, ku, kl + ku + 2, by, keep});
        }
      for (const int32_t uplo : {121, 122})
        for (const int64_t n : {1, 2, 4, 5, 11}) {
          increments({kind::symmetric, uplo, prec, n, n, 0, 0, n + 2, by, keep});
          if (is_complex<T>) increments({kind::hermitian, uplo, prec, n, n, 0, 0, n, by, keep});
        }
    }
}

// What cancels in double leaves the exact sum in pairs.
TEST(ExtendedProductCases, KeepWhatCancels) {
  const int32_t trans = 112;
  const int64_t m = 3, n = 1, inc = 1;
  // In double 1e16 + 1 rounds back to 1e16, and taking 1e16 away leaves 0. A pair keeps the 1 in
  // its tail. As beta is zero, the NaN in y must not reach the sum.
  const double a[] = {1e16, 1, -1e16}, x[] = {1, 1, 1}, alpha = 1, beta = 0;
  for (const auto& [prec, sum] : {std::pair{212, 0.}, {214, 1.}}) {
    double y = not_a_number<double>();
    qor_xblas_ry4_blas_dgemv_x(&trans, &m, &n, &alpha, a, &m, x, &inc, &beta, &y, &inc, &prec);
    EXPECT_EQ(y, sum);
  }
}

// Refused calls leave y alone; an empty side is refused for some matrices only.
TYPED_TEST(ExtendedProducts, RefuseWhatMakesNoSense) {
  using T = TypeParam;
  const T two{2}, one{1}, zero{};
  const auto unchanged = [](call<T> c, int64_t incx, int64_t incy, bool also_two_vectors = true) {
    c.incx = incx, c.incy = incy;
    // Had a general call run after all, y would show it: with ones everywhere and both scalars 2,
    // a row gives 2 * 3 + 2 * 3 = 12 instead of 3.
    c.a.assign(100, T{1});
    const std::vector<T> x(20, T{1}), before(20, T{3});
    for (const T* tail : {(const T*)nullptr, x.data()}) {
      if (tail && !also_two_vectors) continue;
      auto y = before;
      c.run(x.data(), tail, y.data());
      EXPECT_TRUE(same(y, before)) << "matrix " << int(c.of) << ", option " << c.option << ", " << c.m << " x " << c.n
                                   << ", prec " << c.prec;
    }
  };
  for (const auto of : {kind::general, kind::band, kind::symmetric, kind::hermitian}) {
    const int32_t option = of >= kind::symmetric ? 122 : 111;
    // Valid for all four kinds, so that each change below is what gets the call refused. A band
    // with kl = ku = 1 needs just the 3 rows that lda gives, so an lda of 2 is too small for it as
    // well.
    const call<T> good{of, option, 212, 3, 3, 1, 1, 3, two, two};
    const auto with = [&](auto change) {
      call<T> c = good;
      change(c);
      return c;
    };
    unchanged(good, 0, 1);
    unchanged(good, 1, 0);
    for (const int32_t prec : {210, 215}) unchanged(with([&](auto& c) { c.prec = prec; }), 1, 1);
    unchanged(with([](auto& c) { c.lda = 2; }), 1, 1);
    unchanged(with([](auto& c) { c.n = 0; }), 1, 1);
    // Nothing is wrong with this call: 0 * 6 + 1 * 3 is y again.
    if (of != kind::general) unchanged(with([&](auto& c) { c.alpha = zero, c.beta = one; }), 1, 1);
    // One vector only, because the routine with two accepts an unknown triangle, as the last test
    // shows.
    if (of == kind::hermitian) unchanged(with([](auto& c) { c.option = 120; }), 1, 1, false);
    if (of == kind::band) {
      unchanged(with([](auto& c) { c.option = 114; }), 1, 1);
      unchanged(with([](auto& c) { c.kl = 3; }), 1, 1);
      // An lda of 3 is enough for kl + ku + 1 = 1 row, so it is the sign that is refused.
      unchanged(with([](auto& c) { c.ku = -1; }), 1, 1);
    }
  }
}

// Complex scalars of such calls may stand anywhere.
TEST(ExtendedProductCases, ReadNoScalarsInVain) {
  const guarded_array<cdouble> array({{}}, edge::last);
  // Points just past the single element and stands in for alpha and beta. Both calls have a reason
  // to return, an unknown precision and an n of zero, and must find it before they load a scalar.
  const cdouble* const unreadable = array.data() + 1;
  const int64_t none = 0, one = 1;
  const int32_t plain = 111, upper = 121, unknown = 215, in_double = 212;
  cdouble y = {1, 2};
  qor_xblas_ry4_blas_zgemv_x(&plain, &one, &one, unreadable, &y, &one, &y, &one, unreadable, &y, &one, &unknown);
  qor_xblas_ry4_blas_zhemv_x(&upper, &none, unreadable, &y, &one, &y, &one, unreadable, &y, &one, &in_double);
  // The inner parentheses keep the macro from splitting its argument at the comma.
  EXPECT_TRUE(y == (cdouble{1, 2}));
}

// An unknown transposition transposes, an unknown triangle is the lower one.
// Without rows to add y is scaled all the same.
TEST(ExtendedProductCases, TakeOtherCodesForOneOfTheirOwn) {
  inputs in;
  const auto a = in.vector<double>(9), x = in.vector<double>(3);
  const auto run = [&](kind of, int32_t option, int64_t m) {
    call<double> c{of, option, 214, m, 3, 0, 0, 3, 2, 3};
    c.a = a;
    std::vector<double> y(3, 1);
    c.run(x.data(), nullptr, y.data());
    return y;
  };
  EXPECT_TRUE(same(run(kind::general, 7, 3), run(kind::general, 112, 3)));
  EXPECT_TRUE(same(run(kind::symmetric, 7, 3), run(kind::symmetric, 122, 3)));
  // Transposed, 0 x 3 still has three results: each is beta * y = 3 * 1.
  EXPECT_TRUE(same(run(kind::general, 112, 0), std::vector<double>(3, 3)));

  const auto h = in.vector<cdouble>(9), v = in.vector<cdouble>(3);
  const auto two_vectors = [&](int32_t option, bool conjugated) {
    call<cdouble> c{kind::hermitian, option, 214, 3, 3, 0, 0, 3, {2}, {3}};
    c.a = h;
    for (cdouble& element : c.a) element = conjugated ? conj(element) : element;
    std::vector<cdouble> y(3);
    c.run(v.data(), v.data(), y.data());
    return y;
  };
  // With two vectors, code 7 reads the lower triangle but conjugates the opposite way: it gives
  // what 122 gives for the conjugated matrix.
  EXPECT_TRUE(same(two_vectors(7, false), two_vectors(122, true)));
}

}  // namespace
}  // namespace qor::test
