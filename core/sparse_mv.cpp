// y := alpha op(A) x + beta y for a sparse handle, its lines shared among threads.
#include <algorithm>

#include "kernels.h"
#include "qor_core_sparse.h"
#include "qor_sparse_bsr_described.h"
#include "qor_sparse_slices.h"
#include "qor_sparse_vector.h"
#include "sparse/case_table.h"
#include "sparse_rows.h"
#include "threads.h"

namespace qor {
namespace core {
namespace {

// Multiplies a sparse handle by a vector along one of three routes. multiply checks the arguments,
// lets case_of classify descriptor and operation, and looks first for slices that an optimizer has
// left in the matrix's hints. Without them, threads take ranges of lines and run the kernel for
// the storage format, straight into y where lines don't write to each other's places. Cases that
// scatter or mirror entries go into one private vector a thread, and the merge kernel then brings
// these together in y.
template<class T, class Int> struct mv_kernels;
#define MV_KERNELS(p, T, w, Int)                                                        \
  template<> struct mv_kernels<T, Int> {                                                \
    static auto rows() { return KERNEL(qor_sparse_##p##_csr_mv_def_ker_##w##_ry4); }    \
    static auto columns() { return KERNEL(qor_sparse_##p##_csc_mv_def_ker_##w##_ry4); } \
    static auto blocks() { return KERNEL(qor_sparse_##p##_bsr_mv_def_ker_##w##_ry4); }  \
    static auto merge() { return KERNEL(qor_sparse_##p##_csr_mv_merge_##w##_ry4); }     \
    static auto slices() { return KERNEL(qor_sparse_##p##_xESB_SpMV_8_##w##_ry4); }     \
  };
QOR_FOR_SPARSE(MV_KERNELS)

// Where a part's lines begin: each gets as many entries as the others, if lines follow one another.
template<class Int> int64_t first_line(const sparse_csr_data<Int>& a, int64_t lines, int32_t part, int32_t parts) {
  // Lines that need not follow one another give no running count of entries to search, so they are
  // shared out by number alone.
  if (!a.three_array) return int64_t(share_begin(lines, 1, part, parts));
  // Both ends are fixed because rounding loses entries: 10 entries in 4 parts give 10 / 4 * 4 = 8,
  // and lines that begin after that would belong to no part.
  if (part == 0 || part == parts) return part ? lines : 0;
  const int64_t entries = int64_t(a.row_begin[lines]) - a.row_begin[0];
  const auto begin = Int(a.row_begin[0] + entries / parts * part);
  return std::lower_bound(a.row_begin, a.row_begin + lines, begin) - a.row_begin;
}

// What an optimizer has built for the same product, if one has.
template<class Int>
const sparse_opt_slot0_data<Int>* slices_for(
    const sparse_matrix_handle<Int>& matrix, int32_t operation, const sparse_matrix_descr& descr) {
  // Operation and descriptor must both match, as slices hold op(A) already written out. If the
  // match has a null result, the caller goes on with the plain kernels.
  for (const auto* hint = matrix.mv_hints; hint; hint = hint->next_optimized)
    if (hint->operation == operation && hint->descr == descr)
      return static_cast<const sparse_opt_slot0_data<Int>*>(hint->result);
  return nullptr;
}
template<class T, class Int>
void multiply_by_slices(const sparse_opt_slot0_data<Int>& slices, T alpha, const T* x, T beta, T* y) {
  const int64_t height = slices.numbers[0], rows = slices.numbers[1], count = (rows + height - 1) / height;
  const auto* const places = static_cast<const Int*>(slices.arrays[0]);
  run_parts(int32_t(std::min<int64_t>(thread_count(), count)), [&](int32_t part, int32_t parts) {
    const auto first = Int(share_begin(count, 1, part, parts)), end = Int(share_begin(count, 1, part + 1, parts));
    // Only the part that ends with the last slice hears of an incomplete one: 20 rows in slices of
    // 8 make 3 slices, with 4 rows in the last. places holds positions of entries, so columns and
    // values move by places[first], while y moves by whole slices.
    mv_kernels<T, Int>::slices()(first, end, end == count ? Int(rows % height) : 0, nullptr,
        static_cast<const T*>(slices.arrays[2]) + places[first],
        static_cast<const Int*>(slices.arrays[1]) + places[first], places + first, places + first + 1, x,
        y + first * height, nullptr, alpha, beta);
  });
}

// All checks and the only allocation come before the first write, so y keeps its contents whenever
// the status isn't sparse_ok.
template<class T, class Int>
int32_t multiply(const sparse_matrix_handle<Int>* matrix, int32_t operation, const sparse_matrix_descr* descr, T alpha,
    const T* x, T beta, T* y) {
  using sparse::form;
  if (!matrix || !descr || !x || !y) return sparse_not_initialized;
  if (matrix->value_type != sparse_value_type<T>) return sparse_invalid;
  if (!matrix->data) return sparse_internal;
  if (matrix->format == sparse_coo) return sparse_not_supported;
  const bool by_columns = matrix->format == sparse_csc, turned = operation != sparse_plain;
  const auto way = sparse::case_of(descr->type, operation, descr->mode, descr->diag, by_columns);
  if (way.how == form::nothing || operation < sparse_plain || operation > sparse_conjugated) return sparse_invalid;
  const auto& a = *matrix->lines();
  if (descr->type != sparse_general && a.rows != a.cols) return sparse_invalid;
  // form::identity is let through without stored values; in the other cases the kernels would have
  // nothing to read.
  if (way.how != form::identity && lacks_values(rows_of<T>(a), a.lines(matrix->format))) return sparse_internal;
  if (const auto* const slices = slices_for(*matrix, operation, *descr)) {
    multiply_by_slices(*slices, alpha, x, beta, y);
    return sparse_ok;
  }
  const int64_t lines = a.lines(matrix->format), size = int64_t(turned ? a.cols : a.rows) * a.block_size;  // of y
  // One thread more for every 16 lines: 40 lines allow 1 + 2 = 3.
  const auto parts = int32_t(std::min<int64_t>(thread_count(), 1 + lines / 16));
  const auto run = [&](int32_t part, int32_t parts, T* to) {
    const auto call = [&](const auto& kernel, auto... more) {
      kernel(Int(first_line(a, lines, part, parts)), Int(first_line(a, lines, part + 1, parts)), Int(a.index_base),
          a.row_begin, a.row_end, a.col_index, static_cast<const T*>(a.values), as_scalar<T>(alpha), as_scalar<T>(beta),
          x, to, operation, descr, more...);
    };
    if (matrix->format == sparse_bsr) call(mv_kernels<T, Int>::blocks(), a.block_layout, a.block_size);
    else call(by_columns ? mv_kernels<T, Int>::columns() : mv_kernels<T, Int>::rows());
  };
  if (way.how != form::scatter && way.how != form::mirror) {
    run_parts(parts, [&](int32_t part, int32_t parts) { run(part, parts, y); });
    return sparse_ok;
  }
  // These only add, anywhere: each thread into a vector of its own.
  const auto sums = take_scratch<T>(parts * size);
  if (!sums) return sparse_no_memory;
  // The kernels add to what they find, so each vector has to start from zeros.
  run_parts(parts, [&](int32_t part, int32_t parts) {
    T* const own = sums.get() + part * size;
    std::fill_n(own, size, T{});
    run(part, parts, own);
  });
  // This round must wait for the first, since each range of y needs the sums of all parts. Ranges
  // of y don't overlap, so the threads write to it without a lock.
  run_parts(parts, [&](int32_t part, int32_t parts) {
    mv_kernels<T, Int>::merge()(Int(share_begin(size, 8, part, parts)), Int(share_begin(size, 8, part + 1, parts)),
        Int(size), Int(parts), as_scalar<T>(alpha), as_scalar<T>(beta), sums.get(), y);
  });
  return sparse_ok;
}

}  // namespace
}  // namespace core

#define DEFINE(p, T, w, Int)                                                                              \
  int32_t qor_sparse_##p##_mv_##w(sparse_matrix_handle<Int>* matrix, int32_t operation,                   \
      const sparse_matrix_descr* descr, scalar<T> alpha, const T* x, scalar<T> beta, T* y) {              \
    return core::multiply<T, Int>(matrix, operation, descr, value_of<T>(alpha), x, value_of<T>(beta), y); \
  }
QOR_FOR_SPARSE(DEFINE)

}  // namespace qor
