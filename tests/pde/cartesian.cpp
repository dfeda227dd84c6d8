// Rectangles and boxes: linear solutions, which the difference scheme returns to rounding, under all conditions.
#include <array>
#include <functional>

#include "core/test_control.h"
#include "qor_pde.h"
#include "support/values.h"

namespace qor {
namespace {

using namespace test;

// `uneven_box` goes with float only: for double, commit() and solve() make no call for it and
// return the `stat` they find. The number of the scheme is part of the name that failures print.
enum class scheme { rectangle, box, uneven_box };

// Maps a real type to its C entry points, so that linear_problem can be written once for both
// precisions.
template<class R> struct routines;
#define ROUTINES(p, R)                                                         \
  template<> struct routines<R> {                                              \
    static constexpr auto init_2d = qor_pdepl_ry4_##p##_init_helmholtz_2d;     \
    static constexpr auto commit_2d = qor_pdepl_ry4_##p##_commit_helmholtz_2d; \
    static constexpr auto solve_2d = qor_pdepl_ry4_##p##_helmholtz_2d;         \
    static constexpr auto init_3d = qor_pdepl_ry4_##p##_init_helmholtz_3d;     \
    static constexpr auto commit_3d = qor_pdepl_ry4_##p##_commit_helmholtz_3d; \
    static constexpr auto solve_3d = qor_pdepl_ry4_##p##_helmholtz_3d;         \
  };
QOR_FOR_REAL(ROUTINES)

constexpr const char* pairs[] = {"DD", "DN", "ND", "NN", "PP"};

// u = 1 + the sum of slope x, with no slope in periodic directions. The box begins at the point `from`.
template<class R> struct linear_problem {
  scheme what;
  // A rectangle uses the first two entries of `n`, `from` and `to`. The third entry of n still
  // counts in the size of dpar.
  int D;
  // Two letters for each direction, the lower side first: D gives the value, N the derivative, and
  // PP closes the direction into a circle. "DNPP" has a fixed value at the low x side and a
  // derivative at the high one.
  std::string conditions;
  std::array<int64_t, 3> n;
  R q, from[3] = {R(0.5), -1, 2}, to[3] = {R(1.5), R(0.25), R(3.5)};
  bool compact;
  // `stat` starts at a value other than 0, so a set-up that doesn't write it fails the check in
  // the constructor.
  int64_t ipar[pde_ipar::entries] = {}, stat = 5;
  // `f` is the right-hand side before commit() and the solution after solve(). `sides` is ordered
  // low x, high x, low y, high y, low z, high z, and the last two stay empty for a rectangle.
  std::vector<R> dpar, f, hx, sides[6];
  // Null until a commit fills them. Rectangles pass only the first, boxes both.
  dft_descriptor* handles[2] = {};

  linear_problem(scheme what, const std::string& conditions, std::array<int64_t, 3> n, double q, bool compact = false)
      : what(what),
        D(what == scheme::rectangle ? 2 : 3),
        conditions(conditions),
        n(n),
        q(R(q)),
        compact(compact),
        dpar(5 * (n[0] + n[1] + n[2]) / 2 + 16) {
    // Has to be set before the set-up call, which receives ipar, because points() later reads the
    // sizes from there.
    ipar[pde_ipar::compact] = compact;
    // The members are used here since the parameters hide them: `q` as a parameter is a double,
    // while the routines take the address of an R.
    const char* bc = this->conditions.data();
    if (D == 2)
      routines<R>::init_2d(&from[0], &to[0], &from[1], &to[1], &n[0], &n[1], bc, &this->q, ipar, dpar.data(), &stat);
    else
      (what == scheme::box ? routines<R>::init_3d : uneven_init())(&from[0], &to[0], &from[1], &to[1], &from[2], &to[2],
          &n[0], &n[1], &n[2], bc, &this->q, ipar, dpar.data(), &stat);
    EXPECT_EQ(stat, 0);
    // Steps that grow and shrink by a half.
    double sum = 0;
    for (int64_t i = 0; i < n[0]; ++i) sum += 2 + i % 3;
    // Weights 2, 3, 4, 2, 3 and so on, divided by their sum, so the steps add up to the whole
    // edge. With five intervals the sum is 14 and the first step is 2/14 of the edge.
    for (int64_t i = 0; i < n[0]; ++i) hx.push_back(R((2 + i % 3) / sum * (to[0] - from[0])));
  }
  // Runs for problems without a commit too, with null handles. Don't copy a problem: the copy
  // would hold the same handles and pass them to the free routine a second time.
  ~linear_problem() {
    if (D == 2) qor_pdepl_ry4_free_helmholtz_2d(handles, ipar, &stat);
    else qor_pdepl_ry4_free_helmholtz_3d(handles, handles + 1, ipar, &stat);
  }

  // Both branches must give a function of the type of init_3d, since the constructor chooses
  // between the two in one conditional expression.
  static auto uneven_init() {
    if constexpr (sizeof(R) == 4) return qor_pdepl_ry4_s_init_helmholtz_nonuniform_3d;
    else return routines<R>::init_3d;
  }
  // Counts points, one more than the intervals that ipar holds after the set-up. A direction the
  // problem doesn't have counts as one point, so loops over three directions serve rectangles as
  // well.
  int64_t points(int d) const { return d < D ? ipar[pde_ipar::sizes + d] + 1 : 1; }
  // The grid index of the first stored point. The compact layout leaves out a lower row whose
  // values are given, so storage index 0 is then grid index 1.
  int64_t first_point(int d) const { return compact && conditions[2 * d] == 'D'; }
  double slope(int d) const {
    constexpr double slopes[] = {0.75, -0.5, 0.25};
    return conditions[2 * d] == 'P' ? 0 : slopes[d];
  }
  // Takes a grid index, not a storage index. Uneven steps are added up from the start on each
  // call. Even ones are computed directly: x at i = 4 of 8 is 0.5 + 4 * 1 / 8 = 1.
  double place(int d, int64_t i) const {
    if (d == 0 && what == scheme::uneven_box) {
      double x = from[0];
      for (int64_t k = 0; k < i; ++k) x += hx[k];
      return x;
    }
    return from[d] + i * (double(to[d]) - from[d]) / n[d];
  }
  // Takes storage indices and shifts them by first_point(). In the full layout of a rectangle
  // without circles the first corner (0.5, -1) gives 1 + 0.75 * 0.5 + 0.5 = 1.875.
  double u(const std::array<int64_t, 3>& at) const {
    double sum = 1;
    for (int d = 0; d < D; ++d) sum += slope(d) * place(d, at[d] + first_point(d));
    return sum;
  }
  // Calls `each` with the three indices and the position in f, where x runs fastest. On 9 x 7
  // points, point (2, 2) is at 2 + 9 * 2 = 20.
  template<class Each> void each_point(const Each& each) const {
    for (int64_t k = 0; k < points(2); ++k)
      for (int64_t j = 0; j < points(1); ++j)
        for (int64_t i = 0; i < points(0); ++i) each(std::array{i, j, k}, i + points(0) * (j + points(1) * k));
  }

  // Fills f and the values at the sides. `scale` makes another right-hand side.
  void fill(double scale = 1) {
    f.assign(points(0) * points(1) * points(2), 0);
    // The second derivatives of a linear u vanish, so q u is all that remains on the right-hand
    // side.
    each_point([&](auto at, int64_t i) { f[i] = R(scale * q * u(at)); });
    for (int side = 0; side < 2 * D; ++side) {
      // The other two directions, the lower one first and running fastest: y and z for x sides, x
      // and z for y sides, x and y for z sides. In a rectangle z has one point.
      const int d = side / 2, a = d == 0, b = d == 2 ? 1 : 2;
      sides[side].clear();
      for (int64_t j = 0; j < points(b); ++j)
        for (int64_t i = 0; i < points(a); ++i) {
          std::array<int64_t, 3> at{};
          // first_point() is taken off because u() adds it again. The place is then exactly on the
          // side even where the compact layout doesn't store that row, with index -1 for the low
          // side.
          at[a] = i, at[b] = j, at[d] = (side % 2 ? n[d] : 0) - first_point(d);
          // Derivatives point outwards: the slope at the high side, its negative at the low side.
          // Periodic sides get zeros, since their slope is 0.
          sides[side].push_back(R(conditions[side] == 'D' ? scale * u(at) : scale * slope(d) * (side % 2 ? 1 : -1)));
        }
    }
  }
  // Works on f in place, so fill() must come before each new commit. The stage to run is read from
  // ipar[0], and the status replaces it there.
  int64_t commit() {
    const R* g[6];
    for (int i = 0; i < 6; ++i) g[i] = sides[i].data();
    if (D == 2) routines<R>::commit_2d(f.data(), g[0], g[1], g[2], g[3], handles, ipar, dpar.data(), &stat);
    else if (what == scheme::box)
      routines<R>::commit_3d(
          f.data(), g[0], g[1], g[2], g[3], g[4], g[5], handles, handles + 1, ipar, dpar.data(), &stat);
    else if constexpr (sizeof(R) == 4)
      qor_pdepl_ry4_s_commit_helmholtz_nonuniform_3d(
          f.data(), g[0], g[1], g[2], g[3], g[4], g[5], handles, handles + 1, ipar, dpar.data(), hx.data(), &stat);
    // The status comes back in two places, and they must agree.
    EXPECT_EQ(stat, ipar[0]);
    return stat;
  }
  // Needs a commit first and turns the committed right-hand side in f into the solution. The
  // uneven routine isn't given the steps again: only the commit receives hx.
  int64_t solve() {
    const R* g[6];
    for (int i = 0; i < 6; ++i) g[i] = sides[i].data();
    if (D == 2) routines<R>::solve_2d(f.data(), g[0], g[1], g[2], g[3], handles, ipar, dpar.data(), &stat);
    else if (what == scheme::box)
      routines<R>::solve_3d(
          f.data(), g[0], g[1], g[2], g[3], g[4], g[5], handles, handles + 1, ipar, dpar.data(), &stat);
    else if constexpr (sizeof(R) == 4)
      qor_pdepl_ry4_s_helmholtz_nonuniform_3d(
          f.data(), g[0], g[1], g[2], g[3], g[4], g[5], handles, handles + 1, ipar, dpar.data(), &stat);
    return stat;
  }

  // The largest error against scale u + shift.
  double error(double scale = 1, double shift = 0) const {
    // `shift` is for problems that fix u only up to a constant.
    double most = 0;
    each_point([&](auto at, int64_t i) {
      const double e = std::abs(f[i] - (scale * u(at) + shift));
      if (!(e <= most)) most = e;
    });
    return most;
  }
  // Grows with the square of the largest number of intervals. In single, 32 intervals allow 1024 /
  // 2^22, about 2.4e-4, of the largest |u|. In double the limit stays at 1e-12 up to 32 intervals
  // and is four times that at 64.
  double bound() const {
    double largest = 0;
    each_point([&](auto at, int64_t) { largest = std::max(largest, std::abs(u(at))); });
    const double most = double(*std::max_element(n.begin(), n.begin() + D));
    return sizeof(R) == 8 ? 1e-12 * std::max(1., most / 32) * std::max(1., most / 32)
                          : std::max(most * most, 16.) / (1 << 22) * largest;
  }
  std::string name() const {
    return conditions + ", " + std::to_string(n[0]) + " x " + std::to_string(n[1]) + " x " + std::to_string(n[2]) +
           (compact ? ", compact" : "") + (sizeof(R) == 4 ? ", single" : ", double") + ", scheme " +
           std::to_string(int(what));
  }
};

// Solves a problem, and then another right-hand side after a commit without its set-up.
template<class R>
void expect_solved(scheme what, const std::string& conditions, std::array<int64_t, 3> n, bool compact = false) {
  // A positive q gives even the conditions without a D one solution only, so the status is 0 and
  // not the 1 of a free problem.
  linear_problem<R> p(what, conditions, n, 0.7, compact);
  p.fill();
  ASSERT_EQ(p.commit(), 0) << p.name();
  ASSERT_EQ(p.solve(), 0) << p.name();
  EXPECT_LE(p.error(), p.bound()) << p.name();
  p.fill(-2);
  // Stage 9 leaves out the set-up, so the second solution relies on the tables and handles of the
  // first commit.
  p.ipar[0] = 9;
  ASSERT_EQ(p.commit(), 0) << p.name();
  ASSERT_EQ(p.solve(), 0) << p.name();
  // The solution is twice as large now, and so is the error allowed.
  EXPECT_LE(p.error(-2), 2 * p.bound()) << p.name();
}

TEST(Rectangle, ReturnsLinearSolutionsUnderAllConditions) {
  // The 25 pairs of conditions meet even and odd sizes, and one size with a single interval in y.
  // The third entry of n is left at 0.
  for (const std::string x : pairs)
    for (const std::string y : pairs)
      for (const auto& n : {std::array<int64_t, 3>{8, 6}, {7, 5}, {32, 1}, {5, 32}, {4, 2}, {20, 9}}) {
        expect_solved<double>(scheme::rectangle, x + y, n);
        expect_solved<float>(scheme::rectangle, x + y, n);
      }
}

TEST(Box, ReturnsLinearSolutionsUnderAllConditions) {
  for (const std::string x : pairs)
    for (const std::string y : pairs)
      for (const std::string z : pairs)
        for (const auto& n : {std::array<int64_t, 3>{8, 6, 4}, {5, 7, 3}, {12, 4, 1}}) {
          expect_solved<double>(scheme::box, x + y + z, n);
          expect_solved<float>(scheme::box, x + y + z, n);
        }
}

// Only x may have as few as one interval here. The sizes in y and z stay at four or more, as
// periodic lines there need enough points for their transforms.
TEST(UnevenBox, ReturnsLinearSolutionsUnderAllConditionsInBothLayouts) {
  for (const std::string x : pairs)
    for (const std::string y : pairs)
      for (const std::string z : pairs)
        for (const auto& n : {std::array<int64_t, 3>{8, 6, 4}, {5, 7, 5}, {1, 4, 8}, {3, 20, 5}}) {
          expect_solved<float>(scheme::uneven_box, x + y + z, n);
          // Between two fixed rows a single interval has no unknown, so the compact layout is
          // tried with the sizes 8 and 5 in x only.
          if (n[0] > 3) expect_solved<float>(scheme::uneven_box, x + y + z, n, true);
        }
}

// Fine steps in one direction: values at the sides count millions of times as much as f, or eigenvalues are tiny beside
// the 2 of the systems' diagonal.
template<class R> void expect_digits() {
  // The fine direction is x twice, with an even and an odd count, and then y.
  for (const auto& n : {std::array<int64_t, 3>{2000, 16}, {1999, 16}, {16, 2000}})
    for (const char* conditions : {"DDDD", "DNDN", "NDDD", "NNDD", "PPND"}) {
      linear_problem<R> p(scheme::rectangle, conditions, n, 0.7);
      p.fill();
      ASSERT_EQ(p.commit(), 0);
      ASSERT_EQ(p.solve(), 0);
      // bound() would be of no use here: for 2000 intervals in single it allows 4e6 / 2^22, about
      // 0.95 times the largest |u|.
      EXPECT_LE(p.error(), 2500 * epsilon<R>) << p.name();
    }
}
TEST(Rectangle, KeepsItsDigitsWhereOneDirectionIsFiner) { expect_digits<float>(), expect_digits<double>(); }

// Without a fixed value and without q the solution comes back with mean zero.
template<class R> void expect_singular(scheme what, const std::string& conditions) {
  // With q = 0 and no D, adding a constant to a solution gives another one.
  linear_problem<R> p(what, conditions, {8, 6, 4}, 0);
  p.fill();
  ASSERT_EQ(p.commit(), 0);
  // Reading the messages also empties them, so the search below sees what solve() reports and
  // nothing from before.
  core::qor_test_messages();
  ::testing::internal::CaptureStdout();
  // 1 is a warning: the solution is there, and ipar[0] is 0 as after a plain success.
  EXPECT_EQ(p.solve(), 1) << p.name();
  ::testing::internal::GetCapturedStdout();
  EXPECT_EQ(p.ipar[0], 0);
  EXPECT_NE(std::string(core::qor_test_messages()).find("167"), std::string::npos);
  double mean = 0, u_mean = 0;
  // `mean` stays a sum over all points, while `u_mean` is divided below. For a linear u it makes
  // no difference whether end points count in full or by half, as both means are the value in the
  // middle.
  p.each_point([&](auto at, int64_t i) { mean += p.f[i], u_mean += p.u(at); });
  EXPECT_LE(std::abs(mean), 1e3 * epsilon<R>) << p.name();
  EXPECT_LE(p.error(1, -u_mean / double(p.f.size())), p.bound()) << p.name();
}

TEST(FreeProblems, ComeBackWithMeanZeroAndAWarning) {
  // One D in any direction would fix the constant, so only NN and PP are combined.
  for (const std::string x : {"NN", "PP"})
    for (const std::string y : {"NN", "PP"}) {
      expect_singular<double>(scheme::rectangle, x + y);
      expect_singular<float>(scheme::rectangle, x + y);
      for (const std::string z : {"NN", "PP"}) {
        expect_singular<double>(scheme::box, x + y + z);
        expect_singular<float>(scheme::box, x + y + z);
        expect_singular<float>(scheme::uneven_box, x + y + z);
      }
    }
}

// A constant on the right has no solution: it leaves nothing behind, however long the line is.
TEST(FreeProblems, LeaveOutTheMeanOfTheirRightHandSide) {
  const auto expect_none = [](scheme what, const std::string& conditions, const std::array<int64_t, 3>& n) {
    linear_problem<float> p(what, conditions, n, 0);
    // Turns the expected warning off, as the output isn't captured here.
    p.ipar[pde_ipar::warnings] = 0;
    p.fill();
    // With zero derivatives at the sides a constant f contradicts the equation. Once its mean is
    // taken out nothing should remain, and a small rest would grow with the square of the 4000
    // intervals.
    std::fill(p.f.begin(), p.f.end(), 3.3f);
    for (auto& side : p.sides) std::fill(side.begin(), side.end(), 0.f);
    ASSERT_EQ(p.commit(), 0);
    ASSERT_EQ(p.solve(), 1);
    for (const float u : p.f) ASSERT_LE(std::abs(u), 1e-6) << p.name();
  };
  for (const std::string pair : {"NN", "PP"}) {
    // The long line is y in the rectangle, z in the box and x in the uneven box.
    expect_none(scheme::rectangle, pair + pair, {4, 4000, 0});
    expect_none(scheme::box, pair + pair + pair, {4, 4, 4000});
    expect_none(scheme::uneven_box, pair + pair + pair, {1000, 4, 4});
  }
}

// q h^2 lies below the tolerance, but q doesn't.
TEST(FreeProblems, KeepTheirMeanWhereQFixesIt) {
  // The step in x is 1 / 200, so q h^2 is 2.5e-5. Were the problem taken for a free one, the
  // status would be 1 and the mean of u would be lost.
  linear_problem<float> p(scheme::rectangle, "NNNN", {200, 200, 0}, 1);
  p.fill();
  ASSERT_EQ(p.commit(), 0);
  EXPECT_EQ(p.solve(), 0);
  EXPECT_LE(p.error(), 0.01);
  linear_problem<float> uneven(scheme::uneven_box, "NNNNNN", {8, 8, 8}, 1e-3);
  uneven.fill();
  ASSERT_EQ(uneven.commit(), 0);
  EXPECT_EQ(uneven.solve(), 0);
  EXPECT_LE(uneven.error(), 0.01);
}

// What a commit refuses: how the arrays are spoilt, the first number of its message, the status.
struct refusal {
  std::function<void(int64_t* ipar, double* dpar)> spoil;
  // The start of the expected report after its two leading numbers: the number of a text and,
  // after the colon, its values.
  const char* message;
  int64_t status;
};
void expect_refusals(scheme what, const std::vector<refusal>& refusals) {
  for (const refusal& r : refusals) {
    // One fixed, one derivative and one periodic direction. A rectangle reads the first four
    // letters only.
    linear_problem<double> p(what, "DDNNPP", {8, 6, 4}, 0.7);
    p.fill();
    // Comes after the set-up, so the commit is the first to see the spoilt entry.
    r.spoil(p.ipar, p.dpar.data());
    core::qor_test_messages();
    ::testing::internal::CaptureStdout();
    EXPECT_EQ(p.commit(), r.status) << r.message;
    ::testing::internal::GetCapturedStdout();
    // Two numbers with their spaces take six characters, and the space after the message is the
    // seventh. Comparing that space too keeps "54:0" from matching "54:05". Warnings carry 12
    // where errors carry 11.
    EXPECT_EQ(std::string(core::qor_test_messages()).substr(0, 7 + std::strlen(r.message)),
        std::string(r.status == 1 ? "10 12 " : "10 11 ") + r.message + " ")
        << r.message;
  }
}

TEST(Commit, RefusesWhatItCannotSolveInAFixedOrder) {
  const auto set = [](int entry, int64_t value) { return [=](int64_t* ipar, double*) { ipar[entry] = value; }; };
  const auto set_real = [](int entry, double value) { return [=](int64_t*, double* dpar) { dpar[entry] = value; }; };
  // Most rows spoil one entry at stage 0. The last two also choose a stage that leaves out the
  // set-up, where a zero step or a bad entry 5 is reported under another number. The status 1 of
  // entry 3 is a warning, not a refusal.
  expect_refusals(scheme::rectangle,
      {{set(0, 5), "121", -10000}, {set(12, 0), "13:0", -100}, {set(13, -1), "18:-1", -100}, {set(6, 3), "87:3", -100},
          {set(9, -1), "99:-1", -100}, {set(7, 2), "1184:0,2", -100}, {set(8, 2), "1190:2,1", -100},
          {set_real(0, 0), "54:0", -100}, {set_real(1, -1), "59:-1", -100}, {set_real(3, -2), "171:-2", 1},
          {[](int64_t* ipar, double* dpar) { ipar[0] = 9, dpar[1] = 0; }, "162:0", -100},
          {[](int64_t* ipar, double*) { ipar[0] = 909, ipar[5] = 16; }, "79:16", -100}});
  expect_refusals(scheme::box,
      {{set(14, 0), "33:0", -100}, {set(5, 64), "83:64", -100}, {set(11, 3), "111:3", -100},
          {set(10, 0), "1196:0,2", -100}, {set_real(2, -1), "74:-1", -100}, {set_real(3, -2), "171:-2", 1}});
}

// Circles take transforms of half their length, which need two intervals. Single boxes name some of them otherwise.
TEST(Commit, RefusesCirclesThatAreTooShort) {
  // Takes a reference, so the temporary problem isn't copied and its handles are freed once.
  const auto expect = [](auto&& p, const char* message) {
    p.fill();
    core::qor_test_messages();
    ::testing::internal::CaptureStdout();
    EXPECT_EQ(p.commit(), -1000) << message;
    ::testing::internal::GetCapturedStdout();
    const std::string messages = core::qor_test_messages();
    EXPECT_NE(messages.find(message), std::string::npos) << messages;
  };
  // Three intervals halve to one, which is too few. The type is part of the case: a short y line
  // in a box is reported as 141 142 in double and as 133 134 in single.
  expect(linear_problem<double>(scheme::rectangle, "PPDD", {3, 8, 0}, 1), "141 142:0");
  expect(linear_problem<double>(scheme::box, "DDPPDD", {8, 3, 8}, 1), "141 142:0");
  expect(linear_problem<float>(scheme::box, "PPDDDD", {3, 8, 8}, 1), "129 130:0");
  expect(linear_problem<float>(scheme::box, "DDPPDD", {8, 3, 8}, 1), "133 134:0");
  expect(linear_problem<float>(scheme::uneven_box, "DDDDPP", {8, 8, 3}, 1), "133 134:0");
}

TEST(Commit, SkipsTheStepsOfItsStage) {
  // Each digit 9 leaves out one step: the units the set-up, the tens the values at the sides, the
  // hundreds the scaling of f. So 909 leaves the sides alone.
  struct {
    int64_t stage;
    bool set_up, boundary, scaling;
  } const stages[] = {{0, true, true, true}, {90, true, false, true}, {900, true, true, false},
      {990, true, false, false}, {9, false, true, true}, {99, false, false, true}, {909, false, true, false},
      {999, false, false, false}};
  for (const auto& s : stages) {
    linear_problem<double> p(scheme::rectangle, "NNNN", {8, 6, 0}, 0.7);
    p.fill();
    ASSERT_EQ(p.commit(), 0);
    // The step in y, which the first commit has put in place of the edge length.
    const double h = p.dpar[1];
    p.ipar[0] = s.stage;
    // A set-up expects lengths and divides them by the intervals, so it gets 1 and 6 h back.
    // Without a set-up dpar[0] = 1 must survive, which shows that the step was left out.
    p.dpar[0] = 1, p.dpar[1] = s.set_up ? 6 * h : h;
    // The old handles go before the set-up makes new ones. The free routine gets ipar as well, so
    // the stage is written once more.
    if (s.set_up) qor_pdepl_ry4_free_helmholtz_2d(p.handles, p.ipar, &p.stat), p.ipar[0] = s.stage;
    std::fill(p.f.begin(), p.f.end(), 1.);
    for (auto& side : p.sides) std::fill(side.begin(), side.end(), 0.);
    EXPECT_EQ(p.commit(), 0) << s.stage;
    EXPECT_EQ(p.dpar[0], s.set_up ? 1 / 8. : 1) << s.stage;
    // Position 20 is the inner point (2, 2) of rows of nine, which no side touches: only the
    // scaling by h^2 shows.
    EXPECT_DOUBLE_EQ(p.f[20], s.scaling ? h * h : 1) << s.stage;
    // A corner lies on two derivative sides and is halved for each, hence 0.25.
    EXPECT_DOUBLE_EQ(p.f[0], (s.scaling ? h * h : 1) * (s.boundary ? 0.25 : 1)) << s.stage;
  }
}

// Derivatives that differ from point to point: each goes to its own, the ones at the ends of a row take the mean with
// their neighbours, and values that lie on several sides are halved for each.
TEST(Commit, PutsDerivativesWhereTheyBelong) {
  for (const scheme what : {scheme::rectangle, scheme::box})
    for (int side = 0; side < (what == scheme::rectangle ? 4 : 6); ++side) {
      linear_problem<double> p(what, "NNNNNN", {5, 4, 3}, 0);
      p.fill();
      std::fill(p.f.begin(), p.f.end(), 0.);
      for (auto& each : p.sides) std::fill(each.begin(), each.end(), 0.);
      // The direction in which ends take the mean with a neighbour: the other one in a rectangle,
      // z for the x and y sides of a box, and none (-1) for its z sides.
      const int d = side / 2, along = p.D == 2 ? 1 - d : d == 2 ? -1 : 2;
      const auto value_at = [](const auto& at) {
        return 1. + at[0] * at[0] + 10 * at[1] * at[1] + 100 * at[2] * at[2];
      };
      // each_point() meets the points with at[d] == 0 in the order in which fill() lays out a
      // side, so a running iterator is enough.
      auto place = p.sides[side].begin();
      p.each_point([&](const auto& at, int64_t) {
        if (at[d] == 0) *place++ = value_at(at);
      });
      ASSERT_EQ(p.commit(), 0);
      // The commit scales by the step of the last direction, whichever side is tested.
      const double h = p.dpar[p.D - 1];
      p.each_point([&](std::array<int64_t, 3> at, int64_t i) {
        double want = 0;
        if (at[d] == (side % 2 ? p.n[d] : 0)) {
          // The factor 2 is halved again below for direction d itself, and once more for each
          // further side the point lies on. For side 0 of the rectangle an inner point gets
          // 0.3125^2 / 0.2 = 0.488 times its derivative. The corner gets 0.244 times the mean of 1
          // and 11, about 1.46.
          want = 2 * h * h / p.dpar[d];
          for (int each = 0; each < p.D; ++each) want *= at[each] == 0 || at[each] == p.n[each] ? 0.5 : 1;
          // The side was filled with the values of layer 0, also when it is the high one.
          at[d] = 0;
          // Away from the ends `beside` stays equal to `at`, and the mean below is the value
          // itself.
          auto beside = at;
          if (along >= 0 && at[along] == 0) beside[along] = 1;
          if (along >= 0 && at[along] == p.n[along]) --beside[along];
          want *= (value_at(at) + value_at(beside)) / 2;
        }
        // The tolerance is relative, so points off the side must be exactly 0.
        EXPECT_NEAR(p.f[i], want, 1e-13 * want) << side << ' ' << i;
      });
    }
}

// Where a single interval lies between two fixed rows, each gets the values of the other.
TEST(Commit, FoldsTheValuesOfARectangleOfTwoRowsIntoEachOther) {
  linear_problem<double> p(scheme::rectangle, "NNDD", {4, 1, 0}, 0);
  p.fill();
  std::fill(p.f.begin(), p.f.end(), 7.);
  for (int side = 0; side < 4; ++side) std::fill(p.sides[side].begin(), p.sides[side].end(), side < 2 ? 0. : side);
  ASSERT_EQ(p.commit(), 0);
  // Rows have five points. The first and last lie on the derivative sides, so only the three
  // between them hold the plain values: 3 from the high side in row 0, 2 from the low side in row
  // 1.
  for (int i = 1; i < 4; ++i) {
    EXPECT_EQ(p.f[i], 3);
    EXPECT_EQ(p.f[5 + i], 2);
  }
}

// Stage 999 checks nothing but what its table of steps needs.
TEST(Commit, WritesNothingInFrontOfItsTables) {
  linear_problem<float> p(scheme::uneven_box, "DDDDDD", {8, 6, 4}, 0);
  p.ipar[pde_ipar::errors] = 0;
  p.fill();
  const auto untouched = p.dpar;
  // A negative size in y must be refused before anything is written to dpar, which the copy then
  // confirms.
  p.ipar[0] = 999, p.ipar[pde_ipar::full_sizes + 1] = -12;
  EXPECT_EQ(p.commit(), -100);
  EXPECT_TRUE(same(p.dpar, untouched));
  // The stage is set again because the failed commit left its status in ipar[0]. A zero in `sizes`
  // isn't looked at in this stage, so the commit goes through.
  p.ipar[0] = 999, p.ipar[pde_ipar::full_sizes + 1] = 6, p.ipar[pde_ipar::sizes] = 0;
  EXPECT_EQ(p.commit(), 0);
}

TEST(Solve, ReportsMissingMemoryAndWrongStates) {
  linear_problem<double> p(scheme::box, "DDNNPP", {8, 6, 4}, 0.7);
  p.ipar[pde_ipar::errors] = 0;
  p.fill();
  ASSERT_EQ(p.commit(), 0);
  const auto committed = p.f;
  const int64_t blocks = core::qor_test_blocks_in_use();
  // Refuses the next allocation. The solver must then leave the committed f as it was.
  core::qor_test_fail_allocation(1);
  EXPECT_EQ(p.solve(), -99999);
  EXPECT_EQ(p.ipar[0], -99999);
  EXPECT_TRUE(same(p.f, committed));
  // The failure is still in ipar[0], and solve() won't start from such a state until it is set
  // back to 0.
  EXPECT_EQ(p.solve(), -10000);
  p.ipar[0] = 0;
  p.ipar[8] = p.ipar[9] = 2, p.ipar[8] = 1;  // a pair that no commit lets through
  EXPECT_EQ(p.solve(), -100);
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
  qor_pdepl_ry4_free_helmholtz_3d(p.handles, p.handles + 1, p.ipar, &p.stat);
  // The conditions are valid again, so the freed handles alone make this call fail.
  p.ipar[8] = p.ipar[9] = 1;
  EXPECT_EQ(p.solve(), -100);  // nothing is left to transform with
}

TEST(Solve, FailsWhereAnyMemoryIsRefused) {
  linear_problem<double> p(scheme::box, "DDPPNN", {8, 7, 4}, 0.7);
  p.ipar[pde_ipar::errors] = 0;
  p.fill();
  ASSERT_EQ(p.commit(), 0);
  const int64_t blocks = core::qor_test_blocks_in_use();
  int refused = 0;
  // Refuses the first allocation, then the second, and so on, until the number lies beyond the
  // last one that solve() makes and it succeeds. The starting status only has to differ from 0.
  for (int64_t status = -1; status; ++refused) {
    // Each round needs a new right-hand side, since commit() and solve() work in f. Stage 9 keeps
    // the tables.
    p.fill();
    p.ipar[0] = 9;
    ASSERT_EQ(p.commit(), 0);
    core::qor_test_fail_allocation(refused + 1);
    status = p.solve();
    // Withdraws a refusal that wasn't reached, so it can't hit a later allocation.
    core::qor_test_fail_allocation(0);
    // The very first refusal has the status for memory, later ones the general failure.
    EXPECT_TRUE(status == 0 || status == (refused ? -100 : -99999)) << refused << ": " << status;
    EXPECT_EQ(core::qor_test_blocks_in_use(), blocks) << refused;
  }
  // Shows that the loop really went through many allocations and didn't succeed at once.
  EXPECT_GT(refused, 10);
  // f still holds the result of the last round, the one without a refusal.
  EXPECT_LE(p.error(), p.bound());
}

TEST(Solve, SaysOnceThatATransformHasFailed) {
  linear_problem<float> p(scheme::rectangle, "DNDD", {5000, 16}, 1);
  p.fill();
  ASSERT_EQ(p.commit(), 0);
  ::testing::internal::CaptureStdout();
  core::qor_test_fail_allocation(2);
  EXPECT_EQ(p.solve(), -100);
  core::qor_test_fail_allocation(0);
  const std::string said = ::testing::internal::GetCapturedStdout(), title = "Trigonometric transform";
  // The title is found first and last at the same place, so it is there exactly once.
  EXPECT_TRUE(said.find(title) != said.npos && said.find(title) == said.rfind(title)) << said;
}

// Periodic lines take transforms of half their length.
TEST(Solve, RefusesConditionsForWhichNothingIsCommitted) {
  for (const char* committed : {"DDNN", "PPNN"}) {
    linear_problem<double> p(scheme::rectangle, committed, {8, 6, 0}, 0.7);
    p.ipar[pde_ipar::errors] = 0;
    p.fill();
    EXPECT_EQ(p.solve(), -100) << "without a commit";
    // The refused call left its status in ipar[0], and a commit would read that as a stage.
    p.ipar[0] = 0;
    ASSERT_EQ(p.commit(), 0);
    // Changes x from fixed to periodic, or from periodic to derivatives, so the handles no longer
    // fit the conditions.
    p.ipar[6] = p.ipar[7] = committed[0] == 'P' ? pde_neumann : pde_periodic;
    EXPECT_EQ(p.solve(), -100) << committed;
  }
}

// The layout of unknowns only is served with uneven steps alone.
TEST(Commit, RefusesTheCompactLayoutForEvenSteps) {
  linear_problem<float> p(scheme::box, "DDDDDD", {8, 8, 8}, 0, true);
  p.ipar[pde_ipar::errors] = 0;
  p.fill();
  EXPECT_EQ(p.commit(), -100);
}

TEST(Solve, ServesSeveralThreads) {
  core::qor_test_set_threads(4);
  expect_solved<double>(scheme::rectangle, "DNPP", {64, 80, 0});
  expect_solved<double>(scheme::box, "PPNDDD", {20, 18, 16});
  expect_solved<float>(scheme::uneven_box, "DNPPNN", {20, 18, 15});
  // The setting outlives the test. A failed ASSERT in expect_solved leaves only that function, so
  // this line is still reached.
  core::qor_test_set_threads(1);
}

}  // namespace
}  // namespace qor
