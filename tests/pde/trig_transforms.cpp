// Trigonometric transforms against their sums, and what their entries check and report.
#include <numbers>

#include "core/test_control.h"
#include "qor_pde.h"
#include "support/values.h"

namespace qor {
namespace {

using namespace test;

// Maps a real type to its entry points, so that transform can run both precisions through one
// path: the constructor initialises, the caller fills f, commit checks the parameters and
// prepares, and forward or backward replaces f by its transform. The tests compare f with sums
// computed directly by value_at, undo the transform with the opposite one, or spoil ipar, dpar or
// f between the steps and look at the status.
template<class R> struct routines;
#define ROUTINES(p, R)                                                            \
  template<> struct routines<R> {                                                 \
    static constexpr auto init = qor_pdett_ry4_##p##_init_trig_transform;         \
    static constexpr auto commit = qor_pdett_ry4_##p##_commit_trig_transform;     \
    static constexpr auto forward = qor_pdett_ry4_##p##_forward_trig_transform;   \
    static constexpr auto backward = qor_pdett_ry4_##p##_backward_trig_transform; \
  };
QOR_FOR_REAL(ROUTINES)

template<class R> struct transform {
  int64_t n, kind, ipar[pde_tt_ipar::entries] = {}, stat = 5;
  // f has n + 1 places for every kind, and those a kind doesn't use stay zero. With n = 8, dpar
  // has 16 + 4 + 2 = 22 entries.
  std::vector<R> dpar, f;
  dft_descriptor* handle = nullptr;

  // The status of init isn't checked here, because some tests pass a bad n or kind on purpose and
  // expect commit to report it.
  transform(int64_t n, int64_t kind) : n(n), kind(kind), dpar(2 * n + n / 2 + 2), f(n + 1) {
    routines<R>::init(&n, &kind, ipar, dpar.data(), &stat);
  }
  ~transform() {
    if (handle) qor_pdett_ry4_free_trig_transform(&handle, ipar, &stat);
  }
  int64_t commit() { return run(routines<R>::commit); }
  int64_t forward() { return run(routines<R>::forward); }
  int64_t backward() { return run(routines<R>::backward); }

private:
  // Each routine gives its status twice, in stat and in ipar, and the two must agree. The copy in
  // ipar matters later: a nonzero one blocks the next call until it is cleared.
  template<class Routine> int64_t run(Routine routine) {
    routine(f.data(), &handle, ipar, dpar.data(), &stat);
    EXPECT_EQ(stat, ipar[pde_tt_ipar::status]);
    return stat;
  }
};

// Value k of an unscaled transform. Places count as in the default mode: data of kind 3 begin at 1.
template<class R> double value_at(const std::vector<R>& x, int64_t k, int64_t n, int64_t kind, bool forward) {
  const double half_turn = std::numbers::pi / double(4 * n);
  // Angles are whole multiples of pi/4n, so every kind can be written with integers. Reducing
  // modulo 8n, a full turn, before the conversion keeps the angle accurate for large j * k.
  const auto wave = [&](int64_t quarters) {          // of pi/4n
    const double angle = half_turn * double(quarters % (8 * n));
    // The comparison comes before the conditional: kinds 0, 3 and 5 get the sine, kinds 1, 2 and 4
    // the cosine.
    return kind % 2 == (kind == tt_sine || kind == tt_cosine) ? std::cos(angle) : std::sin(angle);
  };
  long double sum = 0;
  switch (kind) {
    case tt_sine:
      // The unit is pi/4n, so 4jk stands for pi jk/n. With n = 8, j = 1 and k = 4 that is 16 units
      // of pi/32, or pi/2.
      for (int64_t j = 1; j < n; ++j) sum += 2 * x[j] * wave(4 * j * k);
      return sum;
    case tt_cosine:
      // Both end values count once and the inner ones twice.
      for (int64_t j = 0; j <= n; ++j) sum += (j == 0 || j == n ? 1 : 2) * x[j] * wave(4 * j * k);
      return sum;
    // Forward, the output places lie halfway between the steps, hence 2k + 1, and x[0] counts
    // once. Backward, j and k change roles and all weights are 2; both sums in a row give 2n times
    // the data.
    case tt_staggered_cosine:
      for (int64_t j = 0; j < n; ++j)
        sum += forward ? (j ? 2 : 1) * x[j] * wave(2 * j * (2 * k + 1)) : 2 * x[j] * wave(2 * (2 * j + 1) * k);
      return sum;
    case tt_staggered_sine:
      // Places run from 1 to n, so the half step is 2k - 1 and the value that counts once is the
      // last.
      for (int64_t j = 1; j <= n; ++j)
        sum += forward ? (j < n ? 2 : 1) * x[j] * wave(2 * j * (2 * k - 1)) : 2 * x[j] * wave(2 * (2 * j - 1) * k);
      return sum;
    default:
      // Both places are shifted by half a step, so the sum is symmetric in j and k and the same in
      // both directions.
      for (int64_t j = 0; j < n; ++j) sum += 2 * x[j] * wave((2 * j + 1) * (2 * k + 1));
      return sum;
  }
}

// Places that hold data: kinds 0 and 2 take f[n] for zero, kinds 0 and 3 f[0].
bool holds_data(int64_t k, int64_t n, int64_t kind) {
  // With n = 8 the cosine has nine values, the sine seven and the other kinds eight.
  return kind == tt_cosine ||
         ((k > 0 || (kind != tt_sine && kind != tt_staggered_sine)) && (k < n || kind == tt_staggered_sine));
}

template<class R> void compare_with_sums(int64_t n, int64_t kind, bool forward, bool plain) {
  // The seed depends on n and kind, so a failure can be repeated.
  inputs in(unsigned(n + 100 * kind));
  transform<R> t(n, kind);
  t.ipar[pde_tt_ipar::plain] = plain;
  std::vector<R> x(n + 1);
  for (int64_t k = 0; k <= n; ++k)
    if (holds_data(k, n, kind)) x[k] = in.next<R>();
  // In plain mode value k of kind 3 lies at f[k - 1]. The rotation moves x[1] to the front and the
  // unused zero to the end, and every later look at f subtracts the shift.
  const int64_t shift = plain && kind == tt_staggered_sine;  // data begin at 0 there
  t.f = x;
  if (shift) std::rotate(t.f.begin(), t.f.begin() + 1, t.f.end());
  ASSERT_EQ(t.commit(), 0);
  ASSERT_EQ(forward ? t.forward() : t.backward(), 0);
  // By default forward divides by n and backward by 2; plain leaves the sums unscaled.
  const double factor = plain ? 1 : forward ? 1. / n : 0.5;
  // The allowed error grows with n for kinds 0 and 1 and with its root for the others: at n = 16,
  // 320 against 80 epsilons.
  const double growth = kind <= tt_cosine ? 20 * n : 20 * std::sqrt(n);  // those two add up
  for (int64_t k = 0; k <= n; ++k)
    if (holds_data(k, n, kind)) {
      EXPECT_TRUE(near(t.f[k - shift], factor * value_at(x, k, n, kind, forward), factor * growth * epsilon<R>))
          << "n " << n << ", kind " << kind << (forward ? ", forward" : ", backward") << ", place " << k;
    }
  // f still holds the first result, so the opposite transform must lead back to x, on the same
  // commit.
  ASSERT_EQ(forward ? t.backward() : t.forward(), 0);
  // Two unscaled sums multiply by 2n; the default factors 1/n and 1/2 cancel that.
  const double back = plain ? 2 * n : 1;
  for (int64_t k = 0; k <= n; ++k)
    if (holds_data(k, n, kind)) {
      EXPECT_TRUE(near(t.f[k - shift], wider<R>(back * x[k]), back * 2 * growth * epsilon<R>)) << n << ' ' << kind;
    }
}

TEST(TrigTransform, EqualsItsSumAndComesBack) {
  for (int64_t n = 2; n <= 40; ++n)
    for (int64_t kind = 0; kind < 6; ++kind)
      for (const bool forward : {true, false})
        for (const bool plain : {true, false}) {
          compare_with_sums<double>(n, kind, forward, plain);
          compare_with_sums<float>(n, kind, forward, plain);
          // An ASSERT leaves just the helper it stands in, so the failure is looked up here to end
          // the loops.
          if (::testing::Test::HasFailure()) return;
        }
}

// Long vectors, of which some values are compared.
template<class R> void expect_digits(int64_t n, int64_t kind, bool forward) {
  inputs in(unsigned(n + kind));
  transform<R> t(n, kind);
  for (int64_t k = 0; k <= n; ++k)
    if (holds_data(k, n, kind)) t.f[k] = in.next<R>();
  const std::vector<R> x = t.f;
  ASSERT_EQ(t.commit(), 0);
  ASSERT_EQ(forward ? t.forward() : t.backward(), 0);
  // A sum of n random terms grows about as the root of n, so size estimates the result and makes
  // the bound relative to it.
  const double factor = forward ? 1. / double(n) : 0.5, size = factor * std::sqrt(double(n));
  const double growth = kind <= tt_cosine ? 4 * n : 64;
  // Each compared value costs a sum over n terms, so six places have to do. They lie between 1 and
  // n - 1, where every kind holds data.
  for (const int64_t k : {int64_t(1), int64_t(2), n / 3, n / 2, n - 2, n - 1}) {
    EXPECT_TRUE(near(t.f[k], factor * value_at(x, k, n, kind, forward), size * growth * epsilon<R>))
        << "n " << n << ", kind " << kind << (forward ? ", forward" : ", backward") << ", place " << k;
  }
}

TEST(TrigTransform, KeepsTheDigitsOfLongVectors) {
  // Two powers of two, a power of three (3^8) and a prime, 10007.
  for (const int64_t n : {2048, 6561, 10007, 65536})
    for (int64_t kind = 0; kind < 6; ++kind)
      for (const bool forward : {true, false})
        expect_digits<double>(n, kind, forward), expect_digits<float>(n, kind, forward);
}

// What a commit makes of its parameters: statuses, and the first line with a value.
TEST(TrigTransform, ChecksItsParametersInOrder) {
  struct {
    int64_t n, kind;
    void (*spoil)(transform<double>&);
    int64_t status;
    // With n = 1 and kind 9 both are wrong and n is reported, which shows the order. Warnings add
    // up in the status: 10 for a bad dpar[0] and 1 for a nonzero end give 11, with the first
    // message compared.
    const char* message;
  } const cases[] = {{8, 0, [](transform<double>& t) { t.ipar[6] = 3; }, -10000, "449:3"},
      {1, 9, [](transform<double>&) {}, -100, "451:1"}, {8, 6, [](transform<double>&) {}, -100, "453:6"},
      {8, -1, [](transform<double>&) {}, -100, "453:-1"},
      {8, 0, [](transform<double>& t) { t.f[8] = 1e-3; }, 1, "475:1.000000e-03 476:8e-12"},
      {8, 0, [](transform<double>& t) { t.f[0] = t.dpar[0]; }, 0, ""},
      {8, 0, [](transform<double>& t) { t.f[0] = 1, t.ipar[10] = 1; }, 0, ""},
      {8, 2, [](transform<double>& t) { t.f[8] = -1; }, 1, "478:-1.000000e+00"},
      {8, 3, [](transform<double>& t) { t.f[0] = -1; }, 1, "484:-1.000000e+00"},
      {8, 2, [](transform<double>& t) { t.dpar[0] = -1; }, 10, "467:-1"},
      {8, 2, [](transform<double>& t) { t.dpar[0] = -1, t.f[8] = 1; }, 11, "467:-1"},
      {8, 4, [](transform<double>& t) { t.dpar[0] = -1; }, 0, ""},
      {8, 1, [](transform<double>& t) { t.ipar[9] = -3; }, 10, "481:-3 482 483:1"}};
  for (const auto& c : cases) {
    transform<double> t(c.n, c.kind);
    c.spoil(t);
    core::qor_test_messages();
    ::testing::internal::CaptureStdout();
    EXPECT_EQ(t.commit(), c.status) << c.message;
    ::testing::internal::GetCapturedStdout();
    const std::string messages = core::qor_test_messages();
    // substr throws when it starts past the end, so an empty text is passed on as it is.
    EXPECT_EQ(messages.empty() ? messages : messages.substr(8, std::strlen(c.message)), c.message);
  }
}

TEST(TrigTransform, StopsAtMisuseAndAtZerosInItsTables) {
  transform<double> t(8, 2);
  t.ipar[1] = t.ipar[2] = 0;
  // Kind 2 takes f[8] for zero, so this value brings the warning status 1.
  t.f[8] = 1;
  EXPECT_EQ(t.commit(), 1);
  const auto data = t.f;
  EXPECT_EQ(t.forward(), -10000);                    // the warning blocks it until it is cleared
  EXPECT_TRUE(same(t.f, data));
  // Clearing the status lets the call get as far as the bad kind. The refusal sets it again, hence
  // the second clearing.
  t.ipar[6] = 0, t.ipar[5] = 7;
  EXPECT_EQ(t.backward(), -100);
  t.ipar[6] = 0, t.ipar[5] = 2;
  EXPECT_EQ(t.forward(), 0);
  t.dpar[8 + 2] = 0;                                 // the first divisor
  EXPECT_EQ(t.forward(), -200);
  transform<float> twice(8, 4);
  twice.ipar[1] = 0;
  EXPECT_EQ(twice.commit(), 0);
  twice.dpar[2 * 8 + 5] = 0;                         // the last one, though sums of this kind don't divide by it
  EXPECT_EQ(twice.forward(), -200);
  // The zero stays in dpar, and backward still succeeds.
  twice.ipar[6] = 0;
  EXPECT_EQ(twice.backward(), 0);
  // With ipar[0] at 0, backward succeeds once more and the next call is refused. The place gets n
  // back before the destructor runs.
  t.ipar[6] = t.ipar[0] = 0;
  EXPECT_EQ(t.backward(), 0);
  EXPECT_EQ(t.forward(), -10000);
  t.ipar[0] = 8;
}

TEST(TrigTransform, SaysThatItHasNoMemory) {
  for (int64_t kind = tt_staggered_cosine; kind <= tt_staggered2_sine; ++kind)
    for (const bool forward : {true, false}) {
      transform<double> t(5000, kind);
      t.ipar[pde_tt_ipar::errors] = 0;
      ASSERT_EQ(t.commit(), 0);
      // Place 1 holds data in all these kinds, so the later comparison has a nonzero value to look
      // at.
      t.f[1] = 1;
      const auto data = t.f;
      // Counted after the commit, so its blocks are in the figure and a failed transform must
      // return to exactly that number.
      const int64_t blocks = core::qor_test_blocks_in_use();
      core::qor_test_fail_allocation(1);
      EXPECT_EQ(forward ? t.forward() : t.backward(), -1000);
      // Switched off before the destructor and the next round.
      core::qor_test_fail_allocation(0);
      EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
      EXPECT_TRUE(same(t.f, data));
    }
}

}  // namespace
}  // namespace qor
