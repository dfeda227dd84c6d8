// The road without panels on its own: any scale of the old C, real matrices that meet complex ones, shapes
// longer than the pieces they are cut into, and which products by one are really formed.
#include "blas/gemm/unpacked.h"

#include "orders.h"

namespace qor {
using namespace blas;

namespace {

using namespace test;

// A comes as a pointer of its own type, so that a real matrix can stand in for p.a. It must have
// the layout of p.a, because p.lda is still used. The result replaces p.c.
template<class A, class T> void run(product<T>& p, const A* a) {
  gemm_unpacked(transposition_of(p.ta), transposition_of(p.tb), p.m, p.n, p.k, p.alpha, a, p.lda, p.b.data(), p.ldb,
      p.beta, p.c.data(), p.ldc);
}

template<class T, class Element>
::testing::AssertionResult agrees(const product<T>& given, const product<T>& got, const Element& element) {
  // given must still hold the old C, and got the new one. Starting from a copy of the old C means
  // that whatever lies between the columns is expected to be unchanged.
  std::vector<T> want = given.c;
  for (int64_t j = 0; j < given.n; ++j)
    for (int64_t i = 0; i < given.m; ++i) {
      T& x = want[i + j * given.ldc];
      // A beta of one hands on the old value without a multiplication, which could turn an
      // infinite part into NaN. A beta of zero hands on a plain zero, so a NaN in the old C is
      // forgotten. The element function thus gets a value that is already scaled.
      x = element(i, j, is_one(given.beta) ? x : is_zero(given.beta) ? T{} : x * given.beta);
    }
  const auto result = same(got.c, want);
  if (result) return result;
  return ::testing::AssertionFailure() << result.message() << " in " << char(letter_of<T>) << ' ' << given.ta
                                       << given.tb << ' ' << given.m << " x " << given.n << " x " << given.k
                                       << ", beta " << written(given.beta);
}

template<class T> class UnpackedGemm : public ::testing::Test {};
using all_types = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(UnpackedGemm, all_types);

TYPED_TEST(UnpackedGemm, LongShapesKeepTheirOrders) {
  using T = TypeParam;
  inputs in(11);
  struct {
    int64_t m, n, k;
  } shapes[] = {{1, 4111, 21}, {3, 4113, 6}, {2, 37, 1037}, {3, 2, 1030}, {1, 19, 2051}, {5000, 3, 9}, {601, 5, 131},
      {2500, 9, 3}, {7, 1, 1030}, {6, 40, 700}};
  for (const auto [m, n, k] : shapes)
    for (const char ta : {'N', 'T', 'C'})
      for (const char tb : {'N', 'T', 'C'}) {
        // Odd depths run with a beta of one and even depths with a random one, which gives six and
        // four of the shapes above.
        const product<T> given(in, ta, tb, m, n, k, in.next<T>(), k % 2 ? T{1} : in.next<T>());
        product<T> p = given;
        run(p, p.a.data());
        ASSERT_TRUE(agrees(given, p, [&](int64_t i, int64_t j, T old) { return unpacked_element(given, i, j, old); }));
      }
}

template<class T> class ComplexUnpackedGemm : public ::testing::Test {};
using complex_types = ::testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(ComplexUnpackedGemm, complex_types);

TYPED_TEST(ComplexUnpackedGemm, TakesRealMatrices) {
  using T = TypeParam;
  using R = real_of<T>;
  inputs in(12);
  const char letters[] = {'N', 'n', 'T', 't', 'C', 'x'};
  for (int round = 0; round < 3000; ++round) {
    const int64_t limit = round % 2 ? 12 : 40;
    const char ta = letters[in.integer(0, 5)], tb = letters[in.integer(0, 5)];
    product<T> given(in, ta, tb, in.integer(1, limit), in.integer(1, limit), in.integer(0, limit),
        round % 5 ? in.next<T>() : T{1},
        round % 3 == 0   ? T{1}
        : round % 3 == 1 ? T{}
                         : in.next<T>());
    std::vector<R> a;
    for (const T& x : given.a) a.push_back(x.re);
    // If A is plain or B is conjugated, each term is added straight to the old C with alpha
    // already multiplied into B. Otherwise the terms are summed from zero first, and alpha is
    // applied to the finished sum, which rounds differently.
    const bool plain_a = product<T>::plain(ta), plain_b = product<T>::plain(tb),
               update = plain_a || product<T>::conjugates(tb);
    product<T> p = given;
    run(p, a.data());
    ASSERT_TRUE(agrees(given, p, [&](int64_t i, int64_t j, T old) {
      const auto real_a = [&](int64_t l) { return plain_a ? a[i + l * p.lda] : a[l + i * p.lda]; };
      if (update)
        return naive_sum(sum_order{}, p.k, [&](int64_t l) { return real_a(l) * (p.alpha * p.op_b(l, j)); }, old);
      // An odd number of rows leaves the last one without a partner: with m = 5 it is row 4, with
      // m = 4 there is none. For float this row always has its own order, for double just when B
      // is not plain.
      const bool last_row = i == p.m - 1 && p.m % 2 == 1;
      const sum_order order =
          std::is_same_v<R, float>
              ? last_row ? sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round} : sum_order{2, 1, 4}
          : last_row && !plain_b ? sum_order{4, 1, 4, join::pairs, join::in_order}
                                 : sum_order{};
      const T product = p.alpha * naive_sum(order, p.k, [&](int64_t l) { return real_a(l) * p.op_b(l, j); }, T{});
      return is_zero(p.beta) ? product : old + product;          // a negative zero stays one
    }));
  }
}

// A product by 1 + 0i spoils a value with an infinite part. Sums that are finished first form it.
TYPED_TEST(ComplexUnpackedGemm, InfinitePartsShowWhichProductsAreFormed) {
  using T = TypeParam;
  using R = real_of<T>;
  const R infinity = std::numeric_limits<R>::infinity();
  for (const int64_t m : {1, 2, 5, 9})
    for (const int64_t k : {0, 2, 5})
      for (const char ta : {'N', 'T', 'C'})
        for (const char tb : {'N', 'T', 'C'}) {
          // With k = 0 the vector still gets m elements and the leading dimensions below stay at
          // least 1. One vector serves as both A and B, since all their elements are one.
          const std::vector<T> ones(m * std::max<int64_t>(k, 1), T{1});
          std::vector<T> c(m * m, T{infinity, 0});
          // Here (inf + 0i)(1 + 0i) gets the imaginary part inf * 0 + 0 * 1, which is NaN. Updates
          // never form that product, so the part stays a number. In the other cases it has to be
          // NaN, even for k = 0. Conjugating both matrices is not an update.
          const bool update = ta == 'N' || (ta == 'T' && tb == 'C');
          gemm_unpacked(transposition_of(ta), transposition_of(tb), m, m, k, T{1}, ones.data(),
              ta == 'N' ? m : std::max<int64_t>(k, 1), ones.data(), tb == 'N' ? std::max<int64_t>(k, 1) : m, T{1},
              c.data(), m);
          for (const T& x : c) {
            ASSERT_EQ(x.re, infinity);
            ASSERT_EQ(std::isnan(x.im), !update) << ta << tb << m << ' ' << k;
          }
        }
}

// Products by one are left out where nobody can tell.
TYPED_TEST(ComplexUnpackedGemm, NegativeZerosAndInfinitiesMeetAlphaOfOne) {
  using T = TypeParam;
  using R = real_of<T>;
  const R odd[] = {R(0), -R(0), R(1), -R(2), std::numeric_limits<R>::infinity()};
  inputs in(14);
  for (int round = 0; round < 3000; ++round) {
    // Nine rounds in sequence go through all pairs of letters: round 5 takes C for A and T for B.
    const char ta = "NTC"[round % 3], tb = "NTC"[round / 3 % 3];
    product<T> given(
        in, ta, tb, in.integer(1, 6), 30, in.integer(0, 1) ? in.integer(1, 3) : in.integer(1, 50), T{1}, T{1});
    const int64_t last = round % 2 ? 4 : 3;                      // every other round without infinities
    // About one draw in twenty picks from the longer list, and the rest choose between the two
    // zeros. Sums made of zeros alone are thus common, and in these the sign of the result depends
    // on which products were formed.
    const auto some = [&] { return odd[in.integer(0, in.integer(0, 19) == 0 ? last : 1)]; };
    for (auto* values : {&given.a, &given.b, &given.c})
      for (T& x : *values) x.re = some(), x.im = some();
    product<T> p = given;
    run(p, p.a.data());
    const bool update = ta == 'N' || (ta == 'T' && tb == 'C');
    // agrees hands over the old value unscaled, as beta is one. Outside of updates the product by
    // 1 + 0i is really formed, so it is repeated here.
    ASSERT_TRUE(agrees(given, p,
        [&](int64_t i, int64_t j, T old) { return unpacked_element(given, i, j, update ? old : old * given.beta); }));
  }
}

TYPED_TEST(UnpackedGemm, BetaZeroForgetsAndAlphaZeroForgetsNothing) {
  using T = TypeParam;
  inputs in(13);
  for (const char ta : {'N', 'T'})
    for (const char tb : {'N', 'T', 'C'})
      for (const int64_t n : {2, 20}) {
        // Beta is a negative zero, which has to count as zero too.
        product<T> given(in, ta, tb, 3, n, 6, in.next<T>(), -T{});
        product<T> p = given;
        p.c.assign(p.c.size(), not_a_number<T>());
        run(p, p.a.data());
        // Compared element by element, because gaps between the columns of p.c still hold NaN.
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < 3; ++i) ASSERT_TRUE(same(p.c[i + j * p.ldc], unpacked_element(given, i, j, T{})));
        // There is no shortcut for an alpha of zero on this road: 0 times NaN is NaN and must
        // reach C. A caller that wants A left unread has to deal with alpha before it calls.
        p = given, p.alpha = T{};
        p.a.assign(p.a.size(), not_a_number<T>());
        run(p, p.a.data());
        ASSERT_TRUE(std::isnan(real(p.c[0])));
      }
}

}  // namespace
}  // namespace qor
