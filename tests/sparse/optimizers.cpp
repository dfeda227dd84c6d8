// What the core's optimizers build: hinted products agree with those of the same matrix without hints, and kernels can
// work with what stands in the records.
#include "awkward_matrix.h"
#include "core/test_control.h"
#include "qor_core_sparse.h"
#include "qor_sparse.h"
#include "qor_sparse_slices.h"
#include "qor_sparse_solves.h"

namespace qor {
namespace {

using namespace test;

// Checks what optimize makes of hints: a handled matrix gets a hint, optimize runs, and then the
// same product is repeated through the handle, or kernels run directly on the arrays of the built
// record and their output is checked by a product. The handle must be created before the hint is
// set, and the hint set before optimize. A descriptor lists type, triangle and diagonal: 40 and 41
// tell lower from upper here, and 51 goes with a unit diagonal.
constexpr sparse_matrix_descr general{20, 40, 50}, symmetric{21, 40, 50}, unit_symmetric{21, 40, 51}, lower{23, 40, 50};

// A matrix behind a handle, with a diagonal that outweighs its rows, which are of similar length.
template<class T, class Int> struct handled {
  awkward_matrix<T, Int> a;
  sparse_matrix_handle<Int>* matrix = nullptr;
  // Reads a.rows, so it has to stay declared after a.
  int64_t n = a.rows;

  // Rewrites the random rows: four to seven entries beside the diagonal, scaled by .02, then one
  // diagonal entry of 2 plus a random value. The filler column (r + n / 2) % n differs from r for
  // n of at least 2; for n = 5 and r = 4 it is 1. Only the arrays are built here, so a test can
  // still change rows and store them again before create().
  handled(inputs& in, int64_t n) : a(in, n, n, 1) {
    for (int64_t r = 0; r < n; ++r) {
      auto& row = a.row[r];
      // Rows may repeat a column, so every entry on the diagonal goes, and the one pushed last
      // stays the only one.
      std::erase_if(row, [&](const auto& e) { return e.column == r; });
      row.resize(std::min<std::size_t>(row.size(), 5 + r % 3));
      while (row.size() < 4) row.push_back({(r + n / 2) % n, in.next<T>()});
      for (auto& e : row) e.value = e.value * real_of<T>(.02);
      row.push_back({r, T{2} + in.next<T>()});
    }
    a.store();
  }
  // destroy() does nothing on a null matrix and leaves null behind, so a test may call it early.
  // The body runs before a is destroyed, while the arrays still exist.
  ~handled() { destroy(); }
  // y starts as NaN and its factor is zero, so an element that is left out, or computed from the
  // old y, shows up in the comparison.
  std::vector<T> times(int32_t operation, const sparse_matrix_descr& descr, const std::vector<T>& x) const;
  // Overwrites matrix, so call it only while that is null, and after the last a.store().
  void create();
  void destroy();
};

#define HANDLED(p, T, w, Int)                                                                                         \
  template<> void handled<T, Int>::create() {                                                                         \
    EXPECT_EQ(0, qor_sparse_##p##_create_csr_##w##_ry4(&matrix, 1, Int(n), Int(n), a.begin.data(), a.end.data(),      \
                     const_cast<Int*>(a.column_array()), const_cast<T*>(a.value_array())));                           \
  }                                                                                                                   \
  template<> void handled<T, Int>::destroy() {                                                                        \
    if (matrix) qor_sparse_destroy_##w##_ry4(matrix);                                                                 \
    matrix = nullptr;                                                                                                 \
  }                                                                                                                   \
  template<>                                                                                                          \
  std::vector<T> handled<T, Int>::times(int32_t operation, const sparse_matrix_descr& descr, const std::vector<T>& x) \
      const {                                                                                                         \
    std::vector<T> y(n, not_a_number<T>());                                                                           \
    EXPECT_EQ(                                                                                                        \
        0, qor_sparse_##p##_mv_##w(matrix, operation, &descr, as_scalar(T{1}), x.data(), as_scalar(T{}), y.data()));  \
    return y;                                                                                                         \
  }
// A member function must be specialized before anything instantiates it, so this stands ahead of
// the tests.
QOR_FOR_SPARSE(HANDLED)
#undef HANDLED

template<class T>::testing::AssertionResult all_near(const std::vector<T>& got, const std::vector<T>& want) {
  for (std::size_t i = 0; i < want.size(); ++i)
    if (const auto close = near(got[i], widen(want[i]), 99 * epsilon<T>); !close) return close;
  return ::testing::AssertionSuccess();
}

template<class T, class Int, class Hint, class Optimize>
void check_products(const Hint& set_hint, const Optimize& optimize) {
  for (const int32_t threads : {1, 3})
    for (const int64_t n : {5, 47})
      for (const int32_t operation : {10, 11, 12})
        for (const sparse_matrix_descr& descr :
            {general, symmetric, {21, 42, 51}, {22, 41, 51}, {22, 40, 50}, lower, {23, 41, 51}}) {
          core::qor_test_set_threads(threads);
          inputs in(n);
          handled<T, Int> a(in, n);
          a.create();
          const auto x = in.vector<T>(n);
          // Computed on the same handle before it has a hint, so only the hint and optimize can
          // make the later product differ. Each combination gets a handle of its own and therefore
          // holds a single hint.
          const auto want = a.times(operation, descr, x);
          EXPECT_EQ(0, set_hint(a.matrix, operation, &descr, 9));
          EXPECT_EQ(0, optimize(a.matrix));
          // Without this check the test would pass even if optimize had built nothing, as both
          // products would then take the same path.
          ASSERT_TRUE(a.matrix->mv_hints) << "nothing was built";
          EXPECT_TRUE(all_near(a.times(operation, descr, x), want))
              << n << " rows, operation " << operation << ", type " << descr.type;
        }
  core::qor_test_set_threads(1);
}
TEST(SparseOptimizers, HintedProducts) {
#define CHECK(p, T, w, Int) check_products<T, Int>(qor_sparse_set_mv_hint_##w##_ry4, qor_sparse_optimize_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Slices would be filled up to eight times the entries here.
TEST(SparseOptimizers, LeaveUnevenRowsAlone) {
  inputs in(4);
  handled<double, int32_t> a(in, 64);
  // Rows 0, 8, up to 56 gain 200 entries over 64 columns: columns 0 to 7 four times, the others
  // three times, as 200 = 3 * 64 + 8. The remaining rows keep five to eight entries.
  for (int64_t r = 0; r < 64; r += 8)
    for (int64_t c = 0; c < 200; ++c) a.a.row[r].push_back({c % 64, 1});
  a.a.store(), a.create();
  const auto x = in.vector<double>(64), want = a.times(10, general, x);
  EXPECT_EQ(0, qor_sparse_set_mv_hint_i4_ry4(a.matrix, 10, &general, 9));
  EXPECT_EQ(0, qor_sparse_optimize_i4_ry4(a.matrix));
  EXPECT_FALSE(a.matrix->mv_hints);
  EXPECT_TRUE(same(a.times(10, general, x), want));
}

// The solution of a triangular system, multiplied again.
template<class T, class Int, class Hint, class Optimize, class Forward, class Backward>
void check_solves(const Hint& set_hint, const Optimize& optimize, const Forward& forward, const Backward& backward) {
  for (const int32_t operation : {10, 11}) {
    inputs in(3);
    handled<T, Int> a(in, 61);
    a.create();
    EXPECT_EQ(0, set_hint(a.matrix, operation, &lower, 9));
    EXPECT_EQ(0, optimize(a.matrix));
    ASSERT_TRUE(a.matrix->sv_hints);
    // The record is read by position: numbers hold the slice height, the row count, whether it is
    // for the forward solve, and how many values the lists have. The arrays hold the starts, the
    // columns and values of the slices, and the columns and values of the lists.
    const auto& built = *static_cast<const sparse_opt_slot8_data<Int>*>(a.matrix->sv_hints->result);
    // If the height were 8, 61 rows would make 68 / 8 = 8 slices, the last one with a tail of 61 %
    // 8 = 5 rows.
    const Int height = built.numbers[0], n = built.numbers[1], slices = (n + height - 1) / height, tail = n % height;
    const Int* const starts = static_cast<const Int*>(built.arrays[0]);
    const auto* const columns = static_cast<const Int*>(built.arrays[1]);
    const auto *const values = static_cast<const T*>(built.arrays[2]), *const lists =
                                                                           static_cast<const T*>(built.arrays[4]);
    const auto* const list_columns = static_cast<const Int*>(built.arrays[3]);
    // One array holds the list values and, right behind them, the reciprocals.
    const T* const reciprocals = lists + built.numbers[3];
    const auto rhs = in.vector<T>(n);
    std::vector<T> x(n);
    EXPECT_EQ(operation == 10, built.numbers[2]);
    if (operation == 10) {
      std::vector<Int> widths;
      // The forward kernel wants the width of each slice, the distance between neighbouring
      // starts. The row starts of the lists follow the slices + 1 slice starts in the same array.
      for (Int s = 0; s < slices; ++s) widths.push_back(starts[s + 1] - starts[s]);
      forward(height, slices, tail, columns, values, starts, widths.data(), nullptr, starts + slices + 1, list_columns,
          lists, rhs.data(), x.data(), x.data(), reciprocals);
    } else {
      // The backward kernel begins at the last slice, so everything kept by row is passed from
      // that slice's first row on, while starts, columns and values are passed from their
      // beginning.
      const Int top = (slices - 1) * height;
      backward(height, slices, tail, columns, values, starts, nullptr, starts + slices + 1 + top, list_columns, lists,
          rhs.data() + top, x.data(), x.data() + top, reciprocals + top);
    }
    // No second solver is needed: the triangle times x, under the same operation, must give back
    // the right-hand side.
    EXPECT_TRUE(all_near(a.times(operation, lower, x), rhs)) << "operation " << operation;
  }
}
TEST(SparseOptimizers, Solves) {
#define CHECK(p, T, w, Int)                                                             \
  check_solves<T, Int>(qor_sparse_set_sv_hint_##w##_ry4, qor_sparse_optimize_##w##_ry4, \
      qor_sparse_##p##_sv_fwd_ker_n_##w##_ry4, qor_sparse_##p##_sv_bwd_ker0_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Gauss-Seidel products by all threads of the record, and by the dense copy of small matrices; then with a new value.
template<class T, class Int, class Hint, class Optimize, class Product, class Dense, class SetValue>
void check_gauss_seidel(const Hint& set_hint, const Optimize& optimize, const Product& product, const Dense& dense,
    const SetValue& set_value) {
  // Orders 8 and 64 are expected to get a dense copy, order 30 none; dense_order below tells
  // which.
  for (const auto& [n, descr] : {std::pair{8, symmetric}, {30, symmetric}, {30, unit_symmetric}, {64, symmetric}}) {
    core::qor_test_set_threads(3);
    inputs in(n);
    handled<T, Int> a(in, n);
    a.create();
    const auto x = in.vector<T>(n);
    for (const bool changed : {false, true}) {
      // The second round changes a diagonal value and optimizes again without a new hint, so the
      // record has to take up the new value from the hint that is already there.
      if (changed) {
        EXPECT_EQ(0, set_value(a.matrix, 3, 3, T{5}));
      } else EXPECT_EQ(0, set_hint(a.matrix, 10, &descr, 9));
      EXPECT_EQ(0, optimize(a.matrix));
      const auto& record = *a.matrix->lines();
      ASSERT_TRUE(a.matrix->symgs_hints);
      ASSERT_EQ(a.matrix->symgs_hints->result, record.opt_data->slot2);
      const auto& built = *record.opt_data->slot2;
      const sparse_matrix_descr upper{23, 41, 50};
      std::vector<T> y(n, not_a_number<T>()), in_two = y;
      // One thread plays all three in turn, and the product is complete only after each number has
      // had its call. y is formed in one pass, in_two by the upper triangle first and the lower
      // one after it. in_two starts as NaN, so the first pass must overwrite and the second must
      // add.
      for (int thread = 0; thread < 3; ++thread) {
        product(record.index_data, &built, &symmetric, x.data(), y.data(), thread);
        product(nullptr, &built, &upper, x.data(), in_two.data(), thread);
        product(record.index_data, &built, &lower, x.data(), in_two.data(), thread);
      }
      const auto want = a.times(10, descr, x);
      EXPECT_TRUE(all_near(y, want)) << n << " rows";
      EXPECT_TRUE(all_near(in_two, want)) << n << " rows";
      EXPECT_EQ(n == 30 ? 0 : n, built.dense_order);
      if (n == 30) continue;
      const auto by_threads = [&](const sparse_matrix_descr& triangle) {
        for (int thread = 0; thread < 3; ++thread)
          product(record.index_data, &built, &triangle, x.data(), in_two.data(), thread);
      };
      // The order of the passes stays upper, then lower. For 64 rows the threads do the first and
      // the dense copy the second; for 8 rows it is the other way round.
      if (n == 64) by_threads(upper);                 // the other triangle comes from the dense copy
      dense(nullptr, &built, n == 64 ? &lower : &upper, x.data(), in_two.data());
      if (n == 8) by_threads(lower);
      EXPECT_TRUE(all_near(in_two, want)) << n << " rows, dense copy";
    }
  }
  core::qor_test_set_threads(1);
}
TEST(SparseOptimizers, GaussSeidel) {
#define CHECK(p, T, w, Int)                                                                      \
  check_gauss_seidel<T, Int>(qor_sparse_set_symgs_hint_##w##_ry4, qor_sparse_optimize_##w##_ry4, \
      qor_sparse_##p##_mv_symgs_ker_##w##_ry4, qor_sparse_##p##_mv_symgs_ker_1thr_##w##_ry4,     \
      qor_sparse_##p##_set_value_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

TEST(SparseOptimizers, Smoother) {
  inputs in(5);
  handled<double, int32_t> a(in, 50);
  a.create();
  ASSERT_EQ(0, qor_sparse_set_lu_smoother_hint_i4_ry4(a.matrix, 10, &general, 1));
  ASSERT_EQ(0, qor_sparse_optimize_i4_ry4(a.matrix));
  ASSERT_TRUE(a.matrix->lu_smoother_hints);
  const auto& built = *static_cast<const sparse_opt_slot8_data<int32_t>*>(a.matrix->lu_smoother_hints->result);
  const auto rhs = in.vector<double>(50);
  std::vector<double> x(50);
  // Each step improves x in place, starting from zero. The heavy diagonal lets 30 steps come close
  // enough to the solution for the product to match the right-hand side.
  for (int step = 0; step < 30; ++step)
    qor_sparse_d_csr_lu_smoother_opt_ker_i4_ry4(50, 0, static_cast<const uint8_t*>(built.arrays[0]),
        static_cast<const uint8_t*>(built.arrays[1]), static_cast<const int16_t*>(built.arrays[2]),
        static_cast<const double*>(built.arrays[3]), static_cast<const double*>(built.arrays[4]), x.data(), rhs.data());
  EXPECT_TRUE(all_near(a.times(10, general, x), rhs));
}

// Without memory a matrix stays as it was; a slot that one hint uses isn't taken by the next.
TEST(SparseOptimizers, RefusedMemoryAndTakenSlots) {
  inputs in(6);
  const int64_t blocks = core::qor_test_blocks_in_use();
  handled<double, int32_t> a(in, 20);
  const auto x = in.vector<double>(20);
  a.create();
  const auto want = a.times(10, symmetric, x);
  a.destroy();
  // Each round refuses a later request of optimize on a fresh handle. Once optimize makes fewer
  // requests than that, last = 0 ends the loop after the round.
  for (int64_t request = 1, last = 99; request <= last; ++request) {
    a.create();
    for (const auto hint :
        {qor_sparse_set_mv_hint_i4_ry4, qor_sparse_set_sv_hint_i4_ry4, qor_sparse_set_symgs_hint_i4_ry4})
      ASSERT_EQ(0, hint(a.matrix, 10, hint == qor_sparse_set_sv_hint_i4_ry4 ? &lower : &symmetric, 1));
    const int64_t before = core::qor_test_allocations();
    core::qor_test_fail_allocation(request);
    const int32_t status = qor_sparse_optimize_i4_ry4(a.matrix);
    core::qor_test_fail_allocation(0);
    // Optimizing may report success although a request was refused. Either way the handle must
    // still multiply correctly and give back all its blocks when destroyed.
    EXPECT_TRUE(status == 0 || status == 2);
    if (core::qor_test_allocations() - before < request) last = 0;
    EXPECT_TRUE(all_near(a.times(10, symmetric, x), want)) << "request " << request;
    a.destroy();
    EXPECT_EQ(blocks, core::qor_test_blocks_in_use()) << "request " << request;
  }
  a.create();
  // The general hint comes first and keeps the slot; the symmetric one gets no record of its own.
  // A symmetric product must then still be right, not answered from the general record.
  for (const auto* descr : {&general, &symmetric}) {
    EXPECT_EQ(0, qor_sparse_set_mv_hint_i4_ry4(a.matrix, 10, descr, 1));
    EXPECT_EQ(0, qor_sparse_optimize_i4_ry4(a.matrix));
  }
  EXPECT_EQ(general, a.matrix->mv_hints->descr);
  EXPECT_FALSE(a.matrix->mv_hints->next_optimized);
  EXPECT_TRUE(all_near(a.times(10, symmetric, x), want));
}

}  // namespace
}  // namespace qor
