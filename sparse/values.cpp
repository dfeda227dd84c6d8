// New values for a matrix that keeps its structure. What was computed from the old ones goes.
#include <algorithm>

#include "exports.h"
#include "handle.h"
#include "numeric/complex.h"
#include "qor_sparse.h"

namespace qor {
namespace sparse {
namespace {

template<class T> T reciprocal(T value) {
  if constexpr (!is_complex<T>) return 1 / value;
  else {
    // Conjugate over squared modulus: 3 + 4i gives 0.12 - 0.16i. Squares of single values are
    // formed in double, where they can't overflow.
    const double re = value.re, im = value.im, square = re * re + im * im;
    using R = real_of<T>;
    return {R(re / square), R(-im / square)};
  }
}

// A diagonal value that optimizers have copied. False where they haven't.
template<class T, class Int> bool update_diagonal(sparse_csr_data<Int>& record, int64_t row, T value) {
  if (!record.opt_data || !record.opt_data->slot2 || !record.index_data) return false;
  void** const arrays = record.index_data->arrays;
  if (!arrays[0] || !arrays[1]) return false;
  // Values and reciprocals are kept in two arrays, and both must change together.
  static_cast<T*>(arrays[0])[row] = value;
  static_cast<T*>(arrays[1])[row] = reciprocal(value);
  const auto& copy = *record.opt_data->slot2;
  // The dense copy is square, so its diagonal is order + 1 apart: row 3 of order 8 is element 27.
  // Rows beyond the order aren't in it.
  const int64_t order = copy.dense_order;
  if (copy.dense_values && (order == 8 || order == 64) && row < order)
    static_cast<T*>(copy.dense_values)[row * (order + 1)] = value;
  return true;
}

// The first entry with this number in a compressed line; -1 if there is none.
template<class Int> int64_t find(const sparse_csr_data<Int>& record, int64_t line, int64_t number) {
  // The base comes off the line bounds only. The number is compared as stored, so callers pass it
  // with the base included.
  const int64_t begin = int64_t(record.row_begin[line]) - record.index_base,
                end = int64_t(record.row_end[line]) - record.index_base;
  for (int64_t k = begin; k < end; ++k)
    if (record.col_index[k] == number) return k;
  return -1;
}

template<class T, class Int> int32_t set_value(sparse_matrix_handle<Int>* matrix, Int row, Int col, T value) {
  if (!matrix) return sparse_not_initialized;
  if (row < 0 || col < 0 || matrix->value_type != sparse_value_type<T>) return sparse_invalid;
  if (!is_one_of(matrix->format, sparse_coo, sparse_bsr)) return sparse_invalid;
  if (!matrix->has_entries()) return sparse_internal;
  if (matrix->format == sparse_coo) {
    const auto& record = *matrix->entries();
    // Indices are compared as stored, base included. Where a position occurs twice, the first
    // entry alone changes.
    for (int64_t k = 0; k < record.nnz; ++k)
      if (record.row_index[k] == row && record.col_index[k] == col) {
        static_cast<T*>(record.values)[k] = value;
        return sparse_ok;
      }
    return sparse_invalid;
  }

  auto& record = *matrix->lines();
  const int64_t base = record.index_base, size = record.block_size;
  const bool by_columns = matrix->format == sparse_csc;
  // Compressed columns swap the roles: the column picks the line and the row is searched for in
  // it.
  const int64_t line = (by_columns ? col : row) - base, across = (by_columns ? row : col) - base;
  // Negative positions are refused before the division, since -1 / 4 is 0 and would pass for the
  // first block. An across that is too large needs no test, as find won't meet it.
  if (line < 0 || across < 0 || line / size >= record.lines(matrix->format)) return sparse_invalid;
  int64_t k = find(record, line / size, across / size + base);
  if (k < 0) return sparse_invalid;
  if (!record.values) return sparse_internal;  // only its structure was given
  if (size > 1) {
    const int64_t i = line % size, j = across % size;
    // From the block's number to the element's. With size 2, block 3, i = 1 and j = 0 this is 12 +
    // 2 = 14 for blocks stored by rows, 12 + 1 = 13 by columns.
    k = k * size * size + (record.block_layout ? i + j * size : i * size + j);
  }
  static_cast<T*>(record.values)[k] = value;

  // Only a diagonal entry of compressed rows can be carried into the optimizers' copies. For any
  // other, release_computed is told that values changed.
  const bool copied = matrix->format == sparse_csr && row == col && update_diagonal(record, line, value);
  release_computed(*matrix, copied ? change::diagonal_value : change::values);
  return sparse_ok;
}

template<class T, class Int>
int32_t update_values(
    sparse_matrix_handle<Int>* matrix, Int count, const Int* row_index, const Int* col_index, T* values) {
  if (!matrix) return sparse_not_initialized;
  if (count < 0) return sparse_invalid;
  // Values are replaced as a whole; a list of positions is refused.
  if (row_index || col_index) return sparse_not_supported;
  if (matrix->format != sparse_csr && matrix->format != sparse_bsr) return sparse_not_supported;
  if (!values) return sparse_not_initialized;
  if (matrix->value_type != sparse_value_type<T>) return sparse_invalid;
  if (!matrix->has_entries()) return sparse_internal;
  auto& record = *matrix->lines();
  // nnz counts blocks: 3 blocks of size 2 hold 12 values. It is widened first, so that the product
  // isn't formed in a narrower Int.
  const int64_t n = int64_t(record.nnz) * record.block_size * record.block_size;
  // A count of 0 stands for all values, so the caller's array must hold n of them then too.
  const bool fits = count == 0 || count == n;
  release_computed(*matrix, fits ? change::values : change::none);
  if (!fits) return sparse_invalid;
  // A matrix with arrays of its own copies the values. Any other just keeps the caller's pointer,
  // so that array must outlive its use by the matrix.
  if (record.owns_arrays) {
    if (!record.values) record.values = take_array<T>(n);  // the structure of a product has none
    if (!record.values) return sparse_no_memory;
    std::copy_n(values, n, static_cast<T*>(record.values));
  } else record.values = values;
  release_hints(*matrix);
  return sparse_ok;
}

}  // namespace
}  // namespace sparse

// Arguments are taken by name where the macro expands, so these names must be in scope there.
#define CALL_set_value set_value(matrix, row, col, value)
#define CALL_update_values update_values(matrix, count, row_index, col_index, values)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_NEW_VALUES, DEFINE)

}  // namespace qor
