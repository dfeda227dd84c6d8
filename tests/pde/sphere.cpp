// The sphere: spherical harmonics are solutions, and the scheme's error falls with the square of its step.
#include <numbers>

#include "core/test_control.h"
#include "qor_pde.h"
#include "support/values.h"

namespace qor {
namespace {

using namespace test;

// Maps a real type to its six entry points, so that sphere_problem takes one path in both
// precisions: its constructor initialises, fill writes a right side with a known solution, commit
// prepares, solve writes the solution over the right side, and error compares it with the
// harmonic. The steps share ipar, dpar and the handles, so their order matters. The _p routines
// serve a full circle of longitudes, the _np ones an arc.
template<class R> struct routines;
#define ROUTINES(p, R)                                                   \
  template<> struct routines<R> {                                        \
    static constexpr auto init_np = qor_pdepl_ry4_##p##_init_sph_np;     \
    static constexpr auto init_p = qor_pdepl_ry4_##p##_init_sph_p;       \
    static constexpr auto commit_np = qor_pdepl_ry4_##p##_commit_sph_np; \
    static constexpr auto commit_p = qor_pdepl_ry4_##p##_commit_sph_p;   \
    static constexpr auto solve_np = qor_pdepl_ry4_##p##_sph_np;         \
    static constexpr auto solve_p = qor_pdepl_ry4_##p##_sph_p;           \
  };
QOR_FOR_REAL(ROUTINES)

constexpr double pi = std::numbers::pi;

// u vanishes on all edges of its part; -div grad u = eigenvalue u.
struct harmonic {
  const char* name;
  // Selects the _p routines, so it must agree with the longitudes: true goes with a span of 2 pi.
  bool circle;
  // A harmonic of degree l has the eigenvalue l(l + 1): 2 for degree 1, 6 for degree 2. A value
  // that doesn't fit u would make fill write the right side of another problem.
  double longitudes[2], latitudes[2], eigenvalue;
  double (*u)(double phi, double theta);
};
const harmonic whole[] = {{"cos t", true, {0, 2 * pi}, {0, pi}, 2, [](double, double t) { return std::cos(t); }},
    {"sin t cos p", true, {0, 2 * pi}, {0, pi}, 2, [](double p, double t) { return std::sin(t) * std::cos(p); }},
    {"sin2 t sin 2p", true, {0, 2 * pi}, {0, pi}, 6,
        [](double p, double t) { return std::sin(t) * std::sin(t) * std::sin(2 * p); }}};
// These have real edges, and each function is zero there: sin t cos t at t = pi/2, sin 2p at p = 0
// and pi/2, sin p at p = 0 and pi.
const harmonic parts[] = {{"northern half", true, {0, 2 * pi}, {0, pi / 2}, 6,
                              [](double p, double t) { return std::sin(t) * std::cos(t) * std::sin(p); }},
    {"arc", false, {0, pi / 2}, {0, pi}, 6,
        [](double p, double t) { return std::sin(t) * std::sin(t) * std::sin(2 * p); }},
    {"quarter", false, {0, pi}, {0, pi / 2}, 6,
        [](double p, double t) { return std::sin(t) * std::cos(t) * std::sin(p); }}};

// Holds the harmonic by reference, so the harmonic must outlive the problem.
template<class R> struct sphere_problem {
  const harmonic& h;
  // stat starts at 5, so the 0 expected after init must have been written by init.
  int64_t nx, ny, ipar[pde_ipar::entries] = {}, stat = 5;
  R q, ends[4];
  std::vector<R> dpar, f;
  dft_descriptor *sine = nullptr, *cosine = nullptr;

  sphere_problem(const harmonic& h, int64_t n, double q)
      : h(h),
        nx(n),
        ny(n),
        q(R(q)),
        ends{R(h.longitudes[0]), R(h.longitudes[1]), R(h.latitudes[0]), R(h.latitudes[1])},
        dpar(5 * (n + n) / 2 + 16) {
    (h.circle ? routines<R>::init_p : routines<R>::init_np)(
        &ends[0], &ends[1], &ends[2], &ends[3], &nx, &ny, &this->q, ipar, dpar.data(), &stat);
    EXPECT_EQ(stat, 0);
  }
  // The branch must match the one in the constructor, since the circle has a second handle to
  // free. It runs after refused commits too, and a status of 0 is expected there as well.
  ~sphere_problem() {
    if (h.circle) qor_pdepl_ry4_free_sph_p(&sine, &cosine, ipar, &stat);
    else qor_pdepl_ry4_free_sph_np(&sine, ipar, &stat);
    EXPECT_EQ(stat, 0);
  }
  // Node i runs along longitude and j along latitude, both from 0 to n inclusive. With n = 16 on
  // the whole sphere, i = 8 and j = 4 give phi = pi and theta = pi/4.
  double u(int64_t i, int64_t j) const {
    return h.u(ends[0] + i * double(ends[1] - ends[0]) / nx, ends[2] + j * double(ends[3] - ends[2]) / ny);
  }
  // Since -div grad u = eigenvalue u, the operator with q added turns u into (eigenvalue + q) u;
  // for cos t and q = 2 that is 4 cos t. Longitude varies fastest, the layout error relies on. A
  // solve overwrites f, so refill before the next commit.
  void fill(double scale = 1) {
    f.clear();
    for (int64_t j = 0; j <= ny; ++j)
      for (int64_t i = 0; i <= nx; ++i) f.push_back(R(scale * (h.eigenvalue + q) * u(i, j)));
  }
  int64_t commit() {
    if (h.circle) routines<R>::commit_p(f.data(), &sine, &cosine, ipar, dpar.data(), &stat);
    else routines<R>::commit_np(f.data(), &sine, ipar, dpar.data(), &stat);
    return stat;
  }
  int64_t solve() {
    if (h.circle) routines<R>::solve_p(f.data(), &sine, &cosine, ipar, dpar.data(), &stat);
    else routines<R>::solve_np(f.data(), &sine, ipar, dpar.data(), &stat);
    EXPECT_EQ(stat, ipar[0]);
    return stat;
  }
  // `singular`: up to a constant.
  double error(bool singular = false) const {
    double shift = 0, most = 0;
    const auto difference = [&](int64_t i, int64_t j) { return f[j * (nx + 1) + i] - u(i, j); };
    // With singular set, shift becomes the mean difference over all nodes, which takes the free
    // constant out of the comparison. Otherwise it stays 0 and an offset counts as error.
    for (int64_t j = 0; j <= ny; ++j)
      for (int64_t i = 0; i <= nx; ++i) shift += singular ? difference(i, j) / double(f.size()) : 0;
    for (int64_t j = 0; j <= ny; ++j)
      for (int64_t i = 0; i <= nx; ++i)
        if (const double e = std::abs(difference(i, j) - shift); !(e <= most)) most = e;
    return most;
  }
};

template<class R> void expect_second_order(const harmonic& h, double q) {
  double before = 0;
  // Each n halves the step, so a second-order error should fall about fourfold. The test asks for
  // a factor of 3.4 and adds a rounding allowance, which matters most in single precision.
  for (const int64_t n : {16, 32, 64}) {
    sphere_problem<R> p(h, n, q);
    p.ipar[pde_ipar::warnings] = 0;
    // With q = 0 on a closed sphere a constant can be added to any solution. Solve then returns 1
    // instead of 0, which is why its status is compared with this flag.
    const bool singular = h.circle && q == 0 && p.ipar[pde_ipar::kind] == 0;
    p.fill();
    ASSERT_EQ(p.commit(), 0) << h.name;
    ASSERT_EQ(p.solve(), singular) << h.name;
    const double error = p.error(singular);
    // The first grid has nothing to be compared with, so it gets a fixed bound.
    if (before) EXPECT_LT(error, before / 3.4 + 1e4 * epsilon<R>) << h.name << ", q = " << q << ", " << n;
    else EXPECT_LT(error, 0.2) << h.name;
    before = error;

    const auto first = p.f;
    p.fill(-2);
    // Stage 9 commits again on the set-up already made; the same value without an earlier commit
    // is refused with -10000.
    p.ipar[0] = 9;
    ASSERT_EQ(p.commit(), 0) << h.name;
    ASSERT_EQ(p.solve(), singular) << h.name;
    // No shift is removed here, so in the singular case the constant that solve picks must scale
    // by -2 as well.
    for (std::size_t i = 0; i < first.size(); ++i) ASSERT_NEAR(p.f[i], -2 * first[i], 1e3 * epsilon<R>) << h.name;
  }
}

TEST(Sphere, SolvesForHarmonicsWithTheOrderOfItsScheme) {
  // The arrays decay to pointers in the pairs, so their length 3 is written beside them and must
  // follow any change to the tables.
  for (const double q : {0., 2.})
    for (const auto& set : {std::pair{whole, 3}, {parts, 3}})
      for (int i = 0; i < set.second; ++i) {
        expect_second_order<double>(set.first[i], q);
        expect_second_order<float>(set.first[i], q);
      }
}

// A constant has q alone to hold it.
TEST(Sphere, KeepsItsMeanWhereQFixesIt) {
  const harmonic one{"1", true, {0, 2 * pi}, {0, pi}, 0, [](double, double) { return 1.; }};
  sphere_problem<double> p(one, 16, 2);
  p.fill();
  ASSERT_EQ(p.commit(), 0);
  ASSERT_EQ(p.solve(), 0);
  // The eigenvalue is 0, so the right side is q = 2 everywhere and the solution 1. The differences
  // of a constant vanish, which leaves rounding as the error and allows so tight a bound.
  EXPECT_LT(p.error(), 1e-12);
  // With 400 steps over pi, 1/h^2 is about 16,000 against q = 1, so single precision rounding
  // weighs far more here and the bound is wider.
  sphere_problem<float> fine(one, 400, 1);
  fine.fill();
  ASSERT_EQ(fine.commit(), 0);
  ASSERT_EQ(fine.solve(), 0);
  EXPECT_LT(fine.error(), 0.01);
}

// With q and the lengths put back, stage 9 does what it did the first time.
TEST(Sphere, TakesLengthsThatAreStoredAgain) {
  sphere_problem<double> p(whole[1], 16, 2);
  // Copied before the commit, which puts other values in these places of dpar.
  const double lengths[] = {p.dpar[0], p.dpar[1]};
  p.fill();
  ASSERT_EQ(p.commit(), 0);
  const auto tables = p.dpar;
  p.fill();
  p.ipar[0] = 9, p.dpar[0] = lengths[0], p.dpar[1] = lengths[1], p.dpar[3] = 2;
  ASSERT_EQ(p.commit(), 0);
  EXPECT_TRUE(same(p.dpar, tables));
}

TEST(Sphere, RefusesPolesThatAreNeitherFreeNorFixed) {
  sphere_problem<double> p(whole[0], 8, 2);
  p.ipar[pde_ipar::errors] = 0;
  p.fill();
  ASSERT_EQ(p.commit(), 0);
  // Changed after a good commit, so it is solve itself that has to notice.
  p.ipar[pde_ipar::kind] = 3;
  EXPECT_EQ(p.solve(), -100);
}

TEST(Sphere, RefusesWhatItCannotSolve) {
  struct {
    void (*spoil)(int64_t* ipar, double* dpar);
    const char* circle;                              // first line of the message
    // Null where the case doesn't apply to an arc; the loop skips it.
    const char* arc;
    int64_t status;
  } const cases[] = {{[](int64_t* i, double*) { i[0] = 5; }, "124", "124", -10000},
      {[](int64_t* i, double*) { i[0] = 9; }, "124", "124", -10000},  // without a set-up before
      {[](int64_t* i, double*) { i[12] = 0; }, "23:0", "23:0", -100},
      {[](int64_t* i, double*) { i[13] = 0; }, "18:0", "18:0", -100},
      {[](int64_t* i, double*) { i[12] = 7; }, "42:7", nullptr, -100},
      {[](int64_t* i, double*) { i[2] = 2; }, "103:2", "103:2", -100},
      {[](int64_t*, double* d) { d[0] = -1; }, "64:-1", "64:-1", -100},
      {[](int64_t*, double* d) { d[1] = 0; }, "69:0", "69:0", -100},
      {[](int64_t*, double* d) { d[3] = -1; }, "194:-1", "194:-1", 1}};
  for (const harmonic* h : {&whole[0], &parts[1]})
    for (const auto& c : cases) {
      const char* const line = h->circle ? c.circle : c.arc;
      if (!line) continue;
      sphere_problem<double> p(*h, 8, 2);
      p.fill();
      c.spoil(p.ipar, p.dpar.data());
      // The comparison below needs text that begins with this commit's message, hence this read
      // whose result is dropped.
      core::qor_test_messages();
      ::testing::internal::CaptureStdout();
      // EXPECT rather than ASSERT: an early return would leave stdout captured.
      EXPECT_EQ(p.commit(), c.status) << line;
      ::testing::internal::GetCapturedStdout();
      // Skips the first six characters and compares a prefix. A text shorter than six would make
      // substr throw.
      EXPECT_EQ(std::string(core::qor_test_messages()).substr(6, std::strlen(line)), line);
    }
}

}  // namespace
}  // namespace qor
