// Sparse handles in other formats and transposed.
#include "kernels.h"
#include "qor_core_sparse.h"
#include "qor_gemm_objects.h"
#include "qor_sparse.h"
#include "sparse/handle.h"
#include "sparse_rows.h"

namespace qor {

void sparse::destroy_product(void* gemm_object) { KERNEL(qor_blas_ry4_qor_jit_destroy)(gemm_object); }

namespace core {
namespace {

// use(row, column, value) for every single value of a matrix, from 0.
template<class T, class Int, class Use> void each_value(const sparse_matrix_handle<Int>& a, const Use& use) {
  // Coordinates are brought to base 0 one by one, in the order in which they are stored.
  if (a.format == sparse_coo) {
    const auto& record = *a.entries();
    for (int64_t k = 0; k < record.nnz; ++k)
      use(record.row_index[k] - record.index_base, record.col_index[k] - record.index_base,
          static_cast<const T*>(record.values) + k);
    return;
  }
  const auto& record = *a.lines();
  const auto lines = rows_of<T>(record);
  // Distances in memory between neighbours in a block. For blocks of 2 by columns, the element in
  // row 0 and column 1 is at 0 * 1 + 1 * 2 = 2; by rows it is at 1.
  const int64_t size = record.block_size, row_step = record.block_layout ? 1 : size,
                column_step = record.block_layout ? size : 1;
  // Lines are columns here, so line and number change places to keep the order of row and column
  // that use expects.
  if (a.format == sparse_csc)
    return lines.each(record.cols, [=](int64_t line, int64_t number, const T* entry) { use(number, line, entry); });
  if (size == 1) return lines.each(record.rows, use);
  // The block in row 1 and column 2 of blocks, with size 2, covers rows 2 and 3 and columns 4 and
  // 5. A matrix without values passes null for each element, not an offset from null.
  lines.each(record.rows, [=](int64_t line, int64_t number, const T* entry) {
    for (int64_t i = 0; i < size; ++i)
      for (int64_t j = 0; j < size; ++j)
        use(line * size + i, number * size + j, entry ? entry + i * row_step + j * column_step : nullptr);
  });
}

// Writes op(A) as compressed rows of single values, whatever the format of the handle: each_value
// hides the format, and a transposed result needs no more than row and column exchanged on the way
// into form. The base of the matrix is kept.
template<class T, class Int>
int32_t export_rows(const sparse_matrix_handle<Int>* matrix, int32_t operation, Int* rows, Int* cols, Int** starts,
    Int** columns, T** values, Int* borrowed) {
  if (!matrix->has_entries()) return sparse_internal;
  const bool coo = matrix->format == sparse_coo, turned = operation != sparse_plain;
  const int64_t size = coo ? 1 : matrix->lines()->block_size,
                m = size * (coo ? matrix->entries()->rows : matrix->lines()->rows),
                n = size * (coo ? matrix->entries()->cols : matrix->lines()->cols);
  // Blocks may have fitted where single values do not: with 32-bit indices, 1000000000 rows of
  // blocks of 3 make 3000000000 rows, which is refused.
  if (std::max(m, n) > std::numeric_limits<Int>::max()) return sparse_invalid;
  own_rows<T, Int> result;
  const int32_t status = result.form(turned ? n : m, coo ? matrix->entries()->index_base : matrix->lines()->index_base,
      1, coo || matrix->lines()->values, [&](const auto& use) {
        each_value<T>(*matrix, [=](int64_t row, int64_t column, const T* value) {
          // The value goes to form as a function that writes it. Nothing is read through the
          // pointer until that function is called, so a null for a missing value does no harm in
          // passing.
          const auto make = [=](T* to) { *to = operation == sparse_conjugated ? conj(*value) : *value; };
          turned ? use(column, row, make) : use(row, column, make);
        });
      });
  // The caller's variables are set after all else has worked, so a failure leaves them as they
  // were. On success release hands the three arrays over to the caller.
  if (status != sparse_ok) return status;
  *rows = Int(turned ? n : m), *cols = Int(turned ? m : n), *borrowed = 0;
  *starts = result.starts.release(), *columns = result.columns.release(), *values = result.values.release();
  return sparse_ok;
}

// Blocks in the order in which their rows reach them. Entries that meet are summed.
template<class T, class Int>
int32_t to_blocks(const Int* job, int64_t m, int64_t block_size, const stored_rows<T, Int>& a, T* block_values,
    Int* block_columns, Int* block_starts) {
  // Used for rows and columns of blocks alike, so the matrix has to be square and m a multiple of
  // the block size.
  const int64_t base = job[1], rows = m / block_size;
  // A counting run stores nothing but the number of blocks. From that number the caller knows the
  // room that a filling run takes: one column and block_size * block_size values for each block.
  const bool by_columns = job[2], counting = job[5] == -1;
  const auto last = take_scratch<Int>(rows);  // by column of blocks: the block there that came last
  if (!last) return sparse_no_memory;
  std::fill_n(last.get(), rows, Int(-1));
  int64_t count = 0;
  // Sizes 1 to 4 get a copy of the loop in which the size is a constant, so the divisions below
  // are cheap. For others known is zero and the size is read at run time.
  by_size<1, 2, 3, 4>(block_size, [&](auto known) {
    const Int size = known ? Int(known) : Int(block_size);
    // Here first is the number of the first block in the current row of blocks. It moves on once
    // in size rows.
    for (int64_t r = 0, first = 0; r < m; ++r) {
      const Int i = Int(r % size);
      if (i == 0) {
        first = count;
        if (!counting) block_starts[r / size] = Int(count + base);
      }
      for (int64_t p = a.begin(r); p < a.end(r); ++p) {
        // With size 3, column 7 is in column 2 of blocks, at place 1 within the block.
        const Int column = Int(a.column(p)), place = column / size, j = column % size;
        Int& block = last[place];
        // Numbers below first belong to earlier rows of blocks, or are the -1 from the start. So
        // last need not be cleared between rows: if first is 5 and last[3] is 2, column 3 has no
        // block in this row yet and gets the next number.
        const bool is_new = block < first;
        if (is_new) block = Int(count++);
        if (counting) continue;
        if (is_new) block_columns[block] = Int(place + base);
        if (!a.values) continue;
        T* const values = block_values + int64_t(block) * size * size;
        // Cleared when the block is new, before anything is added: elements without an entry must
        // be zero, and the sum below reads what is there.
        if (is_new) std::fill_n(values, size * size, T{});
        T& to = values[by_columns ? j * size + i : i * size + j];
        to = is_zero(to) ? a.values[p] : to + a.values[p];  // a zero keeps its sign
      }
    }
  });
  // The count is given without the base, the closing start with it: 4 blocks at base 1 give 4 when
  // counting and 5 when filling.
  block_starts[counting ? 0 : rows] = Int(counting ? count : count + base);
  return sparse_ok;
}

// op(A) in A's own format, its lines sorted. Blocks are turned around too.
template<class T, class Int, bool Conjugated = false>
int32_t transpose(const sparse_csr_data<Int>& a, int32_t format, own_rows<T, Int>& result) {
  const int64_t elements = int64_t(a.block_size) * a.block_size;
  // The transpose has as many lines as A has numbers within a line: rows for a matrix by columns,
  // columns otherwise.
  return result.form(format == sparse_csc ? a.rows : a.cols, a.index_base, elements, a.values, [&](const auto& use) {
    by_size<1, 2, 3, 4>(a.block_size, [&](auto known) {
      const int64_t size = known ? int64_t(known) : a.block_size;
      rows_of<T>(a).each(a.lines(format), [=](int64_t line, int64_t number, const T* entry) {
        use(number, line, [=](T* to) {
          // Exchanging the two indices is the same step in either layout, so the layout of A is
          // not asked for and stays valid for the result. For size 2, elements 0 1 2 3 are taken
          // in the order 0 2 1 3.
          for (int64_t i = 0; i < size; ++i)
            for (int64_t j = 0; j < size; ++j) to[i * size + j] = conj_if<Conjugated>(entry[j * size + i]);
        });
      });
    });
  });
}

// Keeps the transpose in the handle, so a second call finds it and builds nothing. The conjugated
// values are an addition to the plain ones, and one record serves both operations.
template<class T, class Int> int32_t add_transpose(sparse_matrix_handle<Int>* matrix, int32_t operation) {
  if (!matrix->has_entries()) return sparse_internal;
  if (matrix->format == sparse_coo) return sparse_not_supported;
  const auto& a = *matrix->lines();
  // A reference to the pointer in the handle: the assignment at the end of the block is what
  // stores the record.
  auto*& derived = matrix->derived[0];
  if (!derived) {
    own_rows<T, Int> lines;
    if (const int32_t status = transpose(a, matrix->format, lines); status != sparse_ok) return status;
    auto* const record = static_cast<sparse_csr_data<Int>*>(qor_serv_malloc(sizeof(sparse_csr_data<Int>), 4096));
    if (!record) return sparse_no_memory;
    *record = {.rows = a.cols,
        .cols = a.rows,
        .index_base = a.index_base,
        .block_size = a.block_size,
        .block_layout = a.block_layout};
    // The record must have its exchanged rows and columns by now, because its number of lines is
    // asked for here. It enters the handle last, so an early return leaves no half-made transpose
    // behind.
    lines.move_to(*record, record->lines(matrix->format));
    derived = record;
  }
  // Made once, and for complex values alone, since real ones are their own conjugates. A matrix
  // without values has nothing to copy.
  if (is_complex<T> && operation == sparse_conjugated && !derived->extra && derived->values) {
    const int64_t n = int64_t(derived->nnz) * derived->block_size * derived->block_size;
    auto copy = take_scratch<T>(n);
    if (!copy) return sparse_no_memory;
    const T* const values = static_cast<const T*>(derived->values);
    std::transform(values, values + n, copy.get(), [](T v) { return conj(v); });
    // Released into the record when all values are in it. If memory was short, the plain transpose
    // made above stays in the handle and can still be used.
    derived->extra = copy.release();
  }
  return sparse_ok;
}

// Unlike add_transpose, this makes a new handle and leaves the given one as it is.
template<class T, class Int, class Create>
int32_t transpose_blocks(const Create& create, const sparse_matrix_handle<Int>* matrix, int32_t layout,
    int32_t operation, sparse_matrix_handle<Int>** result) {
  if (!matrix->has_entries()) return sparse_internal;
  const auto& a = *matrix->lines();
  own_rows<T, Int> lines;
  // For real types both branches name the same function, so no second copy of it is made.
  int32_t status = operation == sparse_conjugated ? transpose<T, Int, is_complex<T>>(a, sparse_bsr, lines)
                                                  : transpose<T, Int>(a, sparse_bsr, lines);
  if (status != sparse_ok) return status;
  // Rows and columns change places. The rows have no gaps, so one array serves twice: the end of a
  // row is the start of the next, one entry further on.
  status = create(result, int32_t(a.index_base), layout, a.cols, a.rows, a.block_size, lines.starts.get(),
      lines.starts.get() + 1, lines.columns.get(), lines.values.get());
  // The arrays belong to lines until the new handle exists; then its record takes them over. If
  // create fails, they go with lines on return.
  if (status == sparse_ok) lines.move_to(*(*result)->lines(), a.cols);
  return status;
}

// The type of the handle tells the index width but not the type of its values, so that is chosen
// here at run time. An unknown code is an error and changes nothing.
template<class Int> int32_t transpose_any(sparse_matrix_handle<Int>* matrix, int32_t operation) {
  switch (matrix->value_type) {
    case sparse_double: return add_transpose<double>(matrix, operation);
    case sparse_single: return add_transpose<float>(matrix, operation);
    case sparse_double_complex: return add_transpose<cdouble>(matrix, operation);
    case sparse_single_complex: return add_transpose<cfloat>(matrix, operation);
    default: return sparse_internal;
  }
}

}  // namespace
}  // namespace core

// For the change to blocks, starts is passed twice, the second time one entry further on, as the
// ends of the rows. The base of the input is job[1], the same one that to_blocks gives to its
// result.
#define DEFINE(p, T, w, Int)                                                                                           \
  int32_t qor_sparse_##p##_export_csr_data_##w(const sparse_matrix_handle<Int>* matrix, int32_t operation, Int* rows,  \
      Int* cols, Int** starts, Int** columns, T** values, Int* borrowed) {                                             \
    return core::export_rows(matrix, operation, rows, cols, starts, columns, values, borrowed);                        \
  }                                                                                                                    \
  int32_t qor_sparse_##p##_csrbsr_##w(const Int* job, const Int* m, const Int* block_size, const Int*,                 \
      const T* values, const Int* columns, const Int* starts, T* block_values, Int* block_columns,                     \
      Int* block_starts) {                                                                                             \
    return core::to_blocks(job, *m, *block_size, stored_rows<T, Int>{job[1], values, columns, starts, starts + 1},     \
        block_values, block_columns, block_starts);                                                                    \
  }                                                                                                                    \
  /* other block sizes go by way of single values */                                                                   \
  int32_t qor_sparse_##p##_bsrbsr_##w(                                                                                 \
      sparse_matrix_handle<Int>*, Int, int32_t, int32_t, sparse_matrix_handle<Int>**) {                                \
    return -1;                                                                                                         \
  }                                                                                                                    \
  int32_t qor_sparse_##p##_convert_bsr_transpose_##w(                                                                  \
      sparse_matrix_handle<Int>* matrix, Int, int32_t layout, int32_t operation, sparse_matrix_handle<Int>** result) { \
    return core::transpose_blocks<T>(                                                                                  \
        KERNEL(qor_sparse_##p##_create_bsr_##w##_ry4), matrix, layout, operation, result);                             \
  }                                                                                                                    \
  /* rows with gaps are read as they are */                                                                            \
  int32_t qor_sparse_##p##_convert_4arrays_format_##w(sparse_matrix_handle<Int>*, scalar<T>) { return sparse_ok; }
QOR_FOR_SPARSE(DEFINE)

// Nothing here works better with a copy of the caller's arrays.
#define DEFINE_HANDLE(w, Int)                                                                    \
  int32_t qor_sparse_copy_sparse_matrix_##w(sparse_matrix_handle<Int>*) { return sparse_ok; }    \
  int32_t qor_sparse_transposeMatrix_##w(sparse_matrix_handle<Int>* matrix, int32_t operation) { \
    return core::transpose_any(matrix, operation);                                               \
  }
QOR_FOR_INDEX_WIDTHS(DEFINE_HANDLE)

}  // namespace qor
