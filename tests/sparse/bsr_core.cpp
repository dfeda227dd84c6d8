// Block matrices behind handles, from creation to results: products on several threads against dense ones, then solves
// and sweeps with what the optimizers have built.
#include "handles.h"
#include "qor_sparse_bsr_solves.h"

namespace qor {
namespace {

using namespace test;

constexpr sparse_matrix_descr general{sparse_general, sparse_upper, sparse_non_unit};

// A fatal assertion in check returns from check alone, so the loop goes on and the thread count is
// still put back to 1 for later tests.
template<class Check> void by_threads(const Check& check) {
  for (const int32_t threads : {1, 2, 3, 4}) {
    core::qor_test_set_threads(threads);
    check();
  }
  core::qor_test_set_threads(1);
}
// Blocks by columns or by rows, from 1 or from 0.
storage blocks_of(int32_t size, bool by_columns, int32_t base, bool gaps = false) {
  return {sparse_bsr, base, size, by_columns ? sparse_by_columns : sparse_by_rows, gaps};
}

TEST(BsrHandles, MultiplyEachOther) {
  with_all_types([]<class T, class Int> {
    using api = entries_of<T, Int>;
    inputs in(71);
    // Counted before the samples are made, so by the end both samples and products must have given
    // back their blocks.
    const int64_t left = core::qor_test_blocks_in_use();
    by_threads([&] {
      for (const int32_t size : {1, 2, 3, 5})
        for (int flags = 0; flags < 4; ++flags)
          for (const int32_t a_op : {sparse_plain, sparse_transposed, sparse_conjugated})
            for (const int32_t b_op : {sparse_plain, sparse_conjugated}) {
              const bool a_layout = flags & 1, b_layout = flags & 2, at = a_op != sparse_plain,
                         bt = b_op != sparse_plain;
              // op(A) is m by k and op(B) is k by n, in multiples of the block size. Where an
              // operation turns a matrix, the stored one has its sizes swapped.
              const int64_t m = (size < 3 ? 50 : 20) * size, k = 9 * size, n = 12 * size;
              // A counts from 1 whatever the flags are, while the base of B follows a_layout. So
              // the base check below says that the product takes its base from B.
              const sample<T, Int> a(in, blocks_of(size, a_layout, 1, bt), at ? k : m, at ? m : k),
                  b(in, blocks_of(size, b_layout, a_layout), bt ? n : k, bt ? k : n);
              const auto want = op(a.full, a_op) * op(b.full, b_op);
              // Stage 90 makes the whole product in one call. The other lists reach it in two or
              // three calls that pass the same handle on, and the contents must match the same
              // dense product.
              for (const std::initializer_list<int32_t>& stages :
                  {std::initializer_list<int32_t>{90}, {91, 92}, {93, 92}, {91, 94, 92}}) {
                sparse_matrix_handle<Int>* c = nullptr;
                for (const int32_t stage : stages)
                  ASSERT_EQ(api::sp2m(a_op, &general, a.get(), b_op, &general, b.get(), stage, &c), sparse_ok);
                const owned_handle<Int> result(c);
                EXPECT_EQ(c->lines()->index_base, a_layout);
                // The product is by columns just when both factors are; a mixed pair gives blocks
                // by rows.
                EXPECT_EQ(c->lines()->block_layout, a_layout && b_layout);
                expect_near(contents<T>(c), want, "blocks of " + std::to_string(size));
              }
            }
    });
    EXPECT_EQ(core::qor_test_blocks_in_use(), left);
  });
}

TEST(BsrHandles, MultiplyIntoDense) {
  with_all_types([]<class T, class Int> {
    inputs in(73);
    by_threads([&] {
      for (const int32_t size : {1, 2, 3, 4, 7})
        for (int flags = 0; flags < 4; ++flags)
          for (const int32_t operation : {sparse_plain, sparse_conjugated}) {
            const bool a_layout = flags & 1, b_layout = flags & 2, turned = operation != sparse_plain;
            const int64_t m = (size < 3 ? 50 : 20) * size, k = 5 * size, n = 6 * size;
            const sample<T, Int> a(in, blocks_of(size, a_layout, a_layout), turned ? k : m, turned ? m : k),
                b(in, blocks_of(size, b_layout, b_layout), k, n);
            const auto want = op(a.full, operation) * b.full;
            // A result by columns is held as its transpose by rows: columns has n rows of m
            // elements, so its leading dimension is m, and op() turns it back for the comparison.
            dense<T> rows(m, n), columns(n, m);
            // A product that added to its target, or left an element out, would keep the NaN.
            std::fill(rows.at.begin(), rows.at.end(), not_a_number<T>()), columns.at = rows.at;
            const auto multiply = entries_of<T, Int>::into_dense;
            EXPECT_EQ(multiply(operation, a.get(), b.get(), sparse_by_rows, rows.at.data(), Int(n)), sparse_ok);
            EXPECT_EQ(multiply(operation, a.get(), b.get(), sparse_by_columns, columns.at.data(), Int(m)), sparse_ok);
            expect_near(rows, want, "rows, blocks of " + std::to_string(size));
            expect_near(op(columns, sparse_transposed), want, "columns, blocks of " + std::to_string(size));
          }
    });
  });
}

// The upper triangle of blocks, those on the diagonal whole.
template<class T> dense<T> upper_blocks(dense<T> a, int64_t size) {
  // i / size * size is the first column of the diagonal block in row i. With size 3 and i = 5,
  // columns 0 to 2 are cleared, while 3 and 4 stay though they are left of the diagonal.
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t j = 0; j < i / size * size; ++j) a(i, j) = T{};
  return a;
}
TEST(BsrHandles, FormSymmetricProducts) {
  with_all_types([]<class T, class Int> {
    using api = entries_of<T, Int>;
    inputs in(79);
    constexpr int32_t adjoint = is_complex<T> ? sparse_conjugated : sparse_transposed;
    by_threads([&] {
      for (const int32_t size : {1, 2, 3, 6})
        for (int flags = 0; flags < 16; ++flags) {
          const bool a_layout = flags & 1, b_layout = flags & 2, lower = flags & 4, hermitian = flags & 8;
          // The operation is tied to lower, so the 16 sets of flags cover both without another
          // loop.
          const int32_t operation = lower ? sparse_plain : sparse_transposed;
          const bool plain = operation == sparse_plain;
          const int64_t order = (size < 3 ? 50 : 20) * size, inner = 6 * size;
          const sample<T, Int> a(in, blocks_of(size, a_layout, b_layout), plain ? order : inner, plain ? inner : order),
              b(in, blocks_of(size, b_layout, 1, lower), inner, inner, true);
          // For complex types sparse_transposed puts the conjugate transpose on the left here, so
          // the product wanted is A^H * A and not A^T * A. With sparse_plain it is A * A^H.
          const auto left = op(a.full, plain ? operation : adjoint);
          sparse_matrix_handle<Int>* c = nullptr;
          ASSERT_EQ(api::syrk(operation, a.get(), &c), sparse_ok);
          expect_near(contents<T>(c), upper_blocks(left * op(left, adjoint), size), "rank k");
          // Freed by hand, as this handle has no owner and the loop below declares a c of its own.
          destroy_handle()(c);

          dense<T> middle = b.full;
          // The triple product goes by one triangle of B, so the other half of middle is mirrored
          // from it, conjugated if hermitian. For lower, middle(0, 2) comes from b.full(2, 0). The
          // diagonal stays as stored.
          for (int64_t i = 0; i < inner; ++i)
            for (int64_t j = 0; j < inner; ++j)
              if (lower ? j > i : j < i) middle(i, j) = hermitian ? conj(b.full(j, i)) : b.full(j, i);
          const auto want = upper_blocks(left * middle * op(left, adjoint), size);
          const sparse_matrix_descr descr{
              hermitian ? sparse_hermitian : sparse_symmetric, lower ? sparse_lower : sparse_upper, sparse_non_unit};
          for (const std::initializer_list<int32_t>& stages :
              {std::initializer_list<int32_t>{90}, {91, 92}, {93, 92}, {91, 94, 92}}) {
            sparse_matrix_handle<Int>* c = nullptr;
            for (const int32_t stage : stages)
              ASSERT_EQ(api::sypr(operation, a.get(), b.get(), &descr, &c, stage), sparse_ok);
            const owned_handle<Int> result(c);
            EXPECT_EQ(c->lines()->block_layout, b_layout);
            expect_near(contents<T>(c), want, "triple product, blocks of " + std::to_string(size));
          }
        }
    });
  });
}

// op(A) as a descriptor means it.
template<class T> dense<T> described(const dense<T>& a, const sparse_matrix_descr& descr, int64_t size) {
  // A general matrix is kept whole, a triangle loses its other half, and a symmetric matrix has
  // that half mirrored. For block triangles the block numbers are compared: with size 2, element
  // (2, 3) is in block (1, 1) and is kept, where a lower triangle by elements drops it.
  const bool lower = descr.mode == sparse_lower, blocks = descr.type == sparse_block_triangular;
  dense<T> full(a.rows, a.cols);
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t j = 0; j < a.cols; ++j) {
      const int64_t p = blocks ? i / size : i, q = blocks ? j / size : j;
      if (descr.type == sparse_general || (lower ? q <= p : q >= p)) full(i, j) = a(i, j);
      else if (descr.type == sparse_symmetric) full(i, j) = a(j, i);
    }
  return full;
}
template<class T> dense<T> column(const std::vector<T>& x) {
  dense<T> full(x.size(), 1);
  full.at = x;
  return full;
}

TEST(BsrHandles, MultiplyVectors) {
  with_all_types([]<class T, class Int> {
    inputs in(83);
    by_threads([&] {
      for (const int32_t size : {1, 2, 3})
        for (const bool by_columns : {false, true})
          for (const int32_t operation : {sparse_plain, sparse_transposed, sparse_conjugated})
            for (const sparse_matrix_descr& descr : {general, {sparse_symmetric, sparse_lower, sparse_non_unit},
                     {sparse_triangular, sparse_upper, sparse_non_unit},
                     {sparse_block_triangular, sparse_lower, sparse_non_unit}}) {
              // Triangles and symmetry need a square matrix, so n differs from m for
              // sparse_general alone. Turning the matrix swaps the lengths of x and y.
              const bool square = descr.type != sparse_general, turned = operation != sparse_plain;
              const int64_t m = 60 * size, n = square ? m : 7 * size;
              const sample<T, Int> a(in, blocks_of(size, by_columns, 1, by_columns), m, n, square);
              const auto x = in.vector<T>(turned ? m : n);
              auto y = column(in.vector<T>(turned ? n : m)), want = y;
              const T alpha = in.next<T>(), beta = in.next<T>();
              const auto product = op(described(a.full, descr, size), operation) * column(x);
              // want is worked out before the call, because mv overwrites the old y that beta
              // scales.
              for (size_t k = 0; k < y.at.size(); ++k) want.at[k] = beta * y.at[k] + alpha * product.at[k];
              EXPECT_EQ((entries_of<T, Int>::mv(
                            a.get(), operation, &descr, as_scalar(alpha), x.data(), as_scalar(beta), y.at.data())),
                  sparse_ok);
              expect_near(y, want, "type " + std::to_string(descr.type) + ", blocks of " + std::to_string(size));
            }
    });
  });
}

// A matrix whose diagonal outweighs the rest, with sorted rows.
template<class T, class Int> struct solvable : sample<T, Int> {
  solvable(inputs& in, int32_t size, bool by_columns)
      : sample<T, Int>(in, blocks_of(size, by_columns, 1), 9 * size, 9 * size, true) {
    // A row has 9 * size elements, so after the factor .1 / size those off the diagonal add up to
    // less than 0.9 times the largest of them before scaling. The same is true of a column, which
    // matters for transposed solves.
    for (int64_t i = 0; i < this->full.rows; ++i)
      for (int64_t j = 0; j < this->full.cols; ++j) {
        T& x = this->full(i, j);
        x = i == j ? T{2} + x : x * real_of<T>(.1 / size);
      }
    // The base was built before these changes, so store() has to follow both the new values and
    // the new order.
    this->highest_first = false;
    this->store();
  }
};

// Has the solve data built through the hint and optimize entries, then drives the kernels itself,
// one block row per call. It reads what the optimizer left in the handle, so it depends on where
// those parts are kept.
template<class T, class Int, class Hint, class Optimize, class Lower, class Upper>
void check_solves(
    const Hint& set_hint, const Optimize& optimize, const Lower& lower_kernel, const Upper& upper_kernel) {
  inputs in(89);
  for (const int32_t size : {1, 2, 3, 5})
    for (int flags = 0; flags < 16; ++flags) {
      const bool by_columns = flags & 1, lower = flags & 2, whole = flags & 4, turned = flags & 8;
      const int32_t operation = turned ? sparse_transposed : sparse_plain;
      const solvable<T, Int> a(in, size, by_columns);
      const sparse_matrix_descr descr{
          whole ? sparse_block_triangular : sparse_triangular, lower ? sparse_lower : sparse_upper, sparse_non_unit};
      ASSERT_EQ(set_hint(a.get(), operation, &descr, 5), sparse_ok);
      ASSERT_EQ(optimize(a.get()), sparse_ok);
      ASSERT_TRUE(a.get()->sv_hints);
      const auto& built = *static_cast<const sparse_opt_slot8_data<Int>*>(a.get()->sv_hints->result);
      // A transposed solve runs over the rows of the derived matrix, a plain one over the handle's
      // own.
      const auto& rows = turned ? *a.get()->derived[0] : *a.get()->lines();
      // The record of the diagonal is in index_data for double and in slot3 of opt_data for the
      // other types.
      const auto* const diagonal = [&] {
        if constexpr (std::is_same_v<T, double>) return rows.index_data;
        else return rows.opt_data->slot3;
      }();
      // Transposing makes an upper triangle of a lower one, so a plain lower and a transposed
      // upper solve go from the first row to the last, and the other two go back from the last.
      const bool forward = lower != turned;
      const auto x = in.vector<T>(a.full.rows);
      // Unsolved places hold NaN, so a row that uses an unknown before its turn spoils the result.
      std::vector<T> y(x.size(), not_a_number<T>());
      const T alpha = in.next<T>();
      for (Int i = 0; i < rows.rows; ++i)
        (forward ? lower_kernel : upper_kernel)(0, forward ? i : rows.rows - 1 - i, size, by_columns, alpha,
            static_cast<const T*>(rows.values), rows.col_index, forward ? rows.row_begin : rows.row_end,
            static_cast<const Int*>(built.arrays[0]), static_cast<const Int*>(built.arrays[1]), x.data(), y.data(), 1,
            diagonal, descr.type, !by_columns);
      // The solution is checked by multiplying back: op(A) * y must give alpha * x.
      auto want = column(x);
      for (T& v : want.at) v = alpha * v;
      expect_near(op(described(a.full, descr, size), operation) * column(y), want, "case " + std::to_string(flags));
    }
}
TEST(BsrHandles, BuildAnewForNewValues) {
  with_all_types([]<class T, class Int> {
    using api = entries_of<T, Int>;
    inputs in(91);
    const solvable<T, Int> a(in, 2, true);
    // Runs the optimizer and returns the first array of the diagonal's record. The checks below
    // take its place 1 as the reciprocal of element (1, 1).
    const auto build = [&] {
      EXPECT_EQ(api::optimize(a.get()), sparse_ok);
      EXPECT_TRUE(a.get()->sv_hints);
      const auto& record = *a.get()->lines();
      if constexpr (std::is_same_v<T, double>) return static_cast<const T*>(diagonal_arrays(*record.index_data)[0]);
      else return static_cast<const T*>(diagonal_arrays(*record.opt_data->slot3)[0]);
    };
    const sparse_matrix_descr lower{sparse_triangular, sparse_lower, sparse_non_unit};
    ASSERT_EQ(api::sv_hint(a.get(), sparse_plain, &lower, 5), sparse_ok);
    EXPECT_LE(magnitude(build()[1] * a.full(1, 1) - T{1}), epsilon<T>);
    // Indices count from 1 here, so this changes full(1, 1). The reciprocal of 4 is exact, which
    // allows a comparison for equality after the next build.
    ASSERT_EQ(api::set_value(a.get(), 2, 2, T{4}), sparse_ok);
    // What was built from the old value must be gone. The next build() has to find it again
    // without a second hint, so the request itself outlives the data.
    EXPECT_FALSE(a.get()->sv_hints);
    EXPECT_EQ(build()[1], T{.25f});
    // Values that don't fit are refused, but what came from the old ones is gone.
    ASSERT_EQ(api::update_values(a.get(), 1, nullptr, nullptr, const_cast<T*>(a.values.data())), sparse_invalid);
    EXPECT_FALSE(a.get()->sv_hints);
    ASSERT_EQ(api::sm_hint(a.get(), sparse_plain, &lower, sparse_by_rows, 3, 5), sparse_ok);
    // Still a quarter: the refused update dropped what was built but left the 4 in place.
    EXPECT_EQ(build()[1], T{.25f});
    // Both hints ask for the same operation and triangle, so one result serves the two.
    EXPECT_EQ(a.get()->sm_hints->result, a.get()->sv_hints->result);
  });
}

// Whatever stays behind goes with the handles.
TEST(BsrHandles, SurviveEveryRefusedRequest) {
  using api = entries_of<float, int64_t>;
  const sparse_matrix_descr lower{sparse_triangular, sparse_lower, sparse_non_unit},
      symmetric{sparse_symmetric, sparse_lower, sparse_non_unit};
  // nth is the request refused in this round and reached is how many the round made. Another round
  // follows while the last one made more requests than the number of the one it refused.
  for (const bool multiplies : {true, false})
    for (int64_t nth = 1, reached = nth; reached >= nth; ++nth) {
      // Counted outside the inner scope, so the handles and their matrices are destroyed before
      // the comparison.
      const int64_t blocks = core::qor_test_blocks_in_use();
      {
        inputs in(93);
        const solvable<float, int64_t> a(in, 3, true), b(in, 3, false);
        std::vector<float> c(27 * 27);
        // These hints give optimize() several things to build. They are recorded before the trap
        // is set, so that the refusals fall on the building.
        if (!multiplies) {
          ASSERT_EQ(api::sv_hint(a.get(), sparse_plain, &lower, 5), sparse_ok);
          ASSERT_EQ(api::sv_hint(a.get(), sparse_transposed, &lower, 5), sparse_ok);
          ASSERT_EQ(api::smoother_hint(a.get(), sparse_plain, &general, 5), sparse_ok);
        }
        const int64_t requests = core::qor_test_allocations();
        core::qor_test_fail_allocation(nth);
        if (multiplies) {
          sparse_matrix_handle<int64_t>*product = nullptr, *triple = nullptr;
          // The statuses are ignored, as either call may succeed or fail here. A handle that came
          // out is destroyed, and what counts is the number of blocks left.
          api::sp2m(sparse_transposed, &general, a.get(), sparse_plain, &general, b.get(), 90, &product);
          api::sypr(sparse_plain, a.get(), b.get(), &symmetric, &triple, 90);
          for (auto* result : {product, triple})
            if (result) destroy_handle()(result);
        } else api::optimize(a.get());
        core::qor_test_fail_allocation(0);
        reached = core::qor_test_allocations() - requests;
      }
      EXPECT_EQ(core::qor_test_blocks_in_use(), blocks) << "request " << nth;
      // Bounds the rounds, so the loop ends even if the count of requests keeps pace with nth.
      ASSERT_LT(nth, 200);
    }
}

TEST(BsrHandles, SolveWithWhatWasBuilt) {
// p and w are pasted into the kernel names and w alone into the hint and optimize entries, so the
// letters must agree with T and Int.
#define CHECK(p, T, w, Int)                                                             \
  check_solves<T, Int>(qor_sparse_set_sv_hint_##w##_ry4, qor_sparse_optimize_##w##_ry4, \
      qor_sparse_##p##_bsr_ntl_sv_ker_##w##_ry4, qor_sparse_##p##_bsr_ntu_sv_ker_##w##_ry4);
  QOR_FOR_SPARSE(CHECK)
#undef CHECK
}

// Sweeps go down and up again until nothing is left of the residual.
template<class T, class Int, class Hint, class Optimize, class Lower, class Upper>
void check_smoother(const Hint& set_hint, const Optimize& optimize, const Lower& lower, const Upper& upper) {
  inputs in(97);
  for (const int32_t size : {1, 2, 4, 9})
    for (const bool by_columns : {false, true}) {
      const solvable<T, Int> a(in, size, by_columns);
      ASSERT_EQ(set_hint(a.get(), sparse_plain, &general, 5), sparse_ok);
      ASSERT_EQ(optimize(a.get()), sparse_ok);
      ASSERT_TRUE(a.get()->lu_smoother_hints);
      const auto& built = *static_cast<const sparse_opt_slot8_data<Int>*>(a.get()->lu_smoother_hints->result);
      const auto* const record = a.get()->lines()->opt_data->slot3;
      // n is used twice: as the end of the rows to sweep, and as the offset in lists 3 and 4 at
      // which the second pointer of each pair starts.
      const Int n = built.numbers[0];
      const auto values = [&](int i) { return static_cast<const T*>(built.arrays[i]); };
      const auto list = [&](int i) { return static_cast<const Int*>(built.arrays[i]); };
      // The answer is chosen first and b is made from it, so the final x can be compared with a
      // known solution.
      const auto want = column(in.vector<T>(a.full.rows));
      const auto b = a.full * want;
      dense<T> x(a.full.rows, 1);
      for (int step = 0; step < 30; ++step) {
        // The sweeps work on the residual, not on b. The upper one must add its correction to x,
        // since x can then settle just where the residual is zero.
        auto rest = a.full * x;
        for (size_t k = 0; k < rest.at.size(); ++k) rest.at[k] = b.at[k] - rest.at[k];
        std::vector<T> z(rest.at.size()), work(2 * size);
        // z carries the outcome of the lower sweep into the upper one, so their order is fixed.
        lower(0, n, values(0), size, 0, 0, values(1), list(3), list(3) + n, rest.at.data(), z.data(), record);
        upper(0, n, values(0), size, 0, 0, values(2), list(4), list(4) + n, z.data(), x.at.data(), work.data(), record);
      }
      expect_near(x, want, "blocks of " + std::to_string(size));
    }
}
TEST(BsrHandles, SmoothWithWhatWasBuilt) {
#define CHECK(p, T, w, Int)                                                                        \
  check_smoother<T, Int>(qor_sparse_set_lu_smoother_hint_##w##_ry4, qor_sparse_optimize_##w##_ry4, \
      qor_sparse_##p##_bsr_ng_fused_lower_solve_##w##_ry4, qor_sparse_##p##_bsr_ng_fused_upper_solve_##w##_ry4);
  CHECK(s, float, i4, int32_t)
  CHECK(d, double, i4, int32_t)
  CHECK(s, float, i8, int64_t)
  CHECK(d, double, i8, int64_t)
#undef CHECK
}

}  // namespace
}  // namespace qor
