// Matrices stored by their diagonals: every kernel, found by its name, against the dense matrix that its letters
// describe, and bit for bit against the promised order of additions.
#include "qor_spblas_dia.h"
#include "sample.h"
#include "spblas/dense_view.h"

namespace qor {
namespace {

using namespace test;

// Row r of diagonal d is stored at values[d * ld + r] and stands in column r + distances[d]. With
// 37 rows ld is 40, so row 3 of the second diagonal is at 43. Distances may come in any order,
// repeat, or lie wholly outside the matrix. Places without an entry keep NaN, so a kernel that
// lets one into a sum spoils its result and fails the comparison.
template<class T, class Int> struct diagonals {
  int64_t rows, columns, ld;
  std::vector<Int> distances;
  std::vector<T> values;                     // NaN where no entry belongs

  // The parameters hide the fields of the same names here. ld is declared before values, so it is
  // set by the time values is sized from it. real_main drops the imaginary part at distance 0,
  // where a hermitian matrix must be real.
  diagonals(inputs& in, int64_t rows, int64_t columns, std::vector<Int> distances, bool real_main)
      : rows(rows),
        columns(columns),
        ld(rows + 3),
        distances(distances),
        values(ld * distances.size(), not_a_number<T>()) {
    for (int64_t d = 0; d < std::ssize(distances); ++d)
      for (int64_t r = 0; r < rows; ++r)
        if (holds(r, r + distances[d]))
          value(d, r) = distances[d] == 0 && real_main ? T{real(in.next<T>())} : in.next<T>();
  }
  bool holds(int64_t r, int64_t c) const { return r >= 0 && r < rows && c >= 0 && c < columns; }
  T& value(int64_t d, int64_t r) { return values[d * ld + r]; }
  T value(int64_t d, int64_t r) const { return values[d * ld + r]; }

  // Turns the diagonals into a list of coordinates and lets the sample work out op(A) as a dense
  // matrix, which callers index row by row. Columns get the kernel's base added, rows do not. A
  // repeated distance gives two entries for the same place.
  std::vector<wider<T>> meant(const kernel& k, inputs& in) const {
    sample<T, Int> entries(in, 0, k.base);
    entries.rows = rows, entries.columns = columns;
    for (int64_t d = 0; d < std::ssize(distances); ++d)
      for (int64_t r = 0; r < rows; ++r)
        if (const int64_t c = r + distances[d]; holds(r, c))
          entries.values.push_back(value(d, r)), entries.column.push_back(c + k.base), entries.row_of.push_back(r);
    return entries.meant(k);
  }
};

// One element of y, its terms sorted as promised: by blocks of 20000 rows and 5000 columns, of which the last takes
// the rest, then by stored diagonal; then a vector takes the entry's own term first, dense columns go row by row.
template<class T, class Int>
T in_order(const kernel& k, bool dense, const diagonals<T, Int>& a, int64_t row, T alpha, const T* x, T y) {
  struct term {
    std::array<int64_t, 4> place;
    T value;
  };
  const int64_t n = a.rows;
  // For n = 40003 there are two row blocks and eight column blocks: row 40001 would fall into
  // block 2 but is held to 1, and column 40001 is held to 7. A matrix smaller than one block has
  // just block 0.
  const auto block = [n](int64_t i, int64_t size) { return std::min(i / size, std::max<int64_t>(n / size, 1) - 1); };
  const bool skew = k.kind == kind::skew, hermitian = k.kind == kind::hermitian;
  std::vector<term> terms;
  for (int64_t d = 0; d < std::ssize(a.distances); ++d) {
    // An entry in row i of op(A) stands in column i + offset. Transposing turns the distance
    // round.
    const int64_t distance = a.distances[d], offset = k.transposed ? -distance : distance;
    // Skips diagonals that the kernel must not use. The triangle is judged by the stored distance,
    // but for a skew kernel by the offset, that is, after transposing.
    if (k.kind == kind::diagonal ? distance != 0
                                 : k.kind != kind::general && (distance == 0 ? !k.counts_diagonal()
                                                                             : ((skew ? offset : distance) < 0) !=
                                                                                   (k.triangle == half::lower)))
      continue;
    const auto add = [&](int64_t i, bool mirrored) {             // the entry in row i of op(A)
      const int64_t j = i + offset;
      if (i < 0 || i >= n || j < 0 || j >= n) return;
      // Storage goes by the row of A, which under transposition is the column j of op(A).
      T v = a.value(d, k.transposed ? j : i);
      // A hermitian matrix has one conjugated half: the mirrored one for a plain kernel, the
      // entry's own for the others. Its main diagonal is used as stored.
      if (hermitian ? distance != 0 && k.plain() == mirrored : k.conjugated) v = conj(v);
      // Where alpha is multiplied in changes the last bit, so the grouping has to follow the
      // kernel: only diagonal kernels on a vector scale x first.
      const T from = x[mirrored ? i : j],
              product = k.kind == kind::diagonal && !dense ? v * (from * alpha) : (v * alpha) * from;
      // A mirrored term is sorted by the place of its stored entry, not by the row that receives
      // it. Say a plain symmetric lower kernel works out row 20000 for n = 40003: distance -6000
      // gives its own term blocks (1, 2), while the mirrored one comes from row 26000 and has
      // blocks (1, 4). In between goes the own term of distance -1, from column 19999 in blocks
      // (1, 3).
      terms.push_back(
          {{block(i, 20000), block(j, 5000), d, dense ? i : mirrored}, mirrored && skew ? -product : product});
    };
    add(row, false);
    // The mirrored partner is the entry of op(A) whose column is this row, so it lies in row -
    // offset. The main diagonal is its own mirror image and must not be added twice.
    if (k.mirrors() && distance != 0) add(row - offset, true);
  }
  if (k.kind != kind::diagonal)
    std::stable_sort(terms.begin(), terms.end(), [](const term& a, const term& b) { return a.place < b.place; });
  // The unit diagonal is added before the stored entries, whatever block the row is in.
  if (k.unit) y = y + alpha * x[row];
  for (const term& t : terms) y = y + t.value;
  return y;
}

template<class T, class Int>
using product_call = void(
    Int first, Int last, Int m, Int k, T alpha, const diagonals<T, Int>&, const T* b, Int ldb, T* c, Int ldc);

// Checks a kernel twice: on a small awkward matrix within a tolerance, against the dense matrix,
// and on a large one bit for bit, against in_order.
template<class T, class Int> void check_product(const char* name, product_call<T, Int>* call, bool dense) {
  const kernel k = parse<Int>(name);
  inputs in(int(k.kind));
  const T alpha = in.next<T>();
  const Int columns = dense ? 7 : 1;
  {
    const int64_t rows = 37;
    // The list is unsorted, repeats 5 and 0, and holds distances that reach no entry, such as 50
    // and -37. In the square case 36 holds a single entry, in the corner.
    const diagonals<T, Int> a(in, rows, k.kind == kind::general ? 23 : rows, {5, -3, 0, 36, -1, 5, 50, 0, 2, -37, -30},
        k.kind == kind::hermitian);
    // m and n are the sizes of op(A), so they change places for a transposed kernel. Both leading
    // dimensions exceed the column length, which leaves padding between columns.
    const int64_t m = k.transposed ? a.columns : rows, n = k.transposed ? rows : a.columns, ldb = n + 2, ldc = m + 1;
    const auto op = a.meant(k, in);
    const auto b = in.vector<T>(ldb * columns), old = in.vector<T>(ldc * columns);
    auto c = old;
    // Dense kernels do columns 6 to 7 first and 1 to 5 afterwards. A call that strayed outside its
    // range would add to a column twice.
    if (dense) call(6, columns, m, n, alpha, a, b.data(), ldb, c.data(), ldc);
    call(1, dense ? 5 : columns, m, n, alpha, a, b.data(), ldb, c.data(), ldc);
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < ldc; ++i) {
        wider<T> sum{};
        // The row at i = m is padding: its sum stays zero, so c must still hold the old value
        // there.
        for (int64_t q = 0; i < m && q < n; ++q) sum += op[i * n + q] * widen(b[q + j * ldb]);
        ASSERT_TRUE(near(c[i + j * ldc], widen(old[i + j * ldc]) + widen(alpha) * sum, 100 * epsilon<T>))
            << name << " element " << i << ", " << j;
      }
  }
  // Long enough for two row blocks and eight column blocks, with a last block of 20003 rows and
  // one of 5003 columns.
  const Int n = 40003;
  // Built once for each pair of T and Int and shared by the kernels that follow, so the values
  // come from the inputs of whichever kernel ran first. Kernels must leave them unchanged.
  static const diagonals<T, Int> a(in, n, n, {20001, -6000, 1, 0, -1, 6000, -20001, 3}, false);
  static const auto b = in.vector<T>(n), old = in.vector<T>(n);
  auto c = old;
  call(1, 1, n, n, alpha, a, b.data(), n, c.data(), n);
  // Rows within four of a block's edge, or of a row that distance 6000 links to one: 14000 + 6000
  // and 26000 - 6000 both meet 20000. At 40000 a further block would begin if the remainder were
  // not merged into the last.
  for (const int64_t seam : {0, 5000, 6000, 14000, 20000, 26000, 35000, 40000})
    for (int64_t i = std::max<int64_t>(seam - 4, 0); i < std::min<int64_t>(seam + 4, n); ++i)
      ASSERT_TRUE(same_bits(c[i], in_order(k, dense, a, i, alpha, b.data(), old[i]))) << name << " row " << i;
}

// Expects a, ld and count under these names wherever it is expanded.
#define MATRIX a.values.data(), &ld, a.distances.data(), &count
TEST(SparseDiagonals, TimesVector) {
#define CALL(T, Int, kernel)                                                                    \
  [](Int, Int, Int m, Int k, T alpha, const diagonals<T, Int>& a, const T* x, Int, T* y, Int) { \
    const Int ld = a.ld, count = a.distances.size();                                            \
    kernel(nullptr, nullptr, &m, &k, &alpha, MATRIX, x, y);                                     \
  },                                                                                            \
      false
// CALL is looked up when RUN is expanded, so the next test can use this RUN with a CALL of its
// own. CALL yields two arguments, the adapter and the flag for dense columns.
#define RUN(T, name) IN_BOTH_WIDTHS(check_product, T, name, CALL)
  QOR_DIA_VECTOR_PRODUCTS(RUN);
#undef CALL
}

TEST(SparseDiagonals, TimesDenseColumns) {
#define CALL(T, Int, kernel)                                                                                       \
  [](Int first, Int last, Int m, Int k, T alpha, const diagonals<T, Int>& a, const T* b, Int ldb, T* c, Int ldc) { \
    const Int ld = a.ld, count = a.distances.size();                                                               \
    kernel(&first, &last, &m, &k, &alpha, MATRIX, b, &ldb, nullptr, c, &ldc);                                      \
  },                                                                                                               \
      true
  QOR_DIA_DENSE_PRODUCTS(RUN);
#undef CALL
#undef RUN
}

// Solves: rows that lie closer together than the nearest diagonal form a block. What solved rows take out of a row
// goes by their blocks, then by diagonals, the nearest first for a transposed lower triangle.
template<class T, class Int>
std::vector<T> solved_in_order(const kernel& k, const diagonals<T, Int>& a, std::vector<T> x) {
  // A lower triangle is solved from the top, an upper one from the bottom, and transposing swaps
  // the two.
  const bool lower = k.triangle == half::lower, forward = lower != k.transposed;
  const int64_t m = a.rows;
  const auto used = [&](int64_t d) { return lower ? a.distances[d] < 0 : a.distances[d] > 0; };
  // The height starts at m, so a triangle without diagonals makes one block. It cannot reach zero,
  // since used leaves out distance 0.
  int64_t height = m, count = std::ssize(a.distances);
  for (int64_t d = 0; d < count; ++d)
    if (used(d)) height = std::min<int64_t>(height, std::abs(a.distances[d]));
  for (int64_t step = 0; step < m; ++step) {
    const int64_t r = forward ? step : m - 1 - step;
    // Blocks are counted in the order of solving. Take the upper triangle with distances 3, 5, 31
    // and 53 and m = 53: the height is 3, and row 20 needs rows 23, 25 and 51. Counted from the
    // bottom these lie in blocks 9, 9 and 0, so row 51 is taken out first, then 23, then 25.
    std::vector<std::array<int64_t, 3>> terms;  // block of the solved row, place of the diagonal, diagonal
    // The solved row that diagonal d links to row r. Under transposition the entry is stored in
    // that row instead of in r. The negated place below puts the nearest lower diagonal first only
    // if the distances ascend.
    const auto source = [&](int64_t d) { return k.transposed ? r - a.distances[d] : r + a.distances[d]; };
    for (int64_t d = 0; d < count; ++d)
      if (const int64_t j = source(d); used(d) && j >= 0 && j < m)
        terms.push_back({(forward ? j : m - 1 - j) / height, lower && k.transposed ? -d : d, d});
    std::sort(terms.begin(), terms.end());
    const auto value = [&](int64_t d, int64_t row) { return k.conjugated ? conj(a.value(d, row)) : a.value(d, row); };
    for (const auto& [block, place, d] : terms) x[r] = x[r] - value(d, k.transposed ? source(d) : r) * x[source(d)];
    // The distances must include 0 here, since find would otherwise return a place past the last
    // diagonal.
    if (!k.unit)
      x[r] = divided(x[r], value(std::find(a.distances.begin(), a.distances.end(), 0) - a.distances.begin(), r));
  }
  return x;
}

template<class T, class Int>
using solve_call = void(Int first, Int last, Int m, const diagonals<T, Int>&, T* b, Int ldb, const Int* positions);

// Solves with the kernel, compares triangular results bit for bit with solved_in_order, and then
// multiplies back to see whether op(A) x gives b again.
template<class T, class Int> void check_solve(const char* name, solve_call<T, Int>* call, Int columns) {
  const kernel k = parse<Int>(name);
  // Covers diagonals wholly outside the matrix, neighbours at distance 1 that leave blocks of one
  // row, a lower triangle without any entry, and a single element.
  const std::pair<int64_t, std::vector<Int>> matrices[] = {
      {53, {-60, -20, -9, -4, 0, 3, 5, 31, 53}}, {53, {-2, -1, 0, 1, 2}}, {53, {-70, 0}}, {1, {0}}};
  for (const auto& [m, distances] : matrices) {
    inputs in(int(k.triangle));
    diagonals<T, Int> a(in, m, m, distances, false);
    // Shifts the main diagonal by 2 and shrinks the others to a fifth, so that the divisors
    // outweigh what is taken out of a row. NaN places stay NaN.
    for (int64_t d = 0; d < std::ssize(distances); ++d)
      for (int64_t r = 0; r < m; ++r)
        a.value(d, r) = distances[d] == 0 ? T{2} + a.value(d, r) * real_of<T>(.5) : a.value(d, r) * real_of<T>(.2);
    // The search fills these positions, and the triangular solves take the first four, so it has
    // to run before them.
    Int found[5] = {}, count = distances.size();
    const auto search = [&](auto wide, auto narrow) {
      const auto run = [&](auto call) {
        call(distances.data(), &count, &found[0], &found[1], &found[2], &found[3], &found[4]);
      };
      if constexpr (sizeof(Int) == 8) run(wide);
      else run(narrow);
    };
#define SEARCH(triangle) search(qor_spblas_ry4_find_diag_par_##triangle, qor_spblas_lp64_ry4_find_diag_par_##triangle)
    if (k.triangle == half::lower) k.unit ? SEARCH(lu) : SEARCH(ln);
    else k.unit ? SEARCH(uu) : SEARCH(un);
#undef SEARCH
    const Int ldb = m + 2;
    const auto b = in.vector<T>(ldb * columns);
    auto x = b;
    if (columns > 1) call(6, columns, m, a, x.data(), ldb, found);
    call(1, std::min<Int>(columns, 5), m, a, x.data(), ldb, found);
    const auto op = a.meant(k, in);
    for (int64_t j = 0; j < columns; ++j) {
      const T *got = x.data() + j * ldb, *right = b.data() + j * ldb;
      // The copies run to ldb, so the two places of padding must come back unchanged as well.
      if (k.kind == kind::triangular) {
        ASSERT_TRUE(same({got, got + ldb}, solved_in_order<T, Int>(k, a, {right, right + ldb}))) << name;
      }
      for (int64_t r = 0; r < m; ++r) {
        wider<T> sum{};
        for (int64_t c = 0; c < m; ++c) sum += op[r * m + c] * widen(got[c]);
        ASSERT_TRUE(near(right[r], sum, 100 * epsilon<T>)) << name << " row " << r;
      }
    }
  }
}

// Each group of kernels has its own argument list, so CALL is defined anew for each. Its last part
// is the number of columns, 1 or 7.
TEST(SparseDiagonals, Solves) {
#define CALL(T, Int, kernel)                                                                         \
  [](Int, Int, Int m, const diagonals<T, Int>& a, T* x, Int, const Int* found) {                     \
    const Int ld = a.ld;                                                                             \
    kernel(&m, a.values.data(), &ld, a.distances.data(), x, found, found + 1, found + 2, found + 3); \
  },                                                                                                 \
      1
#define RUN(T, name) IN_BOTH_WIDTHS(check_solve, T, name, CALL)
  QOR_DIA_VECTOR_SOLVES(RUN);
#undef CALL
#define CALL(T, Int, kernel)                                                                                           \
  [](Int first, Int last, Int m, const diagonals<T, Int>& a, T* b, Int ldb, const Int* found) {                        \
    const Int ld = a.ld;                                                                                               \
    kernel(&first, &last, &m, a.values.data(), &ld, a.distances.data(), nullptr, b, &ldb, found, found + 1, found + 2, \
        found + 3);                                                                                                    \
  },                                                                                                                   \
      7
  QOR_DIA_DENSE_SOLVES(RUN);
#undef CALL
#define CALL(T, Int, kernel)                                               \
  [](Int, Int, Int m, const diagonals<T, Int>& a, T* x, Int, const Int*) { \
    const Int ld = a.ld, count = a.distances.size();                       \
    kernel(&m, MATRIX, x);                                                 \
  },                                                                       \
      1
  QOR_DIA_DIAGONAL_VECTOR_SOLVES(RUN);
#undef CALL
// These kernels take no column range, so it becomes a count and a shifted pointer: columns 6 to 7
// give n = 2 and b + 5 * ldb.
#define CALL(T, Int, kernel)                                                              \
  [](Int first, Int last, Int m, const diagonals<T, Int>& a, T* b, Int ldb, const Int*) { \
    const Int ld = a.ld, count = a.distances.size(), n = last - first + 1;                \
    kernel(&m, &n, MATRIX, b + (first - 1) * ldb, &ldb);                                  \
  },                                                                                      \
      7
  QOR_DIA_DIAGONAL_DENSE_SOLVES(RUN);
#undef CALL
#undef RUN
}

// Positions count from one: in -3, -1, 0, 2, 5 the lower diagonals are at 1 to 2 and the upper
// ones at 4 to 5. The fifth result is -1 when ln or un finds no main diagonal, while lu and uu
// give 0. For a list that ends at 0, un gives 3 and 3 but uu the empty range 4 to 3, so the first
// pair alone does not prove that a triangle has entries.
TEST(SparseDiagonals, SearchForATriangle) {
  struct {
    std::vector<int64_t> distances;
    std::array<int64_t, 5> ln, lu, un, uu;
  } const cases[] = {{{-3, -1, 0, 2, 5}, {1, 2, 1, 3, 0}, {1, 2, 1, 3, 0}, {4, 5, 3, 5, 0}, {4, 5, 3, 5, 0}},
      {{-3, -1, 2, 5}, {1, 2, 1, 3, -1}, {1, 2, 1, 3, 0}, {4, 4, 3, 4, -1}, {3, 4, 3, 4, 0}},
      {{-4, -2, 0}, {1, 2, 1, 3, 0}, {1, 2, 1, 3, 0}, {3, 3, 3, 3, 0}, {4, 3, 3, 3, 0}},
      {{-4, -2}, {1, 2, 1, 3, -1}, {1, 2, 1, 3, 0}, {2, 2, 3, 2, -1}, {3, 2, 3, 2, 0}},
      {{}, {1, 0, 1, 1, -1}, {1, 0, 1, 1, 0}, {0, 0, 1, 0, -1}, {1, 0, 1, 0, 0}}};
  for (const auto& c : cases) {
    const int64_t count = c.distances.size();
    const auto run = [&](auto search) {
      std::array<int64_t, 5> f;
      search(c.distances.data(), &count, &f[0], &f[1], &f[2], &f[3], &f[4]);
      return f;
    };
    EXPECT_EQ(run(qor_spblas_ry4_find_diag_par_ln), c.ln);
    EXPECT_EQ(run(qor_spblas_ry4_find_diag_par_lu), c.lu);
    EXPECT_EQ(run(qor_spblas_ry4_find_diag_par_un), c.un);
    EXPECT_EQ(run(qor_spblas_ry4_find_diag_par_uu), c.uu);
  }
}

}  // namespace
}  // namespace qor
