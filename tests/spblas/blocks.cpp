// Kernels for matrices of blocks against the dense matrix that their names and codes describe.
#include "qor_spblas_bsr.h"
#include "sample.h"

namespace qor {
namespace {

using namespace test;

// Blocks in any order, some twice, some rows without any; positions start at 7 and columns are shifted.
template<class T, class Int> struct blocks {
  // rows and columns count blocks of size by size elements, not elements. base also decides how
  // the values lie inside a block.
  int64_t rows, columns, size, base, shift;
  std::vector<T> values;
  // Positions count blocks and start at 7, while values and column start at index 0: a kernel
  // finds block p only by taking the first position off. An empty row has begin equal to end.
  std::vector<Int> column, begin, end;
  std::vector<int64_t> row_of;

  // With solvable set, a row holds its diagonal block once and any other block at most once, in
  // ascending order. Without it columns are drawn independently, so blocks can repeat and a
  // diagonal block can be missing.
  blocks(inputs& in, int64_t rows, int64_t columns, int64_t size, int64_t base, int64_t shift, bool solvable = false)
      : rows(rows), columns(columns), size(size), base(base), shift(shift) {
    for (int64_t i = 0; i < rows; ++i) {
      begin.push_back(column.size() + 7);
      for (int64_t j = 0; solvable && j < columns; ++j)
        if (i == j || in.integer(0, 1)) add(in, i, j, i == j ? size + 1 : .1);
      // The condition covers solvable as well as i % 4 == 2. With 7 rows this leaves rows 2 and 6
      // empty, the last rows of the pieces 1 to 3 and 4 to 7 used below.
      for (int64_t k = solvable || i % 4 == 2 ? 0 : in.integer(1, columns + 1); k > 0; --k)
        add(in, i, in.integer(0, columns - 1), 1);
      end.push_back(column.size() + 7);
    }
  }
  // A heavy diagonal makes the system solvable.
  void add(inputs& in, int64_t i, int64_t j, double heavy) {
    // k meets the block's own diagonal every size + 1 steps, for size 3 at 0, 4 and 8, in either
    // layout. With heavy above 1 those elements get heavy added; the rest of that block, like a
    // whole block with heavy .1, shrinks to a tenth of what was drawn.
    for (int64_t k = 0; k < size * size; ++k) {
      const T v = in.next<T>();
      values.push_back(heavy == 1                         ? v
                       : k % (size + 1) == 0 && heavy > 1 ? T{real_of<T>(heavy)} + v
                                                          : v * real_of<T>(.1));
    }
    // With base 0 and shift 3, block column 2 is stored as 5; with base 1 and shift 0 it is stored
    // as 3. each() undoes exactly this, so the two must change together.
    column.push_back(j + (base == 0 ? shift : 1 - shift)), row_of.push_back(i);
  }

  // use(row, column, value), all counted from 0. Block columns hold their blocks the other way round.
  template<class Use> void each(const Use& use, bool by_columns = false) const {
    // A repeated block is reported once per copy, in the order of storage. Callers that want the
    // sum must add, and check_division depends on meeting the first copy first.
    for (std::size_t p = 0; p < column.size(); ++p)
      for (int64_t k = 0; k < size * size; ++k) {
        // With base 0 a block lies by rows, with base 1 by columns: for size 3, k = 5 is element
        // (1, 2) of the block in the first case and (2, 1) in the second.
        int64_t r = row_of[p] * size, c = (column[p] + (base == 0 ? -shift : shift - 1)) * size;
        (base == 0 ? r : c) += k / size, (base == 0 ? c : r) += k % size;
        by_columns ? use(c, r, values[p * size * size + k]) : use(r, c, values[p * size * size + k]);
      }
  }
};

enum class mirror { none, same, conjugate, negative };

template<class T> using dense = std::vector<wider<T>>;

// One triangle and its mirror image, or nothing in place of it.
template<class T, class Int> dense<T> triangle_of(const blocks<T, Int>& a, bool lower, bool diagonal, mirror m) {
  const int64_t n = a.rows * a.size;
  dense<T> d(n * n);
  a.each([&](int64_t r, int64_t c, T value) {
    const wider<T> v = widen(value);
    // The triangle is cut by elements, not by blocks: with size 2 and lower, the block at (1, 1)
    // gives element (3, 2) but not (2, 3). A diagonal element is added once, and it keeps its
    // imaginary part even under mirror::conjugate.
    if (r == c ? !diagonal : (c < r) != lower) return;
    d[r * n + c] += v;
    if (r == c || m == mirror::none) return;
    d[c * n + r] += m == mirror::conjugate ? conj(v) : m == mirror::negative ? -v : v;
  });
  return d;
}

template<class T> dense<T> apply(const dense<T>& d, int64_t rows, int64_t columns, bool transpose, bool conjugate) {
  dense<T> op(d.size());
  for (int64_t r = 0; r < rows; ++r)
    for (int64_t c = 0; c < columns; ++c)
      op[transpose ? c * rows + r : r * columns + c] = conjugate ? conj(d[r * columns + c]) : d[r * columns + c];
  return op;
}

// got = beta old + alpha op x
template<class T>
::testing::AssertionResult product(const T* got, const T* old, const dense<T>& op, int64_t rows, int64_t columns,
    T alpha, const T* x, T beta, int64_t step = 1, int64_t out = 1) {
  // step is the distance between elements of x, out that between elements of got and old, so a
  // column of a matrix stored by rows can be checked in place.
  for (int64_t r = 0; r < rows; ++r) {
    wider<T> sum{};
    for (int64_t c = 0; c < columns; ++c) sum += op[r * columns + c] * widen(x[c * step]);
    // With beta zero old is not read, as check_general fills it with NaN, which would spread into
    // the expected value.
    const wider<T> whole = widen(alpha) * sum + (is_zero(beta) ? wider<T>{} : widen(beta) * widen(old[r * out]));
    if (auto result = near(got[r * out], whole, 2000 * epsilon<T>); !result) return result << " row " << r;
  }
  return ::testing::AssertionSuccess();
}

constexpr int64_t sizes[] = {1, 2, 3, 4, 5, 6, 7, 9, 17}, order = 7;

template<class T, class Int, class Kernel> void check_general(const char* name, Kernel& run) {
  inputs in(1);
  for (const int64_t size : sizes)
    for (const T beta : {T{}, in.next<T>()}) {
      const int64_t columns = 70, base = parse<Int>(name).base;
      const blocks<T, Int> a(in, order, columns, size, base, 0);
      dense<T> d(order * columns * size * size);
      a.each([&](int64_t r, int64_t c, T v) { d[r * columns * size + c] += widen(v); });
      const auto x = in.vector<T>(columns * size);
      // A zero beta must overwrite y. A kernel that multiplied the old contents by zero would
      // leave NaN behind, also in the empty rows.
      const auto old = is_zero(beta) ? std::vector<T>(order * size, not_a_number<T>()) : in.vector<T>(order * size);
      auto y = old;
      const T alpha = in.next<T>();
      const Int m = order, lb = size, cut = 3, first = 1, second = 4;
      // Block rows are named from 1 and both ends belong to the piece, whatever the base. The
      // position arrays are passed whole to both calls, and with a beta that isn't zero a row
      // scaled by both would come out wrong.
      run(&first, &cut, &m, &lb, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), x.data(),
          &beta, y.data());
      run(&second, &m, &m, &lb, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), x.data(), &beta,
          y.data());
      ASSERT_TRUE(product(y.data(), old.data(), d, order * size, columns * size, alpha, x.data(), beta))
          << name << " block size " << size;
    }
}

template<class T, class Int, class Kernel> void check_symmetric(const char* name, Kernel& run) {
  inputs in(2);
  const kernel k = parse<Int>(name);
  const bool lower = k.triangle == half::lower;
  for (const int64_t size : sizes) {
    const blocks<T, Int> a(in, order, order, size, k.base, 0);
    const auto d = triangle_of(a, lower, true, mirror::same);
    const auto x = in.vector<T>(order * size), old = in.vector<T>(order * size);
    auto y = old;
    const T alpha = in.next<T>();
    const Int m = order, lb = size, cut = 3, first = 1, second = 4;
    // A lower piece reaches back to earlier rows through the mirror image, so it gets x and y from
    // their start. An upper piece from block row 4 touches nothing before its first row, so its
    // vectors start there, at element 3 * size.
    const int64_t from = lower ? 0 : 3 * size;
    run(&first, &cut, &m, &lb, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), x.data(),
        y.data());
    run(&second, &m, &m, &lb, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), x.data() + from,
        y.data() + from);
    // These kernels take no beta and add to y, hence the one. Both calls must come first, since
    // one piece also adds to rows of the other.
    ASSERT_TRUE(product(y.data(), old.data(), d, order * size, order * size, alpha, x.data(), T{1}))
        << name << " block size " << size;
  }
}

TEST(SparseBlocks, PiecesTimesVector) {
#define RUN(T, name) BOTH_WIDTHS(check_general, T, name)
  QOR_SPARSE_TYPES(QOR_BSR_VECTOR_PIECES, RUN);
#undef RUN
#define RUN(T, name) BOTH_WIDTHS(check_symmetric, T, name)
  QOR_SPARSE_TYPES(QOR_BSR_SYMMETRIC_PIECES, RUN);
#undef RUN
}

// What the codes of each kind make of A.
template<class T, class Int>
dense<T> meant(const kernel& k, const blocks<T, Int>& a, int code, int triangle, int diagonal) {
  const int64_t rows = a.rows * a.size, columns = a.columns * a.size;
  if (k.kind == kind::general) {
    dense<T> d(rows * columns);
    a.each([&](int64_t r, int64_t c, T v) { d[r * columns + c] += widen(v); });
    // Code 1 leaves A as it is, 0 transposes it and 2 also conjugates it. The two conditions on
    // conjugation differ only for codes outside 0 to 2, which check_dense doesn't pass.
    return apply<T>(d, rows, columns, code != 1, a.base == 0 ? code == 2 : code != 0 && code != 1);
  }
  if (k.kind == kind::skew) return triangle_of(a, code == 1, false, mirror::negative);
  if (k.kind == kind::symmetric)
    return apply<T>(triangle_of(a, triangle == 1, diagonal != 0, mirror::same), rows, rows, false, code == 2);
  if (k.kind == kind::hermitian) {
    // Here the mirror image is not conjugated against the stored triangle: both sides and the
    // diagonal are conjugated alike, so the result is symmetric, not hermitian.
    if (code == 2 && a.base == 0)
      return apply<T>(triangle_of(a, triangle == 1, diagonal != 0, mirror::same), rows, rows, false, true);
    const auto h = triangle_of(a, triangle == 1, diagonal != 0, mirror::conjugate);
    // Off the diagonal the conjugate transpose of h is h itself. As triangle_of keeps imaginary
    // parts on the diagonal, code 2 still differs from code 0 there.
    return code == 0 ? h : apply<T>(h, rows, rows, true, code == 2);
  }
  dense<T> d(rows * rows);
  if (k.kind == kind::diagonal) {
    if (code == 1)
      a.each([&](int64_t r, int64_t c, T v) {
        if (r == c) d[r * rows + r] += widen(v);
      });
    else
      for (int64_t r = 0; r < rows; ++r) d[r * (rows + 1)] = wider<T>{1};
    return d;
  }
  d = triangle_of(a, triangle == 1, diagonal == 1, mirror::none);
  // Each copy adds a one: a diagonal block stored twice gives 2, and a row without such a block
  // gives 0.
  if (diagonal != 1)                                          // ones stand where a diagonal block is stored
    a.each([&](int64_t r, int64_t c, T) {
      if (r == c) d[r * (rows + 1)] += wider<T>{1};
    });
  return apply<T>(d, rows, rows, code != 1, false);
}

template<class T, class Int, class Kernel> void check_dense(const char* name, Kernel& run) {
  inputs in(3);
  const kernel k = parse<Int>(name);
  const int base = k.base;
  constexpr bool three = std::is_same_v<Kernel, void(QOR_BSR_DENSE_CODES(T, Int))>;
  // These kernels work on a single column: they get null instead of n, and the runs with more
  // columns are skipped.
  const bool alone = base == 1 && (k.kind == kind::diagonal || k.kind == kind::skew || k.kind == kind::triangular);
  for (const int64_t size : sizes)
    for (const Int n : {1, 2, 11})
      for (int codes = 0; codes < (three ? 12 : 3); ++codes) {
        if (n != 1 && alone) continue;
        // codes counts through the combinations: 10 gives code 1, triangle 1 and diagonal 1. With
        // one code the loop ends at 2, so triangle and diagonal stay 0.
        const Int code = codes % 3, triangle = codes / 3 % 2, diagonal = codes / 6, m = order, lb = size,
                  shift = base == 0 ? 3 : 0;
        const int64_t columns = k.kind == kind::general ? 5 : order;
        const blocks<T, Int> a(in, order, columns, size, base, shift);
        const auto op = meant(k, a, code, triangle, diagonal);
        // The size of op is divided by its row length. For a general matrix with size 2 that is 14
        // * 10 = 140 elements: code 1 gives 140 / 5 / 2 = 14 rows out and 10 in, other codes 140 /
        // 7 / 2 = 10 out and 14 in.
        const int64_t out = op.size() / (k.kind == kind::general && code != 1 ? order : columns) / size,
                      rows_in = op.size() / out;
        // Dense matrices lie by rows with base 0 and by columns with base 1. Both leading
        // dimensions leave a gap, of different width, so that mixing them up gives wrong results.
        const Int ldb = base == 0 ? n + 1 : rows_in + 1, ldc = base == 0 ? n + 2 : out + 2;
        const auto b = in.vector<T>(base == 0 ? ldb * rows_in : ldb * n),
                   old = in.vector<T>(base == 0 ? ldc * out : ldc * n);
        auto c = old;
        const T alpha = in.next<T>();
        const Int* ld = n == 1 ? nullptr : &ldb;              // a single column needs no leading dimension
        const auto call = [&](auto... codes) {
          run(codes..., &m, alone ? nullptr : &n, &lb, &alpha, a.values.data(), a.column.data(), a.begin.data(),
              a.end.data(), b.data(), ld, c.data(), ld ? &ldc : nullptr,
              k.kind == kind::diagonal && code != 1 ? nullptr : &shift);  // a diagonal of ones names no column
        };
        if constexpr (three) call(&code, &triangle, &diagonal);
        else call(&code);
        for (int64_t j = 0; j < n; ++j) {
          // Stored by rows with n 2 and ldb 3, column 1 is found at 1, 4, 7. A single column is
          // packed, since no leading dimension was passed for it.
          const int64_t step = n == 1 || base == 1 ? 1 : ldb, skip = n == 1 || base == 1 ? 1 : ldc,
                        at_b = base == 0 ? j : j * ldb, at_c = base == 0 ? j : j * ldc;
          ASSERT_TRUE(
              product(c.data() + at_c, old.data() + at_c, op, out, rows_in, alpha, b.data() + at_b, T{1}, step, skip))
              << name << " block size " << size << " column " << j << " of " << n << " codes " << code << triangle
              << diagonal;
        }
      }
}

TEST(SparseBlocks, TimesDenseColumns) {
#define RUN(T, name) BOTH_WIDTHS(check_dense, T, name)
  QOR_SPARSE_TYPES(QOR_BSR_DENSE_ONE_CODE, RUN);
  QOR_SPARSE_TYPES(QOR_BSR_DENSE_THREE_CODES, RUN);
  QOR_BSR_DENSE_HERMITIAN(RUN);
#undef RUN
}

template<class T, class Int, class Kernel> void check_sweep(const char* name, Kernel& run, bool by_columns) {
  inputs in(4);
  const int base = parse<Int>(name).base;
  for (const int64_t size : sizes)
    for (const Int n : {1, 2, 11})
      for (int flags = 0; flags < 4; ++flags) {
        const Int lower = flags % 2, nonunit = flags / 2, m = order, lb = size, shift = base == 0 ? 2 : 0;
        const blocks<T, Int> a(in, order, order, size, base, shift, true);
        const int64_t rows = order * size;
        dense<T> d(rows * rows);
        a.each(
            [&](int64_t r, int64_t c, T v) {
              // Assignment is enough because a solvable sample holds no block twice. Elements of a
              // diagonal block on the wrong side are left out of d but are still in the values
              // passed, where the kernel has to ignore them.
              if (r == c ? nonunit : (c < r) == bool(lower)) d[r * rows + c] = widen(v);
            },
            by_columns);
        if (!nonunit)
          for (int64_t r = 0; r < rows; ++r) d[r * (rows + 1)] = wider<T>{1};
        const Int ldx = base == 0 ? n + 1 : rows + 1;
        const auto b = in.vector<T>(base == 0 ? ldx * rows : ldx * n);
        auto x = b;
        run(&lower, &nonunit, &m, &n, &lb, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), x.data(),
            n == 1 ? nullptr : &ldx, &shift);
        for (int64_t j = 0; j < n; ++j) {
          const int64_t step = n == 1 || base == 1 ? 1 : ldx, at = base == 0 ? j : j * ldx;
          // x was solved in place from a copy of b, so the check multiplies back: d times x must
          // give b. With beta zero the second argument isn't read.
          ASSERT_TRUE(product(b.data() + at, b.data() + at, d, rows, rows, T{1}, x.data() + at, T{}, step, step))
              << name << " block size " << size << " column " << j << " of " << n << (lower ? " lower" : " upper")
              << (nonunit ? "" : " unit");
        }
      }
}

template<class T, class Int, class Kernel> void check_division(const char* name, Kernel& run) {
  inputs in(5);
  const int base = parse<Int>(name).base;
  for (const int64_t size : sizes)
    for (const Int n : {1, 5}) {
      const Int m = order, lb = size, ldb = n + 1, shift = base == 0 ? 2 : 0;
      const blocks<T, Int> a(in, order, order, size, base, shift);
      // A row without a stored diagonal element is divided by one. Of several copies the first
      // counts, not their sum.
      std::vector<T> d(order * size, T{1});
      std::vector<bool> found(order * size);
      a.each([&](int64_t r, int64_t c, T v) {
        if (r == c && !found[r]) d[r] = v, found[r] = true;
      });
      const auto old = in.vector<T>(ldb * order * size);
      auto b = old;
      run(&m, &n, &lb, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), b.data(),
          base == 1 ? nullptr : &ldb, &shift);
      // With base 0 and n 5, ldb is 6: element 11 is row 1, column 5, a gap that must keep its
      // bits. A single column is taken as packed, even with base 0 and n 1, where an ldb of 2 is
      // passed.
      const int64_t width = base == 0 ? n : 1, step = width == 1 ? 1 : ldb;
      for (int64_t i = 0; i < std::ssize(b); ++i)
        if (i / step < order * size && i % step < width) {
          ASSERT_TRUE(near(b[i], quotient(widen(old[i]), widen(d[i / step])), 200 * epsilon<T>)) << name << " " << i;
        } else {
          ASSERT_TRUE(same(b[i], old[i])) << name << " " << i;
        }
    }
}

TEST(SparseBlocks, SweepsAndDivisions) {
#define RUN(T, name) BOTH_WIDTHS(check_sweep, T, name, false)
  QOR_SPARSE_TYPES(QOR_BSR_SWEEPS, RUN);
#undef RUN
#define RUN(T, name) BOTH_WIDTHS(check_sweep, T, name, true)
  QOR_SPARSE_TYPES(QOR_BSC_SWEEPS, RUN);
#undef RUN
#define RUN(T, name) BOTH_WIDTHS(check_division, T, name)
  QOR_SPARSE_TYPES(QOR_BSR_DIVISIONS, RUN);
#undef RUN
}

// A call without work looks at nothing but what tells so: all other arguments may be missing.
template<class T, class Int, class Kernel> void run_idle(const char* name, Kernel& run) {
  // Nothing is compared: a run passes by not reading through a null pointer. The pieces from 1 to
  // 0 are empty, the sweep has order 0, and the division has one block row but no columns.
  const Int none = 0, one = 1, negative = -1, unknown = 3;
  if constexpr (std::is_same_v<Kernel, void(QOR_BSR_VECTOR_PIECE(T, Int))>)
    run(&one, &none, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  else if constexpr (std::is_same_v<Kernel, void(QOR_BSR_SYMMETRIC_PIECE(T, Int))>)
    run(&one, &none, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  else if constexpr (std::is_same_v<Kernel, void(QOR_BSR_SWEEP(T, Int))>)
    run(nullptr, nullptr, &none, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  else if constexpr (std::is_same_v<Kernel, void(QOR_BSR_DIVISION(T, Int))>)
    run(&one, &none, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  else {
    const auto product = [&](const Int* code, const Int* m) {
      const auto call = [&](auto... codes) {
        run(codes..., m, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
            nullptr, nullptr);
      };
      if constexpr (std::is_same_v<Kernel, void(QOR_BSR_DENSE_CODES(T, Int))>) call(code, nullptr, nullptr);
      else call(code);
    };
    product(&one, &none), product(&none, &negative);
    const kernel k = parse<Int>(name);
    // For these kinds a code outside 0 to 2 must end the call as well, and before the count of
    // rows is read, which is null here.
    if (k.kind == kind::symmetric || k.kind == kind::hermitian || (k.kind == kind::general && k.base == 0))
      product(&unknown, nullptr), product(&negative, nullptr);
  }
}
TEST(SparseBlocks, CallsWithoutWork) {
#define RUN(T, name) BOTH_WIDTHS(run_idle, T, name)
  QOR_SPARSE_TYPES(QOR_BSR_VECTOR_PIECES, RUN);
  QOR_SPARSE_TYPES(QOR_BSR_SYMMETRIC_PIECES, RUN);
  QOR_SPARSE_TYPES(QOR_BSR_SWEEPS, RUN);
  QOR_SPARSE_TYPES(QOR_BSC_SWEEPS, RUN);
  QOR_SPARSE_TYPES(QOR_BSR_DIVISIONS, RUN);
  QOR_SPARSE_TYPES(QOR_BSR_DENSE_ONE_CODE, RUN);
  QOR_SPARSE_TYPES(QOR_BSR_DENSE_THREE_CODES, RUN);
  QOR_BSR_DENSE_HERMITIAN(RUN);
}

}  // namespace
}  // namespace qor
