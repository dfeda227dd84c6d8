// Small triangles, bit for bit: each column of B (on the left side) or row (on the right) against its sums written out
// one term at a time. And diagonals whose reciprocals overflow.
#include <numeric>

#include "blas/gemm/gemm.h"
#include "core/test_control.h"
#include "numeric/options.h"
#include "triangular_routines.h"

namespace qor {
using namespace blas;

namespace {

using namespace test;

template<class T> class SmallTriangles : public ::testing::Test {};
TYPED_TEST_SUITE(SmallTriangles, all_types);

// E, whose rows and columns count the values of one line of B: op(A) and a column on the left side, op(A) turned over
// and a row on the right.
template<class T> struct triangle {
  // The initializers below read these letters, so they must stay declared first: members are
  // initialized in order of declaration.
  char side, uplo, trans, diag;
  int64_t n;
  std::vector<T> a;
  // stored tells whether E(i, k) lies at row i, column k of a, or mirrored. On the right with uplo
  // 'U' and trans 'N', stored is false and lower true: E is the upper triangle turned over, and
  // its lines are solved from index 0 up.
  bool left = side == 'L', transposes = trans != 'N', stored = left != transposes, lower = (uplo == 'L') == stored,
       unit = diag == 'U';

  triangle(char side, char uplo, char trans, char diag, int64_t n)
      : side(side), uplo(uplo), trans(trans), diag(diag), n(n) {
    inputs in{unsigned(n)};
    a = in.vector<T>(n * n);
    for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = T{2} + a[i * (n + 1)];
  }
  // Nothing here checks the triangle or a unit diagonal. Callers must keep k on E's side of i and
  // leave out the diagonal when unit is set.
  T operator()(int64_t i, int64_t k) const {
    const T x = stored ? a[i + k * n] : a[k + i * n];
    return trans == 'C' ? conj(x) : x;
  }
};

// start and the terms in rounds: term k of a round goes to lane k mod lanes of register k / lanes. What is left over is
// added one by one.
struct rounds {
  // The defaults make a round of one term, which add_up treats as plain addition from first to
  // last.
  int lanes = 1, registers = 1, repeats = 1;
};
// With 11 terms and rounds {2, 4}, a round has 8 terms: the first 8 go to 8 separate sums and the
// last 3 are added after these are joined. With fewer than 8 terms all are added one by one.
template<class T> T add_up(T start, const std::vector<T>& terms, rounds r) {
  const int64_t size = r.lanes * r.registers * r.repeats, whole = size > 1 ? int64_t(terms.size()) / size * size : 0;
  if (whole) {
    // repeats widens the block that must be full but adds no sums: with {2, 2, 2}, terms 0 and 4
    // both go to part[0]. start joins part[0], and the other parts begin at +0.
    std::vector<T> part(r.lanes * r.registers);
    part[0] = start;
    for (int64_t k = 0; k < whole; ++k) part[k % part.size()] += terms[k];
    // Four registers of several lanes are joined in pairs, (0 + 1) + (2 + 3), and other numbers in
    // turn. The grouping decides the rounding, so it has to match the routine exactly.
    const auto lane = [&](int l) {
      if (r.registers == 4 && r.lanes > 1)
        return (part[l] + part[l + r.lanes]) + (part[l + 2 * r.lanes] + part[l + 3 * r.lanes]);
      T sum = part[l];
      for (int q = 1; q < r.registers; ++q) sum += part[l + q * r.lanes];
      return sum;
    };
    // Four lanes join as (0 + 2) + (1 + 3), not from left to right.
    start = r.lanes == 4 ? (lane(0) + lane(2)) + (lane(1) + lane(3)) : r.lanes == 2 ? lane(0) + lane(1) : lane(0);
  }
  for (int64_t k = whole; k < int64_t(terms.size()); ++k) start += terms[k];
  return start;
}

template<class T> constexpr bool is_float = std::is_same_v<T, float>;
template<class T> constexpr bool is_double = std::is_same_v<T, double>;
template<class T> constexpr bool is_cfloat = std::is_same_v<T, cfloat>;
template<class T> constexpr bool is_cdouble = std::is_same_v<T, cdouble>;
// 4 for float, 2 for double and cfloat, 1 for cdouble.
template<class T> constexpr int register_lanes = 16 / sizeof(T);

// Solves E x = b for line `line` of `lines`, in place.
template<class T> void solve(const triangle<T>& e, std::vector<T>& x, int64_t line, int64_t lines) {
  const int64_t n = e.n;
  // Lines after the last whole group of four are alone: 16 and 17 of 18, and all of them when
  // there are fewer than four.
  const bool alone = line >= lines / 4 * 4;
  for (int64_t s = 0; s < n; ++s) {
    const int64_t i = e.lower ? s : n - 1 - s;
    const bool odd_last = s + 1 == n && n % 2;
    // Two orders for the terms of a row. In an upper E with n = 5, step 3 solves row 1: solved is
    // {4, 3, 2} and by_place is {2, 3, 4}. The cases below choose or mix them for each type, side
    // and group of lines.
    std::vector<int64_t> solved, by_place;
    for (int64_t q = 0; q < s; ++q) solved.push_back(e.lower ? q : n - 1 - q);
    by_place = solved;
    std::sort(by_place.begin(), by_place.end());
    std::vector<int64_t> order = solved;
    rounds r;
    // Both flags alter rounding but not the mathematics: reciprocal multiplies by a rounded 1 /
    // diagonal instead of dividing, and from_zero sums the products first and subtracts the sum
    // once.
    bool reciprocal = false, from_zero = false;
    if (is_double<T>) {
      // Doubles in a group of four lines use both, except on the left with n below 4.
      from_zero = reciprocal = !alone && (!e.left || n >= 4);
      if (!from_zero && e.left == e.transposes) {
        order = by_place;
        if (e.left) r = {2, 4};
      }
    } else if (!e.left) {
      const bool partnerless = is_cdouble<T> || (is_cfloat<T> && lines % 2 && line == lines - 1);
      // The last step puts the newest column first, as in {0, 1, 2} to {2, 0, 1} for n = 4. n >= 4
      // also makes sure that order isn't empty here.
      if (e.lower && e.unit && partnerless && n >= 4 && s == n - 1)
        std::rotate(order.begin(), order.end() - 1, order.end());
      reciprocal = n > 8;
      if (reciprocal && !e.transposes) order = by_place;
    } else if (!e.transposes) {  // of a unit upper triangle, whole steps of rows take a pair's terms in turn
      // For float with n = 9, the pair 8, 7 meets rows 0 to 6. The limit is (9 - 2 - 0) / 4 * 4 =
      // 4, so rows 0 to 3 take 7 before 8, while rows 4 to 6 keep 8 before 7.
      for (int64_t q = 0; q + 1 < s; q += 2)
        if (!e.lower && e.unit && !alone && !is_cdouble<T> && i < (n - 2 - q) / register_lanes<T> * register_lanes<T>)
          std::swap(order[q], order[q + 1]);
    } else {
      order = by_place;
      // An odd step has a partner solved just before it, whose term must come last. In an upper E
      // with n = 6, step 3 solves row 2, and {3, 4, 5} becomes {4, 5, 3}.
      if (s % 2) order.erase(std::find(order.begin(), order.end(), solved.back())), order.push_back(solved.back());
      r = {register_lanes<T>};
      // Later assignments override earlier ones, so the last row of an odd order has the final
      // word. A lone float line with n = 9 has 8 terms there and fills one round of {4, 2}; with n
      // = 7 its 6 terms are too few and are added singly.
      if (alone && is_cfloat<T> && n >= 6) r = {};
      if (alone && odd_last)
        r = (e.unit && !e.lower) || (is_cdouble<T> && e.trans == 'C') ? rounds{}
            : is_float<T>                                             ? rounds{4, 2}
            : is_cfloat<T>                                            ? rounds{2}
                                                                      : rounds{1, 4};
    }
    // For n = 7, fours is 4 and steps 4 to 6 come here. The products with the first four solved
    // values are taken as one batch, and at most two terms remain for the code below.
    if (const int64_t fours = n / 4 * 4; is_double<T> && e.left && !alone && s >= fours) {  // a row that no four takes
      const auto rest = order.begin() + fours;
      order = solved, std::sort(order.begin(), rest);
      if (e.transposes) std::sort(rest, order.end());
      std::vector<T> product;
      for (auto k = order.begin(); k < rest; ++k) product.push_back(-(e(i, *k) * x[*k]));
      // When transposed, the batch is summed from zero and then added, in rounds that differ
      // between odd and even lines. Otherwise its terms go straight onto x[i].
      x[i] = e.transposes ? x[i] + add_up(T{}, product, line % 2 ? rounds{2, 1, 4} : rounds{2, 2, 2})
                          : add_up(x[i], product, {});
      order.erase(order.begin(), rest);
      // These rows subtract the remaining terms one at a time and divide by the diagonal, even
      // where the rows before them used reciprocals.
      from_zero = reciprocal = false;
    }
    std::vector<T> terms;
    // add_up can only add, so the products are negated unless their sum is to be subtracted as a
    // whole.
    for (const int64_t k : order) terms.push_back(from_zero ? e(i, k) * x[k] : -(e(i, k) * x[k]));
    T value = from_zero ? x[i] - add_up(T{}, terms, r) : add_up(x[i], terms, r);
    if (!e.unit) value = reciprocal ? quotient(T{1}, e(i, i)) * value : quotient(value, e(i, i));
    x[i] = value;
  }
}

// x := alpha E x. In packed storage, without memory to unpack it, doubles go in pairs too.
template<class T>
void multiply(
    const triangle<T>& e, const T& alpha, std::vector<T>& x, int64_t line, int64_t lines, bool packed = false) {
  const int64_t n = e.n;
  // Rows are overwritten as the loop runs while later rows may still need the values they replace,
  // so terms read only this copy.
  const std::vector<T> old = x;
  const bool alone = line >= lines / 4 * 4;
  // alpha is multiplied into the coefficient first. A factor of one is left out, because a complex
  // product with 1 isn't neutral: an infinite part times the zero imaginary part of 1 gives NaN.
  const auto term = [&](int64_t i, int64_t k) {
    return (i == k && e.unit ? alpha : is_one(alpha) ? e(i, k) : alpha * e(i, k)) * old[k];
  };
  // With a unit diagonal and alpha of one the value passes through untouched, which keeps signed
  // zeros and infinities as they are.
  const auto own = [&](int64_t i) { return e.unit && is_one(alpha) ? old[i] : term(i, i); };
  for (int64_t i = 0; i < n; ++i) {
    const int64_t first = e.lower ? 0 : i, last = e.lower ? i : n - 1;
    // Here the row's own term starts the sum. Row 0 of an upper E with n = 11 has 10 others: 8
    // fill a round of {2, 4} and 2 follow singly.
    if (is_double<T> && !packed && e.left && n > 8 && alone && e.transposes) {
      std::vector<T> others;
      for (int64_t k = first; k <= last; ++k)
        if (k != i) others.push_back(term(i, k));
      x[i] = add_up(own(i), others, {2, 4});
      continue;
    }
    if (const int64_t few = n % 4;
        is_double<T> && !packed && e.left && n > 8 && !alone && few) {  // rows that no four takes
      // With n = 11, few is 3: rows 0 to 2 stand apart in a lower E, rows 8 to 10 in an upper one.
      const auto in_fours = [&](int64_t k) { return e.lower ? k >= few : k < n - few; };
      std::vector<int64_t> near;
      std::vector<T> given;
      // near gathers columns of the row's own group and given those of the other. Only rows in
      // fours can have given terms, since the few rows lie where E has no entries towards the
      // fours.
      for (int64_t k = first; k <= last; ++k)
        if (k != i) in_fours(k) == in_fours(i) ? near.push_back(k) : given.push_back(term(i, k));
      // Reversing makes near run outward from the diagonal, as it already does in an upper E. The
      // few rows of a transposed lower E stay in ascending order.
      if (e.lower && (in_fours(i) || !e.transposes)) std::reverse(near.begin(), near.end());
      x[i] = own(i);
      for (const int64_t k : near) x[i] += term(i, k);
      x[i] = e.transposes ? x[i] + add_up(T{}, given, {}) : add_up(x[i], given, {});
      continue;
    }
    if (!e.left || (is_double<T> && !packed)) {
      std::vector<int64_t> order;
      for (int64_t k = first; k <= last; ++k) order.push_back(k);
      // Up to order 8 the terms are added in ascending order. Above it the diagonal comes first:
      // row 3 of a lower E on the left goes from {0, 1, 2, 3} to {3, 2, 1, 0}.
      if (n > 8) {
        order.erase(std::find(order.begin(), order.end(), i));
        if (e.lower && (e.left || e.transposes)) std::reverse(order.begin(), order.end());
        order.insert(order.begin(), i);
      }
      x[i] = order[0] == i ? own(i) : term(i, order[0]);
      for (size_t q = 1; q < order.size(); ++q) x[i] += order[q] == i ? own(i) : term(i, order[q]);
      continue;
    }
    // Pairs of rows (low, high) from the end that no other row needs; an odd one stands alone at the other end.
    const bool single = n % 2 && i == (e.lower ? 0 : n - 1);
    // For a lower E with n = 5 the pairs are (3, 4) and (1, 2), and row 0 is single. For an upper
    // one they are (0, 1) and (2, 3), and row 4 is single.
    const int64_t low = e.lower ? i - (n - i) % 2 : i / 2 * 2, high = low + 1;
    if (!e.transposes) {
      T sum = own(i);
      // Only one row of a pair has an entry for its partner inside the triangle: the high row of a
      // lower E, the low row of an upper one.
      if (!single && i == (e.lower ? high : low)) sum += term(i, e.lower ? low : high);
      const int64_t away = e.lower ? -2 : 2;
      // The walk moves away from the diagonal by pairs of columns. For an odd n it ends at a lone
      // column: l = -1 stands for column 0 in a lower E, and h = n leaves just l in an upper one.
      // A single row starts at n and skips the loop.
      for (int64_t l = single ? n : low + away; l >= -1 && l < n; l += away) {
        const int64_t h = l + 1;
        if (l == -1) {
          sum += term(i, 0);
          continue;
        }
        if (h == n) {
          sum += term(i, l);
          continue;
        }
        // place is the row's position among the rows that the pair of columns reaches. In an upper
        // E with l = 6, floats have rows = 6, so rows 4 and 5 fall outside the whole step of four
        // and add the two terms to each other before adding them to the sum.
        const int64_t rows = e.lower ? n - 1 - h : l, place = e.lower ? i - h - 1 : i;
        const bool joined = !alone && (is_float<T> ? place >= rows / 4 * 4 : packed || (is_cdouble<T> && e.lower));
        if (joined) sum += term(i, l) + term(i, h);
        else if (alone ? e.lower : e.unit) sum = (sum + term(i, h)) + term(i, l);
        else sum = (sum + term(i, l)) + term(i, h);
      }
      x[i] = sum;
    } else if (single) x[i] = is_float<T> && !alone && e.lower && !e.unit ? own(i) + T{} : own(i);
    else {
      std::vector<T> others;
      // Columns outside the pair only; the partner's term is added separately.
      for (int64_t k = e.lower ? 0 : high + 1; k < (e.lower ? low : n); ++k) others.push_back(term(i, k));
      // Floats of a lone line need 8 terms for a round in either row of a pair, but the low row
      // spreads them over two registers and the high row puts them through one twice.
      const rounds r = is_cdouble<T>  ? rounds{}
                       : !alone       ? rounds{register_lanes<T>}
                       : is_cfloat<T> ? rounds{2, 1, 2}
                       : packed       ? (i == low ? rounds{2, 2, 2} : rounds{2, 1, 4})
                       : i == low     ? rounds{4, 2}
                                      : rounds{4, 1, 2};
      // The diagonal term then comes last, after the partner's, and the sum needs a neutral start.
      // For cdouble that is minus zero, which leaves even a first term of -0 unchanged; the other
      // types start at +0.
      const bool own_last = e.lower && (packed || !e.unit);
      if (!e.lower) x[i] = add_up(i == low ? own(i) + term(i, high) : own(i), others, r);
      else if (!own_last) x[i] = add_up(own(i), others, r);
      else x[i] = add_up(is_cdouble<T> ? -T{} : T{}, others, r);
      if (e.lower && i == high) x[i] += term(i, low);
      if (own_last) x[i] += own(i);
    }
  }
}

// body(e, lines) for the triangles of all letters and several orders, and several numbers of lines that meet them.
template<class T, class Body>
void for_all_triangles(
    const char* sides, const std::vector<int64_t>& orders, const std::vector<int64_t>& counts, const Body& body) {
  // An assertion that fails in body returns from body alone, so the loops must look for the
  // failure themselves and stop.
  for (const char* side = sides; *side; ++side)
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', 'T', 'C'})
        for (const char diag : {'N', 'U'})
          for (const int64_t n : orders)
            for (const int64_t lines : counts) {
              body(triangle<T>(*side, uplo, trans, diag, n), lines);
              if (testing::Test::HasFatalFailure()) return;
            }
}

// Runs a routine for all letters, orders of one leaf and several numbers of lines, against `line_by_line`.
template<class T, class Routine, class Line>
void compare(const char* sides, const std::vector<int64_t>& orders, const std::vector<int64_t>& counts, const T& alpha,
    const Routine& routine, const Line& line_by_line) {
  for_all_triangles<T>(sides, orders, counts, [&](const triangle<T>& e, int64_t lines) {
    const int64_t rows = e.left ? e.n : lines, columns = e.left ? lines : e.n, along = e.left ? 1 : lines,
                  across = e.left ? e.n : 1;
    inputs in{unsigned(lines)};
    auto b = in.vector<T>(e.n * lines), want = b;
    for (int64_t l = 0; l < lines; ++l) {
      std::vector<T> x(e.n);
      for (int64_t i = 0; i < e.n; ++i) x[i] = b[i * along + l * across];
      // The expected values are worked out on a copy of the line, before the routine overwrites b.
      line_by_line(e, x, l, lines);
      for (int64_t i = 0; i < e.n; ++i) want[i * along + l * across] = x[i];
    }
    routine(&e.side, &e.uplo, &e.trans, &e.diag, &rows, &columns, &alpha, e.a.data(), &e.n, b.data(), &rows);
    ASSERT_TRUE(same(b, want)) << e.side << e.uplo << e.trans << e.diag << ' ' << rows << " x " << columns;
  });
}
std::vector<int64_t> up_to(int64_t n) {
  std::vector<int64_t> all(n);
  std::iota(all.begin(), all.end(), 1);
  return all;
}

TYPED_TEST(SmallTriangles, SolveInTheirOrder) {
  using T = TypeParam;
  const auto test = [](const char* sides, const std::vector<int64_t>& orders, const std::vector<int64_t>& lines) {
    compare(sides, orders, lines, T{1}, routines<T>::trsm, solve<T>);
  };
  // The orders stop where a type still solves the triangle in one piece. 37 lines make nine groups
  // of four and one line alone.
  test("R", up_to(is_complex<T> ? 8 : is_double<T> ? 32 : 16), {1, 2, 5, 18, 19, 37});
  // For doubles on the left, orders 17 to 31 run only with 1 and 3 lines, where all lines are
  // alone.
  if (is_double<T>) test("L", up_to(16), {1, 4, 7, 18}), test("L", {32}, {1, 4, 7, 18}), test("L", up_to(32), {1, 3});
  else test("L", up_to(is_cfloat<T> ? 8 : 16), {1, 2, 5, 18, 39});
}

TYPED_TEST(SmallTriangles, MultiplyInTheirOrder) {
  using T = TypeParam;
  const auto test = [](const char* sides, const std::vector<int64_t>& orders, const std::vector<int64_t>& lines,
                        const T& alpha) {
    // compare hands its line function no alpha, so the lambda captures it for multiply; the
    // routine gets the same value.
    compare(sides, orders, lines, alpha, routines<T>::trmm,
        [&](const triangle<T>& e, std::vector<T>& x, int64_t line, int64_t count) {
          multiply(e, alpha, x, line, count);
        });
  };
  const T alpha = inputs{}.next<T>();
  for (const T& f : {alpha, T{1}}) test("R", up_to(is_complex<T> ? 8 : 16), {1, 2, 5, 19, 37}, f);
  if (is_double<T>)
    test("L", up_to(8), {1, 2, 5, 19}, alpha), test("L", {9, 10, 11, 12, 13, 15, 16, 22, 32}, {4, 20, 23}, T{1}),
        test("L", {9, 11, 14, 31}, {1, 3}, T{1});
  else test("L", up_to(is_complex<T> ? 8 : 16), {1, 2, 5, 18, 39}, T{1});
}

TEST(SmallDoubleTriangles, MultiplyInTheirOrderAsTheyLiePacked) {
  const auto routine = [](const char* side, const char* uplo, const char* trans, const char* diag, const int64_t* m,
                           const int64_t* n, const double* alpha, const double* a, const int64_t* lda, double* b,
                           const int64_t* ldb) {
    // The adapter keeps trmm's parameters so that compare can call it, and packs the triangle by
    // columns: for order 3, 1, 2 and 3 values if upper, 3, 2 and 1 if lower. The order is m, which
    // holds only on the left side.
    std::vector<double> ap;
    for (int64_t j = 0; j < *m; ++j)
      ap.insert(ap.end(), a + j * *lda + (*uplo == 'U' ? 0 : j), a + j * *lda + (*uplo == 'U' ? j + 1 : *m));
    core::qor_test_fail_allocation(1);
    qor_blas_ry4_xdptrmm(side, uplo, trans, diag, m, n, alpha, ap.data(), b, ldb);
    core::qor_test_fail_allocation(0);
  };
  compare("L", up_to(23), {1, 3, 6}, 1., routine,
      [](const triangle<double>& e, std::vector<double>& x, int64_t line, int64_t lines) {
        multiply(e, 1., x, line, lines, true);
      });
}

// Sums of every second row start at +0.
TEST(SmallDoubleTriangles, NegativeZerosStayInEverySecondRow) {
  const int64_t m = 12, n = 4;
  const double one = 1;
  for (const char* uplo : {"U", "L"}) {
    // Sums of nothing but -0 stay -0, and a single +0 among them turns the result to +0. The sign
    // thus shows how a row's sum began: even rows keep it in an upper triangle, odd rows in a
    // lower one.
    std::vector<double> a(m * m, 1), b(m * n, -0.);
    qor_blas_ry4_xdtrmm("L", uplo, "N", "N", &m, &n, &one, a.data(), &m, b.data(), &m);
    for (int64_t i = 0; i < m; ++i) EXPECT_EQ(std::signbit(b[i]), (i % 2 == 0) == (*uplo == 'U')) << uplo << i;
  }
}

TEST(SmallDoubleTriangles, ZerosOfALoneColumnStay) {
  const int64_t m = 12, n = 1;
  const double one = 1, infinity = std::numeric_limits<double>::infinity();
  for (const char* uplo : {"U", "L"}) {
    std::vector<double> a(m * m, 1), b(m, 0);
    // Infinity times the zero in b[5] would be NaN. The expected 2 and 0 in row 5 require that the
    // column of a zero value is skipped; the 2 comes from b[7], which row 5 reaches only in the
    // upper triangle.
    a[5 * (m + 1)] = infinity, b[7] = 2;
    qor_blas_ry4_xdtrmm("L", uplo, "N", "N", &m, &n, &one, a.data(), &m, b.data(), &m);
    EXPECT_EQ(b[5], *uplo == 'U' ? 2 : 0);
    EXPECT_EQ(b[7], 2);
  }
}

TYPED_TEST(SmallTriangles, SubnormalDiagonalsAreDividedBy) {
  using T = TypeParam;
  using R = real_of<T>;
  // For double the reciprocal of tiny is 2^1070 and overflows, yet the quotient small / tiny is
  // just 2^48.
  const R tiny = std::numeric_limits<R>::denorm_min() * 16, small = std::numeric_limits<R>::min();
  constexpr int64_t n = 12;
  const T alpha{1};
  for (const char* side : {"L", "R"})
    for (const char* uplo : {"U", "L"})
      for (const char* trans : {"N", "T", "C"}) {
        std::vector<T> a(n * n, T{}), b(n * n, T{small});
        for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = T{tiny};
        routines<T>::trsm(side, uplo, trans, "N", &n, &n, &alpha, a.data(), &n, b.data(), &n);
        ASSERT_TRUE(same(b, std::vector<T>(n * n, T{small / tiny}))) << side << uplo << trans;
        if constexpr (is_complex<T>) {  // one times such a value has no negative zero
          const int64_t one = 1;
          T x{-R{0}, -small};
          routines<T>::trsm(side, uplo, trans, "N", &one, &one, &alpha, a.data(), &n, &x, &n);
          // The sign of the zero real part tells a direct division from a product with one. It is
          // expected to survive on the right and for 'N', and to be lost for 'T' on the left; 'C'
          // is left open.
          const bool plain = *side == 'R' || *trans == 'N';
          EXPECT_TRUE(*trans == 'C' || std::signbit(x.re) == plain) << side << uplo << trans;
        }
      }
}

// The other rows are what they are beside a diagonal of one.
TYPED_TEST(SmallTriangles, LargeDiagonalsAreAsAnyOther) {
  using T = TypeParam;
  // The reciprocal of large is subnormal.
  const T one{1}, large{std::numeric_limits<real_of<T>>::max() / 2};
  for (const char* side : {"L", "R"})
    for_all_triangles<T>(side, {7, 12}, {4, 5, 12}, [&](const triangle<T>& e, int64_t free) {
      const int64_t n = e.n, at = 3, next = *side == 'L' ? 1 : free, m = *side == 'L' ? n : free;
      const int64_t columns = *side == 'L' ? free : n, across = *side == 'L' ? n : 1;
      std::vector<T> a = e.a, b = inputs{unsigned(free)}.vector<T>(n * free);
      // Unknown 3 is cut off from the others and its right-hand side is zero, so it is 0 whatever
      // its diagonal. No other value may then change, not even by a bit.
      for (int64_t i = 0; i < n; ++i) a[i + at * n] = a[at + i * n] = T{};
      for (int64_t i = 0; i < free; ++i) b[at * next + i * across] = T{};
      const auto solved = [&](const T& diagonal) {
        std::vector<T> x = b;
        a[at * (n + 1)] = diagonal;
        routines<T>::trsm(side, &e.uplo, &e.trans, &e.diag, &m, &columns, &one, a.data(), &n, x.data(), &m);
        return x;
      };
      ASSERT_TRUE(same(solved(large), solved(one))) << side << e.uplo << e.trans << e.diag << n << ' ' << free;
    });
}

// On the right side blocks of eight rows meet in general products, which infinite values reach in both of their parts.
// In single precision two solved blocks go on together.
TYPED_TEST(SmallTriangles, ComplexBlocksMeetInGeneralProducts) {
  using T = TypeParam;
  if constexpr (is_complex<T>) {
    const T one{1};
    for_all_triangles<T>(
        "R", {9, 11, 13, 16, 21, 32}, {4, 9, 10, 11, 16, 19, 27, 600}, [&](const triangle<T>& e, int64_t m) {
          const int64_t n = e.n;
          // Positions from and to follow the solution, which runs backwards through an upper E:
          // with n = 13, positions 8 to 13 start at index 0 there and at index 8 in a lower one.
          const auto place = [&](int64_t from, int64_t to) {
            return e.lower ? from : n - to;
          };  // rows count in the order of a solution
          inputs in{unsigned(m)};
          auto b = in.vector<T>(m * n);
          b[m - 1 + place(2, 3) * m].im = std::numeric_limits<real_of<T>>::infinity();
          const auto block = [&](const auto routine, std::vector<T>& x, int64_t from, int64_t to) {
            const int64_t at = place(from, to), order = to - from;
            routine("R", &e.uplo, &e.trans, &e.diag, &m, &order, &one, &e.a[at * (n + 1)], &n, &x[at * m], &m);
          };
          // Passes the columns from..to on to those in to..last: subtracted after a solve, added
          // in a product. Both coefficient addresses name the same block of op(A), mirrored when
          // transposed.
          const auto give = [&](bool solves, std::vector<T>& x, int64_t from, int64_t to, int64_t last) {
            if (to == last) return;
            const int64_t at = place(from, to), rest = place(to, last);
            const T* const a = &e.a[e.trans == 'N' ? at + rest * n : rest + at * n];
            if (solves)
              gemm_blocked("N", &e.trans, m, last - to, to - from, -one, &x[at * m], m, a, n, one, &x[rest * m], m, 2);
            else gemm("N", &e.trans, m, last - to, to - from, one, &x[at * m], m, a, n, one, &x[rest * m], m);
          };
          auto product = b, solution = b;
          // The product runs from the end, and a block gives its old values away before its own
          // triangle overwrites them. For n = 21 the blocks are 13 to 21, 5 to 13 and 0 to 5.
          for (int64_t to = n, from; to > 0; to = from)
            from = std::max<int64_t>(to - 8, 0), give(false, product, from, to, n),
            block(routines<T>::trmm, product, from, to);
          for (int64_t from = 0, to; from < n; from = to) {
            to = std::min(from + 8, n), block(routines<T>::trsm, solution, from, to);
            if (is_cdouble<T>) give(true, solution, from, to, n);
            else if (from % 16 == 0) give(true, solution, from, to, std::min(from + 16, n));
            else give(true, solution, from - 8, to, n);
          }
          auto x = b;
          routines<T>::trmm("R", &e.uplo, &e.trans, &e.diag, &m, &n, &one, e.a.data(), &n, x.data(), &m);
          ASSERT_TRUE(same(x, product)) << "product " << e.uplo << e.trans << e.diag << ' ' << m << " x " << n;
          x = b;
          routines<T>::trsm("R", &e.uplo, &e.trans, &e.diag, &m, &n, &one, e.a.data(), &n, x.data(), &m);
          ASSERT_TRUE(same(x, solution)) << "solution " << e.uplo << e.trans << e.diag << ' ' << m << " x " << n;
        });
  }
}
TYPED_TEST(SmallTriangles, ComplexBlocksMeetInGeneralProductsOnTheLeftToo) {
  using T = TypeParam;
  if constexpr (is_complex<T>) {
    const T one{1};
    for_all_triangles<T>("L", {9, 11, 13, 16, 21, 32}, {4, 9, 11, 13, 22, 27, 50}, [&](triangle<T> e, int64_t n) {
      const int64_t m = e.n;
      // This entry is the corner farthest from the diagonal, so for order 13 it lies in a block
      // between triangles and reaches the result through gemm.
      if (m == 13) e.a[e.uplo == 'U' ? (m - 1) * m : m - 1].im = std::numeric_limits<real_of<T>>::infinity();
      inputs in{unsigned(n)};
      const auto b = in.vector<T>(m * n);
      auto product = b, x = b;
      for (int64_t to = m, from; to > 0; to = from) {
        from = std::max<int64_t>(to - 8, 0);
        // Indices for blocks counted in the order of a solution: a lower E keeps the rest behind
        // the block, an upper one has it in front, from row 0.
        const int64_t order = to - from, others = m - to, at = e.lower ? from : others, rest = e.lower ? to : 0;
        if (others)
          gemm(&e.trans, "N", others, n, order, one, &e.a[e.trans == 'N' ? rest + at * m : at + rest * m], m,
              &product[at], m, one, &product[rest], m);
        routines<T>::trmm("L", &e.uplo, &e.trans, &e.diag, &order, &n, &one, &e.a[at * (m + 1)], &m, &product[at], &m);
      }
      routines<T>::trmm("L", &e.uplo, &e.trans, &e.diag, &m, &n, &one, e.a.data(), &m, x.data(), &m);
      ASSERT_TRUE(same(x, product)) << "product " << e.uplo << e.trans << e.diag << ' ' << m << " x " << n;
      auto solution = x = b;
      // cdouble solves 16 rows before passing them on, cfloat 8: for m = 21 that means blocks of
      // 16 and 5, or of 8, 8 and 5.
      const int64_t fine = is_cfloat<T> ? 8 : 16;
      for (int64_t from = 0, to; from < m; from = to) {
        to = std::min(from + fine, m);
        const int64_t order = to - from, others = m - to, at = e.lower ? from : others, rest = e.lower ? to : 0;
        routines<T>::trsm("L", &e.uplo, &e.trans, &e.diag, &order, &n, &one, &e.a[at * (m + 1)], &m, &solution[at], &m);
        // Unlike in the product, the block is solved first, since the rest needs its new values.
        if (others)
          gemm_blocked(&e.trans, "N", others, n, order, -one, &e.a[e.trans == 'N' ? rest + at * m : at + rest * m], m,
              &solution[at], m, one, &solution[rest], m, 2);
      }
      routines<T>::trsm("L", &e.uplo, &e.trans, &e.diag, &m, &n, &one, e.a.data(), &m, x.data(), &m);
      ASSERT_TRUE(same(x, solution)) << "solution " << e.uplo << e.trans << e.diag << ' ' << m << " x " << n;
    });
  }
}

// A complex triangle's values pass through products with 1 or -1 on their way to other blocks of rows.
TYPED_TEST(SmallTriangles, InfiniteValuesSpreadToBothParts) {
  using T = TypeParam;
  if constexpr (is_complex<T>) {
    const int64_t m = 20, n = 12;
    const T one{1};
    std::vector<T> a(m * m);
    // The only entry that isn't zero links row 0 to row 19. Infinity times 1 + 0i is infinity in
    // the real part and NaN in the imaginary part; a second such product makes both NaN. Row 1 has
    // nothing but its unit diagonal and must stay one.
    a[(m - 1) * m] = T{std::numeric_limits<real_of<T>>::infinity()};
    for (const auto routine : {routines<T>::trmm, routines<T>::trsm}) {
      std::vector<T> b(m * n, one);
      routine("L", "U", "N", "U", &m, &n, &one, a.data(), &m, b.data(), &m);
      EXPECT_TRUE(std::isnan(b[0].re) && std::isnan(b[0].im));
      EXPECT_TRUE(same(b[1], one));
    }
  }
}

}  // namespace
}  // namespace qor
