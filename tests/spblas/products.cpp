// Every product kernel, found by its name, against the dense matrix that its letters describe.
#include "core/test_control.h"
#include "qor_spblas_csr.h"
#include "sample.h"

namespace qor {
namespace {

using namespace test;

// Calls kernels through lambdas of one signature and compares what they write with products formed
// from a dense matrix in wider precision. A kernel's name is parsed first, since its letters
// decide the shapes, the layout and how the work may be split. The two check templates then draw
// operands, run the kernel with a zero and a drawn beta, in one piece or several, and compare
// element by element. The later tests use no dense reference: they compute a large product in two
// ways and demand equal bits, or trace one hand-made row. Split runs share a counter, so their
// piece counts depend on the order of calls.
constexpr int64_t order = 37, wide_columns = 23;
// Goes up by one for a split run and stays put for a whole one. Starting from 0, the first check
// takes 1 piece for its zero beta and 2 for the other, and the next check takes 3 and 4.
int threads = 0;                           // every call is split among another number of them

// A plain function type, so a lambda without captures converts to a pointer to it. Rows first to
// last are one-based and inclusive; adapters for whole-matrix kernels drop both.
template<class T, class Int>
using vector_call = void(Int first, Int last, Int m, Int k, T alpha, const sample<T, Int>&, const T* x, T* y, T beta);
// Here first to last counts columns of the dense operands, except for row-major general kernels
// that aren't transposed, which are split by rows of the matrix.
template<class T, class Int>
using dense_call = void(Int first, Int last, Int m, Int n, Int k, T alpha, const sample<T, Int>&, const T* b, Int ldb,
    T* c, Int ldc, T beta);

// Pieces that reach beyond their rows have a result of their own; the sum of all is the product.
template<class T, class Int> void check_vector(const char* name, vector_call<T, Int>* call, bool whole) {
  const kernel k = parse<Int>(name);
  inputs in(int(k.kind));
  const int64_t columns = k.kind == kind::general ? wide_columns : order;
  // Columns may repeat within a row; meant() adds such entries up, so the kernel has to as well.
  const sample<T, Int> a(in, order, columns, k.base, false);
  const auto op = a.meant(k);
  const int64_t rows_out = k.transposed ? columns : order, columns_in = k.transposed ? order : columns;
  // These kernels get x and y from row `first` on, and a count of the rows that remain. The second
  // of 4 pieces covers rows 10 to 18, so both pointers move on by 9 and the count is 37 - 9 = 28.
  const bool windowed = k.plain() && k.kind == kind::symmetric && k.triangle == half::upper && !k.unit;
  // Such a piece writes its own rows and nothing else, so the pieces can share y. In the other
  // cases a piece may also reach rows of its neighbours and needs a buffer of its own.
  const bool owns_rows = !k.transposed && (k.kind == kind::general || k.kind == kind::triangular);
  const T alpha = in.next<T>();
  for (const T beta : {T{}, in.next<T>()}) {
    const auto x = in.vector<T>(columns_in);
    // With a zero beta the old values are NaN: a kernel that multiplies them by beta instead of
    // overwriting them leaves NaN behind and fails the comparison.
    const auto old = is_zero(beta) ? std::vector<T>(rows_out, not_a_number<T>()) : in.vector<T>(rows_out);
    std::vector<T> y = old;
    call(1, 0, 0, 0, alpha, {in, 0, 0, k.base, false}, x.data(), y.data(), beta);  // no rows, no arrays
    const int pieces = whole ? 1 : 1 + threads++ % 4;
    std::vector<T> sum(rows_out);
    for (int p = 0; p < pieces; ++p) {
      const Int first = p * order / pieces + 1, last = (p + 1) * order / pieces;
      // Just the first piece starts from the old values, so beta times old enters the sum once.
      // The others start from zeros, which beta leaves at zero.
      std::vector<T> own = p == 0 ? old : std::vector<T>(rows_out);
      const int64_t from = windowed ? first - 1 : 0;
      const Int m = order, count = windowed ? rows_out - from : rows_out;
      T* out = owns_rows ? y.data() : own.data() + from;
      if (windowed && p > 0) out = own.data() + from;
      call(first, last, m, count, alpha, a, x.data() + from, out, beta);
      for (int64_t i = 0; i < rows_out; ++i) sum[i] = sum[i] + own[i];
    }
    // Where the pieces shared y, `sum` holds nothing but untouched buffers, possibly NaN, and is
    // dropped.
    if (!owns_rows) y = sum;
    for (int64_t i = 0; i < rows_out; ++i)
      ASSERT_TRUE(close(y[i], op, i, columns_in, alpha, x.data(), 1, beta, old[i])) << name << " row " << i;
  }
}

template<class T, class Int> void check_dense(const char* name, dense_call<T, Int>* call, bool whole) {
  const kernel k = parse<Int>(name);
  inputs in(int(k.kind));
  const int64_t columns = k.kind == kind::general ? wide_columns : order, n = 19;
  // For transposed kernels the sample has no column twice in a row; for the others repeats are
  // allowed.
  const sample<T, Int> a(in, order, columns, k.base, k.transposed);
  const auto op = a.meant(k);
  const int64_t rows_out = k.transposed ? columns : order, rows_in = k.transposed ? order : columns;
  // Decides what a piece is: a range of the 37 matrix rows here, a range of the 19 dense columns
  // otherwise.
  const bool by_rows = k.kind == kind::general && !k.transposed && k.row_major;
  // Both leading dimensions exceed what the data needs, by different amounts, so mixing them up
  // shows and there is padding to watch. Row-major operands get 20 and 21; a column-major general
  // kernel that isn't transposed gets 24 and 39.
  const Int ldb = k.row_major ? n + 1 : rows_in + 1, ldc = k.row_major ? n + 2 : rows_out + 2;
  const auto at = [&](int64_t i, int64_t j, int64_t ld) { return k.row_major ? i * ld + j : i + j * ld; };
  const T alpha = in.next<T>();
  for (const T beta : {T{}, in.next<T>()}) {
    const auto b = in.vector<T>(ldb * (k.row_major ? rows_in : n));
    auto c = in.vector<T>(ldc * (k.row_major ? rows_out : n));
    // The padding is filled too, and has to keep its NaN until the last loop of this function.
    if (is_zero(beta)) std::fill(c.begin(), c.end(), not_a_number<T>());
    const auto old = c;
    // An empty product is an empty range of rows where rows are split, and one column of a matrix
    // without rows where columns are.
    call(1, by_rows ? 0 : 1, 0, 1, 0, alpha, {in, 0, 0, k.base, false}, b.data(), ldb, c.data(), ldc, beta);
    const int pieces = whole ? 1 : 1 + threads++ % 4;
    const int64_t extent = by_rows ? order : n;
    const auto multiply = [&](std::vector<T>& c, int64_t refused) {        // the nth request for memory; 0: none
      for (int p = 0; p < pieces; ++p) {
        // Set again before each piece, so that every piece meets the refusal at its own first
        // request and not just the first one.
        core::qor_test_fail_allocation(refused);
        // Neighbouring pieces share a bound, so nothing is left out or done twice: 19 columns in 4
        // pieces give 1-4, 5-9, 10-14 and 15-19.
        call(Int(p * extent / pieces + 1), Int((p + 1) * extent / pieces), Int(order), Int(n), Int(rows_out), alpha, a,
            b.data(), ldb, c.data(), ldc, beta);
      }
      core::qor_test_fail_allocation(0);
    };
    multiply(c, 0);
    // The second run starts from the same old values, split in the same way, but is refused its
    // first request. The kernel must then get by without that memory and still give results that
    // pass same(), not merely ones within a tolerance.
    auto without_memory = old;
    multiply(without_memory, 1);
    ASSERT_TRUE(std::equal(c.begin(), c.end(), without_memory.begin(), [](T x, T y) { return same(x, y); })) << name;
    // A column of a row-major B is read with a step of ldb, one of a column-major B with a step of
    // 1.
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < rows_out; ++i)
        ASSERT_TRUE(close(c[at(i, j, ldc)], op, i, rows_in, alpha, b.data() + at(0, j, ldb),
            k.row_major ? int64_t(ldb) : 1, beta, old[at(i, j, ldc)]))
            << name << " element " << i << ", " << j;
    // In both layouts the remainder by ldc is the index within a stored line, so values from n or
    // rows_out on are padding, which must be as it was.
    for (int64_t i = 0; i < std::ssize(c); ++i)
      if (i % ldc >= (k.row_major ? n : rows_out)) { ASSERT_TRUE(same(c[i], old[i])) << name; }
  }
}

TEST(SparseProducts, PiecesTimesVector) {
// Expands to two arguments, the lambda and the `whole` flag of the check. The kernels take scalars
// by address, hence the ampersands on the lambda's own parameters.
#define CALL(T, Int, kernel)                                                                                         \
  [](Int first, Int last, Int m, Int k, T alpha, const sample<T, Int>& a, const T* x, T* y, T beta) {                \
    kernel(                                                                                                          \
        &first, &last, &m, &k, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), x, y, &beta); \
  },                                                                                                                 \
      false
// CALL is looked up where RUN is used, not here, so the next test can redefine CALL and use this
// RUN again.
#define RUN(T, name) IN_BOTH_WIDTHS(check_vector, T, name, CALL)
  QOR_CSR_VECTOR_PIECES(RUN);
#undef CALL
}

TEST(SparseProducts, WholeMatrixTimesVector) {
// These kernels take no range. The flag `true` keeps them at one piece, because a second call
// would compute the whole product again.
#define CALL(T, Int, kernel)                                                                             \
  [](Int, Int, Int m, Int k, T alpha, const sample<T, Int>& a, const T* x, T* y, T beta) {               \
    kernel(&m, &k, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), x, y, &beta); \
  },                                                                                                     \
      true
  QOR_CSR_VECTOR_WHOLE(RUN);
#undef CALL
#undef RUN
}

TEST(SparseProducts, PiecesTimesDenseColumns) {
#define CALL(T, Int, kernel)                                                                                           \
  [](Int first, Int last, Int m, Int n, Int k, T alpha, const sample<T, Int>& a, const T* b, Int ldb, T* c, Int ldc,   \
      T beta) {                                                                                                        \
    kernel(&first, &last, &m, &n, &k, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), b, &ldb, \
        c, &ldc, &beta);                                                                                               \
  },                                                                                                                   \
      false
#define RUN(T, name) IN_BOTH_WIDTHS(check_dense, T, name, CALL)
  QOR_CSR_DENSE_PIECES(RUN);
#undef CALL
}

TEST(SparseProducts, DiagonalTimesDenseColumns) {
// The kernel gets -1 where the others get k. No operand has that size, so a kernel that relied on
// the count would go wrong here.
#define CALL(T, Int, kernel)                                                                                          \
  [](Int, Int, Int m, Int n, Int, T alpha, const sample<T, Int>& a, const T* b, Int ldb, T* c, Int ldc, T beta) {     \
    const Int unread = -1;                                                                                            \
    kernel(&m, &n, &unread, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), b, &ldb, c, &ldc, \
        &beta);                                                                                                       \
  },                                                                                                                  \
      true
  QOR_CSR_DENSE_WHOLE(RUN);
#undef CALL
#undef RUN
}

// Many rows of many lengths take roads of their own. Pieces of some thousand rows don't: both must give the same bits.
TEST(SparseProducts, ManyIrregularRows) {
  // The split gives pieces of 9000 and 8000 rows.
  constexpr int64_t rows = 17'000, piece = 9'000;
  const auto check = []<class T, class Int>(vector_call<T, Int>* call, const char* name, T) {
    const kernel k = parse<Int>(name);
    const int base = k.base;
    inputs in(1);
    // Starts as a matrix without rows and is filled by hand below. `end` stays empty, since the
    // ends are read from `begin`, one place further on.
    sample<T, Int> a(in, 0, 0, 0, false);
    a.begin = {Int(base)};
    for (int64_t r = 0; r < rows; ++r) {
      // Long rows behind a long one and an empty one, and before nothing but empty ones.
      const bool is_long = r == 8'000 || r == 8'002 || r == rows - 3;
      // Rows 8000, 8002 and 16997 have 700 entries, and the empty rows 8001, 16998 and 16999 lie
      // between and behind them. Of the rest, every ninth is empty, most have up to 13 entries and
      // every fiftieth may have 40.
      const int64_t size = is_long                                    ? 700
                           : r % 9 == 4 || r == 8'001 || r > rows - 3 ? 0
                                                                      : in.integer(1, r % 50 ? 13 : 40);
      for (int64_t i = 0; i < size; ++i)
        a.values.push_back(in.next<T>()), a.column.push_back(Int(in.integer(0, rows - 1) + base));
      a.begin.push_back(Int(a.values.size() + base));
    }
    // Without spare capacity, a read past the last entry leaves the allocation, where a memory
    // checker can notice it.
    a.values.shrink_to_fit(), a.column.shrink_to_fit();
    auto x = in.vector<T>(rows);
    const auto old = in.vector<T>(rows);
    // A sum that starts from 0 turns -0 into 0, while one that starts with its first term keeps
    // the sign; the bitwise comparison sees the difference.
    for (int64_t r = 0; r < rows; r += 3) x[r] = T{real_of<T>(-0.)};           // a sum may start with it
    for (const T beta : {T{}, in.next<T>()}) {
      auto whole = old, pieces = old;
      call(1, rows, rows, rows, T{real_of<T>(1.5)}, a, x.data(), whole.data(), beta);
      call(1, piece, rows, rows, T{real_of<T>(1.5)}, a, x.data(), pieces.data(), beta);
      // Transposed and mirroring kernels write outside their rows, so the first piece has already
      // applied beta to all of y. Applying it again would scale that piece's share too, and a zero
      // beta would erase it. In the other kernels, rows from 9001 on still hold old values and
      // need the real beta.
      call(piece + 1, rows, rows, rows, T{real_of<T>(1.5)}, a, x.data(), pieces.data(),
          k.transposed || k.mirrors() ? T{1} : beta);
      EXPECT_EQ(0, std::memcmp(whole.data(), pieces.data(), rows * sizeof(T)));
    }
  };
// The plus turns the lambda into a function pointer; without it T and Int couldn't be deduced. The
// name is cut one letter before "csr": in qor_spblas_ry4_dcsr0ng__c__mvout_par that is found at
// 16, so the text from 15 on, dcsr0ng__c__mvout_par, goes to parse.
#define CHECK(T, Int, kernel)                                                                                          \
  check(                                                                                                               \
      +[](Int first, Int last, Int m, Int k, T alpha, const sample<T, Int>& a, const T* x, T* y, T beta) {             \
        kernel(&first, &last, &m, &k, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.begin.data() + 1, x, \
            y, &beta);                                                                                                 \
      },                                                                                                               \
      #kernel + (std::string_view(#kernel).find("csr") - 1), T{});
// Stays defined after this test: the long bands below use it with a CHECK of their own.
#define CHECK_BOTH(T, name) CHECK(T, int64_t, qor_spblas_ry4_##name) CHECK(T, int32_t, qor_spblas_lp64_ry4_##name)
#define CHECK_KERNELS(p, T)              \
  CHECK_BOTH(T, p##csr0ng__c__mvout_par) \
  CHECK_BOTH(T, p##csr1ng__f__mvout_par) \
  CHECK_BOTH(T, p##csr0tg__c__mvout_par) \
  CHECK_BOTH(T, p##csr0ntlnc__mvout_par) \
  CHECK_BOTH(T, p##csr0ntluc__mvout_par) \
  CHECK_BOTH(T, p##csr1ntunf__mvout_par) \
  CHECK_BOTH(T, p##csr1ntuuf__mvout_par) \
  CHECK_BOTH(T, p##csr0nslnc__mvout_par) CHECK_BOTH(T, p##csr1nsluf__mvout_par) CHECK_BOTH(T, p##csr1nsuuf__mvout_par)
  QOR_FOR_ALL(CHECK_KERNELS);
#undef CHECK_KERNELS
#undef CHECK
}

// A diagonal of ones begins a row's sum, and short rows add nothing for entries beside the triangle.
TEST(SparseProducts, NegativeZerosStayInShortRows) {
  // One row with a stored 5 on its diagonal, which a unit kernel passes over in favour of an
  // implied one. The sum is then 1 * -0 = -0, and adding it to a 0 would lose the sign.
  const int32_t one = 1, column = 0, begin = 0, end = 1;
  const float value = 5, x = -0.f, alpha = 1, beta = 0;
  float y = 7;
  // Both counts are null, so the kernel has to manage with the range of rows alone.
  qor_spblas_lp64_ry4_scsr0ntluc__mvout_par(
      &one, &one, nullptr, nullptr, &alpha, &value, &column, &begin, &end, &x, &y, &beta);
  // -0 == 0 holds, so the sign needs a test of its own. The first half shows that the zero beta
  // discarded the 7.
  EXPECT_TRUE(y == 0 && std::signbit(y));
}

// Of a long band, column-major operands copy only what some rows meet, where there is memory for it: both must give the
// same bits. This band leaps back, and ends in rows that reach everywhere.
TEST(SparseProducts, LongBandsTimesDenseColumns) {
  constexpr int64_t rows = 27'000, n = 15;
  const auto check = []<class T, class Int>(dense_call<T, Int>* call, const char* name, T) {
    const int base = parse<Int>(name).base;
    inputs in(1);
    sample<T, Int> a(in, 0, 0, 0, false);
    a.begin = {Int(base)};
    for (int64_t r = 0; r < rows; ++r) {
      for (int64_t i = in.integer(0, 5); i > 0; --i) {
        // Entries lie within 9 columns of the diagonal, cut off at the edges of the matrix. Rows
        // 13000 to 13999 reach 9000 columns further back, so row 13000 reads around column 4000.
        const int64_t near =
            std::min(std::max<int64_t>(0, r + in.integer(-9, 9) - (r / 1000 == 13 ? 9000 : 0)), rows - 1);
        // From row 24600 on, a column may be anywhere, which ends the band.
        a.values.push_back(in.next<T>()), a.column.push_back(Int((r < 24'600 ? near : in.integer(0, rows - 1)) + base));
      }
      a.begin.push_back(Int(a.values.size() + base));
    }
    const auto b = in.vector<T>(rows * n), old = in.vector<T>(rows * n);
    const T beta = in.next<T>();
    auto moving = old, whole = old;
    // Both copies of `old` exist by now, so the refusal is left for the kernel. It has to be
    // lifted before the second call, or both runs would go the same way and the comparison would
    // show nothing.
    core::qor_test_fail_allocation(1);
    call(1, n, rows, n, rows, T{real_of<T>(1.5)}, a, b.data(), rows, whole.data(), rows, beta);
    core::qor_test_fail_allocation(0);
    call(1, n, rows, n, rows, T{real_of<T>(1.5)}, a, b.data(), rows, moving.data(), rows, beta);
    EXPECT_EQ(0, std::memcmp(whole.data(), moving.data(), rows * n * sizeof(T)));
  };
// Like the CHECK for vectors, but for the dense signature; it must be defined before CHECK_BOTH is
// used again.
#define CHECK(T, Int, kernel)                                                                                    \
  check(                                                                                                         \
      +[](Int first, Int last, Int m, Int n, Int k, T alpha, const sample<T, Int>& a, const T* b, Int ldb, T* c, \
           Int ldc, T beta) {                                                                                    \
        kernel(&first, &last, &m, &n, &k, &alpha, a.values.data(), a.column.data(), a.begin.data(),              \
            a.begin.data() + 1, b, &ldb, c, &ldc, &beta);                                                        \
      },                                                                                                         \
      #kernel + (std::string_view(#kernel).find("csr") - 1), T{});
#define CHECK_KERNELS(p, T) CHECK_BOTH(T, p##csr0ng__f__mmout_par) CHECK_BOTH(T, p##csr1ng__f__mmout_par)
  QOR_FOR_ALL(CHECK_KERNELS);
}

}  // namespace
}  // namespace qor
