// Products of one row and solutions, bit for bit: the order of additions, which factors meet first, and what is added
// before something is taken back. Each rule is written down here once more, by the letters it holds for.
#include <algorithm>
#include <regex>
#include <span>

#include "core/test_control.h"
#include "qor_spblas_csr.h"
#include "sample.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

// Ties a pattern of kernel letters to an order of additions. Tables of rules are read from the top
// and the first match wins, so narrow patterns must stand before wide ones.
struct rule {
  const char* letters;  // how they begin: width (I 64-bit, L 32-bit), type, base, operation, kind, diagonal, layout
  sum_order order;
  bool free = false;  // any order will do
};
constexpr sum_order one_by_one{}, eights_then_pairs{2, 1, 8, join::pairs, join::halves, leftover::second_round},
    four_in_turn{1, 4, 4, join::in_order};

// Order matters here: a general float kernel with letters Is0ng_c matches .s..g and gets {4, 1,
// 4}, although Is0 further down would match too. The wide patterns at the end make sure that each
// of the types s, d, c and z finds a rule.
const rule vector_sums[] = {{"Ls..t", {4, 2, 16}}, {"....t", one_by_one}, {"..1.[sh]", one_by_one},
    {"..0nsn", one_by_one},  // entry by entry
    {".s..g", {4, 1, 4}}, {".d0.g", {2, 4, 8}}, {".d1.g", {2, 1, 2}},  // general
    {"Ic0.g", eights_then_pairs}, {"Lc0.g", {2, 2, 4}}, {".c1.g", {2, 1, 2}}, {".z0.g", {1, 2, 4}},
    {".z1ng", one_by_one}, {"Iz1sg", {1, 2, 2}}, {"Lz1sg", four_in_turn}, {"Is0", {4, 2, 16}}, {".s", {4, 4, 16}},
    {".d", {2, 4, 8}}, {".c", eights_then_pairs},  // whole rows
    {"Iz1na", four_in_turn}, {"Iz", {1, 2, 4}}, {"Lz0n", {1, 2, 4}}, {"Lz", four_in_turn}};
const rule dense_sums[] = {{"....[sh]", one_by_one}, {"....g.c", one_by_one}, {".s..g", {4, 1, 4}},
    {".[dc]..g", {2, 1, 2}}, {"Iz1ng", one_by_one}, {"Iz..g", {1, 2, 2}}, {"Lz..g", four_in_turn},
    {"Is....c", {2, 1, 2}}, {".s", {4, 2, 8}}, {"Id....c", {2, 1, 2}}, {"Ld0...c", {2, 2, 4}}, {".d", {2, 4, 8}},
    {"Ic0n..f", eights_then_pairs}, {"Ic0", {2, 1, 4}}, {"Lc1n", eights_then_pairs}, {"Lc1...f", eights_then_pairs},
    {"Lc1", {2, 1, 4}}, {".c", {}, true}, {"Lz0[sc]..c", {1, 2, 2}}, {".z", one_by_one}};
// The empty pattern matches any letters and so serves as the default. It has to stay last.
const rule dense_taken_back[] = {
    {"Ls..t", {4, 1, 4}}, {"Ic0ntuf", one_by_one}, {"(Ic0|Lc1).t.f", {2, 1, 2}}, {"", one_by_one}};
const rule upper_solves[] = {  // lower ones add entry by entry
    {"Is0", {4, 2, 16}}, {".s", {4, 4, 16}}, {".d", {2, 4, 8}}, {".c", eights_then_pairs}, {".z0n", {1, 2, 4}},
    {".z1n", four_in_turn}, {"Iz", {1, 2, 4}}, {"Lz", four_in_turn}};
const rule dense_upper_solves[] = {{"I[sd]0", one_by_one},
    {"Ls1", {4, 4, 16, join::pairs, join::halves, leftover::second_round}}, {".s", {4, 2, 16}}, {"Ld0", {2, 2, 16}},
    {".d", {2, 4, 8}}, {"Ic0", {2, 1, 8}}, {"Lc0", {2, 2, 8, join::pairs, join::halves, leftover::second_round}},
    {".c", eights_then_pairs}, {"Iz0", four_in_turn}, {".z", {1, 2, 4}}};

// Some rule must match, since the result of the search is dereferenced unchecked. The anchor is
// put before the pattern as text, so alternatives need parentheses, as in (Ic0|Lc1), or only the
// first of them would be tied to the beginning.
const rule& rule_for(std::span<const rule> rules, const std::string& letters) {
  return *std::find_if(rules.begin(), rules.end(),
      [&](const rule& r) { return std::regex_search(letters, std::regex(std::string("^") + r.letters)); });
}

// Picks letters by their position, so the name needs at least ten characters. Position 7, the
// triangle, is left out: dcsr1ntlnf with 64-bit integers becomes Id1ntnf.
std::string letters_of(const kernel& k, const char* name) {
  return {k.wide ? 'I' : 'L', name[0], name[4], name[5], name[6], name[8], name[9]};
}

struct orders {
  rule own;
  sum_order taken_back;
};
// Only a triangle that multiplies dense columns untransposed has an order of its own for what is
// taken back. The rest fall back to one by one.
orders orders_of(const kernel& k, const char* name, bool vector) {
  const std::string letters = letters_of(k, name);
  const bool one_sum = vector || k.kind != kind::triangular || k.transposed;
  return {rule_for(vector ? std::span<const rule>(vector_sums) : dense_sums, letters),
      one_sum ? one_by_one : rule_for(dense_taken_back, letters).order};
}

// One row in the middle of a square matrix; x and y hold one dense column.
template<class T> struct one_row {
  int64_t at;
  std::vector<T> values;
  std::vector<int64_t> columns;

  // Starts from zeros, since the kernels run with beta = 0. The rows are handled from top to
  // bottom because a transposed or mirrored row also writes to other rows: those above already
  // hold their unit term by then, those below get it afterwards, and the rounding differs.
  std::vector<T> product(const kernel& k, const orders& o, bool vector, T alpha, const std::vector<T>& x) const {
    std::vector<T> y(x.size());
    const auto other_rows = [&](int64_t from, int64_t to) {  // they hold nothing but a unit diagonal
      for (int64_t i = from; i < to && k.unit; ++i) y[i] = y[i] + alpha * x[i];
    };
    other_rows(0, at);
    multiply(k, o, vector, alpha, x, y);
    other_rows(at + 1, std::ssize(y));
    return y;
  }
  void multiply(
      const kernel& k, const orders& o, bool vector, T alpha, const std::vector<T>& x, std::vector<T>& y) const {
    const bool mirrors = k.mirrors(), skew = k.kind == kind::skew;
    const int64_t n = std::ssize(values);
    const auto own = [&](int64_t i) { return k.conjugated ? conj(values[i]) : values[i]; };
    // For a conjugated hermitian kernel the two conjugations cancel, and the mirrored half uses
    // the value as stored.
    const auto mirrored = [&](int64_t i) { return k.kind == kind::hermitian ? conj(own(i)) : own(i); };
    // Positive inside the triangle, zero on the main diagonal, negative outside. With the row at
    // 30, column 12 gives 18 for a lower triangle and -18 for an upper one.
    const auto side = [&](int64_t i) {
      return k.kind == kind::general ? 1 : k.triangle == half::lower ? at - columns[i] : columns[i] - at;
    };
    const auto counts = [&](int64_t i) { return side(i) > 0 || (side(i) == 0 && !k.unit && !skew); };
    const auto plain = [&](int64_t i) { return own(i) * x[columns[i]]; };
    const auto scaled = [&](int64_t i) { return (alpha * own(i)) * x[columns[i]]; };
    const T t = alpha * x[at];
    T& mine = y[at];

    // A transposed row scatters into y instead of being summed. For a vector, entries that do not
    // count are skipped. For dense columns they are added and then taken back, which can leave a
    // rounding error behind that the expected value must show too.
    if (k.transposed) {
      const bool value_first =
          k.kind == kind::triangular && (vector ? k.unit && k.wide : !k.wide);  // (alpha v) x instead of v (alpha x)
      for (int64_t i = 0; i < n; ++i) {
        T& to = y[columns[i]];
        if (vector && counts(i)) to = to + (value_first ? (alpha * own(i)) * x[at] : own(i) * t);
        if (!vector) to = to + own(i) * t;
        if (!vector && !counts(i)) to = to - (value_first ? (alpha * own(i)) * x[at] : own(i) * t);
      }
      if (k.unit) mine = mine + t;
      return;
    }
    // The mirrored half goes to the other rows. Entries on the main diagonal are left out, so
    // y[at] is still untouched when the row's own sum is stored.
    if (mirrors)
      for (int64_t i = 0; i < n; ++i)
        if (side(i) > 0) {
          T& to = y[columns[i]];
          if (skew) to = to - (vector ? own(i) * t : (alpha * own(i)) * x[at]);
          else to = to + mirrored(i) * t;
        }

    const sum_order order = o.own.order;
    // Decides whether entries outside the triangle are skipped or summed and then corrected. The
    // results differ in rounding, so the choice has to follow the kernel.
    const bool filters = vector ? k.kind == kind::triangular ||
                                      (!skew && (k.base == 1 || (k.kind == kind::symmetric && k.plain() && !k.unit)))
                                : mirrors && !skew;
    if (k.kind == kind::general)
      mine = vector || !k.row_major ? alpha * naive_sum<T>(order, n, plain) : naive_sum<T>(order, n, scaled);
    else if (filters) {  // other entries are not read
      const bool last = !vector && k.row_major;
      T sum{};
      // With several lanes an entry that does not count still takes its turn as a zero, so later
      // entries keep their lanes. With one lane it is simply passed over, and the unit term comes
      // first, or last for dense columns stored by rows.
      if (order.lanes > 1)
        sum = naive_sum<T>(order, n, [&](int64_t i) { return counts(i) ? plain(i) : T{}; }, k.unit ? x[at] : T{});
      else {
        if (k.unit && !last) sum = x[at];
        for (int64_t i = 0; i < n; ++i)
          if (counts(i)) sum = sum + plain(i);
        if (k.unit && last) sum = sum + x[at];
      }
      mine = mirrors ? T{} + alpha * sum : alpha * sum;
    } else if (vector && !skew && !k.unit) {  // the other triangle leaves a negated sum
      // The whole row is summed and negated, and the entries outside the triangle are added back.
      // That leaves minus the wanted sum, so subtracting alpha times it gives the right sign.
      T rest = -naive_sum<T>(order, n, plain);
      for (int64_t i = 0; i < n; ++i)
        if (side(i) < 0) rest = rest + plain(i);
      mine = mine - alpha * rest;
    } else {  // whole rows, then others are taken back
      const T whole = vector ? T{} + alpha * naive_sum<T>(order, n, plain) : naive_sum<T>(order, n, scaled);
      const T back = naive_sum<T>(o.taken_back, n, [&](int64_t i) { return counts(i) ? T{} : scaled(i); });
      // The place of the unit term shows in the last bits. In float, with whole and back both
      // 16777216 and t = 1, the first grouping gives 1. The second gives 0, because 16777217 is
      // rounded back to 16777216.
      mine = !k.unit ? whole - back : vector && k.wide ? (whole - back) + t : (whole + t) - back;
    }
  }
};

// The order must stay above the largest row tested, 54 entries, because a row's columns are all
// different. A width of 21 leaves one column over after groups of four.
constexpr int64_t order = 61, widest = 21;

// A plain function type, so the lambdas passed in cannot capture anything and get the kernel as an
// argument.
template<class T, class Int>
using run_kernel = void(const kernel&, Int n, T alpha, const T* values, const Int* columns, const Int* begin,
    const Int* end, const T* b, T* c);

// Runs a kernel on a matrix whose only filled row is the middle one and compares each element of
// the result with one_row::product.
template<class T, class Int> void check(const char* name, bool vector, run_kernel<T, Int>* call) {
  const kernel k = parse<Int>(name);
  const orders o = orders_of(k, name, vector);
  inputs in(7);
  std::vector<int64_t> shuffled(order);
  for (const int64_t size : {0, 1, 2, 3, 5, 7, 8, 11, 15, 16, 19, 37, 54}) {
    for (int64_t i = 0; i < order; ++i) shuffled[i] = i;
    // Shuffles all the columns and uses the first few, which gives distinct columns in no
    // particular order.
    for (int64_t i = order - 1; i > 0; --i) std::swap(shuffled[i], shuffled[in.integer(0, i)]);
    const one_row<T> row{order / 2, in.vector<T>(size), {shuffled.begin(), shuffled.begin() + size}};
    std::vector<Int> columns, begin(order), end(order);
    for (const int64_t c : row.columns) columns.push_back(Int(c + k.base));
    // With 5 entries, row 29 spans 0 to 0, row 30 spans 0 to 5 and row 31 spans 5 to 5. These
    // offsets start at 0 for either base, while the columns do carry it.
    for (int64_t r = 0; r < order; ++r) begin[r] = r <= row.at ? 0 : Int(size), end[r] = r < row.at ? 0 : Int(size);
    const T alpha = in.next<T>();
    const int64_t n = vector ? 1 : widest;
    const bool by_rows = !vector && k.row_major;
    const auto b = in.vector<T>(order * n);
    // The result starts as NaN. With beta = 0 a kernel has to overwrite it: scaling the old value,
    // or leaving a place out, keeps the NaN, which equals nothing.
    std::vector<T> c(order * n, not_a_number<T>());
    call(k, Int(n), alpha, row.values.data(), columns.data(), begin.data(), end.data(), b.data(), c.data());
    for (int64_t j = 0; j < n; ++j) {
      std::vector<T> x(order), got(order);
      for (int64_t i = 0; i < order; ++i) {
        const int64_t place = by_rows ? i * n + j : i + j * order;
        x[i] = b[place], got[i] = c[place];
      }
      auto want = row.product(k, o, vector, alpha, x);
      // Where any order will do there is no single expected value for the row itself, so it is
      // accepted as found. The other rows are still compared.
      if (o.own.free && !k.transposed) want[row.at] = got[row.at];
      for (int64_t i = 0; i < order; ++i)
        ASSERT_TRUE(got[i] == want[i]) << name << (k.wide ? "" : " (32-bit)") << ", " << size << " entries, row " << i
                                       << " column " << j << ": got " << written(got[i]) << ", want "
                                       << written(want[i]);
    }
  }
}

#define RUN_VECTOR(T, Int, symbol, name)                                                                            \
  check<T, Int>(name, true,                                                                                         \
      [](const kernel&, Int, T alpha, const T* v, const Int* c, const Int* from, const Int* to, const T* x, T* y) { \
        const Int first = 1, m = order;                                                                             \
        const T beta{};                                                                                             \
        symbol(&first, &m, &m, &m, &alpha, v, c, from, to, x, y, &beta);                                            \
      });
#define RUN_WHOLE(T, Int, symbol, name)                                                                             \
  check<T, Int>(name, true,                                                                                         \
      [](const kernel&, Int, T alpha, const T* v, const Int* c, const Int* from, const Int* to, const T* x, T* y) { \
        const Int m = order;                                                                                        \
        const T beta{};                                                                                             \
        symbol(&m, &m, &alpha, v, c, from, to, x, y, &beta);                                                        \
      });
// The range from first to last counts rows for a general untransposed matrix with dense columns
// stored by rows, and dense columns otherwise. Here it covers everything in either case.
#define RUN_DENSE(T, Int, symbol, name)                                                                         \
  check<T, Int>(name, false,                                                                                    \
      [](const kernel& k, Int n, T alpha, const T* v, const Int* c, const Int* from, const Int* to, const T* x, \
          T* y) {                                                                                               \
        const Int first = 1, m = order, last = k.kind == kind::general && !k.transposed && k.row_major ? m : n, \
                  ld = k.row_major ? n : m;                                                                     \
        const T beta{};                                                                                         \
        symbol(&first, &last, &m, &n, &m, &alpha, v, c, from, to, x, &ld, y, &ld, &beta);                       \
      });
// The same token forms both symbols and the string that parse reads, so a kernel cannot be tested
// under another one's name. The run macros bring their own semicolons.
#define BOTH(run, T, name) \
  run(T, int64_t, qor_spblas_ry4_##name, #name) run(T, int32_t, qor_spblas_lp64_ry4_##name, #name)

TEST(SparseOrders, TimesVector) {
#define RUN(T, name) BOTH(RUN_VECTOR, T, name)
  QOR_CSR_VECTOR_PIECES(RUN);
#undef RUN
}
// These kernels take no range of rows, hence RUN_WHOLE.
TEST(SparseOrders, TransposedTriangleTimesVector) {
#define RUN(T, name) BOTH(RUN_WHOLE, T, name)
  QOR_CSR_BASES(QOR_CSR_TRANSPOSED, RUN, float, s, __mvout_seq);
  QOR_CSR_BASES(QOR_CSR_TRANSPOSED, RUN, double, d, __mvout_seq);
  QOR_CSR_BASES(QOR_CSR_COMPLEX_TRANSPOSED, RUN, cfloat, c, __mvout_seq);
  QOR_CSR_BASES(QOR_CSR_COMPLEX_TRANSPOSED, RUN, cdouble, z, __mvout_seq);
#undef RUN
}
TEST(SparseOrders, TimesDenseColumns) {
#define RUN(T, name) BOTH(RUN_DENSE, T, name)
  QOR_CSR_DENSE_PIECES(RUN);
#undef RUN
}

// One right-hand side, solved by rows. Transposed solves of single values multiply fours of columns by an estimated
// reciprocal.
template<class T, class Int>
void solve(const kernel& k, const sum_order& order, bool vector, bool estimates, T alpha, const sample<T, Int>& a,
    std::vector<T>& y) {
  constexpr auto by = std::is_same_v<T, cdouble> ? quotient_by::one_reciprocal : quotient_by::two_divisions;
  // Diagonal kernels could go either way, as their rows do not depend on each other.
  const bool lower = k.triangle == half::lower, downwards = k.kind == kind::diagonal || lower != k.transposed;
  for (int64_t done = 0; done < a.rows; ++done) {
    const int64_t r = downwards ? done : a.rows - 1 - done;
    std::vector<T> values;
    std::vector<int64_t> columns;
    T diagonal{};
    // Sorts the row's entries: the main diagonal is kept aside, the chosen triangle is collected
    // in stored order, and the other triangle is dropped. Offsets are taken relative to begin[0],
    // so they may start anywhere.
    for (int64_t p = a.begin[r] - a.begin[0]; p < a.end[r] - a.begin[0]; ++p) {
      const int64_t c = a.column[p] - k.base;
      const T v = k.conjugated ? conj(a.values[p]) : a.values[p];
      if (c == r) diagonal = v;
      else if ((c < r) == lower) values.push_back(v), columns.push_back(c);
    }
    // Only here does alpha play a part. It is divided by the diagonal before y is multiplied in.
    if (k.kind == kind::diagonal) y[r] = quotient<by>(alpha, diagonal) * y[r];
    else if (k.transposed) {
      T x = y[r];
      if constexpr (std::is_same_v<T, float>) {
        // One Newton step refines the processor's rough reciprocal: for a diagonal of 4 and an
        // estimate of 0.24 it gives 0.48 - 0.2304 = 0.2496. Estimates can differ between
        // processors, so the expected value uses the same instruction on the same machine.
        const float e = _mm_cvtss_f32(_mm_rcp_ss(_mm_set_ss(diagonal)));
        if (!k.unit) x = estimates ? x * (2 * e - diagonal * e * e) : x / diagonal;
      } else if (!k.unit) x = quotient<by>(x, diagonal);
      y[r] = x;
      // A solved element is taken out of the rows still to come at once, so each of them collects
      // its subtractions in the order of solving.
      for (std::size_t i = 0; i < values.size(); ++i) y[columns[i]] = y[columns[i]] - values[i] * x;
    } else {
      const T rest = y[r] - naive_sum<T>(lower ? one_by_one : order, std::ssize(values),
                                [&](int64_t i) { return values[i] * y[columns[i]]; });
      // A vector is divided by the diagonal, dense columns are multiplied by its reciprocal. In
      // double, 49 / 49 is 1, but (1 / 49) * 49 falls just short of it.
      y[r] = k.unit ? rest : vector ? quotient<by>(rest, diagonal) : quotient<by>(T{1}, diagonal) * rest;
    }
  }
}

// Runs each solve normally and again with a failing allocation, demands equal results, and then
// compares them with solve column by column.
template<class T, class Int, class Call> void check_solve(const char* name, bool vector, const Call& call) {
  const kernel k = parse<Int>(name);
  const sum_order order =
      rule_for(vector ? std::span<const rule>(upper_solves) : dense_upper_solves, letters_of(k, name)).order;
  inputs in(8);
  const int64_t m = 121, n = vector ? 1 : widest;
  for (const int64_t few : {3, 15}) {  // long rows and short ones
    const sample<T, Int> a(in, m, k.base, few);
    const T alpha = in.next<T>();
    const auto b = in.vector<T>(m * n);
    auto got = b, without_memory = b;
    call(Int(m), Int(n), k.row_major ? Int(n) : Int(m), alpha, a, got.data());
    core::qor_test_fail_allocation(1);
    call(Int(m), Int(n), k.row_major ? Int(n) : Int(m), alpha, a, without_memory.data());
    // Reset before the assertion, which leaves the function on failure and would otherwise let the
    // setting reach later tests.
    core::qor_test_fail_allocation(0);
    ASSERT_TRUE(got == without_memory) << name << (k.wide ? "" : " (32-bit)");
    for (int64_t j = 0; j < n; ++j) {
      const auto place = [&](int64_t i) { return k.row_major ? i * n + j : i + j * m; };
      std::vector<T> y(m);
      for (int64_t i = 0; i < m; ++i) y[i] = b[place(i)];
      // Of 21 columns the first 20 go in fours and use the estimate, and the last one divides. A
      // single vector has no full group, so it divides too.
      solve(k, order, vector, j < n / 4 * 4, alpha, a, y);
      for (int64_t i = 0; i < m; ++i)
        ASSERT_TRUE(got[place(i)] == y[i])
            << name << (k.wide ? "" : " (32-bit)") << ", one place in " << few << ", row " << i << " column " << j
            << ": got " << written(got[place(i)]) << ", want " << written(y[i]);
    }
  }
}

#define MATRIX a.values.data(), a.column.data(), a.begin.data(), a.end.data()
#define RUN_SOLVE(T, Int, symbol, name) \
  check_solve<T, Int>(                  \
      name, true, [](Int m, Int, Int, T alpha, const sample<T, Int>& a, T* y) { symbol(&m, &alpha, MATRIX, y); });
// The range 1 to n covers all columns in one call, so splitting the columns between calls is not
// tried here.
#define RUN_DENSE_SOLVE(T, Int, symbol, name)                                                         \
  check_solve<T, Int>(name, false, [](Int m, Int n, Int ld, T alpha, const sample<T, Int>& a, T* c) { \
    const Int first = 1, shift = 0;                                                                   \
    symbol(&first, &n, &m, &n, &alpha, MATRIX, c, &ld, &shift);                                       \
  });

TEST(SparseOrders, SolveOneVector) {
#define RUN(T, name) BOTH(RUN_SOLVE, T, name)
  QOR_CSR_VECTOR_SOLVES(RUN);
#undef RUN
}
TEST(SparseOrders, SolveManyColumns) {
#define RUN(T, name) BOTH(RUN_DENSE_SOLVE, T, name)
  QOR_CSR_DENSE_SOLVES(RUN);
#undef RUN
}

}  // namespace
}  // namespace qor
