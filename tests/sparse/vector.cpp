// Products with described matrices against dense ones and, bit for bit, in their
// order of additions; merges; general products.
#include "qor_sparse_vector.h"

#include "awkward_matrix.h"
#include "numeric/in_double.h"
#include "support/guarded_array.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

// A whole symmetric or Hermitian matrix, so that any triangle of it stands for all; its diagonal is real.
template<class T, class Int>
awkward_matrix<T, Int> mirrored_matrix(inputs& in, int64_t n, int64_t base, bool hermitian) {
  awkward_matrix<T, Int> a(in, n, n, base);
  // The copy keeps the entries while the rows are emptied. Only those on or above the diagonal
  // come back; what lies below it is made anew from them.
  const auto half = a.row;
  for (auto& row : a.row) row.clear();
  for (int64_t r = 0; r < n; ++r)
    for (const auto& e : half[r])
      if (e.column > r) {
        // An entry above the diagonal joins the back of its own row, and its mirror image the
        // front of a later one. Entries at (0, 3) and (1, 3) leave row 3 beginning with columns 1,
        // 0, so columns needn't ascend.
        a.row[r].push_back(e);
        a.row[e.column].insert(a.row[e.column].begin(), {r, hermitian ? conj(e.value) : e.value});
      } else if (e.column == r && r % 4 != 2) {
        // Of several diagonal entries in a row the last one stays. With n = 17, rows 2, 6, 10 and
        // 14 get none, so the kernels also meet lines without a diagonal.
        std::erase_if(a.row[r], [&](const auto& other) { return other.column == r; });
        a.row[r].push_back({r, T{real(e.value)}});
      }
  a.store();
  return a;
}

// Every code that the kernels tell apart, and one of each kind that nobody knows.
template<class T, class Int, class Kernel> void check_described(const Kernel& kernel, bool by_columns) {
  inputs in(1);
  constexpr int64_t n = 17;
  // Types 19 and 27 must do nothing. Other odd codes fall in with known ones: operation 13 with 12
  // or 10, mode 42 with 41 for triangular types, and diagonal 52 with 51 for types 21, 22, 23 and
  // 25 but with 50 for 24 and 26.
  for (int32_t type = 19; type <= 27; ++type)
    for (const int32_t operation : {10, 11, 12, 13})
      for (const int32_t mode : {40, 41, 42})
        for (const int32_t diag : {50, 51, 52}) {
          const bool hermitian = type == 22, whole = type == 21 || hermitian, triangular = type == 23 || type == 25;
          const bool diagonal = type == 24 || type == 26, general = type == 20;
          const bool unit = diagonal ? diag == 51 : !general && diag != 50, half = whole && mode != 42;
          const Int base = operation % 2;
          const auto a = mirrored_matrix<T, Int>(in, n, base, hermitian);
          std::vector<wider<T>> op(n * n);
          for (int64_t line = 0; line < n; ++line)
            for (const auto& e : a.row[line]) {
              // For kernels that take columns a line is a column, and `e.column` holds a row
              // number.
              int64_t r = by_columns ? e.column : line, c = by_columns ? line : e.column;
              // Positions are tested before they are swapped, because the triangle belongs to the
              // stored matrix and not to its transpose. With mode 40 a triangular type drops the
              // entry (2, 5) and keeps (5, 2), which lands at (2, 5) if transposed. A stored unit
              // diagonal is dropped here; its ones come in after the loop, even in rows that store
              // none.
              if ((r == c && unit) || (diagonal && r != c) || (triangular && (mode == 40 ? r < c : r > c))) continue;
              const int32_t does = operation != 13 ? operation : general || triangular ? 12 : 10;
              if (does != 10) std::swap(r, c);
              op[r * n + c] += widen(does == 12 ? conj(e.value) : e.value);
            }
          if (unit)
            for (int64_t r = 0; r < n; ++r) op[r * n + r] += wider<T>{1};

          const auto x = in.vector<T>(n), old = in.vector<T>(n);
          const T alpha = in.next<T>(), beta = diag == 50 ? T{} : in.next<T>();
          // In these cases the kernel scales the product by alpha and y by beta. In the others it
          // adds the bare product to y and leaves both factors out. General and triangular rows
          // scale with operation 10 only, their columns with all operations but 10.
          const bool line_by_line = general || triangular ? (operation == 10) != by_columns
                                    : whole ? !half && (hermitian ? (operation == 11) == by_columns : operation != 12)
                                            : diagonal;
          auto y = old;
          // With beta zero y must be written without being read, and a NaN that got into the
          // result would fail the test. Where the product is merely added, y is read whatever beta
          // is, so it keeps its numbers.
          if (line_by_line && is_zero(beta)) y.assign(n, not_a_number<T>());
          const sparse_matrix_descr descr{type, mode, diag};
          EXPECT_EQ(0, kernel(0, Int(n), base, a.begin.data(), a.end.data(), a.column_array(), a.value_array(),
                           as_scalar(alpha), as_scalar(beta), x.data(), y.data(), operation, &descr));
          // The kernel returns 0 for unknown types too, but y has to come back bit for bit.
          if (type == 19 || type == 27) {
            EXPECT_TRUE(same(y, old));
            continue;
          }
          for (int64_t r = 0; r < n; ++r) {
            wider<T> sum{};
            for (int64_t c = 0; c < n; ++c) sum = sum + op[r * n + c] * widen(x[c]);
            const wider<T> want = line_by_line ? widen(alpha) * sum + widen(beta) * widen(old[r]) : widen(old[r]) + sum;
            EXPECT_TRUE(near(y[r], want, 99 * epsilon<T>))
                << "type " << type << ", operation " << operation << ", mode " << mode << ", diagonal " << diag
                << (by_columns ? ", columns" : ", rows");
          }
        }
}
TEST(SparseVector, DescribedProducts) {
#define CHECK(p, T, w, Int)                                                  \
  check_described<T, Int>(qor_sparse_##p##_csr_mv_def_ker_##w##_ry4, false); \
  check_described<T, Int>(qor_sparse_##p##_csc_mv_def_ker_##w##_ry4, true);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// sum + v x, where single precision forms what is conjugated in double.
template<class T> T add_product(T sum, T v, T x, bool conjugated) {
  if (!conjugated) return sum + v * x;
  // In single precision the sum is widened as well and rounded once, after the addition. Rounding
  // the product first could change the last bits.
  if constexpr (sizeof(real_of<T>) == 8) return sum + conj(v) * x;
  else return in_double<T>(widen(sum) + widen(conj(v)) * widen(x));
}
template<class T> struct step {                       // a term that joins a sum by add_product
  // A step is either a finished sum in v or a product not yet formed from v and x. It stays
  // unformed until it meets a sum, since add_product needs both factors.
  T v{}, x{};
  bool conjugated = false, sum = true;
  friend step operator+(const step& a, const step& b) {
    // The left operand is read as a sum whatever its flag says, and its x would be lost. A term
    // may therefore stand only on the right, and additions have to start from a default step,
    // which is a zero sum.
    return {b.sum ? a.v + b.v : add_product(a.v, b.v, b.x, b.conjugated), {}, false, true};
  }
};

template<class T, class Int> sum_order described_order(bool mirror, bool all, bool conjugated) {
  // In real types the flag conjugates nothing, but it still picks the order and, through
  // add_product, the precision of float.
  if (!is_complex<T>) return conjugated ? sum_order{} : sum_order{2, 1, 2};
  if (mirror) return {};
  const bool narrow = sizeof(Int) == 4;
  const auto rest = leftover::one_by_one, again = leftover::second_round;
  if (conjugated) return {2, narrow ? 2 : 1, narrow ? 4 : 2, join::pairs, join::halves, rest, true};
  if (all) return {2, 1, 8, join::pairs, join::halves, again, true};
  return {2, narrow ? 2 : 1, 4, join::pairs, join::halves, narrow ? rest : again, true};
}

// The order of a line's own sum. Lines hold entries on both sides of the diagonal, and it twice.
template<class T, class Int, class Kernel> void check_described_order(const Kernel& csr, const Kernel& csc) {
  struct described {
    bool by_columns;
    int32_t operation;
    sparse_matrix_descr descr;
    // With `mirror` an entry serves twice: in the sum of its own line and for the element that its
    // column names. The two uses can differ in conjugation: a Hermitian matrix stored by rows
    // conjugates the second use, one stored by columns the first.
    bool mirror, conj_own, conj_other;
    int side;                                         // of the columns that count; 0: all
  };
  // The side follows from triangle and storage: the upper triangle (mode 41) lies after the
  // diagonal in a row, hence 1, but before it in a column, hence -1.
  for (const described& d : {described{false, 10, {20, 0, 0}, false, false, false, 0},
           {false, 10, {23, 40, 50}, false, false, false, -1}, {false, 10, {23, 41, 51}, false, false, false, 1},
           {true, 12, {20, 0, 0}, false, true, true, 0}, {true, 12, {23, 41, 51}, false, true, true, -1},
           {false, 10, {21, 40, 50}, true, false, false, -1}, {false, 12, {21, 41, 51}, true, true, true, 1},
           {false, 12, {22, 41, 50}, true, false, true, 1}, {true, 10, {22, 41, 51}, true, true, false, -1}})
    for (int lead = 0; lead < 4; ++lead) {
      inputs in(2);
      constexpr int64_t n = 23;
      const awkward_matrix<T, Int> a(in, n, n, 1, true, lead);
      const auto x = in.vector<T>(n);
      const T alpha = in.next<T>(), beta = in.next<T>();
      auto y = in.vector<T>(n), want = y;
      (d.by_columns ? csc : csr)(2, n - 1, 1, a.begin.data(), a.end.data(), a.column_array(), a.value_array(),
          as_scalar(alpha), as_scalar(beta), x.data(), y.data(), d.operation, &d.descr);
      const bool unit = d.descr.diag == 51;
      for (int64_t r = 2; r < n - 1; ++r) {
        const auto& row = a.row[r];
        // Gives 1 or 0. With side -1 and r = 5, column 3 counts, as (3 - 5) * -1 = 2, and column 8
        // doesn't, with -3; column 5 counts unless `strictly` is set. Entries of weight 0 are
        // still multiplied and added, so the others keep their places in the order.
        const auto weight = [&](int64_t c, bool strictly) {
          return real_of<T>(d.side == 0 || (c - r) * d.side > 0 || (c == r && !strictly));
        };
        const auto term = [&](int64_t k) {
          const T v = weight(row[k].column, unit) * row[k].value;
          return step<T>{v, x[row[k].column], d.conj_own, false};
        };
        // Scattering comes before the line's own sum joins want[r]. Diagonal entries have weight 0
        // here, or they would count twice.
        if (d.mirror)
          for (const auto& e : row)
            want[e.column] = add_product(want[e.column], weight(e.column, true) * e.value, x[r], d.conj_other);
        const T* const values = a.value_array() + (a.begin[r] - 1);
        // The lead is taken from the address of the line's first value, so the expected order can
        // depend on where the line lies in memory.
        const T sum = naive_sum<step<T>>(
            described_order<T, Int>(d.mirror, d.side == 0, d.conj_own), int64_t(row.size()), term, {}, lead_of(values))
                          .v;
        // The brackets are part of what is tested: a unit diagonal adds x[r] last here, but before
        // the factor alpha in the case below.
        if (d.mirror) want[r] = unit ? x[r] + (sum + want[r]) : sum + want[r];
        else want[r] = want[r] * beta + (unit ? sum + x[r] : sum) * alpha;
      }
      EXPECT_TRUE(same(y, want)) << "type " << d.descr.type << ", operation " << d.operation << ", lead " << lead
                                 << (d.by_columns ? ", columns" : ", rows");
    }
}
TEST(SparseVector, OrdersOfDescribedProducts) {
#define CHECK(p, T, w, Int)                  \
  if constexpr (!std::is_same_v<T, cdouble>) \
    check_described_order<T, Int>(qor_sparse_##p##_csr_mv_def_ker_##w##_ry4, qor_sparse_##p##_csc_mv_def_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// What is left out is multiplied by zero; the first diagonal entry counts, and needn't be there.
TEST(SparseVector, EntriesThatDoNotCount) {
  const double infinity = std::numeric_limits<double>::infinity(), values[] = {1, infinity, 3, 4, 5}, x[] = {1, 1, 1};
  const int32_t begin[] = {0, 2, 4}, end[] = {2, 4, 5}, columns[] = {0, 2, 1, 1, 0};
  double y[] = {7, 7, 7};
  // Row 0 holds 1 and, right of the diagonal, infinity. Row 1 has two diagonal entries, 3 and 4.
  // Row 2 has none, just a 5 in column 0.
  const sparse_matrix_descr lower{23, 40, 50}, diagonal{24, 40, 50};
  // Infinity times 0 makes y[0] NaN. In a triangle both diagonal entries of row 1 join the sum: 3
  // + 4 = 7.
  qor_sparse_d_csr_mv_def_ker_i4_ry4(0, 3, 0, begin, end, columns, values, 1, 0, x, y, 10, &lower);
  EXPECT_TRUE(std::isnan(y[0]));
  EXPECT_EQ(7, y[1]);
  y[2] = 7;
  // Beta is 0, so the NaN in y[0] must be overwritten: 2 * 1 = 2. Row 1 takes its first diagonal
  // entry only, 2 * 3 = 6, and row 2 gives 0 instead of keeping its 7.
  qor_sparse_d_csr_mv_def_ker_i4_ry4(0, 3, 0, begin, end, columns, values, 2, 0, x, y, 10, &diagonal);
  EXPECT_EQ(2, y[0]);
  EXPECT_EQ(6, y[1]);
  EXPECT_EQ(0, y[2]);

  // The product with x comes before the zero.
  const double large[] = {1, 1e200, 3, 4, 5}, far[] = {1e200, 1, 1};
  y[2] = 7;
  // Operation 11 scatters row 0. For column 2, 1e200 * 1e200 overflows to infinity, and times 0
  // that is NaN. If the entry met the zero first, y[2] would stay 7.
  qor_sparse_d_csr_mv_def_ker_i4_ry4(0, 1, 0, begin, end, columns, large, 1, 0, far, y, 11, &lower);
  EXPECT_TRUE(std::isnan(y[2]));
}

// Only columns name elements of x: a tall matrix has few.
TEST(SparseVector, TallMatrices) {
  const cdouble values[] = {{1, 0}, {2, 0}, {3, 0}}, one{1, 0};
  const int32_t begin[] = {0, 1, 2, 3}, columns[] = {0, 0, 0};
  // x has one element, at the edge of its guarded array, but there are three rows: taking elements
  // of x by row number would run past its end.
  const guarded_array<cdouble> x({{10, 0}}, edge::last);
  cdouble y[3] = {};
  const sparse_matrix_descr general{20, 40, 50};
  qor_sparse_z_csr_mv_def_ker_i4_ry4(0, 3, 0, begin, begin + 1, columns, values, &one, y, x.data(), y, 10, &general);
  EXPECT_TRUE(same<cdouble>({y, y + 3}, {{10, 0}, {20, 0}, {30, 0}}));
}

template<class T, class Int, class Scaled, class Sums> void check_merges(const Scaled& scaled, const Sums& sums) {
  inputs in(3);
  constexpr int64_t n = 53, ld = 57, first = 2, last = n - 1;
  for (int64_t count = 0; count <= 11; ++count)
    for (const T beta : {T{}, in.next<T>()}) {
      // The partial vectors lie 57 apart though they have 53 elements, so a kernel that steps by n
      // takes wrong numbers. Elements outside 2 to 51 must keep their values.
      const auto partials = in.vector<T>(12 * ld);
      const T alpha = in.next<T>();
      auto y = in.vector<T>(n), added = y;
      auto want = y, want_added = y;
      if (is_zero(beta)) std::fill(y.begin() + first, y.begin() + last, not_a_number<T>());
      for (int64_t i = first; i < last; ++i) {
        // The first vector joins without a look at count, so a scaled merge of 0 vectors is
        // expected to act like one of 1, while the unscaled merge then changes nothing.
        want[i] = is_zero(beta) ? alpha * partials[i] : beta * want[i] + alpha * partials[i];
        for (int64_t k = 1; k < count; ++k) want[i] = want[i] + alpha * partials[k * ld + i];
        T sum = partials[i];
        for (int64_t k = 1; k < count; ++k) sum = sum + partials[k * ld + i];
        // Of 8, 10 or 11 vectors each is added to y directly. From 1 to 7, and for 9, they are
        // summed first and join y as one number, which rounds differently.
        if (count == 8 || count > 9)
          for (int64_t k = 0; k < count; ++k) want_added[i] = want_added[i] + partials[k * ld + i];
        else if (count > 0) want_added[i] = want_added[i] + sum;
      }
      scaled(first, last, ld, Int(count), as_scalar(alpha), as_scalar(beta), partials.data(), y.data());
      sums(first, last, ld, Int(count), partials.data(), added.data());
      EXPECT_TRUE(same(y, want)) << count << " vectors";
      EXPECT_TRUE(same(added, want_added)) << count << " vectors";
    }
}
TEST(SparseVector, Merges) {
#define CHECK(p, T, w, Int) \
  check_merges<T, Int>(qor_sparse_##p##_csr_mv_merge_##w##_ry4, qor_sparse_##p##_csr_mv_merge1_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

template<class T> sum_order general_order(double average) {
  // The average decides for all rows of a range, so a short row is added in the same order as the
  // long ones around it.
  if (std::is_same_v<T, float>) return average > 6 ? sum_order{4, 1, 4, join::pairs, join::pairs} : sum_order{};
  if (std::is_same_v<T, double>) return average > 3 ? sum_order{2, 1, 4} : sum_order{};
  return {2, 1, 2, join::pairs, join::halves, leftover::one_by_one, true};
}
template<class T>::testing::AssertionResult as_promised(const std::vector<T>& got, const std::vector<T>& want) {
  if constexpr (!std::is_same_v<T, cdouble>) return same(got, want);
  else {  // the order of additions is free
    for (std::size_t i = 0; i < got.size(); ++i)
      if (const auto close = near(got[i], widen(want[i]), 99 * epsilon<T>); !close) return close;
    return ::testing::AssertionSuccess();
  }
}

template<class T, class Int, class Plain, class Dot, class Pattern, class Spread>
void check_general(const Plain& plain, const Plain& with_beta, const Dot& dot, const Dot& dot_with_beta,
    const Pattern& pattern, const Spread& spread) {
  for (const int64_t cols : {4, 12, 31})
    for (int lead = 0; lead < 4; ++lead) {
      inputs in(4);
      const Int base = lead % 2, first = 3, last = 27;
      const awkward_matrix<T, Int> a(in, 30, cols, base, false, lead);
      // Values and columns are passed from the first row on, but positions as they stand in the
      // whole matrix. The kernels have to count from begin[first], not from 0.
      const int64_t rows = last - first, from = a.begin[first] - base;
      const double average = double(a.begin[last] - a.begin[first]) / double(rows);
      const auto x = in.vector<T>(32), y = in.vector<T>(rows);  // square or not, the dot product finds its elements
      const T alpha = in.next<T>(), beta = in.next<T>();
      // x is moved back by base, so that a one-based column 1 reaches x[0] without a subtraction.
      const T *const values = a.value_array() + from, *const shifted = x.data() - base;
      const Int* const columns = a.column_array() + from;

      std::vector<T> sums, pattern_sums;
      for (int64_t r = first; r < last; ++r) {
        const auto& row = a.row[r];
        sums.push_back(naive_sum<T>(
            general_order<T>(average), int64_t(row.size()), [&](int64_t k) { return row[k].value * x[row[k].column]; },
            {}, lead_of(a.value_array() + (a.begin[r] - base))));
        pattern_sums.push_back(naive_sum<T>(std::is_same_v<T, float> ? sum_order{4, 1, 4} : sum_order{2, 1, 2},
            int64_t(row.size()), [&](int64_t k) { return x[row[k].column]; }));
      }
      for (const bool reads : {false, true}) {
        auto want = y, got = y;
        if (!reads) got.assign(rows, not_a_number<T>());
        auto again = got;
        for (int64_t r = 0; r < rows; ++r) want[r] = reads ? beta * y[r] + alpha * sums[r] : alpha * sums[r];
        const T* const own = x.data() + first;
        const sum_order dot_order = std::is_same_v<T, cfloat>
                                        ? sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round, true}
                                        : sum_order{};
        const T want_dot = naive_sum<T>(dot_order, rows, [&](int64_t r) { return own[r] * want[r]; }, {}, lead_of(own));
        // NaN, because the dot product has to be stored and not added to what is there.
        T got_dot = not_a_number<T>();
        (reads ? with_beta : plain)(first, last, base, as_scalar(beta), as_scalar(alpha), got.data(), shifted, values,
            a.begin.data() + first, columns);
        (reads ? dot_with_beta : dot)(first, last, base, as_scalar(beta), as_scalar(alpha), again.data(), &got_dot,
            shifted, values, a.begin.data() + first, columns);
        EXPECT_TRUE(as_promised(got, want)) << average << " entries a row, lead " << lead << ", beta " << reads;
        EXPECT_TRUE(as_promised(again, want)) << average << " entries a row, lead " << lead << ", beta " << reads;
        EXPECT_TRUE(as_promised<T>({got_dot}, {want_dot})) << average << " entries a row, lead " << lead;
      }
      for (const T b : {T{}, beta}) {
        auto whole = in.vector<T>(30), want = whole;
        if (is_zero(b)) std::fill(whole.begin() + first, whole.begin() + last, not_a_number<T>());
        for (int64_t r = first; r < last; ++r)
          want[r] = is_zero(b) ? alpha * pattern_sums[r - first] : b * want[r] + alpha * pattern_sums[r - first];
        // Here y and the positions are those of the whole matrix, while the columns still begin
        // with the first row's entries. No values are passed: each entry counts as 1.
        pattern(first, last, base, as_scalar(b), as_scalar(alpha), whole.data(), shifted, a.begin.data(), columns);
        EXPECT_TRUE(as_promised(whole, want));

        // Every column is scaled or zeroed first, even one that no entry names, where a NaN would
        // otherwise be left.
        auto spread_to = is_zero(b) ? std::vector<T>(cols, not_a_number<T>()) : in.vector<T>(cols);
        want = spread_to;
        for (T& v : want) v = is_zero(b) ? T{} : b * v;
        for (int64_t r = first; r < last; ++r)
          for (const auto& e : a.row[r]) want[e.column] = want[e.column] + e.value * (alpha * x[r]);
        spread(Int(rows), Int(cols), base, as_scalar(b), as_scalar(alpha), spread_to.data(), x.data() + first, values,
            a.begin.data() + first, columns);
        EXPECT_TRUE(same(spread_to, want)) << cols << " columns";
      }
      // Without rows y may be null, but the dot product must still be set to 0.
      T none = not_a_number<T>();
      dot(first, first, base, as_scalar(beta), as_scalar(alpha), nullptr, &none, shifted, values,
          a.begin.data() + first, columns);
      EXPECT_TRUE(same(none, T{}));
    }
}
// Where positions decrease a row is empty, and the next one begins in its place.
TEST(SparseVector, DecreasingPositions) {
  const cdouble values[] = {{1, 0}, {2, 0}, {3, 0}}, x[] = {{1, 0}, {10, 0}, {100, 0}}, one{1, 0}, zero{};
  // Positions count from 5, so row 0 takes entries 0 and 1: 1 * 1 + 2 * 10 = 21. From 7 to 2 there
  // is nothing. Row 2 has 3 - 2 = 1 entry and goes on at entry 2, where row 0 stopped: 3 * 100 =
  // 300.
  const int64_t begin[] = {5, 7, 2, 3}, columns[] = {0, 1, 2};
  cdouble y[3];
  qor_sparse_z_csr_ng_n_mv_ker_i8_ry4(0, 3, 0, &zero, &one, y, x, values, begin, columns);
  EXPECT_TRUE(same<cdouble>({y, y + 3}, {{21, 0}, {}, {300, 0}}));
  qor_sparse_z_csr_ng_t_mv_ker_i8_ry4(3, 3, 0, &zero, &one, y, x, values, begin, columns);
  EXPECT_TRUE(same<cdouble>({y, y + 3}, {{1, 0}, {2, 0}, {300, 0}}));
}
TEST(SparseVector, GeneralProducts) {
#define CHECK(p, T, w, Int)                                                                                          \
  check_general<T, Int>(qor_sparse_##p##_csr_ng_n_mv_ker_##w##_ry4, qor_sparse_##p##_csr_ng_n_mv_ker_beta_##w##_ry4, \
      qor_sparse_##p##_csr_ng_n_dotmv_ker_##w##_ry4, qor_sparse_##p##_csr_ng_n_dotmv_ker_beta_##w##_ry4,             \
      qor_sparse_##p##_csr_ng_n_mv_ker_b_##w##_ry4, qor_sparse_##p##_csr_ng_t_mv_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
