// Products with described matrices of blocks: every combination of codes, unknown ones too, against dense products.
#include "qor_sparse_bsr_described.h"

#include <algorithm>
#include <memory>

#include "awkward_blocks.h"

namespace qor {
namespace {

using namespace test;

// What the codes say, element by element.
struct description {
  int32_t type, operation, mode, diag;
  // Type 20 has no unit diagonal whatever diag says. Types 24 and 26 need exactly 51, while the
  // rest take anything but 50, so 52 counts as unit for them.
  bool unit() const { return type == 24 || type == 26 ? diag == 51 : type != 20 && diag != 50; }
  // One stored triangle stands for both. With modes 42 and 43 the same types use their blocks as a
  // full matrix.
  bool half() const { return (type == 21 || type == 22) && (mode == 40 || mode == 41); }
  bool triangle() const { return type == 23 || half(); }
  // One diagonal element or block stands for all that the row stores there.
  bool only_diagonal() const { return type == 24 || type == 26; }
  // True where the result is added straight to y and alpha and beta play no part. For types 21 and
  // 22 without a half, only one operation does so: 12 for the first and 11 for the second.
  bool adds() const {
    if (half()) return true;
    if (type == 21) return operation == 12;
    if (type == 22) return operation == 11;
    return !only_diagonal() && operation != 10;
  }
  // A half is never transposed, because its mirrored elements are added separately.
  bool transposes() const {
    if (type == 21 || type == 22) return adds() && !half();
    return operation != 10;
  }
  // Operation 13 conjugates like 12 except for types 21 and 24. Type 22 conjugates only as a half
  // under 11, so without a half it is transposed but not conjugated.
  bool conjugates() const {
    if (type == 22) return half() && operation == 11;
    return operation == 12 || (operation == 13 && type != 21 && type != 24);
  }
  // Whether element (r, c) of block (i, j) takes part. A unit diagonal block keeps only the strict
  // triangle, so mode 40 with n = 2 reads just (1, 0); types without a triangle read nothing of
  // it. Modes other than 40 count as upper, and type 25 keeps its whole diagonal block when not
  // unit.
  bool reads(int64_t i, int64_t j, int64_t r, int64_t c) const {
    if (only_diagonal()) return i == j && !unit() && (type == 26 || r == c);
    if (type != 20 && i == j && unit()) return triangle() && r != c && (mode == 40 ? r > c : r < c);
    if (type == 20 || ((type == 21 || type == 22) && !half())) return true;
    const bool lower = mode == 40;
    if (i != j) return lower == (j < i);
    return type == 25 || (lower ? r >= c : r <= c);
  }
};

// Compares the kernel, run on block rows 1 to 3 of 5, with a product formed element by element in
// a wider type. The order of additions is free here, so results need only be near.
template<class T, class Int, class Kernel>
void check_case(const Kernel& kernel, const description& what, int64_t n, int64_t base, bool by_columns, bool keeps_y) {
  inputs in(7);
  constexpr int64_t rows = 5, first = 1, end = 4;
  awkward_blocks<T, Int> a(in, rows, rows, n, base);
  if (what.only_diagonal())  // the first diagonal block counts
    for (auto& row : a.row) std::reverse(row.begin(), row.end());
  a.store(by_columns, [&](int64_t i, int64_t j, int64_t r, int64_t c) { return what.reads(i, j, r, c); });
  const auto x = in.vector<T>(rows * n);
  T alpha = in.next<T>(), beta = keeps_y ? in.next<T>() : -T{};
  auto y = in.vector<T>(rows * n);
  // NaN shows any use of what must be ignored: alpha and beta when the codes add, or the old y
  // when beta is zero.
  if (what.adds()) alpha = beta = not_a_number<T>();
  else if (!keeps_y) y.assign(rows * n, not_a_number<T>());

  using W = wider<T>;
  std::vector<W> product(rows * n, W{});
  const auto add = [&](int64_t row, int64_t column, W value) {
    product[row] = product[row] + value * widen(x[column]);
  };
  for (int64_t i = first; i < end; ++i) {
    bool met = false;
    for (const auto& block : a.row[i]) {
      // met is set only after this test, so the first diagonal block passes and later ones in the
      // same row are skipped.
      if (what.only_diagonal() && (block.column != i || met)) continue;
      met |= block.column == i;
      for (int64_t r = 0; r < n; ++r) {
        for (int64_t c = 0; c < n; ++c) {
          if (!what.reads(i, block.column, r, c)) continue;
          const int64_t row = i * n + r, column = block.column * n + c;
          const W entry = widen(block.at[r * n + c]);
          // Diagonal elements of a type 22 half are used as stored, even where the operation
          // conjugates the others.
          const bool on_diagonal = row == column && what.type == 22 && what.half();
          const W value = what.conjugates() && !on_diagonal ? conj(entry) : entry;
          what.transposes() && what.type != 24 ? add(column, row, value) : add(row, column, value);
          // With type 21, an entry at row 5, column 2 adds entry * x[2] to element 5 and entry *
          // x[5] to element 2. The diagonal is left out here, or it would count twice.
          if (what.half() && row != column) add(column, row, what.type == 22 ? conj(value) : value);
        }
        // a unit diagonal joins with each diagonal block that has a triangle
        if (what.unit() && what.triangle() && block.column == i) add(i * n + r, i * n + r, widen(T{1}));
      }
    }
    // A triangle without a diagonal block still gets its unit once. The other types get it once
    // per row, however many diagonal blocks are stored.
    if (what.unit() && !(what.triangle() && met))
      for (int64_t r = 0; r < n; ++r) add(i * n + r, i * n + r, widen(T{1}));
  }

  // Row ends are copied to an array of their own, whereas check_order passes the row starts
  // shifted by one.
  std::vector<Int> row_end(a.row_ptr.begin() + 1, a.row_ptr.end());
  auto got = y;
  // Blocks by columns go in under layout code 2 here and under 1 in check_order, so both codes are
  // covered.
  EXPECT_EQ(0, kernel(Int(first), Int(end), Int(base), a.row_ptr.data(), row_end.data(), a.columns.data(),
                   a.values.data(), as_scalar(alpha), as_scalar(beta), x.data(), got.data(), what.operation,
                   std::make_unique<sparse_matrix_descr>(sparse_matrix_descr{what.type, what.mode, what.diag}).get(),
                   Int(by_columns ? 2 : 0), Int(n)));
  const auto text = [&](int64_t e) {
    return ::testing::Message() << "type " << what.type << ", operation " << what.operation << ", mode " << what.mode
                                << ", diagonal " << what.diag << ", size " << n << ", columns " << by_columns
                                << ", element " << e;
  };
  for (int64_t e = 0; e < rows * n; ++e) {
    W want = widen(y[e]);
    // Additions can reach any block row through a transposed or mirrored entry, so no element of y
    // is exempt. Otherwise only the chosen rows may change, and the rest must keep their bits, NaN
    // included.
    if (what.adds()) want = want + product[e];
    else if (e >= first * n && e < end * n) {
      want = widen(alpha) * product[e];
      if (keeps_y) want = want + widen(beta) * widen(y[e]);
    } else {
      EXPECT_TRUE(same(got[e], y[e])) << text(e);
      continue;
    }
    // The tolerance grows with the block size, as longer sums gather more rounding: 160 epsilon
    // for n = 2 and 760 for n = 17.
    ASSERT_TRUE(near(got[e], want, 40 * double(n + 2) * epsilon<T>)) << text(e);
  }
}

// Index base and beta vary along with the codes instead of in loops of their own: the base follows
// the parity of type + n, and odd modes get a zero beta.
template<class T, class Int, class Kernel> void check_all(const Kernel& kernel) {
  for (int32_t type = 20; type <= 26; ++type)
    for (int32_t operation = 10; operation <= 13; ++operation)
      for (int32_t mode = 40; mode <= 43; ++mode)
        for (int32_t diag = 50; diag <= 52; ++diag)
          for (const int64_t n : {1, 2, 3, 4, 5, 7, 9, 17})
            for (const bool by_columns : {false, true})
              check_case<T, Int>(kernel, {type, operation, mode, diag}, n, (type + n) % 2, by_columns, mode % 2 == 0);
  // Types just outside the range must return 0 without reading the matrix or x, whose pointers are
  // null.
  for (const int32_t type : {19, 27}) {
    T y = not_a_number<T>();
    const sparse_matrix_descr descr{type, 40, 50};
    EXPECT_EQ(0,
        kernel(0, 1, 0, nullptr, nullptr, nullptr, nullptr, as_scalar(y), as_scalar(y), nullptr, &y, 10, &descr, 0, 1));
  }
}

// What meets one element of y: a stored entry, and x.
template<class T> struct term {
  T entry, x;
  bool conjugated;
  // Conjugated terms of single precision are multiplied and added in the wider type, which changes
  // how they round.
  bool in_double() const { return conjugated && sizeof(real_of<T>) == 4; }
  // Conjugates whatever the flag says, so it is valid only for terms where in_double() holds.
  wider<T> exact() const { return widen(conj(entry)) * widen(x); }
  T plain() const { return (conjugated ? conj(entry) : entry) * x; }
};
template<class T> T rounded(const wider<T>& x) {
  if constexpr (is_complex<T>) return {real_of<T>(x.re), real_of<T>(x.im)};
  else return T(x);
}
// Rounds back to T after each term, even those added in the wider type.
template<class T> T join_one_by_one(T sum, const std::vector<term<T>>& terms) {
  for (const auto& t : terms) sum = t.in_double() ? rounded<T>(widen(sum) + t.exact()) : sum + t.plain();
  return sum;
}
// Sums the leading plain terms in T and adds them in one step. If a wide term follows, the rest is
// added in the wider type and rounded once at the end. terms is taken by value because it may be
// reordered.
template<class T> T join_at_once(T sum, std::vector<term<T>> terms) {
  if (is_complex<T>)  // plain ones first, wherever they stand
    std::stable_partition(terms.begin(), terms.end(), [](const auto& t) { return !t.in_double(); });
  std::size_t k = 0;
  T lead{};
  // Starting from the first product instead of zero keeps the sign of a negative zero, which a
  // comparison of bits would notice.
  for (; k < terms.size() && !terms[k].in_double(); ++k) lead = k == 0 ? terms[k].plain() : lead + terms[k].plain();
  if (k == terms.size()) return sum + lead;
  auto all = widen(sum);
  if (k > 0) all = all + widen(lead);
  for (; k < terms.size(); ++k) all = all + (terms[k].in_double() ? terms[k].exact() : widen(terms[k].plain()));
  return rounded<T>(all);
}

// Blocks of 2 and 3 are summed before they join, but where a unit diagonal is among their elements.
template<class T, class Int, class Kernel>
void check_order(const Kernel& kernel, const description& what, int64_t n, bool by_columns) {
  inputs in(9);
  constexpr int64_t rows = 5;
  constexpr bool single = std::is_same_v<T, float>;
  awkward_blocks<T, Int> a(in, rows, rows, n, 1);
  a.store(by_columns);
  const auto x = in.vector<T>(rows * n);
  const T alpha = in.next<T>(), beta = in.next<T>();
  const auto y = in.vector<T>(rows * n);
  // Codes that add start from y itself. The others gather the bare product from zero, and alpha
  // and beta are applied after the last row.
  auto want = what.adds() ? y : std::vector<T>(rows * n);

  const bool small = n == 2 || n == 3, lower = what.mode == 40, c = what.conjugates();
  // The mirrored side of a type 22 half is conjugated exactly when the stored side is not.
  const bool conj_own = c, conj_other = what.type == 22 && what.half() ? !c : c;
  const bool whole = what.type == 20 || (!what.half() && what.type < 23 && !what.unit());
  // Adds one block times block from of x to block to of the result. When transposed, the terms run
  // down a column of the block instead of along a row.
  const auto add_block = [&](const auto& block, int64_t from, int64_t to, bool transposed, bool conjugated) {
    for (int64_t r = 0; r < n; ++r) {
      std::vector<term<T>> terms;
      for (int64_t k = 0; k < n; ++k)
        terms.push_back({block.at[transposed ? k * n + r : r * n + k], x[from * n + k], conjugated});
      // Moves the first term to the end, so this row adds (t1 + t2) + t0.
      if (single && sizeof(Int) == 4 && n == 3 && r == 0 && whole && !what.adds())
        std::rotate(terms.begin(), terms.begin() + 1, terms.end());
      T& sum = want[to * n + r];
      sum = small ? join_at_once(sum, terms) : join_one_by_one(sum, terms);
    }
  };
  const auto add_triangle = [&](const auto& block, int64_t i) {
    // left and right tell which sides of the diagonal contribute. A half has both; a triangle has
    // one, and transposing swaps it.
    const bool left = what.half() || lower != what.transposes(), right = what.half() || !left;
    const bool conj_left = lower ? conj_own : conj_other, conj_right = lower ? conj_other : conj_own;
    for (int64_t r = 0; r < n; ++r) {
      std::vector<term<T>> before, on, behind;
      for (int64_t k = 0; k < n; ++k) {
        // Finds the stored element for (r, k), mirrored if need be. With lower, r = 0 and k = 2
        // give row 2 and column 0.
        const int64_t row = lower ? std::max(r, k) : std::min(r, k);
        const term<T> t{block.at[row * n + (r + k - row)], x[i * n + k],
            k < r   ? conj_left
            : k > r ? conj_right
                    : conj_own && conj_other};
        if (k == r) on.push_back(t);
        else if (k < r ? left : right) (k < r ? before : behind).push_back(t);
      }
      T& sum = want[i * n + r];
      if (small && !what.unit()) {
        before.insert(before.end(), on.begin(), on.end()), before.insert(before.end(), behind.begin(), behind.end());
        // before holds the products of columns 0, 1 and 2 by now, and the swap makes the order (p0
        // + p2) + p1.
        if (r == 2 && left && (what.type == 23 || !conj_left)) std::swap(before[1], before[2]);
        sum = join_at_once(sum, before);
      } else {
        sum = join_one_by_one(sum, before);
        sum = what.unit() ? sum + x[i * n + r] : join_one_by_one(sum, on);
        // Also guards the look at behind[0] below.
        if (behind.empty()) continue;
        const bool through_double = behind[0].in_double() && (single || sizeof(Int) == 8);
        // True sends the elements behind the diagonal into the running sum one after another.
        // False sums them from zero first and adds that once.
        const bool at_once = !left || through_double || (what.type == 22 && single);
        sum = at_once ? join_one_by_one(sum, behind) : sum + join_one_by_one(T{}, behind);
      }
    }
  };
  for (int64_t i = 0; i < rows; ++i) {
    bool met = false;
    for (const auto& block : a.row[i]) {
      const int64_t j = block.column;
      if (what.triangle() && i == j) add_triangle(block, i), met = true;
      else if (!what.reads(i, j, 0, 0)) continue;
      else {
        if (!what.transposes()) add_block(block, j, i, false, conj_own);
        if (what.transposes() || what.half()) add_block(block, i, j, true, conj_other);
      }
    }
    // met is set only by triangles, so type 25 and the full forms of types 21 and 22 get their
    // unit diagonal here, after the row's blocks.
    if (what.unit() && !met)
      for (int64_t r = 0; r < n; ++r) want[i * n + r] = want[i * n + r] + x[i * n + r];
  }
  if (!what.adds())
    for (int64_t e = 0; e < rows * n; ++e) want[e] = beta * y[e] + alpha * want[e];

  auto got = y;
  const sparse_matrix_descr descr{what.type, what.mode, what.diag};
  kernel(0, rows, 1, a.row_ptr.data(), a.row_ptr.data() + 1, a.columns.data(), a.values.data(), as_scalar(alpha),
      as_scalar(beta), x.data(), got.data(), what.operation, &descr, by_columns, Int(n));
  EXPECT_TRUE(same(got, want)) << "type " << what.type << ", operation " << what.operation << ", mode " << what.mode
                               << ", diagonal " << what.diag << ", size " << n << ", columns " << by_columns;
}
template<class T, class Int, class Kernel> void check_orders(const Kernel& kernel) {
  if (std::is_same_v<T, double>) return;  // adds as it likes
  for (const int32_t type : {20, 21, 22, 23, 25})
    for (int32_t operation = 10; operation <= 12; ++operation)
      for (int32_t mode = 40; mode <= 42; ++mode)
        for (const int32_t diag : {50, 51})
          for (const int64_t n : {1, 2, 3, 4, 5, 7, 8, 17})
            for (const bool by_columns : {false, true}) {
              // Sizes 8 and 17 are thus checked only for float stored by rows with codes that do
              // not add to y, and size 7 is skipped for cfloat.
              const description what{type, operation, mode, diag};
              // Long rows add as they like: real ones only where they lie in one piece.
              if (n < 7 || (n < 8 && !std::is_same_v<T, cfloat>) ||
                  (std::is_same_v<T, float> && (by_columns || what.adds())))
                check_order<T, Int>(kernel, what, n, by_columns);
            }
}

TEST(DescribedBlocks, EveryCode) {
#define CHECK(p, T, w, Int) check_all<T, Int>(qor_sparse_##p##_bsr_mv_def_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}
TEST(DescribedBlocks, OrdersOfAdditions) {
#define CHECK(p, T, w, Int) check_orders<T, Int>(qor_sparse_##p##_bsr_mv_def_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
