// The arithmetic ground: orders of additions against naive loops, complex quotients, letters, walks.
#include "numeric/in_double.h"
#include "numeric/options.h"
#include "numeric/ordered_sum.h"
#include "numeric/vectors.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

// Sums the first n products for each n from 0 to 70 and compares them with a naive loop that gets
// the same order O, start and terms.
template<sum_order O, class T> void check_order(const char* name) {
  test::inputs in;
  for (int n = 0; n <= 70; ++n) {
    // The extra element keeps the arrays from being empty at n = 0.
    const auto x = in.vector<T>(n + 1), y = in.vector<T>(n + 1);
    // Lengths 0, 3, 6 and so on start from zero, the others from a drawn value.
    const T start = n % 3 ? in.next<T>() : T{};
    const auto term = [&](int64_t k) { return x[k] * y[k]; };
    const T want = test::naive_sum<T>(O, n, term, start);
    // The same products go in twice: as `products`, which names both arrays, and as a callable
    // that gives one term per index. Both must agree with the loop.
    EXPECT_TRUE(test::same(ordered_sum<O, T>(n, products<T>{x.data(), y.data()}, start), want))
        << name << ", vectors, n = " << n;
    EXPECT_TRUE(test::same(ordered_sum<O, T>(n, term, start), want)) << name << ", plain terms, n = " << n;
  }
}

template<class T> void check_orders() {
  using enum join;
  using enum leftover;
  constexpr int L = lanes_per_register<T>;
// The arguments also become the name in a failure. ORDER() stands for the default order and an
// empty name.
#define ORDER(...) check_order<sum_order{__VA_ARGS__}, T>(#__VA_ARGS__)
  ORDER();
  ORDER(L, 4, 4 * L);
  ORDER(L, 4, 16 * L, pairs, pairs, first_register);
  ORDER(L, 2, 2 * L, pairs, halves, second_round);
  ORDER(L, 2, 8 * L, pairs, halves, into_first);
  ORDER(4, 1, 4, in_order, in_order);
  ORDER(8, 1, 8, in_order, in_order, second_round);
  ORDER(1, 4, 4, in_order);
  ORDER(2, 4, 16, pairs, halves);
  ORDER(L, 8, 8 * L, pairs, halves, joined_register);
  ORDER(2, 3, 8, in_order);
#undef ORDER
}

TEST(OrderedSum, EqualsNaiveLoops) {
  check_orders<float>();
  check_orders<double>();
  check_orders<cfloat>();
  check_orders<cdouble>();
}

// Terms that know where their array stands.
template<class T> struct placed : products<T> {
  int64_t lead;
  // How many terms come before the alignment. INT64_MAX means that no step of whole elements
  // reaches it.
  int64_t terms_to_alignment() const { return lead; }
};
template<sum_order O, class T> void check_peeling() {
  test::inputs in;
  // Leads above n are meant too: at n = 2 and lead 3 no term is left after the single ones.
  for (int n = 0; n <= 40; ++n)
    for (const int64_t lead : {int64_t{0}, int64_t{1}, int64_t{3}, INT64_MAX}) {
      const auto x = in.vector<T>(n + 1), y = in.vector<T>(n + 1);
      const auto term = [&](int64_t k) { return x[k] * y[k]; };
      const T got = ordered_sum<O, T>(n, placed<T>{{x.data(), y.data()}, lead});
      EXPECT_TRUE(test::same(got, test::naive_sum<T>(O, n, term, T{}, lead))) << "n = " << n << ", lead = " << lead;
    }
}

TEST(OrderedSum, TakesSingleTermsToTheAlignment) {
  using enum join;
  check_peeling<sum_order{4, 2, 8, pairs, halves, leftover::one_by_one, true}, float>();
  check_peeling<sum_order{2, 3, 8, in_order, halves, leftover::second_round, true}, double>();
  check_peeling<sum_order{2, 1, 8, pairs, halves, leftover::second_round, true}, cfloat>();
  alignas(16) const double two[2] = {};
  EXPECT_EQ(lead_of(two), 0);
  // One double past a multiple of 16 bytes needs 8 more bytes, one element. A cdouble steps by 16
  // and stays 8 off, and a float at offset 4 needs 12 bytes, three elements.
  EXPECT_EQ(lead_of(two + 1), 1);
  EXPECT_EQ(lead_of(reinterpret_cast<const cdouble*>(two + 1)), INT64_MAX);
  EXPECT_EQ(lead_of(reinterpret_cast<const float*>(two) + 1), 3);
}

TEST(OrderedSum, RoundsEachStepInDoubleToSingle) {
  const float tiny = 0x1p-25f;  // 1 + tiny rounds to 1 in single, and does so at each step
  const auto term = [&](int64_t k) { return in_double<float>(k == 0 ? 1 : tiny); };
  EXPECT_EQ(float(ordered_sum<sum_order{}, in_double<float>>(100, term)), 1.f);
  // The first lane stays at 1. The second holds 50 * 2^-25 = 12.5 * 2^-23 exactly, and 1 + 12.5
  // steps is a tie that goes to the even 12.
  EXPECT_EQ(float(ordered_sum<sum_order{2, 1, 2}, in_double<float>>(100, term)), 1 + 12 * 0x1p-23f);  // 50 tiny ones
}

TEST(OrderedSum, KeepsTheStartWhenNothingIsAdded) {
  // Adding a lane of +0 to -0 would give +0, so the sign shows that nothing was added.
  EXPECT_TRUE(std::signbit(ordered_sum<sum_order{2, 4, 8}>(0, [](int64_t) { return 1.0; }, -0.0)));
}

TEST(Complex, QuotientsSurviveLargeAndSmallSquares) {
  const cfloat large{3e38f, 3e38f}, small{1e-38f, 0};
  EXPECT_EQ(quotient(large, large), (cfloat{1, 0}));
  EXPECT_EQ(quotient(small, small), (cfloat{1, 0}));
  // Even the sum of the two magnitudes, 2e308, lies beyond the largest double of about 1.8e308.
  const cdouble huge{1e308, -1e308};
  EXPECT_EQ((quotient<quotient_by::one_reciprocal>(huge, huge)), (cdouble{1, 0}));
}

TEST(Complex, RegistersMultiplyAsScalarsDo) {
  test::inputs in;
  for (int round = 0; round < 100; ++round) {
    const cfloat a[2] = {in.next<cfloat>(), in.next<cfloat>()}, b[2] = {in.next<cfloat>(), in.next<cfloat>()};
    cfloat got[2], want[2] = {a[0] * b[0], a[1] * b[1]};
    store(got, multiply<cfloat>(load<f32x4>(a), load<f32x4>(b)));
    EXPECT_TRUE(test::same(got, want, 2));
    store(got, factor(a[0]) * load<f32x4>(b));
    // `factor` puts a[0] into both places, so only the second product changes.
    want[1] = a[0] * b[1];
    EXPECT_TRUE(test::same(got, want, 2));
  }
}

TEST(Vectors, WalksBeginWhereTheIncrementSays) {
  int x[7] = {0, 1, 2, 3, 4, 5, 6};
  EXPECT_EQ(standard_walk(x, 4, 2)[1], 2);
  // With a negative increment the walk begins at x[(4 - 1) * 2] and reaches x[0] at its last step.
  // `absolute_walk` begins at x[0] with the same increment.
  EXPECT_EQ(standard_walk(x, 4, -2)[0], 6);
  EXPECT_EQ(standard_walk(x, 4, -2)[3], 0);
  EXPECT_EQ(absolute_walk(x, -2)[3], 6);
}

TEST(Options, LettersMatchInBothCasesAndNothingElse) {
  EXPECT_TRUE(same_letter('n', 'N') && same_letter('N', 'N'));
  // Differs from N in the top bit only, which must not be dropped along with the case.
  EXPECT_FALSE(same_letter(char('N' | 0x80), 'N'));
  EXPECT_EQ(transposition_of('t'), transposition::transposed);
  EXPECT_EQ(transposition_of('x'), transposition::conjugated);
}

}  // namespace
}  // namespace qor
