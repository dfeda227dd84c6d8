// The orders in which the parts of a block matrix add up.
#include <algorithm>
#include <regex>

#include "qor_spblas_bsr.h"
#include "sample.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

// Two block rows of a lower triangle: one block beside the diagonal, one on it; wide enough for every partial sum.
template<class T, class Kernel>
void check_symmetric(Kernel& run, int base, const sum_order& mirrored, const sum_order& within) {
  inputs in(base);
  const int64_t size = 13, m = 2, one = 1, code = 0, shift = 0;
  // Block row 0 is empty and block row 1 holds both blocks. Positions count from 0 even where
  // columns count from 1. A size of 13 leaves a remainder after groups of 2, 4 or 8.
  const int64_t columns[] = {base, base + 1}, begin[] = {0, 0}, end[] = {0, 2};
  const auto values = in.vector<T>(2 * size * size), x = in.vector<T>(2 * size), old = in.vector<T>(2 * size);
  const T alpha = in.next<T>();
  auto y = old, want = old;
  run(&code, &one, &one, &m, &one, &size, &alpha, values.data(), columns, begin, end, x.data(), nullptr, y.data(),
      nullptr, &shift);

  const auto at = [&](int block, int64_t r, int64_t c) {
    // Blocks are stored by rows with zero-based columns and by columns with one-based ones.
    // Element (2, 5) of block 1 is at (13 + 2) * 13 + 5 = 200 or at (13 + 5) * 13 + 2 = 236.
    return values[(block * size + (base == 0 ? r : c)) * size + (base == 0 ? c : r)];
  };
  // The two are equal in exact arithmetic but round differently, so the factor that takes alpha
  // first is part of the expected result.
  const auto entry_first = [&](T a, T x) { return (alpha * a) * x; };
  const auto operand_first = [&](T a, T x) { return a * (alpha * x); };
  const T *x0 = x.data(), *x1 = x0 + size;
  T *y0 = want.data(), *y1 = y0 + size;
  // The block beside the diagonal serves twice. As it is, it takes x0 to y1, one product at a
  // time; mirrored, it takes x1 to y0, in a sum that starts from y0[c]. Alpha changes sides
  // between the two uses, and again between the two bases.
  for (int64_t r = 0; r < size; ++r)
    for (int64_t c = 0; c < size; ++c)
      y1[r] = y1[r] + (base == 0 ? entry_first(at(0, r, c), x0[c]) : operand_first(at(0, r, c), x0[c]));
  for (int64_t c = 0; c < size; ++c)
    y0[c] = naive_sum<T>(
        mirrored, size,
        [&](int64_t r) { return base == 0 ? operand_first(at(0, r, c), x1[r]) : entry_first(at(0, r, c), x1[r]); },
        y0[c]);
  // Rows of the diagonal block for zero-based columns, columns for one-based ones.
  for (int64_t l = 0; l < size; ++l) {
    // Of the lower triangle, row 4 holds the 4 elements before its diagonal, and column 4 the 8
    // after it, 5 to 12.
    const int64_t first = base == 0 ? 0 : l + 1, count = base == 0 ? l : size - l - 1;
    const auto line = [&](int64_t e) { return base == 0 ? at(1, l, e) : at(1, e, l); };
    // An element off the diagonal also serves twice, first for y1[e] and then in the sum for
    // y1[l]. Later lines find y1 already changed by earlier ones, so the lines can't be reordered.
    for (int64_t e = first; e < first + count; ++e) y1[e] = y1[e] + operand_first(line(e), x1[l]);
    // Without the condition an empty line would still add a zero, and -0 + 0 is 0.
    if (count > 0)
      y1[l] =
          naive_sum<T>(within, count, [&](int64_t e) { return entry_first(line(first + e), x1[first + e]); }) + y1[l];
    y1[l] = y1[l] + entry_first(line(l), x1[l]);
  }
  EXPECT_TRUE(same(y, want)) << "columns from " << base;
}

TEST(SparseBlockOrders, SymmetricBlocksTimesAColumn) {
  // Each type has one order for sums over the mirrored block and one for lines of the diagonal
  // block; float and cdouble use the same for both.
  const sum_order s{4, 2, 8}, d{2, 4, 8}, d_within{2, 2, 8},
      c{2, 1, 8, join::pairs, join::halves, leftover::second_round}, c_within{2, 1, 4}, z{};
  check_symmetric<float>(qor_spblas_ry4_cspblas_sbsrmmsym, 0, s, s),
      check_symmetric<float>(qor_spblas_ry4_sbsrmmsym, 1, s, s);
  check_symmetric<double>(qor_spblas_ry4_cspblas_dbsrmmsym, 0, d, d_within),
      check_symmetric<double>(qor_spblas_ry4_dbsrmmsym, 1, d, d_within);
  check_symmetric<cfloat>(qor_spblas_ry4_cspblas_cbsrmmsym, 0, c, c_within),
      check_symmetric<cfloat>(qor_spblas_ry4_cbsrmmsym, 1, c, c_within);
  check_symmetric<cdouble>(qor_spblas_ry4_cspblas_zbsrmmsym, 0, z, z),
      check_symmetric<cdouble>(qor_spblas_ry4_zbsrmmsym, 1, z, z);
}

// A term that a skew matrix takes away is subtracted, not added with the other sign: a negative zero stays one.
template<class T, class Kernel> void check_skew(Kernel& run, int64_t base) {
  for (const int64_t n : {1, 3}) {
    const int64_t lower = 1, m = 2, size = 1, column = base, begin[] = {0, 0}, end[] = {0, 1}, shift = 0;
    const T alpha{1}, entry{1, 1};
    // The only entry, 1 + i, lies in block row 1 and column 0, so y[0] comes from its mirror image
    // alone.
    const std::vector<T> x(2 * n, entry);                       // the product's real part is 0
    std::vector<T> y(2 * n, T{-0.});
    // As (1 + i)(1 + i) = 2i, subtracting gives -0 - 0 = -0 for the real part and 0 - 2 = -2 for
    // the other. Adding the product with -1 - i would give the real part -1 + 1 = 0, and -0 + 0 =
    // 0 loses the sign.
    run(&lower, &m, &n, &size, &alpha, &entry, &column, begin, end, x.data(), &n, y.data(), &n, &shift);
    EXPECT_EQ(y[0].im, -2);
    EXPECT_TRUE(std::signbit(y[0].re)) << "columns from " << base << ", " << n;
  }
}
TEST(SparseBlockOrders, SkewBlocksSubtractTheirMirrorImage) {
  check_skew<cfloat>(qor_spblas_ry4_cspblas_cbsrmmskew, 0), check_skew<cfloat>(qor_spblas_ry4_cbsrmmskew, 1);
  check_skew<cdouble>(qor_spblas_ry4_cspblas_zbsrmmskew, 0), check_skew<cdouble>(qor_spblas_ry4_zbsrmmskew, 1);
}

// Where x is negative, its products with a block of zeros are -0. What they join stays -0 if they begin their sum.
template<class T, class Call> void check_negative_zeros(int64_t size, const Call& call) {
  // Each real product is 0 * -1 = -0. A sum that starts from one of them stays -0 and leaves y as
  // it was; one that starts from 0 becomes 0, since 0 + -0 = 0, and takes the sign from y.
  const std::vector<T> zeros(size * size), x(size, T{-1});
  std::vector<T> y(size, T{-0.});
  const auto old = y;
  call(zeros.data(), x.data(), y.data());
  EXPECT_TRUE(same(y, old)) << sizeof(T);
}
TEST(SparseBlockOrders, SumsOfNegativeZeros) {
  const int64_t one = 1, begin = 0, end = 1, zero = 0, four = 4, seven = 7;
  // T follows from alpha, so 1.f and 1. choose the precision. `column` refers to a temporary whose
  // address is used only during the call, while it still lives.
  const auto symmetric = [&]<class T>(T alpha, auto& run, const int64_t& column) {
    check_negative_zeros<T>(seven, [&](const T* a, const T* x, T* y) {
      run(&one, &one, nullptr, &seven, &alpha, a, &column, &begin, &end, x, y);
    });
  };
  symmetric(1.f, qor_spblas_ry4_sbsr0nslnc__mvout_par, 0), symmetric(1.f, qor_spblas_ry4_sbsr0nsunc__mvout_par, 0);
  symmetric(1.f, qor_spblas_ry4_sbsr1nslnf__mvout_par, 1), symmetric(1.f, qor_spblas_ry4_sbsr1nsunf__mvout_par, 1);
  symmetric(1., qor_spblas_ry4_dbsr0nslnc__mvout_par, 0), symmetric(1., qor_spblas_ry4_dbsr0nsunc__mvout_par, 0);
  symmetric(1., qor_spblas_ry4_dbsr1nslnf__mvout_par, 1), symmetric(1., qor_spblas_ry4_dbsr1nsunf__mvout_par, 1);
  check_negative_zeros<cfloat>(four, [&](const cfloat* a, const cfloat* x, cfloat* y) {
    const cfloat alpha{1};
    qor_spblas_ry4_cspblas_cbsrmmgen(
        &one, &one, &one, &four, &alpha, a, &zero, &begin, &end, x, nullptr, y, nullptr, &zero);
  });
}

// Small blocks of a row take turns among some sums; those left over join one by one.
template<class T, class Int, class Kernel> void check_row(const char* name, Kernel& run) {
  const int base = spblas::parse<Int>(name).base;
  // With zero-based columns float has four sums, double and cfloat two. The nine blocks leave one
  // over in either case, as 9 = 2 * 4 + 1 = 4 * 2 + 1.
  const int sums = base == 1 || std::is_same_v<T, cdouble> ? 1 : std::is_same_v<T, float> ? 4 : 2;
  constexpr Int count = 9, one = 1, begin = 0, end = count;
  for (int round = 0; round < 20; ++round) {                  // some sums come out the same in more than one order
    const Int size = 2 + round % 5;
    inputs in(round);
    std::vector<Int> columns(count);
    // Columns run 4 to 8 and then 0 to 3: each occurs once, but a kernel that took x in the order
    // of the blocks would fail.
    for (Int p = 0; p < count; ++p) columns[p] = (p + 4) % count + base;
    const auto values = in.vector<T>(count * size * size), x = in.vector<T>(count * size), old = in.vector<T>(size);
    const T alpha = in.next<T>(), beta = in.next<T>();
    auto y = old;
    run(&one, &one, &one, &size, &alpha, values.data(), columns.data(), &begin, &end, x.data(), &beta, y.data());
    for (int64_t r = 0; r < size; ++r) {
      const auto term = [&](int64_t p, int64_t c) {
        return values[(p * size + (base == 0 ? r : c)) * size + (base == 0 ? c : r)] *
               x[(columns[p] - base) * size + c];
      };
      const auto block = [&](int64_t p) {
        // Float adds the first four products of a block's row in pairs if the block is left over,
        // which is p = 8 with four sums, or if there is a single sum, for all blocks. Blocks that
        // take turns add theirs one by one.
        const bool pairs = std::is_same_v<T, float> && size >= 4 && p >= (sums == 1 ? 0 : count / sums * sums);
        T sum = pairs ? (term(p, 0) + term(p, 1)) + (term(p, 2) + term(p, 3)) : term(p, 0);
        for (int64_t c = pairs ? 4 : 1; c < size; ++c) sum = sum + term(p, c);
        return sum;
      };
      // In this case products join the total directly, without a sum for each block: k = 5 is
      // column 1 of block 2, and k runs to 17.
      const bool no_block_sum = std::is_same_v<T, double> && sizeof(Int) == 4 && base == 1 && size == 2;
      const T total = no_block_sum ? naive_sum<T>(sum_order{}, 2 * count, [&](int64_t k) { return term(k / 2, k % 2); })
                                   : naive_sum<T>(sum_order{sums, 1, sums}, count, block);
      EXPECT_TRUE(same(y[r], beta * old[r] + alpha * total)) << name << ", row " << r << " of " << size;
    }
  }
}
TEST(SparseBlockOrders, SmallBlocksInARow) {
#define CHECK(T, name) BOTH_WIDTHS(check_row, T, name)
  QOR_SPARSE_TYPES(QOR_BSR_VECTOR_PIECES, CHECK);
#undef CHECK
}

// How the products of a line a times x join an element of y: first summed, then scaled and added at once, or one by
// one, with alpha at the entry or at the operand.
enum form { rising, falling, pairs_of_four, entries, operands };
// y is a copy. The caller passes in the current element and has to store y back after the last
// add.
template<class T> struct element {
  T y, alpha;
  const T *a, *x;
  // The range excludes `to`. An empty one leaves y untouched in every form, even a -0, because no
  // empty sum is added.
  void add(form f, int from, int to) {
    const auto product = [&](int k) { return a[k] * x[k]; };
    if (f == entries)
      for (; from < to; ++from) y = y + (alpha * a[from]) * x[from];
    else if (f == operands)
      for (; from < to; ++from) y = y + a[from] * (alpha * x[from]);
    else if (from < to) {
      // Six products make ((p0 + p1) + (p2 + p3)) + p4 + p5. With fewer than four this form is the
      // same as `rising`, while `falling` starts from the last product and ends with the first.
      const bool four = f == pairs_of_four && to - from >= 4;
      T sum = four ? (product(from) + product(from + 1)) + (product(from + 2) + product(from + 3))
                   : product(f == falling ? to - 1 : from);
      for (int k = four ? 4 : 1; k < to - from; ++k) sum = sum + product(f == falling ? to - 1 - k : from + k);
      y = y + alpha * sum;
    }
  }
  // Any other count adds nothing, which diagonal_row relies on when it passes 0 for rows 0 and 1.
  void add_even_and_odd(int count) {       // scaled products 0 .. count-1 (2 or 4)
    const auto scaled = [&](int k) { return (alpha * a[k]) * x[k]; };
    if (count == 2) y = y + (scaled(0) + scaled(1));
    if (count == 4) y = y + ((scaled(0) + scaled(2)) + (scaled(1) + scaled(3)));
  }
};

// Letters: type, base, size; the first rule that fits holds.
const struct {
  // A regular expression that has to match from the start of the letters. "s06" misses the first
  // rule and takes the second; "d03" gets as far as the empty one, which fits everything, so the
  // search can't fail.
  const char* letters;
  // `direct` is for the block row that holds the block, `transposed` for the one that its mirror
  // image reaches.
  form direct, transposed;
} beside_diagonal[] = {{"s04", pairs_of_four, rising}, {"s0[56]", pairs_of_four, operands},
    {"s14", rising, pairs_of_four}, {"s1[56]", pairs_of_four, pairs_of_four}, {"d14", falling, rising},
    {".0[56]", entries, operands}, {".1[56]", operands, rising}, {"", rising, rising}};

// Row r of a symmetric block of n rows. `before`: its lines hold the triangle up to their diagonals.
template<class T> T diagonal_row(int n, int r, bool before, element<T> e) {
  constexpr bool single = std::is_same_v<T, float>;
  const int last = n - 1;
  const form sum = single ? pairs_of_four : rising;
  if (n == 3) {                            // the diagonal comes last
    // The two columns beside the diagonal, in rising order: 1 and 2 for row 0, 0 and 2 for row 1,
    // 0 and 1 for row 2.
    const int others[] = {r == 0 ? 1 : 0, r == 2 ? 1 : 2};
    e.y = e.y + e.alpha * ((e.a[others[0]] * e.x[others[0]] + e.a[others[1]] * e.x[others[1]]) + e.a[r] * e.x[r]);
  } else if (n < 5) e.add(sum, 0, n);
  else if (!before) {
    // Here lines hold the triangle from their diagonals on, and what lies before r is mirrored.
    // Row 2 of 5 takes columns 0 and 1 with alpha at the operand, column 3 with alpha at the
    // entry, then columns 4 and 2 as one sum.
    e.add(operands, 0, r);
    e.add(entries, r + 1, r == 0 ? n : last);
    // In the first and last rows the diagonal joins alone, since the last column is either already
    // added or is the diagonal itself.
    if (r == 0 || r == last) e.add(entries, r, r + 1);
    else e.y = e.y + e.alpha * (e.a[last] * e.x[last] + e.a[r] * e.x[r]);
  } else if (is_complex<T>) {
    // Row 3 takes columns 0 and 1 as one pair and 2 and 3, its diagonal, as another. Row 4 takes
    // four columns at once and then its diagonal alone. The mirrored rest follows one by one.
    e.add_even_and_odd(r / 2 * 2);
    r % 2 ? e.add(rising, r - 1, r + 1) : e.add(entries, r, r + 1);
    e.add(operands, r + 1, n);
  } else if (r < 2) e.add(entries, 0, r + 1), e.add(operands, r + 1, n);
  else if (single && r == last) {
    // The last row of float has nothing mirrored after it. Behind its first four products comes
    // the diagonal alone for n = 5, or columns 4 and 5 as one sum for n = 6.
    e.add_even_and_odd(4);
    n == 5 ? e.add(entries, 4, 5) : e.add(rising, 4, 6);
  } else if (r == last || (single && n == 5 && r == 3)) e.add(sum, 0, r + 1), e.add(operands, r + 1, n);
  else e.add(sum, 0, r), e.add(entries, r, r + 1), e.add(operands, r + 1, n);
  return e.y;
}

// Two block rows; one holds a block on the diagonal and one beside it.
template<class T, class Kernel> void check_small_symmetric(const char* name, Kernel& run) {
  const spblas::kernel k = spblas::parse<int64_t>(name);
  const int base = k.base;
  const bool lower = k.triangle == spblas::half::lower;
  for (int round = 0; round < 20; ++round)                    // some sums come out the same in more than one order
    for (const bool diagonal : {false, true}) {
      const int64_t n = 2 + round % 5;
      if (diagonal && k.type == 'z' && n > 4) continue;         // any order will do
      inputs in(round);
      const auto block = in.vector<T>(n * n), x = in.vector<T>(2 * n), old = in.vector<T>(2 * n);
      const T alpha = in.next<T>();
      const int64_t one = 1, two = 2, own = lower, other = !lower, column = base + (diagonal ? own : other);
      // A lower triangle has its only block in block row 1, with begin {0, 0} and end {0, 1}; an
      // upper one has it in block row 0, with {0, 1} and {1, 1}.
      const int64_t begin[] = {0, lower ? 0 : 1}, end[] = {!lower, 1};
      auto y = old, want = old;
      run(&one, &two, nullptr, &n, &alpha, block.data(), &column, begin, end, x.data(), y.data());

      const auto at = [&](int64_t r, int64_t c) { return block[base == 0 ? r * n + c : c * n + r]; };
      const std::string letters{k.type, char('0' + base), char('0' + n)};
      const auto& rule = *std::find_if(std::begin(beside_diagonal), std::end(beside_diagonal),
          [&](const auto& r) { return std::regex_search(letters, std::regex(std::string("^") + r.letters)); });
      for (int64_t r = 0; r < n; ++r) {
        std::vector<T> row(n), column(n), mirrored(n);
        // The block has numbers on both sides of its diagonal. `mirrored` takes those of the
        // stored triangle and reflects them, so a kernel that reads the other side comes to a
        // different result.
        for (int64_t c = 0; c < n; ++c)
          row[c] = at(r, c), column[c] = at(c, r), mirrored[c] = (c <= r) == lower || c == r ? at(r, c) : at(c, r);
        T &to_own = want[own * n + r], &to_other = want[other * n + r];
        // `before` is true for a lower triangle by rows and for an upper one by columns: in both,
        // line r ends with its diagonal.
        if (diagonal)
          to_own = diagonal_row<T>(n, r, lower == (base == 0), {to_own, alpha, mirrored.data(), &x[own * n]});
        else {
          // The two elements lie in different block rows, so neither sees what the other adds.
          element<T> direct{to_own, alpha, row.data(), &x[other * n]},
              transposed{to_other, alpha, column.data(), &x[own * n]};
          direct.add(rule.direct, 0, n), transposed.add(rule.transposed, 0, n);
          to_own = direct.y, to_other = transposed.y;
        }
      }
      EXPECT_TRUE(same(y, want)) << name << ", " << n << " rows, on the diagonal: " << diagonal;
    }
}
TEST(SparseBlockOrders, SmallSymmetricBlocks) {
#define CHECK(T, name) check_small_symmetric<T>(#name, qor_spblas_ry4_##name);
  QOR_SPARSE_TYPES(QOR_BSR_SYMMETRIC_PIECES, CHECK);
#undef CHECK
}

// Sweeps add up what the blocks beside the diagonal take from a row, and subtract it once.
template<class T, class Kernel> void check_sweep(Kernel& run, int base, const sum_order& within) {
  for (int64_t size = 1; size <= 17; ++size) {
    inputs in(size);
    // A full lower triangle: block 0, then 1 and 2, then 3, 4 and 5. The diagonal block is the
    // last of its row. As nonunit is 0, its diagonal counts as ones, and nothing below divides.
    const int64_t lower = 1, nonunit = 0, m = 3, n = 1, shift = 0, column[] = {0, 0, 1, 0, 1, 2}, begin[] = {0, 1, 3},
                  end[] = {1, 3, 6};
    std::vector<int64_t> columns(column, column + 6);
    for (int64_t& c : columns) c += base;
    const auto values = in.vector<T>(6 * size * size);
    auto x = in.vector<T>(m * size), want = x;
    run(&lower, &nonunit, &m, &n, &size, values.data(), columns.data(), begin, end, x.data(), nullptr, &shift);

    const auto at = [&](int64_t block, int64_t r, int64_t c) {
      return values[(block * size + (base == 0 ? r : c)) * size + (base == 0 ? c : r)];
    };
    // One-based columns, and real blocks of 5, use the default order instead of the one that was
    // passed in.
    const sum_order order = base == 1 || (!is_complex<T> && size == 5) ? sum_order{} : within;
    for (int64_t i = 0; i < m; ++i)
      for (int64_t r = 0; r < size; ++r) {
        T sum{}, &own = want[i * size + r];
        // The sum runs on from block to block, each starting from what the one before left. Block
        // row 2 gathers blocks 3 and 4, with elements of `want` that are already solved.
        for (int64_t p = begin[i]; p < end[i] - 1; ++p)
          sum = naive_sum<T>(order, size, [&](int64_t c) { return at(p, r, c) * want[column[p] * size + c]; }, sum);
        own = own - sum;
        // Within the diagonal block products are subtracted one by one, from the rows solved just
        // before.
        for (int64_t c = 0; c < r; ++c) own = own - at(end[i] - 1, r, c) * want[i * size + c];
      }
    EXPECT_TRUE(same(x, want)) << "columns from " << base << ", blocks of " << size;
  }
}
TEST(SparseBlockOrders, Sweeps) {
  const sum_order pairs{1, 2, 2}, in_turn{1, 4, 4, join::in_order};
  check_sweep<float>(qor_spblas_ry4_sbsr_cspblas_gauss, 0, pairs),
      check_sweep<float>(qor_spblas_ry4_sbsr_gauss, 1, pairs);
  check_sweep<double>(qor_spblas_ry4_dbsr_cspblas_gauss, 0, pairs),
      check_sweep<double>(qor_spblas_ry4_dbsr_gauss, 1, pairs);
  check_sweep<cfloat>(qor_spblas_ry4_cbsr_cspblas_gauss, 0, pairs),
      check_sweep<cfloat>(qor_spblas_ry4_cbsr_gauss, 1, pairs);
  check_sweep<cdouble>(qor_spblas_ry4_zbsr_cspblas_gauss, 0, in_turn),
      check_sweep<cdouble>(qor_spblas_ry4_zbsr_gauss, 1, in_turn);
}

// Block columns subtract each product from a row at once, the last column first where the sweep goes back through
// blocks that are stored by columns.
template<class T, class Int, class Kernel> void check_column_sweep(const char* name, Kernel& run) {
  const int base = spblas::parse<Int>(name).base;
  for (Int size = 1; size <= 17; ++size)
    for (const Int lower : {0, 1}) {
      inputs in(size);
      // The middle block is the one beside the diagonal. Lower: column 0 holds blocks 0 and 1,
      // column 1 holds block 2. Upper: column 0 holds block 0, column 1 holds blocks 1 and 2.
      const Int nonunit = 0, m = 2, n = 1, shift = 0, rows[] = {base, base + lower, base + 1},
                begin[] = {0, 1 + lower, 3};
      const int64_t square = size * size, from = !lower;        // the block row that is solved first
      auto values = in.vector<T>(3 * square);                   // diagonal blocks hold nothing but their ones
      // With nothing beside the ones, solving a diagonal block changes nothing, so the result
      // shows the products of the middle block alone.
      std::fill_n(values.begin(), square, T{}), std::fill_n(values.end() - square, square, T{});
      auto x = in.vector<T>(m * size), want = x;
      run(&lower, &nonunit, &m, &n, &size, values.data(), rows, begin, begin + 1, x.data(), nullptr, &shift);
      for (int64_t r = 0; r < size; ++r)
        for (int64_t k = 0; k < size; ++k) {
          // For blocks of 4, zero-based upper sweeps take columns 3, 2, 1, 0, all others 0 to 3.
          const int64_t c = base == 0 && !lower ? size - 1 - k : k;
          T& own = want[(1 - from) * size + r];
          // Blocks are stored the other way round than in the block row kernels: by columns when
          // zero-based, by rows when one-based.
          own = own - values[square + (base == 0 ? c * size + r : r * size + c)] * want[from * size + c];
        }
      EXPECT_TRUE(same(x, want)) << name << ", blocks of " << size << (lower ? ", lower" : ", upper");
    }
}
TEST(SparseBlockOrders, ColumnSweeps) {
#define CHECK(T, name) BOTH_WIDTHS(check_column_sweep, T, name)
  QOR_SPARSE_TYPES(QOR_BSC_SWEEPS, CHECK);
#undef CHECK
}

// Of single values that are divided together, whole fours are multiplied by an estimated reciprocal, unless the divisor
// is too large or too small to have one.
TEST(SparseBlockOrders, EstimatedReciprocals) {
  const int64_t one = 1, five = 5, zero = 0, begin = 0, end = 1, column = 0;
  const auto check = [&](float d, const std::vector<float>& b, const std::vector<float>& want) {
    std::vector<float> block(25), x = b;
    // Steps of 6 follow the diagonal of a 5 by 5 block.
    for (int i = 0; i < 25; i += 6) block[i] = d;
    qor_spblas_ry4_sbsr_cspblas_invdiag(
        &one, &one, &five, block.data(), &column, &begin, &end, x.data(), &five, &zero);  // one vector
    EXPECT_TRUE(same(x, want)) << d;
    x = b;
    qor_spblas_ry4_sbsr_cspblas_invdiag(&one, &five, &one, &d, &column, &begin, &end, x.data(), &five, &zero);
    EXPECT_TRUE(same(x, want)) << d;
    // The second argument, nonunit, is 1, so that the sweeps do divide by d.
    for (const auto sweep : {qor_spblas_ry4_sbsr_cspblas_gauss, qor_spblas_ry4_sbsc_cspblas_gauss}) {
      x = b;
      sweep(&one, &one, &one, &five, &one, &d, &column, &begin, &end, x.data(), &five, &zero);
      EXPECT_TRUE(same(x, want)) << d;
    }
  };
  // One Newton step: an estimate (1 - t) / 7 becomes (1 - t * t) / 7. The same instruction is used
  // here because processors may differ in their estimates. Of five values four are multiplied by
  // r, and the last is really divided.
  const float d = 7, estimate = _mm_cvtss_f32(_mm_rcp_ss(_mm_set_ss(d))), r = 2 * estimate - d * estimate * estimate;
  check(d, {1, 1, 1, 1, 1}, {r, r, r, r, 1 / d});
  // The reciprocal of 2^127 is below the normal range and that of 2^-149 overflows; infinity times
  // 0 would be NaN. Division gives exactly 1 and -1, and zeros with the sign of `far`.
  for (const float far : {0x1p127f, -0x1.8p126f, 0x1p-128f, -0x1p-149f})
    check(far, {far, 0, -far, 0, far}, {1, 0 / far, -1, 0 / far, 1});
}

}  // namespace
}  // namespace qor
