// Handles for tests: the entries of each type and width under one name, and matrices that a dense copy stands beside.
#pragma once
#include "core/test_control.h"
#include "qor_core_sparse.h"
#include "qor_sparse.h"
#include "qor_sparse_products.h"
#include "support/values.h"

namespace qor::test {

// Gives tests that are templates over value type and index width one way into the library.
// QOR_FOR_SPARSE stamps out a specialization for each pair on its list, sample builds a handle
// from a dense copy through it, the test calls the entries, and contents turns a result back into
// a dense matrix for expect_near. The general template stays undefined, so a pair that isn't on
// the list fails to compile. Handles that a call under test has made belong to the test, which
// wraps them in owned_handle or passes them to destroy_handle.
template<class T, class Int> struct entries_of;
#define ENTRIES(p, T, w, Int)                                                        \
  template<> struct entries_of<T, Int> {                                             \
    static constexpr auto create_coo = qor_sparse_##p##_create_coo_##w##_ry4;        \
    static constexpr auto create_csr = qor_sparse_##p##_create_csr_##w##_ry4;        \
    static constexpr auto create_csc = qor_sparse_##p##_create_csc_##w##_ry4;        \
    static constexpr auto create_bsr = qor_sparse_##p##_create_bsr_##w##_ry4;        \
    static constexpr auto set_value = qor_sparse_##p##_set_value_##w##_ry4;          \
    static constexpr auto update_values = qor_sparse_##p##_update_values_##w##_ry4;  \
    static constexpr auto into_dense = qor_sparse_##p##_spmmd_##w##_ry4;             \
    static constexpr auto mv = qor_sparse_##p##_mv_##w;                              \
    static constexpr auto destroy = qor_sparse_destroy_##w##_ry4;                    \
    static constexpr auto copy = qor_sparse_copy_##w##_ry4;                          \
    static constexpr auto convert_csr = qor_sparse_convert_csr_##w##_ry4;            \
    static constexpr auto convert_bsr = qor_sparse_convert_bsr_##w##_ry4;            \
    static constexpr auto mv_hint = qor_sparse_set_mv_hint_##w##_ry4;                \
    static constexpr auto mm_hint = qor_sparse_set_mm_hint_##w##_ry4;                \
    static constexpr auto symgs_hint = qor_sparse_set_symgs_hint_##w##_ry4;          \
    static constexpr auto sv_hint = qor_sparse_set_sv_hint_##w##_ry4;                \
    static constexpr auto sm_hint = qor_sparse_set_sm_hint_##w##_ry4;                \
    static constexpr auto smoother_hint = qor_sparse_set_lu_smoother_hint_##w##_ry4; \
    static constexpr auto qr_hint = qor_sparse_set_qr_hint_##w##_ry4;                \
    static constexpr auto optimize = qor_sparse_optimize_##w##_ry4;                  \
    static constexpr auto transpose = qor_sparse_transposeMatrix_##w;                \
    static constexpr auto sp2m = qor_sparse_sp2m_##w##_ry4;                          \
    static constexpr auto sypr = qor_sparse_sypr_##w##_ry4;                          \
    static constexpr auto syrk = qor_sparse_syrk_##w##_ry4;                          \
  };
QOR_FOR_SPARSE(ENTRIES)
#undef ENTRIES

template<class T> struct dense {
  int64_t rows = 0, cols = 0;
  std::vector<T> at;                                 // by rows
  dense() = default;
  // The vector sets each element to T{}; the product adds to these zeros, and sample leaves them
  // where it stores nothing.
  dense(int64_t rows, int64_t cols) : rows(rows), cols(cols), at(rows * cols) {}
  T& operator()(int64_t i, int64_t j) { return at[i * cols + j]; }
  const T& operator()(int64_t i, int64_t j) const { return at[i * cols + j]; }
};
template<class T> dense<T> op(const dense<T>& a, int32_t operation) {
  if (operation == sparse_plain) return a;
  dense<T> t(a.cols, a.rows);
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t j = 0; j < a.cols; ++j)
      t(j, i) = operation == sparse_conjugated ? T{} + conj(a(i, j)) : a(i, j);  // no zero with a sign
  return t;
}
// Needs a.cols == b.rows, which nothing here checks. The terms of an element are added by rising
// k, starting from zero.
template<class T> dense<T> operator*(const dense<T>& a, const dense<T>& b) {
  dense<T> c(a.rows, b.cols);
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t k = 0; k < a.cols; ++k)
      for (int64_t j = 0; j < b.cols; ++j) c(i, j) = c(i, j) + a(i, k) * b(k, j);
  return c;
}
// The bound is absolute, not relative to the element, so it suits values of moderate size. Shapes
// are compared first because the loop indexes got by the size of want. A failed ASSERT leaves only
// this function; the caller goes on.
template<class T> void expect_near(const dense<T>& got, const dense<T>& want, const std::string& what) {
  ASSERT_EQ(got.rows, want.rows) << what;
  ASSERT_EQ(got.cols, want.cols) << what;
  for (size_t k = 0; k < want.at.size(); ++k)
    ASSERT_LE(magnitude(got.at[k] - want.at[k]), 100 * epsilon<T>) << what << ", element " << k;
}

struct destroy_handle {
  // Destroying depends on the index width alone, so the entries of double serve handles of every
  // value type.
  template<class Int> void operator()(sparse_matrix_handle<Int>* matrix) const {
    entries_of<double, Int>::destroy(matrix);
  }
};
template<class Int> using owned_handle = std::unique_ptr<sparse_matrix_handle<Int>, destroy_handle>;

struct storage {
  // Tests fill these by position, so the order of the fields counts: {sparse_csr, 1, 1,
  // sparse_by_rows, true} numbers from 1 and has gaps. For sparse_coo gaps change nothing.
  int32_t format, base = 0, block_size = 1, layout = sparse_by_rows;
  bool gaps = false;                                 // between lines, with NaN in them
};

// A sparse matrix over arrays of its own. Lines list their entries from the highest number down, unless told otherwise.
template<class T, class Int> struct sample {
  using api = entries_of<T, Int>;
  storage how;
  // Read by store(), which the constructor has already run with true; after a change, call store()
  // again.
  bool highest_first = true;
  dense<T> full;
  // For sparse_coo, begin holds the row number of each entry and end stays empty.
  std::vector<Int> begin, end, index;
  std::vector<T> values;
  // Declared after the arrays, so it is destroyed before the memory it was made over.
  owned_handle<Int> handle;

  // Some two of three elements, or blocks, are zeros that aren't stored; a diagonal is there on demand.
  sample(inputs& in, storage how, int64_t rows, int64_t cols, bool diagonal = false) : how(how), full(rows, cols) {
    // rows and cols must be multiples of the block size, as whole blocks are written. Within a
    // block, k / size is the row and k % size the column.
    const int64_t size = how.block_size;
    for (int64_t i = 0; i < rows; i += size)
      for (int64_t j = 0; j < cols; j += size)
        if (in.integer(0, 2) == 0 || (diagonal && i == j))
          for (int64_t k = 0; k < size * size; ++k) full(i + k / size, j + k % size) = in.next<T>();
    store();
  }
  // Rebuilds the arrays and the handle from full. The former handle lives until handle.reset at
  // the end, though its arrays are rewritten before that, so nothing may use it meanwhile.
  void store() {
    const int64_t size = how.block_size, rows = full.rows / size, cols = full.cols / size, base = how.base;
    const bool by_columns = how.format == sparse_csc;
    for (auto* array : {&begin, &end, &index}) array->clear();
    values.clear(), index.reserve(1);  // an address even without entries
    const auto add = [&](int64_t i, int64_t j) {
      // A block is stored whole as soon as one of its elements isn't zero, so other zeros inside
      // it become stored zeros.
      bool stored = false;
      for (int64_t k = 0; k < size * size; ++k) stored |= !is_zero(full(i * size + k / size, j * size + k % size));
      if (!stored) return;
      if (how.format == sparse_coo) begin.push_back(Int(i + base));
      index.push_back(Int((by_columns ? i : j) + base));
      // k is the place in memory. For blocks of 2, k = 1 is element (0, 1) by rows and (1, 0) by
      // columns.
      for (int64_t k = 0; k < size * size; ++k) {
        const int64_t fast = k % size, slow = k / size;
        values.push_back(how.layout == sparse_by_rows ? full(i * size + slow, j * size + fast)
                                                      : full(i * size + fast, j * size + slow));
      }
    };
    for (int64_t line = 0; line < (by_columns ? cols : rows); ++line) {
      if (how.format != sparse_coo) begin.push_back(Int(index.size() + base));
      for (int64_t i = 0, n = by_columns ? rows : cols; i < n; ++i) {
        const int64_t k = highest_first ? n - 1 - i : i;
        by_columns ? add(k, line) : add(line, k);
      }
      if (how.format == sparse_coo) continue;
      end.push_back(Int(index.size() + base));
      // The extra entry has a valid number but NaN values, so a reader that runs past the end of a
      // line spoils its result visibly. With base 0 and lines of two and one entries, begin is 0,
      // 3 and end is 2, 4; without gaps begin is 0, 2, 3 and each end is the next begin.
      if (how.gaps) index.push_back(Int(base)), values.insert(values.end(), size * size, not_a_number<T>());
    }
    if (!how.gaps && how.format != sparse_coo) begin.push_back(Int(index.size() + base));
    Int* const ends = how.gaps ? end.data() : begin.data() + 1;
    sparse_matrix_handle<Int>* made = nullptr;
    const Int m = Int(rows), n = Int(cols);
    int32_t status = sparse_ok;
    if (how.format == sparse_coo)
      status = api::create_coo(&made, how.base, m, n, Int(index.size()), begin.data(), index.data(), values.data());
    if (how.format == sparse_csr)
      status = api::create_csr(&made, how.base, m, n, begin.data(), ends, index.data(), values.data());
    if (how.format == sparse_csc)
      status = api::create_csc(&made, how.base, m, n, begin.data(), ends, index.data(), values.data());
    if (how.format == sparse_bsr)
      status = api::create_bsr(
          &made, how.base, how.layout, m, n, Int(size), begin.data(), ends, index.data(), values.data());
    EXPECT_EQ(status, sparse_ok);
    handle.reset(made);
  }
  sparse_matrix_handle<Int>* get() const { return handle.get(); }
};

// What a handle holds; entries that meet are summed.
template<class T, class Int> dense<T> contents(const sparse_matrix_handle<Int>* matrix) {
  if (matrix->format == sparse_coo) {
    const auto& a = *matrix->entries();
    dense<T> full(a.rows, a.cols);
    for (int64_t k = 0; k < a.nnz; ++k) {
      T& x = full(a.row_index[k] - a.index_base, a.col_index[k] - a.index_base);
      x = x + static_cast<const T*>(a.values)[k];
    }
    return full;
  }
  const auto& a = *matrix->lines();
  const int64_t size = a.block_size;
  dense<T> full(a.rows * size, a.cols * size);
  for (int64_t line = 0; line < a.lines(matrix->format); ++line)
    for (int64_t p = a.row_begin[line] - a.index_base; p < a.row_end[line] - a.index_base; ++p)
      for (int64_t i = 0; i < size; ++i)
        for (int64_t j = 0; j < size; ++j) {
          // With a block_layout other than 0 the values of a block run down its columns. For CSC
          // the place in full ignores i and j, which is right only for a block size of 1.
          const int64_t number = a.col_index[p] - a.index_base, k = a.block_layout ? i + j * size : i * size + j;
          T& x = matrix->format == sparse_csc ? full(number, line) : full(line * size + i, number * size + j);
          x = x + static_cast<const T*>(a.values)[p * size * size + k];
        }
  return full;
}

// Refuses each request that a call makes, one after the other. call(out) makes a handle; it must answer `refused` then,
// leave what can be destroyed, and nothing else.
template<class Int, class Call> void refuse_each_request(const Call& call, int32_t refused = sparse_no_memory) {
  for (int64_t nth = 1;; ++nth) {
    // The operands must already hold whatever they keep from an earlier call. Otherwise the count
    // of blocks would grow here although the call gave back all that was its own.
    const int64_t blocks = core::qor_test_blocks_in_use(), requests = core::qor_test_allocations();
    sparse_matrix_handle<Int>* out = nullptr;
    core::qor_test_fail_allocation(nth);
    const int32_t status = call(&out);
    core::qor_test_fail_allocation(0);
    // If the call made fewer than nth requests, nothing was refused: it must have succeeded, and
    // that run ends the loop.
    const bool reached = core::qor_test_allocations() - requests >= nth;
    if (out) destroy_handle()(out);
    EXPECT_EQ(core::qor_test_blocks_in_use(), blocks) << "request " << nth;
    EXPECT_EQ(status, reached ? refused : int32_t(sparse_ok)) << "request " << nth;
    if (!reached) return;
    ASSERT_LT(nth, 100);
  }
}

template<class Use> void with_all_types(const Use& use) {
#define USE(p, T, w, Int) use.template operator()<T, Int>();
  QOR_FOR_SPARSE(USE)
#undef USE
}

}  // namespace qor::test
