// Block matrices behind handles, from creation to results: products on several threads against dense ones, then solves
// and sweeps with what the optimizers have built.
#include "handles.h"
#include "qor_sparse_bsr_solves.h"

namespace qor {
namespace {

using namespace test;

constexpr sparse_matrix_descr general{sparse_general, sparse_upper, sparse_non_unit};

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
    const int64_t left = core::qor_test_blocks_in_use();
    by_threads([&] {
      for (const int32_t size : {1, 2, 3, 5})
        for (int flags = 0; flags < 4; ++flags)
          for (const int32_t a_op : {sparse_plain, sparse_transposed, sparse_conjugated})
            for (const int32_t b_op : {sparse_plain, sparse_conjugated}) {
              const bool a_layout = flags & 1, b_layout = flags & 2, at = a_op != sparse_plain, bt = b_op != sparse_plain;
              const int64_t m = (size < 3 ? 50 : 20) * size, k = 9 * size, n = 12 * size;
              const sample<T, Int> a(in, blocks_of(size, a_layout, 1, bt), at ? k : m, at ? m : k),
                  b(in, blocks_of(size, b_layout, a_layout), bt ? n : k, bt ? k : n);
              const auto want = op(a.full, a_op) * op(b.full, b_op);
              for (const std::initializer_list<int32_t>& stages :
                  {std::initializer_list<int32_t>{90}, {91, 92}, {93, 92}, {91, 94, 92}}) {
                sparse_matrix_handle<Int>* c = nullptr;
                for (const int32_t stage : stages)
                  ASSERT_EQ(api::sp2m(a_op, &general, a.get(), b_op, &general, b.get(), stage, &c), sparse_ok);
                const owned_handle<Int> result(c);
                EXPECT_EQ(c->lines()->index_base, a_layout);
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
            dense<T> rows(m, n), columns(n, m);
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
          const int32_t operation = lower ? sparse_plain : sparse_transposed;
          const bool plain = operation == sparse_plain;
          const int64_t order = (size < 3 ? 50 : 20) * size, inner = 6 * size;
          const sample<T, Int> a(in, blocks_of(size, a_layout, b_layout), plain ? order : inner, plain ? inner : order),
              b(in, blocks_of(size, b_layout, 1, lower), inner, inner, true);
          const auto left = op(a.full, plain ? operation : adjoint);
          sparse_matrix_handle<Int>* c = nullptr;
          ASSERT_EQ(api::syrk(operation, a.get(), &c), sparse_ok);
          expect_near(contents<T>(c), upper_blocks(left * op(left, adjoint), size), "rank k");
          destroy_handle()(c);

          dense<T> middle = b.full;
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

}  // namespace
}  // namespace qor
