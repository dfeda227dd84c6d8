// The life of a handle: made, copied, converted, hinted, optimized, given new values, destroyed.
#include "handles.h"

namespace qor {
namespace {

using namespace test;

constexpr sparse_matrix_descr whole{sparse_general, sparse_upper, sparse_non_unit};
// Both bases, block sizes 1 to 3, both layouts and rows with gaps are here. Matrices of 6 by 12
// suit every entry, since 2 and 3 divide both sides.
constexpr storage all_storages[] = {{sparse_coo, 1}, {sparse_csr}, {sparse_csr, 1, 1, sparse_by_rows, true},
    {sparse_csc, 1}, {sparse_csc, 0, 1, sparse_by_rows, true}, {sparse_bsr, 0, 2},
    {sparse_bsr, 1, 3, sparse_by_columns}, {sparse_bsr, 1, 2, sparse_by_rows, true}};

TEST(SparseHandle, RecordsWhatItIsGiven) {
  int32_t begin[] = {1, 3, 4, 6}, columns[] = {1, 3, 2, 3, 1};
  double values[5] = {};
  sparse_matrix_handle<int32_t>* made = nullptr;
  const auto create = [&](int32_t* ends, int32_t base) {
    return qor_sparse_d_create_csr_i4_ry4(&made, base, 3, 4, begin, ends, columns, values);
  };
  // Two arguments are bad here, the missing ends and base 7, and the status is the one for the
  // missing pointer.
  EXPECT_EQ(create(nullptr, 7), sparse_not_initialized);
  EXPECT_EQ(create(begin + 1, 2), sparse_invalid);
  // A refused call must leave the caller's pointer as it was.
  EXPECT_EQ(made, nullptr);

  ASSERT_EQ(create(begin + 1, 1), sparse_ok);
  owned_handle<int32_t> together(made);
  EXPECT_EQ(made->memory_hint, sparse_use_memory);
  // The ends were passed as begin + 1, so starts and ends share one array of rows + 1 numbers. The
  // count below follows from it: 6 - 1 = 5.
  EXPECT_EQ(made->lines()->three_array, 1);
  EXPECT_EQ(made->lines()->nnz, 5);
  // The arrays stand on the test's stack and the handle is destroyed at the end, so a 1 here can't
  // mean that destroying it frees them.
  EXPECT_EQ(made->lines()->index_data->owns_arrays, 1);
  int32_t ends[] = {3, 4, 6};
  ASSERT_EQ(create(ends, 1), sparse_ok);
  owned_handle<int32_t> apart(made);
  // The ends hold the same numbers as before but stand in an array of their own. The address
  // decides, not the contents.
  EXPECT_EQ(made->lines()->three_array, 0);

  int32_t base, rows, cols, *first, *last, *index;
  double* stored;
  EXPECT_EQ(qor_sparse_d_export_csr_i4_ry4(made, &base, &rows, &cols, &first, &last, &index, &stored), sparse_ok);
  // Export hands out the very pointers that were given, not copies, and the base unchanged.
  EXPECT_TRUE(base == 1 && rows == 3 && cols == 4 && first == begin && last == ends && stored == values);
  // A matrix stored by rows is not converted on the way out; asking for columns is an error.
  EXPECT_EQ(qor_sparse_d_export_csc_i4_ry4(made, &base, &rows, &cols, &first, &last, &index, &stored), sparse_invalid);
  EXPECT_EQ(qor_sparse_d_export_csr_i4_ry4(made, &base, &rows, &cols, &first, &last, &index, nullptr),
      sparse_not_initialized);
  EXPECT_EQ(qor_sparse_destroy_i4_ry4(nullptr), sparse_not_initialized);
  // Destroying a handle with an unknown value type must fail and leave it whole, because the owner
  // still destroys it when the test ends. That is why the type is put back afterwards.
  made->value_type = 7;
  EXPECT_EQ(qor_sparse_destroy_i4_ry4(made), sparse_internal);
  made->value_type = sparse_double;
}

TEST(SparseHandle, CopiesAndConvertsEveryStorage) {
  with_all_types([]<class T, class Int> {
    using api = entries_of<T, Int>;
    inputs in(3);
    for (const storage& how : all_storages) {
      const sample<T, Int> a(in, how, 6, 12);
      const std::string what = "format " + std::to_string(how.format) + ", base " + std::to_string(how.base);
      // make creates a handle, which result then owns, so it is destroyed even if a comparison
      // fails. Comparing dense contents leaves the order of the stored elements open.
      const auto check = [&](int32_t operation, const auto& make, const std::string& where) {
        sparse_matrix_handle<Int>* made = nullptr;
        ASSERT_EQ(make(&made), sparse_ok) << what << where;
        const owned_handle<Int> result(made);
        EXPECT_TRUE(same(contents<T>(made).at, op(a.full, operation).at)) << what << where;
        // A result keeps the base of its source. Handles in coordinate format are left out, as
        // lines() is for those stored by lines.
        if (made->format != sparse_coo) { EXPECT_EQ(made->lines()->index_base, how.base) << what << where; }
      };
      check(sparse_plain, [&](auto** out) { return api::copy(a.get(), &whole, out); }, ", copy");
      for (const int32_t operation : {sparse_plain, sparse_transposed, sparse_conjugated}) {
        const std::string where = ", operation " + std::to_string(operation);
        check(operation, [&](auto** out) { return api::convert_csr(a.get(), operation, out); }, where);
        // Sizes 1, 2 and 3 divide both 6 and 12, so each conversion fits, transposed or not, and
        // also where the source has blocks of another size.
        for (const Int size : {1, 2, 3})
          check(
              operation, [&](auto** out) { return api::convert_bsr(a.get(), size, how.layout, operation, out); },
              where + ", blocks of " + std::to_string(size));
      }
    }
  });
}

TEST(SparseHandle, CopiesRowsThatStandInAnyOrder) {
  // Row 0 stands behind row 1: it takes places 2 to 4, which hold 3, 4, 5 in columns 0, 1, 2. Row
  // 1 takes places 0 and 1, with 1 in column 0 and 2 in column 2. A copy that assumed rising
  // starts would mix them up.
  int32_t begin[] = {2, 0}, end[] = {5, 2}, columns[] = {0, 2, 0, 1, 2};
  float values[] = {1, 2, 3, 4, 5};
  sparse_matrix_handle<int32_t>*a = nullptr, *b = nullptr;
  ASSERT_EQ(qor_sparse_s_create_csr_i4_ry4(&a, 0, 2, 3, begin, end, columns, values), sparse_ok);
  const owned_handle<int32_t> source(a);
  ASSERT_EQ(qor_sparse_copy_i4_ry4(a, &whole, &b), sparse_ok);
  const owned_handle<int32_t> copy(b);
  EXPECT_EQ(contents<float>(b).at, (std::vector<float>{3, 4, 5, 1, 0, 2}));
}

TEST(SparseHandle, BlocksOfAMatrixWithoutValuesHaveNone) {
  int32_t begin[] = {0, 1, 2}, columns[] = {0, 1};
  sparse_matrix_handle<int32_t>*a = nullptr, *b = nullptr;
  ASSERT_EQ(qor_sparse_d_create_csr_i4_ry4(&a, 0, 2, 2, begin, begin + 1, columns, nullptr), sparse_ok);
  const owned_handle<int32_t> source(a);
  ASSERT_EQ(qor_sparse_convert_bsr_i4_ry4(a, 2, sparse_by_rows, sparse_plain, &b), sparse_ok);
  const owned_handle<int32_t> blocks(b);
  // The pattern alone is converted. Values made up as zeros would turn a matrix without values
  // into one that has them.
  EXPECT_EQ(b->lines()->values, nullptr);
}

TEST(SparseHandle, RefusesConversionsThatDontFit) {
  inputs in;
  const sample<double, int32_t> a(in, {sparse_csr}, 6, 9), blocks(in, {sparse_bsr, 0, 3}, 6, 9);
  // The first three cases have a bad size, layout or operation, and in the fourth blocks of 2
  // don't divide 9 columns. In the fifth the size fits, but blocks would have to change their
  // layout, which has a status of its own. The last fails on its size again, from blocks of 3.
  const struct {
    const sample<double, int32_t>& source;
    int32_t size, layout, operation, status;
  } cases[] = {{a, 0, 101, 10, sparse_invalid}, {a, 3, 103, 10, sparse_invalid}, {a, 3, 101, 13, sparse_invalid},
      {a, 2, 101, 10, sparse_invalid}, {blocks, 3, 102, 10, sparse_not_supported},
      {blocks, 2, 101, 11, sparse_invalid}};
  for (const auto& c : cases) {
    sparse_matrix_handle<int32_t>* out = nullptr;
    EXPECT_EQ(qor_sparse_convert_bsr_i4_ry4(c.source.get(), c.size, c.layout, c.operation, &out), c.status) << c.size;
    EXPECT_EQ(out, nullptr);
  }
}

TEST(SparseHandle, GivesAllMemoryBackWhenARequestFails) {
  inputs in(5);
  for (const storage& how : all_storages) {
    const sample<cfloat, int64_t> a(in, how, 6, 12);
    // Each call is passed as a function that takes the place for its result, so that the helper
    // can make it as often as it needs.
    refuse_each_request<int64_t>([&](auto** out) { return qor_sparse_copy_i8_ry4(a.get(), &whole, out); });
    refuse_each_request<int64_t>([&](auto** out) { return qor_sparse_convert_csr_i8_ry4(a.get(), 12, out); });
    for (const int64_t size : {1, 2, 3}) {
      refuse_each_request<int64_t>(
          [&](auto** out) { return qor_sparse_convert_bsr_i8_ry4(a.get(), size, how.layout, 12, out); });
    }
  }
}

// An optimizer of the test's own: it builds for every second hint, and leaves something behind in the scratch.
int optimized;
int32_t optimizer(
    sparse_matrix_handle<int32_t>* matrix, sparse_hint<int32_t>* hint, sparse_optimize_context<int32_t>* context) {
  // The scratch belongs to the context, so one block serves all hints of a run. It isn't freed
  // here; the count of blocks at the end of the test shows whether the caller does it.
  if (!context->scratch[1]) context->scratch[1] = qor_serv_malloc(100, 128);
  // Calls 1 and 3 give a result and call 2 gives none. The matrix itself serves as a result that
  // isn't null.
  if (++optimized % 2) hint->result = matrix;
  return sparse_ok;
}

TEST(SparseHandle, AsksOptimizersOnceAndLinksWhatTheyServe) {
  inputs in;
  // The count is taken before the inner scope and compared after it, once the matrix and all its
  // hints are gone.
  const int64_t blocks = core::qor_test_blocks_in_use();
  {
    const sample<double, int32_t> a(in, {sparse_csr}, 5, 5, true);
    auto& matrix = *a.get();
    const auto hint = [&](int32_t operation, sparse_matrix_descr descr, int32_t calls = 3) {
      return qor_sparse_set_mv_hint_i4_ry4(&matrix, operation, &descr, calls);
    };
    const sparse_matrix_descr lower{sparse_triangular, sparse_lower, sparse_non_unit},
        upper{sparse_triangular, sparse_upper, sparse_non_unit};
    // An unknown operation, an unknown mode of a triangle and a number of calls below 1 are each
    // refused, and none of them may leave a hint in the list.
    EXPECT_EQ(hint(13, lower), sparse_invalid);
    EXPECT_EQ(hint(10, {sparse_triangular, 43, 50}), sparse_invalid);
    EXPECT_EQ(hint(10, lower, 0), sparse_invalid);
    for (const auto& descr : {lower, upper, lower}) ASSERT_EQ(hint(10, descr), sparse_ok);  // pending ones may repeat
    // New hints go to the front, so the list reads lower, upper, lower from newest to oldest. Each
    // one's own optimizer is checked and then replaced.
    for (auto* h = matrix.hints; h; h = h->next) {
      EXPECT_EQ(h->optimizer, &qor_sparse_optimize_csr_mv_i4);
      h->optimizer = optimizer;
    }
    optimized = 0;
    // The second round must not call the optimizer again, not even for the hint that got no
    // result, so the count stays at 3.
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(qor_sparse_optimize_i4_ry4(&matrix), sparse_ok);
      EXPECT_EQ(optimized, 3);
    }
    auto* const newest = matrix.hints;
    // The list is walked from the newest hint, and each one served goes to the front of mv_hints.
    // The newest is call 1 and the oldest is call 3, so the oldest leads and points to the newest.
    // The one between them, call 2, got no result and isn't linked.
    EXPECT_EQ(matrix.mv_hints, newest->next->next);  // the oldest came last
    EXPECT_EQ(matrix.mv_hints->next_optimized, newest);
    // The operation and descriptor match a hint with a result, so nothing is added, even though
    // the number of calls differs. The hint for the upper triangle was tried without a result, so
    // asking for it again does add one.
    EXPECT_EQ(hint(10, lower, 9), sparse_ok);
    EXPECT_EQ(matrix.hints, newest) << "a hint that is served already";
    EXPECT_EQ(hint(10, upper), sparse_ok);
    EXPECT_NE(matrix.hints, newest);
    // The flag is the reverse of the argument: 1 gives 0, and 0 gives 1.
    EXPECT_EQ(qor_sparse_set_qr_hint_i4_ry4(&matrix, 1), sparse_ok);
    EXPECT_EQ(matrix.qr->hint_flag, 0);
    EXPECT_EQ(qor_sparse_set_qr_hint_i4_ry4(&matrix, 0), sparse_ok);
    EXPECT_EQ(matrix.qr->hint_flag, 1);
  }
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
}

TEST(SparseHandle, KnowsWhichHintsAreSupported) {
  inputs in;
  const sample<double, int32_t> csr(in, {sparse_csr}, 4, 4), wide(in, {sparse_csr}, 4, 5), csc(in, {sparse_csc}, 4, 4),
      bsr(in, {sparse_bsr, 0, 2}, 4, 4);
  const sample<cdouble, int32_t> complex(in, {sparse_csr}, 4, 4);
  // The mode and diagonal of general stay zero, which a general matrix accepts; a triangle must
  // name a valid mode.
  const sparse_matrix_descr general{sparse_general}, lower{sparse_triangular, sparse_lower, sparse_non_unit};
  EXPECT_EQ(qor_sparse_set_mv_hint_i4_ry4(csc.get(), 10, &general, 1), sparse_not_supported);
  EXPECT_EQ(qor_sparse_set_dotmv_hint_i4_ry4(bsr.get(), 10, &general, 1), sparse_not_supported);
  EXPECT_EQ(qor_sparse_set_symgs_hint_i4_ry4(csr.get(), 10, &general, 1), sparse_ok);
  EXPECT_EQ(qor_sparse_set_mm_hint_i4_ry4(csr.get(), 10, &general, 103, 1, 1), sparse_invalid);
  // Blocks take hints for products with dense matrices and for solves with them, while plain rows
  // take the first but not the second.
  EXPECT_EQ(qor_sparse_set_mm_hint_i4_ry4(bsr.get(), 10, &general, 101, 1, 1), sparse_ok);
  EXPECT_EQ(qor_sparse_set_sm_hint_i4_ry4(csr.get(), 10, &lower, 101, 1, 1), sparse_not_supported);
  EXPECT_EQ(qor_sparse_set_sm_hint_i4_ry4(bsr.get(), 10, &lower, 101, 1, 1), sparse_ok);
  EXPECT_EQ(qor_sparse_set_sv_hint_i4_ry4(csr.get(), 10, &general, 1), sparse_not_supported);
  // The same request with 0 calls is invalid rather than unsupported, so arguments are checked
  // before support is. Solving also needs a square matrix, which the 4 by 5 one below is not.
  EXPECT_EQ(qor_sparse_set_sv_hint_i4_ry4(csr.get(), 10, &general, 0), sparse_invalid);
  EXPECT_EQ(qor_sparse_set_sv_hint_i4_ry4(wide.get(), 10, &lower, 1), sparse_invalid);
  // For complex values operation 13 is reported as unsupported, for real ones as invalid: the
  // value type is looked at before the operation. Operation 11 is a valid one, but this smoother
  // doesn't have it.
  EXPECT_EQ(qor_sparse_set_lu_smoother_hint_i4_ry4(complex.get(), 13, &general, 1), sparse_not_supported);
  EXPECT_EQ(qor_sparse_set_lu_smoother_hint_i4_ry4(csr.get(), 13, &general, 1), sparse_invalid);
  EXPECT_EQ(qor_sparse_set_lu_smoother_hint_i4_ry4(csr.get(), 11, &general, 1), sparse_not_supported);
  EXPECT_EQ(qor_sparse_set_lu_smoother_hint_i4_ry4(csr.get(), 10, &general, 1), sparse_ok);
}

// y = op(A) x, as the core forms it with whatever was prepared.
template<class T, class Int> dense<T> product(const sample<T, Int>& a, int32_t operation, const dense<T>& x) {
  // The result is as long as op(A) has rows. It starts as NaNs, and beta is zero, so a kernel that
  // read it would spoil the answer.
  dense<T> y(operation == sparse_plain ? a.full.rows : a.full.cols, 1);
  std::fill(y.at.begin(), y.at.end(), not_a_number<T>());
  const T one{1}, zero{};
  EXPECT_EQ(
      (entries_of<T, Int>::mv(a.get(), operation, &whole, as_scalar(one), x.at.data(), as_scalar(zero), y.at.data())),
      sparse_ok);
  return y;
}

TEST(SparseHandle, ForgetsWhatOldValuesHaveGiven) {
  with_all_types([]<class T, class Int> {
    using api = entries_of<T, Int>;
    const int64_t blocks = core::qor_test_blocks_in_use();
    inputs in(9);
    for (const storage& how : {storage{sparse_csr}, storage{sparse_csr, 1}, storage{sparse_csc, 1}}) {
      sample<T, Int> a(in, how, 8, 8, true);
      dense<T> x(8, 1);
      for (T& v : x.at) v = in.next<T>();
      // Only plain rows get hints, because a matrix stored by columns refuses them; optimize and
      // transpose run for both.
      const auto prepare = [&] {
        if (how.format == sparse_csr) {
          for (const int32_t operation : {sparse_plain, sparse_conjugated})
            EXPECT_EQ(api::mv_hint(a.get(), operation, &whole, 5), sparse_ok);
          EXPECT_EQ(api::symgs_hint(a.get(), sparse_plain, &whole, 5), sparse_ok);
        }
        EXPECT_EQ(api::optimize(a.get()), sparse_ok);
        EXPECT_EQ(api::transpose(a.get(), sparse_conjugated), sparse_ok);
      };
      // All three operations are tried each time, since each may be served by something else that
      // was prepared and could be out of date on its own.
      const auto check = [&](const char* when) {
        for (const int32_t operation : {sparse_plain, sparse_transposed, sparse_conjugated})
          expect_near(product(a, operation, x), op(a.full, operation) * x, when);
      };
      prepare();
      check("as created");
      for (const int64_t column : {3, 5}) {  // a diagonal value and another one
        // A value can be set only where an element is stored. If the dense copy has a zero at (3,
        // 5), there may be none, and the step is skipped.
        if (column == 5 && is_zero(a.full(3, 5))) continue;
        const T value = in.next<T>();
        ASSERT_EQ(api::set_value(a.get(), Int(3 + how.base), Int(column + how.base), value), sparse_ok);
        a.full(3, column) = value;
        // What was derived from the old values has to go at once. The product is checked before
        // optimizing again, so that a stale helper can't hide behind a fresh one.
        EXPECT_EQ(a.get()->derived[0], nullptr);
        check("one value later");
        EXPECT_EQ(api::optimize(a.get()), sparse_ok);
        check("and optimized");
      }
      EXPECT_EQ(api::set_value(a.get(), 100, 3, T{}), sparse_invalid);
      if (how.format != sparse_csr) continue;
      auto values = in.vector<T>(a.values.size());
      // A count of 1 doesn't match the number of values, so the call is refused, and refusal must
      // change nothing: the prepared hints stay the same object and products still use the old
      // values.
      const auto* const prepared = a.get()->mv_hints;
      EXPECT_EQ(api::update_values(a.get(), 1, nullptr, nullptr, values.data()), sparse_invalid);
      EXPECT_TRUE(prepared);
      EXPECT_EQ(a.get()->mv_hints, prepared) << "new values were refused";
      check("and refused");
      ASSERT_EQ(api::update_values(a.get(), Int(values.size()), nullptr, nullptr, values.data()), sparse_ok);
      // Replacing all values drops the hints themselves, so prepare has to set them again before
      // the last check.
      EXPECT_EQ(a.get()->hints, nullptr);
      // The dense copy is read back from the handle, because the new values were given in the
      // order in which the elements are stored.
      a.full = contents<T>(a.get());
      check("all values later");
      prepare();
      check("and optimized again");
    }
    EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
  });
}

// Rows with gaps stay the application's own arrays whatever is done with them, and what was prepared for them stays.
TEST(SparseHandle, LeavesRowsWithGapsAlone) {
  with_all_types([]<class T, class Int> {
    using api = entries_of<T, Int>;
    constexpr sparse_matrix_descr symmetric{sparse_symmetric, sparse_lower, sparse_non_unit};
    for (const storage& how :
        {storage{sparse_csr, 1, 1, sparse_by_rows, true}, storage{sparse_bsr, 0, 2, sparse_by_columns, true}}) {
      const bool blocks = how.format == sparse_bsr;
      inputs in(13);
      sample<T, Int> a(in, how, 12, 12, true);
      const sample<T, Int> columns(in, {sparse_csc}, 12, 12);
      const auto multiply = [&](const char* when) {
        dense<T> x(12, 1);
        for (T& v : x.at) v = in.next<T>();
        for (const int32_t operation : {sparse_plain, sparse_transposed, sparse_conjugated})
          expect_near(product(a, operation, x), op(a.full, operation) * x, when);
        // The product of two sparse matrices below is tried for plain rows only.
        if (blocks) return;
        sparse_matrix_handle<Int>* c = nullptr;  // conjugates the values of A where they stand
        ASSERT_EQ(
            api::sp2m(sparse_plain, &whole, columns.get(), sparse_conjugated, &whole, a.get(), 90, &c), sparse_ok);
        expect_near(contents<T>(c), columns.full * op(a.full, sparse_conjugated), when);
        destroy_handle()(c);
      };
      const auto use = [&](sparse_matrix_handle<Int>* matrix) {
        // The copy of the structure keeps the pointers, and these are what is compared afterwards.
        // An operation that closed the gaps and put new arrays in the handle would fail, even with
        // the same contents.
        const sparse_csr_data<Int> before = *matrix->lines();
        sparse_matrix_handle<Int>* c = nullptr;
        // The matrix is both factors at once. The result doesn't matter here and is destroyed;
        // what counts is what the call does to its inputs.
        ASSERT_EQ(api::sypr(sparse_plain, matrix, matrix, &symmetric, &c, 90), sparse_ok);
        destroy_handle()(c);
        ASSERT_EQ(api::convert_bsr(matrix, 2, how.layout, sparse_transposed, &c), sparse_ok);
        destroy_handle()(c);
        const auto& after = *matrix->lines();
        EXPECT_TRUE(after.row_begin == before.row_begin && after.row_end == before.row_end);
        EXPECT_TRUE(after.col_index == before.col_index && after.values == before.values);
      };
      ASSERT_EQ(api::mv_hint(a.get(), sparse_plain, &whole, 5), sparse_ok);
      ASSERT_EQ(api::optimize(a.get()), sparse_ok);
      const auto* const prepared = a.get()->mv_hints;
      use(a.get());
      // Blocks may have nothing prepared for them, so a null pointer is accepted there; for plain
      // rows it would make the next comparison empty.
      EXPECT_TRUE(blocks || prepared);
      EXPECT_EQ(a.get()->mv_hints, prepared);
      multiply("used");

      a.full(3, 3) = in.next<T>();
      ASSERT_EQ(api::set_value(a.get(), Int(3 + how.base), Int(3 + how.base), a.full(3, 3)), sparse_ok);
      // The value has to arrive in the application's own array, and in one place: a count of 0
      // would mean that it went to a copy.
      EXPECT_EQ(std::count_if(a.values.begin(), a.values.end(), [&](T v) { return same(v, a.full(3, 3)); }), 1);
      multiply("one value later");

      sparse_matrix_handle<Int>* made = nullptr;
      ASSERT_EQ(api::copy(a.get(), &whole, &made), sparse_ok);
      const owned_handle<Int> copy(made);
      use(made);
      // Ends are positions in the array, so the places in gaps count as well. With base 1 and a
      // last end of 41, blocks of 1 give 40 values; with base 0 and a last end of 10, blocks of 2
      // give 10 * 4 = 40.
      const Int all = (a.end.back() - how.base) * how.block_size * how.block_size;
      // A count of 0 stands for all values, so both rounds expect the same outcome.
      for (const Int count : {Int(0), all}) {
        for (T& v : a.values) v = in.next<T>();
        // For the first handle the source is the very array that it already uses. The copy takes
        // the same numbers in the same order, so it must have kept the gaps where they were.
        for (auto* matrix : {a.get(), made})
          ASSERT_EQ(api::update_values(matrix, count, nullptr, nullptr, a.values.data()), sparse_ok);
        a.full = contents<T>(a.get());
        EXPECT_TRUE(same(contents<T>(made).at, a.full.at));
        multiply("all values later");
      }
    }
  });
}

// An application that changes a value and prepares its matrix again, for ever.
TEST(SparseHandle, DoesntGrowWithItsHints) {
  using api = entries_of<double, int32_t>;
  inputs in(15);
  for (const storage& how : {storage{sparse_csr}, storage{sparse_bsr, 0, 2}}) {
    const sample<double, int32_t> a(in, how, 8, 8, true);
    int64_t blocks = 0;
    for (int round = 0; round < 4; ++round) {
      // The value differs in each round, so there is always something to throw away and prepare
      // again.
      ASSERT_EQ(api::set_value(a.get(), 2, 2, 3. + round), sparse_ok);
      EXPECT_EQ(api::mv_hint(a.get(), sparse_plain, &whole, 5), sparse_ok);
      EXPECT_EQ(api::mm_hint(a.get(), sparse_plain, &whole, sparse_by_rows, 4, 5), sparse_ok);
      EXPECT_EQ(api::optimize(a.get()), sparse_ok);
      // The first round sets the level. Each later one has to end with as many blocks as the round
      // before, so hints and results that pile up are found at once.
      if (round > 0) { EXPECT_EQ(core::qor_test_blocks_in_use(), blocks) << "round " << round; }
      blocks = core::qor_test_blocks_in_use();
      // Hints for blocks are accepted, but optimizing them links no result for products with a
      // vector.
      EXPECT_EQ(a.get()->mv_hints != nullptr, how.format == sparse_csr);
    }
  }
}

TEST(SparseHandle, SetsValuesInsideBlocks) {
  inputs in;
  for (const int32_t layout : {sparse_by_rows, sparse_by_columns}) {
    sample<double, int64_t> a(in, {sparse_bsr, 1, 2, layout}, 6, 6, true);
    // Counted from 1, row 4 and column 3 are (3, 2) from 0. With blocks of 2 that is block (1, 1),
    // row 1 and column 0 inside it: place 2 by rows and place 1 by columns.
    ASSERT_EQ(qor_sparse_d_set_value_i8_ry4(a.get(), 4, 3, 5.), sparse_ok);
    a.full(3, 2) = 5;
    EXPECT_TRUE(same(contents<double>(a.get()).at, a.full.at));
    // With base 1 column 0 lies outside the matrix. The call below it fails because the handle
    // holds doubles and the function sets floats.
    EXPECT_EQ(qor_sparse_d_set_value_i8_ry4(a.get(), 4, 0, 5.), sparse_invalid);
    EXPECT_EQ(qor_sparse_s_set_value_i8_ry4(a.get(), 4, 3, 5.f), sparse_invalid);
  }
}

TEST(SparseHandle, HasSettings) {
  int64_t settings[128];
  EXPECT_EQ(qor_sparse_ee_init_i8_ry4(nullptr), sparse_invalid);
  EXPECT_EQ(qor_sparse_ee_init_i8_ry4(settings), sparse_ok);
  // The array starts out uninitialized, so the zero in its last place shows that it is filled to
  // the end.
  EXPECT_TRUE(settings[1] == 6 && settings[5] == 512 && settings[6] == 1 && settings[127] == 0);
  inputs in;
  const sample<float, int64_t> a(in, {sparse_csr}, 3, 3);
  EXPECT_EQ(qor_sparse_set_memory_hint_i8_ry4(a.get(), 80), sparse_ok);
  EXPECT_EQ(qor_sparse_set_memory_hint_i8_ry4(a.get(), 82), sparse_invalid);
  // The refused hint must not replace the one that was accepted before it.
  EXPECT_EQ(a.get()->memory_hint, 80);
  EXPECT_EQ(qor_sparse_set_verbose_mode_i4_ry4(1), sparse_not_supported);
  EXPECT_EQ(qor_sparse_get_error_info_i8_ry4(a.get(), settings), sparse_ok);
}

}  // namespace
}  // namespace qor
