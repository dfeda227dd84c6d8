// Products and solutions with full and packed triangles: against wider precision and, bit for bit, against the same
// sums written out term by term.
#include "oracle.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {
using namespace test;

// Overloads chosen by the type of an unused argument, so that a typed test can write trmv_of(T{})
// for its precision. Product and solution for one kind of storage need the same pointer type,
// since tests below put both in one list or one conditional.
#define FUNCTIONS(p, T)                                                    \
  constexpr auto trmv_of(T) { return qor_blas_ry4_x##p##trmv; }            \
  constexpr auto piece_of(T) { return qor_blas_ry4_x##p##trmv_in_thread; } \
  constexpr auto trsv_of(T) { return qor_blas_ry4_x##p##trsv; }            \
  constexpr auto tpmv_of(T) { return qor_blas_ry4_##p##tpmv; }             \
  constexpr auto tpsv_of(T) { return qor_blas_ry4_##p##tpsv; }             \
  constexpr auto gemv_of(T) { return qor_blas_ry4_x##p##gemv; }
QOR_FOR_ALL(FUNCTIONS)
#undef FUNCTIONS

template<class T> struct Triangular : testing::Test {};
using precisions = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Triangular, precisions);

// A triangle whose solutions stay small, and op of it by element.
template<class T> struct problem {
  char uplo, trans, diag;
  int64_t n;
  matrix<T> a;
  problem(inputs& in, char uplo, char trans, char diag, int64_t n)
      : uplo(uplo), trans(trans), diag(diag), n(n), a(in, n, n) {
    // The whole square is filled, whichever triangle is in use. The diagonal is moved towards 1
    // for the divisions, and the other elements shrink with n, by 2 / 132 for n = 131, so that
    // longer rows do not make larger sums.
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i)
        a(i, j) = i == j ? T{1} + a(i, j) * real_of<T>(.3) : a(i, j) * real_of<T>(2. / (n + 1));
  }
  bool upper() const { return uplo == 'U'; }
  bool plain() const { return trans == 'N'; }
  // A unit diagonal counts as 1 whatever the matrix holds there. Transposed forms fetch (k, i),
  // conjugated only for 'C'.
  T op(int64_t i, int64_t k) const {
    if (i == k && diag == 'U') return T{1};
    const T e = plain() ? a(i, k) : a(k, i);
    return trans == 'C' ? conj(e) : e;
  }
  // The elements that result i is made of.
  int64_t first(int64_t i) const { return upper() == plain() ? i : 0; }
  // An upper triangle taken plainly and a lower one transposed make result i from elements i to n
  // - 1, the other two cases from 0 to i. For n = 5 and i = 2 that is 2 to 4, or 0 to 2.
  int64_t end(int64_t i) const { return upper() == plain() ? n : i + 1; }
  // Both factors are widened before they are multiplied, so no product is rounded to T first.
  wider<T> product(int64_t i, stored_vector<T>& x) const {
    wider<T> sum{};
    for (int64_t k = first(i); k < end(i); ++k) sum += widen(op(i, k)) * widen(x[k]);
    return sum;
  }
  std::string name(int64_t incx, int64_t i) const {
    return std::string{uplo, trans, diag} + ", n = " + std::to_string(n) + ", incx = " + std::to_string(incx) +
           ", row " + std::to_string(i);
  }
};

// The seed is fixed, so a failure comes back in the next run. Increments share the matrix of their
// letters and size, but each gets a new vector.
template<class T, class Work> void for_each_problem(std::initializer_list<int64_t> sizes, const Work& work) {
  inputs in(1);
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', 'T', 'C'})
      for (const char diag : {'N', 'U'})
        for (const int64_t n : sizes) {
          const problem<T> p(in, uplo, trans, diag, n);
          for (const int64_t incx : increments) work(p, stored_vector<T>(in, n, incx));
        }
}

// Columns lie n + 3 apart, so a routine that took n for the leading dimension would read the wrong
// elements.
template<class T> storage full(const problem<T>& p) { return storage::full(triangle_of(p.uplo), p.n, p.n + 3); }

// Nothing at all, different remainders by four, and both sides of 32 and 64, where full triangles
// begin to go by blocks.
constexpr std::initializer_list<int64_t> orders{0, 1, 2, 3, 4, 5, 7, 8, 19, 32, 33, 40, 64, 65, 131};

// What a routine for full triangles makes of x, and its sister for packed ones.
template<class T, class Full, class Packed>
std::array<stored_vector<T>, 2> of_both(
    const problem<T>& p, const stored_vector<T>& x, Full of_full, Packed of_packed) {
  // The routines replace their vector, so each gets a copy of x. Callers rely on the order: index
  // 0 is full, index 1 packed.
  std::array<stored_vector<T>, 2> results{x, x};
  const storage s = full(p);
  const auto array = s.array(p.a, p.diag == 'U'),
             packed = storage::packed(triangle_of(p.uplo), p.n).array(p.a, p.diag == 'U');
  of_full(&p.uplo, &p.trans, &p.diag, &p.n, array.data(), &s.lda, results[0].x, &x.inc);
  of_packed(&p.uplo, &p.trans, &p.diag, &p.n, packed.data(), results[1].x, &x.inc);
  return results;
}

TYPED_TEST(Triangular, ProductIsNearTheWideSum) {
  using T = TypeParam;
  for_each_problem<T>(orders, [](const problem<T>& p, stored_vector<T> x) {
    auto got = of_both(p, x, trmv_of(T{}), tpmv_of(T{}));
    for (const int packed : {0, 1})
      for (int64_t i = 0; i < p.n; ++i)
        ASSERT_TRUE(near(got[packed][i], p.product(i, x), 20 * epsilon<T>))
            << "packed: " << packed << ", " << p.name(x.inc, i);
  });
}

TYPED_TEST(Triangular, SolutionGivesBackTheRightHandSide) {
  using T = TypeParam;
  for_each_problem<T>(orders, [](const problem<T>& p, stored_vector<T> b) {
    // Solutions are multiplied again in wider precision and must leave next to nothing of b, which
    // needs no exact solution to compare with. Errors of earlier solutions carry into later ones,
    // hence a wider bound than for products.
    auto x = of_both(p, b, trsv_of(T{}), tpsv_of(T{}));
    for (const int packed : {0, 1})
      for (int64_t i = 0; i < p.n; ++i)
        ASSERT_TRUE(near(T{}, p.product(i, x[packed]) - widen(b[i]), 60 * epsilon<T>))
            << "packed: " << packed << ", " << p.name(b.inc, i);
  });
}

// Every piece reads a copy of the old elements and makes results of its own.
TYPED_TEST(Triangular, PiecesOfAProductMakeTheWhole) {
  using T = TypeParam;
  for_each_problem<T>({0, 5, 100, 170}, [](const problem<T>& p, stored_vector<T> x) {
    const storage s = full(p);
    const auto array = s.array(p.a, p.diag == 'U');
    std::vector<T> old;
    for (int64_t i = 0; i < p.n; ++i) old.push_back(x[i]);
    stored_vector<T> got = x;
    // The repeated cut makes an empty piece. For n = 5 the cuts are 0, 1, 1, 3, 5, so the pieces
    // have 1, 0, 2 and 2 results; for n = 0 all four are empty.
    const int64_t cuts[] = {0, p.n * 3 / 10, p.n * 3 / 10, p.n * 6 / 10, p.n};
    for (int c = 0; c < 4; ++c) {
      const int64_t r = cuts[c], npart = cuts[c + 1] - r;
      // Results from r on need the old elements from r to the end, or else those from 0 to the end
      // of the piece. With p.n = 5, r = 1 and npart = 2 that is 4 elements from 1, or 3 from 0.
      const bool rest_behind = p.upper() == p.plain();
      const int64_t n = rest_behind ? p.n - r : r + npart, start = rest_behind ? r : 0;
      // The corner is where result r meets the first old element it is given; transposing
      // exchanges row and column. With lda = 8 and r = 1 a plain lower triangle starts at 1, a
      // transposed upper one at 8.
      const int64_t corner = p.plain() ? r + start * s.lda : start + r * s.lda;
      // With a negative increment the last result has the lowest address, and that is the one to
      // pass. An empty piece gets got.x, because r + npart - 1 can be -1.
      T* const part = npart > 0 ? &got[x.inc > 0 ? r : r + npart - 1] : got.x;
      piece_of(T{})(
          &p.uplo, &p.trans, &p.diag, &n, array.data() + corner, &s.lda, part, &x.inc, &npart, old.data() + start);
    }
    for (int64_t i = 0; i < p.n; ++i) ASSERT_TRUE(near(got[i], p.product(i, x), 20 * epsilon<T>)) << p.name(x.inc, i);
  });
}

// The sweeps once more, result by result. Results stand alone or in groups of four; a group's own rows and columns
// are numbered 0 to 3, and a string of such numbers is the order in which a result takes them.
template<class T> inline constexpr bool is_single = std::is_same_v<real_of<T>, float>;
struct place {
  int64_t first, size;                               // the group of a result, or the result itself
  int own;
  // The n % 4 results left over stand alone at one end. For n = 6 with singles at the start, 0 and
  // 1 are alone and i = 3 has first 2, size 4 and own 1; otherwise 4 and 5 are alone.
  place(int64_t n, int64_t i, bool singles_at_start) {
    const int64_t base = singles_at_start ? n % 4 : 0;
    const bool grouped = i >= base && i < base + n / 4 * 4;
    first = grouped ? base + (i - base) / 4 * 4 : i, size = grouped ? 4 : 1, own = int(i - first);
  }
};

// Rebuilds result i with each addition in its place, since another order would round differently.
// Terms inside the result's own group and those outside it have separate orders, chosen by
// letters, precision, increment and storage. x must still hold the old elements.
template<class T> T expected_product(const problem<T>& p, stored_vector<T>& x, int64_t i, bool packed) {
  const bool up = p.upper(), plain = p.plain(), unit = p.diag == 'U', one = x.inc == 1, rising = up == plain;
  const bool single_complex = is_complex<T> && is_single<T>, double_complex = is_complex<T> && !is_single<T>;
  const place at(p.n, i, packed ? up != plain : up);
  const auto term = [&](int64_t k) { return unit && i == k ? x[i] : p.op(i, k) * x[k]; };
  const auto own = [&](const std::string& four, const std::string& three) {
    // A rising result takes its own number up to 3, another one 0 up to its number: own = 2 gives
    // "23" or "012". The size is asked first below, because a lone result has own 0 too and would
    // count 4 when rising.
    const int count = rising ? 4 - at.own : at.own + 1;
    const std::string order = at.size == 1 ? "0"
                              : count == 4 ? four
                              : count == 3 ? three
                                           : std::string("0123").substr(rising ? at.own : 0, count);
    // The sum starts with a term and not with zero, since 0 + -0 is +0 and would lose the sign.
    T sum = term(at.first + order[0] - '0');
    for (const char m : order.substr(1)) sum = sum + term(at.first + m - '0');
    return sum;
  };
  const std::string near_first = rising ? "0123" : "3210", three = rising ? "123" : "210";

  if (plain) {
    const int64_t step = rising ? 1 : -1;
    const auto later = [&](T sum, int64_t from) {
      for (int64_t k = from; k >= 0 && k < p.n; k += step) sum = sum + term(k);
      return sum;
    };
    if (!packed) {
      const int64_t next = rising ? at.first + at.size : at.first - 1;
      if (std::is_same_v<T, float> && up && one && !unit && at.size == 4 && at.own == 0)
        return later((term(i) + term(i + 1)) + (term(i + 2) + term(i + 3)), next);
      // This matters only to the result that has all four elements of its group: "1230" leaves
      // diagonal 0 of an upper triangle to the end, "2103" diagonal 3 of a lower one.
      const bool diagonal_last = is_complex<T> && (up ? unit : !(single_complex && unit && one));
      return later(own(!diagonal_last ? near_first : up ? "1230" : "2103", three), next);
    }
    T sum;
    int64_t k;
    // Pairs of columns are added up before they join the sum. For n = 10 and i = 3 the order is
    // term 3, then 4 + 5, then 6 + 7, then 8 and 9 singly.
    if (single_complex && up && !one && at.size == 4) {
      sum = i % 2 ? term(i) : term(i) + term(i + 1);
      for (k = i / 2 * 2 + 2; k < p.n / 4 * 4; k += 2) sum = (term(k) + term(k + 1)) + sum;
      return later(sum, k);
    }
    sum = up ? own(one ? "1230" : "0123", "123")
             : own(!double_complex || !one ? "0123"
                   : unit                  ? "1203"
                                           : "1230",
                   "012");
    // A group outside is summed by itself before it joins, a lone element is added directly. In a
    // lower triangle with n = 10, i = 7 takes its own group first, then 2 to 5 as one sum, then 1,
    // then 0.
    for (k = at.first + (rising ? at.size : -1); k >= 0 && k < p.n;) {
      const place other(p.n, k, up != plain);
      const int64_t c = other.first;
      sum = other.size == 4 ? (((term(c) + term(c + 1)) + term(c + 2)) + term(c + 3)) + sum : sum + term(c);
      k = rising ? c + other.size : c - 1;
    }
    return sum;
  }

  // Elements outside the group lie before it in an upper triangle and behind it in a lower one.
  // For a full lower triangle with n = 10 and the group 4 to 7, outside is 2 and start is 8.
  const int64_t outside = up ? at.first : p.n - at.first - at.size, start = up ? 0 : at.first + at.size;
  const auto ascending = [&](int64_t k) { return term(start + k); };
  if (!packed) {
    // Real results with other increments form no groups: the diagonal term starts the sum, and the
    // others follow by rising index.
    if (!is_complex<T> && !one)
      return naive_sum<T>(
          by_itself.of<T>(), up ? i : p.n - 1 - i, [&](int64_t k) { return term(up ? k : i + 1 + k); }, term(i));
    return naive_sum<T>(at.size == 4 ? among_four.of<T>() : one_by_one, outside, ascending, own(near_first, three));
  }
  const sum_order order = at.size == 4 || single_complex ? among_four.of<T>() : one_by_one;
  if (!up) return naive_sum<T>(order, outside, ascending, own("0123", "123"));
  if (single_complex && one && at.size == 4) {
    // The outside elements are summed apart and join at a point that depends on own: for own = 1
    // between t[1] and t[0], for own = 3 at the very end.
    const T e = naive_sum<T>(order, outside, ascending);
    T t[4] = {};
    for (int m = 0; m <= at.own; ++m) t[m] = term(at.first + m);
    if (at.own == 0) return e + t[0];
    if (at.own == 1) return (t[1] + e) + t[0];
    if (at.own == 2) return ((t[1] + t[2]) + e) + t[0];
    if (unit) return (((t[3] + t[1]) + t[2]) + t[0]) + e;
    return p.trans == 'T' ? ((t[2] + t[0]) + (t[3] + t[1])) + e : (((t[1] + t[2]) + t[3]) + t[0]) + e;
  }
  const T begin = one ? unit ? own("3120", "210") : own("1230", "120") : unit ? own("3012", "201") : own("0123", "012");
  // The outside elements are taken from the group backwards here, the nearest first.
  if (single_complex && !one)
    return naive_sum<T>(order, outside, [&](int64_t k) { return term(outside - 1 - k); }, begin);
  return naive_sum<T>(order, outside, ascending, begin);
}

// Replaces element i of x, which the solutions before it stand beside already.
template<class T> T expected_solution(const problem<T>& p, stored_vector<T>& x, int64_t i, bool packed) {
  const bool up = p.upper(), plain = p.plain(), unit = p.diag == 'U', one = x.inc == 1, ascending = up != plain;
  const bool single_complex = is_complex<T> && is_single<T>, double_complex = is_complex<T> && !is_single<T>;
  const int64_t n = p.n;
  // Adding a negated product gives the same bits as subtracting it, and lets naive_sum serve
  // solutions too.
  const auto minus = [&](int64_t k) { return -(p.op(i, k) * x[k]); };
  const auto finished = [&](T sum) { return unit ? sum : quotient(sum, p.op(i, i)); };
  // Turns a place in the order of solving into an index and, as its own inverse, an index into a
  // place. Going down with n = 7, index 4 has turn 2, after 6 and 5.
  const auto solved = [&](int64_t s) { return ascending ? s : n - 1 - s; };
  const int64_t turn = solved(i);                    // how many are solved before it

  if (!packed && !double_complex && !plain) {        // in pairs
    if (!one) return finished(naive_sum<T>(by_itself.of<T>(), turn, [&](int64_t s) { return minus(solved(s)); }, x[i]));
    // The second of a pair leaves its partner out of the long sum and takes it last. For a lower
    // triangle with n = 7 and i = 3, turn is 3, terms 2 and from 5, so 5 and 6 come first, then 4.
    // An odd n leaves the last one without a partner.
    const bool lone = turn == n - 1 && n % 2, second = turn % 2;
    const int64_t terms = turn - second, from = up ? 0 : i + 1 + second;
    const sum_order& order = (lone ? by_itself : second ? second_of_pair : first_of_pair).of<T>();
    T sum = naive_sum<T>(order, terms, [&](int64_t k) { return minus(from + k); }, x[i]);
    if (second) sum = sum + minus(solved(turn - 1));
    return finished(sum);
  }
  const bool one_at_a_time = plain && (packed ? double_complex && !one : !double_complex);
  // Results without a group are solved last in a plain triangle and first in a transposed one.
  const place at(n, i, plain ? !ascending : ascending);
  // For a plain upper triangle with n = 10 and i = 3 the group is 2 to 5; before is 4, for 6 to 9,
  // and turn is 6, so two of the group are solved already.
  const int64_t before = at.size == 4 ? ascending ? at.first : n - at.first - 4 : turn;  // solved before the group
  T sum = x[i];
  if (one_at_a_time)
    for (int64_t s = 0; s < turn; ++s) sum = sum + minus(solved(s));
  else if (plain) {
    for (int64_t s = 0; s < before;) {
      const place other(n, solved(s), !ascending);
      // Inside an earlier group the index rises even when the solving goes down.
      for (int64_t c = other.first; c < other.first + other.size; ++c) sum = sum + minus(c);
      s += other.size;
    }
    const bool natural = packed ? up && one : up ? one || unit : unit && !one, latest_first = packed && !up;
    // The digits count solutions of the group by turn, not by index, and the column is the number
    // already there. In the middle row the third result takes the second solution before the
    // first.
    const char* const orders[3][4] = {{"", "0", "01", "012"}, {"", "0", "10", "120"}, {"", "0", "10", "210"}};
    for (const char* m = orders[latest_first ? 2 : natural ? 0 : 1][turn - before]; *m; ++m)
      sum = sum + minus(solved(before + *m - '0'));
  } else {
    // Of full triangles only complex double ones get here. A lower one with increment 1 starts
    // beside the group, the others with the farthest element.
    const bool far_first = up || packed || !one;
    const sum_order order = at.size == 4 || (single_complex && packed) ? among_four.of<T>() : one_by_one;
    sum = naive_sum<T>(order, before, [&](int64_t k) { return minus(far_first ? solved(k) : n - before + k); }, sum);
    for (int64_t s = before; s < turn; ++s) sum = sum + minus(solved(s));
  }
  return finished(sum);
}

TYPED_TEST(Triangular, EveryTermHasItsTurn) {
  using T = TypeParam;
  for_each_problem<T>({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 13, 15, 16, 19, 22, 29, 31, 32, 47},
      [](const problem<T>& p, stored_vector<T> x) {
        const storage s = full(p);
        const auto array = s.array(p.a, p.diag == 'U'),
                   packed_array = storage::packed(triangle_of(p.uplo), p.n).array(p.a, p.diag == 'U');
        for (const bool packed : {false, true}) {
          if (!packed && p.n > 32) continue;  // by blocks, see below
          stored_vector<T> product = x, solution = x, multiplied = x, solved = x;
          if (packed) tpmv_of(T{})(&p.uplo, &p.trans, &p.diag, &p.n, packed_array.data(), product.x, &x.inc);
          else trmv_of(T{})(&p.uplo, &p.trans, &p.diag, &p.n, array.data(), &s.lda, product.x, &x.inc);
          for (int64_t i = 0; i < p.n; ++i) multiplied[i] = expected_product(p, x, i, packed);
          // The whole storage is compared, so what lies between the elements of a stride must be
          // untouched.
          EXPECT_TRUE(same(product.storage, multiplied.storage))
              << (packed ? "packed product " : "product ") << p.name(x.inc, 0);

          if (packed) tpsv_of(T{})(&p.uplo, &p.trans, &p.diag, &p.n, packed_array.data(), solution.x, &x.inc);
          else trsv_of(T{})(&p.uplo, &p.trans, &p.diag, &p.n, array.data(), &s.lda, solution.x, &x.inc);
          for (int64_t k = 0; k < p.n; ++k) {
            // expected_solution reads earlier solutions from the same vector, so this must follow
            // the order of substitution.
            const int64_t i = p.upper() != p.plain() ? k : p.n - 1 - k;
            solved[i] = expected_solution(p, solved, i, packed);
          }
          EXPECT_TRUE(same(solution.storage, solved.storage))
              << (packed ? "packed solution " : "solution ") << p.name(x.inc, 0);
        }
      });
}

// Blocks on the diagonal and general products between them, in the order that keeps old or solved elements in place.
TYPED_TEST(Triangular, LargeOnesGoByBlocks) {
  using T = TypeParam;
  // Both sides must be cut at the same places, or their sums round differently.
  const int64_t product_block = std::is_same_v<T, double> || std::is_same_v<T, cfloat> ? 64 : 32;
  for_each_problem<T>({65, 150}, [&](const problem<T>& p, stored_vector<T> x) {
    const storage where = full(p);
    const auto array = where.array(p.a, p.diag == 'U');
    for (const bool solve : {false, true}) {
      const int64_t block = solve ? 32 : product_block;
      const auto routine = solve ? trsv_of(T{}) : trmv_of(T{});
      const bool ascending = (p.upper() == p.plain()) != solve;
      stored_vector<T> whole = x, by_blocks = x;
      routine(&p.uplo, &p.trans, &p.diag, &p.n, array.data(), &where.lda, whole.x, &x.inc);
      const auto part = [&](int64_t s, int64_t e) { return &by_blocks[x.inc > 0 ? s : e - 1]; };
      for (int64_t done = 0; done < p.n; done += block) {
        // The short block comes last in either direction. For n = 150 and block 64, going down, s
        // is 86, 22 and 0, and the sizes are 64, 64 and 22.
        const int64_t size = std::min(block, p.n - done), s = ascending ? done : p.n - done - size, e = s + size;
        const int64_t first = p.upper() ? 0 : e, end = p.upper() ? s : p.n, rows = end - first;
        const T one{1}, factor = solve ? -one : one;
        const auto diagonal = [&] {
          routine(
              &p.uplo, &p.trans, &p.diag, &size, array.data() + s * (where.lda + 1), &where.lda, part(s, e), &x.inc);
        };
        // A plain product must read its own old elements before the diagonal block replaces them;
        // a plain solution must be finished before it is subtracted beside. Transposed, the block
        // itself receives: a product adds to its finished part, a solution subtracts first and is
        // solved afterwards.
        if (p.plain() == solve) diagonal();
        // Without rows beside the block, part would ask for element -1 when the increment is
        // negative.
        if (rows > 0) {
          T *const beside = part(first, end), *const own = part(s, e);
          gemv_of(T{})(&p.trans, &rows, &size, &factor, array.data() + first + s * where.lda, &where.lda,
              p.plain() ? own : beside, &x.inc, &one, p.plain() ? beside : own, &x.inc);
        }
        if (p.plain() != solve) diagonal();
      }
      EXPECT_TRUE(same(whole.storage, by_blocks.storage)) << (solve ? "solution " : "product ") << p.name(x.inc, 0);
    }
  });
}

// Packed triangles that no cache holds take passes of their own.
TYPED_TEST(Triangular, PackedFromMemory) {
  using T = TypeParam;
  inputs in(1);
  // A packed triangle has about n * n / 2 elements, and this n takes it just past 16 MiB: for
  // double the root is 2048, so n is 2054.
  const int64_t n = int64_t(std::sqrt(2. * (16 << 20) / sizeof(T))) + 6, one = 1;
  problem<T> p(in, 'U', 'N', 'N', n);
  for (const char uplo : {'U', 'L'}) {
    const auto array = storage::packed(triangle_of(uplo), n).array(p.a);
    for (const char trans : {'N', 'C'}) {
      // The elements do not depend on the letters, so one matrix serves all four cases.
      p.uplo = uplo, p.trans = trans;
      stored_vector<T> x(in, n, 1), product = x, solution = x;
      tpmv_of(T{})(&uplo, &trans, &p.diag, &n, array.data(), product.x, &one);
      tpsv_of(T{})(&uplo, &trans, &p.diag, &n, array.data(), solution.x, &one);
      for (int64_t i = 0; i < n; i += 7) {
        ASSERT_TRUE(near(product[i], p.product(i, x), 60 * epsilon<T>)) << p.name(1, i);
        ASSERT_TRUE(near(T{}, p.product(i, solution) - widen(x[i]), 60 * epsilon<T>)) << p.name(1, i);
      }
    }
  }
}

TYPED_TEST(Triangular, LettersAndZeros) {
  using T = TypeParam;
  inputs in(1);
  const int64_t n = 6, one = 1;
  const problem<T> p(in, 'L', 'C', 'U', n);
  std::vector<T> a = p.a.element, ap = storage::packed(triangle::lower, n).array(p.a);
  const std::vector<T> x = in.vector<T>(n);
  // Puts the results of trmv, trsv, tpmv and tpsv end to end, n of each; the last loop below finds
  // a routine by this order.
  const auto all = [&](const char* letters, const std::vector<T>& x) {
    std::vector<T> results;
    for (const auto full : {trmv_of(T{}), trsv_of(T{})}) {
      std::vector<T> y = x;
      full(letters, letters + 1, letters + 2, &n, a.data(), &n, y.data(), &one);
      results.insert(results.end(), y.begin(), y.end());
    }
    for (const auto packed : {tpmv_of(T{}), tpsv_of(T{})}) {
      std::vector<T> y = x;
      packed(letters, letters + 1, letters + 2, &n, ap.data(), y.data(), &one);
      results.insert(results.end(), y.begin(), y.end());
    }
    return results;
  };
  // Unknown letters mean lower, conjugated and unit.
  for (const char* letters : {"lcu", "xxx", "LRT"}) EXPECT_TRUE(same(all(letters, x), all("LCU", x))) << letters;
  EXPECT_TRUE(same(all("lnn", x), all("LNN", x)));
  EXPECT_TRUE(same(all("ltn", x), all("LTN", x)));

  // An element that is zero still multiplies its column.
  a[n - 1] = ap[n - 1] = T{std::numeric_limits<real_of<T>>::infinity()};
  // Index n - 1 is the last row of the first column in both kinds of storage. Infinity times zero
  // must make the last result of each routine a NaN, where one that skipped zeros would leave 0.
  const std::vector<T> zeros = all("LNN", std::vector<T>(n));
  for (int routine = 0; routine < 4; ++routine) EXPECT_TRUE(std::isnan(real(zeros[routine * n + n - 1]))) << routine;
}

}  // namespace
}  // namespace qor
