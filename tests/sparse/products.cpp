// Products of handles in one call and in stages, by one thread and by several, against dense products; then the kernels
// that form their rows.
#include <functional>
#include <map>

#include "awkward_matrix.h"
#include "handles.h"

namespace qor {
namespace {

using namespace test;

// Multiplies random sparse matrices through the handle entries and holds the results against
// products of their dense copies, then runs the row kernels directly on plain arrays. For the
// handle tests, sample supplies operands, check_stages takes a call through its stages, contents
// reads the result and expect_near compares. Other tests pass operands that don't fit, results
// that are only begun, or refuse one allocation after another. The thread count is shared by all
// tests, so by_threads puts it back to 1.
constexpr sparse_matrix_descr general{sparse_general, sparse_upper, sparse_non_unit};

// check runs twice. Inputs captured by reference go on drawing, so the second run sees other
// matrices than the first.
template<class Check> void by_threads(const Check& check) {
  for (const int32_t threads : {1, 4}) {
    core::qor_test_set_threads(threads);
    check();
  }
  core::qor_test_set_threads(1);
}

// The product of a call in one stage, then in every order of stages.
template<class T, class Int, class Call, class Check> void check_stages(const Call& call, const Check& check) {
  // c starts as null and is handed from stage to stage, so a later stage continues what an earlier
  // one began. The handle gets its owner only after the last stage, when the pointer is final.
  const auto run = [&](std::initializer_list<int32_t> stages) {
    sparse_matrix_handle<Int>* c = nullptr;
    for (const int32_t stage : stages) ASSERT_EQ(call(stage, &c), sparse_ok) << "stage " << stage;
    const owned_handle<Int> result(c);
    check(*c);
  };
  // 90, 91 and 93 can start from a null handle; 92 and 94 need one that was begun. After 91 the
  // result has no columns yet, and 92 after 90 forms the values of a complete result again.
  run({90});
  run({91, 92});
  run({93, 92});
  run({90, 92});
  run({91, 94, 92});
  run({90, 94, 92});
}

TEST(SparseProducts, MultiplyHandles) {
  with_all_types([]<class T, class Int> {
    using api = entries_of<T, Int>;
    inputs in(17);
    // Counted before any operand exists and compared after all are gone, so whatever operands keep
    // for later products has to go with them.
    const int64_t blocks = core::qor_test_blocks_in_use();
    by_threads([&] {
      for (const int32_t a_format : {sparse_csr, sparse_csc})
        for (const int32_t b_format : {sparse_csr, sparse_csc})
          for (const int32_t a_op : {sparse_plain, sparse_transposed, sparse_conjugated})
            for (const int32_t b_op : {sparse_plain, sparse_transposed, sparse_conjugated}) {
              // Gaps and the base of b vary along with the operations instead of in loops of their
              // own. The sizes are turned with the operations so that op(a) is 70 by 40 and op(b)
              // 40 by 50 in each case, which makes the product 70 by 50 throughout.
              const bool gaps = a_op == b_op, at = a_op != sparse_plain, bt = b_op != sparse_plain;
              const sample<T, Int> a(in, {a_format, 1, 1, sparse_by_rows, gaps}, at ? 40 : 70, at ? 70 : 40),
                  b(in, {b_format, gaps, 1, sparse_by_rows, gaps}, bt ? 50 : 40, bt ? 40 : 50);
              const auto want = op(a.full, a_op) * op(b.full, b_op);
              const std::string what = "formats " + std::to_string(a_format) + " " + std::to_string(b_format) +
                                       ", operations " + std::to_string(a_op) + " " + std::to_string(b_op);
              check_stages<T, Int>(
                  [&](int32_t stage, auto** c) {
                    return api::sp2m(a_op, &general, a.get(), b_op, &general, b.get(), stage, c);
                  },
                  [&](const auto& c) {
                    // The result takes its format from the first operand and its base from the
                    // second: a counts from 1, b from 1 only when gaps is true.
                    EXPECT_EQ(c.format, a_format);
                    EXPECT_EQ(c.lines()->index_base, gaps);
                    expect_near(contents<T>(&c), want, what);
                  });
              // The dense entry applies an operation to its first operand only, so b has to be
              // plain for want to fit.
              if (b_op != sparse_plain) continue;
              // dense keeps its elements by rows, so a result by columns goes into a matrix of the
              // turned shape: element (i, j) lies at j * 70 + i, which is (j, i) of columns.
              // Turning it back gives the product. NaN beforehand reveals elements that were never
              // written.
              dense<T> rows(70, 50), columns(50, 70);
              std::fill(rows.at.begin(), rows.at.end(), not_a_number<T>());
              columns.at = rows.at;
              EXPECT_EQ(api::into_dense(a_op, a.get(), b.get(), sparse_by_rows, rows.at.data(), 50), sparse_ok);
              EXPECT_EQ(api::into_dense(a_op, a.get(), b.get(), sparse_by_columns, columns.at.data(), 70), sparse_ok);
              expect_near(rows, want, what + ", into rows");
              expect_near(op(columns, sparse_transposed), want, what + ", into columns");
            }
    });
    EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
  });
}

// Takes a copy and clears what lies below the diagonal. The matrix must be square, or the inner
// loop could leave a row.
template<class T> dense<T> upper(dense<T> a) {
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t j = 0; j < i; ++j) a(i, j) = T{};
  return a;
}

TEST(SparseProducts, SymmetricProductsFormTheUpperTriangle) {
  with_all_types([]<class T, class Int> {
    using api = entries_of<T, Int>;
    inputs in(19);
    // The operation that makes the adjoint; for real types that is the plain transpose.
    constexpr int32_t turned = is_complex<T> ? sparse_conjugated : sparse_transposed;
    by_threads([&] {
      for (const int32_t operation : {sparse_plain, sparse_transposed, sparse_conjugated}) {
        const int64_t order = 60, inner = 35;
        const bool plain = operation == sparse_plain;
        // Shaped so that left is 60 by 35 for each operation, and the result is of order 60.
        sample<T, Int> a(in, {sparse_csr, plain}, plain ? order : inner, plain ? inner : order);
        // For complex types sparse_transposed is expected to give the same as sparse_conjugated:
        // both use the adjoint of a.
        const auto left = op(a.full, plain ? operation : turned);
        sparse_matrix_handle<Int>* c = nullptr;
        ASSERT_EQ(api::syrk(operation, a.get(), &c), sparse_ok);
        expect_near(contents<T>(c), upper(left * op(left, turned)), "rank k");
        destroy_handle()(c);

        for (const int32_t type : {sparse_symmetric, sparse_hermitian})
          for (const int32_t mode : {sparse_lower, sparse_upper}) {
            const sample<T, Int> b(in, {sparse_csr, 1, 1, sparse_by_rows, mode == sparse_lower}, inner, inner, true);
            // b has random entries on both sides of its diagonal. The side that the descriptor
            // doesn't name is replaced here by the mirror of the other, so a call that reads it
            // gets a wrong product. The diagonal stays as stored, even for a Hermitian descriptor.
            dense<T> middle = b.full;
            for (int64_t i = 0; i < inner; ++i)
              for (int64_t j = 0; j < inner; ++j)
                if (mode == sparse_lower ? j > i : j < i)
                  middle(i, j) = type == sparse_hermitian ? conj(b.full(j, i)) : b.full(j, i);
            const sparse_matrix_descr descr{type, mode, sparse_non_unit};
            check_stages<T, Int>(
                [&](int32_t stage, auto** c) { return api::sypr(operation, a.get(), b.get(), &descr, c, stage); },
                [&](const auto& c) {
                  // The base comes from the middle matrix, which counts from 1, and not from a,
                  // whose base changes with the operation.
                  EXPECT_EQ(c.lines()->index_base, 1);
                  expect_near(contents<T>(&c), upper(left * middle * op(left, turned)), "triple product");
                });
          }
      }
    });
  });
}

// Rows that repeat columns, in no order: nothing that products derive from them may rely on either.
TEST(SparseProducts, TakeAwkwardOperands) {
  inputs in(23);
  for (const int32_t operation : {sparse_plain, sparse_transposed}) {
    awkward_matrix<double, int32_t> a(in, 30, 12, 1);
    sparse_matrix_handle<int32_t>* made = nullptr;
    ASSERT_EQ(qor_sparse_d_create_csr_i4_ry4(
                  &made, 1, 30, 12, a.begin.data(), a.end.data(), a.columns.data(), a.values.data()),
        sparse_ok);
    const owned_handle<int32_t> handle(made);
    // contents sums entries that share a place, so the dense copy is the matrix that the repeated
    // columns stand for.
    const auto left = op(contents<double>(made), operation);
    sparse_matrix_handle<int32_t>* c = nullptr;
    ASSERT_EQ(qor_sparse_syrk_i4_ry4(operation, made, &c), sparse_ok);
    expect_near(contents<double>(c), upper(left * op(left, sparse_transposed)), "rank k");
    destroy_handle()(c);
    // The second operation is the opposite of the first: 11 for 10, and 11 - 1 = 10 for 11. So one
    // handle is both operands, and the product is left times its transpose.
    ASSERT_EQ(qor_sparse_sp2m_i4_ry4(
                  operation, &general, made, sparse_transposed - (operation == 11), &general, made, 90, &c),
        sparse_ok);
    expect_near(contents<double>(c), left * op(left, sparse_transposed), "with itself");
    destroy_handle()(c);
  }
}

TEST(SparseProducts, RefuseWhatDoesntFit) {
  using api = entries_of<double, int32_t>;
  inputs in;
  const sample<double, int32_t> a(in, {sparse_csr}, 4, 6), b(in, {sparse_csr}, 6, 4), s(in, {sparse_csr}, 6, 6, true),
      coo(in, {sparse_coo}, 6, 4);
  const sample<float, int32_t> single(in, {sparse_csr}, 6, 4);
  const sparse_matrix_descr triangle{sparse_triangular, sparse_upper, sparse_non_unit},
      symmetric{sparse_symmetric, sparse_upper, sparse_non_unit}, identity{sparse_diagonal, 0, sparse_unit};
  sparse_matrix_handle<int32_t>* c = nullptr;
  // Each call writes through the same c, so the order of the checks matters: c must be null
  // wherever a new result is asked for, and still null after the refusals.
  const auto sp2m = [&](const auto& x, const auto& y, int32_t stage = 90, const sparse_matrix_descr& descr = general) {
    return api::sp2m(10, &descr, x.get(), 10, &general, y.get(), stage, &c);
  };
  // Stage 92 completes a result, and there is none yet.
  EXPECT_EQ(sp2m(a, b, 92), sparse_not_initialized);
  // Inner sizes 6 and 4 don't match.
  EXPECT_EQ(sp2m(a, a), sparse_invalid);
  EXPECT_EQ(sp2m(a, coo), sparse_not_supported);
  EXPECT_EQ(sp2m(a, b, 90, triangle), sparse_not_supported);
  // The handle's type names only the index width, so a mix of value types compiles and has to be
  // refused when the call runs.
  EXPECT_EQ(sp2m(a, single), sparse_invalid);
  EXPECT_EQ(c, nullptr);
  // Only borrowed from s, which still owns it; c goes back to null before anything could destroy
  // it here. The product of a and b is 4 by 4 and fails on size; s times s is 6 by 6 and fails on
  // the arrays.
  c = s.get();  // neither of this size nor with arrays of its own
  EXPECT_EQ(sp2m(a, b, 92), sparse_invalid);
  EXPECT_EQ(sp2m(s, s, 94), sparse_invalid);
  c = nullptr;
  // A null matrix in the middle is accepted only with the identity descriptor, and even then not
  // for stage 93.
  EXPECT_EQ(api::sypr(10, a.get(), nullptr, &symmetric, &c, 90), sparse_not_initialized);
  EXPECT_EQ(api::sypr(10, a.get(), s.get(), &triangle, &c, 90), sparse_not_supported);
  EXPECT_EQ(api::sypr(10, a.get(), a.get(), &symmetric, &c, 90), sparse_invalid);
  EXPECT_EQ(api::sypr(10, a.get(), nullptr, &identity, &c, 93), sparse_not_supported);
  ASSERT_EQ(api::sypr(10, a.get(), nullptr, &identity, &c, 90), sparse_ok);
  // With the identity between, the triple product is a times its transpose, 4 by 4.
  expect_near(contents<double>(c), upper(a.full * op(a.full, 11)), "the identity between");
  destroy_handle()(c);
}

// A result that another product has begun, with blocks of another size or as many entries in other rows, has no room
// for this one.
TEST(SparseProducts, OnlyCompleteWhatTheyHaveBegun) {
  using api = entries_of<double, int32_t>;
  inputs in(28);
  const sparse_matrix_descr symmetric{sparse_symmetric, sparse_lower, sparse_non_unit};
  for (const int32_t size : {1, 2}) {
    // 24 rows in blocks of 3 make 8 rows of blocks, as many as begun_with has for either size. So
    // a comparison of the number of rows of blocks alone wouldn't tell the two apart.
    const storage how{size == 1 ? sparse_csr : sparse_bsr, 0, size}, larger{sparse_bsr, 0, 3};
    const sample<double, int32_t> begun_with(in, how, 8 * size, 8 * size, true),
        larger_blocks(in, larger, 24, 24, true);
    sample<double, int32_t> other(in, how, 8 * size, 8 * size, true);
    // Leaves only the diagonal blocks, so the product has entries in diagonal blocks alone. The
    // handle has to be stored again for that to count.
    for (int64_t i = 0; i < other.full.rows; ++i)
      for (int64_t j = 0; j < other.full.cols; ++j)
        if (i / size != j / size) other.full(i, j) = 0;
    other.store();
    for (const bool triple : {false, true})
      for (const int32_t first : {90, 91, 93})
        for (const int32_t second : {92, 94})
          for (const auto* a : {&std::as_const(other), &larger_blocks}) {
            // The same operands serve as both factors, or as the outer and the middle matrix, so
            // one lambda covers both entries with the stage in its last argument.
            const auto multiply = [&](const auto& x, int32_t stage, auto** c) {
              return triple ? api::sypr(10, x.get(), x.get(), &symmetric, c, stage)
                            : api::sp2m(10, &general, x.get(), 10, &general, x.get(), stage, c);
            };
            sparse_matrix_handle<int32_t>* c = nullptr;
            ASSERT_EQ(multiply(begun_with, first, &c), sparse_ok);
            const owned_handle<int32_t> result(c);
            EXPECT_EQ(multiply(*a, second, &c), sparse_invalid) << first << ' ' << second << ' ' << size;
            // A refused call must leave the begun result as it was: the operands that began it can
            // still complete it.
            ASSERT_EQ(multiply(begun_with, 92, &c), sparse_ok);
          }
  }
}

// Of a result that is only begun nobody knows the columns.
TEST(SparseProducts, AreNoOperandsBeforeTheyHaveColumns) {
  using api = entries_of<cdouble, int32_t>;
  inputs in(30);
  const sparse_matrix_descr symmetric{sparse_symmetric, sparse_lower, sparse_non_unit};
  for (const storage& how : {storage{sparse_csr}, storage{sparse_bsr, 0, 2}}) {
    sample<cdouble, int32_t> a(in, how, 8, 8, true);
    sparse_matrix_handle<int32_t>*begun = nullptr, *c = nullptr;
    // Stage 91 stops before the columns are known, which is the state that all calls below have to
    // notice.
    ASSERT_EQ(api::sp2m(10, &general, a.get(), 10, &general, a.get(), 91, &begun), sparse_ok);
    const owned_handle<int32_t> result(begun);
    std::vector<cdouble> values(256);
    for (const int32_t operation : {sparse_plain, sparse_transposed, sparse_conjugated}) {
      EXPECT_EQ(api::sp2m(operation, &general, begun, 10, &general, a.get(), 90, &c), sparse_internal);
      EXPECT_EQ(api::sp2m(10, &general, a.get(), operation, &general, begun, 93, &c), sparse_internal);
      EXPECT_EQ(api::into_dense(operation, begun, a.get(), sparse_by_rows, values.data(), 8), sparse_internal);
      EXPECT_EQ(api::convert_csr(begun, operation, &c), sparse_internal);
      EXPECT_EQ(api::convert_bsr(begun, 2, sparse_by_rows, operation, &c), sparse_internal);
      // A hint only notes a wish and is accepted even now; optimize, which would need the columns,
      // is what fails further down.
      EXPECT_EQ(api::mv_hint(begun, operation, &general, 3), sparse_ok);
    }
    EXPECT_EQ(api::syrk(sparse_plain, begun, &c), sparse_internal);
    EXPECT_EQ(api::sypr(sparse_plain, a.get(), begun, &symmetric, &c, 90), sparse_internal);
    EXPECT_EQ(api::copy(begun, &general, &c), sparse_internal);
    EXPECT_EQ(api::optimize(begun), sparse_internal);
    EXPECT_EQ(api::set_value(begun, 0, 0, {}), sparse_internal);
    EXPECT_EQ(api::update_values(begun, 0, nullptr, nullptr, values.data()), sparse_internal);
    // None of the refused calls may have made a handle.
    EXPECT_EQ(c, nullptr);
  }
}

TEST(SparseProducts, GiveAllMemoryBackWhenARequestFails) {
  using api = entries_of<cdouble, int32_t>;
  inputs in(29);
  const sample<cdouble, int32_t> a(in, {sparse_csr}, 20, 30), b(in, {sparse_csc}, 20, 30),
      s(in, {sparse_csr}, 30, 30, true);
  const sparse_matrix_descr hermitian{sparse_hermitian, sparse_upper, sparse_non_unit};
  const auto multiply = [&](auto** c) { return api::sp2m(10, &general, a.get(), 12, &general, b.get(), 90, c); };
  const auto triple = [&](auto** c) { return api::sypr(10, a.get(), s.get(), &hermitian, c, 90); };
  // These first runs let the operands build what they keep. Without them that memory would count
  // as blocks left behind by the refused calls.
  sparse_matrix_handle<int32_t>* first = nullptr;  // what operands keep is there from then on
  ASSERT_EQ(multiply(&first), sparse_ok);
  destroy_handle()(first);
  ASSERT_EQ(triple(&first), sparse_ok);
  destroy_handle()(first);
  // Stops at the first request that the call no longer makes, and checks after each refusal that
  // the blocks are back to their former number.
  refuse_each_request<int32_t>(multiply);
  refuse_each_request<int32_t>(triple);
  refuse_each_request<int32_t>([&](auto** c) { return api::syrk(10, a.get(), c); });
}

// Matrices that nothing was derived from yet: transpositions and optimizers fail too.
// Whatever stays behind goes with the handles.
TEST(SparseProducts, SurviveEveryRefusedRequest) {
  using api = entries_of<cfloat, int64_t>;
  const sparse_matrix_descr hermitian{sparse_hermitian, sparse_lower, sparse_non_unit};
  // Room for 30 by 30 elements with a leading dimension of 30; the contents aren't looked at, only
  // the status is.
  std::vector<cfloat> dense_c(900);
  // Made anew for each attempt, from the same seed, so each refusal meets equal matrices that have
  // derived nothing yet. The members draw from in, which must therefore come first.
  struct operands {
    inputs in{43};
    sample<cfloat, int64_t> a{in, {sparse_csr, 1, 1, sparse_by_rows, true}, 30, 30, true},
        b{in, {sparse_csc, 1, 1, sparse_by_rows, true}, 30, 30},
        s{in, {sparse_csr, 0, 1, sparse_by_rows, true}, 30, 30, true};
    sparse_matrix_handle<int64_t>* c = nullptr;
    // Runs before the samples are destroyed, so the result goes while its operands still exist.
    ~operands() {
      if (c) destroy_handle()(c);
    }
  };
  const struct {
    const char* name;
    std::function<int32_t(operands&)> call;
  } calls[] = {
      {"sp2m", [&](operands& o) { return api::sp2m(12, &general, o.a.get(), 12, &general, o.b.get(), 90, &o.c); }},
      {"sypr", [&](operands& o) { return api::sypr(11, o.a.get(), o.s.get(), &hermitian, &o.c, 90); }},
      {"syrk", [&](operands& o) { return api::syrk(10, o.a.get(), &o.c); }},
      {"spmmd", [&](operands& o) { return api::into_dense(12, o.a.get(), o.b.get(), 101, dense_c.data(), 30); }},
      {"optimize", [&](operands& o) {
         // The answers to the hints are ignored, as the refused request may be one of theirs;
         // optimize then works with the hints that were accepted.
         api::mv_hint(o.a.get(), 12, &general, 1), api::symgs_hint(o.a.get(), 10, &general, 1);
         return api::optimize(o.a.get());
       }}};
  // reached starts at nth so that the first round runs; the loop ends with the first attempt that
  // made fewer than nth requests.
  for (const auto& [name, call] : calls)
    for (int64_t nth = 1, reached = nth; reached >= nth; ++nth) {
      const int64_t blocks = core::qor_test_blocks_in_use();
      {
        operands o;
        // Taken after the operands are built, so that nth counts only requests of the call itself.
        const int64_t requests = core::qor_test_allocations();
        core::qor_test_fail_allocation(nth);
        const int32_t status = call(o);
        core::qor_test_fail_allocation(0);
        reached = core::qor_test_allocations() - requests;
        // No memory is an accepted answer throughout. Otherwise an attempt without a refusal must
        // succeed; a refused request inside a product may also surface as sparse_internal, and
        // optimize may go on without the record and report success.
        EXPECT_TRUE(status == sparse_no_memory ||
                    status == (reached < nth || name == std::string("optimize") ? sparse_ok : sparse_internal))
            << name << ", request " << nth << ": " << status;
      }
      // The inner scope has closed, so operands and result are gone and nothing may remain.
      EXPECT_EQ(core::qor_test_blocks_in_use(), blocks) << name << ", request " << nth;
      ASSERT_LT(nth, 200);
    }
}

// The kernels, on rows as they come and with stored numbers from 1.
template<class T, class Int> struct rows_from_1 {
  // Only a reference and pointers into the matrix, which therefore has to outlive this.
  const awkward_matrix<T, Int>& a;
  // Columns and values are moved back by one, so a stored position can be used as it is: a row
  // that begins at 1 finds its first entry at columns[1].
  const Int *begin = a.begin.data(), *end = a.end.data(), *columns = a.column_array() - 1;
  const T* values = a.value_array() - 1;
};

template<class T, class Int, class Count, class Fill, class Columns, class Values>
void check_row_kernels(const Count& count, const Fill& fill, const Columns& fill_columns, const Values& fill_values) {
  inputs in(31);
  constexpr int64_t m = 25, k = 14, n = 20;
  const awkward_matrix<T, Int> left(in, m, k, 1), right(in, k, n, 1);
  const rows_from_1<T, Int> a{left}, b{right};
  // Columns count from 1, hence n + 1 marks. The -7 shows whether the kernel writes where it
  // shouldn't.
  std::vector<Int> marker(n + 1, -1), starts(m + 1, -7);
  // Rows from 9 on are counted first and then the others, each with a clean marker, as blocks of
  // rows must not depend on one another. The row pointers of B are moved back by one because the
  // column numbers of A, which pick its rows, begin at 1.
  count(9, m, marker.data(), a.begin, a.end, a.values, a.columns, b.begin - 1, b.end - 1, b.columns, starts.data());
  std::fill(marker.begin(), marker.end(), -1);
  count(0, 9, marker.data(), a.begin, a.end, a.values, a.columns, b.begin - 1, b.end - 1, b.columns, starts.data());
  // The count of row r goes to starts[r + 1], so the first element stays untouched. The loop then
  // adds up: counts of 3 and 2 become 0, 3, 5.
  EXPECT_EQ(starts[0], -7);
  starts[0] = 0;
  for (int64_t r = 0; r < m; ++r) starts[r + 1] += starts[r];

  // Columns in the order in which they appear; the first row of B comes whole.
  std::vector<Int> want_columns;
  std::vector<T> want_values;
  for (int64_t r = 0; r < m; ++r) {
    std::map<int64_t, size_t> places;
    // For p = 0 repeated columns aren't merged, and places remembers the last one. If the first
    // row of B lists column 4 twice, the result has two entries for it, and later terms of column
    // 4 are added to the second.
    for (size_t p = 0; p < left.row[r].size(); ++p)
      for (const auto& [column, value] : right.row[left.row[r][p].column]) {
        const T term = left.row[r][p].value * value;
        if (p > 0 && places.contains(column)) want_values[places[column]] = want_values[places[column]] + term;
        else {
          places[column] = want_values.size();
          want_columns.push_back(Int(column)), want_values.push_back(term);
        }
      }
    ASSERT_EQ(size_t(starts[r + 1]), want_values.size()) << "row " << r;
  }

  // Rows 7 and up come before rows 0 to 6, and the last range is empty: starts alone says where a
  // row goes. The operands count from 1, the result from 0.
  const auto run = [&](const auto& kernel, std::vector<Int>& columns, std::vector<T>& values) {
    for (const auto& [first, last] : {std::pair{7, int(m)}, {0, 7}, {5, 5}})
      kernel(0, 0, first, last, marker.data(), a.begin, a.end, a.values, a.columns, b.begin - 1, b.end - 1, b.columns,
          b.values, 1, 0, starts.data(), values.data(), columns.data());
    // The marker isn't refilled between the ranges, so each kernel has to leave nothing but
    // negative marks.
    for (const Int mark : marker) EXPECT_LT(mark, 0);
  };
  std::vector<Int> columns(want_columns.size(), -1);
  std::vector<T> values(want_values.size(), not_a_number<T>());
  run(fill, columns, values);
  EXPECT_EQ(columns, want_columns);
  // Compared without a tolerance, since want adds the terms in the order in which the kernel meets
  // them.
  EXPECT_TRUE(same(values, want_values));
  // The same result in two passes, first the columns and then the values at the places these
  // columns give, so the columns mustn't be reset in between.
  std::fill(columns.begin(), columns.end(), -1), std::fill(values.begin(), values.end(), not_a_number<T>());
  run(fill_columns, columns, values);
  EXPECT_EQ(columns, want_columns);
  run(fill_values, columns, values);
  EXPECT_TRUE(same(values, want_values));
}
TEST(SparseProducts, RowsKeepTheOrderInWhichColumnsAppear) {
#define CHECK(p, T, w, Int)                                                                                         \
  check_row_kernels<T, Int>(qor_sparse_##p##_csr__g_n_spmm_notr_row_struct_##w##_ry4,                               \
      qor_sparse_##p##_csr__g_n_spmm_notr_row_##w##_ry4, qor_sparse_##p##_csr__g_n_spmm_notr_row_pattern_##w##_ry4, \
      qor_sparse_##p##_csr__g_n_spmm_notr_row_values_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Two terms of -0 in columns of their own: the second one comes from another row of B, and may join a sum that is 0.
template<class T, class Int> void check_signs_of_zeros(const auto&... kernels) {
  // The row of A is two ones; row 0 of B has its term in column 0, row 1 in column 1. c_begins
  // serves both A and the result, as each has one row of two entries.
  const Int begins[] = {0, 1, 2}, columns[] = {0, 1}, c_begins[] = {0, 2};
  const T ones[] = {T{1}, T{1}}, minus[] = {-T{}, -T{}}, term = minus[0] * ones[0];
  // With 0 the second term is stored as it is, -0. With 1 or -3 it is added to a zero, and 0 + -0
  // is +0. The term from the first row of B stays -0 in each case.
  for (const Int from_zero : {0, 1, -3}) {
    // The columns are filled in beforehand because the kernel that forms only values needs them.
    Int marker[] = {-1, -1}, c_columns[] = {0, 1};
    const auto check = [&](const auto& kernel) {
      std::vector<T> c(2, not_a_number<T>());
      kernel(0, from_zero, 0, 1, marker, c_begins, c_begins + 1, ones, columns, begins, begins + 1, columns, minus, 0,
          0, c_begins, c.data(), c_columns);
      EXPECT_TRUE(same(c, std::vector<T>{term, from_zero ? T{} + term : term})) << from_zero;
    };
    (check(kernels), ...);
  }
}
TEST(SparseProducts, SignsOfZeros) {
#define CHECK(p, T, w, Int)     \
  check_signs_of_zeros<T, Int>( \
      qor_sparse_##p##_csr__g_n_spmm_notr_row_##w##_ry4, qor_sparse_##p##_csr__g_n_spmm_notr_row_values_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// A matrix with sorted rows, and its transpose (conjugated on demand) as the right operand of a symmetric product.
template<class T, class Int> struct sorted_rows {
  std::vector<Int> begin, columns;
  std::vector<T> values;
  // Numbers count from 1, and begin has one more element than there are rows. A first row of two
  // entries and an empty second one give 1, 3, 3.
  explicit sorted_rows(const dense<T>& a) : begin{1} {
    for (int64_t i = 0; i < a.rows; ++i) {
      for (int64_t j = 0; j < a.cols; ++j)
        if (!is_zero(a(i, j))) columns.push_back(Int(j + 1)), values.push_back(a(i, j));
      begin.push_back(Int(columns.size() + 1));
    }
  }
};
// Five arguments: the base, values, columns, row begins and row ends, the ends being the begins
// moved on by one. x appears several times, so it should be a plain name.
#define STORED(x) 1, (x).values.data(), (x).columns.data(), (x).begin.data(), (x).begin.data() + 1

template<class T> dense<T> random_matrix(inputs& in, int64_t rows, int64_t cols) {
  dense<T> a(rows, cols);
  for (T& v : a.at)
    if (in.integer(0, 2) == 0) v = in.next<T>();
  return a;
}

// The same element in either layout, so check_dense needs only one body of loops for both.
template<class T, bool ByRows> T& element(std::vector<T>& c, int64_t ld, int64_t i, int64_t j) {
  return c[ByRows ? i * ld + j : i + j * ld];
}

// Columns that begin a multiple of 512 bytes apart are formed in strips: of many rows, of a few, of one.
TEST(SparseProducts, StripsOfDenseColumnsChangeNoBit) {
  inputs in(47);
  constexpr int64_t rows = 70;
  by_threads([&] {
    // The number of columns changes how many strips there are, while the 70 rows stay the same.
    for (const int64_t cols : {5, 500, 3000}) {
      const sorted_rows<double, int64_t> a(random_matrix<double>(in, rows, 9)), b(random_matrix<double>(in, 9, cols));
      const auto old = in.vector<double>(rows * cols);
      // Forms the product over equal old values with the given distance between columns, then
      // gathers the rows without the padding, so results of different distances can be compared.
      // 128 doubles are 1024 bytes, a multiple of 512; 129 are 1032 and aren't.
      const auto product = [&](int64_t ldc) {
        std::vector<double> c(ldc * cols), all(rows * cols);
        for (int64_t j = 0; j < cols; ++j) std::copy_n(&old[j * rows], rows, &c[j * ldc]);
        EXPECT_EQ(
            qor_sparse_d_csr_ng_n_spmmd_i8(rows, cols, STORED(a), STORED(b), c.data(), sparse_by_columns, ldc, .3, .7),
            sparse_ok);
        for (int64_t j = 0; j < cols; ++j) std::copy_n(&c[j * ldc], rows, &all[j * rows]);
        return all;
      };
      EXPECT_TRUE(same(product(128), product(129))) << cols << " columns";
    }
  });
}

// Dense results: only the upper triangle of B is read, only that of C is written, unless said otherwise.
template<class T, class Int, bool ByRows, class Triple, class RankK, class Scaled, class Turned, class TurnedScaled>
void check_dense(const Triple& triple, const RankK& rank_k, const Scaled& scaled, const Turned& turned,
    const TurnedScaled& turned_scaled) {
  inputs in(37);
  // ld exceeds both orders, so writes past the end of a row or column land in elements that are
  // checked.
  constexpr int64_t n = 13, m = 9, ld = 15;
  constexpr int32_t adjoint = is_complex<T> ? sparse_conjugated : sparse_transposed;
  const auto a = random_matrix<T>(in, n, m);
  const auto t = op(a, sparse_transposed);
  const sorted_rows<T, Int> rows(a), columns(t);
  dense<T> b(m, m);
  // NaN outside the upper triangle, so a kernel that reads the lower one or the padding spoils its
  // result.
  std::vector<T> b_stored(ld * ld, not_a_number<T>());
  // b is the full Hermitian matrix that the stored triangle stands for. On the diagonal both
  // copies get the same number, which may have an imaginary part, so kernels must take it as
  // stored.
  for (int64_t i = 0; i < m; ++i)
    for (int64_t j = i; j < m; ++j)
      b(i, j) = in.next<T>(), b(j, i) = conj(b(i, j)), element<T, ByRows>(b_stored, ld, i, j) = b(i, j);
  for (int64_t i = 0; i < m; ++i) b(i, i) = element<T, ByRows>(b_stored, ld, i, i);

  for (const T beta : {T{}, T{2}, in.next<T>()}) {
    const T alpha = in.next<T>();
    const auto before = in.vector<T>(ld * ld);
    // Every kernel starts from its own copy of the same old values. order is that of the result,
    // factor scales the product, and keeps_rest demands that the lower triangle is left alone.
    const auto check = [&](const char* what, int64_t order, const dense<T>& product, T factor, bool keeps_rest,
                           const auto& run) {
      auto c = before;
      run(c.data());
      for (int64_t i = 0; i < ld; ++i)
        for (int64_t j = 0; j < ld; ++j) {
          const T got = element<T, ByRows>(c, ld, i, j),
                  was = element<T, ByRows>(const_cast<std::vector<T>&>(before), ld, i, j);
          // Inside the upper triangle the old value counts with beta. Outside it the padding must
          // be unchanged in any case, the lower triangle only where keeps_rest says so; the
          // transposed kernels may write there.
          if (i <= j && j < order) {
            ASSERT_LE(magnitude(got - (beta * was + factor * product(i, j))), 50 * epsilon<T>) << what;
          } else if (keeps_rest || std::max(i, j) >= order) {
            ASSERT_TRUE(same(got, was)) << what << ' ' << i << ' ' << j;
          }
        }
    };
    std::vector<T> work(m);
    check("triple", n, a * b * op(a, adjoint), alpha, true, [&](T* c) {
      triple(0, n, n, m, STORED(rows), b_stored.data(), ld, as_scalar(alpha), as_scalar(beta), c, ld, work.data());
    });
    std::vector<Int> cursor(m);
    check("rank k", n, a * t, T{1}, true,
        [&](T* c) { rank_k(0, n, n, STORED(rows), STORED(columns), cursor.data(), as_scalar(beta), c, ld); });
    // The kernel before may have moved the cursors, so they start from zero again.
    std::fill(cursor.begin(), cursor.end(), 0);
    check("rank k, scaled", n, a * t, alpha, true, [&](T* c) {
      scaled(0, n, n, STORED(rows), STORED(columns), cursor.data(), as_scalar(alpha), as_scalar(beta), c, ld);
    });
    // Here the result is of order m, as the adjoint of a is multiplied by a.
    check("transposed", m, op(a, adjoint) * a, T{1}, false,
        [&](T* c) { turned(0, n, m, STORED(rows), as_scalar(beta), c, ld); });
    check("transposed, scaled", m, op(a, adjoint) * a, alpha, false,
        [&](T* c) { turned_scaled(0, n, m, STORED(rows), as_scalar(alpha), as_scalar(beta), c, ld); });
  }
}
TEST(SparseProducts, SymmetricKernelsFillDenseTriangles) {
#define CHECK_LAYOUT(p, T, w, Int, letter, by_rows)                                      \
  check_dense<T, Int, by_rows>(qor_sparse_##p##_csr__g_n_syprd_##letter##_ker_##w##_ry4, \
      qor_sparse_##p##_csr__g_n_syrkd_##letter##_ker_##w##_ry4,                          \
      qor_sparse_##p##_csr__g_n_syrkd_alf_##letter##_ker_##w##_ry4,                      \
      qor_sparse_##p##_csr__g_t_syrkd_##letter##_ker_##w##_ry4,                          \
      qor_sparse_##p##_csr__g_t_syrkd_alf_##letter##_ker_##w##_ry4);
#define CHECK(p, T, w, Int) CHECK_LAYOUT(p, T, w, Int, c, true) CHECK_LAYOUT(p, T, w, Int, f, false)
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
#undef CHECK_LAYOUT
}

TEST(SparseProducts, SinglePrecisionRoundsSomeSumsOnce) {
  // The square of a is 1 + 2^-11 + 2^-24, which doesn't fit a float: near 1 these lie 2^-23 apart.
  const float small = 0x1p-12f, a[] = {1 + small};
  const int32_t column[] = {0}, begin[] = {0, 1};
  float c = 0x1p-23f;
  // Rounded once: with 2^-23 added, the exact sum is 1 + 2^-11 + 1.5 * 2^-23, halfway between two
  // floats, and the even one is 1 + 2^-11 + 2^-22.
  qor_sparse_s_csr__g_t_syrkd_c_ker_i4_ry4(0, 1, 1, 0, a, column, begin, begin + 1, 1, &c, 1);
  EXPECT_EQ(c, 1 + 0x1p-11f + 0x1p-22f);
  c = 0x1p-23f;
  int32_t cursor = 0;
  // Rounded twice: the square alone is halfway too and becomes 1 + 2^-11, and adding 2^-23 is then
  // exact.
  qor_sparse_s_csr__g_n_syrkd_c_ker_i4_ry4(
      0, 1, 1, 0, a, column, begin, begin + 1, 0, a, column, begin, begin + 1, &cursor, 1, &c, 1);
  EXPECT_EQ(c, 1 + 0x1p-11f + 0x1p-23f);
}

// Sums of rows: blocks of both layouts, every base.
template<class T, class Int, class Sorted, class Unsorted>
void check_sums(const Sorted& sorted, const Unsorted& unsorted) {
  inputs in(41);
  constexpr Int cols = 12;
  for (const Int size : {1, 2, 3})
    for (Int flags = 0; flags < 8; ++flags) {
      // The bits of flags are the layout of A, that of B, and the base of A. Flags 5 means A by
      // columns, B by rows and base 1. The result is by columns only if both operands are.
      const Int a_layout = flags & 1, b_layout = flags >> 1 & 1, c_layout = a_layout & b_layout, base = flags >> 2;
      const auto row = [&] {
        std::map<Int, std::vector<T>> blocks;  // by rows
        for (Int j = 0; j < cols; ++j)
          if (in.integer(0, 1)) blocks[j] = in.vector<T>(size * size);
        return blocks;
      };
      // Turns a place in a stored block into the place by rows: for blocks of 3 by columns, place
      // 1 is row 1, column 0, which is 3. For square blocks this is its own inverse, so it serves
      // for reading results back too.
      const auto place = [&](Int k, Int layout) { return layout ? k % size * size + k / size : k; };
      // Appends to both vectors and doesn't clear them; the map yields the columns in rising
      // order.
      const auto store = [&](const auto& blocks, Int layout, Int base, auto& columns, auto& values) {
        for (const auto& [column, block] : blocks) {
          columns.push_back(column + base);
          for (Int k = 0; k < size * size; ++k) values.push_back(block[place(k, layout)]);
        }
      };
      const auto a = row(), b = row();
      const T alpha = in.next<T>();
      std::vector<Int> a_columns, b_columns, want_columns;
      std::vector<T> a_values, b_values, want_values;
      store(a, a_layout, base, a_columns, a_values), store(b, b_layout, 1, b_columns, b_values);
      auto sum = b;
      // sum starts as B. Where B has no block, sum[column] creates an empty one that takes the
      // scaled values alone, without adding them to a zero.
      for (const auto& [column, block] : a) {
        auto& to = sum[column];
        for (size_t k = 0; k < block.size(); ++k)
          if (b.contains(column)) to[k] = alpha * block[k] + to[k];
          else to.push_back(alpha * block[k]);
      }
      store(sum, c_layout, 0, want_columns, want_values);
      std::vector<Int> columns(want_columns.size()), marker(cols);
      std::vector<T> values(want_values.size());
      // A's row claims to begin at 5 though its arrays are passed from their first entry, so a
      // kernel may use only the difference between end and begin.
      const Int a_end = Int(a_columns.size() + 5), b_end = Int(b_columns.size()), five = 5, zero = 0;
      sorted(size, cols, base, 1, 0, a_layout, b_layout, c_layout, &five, &a_end, a_columns.data(), a_values.data(),
          &zero, &b_end, b_columns.data(), b_values.data(), columns.data(), values.data(), as_scalar(alpha));
      EXPECT_EQ(columns, want_columns);
      EXPECT_TRUE(same(values, want_values)) << "blocks of " << size << ", layouts " << a_layout << b_layout;

      unsorted(size, cols, base, 1, 0, a_layout, b_layout, c_layout, &five, &a_end, a_columns.data(), a_values.data(),
          &zero, &b_end, b_columns.data(), b_values.data(), columns.data(), values.data(), as_scalar(alpha),
          marker.data());
      // The marker comes in as zeros and has to be handed back that way, ready for the next row.
      EXPECT_EQ(marker, std::vector<Int>(cols));
      // Sorts the entries by column, so the comparison doesn't depend on their order. A column
      // that occurred twice would collect too many values and fail.
      std::map<Int, std::vector<T>> found;
      for (size_t k = 0; k < columns.size(); ++k) {
        if (k < a.size()) { EXPECT_EQ(columns[k], a_columns[k] - base) << "A's entries come first"; }
        for (Int i = 0; i < size * size; ++i) found[columns[k]].push_back(values[k * size * size + place(i, c_layout)]);
      }
      // Both sides are stored afresh by rows and from 0; store only appends, so the vectors are
      // emptied first.
      want_columns.clear(), want_values.clear(), columns.clear(), values.clear();
      store(sum, 0, 0, want_columns, want_values), store(found, 0, 0, columns, values);
      EXPECT_EQ(columns, want_columns);
      EXPECT_TRUE(same(values, want_values)) << "unsorted, blocks of " << size;
    }
}
TEST(SparseProducts, SumsOfRows) {
#define CHECK(p, T, w, Int) \
  check_sums<T, Int>(qor_sparse_##p##_add_sorted_ker_##w##_ry4, qor_sparse_##p##_add_unsorted_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

}  // namespace
}  // namespace qor
