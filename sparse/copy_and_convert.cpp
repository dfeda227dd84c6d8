// Deep copies of a matrix: as it is, or op(A) in compressed rows or in rows of blocks.
#include "core_calls.h"
#include "exports.h"
#include "handle.h"
#include "numeric/work_array.h"
#include "qor_sparse.h"

namespace qor {
namespace sparse {
namespace {

// Arrays are taken into scratch owners, filled and wrapped in a new handle by make_coo or
// make_lines. The handle is then marked as their owner and the scratch owners let go, so a return
// before that step still frees them. A plain copy keeps the storage format, while the conversions
// have the core apply op(A). Blocks are made in two ways: a source that has blocks is resized or
// transposed directly, and any other source, or one that the core declines, goes through exported
// compressed rows that gather_blocks regroups.
template<class T> scratch_array<T> take_owned(int64_t n, int64_t element_size = sizeof(T)) {
  return scratch_array<T>(take_array<T>(n, element_size));
}

// The copies move values as raw bytes and are not templates on the value type, so they need its
// width: 4 bytes for single, 16 for double complex, 8 for the rest.
constexpr int64_t element_size(int32_t value_type) {
  return value_type == sparse_single ? 4 : value_type == sparse_double_complex ? 16 : 8;
}

template<class Int>
int32_t copy_coo(const sparse_matrix_handle<Int>& source, int64_t value_size, sparse_matrix_handle<Int>** out) {
  const auto& from = *source.entries();
  const int64_t n = from.nnz;
  auto rows = take_owned<Int>(n), cols = take_owned<Int>(n);
  auto values = take_owned<char>(n, value_size);
  if (!rows || !cols || !values) return sparse_no_memory;
  std::copy_n(from.row_index, n, rows.get()), std::copy_n(from.col_index, n, cols.get());
  std::copy_n(static_cast<const char*>(from.values), n * value_size, values.get());
  const int32_t status = make_coo<Int>(out, source.value_type, int32_t(from.index_base), from.rows, from.cols, from.nnz,
      rows.get(), cols.get(), values.get());
  if (status != sparse_ok) return status;
  (*out)->entries()->owns_arrays = 1;
  // Letting go comes last: before make_coo has succeeded, no handle would free these arrays.
  rows.release(), cols.release(), values.release();
  return sparse_ok;
}

template<class Int>
int32_t copy_lines(const sparse_matrix_handle<Int>& source, int64_t value_size, sparse_matrix_handle<Int>** out) {
  const auto& from = *source.lines();
  const int64_t n = from.lines(source.format);
  // Rows may share one array of n + 1 offsets, where each row ends at the start of the next, or
  // have separate begin and end arrays that allow gaps and any order. The copy keeps whichever
  // form the source has.
  const bool together = from.row_end == from.row_begin + 1;
  // With separate arrays the last line need not end last, so the largest end sets the length. Ends
  // of 4, 9 and 6 with base 1 give 8 entries, and gaps between lines are copied along, which keeps
  // the offsets valid unchanged.
  const int64_t entries = *std::max_element(from.row_end, from.row_end + n) - from.index_base;  // of any line
  // An entry is a whole block here, so its bytes grow with the square of the block size: 3 by 3
  // blocks of 8-byte values take 72.
  const int64_t element = value_size * from.block_size * from.block_size;
  auto index = take_owned<Int>(entries);
  auto values = take_owned<char>(entries, element);
  auto begin = take_owned<Int>(n + together), end = together ? nullptr : take_owned<Int>(n);
  if (!index || !values || !begin || !(together || end)) return sparse_no_memory;
  std::copy_n(from.col_index, entries, index.get());
  // A matrix without values stays a bare pattern: the array taken for them is dropped and the new
  // handle gets null.
  if (from.values) std::copy_n(static_cast<const char*>(from.values), entries * element, values.get());
  else values.reset();
  std::copy_n(from.row_begin, n + together, begin.get());
  if (!together) std::copy_n(from.row_end, n, end.get());
  const int32_t status = make_lines<Int>(out, source.value_type, source.format, int32_t(from.index_base),
      from.block_layout ? sparse_by_columns : sparse_by_rows, from.rows, from.cols, from.block_size, begin.get(),
      together ? begin.get() + 1 : end.get(), index.get(), values.get());
  if (status != sparse_ok) return status;
  (*out)->lines()->owns_arrays = 1, (*out)->lines()->nnz = Int(entries);
  // In the shared form end is empty and the single array behind begin serves both offsets, so it
  // is handed over once.
  index.release(), values.release(), begin.release(), end.release();
  return sparse_ok;
}

template<class Int>
int32_t copy(
    const sparse_matrix_handle<Int>* source, const sparse_matrix_descr* descr, sparse_matrix_handle<Int>** out) {
  if (!source || !out) return sparse_not_initialized;
  // The description is only checked for validity; it has no influence on what is copied.
  if (!is_valid(*descr)) return sparse_invalid;
  if (!is_one_of(source->value_type, 0, 3)) return sparse_internal;
  if (!source->data) return sparse_not_initialized;
  if (!source->has_entries()) return sparse_internal;
  const int64_t value_size = element_size(source->value_type);
  const int32_t status =
      source->format == sparse_coo ? copy_coo(*source, value_size, out) : copy_lines(*source, value_size, out);
  // The constructors called above don't receive these two fields, so they are carried over once a
  // new handle exists.
  if (status == sparse_ok) (*out)->memory_hint = source->memory_hint, (*out)->reserved = source->reserved;
  return status;
}

// op(A) in compressed rows, from the core: its arrays may be borrowed.
template<class T, class Int> struct exported_rows {
  Int rows = 0, cols = 0, borrowed = 0;
  Int *starts = nullptr, *columns = nullptr;
  T* values = nullptr;

  int32_t take(sparse_matrix_handle<Int>* source, int32_t operation) {
    return core<T, Int>::export_csr_data(source, operation, &rows, &cols, &starts, &columns, &values, &borrowed);
  }
  // Frees the exported arrays on every way out unless the core lent them. Setting borrowed to 1
  // therefore also serves to give them away.
  ~exported_rows() {
    if (!borrowed) release_array(columns), release_array(starts), release_array(values);
  }
};

template<class Int>
int32_t convert_csr(sparse_matrix_handle<Int>* source, int32_t operation, sparse_matrix_handle<Int>** out) {
  if (!source || !out) return sparse_not_initialized;
  if (!is_operation(operation)) return sparse_invalid;
  return with_value_type(source->value_type, [&]<class T>(T) -> int32_t {
    exported_rows<T, Int> a;
    int32_t status = a.take(source, operation);
    // The first offset equals the index base, so a nonzero one means base 1.
    if (status == sparse_ok)
      status = make_lines<Int>(out, source->value_type, sparse_csr, *a.starts != 0, sparse_by_rows, a.rows, a.cols, 1,
          a.starts, a.starts + 1, a.columns, a.values);
    if (status != sparse_ok) return status;
    (*out)->lines()->owns_arrays = !a.borrowed;
    a.borrowed = 1;                                // the new handle has them now
    return sparse_ok;
  });
}

// Blocks out of single entries.
template<class T, class Int>
int32_t gather_blocks(sparse_matrix_handle<Int>* source, Int index_base, Int block_size, int32_t layout,
    int32_t operation, sparse_matrix_handle<Int>** out) {
  exported_rows<T, Int> a;
  int32_t status = a.take(source, operation);
  if (status != sparse_ok) return status;
  // m is the larger dimension, because the core is given a single row count for the matrix.
  const Int rows = a.rows / block_size, cols = a.cols / block_size, m = std::max(a.rows, a.cols);
  const int64_t block_elements = int64_t(block_size) * block_size;
  // The core takes the elements of a block as an Int. With 32-bit indices a block size of 50000
  // would need 2500000000, which doesn't survive the conversion and is refused.
  Int elements = Int(block_elements);
  if (elements != block_elements) return sparse_invalid;
  // Sized for the larger dimension, as the core works on m rows. The handle made below uses just
  // the first rows + 1 offsets.
  auto starts = take_owned<Int>(int64_t(std::max(rows, cols)) + 1);
  if (!starts) return sparse_no_memory;
  // The core converts as many rows as there are columns: those that are missing are empty.
  scratch_array<Int> extended;
  if (m > a.rows) {
    extended = take_owned<Int>(int64_t(m) + 1);
    if (!extended) return sparse_no_memory;
    // Missing rows start and end at the last offset. For 2 rows and 4 columns, offsets 0, 3, 5
    // become 0, 3, 5, 5, 5.
    std::fill(std::copy_n(a.starts, a.rows, extended.get()), extended.get() + m + 1, a.starts[a.rows]);
  }
  const Int* const given = extended ? extended.get() : a.starts;
  Int job[6] = {0, index_base, layout == sparse_by_columns, 0, 0, -1};
  const auto convert = [&](T* values, Int* columns) {
    return core<T, Int>::csrbsr(
        job, &m, &block_size, &elements, a.values, a.columns, given, values, columns, starts.get());
  };
  // The first pass, with job[5] at -1, has no output arrays and leaves the number of blocks in
  // starts[0]. That must be read before the second pass fills starts with offsets.
  if ((status = convert(nullptr, nullptr)) != sparse_ok) return status;
  const int64_t blocks = starts[0];
  auto columns = take_owned<Int>(blocks);
  auto values = a.values ? take_owned<T>(blocks, block_elements * int64_t(sizeof(T))) : nullptr;
  // Without blocks there is nothing to store, so null arrays count as a failure only when blocks
  // is above zero.
  if (blocks && (!columns || (a.values && !values))) return sparse_no_memory;
  job[5] = 1;
  if ((status = convert(values.get(), columns.get())) != sparse_ok) return status;
  status = make_lines<Int>(out, source->value_type, sparse_bsr, int32_t(index_base), layout, rows, cols, block_size,
      starts.get(), starts.get() + 1, columns.get(), values.get());
  if (status != sparse_ok) return status;
  (*out)->lines()->owns_arrays = 1;
  starts.release(), columns.release(), values.release();
  return sparse_ok;
}

// Not a failure for the caller: convert_bsr answers it by gathering blocks from single entries
// instead.
constexpr int32_t declined = -1;

template<class T, class Int>
int32_t convert_blocks(sparse_matrix_handle<Int>* source, Int block_size, int32_t layout, int32_t operation,
    sparse_matrix_handle<Int>** out) {
  // Other failures of the core become sparse_invalid, but declined has to pass unchanged or the
  // fallback would never run.
  const auto resize = [&](sparse_matrix_handle<Int>** to) {
    const int32_t status = core<T, Int>::bsrbsr(source, block_size, layout, sparse_plain, to);
    return status == sparse_ok || status == declined ? status : int32_t(sparse_invalid);
  };
  const auto transpose = [&](sparse_matrix_handle<Int>* from) {
    return core<T, Int>::convert_bsr_transpose(from, block_size, layout, operation, out);
  };
  const bool same_size = source->lines()->block_size == block_size;
  constexpr sparse_matrix_descr whole{sparse_general, sparse_upper, sparse_non_unit};
  if (operation == sparse_plain) return same_size ? copy(source, &whole, out) : resize(out);
  if (same_size) return transpose(source);
  // A new size and a transposition take two steps, the size first. The handle between them is
  // temporary and destroyed whatever the second step returns.
  sparse_matrix_handle<Int>* between = nullptr;
  int32_t status = resize(&between);
  if (status == sparse_ok) status = transpose(between);
  destroy(between);
  return status;
}

template<class Int>
int32_t convert_bsr(sparse_matrix_handle<Int>* source, Int block_size, int32_t layout, int32_t operation,
    sparse_matrix_handle<Int>** out) {
  if (!source || !out) return sparse_not_initialized;
  if (block_size < 1 || !is_layout(layout) || !is_operation(operation)) return sparse_invalid;
  return with_value_type(source->value_type, [&]<class T>(T zero) -> int32_t {
    if (!source->has_entries()) return sparse_internal;
    int64_t unit = 1;                                      // rows and columns of an entry
    if (source->format == sparse_bsr) {
      // Blocks keep their layout in this conversion, so asking for the other one is refused before
      // any work.
      if ((layout == sparse_by_columns) != (source->lines()->block_layout != 0)) return sparse_not_supported;
      int32_t status = core<T, Int>::close_gaps(source, as_scalar<T>(zero));
      if (status != sparse_ok) return status;
      status = convert_blocks<T>(source, block_size, layout, operation, out);
      if (status != declined) return status;
      // Rows and columns of a block matrix count blocks, so the divisibility test below has to
      // scale them.
      unit = source->lines()->block_size;
    }
    // Both dimensions must divide evenly, whichever way op turns the matrix. Three block rows of
    // size 2 are 6 rows: blocks of 3 fit, blocks of 4 leave 2 rows over and give sparse_invalid.
    const auto fits = [&](const auto& record) {
      return record.rows * unit % block_size == 0 && record.cols * unit % block_size == 0;
    };
    const bool coo = source->format == sparse_coo;
    if (!(coo ? fits(*source->entries()) : fits(*source->lines()))) return sparse_invalid;
    const Int base = coo ? source->entries()->index_base : source->lines()->index_base;
    return gather_blocks<T>(source, base, block_size, layout, operation, out);
  });
}

}  // namespace
}  // namespace sparse

// These macros supply the call for each routine in the list, so the names inside must match the
// parameters of the routine being defined.
#define CALL_copy copy(source, descr, out)
#define CALL_convert_csr convert_csr(source, operation, out)
#define CALL_convert_bsr convert_bsr(source, block_size, layout, operation, out)
QOR_SPARSE_COPIES(DEFINE_ROUTINE, i4, int32_t)
QOR_SPARSE_COPIES(DEFINE_ROUTINE, i8, int64_t)

}  // namespace qor
